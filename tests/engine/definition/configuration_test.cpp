#include "engine/definition/configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "definitions.h"
#include "engine/definition/ux_coordref_wrapper.h"
#include "module/diag/locator_log.h"
#include "platform/core/create.h"
#include "platform/xml/documents.h"
#include "stand_in_methods.h"
#include "street_style.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using Names = StringArray;

// ---- Definitions that are refused --------------------------------------------------------------

// What the log says about a definition, after its code.
std::string Refusal(std::u16string_view content) {
  auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  const HRESULT hr = LoadDefinition(MakeObject<LE::Configuration>().Get(), content);
  PopLocatorLogger();
  String text;
  for (const auto& message : logger->Take()) text += message.text;
  return ToUtf8(Format("%x ", static_cast<uint32_t>(hr)) + text);
}

constexpr char16_t kSource[] =
    u"<data_source><mapping_schema ref=\"a\"/><workspace_properties><path>x</path>"
    u"<factory_progid>vrelTassvirn.FileWorkspaceFactory</factory_progid></workspace_properties>"
    u"<queries><query><tables><table>T</table></tables><fields><field ref=\"Shape\">s</field>"
    u"</fields></query></queries></data_source>";

TEST(Configuration, RefusesABadDefinitionAndNamesTheElement) {
  const struct {
    String content;
    const char* said;
  } kCases[] = {
      {u"<plugins/><plugins/>", "locators/locator: holds more than one plugins"},
      {u"<plugins><plugin name=\"a\"/></plugins>", "plugins/plugin(a): names no method"},
      {u"<plugins><plugin name=\"a\"><script type=\"Python\"/></plugin></plugins>",
       "unknown language: Python"},
      {u"<grammar><spelling><character_equivalency_table/></spelling></grammar>",
       "character_equivalency_table: has no attribute name"},
      {u"<mapping_schemas><mapping_schema name=\"a\"><fields><field/></fields></mapping_schema>"
       u"</mapping_schemas>",
       "mapping_schema(a)/fields/field: has no attribute name"},
      {u"<mapping_schemas><mapping_schema name=\"a\" base=\"b\"/></mapping_schemas>",
       "a has an unknown base b"},
      {u"<mapping_schemas><mapping_schema name=\"a\" base=\"b\"/>"
       u"<mapping_schema name=\"b\" base=\"A\"/></mapping_schemas>",
       "is its own base"},
      {u"<mapping_schemas><mapping_schema name=\"a\"><virtualize_field base_ref=\"F\">"
       u"<scoring_method ref=\"m\"/></virtualize_field></mapping_schema></mapping_schemas>",
       "a computes fields of no base"},
      {u"<mapping_schemas><mapping_schema name=\"b\"><fields><field name=\"F\"/></fields>"
       u"</mapping_schema><mapping_schema name=\"a\" base=\"b\"><fields><field "
       u"name=\"f\"/></fields>"
       u"</mapping_schema></mapping_schemas>",
       "a and its base both have a field F"},
      {u"<mapping_schemas><mapping_schema name=\"a\"/></mapping_schemas>", "has no data_source"},
      {u"<mapping_schemas><mapping_schema name=\"b\"/></mapping_schemas>" + String(kSource),
       "data_source: names no mapping schema: a"},
      {u"<mapping_schemas><mapping_schema name=\"a\"><fields><field name=\"Town\"/></fields>"
       u"</mapping_schema></mapping_schemas>" +
           String(kSource),
       "lacks the field Town"},
      {u"<output_formats><format_definition name=\"a\"><referred to=\"b\"/></format_definition>"
       u"</output_formats>",
       "format a refers to an unknown one, b"},
      {u"<output_formats><format_definition name=\"a\"><referred to=\"b\"/></format_definition>"
       u"<format_definition name=\"b\"><referred to=\"a\"/></format_definition></output_formats>",
       "refers to itself"},
      {u"<reverse_geocoding><reverse_geocoding_method name=\"Address\"><method ref=\"none\"/>"
       u"</reverse_geocoding_method></reverse_geocoding>",
       "there is no plugin none"},
      {u"<properties><prop name=\"a\" type=\"Int\">many</prop></properties>",
       "properties/prop(a): is not of its type: many"},
  };
  for (const auto& [content, said] : kCases) {
    const std::string refusal = Refusal(content);
    EXPECT_THAT(refusal, testing::HasSubstr(said)) << ToUtf8(content);
    EXPECT_NE(refusal[0], '0') << refusal;  // a failure code
    ComPtr<IErrorInfo> told;
    BString text;
    ASSERT_EQ(GetErrorInfo(told.Out()), S_OK);
    told->GetDescription(text.Out());
    EXPECT_THAT(ToUtf8(text), testing::HasSubstr(said));
  }
  EXPECT_EQ(Refusal(u""), "0 ");
}

