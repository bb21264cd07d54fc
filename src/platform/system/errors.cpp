#include "platform/system/errors.h"

#include <cerrno>
#include <cstring>

#include "platform/com/failure.h"

namespace Vrel {

namespace {
thread_local uint32_t last_error = 0;
}  // namespace

uint32_t LastError() { return last_error; }
void SetLastError(uint32_t error) { last_error = error; }

uint32_t SystemErrorFromErrno(int error, SystemCall call) {
  switch (error) {
    case ENOENT:
      return call == SystemCall::kCreate ? kErrorPathNotFound : kErrorNotFound;
    case ENOTDIR:
      return kErrorPathNotFound;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:  // a folder in place of a file
      return kErrorAccessDenied;
    case EBADF:
      return kErrorInvalidHandle;
    case EINVAL:
      return kErrorInvalidParameter;
    case ENOSPC:
    case EDQUOT:
      return kErrorDiskFull;
    case EEXIST:
      return kErrorAlreadyExists;
    default:
      return call == SystemCall::kCreate ? uint32_t{kErrorCannotMake} : kErrorOther + error;
  }
}

String CFileException::Message() const {
  const auto reason = [this]() -> String {
    switch (error) {
      case kErrorNotFound:
        return u"The file was not found";
      case kErrorPathNotFound:
        return u"The folder was not found";
      case kErrorAccessDenied:
        return u"Access to the file was denied";
      case kErrorNotOpen:
        return u"The file is not open";
      case kErrorSharing:
        return u"The file is in use";
      case kErrorDiskFull:
        return u"The disk is full";
      case kErrorTooLarge:
        return u"The file would be larger than is allowed";
      default:
        return error > kErrorOther ? ToWide(std::strerror(error - kErrorOther))
                                   : u"The file cannot be used";
    }
  };
  return reason() + (file_name.empty() ? String() : u": " + Excerpt(file_name)) + u".";
}

}  // namespace Vrel
