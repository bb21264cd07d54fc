// A locator workspace that keeps its entries in memory, and locators that note what happens to
// them. Metadata and indexes are files in a folder, as in real stores.
#ifndef TESTS_WORKSPACES_ENTRIES_TEST_STORE_H_
#define TESTS_WORKSPACES_ENTRIES_TEST_STORE_H_

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_events.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_metadata.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/test_locators.h"
#include "platform/data/metadata.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "storage/locator/locator_storage.h"
#include "temp_folder.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/names/locator_name.h"

namespace Vrel {

// Every call that a locator gets, "OnRename Streets" and so on; the one named here fails.
inline std::vector<std::string> calls;
// Compared with the call without its detail: "OnRename" fails for every new name, while OnCreate
// has its reason in the call itself, as in "OnCreate 0". Empty means that none fails.
inline std::string failing_call;
// Logs before it decides, so a call that fails is in the list too.
inline HRESULT Note(const std::string& call, const char16_t* detail = nullptr) {
  calls.push_back(detail ? call + " " + ToUtf8(detail) : call);
  return call == failing_call ? E_ACCESSDENIED : S_OK;
}

// Gives "-" for a missing property, which keeps it apart from an empty one.
inline String TextOf(IPropertySet* set, const char16_t* name) {
  String text;
  GetPropertyAsString(set, name, &text, u"-");
  return text;
}

// Styles and cut files carry this class, and LocatorTest registers TestLocator under it, so all
// three have to agree.
inline constexpr GUID kTestLocatorClass = Uuid("5B0E5F0A-6D0B-4F5D-9E0E-6C1D0B7B4A11");
// Its index is the file <SafeLocatorName>.lox in the folder "DefaultPath".
class TestLocator : public ComObject<ILocator, ILocatorImpl, ILocatorDataset, ILocatorDatasetImpl,
                                     ILocatorEvents, ILocatorMetadata, IVrelLocatorReleaseInfo,
                                     OnDemand<ILocatorStyle>, OnDemand<ILocatorExtraction2>> {
 public:
  HRESULT GetName(BSTR* out) override { return HandOut(name, out); }
  HRESULT GetDescription(BSTR* out) override { return HandOut(description, out); }
  HRESULT SetDescription(const char16_t* text) override {
    description = text;
    return Note("SetDescription", text);
  }
  HRESULT GetCategory(BSTR* out) override { return HandOut(category, out); }
  HRESULT CreateUserInterface(IUnknown**) override { return E_NOTIMPL; }

  // Like the other setters here, it keeps the new value even when the call is told to fail.
  HRESULT SetName(const char16_t* text) override {
    name = text;
    return Note("SetName", text);
  }
  HRESULT SetCategory(const char16_t* text) override {
    category = text;
    return Note("SetCategory", text);
  }
  HRESULT GetProperties(IPropertySet** out) override {
    return CopyPropertySet(properties.Get(), out);
  }
  HRESULT SetProperties(IPropertySet* set) override {
    ComPtr<IPropertySet> copy;
    // Keeps a copy, so what the caller does to its set afterwards does not show up here.
    CopyPropertySet(set, copy.Out());
    properties = copy;
    return Note("SetProperties");
  }

  // Built anew from the present fields at each call, so a name handed out earlier does not follow
  // a rename.
  HRESULT GetLocatorName(ILocatorName** out) override {
    auto stored = MakeObject<LocatorName>();
    stored->SetName(name.c_str());
    stored->SetStyleFlag(is_style ? VARIANT_TRUE : VARIANT_FALSE);
    stored->SetWorkspaceName(workspace.Get());
    *out = stored.Detach();
    return S_OK;
  }
  HRESULT GetLocatorWorkspace(ILocatorWorkspace** out) override {
    // A store set in source wins; otherwise the workspace name is opened, which may give another
    // object for the same place.
    return source ? source.CopyTo(out) : OpenName(workspace.Get(), out);
  }
  HRESULT SetLocatorWorkspaceName(ILocatorWorkspaceName* value) override {
    workspace = ComPtr<ILocatorWorkspaceName>(value);
    return Note("SetLocatorWorkspaceName");
  }

  HRESULT OnCreate(int32_t reason, int32_t, const char16_t* keyword, ITrackCancel*) override {
    // The function is taken out before it runs, so a locator that it creates in turn does not
    // start it again.
    if (const auto other = std::exchange(during_build, {})) other();
    const String index = Index(TextOf(properties.Get(), u"SafeLocatorName"));
    // Without a DefaultPath the index would be "-/Streets.lox", which is relative, and no file is
    // written.
    if (FileSystemPath(index).IsAbsolute()) {  // none in a database
      IndexReplacement::Replace(index, [](const String& path) {
        return std::ofstream(NativePath(path)) << "index" ? S_OK : E_FAIL;
      });
    }
    // Noted only after the index is written, so a failure here leaves a finished file for the
    // caller to deal with.
    return Note("OnCreate " + std::to_string(reason), keyword);
  }
  HRESULT OnDelete(int32_t) override {
    HRESULT hr = Note("OnDelete");
    // A refused deletion leaves the index where it is.
    if (Succeeded(hr)) DeleteFile(Index(TextOf(properties.Get(), u"SafeLocatorName")));
    return hr;
  }
  HRESULT OnRename(const char16_t* new_name, int32_t) override {
    // The old file is found through SafeLocatorName, so the properties must still hold the old
    // name at this point. If the move fails, the call is not noted.
    if (!MoveFile(Index(TextOf(properties.Get(), u"SafeLocatorName")), Index(new_name), false)) {
      return E_FAIL;
    }
    return Note("OnRename", new_name);
  }
  HRESULT OnCopy(ILocatorWorkspace*, const char16_t* new_name, IPropertySet* set, const char16_t*,
                 ITrackCancel*) override {
    // The source comes from this locator's properties, but the target folder from the set passed
    // in, which describes the copy.
    CopyFile(Index(TextOf(properties.Get(), u"SafeLocatorName")),
             JoinPath(TextOf(set, u"DefaultPath"), String(new_name) + u".lox"));
    // A mark in the caller's set, by which a test can tell that this very set was stored.
    set->SetProperty(u"Copied", Variant(true));
    return Note("OnCopy", new_name);
  }

  HRESULT UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                         IPropertySet** out) override {
    // Works on a clone, so the caller's metadata stay as they were and only the result has the
    // marks.
    ComPtr<IClone> source_set = QueryFor<IClone>(metadata);
    ComPtr<IUnknown> copy;
    source_set->Clone(copy.Out());
    ComPtr<IPropertySet> set = copy.As<IPropertySet>();
    // Tells whether the style or the finished locator was asked.
    set->SetProperty(is_style ? u"FromStyle" : u"FromLocator", Variant(name));
    // VARIANT_TRUE is -1, so the comparison turns it into a plain bool.
    set->SetProperty(u"WithReferenceData", Variant(with_reference_data != 0));
    *out = set.Detach();
    return Note("UpdateMetadata");
  }
  HRESULT GetLocatorUiNode(IXMLDOMNode**) override { return E_NOTIMPL; }
  HRESULT GetVersion(BSTR* out) override { return HandOut(release, out); }

