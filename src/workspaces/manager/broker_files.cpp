#include "workspaces/manager/broker_files.h"

#include <set>
#include <utility>

#include "index/search/gg_data_manager.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "module/diag/locator_log.h"
#include "module/workspaces/broker_paths.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/data/metadata.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "suggest/priority_table.h"

namespace Vrel {

namespace {

[[noreturn]] void Fail() { throw StatusError{HResultFromSystemError(LastError())}; }

// Whether the broker reads a file with this content: a document with names or categories, priorities,
// or ready answers.
bool IsBrokerFile(const String& path) {
  return Try([&] {
    ComPtr<IXMLDOMDocument> document;
    ComPtr<IXMLDOMNode> top;
    if (Succeeded(LoadXmlDocument(path.c_str(), /*resolve_includes=*/false, document.Out()))) {
      Check(document->selectSingleNode(u"/locators|/categories", top.Out()));
      return top ? S_OK : E_FAIL;
    }
    if (CPriorityTable().Load(path)) return S_OK;
    const auto factory = CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass);
    ComPtr<IWorkspace> answers;
    return factory ? factory->OpenFromPath(path.c_str(), 0, answers.Out()) : E_FAIL;
  });
}

// Calls visit(entry, path) for what lies in a folder, but for links.
template <class Visit>
void ForEachIn(const String& folder, const Visit& visit) {
  std::vector<FolderEntry> entries;
  if (!ListFolder(folder, u"*", &entries)) Fail();
  for (const FolderEntry& entry : entries) {
    if (entry.is_link || entry.name == u"." || entry.name == u"..") continue;
    visit(entry, JoinPath(folder, entry.name));
  }
}

// The files of recognition data. Nothing else that lies in the folder belongs to the broker.
StringArray FilesOfData(const String& data) {
  StringArray files;
  const auto add_index = [&](const FolderEntry& index, const String& folder) {
    if (!FileExists(JoinPath(folder, index.name + u".loc.xml"))) return;
    ForEachIn(folder, [&](const FolderEntry& file, const String& path) {
      if (!file.is_folder &&
          (CGGDataManager::IsComponent(file.name) || file.name == index.name + u".loc.xml" ||
           file.name == index.name + u".lox")) {
        files.push_back(path);
      }
    });
  };
  ForEachIn(data, [&](const FolderEntry& part, const String& path) {
    if (part.name == u"Freq" && part.is_folder) ForEachIn(path, add_index);
    if (part.name == u"Global" || part.name == u"Address") add_index(part, path);
  });
  return files;
}

void CopyRecognitionData(const String& from, const String& to) {
  if (!CreateFolder(to)) Fail();
  const size_t start = JoinPath(from, u"").size();
  for (const String& file : FilesOfData(from)) {
    const String copy = JoinPath(to, file.substr(start));
    const String folder = FileSystemPath(copy).GetPath(false);
    CreateFolder(FileSystemPath(folder).GetPath(false));  // or it is there, as the next one
    CreateFolder(folder);
    if (!CopyFile(file, copy)) Fail();
  }
}

}  // namespace

void CopyBrokerFiles(const NamedBy& broker, IPropertySet* properties, bool relative,
                     const std::function<String()>& make_folder) {
  const OnBehalfOf by(broker);
  String folder;
  std::set<String> names;
  ChangeBrokerPaths(properties, [&](String* path) {
    const bool is_folder = FolderExists(*path);
    if (!is_folder && !FileExists(*path)) return;
    if (!is_folder && !IsBrokerFile(*path)) {
      LocatorLog(u"The broker's file %s is not copied: brokers read no such file.\n", *path);
      return;
    }
    if (names.empty()) folder = make_folder();
    String file = FileSystemPath(*path).GetName();
    while (!names.insert(file).second) file += u'_';
    const String copy = JoinPath(folder, file);
    if (is_folder) {
      CopyRecognitionData(*path, copy);
    } else if (!CopyFile(*path, copy)) {
      Fail();
    }
    *path = JoinPath(relative ? FileSystemPath(folder).GetName() : folder, file);
  });
  by.Check(S_OK);
}

HRESULT CopyMetadata(ILocatorWorkspace* from, const String& name, ILocatorWorkspaceImpl* to,
                     const String& new_name) {
  const auto stored = QueryFor<ILocatorWorkspaceImpl>(from);
  ComPtr<IPropertySet> metadata;
  const HRESULT hr = stored ? stored->GetMetadata(name.c_str(), metadata.Out()) : S_OK;
  if (Failed(hr) && hr != kNoMetadata) return hr;
  return metadata ? to->PutMetadata(new_name.c_str(), metadata.Get()) : S_OK;
}

}  // namespace Vrel
