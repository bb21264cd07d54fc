// Locator styles that are defined in style files, "*.lot.xml", each of which may hold several.
//
//   StyleFiles files(folder, read);
//   for (const ComPtr<ILocator>& style : files.List()) …
//
// A file that cannot be read has no styles, and leaves the reason in Faults. Other failures are
// thrown.
#ifndef WORKSPACES_FOLDER_STYLE_FILES_H_
#define WORKSPACES_FOLDER_STYLE_FILES_H_

#include <vector>

#include "interfaces/locators/locator.h"
#include "platform/core/text.h"

namespace Vrel {

struct IUnknownEnum;

// Reads the styles of one file.
using StyleReader = HRESULT (*)(const char16_t* path, IUnknownEnum** styles);

class StyleFiles {
 public:
  // An empty folder has no files.
  StyleFiles(const String& folder, StyleReader read);

  std::vector<ComPtr<ILocator>> List();  // in the order of the files and within them
  // Null when there is none. Letter case does not count, and the first one wins.
  ComPtr<ILocator> Find(std::u16string_view name);
  // What is wrong with files that List, Find and HasCompleterFormat could not read: a sentence each.
  const StringArray& Faults() const { return faults_; }
  // Whether the file of a style defines the output format "format_completer_<name>".
  bool HasCompleterFormat(std::u16string_view name);

 private:
  std::vector<ComPtr<ILocator>> Read(const String& path);

  const StyleReader read_;
  StringArray paths_;
  StringArray faults_;
};

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_STYLE_FILES_H_
