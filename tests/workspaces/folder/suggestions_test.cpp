// Suggestions of stored locators: built into their storages, and for several into a folder.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "build/suggestions/locator_info.h"
#include "file_locators.h"
#include "full_disk.h"
#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "interfaces/locators/locator_extraction_impl.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "killed_process.h"
#include "log_lines.h"
#include "module/com/enum_string.h"
#include "module/values/objects.h"
#include "platform/com/failure.h"
#include "recording_progress.h"
#include "stop_at.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"
#include "storage/streams/comp_file_stream.h"
#include "suggest/completing_locator.h"
#include "workspaces/folder/suggestion_words.h"

namespace Vrel {

namespace {

using testing::Contains;
using testing::ElementsAre;

// Reads an index through whatever storage it is given, a locator's file or a folder. The factory
// has to be initialized with the storage before the directory is loaded from it, and the deferred
// parts are loaded at once so that the tests can look into them.
CHndl<CGGDataManager> OpenIndex(LE::IFileStorageOpener* storage) {
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  auto index = MakeEngineObject<CGGDataManager>();
  files->Init(storage);
  index->LoadIndexDirectory(files);
  index->LoadDeferredComponents();
  return index;
}

StringArray WordsOf(const CHndl<CGGDataManager>& index, const char16_t* name) {
  StringArray words;
  CHndl<CGGDictionaryI> dictionary;
  // A dictionary that does not exist gives the same empty list as one without words. The tests
  // take this as "no suggestions have been built".
  if (!index->GetDictionaryByName(name, &dictionary)) return words;
  String word;
  for (uint32_t i = 0; i < dictionary->GetWordCount(); ++i) {
    EXPECT_TRUE(dictionary->CopyWord(i, &word));
    words.push_back(word);
  }
  return words;
}

// Opens the storage anew with each call, so the answer shows what is stored at that moment and not
// what an earlier call has read.
CHndl<CGGDataManager> Index(const FileLocators& town, const char16_t* name = u"Streets") {
  ComPtr<LE::IFileStorageOpener> storage;
  EXPECT_EQ(S_OK, LE::CFileStorageOpener::CreateForName(town.workspace.Get(), name, storage.Out()));
  return OpenIndex(storage.Get());
}

// A locator whose definition is ready for suggestions but which has none yet: a test has to call
// BuildSuggestions itself.
struct Town : FileLocators {
  Town() { AddStreets(u"Streets", AddSuggestionWords); }

