/*
 * Checks how a locator definition is split in two: a document of its own with the settings and
 * reference data, and a shared one with the rest, which definitions that differ just in those
 * parts hold in common. Definition builds the texts to split and TextAt reads single nodes from
 * either part. A text written in a way that the split does not handle must come back without an
 * own part.
 */
#include "engine/definition/definition_parts.h"

#include <gtest/gtest.h>

#include "module/xml/xml.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

namespace {

// The setting goes into the locator's properties and into ref_data, while the property of the
// mapping schema stays 3 under the same name p, so a split that mixed up the two would show. The
// content stands ahead of them all, where a decoy is met first.
std::string Definition(const std::string& content, const std::string& setting = "1") {
  return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<locators><locator><name>A</name>" + content +
         "<properties><prop name=\"p\">" + setting +
         "</prop></properties><mapping_schemas><mapping_schema><properties><prop "
         "name=\"p\">3</prop></properties></mapping_schema></mapping_schemas><ref_data>" +
         setting + "</ref_data><metadata><a/></metadata></locator></locators>";
}

String TextAt(IXMLDOMNode* document, const char16_t* path) {
  ComPtr<IXMLDOMNode> node;
  BString text;
  EXPECT_EQ(S_OK, document->selectSingleNode(path, node.Out())) << ToUtf8(path);
  if (node) node->getText(text.Out());
  return text.Str();
}

TEST(DefinitionParts, AreOneDocumentForAllLocatorsOfAStyle) {
  const DefinitionParts first = ReadInParts(Definition(""), u"a"),
                        second = ReadInParts(Definition("", "2"), u"b"),
                        other = ReadInParts(Definition("<inputs/>"), u"c");
  ASSERT_TRUE(first.own && second.own && other.own);
  // Setting 1 against 2 must not part the two, nor the different second argument; the added inputs
  // element must.
  EXPECT_EQ(first.shared, second.shared);
  EXPECT_NE(first.shared, other.shared);
  EXPECT_EQ(TextAt(first.own.Get(), u"/locators/locator/properties/prop"), u"1");
  EXPECT_EQ(TextAt(second.own.Get(), u"/locators/locator/properties/prop"), u"2");
  EXPECT_EQ(TextAt(second.own.Get(), u"/locators/locator/ref_data"), u"2");
  IXMLDOMDocument* const shared = first.shared->document.Get();
  EXPECT_EQ(TextAt(shared, u"/locators/locator/name"), u"A");
  EXPECT_EQ(TextAt(shared, u"/locators/locator/mapping_schemas//prop"), u"3");
  EXPECT_EQ(TextAt(shared, u"/locators/locator/ref_data"), u"");
}

// What stands in a comment would else come to life.
TEST(DefinitionParts, LeaveWhatIsWrittenInAnotherWay) {
  const std::string old = "<properties><prop name=\"p\">0</prop></properties>";
  for (const std::string& content : {"<!-- " + old + " -->", "<ui>" + old + "</ui>",
                                     std::string("<ref_data><ref_data/></ref_data>"),
                                     std::string("<include uri=\"words.xml\"/>"),
                                     std::string("<name>"), std::string("<!-- <metadata> -->")}) {
    EXPECT_FALSE(ReadInParts(Definition(content), u"a").own) << content;
  }
  for (const char* text : {"", "<locators><locator>", "<locators><locator/></locators>"}) {
    EXPECT_FALSE(ReadInParts(text, u"a").own) << text;
  }
}

}  // namespace

}  // namespace LE

}  // namespace Vrel
