// The types of streets in the shipped styles. Requests are read by a line for each type in
// street_words.xml, which defines it and puts it into the list of all; suggestions know other
// spellings by "Street mapping" in suggestions.xml. A word that one of them lacks is not read or not
// suggested, and nothing else would tell.

#include <gmock/gmock.h>

#include <algorithm>
#include <cctype>
#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "paths.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

using testing::IsEmpty;
using Words = std::set<std::string>;

std::vector<Node> Select(const Node& from, const char16_t* xpath) {
  ComPtr<IXMLDOMNodeList> found;
  EXPECT_EQ(from->selectNodes(xpath, found.Out()), S_OK) << ToUtf8(xpath);
  return NodesOf(found.Get());
}

std::string InCapitals(std::string text) {
  std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::toupper(c); });
  return text;
}

Words Missing(const Words& from, const Words& wanted) {
  Words missing;
  std::ranges::set_difference(wanted, from, std::inserter(missing, missing.end()));
  return missing;
}

TEST(StreetWords, AreTheSameInAllLists) {
  const Node words = Top(FromFile(u"" VREL_SHIPPED_STYLES "/shared/street_words.xml"));
  const Node suggestions = Top(FromFile(u"" VREL_SHIPPED_STYLES "/shared/suggestions.xml"));

  Words defined, listed, spellings, mapped;
  for (const Node& type : Select(words, u"types/def")) {
    defined.insert(AttributeOf(type.Get(), u"name"));
    const std::string usual = TextOf(Find(type.Get(), u"alt").Get());
    for (const Node& other : Select(type, u"alt[position()>1]")) {
      spellings.insert(InCapitals(TextOf(other.Get()) + " for " + usual));
    }
  }
  for (const Node& type : Select(words, u"types/alt")) {
    listed.insert(AttributeOf(type.Get(), u"ref"));
  }
  for (const Node& other : Select(suggestions, u"section[@desc='Street mapping']/def/alt")) {
    const std::string usual = AttributeOf(Find(other.Get(), u"..").Get(), u"name");
    mapped.insert(InCapitals(TextOf(other.Get()) + " for " + usual));
  }

  EXPECT_GT(defined.size(), 50u) << "the words were not read";
  EXPECT_THAT(Missing(listed, defined), IsEmpty()) << "not in the list of street_words.xml";
  EXPECT_THAT(Missing(defined, listed), IsEmpty()) << "without a def in street_words.xml";
  EXPECT_THAT(Missing(mapped, spellings), IsEmpty())
      << "missing in \"Street mapping\" of suggestions.xml";
  EXPECT_THAT(Missing(spellings, mapped), IsEmpty()) << "missing in the types of street_words.xml";
}

}  // namespace

}  // namespace Vrel
