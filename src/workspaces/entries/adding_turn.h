// Threads that store the same object take turns: a style keeps in itself for which locator it works.
//
//   const AddingTurn turn(style);
#ifndef WORKSPACES_ENTRIES_ADDING_TURN_H_
#define WORKSPACES_ENTRIES_ADDING_TURN_H_

#include "platform/com/com.h"

namespace Vrel {

class [[nodiscard]] AddingTurn {
 public:
  // Waits for the others until the CancelScope of the thread ends it. Throws a StatusError.
  explicit AddingTurn(IUnknown* object);
  ~AddingTurn();
  AddingTurn(const AddingTurn&) = delete;
  AddingTurn& operator=(const AddingTurn&) = delete;

 private:
  const ComPtr<IUnknown> object_;
};

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_ADDING_TURN_H_
