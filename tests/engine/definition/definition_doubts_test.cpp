/*
 * Breaks a good locator style in one place at a time and checks that the doubts logged about it
 * name the element and the bad value. DoubtsOf gathers the log as one text; the first test runs it
 * over altered copies of kStreetStyle, the second over style files read from disk, which must
 * raise none.
 */
#include "engine/definition/definition_doubts.h"

#include <gmock/gmock.h>

#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "paths.h"
#include "street_style.h"

namespace Vrel {

namespace {

// The recording logger is on the logger stack just while LogDoubts runs, so push and pop must stay
// paired around it. The texts are joined without a separator, since the messages bring their own
// line end, as the expected texts show.
std::string DoubtsOf(IXMLDOMDocument* document) {
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  LE::LogDoubts(document, nullptr);
  PopLocatorLogger();
  String text;
  for (const auto& message : logger->Take()) text += message.text;
  return ToUtf8(text);
}

TEST(DefinitionDoubts, NameTheElement) {
  const struct {
    std::string from, to, said;  // nothing said: none
  } kCases[] = {
      {"", "", ""},
      {"<field name=\"Postal\" grammar_ref=\"Postal\"/>",
       "<field name=\"Postal\" grammar_ref=\"postal\"/>",
       "mapping_schema(one_side)/fields/field(Postal): grammar_ref names no symbol of the grammar: "
       "postal\n"},
      {"<field_ref ref=\"Extra\"/>", "<field_ref ref=\"Extras\"/>",
       "index/reverse_relationship/field_ref(Extras): ref names no field: Extras\n"},
      {"<search_value ref=\"a\"/>", "<search_value ref=\"aa\"/>",
       "result/search_value(aa): ref names no search_context: aa\n"},
      {"`[0-9]+`", "`[0-9+`", "no text matches the pattern \"`[0-9+`\"\n"},
      {"`[0-9]+`", "`[0-9]+", "no text matches the pattern \"`[0-9]+\"\n"},
      {"stan_weight=\"5\"", "stan_weight=\"5%\"", "elt(Type2): stan_weight is no number: \"5%\"\n"},
      {">60000<", ">60 s<", "properties/prop(SearchTimeout): the setting is no number: \"60 s\"\n"},
      {">75<", ">750<", "prop(MinimumMatchScore): the setting is no score from 0 to 100: 750\n"},
      {">Meters<", ">Metres<",
       "properties/prop(SideOffsetUnits): the setting is no unit: Metres\n"},
      {"\"CharacterTable\">default<", "\"CharacterTable\">none<",
       "prop(CharacterTable): the setting names no character_equivalency_table: none\n"},
  };
  for (const auto& [from, to, said] : kCases) {
    std::string style = kStreetStyle;
    const size_t place = style.find(from);
    // If kStreetStyle no longer held the text, nothing could be altered and replace at npos would
    // throw; the assertion stops first and shows the text sought.
    ASSERT_NE(place, style.npos) << from;
    ComPtr<IXMLDOMDocument> document;
    ASSERT_EQ(S_OK, LoadXmlDocumentFromText(ToWide(style.replace(place, from.size(), to)).c_str(),
                                            document.Out()));
    const std::string told = DoubtsOf(document.Get());
    // EndsWith accepts any text when the expected end is empty, so the case without doubts needs
    // the stricter comparison. The others compare just the end, which lets the table leave out the
    // front of the element's path.
    if (said.empty()) EXPECT_EQ(told, "");
    EXPECT_THAT(told, testing::EndsWith(said)) << to;
  }
}

TEST(DefinitionDoubts, ThereAreNoneOfShippedStyles) {
  // Adjacent literals without a prefix take that of the leading one, so the whole path is
  // char16_t.
  for (const char16_t* path :
       {u"" VREL_SHIPPED_STYLES "/houses_and_streets.lot.xml",
        u"" VREL_SHIPPED_STYLES "/places.lot.xml", u"" VREL_SHIPPED_STYLES "/postal_codes.lot.xml",
        u"" VREL_TOWN "/sights.lot.xml"}) {
    ComPtr<IXMLDOMDocument> document;
    ASSERT_EQ(S_OK, LoadXmlDocument(path, true, document.Out())) << ToUtf8(path);
    EXPECT_EQ(DoubtsOf(document.Get()), "") << ToUtf8(path);
  }
}

}  // namespace

}  // namespace Vrel
