// The gate for all that is made, replaced, moved or deleted: a name in a folder that stays open, whatever others put in the
// place of that folder between a question and the deed. Who has made a link on the way has to be able to write where it
// leads.
//
//   const FilePlace at(path);
//   if (at.Do(unlinkat, 0) != 0) …    // errno
#ifndef PLATFORM_SYSTEM_FILE_PLACE_H_
#define PLATFORM_SYSTEM_FILE_PLACE_H_

#include <cerrno>
#include <string>

#include "platform/system/descriptors.h"

namespace Vrel {

struct FilePlace {
  FilePlace() = default;
  explicit FilePlace(const std::string& native_path);  // last separators do not count

  // Calls what takes a folder and a name first. A place that was refused answers -1 with its reason in errno.
  template <class Call, class... More>
  auto Do(Call&& call, More... more) const -> decltype(call(0, "", more...)) {
    if (folder >= 0) return call(folder, name.c_str(), more...);
    errno = error;
    return -1;
  }
  // For what takes a path alone.
  std::string Opened() const;

  OwnedFile folder;
  std::string name, path;  // the path has no links on the way
  int error = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_FILE_PLACE_H_
