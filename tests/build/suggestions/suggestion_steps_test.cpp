#include "build/suggestions/suggestion_steps.h"

#include <gmock/gmock.h>

#include "definitions.h"
#include "index/search/component_files.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/writers/gg_idx_builder.h"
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

struct Record {
  const char16_t* label;
  std::vector<int> places = {0};  // each number lies in another cell, in this order
  uint64_t id = 0;
  const char16_t* postal_code = u"";
  const char16_t* shown = nullptr;
};

template <class T>
void WriteVector(const String& path, const std::vector<T>& values) {
  std::string bytes(8 + values.size() * sizeof(T), 0);
  const uint64_t count = values.size();
  memcpy(bytes.data(), &count, 8);
  memcpy(bytes.data() + 8, values.data(), values.size() * sizeof(T));
  ASSERT_TRUE(WriteWholeFile(path, bytes));
}

// What locators say of their records, and the index that is made of it.
struct Source {
  Source() {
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
  ~Source() { workspace->name.Reset(); }
  explicit Source(const std::vector<Record>& records, bool has_postal_codes = false) : Source() {
    Add(u"Town", records, has_postal_codes);
  }

  void Add(const String& name, const std::vector<Record>& records, bool has_postal_codes = false) {
    std::vector<MadeRecord> made;
    for (const Record& record : records) {
      std::vector<std::vector<SShapePoint>> points;
      for (const int place : record.places) points.push_back({{place + 0.5, 0.5}});
      made.push_back({{u""}, PartsShape(points)});
    }
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    const auto builder = MakeEngineObject<CGGIdxBuilder>();
    ASSERT_TRUE(files->Init(MakeObject<StorageFile>(folder / (name + u".lox"), "wb").Get()));
    ASSERT_TRUE(builder->Init(
        MakeEngineObject<MadeRecords>(ToWide(folder.Native()), StringArray{u"Shape"}, made), files,
        folder / u"build"));
    ASSERT_TRUE(builder->StoreDataFieldsInfo() && builder->StoreShapes() &&
                builder->BuildReverseRelationship({u"Shape"}));
    ASSERT_TRUE(files->Commit());

    SLocatorInfo& locator = locators.emplace_back();
    const HRESULT hr =
        Guard([&] { InitLocatorInfo(workspace, name, ToWide(folder.Native()), u"", &locator); });
    ASSERT_EQ(S_OK, hr) << ToUtf8(TakeErrorText());
    locator.store_postal_codes = has_postal_codes;
    CLinesFile labels(locator.label_file);
    std::vector<uint64_t> ids;
    std::vector<uint16_t> spans;
    for (const Record& record : records) {
      const String label = record.label, postal_code = record.postal_code;
      labels.WriteLine(label);
      ids.push_back(record.id);
      spans.push_back(postal_code.empty() ? 0xFFFF
                                          : static_cast<uint16_t>(label.find(postal_code) |
                                                                  postal_code.size() << 8));
    }
    labels.Finish();
    WriteVector(locator.label_file + u"id", ids);
    if (has_postal_codes) WriteVector(locator.label_file + u"pc", spans);
    if (!records[0].shown) return;
    CLinesFile shown(locator.label_address_file);
    for (const Record& record : records) shown.WriteLine(record.shown);
    shown.Finish();
  }

  HRESULT Build(IProgressIndicator* progress = nullptr) {
    index.Reset();
    const String path = ToWide(out.emplace().Native());
    const HRESULT hr = Guard([&] { SuggestionSteps(path, locators, words, {}, progress).Run(); });
    if (Failed(hr)) return hr;
    const auto files = MakeEngineObject<CCompoundFileFactory>();
    index = MakeEngineObject<CGGDataManager>();
    EXPECT_TRUE(files->Init(MakeObject<LE::FolderStorageOpener>(path, "rb").Get()));
    EXPECT_TRUE(index->LoadIndexDirectory(files));
    index->LoadDeferredComponents();
    return hr;
  }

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

  TempFolder folder;
  std::optional<TempFolder> out;  // of the last build
  CIndexGenerator words;
  ComPtr<StorageWorkspace> workspace = MakeObject<StorageWorkspace>();
  std::vector<SLocatorInfo> locators;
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
  EXPECT_GT(progress->maximum, 0);
  EXPECT_EQ(progress->position, progress->maximum);
  EXPECT_THAT(town.Shown(), ElementsAre(u"Main Street, Ulm", u"Mill Rd, Ulm", u"main st, Ulm"));
  EXPECT_THAT(town.Words(SuggestionFiles::kAddresses), ElementsAre(u"MAIN ST ULM", u"MILL RD ULM"));
  EXPECT_THAT(town.Cells(), ElementsAre(ElementsAre(1), ElementsAre(0), ElementsAre(0)));
  EXPECT_EQ(town.Words(SuggestionFiles::kQuadrants)[0], u"");
  EXPECT_THAT(town.Words(SuggestionFiles::kAllWords),
              ElementsAre(u"MAIN", u"MILL", u"RD", u"ST", u"ULM"));
  // Two labels shown for the first search label. The records with the id 6 are one feature, but
  // what begins with another letter is another name.
  EXPECT_EQ(town.Item(0), u"0, 1; 2");
  EXPECT_EQ(town.Item(1), u"1, 0");
}

TEST(SuggestionSteps, MakeKeysOfPairsAndSingleWords) {
  EXPECT_EQ(HashText(u"A"), 0x00811D69050C5D5Eu);
  EXPECT_EQ(HashText(u"A B"), 0xFB0E1489854CE56Cu);
  Source town({{u"The Elm X"}, {u"Elm X"}, {u"A Elm X"}});
  ASSERT_EQ(S_OK, town.Build());
  // A letter alone and an ignorable word alone find nothing. The labels whose first choice of words
  // is the key come first.
  for (const char16_t* key : {u"X", u"THE"}) EXPECT_THAT(town.Find(key), IsEmpty());
  EXPECT_THAT(town.Find(u"ELM THE"), ElementsAre(2));
  EXPECT_THAT(town.Find(u"ELM X"), ElementsAre(1, 2, 0));
  EXPECT_THAT(town.Find(u"ELM"), testing::UnorderedElementsAre(0, 1, 2));
}

TEST(SuggestionSteps, GiveAStreetTheCellsOfAllItsPostalCodes) {
  Source town({{u"Elm St, Ulm, 89073", {0}, 1, u"89073"},
               {u"Elm St, Ulm, 89075", {1}, 2, u"89075"},
               {u"Oak St, Ulm, 89075", {2}, 3, u"89075"}},
              true);
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Cells(), ElementsAre(ElementsAre(0, 1), ElementsAre(0, 1), ElementsAre(2)));
}