  // Opens the locator anew for each question and so answers from the stored state. A line that
  // finds nothing gives "-".
  String Match(const char16_t* line) {
    return TextOf(Geocode(OpenAs<IAddressGeocoding>().Get(), line).Get(), u"Match_addr");
  }
};

// The texts of all rows.
StringArray Suggest(ICompleter* completer, const char16_t* text, const char16_t* category = u"",
                    const ComPtr<IEnvelope>& map = {}) {
  // The extent is left out of the request when no map is given, which is not the same as sending
  // an empty one. Rows keep their order and their duplicates, so tests can compare them by
  // position.
  const ComPtr<IPropertySet> request = NewRequest({{u"text", text}, {u"category", category}});
  if (map) request->SetProperty(u"searchExtent", Variant(map));
  ComPtr<IArray> rows;
  EXPECT_EQ(S_OK, completer->Suggest(request.Get(), rows.Out()));
  StringArray texts;
  for (const auto& row : ElementsOf<IPropertySet>(rows.Get())) {
    texts.push_back(TextOf(row.Get(), u"Text"));
  }
  return texts;
}

// A new row in the table is unknown to the locator until the rebuild. Whether "2 Oak St" is found
// therefore tells the tests which state of the index answers.
void RebuildWithOakStreet(const FileLocators& town) {
  constexpr Street kNew[] = {
      {u"OAK ST", u"", u"OAK", u"ST", 2, 48, 0, 0, {-72.588, 42.100, -72.588, 42.102}}};
  InsertStreets(OpenStreetTable(town.folder / u"town.gpkg").Get(), kNew);
  ASSERT_EQ(S_OK, town.workspace->RebuildLocator(u"Streets", nullptr));
}

TEST(Suggestions, LieInTheStorageOfTheirLocator) {
  Town town;
  // The locator can already find addresses, but has no labels to suggest.
  EXPECT_THAT(WordsOf(Index(town), SuggestionFiles::kAddresses), ElementsAre());
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  CHndl<CGGDataManager> index = Index(town);
  // Both parts of Main St and all their numbers have one label.
  EXPECT_THAT(WordsOf(index, SuggestionFiles::kAddresses),
              ElementsAre(u"ELM ST SPRINGFIELD MA 01101", u"N MAIN ST SPRINGFIELD MA 01101"));
  CHndl<CGGAddressLabelsCollectionI> labels;
  ASSERT_TRUE(index->GetLabelsCollection(0, &labels));
  std::vector<SLabelItem> items;
  // Item 1 belongs to the second word of the list above, N MAIN ST.
  ASSERT_TRUE(labels->GetItems(1, &items));
  ASSERT_EQ(items.size(), 1u);
  String text;
  EXPECT_TRUE(labels->GetLabelText(items[0].text_index, &text));
  EXPECT_EQ(text, u"N MAIN ST, Springfield, MA, 01101");
  EXPECT_EQ(items[0].house_number_value, 0);
  // The postal code is given by its place in the text and its length. "N MAIN ST, " has 11
  // characters, "Springfield, " 13 and "MA, " 4, so 01101 starts at 28 and is 5 long.
  EXPECT_EQ(items[0].postal_code_value, 28);
  EXPECT_EQ(items[0].extra_code, 5);
  // The answer of the geocoder has no comma before the postal code, unlike the label: building
  // suggestions must not change the format of addresses.
  EXPECT_EQ(town.Match(u"120 N Main St"), u"120 N MAIN ST, Springfield, MA 01101");
}

// The new index is closed to him until it is finished, and read for the second step.
TEST(Suggestions, AreMadeAnewInTheLocatorOfAColleague) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  Town town;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  // The colleague can enter the folder, and then owns the entry of the locator. Both steps are run
  // by root on a locator that belongs to somebody else.
  ASSERT_EQ(0, chmod(town.folder.Native().c_str(), 0755));
  ASSERT_EQ(0, chown((town.folder.Native() + "/Streets.loc").c_str(), 65534, 65534));
  EXPECT_EQ(S_OK, town.workspace->RebuildLocator(u"Streets", nullptr)) << ToUtf8(TakeErrorText());
  EXPECT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets")) << ToUtf8(TakeErrorText());
}

TEST(Suggestions, LeadFromTheFirstLettersToTheHouse) {
  Town town;
  // Must exist as long as completers are asked for, so it stands before the first locator is
  // opened.
  const ClassForTest<Completer, kCompleterClass> completers;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  const auto completer = town.OpenAs<ICompleter>();
  // An unfinished word, a street without its direction, and words in another order: each has to
  // lead to the same single row.
  for (const char16_t* text : {u"120 n ma", u"120 main st", u"120 springfield main"}) {
    ComPtr<IArray> rows;
    ASSERT_EQ(S_OK, completer->Suggest(NewRequest({{u"text", text}}).Get(), rows.Out()));
    ASSERT_EQ(CountOf(rows.Get()), 1) << ToUtf8(text);
    ComPtr<IUnknown> row;
    ASSERT_EQ(S_OK, rows->Element(0, row.Out()));
    const auto suggestion = QueryFor<IPropertySet>(row.Get());
    const String label = TextOf(suggestion.Get(), u"Text");
    // The typed house stands in front, and the postal code with which the stored label ends is
    // left out.
    EXPECT_EQ(label, u"120 N MAIN ST, Springfield, MA");
    EXPECT_EQ(TextOf(suggestion.Get(), u"Priority"), u"0");

    // Both together find what the text alone finds.
    const String key = TextOf(suggestion.Get(), u"magicKey");
    // The key goes back together with the text, as a host sends it when a row has been picked.
    const auto answer =
        Geocode(town.OpenAs<IAddressGeocoding>().Get(),
                NewRequest({{u"Line", label.c_str()}, {u"magicKey", key.c_str()}}).Get());
    EXPECT_EQ(TextOf(answer.Get(), u"Match_addr"), town.Match(label.c_str()));
    EXPECT_EQ(TextOf(answer.Get(), u"Status"), u"M");
  }
}

// Whichever byte of the file has changed: they are all there, or the locator says that they cannot be
// read.
TEST(Suggestions, AreNeverFewerInADamagedFile) {
  Town town;
  const ClassForTest<Completer, kCompleterClass> completers;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  const String file = town.folder / u"Streets.lox";
  // Puts the answers into one text that can be compared: the number of rows for both questions, or
  // the error message of the first that fails. The locator is opened anew each time, so that it
  // meets the file as it is now.
  const auto ask = [&] {
    std::string answers;
    const auto completer = town.OpenAs<ICompleter>();
    for (const char16_t* text : {u"120 n ma", u"2 springfield elm"}) {
      ComPtr<IArray> rows;
      if (Failed(completer->Suggest(NewRequest({{u"text", text}}).Get(), rows.Out()))) {
        return ToUtf8(TakeErrorText());
      }
      answers += std::to_string(CountOf(rows.Get())) + " found; ";
    }
    return answers;
  };
  const std::string all = "1 found; 1 found; ";
  ASSERT_EQ(ask(), all);
  std::string index;
  ASSERT_TRUE(ReadWholeFile(file, &index));
  std::vector<size_t> places;  // the gaps behind its small parts are zeros
  for (size_t at = 0; at < index.size(); ++at) {
    if (index[at]) places.push_back(at);
  }
  int told = 0;
  // Takes at most 40 places spread over the file. With 10,000 bytes that are not zero the step is
  // 251, which gives 40 places.
  for (size_t i = 0; i < places.size(); i += places.size() / 40 + 1) {
    const size_t at = places[i];
    std::string damaged = index;
    // The exclusive or with a value that is not zero surely changes the byte. Each round starts
    // from a whole copy, so one byte at a time is wrong.
    damaged[at] ^= 0x55;
    ASSERT_TRUE(WriteWholeFile(file, damaged));
    const std::string answer = ask();
    // A changed byte may go unnoticed as long as the answers are complete; the ones that were
    // noticed are counted.
    told += answer != all;
    EXPECT_THAT(answer,
                testing::AnyOf(all, testing::HasSubstr("The index of the locator Streets ")))
        << at;
  }
  // Without this the test would also pass if no change had ever reached what the questions read.
  EXPECT_GT(told, 5);
}

// The address to which the only suggestion leads.
String Pick(FileLocators* town, const String& typed) {
  // Suggestion and address come from two separately opened locators, so the key has to carry what
  // is needed to find the street again. The caller must keep the completer class registered
  // meanwhile.
  ComPtr<IArray> rows;
  EXPECT_EQ(S_OK, town->OpenAs<ICompleter>()->Suggest(NewRequest({{u"text", typed.c_str()}}).Get(),
                                                      rows.Out()));
  EXPECT_EQ(CountOf(rows.Get()), 1);
  ComPtr<IUnknown> row;
  EXPECT_EQ(S_OK, rows->Element(0, row.Out()));
  const String label = TextOf(QueryFor<IPropertySet>(row.Get()).Get(), u"Text"),
               key = TextOf(QueryFor<IPropertySet>(row.Get()).Get(), u"magicKey");
  const auto answer =
      Geocode(town->OpenAs<IAddressGeocoding>().Get(),
              NewRequest({{u"Line", label.c_str()}, {u"magicKey", key.c_str()}}).Get());
  return TextOf(answer.Get(), u"Match_addr");
}

TEST(Suggestions, FindEveryHouseOfAStreet) {
  // One long street and one at a border test the places of houses rather than those of the line's
  // ends. House 400 of Elm St lies far from both ends and must be found as well as 2 and 998.
  const Street streets[] = {
      // It has a point at each end only.
      {u"ELM ST", u"", u"ELM", u"ST", 2, 998, 0, 0, {-72.70, 42.11, -72.43, 42.11}},
      // Its houses stand beyond the border of the cell in which it lies, 42.09961.
      {u"OAK ST", u"", u"OAK", u"ST", 2, 98, 0, 0, {-72.590, 42.0996, -72.588, 42.0996}}};
  FileLocators town;
  const ClassForTest<Completer, kCompleterClass> completers;
  CreateStreetTable(town.folder / u"town.gpkg", u"Streets", streets, u"EPSG:3857");
  town.AddStreets(u"Streets", AddSuggestionWords);
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  EXPECT_EQ(WordsOf(Index(town), SuggestionFiles::kQuadrants).size(), 8);
  for (const char16_t* house : {u"2", u"400", u"998"}) {
    EXPECT_EQ(Pick(&town, house + String(u" el")),
              house + String(u" ELM ST, Springfield, MA 01101"));
  }
  // House 50 is typed with two letters of the street; the answer must be the house itself, not
  // just its street.
  EXPECT_EQ(Pick(&town, u"50 oa"), u"50 OAK ST, Springfield, MA 01101");
}

TEST(Suggestions, ShowTheStreetThatHasTheTypedHouse) {
  StringArray names;
  // Makes 52 names from KEAR and KEAT to KEZR and KEZT, which all begin with the letters that will
  // be typed.
  for (char16_t letter = u'A'; letter <= u'Z'; ++letter) {
    names.push_back(String(u"KE") + letter + u'R');
    names.push_back(String(u"KE") + letter + u'T');
  }
  std::vector<Street> streets;
  for (const String& name : names) {
    // KEST has the houses 602 to 698, the others 2 to 98. So 606 fits one street of 52, and its
    // place in the alphabet does not bring it to the front.
    const int32_t first = name == u"KEST" ? 602 : 2;
    // The streets point into the texts of "names". That list is complete before this loop, because
    // growing it could move the texts away.
    streets.push_back({name.c_str(),
                       u"",
                       name.c_str(),
                       u"",
                       first,
                       first + 96,
                       0,
                       0,
                       {-72.590, 42.100, -72.588, 42.100}});
  }
  FileLocators town;
  const ClassForTest<Completer, kCompleterClass> completers;
  CreateStreetTable(town.folder / u"town.gpkg", u"Streets", streets);
  town.AddStreets(u"Streets", AddSuggestionWords);
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  const ComPtr<IEnvelope> map = MakeEnvelope(-72.7, 42, -72.5, 42.2);
  // An empty pointer asks without an extent, the second round with a map around all the streets.
  // The house has to decide in both.
  for (const ComPtr<IEnvelope>& within : {ComPtr<IEnvelope>(), map}) {
    EXPECT_THAT(Suggest(town.OpenAs<ICompleter>().Get(), u"606 ke", u"", within),
                Contains(u"606 KEST, Springfield, MA"))
        << (within ? "on a map" : "anywhere");
  }
}

TEST(Suggestions, AreMadeWithWordsFromAnotherFile) {
  FileLocators town;
  town.AddStreets(u"Streets", [&](String* definition) {
    AddSuggestionWords(definition);
    // Works only after AddSuggestionWords has put the words there. The same text then moves to a
    // file beside the definition, named without a folder.
    ReplaceAll(definition, kWords, u"<include uri=\"words.xml\"/>");
    ASSERT_TRUE(WriteWholeFile(town.folder / u"words.xml", ToUtf8(kWords)));
  });
  EXPECT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
}

// The picked street has neither the house nor a place, so what the text finds is all there is.
TEST(Suggestions, OfAStreetWithoutAPlaceLeadToWhatTheirTextFinds) {
  FileLocators town;
  // Optional, so that the class can be taken away in the middle of the test.
  std::optional<ClassForTest<Completer, kCompleterClass>> completers(std::in_place);
  const String file = town.folder / u"town.gpkg";
  CreateStreetTable(file);
  // House 60 exists on N FIR ST, which goes up to 98, but not on FIR ST, which ends at 48 and
  // loses its shape below. The right answer to "60 FIR ST" is therefore the other street.
  constexpr Street kFir[] = {
      {u"FIR ST", u"", u"FIR", u"ST", 2, 48, 0, 0, {-72.588, 42.100, -72.588, 42.102}},
      {u"N FIR ST", u"N", u"FIR", u"ST", 2, 98, 0, 0, {-72.586, 42.100, -72.586, 42.102}}};
  const ComPtr<ITable> table = OpenStreetTable(file);
  InsertStreets(table.Get(), kFir);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->OpenUpdateCursor(nullptr, VARIANT_FALSE, rows.Out()));
  while (rows->NextRow(row.Out()) == S_OK) {
    Variant name;
    row->GetValue(FindField(table.Get(), u"full_name"), name.Out());
    // The other rows keep their shapes; the cursor still has to pass them to reach this one.
    if (ToText(name) != u"FIR ST") continue;
    ASSERT_EQ(S_OK, row->SetValue(FindField(table.Get(), u"wkt"), Variant::Null()));
    ASSERT_EQ(S_OK, rows->UpdateRow(row.Get()));
  }
  town.AddStreets(u"Streets", AddSuggestionWords);
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));

  // A key made by hand that names the locator and leaves the other fields at their defaults.
  MagicKeyRecord key;
  key.source_name = u"Streets";
  const String text = MagicKey::Encode(key);
  const auto picked =
      NewRequest({{u"Line", u"60 FIR ST, Springfield, MA"}, {u"magicKey", text.c_str()}});
  // The first round can read the key, the second runs without the completer class. Both must end
  // with what the text finds.
  for (const bool can_be_read : {true, false}) {
    if (!can_be_read) completers.reset();
    EXPECT_EQ(
        u"60 N FIR ST, Springfield, MA 01101",
        TextOf(Geocode(town.OpenAs<IAddressGeocoding>().Get(), picked.Get()).Get(), u"Match_addr"));
    ComPtr<IArray> candidates;
    ASSERT_EQ(S_OK, town.OpenAs<IAddressCandidates2>()->FindMatchingCandidates(picked.Get(),
                                                                               candidates.Out()));
    EXPECT_GT(CountOf(candidates.Get()), 0);
  }
  // Nobody knows whether there is such a house.
  picked->SetProperty(u"Line", Variant(u"60 YEW ST, Springfield, MA"));
  ComPtr<IPropertySet> match;
  EXPECT_TRUE(Failed(town.OpenAs<IAddressGeocoding>()->GeocodeAddress(picked.Get(), match.Out())));
}

