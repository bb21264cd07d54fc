#include "workspaces/manager/broker_files.h"

#include <set>
#include <utility>

#include "module/workspaces/broker_paths.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

void CopyTree(const String& from, const String& to) {
  if (!FolderExists(from)) {
    if (!CopyFile(from, to)) throw StatusError{HResultFromSystemError(LastError())};
    return;
  }
  std::vector<FolderEntry> entries;
  if (!(CreateFolder(to) || FolderExists(to)) || !ListFolder(from, u"*", &entries)) {
    throw StatusError{HResultFromSystemError(LastError())};
  }
  for (const FolderEntry& entry : entries) {
    const String path = JoinPath(from, entry.name);
    // Links to folders could lead in a circle.
    if (entry.name == u"." || entry.name == u".." || (entry.is_link && FolderExists(path))) {
      continue;
    }
    CopyTree(path, JoinPath(to, entry.name));
  }
}

}  // namespace

void CopyBrokerFiles(IPropertySet* properties, const String& name, const String& folder,
                     bool relative, const std::function<void(const String&)>& make_folder) {
  const String own_folder = name + u" files", target = JoinPath(folder, own_folder);
  std::set<String> names;
  ChangeBrokerPaths(properties, [&](String* path) {
    if (!FileExists(*path) && !FolderExists(*path)) return;
    if (names.empty()) make_folder(target);
    String file = FileSystemPath(*path).GetName();
    while (!names.insert(file).second) file += u'_';
    CopyTree(*path, JoinPath(target, file));
    *path = JoinPath(relative ? own_folder : target, file);
  });
}

}  // namespace Vrel
