// Building the indexes of stored locators anew, with suggestions or without.
//
// A build can take hours, and meanwhile others use the locator and change it. So what it makes lies
// aside, and only its end claims the locator: there it finds out whether that is still the one from
// which it began, puts the new index in place and changes of the entry nothing but what builds set.
#include "engine/definition/progress_indicator.h"
#include "interfaces/build/index_builder.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_events.h"
#include "interfaces/locators/locator_metadata.h"
#include "locators/base/build_locator_index.h"
#include "module/values/properties.h"
#include "module/workspaces/settings.h"
#include "platform/com/failure.h"
#include "platform/progress/cancel_scope.h"
#include "platform/system/privacy.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/loc_wks.h"
#include "workspaces/entries/reference_data.h"
#include "workspaces/entries/undo_steps.h"

namespace Vrel {

namespace {

constexpr HRESULT kTooOldToRebuild = static_cast<HRESULT>(0x80040214);
constexpr const char16_t *kStartTime = u"RebuildStartTime", *kUseSuggestions = u"UseSuggestions";

bool HasSuggestions(IPropertySet* properties) {
  bool has_suggestions = false;
  GetPropertyAsBool(properties, kUseSuggestions, &has_suggestions);
  return has_suggestions;
}

String StartTimeOf(IPropertySet* properties) {
  String time;
  GetPropertyAsString(properties, kStartTime, &time);
  return time;
}

[[noreturn]] void RefuseToRebuild(ILocator* locator) {
  if (QueryFor<ICompositeLocator>(locator)) {
    FailWith(kTooOldToRebuild,
             u"This locator has no index of its own: rebuild the locators that it asks.");
  }
  // Unless its definition cannot be read.
  throw StatusError{ExplainFailure(
      kTooOldToRebuild,
      u"This locator was made by a release that is too old. Make it anew from its style.")};
}

}  // namespace

struct LocWks::Build {
  String name;        // qualified
  String start_time;  // of the build before this one
  std::unique_ptr<IndexReplacement> index;
  ComPtr<IPropertySet> properties;  // as they were; the new time and whether there are suggestions
  bool is_rebuilt = false;          // from the reference data
  bool lost_suggestions = false;    // those of the old index; found at the end
};

std::unique_ptr<IndexReplacement> LocWks::ReplaceIndex(const LocInfoBase&) { return nullptr; }

bool LocWks::RunBuild(LocInfoBase* entry, const std::function<void(Build*)>& run) {
  const AsPrivateAs tables;
  Build build;
  build.name = BuildQualifiedLocatorName(*entry);
  build.properties = entry->GetProperties();
  build.start_time = StartTimeOf(build.properties.Get());
  build.index = ReplaceIndex(*entry);
  const HRESULT hr = Guard([&] { run(&build); });
  if (hr == E_ABORT) throw StatusError{hr};
  // When the locator was deleted or rebuilt meanwhile, that is reported, not the build's error.
  if (Failed(hr)) CheckBuild(build, FindEntry(LocInfoBase::kLocator, build.name).get());
  Check(hr);
  FinishBuild(&build);
  return build.lost_suggestions;
}

void LocWks::CheckBuild(const Build& build, LocInfoBase* entry) const {
  if (!entry) {
    throw StatusError{
        FailWith(kLocatorNotFound,
                 u"The locator %s was deleted or renamed while this build ran: nothing is built.",
                 build.name)};
  }
  if (StartTimeOf(entry->GetProperties().Get()) != build.start_time) {
    throw StatusError{FailWith(
        E_FAIL, u"The locator %s was built by somebody else while this build ran: theirs counts.",
        build.name)};
  }
}

// The entry never announces suggestions that the index lacks, even if this is interrupted.
void LocWks::FinishBuild(Build* build) {
  CheckBuild(*build, FindEntry(LocInfoBase::kLocator, build->name).get());
  const ClaimedEntry claimed = ClaimEntry(LocInfoBase::kLocator, build->name);
  LocInfoBase* const entry = claimed.entry.get();
  CheckBuild(*build, entry);

  const ComPtr<IPropertySet> old = entry->GetProperties(), properties = entry->GetProperties();
  const auto store = [&](IPropertySet* stored) {
    entry->SetProperties(stored);
    entry->Save();
  };
  const bool had_suggestions = HasSuggestions(old.Get());
  // The suggestions were removed while this rebuild made new ones.
  if (build->is_rebuilt && !had_suggestions) {
    Check(build->properties->RemoveProperty(kUseSuggestions));
  }
  build->lost_suggestions = had_suggestions && !HasSuggestions(build->properties.Get());
  if (build->lost_suggestions) Check(properties->RemoveProperty(kUseSuggestions));
  store(properties.Get());  // also where it is as it was: when that is refused, the old index stays
  UndoSteps undo;
  undo.Add([&] { store(old.Get()); });
  if (build->index && build->index->HasIndex() && !build->index->Finish()) {
    throw StatusError{HResultFromSystemError(LastError())};
  }
  undo.Keep();
  CopyBuildProperties(build->properties.Get(), properties.Get());
  if (!build->is_rebuilt) return store(properties.Get());

  // Opens the locator with its current settings and the definitions of its reference data.
  entry->SetProperties(properties.Get());
  const ComPtr<ILocatorImpl> locator = entry->Open();
  ApplyReferenceDataDefinitions(locator.Get());
  ComPtr<IPropertySet> settings;
  Check(locator->GetProperties(settings.Out()));
  store(settings.Get());
  Guard([&] { UpdateMetadata(build->name, ReadMetadata(build->name), locator.Get(), true); });
}

HRESULT LocWks::RebuildLocator(const char16_t* name, ITrackCancel* tracker) {
  if (!name) return Refused(E_INVALIDARG);
  const CancelScope scope(tracker);
  return Run([&] {
    CheckCanModify();
    FinishChanges();
    const Entry entry = GetEntry(LocInfoBase::kLocator, name);
    entry->CheckCanStore();
    const bool lost_suggestions = RunBuild(entry.get(), [&](Build* build) {
      const ComPtr<ILocatorImpl> stored = entry->Open();
      const ComPtr<ILocator> locator = stored.As<ILocator>();
      const auto release = stored.As<IVrelLocatorReleaseInfo>();
      if (release && IsReleaseOlderThan92(release.Get())) RefuseToRebuild(locator.Get());
      build->is_rebuilt = true;
      StampBuild(build->properties.Get());
      ApplyReferenceDataDefinitions(locator.Get());
      const bool with_suggestions = HasSuggestions(build->properties.Get());
      if (with_suggestions) {  // the new index has none until the second step
        ComPtr<IPropertySet> settings;
        Check(stored->GetProperties(settings.Out()));
        Check(settings->RemoveProperty(kUseSuggestions));
        Check(stored->SetProperties(settings.Get()));
      }
      if (const auto events = stored.As<ILocatorEvents>()) {
        Check(events->OnCreate(ILocatorEvents::kRebuild, 0, nullptr, tracker));
      }
      if (with_suggestions) BuildSuggestionsOf(entry.get(), build->properties.Get(), tracker);
    });
    // Suggestions were added while this rebuild made an index without them.
    if (lost_suggestions) AddSuggestions(name, tracker);
  });
}

// ---- Suggestions -------------------------------------------------------------------------------

void LocWks::BuildSuggestionsOf(LocInfoBase* entry, IPropertySet* properties,
                                ITrackCancel* tracker) {
  ComPtr<IIndexBuilder> builder;
  ComPtr<IProgressIndicator> progress;
  Check(CreateInstance(kIndexBuilderClass, builder.Out()));
  Check(LE::ProgressIndicator::Create(tracker, progress.Out()));
  CTempFolderPath folder;
  if (!folder.Create()) throw StatusError{HResultFromSystemError(LastError())};
  const ComPtr<ILocator> locator = entry->Open().As<ILocator>();
  Check(builder->BuildSuggestionsIndex(locator.Get(), folder.c_str(), progress.Get()));
  Check(SetPropertyBoolText(properties, kUseSuggestions, true));
}

void LocWks::AddSuggestions(const String& name, ITrackCancel* tracker) {
  const Entry entry = GetEntry(LocInfoBase::kLocator, name);
  entry->CheckCanStore();
  RunBuild(entry.get(), [&](Build* build) {
    BuildSuggestionsOf(entry.get(), build->properties.Get(), tracker);
  });
}

HRESULT LocWks::BuildSuggestions(const char16_t* name) {
  if (!name) return Refused(E_INVALIDARG);
  return Run([&] {
    FinishChanges();
    AddSuggestions(name, nullptr);
  });
}

HRESULT LocWks::RemoveSuggestions(const char16_t* name) {
  if (!name) return Refused(E_INVALIDARG);
  return Run([&] {
    FinishChanges();
    const Entry entry = GetEntry(LocInfoBase::kLocator, name);
    entry->CheckCanStore();
    const ComPtr<IPropertySet> properties = entry->GetProperties();
    if (!HasSuggestions(properties.Get())) return S_FALSE;
    RunBuild(entry.get(), [&](Build* build) {
      ComPtr<IPropertySet> settings;  // with those of its definition
      Check(entry->Open()->GetProperties(settings.Out()));
      ComPtr<LE::IFileStorage> old;
      Check(OpenLocatorStorageFromName(this, name, old.Out()));
      Check(ReplaceLocatorStorage(this, name, settings.Get(), [&](LE::IFileStorage* storage) {
        return CopyStorage(old.Get(), storage, {}, IsSuggestionsItem);
      }));
      Check(build->properties->RemoveProperty(kUseSuggestions));
    });
    return S_OK;
  });
}

}  // namespace Vrel
