/*
 * Checks that SuggestionSteps makes a complete suggestion index from the labels and places of one
 * or more locators. Source writes real locator files with shapes, while ToldLabels hands out the
 * label texts. Build writes the index to a fresh folder and loads it again, and the accessors
 * after it turn its parts into plain lists. Locators have to be added before Build, and the
 * accessors need a Build that succeeded. Labels, cells and keys refer to each other by number,
 * which is the position in these lists.
 */
#include "build/suggestions/suggestion_steps.h"

#include <gmock/gmock.h>

#include "definitions.h"
#include "index/search/component_files.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/writers/build_steps.h"
#include "interfaces/locators/record_labels.h"
#include "made_records.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "recording_progress.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/storage_workspace.h"
#include "storage_file.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A place is an x coordinate: 2 becomes the point (2.5, 0.5). An empty list of places gives a
// record without points, whose label then has no cell.
struct Record {
  const char16_t* label;
  std::vector<int> places = {0};  // each number lies in another cell, in this order
  uint64_t id = 0;
  const char16_t* postal_code = u"";
  const char16_t* shown = nullptr;
};

// Hands out prepared labels in the order of the records and ignores the options and filters of
// ReadLabels, so that the tests do not depend on how label texts are composed.
class ToldLabels final : public ComObject<IRecordLabels> {
 public:
  explicit ToldLabels(const std::vector<Record>& records) {
    for (const Record& record : records) {
      SRecordLabel& label = labels_.emplace_back();
      label.text = record.label;
      label.feature = record.id;
      const std::u16string_view code = record.postal_code;
      // A record without a postal code keeps the defaults of SRecordLabel. Otherwise the code has
      // to occur in the label, as its position comes from find: 13 in "Elm St, Ulm, 89073".
      if (code.empty()) continue;
      label.postal_code = static_cast<uint16_t>(label.text.find(code));
      label.postal_code_length = static_cast<uint16_t>(code.size());
    }
  }
  HRESULT ReadLabels(VARIANT_BOOL, VARIANT_BOOL, const char16_t*, const char16_t*, const char16_t*,
                     const char16_t*, VARIANT_BOOL, const LabelReceiver& receive) override {
    // What the receiver throws is returned as an HRESULT and does not cross the interface as an
    // exception.
    return Guard([&] { std::ranges::for_each(labels_, receive); });
  }

 private:
  std::vector<SRecordLabel> labels_;
};

// What locators say of their records, and the index that is made of it.
struct Source {
  Source() {
    // The expected search labels rest on these two rules: STREET is written as ST, and THE is an
    // ignorable word.
    EXPECT_EQ(S_OK, words.SetConfigurableInternals(
                        MakeDefinition(u"<grammar><section desc='Street mapping'><def name='ST'>"
                                       u"<alt>STREET</alt></def></section><section desc='Ignorable "
                                       u"words'><alt>THE</alt></section></grammar>")
                            .Get(),
                        u"", true));
    workspace->folder = ToWide(folder.Native());
    workspace->name =
        MakeObject<StorageWorkspaceName>(nullptr, workspace.Get(), ILocatorWorkspaceName::kFolder);
  }
  // The workspace holds the name, and the name was made with the workspace. Letting go of the name
  // here makes sure that the two cannot keep each other alive.
  ~Source() { workspace->name.Reset(); }
  explicit Source(const std::vector<Record>& records, bool has_postal_codes = false) : Source() {
    Add(u"Town", records, has_postal_codes);
  }

