// Paths as locators store them: relative to the locator's own folder, so that both can be moved
// together.
//
//   String path = u"C:\\Data\\Ref\\Streets.gdb";
//   MakeRelativePath(&path, u"C:\\Data\\Loc");           // ..\Ref\Streets.gdb
//   NormalizePath(&path, u"D:\\Copy\\Loc");              // D:\Copy\Ref\Streets.gdb
//
// Stored relative paths have "\" on every system. Absolute ones have the form of FileSystemPath:
// "/data/loc", "C:\Data\Loc" or "\\server\share\loc".
#ifndef MODULE_VALUES_PATHS_H_
#define MODULE_VALUES_PATHS_H_

#include "platform/core/path.h"
#include "platform/core/values.h"

namespace Vrel {

struct IPropertySet;

// "C:\Data\Loc" into "C:" and "\Data\Loc\", a share into "\\server\share" and the rest, "/data/loc"
// into "" and "/data/loc/". False for a share without a name. A relative folder is taken against
// the current one.
bool SplitPath(std::u16string_view path, String* root, String* folder);

// Makes a relative path absolute; "/.." is "/". False, with the path left relative, when it is empty or
// climbs above a drive or share. Without a base folder the current one counts.
bool NormalizePath(String* path, std::u16string_view base_folder);
// The reverse. A path on another drive or share stays as it is, and so does every path without a
// base folder, or below a folder "C:" there. False for an empty path and for one that cannot be split.
bool MakeRelativePath(String* path, std::u16string_view base_folder);

// The path in canonical form, made absolute where that is possible.
String NormalizeFolderPath(std::u16string_view path, std::u16string_view base_folder);

// One of a locator's settings, as GetPropertyAsString reads them. A relative path begins at
// "DefaultPath", where the file with the settings lies.
HRESULT GetPropertyAsPath(IPropertySet* set, const char16_t* name, String* out);

}  // namespace Vrel

#endif  // MODULE_VALUES_PATHS_H_
