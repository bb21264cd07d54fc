// The number that a failing system call leaves for its thread, and the exceptions of the index
// engine.
//
//   return GuardBool([&] {
//     CheckDone(stream->Seek(8));
//     Load(stream);
//   });
//
// Exceptions are thrown by value and caught by reference.
#ifndef PLATFORM_SYSTEM_ERRORS_H_
#define PLATFORM_SYSTEM_ERRORS_H_

#include <cstdint>
#include <new>
#include <type_traits>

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
  // A short English text, cut to the length and terminated. Always true.
  bool GetErrorMessage(char16_t* buffer, uint32_t length, uint32_t* help_context = nullptr) const;
  virtual const char* ClassName() const { return "CException"; }
};

// A failed allocation. Also a std::bad_alloc, so component methods answer E_OUTOFMEMORY.
class CMemoryException : public CException, public std::bad_alloc {
 public:
  String Message() const override { return u"Out of memory."; }
  const char* ClassName() const override { return "CMemoryException"; }
};

// Every violated expectation: index out of range, missing component, unusable stream.
class CNotSupportedException : public CException {
 public:
  String Message() const override { return u"An unsupported operation was attempted."; }
  const char* ClassName() const override { return "CNotSupportedException"; }
};

// Corrupt trees and headers, a read past the end of a bit stream.
class CArchiveException : public CException {
 public:
  String Message() const override { return u"Index data is corrupted."; }
  const char* ClassName() const override { return "CArchiveException"; }
};

class CFileException : public CException {
 public:
  explicit CFileException(uint32_t error, std::u16string_view file_name = {})
      : error(error), file_name(file_name) {}
  String Message() const override;
  const char* ClassName() const override { return "CFileException"; }
  uint32_t error;  // as in LastError, or kErrorNotOpen
  String file_name;
};

// For steps of a body that answer true or false: CheckDone(file->Seek(8)). Those that answer a
// status code have Check.
inline void CheckDone(bool done) {
  if (!done) throw CNotSupportedException();
}

// The body's result, or `failure` after an exception of the engine or a plain std::bad_alloc. All
// others pass to the component method, whose Guard takes everything.
template <class Result, class Body>
Result GuardOr(Result failure, Body&& body) {
  try {
    return body();
  } catch (const CException&) {
    return failure;
  } catch (const std::bad_alloc&) {
    return failure;
  }
}

// The same for operations that answer whether they succeeded: true when the body gives no answer,
// false after an exception.
template <class Body>
bool GuardBool(Body&& body) {
  return GuardOr(false, [&] {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return true;
    } else {
      return static_cast<bool>(body());
    }
  });
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_ERRORS_H_
