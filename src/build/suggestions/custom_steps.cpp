// One suggestions index for many locators. Settings, a line each:
//
//   LocatorsConfigPath    the file with a line of options for each locator (locator_info.h), UTF-8.
//                         Beside it stands "Global.loc.xml", a definition with the words of all of
//                         them, and "custom_steps.xml" with the formats of their labels
//   OutputFolder          of the index and of the log of the build
//   ThreadCount           1 unless it is said
//   StoreHouseNumberPos, StorePostalCodePos, StoreGeometry, AppendCountryCode, TrimSpaces
//                         what the suggestions keep of each label; false unless it is said
//   SupportedCategories   separated by commas
//   LogLevel              "dump", "low", "normal", "abovenormal" or "high"
//
// The locators have their places in degrees. The folder gets its new files once all are there.

#include <algorithm>
#include <set>

#include "build/index_builder.h"
#include "build/suggestions/build_log.h"
#include "build/suggestions/suggestion_steps.h"
#include "engine/definition/configuration.h"
#include "index/search/component_files.h"
#include "interfaces/locators/locator.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/thread_pool.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/system/privacy.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

String RequiredSetting(const StringArray& settings, const char16_t* name) {
  String value;
  if (FindOption(settings, name, &value)) return value;
  throw StatusError{FailWith(E_FAIL, u"The setting %s is missing.", name)};
}

int32_t ReadLogLevel(const StringArray& settings) {
  String value;
  int32_t level = Geocoding::kLogNormal;
  if (FindOption(settings, u"LogLevel", &value)) Geocoding::ParseLogLevel(value, &level);
  return level;
}

class CustomStepsBuild {
 public:
  explicit CustomStepsBuild(StringArray settings)
      : settings_(std::move(settings)),
        locators_path_(RequiredSetting(settings_, u"LocatorsConfigPath")),
        folder_(MakeFolder(RequiredSetting(settings_, u"OutputFolder"))),
        log_(folder_, ReadLogLevel(settings_)) {}

  void Run() {
    std::string list;
    NamedBy author;
    if (!ReadWholeFile(locators_path_, &list, kLargestDocument, &author)) {
      throw StatusError{FailWith(E_FAIL, u"The file %s cannot be read.", locators_path_)};
    }
    const OnBehalfOf by(author);
    by.Check(StatusOf([&] {
      ReadOptions();
      InitLocators(std::move(list));
      const AsPrivateAs originals(originals_);
      ReadWords();
      StoreIndex();
    }));
    if (log_.Get()) log_.Get()->Log("Done.", Geocoding::kLogNormal);
  }

 private:
  static String MakeFolder(String folder) {
    if (CreateFolder(folder)) return folder;
    const HRESULT hr = HResultFromSystemError(LastError());
    if (FolderExists(folder)) return folder;
    throw StatusError{FailWith(hr, u"The output folder %s cannot be made.", folder)};
  }

  void ReadOptions();
  void InitLocators(std::string list);
  void ReadWords();
  void ReadLabels(SuggestionSteps* steps);
  void StoreIndex();
  void TakeOver(const String& folder);  // the files of the finished index

  String BesideLocators(std::u16string_view name) const {
    return JoinPath(FileSystemPath(locators_path_).GetPath(false), name);
  }

  const StringArray settings_;
  const String locators_path_, folder_;
  const FolderLog log_;
  LabelOptions labels_;
  bool store_house_numbers_ = false, store_postal_codes_ = false, store_geometry_ = false;
  uint32_t threads_ = 1;
  std::vector<SLocatorInfo> locators_;
  StringArray originals_;  // of the index
  CIndexGenerator words_;
};

void CustomStepsBuild::ReadOptions() {
  ReadFlag(settings_, u"AppendCountryCode", &labels_.append_country_code);
  ReadFlag(settings_, u"TrimSpaces", &labels_.trim_spaces);
  ReadFlag(settings_, u"StoreHouseNumberPos", &store_house_numbers_);
  ReadFlag(settings_, u"StorePostalCodePos", &store_postal_codes_);
  ReadFlag(settings_, u"StoreGeometry", &store_geometry_);
  labels_.custom_steps = BesideLocators(u"custom_steps.xml");
  originals_ = {locators_path_, labels_.custom_steps, BesideLocators(u"Global.loc.xml")};
  String value;
  if (FindOption(settings_, u"ThreadCount", &value)) threads_ = ToNumber<uint32_t>(value);
  if (threads_ == 0) throw StatusError{FailWith(E_FAIL, u"ThreadCount is no number of threads.")};
}