// Hosts have compiled the call and read the files.
TEST(Suggestions, ShowLabelsThatHostsGetAsFiles) {
  FileLocators town;
  // Takes the last street alone, so that the expected bytes stay short. It gives two records with
  // the same label.
  CreateStreetTable(town.folder / u"town.gpkg", u"Streets", std::span(kStreets).last(1));
  town.AddStreets(u"Streets", [](String* xml) {
    ReplaceAll(xml, u"</output_formats>",
               u"<format_definition name=\"short\"><field_value ref=\"Name\"/><field_value "
               u"ref=\"Postal\" pre_separator=\" \"/></format_definition></output_formats>");
  });
  const auto source = town.OpenAs<ILocatorExtractionImpl>();
  const String path = town.folder / u"labels";
  // Starts as 1 so that the 0 expected below must have been written by the call.
  uint32_t empty = 1;
  ASSERT_EQ(S_OK, source->WriteSuggestionData(VARIANT_FALSE, VARIANT_TRUE, path.c_str(), nullptr,
                                              nullptr, nullptr, u"short", 0, VARIANT_TRUE, &empty));
  EXPECT_EQ(0, empty);
  // A count of 2 in eight bytes, the lowest first. The length is given because the text would
  // otherwise end at its first zero.
  const std::string two("\2\0\0\0\0\0\0\0", 8);
  const std::u16string_view label = u"ELM 01101\n";
  const std::string line(reinterpret_cast<const char*>(label.data()), 2 * label.size());
  // The octal 50 is 40, the size of both lines: "ELM 01101" and its line break are 10 characters
  // of 2 bytes, twice. In "pc" each record has 4 and 5, since 01101 starts behind "ELM " and is 5
  // long. The format shows no house, and "hn" has the bytes FF for it.
  const std::pair<const char16_t*, std::string> files[] = {
      {u"", two + std::string("\50\0\0\0\0\0\0\0", 8) + line + line},
      {u"id", two + std::string(16, 0)},
      {u"hn", two + std::string(4, '\xFF')},
      {u"pc", two + "\4\5\4\5"}};
  for (const auto& [extension, expected] : files) {
    std::string bytes;
    EXPECT_TRUE(ReadWholeFile(path + extension, &bytes));
    EXPECT_EQ(expected, bytes) << ToUtf8(extension);
  }
  // The folder "none" does not exist. The message must name the path, since the host knows the
  // files by it.
  EXPECT_EQ(E_FAIL,
            source->WriteSuggestionData(0, 0, (town.folder / u"none/labels").c_str(), nullptr,
                                        nullptr, nullptr, nullptr, 0, VARIANT_TRUE, &empty));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("none/labels"));
}

TEST(Suggestions, TellWhatTheirBuildIsDoing) {
  Town town;
  TempFolder scratch;
  const String folder = ToWide(scratch.Native());
  // Calls the builder without the workspace, to have the log in a folder that the test knows and
  // that is still there when it is read.
  ASSERT_EQ(S_OK, MakeObject<IndexBuilder>()->BuildSuggestionsIndex(town.Open().Get(),
                                                                    folder.c_str(), nullptr));
  const StringArray lines = LogLines(JoinPath(folder, u"indexbuilder.log"));
  EXPECT_EQ(
      "", MissingLine(lines,
                      {"Launching build process in 64-bit environment...", "Initial WorkSet=",
                       "Initial Physical mem avail = ", "Init generator with locator data...",
                       "Locator Streets begin dumping labels", "Locators = 1",
                       "IndexBuilder::_PrepareSearchLabels  -->>",
                       "IndexBuilder::_PrepareSearchLabels WorkSet=", "Display labels = ",
                       "IndexBuilder::_StoreSearchItems  <<--", "Combining indexes...", "Done."}));
  // Asks for numbers with a comma between groups of three digits, such as 12,345,678. At least one
  // comma is required, so a number without groups does not match.
  EXPECT_THAT(ToUtf8(lines.at(2)),
              testing::MatchesRegex("Initial WorkSet=[0-9]{1,3}(,[0-9]{3})+, "
                                    "Peak=[0-9]{1,3}(,[0-9]{3})+, PrivateUsage=.*"));
}