  // A cut writes the new locator into the folder.
  HRESULT ExtractByArea(IEnvelope*, IUnknown*, const char16_t*) override { return E_NOTIMPL; }
  HRESULT ExtractByShape(IGeometry*, IUnknown*, const char16_t* folder) override {
    const String file = JoinPath(folder, TextOf(properties.Get(), u"SafeLocatorName"));
    // The index is written whatever the outcome, but the .loc file only for S_OK. With
    // cuts[u"Template"] = E_FAIL, a lone .lox remains, as from a cut that broke off.
    WriteWholeFile(file + u".lox", "part");
    const HRESULT hr = cuts.count(name) ? cuts[name] : S_OK;
    if (hr == S_OK) {
      WriteWholeFile(file + u".loc",
                     "Category = Address\nCLSID = " + ToUtf8(GuidToText(kTestLocatorClass)));
    }
    return hr;
  }

  // With DefaultPath "/t" and the name "Streets" this is "/t/Streets.lox", the same path that
  // TestStore forms for its entries.
  String Index(const String& of) const {
    return JoinPath(TextOf(properties.Get(), u"DefaultPath"), of + u".lox");
  }

  String name = u"Template", description = u"From a test", category = u"Address";
  ComPtr<IPropertySet> properties = NewPropertySet();
  ComPtr<ILocatorWorkspaceName> workspace;
  ComPtr<ILocatorWorkspace> source;  // in place of the one that the name opens
  bool is_style = false;
  // Shared by all locators and not reset by LocatorTest, so a test that changes it has to put it
  // back.
  static inline String release = u"10.0";
  static inline std::function<void()> during_build;  // what others do meanwhile, once
  // What a cut answers by the locator's name; E_NOINTERFACE for one that cannot be cut.
  static inline std::map<String, HRESULT> cuts;