  // Makes a locator file with the shapes, the labels that ReadLabels hands out and, on request, a
  // file of shown texts. All three keep the order of the records, because the position of a record
  // is what ties them together. ASSERT_EQ needs a function that returns void, which is why this
  // work is not done in the constructor.
  void Add(const String& name, const std::vector<Record>& records, bool has_postal_codes = false) {
    std::vector<MadeRecord> made;
    for (const Record& record : records) {
      std::vector<std::vector<SShapePoint>> points;
      // Each place becomes a part of its own, so one record can lie in several cells.
      for (const int place : record.places) points.push_back({{place + 0.5, 0.5}});
      made.push_back({{u""}, PartsShape(points)});
    }
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    const auto builder = MakeEngineObject<CGGIdxBuilder>();
    files->Init(MakeObject<StorageFile>(folder / (name + u".lox"), "wb").Get());
    builder->Init(
        MakeEngineObject<MadeRecords>(ToWide(folder.Native()), StringArray{u"Shape"}, made), files,
        folder / u"build");
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    BuildReverseRelationship(*builder, {u"Shape"});
    // The locator file has to be complete before InitLocatorInfo is given its name and the
    // workspace.
    files->Commit();

    SLocatorInfo& locator = locators.emplace_back();
    const HRESULT hr = Guard([&] { InitLocatorInfo(workspace, name, &locator); });
    ASSERT_EQ(S_OK, hr) << ToUtf8(TakeErrorText());
    locator.store_postal_codes = has_postal_codes;
    // Build pairs locators and labels by position, so both lists have to grow together.
    labels.push_back(MakeObject<ToldLabels>(records));
    // The first record speaks for all: if it has a shown text, no other may be null, though it may
    // be empty.
    if (!records[0].shown) return;
    locator.shown_texts_file = folder / (name + u".laddr");
    CCompFileStream shown(CZStream::kWriting);
    shown.Open(locator.shown_texts_file, 1);
    // Two 64-bit numbers, the count of lines and a size, come before the UTF-16 text. WriteBits
    // counts in bits, hence 16 for each unit.
    shown.Write(records.size(), 64);
    shown.Write(0, 64);  // nobody reads their size
    for (const Record& record : records) {
      const String line = record.shown + String(u"\n");
      shown.WriteBits(line.data(), 16 * line.size());
    }
    shown.Close();
  }

  // Builds into a new folder and loads the result. The old index is released first, because
  // emplace destroys the folder it was loaded from. If a step fails, the index stays null and the
  // error is returned.
  HRESULT Build(IProgressIndicator* progress = nullptr) {
    index.Reset();
    const String path = ToWide(out.emplace().Native());
    const HRESULT hr = Guard([&] {
      SuggestionSteps steps(path, locators, words, {}, progress);
      // The labels of all locators are read before Run, which needs them together to give them
      // common numbers.
      for (size_t i = 0; i < locators.size(); ++i) {
        steps.ReadLabels(locators[i], labels[i].Get(), {});
      }
      steps.Run();
    });
    if (Failed(hr)) return hr;
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    index = MakeEngineObject<CGGDataManager>();
    files->Init(MakeObject<LE::FolderStorageOpener>(path).Get());
    index->LoadIndexDirectory(files);
    index->LoadDeferredComponents();
    return hr;
  }

  // The position of a word in the result is the number by which the other parts of the index refer
  // to it.
  StringArray Words(const char16_t* name) const {
    StringArray texts;
    CHndl<CGGDictionaryI> dictionary;
    EXPECT_TRUE(index->GetDictionaryByName(name, &dictionary));
    for (uint32_t i = 0; i < dictionary->GetWordCount(); ++i) {
      EXPECT_TRUE(dictionary->CopyWord(i, &texts.emplace_back()));
    }
    return texts;
  }
  StringArray Shown() const {
    StringArray texts;
    const auto labels = Labels();
    for (uint32_t i = 0; i < labels->GetTextCount(); ++i) {
      EXPECT_TRUE(labels->GetLabelText(i, &texts.emplace_back()));
    }
    return texts;
  }
  CHndl<CGGAddressLabelsCollectionI> Labels() const {
    CHndl<CGGAddressLabelsCollectionI> labels;
    EXPECT_TRUE(index->GetLabelsCollection(0, &labels));
    return labels;
  }
  // "shown label, those of the same feature; …" of a search label.
  String Item(uint32_t label) const {
    String text;
    std::vector<SLabelItem> items;
    EXPECT_TRUE(Labels()->GetItems(label, &items));
    for (const SLabelItem& item : items) {
      text += Format(text.empty() ? u"%u" : u"; %u", item.text_index);
      for (const uint32_t id : item.ids) text += Format(u", %u", id);
    }
    return text;
  }
  // The search labels in each cell.
  std::vector<std::vector<uint32_t>> Cells() const {
    CHndl<CFlatRelationship> labels;
    EXPECT_TRUE(index->GetFlatRelationshipByName(SuggestionFiles::kSpatialToAddresses, &labels));
    // The quadrant dictionary tells how many cells there are, as the relationship is only asked by
    // number.
    std::vector<std::vector<uint32_t>> cells(Words(SuggestionFiles::kQuadrants).size());
    for (uint32_t i = 0; i < cells.size(); ++i) labels->GetIds(i, &cells[i]);
    return cells;
  }
  // The search labels of a key, best ones first.
  std::vector<uint32_t> Find(const char16_t* key) const {
    std::vector<uint32_t> labels;
    CHndl<CGGHashedDictionary> keys;
    CHndl<CGGRelationshipI> links;
    uint32_t position = 0;
    EXPECT_TRUE(index->GetHashedDictionary(0, &keys));
    EXPECT_TRUE(index->GetRelationshipByName(SuggestionFiles::kKeyToAddresses, &links));
    if (!keys->Find(key, &position)) return labels;
    const CHndl<CGGSearchResultI> ids = links->GetIds(position);
    for (uint32_t id; ids->Next(&id);) labels.push_back(id);
    return labels;
  }

