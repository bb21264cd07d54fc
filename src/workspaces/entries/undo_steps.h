// Reverts a change that fails half way: each step that worked adds one that undoes it.
//
//   UndoSteps undo;
//   Move(old_file, new_file);
//   undo.Add([=] { Move(new_file, old_file); });
//   …                                             // an exception here restores the old file
//   undo.Keep();                                  // all is done
#ifndef WORKSPACES_ENTRIES_UNDO_STEPS_H_
#define WORKSPACES_ENTRIES_UNDO_STEPS_H_

#include <functional>
#include <vector>

#include "platform/com/com.h"

namespace Vrel {

class UndoSteps {
 public:
  UndoSteps() = default;
  UndoSteps(const UndoSteps&) = delete;
  UndoSteps& operator=(const UndoSteps&) = delete;
  // The last step first. One that fails does not stop the others, and the caller still finds the
  // error information of the failure that led here.
  ~UndoSteps() {
    if (steps_.empty()) return;
    ComPtr<IErrorInfo> reason;
    GetErrorInfo(reason.Out());
    while (!steps_.empty()) {
      try {
        steps_.back()();
      } catch (...) {
      }
      steps_.pop_back();
    }
    SetErrorInfo(reason.Get());
  }

  void Add(std::function<void()> step) { steps_.push_back(std::move(step)); }
  void Keep() { steps_.clear(); }

 private:
  std::vector<std::function<void()>> steps_;
};

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_UNDO_STEPS_H_
