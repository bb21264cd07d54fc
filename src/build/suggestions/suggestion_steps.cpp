/*
 * Turns labels that were read beforehand into the components of a suggestions index, all in one
 * folder. The constructor lays the records of the locators end to end and opens the scratch
 * storage for labels. Run then takes a fixed table of member functions in order, and the steps
 * hand their results on through members and files in that folder. A failure or a cancel leaves as
 * a thrown status, so the later steps do not run.
 */
#include "build/suggestions/suggestion_steps.h"

#include "build/suggestions/build_log.h"
#include "index/search/component_files.h"
#include "index/writers/folder_component.h"
#include "index/writers/suggestion_files.h"
#include "storage/locator/locator_storage.h"
#include "storage/locator/storage_files.h"

namespace Vrel {

namespace {

// CheckCancel asks the tracker at items 0, 4096, 8192 and so on, which keeps the question cheap
// inside long loops.
constexpr uint64_t kItemsBetweenSigns = 4096;

// The shapes of a locator's index, which has one file of them.
void CopyShapes(const SLocatorInfo& locator, const String& folder) {
  ComPtr<LE::IFileStorage> storage;
  Check(OpenLocatorStorageFromName(locator.workspace.Get(), locator.name.c_str(), storage.Out()));
  std::vector<LE::StoredFile> files;
  Check(storage->ListFiles(&files));
  for (const LE::StoredFile& file : files) {
    // The first file with this extension ends the search, and its own name gives way to the fixed
    // 0.shs.
    if (!ToWide(file.name).ends_with(kShapesExt)) continue;
    ComPtr<LE::ISequentialFile> source;
    const auto target = MakeObject<LE::PlainFile>();
    Check(storage->OpenFile(file.name.c_str(), "rb", source.Out()));
    Check(target->Open(JoinPath(folder, u"0.shs").c_str(), "wb"));
    Check(CopyStreamData(source.Get(), target.Get()));
    Check(target->Close());
    return;
  }
}

}  // namespace

// The kind of index is read from the first locator and holds for all of them, so the span must not
// be empty.
SuggestionSteps::SuggestionSteps(const String& folder, std::span<const SLocatorInfo> locators,
                                 const CIndexGenerator& words, BuildLog log,
                                 const BuildTracker& tracker)
    : folder_(folder),
      locators_(locators),
      is_gazetteer_(locators[0].is_gazetteer),
      has_house_numbers_(locators[0].store_house_numbers),
      has_postal_codes_(locators[0].store_postal_codes),
      words_(words),
      log_(std::move(log)),
      tracker_(tracker) {
  texts_.emplace(folder_);
  labels_.Create(ScratchPath(u"labels"));
  for (const SLocatorInfo& locator : locators_) {
    // A locator starts where the ones before it end: with 100 and 50 records the second starts at
    // 100, and the total becomes 150.
    first_records_.push_back(record_count_);
    record_count_ += locator.record_count;
    if (!shown_texts_ && !locator.shown_texts_file.empty()) shown_texts_.emplace(folder_);
  }
}

void SuggestionSteps::Run() {
  // Labels have to be added before this; without one there is nothing to build, and the run fails
  // before a component is written.
  if (labels_.GetCount() == 0) throw StatusError{FailWith(E_FAIL, u"No record has a label.")};
  const struct {
    uint32_t message;
    const char* name;
    void (SuggestionSteps::*run)();
  } steps[] = {
      {1193, "IndexBuilder::_CreateCommonStructures", &SuggestionSteps::StoreCommonStructures},
      {1193, "IndexBuilder::_PrepareSearchLabels", &SuggestionSteps::MakeSearchLabels},
      {1193, "IndexBuilder::_FindStreets", &SuggestionSteps::FindStreets},
      {1193, "IndexBuilder::_StoreDisplayLabels", &SuggestionSteps::StoreDisplayLabels},
      {1193, "IndexBuilder::_StoreSearchLabels", &SuggestionSteps::StoreSearchLabels},
      {1193, "IndexBuilder::_StoreRecordsOfLabels", &SuggestionSteps::StoreRecordsOfLabels},
      {1193, "IndexBuilder::_StoreSearchItems", &SuggestionSteps::StoreItems},
      {1192, "IndexBuilder::_StoreGeohashes", &SuggestionSteps::StoreCells},
      {1194, "IndexBuilder::_StoreSearchKeys", &SuggestionSteps::StoreSearchKeys},
  };
  tracker_.SetRange(std::size(steps));
  for (const auto& step : steps) {
    CheckCancel();
    tracker_.Show(step.message);
    const Geocoding::CallTrace trace(step.name, log_);
    (this->*step.run)();
    LogMemoryStatus(log_, step.name);
    tracker_.Step(1);
  }
}

void SuggestionSteps::CheckCancel(uint64_t item) const {
  // The default item is 0, a multiple of everything, so a call without an argument does ask the
  // tracker.
  if (item % kItemsBetweenSigns == 0 && !tracker_.Continue()) throw StatusError{E_ABORT};
}

void SuggestionSteps::StoreCommonStructures() {
  const std::pair<const char16_t*, TextSet> dictionaries[] = {
      {u"aliases", words_.GetStreetTypeWords()},
      {u"stAliases", words_.GetRegionNames()},
      {u"StreetSplitters", words_.GetStreetSplitters()}};
  for (const auto& [name, texts] : dictionaries) {
    // An empty word list leaves no component behind, not an empty one.
    if (texts.empty()) continue;
    StoreFieldDictionary(StringArray(texts.begin(), texts.end()), name, folder_);
    Log(u"%s = %u", name, texts.size());
  }

  const auto file =
      CreateFolderComponent(folder_, u"LocsInfo.dat", {static_cast<uint32_t>(locators_.size())});
  for (const SLocatorInfo& locator : locators_) {
    WriteStreamString(*file, locator.country_code);
    WriteStreamString(*file, locator.name);
  }
  file->Close();
  Log(u"Locators = %u", locators_.size());

  // A gazetteer stands alone, so the first locator is the only one whose shapes could be wanted.
  if (is_gazetteer_ && locators_[0].store_geometry) CopyShapes(locators_[0], folder_);
}

}  // namespace Vrel