  // Members are destroyed from the last to the first, so the index is gone before the folders are.
  TempFolder folder;
  std::optional<TempFolder> out;  // of the last build
  CIndexGenerator words;
  ComPtr<StorageWorkspace> workspace = MakeObject<StorageWorkspace>();
  std::vector<SLocatorInfo> locators;
  std::vector<ComPtr<ToldLabels>> labels;
  CHndl<CGGDataManager> index;
};

TEST(SuggestionSteps, NumberLabelsAndWhatTheyLeadTo) {
  Source town({{u"Main Street, Ulm", {1, 2}, 5},
               {u"main st, Ulm", {1}, 6},
               {u"", {3}, 9},
               {u"Mill Rd, Ulm", {}, 6},
               {u"Main Street, Ulm", {2}, 6}});
  const auto progress = MakeObject<RecordingProgress>();
  ASSERT_EQ(S_OK, town.Build(progress.Get()));
  // The steps have to announce their amount of work and then reach exactly that amount.
  EXPECT_GT(progress->maximum, 0);
  EXPECT_EQ(progress->position, progress->maximum);
  EXPECT_THAT(town.Shown(), ElementsAre(u"Main Street, Ulm", u"Mill Rd, Ulm", u"main st, Ulm"));
  EXPECT_THAT(town.Words(SuggestionFiles::kAddresses), ElementsAre(u"MAIN ST ULM", u"MILL RD ULM"));
  // Cell 0 is the empty one and holds Mill Rd, which has no place. Places 1 and 2 follow as cells
  // 1 and 2. Place 3 belongs to the record without a label and makes no cell.
  EXPECT_THAT(town.Cells(), ElementsAre(ElementsAre(1), ElementsAre(0), ElementsAre(0)));
  EXPECT_EQ(town.Words(SuggestionFiles::kQuadrants)[0], u"");
  EXPECT_THAT(town.Words(SuggestionFiles::kAllWords),
              ElementsAre(u"MAIN", u"MILL", u"RD", u"ST", u"ULM"));
  // Two labels shown for the first search label. The records with the id 6 are one feature, but
  // what begins with another letter is another name.
  EXPECT_EQ(town.Item(0), u"0, 1; 2");
  // "Main Street, Ulm" occurs with the ids 5 and 6. Through 6 it meets "Mill Rd, Ulm", so labels 0
  // and 1 name each other.
  EXPECT_EQ(town.Item(1), u"1, 0");
}

TEST(SuggestionSteps, MakeKeysOfPairsAndSingleWords) {
  EXPECT_EQ(HashText(u"A"), 0x00811D69050C5D5Eu);
  EXPECT_EQ(HashText(u"A B"), 0xFB0E1489854CE56Cu);
  // The sorted search labels are A ELM X, ELM X and THE ELM X, with the numbers 0, 1 and 2.
  Source town({{u"The Elm X"}, {u"Elm X"}, {u"A Elm X"}});
  ASSERT_EQ(S_OK, town.Build());
  // A letter alone and an ignorable word alone find nothing. The labels whose first choice of words
  // is the key come first.
  for (const char16_t* key : {u"X", u"THE"}) EXPECT_THAT(town.Find(key), IsEmpty());
  EXPECT_THAT(town.Find(u"ELM THE"), ElementsAre(2));
  // Label 1 consists of just these two words, so the pair is its first choice and it leads the
  // list.
  EXPECT_THAT(town.Find(u"ELM X"), ElementsAre(1, 2, 0));
  // All three labels have this word, and their order is left open here.
  EXPECT_THAT(town.Find(u"ELM"), testing::UnorderedElementsAre(0, 1, 2));
}