TEST(Suggestions, OfPlacesKnowTheirRanksAndShapes) {
  FileLocators town;
  // ELM stands in two rows with the ranks 3 and 2, to see them joined into one label. FIR has a
  // rank that is no number.
  const Street streets[] = {
      {u"ELM", u"", u"ELM", u"", 2, 48, 0, 0, {-72.588, 42.1, -72.588, 42.102}, u"Ulm", u"3"},
      {u"OAK", u"", u"OAK", u"", 2, 48, 0, 0, {-72.588, 42.1, -72.588, 42.102}, u"Ulm", u"1.5"},
      {u"ELM", u"", u"ELM", u"", 2, 48, 0, 0, {-72.586, 42.1, -72.586, 42.102}, u"Ulm", u"2"},
      {u"FIR", u"", u"FIR", u"", 2, 48, 0, 0, {-72.586, 42.1, -72.586, 42.102}, u"Ulm", u"x"}};
  CreateStreetTable(town.folder / u"town.gpkg", u"Streets", streets);
  // The order matters. AddSuggestionWords puts in the type Address and the postal code of the
  // label, which the next two lines look for. The postal code leaves the label before the
  // remaining uses of the field become the rank; after the renaming it would no longer be found.
  town.AddStreets(u"Places", [](String* definition) {
    AddSuggestionWords(definition);
    ReplaceAll(definition, u"<style_type>Address", u"<style_type>poi");
    ReplaceAll(definition, u"<field_value ref=\"Postal\" pre_separator=\", \"/>", u"");
    ReplaceAll(definition, u"\"Postal\"", u"\"Rank\"");
  });
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Places"));

  const auto index = Index(town, u"Places");
  EXPECT_THAT(WordsOf(index, SuggestionFiles::kAddresses),
              ElementsAre(u"ELM ULM MA", u"FIR ULM MA", u"OAK ULM MA"));
  CHndl<CGGAddressLabelsCollectionI> labels;
  ASSERT_TRUE(index->GetLabelsCollection(0, &labels));
  std::vector<uint32_t> ranks;
  std::vector<SLabelItem> items;
  // The labels have the order of the words above: ELM, FIR, OAK.
  for (uint32_t label = 0; label < 3; ++label) {
    ASSERT_TRUE(labels->GetItems(label, &items));
    ASSERT_EQ(items.size(), 1u);
    ranks.push_back(items[0].rank);
  }
  // What is no number counts as the best rank.
  EXPECT_THAT(ranks, ElementsAre(200, 0, 150));
  ASSERT_TRUE(labels->GetItems(0, &items));
  // All records of the two places, each with a side of its street; one with the best rank first.
  std::vector<uint32_t> records;
  // A row gives two records, so the first ELM has 0 and 1 and the second, in the third row, has 4
  // and 5. The second has the better rank, and one of its records has to lead.
  for (const auto& pair : items[0].pairs) records.push_back(pair.first);
  EXPECT_THAT(records, testing::UnorderedElementsAre(0, 1, 4, 5));
  EXPECT_THAT(records[0], testing::AnyOf(4, 5));

  // A key leads to its record, also when the host has given the open locator another name.
  const ClassForTest<Completer, kCompleterClass> completers;
  const ComPtr<ILocator> locator = town.Open(u"Places");
  // The locator is put to use under its stored name first and renamed afterwards, so the key is
  // made and read while the two names differ.
  ASSERT_EQ(S_OK, locator.As<IAddressGeocoding>()->CheckLocatorValid());
  ASSERT_EQ(S_OK, locator.As<ILocatorImpl>()->SetName(u"Other"));
  ComPtr<IArray> rows;
  ComPtr<IUnknown> row;
  ASSERT_EQ(S_OK,
            locator.As<ICompleter>()->Suggest(NewRequest({{u"text", u"oak"}}).Get(), rows.Out()));
  ASSERT_EQ(CountOf(rows.Get()), 1);
  ASSERT_EQ(S_OK, rows->Element(0, row.Out()));
  const String key = TextOf(row.As<IPropertySet>().Get(), u"magicKey");
  // The line "?" is no address, so a match can come from the key alone.
  EXPECT_EQ(u"M", TextOf(Geocode(locator.As<IAddressGeocoding>().Get(),
                                 NewRequest({{u"Line", u"?"}, {u"magicKey", key.c_str()}}).Get())
                             .Get(),
                         u"Status"));
}

// Cancels when it has been asked so many times.
size_t CountDescriptors() {
  // Listing the folder may itself need a descriptor. That does not matter as long as two counts
  // are compared with each other and not with a fixed number.
  std::vector<FolderEntry> entries;
  EXPECT_TRUE(ListFolder(u"/proc/self/fd", u"*", &entries));
  return entries.size();
}

TEST(Suggestions, StayAsTheyWereUnlessABuildIsWhole) {
  Town town;
  // Uses a new scratch folder and a newly opened locator for each build, so nothing of a cancelled
  // build can help the next one.
  const auto build = [&](IProgressIndicator* progress) {
    TempFolder scratch;
    return MakeObject<IndexBuilder>()->BuildSuggestionsIndex(
        town.Open().Get(), ToWide(scratch.Native()).c_str(), progress);
  };
  ASSERT_EQ(S_OK, build(nullptr));
  const StringArray old = WordsOf(Index(town), SuggestionFiles::kAddresses);

  // Whoever has the locator open goes on with it.
  const auto open = town.OpenAs<IAddressGeocoding>();
  // The question makes the locator really read its index before that is replaced.
  Geocode(open.Get(), u"2 Elm Street");
  RebuildWithOakStreet(town);

  int patience = 1;
  HRESULT hr = E_ABORT;
  // Lets the build get one question further each time until it comes to its end. The limit of 200
  // keeps a build that is cancelled forever from hanging the test.
  for (; hr == E_ABORT && patience < 200; ++patience) {
    hr = build(MakeObject<RecordingProgress>(patience).Get());
    if (hr == E_ABORT) {
      ASSERT_EQ(town.Match(u"2 Oak St"), u"2 OAK ST, Springfield, MA 01101");
      // Either the old words or none at all may be seen; a part of the new list, or one with Oak
      // St, would come from a build that was not finished.
      ASSERT_THAT(WordsOf(Index(town), SuggestionFiles::kAddresses),
                  testing::AnyOf(old, StringArray()));
    }
  }
  EXPECT_EQ(S_OK, hr);
  EXPECT_GT(patience, 50);  // it is asked within the steps, too
  EXPECT_THAT(WordsOf(Index(town), SuggestionFiles::kAddresses),
              ElementsAre(u"ELM ST SPRINGFIELD MA 01101", u"N MAIN ST SPRINGFIELD MA 01101",
                          u"OAK ST SPRINGFIELD MA 01101"));
  // The locator opened before the rebuild and all these builds still answers.
  EXPECT_EQ(TextOf(Geocode(open.Get(), u"2 Elm Street").Get(), u"Status"), u"M");

  // Counted after many builds have run, so what is opened once and kept is already included. Five
  // more builds must then leave no descriptor open.
  const size_t descriptors = CountDescriptors();
  for (int i = 0; i < 5; ++i) ASSERT_EQ(S_OK, build(nullptr));
  EXPECT_EQ(CountDescriptors(), descriptors);
}

