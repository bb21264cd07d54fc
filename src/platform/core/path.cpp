#include "platform/core/path.h"

#include <algorithm>
#include <filesystem>

namespace Vrel {

namespace {

bool IsSeparator(char16_t unit) { return unit == u'\\' || unit == u'/'; }
bool IsShare(std::u16string_view path) { return path.starts_with(u"\\\\"); }
bool HasDrive(std::u16string_view path) {
  return path.size() >= 2 && path[1] == u':' && path[0] < 128 && IsAlpha(path[0]);
}

// Units that ".." and the folder part never take away: "/", "\\", "C:", "C:\".
size_t RootLength(std::u16string_view path) {
  if (IsShare(path)) return 2;
  if (HasDrive(path)) return path.size() > 2 && IsSeparator(path[2]) ? 3 : 2;
  return !path.empty() && IsSeparator(path[0]) ? 1 : 0;
}

String Canonical(std::u16string_view path) {
  const size_t root = RootLength(path);
  const char16_t separator = root == 1 ? u'/' : u'\\';
  const bool climbs = root == 0 || (root == 2 && !IsShare(path));  // ".." may lead out of it
  const size_t fixed = IsShare(path) ? 2 : 0;                      // server and share stay
  std::vector<std::u16string_view> parts;
  for (size_t at = root; at < path.size();) {
    size_t end = at;
    while (end < path.size() && !IsSeparator(path[end])) ++end;
    std::u16string_view part = path.substr(at, end - at);
    at = end + 1;
    if (part.empty() || part == u".") continue;
    if (part != u"..") {
      parts.push_back(part);
    } else if (parts.size() > fixed && parts.back() != u"..") {
      parts.pop_back();
    } else if (climbs) {
      parts.push_back(part);
    }
  }

  String out(path.substr(0, root));
  std::replace_if(out.begin(), out.end(), IsSeparator, separator);
  if (root == 0 && parts.empty() && !path.empty()) parts.push_back(u".");  // the current folder
  for (std::u16string_view part : parts) {
    if (out.size() > root) out += separator;
    out += part;
  }
  if (out.size() > root && IsSeparator(path.back())) out += separator;
  return out;
}

// Where the last component begins.
size_t NameStart(std::u16string_view path) {
  size_t separator = path.find_last_of(u"\\/");
  return separator == std::u16string_view::npos ? 0 : separator + 1;
}

// Where the last dot of the name stands, or the end: "." and ".." have no extension.
size_t ExtensionStart(std::u16string_view path) {
  std::u16string_view name = path.substr(NameStart(path));
  size_t dot = name.rfind(u'.');
  if (dot == std::u16string_view::npos || name == u"." || name == u"..") return path.size();
  return path.size() - name.size() + dot;
}

}  // namespace

FileSystemPath::FileSystemPath(std::u16string_view path) : text_(Canonical(path)) {}

bool FileSystemPath::IsAbsolute() const {
  return IsShare(text_) || (!text_.empty() && IsSeparator(text_[0])) ||
         (HasDrive(text_) && text_.size() > 2 && IsSeparator(text_[2]));
}

void FileSystemPath::MakeAbsolute() {
  if (IsAbsolute() || HasDrive(text_)) return;
  std::error_code error;
  std::string folder = std::filesystem::current_path(error).string();
  if (!error) text_ = Canonical(ToWide(folder) + u'/' + text_);
}

String FileSystemPath::GetPath(bool keep_separator) const {
  size_t length = NameStart(text_);
  if (!keep_separator && length > RootLength(text_)) --length;
  return text_.substr(0, length);
}

String FileSystemPath::GetName() const { return text_.substr(NameStart(text_)); }

String FileSystemPath::GetBaseName() const {
  size_t start = NameStart(text_);
  return text_.substr(start, ExtensionStart(text_) - start);
}

String FileSystemPath::GetExtension() const { return text_.substr(ExtensionStart(text_)); }

void FileSystemPath::AppendFile(std::u16string_view name) {
  if (text_.empty()) {
    text_ = Canonical(name);
  } else {
    text_ = Canonical(text_ + (IsSeparator(text_.back()) ? u"" : u"/") +
                      String(TrimLeft(name, u"\\/")));
  }
}

void FileSystemPath::SetExtension(std::u16string_view extension) {
  text_.resize(ExtensionStart(text_));
  if (!extension.empty() && extension[0] != u'.') text_ += u'.';
  text_ += extension;
}

void FileSystemPath::SetBaseName(std::u16string_view name) {
  text_ = GetPath(true).append(name) + GetExtension();
}

bool FileSystemPath::EqualNoCase(std::u16string_view a, std::u16string_view b) {
  if (a.size() > 1 && IsSeparator(a.back())) a.remove_suffix(1);
  if (b.size() > 1 && IsSeparator(b.back())) b.remove_suffix(1);
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](char16_t x, char16_t y) {
    return x == y || (IsSeparator(x) && IsSeparator(y)) || ToUpper(x) == ToUpper(y);
  });
}

bool FileSystemPath::IsPlainName(std::u16string_view text) {
  if (text.empty() || text == u"." || text == u"..") return false;
  return std::none_of(text.begin(), text.end(), [](char16_t unit) {
    return unit < 0x20 || (unit >= 0x7F && unit < 0xA0) || IsSeparator(unit) || unit == u':' ||
           unit == u'*' || unit == u'?';
  });
}

String JoinPath(std::u16string_view folder, std::u16string_view name) {
  FileSystemPath path(folder);
  path.AppendFile(name);
  return path.Text();
}

}  // namespace Vrel
