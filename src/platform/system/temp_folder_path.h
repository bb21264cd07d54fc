// A working folder below the system's temporary folder, gone with everything in it when the object
// is. That of a killed process goes when the next one is made.
//
//   CTempFolderPath folder;
//   if (!folder.Create()) return E_FAIL;
//   … JoinPath(folder.Text(), u"labels.dat") …
#ifndef PLATFORM_SYSTEM_TEMP_FOLDER_PATH_H_
#define PLATFORM_SYSTEM_TEMP_FOLDER_PATH_H_

#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

class CTempFolderPath {
 public:
  // Only a path that nobody else gets: it ends in 32 hexadecimal digits.
  CTempFolderPath();
  explicit CTempFolderPath(std::u16string_view parent);  // below another folder
  ~CTempFolderPath();
  CTempFolderPath(const CTempFolderPath&) = delete;
  CTempFolderPath& operator=(const CTempFolderPath&) = delete;

  // For the user alone: others may not look into it. The path may be another one afterwards. False
  // leaves the reason in LastError.
  bool Create();
  const String& Text() const { return path_; }
  const char16_t* c_str() const { return path_.c_str(); }

 private:
  String parent_, path_;
  ScratchHold hold_;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_TEMP_FOLDER_PATH_H_
