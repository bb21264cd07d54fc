#include "progress.h"

#include <signal.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <mutex>

#include "library.h"
#include "platform/core/plain_text.h"

namespace Host {

using namespace Vrel;

namespace {

constexpr int kWidth = 30;

// The signals that end the program: Ctrl-C, a closed terminal and a request to terminate. Those that
// nohup and the like have switched off stay so. With them the one that wakes who waits for them: it
// does nothing elsewhere, and some programs pass it on to those that they have started.
constexpr int kWake = SIGURG;
sigset_t Interrupt() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, kWake);
  for (const int signal : {SIGINT, SIGHUP, SIGTERM}) {
    struct sigaction now;
    if (sigaction(signal, nullptr, &now) == 0 && now.sa_handler != SIG_IGN) sigaddset(&set, signal);
  }
  return set;
}

// How many columns are left behind the bar.
int StepWidth() {
  winsize size = {};
  const int columns =
      ioctl(STDERR_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col ? size.ws_col : 80;
  return std::clamp(columns - kWidth - 11, 0, 40);
}

// Draws the bar again after each per cent and with each step, whose name stands beside it.
HostProgress::Callback Bar(std::function<double(const ProgressState&)> share) {
  if (!isatty(STDERR_FILENO)) return {};
  return [lock = std::make_shared<std::mutex>(), share = std::move(share), last = -1,
          step = String()](const ProgressState& now) mutable {
    const std::lock_guard hold(*lock);
    const int percent = static_cast<int>(100 * share(now)), done = percent * kWidth / 100;
    if (percent == last && now.message == step) return;
    last = percent;
    step = now.message;
    String name = VisibleText(step);
    const size_t width = StepWidth();
    name.resize(std::min(name.size(), width));
    while (ColumnsOf(name) > width) name.pop_back();
    name.append(width - ColumnsOf(name), u' ');  // covers the last one
    std::fprintf(stderr, "\r[%s%s] %3d %%  %s", std::string(done, '#').c_str(),
                 std::string(kWidth - done, ' ').c_str(), percent, ToUtf8(name).c_str());
  };
}

// Without a range nobody knows how much there is.
double ShareOfStep(const ProgressState& now) { return now.maximum > now.minimum ? now.Share() : 0; }

// From 0 to 1, and never less than before. The library tells this for each step alone, of which the first reads the rows.
std::function<double(const ProgressState&)> ShareOfBuild(int64_t rows, bool with_suggestions) {
  constexpr double kReading = 0.55;                 // of the time, with 50 million houses
  const double steps = with_suggestions ? 34 : 25;  // behind it, in the shipped styles
  return [=, step = 0, message = String(), done = 0.0](const ProgressState& now) mutable {
    const bool is_new = now.message != message;  // then the position is still that of the last step
    message = now.message;
    if (is_new && (step > 0 || message.starts_with(u"Storing"))) ++step;
    const double of_step = is_new ? 0 : ShareOfStep(now),
                 read = ToNumber<double>(std::u16string_view(message)) / std::max<int64_t>(rows, 1),
                 share = step == 0 ? kReading * read
                                   : kReading + (1 - kReading) * (step - 1 + of_step) / steps;
    return done = std::clamp(share, done, 1.0);
  };
}

}  // namespace

Work::Work() : Work(ShareOfStep) {}
Work::Work(int64_t rows, bool with_suggestions) : Work(ShareOfBuild(rows, with_suggestions)) {}
Work::Work(std::function<double(const ProgressState&)> share)
    : progress_(MakeObject<HostProgress>(Bar(std::move(share)))),
      tracker_(MakeObject<HostTracker>(progress_->Identity())) {
  tracker_->put_Progressor(static_cast<IStepProgressor*>(progress_.Get()));
  // Threads that start from now on leave the signal to this one.
  const sigset_t interrupt = Interrupt();
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  interrupts_ = std::jthread([this, interrupt](std::stop_token stop) {
    for (int signal; sigwait(&interrupt, &signal) == 0 && !stop.stop_requested();) {
      if (signal != kWake) tracker_->Cancel();
    }
  });
}

Work::~Work() {
  interrupts_.request_stop();
  pthread_kill(interrupts_.native_handle(), kWake);
  interrupts_.join();
  const sigset_t interrupt = Interrupt();
  pthread_sigmask(SIG_UNBLOCK, &interrupt, nullptr);
  if (isatty(STDERR_FILENO)) std::fprintf(stderr, "\r%*s\r", kWidth + StepWidth() + 10, "");
}

bool Work::IsCancelled() const {
  VARIANT_BOOL go_on = VARIANT_TRUE;
  tracker_->Continue(&go_on);
  return !go_on;
}

}  // namespace Host
