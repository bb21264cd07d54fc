// The words of the shipped styles that requests and suggestions share. What stands in one list and is
// missing in another, or is written otherwise there, is not read or not suggested, and nothing else
// would tell.

#include <gmock/gmock.h>

#include <algorithm>
#include <cctype>
#include <set>
#include <string>
#include <vector>

#include "paths.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

using testing::ElementsAreArray;

std::vector<Node> Select(const Node& from, const char16_t* xpath) {
  ComPtr<IXMLDOMNodeList> found;
  EXPECT_EQ(from->selectNodes(xpath, found.Out()), S_OK) << ToUtf8(xpath);
  return NodesOf(found.Get());
}

// The cast to unsigned char matters: toupper is undefined for the negative values that bytes of
// UTF-8 text can have as plain char.
std::string InCapitals(std::string text) {
  std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
  return text;
}

Node Shared(const char16_t* name) {
  // The u"" in front makes the whole joined literal UTF-16, whatever form the macro's string has.
  return Top(FromFile((u"" VREL_SHIPPED_STYLES "/shared/" + String(name)).c_str()));
}

// The set sorts the values and drops duplicates, so the tests below compare which words exist, not
// their order or number.
std::set<std::string> Attributes(const Node& from, const char16_t* xpath, const char16_t* name) {
  std::set<std::string> found;
  for (const Node& node : Select(from, xpath)) found.insert(AttributeOf(node.Get(), name));
  return found;
}

TEST(StreetWords, StandInTheListOfAll) {
  // The comparison works in both directions: a definition missing in the list fails, and so does a
  // reference without a definition.
  const Node words = Shared(u"street_words.xml"), countries = Shared(u"countries.xml");
  for (const auto& [from, defined, listed] :
       {std::tuple{words, u"directions/def", u"directions/alt"},
        std::tuple{words, u"types/def", u"types/alt"},
        std::tuple{words, u"states/def", u"states/alt"}, std::tuple{countries, u"def", u"alt"}}) {
    EXPECT_THAT(Attributes(from, listed, u"ref"),
                ElementsAreArray(Attributes(from, defined, u"name")))
        << ToUtf8(defined);
  }
}

TEST(StreetWords, AreWrittenAsSuggestionsKnowThem) {
  const std::vector<Node> types = Select(Shared(u"street_words.xml"), u"types/def");
  // Without this, a wrong path or an empty file would leave the loop nothing to check, and the
  // test would pass.
  EXPECT_GT(types.size(), 50u);
  for (const Node& type : types) {
    const std::string name = AttributeOf(type.Get(), u"name");
    // The first alt is free in its use of capitals but must spell the name: a first alt "Street"
    // needs the name "STREET". The others must be in capitals themselves.
    EXPECT_EQ(name, InCapitals(TextOf(Find(type.Get(), u"alt").Get())));
    for (const Node& other : Select(type, u"alt[position()>1]")) {
      EXPECT_EQ(TextOf(other.Get()), InCapitals(TextOf(other.Get()))) << name;
    }
  }
}

TEST(StreetWords, NameAllStatesAndCountriesForSuggestions) {
  const Node words = Shared(u"street_words.xml"), countries = Shared(u"countries.xml");
  for (const auto& [from, defined, named, prefix] :
       {std::tuple{words, u"states/def", u"states/def/alt[@name]", "in_"},
        std::tuple{countries, u"def", u"def/alt[@name]", "land_"}}) {
    // The names of the alts get the prefix of the definitions: an alt named "xy" under the states
    // calls for a definition "in_xy". A definition without a named alt fails, too.
    std::set<std::string> known;
    for (const std::string& name : Attributes(from, named, u"name")) known.insert(prefix + name);
    EXPECT_THAT(known, ElementsAreArray(Attributes(from, defined, u"name")));
  }
}

}  // namespace

}  // namespace Vrel
