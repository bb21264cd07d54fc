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
// nohup and the like have switched off stay so. With them the one that ends the wait for them: it
// does nothing elsewhere.
constexpr int kEndOfWait = SIGURG;
sigset_t Interrupt() {
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, kEndOfWait);
  for (const int signal : {SIGINT, SIGHUP, SIGTERM}) {
    struct sigaction now;
    if (sigaction(signal, nullptr, &now) == 0 && now.sa_handler != SIG_IGN) sigaddset(&set, signal);
  }
  return set;
}

// How many letters fit behind the bar.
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
    name.resize(StepWidth(), u' ');  // covers the last one
    std::fprintf(stderr, "\r[%s%s] %3d %%  %s", std::string(done, '#').c_str(),
                 std::string(kWidth - done, ' ').c_str(), percent, ToUtf8(name).c_str());
  };
}

// Without a range nobody knows how much there is.
double ShareOfStep(const ProgressState& now) { return now.maximum > now.minimum ? now.Share() : 0; }

// The steps of a build, by a word in what the library says of them: where they begin, roughly as with
// 50 million houses, and how many there are in the shipped styles.
struct Phase {
  std::u16string_view word;
  double begin;
  int steps;
};
constexpr Phase kPhases[] = {{u"cached", 0, 1},    {u"Storing", 0.55, 2},    {u"Building", 0.6, 18},
                             {u"spatial", 0.7, 4}, {u"suggestions", 0.8, 9}, {u"", 1, 1}};
constexpr size_t kSuggestions = 4;

// How much of a whole build is done. The library tells this for each step alone.
class BuildShare {
 public:
  BuildShare(int64_t rows, bool with_suggestions)
      : rows_(rows), with_suggestions_(with_suggestions) {}
  // From 0 to 1, and never less than before. `now` is each state in turn.
  double operator()(const ProgressState& now);

 private:
  int64_t rows_;
  bool with_suggestions_;
  size_t phase_ = 0;
  int step_ = 0;  // of the phase
  String message_;
  double done_ = 0;
};

double BuildShare::operator()(const ProgressState& now) {
  double of_step = 0;
  if (now.message != message_) {
    message_ = now.message;
    size_t phase = kSuggestions;
    while (phase > phase_ && message_.find(kPhases[phase].word) == String::npos) --phase;
    step_ = phase == phase_ ? step_ + 1 : 0;
    phase_ = phase;
    // The position is still that of the last step, and rows that are read are only told in words.
    if (phase_ == 0) {
      of_step = ToNumber<double>(std::u16string_view(message_)) / std::max<int64_t>(rows_, 1);
      step_ = 0;
    }
  } else {
    of_step = ShareOfStep(now);
  }
  const Phase& phase = kPhases[phase_];
  const double end = kPhases[phase_ + 1].begin,
               whole = with_suggestions_ ? 1 : kPhases[kSuggestions].begin;
  const double of_phase = std::min(1.0, (step_ + of_step) / phase.steps);
  done_ = std::max(done_, (phase.begin + (end - phase.begin) * of_phase) / whole);
  return done_;
}

}  // namespace

Work::Work() : Work(ShareOfStep) {}
Work::Work(int64_t rows, bool with_suggestions) : Work(BuildShare(rows, with_suggestions)) {}
Work::Work(std::function<double(const ProgressState&)> share)
    : progress_(MakeObject<HostProgress>(Bar(std::move(share)))),
      tracker_(MakeObject<HostTracker>(progress_->Identity())) {
  tracker_->put_Progressor(static_cast<IStepProgressor*>(progress_.Get()));
  // Threads that start from now on leave the signal to this one.
  const sigset_t interrupt = Interrupt();
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  interrupts_ = std::thread([this, interrupt] {
    for (int signal; sigwait(&interrupt, &signal) == 0 && signal != kEndOfWait;) {
      tracker_->Cancel();
    }
  });
}

Work::~Work() {
  pthread_kill(interrupts_.native_handle(), kEndOfWait);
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
