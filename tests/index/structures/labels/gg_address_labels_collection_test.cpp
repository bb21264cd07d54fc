/*
 * Builds the binary components of a label collection number by number and checks what the readers
 * make of them. Labels, Texts and Pairs each produce one component, Open wraps it as a mapped or a
 * compressed stream, and Load takes them in the order labels, texts, pairs, where the pairs may be
 * left out. Expected values trace back to the numbers written here, so a change to a builder has
 * to be carried over to the tests that use it.
 */
#include "index/structures/labels/gg_address_labels_collection.h"

#include <gmock/gmock.h>

#include "index/structures/component_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::Pair;
using namespace std::string_literals;
using Codes = std::vector<uint16_t>;

template <class T>
std::string ListBytes(const std::vector<T>& values) {
  std::string bytes;
  for (T value : values) bytes += NumberBytes(value);
  return bytes;
}

// A component of texts: the codes of each label, where words begin, and their characters.
std::string Texts(std::vector<Codes> labels, const std::vector<uint32_t>& words,
                  String characters) {
  // The table holds where the codes of each label begin and, last, where they end, in units of
  // four bytes counted from the table's own start. For SmallTexts the table has 4 entries and the
  // labels take 1, 2 and 0 units, which gives 4, 5, 7, 7.
  std::vector<uint32_t> table;
  std::string codes;
  for (Codes& label : labels) {
    table.push_back(static_cast<uint32_t>(labels.size() + 1 + codes.size() / 4));
    // Labels start on a full unit, so an odd number of codes gets a 0 added: 1, 3, 1 becomes 1, 3,
    // 1, 0, and the reader must not take that 0 for a word.
    if (label.size() % 2 != 0) label.push_back(0);
    codes += ListBytes(label);
  }
  table.push_back(static_cast<uint32_t>(labels.size() + 1 + codes.size() / 4));
  if (characters.size() % 2 != 0) characters.push_back(0);
  // The version and three positions take 28 bytes, the two numbers before the table 16. SmallTexts
  // has its words at 28 + 16 + 16 + 12 = 72 and its characters at 72 + 8 + 12 = 92.
  const uint64_t at_words = 28 + 16 + table.size() * 4 + codes.size();
  const uint64_t at_characters = at_words + 8 + words.size() * 4;
  return NumberBytes(0x00010000) + NumberBytes(uint64_t{28}, at_words, at_characters) +
         NumberBytes(uint64_t{table.back()}, uint64_t{labels.size()}) + ListBytes(table) + codes +
         NumberBytes(uint64_t{words.size()}) + ListBytes(words) +
         NumberBytes(uint64_t{characters.size()}) +
         ListBytes(std::vector<uint16_t>(characters.begin(), characters.end()));
}

std::string SmallTexts() {  // "Main ", "Street", "Straße"
  // Codes count words from 1, and words are joined without a separator, so "Main " brings its own
  // space. The s suffix keeps the zeros that end the words inside the string.
  return Texts({{1, 2}, {1, 3, 1}, {}}, {0, 6, 13}, u"Main \0Street\0Straße\0"s);
}

CHndl<IStreamAdapter> Open(const std::string& bytes, bool is_mapped) {
  return is_mapped ? MappedComponent(bytes) : CompressedComponent(bytes);
}

std::string Padded(std::string bytes) {
  bytes.resize((bytes.size() + 3) / 4 * 4);
  return bytes;
}

TEST(LabelTextStore, JoinsWords) {
  for (bool is_mapped : {false, true}) {
    LabelTextStore texts;
    texts.Load(Open(SmallTexts(), is_mapped));
    ASSERT_EQ(texts.GetCount(), 3);
    String text = u"before";
    EXPECT_FALSE(texts.GetText(3, &text));
    ASSERT_TRUE(texts.GetText(0, &text));
    EXPECT_EQ(text, u"Main Street");
    // The string is used again, so a text must replace what is there, not add to it.
    ASSERT_TRUE(texts.GetText(1, &text));
    EXPECT_EQ(text, u"Main StraßeMain ");
    ASSERT_TRUE(texts.GetText(2, &text));
    EXPECT_EQ(text, u"");
  }
}

TEST(LabelTextStore, NamesRareWordsByTwoCodes) {
  // Numbers up to 0x7FFF take one code. Above that a code with the high bit set comes first:
  // 0x8000, 1 names word 32768, and 0x8001, 2 names 32767 + 32768 + 2 = 65537. Words not set below
  // begin at 0 and read "-".
  std::vector<uint32_t> words(65537, 0);
  words[32767 - 1] = 2;
  words[32768 - 1] = 4;
  words[65537 - 1] = 6;
  LabelTextStore texts;
  texts.Load(MappedComponent(
      Texts({{0x7FFF, 0x8000, 1, 0x8001, 2}, {0x8001, 2, 1}, {0x8001, 0x8002}, {0x8002, 2}}, words,
            u"-\0a\0b\0c\0"s)));
  String text;
  ASSERT_TRUE(texts.GetText(0, &text));
  EXPECT_EQ(text, u"abc");
  ASSERT_TRUE(texts.GetText(1, &text));
  EXPECT_EQ(text, u"c-");
  EXPECT_THROW(texts.GetText(2, &text), CException);  // two beginnings
  EXPECT_THROW(texts.GetText(3, &text), CException);  // no such word
}

