#include "module/values/paths.h"

#include <algorithm>

#include "module/values/properties.h"
#include "module/values/texts.h"

namespace Vrel {

namespace {

bool IsSeparator(char16_t unit) { return unit == u'\\' || unit == u'/'; }

}  // namespace

bool SplitPath(std::u16string_view path, String* root, String* folder) {
  FileSystemPath absolute(path);
  absolute.MakeAbsolute();
  if (!absolute.IsAbsolute()) return false;  // "C:loc" means no certain folder
  String text = absolute.Text();
  const char16_t separator = text[0] == u'/' ? u'/' : u'\\';
  if (text.back() != separator) text += separator;

  size_t length = 0;  // of the root
  if (text.starts_with(u"\\\\")) {
    length = text.find(separator, 2);
    if (length != String::npos) length = text.find(separator, length + 1);
    if (length == String::npos) return false;
  } else if (separator == u'\\') {
    length = 2;
  }
  *folder = text.substr(length);
  text.resize(length);
  *root = std::move(text);
  return true;
}

bool NormalizePath(String* path, std::u16string_view base_folder) {
  if (path->empty()) return false;
  if (FileSystemPath(*path).IsAbsolute()) return true;
  std::replace(path->begin(), path->end(), u'/', u'\\');
  String root, folder;
  if (!SplitPath(base_folder, &root, &folder)) return false;
  const char16_t separator = folder[0];
  folder.pop_back();
  std::vector<std::u16string_view> steps;
  SplitTokens(*path, u"\\", true, &steps);
  for (std::u16string_view step : steps) {
    if (step == u".") continue;
    if (step != u"..") {
      (folder += separator).append(step);
    } else if (!folder.empty()) {
      folder.resize(folder.rfind(separator));
    } else if (!root.empty()) {
      return false;
    }
  }
  if (folder.empty()) folder = separator;
  *path = root + folder;
  return true;
}

bool MakeRelativePath(String* path, std::u16string_view base_folder) {
  if (path->empty()) return false;
  if (base_folder.empty()) return true;
  String root, folder, base_root, base;
  if (!SplitPath(*path, &root, &folder) || !SplitPath(base_folder, &base_root, &base)) return false;
  if (CompareNoCase(root, base_root) != 0) return true;

  // Both agree up to the last common separator. Below the empty root letter case counts.
  size_t common = 0;
  for (size_t i = 0; i < std::min(folder.size(), base.size()); ++i) {
    if (root.empty() ? folder[i] != base[i] : ToUpper(folder[i]) != ToUpper(base[i])) break;
    if (IsSeparator(folder[i])) common = i + 1;
  }
  String relative;
  for (auto up = std::count_if(base.begin() + common, base.end(), IsSeparator); up > 0; --up) {
    relative += u"..\\";
  }
  relative += folder.substr(common);
  std::replace(relative.begin(), relative.end(), u'/', u'\\');
  if (relative.empty()) relative = u".\\";
  relative.pop_back();
  if (!FileSystemPath(relative).IsAbsolute()) *path = std::move(relative);
  return true;
}

String NormalizeFolderPath(std::u16string_view path, std::u16string_view base_folder) {
  String folder(path);
  NormalizePath(&folder, base_folder);
  return FileSystemPath(folder).Text();
}

HRESULT GetPropertyAsPath(IPropertySet* set, const char16_t* name, String* out) {
  String folder;
  const HRESULT hr = GetPropertyAsString(set, name, out);
  GetPropertyAsString(set, u"DefaultPath", &folder);
  *out = NormalizeFolderPath(*out, folder);
  return hr;
}

}  // namespace Vrel
