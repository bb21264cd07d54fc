#include "platform/core/installation.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kOwnFolder = u"Vrel";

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

String AccountHome() {
  passwd entry;
  passwd* found = nullptr;
  char buffer[4096];
  getpwuid_r(geteuid(), &entry, buffer, sizeof(buffer), &found);
  return found ? ToWide(found->pw_dir) : u"/";
}

// Whether a folder that may not exist yet is or would be the user's. "sudo -E" and the like keep the
// home of another one: he could not use what root makes there, and root must load no libraries of his.
// Network file systems may show other owners than the system knows, so a new file is compared with
// the folder.
bool IsUsers(const String& folder) {
  std::filesystem::path place = NativePath(folder);
  struct stat status = {}, made;
  while (stat(place.c_str(), &status) != 0 && place.has_relative_path()) {
    place = place.parent_path();
  }
  CFile file;
  return status.st_uid == geteuid() || status.st_uid == 0 ||
         (file.CreateScratch(ScratchHold::NewPath(ToWide(place.string()))) &&
          fstat(file.Descriptor(), &made) == 0 && made.st_uid == status.st_uid);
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
    const std::u16string_view usual = u".local/share";
    // A relative path in the variable does not count.
    String chosen = GetEnvironment("XDG_DATA_HOME");
    const String home = GetEnvironment("HOME"), of_account = JoinPath(AccountHome(), usual);
    if (!chosen.starts_with(u'/')) chosen = home.empty() ? of_account : JoinPath(home, usual);
    for (const String& place : {chosen, of_account}) {
      const String own = JoinPath(Folder(place), kOwnFolder) + u'/';
      if (!IsUsers(own)) continue;
      for (size_t end = own.find(u'/', 1); end != own.npos; end = own.find(u'/', end + 1)) {
        mkdir(NativePath(own.substr(0, end)).c_str(), 0700);  // whatever the user's mask allows
      }
      if (IsUsers(own)) return Folder(place);  // nobody else was faster
    }
    // As with a home in /tmp, where somebody else has made these folders.
    return String(u"/nonexistent/");
  }();
  return folder;
}

String GetSettingsDir() { return JoinPath(GetAppDataRoamingDir(), kOwnFolder); }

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
