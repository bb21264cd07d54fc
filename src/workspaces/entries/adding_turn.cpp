/*
 * Keeps one table, shared by all threads, of the objects in use and the thread that holds each.
 * The constructor enters its object or waits until the holder's destructor has removed it and
 * woken the waiters.
 */
#include "workspaces/entries/adding_turn.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/progress/cancel_scope.h"

namespace Vrel {

namespace {

struct Turns {
  std::mutex lock;
  std::condition_variable has_ended;
  std::map<IUnknown*, std::thread::id> now;
};

Turns& AllTurns() {
  static Turns turns;
  return turns;
}

}  // namespace

// QueryInterface for IUnknown gives the same pointer for one COM object whichever interface came
// in, so it can serve as the key.
AddingTurn::AddingTurn(IUnknown* object) : object_(QueryFor<IUnknown>(object)) {
  constexpr std::chrono::milliseconds kBetweenQuestions(100);
  Turns& turns = AllTurns();
  std::unique_lock guard(turns.lock);
  while (!turns.now.try_emplace(object_.Get(), std::this_thread::get_id()).second) {
    if (turns.now[object_.Get()] == std::this_thread::get_id()) {  // a host's tracker does so
      throw StatusError{FailWith(E_ACCESSDENIED, u"A locator is being made of this object.")};
    }
    // Wakes after about 100 ms at the latest, since a cancelled scope signals nothing here.
    turns.has_ended.wait_for(guard, kBetweenQuestions);
    guard.unlock();  // the host is asked
    if (CancelScope::IsCancelled()) throw StatusError{E_ABORT};
    guard.lock();
  }
}

AddingTurn::~AddingTurn() {
  Turns& turns = AllTurns();
  {
    const std::lock_guard guard(turns.lock);
    turns.now.erase(object_.Get());
  }
  turns.has_ended.notify_all();
}

}  // namespace Vrel
