/*
 * Takes the metadata of a locator out of its definition and puts it back. GetDocumentElement finds
 * the locator's element, CreateEmptyDocument copies the metadata below it into a document of its
 * own, and Write replaces what the definition holds. The tests compare whole markups, so a
 * misplaced or lost node shows as well.
 */
#include "module/workspaces/metadata.h"

#include <gtest/gtest.h>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/metadata.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace {

ComPtr<IXmlPropertySetText> Document(const char16_t* text) {
  auto document = CreateObject<IXmlPropertySetText>(kXmlPropertySetClass);
  EXPECT_EQ(document->LoadText(text), S_OK);
  return document;
}

// Without the declaration.
String Markup(IUnknown* document) {
  ComPtr<IXmlPropertySet> set = QueryFor<IXmlPropertySet>(document);
  ComPtr<IXMLDOMNode> root;
  BString text;
  set->GetRoot(root.Out());
  root->getXml(text.Out());
  return text.Str();
}

TEST(LocatorMetadata, MovesBetweenADefinitionAndADocument) {
  auto definition = Document(
      u"<locators><locator name=\"A\"><metadata><idinfo><title>Old</title></idinfo>text"
      u"<!--seen by nobody--><Vrel/></metadata><desc/></locator></locators>");
  ComPtr<IXMLDOMNode> locator;
  ASSERT_EQ(LocatorMetadata::GetDocumentElement(definition.Get(), locator.Out()), S_OK);
  ComPtr<IPropertySet> metadata;
  ASSERT_EQ(LocatorMetadata::CreateEmptyDocument(locator.Get(), metadata.Out()), S_OK);
  // The new document is filled with the locator's metadata. Only the comment is left out; loose
  // text and the empty element stay.
  EXPECT_EQ(Markup(metadata.Get()),
            u"<metadata><idinfo><title>Old</title></idinfo>text<Vrel/></metadata>");
  EXPECT_EQ(metadata->SetProperty(u"idinfo/title", Variant(u"New")), S_OK);
  EXPECT_NE(Markup(definition.Get()).find(u"Old"), String::npos);  // a copy

  // Several go, one comes.
  ComPtr<IXMLDOMNode> child, twin;
  locator->firstChild(child.Out());
  child->cloneNode(twin.Out());
  // Inserting before null appends, so the locator now has one metadata element on each side of
  // desc. Write removes both and appends a single one, which is why desc comes first afterwards.
  locator->insertBefore(twin.Get(), nullptr);
  ASSERT_EQ(LocatorMetadata::Write(metadata.Get(), locator.Get()), S_OK);
  String written =
      u"<locators><locator name=\"A\"><desc/><metadata><idinfo><title>New</title></idinfo>text"
      u"<Vrel/></metadata></locator></locators>";
  EXPECT_EQ(Markup(definition.Get()), written);

  // What is no metadata document replaces nothing.
  EXPECT_EQ(LocatorMetadata::Write(Document(u"<other/>").Get(), locator.Get()), E_FAIL);
  EXPECT_EQ(LocatorMetadata::Write(locator.Get(), locator.Get()), E_NOINTERFACE);
  EXPECT_EQ(Markup(definition.Get()), written);
}

TEST(LocatorMetadata, RefusesOtherDocuments) {
  ComPtr<IXMLDOMNode> locator;
  // The first text has no locators element as its root, the second no locator within it.
  for (const char16_t* text : {u"<metadata/>", u"<locators><style/></locators>"}) {
    EXPECT_EQ(LocatorMetadata::GetDocumentElement(Document(text).Get(), locator.Out()), E_FAIL);
    EXPECT_FALSE(locator);
  }
  auto bare = Document(u"<locators><locator/></locators>");
  ASSERT_EQ(LocatorMetadata::GetDocumentElement(bare.Get(), locator.Out()), S_OK);
  ComPtr<IPropertySet> metadata;
  // A locator without metadata can be found, but there is nothing to copy.
  EXPECT_EQ(LocatorMetadata::CreateEmptyDocument(locator.Get(), metadata.Out()), E_FAIL);
  EXPECT_FALSE(metadata);
}

}  // namespace

}  // namespace Vrel
