// Where the library is installed, where the user's data and temporary files go, the language of the
// messages. Folders exist, are absolute and end in a separator. What is read once does not change
// while the process runs.
#ifndef PLATFORM_CORE_INSTALLATION_H_
#define PLATFORM_CORE_INSTALLATION_H_

#include "platform/core/text.h"

namespace Vrel {

namespace VrelSxS {
// Two name parts of the registry paths, from VREL_INSTALLATION ("first second"); else both empty,
// and then paths are not mapped.
void GetCurrentInstallation(String* first, String* second);
String AppendProductAndVersion();  // "Vrel10.8"
// From VREL_HOME, else GetLibraryInstallDir.
String GetCurrentInstallDir();
// The data folder of the installation that the library belongs to, else where the library lies.
String GetLibraryInstallDir();
struct BuildInformation {
  int32_t major;
  float minor;
  int32_t build;
};
BuildInformation GetCurrentBuildInformation();  // 10, 8.0, 0
}  // namespace VrelSxS

namespace VrelOSDir {
String GetTempPathW();  // from TMPDIR, else the system's
// XDG_DATA_HOME or its default, made when missing. Where the variables name the home of another user,
// that of the account, and a folder that nobody has if that is another's, too.
String GetAppDataRoamingDir();
String GetSettingsDir();  // "Vrel" in it, made too, without a separator
}  // namespace VrelOSDir

namespace VrelLocale {
String GetUILangIDString();  // such as "de"; empty for none
}  // namespace VrelLocale

}  // namespace Vrel

#endif  // PLATFORM_CORE_INSTALLATION_H_
