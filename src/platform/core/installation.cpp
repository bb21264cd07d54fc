#include "platform/core/installation.h"

#include <pwd.h>
#include <unistd.h>

#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

// In canonical form, absolute, with a separator at the end.
String Folder(std::u16string_view path) {
  FileSystemPath folder(path);
  folder.MakeAbsolute();
  return folder.Text().ends_with(u'/') ? folder.Text() : folder.Text() + u'/';
}

// The folder that a variable names, or an empty text when it names none.
String FolderFromEnvironment(const char* variable) {
  String path = GetEnvironment(variable);
  return !path.empty() && FolderExists(path) ? Folder(path) : String();
}

String HomeFolder() {
  String home = GetEnvironment("HOME");
  if (!home.empty()) return home;
  passwd entry;
  passwd* found = nullptr;
  char buffer[4096];
  getpwuid_r(geteuid(), &entry, buffer, sizeof(buffer), &found);
  return found ? ToWide(found->pw_dir) : u"/";
}

}  // namespace

namespace VrelSxS {

void GetCurrentInstallation(String* first, String* second) {
  static const StringArray parts =
      DelimitedList(GetEnvironment("VREL_INSTALLATION"), u" ", true, true);
  *first = parts.size() > 0 ? parts[0] : String();
  *second = parts.size() > 1 ? parts[1] : String();
}

String AppendProductAndVersion() { return u"Vrel10.8"; }

String GetCurrentInstallDir() {
  static const String folder = [] {
    const String home = FolderFromEnvironment("VREL_HOME");
    return home.empty() ? GetLibraryInstallDir() : home;
  }();
  return folder;
}

String GetLibraryInstallDir() {
  static const String folder = [] {
    static const char here = 0;
    const String library = FileSystemPath(LibraryPath(&here)).GetPath(true);
    const String data = JoinPath(library, ToWide(VREL_DATA_FOLDER));
    return Folder(FolderExists(data) ? data : library);
  }();
  return folder;
}

BuildInformation GetCurrentBuildInformation() { return {10, 8.0f, 0}; }

}  // namespace VrelSxS

namespace VrelOSDir {

String GetTempPathW() {
  static const String folder = [] {
    String chosen = FolderFromEnvironment("TMPDIR");
    return chosen.empty() ? u"/tmp/" : chosen;
  }();
  return folder;
}

String GetAppDataRoamingDir() {
  static const String folder = [] {
    // A relative path in the variable does not count.
    String chosen = GetEnvironment("XDG_DATA_HOME");
    if (!chosen.starts_with(u'/')) chosen = JoinPath(HomeFolder(), u".local/share");
    chosen = Folder(chosen);
    for (size_t end = chosen.find(u'/', 1); end != String::npos; end = chosen.find(u'/', end + 1)) {
      CreateFolder(std::u16string_view(chosen).substr(0, end));
    }
    return chosen;
  }();
  return folder;
}

}  // namespace VrelOSDir

namespace VrelLocale {

String GetUILangIDString() {
  static const String language = [] {
    String name;
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
      if (name.empty()) name = GetEnvironment(variable);
    }
    // "de_DE.UTF-8" gives "de". It becomes part of file names, so nothing but letters.
    size_t length = 0;
    while (length < name.size() && name[length] < 128 && IsAlpha(name[length])) ++length;
    name.resize(length);
    MakeLower(&name);
    return length == 2 || length == 3 ? name : String();
  }();
  return language;
}

}  // namespace VrelLocale

}  // namespace Vrel
