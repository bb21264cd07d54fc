/*
 * Checks that LocatorSteps turns the record files of one locator into sorted lists of labels,
 * cells, words and search keys. Source writes the input files from a few records, runs the build
 * on request and reads the intermediate files back as plain lists. These lists refer to each other
 * by position, so a number in one is the place of a text in another. A test may change the input
 * files or the locator between two builds, as a build reads them anew. The last test covers the
 * parsing of option lines.
 */
#include "build/suggestions/locator_steps.h"

#include <gmock/gmock.h>

#include "definitions.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Only the label has no default, so a test gives the other values just where they matter. Several
// cells are separated by spaces.
struct Record {
  const char16_t* label;
  const char16_t* cells = u"abcde";
  uint64_t id = 0;
  const char16_t* postal_code = u"";
  const char16_t* shown = nullptr;
};

// Writes a 64-bit count and then the raw elements, as the id and postal code files need it. Two
// uint16_t values give 8 + 2 * 2 = 12 bytes. The function returns void because ASSERT_TRUE leaves
// it with a plain return.
template <class T>
void WriteVector(const String& path, const std::vector<T>& values) {
  std::string bytes(8 + values.size() * sizeof(T), 0);
  const uint64_t count = values.size();
  memcpy(bytes.data(), &count, 8);
  memcpy(bytes.data() + 8, values.data(), values.size() * sizeof(T));
  ASSERT_TRUE(WriteWholeFile(path, bytes));
}

// What a locator says of these records, and what the steps make of it.
struct Source {
  explicit Source(const std::vector<Record>& records, bool has_postal_codes = false) {
    // The small grammar decides the expected texts: STREET becomes ST in search labels, and THE
    // makes no key by itself.
    EXPECT_EQ(S_OK, words.SetConfigurableInternals(
                        MakeDefinition(u"<grammar><section desc='Street mapping'><def name='ST'>"
                                       u"<alt>STREET</alt></def></section><section desc='Ignorable "
                                       u"words'><alt>THE</alt></section></grammar>")
                            .Get(),
                        u"", true));
    locator.name = u"Town";
    locator.label_file = folder / u"Town.addr";
    locator.geohash_file = folder / u"Town.dat";
    locator.label_address_file = folder / u"Town.laddr";
    locator.record_count = static_cast<uint32_t>(records.size());
    locator.store_postal_codes = has_postal_codes;
    locator.tag = 7;
    CLinesFile labels(locator.label_file);
    CIntermediateWriter cells(locator.geohash_file, 0);
    cells.WriteUInt16(0xFEFF);
    std::vector<uint64_t> ids;
    std::vector<uint16_t> spans;
    for (const Record& record : records) {
      const String label = record.label, postal_code = record.postal_code;
      labels.WriteLine(label);
      cells.WriteText(record.cells + String(u"\n"));
      ids.push_back(record.id);
      // The low byte holds the position of the postal code and the high byte its length; 0xFFFF
      // stands for none. For 89073 in "Elm St, Ulm, 89073" that is 13 | 5 << 8 = 0x050D.
      spans.push_back(postal_code.empty() ? 0xFFFF
                                          : static_cast<uint16_t>(label.find(postal_code) |
                                                                  postal_code.size() << 8));
    }
    labels.Finish();
    cells.Close();
    WriteVector(locator.label_file + u"id", ids);
    if (has_postal_codes) WriteVector(locator.label_file + u"pc", spans);
    // The first record decides for all of them: if it has a shown text, the others need one too,
    // if only an empty one.
    if (!records[0].shown) return;
    CLinesFile shown(locator.label_address_file);
    for (const Record& record : records) shown.WriteLine(record.shown);
    shown.Finish();
  }

  HRESULT Build() {
    // Guard turns what the steps throw into an HRESULT that a test can compare.
    return Guard([&] { LocatorSteps(&locator, words, {}, nullptr).BuildIntermediateSource(); });
  }
  StringArray Lines(const char16_t* name) const {
    StringArray texts;
    CLinkedItemsReader reader(locator.GetIntermediatePath(name), false);
    while (reader.Next()) texts.push_back(reader.GetKey());
    return texts;
  }
  // "text: numbers" of each item.
  StringArray Links(const char16_t* name) const {
    StringArray texts;
    CLinkedItemsReader reader(locator.GetIntermediatePath(name), true);
    while (reader.Next()) {
      String& text = texts.emplace_back(reader.GetKey() + u":");
      for (const uint32_t number : reader.GetValues()) text += Format(u" %u", number);
    }
    return texts;
  }
  // The 32-bit numbers of each item, without its tag.
  std::vector<std::vector<uint32_t>> Items() const {
    std::vector<std::vector<uint32_t>> items;
    CSearchItemsReader reader(locator.GetIntermediatePath(u"rec_info"), 0);
    while (reader.Next()) {
      const std::vector<uint8_t>& bytes = reader.GetBytes();
      // The first two bytes are the tag. The numbers behind it are copied, as they need not lie on
      // a 4-byte boundary. An item of 26 bytes holds (26 - 2) / 4 = 6 numbers.
      std::vector<uint32_t>& item = items.emplace_back((bytes.size() - 2) / 4);
      memcpy(item.data(), bytes.data() + 2, item.size() * 4);
    }
    return items;
  }