 private:
  // The result loses its type, so it must already point to the base of the interface asked for; a
  // pointer to the whole object would be read with the wrong method table.
  void* QueryMore(const GUID& iid) override {
    if (iid == ILocatorStyle::kIid && is_style) {
      return static_cast<ILocatorStyle*>(static_cast<OnDemand<ILocatorStyle>*>(this));
    }
    const auto cut = cuts.find(name);
    if (iid == ILocatorExtraction2::kIid && (cut == cuts.end() || cut->second != E_NOINTERFACE)) {
      return static_cast<ILocatorExtraction2*>(static_cast<OnDemand<ILocatorExtraction2>*>(this));
    }
    return nullptr;
  }
};

// Supplies the storage steps that LocWks leaves to its kinds of workspace. Entries are filled from
// records and written back only by Create and Save.
class TestStore : public LocWks {
 public:
  struct Record {
    int32_t type;
    String description, category;
    ComPtr<IPropertySet> properties;
  };

  explicit TestStore(const String& folder) : folder_(folder) {}
  // Open to tests, which can look at or plant records. The map keeps them sorted by name, and so
  // are the lists made from it.
  std::map<String, Record> records;
  int32_t kind = ILocatorWorkspaceName::kFolder;

  HRESULT GetIndexTableName(const char16_t* name, BSTR* out) override {
    return HandOut(JoinPath(folder_, String(name) + u".lox"), out);
  }
  HRESULT GetMaxNameLength(int32_t* units) override {
    *units = 31;
    return S_OK;
  }
  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override {
    auto name = MakeObject<TestWorkspaceName>();
    name->SetPath(folder_.c_str());
    name->kind = kind;
    *out = name.Detach();
    return S_OK;
  }

 private:
  // Holds a plain pointer to its store, so it must not be used after the store is gone.
  class StoreEntry final : public LocInfoBase {
   public:
    explicit StoreEntry(TestStore* store) : LocInfoBase(store), store_(store) {}
    void Create() override {
      // Fails before writing, so the store has no trace of the entry. The method returns nothing,
      // hence the exception.
      if (Failed(Note("Create"))) throw StatusError{E_ACCESSDENIED};
      Write();
    }
    void Save() override {
      if (Failed(Note("Save"))) throw StatusError{E_ACCESSDENIED};
      Write();
    }
    // Removes the record only; files beside it are left to DeleteDependents and the locator.
    void Delete() override { store_->records.erase(GetName()); }

   protected:
    String GetWorkspaceDescription() const override { return u"ProgID = Test; Path = here"; }
    String GetDefaultPath() const override { return store_->folder_; }

   private:
    void Write() {
      SetOwner({});
      // Replaces the record of the same name. After a changed name it would add a second one, so
      // renaming goes through RenameEntry.
      store_->records[GetName()] = {GetType(), GetDescription(), GetCategory(), GetProperties()};
    }
    TestStore* store_;
  };

  Entry Read(const String& name, const Record& record) {
    Entry entry = NewEntry();
    entry->SetName(name);
    entry->SetType(record.type);
    entry->SetDescription(record.description);
    entry->SetCategory(record.category);
    entry->SetProperties(record.properties.Get());
    return entry;
  }

