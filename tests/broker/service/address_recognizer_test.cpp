/*
 * Runs CAddressRecognizer over a small grammar and short lists of streets, street types and postal
 * codes. SetUp writes these first and opens them afterwards, so every test starts with a
 * recognizer of its own. One table of cases pins the flags and the description that Recognize
 * gives for a text, the other tells which pairs of texts TextsAgree takes for the same address.
 */
#include "broker/service/address_recognizer.h"

#include <gtest/gtest.h>

#include "recognition_data.h"

namespace Vrel {

namespace {

class AddressRecognizer : public testing::Test {
 protected:
  void SetUp() override {
    // ST is the only valid type, and STREET maps to it, so "12 Main Street" is reported as MAIN
    // ST. Walk and Mill Quai stand only in the list of types and are therefore reported without
    // "Valid".
    data_.AddAddress(
        "<grammar>"
        "<section desc='Valid street types'><alt>ST</alt></section>"
        "<section desc='Street mapping'><def name='ST'><alt>STREET</alt></def></section>"
        "<section desc='Ignorable words'><alt>THE</alt></section>"
        "<section desc='POI words'><alt>MUSEUM</alt><alt>BUS STOP</alt></section></grammar>",
        {u"Main St", u"Elm Walk", u"Old Mill Quai", u"Broadway"},
        {u"St", u"Walk", u"Mill Quai", u"The"}, {u"02138", u"12", u"N1A 2B3", u"SW1"});
    // The recognizer is optional because it can only be built once the data are on disk.
    recognizer_.emplace(RecognitionDataSet::Open(JoinPath(data_.folder, u"Address")));
  }

  RecognitionData data_;
  std::optional<CAddressRecognizer> recognizer_;
};

TEST_F(AddressRecognizer, FindsThePartsOfAnAddress) {
  const struct {
    const char16_t* text;
    uint32_t flags;
    const char16_t* description;
  } kCases[] = {
      {u"Main St", 40, u"Valid StreetType: ST; StreetName: MAIN ST; ContDigits=False; "},
      {u"12 Main Street", 41, u"Valid StreetType: ST; StreetName: MAIN ST; ContDigits=True; "},
      {u"12 Main St Springfield", 27, nullptr},
      {u"12 Main St, Springfield 02138", 31,
       u"Valid StreetType: ST; StreetName: MAIN ST; PostCode: 02138; ContDigits=True; "},
      // A street type that is none of the usual ones, of one word and of two.
      {u"Elm Walk", 8, u"StreetName: ELM WALK; StreetType: WALK; ContDigits=False; "},
      {u"Old Mill Quai", 8,
       u"StreetName: OLD MILL QUAI; StreetType: MILL QUAI; ContDigits=False; "},
      {u"The Broadway", 0, u"ContDigits=False; "},
      // Postal codes.
      {u"12", 1, u"ContDigits=True; "},
      {u"n1a 2b3", 5, u"PostCode: N1A 2B3; ContDigits=True; "},
      {u"SW 1", 5, u"PostCode: SW1; ContDigits=True; "},
      // Places: at the beginning, of two words, and in the middle, where it may be a street's.
      {u"Museum 12 Main St", 0, u"Valid StreetType: ST; StreetName: MAIN ST; POIWord: MUSEUM; "},
      {u"Elm bus stop 7", 0, u"POIWord: BUS STOP; "},
      {u"Old museum 7", 1, u"POIWord: MUSEUM; ContDigits=True; "},
      {u"Museum 02138", 5, u"PostCode: 02138; POIWord: MUSEUM; ContDigits=True; "},
      {u"Museum Elm Walk", 8, nullptr},
      {u"", 0, u"ContDigits=False; "},
  };
  for (const auto& test : kCases) {
    // Filled beforehand, to show that Recognize replaces the text instead of adding to it.
    String description = u"old";
    EXPECT_EQ(test.flags, recognizer_->Recognize(test.text, &description)) << ToUtf8(test.text);
    // Cases with a null description check the flags alone.
    if (test.description) EXPECT_EQ(ToUtf8(test.description), ToUtf8(description));
  }
}

// Of twelve words seven in common are enough and six are not, though for "a b" the single b will
// do. Order and case don't matter. An empty text or a lone comma agrees with Main, as there is
// nothing in it to contradict.
TEST_F(AddressRecognizer, ComparesTexts) {
  const struct {
    const char16_t *first, *second;
    bool agree;
  } kCases[] = {
      {u"Main Street Ulm", u"ulm, main", true},
      {u"Main Street Ulm", u"Main Bern", false},
      {u"Main Street Ulm", u"Main Main Main", false},  // each word counts once
      {u"a b c d e f g h i j k l", u"a b c d e f g", true},
      {u"a b c d e f g h i j k l", u"a b c d e f", false},
      {u"a b", u"b", true},
      {u"", u"Main", true},
      {u"Main", u"", true},
      {u",", u"Main", true},
      {u"東京", u"Main", true},
  };
  for (const auto& test : kCases) {
    EXPECT_EQ(test.agree, recognizer_->TextsAgree(test.first, test.second))
        << ToUtf8(test.first) << " / " << ToUtf8(test.second);
  }
}

}  // namespace

}  // namespace Vrel
