// The suggestions index of one locator, built into its own storage.
//
//   1. The definition says how words are searched.
//   2. The locator tells the labels of its records.
//   3. Of these the components of an index are made, in a folder of their own.
//   4. A new storage takes the place of the old one: the index of the addresses as it was, and the
//      new suggestions in place of all older ones.

#include "build/index_builder.h"
#include "build/suggestions/build_log.h"
#include "build/suggestions/suggestion_steps.h"
#include "engine/definition/configuration.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "module/diag/logger.h"
#include "module/shapes/geometry_fields.h"
#include "module/workspaces/metadata.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

using Geocoding::kLogNormal;

namespace {

// Holds the state of one build. ReadLocator and ReadWords fill the members that the later stages
// of Run use, so an object serves for one locator and one run.
class SuggestionsBuild {
 public:
  SuggestionsBuild(const String& folder, const BuildTracker& tracker)
      : folder_(folder), tracker_(tracker), log_(folder) {}

  // The order matters: ReadWords needs the workspace, name and house number flag that ReadLocator
  // sets, and the steps need both the locator and the words. The locator's storage is replaced
  // only at the end, so a failure while the components are made comes before that replacement.
  void Run(ILocator* locator) {
    ReadLocator(locator);
    tracker_.Show(1190);
    // The size of a pointer in bits: 8 bytes give 64.
    LogLine(log_.Get(), kLogNormal, u"Launching build process in %u-bit environment...",
            uint32_t{8 * sizeof(void*)});
    LogMemoryStatus(log_.Get(), "Initial");
    LogLine(log_.Get(), kLogNormal, u"Init generator with locator data...");
    ReadWords();

    tracker_.Show(1191);
    // SuggestionSteps keeps a reference to its folder's text, so this object is declared before
    // the steps and outlives them.
    CTempFolderPath index(folder_);  // there the caller has room
    if (!index.Create()) throw StatusError{E_FAIL};
    SuggestionSteps steps(index.Text(), {&locator_, 1}, words_, log_.Get(), tracker_);
    // The style picks the format within the definition: the style Town asks for
    // format_completer_Town.
    steps.ReadLabels(locator_, locator, {.format = u"format_completer_" + style_});
    steps.Run();
    tracker_.Show(1195);
    LogLine(log_.Get(), kLogNormal, u"Combining indexes...");
    PutSuggestsIndexInsideLocator(index.Text());
    LogLine(log_.Get(), kLogNormal, u"Done.");
    tracker_.Show(1196);
  }

 private:
  void ReadLocator(ILocator* locator);
  void ReadWords();
  void PutSuggestsIndexInsideLocator(const String& index);

  const String folder_;
  const BuildTracker tracker_;
  const FolderLog log_;
  SLocatorInfo locator_;
  ComPtr<IPropertySet> settings_;
  String style_;
  CIndexGenerator words_;
};

void SuggestionsBuild::ReadLocator(ILocator* locator) {
  // Both interfaces are needed, one for the workspace and one for the style. A locator that lacks
  // either is turned away before anything is built.
  const auto dataset = QueryFor<ILocatorDataset>(locator);
  const auto info = QueryFor<ILocatorStyleInfo2>(locator);
  if (!dataset || !info) {
    throw StatusError{FailWith(E_FAIL, u"Locators of this kind have no suggestions.")};
  }
  ComPtr<ILocatorWorkspace> workspace;
  BString name, type, style;
  Check(dataset->GetLocatorWorkspace(workspace.Out()));
  Check(locator->GetName(name.Out()));
  Check(info->GetStyleType(type.Out()));
  Check(info->GetStyleName(style.Out()));
  style_ = style.Str();
  // The type decides what the index holds, whatever its case: POI makes a gazetteer, Address turns
  // on house numbers and postal codes together, and another type sets none of the three.
  locator_.is_gazetteer = CompareNoCase(type.View(), u"POI") == 0;
  locator_.store_house_numbers = locator_.store_postal_codes =
      CompareNoCase(type.View(), u"Address") == 0;
  Check(GetClassGeometryDefinition(locator, locator_.reference.Out()));
  InitLocatorInfo(workspace, name.Str(), &locator_);
}

// Loads the locator's definition as XML and takes two things from it: the word rules for the steps
// and the settings that go along with the new storage.
void SuggestionsBuild::ReadWords() {
  ComPtr<IXMLDOMDocument> document;
  Check(LocatorMetadata::Read(locator_.workspace.As<ILocatorWorkspaceImpl>().Get(), locator_.name,
                              document.Out()));
  Check(document->putPreserveWhiteSpace(VARIANT_FALSE));
  // Includes are resolved before the configuration is loaded, so that it is read from the
  // completed document.
  Check(ResolveXmlIncludes(document.Get()));
  const auto definition = MakeObject<LE::Configuration>();
  Check(definition->LoadFromDocument(document.Get(), nullptr));
  Check(definition->GetPropertySet(settings_.Out()));
  Check(words_.SetConfigurableInternals(definition.Get(), u"", locator_.store_house_numbers));
}

// Fills a new storage from two sources, the locator's present storage and the folder of new
// components. The folder must be complete by now, since its contents are copied as they stand.
void SuggestionsBuild::PutSuggestsIndexInsideLocator(const String& index) {
  const Geocoding::CallTrace trace("IndexBuilder::_PutSuggestsIndexInsideLocator", log_.Get());
  ComPtr<LE::IFileStorage> addresses, suggestions;
  Check(
      OpenLocatorStorageFromName(locator_.workspace.Get(), locator_.name.c_str(), addresses.Out()));
  Check(LE::FolderStorage::CreateForFolder(index.c_str(), suggestions.Out()));
  Check(ReplaceLocatorStorage(locator_.workspace.Get(), locator_.name.c_str(), settings_.Get(),
                              [&](LE::IFileStorage* storage) {
                                // The filter keeps older suggestions out of this first copy, so
                                // that they do not meet the new ones that the second copy brings.
                                Check(CopyStorage(addresses.Get(), storage, tracker_,
                                                  IsSuggestionsItem));
                                Check(CopyStorage(suggestions.Get(), storage, tracker_));
                                // A cancel is asked for once more after both copies; E_ABORT then
                                // tells ReplaceLocatorStorage that the filling did not succeed.
                                return tracker_.Continue() ? S_OK : E_ABORT;
                              }));
}

}  // namespace

HRESULT IndexBuilder::BuildSuggestionsIndex(ILocator* locator, const char16_t* folder,
                                            IProgressIndicator* progress) {
  if (!locator || !folder) return E_INVALIDARG;
  return Guard([&] {
    SuggestionsBuild build(folder, progress);
    // The failure comes back as a code here, so that it can still be exchanged below. If the user
    // cancels and a copy then fails with E_FAIL, the caller gets E_ABORT.
    const HRESULT hr = RunSteps([&] { build.Run(locator); });
    // A step that the user stopped may have failed over it.
    if (Failed(hr)) throw StatusError{BuildTracker(progress).Continue() ? hr : E_ABORT};
  });
}

}  // namespace Vrel
