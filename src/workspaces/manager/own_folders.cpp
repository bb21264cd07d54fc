#include "workspaces/manager/own_folders.h"

#include <algorithm>
#include <functional>

#include "interfaces/workspaces/names/enum_locator.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/system/temp_folder_path.h"
#include "workspaces/folder/locator_file.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/broker_files.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kMarker = u".packaging", kFiles = u" files";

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

// Whether a property holds a path through a folder of this name. With `parent`, the folder has to
// lie directly in it.
bool NamesFolder(const std::vector<NameValuePair>& entry, const String& name,
                 const String& parent = {}) {
  constexpr std::u16string_view kSeparators = u"/\\", kStarts = u"\"'(=", kEnds = u"/\\\"';)";
  const auto is_parent = [&](std::u16string_view path) {
    String folder(Trim(path));
    std::ranges::replace(folder, u'\\', u'/');
    return folder.empty() || folder == u"./" || folder == JoinPath(parent, u"");
  };
  return std::ranges::any_of(entry, [&](const NameValuePair& pair) {
    const std::u16string_view text = pair.second;
    for (size_t at = text.find(name); at != text.npos; at = text.find(name, at + 1)) {
      const size_t end = at + name.size();
      if (end < text.size() && kEnds.find(text[end]) == kEnds.npos) continue;
      const size_t start = text.find_last_of(kStarts, at) + 1;  // 0 when there is none
      if (at != start && kSeparators.find(text[at - 1]) == kSeparators.npos) continue;
      if (parent.empty() || is_parent(text.substr(start, at - start))) return true;
    }
    return false;
  });
}

// "Town files", or "Town 2 files" where there was one already.
bool HoldsFilesOf(const String& composite, const String& folder) {
  return folder.size() >= composite.size() + kFiles.size() && folder.ends_with(kFiles) &&
         CompareNoCase(folder.substr(0, composite.size()), composite) == 0 &&
         std::all_of(folder.begin() + composite.size(), folder.end() - kFiles.size(),
                     [](char16_t unit) { return unit == u' ' || IsDigit(unit); });
}

bool IsNumber(const String& name) { return name.size() == 2 && std::ranges::all_of(name, IsDigit); }

// Calls visit(composite) for each marker that a killed process of this user has left, then deletes
// the marker.
void ForEachLeftMarker(const String& folder, const std::function<void(const String&)>& visit) {
  std::vector<FolderEntry> markers;
  if (!ListFolder(folder, u"*.packaging", &markers)) return;
  for (const FolderEntry& marker : markers) {
    PathClaim left;
    if (!left.TakeOver(JoinPath(folder, marker.name))) continue;
    if (!left.IsOwn()) {
      left.Leave();
      continue;
    }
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

HRESULT DeleteWithOwnFolders(const String& folder, const String& name, const String& first_name) {
  return Guard([&] {
    const std::vector<NameValuePair> entry = ReadEntry(JoinPath(folder, name + u".loc"));
    std::vector<FolderEntry> own, locators;
    ListFolder(folder, u"*", &own);
    std::erase_if(own, [&](const FolderEntry& each) {
      return !each.is_folder || each.is_link ||
             !(IsNumber(each.name) || HoldsFilesOf(first_name, each.name)) ||
             !NamesFolder(entry, each.name, folder);
    });
    if (!own.empty()) ListFolder(folder, u"*.loc", &locators);
    for (const FolderEntry& other : locators) {
      if (CompareNoCase(other.name, name + u".loc") == 0) continue;
      const auto needed = ReadEntry(JoinPath(folder, other.name));
      std::erase_if(own, [&](const FolderEntry& each) { return NamesFolder(needed, each.name); });
    }
    for (const FolderEntry& each : own) {
      const String path = JoinPath(folder, each.name);
      ForEachLeftMarker(path, [](const String&) {});  // else the folder would hold something else
      if (!IsNumber(each.name)) {
        DeleteBrokerFiles(path, [&](const String& name) { return NamesFolder(entry, name); });
        continue;
      }
      for (const auto& [key, value] : entry) {
        const bool is_name = key.starts_with(u"CL.") && key.ends_with(u".Name");
        if (is_name && FileExists(JoinPath(path, value + u".loc"))) {
          Check(DeleteWithOwnFolders(path, value, value));
        }
      }
      // Listing finishes interrupted changes, whose files would keep the folder from removal.
      ComPtr<IEnumLocatorName> rest;
      LocatorWorkspace::Open(path)->GetLocatorNames(ILocatorWorkspace::kBoth, nullptr, rest.Out());
      RemoveFolder(path);
    }
    const HRESULT hr = LocatorWorkspace::Open(folder)->DeleteLocator(name.c_str());
    return hr == kLocatorNotFound ? S_OK : hr;
  });
}

}  // namespace Vrel
