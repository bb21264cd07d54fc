// Making stored locators: from a style, or as a copy.
//
// A new locator is made in this order: all that can be refused, its index, its metadata (of which
// its definition may be a part), its suggestions, and last its entry, by which it is found. Whoever fails before the
// entry is there takes back what was made.
#include <optional>

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_events.h"
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/build_locator_index.h"
#include "locators/file/orimund_locator.h"
#include "module/values/properties.h"
#include "module/workspaces/metadata.h"
#include "module/workspaces/settings.h"
#include "module/workspaces/workspace_description.h"
#include "module/workspaces/workspace_properties.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/metadata.h"
#include "platform/progress/cancel_scope.h"
#include "platform/progress/progress.h"
#include "platform/system/privacy.h"
#include "platform/xml/xml.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/adding_turn.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/entries/reference_data.h"
#include "workspaces/entries/stored_paths.h"
#include "workspaces/entries/undo_steps.h"

namespace Vrel {

namespace {

constexpr HRESULT kTooOldToCopy = static_cast<HRESULT>(0x80040216);
constexpr uint32_t kTooOldMessage = 1032;

ComPtr<IPropertySet> PropertiesOf(IUnknown* locator) {
  ComPtr<ILocatorImpl> stored = QueryFor<ILocatorImpl>(locator);
  if (!stored) throw StatusError{E_NOINTERFACE};
  ComPtr<IPropertySet> properties;
  Check(stored->GetProperties(properties.Out()));
  if (!properties) throw StatusError{E_POINTER};
  return properties;
}

// False for a style, even one that a host has just filled in: the style flag of its name tells.
bool IsMadeLocator(IUnknown* object) {
  ComPtr<ILocatorDataset> dataset = QueryFor<ILocatorDataset>(object);
  if (!dataset) return false;
  ComPtr<ILocatorName> name;
  VARIANT_BOOL is_style = VARIANT_FALSE;
  Check(dataset->GetLocatorName(name.Out()));
  Check(name->GetStyleFlag(&is_style));
  return !is_style;
}

bool IsInDatabase(ILocatorWorkspace* workspace) {
  ComPtr<ILocatorWorkspaceName> name;
  int32_t kind = ILocatorWorkspaceName::kNothing;
  Check(workspace->GetLocatorWorkspaceName(name.Out()));
  Check(name->GetKind(&kind));
  return kind == ILocatorWorkspaceName::kEnterpriseDatabase;
}

String FolderOf(IPropertySet* properties) {
  String folder;
  GetPropertyAsString(properties, u"DefaultPath", &folder);
  return folder;
}

// Whether the new entry will lie in another folder than the locator does.
bool LeavesItsFolder(IUnknown* locator, const LocInfoBase& entry) {
  const String folder = FolderOf(PropertiesOf(locator).Get());
  const ComPtr<IPropertySet> place = NewPropertySet();
  entry.AddWorkspaceProperties(place.Get());
  return !folder.empty() && folder != FolderOf(place.Get());
}

void UseRelativePaths(IUnknown* locator) {
  Check(QueryFor<IGeocodingProperties>(locator)->SetUseRelativePaths(VARIANT_TRUE));
}

// The paths of a style become relative only here, where the folder of the new locator is known.
void MakePathsRelative(IPropertySet* properties) {
  bool is_relative = false;
  const String folder = FolderOf(properties);
  GetPropertyAsBool(properties, u"UseRelativePaths", &is_relative);
  if (is_relative && !folder.empty()) ConvertStoredWorkspaces(true, folder, properties);
}

// Adjusts relative paths in the definition, so that the copy finds the reference data of the
// original. Metadata without a definition need nothing.
void MoveDefinition(ComPtr<IPropertySet>* metadata, const String& from, const String& to) {
  ComPtr<IPropertySet> whole;
  ComPtr<IXMLDOMNode> definition;
  if (!*metadata || from.empty() || from == to) return;
  Check(LocatorMetadata::CopyWhole(metadata->Get(), whole.Out()));
  *metadata = whole;
  if (Failed(LocatorMetadata::GetDocumentElement(whole.Get(), definition.Out()))) return;
  Check(MoveRelativePaths(definition.Get(), from, to));
}

}  // namespace

struct LocWks::Addition {
  String name;       // as the caller gives it
  IUnknown* object;  // a style or a locator
  int32_t type;      // of the new entry, a LocInfoBase::Type
  String keyword;
  ITrackCancel* tracker = nullptr;
  bool with_suggestions = false;
  bool is_made = false;  // the object is a stored locator, not a style
  // Held until the metadata of the source entry are read.
  std::shared_ptr<void> source_claim = {};
};

HRESULT LocWks::Add(const Addition& addition, ILocator** stored) {
  if (stored) *stored = nullptr;
  if (addition.name.empty() || !addition.object) return Refused(E_INVALIDARG);
  const CancelScope scope(addition.tracker);
  return Run([&] {
    const AddingTurn turn(addition.object);
    ComPtr<ILocator> added = AddObject(addition);
    if (stored) *stored = added.Detach();
  });
}

HRESULT LocWks::AddLocator(const char16_t* name, ILocator* locator, const char16_t* keyword,
                           ITrackCancel* tracker, ILocator** stored) {
  return Add(
      {String(ViewOf(name)), locator, LocInfoBase::kLocator, String(ViewOf(keyword)), tracker},
      stored);
}

HRESULT LocWks::AddLocatorWithSuggestions(const char16_t* name, ILocator* locator,
                                          const char16_t* keyword, ITrackCancel* tracker,
                                          ILocator** stored) {
  return Add({String(ViewOf(name)), locator, LocInfoBase::kLocator, String(ViewOf(keyword)),
              tracker, true},
             stored);
}

HRESULT LocWks::AddLocatorStyle(const char16_t* name, ILocatorStyle* style) {
  return Add({String(ViewOf(name)), style, LocInfoBase::kStyle, {}}, nullptr);
}

HRESULT LocWks::CopyLocator(const char16_t* name, const char16_t* new_name) {
  if (!name || !new_name) return Refused(E_INVALIDARG);
  return Run([&] {
    ClaimedEntry source = ClaimEntry(LocInfoBase::kAnyType, name);
    ComPtr<ILocatorImpl> locator = source.entry->Open();
    Addition copy{new_name, locator.Get(), source.entry->GetType(), {}};
    copy.source_claim = std::move(source.claim);
    GetPropertyAsString(PropertiesOf(locator.Get()).Get(), u"ConfigKeyword", &copy.keyword);
    AddObject(std::move(copy));
  });
}

// ---- Adding ------------------------------------------------------------------------------------

ComPtr<ILocator> LocWks::AddObject(Addition addition) {
  const AsPrivateAs tables;  // all its files, not the index alone
  ValidateLocatorName(addition.name);
  FinishChanges();
  const auto claim = ClaimName(addition.name);
  CheckFree(addition.name);
  // Files of another user may not be written, but deleted.
  if (claim && claim->IsLeft()) DeleteDependents(addition.name);
  const String bare_name = CheckOwner(addition.name);
  CheckCanModify();
  addition.is_made = IsMadeLocator(addition.object);

  const Entry entry = NewEntry();
  entry->SetType(addition.type);
  entry->SetOwner(GetOwnerName());
  entry->SetName(bare_name);
  // Waits for a deletion or renaming of an older locator of this name to finish.
  std::shared_ptr<void> change = ClaimChange(*entry, {});
  const bool is_locator = addition.type != LocInfoBase::kStyle;
  if (is_locator) ApplyReferenceDataDefinitions(addition.object);
  // Paths relative to the original's folder would lead nowhere from the copy's.
  bool uses_relative_paths = false;
  UndoSteps keep_original;
  if (is_locator && addition.is_made && LeavesItsFolder(addition.object, *entry)) {
    uses_relative_paths = MakeStoredPathsAbsolute(addition.object);
    if (uses_relative_paths) keep_original.Add([&] { UseRelativePaths(addition.object); });
  }
  ComPtr<IPropertySet> properties;
  if (addition.is_made) {
    Check(CopyLocatorPropertySet(addition.object, properties.Out()));
  } else {
    properties = PropertiesOf(addition.object);
    if (!IsLocal() && addition.tracker) {
      ComPtr<IUnknown> progressor;
      addition.tracker->get_Progressor(progressor.Out());
      if (ComPtr<IStepProgressor> bar = progressor.As<IStepProgressor>()) bar->Hide();
    }
  }
  if (is_locator) Check(SetConfigKeyword(properties.Get(), addition.keyword.c_str()));

  entry->SetFromLocator(addition.object);
  entry->SetOwner(GetOwnerName());
  entry->SetName(bare_name);
  entry->SetProperties(properties.Get());
  entry->CheckCanStore();

  UndoSteps undo;
  undo.Add([&] {
    // Where names cannot be claimed, another one may have stored a locator of this name meanwhile.
    if (!Exists(addition.name)) DeleteDependents(addition.name);
  });
  // Anybody may bring a finished locator of this name during the build.
  const std::unique_ptr<IndexReplacement> index = is_locator ? ReplaceIndex(*entry) : nullptr;
  if (is_locator) {
    entry->ApplyPlatformProperties(properties.Get());
    entry->AddWorkspaceProperties(properties.Get());
    addition.is_made ? CopyIntoWorkspace(&addition, entry.get(), properties.Get())
                     : BuildFromStyle(addition, properties.Get());
  }
  if (QueryFor<ILocatorStyle>(addition.object) && QueryFor<ILocatorMetadata>(addition.object)) {
    CheckFree(addition.name);
    StoreDefinition(addition);
  }
  if (is_locator) CheckDefinition(addition.name, properties.Get());
  entry->SetProperties(properties.Get());
  if (addition.with_suggestions) {
    ComPtr<IPropertySet> settings;  // a style keeps its own
    Check(CopyPropertySet(properties.Get(), settings.Out()));
    BuildSuggestionsOf(entry.get(), settings.Get(), addition.tracker);
    entry->SetProperties(settings.Get());
  }
  CheckFree(addition.name);
  if (index && index->HasIndex() && !index->Finish()) {
    throw StatusError{HResultFromSystemError(LastError())};
  }
  entry->Create();
  undo.Add([&] { entry->Delete(); });
  entry->Open();  // one that cannot be opened goes again
  undo.Keep();

  // From here on the locator is stored, whatever fails.
  const String name = BuildQualifiedLocatorName(*entry);
  ComPtr<ILocator> stored = GetEntry(addition.type, name)->Open().As<ILocator>();
  if (is_locator && !addition.is_made) {
    Guard([&] { UpdateMetadata(name, ReadMetadata(name), stored.Get(), true); });
  }
  change.reset();
  if (uses_relative_paths) {
    Guard([&] {  // with absolute ones the copy works as well
      UseRelativePaths(stored.Get());
      return SaveLocator(stored.Get());
    });
  }
  return stored;
}

void LocWks::CheckFree(const String& name) {
  if (Exists(name)) FailForExisting();
}

// Throws for a file-based locator without a definition: it would fail at every request.
void LocWks::CheckDefinition(const String& name, IPropertySet* properties) {
  GUID clsid;
  ComPtr<IXMLDOMNode> definition;
  if (Failed(GetPropertyClsid(properties, u"CLSID", &clsid)) || clsid != kOrimundLocatorClass ||
      Succeeded(LocatorMetadata::GetDocumentElement(ReadMetadata(name).Get(), definition.Out()))) {
    return;
  }
  const char16_t text[] =
      u"There is no definition that says how this locator finds addresses: make it from a style.";
  throw StatusError{FailWith(E_FAIL, text)};
}

// The style itself builds the index of the locator that is made from it.
void LocWks::BuildFromStyle(const Addition& addition, IPropertySet* properties) {
  AttachWorkspaceName(this, addition.object);
  MakePathsRelative(properties);
  StampBuild(properties);
  ComPtr<ILocatorImpl> style = QueryFor<ILocatorImpl>(addition.object);
  Check(style->SetProperties(properties));
  if (ComPtr<ILocatorEvents> events = style.As<ILocatorEvents>()) {
    Check(events->OnCreate(ILocatorEvents::kCreate, 0, addition.keyword.c_str(), addition.tracker));
  }
}

// The locator copies its index; its metadata are read from the workspace where it is stored. The
// locator itself stays in that workspace.
void LocWks::CopyIntoWorkspace(Addition* addition, LocInfoBase* entry, IPropertySet* properties) {
  ComPtr<ILocatorWorkspace> source;
  Check(QueryFor<ILocatorDataset>(addition->object)->GetLocatorWorkspace(source.Out()));
  const bool to_database = IsInDatabase(this);
  if (to_database ? !IsSameLocatorWorkspace(Identity(), source.Get())
                  : IsInDatabase(source.Get())) {
    if (IsReleaseOlderThan92(QueryFor<IVrelLocatorReleaseInfo>(addition->object).Get())) {
      Fail(kTooOldToCopy, kTooOldMessage);
    }
    if (QueryFor<IVrelLocatorBuildOptions>(addition->object)) {
      Check(SetPropertyBoolText(properties, u"EmbedGeocodingRules", true));
    }
  }
  ComPtr<IPropertySet> metadata;
  std::optional<IndexHold> index;  // keeps the index that belongs to the metadata
  if (ComPtr<ILocatorWorkspaceImpl> store = source.As<ILocatorWorkspaceImpl>()) {
    BString source_name, path;
    Check(QueryFor<ILocator>(addition->object)->GetName(source_name.Out()));
    if (!source_name.IsEmpty()) {  // without a name it was never stored
      Check(store->GetIndexTableName(source_name.c_str(), path.Out()));
      if (path.View().ends_with(u".lox")) {  // else it is a table
        index.emplace(path.Str());
        for (const String& file : FilesOfLocator(path.Str())) AsPrivateAs::Add(NativePath(file));
      }
      const HRESULT hr = store->GetMetadata(source_name.c_str(), metadata.Out());
      if (hr != kNoMetadata) Check(hr);
      MoveDefinition(&metadata, FolderOf(PropertiesOf(addition->object).Get()),
                     FolderOf(properties));
    }
  }
  addition->source_claim.reset();
  if (ComPtr<ILocatorEvents> events = QueryFor<ILocatorEvents>(addition->object)) {
    Check(events->OnCopy(this, entry->GetName().c_str(), properties, addition->keyword.c_str(),
                         addition->tracker));
  }
  CheckFree(addition->name);
  if (metadata) StoreMetadata(addition->name, metadata.Get());
}

// A style writes the definition of the new locator into its metadata, under the locator's name.
void LocWks::StoreDefinition(const Addition& addition) {
  ComPtr<ILocatorImpl> style = QueryFor<ILocatorImpl>(addition.object);
  BString old_name;
  Check(QueryFor<ILocator>(addition.object)->GetName(old_name.Out()));
  Check(style->SetName(addition.name.c_str()));
  const HRESULT hr = Guard([&] {
    UpdateMetadata(addition.name, CreateObject<IPropertySet>(kXmlPropertySetClass), addition.object,
                   !addition.is_made);
  });
  Check(style->SetName(old_name.c_str()));
  Check(hr);
}

}  // namespace Vrel
