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

void CopyBrokerFiles(IPropertySet* properties, bool relative,
                     const std::function<String()>& make_folder) {
  String folder;
  std::set<String> names;
  ChangeBrokerPaths(properties, [&](String* path) {
    if (!FileExists(*path) && !FolderExists(*path)) return;
    if (names.empty()) folder = make_folder();
    String file = FileSystemPath(*path).GetName();
    while (!names.insert(file).second) file += u'_';
    CopyTree(*path, JoinPath(folder, file));
    *path = JoinPath(relative ? FileSystemPath(folder).GetName() : folder, file);
  });
}

}  // namespace Vrel