TEST(SuggestionSteps, GiveAStreetTheCellsOfAllItsPostalCodes) {
  Source town({{u"Elm St, Ulm, 89073", {0}, 1, u"89073"},
               {u"Elm St, Ulm, 89075", {1}, 2, u"89075"},
               {u"Oak St, Ulm, 89075", {2}, 3, u"89075"}},
              true);
  ASSERT_EQ(S_OK, town.Build());
  // No label lacks a place, so there is no empty cell and the list starts with place 0. The two
  // Elm St labels differ only in the postal code and share their cells; Oak St has its own.
  EXPECT_THAT(town.Cells(), ElementsAre(ElementsAre(0, 1), ElementsAre(0, 1), ElementsAre(2)));
}

TEST(SuggestionSteps, FindPostalCodesInTheFirst254Units) {
  // The code starts at position 281 here, too far to be stored, so the item holds 0xFFFF for none.
  // In "Elm St, 89073" it starts at 8.
  const String far = String(280, u'x') + u" 89073";
  Source town({{u"Elm St, 89073", {0}, 1, u"89073"}, {far.c_str(), {0}, 2, u"89073"}}, true);
  ASSERT_EQ(S_OK, town.Build());
  std::vector<SLabelItem> items;
  for (const auto& [label, place] : {std::pair(0, 8), {1, 0xFFFF}}) {
    ASSERT_TRUE(town.Labels()->GetItems(label, &items));
    EXPECT_EQ(items[0].postal_code_value, place);
  }
}

TEST(SuggestionSteps, ShortenSearchLabelsOnly) {
  // They differ in the 17th word only; what is cut off would otherwise put them in another order.
  String first;
  for (int i = 0; i < 16; ++i) first += Format(u"W%02d ", i);
  // The third label is short in words but long in units, so it tests the other limit: X is dropped
  // and the long word stays whole.
  const String labels[] = {first + u"A", first + u"B", String(130, u'V') + u" X"};
  Source town({{labels[0].c_str()}, {labels[1].c_str()}, {labels[2].c_str()}});
  ASSERT_EQ(S_OK, town.Build());
  // Three labels lead to two search labels, as the first two are equal once the 17th word is gone.
  EXPECT_THAT(town.Words(SuggestionFiles::kAddresses),
              ElementsAre(String(130, u'V'), first.substr(0, first.size() - 1)));
  EXPECT_THAT(town.Shown(), ElementsAre(labels[2], labels[0], labels[1]));
}

TEST(SuggestionSteps, ShowSecondTextsInPlaceOfSimilarLabels) {
  // The first shown text takes the place of its label, the second is so different that both are
  // kept, and the empty third one changes nothing.
  Source town({{u"Main Street (Old Town), Ulm", {0}, 1, u"", u"Main St, Ulm"},
               {u"Elm Street", {0}, 2, u"", u"Town Hall"},
               {u"Oak Street", {0}, 3, u"", u""}});
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Shown(),
              ElementsAre(u"Elm Street", u"Main St, Ulm", u"Oak Street", u"Town Hall"));
  EXPECT_THAT(town.Words(SuggestionFiles::kAddresses),
              ElementsAre(u"ELM ST", u"MAIN ST OLD TOWN ULM", u"OAK ST", u"TOWN HALL"));
}

