// The entry file of a locator (".loc") or locator style (".lot") in a folder: text that people may
// edit.
//
//   (empty line)
//   LocFileUseUTF8 = True
//   Category = Address
//   Description = Streets of the town
//
//   ;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;
//   ;  Properties Required by Tolvane
//   ;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;;
//
//   CLSID = {DA70B7E3-10B2-42E3-BFF7-6C81355862BC}
//
//   RD.Table = Streets                              a list of texts repeats the key
//   RD.Table = Places
//
// A line is a key, "=" and a value; blanks around both do not count unless the value stands in
// double quotes. A line that begins with ";" is a comment. Lines end in CR LF or LF. Each line may
// be UTF-8 or windows-1252; new files are UTF-8.
//
// The keys "Name", "Category", "Description" and "Type" tell what the entry is; all others are
// properties of the locator. Passwords and credentials are encrypted (module/values/secrets.h).
#ifndef WORKSPACES_FOLDER_LOCATOR_FILE_H_
#define WORKSPACES_FOLDER_LOCATOR_FILE_H_

#include <string>
#include <vector>

#include "module/values/properties.h"
#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/privacy.h"

namespace Vrel {

struct LocatorFileHeader {
  String name;  // that of the file
  String category;
  String description;
  bool is_style = false;
  NamedBy namer = {};  // who answers for what the properties name
};

// In bytes: room for a composite of a thousand locators. A longer file is something else that has the extension, too.
inline constexpr uint64_t kLongestLocatorFile = 8 << 20;

// The lines of a text, without comments, as keys and values. The separator is "=" here.
std::vector<NameValuePair> ReadPropertyLines(std::string_view text, char separator);

// `properties` gets all others that the file holds, as one text or an array of texts each; null
// when they are not wanted. E_INVALIDARG for no file, E_FAIL for one that is no entry: it needs a
// category and an extension or "Type" that says what it is. A failure leaves the set alone. Files
// of older locators (legacy_index_file.h) are read too.
HRESULT ReadLocatorFile(const String& path, LocatorFileHeader* header, IPropertySet* properties);

inline constexpr HRESULT kLocatorFileNotWritable = static_cast<HRESULT>(0x8004020F);
// Replaces the file whole or not at all. Where the locator lies (RemovePlaces) and objects are not stored. E_INVALIDARG
// for what could not be read back, E_FAIL when a secret cannot be encrypted or the disk is full.
HRESULT WriteLocatorFile(const String& path, const String& category, const String& description,
                         IPropertySet* properties);
// The test of WriteLocatorFile for what could not be read back.
HRESULT CheckLocatorFile(const String& category, IPropertySet* properties);

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_LOCATOR_FILE_H_
