#include "build/suggestions/locator_info.h"

#include <algorithm>

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_extraction_impl.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "module/diag/logger.h"
#include "module/values/texts.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/locator_storage.h"
#include "storage/streams/label_files.h"

namespace Vrel {

namespace {

constexpr int32_t kReadSegmentSize = 256 * 1024;

// Where the stored values of the records have the field; `place` stays when they do not.
void FindDataFieldPosition(CGGDataManager& index, std::u16string_view name, uint32_t* place) {
  CHndl<CDataFieldsInfo> fields;
  CHndl<CGGReverseRelationship> values;
  if (!index.GetDataFieldsInfo(&fields) || !index.GetReverseRelationship(0, &values)) {
    throw StatusError{FailWith(E_FAIL, u"The locator's index holds no records.")};
  }
  const uint32_t found = values->FindField(fields->FindField(name));
  if (found != SLocatorInfo::kNoField) *place = found;
}

// The names come from the options, too, and there may be files of other programs.
void CheckWritten(const String& path) {
  const OnBehalfOf user;  // who may have closed what an earlier build has left
  if (IsFreeOrOurs(path, {u".addr", u".laddr"}, CLinesFile::BeginsAsLines)) return;
  throw StatusError{FailWith(E_ACCESSDENIED, u"The file " + path +
                                                 u" would be written, and is there already with "
                                                 u"something else than labels.")};
}

}  // namespace

void ReadLocatorIndex(const SLocatorInfo& locator,
                      const std::function<void(CGGDataManager&)>& read) {
  ComPtr<LE::IFileStorageOpener> opener;
  Check(LE::CFileStorageOpener::CreateForName(locator.workspace.Get(), locator.name.c_str(),
                                              kReadStorage, kReadSegmentSize, opener.Out()));
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  auto index = MakeEngineObject<CGGDataManager>();
  if (!files->Init(opener.Get()) || !index->LoadIndexDirectory(files)) {
    throw StatusError{
        FailWith(E_FAIL, u"The index of the locator " + locator.name + u" cannot be read.")};
  }
  index->SetMemoryBudget(uint64_t{SLocatorInfo::kIndexMemoryKB} << 10);
  try {
    read(*index);
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const CException& error) {
    throw StatusError{ExplainFailure(
        E_FAIL,
        u"The locator " + locator.name + u" cannot be read for suggestions. " + error.Message())};
  }
}

void InitLocatorInfo(ComPtr<ILocatorWorkspace> workspace, const String& name, const String& folder,
                     const String& suffix, SLocatorInfo* locator) {
  if (!workspace) throw StatusError{E_POINTER};
  locator->workspace = std::move(workspace);
  locator->name = name;
  const String base = JoinPath(folder, name + suffix);
  locator->label_file = base + u".addr";
  locator->label_address_file = base + u".laddr";
  locator->types_file = locator->label_file + u"_types";

  ReadLocatorIndex(*locator, [&](CGGDataManager& index) {
    FindDataFieldPosition(index, u"Shape", &locator->shape_field);
    FindDataFieldPosition(index, u"Rank", &locator->rank_field);
    CHndl<CGGReverseRelationship> values;
    if (!index.GetReverseRelationship(0, &values)) throw StatusError{E_FAIL};
    locator->record_count = values->GetRecordCount();
  });
}

void InitLocatorInfoFromOptions(const StringArray& options, const String& file,
                                SLocatorInfo* locator) {
  String folder, value;
  if (!FindOption(options, u"LocatorPath", &locator->path) ||
      !FindOption(options, u"IntermediateFilesFolder", &folder)) {
    throw StatusError{FailWith(E_FAIL,
                               u"A locator of the suggestions lacks its LocatorPath or its "
                               u"IntermediateFilesFolder.")};
  }
  // The options may come from somebody else.
  const OnBehalfOf by(AskWhoNames(NativePath(file)));
  if (!OnBehalfOf::MayOpen(NativePath(folder))) throw StatusError{E_ACCESSDENIED};
  bool has_short_labels = false;
  ReadFlag(options, u"BuildShortLabels", &has_short_labels);

  CreateFolder(folder);  // it may be there
  by.Check(StatusOf([&] {
    InitLocatorInfo(OpenFolderOfLocator(locator->path), FileSystemPath(locator->path).GetBaseName(),
                    folder, has_short_labels ? u"_short" : u"", locator);
  }));

  FindOption(options, u"CountryCode", &locator->country_code);
  ReadFlag(options, u"IsGazetteer", &locator->is_gazetteer);
  ReadFlag(options, u"StoreGeometry", &locator->store_geometry);
  if (locator->is_gazetteer) locator->store_house_numbers = locator->store_postal_codes = false;
  if (FindOption(options, u"LabelAddressesFile", &value)) {
    // A gazetteer writes this file.
    if (!FileSystemPath::IsPlainName(value) ||
        (locator->is_gazetteer && !value.ends_with(u".laddr"))) {
      throw StatusError{FailWith(E_FAIL, u"The LabelAddressesFile " + value +
                                             u" lies in the IntermediateFilesFolder and, for a "
                                             u"gazetteer, ends in \".laddr\".")};
    }
    locator->label_address_file = JoinPath(folder, value);
    locator->types_file = locator->label_address_file + u"_types";
  }
  // Of other locators it is only read.
  if (locator->is_gazetteer) {
    CheckWritten(locator->label_address_file);
  } else if (!OnBehalfOf::MayOpen(NativePath(locator->label_address_file))) {
    throw StatusError{E_ACCESSDENIED};
  }
  CheckWritten(locator->label_file);
  if (FindOption(options, u"RankFieldName", &value)) {
    ReadLocatorIndex(*locator, [&](CGGDataManager& index) {
      FindDataFieldPosition(index, value, &locator->rank_field);
    });
  }
}

void WriteLabels(const SLocatorInfo& locator, ILocator* opened, const LabelOptions& options,
                 const BuildLog& log, IProgressIndicator* progress) {
  const Geocoding::CallTrace trace("IndexBuilder::_DumpLabels", log);
  const auto show = [&](const char16_t* text) {
    if (progress) progress->SetMessage(text);
  };
  LogLine(log, Geocoding::kLogNormal, u"Locator %s begin dumping labels", locator.name);
  const auto source = QueryFor<ILocatorExtractionImpl>(opened);
  if (!source) {
    const String text = u"Locator " + locator.name + u" does not support address extraction";
    LogLine(log, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(E_FAIL, text)};
  }
  if (const auto memory = QueryFor<ILocatorMemMgr>(opened)) {
    Check(memory->SetMaxIndexCacheMemoryKB(SLocatorInfo::kIndexMemoryKB));
  }
  const auto text_or_null = [](const String& text) {
    return text.empty() ? nullptr : text.c_str();
  };
  const String custom_format = FileSystemPath(locator.label_file).GetBaseName();
  uint32_t empty = 0;
  SetErrorInfo(nullptr);
  const HRESULT hr = source->WriteSuggestionData(
      ToVariantBool(locator.store_house_numbers), ToVariantBool(locator.store_postal_codes),
      locator.label_file.c_str(),
      options.append_country_code ? text_or_null(locator.country_code) : nullptr,
      text_or_null(options.custom_steps),
      options.custom_steps.empty() ? nullptr : custom_format.c_str(), text_or_null(options.format),
      ToVariantBool(options.trim_spaces), ToVariantBool(options.format.empty()), &empty);
  if (Failed(hr)) {
    const String reason = TakeErrorText();
    const String text = u"!!! Failed to extract addresses. File path " + locator.label_file +
                        (reason.empty() ? u"" : u". " + reason);
    LogLine(log, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(hr, text)};
  }
  LogLine(log, Geocoding::kLogNormal, u"Addr file %s has %u zero lines of %u total",
          locator.label_file, empty, locator.record_count);
  if (empty > 0) show(u"Warning on dumping labels - zero lines");
  if (empty == locator.record_count) {
    constexpr char16_t kText[] =
        u"Error - there is no valid labels in this locator at all. Aborting";
    show(kText);
    throw StatusError{FailWith(E_FAIL, kText)};
  }
}

// ---- Options -----------------------------------------------------------------------------------

StringArray SplitOptionLine(std::u16string_view line) {
  line = line.substr(0, line.find(u';'));
  StringArray words, options;
  for (size_t i = 0, start = 0; i <= line.size(); ++i) {
    if (i < line.size() && !IsSpace(line[i])) continue;
    if (i > start) words.emplace_back(line.substr(start, i - start));
    start = i + 1;
  }
  for (size_t i = 0; i < words.size(); ++i) {
    String option = words[i];
    if (option.size() >= 3 && option.find(u'"') != String::npos) {
      while (!option.ends_with(u'"') && i + 1 < words.size()) option += u' ' + words[++i];
      std::erase(option, u'"');
    }
    if (!option.empty()) options.push_back(std::move(option));
  }
  return options;
}

bool FindOption(const StringArray& options, std::u16string_view key, String* value) {
  value->clear();
  for (const String& option : options) {
    const StringArray parts = DelimitedList(option, u"=", false, true);
    if (parts.size() != 2 || CompareNoCase(parts[0], key) != 0) continue;
    std::u16string_view text = parts[1];
    if (text.starts_with(u'"')) text.remove_prefix(1);
    if (text.ends_with(u'"')) text.remove_suffix(1);
    if (text.empty()) continue;
    *value = text;
    return true;
  }
  return false;
}

void ReadFlag(const StringArray& options, std::u16string_view key, bool* flag) {
  String value;
  if (FindOption(options, key, &value)) *flag = StringToBool(value);
}

}  // namespace Vrel
