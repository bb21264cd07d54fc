#include "platform/system/errors.h"

#include <algorithm>
#include <cerrno>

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

bool CException::GetErrorMessage(char16_t* buffer, uint32_t length, uint32_t* help_context) const {
  if (help_context) *help_context = 0;
  if (buffer && length > 0) {
    const String text = Message();
    const size_t count = std::min<size_t>(text.size(), length - 1);
    std::copy_n(text.data(), count, buffer);
    buffer[count] = 0;
  }
  return true;
}

namespace {

constexpr struct {
  uint32_t error;
  int32_t cause;
  const char16_t* text;
} kCauses[] = {
    {0, CFileException::kNone, u"The file cannot be used"},
    {kErrorNotFound, CFileException::kFileNotFound, u"The file was not found"},
    {kErrorPathNotFound, CFileException::kBadPath, u"The folder was not found"},
    {kErrorAccessDenied, CFileException::kAccessDenied, u"Access to the file was denied"},
    {kErrorInvalidHandle, CFileException::kInvalidFile, u"The file cannot be used"},
    {kErrorSharing, CFileException::kSharingViolation, u"The file is in use"},
    {kErrorDiskFull, CFileException::kDiskFull, u"The disk is full"},
};

}  // namespace

CFileException CFileException::FromSystemError(uint32_t error, std::u16string_view file_name) {
  const auto* row = std::ranges::find(kCauses, error, [](auto& each) { return each.error; });
  return {row == std::end(kCauses) ? kGeneric : row->cause, static_cast<int32_t>(error), file_name};
}

String CFileException::Message() const {
  const char16_t* text = error == kErrorTooLarge ? u"The file would be larger than is allowed"
                                                 : u"The file cannot be used";
  for (const auto& row : kCauses) {
    if (row.cause == cause) text = row.text;
  }
  if (cause == kBadPath && error == -1) text = u"The file is not open";
  String message = text;
  if (!file_name.empty()) message.append(u": ").append(file_name);
  return message.append(u".");
}

}  // namespace Vrel
