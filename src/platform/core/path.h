// Path texts in canonical form, any length. Nothing here asks the file system.
//
//   FileSystemPath path(u"C:/data/Streets.loc");
//   path.SetExtension(u".lox");                    // C:\data\Streets.lox
#ifndef PLATFORM_CORE_PATH_H_
#define PLATFORM_CORE_PATH_H_

#include "platform/core/text.h"

namespace Vrel {

// Both separators are taken. Doubled separators, "." and ".." are resolved, a last separator stays.
// The result has "/" throughout when the path begins with a separator, and "\" when it is relative,
// has a drive or is a share (begins with "\\").
class FileSystemPath {
 public:
  FileSystemPath() = default;
  FileSystemPath(std::u16string_view path);

  const String& Text() const { return text_; }
  const char16_t* c_str() const { return text_.c_str(); }
  bool IsEmpty() const { return text_.empty(); }

  bool IsAbsolute() const;  // a drive with a separator, a share, or a leading separator
  void MakeAbsolute();      // a relative one against the current folder

  // Of "a\b\c": "a\b\" with the last separator kept, else "a\b".
  String GetPath(bool keep_separator) const;
  String GetName() const;       // all after the last separator; empty for "a\b\"
  String GetBaseName() const;   // the name before its last dot
  String GetExtension() const;  // from the last dot of the name, dot included, or empty

  // Exactly one separator between; nothing in front when the path is empty.
  void AppendFile(std::u16string_view name);
  // Replaces what GetExtension gives, or appends; with or without the leading dot.
  void SetExtension(std::u16string_view extension);
  void SetBaseName(std::u16string_view name);  // folder and extension stay

  // Ignores letter case, the kind of separator and one last separator.
  static bool EqualNoCase(std::u16string_view a, std::u16string_view b);
  // False for an empty text, ".", "..", a separator, ":", "*", "?" or a control unit. Ask before a
  // stored or given text becomes a file name.
  static bool IsPlainName(std::u16string_view text);

 private:
  String text_;
};

// folder + separator + name, as AppendFile does it.
String JoinPath(std::u16string_view folder, std::u16string_view name);

}  // namespace Vrel

#endif  // PLATFORM_CORE_PATH_H_
