// Tells an object in its destructor whether an exception destroys it.
//
//   ~FileStorage() {
//     if (!is_abandoned_) Commit();        // const Unwinding is_abandoned_;
//   }
#ifndef STORAGE_LOCATOR_UNWINDING_H_
#define STORAGE_LOCATOR_UNWINDING_H_

#include <exception>

namespace Vrel {

namespace LE {

class Unwinding {
 public:
  explicit operator bool() const { return std::uncaught_exceptions() > count_; }

 private:
  const int count_ = std::uncaught_exceptions();
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_UNWINDING_H_