// One label with two items, then one without any.
std::string Labels(uint32_t version) {
  // Here the code stands once before the items of a label and holds for all of them; the form
  // further down repeats it in each item, as the last of four.
  if (version == 0x00010002) {
    const uint16_t code = 77, none = 0xFFFF;
    return Padded(NumberBytes(version, 0x3FF, 2) +                                     //
                  NumberBytes(code) + NumberBytes(2) +                                 //
                  NumberBytes(1, 2, 8, 9, 40, 5) + NumberBytes(none, none, none) +     //
                  NumberBytes(1, 10, 11) +                                             //
                  NumberBytes(0, 0, 30, 0x00012345) + NumberBytes(code, code, code) +  //
                  NumberBytes(2, 12, 13, 14, 15) +                                     //
                  NumberBytes(none) + NumberBytes(0));
  }
  const uint16_t house = 1, postal = 2, extra = 3, code = 4;
  return Padded(NumberBytes(version, 0x3FF, 2) +                                            //
                NumberBytes(2) +                                                            //
                NumberBytes(7, 30, 0xFFFFFFFF) + NumberBytes(house, postal, extra, code) +  //
                NumberBytes(50, 2, 12, 13) +                                                //
                NumberBytes(6, 30, 5) + NumberBytes(house, postal, extra, code) +           //
                NumberBytes(51, 0) +                                                        //
                NumberBytes(0));
}

// Each label has an entry of two numbers. With the high bit set it is the pair itself, so
// 0x80000005, 9 is (5, 9). Otherwise it is a byte position and a count: 24 is the 8 bytes before
// the entries plus two entries of 8, and 2 pairs follow there.
std::string Pairs() { return NumberBytes(0x00010000, 2, 0x80000005, 9, 24, 2, 1, 2, 3, 4); }

constexpr uint64_t MakePair(uint64_t first, uint64_t second) { return first | second << 32; }

TEST(AddressLabelsCollection, ReadsLabelsInBothForms) {
  for (bool is_mapped : {false, true}) {
    const auto open = [&](const std::string& bytes) { return Open(bytes, is_mapped); };
    const auto labels = MakeEngineObject<CGGAddressLabelsCollection>();
    labels->Load(open(Labels(0x00010002)), open(SmallTexts()), open(Pairs()));
    EXPECT_EQ(labels->GetMemoryUsed(), 2 * 72 + 3 * 8 + 2 * 4 + 24 + 2 * 8);
    EXPECT_EQ(labels->GetLabelCount(), 2);
    EXPECT_TRUE(labels->SupportsHouseNumbers());
    EXPECT_TRUE(labels->SupportsPostalCodes());
    EXPECT_TRUE(labels->SupportsGeohashKeys());

    std::vector<SLabelItem> items(3);
    ASSERT_TRUE(labels->GetItems(0, &items));
    // Items come back by rank, 30 before 40, though they were written the other way round. Of the
    // type 0x00012345 the low 16 bits remain.
    EXPECT_THAT(items, ElementsAre(FieldsAre(30, 77, ElementsAre(Pair(12, 13), Pair(14, 15)),
                                             IsEmpty(), 0x2345, 0, 77, 77, 77),
                                   FieldsAre(40, 77, ElementsAre(Pair(10, 11)), ElementsAre(8, 9),
                                             5, 1, 0xFFFF, 0xFFFF, 0xFFFF)));
    ASSERT_TRUE(labels->GetItems(1, &items));
    EXPECT_THAT(items, IsEmpty());
    EXPECT_FALSE(labels->GetItems(2, &items));

    uint32_t rank = 0;
    // Types are merged into what the caller passes in, sorted and without a second 5, whereas the
    // rank is set anew by each call, to 0xFFFFFFFF if there is none.
    std::vector<uint16_t> types = {5, 4};
    ASSERT_TRUE(labels->GetLabelSummary(0, &rank, &types));
    EXPECT_EQ(rank, 30);
    EXPECT_THAT(types, ElementsAre(4, 5, 0x2345));
    ASSERT_TRUE(labels->GetLabelSummary(1, &rank, &types));
    EXPECT_EQ(rank, 0xFFFFFFFF);
    rank = 0;
    EXPECT_FALSE(labels->GetLabelSummary(2, &rank, &types));
    EXPECT_EQ(rank, 0xFFFFFFFF);

    // Earlier content is replaced, and a refused label leaves the list empty.
    std::vector<uint64_t> pairs = {1};
    ASSERT_TRUE(labels->GetPairs(0, &pairs));
    EXPECT_THAT(pairs, ElementsAre(MakePair(5, 9)));
    ASSERT_TRUE(labels->GetPairs(1, &pairs));
    EXPECT_THAT(pairs, ElementsAre(MakePair(1, 2), MakePair(3, 4)));
    EXPECT_FALSE(labels->GetPairs(2, &pairs));
    EXPECT_THAT(pairs, IsEmpty());

    String text;
    EXPECT_EQ(labels->GetTextCount(), 3);
    ASSERT_TRUE(labels->GetLabelText(0, &text));
    EXPECT_EQ(text, u"Main Street");
    EXPECT_FALSE(labels->GetLabelText(3, &text));
  }
}