// They would take hours, all memory or the stack.
TEST(Configuration, RefusesHugeDefinitions) {
  const auto repeat = [](int count, const char* format) {
    String text;
    for (int i = 0; i < count; ++i) text += Format(format, i, i + 1);
    return text;
  };
  const auto schemas = [](const String& content) {
    return u"<mapping_schemas>" + content + u"</mapping_schemas>";
  };
  for (const auto& [content, said] :
       {std::pair(schemas(repeat(10'000, "<mapping_schema name='%d' base='%d'/>")),
                  "is its own base, or has too many"),
        // The conversions of a chain multiply.
        {schemas(u"<mapping_schema name='7'/>" +
                 repeat(7,
                        "<mapping_schema name='%d' base='%d'><conversions><conversion/>"
                        "<conversion/></conversions></mapping_schema>")),
         "0 makes too many records"},
        {schemas(u"<mapping_schema name='a'><fields>" + repeat(3000, "<field name='f%d'/>") +
                 u"</fields></mapping_schema>" +
                 repeat(3000, "<mapping_schema name='s%d' base='a'/>")),
         "too many fields"},
        {u"<output_formats>" +
             repeat(20'000,
                    "<format_definition name='%d'><referred to='%d'/></format_definition>") +
             u"</output_formats>",
         "has too many elements"},
        {u"<output_formats><format name='a'>" + repeat(101, "<value>%d</value>") +
             u"</format></output_formats>",
         "format(a): holds more than 100 values"}}) {
    EXPECT_THAT(Refusal(content), testing::HasSubstr(said));
  }
}

TEST(Configuration, TakesCategoriesInAllLanguages) {
  String names, categories;
  for (int i = 0; i < 60; ++i) names += Format(u"<alt code='l%d'>name</alt>", i);
  for (int i = 0; i < 800; ++i) {
    categories +=
        Format(u"<category name='%d'><localization>%s</localization></category>", i, names);
  }
  EXPECT_EQ(Refusal(u"<categories>" + categories + u"</categories>"), "0 ");
}

TEST(Configuration, IsLoadedOnce) {
  auto definition = MakeObject<LE::Configuration>();
  ComPtr<IXMLDOMNode> document;
  EXPECT_EQ(definition->GetDocument(document.Out()), S_OK);
  EXPECT_FALSE(document);
  EXPECT_EQ(definition->LoadFromDocument(nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(LoadDefinition(definition.Get(), u""), E_FAIL);
}

TEST(Configuration, IsFoundBesideTheLocatorsFile) {
  TempFolder folder;
  const Document document = FromText(
      u"<locators><locator><plugins/><version>10.3</version>"
      u"<properties><prop name='MinimumMatchScore'>71</prop></properties></locator></locators>");
  ASSERT_EQ(document->save((folder / u"Town.loc.xml").c_str()), S_OK);
  ComPtr<IConfiguration> definition;
  ASSERT_EQ(LE::LoadLocatorXml((folder / u"Town.loc").c_str(), definition.Out()), S_OK);
  double score = 0;
  EXPECT_EQ(definition->GetMinimumMatchScore(&score), S_OK);
  EXPECT_EQ(score, 71);
  EXPECT_TRUE(Failed(LE::LoadLocatorXml((folder / u"Other.loc").c_str(), definition.Out())));
  EXPECT_FALSE(definition);
}

TEST(Configuration, LogsWhatItsSchemaForbids) {
  TempFolder folder;
  const Document schema = FromText(
      u"<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'><xs:element name='locators'>"
      u"<xs:complexType><xs:sequence><xs:element name='locator' type='xs:string'/></xs:sequence>"
      u"</xs:complexType></xs:element></xs:schema>");
  ASSERT_EQ(schema->save((folder / u"locator.xsd").c_str()), S_OK);
  const auto definition = MakeDefinition(u"");
  auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  EXPECT_EQ(definition->Validate((folder / u"locator.xsd").c_str()), S_OK);
  PopLocatorLogger();
  const auto messages = logger->Take();
  ASSERT_FALSE(messages.empty());
  EXPECT_THAT(ToUtf8(messages[0].text), testing::StartsWith("Error reading configuration"));
  EXPECT_TRUE(Failed(definition->Validate((folder / u"none.xsd").c_str())));
}

// ---- Properties --------------------------------------------------------------------------------

constexpr char16_t kEcho[] = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D01}";
constexpr char16_t kEchoPlugin[] =
    u"<plugins><plugin name=\"echo\"><com_clsid>{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D01}</com_clsid>"
    u"</plugin><plugin name=\"ECHO\"><builtin>none</builtin></plugin></plugins>";

// Gives the property that it was configured with and its argument names.
HRESULT Echo(const StandInMethod::Call& call) {
  return call.properties->GetProperty(call.Text(0).c_str(), call.out);
}

String Ask(IPluginMethod* method, const char16_t* property) {
  auto arguments = MakeObject<LE::ParameterList<LE::VirtualValue>>();
  arguments->Add(std::make_unique<LE::VirtualValueVARIANT>(Variant(property)));
  Variant answer;
  return method->Execute(arguments.Get(), nullptr, answer.Out()) == S_OK ? ToText(answer)
                                                                         : u"(none)";
}

TEST(Configuration, GivesMethodsTheirOwnPropertiesFirst) {
  StandInMethod::Register(kEcho, &Echo);
  const auto definition = MakeDefinition(
      String(kEchoPlugin) +
      u"<properties><prop name='Side'>definition</prop><prop name='End'>definition</prop>"
      u"<prop name='TransitionList::mine'>definition</prop></properties>"
      u"<grammar><spelling><character_equivalency_table name='mine'/></spelling></grammar>");
  const ComPtr<IPropertySet> own = NewPropertySet();
  own->SetProperty(u"SIDE", Variant(u"own"));
  ComPtr<IPluginMethod> method;
  ASSERT_EQ(definition->CreatePluginMethod(u"Echo", own.Get(), method.Out()), S_OK);
  EXPECT_EQ(Ask(method.Get(), u"Side"), u"own");
  EXPECT_EQ(Ask(method.Get(), u"End"), u"definition");
  EXPECT_EQ(Ask(method.Get(), u"TransitionList::mine"), u"definition");
  EXPECT_EQ(Ask(method.Get(), u"SpellingSensitivity"), u"80");
  EXPECT_EQ(Ask(method.Get(), u"SideOffset"), u"(none)");  // defaults are for the locator alone

  // The locator's properties reach the methods that exist when it says so.
  const ComPtr<IPropertySet> changed = NewPropertySet();
  changed->SetProperty(u"END", Variant(u"host"));
  changed->SetProperty(u"Side", Variant(u"host"));
  ASSERT_EQ(definition->SetProperties(changed.Get()), S_OK);
  ASSERT_EQ(definition->MergeProperties(), S_OK);
  EXPECT_EQ(Ask(method.Get(), u"End"), u"host");
  EXPECT_EQ(Ask(method.Get(), u"Side"), u"own");
  EXPECT_TRUE(Failed(definition->CreatePluginMethod(u"other", nullptr, method.Out())));
}

TEST(Configuration, KeepsNoMethodThatNobodyUses) {
  StandInMethod::Register(kEcho, &Echo);
  const auto definition = MakeDefinition(kEchoPlugin);
  std::vector<ComPtr<IPluginMethod>> used(3);
  for (auto& method : used) {
    ASSERT_EQ(definition->CreatePluginMethod(u"echo", nullptr, method.Out()), S_OK);
  }
  const int before = StandInMethod::alive();
  for (int i = 0; i < 1000; ++i) {
    ComPtr<IPluginMethod> method;
    ASSERT_EQ(definition->CreatePluginMethod(u"echo", nullptr, method.Out()), S_OK);
  }
  EXPECT_LE(StandInMethod::alive(), before + 100);
  ASSERT_EQ(definition->MergeProperties(), S_OK);
  EXPECT_EQ(StandInMethod::alive(), before);
}

// The own properties of a method: counts how often it was configured.
class CountingSet final : public ComObject<IPropertySet> {
 public:
  int configured = 0;

  HRESULT Count(int32_t* out) override {
    ++configured;
    return HandOut(0, out);
  }
  HRESULT GetProperty(const char16_t*, VARIANT*) override { return E_FAIL; }
  HRESULT GetProperties(VARIANT*) override { return E_NOTIMPL; }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    return NewPropertySet()->GetAllProperties(names, values);
  }
  HRESULT SetProperty(const char16_t*, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT SetProperties(const VARIANT&, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT IsEqual(IUnknown*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT RemoveProperty(const char16_t*) override { return E_NOTIMPL; }
};

TEST(Configuration, TellsOnlyForeignMethodsOfANewSearchDistance) {
  StandInMethod::Register(kEcho, &Echo);
  const auto definition = MakeDefinition(
      u"<plugins><plugin name='echo'><com_clsid>{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D01}</com_clsid>"
      u"</plugin><plugin name='ours'><builtin>ReverseGeocodeIntersections</builtin></plugin>"
      u"</plugins>");
  const auto counter = MakeObject<CountingSet>();
  ComPtr<IPluginMethod> foreign, ours;
  ASSERT_EQ(definition->CreatePluginMethod(u"echo", nullptr, foreign.Out()), S_OK);
  ASSERT_EQ(definition->CreatePluginMethod(u"ours", counter.Get(), ours.Out()), S_OK);
  LE::TrackedProperties& properties = definition->settings().definition;
  const auto configured_after = [&](const char16_t* name, double value) {
    counter->configured = 0;
    EXPECT_EQ(properties.SetProperty(name, Variant(value)), S_OK);
    EXPECT_EQ(definition->Prepare(), S_OK);
    return counter->configured;
  };
  EXPECT_EQ(configured_after(u"SearchDistance", 70), 0);
  EXPECT_EQ(Ask(foreign.Get(), u"SearchDistance"), u"70");
  properties.SetProperty(u"SearchDistance", Variant(80.0));
  EXPECT_EQ(configured_after(u"SideOffset", 7), 1);
  EXPECT_EQ(Ask(foreign.Get(), u"SearchDistance"), u"80");
  EXPECT_EQ(configured_after(u"SearchDistance", 90), 0);
}

TEST(Configuration, ReadsSettingsWithTheirDefaults) {
  const auto definition = MakeDefinition(
      u"<properties><prop name='MinimumMatchScore'>none</prop><prop name='SideOffset' type='float'>"
      u"2.5</prop><prop_list name='Types'><value>a</value><value type='Int'>7</value></prop_list>"
      u"<prop_list name='Empty'/></properties>");
  LE::LocatorSettings& settings = definition->settings();
  EXPECT_EQ(settings.minimum_match_score.Get(), 0);
  EXPECT_EQ(settings.minimum_candidate_score.Get(), 10);
  EXPECT_EQ(settings.side_offset.Get(), 2.5);
  EXPECT_EQ(settings.side_offset_units.Get(), u"Feet");
  ComPtr<IPropertySet> properties;
  ASSERT_EQ(definition->GetPropertySet(properties.Out()), S_OK);
  StringArray texts;
  EXPECT_EQ(GetPropertyStrings(properties.Get(), u"Types", &texts), S_OK);
  EXPECT_EQ(texts, (Names{u"a", u"7"}));
  EXPECT_EQ(GetPropertyStrings(properties.Get(), u"Empty", &texts), S_OK);
  EXPECT_TRUE(texts.empty());
}

TEST(Configuration, ReadsAStyleByName) {
  const std::string xml = kStreetStyle;
  const Document style = FromText(ToWide(xml).c_str());
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(definition->LoadFromDocument(style.Get(), u"Ranges"), S_OK);
  int32_t mode = 0;
  EXPECT_EQ(definition->GetDataSourceMode(&mode), S_OK);
  EXPECT_EQ(mode, IConfiguration::kIndexed);
  EXPECT_EQ(TextsOf(definition, &IConfiguration::GetFieldNames).size(), 15u);
  EXPECT_EQ(MakeObject<LE::Configuration>()->LoadFromDocument(style.Get(), u"ranges"), E_FAIL);
}

TEST(Configuration, TakesASpatialReferenceOnce) {
  StandInMethod::Register(kEcho, &Echo);
  const auto definition = MakeDefinition(kEchoPlugin);
  ComPtr<ICoordref> reference;
  EXPECT_EQ(definition->GetSpatialReference(reference.Out()), E_UNEXPECTED);
  auto set = [&](const char16_t* system) {
    const ComPtr<ISpatialReference> made = MakeSpatialReference(system);
    const auto geometry = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
    geometry->SetSpatialReference(made.Get());
    EXPECT_EQ(UxCoordrefWrapper::Create(geometry.Get(), reference.Out()), S_OK);
    EXPECT_EQ(definition->SetSpatialReference(reference.Get()), S_OK);
  };
  set(kWgs84Text);
  ComPtr<IPluginMethod> method;
  ASSERT_EQ(definition->CreatePluginMethod(u"echo", nullptr, method.Out()), S_OK);
  auto code = [&] {
    auto arguments = MakeObject<LE::ParameterList<LE::VirtualValue>>();
    arguments->Add(std::make_unique<LE::VirtualValueVARIANT>(Variant(u"Locator.SpatialReference")));
    Variant answer;
    EXPECT_EQ(method->Execute(arguments.Get(), nullptr, answer.Out()), S_OK);
    int32_t number = 0;
    QueryFor<ISpatialReference>(answer.Get().punkVal)->GetFactoryCode(&number);
    return number;
  };
  EXPECT_EQ(code(), 4326);
  const ComPtr<ICoordref> first = reference;
  set(kWgs84Text);
  ComPtr<ICoordref> kept;
  EXPECT_EQ(definition->GetSpatialReference(kept.Out()), S_OK);
  EXPECT_EQ(kept, first);
  set(u"EPSG:3857");
  EXPECT_EQ(code(), 3857);  // the method was told
}

// ---- Formats and reverse methods ---------------------------------------------------------------

TEST(Configuration, FindsFormats) {
  const auto definition = MakeDefinition(
      u"<output_formats><format_definition name='Short'><value>s</value></format_definition>"
      u"<format name='format_completer_label'><referred to='next'/></format>"
      u"<format_definition name='next'><!-- --><referred to='SHORT'/></format_definition>"
      u"</output_formats>");
  const LE::CandidateFormatter *label = nullptr, *none = nullptr;
  ASSERT_EQ(definition->FindCandidateFormatter(nullptr, &label), S_OK);
  EXPECT_EQ(label->name(), u"Short");
  EXPECT_EQ(definition->FindCandidateFormatter(u"none", &none), S_FALSE);

  const Document users = FromText(
      u"<u><a><format_ref ref='short'/></a><b><format name='x'><value>b</value></format></b>"
      u"<d/><e><format_ref ref='none'/></e></u>");
  const auto of = [&](const char16_t* user) {
    return LE::CandidateFormatter::Of(Find(users.Get(), user).Get(), definition.Get());
  };
  EXPECT_EQ(of(u"u/a")->name(), u"Short");
  EXPECT_TRUE(of(u"u/b"));
  EXPECT_FALSE(of(u"u/d"));
  EXPECT_THROW(of(u"u/e"), StatusError);
}

TEST(Configuration, HasReverseMethods) {
  StandInMethod::Register(kEcho, &Echo);
  const auto definition = MakeDefinition(
      String(kEchoPlugin) +
      u"<properties><prop name='WriteScore'>true</prop></properties>"
      u"<reverse_geocoding><reverse_geocoding_method name='Address'>"
      u"<method ref='echo'><init_properties><prop name='From'>Start</prop></init_properties>"
      u"</method><outputs><output component='Score' type='float' selector='WriteScore'/>"
      u"<output component='Rank' type='float' selector='WriteRank'/></outputs>"
      u"</reverse_geocoding_method><reverse_geocoding_method name='Place' "
      u"use_spatial_search='false'/></reverse_geocoding>");
  bool spatial = false;
  ComPtr<IPluginMethod> method;
  ASSERT_EQ(definition->GetReverseGeocodingMethod(u"ADDRESS", &spatial, method.Out()), S_OK);
  EXPECT_TRUE(spatial);
  EXPECT_EQ(Ask(method.Get(), u"From"), u"Start");
  EXPECT_EQ(definition->GetReverseGeocodingMethod(u"Place", &spatial, method.Out()), S_OK);
  EXPECT_FALSE(spatial || method);
  EXPECT_EQ(definition->GetReverseGeocodingMethod(u"", &spatial, method.Out()), S_OK);
  EXPECT_TRUE(spatial && !method);
  EXPECT_EQ(definition->GetReverseGeocodingMethod(u"Other", &spatial, method.Out()), E_FAIL);

  const auto& outputs = definition->FindReverseMethod(u"address")->outputs.outputs();
  EXPECT_TRUE(outputs[0].enabled);
  EXPECT_FALSE(outputs[1].enabled);
  ASSERT_EQ(definition->settings().definition.SetProperty(u"WriteRank", Variant(true)), S_OK);
  ASSERT_EQ(definition->Prepare(), S_OK);
  EXPECT_TRUE(outputs[1].enabled);
}

}  // namespace

}  // namespace Vrel
