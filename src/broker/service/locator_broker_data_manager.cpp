/*
 * Moves index files between a locator's storage and a folder, lists the fields of an index and
 * writes down the words of chosen fields. Each call checks its pointers, then works inside Guard,
 * which makes an HRESULT of what is thrown. A LocatorPlace resolves the path to a workspace and a
 * name for the other steps. Field names lead to files and dictionaries through their position in
 * the index.
 */
#include "broker/service/locator_broker_data_manager.h"

#include <algorithm>

#include "broker/service/recognition_data.h"
#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/system/privacy.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

// ---- The locator -------------------------------------------------------------------------------

struct LocatorPlace {
  explicit LocatorPlace(const char16_t* path)
      : workspace(OpenFolderOfLocator(path)),
        name(FileSystemPath(path).GetBaseName()),
        original(FilesOfLocator(path)) {}

  ComPtr<LE::IFileStorage> OpenStorage() const {
    ComPtr<LE::IFileStorage> storage;
    Check(OpenLocatorStorageFromName(workspace.Get(), name.c_str(), storage.Out()));
    return storage;
  }

  ComPtr<ILocatorWorkspace> workspace;
  String name;
  // A place has to outlive the writing of what is made from its locator. The temporary in
  // CopyStorageToFolder does: it lasts until CopyToFolder has returned.
  AsPrivateAs original;  // whatever is made of the locator
};

CHndl<CGGDataManager> OpenIndex(const LocatorPlace& place) {
  ComPtr<LE::IFileStorageOpener> storage;
  Check(LE::CFileStorageOpener::CreateForName(place.workspace.Get(), place.name.c_str(),
                                              storage.Out()));
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  auto index = MakeEngineObject<CGGDataManager>();
  // The factory needs its storage first, since the index loads its files through it.
  files->Init(storage.Get());
  index->LoadIndexDirectory(files);
  return index;
}

// By position.
StringArray ReadFieldNames(const CHndl<CGGDataManager>& index) {
  CHndl<CDataFieldsInfo> fields;
  CheckDone(index->GetDataFieldsInfo(&fields));
  // The next position to ask for is the number of names so far. Fields without a name must stay in
  // the list, as dropping one would shift the positions behind it, by which files and dictionaries
  // are found.
  StringArray names;
  const char16_t* name = nullptr;
  while (fields->GetFieldName(static_cast<uint32_t>(names.size()), &name)) names.push_back(name);
  return names;
}

StringArray ReadTexts(IStringList* list) {
  StringArray texts;
  for (int32_t i = 0, count = CountOf(list); i < count; ++i) {
    BString text;
    Check(list->Element(i, text.Out()));
    texts.push_back(text.Str());
  }
  return texts;
}

// ---- Copying -----------------------------------------------------------------------------------

// Nothing but an index: others may have put a ".profile" into theirs.
template <class IsWanted>
void CopyToFolder(const LocatorPlace& locator, const char16_t* folder, IsWanted&& is_wanted) {
  // Opened before the folder is created, so that a locator that cannot be opened leaves no empty
  // folder behind.
  const ComPtr<LE::IFileStorage> source = locator.OpenStorage();
  ComPtr<LE::IFileStorage> target;
  CreateFolder(folder);  // unless it is there
  Check(LE::FolderStorage::CreateForFolder(folder, target.Out()));
  // The callback returns true for what is left out. A file must be wanted by the caller and also
  // belong to the index or its suggestions, so naming some other file does not bring it along.
  Check(CopyStorage(source.Get(), target.Get(), {}, [&](std::string_view name) {
    const String file = ToWide(name);
    return !is_wanted(file) || !(CGGDataManager::IsComponent(file) || IsSuggestionsItem(name));
  }));
}

bool IsAnyFile(const String&) { return true; }

}  // namespace

HRESULT LocatorBrokerDataManager::CopyStorageToFolder(const char16_t* locator,
                                                      const char16_t* folder) {
  if (!locator || !folder) return E_INVALIDARG;
  return Guard([&] { CopyToFolder(LocatorPlace(locator), folder, IsAnyFile); });
}

