#include "module/workspaces/settings.h"

#include <tuple>

#include "interfaces/locators/locator_metadata.h"
#include "module/workspaces/maker_keys.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/process.h"

namespace Vrel {

using VrelSxS::BuildInformation;

namespace {

void MakeFolder(std::u16string_view path) {
  if (!FolderExists(path)) CreateFolder(path);
}

bool ParseBuildVersion(std::u16string_view text, BuildInformation* out) {
  const StringArray parts = DelimitedList(text, u".", true, true);
  if (parts.empty() || parts.size() > 4) return false;
  *out = {ToNumber<int32_t>(std::u16string_view(parts[0])), 0, 0};
  double minor = 0;
  if (parts.size() > 1) minor += ToNumber<double>(std::u16string_view(parts[1]));
  if (parts.size() > 2) minor += ToNumber<double>(std::u16string_view(u"0." + parts[2]));
  if (parts.size() > 3) out->build = ToNumber<int32_t>(std::u16string_view(parts[3]));
  out->minor = static_cast<float>(minor);
  return true;
}

bool IsAtMost(const BuildInformation& a, const BuildInformation& b) {
  return std::tie(a.major, a.minor, a.build) <= std::tie(b.major, b.minor, b.build);
}

}  // namespace

String GetDefaultLocatorFolder(bool per_machine) {
  String folder;
  const String path =
      u"Software\\Vrel\\" + VrelSxS::AppendProductAndVersion() + u"\\Kovrantel\\Locator\\Settings";
  HKEY key;
  if (RegOpenMakerKey(per_machine ? HKEY_LOCAL_MACHINE : HKEY_CURRENT_USER, path, &key) == 0 &&
      RegReadText(key, u"", u"LocatorDirectory", &folder)) {
    MakeFolder(folder);
  } else if (per_machine) {
    // Whoever sets VREL_HOME means those styles, also when there are some beside the library.
    static const char here = 0;
    if (GetEnvironment("VREL_HOME").empty()) {
      folder = JoinPath(FileSystemPath(LibraryPath(&here)).GetPath(true), u"Locators");
    }
  } else {
    folder = JoinPath(VrelOSDir::GetSettingsDir(), u"Locators");
    MakeFolder(folder);
  }
  if (!FolderExists(folder)) folder = JoinPath(VrelSxS::GetCurrentInstallDir(), u"Locators");
  return JoinPath(folder, u"");
}

String GetLocatorFolderPath(bool per_machine) {
  const String folder = GetDefaultLocatorFolder(per_machine);
  const String translated = JoinPath(JoinPath(folder, VrelLocale::GetUILangIDString()), u"");
  return FolderExists(translated) ? translated : folder;
}

StringArray FoldersSharedByStyles() {
  return {JoinPath(GetDefaultLocatorFolder(/*per_machine=*/true), u"shared/"),
          JoinPath(VrelSxS::GetLibraryInstallDir(), u"Locators/shared/")};
}

bool IsReleaseOlderThan92(IVrelLocatorReleaseInfo* release) {
  BString text;
  if (!release || Failed(release->GetVersion(text.Out()))) return true;
  const StringArray parts = DelimitedList(text, u".", true, true);
  if (parts.empty()) return true;
  const int32_t major = ToNumber<int32_t>(std::u16string_view(parts[0]));
  const int32_t minor = parts.size() > 1 ? ToNumber<int32_t>(std::u16string_view(parts[1])) : 0;
  return major < 9 || (major == 9 && minor < 2);
}

bool CheckBuildVersion(std::u16string_view version, BuildInformation running) {
  if (running.major == 10 && running.minor < 3) running.minor = 3;
  const StringArray bounds = DelimitedList(version, u"-", true, false);
  if (bounds.empty()) return true;
  if (bounds.size() > 2) return false;
  BuildInformation from, to;
  if (bounds.size() == 1 || !bounds[0].empty()) {
    if (!ParseBuildVersion(bounds[0], &from) || !IsAtMost(from, running)) return false;
  }
  return bounds.size() == 1 || (ParseBuildVersion(bounds[1], &to) && IsAtMost(running, to));
}

}  // namespace Vrel