  TempFolder folder;
  CIndexGenerator words;
  SLocatorInfo locator;
};

TEST(LocatorSteps, NumberLabelsAndWhatTheyLeadTo) {
  // The record without a label leaves no trace in the lists below. Capital letters sort before
  // small ones, so "main st, Ulm" is the last shown label, though it shares the search label MAIN
  // ST ULM with "Main Street, Ulm".
  Source town({{u"Main Street, Ulm", u"abcde abcdf", 5},
               {u"main st, Ulm", u"abcde", 6},
               {u"", u"", 9},
               {u"Mill Rd, Ulm", u"", 6},
               {u"Main Street, Ulm", u"abcdf", 6}});
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Lines(u"uniq_labels"),
              ElementsAre(u"Main Street, Ulm", u"Mill Rd, Ulm", u"main st, Ulm"));
  EXPECT_THAT(town.Lines(u"search_labels"), ElementsAre(u"MAIN ST ULM", u"MILL RD ULM"));
  // Mill Rd has no cell and is kept under the empty one, which sorts first.
  EXPECT_THAT(town.Links(u"gh"), ElementsAre(u": 1", u"abcde: 0", u"abcdf: 0"));
  EXPECT_THAT(town.Lines(u"wl"), ElementsAre(u"MAIN", u"MILL", u"RD", u"ST", u"ULM"));
  // Two labels shown for the first search label. The records with the id 6 are one feature, but
  // what begins with another letter is another name.
  EXPECT_THAT(town.Items(), ElementsAre(ElementsAre(2, 0, 1, 1, 2, 0), ElementsAre(1, 1, 1, 0)));
  EXPECT_THAT(town.locator.ranks, IsEmpty());
}

TEST(LocatorSteps, MakeKeysOfPairsAndSingleWords) {
  // The test below uses HashText itself to look up keys and would not notice another hash, so
  // fixed numbers pin it here.
  EXPECT_EQ(HashText(u"A"), 0x00811D69050C5D5Eu);
  EXPECT_EQ(HashText(u"A B"), 0xFB0E1489854CE56Cu);
  Source town({{u"The Elm X"}});
  ASSERT_EQ(S_OK, town.Build());
  std::map<uint64_t, uint64_t> keys;
  CSearchKeysReader reader(town.locator.GetIntermediatePath(u"sk"));
  while (reader.Next()) {
    ASSERT_EQ(reader.GetValues().size(), 1u);
    // The upper half of a value ranks the key among the choices of words for its label, 0 being
    // the best. The lower half is the number of the label.
    keys[reader.GetKey()] = reader.GetValues()[0] >> 32;
  }
  // A letter alone and an ignorable word alone find nothing; the first choice of words is the best.
  ASSERT_EQ(keys.size(), 4u);
  // The words of a key stand in alphabetical order, so "The Elm" is found as ELM THE. The keys are
  // counted before these lookups because operator[] adds a missing one.
  EXPECT_EQ(keys[HashText(u"ELM THE")], 0u);
  EXPECT_LT(keys[HashText(u"ELM X")], keys[HashText(u"THE X")]);
  EXPECT_LT(keys[HashText(u"THE X")], keys[HashText(u"ELM")]);
}

TEST(LocatorSteps, GiveAStreetTheCellsOfAllItsPostalCodes) {
  // Apart from the postal code the first two labels are equal, so each gets the cells of both. Oak
  // St shares a code with the second but is another street and keeps its own cell.
  Source town({{u"Elm St, Ulm, 89073", u"abcde", 1, u"89073"},
               {u"Elm St, Ulm, 89075", u"abcdf", 2, u"89075"},
               {u"Oak St, Ulm, 89075", u"abcdg", 3, u"89075"}},
              true);
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Links(u"gh"), ElementsAre(u"abcde: 0 1", u"abcdf: 0 1", u"abcdg: 2"));
}

TEST(LocatorSteps, ShortenSearchLabelsOnly) {
  // They differ in the 17th word only; what is cut off would otherwise put them in another order.
  String first;
  for (int i = 0; i < 16; ++i) first += Format(u"W%02d ", i);
  // The third label loses its second word although it is far from 16 words, so the length counts
  // too. The word of 130 units itself stays whole.
  const String labels[] = {first + u"A", first + u"B", String(130, u'V') + u" X"};
  Source town({{labels[0].c_str()}, {labels[1].c_str()}, {labels[2].c_str()}});
  ASSERT_EQ(S_OK, town.Build());
  // The first two labels become one search label, W00 to W15 without the space at the end.
  EXPECT_THAT(town.Lines(u"search_labels"),
              ElementsAre(String(130, u'V'), first.substr(0, first.size() - 1)));
  EXPECT_THAT(town.Lines(u"uniq_labels"), ElementsAre(labels[2], labels[0], labels[1]));
}

