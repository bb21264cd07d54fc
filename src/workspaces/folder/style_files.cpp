#include "workspaces/folder/style_files.h"

#include <algorithm>

#include "interfaces/engine/definition/string_enum.h"
#include "module/core/basic_enumerator.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

ComPtr<ILocator> FindIn(const std::vector<ComPtr<ILocator>>& styles, std::u16string_view name) {
  const auto found = std::find_if(styles.begin(), styles.end(), [&](const auto& style) {
    BString text;
    Check(style->GetName(text.Out()));
    return CompareNoCase(text, name) == 0;
  });
  return found == styles.end() ? nullptr : *found;
}

}  // namespace

StyleFiles::StyleFiles(const String& folder, StyleReader read) : read_(read) {
  std::vector<FolderEntry> entries;
  if (!read || folder.empty() || !ListFolder(folder, u"*.lot.xml", &entries)) return;
  for (const FolderEntry& entry : entries) {
    if (!entry.is_folder) paths_.push_back(JoinPath(folder, entry.name));
  }
}

std::vector<ComPtr<ILocator>> StyleFiles::Read(const String& path) {
  std::vector<ComPtr<ILocator>> found;
  ComPtr<IUnknownEnum> styles;
  const HRESULT hr = read_(path.c_str(), styles.Out());
  if (hr == E_OUTOFMEMORY) ThrowStatus(hr);
  if (Failed(hr) || !styles) {
    const String why = TakeErrorText();
    faults_.push_back(Sentence(u"The styles of %s cannot be read%s", FileSystemPath(path).GetName(),
                               Sentence(why.empty() ? u"." : u": " + why)));
    return found;
  }
  for (const ComPtr<IUnknown>& style : ItemsOf(styles.Get())) {
    ComPtr<ILocator> locator = style.As<ILocator>();
    if (!locator) throw StatusError{E_NOINTERFACE};
    found.push_back(std::move(locator));
  }
  return found;
}

std::vector<ComPtr<ILocator>> StyleFiles::List() {
  std::vector<ComPtr<ILocator>> all;
  for (const String& path : paths_) {
    for (ComPtr<ILocator>& style : Read(path)) all.push_back(std::move(style));
  }
  return all;
}

ComPtr<ILocator> StyleFiles::Find(std::u16string_view name) {
  for (const String& path : paths_) {
    if (ComPtr<ILocator> style = FindIn(Read(path), name)) return style;
  }
  return nullptr;
}

bool StyleFiles::HasCompleterFormat(std::u16string_view name) {
  if (name.empty()) return false;
  const auto file = std::find_if(paths_.begin(), paths_.end(), [&](const String& path) {
    return bool(FindIn(Read(path), name));
  });
  ComPtr<IXMLDOMDocument> document;
  ComPtr<IXMLDOMNodeList> formats;
  if (file == paths_.end() || Failed(LoadXmlDocument(file->c_str(), false, document.Out()))) {
    SetErrorInfo(nullptr);
    return false;
  }
  Check(document->selectNodes(u"locators/locator/output_formats/format_definition", formats.Out()));
  const String wanted = u"format_completer_" + String(name);
  ComPtr<IXMLDOMNode> format;
  for (int32_t i = 0; IsThere(formats->item(i, format.Out())); ++i) {
    String text;
    Check(GetXmlAttributeText(format.Get(), u"name", &text));
    if (text == wanted) return true;
  }
  return false;
}

}  // namespace Vrel
