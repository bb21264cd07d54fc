#include "build/suggestions/locator_info.h"

#include "index/structures/relationship/gg_reverse_relationship.h"
#include "module/values/texts.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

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

}  // namespace

void ReadLocatorIndex(const SLocatorInfo& locator,
                      const std::function<void(CGGDataManager&)>& read) {
  ComPtr<LE::IFileStorageOpener> opener;
  Check(LE::CFileStorageOpener::CreateForName(locator.workspace.Get(), locator.name.c_str(),
                                              opener.Out()));
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  auto index = MakeEngineObject<CGGDataManager>();
  files->Init(opener.Get());
  try {
    index->LoadIndexDirectory(files);
    index->SetMemoryBudget(uint64_t{SLocatorInfo::kIndexMemoryKB} << 10);
    read(*index);
  } catch (const CException& error) {
    throw StatusError{ExplainFailure(E_FAIL, u"The locator %s cannot be read for suggestions. %s",
                                     locator.name, Sentence(error.Message()))};
  }
}

void InitLocatorInfo(ComPtr<ILocatorWorkspace> workspace, const String& name,
                     SLocatorInfo* locator) {
  if (!workspace) throw StatusError{E_POINTER};
  locator->workspace = std::move(workspace);
  locator->name = name;
  ReadLocatorIndex(*locator, [&](CGGDataManager& index) {
    FindDataFieldPosition(index, u"Shape", &locator->shape_field);
    FindDataFieldPosition(index, u"Rank", &locator->rank_field);
    CHndl<CGGReverseRelationship> values;
    if (!index.GetReverseRelationship(0, &values)) throw StatusError{E_FAIL};
    locator->record_count = values->GetRecordCount();
  });
}

void InitLocatorInfoFromOptions(const StringArray& options, SLocatorInfo* locator) {
  String folder, value;
  if (!FindOption(options, u"LocatorPath", &locator->path)) {
    throw StatusError{FailWith(E_FAIL, u"A locator of the suggestions lacks its LocatorPath.")};
  }
  InitLocatorInfo(OpenFolderOfLocator(locator->path), FileSystemPath(locator->path).GetBaseName(),
                  locator);
  bool has_short_labels = false;
  ReadFlag(options, u"BuildShortLabels", &has_short_labels);
  locator->custom_format = locator->name + (has_short_labels ? u"_short" : u"");

  FindOption(options, u"CountryCode", &locator->country_code);
  ReadFlag(options, u"IsGazetteer", &locator->is_gazetteer);
  ReadFlag(options, u"StoreGeometry", &locator->store_geometry);
  if (locator->is_gazetteer) locator->store_house_numbers = locator->store_postal_codes = false;
  if (FindOption(options, u"IntermediateFilesFolder", &folder)) {
    if (!FindOption(options, u"LabelAddressesFile", &value))
      value = locator->custom_format + u".laddr";
    const String path = JoinPath(folder, value);
    if (!CFile().Open(path, FileMode::kRead) && LastError() == kErrorAccessDenied) {
      throw StatusError{E_ACCESSDENIED};
    }
    if (FileExists(path)) locator->shown_texts_file = path;
  }
  if (FindOption(options, u"RankFieldName", &value)) {
    ReadLocatorIndex(*locator, [&](CGGDataManager& index) {
      FindDataFieldPosition(index, value, &locator->rank_field);
    });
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
