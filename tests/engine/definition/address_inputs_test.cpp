/*
 * Checks how the inputs of a locator are read from its XML and what hosts then get to see of them.
 * Read wraps a fragment into a whole document and hands it to ReadXml. A good fragment is asked
 * for positions, lengths, fields and recognized names, and is then read over by a second one;
 * incomplete fragments have to end in E_FAIL.
 */
#include "engine/definition/address_inputs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

HRESULT Read(const char16_t* inputs, LE::AddressInputs* out) {
  const String xml = u"<locators><locator>" + String(inputs) + u"</locator></locators>";
  const Document document = FromText(xml.c_str());
  // ReadXml returns nothing, so Guard is what turns its failure into the HRESULT that the tests
  // compare.
  return Guard([&] { out->ReadXml(document.Get()); });
}

TEST(AddressInputs, AreOfferedToHosts) {
  LE::AddressInputs inputs;
  ASSERT_EQ(Read(u"<inputs><default_input name='Line' length='200' grammar_ref='OneLine'>"
                 u"<recognized_name>ADDRESS</recognized_name></default_input>"
                 u"<input name='City' length='60' required='true'><caption xml:lang='fr'>Ville"
                 u"</caption><caption>Town</caption><recognized_name>CITY</recognized_name>"
                 u"<recognized_name>TOWN</recognized_name></input><input name='Zip'/></inputs>",
                 &inputs),
            S_OK);
  EXPECT_EQ(inputs.default_grammar_ref(), u"OneLine");
  ASSERT_EQ(inputs.size(), 4u);
  EXPECT_EQ(inputs.Find(u"CITY"), 0);
  EXPECT_EQ(inputs.Find(u"line"), 2);
  EXPECT_EQ(inputs.Find(u"Category"), 3);
  EXPECT_EQ(inputs.Find(u"State"), -1);
  // Neither Zip nor Category states a length, so these are the limits they get by default.
  EXPECT_EQ(inputs[1].LongestText(), 100u);
  EXPECT_EQ(inputs[3].LongestText(), 2000u);

  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ASSERT_EQ(inputs.CreateInputFields(fields.Out()), S_OK);
  int32_t count = 0, length = 0;
  VARIANT_BOOL required = VARIANT_FALSE;
  BString alias;
  EXPECT_EQ(fields->GetCount(&count), S_OK);
  // Only City and Zip become fields; the single line and Category don't.
  EXPECT_EQ(count, 2);
  ASSERT_EQ(fields->GetField(0, field.Out()), S_OK);
  field->GetAlias(alias.Out());
  field->GetLength(&length);
  field->IsRequired(&required);
  // The caption without a language wins over the French one, and VARIANT_TRUE prints as -1.
  EXPECT_EQ(Format("%s %d %d", alias.View(), length, required), u"Town 60 -1");

  // An input that isn't listed gives no recognized names, while Line keeps its own.
  inputs[0].listed = false;
  ComPtr<IPropertySet> names;
  ASSERT_EQ(inputs.CreateRecognizedNames(names.Out()), S_OK);
  StringArray texts;
  EXPECT_TRUE(Failed(GetPropertyStrings(names.Get(), u"City", &texts)));
  EXPECT_EQ(GetPropertyStrings(names.Get(), u"Line", &texts), S_OK);
  EXPECT_EQ(texts, StringArray{u"ADDRESS"});

  // Reading again replaces all of it. Without fields the line itself is the field.
  ASSERT_EQ(Read(u"<inputs><default_input name='Text' grammar_ref='g'/></inputs>", &inputs), S_OK);
  EXPECT_EQ(inputs.size(), 2u);
  ASSERT_EQ(inputs.CreateInputFields(fields.Out()), S_OK);
  EXPECT_EQ(FindField(fields.Get(), u"Text"), 0);
}

TEST(AddressInputs, RefuseWhatIsIncomplete) {
  // In turn: no inputs, empty ones, no grammar, no name, a second default input, and a further
  // input without a name.
  for (const char16_t* inputs : {
           u"",
           u"<inputs/>",
           u"<inputs><default_input name='a'/></inputs>",
           u"<inputs><default_input grammar_ref='a'/></inputs>",
           u"<inputs><default_input name='a' grammar_ref='g'/><default_input name='a' "
           u"grammar_ref='g'/></inputs>",
           u"<inputs><default_input name='a' grammar_ref='g'/><input/></inputs>",
       }) {
    LE::AddressInputs read;
    EXPECT_EQ(Read(inputs, &read), E_FAIL) << ToUtf8(inputs);
  }
}

}  // namespace

}  // namespace Vrel
