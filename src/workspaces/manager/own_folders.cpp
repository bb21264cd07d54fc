#include "workspaces/manager/own_folders.h"

#include <algorithm>
#include <functional>

#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/system/temp_folder_path.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kMarker = u".packaging";

// The properties in an entry file; none when there is no such file.
std::vector<NameValuePair> ReadEntry(const String& path) {
  LocatorFileHeader header;
  std::vector<NameValuePair> pairs;
  const ComPtr<IPropertySet> properties = NewPropertySet();
  if (Succeeded(ReadLocatorFile(path, &header, properties.Get()))) {
    Check(PropertySetToNameValuePairs(properties.Get(), &pairs));
  }
  return pairs;
}

// Whether a property holds a path through a folder of this name.
bool NamesFolder(const std::vector<NameValuePair>& entry, const String& name) {
  constexpr std::u16string_view kBefore = u"/\\\"'(=", kAfter = u"/\\\"';)";
  return std::ranges::any_of(entry, [&](const NameValuePair& pair) {
    const std::u16string_view text = pair.second;
    for (size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1)) {
      const size_t end = at + name.size();
      if ((at == 0 || kBefore.find(text[at - 1]) != text.npos) &&
          (end == text.size() || kAfter.find(text[end]) != text.npos)) {
        return true;
      }
    }
    return false;
  });
}

// Calls visit(composite) for each marker that a killed process of this user has left, then deletes
// the marker.
void ForEachLeftMarker(const String& folder, const std::function<void(const String&)>& visit) {
  std::vector<FolderEntry> markers;
  if (!ListFolder(folder, u"*.packaging", &markers)) return;
  for (const FolderEntry& marker : markers) {
    PathClaim left;
    if (!left.TakeOver(JoinPath(folder, marker.name))) continue;
    visit(marker.name.substr(0, marker.name.size() - kMarker.size()));
  }
}

}  // namespace

bool MakeOwnFolder(const String& composite, const String& path, PathClaim* claim) {
  const String folder = FileSystemPath(path).GetPath(true);
  ForEachLeftMarker(path, [&](const String& left) {
    // A composite that names the folder was written completely: the folder stays.
    if (NamesFolder(ReadEntry(folder + left + u".loc"), FileSystemPath(path).GetName())) return;
    // Moved before it is deleted: half deleted and without a marker it would block the name.
    CTempFolderPath gone(folder);
    if (!gone.Create() || !MoveFile(path, JoinPath(gone.Text(), u"00"), /*replace=*/false)) {
      DeleteFolderTree(path);
    }
  });
  RemoveFolder(path);  // an empty one, from a process that was killed before it made the marker
  if (!CreateFolder(path)) return false;
  claim->Take(JoinPath(path, composite + String(kMarker)));
  return true;
}

}  // namespace Vrel