  Entries ListEntries(int32_t kind, std::u16string_view category, bool) override {
    Entries entries;
    for (const auto& [name, record] : records) {
      // An empty category lets every record through; any other must match exactly, case included.
      if (kind != kBoth && kind != record.type) continue;
      if (category.empty() || category == record.category) entries.push_back(Read(name, record));
    }
    return entries;
  }
  Entry FindEntry(int32_t, const String& name) override {
    // The map tells upper from lower case, so all keys are compared: "streets" finds "Streets",
    // and the entry gets the stored spelling. The kind is not looked at, so a style and a locator
    // cannot share a name.
    for (const auto& [each, record] : records) {
      if (CompareNoCase(each, name) == 0) return Read(each, record);
    }
    return nullptr;
  }
  Entry NewEntry() override { return std::make_unique<StoreEntry>(this); }
  std::unique_ptr<IndexReplacement> ReplaceIndex(const LocInfoBase& entry) override {
    return std::make_unique<IndexReplacement>(JoinPath(folder_, entry.GetName() + u".lox"));
  }
  void RenameEntry(LocInfoBase* entry, const String& new_name) override {
    if (Failed(Note("RenameEntry", new_name.c_str()))) throw StatusError{E_ACCESSDENIED};
    // Moves the record to its new key without copying it. The old name must be there, since an
    // empty node has no key to set, and the new one must be free, or the insertion fails and the
    // record is lost with the node.
    auto node = records.extract(entry->GetName());
    node.key() = new_name;
    records.insert(std::move(node));
  }
  void DeleteDependents(const String& name) override {
    // Metadata and index go by the entry's name, so this needs the name under which they were
    // written.
    DeleteFile(JoinPath(folder_, name + u".loc.xml"));
    DeleteFile(JoinPath(folder_, name + u".lox"));
  }
  String GetOwnerName() override { return u"ann"; }
  ComPtr<IWorkspace> GetWorkspace() override {
    ComPtr<IWorkspace> workspace;
    CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass)
        ->OpenFromPath(folder_.c_str(), 0, workspace.Out());
    return workspace;
  }

  const String folder_;
};

// For tests that make such locators.
class LocatorTest : public testing::Test {
 protected:
  // These are shared by the whole program, and a fixture is built for each test, so none sees the
  // calls or failures of the one before.
  LocatorTest() {
    calls.clear();
    failing_call.clear();
    TestLocator::cuts.clear();
  }

  // A style that is ready to become a locator of the test's class.
  static ComPtr<TestLocator> NewStyle() {
    auto style = MakeObject<TestLocator>();
    style->is_style = true;
    // Leads whoever creates a locator from this style to TestLocator, through the class that the
    // fixture registers.
    style->properties->SetProperty(u"CLSID", Variant(GuidToText(kTestLocatorClass)));
    return style;
  }
  // Names of all files, sorted and joined by blanks.
  static std::string FilesIn(const String& folder) {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator(NativePath(folder))) {
      names.push_back(file.path().filename().string());
    }
    // A directory is listed in no fixed order; sorting lets tests compare with one text such as
    // "A.loc A.lox".
    std::sort(names.begin(), names.end());
    std::string joined;
    for (const std::string& name : names) joined += (joined.empty() ? "" : " ") + name;
    return joined;
  }
  std::string Files() const { return FilesIn(folder / u""); }

  ClassForTest<TestLocator, kTestLocatorClass> locator_class_;
  TempFolder folder;
};

class StoreTest : public LocatorTest {
 protected:
  // Takes a new style each time, so changes to one do not carry over to the next locator.
  HRESULT Add(const char16_t* name) {
    return store->AddLocator(name, NewStyle().Get(), nullptr, nullptr, nullptr);
  }

  // Members of the base are built first and destroyed last, so the folder is there for as long as
  // the fixture holds the store.
  ComPtr<TestStore> store = MakeObject<TestStore>(folder / u"");
};

}  // namespace Vrel

#endif  // TESTS_WORKSPACES_ENTRIES_TEST_STORE_H_
