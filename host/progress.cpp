#include "progress.h"

#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <mutex>

namespace Host {

using namespace Vrel;

namespace {

constexpr int kWidth = 40;

// The signals that end the program: Ctrl-C, a closed terminal and a request to terminate. Those that
// nohup and the like have switched off stay so.
sigset_t Interrupt() {
  sigset_t set;
  sigemptyset(&set);
  for (const int signal : {SIGINT, SIGHUP, SIGTERM}) {
    struct sigaction now;
    if (sigaction(signal, nullptr, &now) == 0 && now.sa_handler != SIG_IGN) sigaddset(&set, signal);
  }
  return set;
}

// Draws the bar again after each per cent.
HostProgress::Callback Bar() {
  if (!isatty(STDERR_FILENO)) return {};
  return [lock = std::make_shared<std::mutex>(), last = -1](const ProgressState& now) mutable {
    const std::lock_guard hold(*lock);
    const int percent = static_cast<int>(100 * now.Share());
    if (percent == last || now.maximum <= now.minimum) return;
    last = percent;
    const int done = percent * kWidth / 100;
    std::fprintf(stderr, "\r[%.*s%*s] %3d %%", done, "########################################",
                 kWidth - done, "", percent);
  };
}

}  // namespace

Work::Work()
    : progress_(MakeObject<HostProgress>(Bar())),
      tracker_(MakeObject<HostTracker>(progress_->Identity())) {
  tracker_->put_Progressor(static_cast<IStepProgressor*>(progress_.Get()));
  // Threads that start from now on leave the signal to this one.
  const sigset_t interrupt = Interrupt();
  pthread_sigmask(SIG_BLOCK, &interrupt, nullptr);
  interrupts_ = std::jthread([this](std::stop_token stop) {
    const sigset_t interrupt = Interrupt();
    const timespec moment = {0, 50'000'000};
    while (!stop.stop_requested()) {
      if (sigtimedwait(&interrupt, nullptr, &moment) > 0) tracker_->Cancel();
    }
  });
}

Work::~Work() {
  interrupts_.request_stop();
  interrupts_.join();
  const sigset_t interrupt = Interrupt();
  pthread_sigmask(SIG_UNBLOCK, &interrupt, nullptr);
  if (isatty(STDERR_FILENO)) std::fprintf(stderr, "\r%*s\r", kWidth + 10, "");
}

bool Work::IsCancelled() const {
  VARIANT_BOOL go_on = VARIANT_TRUE;
  tracker_->Continue(&go_on);
  return !go_on;
}

}  // namespace Host