TEST(LocatorSteps, ShowSecondTextsInPlaceOfSimilarLabels) {
  // "Main St, Ulm" replaces its label as the shown text, while the search label keeps all words of
  // the longer one. "Town Hall" has nothing in common with "Elm Street", so both are shown and
  // searched. An empty second text leaves the label as it is.
  Source town({{u"Main Street (Old Town), Ulm", u"", 1, u"", u"Main St, Ulm"},
               {u"Elm Street", u"", 2, u"", u"Town Hall"},
               {u"Oak Street", u"", 3, u"", u""}});
  ASSERT_EQ(S_OK, town.Build());
  EXPECT_THAT(town.Lines(u"uniq_labels"),
              ElementsAre(u"Elm Street", u"Main St, Ulm", u"Oak Street", u"Town Hall"));
  EXPECT_THAT(town.Lines(u"search_labels"),
              ElementsAre(u"ELM ST", u"MAIN ST OLD TOWN ULM", u"OAK ST", u"TOWN HALL"));
}

// The locators of one folder are built at the same time.
TEST(LocatorSteps, KeepTheirFilesApartFromThoseOfALocatorWithALongerName) {
  Source town({{u"Main St Ulm"}, {u"Mill Rd Ulm"}});
  ASSERT_EQ(S_OK, town.Build());
  const StringArray labels = town.Lines(u"search_labels");
  // Town_search begins like Town and goes on like search_labels, so file names joined without care
  // could meet.
  const String own = town.locator.label_file, other = town.folder / u"Town_search.addr";
  for (const char16_t* part : {u"", u"id"}) {
    std::string bytes;
    ASSERT_TRUE(ReadWholeFile(own + part, &bytes));
    ASSERT_TRUE(WriteWholeFile(other + part, bytes));
  }
  // The intermediate paths follow label_file, so this field alone makes the second build write
  // under the other name. Setting it back lets Lines read the first files again.
  town.locator.label_file = other;
  EXPECT_EQ(S_OK, town.Build());
  town.locator.label_file = own;
  EXPECT_EQ(labels, town.Lines(u"search_labels"));
}

TEST(LocatorSteps, RefuseFilesThatDoNotFit) {
  Source town({{u"A"}, {u"B"}}, true);
  // The cuts take two UTF-16 units from the labels, the last span from the postal codes and the
  // last line end from the cells.
  const std::pair<String, size_t> files[] = {{town.locator.label_file, 4},
                                             {town.locator.label_file + u"pc", 2},
                                             {town.locator.geohash_file, 2}};
  for (const auto& [path, cut] : files) {
    std::string bytes;
    ASSERT_TRUE(ReadWholeFile(path, &bytes));
    ASSERT_TRUE(WriteWholeFile(path, std::string_view(bytes).substr(0, bytes.size() - cut)));
    EXPECT_TRUE(Failed(town.Build())) << ToUtf8(path);
    // Each file is restored before the next is cut, so a failure comes from one file alone.
    ASSERT_TRUE(WriteWholeFile(path, bytes));
  }
  // Without ids each record stands for itself.
  ASSERT_TRUE(WriteWholeFile(town.locator.label_file + u"id", "12345678"));
  EXPECT_EQ(S_OK, town.Build());
}

TEST(LocatorInfo, ReadsLinesOfOptions) {
  // Quotes keep the space inside the path and are dropped, and the semicolon ends the line, so D=1
  // is not among the options.
  const StringArray options =
      SplitOptionLine(u"LocatorPath=\"/a b/x.loc\" A=1 a=2 B== C=x=y Empty=\"\" ; D=1");
  EXPECT_THAT(options,
              ElementsAre(u"LocatorPath=/a b/x.loc", u"A=1", u"a=2", u"B==", u"C=x=y", u"Empty="));
  String value = u"old";
  EXPECT_TRUE(FindOption(options, u"locatorpath", &value));
  EXPECT_EQ(value, u"/a b/x.loc");
  // Keys are compared without regard to case and the first match wins, so A=1 hides a=2.
  EXPECT_TRUE(FindOption(options, u"a", &value));
  EXPECT_EQ(value, u"1");
  // More than one equals sign or an empty value counts as not found, and the old value is cleared.
  for (const char16_t* key : {u"B", u"C", u"D", u"Empty"}) {
    EXPECT_FALSE(FindOption(options, key, &value)) << ToUtf8(key);
    EXPECT_EQ(value, u"");
  }
}

}  // namespace

}  // namespace Vrel
