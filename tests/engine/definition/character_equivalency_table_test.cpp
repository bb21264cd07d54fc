#include "engine/definition/character_equivalency_table.h"

#include <gtest/gtest.h>

#include "index/search/search_strategies.h"
#include "module/xml/xml.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

ComPtr<LE::CharacterEquivalencyTable> ReadTable(const char16_t* content) {
  ComPtr<IXMLDOMDocument> document;
  Check(LoadXmlDocumentFromText((u"<table>" + String(content) + u"</table>").c_str(),
                                document.Out()));
  ComPtr<IXMLDOMNode> element;
  Check(GetFirstChildElement(document.Get(), element.Out()));
  auto table = MakeObject<LE::CharacterEquivalencyTable>();
  table->ReadXml(element.Get());
  return table;
}

// from, to, type, cost, spell, flags
String Describe(ITransitionItem* item) {
  BString from, to;
  int32_t type = 0;
  double cost = 0, spell = 0;
  bool both = false, cased = false;
  Check(item->GetFrom(from.Out()));
  Check(item->GetTo(to.Out()));
  Check(item->GetType(&type));
  Check(item->GetCost(&cost));
  Check(item->GetSpell(&spell));
  Check(item->GetBidirectional(&both));
  Check(item->GetCaseSensitive(&cased));
  return Format(u"%s>%s %d %g %g%s%s", from.View(), to.View(), type, cost, spell,
                both ? u" both" : u"", cased ? u" cased" : u"");
}

TEST(CharacterEquivalencyTableTest, ReadsTransitionsWithTheirDefaults) {
  const struct {
    const char16_t* entry;
    const char16_t* read;
  } kCases[] = {
      {u"<entry from='F' to='T'/>", u"F>T 1 0 100 both"},
      {u"<entry from='F' to='T' type='Simple' cost='0.5' spell='80'/>", u"F>T 1 0.5 80 both"},
      {u"<entry from='F' to='T' type='group' bidirectional='false'/>", u"F>FT 2 0 100"},
      {u"<entry from='F' to='T' casesensitive='true' cost='x' spell='y'/>",
       u"F>T 1 0 100 both cased"},
  };
  for (const auto& each : kCases) {
    ComPtr<ITransitionList> list;
    ASSERT_EQ(ReadTable(each.entry)->GetTransitions(list.Out()), S_OK);
    ComPtr<ITransitionItem> item;
    ASSERT_EQ(list->Next(item.Out()), S_OK) << ToUtf8(each.entry);
    EXPECT_EQ(Describe(item.Get()), each.read);
    EXPECT_EQ(list->Next(item.Out()), S_FALSE);
  }
  for (const char16_t* bad : {u"<entry from='F'/>", u"<entry to='T'/>", u"<noise_chars/>"}) {
    EXPECT_THROW(ReadTable(bad), StatusError) << ToUtf8(bad);
  }
}

// Two searches that read one table at the same time see all of it.
TEST(CharacterEquivalencyTableTest, EachListHasItsOwnCursor) {
  const auto table = ReadTable(u"<noise_chars list='A'/><noise_chars list='B'/>");
  ComPtr<ICharsList> first, second;
  ComPtr<ICharsItem> item;
  ASSERT_EQ(table->GetNoiseChars(first.Out()), S_OK);
  ASSERT_EQ(first->Next(item.Out()), S_OK);
  ASSERT_EQ(table->GetNoiseChars(second.Out()), S_OK);
  ASSERT_EQ(second->Next(item.Out()), S_OK);
  BString chars;
  ASSERT_EQ(item->GetList(chars.Out()), S_OK);
  EXPECT_EQ(chars, u"A");
  ASSERT_EQ(table->GetDoubleChars(second.Out()), S_OK);  // empty, but there
  EXPECT_EQ(second->Next(item.Out()), S_FALSE);
}

TEST(CharacterEquivalencyTableTest, TheDefaultAcceptsAccentsAndMissingVowels) {
  ComPtr<ICharacterEquivalencyTable> table;
  ASSERT_EQ(LE::CharacterEquivalencyTable::BuildDefault(table.Out()), S_OK);
  ComPtr<ISearchStrategy> strategy;
  ASSERT_EQ(CreateSoundexLikeStrategy(table.Get(), nullptr, strategy.Out()), S_OK);
  CharAlternatives offered;
  ASSERT_EQ(strategy->GetCharAlternatives(u"Rémi", 4, 1, &offered), S_OK);
  EXPECT_NE(offered.chars.find(u'e'), String::npos);
  ASSERT_EQ(strategy->GetCharAlternatives(u"Remi", 4, 3, &offered), S_OK);
  EXPECT_TRUE(offered.mayDrop);
}

}  // namespace

}  // namespace Vrel
