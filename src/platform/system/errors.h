// The number that a failing system call leaves for its thread, and the exceptions of the index
// engine.
//
//   if (!file.CreateScratch(path)) throw CFileException(LastError(), path);
//
// Exceptions are thrown by value and caught by reference. Guard makes the answer of a component method of
// them. Memory that runs out is none of them, but std::bad_alloc everywhere.
#ifndef PLATFORM_SYSTEM_ERRORS_H_
#define PLATFORM_SYSTEM_ERRORS_H_

#include <cstdint>

#include "platform/core/text.h"

namespace Vrel {

// ---- The thread's last error -------------------------------------------------------------------

enum SystemError : uint32_t {
  kErrorNotOpen = 0,        // of an exception: no call of the system was made
  kErrorNotFound = 2,       // no such file, folder or named object
  kErrorPathNotFound = 3,   // no such folder on the way; a drive or share path
  kErrorAccessDenied = 5,   // not allowed; a registry key that has subkeys
  kErrorInvalidHandle = 6,  // object closed or of another kind
  kErrorNoMoreFiles = 18,   // no further entry
  kErrorSharing = 32,       // another opener denies it
  kErrorCannotMake = 82,    // any other failure of a creation
  kErrorInvalidParameter = 87,
  kErrorDiskFull = 112,
  kErrorMaxThreads = 155,
  kErrorAlreadyExists = 183,
  kErrorOther = 50000,     // + errno
  kErrorTooLarge = 50027,  // a file has more bytes than somebody reads or may write
};

// The last failure of this thread; success leaves it alone.
uint32_t LastError();
void SetLastError(uint32_t error);
// What a system call was about to do decides what its ENOENT means.
enum class SystemCall { kOpen, kCreate, kOther };
uint32_t SystemErrorFromErrno(int error, SystemCall call);

// ---- Exceptions of the index engine ------------------------------------------------------------

// Root of the engine's exceptions; thrown as it is for "cancelled" and "unknown field name". Not a
// std::exception.
class CException {
 public:
  virtual ~CException() = default;
  virtual String Message() const { return u"The operation was ended."; }
};

// Every violated expectation: index out of range, missing component, unusable stream.
class CNotSupportedException : public CException {
 public:
  String Message() const override { return u"An unsupported operation was attempted."; }
};

// Corrupt trees and headers, a read past the end of a bit stream.
class CArchiveException : public CException {
 public:
  String Message() const override { return u"Index data is corrupted."; }
};

class CFileException : public CException {
 public:
  explicit CFileException(uint32_t error, std::u16string_view file_name = {})
      : error(error), file_name(file_name) {}
  String Message() const override;
  bool HasReason() const { return error != kErrorNotOpen && error != kErrorOther; }
  uint32_t error;  // as in LastError, or kErrorNotOpen
  String file_name;
};

// For steps that answer true or false: CheckDone(relation->GetId(8, &id)). Those that answer a
// status code have Check.
inline void CheckDone(bool done) {
  if (!done) throw CNotSupportedException();
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_ERRORS_H_
