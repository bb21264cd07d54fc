/*
 * Builds small locator templates as text, has them read into reference data styles and checks what
 * these answer. Join and Style wrap fragments into a whole template; Read parses it in memory and
 * keeps the result beside the styles, which Ask then questions. Damaged templates have to be
 * refused, or at least read without a crash. The last test takes another way in, through a file on
 * disk and ParseLocatorXml.
 */
#include "locators/style/ref_data_style.h"

#include <gmock/gmock.h>

#include "module/values/variants.h"
#include "platform/data/fields.h"
#include "platform/system/files.h"
#include "platform/xml/documents.h"
#include "street_definition.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// The parts land behind the inputs as children of the locator, so a case can leave out the styles
// or add a second inputs element.
std::string Join(std::initializer_list<std::string> parts) {
  std::string xml =
      "<locators><locator><name>Sample</name><plugins/><inputs><default_input "
      "name='Line' grammar_ref='Line'/><input name='City'/></inputs>";
  for (const std::string& part : parts) xml += part;
  return xml + "</locator></locators>";
}
std::string Style(const std::string& content) {
  return "<ref_data_style>" + content + "</ref_data_style>";
}
// The two elements a style cannot do without: lacking either one, or having both twice, fails the
// read.
const std::string kData = "<table_roles/><data_source/>";

// The answer of a reader for a text, and what it has read.
struct Read {
  explicit Read(const std::string& xml) {
    const Document document = FromText(ToWide(xml).c_str());
    ComPtr<IUnknownEnum> list;
    result = LE::ReadRefDataStyles(document.Get(), list.Out());
    // A failed read may leave the list null, hence the test before Next; styles then stays empty.
    for (ComPtr<IUnknown> style; list && list->Next(style.Out()) == S_OK;) {
      // The cast back to the class starts from ILocatorStyle and holds only while the reader makes
      // its styles of this class.
      styles.emplace_back(static_cast<LE::RefDataStyle*>(style.As<ILocatorStyle>().Get()));
    }
  }
  HRESULT result;
  std::vector<ComPtr<LE::RefDataStyle>> styles;
};

std::string Ask(LE::RefDataStyle* style, HRESULT (LE::RefDataStyle::*get)(BSTR*)) {
  BString text;
  EXPECT_EQ((style->*get)(text.Out()), S_OK);
  return ToUtf8(text.View());
}

TEST(RefDataStyle, IsReadFromATemplate) {
  const Read read(Join({"<ref_data_styles><!-- two -->",
                        Style("<name>A</name><desc xml:lang='de'>Eins</desc>" + kData), "<other/>",
                        Style("<name>B</name><desc>One</desc><desc xml:lang='de'>Eins</desc>"
                              "<table_roles><table_role name='t'><field_roles/></table_role>"
                              "</table_roles><data_source/>"),
                        "</ref_data_styles>"}));
  ASSERT_EQ(read.styles.size(), 2u);
  LE::RefDataStyle& a = *read.styles[0];
  LE::RefDataStyle& b = *read.styles[1];
  // The locator's name goes before the style's own, joined by a dash.
  EXPECT_EQ(Ask(&a, &LE::RefDataStyle::GetName), "Sample - A");
  EXPECT_EQ(Ask(&b, &LE::RefDataStyle::GetName), "Sample - B");
  EXPECT_EQ(Ask(&b, &LE::RefDataStyle::GetCategory), "Address");
  // Without a text for all languages the first one serves.
  EXPECT_EQ(Ask(&a, &LE::RefDataStyle::GetDescription), "Eins");
  EXPECT_EQ(Ask(&b, &LE::RefDataStyle::GetDescription), "One");
  a.SetDescription(u"All");
  EXPECT_EQ(Ask(&a, &LE::RefDataStyle::GetDescription), "All");
}

TEST(RefDataStyle, RefusesDamagedTemplates) {
  const auto styles = [](const std::string& content) {
    return "<ref_data_styles>" + content + "</ref_data_styles>";
  };
  // The intact template must pass first, or the failures below could come from the frame instead
  // of the damage.
  ASSERT_EQ(S_OK, Read(Join({styles(Style(kData))})).result);
  for (const std::string& xml : {
           Join({}),
           Join({styles(""), styles("")}),
           Join({styles(Style("<table_roles/>"))}),
           Join({styles(Style("<data_source/>"))}),
           Join({styles(Style(kData + kData))}),
           Join({styles(Style("<name/><name/>" + kData))}),
           Join({styles(Style(kData)), "<inputs/>"}),
           std::string("<locators/>"),
       }) {
    EXPECT_EQ(E_FAIL, Read(xml).result) << xml;
  }
}

TEST(RefDataStyle, TellsWhatItsLocatorsWillAnswer) {
  const Read read(kStreetStyle);
  ASSERT_EQ(read.styles.size(), 1u);
  ComPtr<IFields> inputs, outputs;
  ASSERT_EQ(S_OK, read.styles[0]->GetAddressFields(inputs.Out()));
  EXPECT_EQ(FindField(inputs.Get(), u"City"), 1);
  ASSERT_EQ(S_OK, read.styles[0]->GetOutputFields(outputs.Out()));
  // Only the presence of these fields counts, not their place as with City.
  for (const char16_t* name : {u"Shape", u"Status", u"Score", u"Match_addr"}) {
    EXPECT_GE(FindField(outputs.Get(), name), 0) << ToUtf8(name);
  }
  EXPECT_TRUE(QueryFor<IReferenceDataTables>(read.styles[0]->Identity()));

  std::string nameless = kStreetStyle;
  // 19 is the length of the searched element: 6 for the opening tag, 6 for Ranges, 7 for the
  // closing tag. The style is still read, and its name then ends after the dash.
  nameless.erase(nameless.find("<name>Ranges</name>"), 19);
  const Read other(nameless);
  ASSERT_EQ(other.styles.size(), 1u);
  EXPECT_EQ(Ask(other.styles[0].Get(), &LE::RefDataStyle::GetName), "Sample - ");
  EXPECT_EQ(S_OK, other.styles[0]->GetOutputFields(outputs.Out()));
}

// Cut anywhere, or with a byte changed: a failure or styles that answer.
TEST(RefDataStyle, SurvivesDamagedFiles) {
  const std::string whole = kStreetStyle;
  TempFolder folder;
  const String path = folder / u"a.lot.xml";
  // Gives -1 for a failure, otherwise the number of styles.
  const auto read = [&](const std::string& text) {
    WriteWholeFile(path, text);
    ComPtr<IUnknownEnum> list;
    const HRESULT hr = LE::ParseLocatorXml(path.c_str(), list.Out());
    int count = 0;
    for (ComPtr<IUnknown> style; list && list->Next(style.Out()) == S_OK; ++count) {
      ComPtr<IFields> fields;
      style.As<IGeocodingOutputs>()->GetOutputFields(fields.Out());
    }
    return Failed(hr) ? -1 : count;
  };
  EXPECT_EQ(1, read(whole));
  EXPECT_EQ(-1, read(""));
  for (size_t i = 1; i < whole.size(); i += 397) {
    EXPECT_EQ(-1, read(whole.substr(0, i)));
    for (const char byte : {'<', '"', 'x'}) {
      std::string changed = whole;
      changed[i] = byte;
      // The result is not checked, since a changed byte may leave the XML well-formed, as an x
      // inside a name does.
      read(changed);
    }
  }
}

}  // namespace

}  // namespace Vrel