void CustomStepsBuild::InitLocators(std::string list) {
  if (list.starts_with("\xEF\xBB\xBF")) list.erase(0, 3);
  if (list.ends_with('\n')) list.pop_back();
  for (const String& line : DelimitedList(ToWide(list), u"\n", false, false)) {
    SLocatorInfo& locator = locators_.emplace_back();
    locator.store_house_numbers = store_house_numbers_;
    locator.store_postal_codes = store_postal_codes_;
    locator.store_geometry = store_geometry_;
    InitLocatorInfoFromOptions(SplitOptionLine(line), &locator);
    for (const String& file : FilesOfLocator(locator.path)) originals_.push_back(file);
    if (!locator.shown_texts_file.empty()) originals_.push_back(locator.shown_texts_file);
    if (log_.Get()) {
      log_.Get()->Log((u"Init locator " + locator.name + u" done").c_str(), Geocoding::kLogNormal);
    }
  }
  for (const SLocatorInfo& locator : locators_) {
    if (!locator.is_gazetteer || locators_.size() == 1) continue;
    throw StatusError{
        FailWith(E_FAIL, u"The gazetteer %s needs an index of its own.", locator.name)};
  }
  if (locators_.empty()) {
    throw StatusError{FailWith(E_FAIL, u"The file %s names no locator.", locators_path_)};
  }
}

void CustomStepsBuild::ReadWords() {
  ComPtr<IConfiguration> definition;
  Check(LE::LoadLocatorXml(BesideLocators(u"Global").c_str(), definition.Out()));
  String categories;
  FindOption(settings_, u"SupportedCategories", &categories);
  Check(words_.SetConfigurableInternals(definition.Get(), categories, store_house_numbers_,
                                        log_.Get()));
}

void CustomStepsBuild::ReadLabels(SuggestionSteps* steps) {
  std::vector<const SLocatorInfo*> order;  // the largest ones first, so that no thread is late
  for (const SLocatorInfo& locator : locators_) order.push_back(&locator);
  std::ranges::stable_sort(order, std::greater(), &SLocatorInfo::record_count);
  const auto count = static_cast<uint32_t>(order.size());
  ThreadPool(std::min(threads_, count)).Run(count, [&](uint32_t next) {
    const SLocatorInfo& locator = *order[next];
    SetErrorInfo(nullptr);
    const HRESULT hr = RunSteps([&] {
      ComPtr<ILocator> opened;
      Check(locator.workspace->GetLocator(locator.name.c_str(), opened.Out()));
      steps->ReadLabels(locator, opened.Get(), labels_);
    });
    if (Succeeded(hr)) return;
    const String text =
        Sentence(u"The suggestions of the locator %s cannot be built (error 0x%08X). %s",
                 locator.name, hr, Sentence(TakeErrorText()));
    if (log_.Get()) log_.Get()->Log(text.c_str(), Geocoding::kLogHigh);
    throw StatusError{FailWith(hr, Sentence(text))};
  });
}

void CustomStepsBuild::StoreIndex() {
  // Beside the old index, so that files can be moved, under a name that nothing has.
  CTempFolderPath scratch(folder_);
  if (!scratch.Create()) throw StatusError{HResultFromSystemError(LastError())};
  SuggestionSteps steps(scratch.Text(), locators_, words_, log_.Get(), {});
  if (locators_[0].is_gazetteer) {
    steps.ReadPlaces(labels_.trim_spaces);
  } else {
    ReadLabels(&steps);
  }
  steps.Run();
  TakeOver(scratch.Text());
}

void CustomStepsBuild::TakeOver(const String& folder) {
  std::vector<FolderEntry> files;
  const auto check = [](bool is_done) {
    if (!is_done) throw StatusError{HResultFromSystemError(LastError())};
  };
  // Moves a file once it is on the disk: after a crash of the machine it could be empty otherwise.
  const auto take = [&](const String& name) {
    CFile file;
    check(file.Open(JoinPath(folder, name), FileMode::kRead));
    file.Flush();
    file.Close();
    check(MoveFile(JoinPath(folder, name), JoinPath(folder_, name), true));
  };
  check(ListFolder(folder, u"*", &files));
  std::set<String> names;
  for (const FolderEntry& file : files) {
    if (!file.is_folder) names.insert(file.name);
  }
  // The items go first and come last: nobody opens an index without them, so old and new files
  // never answer together, even if this process is killed. Open indexes notice the change by them.
  const String items = SuggestionFiles::kLabels;
  if (FileExists(JoinPath(folder_, items))) check(DeleteFile(JoinPath(folder_, items)));
  for (const String& name : names) {
    if (name != items) take(name);
  }
  for (const String& name :
       {String(SuggestionFiles::kAliases), String(SuggestionFiles::kStreetAliases),
        String(SuggestionFiles::kStreetSplitters), String(SuggestionFiles::kTypes),
        String(SuggestionFiles::kLabelsToRecords), String(u"0.shs"), items + u".ranks"}) {
    const String old = JoinPath(folder_, name);
    if (!names.contains(name) && FileExists(old)) check(DeleteFile(old));
  }
  take(items);
}

}  // namespace

HRESULT IndexBuilder::RunCustomSteps(IEnumBSTR* settings) {
  if (!settings) return E_POINTER;
  return RunSteps([&] { CustomStepsBuild(ItemsOf(settings)).Run(); });
}

}  // namespace Vrel
