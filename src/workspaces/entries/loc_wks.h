// The base of all locator workspaces: everything that a host can do with the locators of a folder
// or database, over what each kind of store supplies.
//
//   class LocatorWorkspace final : public WithFaces<LocWks, ILocalLocatorWorkspace> { … };
//
// Nothing is remembered from one call to the next: each finds the entries that it needs, works on
// them and drops them.
//
// None of the operations may lose a locator. What could fail comes before what is final, and what a
// failed operation has written is taken back (undo_steps.h). Changes of a locator never run at the
// same time, in whatever process: each claims the locator and then looks it up again. A build
// claims it only at its end, to put what it has made in place.
#ifndef WORKSPACES_ENTRIES_LOC_WKS_H_
#define WORKSPACES_ENTRIES_LOC_WKS_H_

#include <functional>
#include <memory>
#include <vector>

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/entries/metadata_synchronization.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "module/com/unknown.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "workspaces/entries/loc_info_base.h"

namespace Vrel {

class IndexReplacement;
class UndoSteps;
struct IWorkspace;

class LocWks : public WithFaces<Unknown, ILocatorWorkspace3, ILocatorWorkspaceImpl,
                                ILocatorMetadataSynchronization, ILocatorAttach2, ILocatorAttach> {
 public:
  // ILocatorWorkspace. GetLocatorWorkspaceName is the store's.
  HRESULT GetLocatorNames(int32_t kind, const char16_t* category, IEnumLocatorName** out) override;
  HRESULT GetLocators(int32_t kind, const char16_t* category, IEnumLocator** out) override;
  HRESULT GetLocatorName(const char16_t* name, ILocatorName** out) override;
  HRESULT GetLocator(const char16_t* name, ILocator** out) override;
  HRESULT GetLocatorStyle(const char16_t* name, ILocatorStyle** out) override;
  HRESULT AddLocator(const char16_t* name, ILocator* locator, const char16_t* keyword,
                     ITrackCancel* tracker, ILocator** stored) override;
  HRESULT AddLocatorStyle(const char16_t* name, ILocatorStyle* style) override;
  HRESULT SaveLocator(ILocator* locator) override;
  HRESULT DeleteLocator(const char16_t* name) override;
  HRESULT RenameLocator(const char16_t* old_name, const char16_t* new_name) override;
  HRESULT CopyLocator(const char16_t* name, const char16_t* new_name) override;
  HRESULT RebuildLocator(const char16_t* name, ITrackCancel* tracker) override;
  HRESULT AddLocatorWithSuggestions(const char16_t* name, ILocator* locator,
                                    const char16_t* keyword, ITrackCancel* tracker,
                                    ILocator** stored) override;
  HRESULT HasCompleterFormat(const char16_t* name, VARIANT_BOOL* out) override;
  HRESULT StoreLocator(ILocator* locator, const char16_t* name, IPropertySet* properties) override;
  HRESULT BuildSuggestions(const char16_t* name) override;
  HRESULT RemoveSuggestions(const char16_t* name) override;

  // ILocatorWorkspaceImpl.
  HRESULT GetIndexTableNames(IEnumBSTR** out) override;
  HRESULT GetIndexTableName(const char16_t* name, BSTR* out) override;
  HRESULT SplitName(const char16_t* qualified_name, BSTR* owner, BSTR* name) override;
  HRESULT PutMetadata(const char16_t* name, IPropertySet* metadata) override;
  HRESULT GetMetadata(const char16_t* name, IPropertySet** out) override;
  HRESULT GetMetadataFlag(const char16_t* name, VARIANT_BOOL* can_edit) override;
  HRESULT GetMaxNameLength(int32_t* units) override;
  HRESULT GetIndexTableNameForLocator(const char16_t* name, BSTR* out) override;

  // ILocatorMetadataSynchronization.
  HRESULT SynchronizeMetadata(const char16_t* name) override;

  // ILocatorAttach2 and ILocatorAttach (loc_wks_attach.cpp). The tables and columns become
  // properties of the locator, and all its properties a section of the table's metadata
  // (rematch_section.h), so that ILocatorManager::GetAttachedLocator finds it again. A failure
  // leaves the metadata as they were.
  HRESULT AttachLocatorSimple(ILocator* locator, ITable* table, const char16_t* input_fields,
                              const char16_t* output_fields) override;
  HRESULT AttachLocator(ILocator* locator, ITable* table, ITable* input,
                        const char16_t* input_fields, const char16_t* input_key, ITable* output,
                        const char16_t* output_fields, const char16_t* output_key) override;
  // Marks a locator that a table remembers, so that SaveLocator refuses it.
  static void MarkRemembered(ILocator* locator);

  // Tells the host that a locator has this name already, and throws.
  [[noreturn]] void FailForExisting() const;

 protected:
  using WithFaces::WithFaces;
  using Entry = std::unique_ptr<LocInfoBase>;
  using Entries = std::vector<Entry>;

  // ---- What each store supplies. A failure is thrown -------------------------------------------

  // Entries of a Kind and category; an empty category means all. Broken ones are left out. Without
  // `with_properties` only what GetLocatorNames shows is needed.
  virtual Entries ListEntries(int32_t kind, std::u16string_view category, bool with_properties) = 0;
  // Null when there is none. `type` is a LocInfoBase::Type, with kAnyType for both.
  virtual Entry FindEntry(int32_t type, const String& qualified_name) = 0;
  virtual Entry NewEntry() = 0;
  // Whether a new locator of that name would overwrite files or tables of another one. `renamed` is
  // the entry that is to get the name; its own files do not count.
  virtual bool Exists(const String& qualified_name, const LocInfoBase* renamed = nullptr);
  // Reserves a new name while the result lives. Fails like a name that exists when another thread
  // or process is making a locator of that name. Null in a store without such claims.
  virtual std::unique_ptr<PathClaim> ClaimName(const String&) { return nullptr; }
  // Called before each change: finishes or undoes changes that a killed process left half done.
  virtual void FinishChanges() {}
  // While the result lives, nobody else changes the locator, and nobody makes one of the new name,
  // unless that is empty. Waits for others, but not for long: then it fails with E_ACCESSDENIED.
  // Null when the store cannot do that.
  virtual std::shared_ptr<void> ClaimChange(const LocInfoBase&, const String&) { return nullptr; }
  // Adds the step that restores both the entry and the metadata after a failure.
  virtual void KeepFiles(const LocInfoBase&, UndoSteps*) {}
  // While the result lives, the locator's files have both names; afterwards that of its entry. Null
  // when the store cannot do that.
  virtual std::shared_ptr<void> GiveSecondNames(const LocInfoBase&, const String&) {
    return nullptr;
  }
  // Begins a new index, which this thread alone finds until it is finished; null when the store
  // cannot do that.
  virtual std::unique_ptr<IndexReplacement> ReplaceIndex(const LocInfoBase&);
  // Renames the entry and its metadata, or leaves both as they are. The locator has renamed its
  // index itself.
  virtual void RenameEntry(LocInfoBase* entry, const String& new_name) = 0;
  // Deletes what lies beside an entry: metadata, and an index that the locator has left. What is
  // missing is no failure.
  virtual void DeleteDependents(const String& qualified_name) = 0;

  virtual void CheckCanModify() {}
  virtual bool IsLocal() const { return true; }
  // The owner of new locators, and the only owner that a qualified name may give.
  virtual String GetOwnerName() = 0;
  // Splits at the dot. More than one dot gives kBadLocatorName.
  virtual void SplitQualifiedName(std::u16string_view text, String* owner, String* name) const;

  // The framework's workspace around the locators; null when it cannot be had.
  virtual ComPtr<IWorkspace> GetWorkspace() = 0;
  // The workspace that keeps the metadata of one locator; `name` becomes their name in it.
  virtual ComPtr<IWorkspace> GetMetadataWorkspace(String* name);

  // ---- For the stores --------------------------------------------------------------------------

  // Where the locators are, for people.
  virtual String GetPlace() const { return u"The database"; }
  // Runs a public operation: turns exceptions into codes, and lets no failure go without a sentence.
  template <class Body>
  HRESULT Run(Body body) {
    SetErrorInfo(nullptr);
    return Guard([&] {
      const HRESULT hr = StatusOf(body);
      const bool is_told = Succeeded(hr) || ErrorOfThread::IsSet();
      return is_told ? hr : FailWith(hr, u"%s: %s", GetPlace(), Sentence(ReasonOf(hr)));
    });
  }
  // The same for an operation that hands out an object: the pointer is checked and cleared first.
  template <class T, class Body>
  HRESULT RunOut(T** out, Body body) {
    return GuardOut(out, [&] { return Run(body); });
  }
  // Leaves a text of the message table for the host and throws.
  [[noreturn]] void Fail(HRESULT code, uint32_t message) const;
  // The entry, or kLocatorNotFound. FindEntry may have left a better reason.
  Entry GetEntry(int32_t type, const String& qualified_name);
  struct ClaimedEntry {
    std::shared_ptr<void> claim;
    Entry entry;  // as it is stored now
  };
  // GetEntry for a change: claims the locator, then looks it up again.
  ClaimedEntry ClaimEntry(int32_t type, const String& qualified_name, const String& new_name = {});
  ComPtr<ILocatorName> MakeLocatorName(const LocInfoBase& entry);
  // Whether the metadata of locators lie with their index tables.
  static bool UsesIndexTableForMetadata(IWorkspace* workspace);

 private:
  struct Addition;
  struct Build;

  // False for a locator of another folder or database, and for one that a table remembers.
  bool IsFromHere(ILocator* locator);
  template <class I>
  HRESULT OpenEntry(int32_t type, const char16_t* name, I** out);
  void ValidateLocatorName(const String& qualified_name);
  // The name without its owner. Throws when it names another owner.
  String CheckOwner(const String& qualified_name);
  // Copies what only builds may set: their time, and whether there are suggestions.
  static void CopyBuildProperties(IPropertySet* from, IPropertySet* to);

  // Adding (loc_wks_add.cpp).
  HRESULT Add(const Addition& addition, ILocator** stored);
  ComPtr<ILocator> AddObject(Addition addition);
  void BuildFromStyle(const Addition& addition, IPropertySet* properties);
  void CopyIntoWorkspace(Addition* addition, LocInfoBase* entry, IPropertySet* properties);
  void StoreDefinition(const Addition& addition);
  void CheckFree(const String& name);  // throws where a locator has the name
  void CheckDefinition(const String& name, IPropertySet* properties);

  // Building (loc_wks_build.cpp). The end of a build fails, with a sentence, when others have deleted,
  // renamed or rebuilt the locator meanwhile.
  // True when the new index has none of the suggestions that the old one had.
  bool RunBuild(LocInfoBase* entry, const std::function<void(Build*)>& run);
  void CheckBuild(const Build& build, LocInfoBase* entry) const;
  void FinishBuild(Build* build);
  void AddSuggestions(const String& name, ITrackCancel* tracker);
  // Puts suggestions into the index that belongs to the entry, which need not be stored yet, and says
  // so in the properties.
  static void BuildSuggestionsOf(LocInfoBase* entry, IPropertySet* properties,
                                 ITrackCancel* tracker);

  // Metadata (loc_wks_metadata.cpp).
  struct MetadataPlace;
  MetadataPlace FindMetadata(const String& name);
  // The document, or a new one where there is none yet; null in a workspace without metadata.
  ComPtr<IPropertySet> ReadMetadata(const String& name);
  void StoreMetadata(const String& name, IPropertySet* metadata);
  // Lets an object write its own entries into a document, and stores that under a name.
  void UpdateMetadata(const String& name, const ComPtr<IPropertySet>& metadata, IUnknown* object,
                      bool with_reference_data);
};

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_LOC_WKS_H_