HRESULT LocatorBrokerDataManager::CopyFieldIndexFiles(const char16_t* locator,
                                                      const char16_t* folder, IStringList* fields) {
  if (!locator || !folder || !fields) return E_INVALIDARG;
  return Guard([&] {
    const LocatorPlace place(locator);
    const StringArray wanted = ReadTexts(fields), names = ReadFieldNames(OpenIndex(place));
    StringArray positions;  // as they stand in the names of the files
    for (uint32_t i = 0; i < names.size(); ++i) {
      // Names must match exactly, case included. Fields that the index lacks are passed over; if
      // none is found, no file is copied, yet the folder is created.
      if (!names[i].empty() && std::ranges::count(wanted, names[i])) {
        positions.push_back(ComponentName(i, {}));
      }
    }
    CopyToFolder(place, folder, [&](const String& file) {
      return std::ranges::count(positions, FileSystemPath(file).GetBaseName()) > 0;
    });
  });
}

HRESULT LocatorBrokerDataManager::CopyNamedStorageFiles(const char16_t* locator,
                                                        const char16_t* folder,
                                                        IStringList* names) {
  if (!locator || !folder || !names) return E_INVALIDARG;
  return Guard([&] {
    const StringArray wanted = ReadTexts(names);
    CopyToFolder(LocatorPlace(locator), folder, [&](const String& file) {
      // Unlike field names, file names match in either case.
      return std::ranges::any_of(
          wanted, [&](const String& name) { return CompareNoCase(name, file) == 0; });
    });
  });
}

HRESULT LocatorBrokerDataManager::ListIndexFieldNames(const char16_t* locator,
                                                      IStringList* fields) {
  if (!locator || !fields) return E_INVALIDARG;
  return Guard([&] {
    for (const String& name : ReadFieldNames(OpenIndex(LocatorPlace(locator)))) {
      // Added to what the list already holds; it is not emptied first.
      if (!name.empty()) Check(fields->Add(name.c_str()));
    }
  });
}

HRESULT LocatorBrokerDataManager::ImportFolderIntoLocatorStorage(const char16_t* folder,
                                                                 const char16_t* locator) {
  if (!folder || !locator) return E_INVALIDARG;
  return Guard([&] {
    const LocatorPlace place(locator);
    ComPtr<LE::IFileStorage> source;
    Check(LE::FolderStorage::CreateForFolder(folder, source.Out()));
    std::vector<FolderEntry> files;
    ListFolder(folder, u"*", &files);
    // The new storage is made from these files, so they join the originals before anything is
    // written.
    for (const FolderEntry& file : files) AsPrivateAs::Add(NativePath(JoinPath(folder, file.name)));
    // No filter is given here, in contrast to CopyToFolder, so files that are not part of an index
    // go in, too.
    return ReplaceLocatorStorage(
        place.workspace.Get(), place.name.c_str(), nullptr,
        [&](LE::IFileStorage* storage) { return CopyStorage(source.Get(), storage); });
  });
}

HRESULT LocatorBrokerDataManager::StoreWords(const char16_t* locator, const char16_t* folder,
                                             IStringList* fields) {
  if (!locator || !folder || !fields) return E_INVALIDARG;
  return Guard([&] {
    const LocatorPlace place(locator);
    const CHndl<CGGDataManager> index = OpenIndex(place);
    const StringArray wanted = ReadTexts(fields), names = ReadFieldNames(index);
    // Filled by running through the index and not through the given names, so positions ascend and
    // come once each, even if a name is given twice.
    std::vector<uint32_t> positions;
    for (uint32_t i = 0; i < names.size(); ++i) {
      if (!names[i].empty() && std::ranges::count(wanted, names[i])) positions.push_back(i);
    }
    // Fields that are only shown in answers have no dictionary of words.
    std::erase_if(positions, [&](uint32_t field) {
      CHndl<CGGDictionaryI> words;
      return !index->GetDictionaryByField(field, &words);
    });
    // Comes after the fields without a dictionary are gone, so naming nothing but such fields
    // fails here, before anything is stored.
    if (positions.empty()) {
      return FailWith(E_INVALIDARG,
                      u"The index of %s has words in none of the given fields, but has %s.",
                      locator, names);
    }
    StoreLocatorWords(*index, positions, folder);
    return S_OK;
  });
}

}  // namespace Vrel
