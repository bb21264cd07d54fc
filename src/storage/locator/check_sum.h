// A number that tells changed bytes from those that were written: any single changed byte gives
// another one. Zeros at the end do not count, and it is never 0.
//
//   if (CheckSum(bytes, size) != stored) throw StatusError{E_FAIL};
#ifndef STORAGE_LOCATOR_CHECK_SUM_H_
#define STORAGE_LOCATOR_CHECK_SUM_H_

#include <cstddef>
#include <cstdint>

namespace Vrel {

namespace LE {

uint64_t CheckSum(const void* bytes, size_t size);

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_CHECK_SUM_H_