TEST(SuggestionSteps, JoinTheLabelsOfAllLocators) {
  Source towns;
  towns.Add(u"One", {{u"A Lane", {1}, 5}, {u"C Lane", {2}, 6}});
  // "D Lane" needs an empty shown text here, because the first record of this locator has one. The
  // ids 5 and 6 occur in both locators on purpose.
  towns.Add(u"Two", {{u"A Road", {1}, 5, u"", u"The Road"}, {u"D Lane", {3}, 6, u"", u""}});
  ASSERT_EQ(S_OK, towns.Build());
  EXPECT_THAT(towns.Words(SuggestionFiles::kAddresses),
              ElementsAre(u"A LANE", u"A ROAD", u"C LANE", u"D LANE", u"THE ROAD"));
  EXPECT_THAT(towns.Shown(), ElementsAre(u"A Lane", u"A Road", u"C Lane", u"D Lane", u"The Road"));
  // Place 1 is used by both locators and becomes one cell with labels of both. "The Road" is a
  // second name of "A Road" and lies in the same cell.
  EXPECT_THAT(towns.Cells(), ElementsAre(ElementsAre(0, 1, 4), ElementsAre(2), ElementsAre(3)));
  std::vector<SLabelItem> items;
  for (const int label : {0, 1, 2, 3, 4}) {
    ASSERT_TRUE(towns.Labels()->GetItems(label, &items));
    // The code is the number of the locator: 0 for "A Lane" and "C Lane", 1 for the other three.
    EXPECT_EQ(items[0].label_code, label % 2 || label == 4) << label;
    // "A Road" and "The Road" are one feature, but they begin with different letters and so do not
    // name each other either.
    EXPECT_THAT(items[0].ids, IsEmpty()) << label;  // ids of two locators are two features
  }

  // Upper case makes this the search label C LANE, which the locator One already has. A search
  // label may belong to one locator only, and the error names both.
  towns.Add(u"Three", {{u"c lane"}});
  EXPECT_EQ(E_FAIL, towns.Build());
  EXPECT_EQ(TakeErrorText(), u"The locators One and Three both have the label \"C LANE\".");
}

TEST(SuggestionSteps, RefuseShownTextsThatDoNotFit) {
  Source town({{u"A", {0}, 1, u"", u"X"}, {u"B", {0}, 2, u"", u"Y"}});
  const String path = town.locators[0].shown_texts_file;
  std::string bytes;
  ASSERT_TRUE(ReadWholeFile(path, &bytes));
  // The file is empty, then ends within the second number of its 16-byte header, then lacks its
  // last 4 bytes.
  for (const size_t size : {size_t{0}, size_t{12}, bytes.size() - 4}) {
    ASSERT_TRUE(WriteWholeFile(path, std::string_view(bytes).substr(0, size)));
    EXPECT_EQ(E_FAIL, town.Build()) << size;
  }
  // This is the low byte of the count, so the whole file now claims three lines for two records.
  bytes[0] = 3;
  ASSERT_TRUE(WriteWholeFile(path, bytes));
  EXPECT_EQ(E_FAIL, town.Build());
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("not one line for each record"));
}

TEST(LocatorInfo, NamesTheLocatorWhoseIndexIsDamaged) {
  const Source town({{u"A"}});
  // The callback stands in for any damage found while reading. The exception has to come back as
  // an error text with the name of the locator in front.
  EXPECT_EQ(E_FAIL, Guard([&] {
              ReadLocatorIndex(town.locators[0],
                               [](CGGDataManager&) { throw CArchiveException(); });
            }));
  EXPECT_EQ(TakeErrorText(),
            u"The locator Town cannot be read for suggestions. Index data is corrupted.");
}

TEST(LocatorInfo, ReadsLinesOfOptions) {
  // The quoted path keeps its space and loses its quotes. What follows the semicolon is not read,
  // so D is missing.
  const StringArray options =
      SplitOptionLine(u"LocatorPath=\"/a b/x.loc\" A=1 a=2 B== C=x=y Empty=\"\" ; D=1");
  EXPECT_THAT(options,
              ElementsAre(u"LocatorPath=/a b/x.loc", u"A=1", u"a=2", u"B==", u"C=x=y", u"Empty="));
  String value = u"old";
  // The case of a key does not matter, and of A=1 and a=2 the first is taken.
  EXPECT_TRUE(FindOption(options, u"locatorpath", &value));
  EXPECT_EQ(value, u"/a b/x.loc");
  EXPECT_TRUE(FindOption(options, u"a", &value));
  EXPECT_EQ(value, u"1");
  // B and C have a second equals sign, D was cut off and Empty has no value. None of them is
  // found, and each failed search clears the value.
  for (const char16_t* key : {u"B", u"C", u"D", u"Empty"}) {
    EXPECT_FALSE(FindOption(options, key, &value)) << ToUtf8(key);
    EXPECT_EQ(value, u"");
  }
}

}  // namespace

}  // namespace Vrel