TEST(SuggestionsThreads, ShareAnIndexUntilItIsBuiltAnew) {
  Town town;
  const ClassForTest<Completer, kCompleterClass> completers;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  // Sharing is switched on before the locator is first asked, so that the locators can use one
  // index together.
  const auto open = [&] {
    const ComPtr<ILocator> locator = town.Open();
    EXPECT_EQ(S_OK,
              locator.As<ILocatorPerformancePropertiesImpl>()->SetShareDataManagers(VARIANT_TRUE));
    return locator.As<ICompleter>();
  };
  std::vector<ComPtr<ICompleter>> locators;
  // All six are opened before the first thread starts. The threads refer to the elements of this
  // vector, which must not grow until they are joined.
  for (int i = 0; i < 6; ++i) locators.push_back(open());
  std::vector<std::thread> threads;
  for (const ComPtr<ICompleter>& locator : locators) {
    threads.emplace_back([&] {
      // Two different questions take turns, so that the threads read different parts of the shared
      // index at the same time.
      for (int i = 0; i < 20; ++i) {
        EXPECT_THAT(Suggest(locator.Get(), u"120 n ma"),
                    ElementsAre(u"120 N MAIN ST, Springfield, MA"));
        EXPECT_THAT(Suggest(locator.Get(), u"2 springfield elm"),
                    ElementsAre(u"2 ELM STREET, Springfield, MA"));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();

  RebuildWithOakStreet(town);
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  EXPECT_THAT(Suggest(open().Get(), u"2 oak"), ElementsAre(u"2 OAK ST, Springfield, MA"));
  // An old locator keeps the index it has read: it answers without an error and without the new
  // street, while the one opened after the build knows it.
  EXPECT_THAT(Suggest(locators[0].Get(), u"2 oak"), ElementsAre());
}

// Whoever has read the entry before they are removed finds an index without them.
TEST(Suggestions, AreMissedOnlyByThoseWhoType) {
  const ClassForTest<Completer, kCompleterClass> completers;
  Town town;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  // Opened while the suggestions are still there, but first asked after they are gone.
  const ComPtr<ILocator> locator = town.Open();
  EXPECT_EQ(S_OK,
            locator.As<ILocatorPerformancePropertiesImpl>()->SetShareDataManagers(VARIANT_TRUE));
  EXPECT_EQ(S_OK, town.workspace->RemoveSuggestions(u"Streets"));
  ComPtr<IArray> rows;
  // Finding addresses needs no suggestions and must go on. Only the request for suggestions fails,
  // and it fails with an error instead of an empty list.
  EXPECT_EQ(u"M", TextOf(Geocode(locator.As<IAddressGeocoding>().Get(), u"120 N Main St").Get(),
                         u"Status"));
  EXPECT_EQ(E_FAIL, locator.As<ICompleter>()->Suggest(NewRequest({{u"text", u"120 n ma"}}).Get(),
                                                      rows.Out()));
}

// A rebuild has two steps; the first one alone would leave a locator without suggestions.
TEST(Suggestions, AreRebuiltTogetherWithTheIndex) {
  Town town;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  const StringArray old = WordsOf(Index(town), SuggestionFiles::kAddresses);
  constexpr Street kNew[] = {
      {u"OAK ST", u"", u"OAK", u"ST", 2, 48, 0, 0, {-72.588, 42.100, -72.588, 42.102}}};
  InsertStreets(OpenStreetTable(town.folder / u"town.gpkg").Get(), kNew);

  constexpr int kPatient = 1'000'000;
  const auto count = MakeObject<StopAt>(kPatient);
  // The questions are counted on a copy, so Streets itself stays as it was. The copy has
  // suggestions too, and its rebuild therefore goes through both steps.
  ASSERT_EQ(S_OK, town.workspace->CopyLocator(u"Streets", u"Trial"));
  ASSERT_EQ(S_OK, town.workspace->RebuildLocator(u"Trial", count.Get()));
  ASSERT_EQ(S_OK, town.workspace->DeleteLocator(u"Trial"));
  const int questions = kPatient - count->left;
  std::string index;
  ASSERT_TRUE(ReadWholeFile(town.folder / u"Streets.lox", &index));
  std::vector<FolderEntry> before, after;
  // Listed after the trial has been deleted, to be compared with the folder after each cancelled
  // rebuild.
  ASSERT_TRUE(ListFolder(town.folder / u"", u"*", &before));
  // The last value stops at the final question, when nearly all the work of both steps is done.
  // Even then nothing of it may show.
  for (const int patience : {0, questions / 2, questions - 1}) {
    // What others find, also when the process is killed here.
    const auto look = [&] {
      std::string entry, index_now;
      EXPECT_TRUE(ReadWholeFile(town.folder / u"Streets.loc", &entry));
      EXPECT_THAT(entry, testing::HasSubstr("UseSuggestions = True")) << patience;
      EXPECT_TRUE(ReadWholeFile(town.folder / u"Streets.lox", &index_now));
      // Compares with == inside EXPECT_TRUE, so that a difference does not print two whole index
      // files.
      EXPECT_TRUE(index_now == index) << patience;
    };
    EXPECT_EQ(E_ABORT,
              town.workspace->RebuildLocator(u"Streets", MakeObject<StopAt>(patience, look).Get()));
    EXPECT_EQ(WordsOf(Index(town), SuggestionFiles::kAddresses), old) << patience;
    // Oak St is in the table but must not be found, since the old index has to be in place.
    EXPECT_EQ(town.Match(u"2 Oak St"), u"-") << patience;
    ASSERT_TRUE(ListFolder(town.folder / u"", u"*", &after));
    // An equal number of files shows that no temporary one has been left.
    EXPECT_EQ(before.size(), after.size());
  }
  // It still knows that it has suggestions.
  ASSERT_EQ(S_OK, town.workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(town.Match(u"2 Oak St"), u"2 OAK ST, Springfield, MA 01101");
  // One label more than before, that of Oak St, shows that the second step has run as well.
  EXPECT_EQ(WordsOf(Index(town), SuggestionFiles::kAddresses).size(), old.size() + 1);
}

TEST(Suggestions, StayAsTheyWereWhenTheDiskIsFull) {
  Town town;
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  const StringArray labels = WordsOf(Index(town), SuggestionFiles::kAddresses);
  HRESULT hr = E_FAIL;
  int failed = 0;
  // The limit grows by half each time: 64, 96, 144, 216 and so on. Small steps let the build fail
  // at many different places.
  for (rlim_t bytes = 64; Failed(hr); bytes += bytes / 2) {
    // Ends the test if the build fails for another reason than the limit, which would otherwise
    // grow without end.
    ASSERT_LT(bytes, 1 << 30);
    {
      // The limit must be gone before the locator is opened and read below.
      const FullDisk disk(bytes);
      hr = town.workspace->BuildSuggestions(u"Streets");
    }
    failed += Failed(hr);
    if (Failed(hr)) {
      EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence)) << bytes;
    }
    // Also checked after the round that succeeds: the streets are the same, so the new labels
    // equal the old ones.
    ASSERT_EQ(town.Match(u"2 Elm Street"), u"2 ELM STREET, Springfield, MA 01101") << bytes;
    ASSERT_EQ(WordsOf(Index(town), SuggestionFiles::kAddresses), labels) << bytes;
  }
  EXPECT_GT(failed, 5);

  // They are removed all at once, too.
  hr = E_FAIL;
  failed = 0;
  for (rlim_t bytes = 64; Failed(hr); bytes += bytes / 2) {
    // Looks at the state that the round before has left, and does so before the new limit begins.
    // The round that succeeds ends the loop, so its missing labels are not compared here.
    ASSERT_EQ(WordsOf(Index(town), SuggestionFiles::kAddresses), labels) << bytes;
    const FullDisk disk(bytes);
    hr = town.workspace->RemoveSuggestions(u"Streets");
    failed += Failed(hr);
  }
  EXPECT_EQ(S_OK, hr);
  EXPECT_GT(failed, 5);
  // The suggestions are gone, but the addresses beside them must still be found.
  EXPECT_THAT(WordsOf(Index(town), SuggestionFiles::kAddresses), testing::IsEmpty());
  EXPECT_EQ(town.Match(u"2 Elm Street"), u"2 ELM STREET, Springfield, MA 01101");
}

// The definition says how finely its storage is divided, not the entry.
TEST(Suggestions, LeaveALocatorAsSmallAsItWas) {
  FileLocators town;
  const auto size_of = [&](const char16_t* path) {
    std::string index;
    EXPECT_TRUE(ReadWholeFile(town.folder / path, &index));
    return index.size();
  };
  // The size is written into the definition, and nothing is set at the entry. The insertion needs
  // the closing tag of the properties, since inserting at npos throws.
  town.AddStreets(u"Streets", [](String* definition) {
    AddSuggestionWords(definition);
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name=\"StorageSegmentSizeKB\">1</prop>");
  });
  const size_t alone = size_of(u"Streets.lox");
  // Small at all only if the size in the definition is used from the first build on.
  EXPECT_LT(alone, 100'000u);
  ASSERT_EQ(S_OK, town.workspace->BuildSuggestions(u"Streets"));
  EXPECT_GT(size_of(u"Streets.lox"), alone);
  ASSERT_EQ(S_OK, town.workspace->RemoveSuggestions(u"Streets"));
  // Removing gives the space back, and neither this nor copying may fall back to a coarser
  // division.
  EXPECT_LE(size_of(u"Streets.lox"), alone);
  ASSERT_EQ(S_OK, town.workspace->CopyLocator(u"Streets", u"Copy"));
  EXPECT_LE(size_of(u"Copy.lox"), alone);
}

// ---- One index for several locators ------------------------------------------------------------

struct Towns : FileLocators {
  Towns() {
    const struct {
      const char16_t *name, *street;
    } towns[] = {{u"A", u"ELM"}, {u"B", u"OAK"}, {u"C", u"FIR"}};
    for (const auto& town : towns) {
      const String table = folder / (town.name + String(u".gpkg"));
      const Street streets[] = {
          {town.street, u"", town.street, u"", 2, 48, 0, 0, {-72.588, 42.1, -72.588, 42.102}}};
      CreateStreetTable(table, u"Streets", streets);
      Store(town.name, StreetDefinition(table));
      EXPECT_EQ(S_OK, workspace->RebuildLocator(town.name, nullptr));
      // One line for each locator, such as "LocatorPath=.../A.loc CountryCode=USA
      // IntermediateFilesFolder=.../scratch ; A". The name behind the semicolon is also that of
      // the element in the custom steps below.
      lines += u"LocatorPath=" + (folder / town.name) + u".loc CountryCode=USA" +
               u" IntermediateFilesFolder=" + (folder / u"scratch") + u" ; " + town.name + u"\n";
      steps += String(u"<") + town.name + u"><format_definition name='format_completer_label'>" +
               kLabel + u"</format_definition></" + town.name + u">";
    }
    // The letters and words for the joint index, since the steps of the towns bring only labels.
    // It lies beside the list of locators, and StoreAll takes its copy from here.
    EXPECT_TRUE(WriteWholeFile(
        folder / u"Global.loc.xml",
        ToUtf8(String(u"<locators><locator><plugins/><grammar><spelling>") + kLetters +
               u"</spelling>" + kWords + u"</grammar></locator></locators>")));
    EXPECT_TRUE(WriteWholeFile(folder / u"custom_steps.xml",
                               ToUtf8(u"<custom_steps>" + steps + u"</custom_steps>")));
  }

  // Writes the list anew each time, so a change to "lines" takes effect with the next call. The
  // other files are used as they lie in the folder.
  HRESULT Run(const char16_t* threads) {
    EXPECT_TRUE(WriteWholeFile(folder / u"locators.txt", ToUtf8(lines)));
    return MakeObject<IndexBuilder>()->RunCustomSteps(
        MakeObject<EnumString>(StringArray{u"locatorsconfigpath=" + (folder / u"locators.txt"),
                                           u"OutputFolder=" + (folder / output),
                                           String(u"ThreadCount=") + threads,
                                           u"StoreHouseNumberPos=true"})
            .Get());
  }
  // The locator "All", which completes from the index of all towns.
  void StoreAll() {
    // The copy has the name of the locator, "All", and lies in the folder that the property
    // ConfigPath names below.
    EXPECT_TRUE(CreateFolder(folder / u"words") &&
                CopyFile(folder / u"Global.loc.xml", folder / u"words/All.loc.xml"));
    const auto all = MakeObject<CompletingLocator>();
    const ComPtr<IPropertySet> properties = NewPropertySet();
    // CL.Locator gives a name, and the other properties belong to it through that name:
    // CL.Towns.LocWks says where the index of Towns lies. The folders are given by their bare
    // names, and "out" need not exist yet.
    for (const auto& [name, value] : {std::pair(u"CLSID", GuidToText(kCompletingLocatorClass)),
                                      {u"CL.Locator", String(u"Towns")},
                                      {u"CL.Towns.LocWks", String(u"out")},
                                      {u"CL.Towns.ConfigPath", String(u"words")}}) {
      properties->SetProperty(name, Variant(value));
    }
    all->SetCategory(u"Address");
    EXPECT_EQ(S_OK, workspace->StoreLocator(all.Get(), u"All", properties.Get()));
  }
  // All files of the index but its log.
  std::map<String, std::string> Files() {
    std::vector<FolderEntry> entries;
    std::map<String, std::string> files;
    EXPECT_TRUE(ListFolder(folder / u"out", u"*", &entries));
    for (const FolderEntry& entry : entries) {
      // The log differs from run to run and would spoil the comparison of two builds.
      if (entry.is_folder || entry.name.starts_with(u"indexbuilder")) continue;
      EXPECT_TRUE(ReadWholeFile(JoinPath(folder / u"out", entry.name), &files[entry.name]));
    }
    return files;
  }

  String lines, steps, output = u"out";
  ClassForTest<CompletingLocator, kCompletingLocatorClass> completing_locators;
};

TEST(CustomSteps, JoinLocatorsOnSeveralThreads) {
  Towns towns;
  ASSERT_EQ(S_OK, towns.Run(u"1"));
  const auto files = towns.Files();
  // Leaves two strange files in the folder of the index. The one with the name of an index file
  // must not survive as it is, and the other is none of the build's business and has to stay.
  ASSERT_TRUE(WriteWholeFile(towns.folder / u"out/Types.ggd", "of an older build"));
  ASSERT_TRUE(WriteWholeFile(towns.folder / u"out/Business.ggd", "written by somebody else"));
  ASSERT_EQ(S_OK, towns.Run(u"4"));
  const StringArray log = LogLines(towns.folder / u"out/indexbuilder.log");
  EXPECT_EQ("",
            MissingLine(log, {"Init locator A done", "CIndexGenerator::_InitTransitionTable  -->>",
                              "CIndexGenerator::_SetStreetTypeMapping  -->>",
                              "CIndexGenerator::_SetStreetTypeMapping  <<--",
                              "CIndexGenerator::_ExtractSimpleSection  <<--",
                              "CIndexGenerator::_SetPostalCodeFormats  <<--",
                              "IndexBuilder::_DumpLabels  -->>", "Locators = 3", "Done."}));
  auto again = towns.Files();
  // Erasing tells by its result that the foreign file was still there, and takes it out before the
  // comparison.
  EXPECT_EQ(again.erase(u"Business.ggd"), 1u);
  // Four threads have to write the same bytes as one, whatever the order in which the towns are
  // finished.
  EXPECT_TRUE(files == again);
  // Its content is no dictionary, so it goes before the index is opened.
  ASSERT_TRUE(DeleteFile(towns.folder / u"out/Business.ggd"));

  const auto index = OpenIndex(MakeObject<LE::FolderStorageOpener>(towns.folder / u"out").Get());
  EXPECT_THAT(WordsOf(index, SuggestionFiles::kAddresses),
              ElementsAre(u"ELM SPRINGFIELD MA 01101", u"FIR SPRINGFIELD MA 01101",
                          u"OAK SPRINGFIELD MA 01101"));
  // Numbers take four bytes and letters two. The length stands before a text: 3 before USA and 1
  // before A. With the numbers at both ends that makes 4 + 4 + 6 + 4 + 2 + 4 = 24 bytes.
  EXPECT_EQ(files.at(u"LocsInfo.dat").substr(4, 24),
            std::string("\3\0\0\0\3\0\0\0U\0S\0A\0\1\0\0\0A\0\3\0\0\0", 24));
}

TEST(CustomSteps, AreAsPrivateAsEachOfTheirFiles) {
  namespace fs = std::filesystem;
  // Closes one source at a time: the storage of a town, the custom steps, and the labels prepared
  // in the scratch folder. One closed source is enough to close the whole index.
  for (const char* closed : {"/B.lox", "/custom_steps.xml", "/scratch/A.laddr"}) {
    Towns towns;
    const std::string all = towns.folder.Native();
    fs::create_directory(all + "/scratch");
    const String text = u"Secret Rd\n";
    // Writes labels for town A by hand in the form of the intermediate file: the number of
    // records, a size, then the text for each record with 16 bits a character.
    CCompFileStream shown(CZStream::kWriting);
    shown.Open(towns.folder / u"scratch/A.laddr", 1);
    SLocatorInfo town;
    InitLocatorInfo(towns.workspace.As<ILocatorWorkspace>(), u"A", &town);
    shown.Write(town.record_count, 64);
    shown.Write(0, 64);  // nobody reads their size
    // There must be a label for each record of the locator, so the number is taken from the
    // locator and not guessed.
    for (uint32_t i = 0; i < town.record_count; ++i) {
      shown.WriteBits(text.data(), 16 * text.size());
    }
    shown.Close();
    fs::permissions(all + closed, fs::perms(0600));
    ASSERT_EQ(S_OK, towns.Run(u"2")) << closed << ToUtf8(TakeErrorText());
    int files = 0;
    for (const auto& file : fs::directory_iterator(all + "/out")) {
      EXPECT_EQ(fs::perms(0600), file.status().permissions()) << closed << file.path();
      ++files;
    }
    // Makes sure that the loop above has looked at a whole index and not at an empty folder.
    EXPECT_LT(10, files);
  }
}

// Whoever has written the lines could have the user read out his locators, or write into his folders.
TEST(CustomSteps, LeadNobodyIntoAClosedFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  namespace fs = std::filesystem;
  Towns towns;
  const std::string all = towns.folder.Native(), home = all + "/home.d";
  fs::create_directory(home);
  for (const char* file : {"/A.loc", "/A.loc.xml", "/A.lox"}) fs::copy(all + file, home + file);
  // The folder is open to others, but the copies in home.d are not. Paths into it are what a
  // stranger's list must not be able to use.
  fs::permissions(all, fs::perms(0755));
  fs::permissions(home, fs::perms(0700));
  const String lines = towns.lines;
  // The empty pair leaves the lines as they are. The others lead the locator, with and without its
  // extension, or the scratch folder into the closed one.
  for (const auto& [from, to] :
       std::initializer_list<std::pair<String, String>>{{u"", u""},
                                                        {u"/A.loc", u"/home.d/A.loc"},
                                                        {u"/A.loc", u"/home.d/A"},
                                                        {u"/scratch", u"/home.d/scratch"}}) {
    towns.lines = lines;
    if (!from.empty()) ReplaceAll(&towns.lines, from, to);
    for (const uid_t owner : {0, 65534}) {
      // The file must exist before it can be given away; Run fills it afterwards.
      std::ofstream(all + "/locators.txt") << "";
      ASSERT_EQ(0, chown((all + "/locators.txt").c_str(), owner, 0));
      // Of the eight cases three are denied: the list belongs to 65534 and names something in the
      // closed folder. Root's own list may do so, and a stranger's may name what is open.
      EXPECT_EQ(owner == 0 || from.empty() ? S_OK : E_ACCESSDENIED, towns.Run(u"1"))
          << ToUtf8(to) << owner;
    }
  }
  // Nor may they choose a closed file by the name of a locator.
  fs::create_directory(all + "/scratch");
  // The list still belongs to 65534 from the last round above, and this part relies on that.
  // Own.addr has to be named in the lines, while A.laddr is found by the name of the locator.
  for (const std::string file : {"/Own.addr", "/A.laddr"}) {
    std::ofstream(all + "/scratch" + file) << "1\nSecret Rd\n";
    // The scratch folder itself is open, so it is the rights of the single file that have to
    // count.
    fs::permissions(all + "/scratch" + file, fs::perms(0600));
    towns.lines = lines;
    if (file == "/Own.addr") {
      ReplaceAll(&towns.lines, u" ; ", u" LabelAddressesFile=Own.addr ; ");
    }
    EXPECT_EQ(E_ACCESSDENIED, towns.Run(u"1")) << file;
  }
}

// Nor has the user to show them his own.
TEST(CustomSteps, AreReadFromAClosedFileForALocatorOfOthers) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  Towns towns;
  const std::string all = towns.folder.Native();
  // Both calls give 0 when they succeed, so the combined value is 0 only if neither has failed.
  ASSERT_EQ(0, chmod(all.c_str(), 0755) | chmod((all + "/custom_steps.xml").c_str(), 0600));
  for (const char* file : {"/A.loc", "/A.loc.xml", "/A.lox"}) {
    // The locator now belongs to others while the steps are closed to them. The build of the user,
    // who may read both, has to succeed all the same.
    ASSERT_EQ(0, chown((all + file).c_str(), 65534, 65534));
  }
  EXPECT_EQ(S_OK, towns.Run(u"1")) << ToUtf8(TakeErrorText());
}

TEST(CustomSteps, AnswerThroughALocatorOfTheirOwn) {
  Towns towns;
  // Storing the locator does not need the index; opening it below does.
  towns.StoreAll();  // before there is an index
  ASSERT_EQ(S_OK, towns.Run(u"2"));
  const auto completer = towns.OpenAs<ICompleter>(u"All");
  // One completer has to answer for each of the three towns, which shows that all of them are in
  // the joint index.
  for (const char16_t* street : {u"ELM", u"OAK", u"FIR"}) {
    const String typed = u"2 " + String(street);
    EXPECT_THAT(Suggest(completer.Get(), typed.c_str()),
                ElementsAre(typed + u", Springfield, MA, 01101"));
  }
  const auto described = completer.As<ILocator>();
  // Saved through one object and read through another, so the description must have reached the
  // file.
  described->SetDescription(u"All towns");
  EXPECT_EQ(S_OK, towns.workspace->SaveLocator(described.Get()));
  BString description;
  towns.OpenAs<ILocator>(u"All")->GetDescription(description.Out());
  EXPECT_EQ(description, u"All towns");
  if (geteuid() != 0) return;  // only root can give files away
  ASSERT_EQ(0, chmod(towns.folder.Native().c_str(), 0755));
  // The index is closed to others while the entry of the locator belongs to 65534. Root could read
  // it, but must not be led there by somebody else's entry.
  ASSERT_EQ(0, chmod((towns.folder.Native() + "/out").c_str(), 0700));
  ASSERT_EQ(0, chown((towns.folder.Native() + "/All.loc").c_str(), 65534, 65534));
  ComPtr<ILocator> locator;
  EXPECT_EQ(E_ACCESSDENIED, towns.workspace->GetLocator(u"All", locator.Out()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("able to read that"));
}

// Files of two builds would answer together with the labels of other streets.
TEST(CustomSteps, AnswerFromOneBuildAfterAKill) {
  Towns towns;
  ASSERT_EQ(S_OK, towns.Run(u"1"));
  towns.StoreAll();
  // The new build has two towns and the old one three, so an answer tells which build it comes
  // from.
  towns.lines.erase(0, towns.lines.find(u'\n') + 1);  // without the first town
  const std::string folder = towns.folder.Native() + "/out";
  const std::string old = folder + "-old";
  const std::string all =
      "2 ELM, Springfield, MA, 01101; 2 OAK, Springfield, MA, 01101; "
      "2 FIR, Springfield, MA, 01101; ";
  std::filesystem::copy(folder, old, std::filesystem::copy_options::recursive);
  int refused = 0;
  // Some of its steps: the most build the new files, the others give them their places.
  for (int calls = 0; IsKilledAfter(calls, folder, [&] { towns.Run(u"1"); }); calls += 7) {
    ComPtr<ILocator> locator;
    std::string found;
    // Refusing to open is a proper answer to a half-exchanged index. It has to happen at least
    // once, or no kill would have hit the exchange.
    if (Failed(towns.workspace->GetLocator(u"All", locator.Out()))) {
      ++refused;
    } else {
      for (const char16_t* text : {u"2 elm", u"2 oak", u"2 fir"}) {
        for (const String& row : Suggest(locator.As<ICompleter>().Get(), text)) {
          found += ToUtf8(row) + "; ";
        }
      }
      // Either all three rows or the text behind the first "; ", which is the list without Elm. A
      // mixture such as Elm and Fir alone would come from two builds.
      EXPECT_THAT(found, testing::AnyOf(all, all.substr(all.find(';') + 2))) << calls;
    }
    std::filesystem::remove_all(folder);
    std::filesystem::copy(old, folder, std::filesystem::copy_options::recursive);
  }
  EXPECT_GT(refused, 0);
}

// A gazetteer says of each place what it is. Beside its index stands that of streets.
TEST(CustomSteps, FilterAGazetteerByCategory) {
  Towns towns;
  ASSERT_EQ(S_OK, towns.Run(u"2"));
  // Moves the index of the streets away, so that the next run makes the one of the places in a new
  // "out".
  ASSERT_TRUE(MoveFile(towns.folder / u"out", towns.folder / u"streets", true));

  const String table = towns.folder / u"places.gpkg";
  // Puts the type of the place where a street has its direction. The renaming of Dir1 to Type
  // below makes a category of it.
  const auto place = [](const char16_t* name, const char16_t* type, double east) {
    return Street{name, type, name, u"", 2, 48, 0, 0, {east, 42.1, east, 42.102}};
  };
  const Street places[] = {place(u"BLUE BEAN", u"Cafe", -72.588),
                           place(u"BLUE LOAF", u"Bakery", -72.58),
                           place(u"BLUE POND", u"Lake", -72.57)};
  CreateStreetTable(table, u"Streets", places);
  String definition = StreetDefinition(table);
  for (const auto& [from, to] : std::initializer_list<TextProperty>{{u"Label", u"Description"},
                                                                    {u"Extra", u"PlaceName"},
                                                                    {u"Dir1", u"Type"},
                                                                    {u"Town", u"City"},
                                                                    {u"Region", u"State"},
                                                                    {u"Postal", u"Country"},
                                                                    {u"Dir2", u"FullAddress"}}) {
    // The quotes belong to the search, so that "Town" is replaced as a whole name and not as a
    // part of a longer one.
    ReplaceAll(&definition, u'"' + String(from) + u'"', u'"' + String(to) + u'"');
  }
  towns.Store(u"Places", definition);
  ASSERT_EQ(S_OK, towns.workspace->RebuildLocator(u"Places", nullptr));
  // Replaces the lines of the three towns instead of adding to them: this index holds the places
  // alone.
  towns.lines = u"LocatorPath=" + (towns.folder / u"Places") +
                u".loc IsGazetteer=true IntermediateFilesFolder=" + (towns.folder / u"scratch");
  constexpr char16_t kCategories[] =
      u"<categories><category name='POI'><category name='Food'><category name='Bakery'/>"
      u"<category name='Cafe'/></category><category name='Lake'/></category></categories>";
  std::string words;
  ASSERT_TRUE(ReadWholeFile(towns.folder / u"Global.loc.xml", &words));
  // The categories go in front of the grammar. They form a tree in which Bakery and Cafe lie below
  // Food, and all of them below POI.
  words.insert(words.find("<grammar>"), ToUtf8(kCategories));
  ASSERT_TRUE(WriteWholeFile(towns.folder / u"Global.loc.xml", words));
  ASSERT_EQ(S_OK, towns.Run(u"1"));

  // Written by hand, to join two indexes in one locator. CL.Locator comes once for each of them,
  // and the category POI is given for the places only.
  ASSERT_TRUE(WriteWholeFile(
      towns.folder / u"Global.loc",
      "Category = Address\nCLSID = " + ToUtf8(GuidToText(kCompletingLocatorClass)) +
          "\nCL.Locator = Streets\nCL.Locator = Places\nCL.Streets.LocWks = streets\n"
          "CL.Places.LocWks = out\nCL.Places.Category = POI\n"));
  const auto completer = towns.OpenAs<ICompleter>(u"Global");
  // The street is still suggested although the gazetteer stands beside it.
  EXPECT_THAT(Suggest(completer.Get(), u"2 oak"), ElementsAre(u"2 OAK, Springfield, MA, 01101"));
  // The 6 records are the two sides of each of the 3 places.
  EXPECT_EQ("",
            MissingLine(LogLines(towns.folder / u"out/indexbuilder.log"),
                        {"IndexBuilder::_BuildGazetteerLabels  -->>",
                         "Extracting basic display labels for 6 records",
                         "Add additional info to basic display labels to disambiguate them",
                         "Extracting search labels for 6 records", "Record processed: 0 of 6"}));
  EXPECT_THAT(Suggest(completer.Get(), u"blue"), testing::SizeIs(3));
  EXPECT_THAT(Suggest(completer.Get(), u"blue", u"Cafe"), ElementsAre(u"BLUE BEAN"));
  // Several categories are separated by commas. Neither the small c of cafe nor the blank before
  // Bakery may matter, and the lake stays out.
  EXPECT_THAT(Suggest(completer.Get(), u"blue", u"cafe, Bakery"),
              testing::UnorderedElementsAre(u"BLUE BEAN", u"BLUE LOAF"));
}

TEST(CustomSteps, FailWithTheFirstLocatorThatDoes) {
  Towns towns;
  ASSERT_EQ(S_OK, towns.Run(u"2"));
  // The state after a good build, to which the folder is compared when all the failures are
  // through.
  const auto files = towns.Files();
  const String lines = towns.lines;
  // No threads, an empty line in the list, and the same locators twice are each refused, before
  // any file of the index may change.
  EXPECT_EQ(E_FAIL, towns.Run(u"0"));
  towns.lines = lines + u"\n\n";  // an empty line
  EXPECT_EQ(E_FAIL, towns.Run(u"2"));
  towns.lines = lines + lines;
  EXPECT_EQ(E_FAIL, towns.Run(u"2"));
  towns.lines = lines;

  const String storage = towns.folder / u"B.lox";
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(storage, &bytes));
  // Cuts the storage of the second town in half. The whole file is written back afterwards, so
  // that the next failures have their own reasons.
  ASSERT_TRUE(WriteWholeFile(storage, std::string_view(bytes).substr(0, bytes.size() / 2)));
  EXPECT_TRUE(Failed(towns.Run(u"2")));
  ASSERT_TRUE(WriteWholeFile(storage, bytes));

  // Labels that cannot be made, on a thread of their own.
  const String steps = towns.folder / u"custom_steps.xml";
  // No element for the first town, a text that ends too early, and a field that does not exist.
  // The message has to name the reason, also when it arose on another thread than the one that
  // asks for it.
  const struct {
    const char* text;
    const char* reason;
  } cases[] = {{"<custom_steps/>", "custom_steps.xml has no element A "},
               {"<custom_steps><A>", "custom_steps.xml, line 1"},
               {"<custom_steps><A><format_definition name='format_completer_label'>"
                "<field_value ref='Tonw'/></format_definition></A></custom_steps>",
                "Tonw"}};
  for (const auto& [text, reason] : cases) {
    ASSERT_TRUE(WriteWholeFile(steps, text));
    EXPECT_TRUE(Failed(towns.Run(u"3")));
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(reason));
  }
  // A missing file must be told apart from the broken ones above by its message.
  ASSERT_TRUE(DeleteFile(steps));
  EXPECT_TRUE(Failed(towns.Run(u"3")));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("the file cannot be read"));
  // Not one of the failed runs may have changed, added or removed a file of the index.
  EXPECT_TRUE(files == towns.Files());

  // A file stands where the path needs a folder, so the output cannot be made. This comes after
  // the comparison and does not touch "out".
  ASSERT_TRUE(WriteWholeFile(towns.folder / u"file", ""));
  towns.output = u"file/out";
  EXPECT_TRUE(Failed(towns.Run(u"1")));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("file/out cannot be made"));
}

}  // namespace

}  // namespace Vrel
