/*
 * Finds a name for a new locator by trying the wanted name and then numbered variants of it until
 * one is free. MakeUniqueLocatorName runs the loop, MakeCandidateName builds each attempt, and
 * IsTaken asks first the workspace and then the folder, where FindIndex and FindLocatorFile tell
 * which files would belong to the name.
 */
#include "workspaces/names/unique_locator_name.h"

#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/text.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/folder/locator_workspace.h"

namespace Vrel {

namespace {

// The limit holds for the name without its owner, and the number is paid for out of it. With a
// limit of 10, "Streetnames" and 2 become "Streetna 2". Without workspace rules the limit is 256
// and the name is not split.
String MakeCandidateName(std::u16string_view name, int32_t number, ILocatorWorkspace* workspace) {
  int32_t longest = 256;
  String owner, bare_name(name);
  if (const auto rules = QueryFor<ILocatorWorkspaceImpl>(workspace)) {
    BString owner_text, name_text;
    Check(rules->GetMaxNameLength(&longest));
    Check(rules->SplitName(String(name).c_str(), owner_text.Out(), name_text.Out()));
    owner = owner_text.Str();
    bare_name = name_text.Str();
  }
  const String suffix = number ? Format(u" %d", number) : String();
  bare_name.resize(std::min(bare_name.size(), static_cast<size_t>(longest) - suffix.size()));
  return (owner.empty() ? owner : owner + u".") + bare_name + suffix;
}

bool IsTaken(const String& name, ILocatorWorkspace* workspace) {
  ComPtr<ILocatorName> found;
  if (Succeeded(workspace->GetLocatorName(name.c_str(), found.Out()))) return true;
  const String folder = FileSystemPath(FindIndex(workspace, name)).GetPath(true);
  // A name that leads to no folder is judged by the workspace's answer alone.
  if (folder.empty()) return false;
  PathClaim claim;
  if (claim.TakeOver(LocatorWorkspace::GetClaimPath(folder, name))) {
    claim.Leave();  // what a killed process has left beside its claim gives way
    return false;
  }
  // The error is that of the failed TakeOver, so it is read before another call can change it. A
  // claim that someone else holds makes the name taken even while no file is there.
  return LastError() == kErrorSharing || !FindLocatorFile(workspace, name).empty();
}

}  // namespace

String FindIndex(ILocatorWorkspace* workspace, const String& name) {
  const auto files = QueryFor<ILocatorWorkspaceImpl>(workspace);
  BString index;
  if (!files || !QueryFor<ILocalLocatorWorkspace>(workspace)) return {};
  Check(files->GetIndexTableName(name.c_str(), index.Out()));
  return index.Str();
}

String FindLocatorFile(ILocatorWorkspace* workspace, const String& name) {
  const String index = FindIndex(workspace, name);
  if (index.empty()) return {};
  for (const String& file : FilesOfLocator(index)) {  // all have one name
    if (FileExists(file)) return file;
  }
  return {};
}

String IdentityOfLocator(ILocatorWorkspace* workspace, const String& name) {
  String identity;
  const String file = FindLocatorFile(workspace, name);
  // FindLocatorFile may also give another file that stands in the way; only a ".loc" file has an
  // identity here.
  return file.ends_with(u".loc") && GetFileIdentity(file, &identity) ? identity : String();
}

String MakeUniqueLocatorName(std::u16string_view name, ILocatorWorkspace* workspace) {
  // The default workspace knows the user's own locators by qualified names only.
  String prefix;
  BString path;
  const auto folder = QueryFor<ILocalLocatorWorkspace>(workspace);
  // An empty path that was got without an error marks the default workspace.
  if (folder && Succeeded(folder->GetFolderPath(path.Out())) && path.IsEmpty()) {
    prefix = GetUserName() + u".";
  }
  String candidate = MakeCandidateName(name, 0, workspace);
  // Both spellings have to be free, the bare one and, in the default workspace, the one with the
  // user in front.
  for (int32_t number = 2;
       IsTaken(candidate, workspace) || (!prefix.empty() && IsTaken(prefix + candidate, workspace));
       ++number) {
    candidate = MakeCandidateName(name, number, workspace);
  }
  SetErrorInfo(nullptr);  // that of the last look-up
  return candidate;
}

}  // namespace Vrel
