/*
 * Reads the child elements of one name into texts kept by language, and writes them back into the
 * same node. Elements of one language become lines of one text; those without a language form the
 * default.
 */
#include "engine/definition/keyed_text.h"

#include <gtest/gtest.h>

#include "module/xml/xml.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

TEST(KeyedText, ReadsLinesOfEachKeyAndWritesThemBack) {
  const char16_t* input =
      u"<input><caption xml:lang=\"fr\">Rue</caption><!-- --><caption>Street</caption>"
      u"<Caption>other</Caption><caption xml:lang=\"FR\">Voie</caption><caption>Road</caption>"
      u"<required/></input>";
  Node node = Top(FromText(input));
  LE::KeyedText caption;
  ASSERT_EQ(caption.ReadXml(node.Get(), u"caption"), S_OK);
  EXPECT_EQ(caption.GetDefault(), u"Street\nRoad");

  Node required;
  ASSERT_EQ(FindChildElement(node.Get(), u"required", required.Out()), S_OK);
  ASSERT_EQ(caption.WriteXml(node.Get(), required.Get(), u"caption"), S_OK);
  // The old captions are gone and the new ones stand before required. Caption with a capital C is
  // another name and stays, while FR joins fr and takes its spelling.
  EXPECT_EQ(MarkupOf(node.Get()),
            "<input><!-- --><Caption>other</Caption><caption xml:lang=\"fr\">Rue</caption>"
            "<caption xml:lang=\"fr\">Voie</caption><caption>Street</caption>"
            "<caption>Road</caption><required/></input>");
}

TEST(KeyedText, HasADefault) {
  LE::KeyedText text;
  EXPECT_EQ(text.GetDefault(), u"");
  ASSERT_EQ(
      text.ReadXml(Top(FromText(u"<a><d xml:lang='de'>Ort</d><d xml:lang='en'>City</d></a>")).Get(),
                   u"d"),
      S_OK);
  // No element lacks a language here, so the text of de, the first one, serves.
  EXPECT_EQ(text.GetDefault(), u"Ort");
  text.SetDefault(u"Place");
  EXPECT_EQ(text.GetDefault(), u"Place");
}

}  // namespace

}  // namespace Vrel
