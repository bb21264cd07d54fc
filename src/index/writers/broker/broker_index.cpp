/*
 * Condenses the dictionaries of an index into a folder of word counts, with reports in text. The
 * output folder is prepared first, since the later steps write there. BuildBrokerDictionaries then
 * counts keys by field, or across the chosen fields together when the settings ask for a synthetic
 * one, and TallyKeys passes the results into a shared WordsTally. StoreBrokerSummary comes last,
 * because it sums that tally into the one dictionary of words, before adding the record count and
 * the country's abbreviations.
 */
#include "index/writers/broker/broker_index.h"

#include <algorithm>

#include "index/structures/component.h"
#include "index/writers/broker/key_frequencies.h"
#include "index/writers/folder_component.h"
#include "module/diag/locator_log.h"
#include "platform/system/files.h"

namespace Vrel {

void StoreBrokerIndex(CGGDataManager& index, const BrokerOutput& output,
                      const std::vector<uint32_t>& fields,
                      const std::vector<FieldSynonyms>& synonyms,
                      const StringArray& abbreviations) {
  PrepareBrokerOutput(index, output);
  // The tally works in the output folder, so it is made after that folder is sure to exist.
  WordsTally tally(output.folder);
  // The empty settings mean that there is no synthetic field, so every field is counted by itself.
  BuildBrokerDictionaries(index, output, fields, synonyms, {}, tally);
  StoreBrokerSummary(index, output, tally, abbreviations);
}

// ---- The folder --------------------------------------------------------------------------------

void PrepareBrokerOutput(CGGDataManager& index, const BrokerOutput& output) {
  CreateOutputDirectory(output);
  StoreShapeBoundary(index, output);
}

void CreateOutputDirectory(const BrokerOutput& output) {
  output.Log(": Create output directory '%s' ... ", output.folder);
  // A folder that is already there is accepted with whatever it contains; nothing is cleared.
  if (FolderExists(output.folder) || CreateFolder(output.folder)) return;
  output.Log(": Can't create output directory");
  throw CFileException(LastError(), output.folder);
}

void StoreShapeBoundary(CGGDataManager& index, const BrokerOutput& output) {
  // An index without shapes is no error; it merely gets no bounds file.
  if (index.GetShapeStorageCount() == 0) return;
  output.Log(": Store shape boundary ... ");
  CHndl<CGGShapeStorage> shapes;
  // Only the first shape storage is asked, so its extent and field number stand for the index.
  CheckDone(index.GetShapeStorage(0, &shapes));
  const ShapeExtent extent = shapes->GetExtent();
  const uint32_t field = shapes->GetShapeFieldNumber();
  const auto stream =
      CreateFolderComponent(output.folder, ComponentName(field, kBoundsExt), {field});
  // The two ends of an axis stand side by side: x from 5 to 15 and y from 45 to 55 begin as 5, 15,
  // 45, 55. Readers depend on this order, as the file has no labels.
  for (double value : {extent.x_min, extent.x_max, extent.y_min, extent.y_max, extent.z_min,
                       extent.z_max, extent.m_min, extent.m_max}) {
    stream->WriteBits(&value, 64);
  }
  stream->Close();
}

// ---- The words of the fields -------------------------------------------------------------------

namespace {

// Reports keys and words; the words are tallied or, where they are compound, the keys.
void TallyKeys(const BrokerOutput& output, const String& report, const String& head,
               TextFrequencies& keys, const CHndl<CGGSynonymGroupsI>& synonyms, bool are_compound,
               WordsTally& tally) {
  // This is a stem, not a file: the two reports append their own endings to it.
  const String path = JoinPath(output.folder, report);
  output.Step("  save key values in text ...",
              [&] { SaveKeyFrequencies(keys, head, path + u".kfrq.txt", are_compound, output); });
  output.Step("  apply synonyms and store broker dictionary ...", [&] {
    KeyWords words(keys, output.separators, synonyms, output.folder);
    SaveWordFrequencies(words, keys, path + u".frqb.txt", are_compound, output);
    // A compound key goes into the tally whole, since its parts mean something only together; a
    // plain key goes in as its words. The reference avoids copying either list.
    TextFrequencies& tallied = are_compound ? keys : words;
    // Texts and frequencies run in parallel, so one index serves both. The tally keeps growing
    // from field to field until the summary sums it.
    for (uint32_t i = 0; i < tallied.frequencies.size(); ++i) {
      tally.Add(tallied.texts.Get(i), tallied.frequencies[i]);
    }
  });
}

void BuildBrokerDictionary(const BrokerOutput& output, const BrokerField& field,
                           CGGReverseRelationship& records,
                           const CHndl<CGGBrokerSettingsI>& settings, WordsTally& tally) {
  // The counts start afresh for every field; only the tally outlives this call.
  TextFrequencies keys(output.folder);
  output.Step("  calculate frequency of dictionary keys ...",
              [&] { GetKeyFrequencies(*field.keys, records, settings, keys); });
  // The settings' name becomes part of the report names, so runs with differently named settings
  // do not overwrite each other's reports. Without a name there is no underscore either.
  const String name = settings ? settings->GetName() : String();
  TallyKeys(
      output, ComponentName(field.keys->GetFieldIndex(), name.empty() ? name : u"_" + name),
      Format("Total %u keys in %u records\r\n", keys.frequencies.size(), records.GetRecordCount()),
      keys, field.synonyms, false, tally);
}

void BuildCompoundBrokerDictionary(const BrokerOutput& output,
                                   const std::vector<BrokerField>& fields,
                                   CGGReverseRelationship& records, CGGBrokerSettingsI& settings,
                                   WordsTally& tally) {
  TextFrequencies keys(output.folder);
  output.Step("  calculate frequency of compound keys ...",
              [&] { GetCompoundKeyFrequencies(fields, records, settings, output.folder, keys); });
  // The report is named after all fields that take part: fields 2 and 5 under settings called Set
  // give 2_5_Set.
  String report;
  for (const BrokerField& field : fields) {
    report += ComponentName(field.keys->GetFieldIndex(), u"_");
  }
  // No synonyms are passed on here, even if some were found for the single fields.
  TallyKeys(output, report + settings.GetName(),
            Format("Total %u composite keys\r\n", keys.frequencies.size()), keys, {}, true, tally);
}

}  // namespace

void BuildBrokerDictionaries(CGGDataManager& index, const BrokerOutput& output,
                             const std::vector<uint32_t>& fields,
                             const std::vector<FieldSynonyms>& synonyms,
                             const CHndl<CGGBrokerSettingsI>& settings, WordsTally& tally) {
  output.Log(" : Get reverse relationship ... ");
  CHndl<CGGReverseRelationship> records;
  CheckDone(index.GetReverseRelationship(0, &records));

  // Runs parallel to `fields`: element i holds the dictionary and synonyms of fields[i].
  std::vector<BrokerField> chosen(fields.size());
  for (uint32_t i = 0; i < fields.size(); ++i) {
    // The log counts positions, not field numbers: with fields {3, 5}, #1 is field 5.
    output.Log(" : Start processing field #%u", i);
    // The dictionaries are all looked up before the first is counted, so a missing one stops the
    // work while the tally is still untouched by this call.
    if (!index.GetDictionaryByField(fields[i], &chosen[i].keys)) {
      LocatorLog("Error! Dictionary for field %u not found\n", i);
      throw CNotSupportedException();
    }
    // If a field is listed twice, the first entry wins. A field without an entry keeps an empty
    // handle and is still processed.
    const auto found =
        std::find_if(synonyms.begin(), synonyms.end(),
                     [&](const FieldSynonyms& other) { return other.field == fields[i]; });
    if (found == synonyms.end()) continue;
    output.Log(" : Found synonym dictionary for field  #%u", i);
    chosen[i].synonyms = found->groups;
  }

  // The synthetic field replaces the single ones. Without the return, the same records would be
  // tallied a second time by field.
  if (settings && settings->HasSyntheticField()) {
    output.Log(" : Build broker dictionary for synthetic field ...");
    BuildCompoundBrokerDictionary(output, chosen, *records, *settings, tally);
    return;
  }
  for (uint32_t i = 0; i < chosen.size(); ++i) {
    output.Log(" : Build broker dictionary for field  #%u", i);
    BuildBrokerDictionary(output, chosen[i], *records, settings, tally);
  }
}

// ---- The summary -------------------------------------------------------------------------------

void StoreBrokerSummary(CGGDataManager& index, const BrokerOutput& output, WordsTally& tally,
                        const StringArray& abbreviations) {
  StoreBrokerDictionary(output, tally);
  StoreRecordStatistics(index, output);
  StoreCountryAbbreviationDictionary(index, output, abbreviations);
}

void StoreBrokerDictionary(const BrokerOutput& output, WordsTally& tally) {
  output.Log(" : Store broker dictionary ... ");
  // The check spares joining the path when nobody logs.
  if (LocatorLogIsOn()) {
    LocatorLog("  init storage for unique words '%s' ...\n",
               JoinPath(output.folder, TextFrequencies::kFile));
  }
  TextFrequencies words(output.folder);
  output.Step("  fill unique words and their frequency ...", [&] { tally.Sum(words); });
  // The 0 is the number in the file names, such as 0.ggd, and not a field: these words come from
  // all chosen fields.
  StoreWordDictionary(words, 0, output);
  output.Log(" : Store broker dictionary done.... ");
}

void StoreRecordStatistics(CGGDataManager& index, const BrokerOutput& output) {
  output.Log(" : Get reverse relationship ... ");
  CHndl<CGGReverseRelationship> records;
  CheckDone(index.GetReverseRelationship(0, &records));
  output.Log(" : Store record statistics ... ");
  // The numbers given at creation are the whole content, so the component is closed at once.
  CreateFolderComponent(output.folder, String(u"_") + kCountersExt,
                        {1, kNoId, records->GetRecordCount()})
      ->Close();
}

void StoreCountryAbbreviationDictionary(CGGDataManager& index, const BrokerOutput& output,
                                        StringArray abbreviations) {
  // Appears as -1 in the file names, which keeps these files apart from those of the common
  // dictionary.
  constexpr uint32_t kNoField = 0xFFFFFFFF;
  if (abbreviations.empty()) return;
  output.Log(" : Store dictionary for country abbreviation ... ");
  CHndl<CGGReverseRelationship> records;
  CheckDone(index.GetReverseRelationship(0, &records));
  // The list is a copy, so the caller's order survives. Sorting brings equal entries together, as
  // unique drops only neighbours: {AUT, AT, AUT} becomes {AT, AUT}, and no abbreviation is counted
  // twice.
  std::sort(abbreviations.begin(), abbreviations.end());
  abbreviations.erase(std::unique(abbreviations.begin(), abbreviations.end()), abbreviations.end());
  // The abbreviations of the country hold for every record.
  TextFrequencies keys(output.folder);
  for (const String& key : abbreviations) keys.Add(key, records->GetRecordCount());
  // Abbreviations are split at the same separators as the keys of the fields, but have no
  // synonyms. They bypass the tally and get a dictionary of their own.
  KeyWords words(keys, output.separators, {}, output.folder);
  StoreWordDictionary(words, kNoField, output);
  SaveWordFrequencies(words, keys, JoinPath(output.folder, ComponentName(kNoField, u".frqb.txt")),
                      /*are_compound=*/false, output);
}

}  // namespace Vrel
