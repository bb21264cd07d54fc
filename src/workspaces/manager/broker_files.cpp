#include "workspaces/manager/broker_files.h"

#include <set>
#include <utility>

#include "module/diag/locator_log.h"
#include "module/workspaces/broker_paths.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "suggest/priority_table.h"

namespace Vrel {

namespace {

[[noreturn]] void FailToCopy() { throw StatusError{HResultFromSystemError(LastError())}; }

// Whether the broker reads a file with this content: a document with names or categories, priorities,
// or ready answers.
bool IsBrokerFile(const String& path) {
  return Succeeded(Guard([&] {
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
  }));
}

// Makes the folder of the copies and calls copy(from, to) for each file, or for each folder, but for
// links.
template <class Copy>
void ForEachIn(const String& from, const String& to, bool folders, const Copy& copy) {
  std::vector<FolderEntry> entries;
  if (!(CreateFolder(to) || FolderExists(to)) || !ListFolder(from, u"*", &entries)) FailToCopy();
  for (const FolderEntry& entry : entries) {
    if (entry.is_folder != folders || entry.is_link) continue;
    if (entry.name == u"." || entry.name == u"..") continue;
    copy(JoinPath(from, entry.name), JoinPath(to, entry.name));
  }
}

// An index has its definition beside it.
void CopyIndex(const String& from, const String& to) {
  if (!FileExists(JoinPath(from, FileSystemPath(from).GetName() + u".loc.xml"))) return;
  ForEachIn(from, to, /*folders=*/false, [](const String& file, const String& copy) {
    if (!CopyFile(file, copy)) FailToCopy();
  });
}

// Nothing else that lies in the folder belongs to the broker.
void CopyRecognitionData(const String& from, const String& to) {
  ForEachIn(from, to, /*folders=*/true, [](const String& data, const String& copy) {
    const String name = FileSystemPath(data).GetName();
    if (name == u"Freq") ForEachIn(data, copy, /*folders=*/true, CopyIndex);
    if (name == u"Global" || name == u"Address") CopyIndex(data, copy);
  });
}

}  // namespace

void CopyBrokerFiles(IPropertySet* properties, bool relative,
                     const std::function<String()>& make_folder) {
  String folder;
  std::set<String> names;
  ChangeBrokerPaths(properties, [&](String* path) {
    const bool is_folder = FolderExists(*path);
    if (!is_folder && !FileExists(*path)) return;
    if (!is_folder && !IsBrokerFile(*path)) {
      SetErrorInfo(nullptr);
      LocatorLogW(u"The broker's file %s is not copied: brokers read no such file.\n", *path);
      return;
    }
    if (names.empty()) folder = make_folder();
    String file = FileSystemPath(*path).GetName();
    while (!names.insert(file).second) file += u'_';
    const String copy = JoinPath(folder, file);
    if (is_folder) {
      CopyRecognitionData(*path, copy);
    } else if (!CopyFile(*path, copy)) {
      FailToCopy();
    }
    *path = JoinPath(relative ? FileSystemPath(folder).GetName() : folder, file);
  });
}

}  // namespace Vrel