TEST(AddressLabelsCollection, ReadsOlderVersions) {
  const auto load = [](const std::string& bytes) {
    auto labels = MakeEngineObject<CGGAddressLabelsCollection>();
    labels->Load(MappedComponent(bytes), MappedComponent(SmallTexts()), {});
    return labels;
  };
  std::vector<SLabelItem> items;
  for (uint32_t version : {0x00010001, 0x00010003}) {
    auto labels = load(Labels(version));
    ASSERT_TRUE(labels->GetItems(0, &items));
    // The ranks are equal, and the item written second comes first. A type of 0xFFFFFFFF is
    // reported as 0xFFFF, and one tag with two values becomes two pairs.
    EXPECT_THAT(items, ElementsAre(FieldsAre(30, 4, IsEmpty(), IsEmpty(), 5, 6, 1, 2, 3),
                                   FieldsAre(30, 4, ElementsAre(Pair(50, 12), Pair(50, 13)),
                                             IsEmpty(), 0xFFFF, 7, 1, 2, 3)));
  }
  // The first version does not say what it holds: everything but type codes.
  const uint16_t house = 1, postal = 2, extra = 3, code = 4;
  auto labels = load(NumberBytes(0x00010000, 1, 1, 7, 30) +
                     NumberBytes(house, postal, extra, code) + NumberBytes(50, 1, 12));
  EXPECT_FALSE(labels->SupportsGeohashKeys());
  ASSERT_TRUE(labels->GetItems(0, &items));
  EXPECT_THAT(items, ElementsAre(FieldsAre(30, 4, ElementsAre(Pair(50, 12)), IsEmpty(), 0xFFFF, 7,
                                           1, 2, 3)));
  // Pairs without a tag, and nothing else.
  labels = load(NumberBytes(0x00010001, 1 << 2, 1, 1, 7, 1, 12));
  ASSERT_TRUE(labels->GetItems(0, &items));
  // Fields that are left out get defaults: 0 for the code, all bits set for the rank, the tag, the
  // type and the last three.
  EXPECT_THAT(items, ElementsAre(FieldsAre(0xFFFFFFFF, 0, ElementsAre(Pair(0xFFFFFFFF, 12)),
                                           IsEmpty(), 0xFFFF, 7, 0xFFFF, 0xFFFF, 0xFFFF)));
  EXPECT_THROW(load(NumberBytes(0x0000FFFF, 0, 0)), CException);
}

TEST(AddressLabelsCollection, AnswersOrFailsCleanlyWhenDamaged) {
  const std::string sound[] = {Labels(0x00010002), SmallTexts(), Pairs()};
  // One component is damaged at a time, so that the other two cannot be the reason for a failure.
  for (int which = 0; which < 3; ++which) {
    ForDamagedBytes(sound[which], 100, [&](const std::string& damaged) {
      for (bool is_mapped : {false, true}) {
        CHndl<IStreamAdapter> streams[3];
        for (int i = 0; i < 3; ++i) streams[i] = Open(i == which ? damaged : sound[i], is_mapped);
        auto labels = MakeEngineObject<CGGAddressLabelsCollection>();
        if (!Try([&] { labels->Load(streams[0], streams[1], streams[2]); })) continue;
        std::vector<SLabelItem> items;
        std::vector<uint64_t> pairs;
        String text;
        // Goes past the two labels and three texts of the undamaged components.
        for (uint32_t i = 0; i < 4; ++i) {
          Try([&] { return labels->GetItems(i, &items); });
          Try([&] { return labels->GetPairs(i, &pairs); });
          Try([&] { return labels->GetLabelText(i, &text); });
        }
      }
    });
  }
  // Words without an end, many times.
  LabelTextStore texts;
  // 1000 times a word of 5000 characters would make five million. Both numbers are even, so Texts
  // adds no 0, which would end the word.
  texts.Load(MappedComponent(Texts({Codes(1000, 1)}, {0}, String(5000, u'a'))));
  String text;
  EXPECT_THROW(texts.GetText(0, &text), CException);
}

}  // namespace

}  // namespace Vrel