TEST(SuggestionSteps, ShortenSearchLabelsOnly) {
  // They differ in the 17th word only; what is cut off would otherwise put them in another order.
  String first;
  for (int i = 0; i < 16; ++i) first += Format(u"W%02d ", i);
  const String labels[] = {first + u"A", first + u"B", String(130, u'V') + u" X"};
  Source town({{labels[0].c_str()}, {labels[1].c_str()}, {labels[2].c_str()}});
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Words(SuggestionFiles::kAddresses),
              ElementsAre(String(130, u'V'), first.substr(0, first.size() - 1)));
  EXPECT_THAT(town.Shown(), ElementsAre(labels[2], labels[0], labels[1]));
}

TEST(SuggestionSteps, ShowSecondTextsInPlaceOfSimilarLabels) {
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
  towns.Add(u"Two", {{u"A Road", {1}, 5, u"", u"The Road"}, {u"D Lane", {3}, 6, u"", u""}});
  ASSERT_EQ(S_OK, towns.Build());
  EXPECT_THAT(towns.Words(SuggestionFiles::kAddresses),
              ElementsAre(u"A LANE", u"A ROAD", u"C LANE", u"D LANE", u"THE ROAD"));
  EXPECT_THAT(towns.Shown(), ElementsAre(u"A Lane", u"A Road", u"C Lane", u"D Lane", u"The Road"));
  EXPECT_THAT(towns.Cells(), ElementsAre(ElementsAre(0, 1, 4), ElementsAre(2), ElementsAre(3)));
  std::vector<SLabelItem> items;
  for (const int label : {0, 1, 2, 3, 4}) {
    ASSERT_TRUE(towns.Labels()->GetItems(label, &items));
    EXPECT_EQ(items[0].label_code, label % 2 || label == 4) << label;
    EXPECT_THAT(items[0].ids, IsEmpty()) << label;  // ids of two locators are two features
  }

  towns.Add(u"Three", {{u"c lane"}});
  EXPECT_EQ(E_FAIL, towns.Build());
  EXPECT_EQ(TakeErrorText(), u"The locators One and Three both have the label \"C LANE\".");
}

TEST(SuggestionSteps, RefuseFilesThatDoNotFit) {
  Source town({{u"A"}, {u"B"}}, true);
  const String labels = town.locators[0].label_file;
  const std::pair<String, size_t> files[] = {{labels, 4}, {labels + u"pc", 2}};
  for (const auto& [path, cut] : files) {
    std::string bytes;
    ASSERT_TRUE(ReadWholeFile(path, &bytes));
    ASSERT_TRUE(WriteWholeFile(path, std::string_view(bytes).substr(0, bytes.size() - cut)));
    EXPECT_TRUE(Failed(town.Build())) << ToUtf8(path);
    ASSERT_TRUE(WriteWholeFile(path, bytes));
  }
  // Without ids each record stands for itself.
  ASSERT_TRUE(WriteWholeFile(labels + u"id", "12345678"));
  EXPECT_EQ(S_OK, town.Build());
}

TEST(LocatorInfo, NamesTheLocatorWhoseIndexIsDamaged) {
  const Source town({{u"A"}});
  EXPECT_EQ(E_FAIL, Guard([&] {
              ReadLocatorIndex(town.locators[0],
                               [](CGGDataManager&) { throw CArchiveException(); });
            }));
  EXPECT_EQ(TakeErrorText(),
            u"The locator Town cannot be read for suggestions. Index data is corrupted.");
}

TEST(LocatorInfo, ReadsLinesOfOptions) {
  const StringArray options =
      SplitOptionLine(u"LocatorPath=\"/a b/x.loc\" A=1 a=2 B== C=x=y Empty=\"\" ; D=1");
  EXPECT_THAT(options,
              ElementsAre(u"LocatorPath=/a b/x.loc", u"A=1", u"a=2", u"B==", u"C=x=y", u"Empty="));
  String value = u"old";
  EXPECT_TRUE(FindOption(options, u"locatorpath", &value));
  EXPECT_EQ(value, u"/a b/x.loc");
  EXPECT_TRUE(FindOption(options, u"a", &value));
  EXPECT_EQ(value, u"1");
  for (const char16_t* key : {u"B", u"C", u"D", u"Empty"}) {
    EXPECT_FALSE(FindOption(options, key, &value)) << ToUtf8(key);
    EXPECT_EQ(value, u"");
  }
}

}  // namespace

}  // namespace Vrel
