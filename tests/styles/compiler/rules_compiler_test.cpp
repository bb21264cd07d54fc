/*
 * Compiles locator definitions in XML to the bytes of a rules file and reads these back through
 * RulesReader, whose text is compared with what is expected. One large definition covers the
 * records of the sections, and small ones cover the byte layout, the size limits and elements
 * without a name. The last test damages the large definition and demands that whatever still
 * compiles can be read to the end. Failures are compared as HRESULTs, which Guard makes of the
 * exceptions.
 */
#include "styles/compiler/rules_compiler.h"

#include <gmock/gmock.h>

#include "platform/xml/documents.h"
#include "styles/compiler/rules_reader.h"

namespace Vrel {

namespace {

std::string Compile(const std::string& xml) {
  // The document is a temporary that ends with this statement, so the compiler has to hold on to
  // what it needs of it until Compile() below.
  RulesCompiler compiler(FromText(ToWide(xml).c_str(), /*keep_blanks=*/true).Get());
  EXPECT_TRUE(compiler.HasLocator());
  return compiler.Compile();
}
// For definitions that are expected to fail: the bytes are dropped and only the status counts.
HRESULT Try(const std::string& xml) {
  return Guard([&] { Compile(xml); });
}
std::string Locator(const std::string& content) {
  return "<locators><locator>" + content + "</locator></locators>";
}
// The least that a definition needs.
const std::string kOutputs = "<outputs><output component='Score' type='float'/></outputs>";

// A definition with every kind of record.
const std::string kWhole = Locator(R"(
<properties><prop name="Old">1</prop><prop name="Old"> 2 </prop><prop name="MailPassword">x</prop>
 <prop_list name="Langs"><value>de</value><value> </value><value>fr</value></prop_list></properties>
<inputs><input name="City" length="60" required="TRUE" grammar_ref="Town"><caption>Ort</caption>
  <recognized_name> Town </recognized_name></input>
 <default_input name="Line" grammar_ref="Line"/></inputs>
<plugins><plugin name="spell"><builtin>CalculateScore</builtin></plugin></plugins>
<mapping_schemas><mapping_schema name="O'Brien" base="lines" geom_type="Polyline">
  <fields><field name="L1" store="false"/><field name="Town" grammar_ref="Town"/></fields>
  <conversions><conversion><mapping base_ref="Start"><field_value ref="L1"/></mapping></conversion></conversions>
  <index override_base_schema="true"><dictionary ref="town" type="Word" search="true" input_field_ref="City"
    separator_list=" ," search_mode=" onlyintegers"/><relationship><field_ref ref="Town"/><field_ref ref="Start"/></relationship></index>
  <virtualize_field base_ref="House"/>
 </mapping_schema>
 <mapping_schema name="lines">
  <fields><field name="Start"/><field name="Town"/><field name="House"/></fields>
  <index><dictionary ref="Start"/></index>
  <virtualize_field base_ref="House"><scoring_method ref="spell"/></virtualize_field>
  <outputs><output component="Shape" type="geometry" has_m="true" spatial_ref_string="WGS"/>
   <output ref="town" type="string" length="60" batch_mode="false" selector="Long"/>
   <output name="Label" type="string"><format><value>x</value></format></output>
   <output name="Both" alias="All" type="string" decimal_digits="2"><format_ref ref="one"/></output></outputs>
  <get_geometry_method ref="spell"><init_properties><prop name="a">b</prop></init_properties>
   <parameter><field_value ref="shape"/></parameter><parameter><component_value component="Pct" type="float" defaultValue="50"/></parameter>
   <parameter><value type="long">7</value></parameter><parameter/><parameter><field_value ref="Nothing"/></parameter></get_geometry_method>
  <ranking order="descending"><field_ref ref="Town"/><rank_mappings><mapping from="A" to="1"/></rank_mappings></ranking>
  <reverse_geocoding><reverse_geocoding_method name="Address"><method ref="other"/>
    <outputs><output component="Score" type="float"/></outputs></reverse_geocoding_method></reverse_geocoding>
 </mapping_schema></mapping_schemas>
<ref_data><data_source><mapping_schema ref="O'Brien"/><queries><query><fields>
  <field ref="l1">Streets.L1</field><field ref="House"/></fields></query></queries></data_source></ref_data>
<output_formats><format_definition name="one"><field_value ref="Town" pre_separator=", " record="1.2"/>
  <field_value ref="Nothing"/><input_value nulls="-"/></format_definition></output_formats>
<grammar><ordinals><suffices ref="3" list="rd"/></ordinals>
<spelling><character_equivalency_table name="default"><noise_chars list=" -" cost="0.5"/>
  <allowed_penalties list="0, 1,2"/><entry from="PH" to="F"/></character_equivalency_table></spelling>
<section><def name="Line" optimize="true" character_table="default"><alt ref="Town" weight="0.5" search_exact="true"/></def>
 <def name="Town" match_as="Line"><alias_list_ref ref="names"/>
  <alt selector="s" pre_separator="required" post_separator="none" fallback="true" fallback_score="90" version_selector="9">
   <elt ref="Line" weight="2" search_context="a" match_as="Town" stan_weight="0"> in </elt>, <elt ref="Nobody"/>
   <result tag="T" final="true"><search_value ref="a" original_values="true"/><format_ref ref="one"/></result></alt>
  <alt version_selector="10"><standardization_selector><field_value ref="Town"/><grammar><alt><elt ref="Line"/></alt></grammar></standardization_selector></alt></def>
 <alias_list name="names" character_table="default"><alias_def><alt>St</alt><alt ref="Line">x</alt><alt/></alias_def>
  <alias_list_ref ref="more"/></alias_list>
 <alias_list name="more" use_separators="false"><alias_def><alt>Mt</alt></alias_def></alias_list></section>
<section desc="State names"><def name="MA"><alt>MA</alt><alt>Mass </alt></def><alt name="ME">Maine</alt></section>
<section desc="Postal code formats"><alt convert_to="9">#####</alt><alt>####</alt></section>
<multiline_grammar><multiline_def name="Fields"><alt><field_ref ref="City"/></alt></multiline_def></multiline_grammar>
</grammar><style_type> Streets </style_type><style_priority>7</style_priority>)");

TEST(RulesCompiler, WritesEveryRecord) {
  // Places show how references were resolved. Definitions, inputs, formats, tables and alias lists
  // count from 1, and 0 stands for none: Line is d1, Town d2 and the multiline Fields d3. Stored
  // fields count from 0: Start is s0, Town s1 and House s2.
  const RulesReader rules(Compile(kWhole));
  // The schema O'Brien is merged with its base, lines: L1 is mapped to the base field Start and
  // gets no record of its own, and the overriding index leaves only the dictionary on Town. A
  // repeated property keeps its last value, so Old is 2, while MailPassword is not written at all.
  // A reference to the unknown field Nothing vanishes from a format but stays as an empty constant
  // among the parameters of a method, where the position counts. The list names takes in the
  // definitions of more, hence [Mt] in both.
  const std::pair<int, const char*> expected[] = {
      {1, "[Old [2], Langs [de, fr]]"},
      {2, "1 City 60 Ort d2 1 [Town]\n0 Line 0 '' d1 0 []\n"},
      {3,
       "geometry 2\n"
       "field Start 1 d0 -\n"  // queries read it as L1
       "field Town 0 d2 -\n"
       "field House 0 d0 -\n"
       "computed s2 -\n"
       "output 7 Shape Shape '' 0 0 1 1 Shape WGS 0 1\n"
       "output 0 Town Town Long 0 60 0 1 s1\n"
       "output 0 Label Label '' 0 0 1 1 f1\n"
       "output 0 Both All '' 2 0 1 1 f2\n"
       "shape (CalculateScore [a [b]] [shape, component Pct 4 50, constant 8 7, constant 0 '', "
       "constant 0 ''])\n"
       "dictionary s1 1 1 City  , 2\n"
       "relationship [s1, s0]\n"
       "ranking s1 0 1 [A 1]\n"
       "method Address 1 [output 4 Score Score '' 0 0 1 1 Score] '' []\n"},
      {4, "separators t1 [[St, d1, -], [Mt]]\n[[Mt]]\n"},
      {5,
       "multiline d3\n"
       "Line optimize t1\n"
       "  | d2 weight 0.5 :: exact\n"
       "Town as d1 a1\n"
       "  | selector s fallback below 90 result T final f2 search a 1 required/none\n"
       "    d1 context a weight 2 as d2 text in :: stan 0\n"
       "    ,\n"
       "  | :: version=10 when s1 d1\n"
       "Fields\n"
       "  |\n"
       "    i1\n"},
      {6, "['' '' [] constant 0 x]\n[,  '' [1, 2] s1, '' - [] piece]\n"},
      {7, "default [ - 0.5 100 0] [] [] [[0, 1, 2] 100] [PH F 0 0 100 0 1]\n"},
      {8, "3 MA [MA, Mass ]\n3 ME [Maine]\n"},
      {9, "1 9 #####\n1 - ####\n"},
      {10, "3 rd\n"},
      {11, "Streets"},
      {12, "7"},
  };
  // Section 13 has no entry of its own, as the reader decodes it together with 5: what follows
  // "::" in the expected text comes from there.
  for (const auto& [section, text] : expected) {
    EXPECT_EQ(rules.Section(section), text) << "section " << section;
  }
}

TEST(RulesCompiler, KeepsTheLayoutOfItsFile) {
  // The strings below are built with an explicit length because they contain zero bytes, at which
  // a plain literal would end.
  const std::string bytes =
      Compile(Locator("<inputs><default_input name='SingleLine'/></inputs>" + kOutputs));
  // The signature, version 1 in four bytes and the number of sections, 13, in two, lowest byte
  // first.
  EXPECT_EQ(bytes.substr(0, 10), std::string("QRXF\1\0\0\0\x0D\0", 10));
  // The entry of section 2 follows the 10 bytes above and one entry of 9 bytes. Its offset is 0x7F
  // = 127, which is 10 + 13 * 9, the first byte behind the header.
  EXPECT_EQ(bytes.substr(10 + 9, 9), std::string("\2\x7F\0\0\0\0\0\0\0", 9));
  // One input: count 1, a zero flag, the length 10 and the name. The nine zeros are length,
  // caption, definition and recognized names at two bytes each, and a one-byte number before the
  // last of them.
  EXPECT_EQ(bytes.substr(127, 24), std::string("\1\0\0\x0A\0SingleLine\0\0\0\0\0\0\0\0\0", 24));
  // Without schemas the outputs are the locator's own.
  const RulesReader rules(bytes);
  EXPECT_EQ(rules.Section(3), "geometry 1\noutput 4 Score Score '' 0 0 1 1 Score\nshape -\n");
  // Elements that the definition lacks leave their sections out instead of writing empty ones.
  EXPECT_FALSE(rules.Has(11) || rules.Has(12));
}

TEST(RulesCompiler, RefusesWhatTheFileCannotHold) {
  const auto repeat = [](const std::string& text, size_t times) {
    std::string all;
    for (size_t i = 0; i < times; ++i) all += text;
    return all;
  };
  const auto grammar = [](const std::string& content) {
    return Locator(kOutputs + "<grammar><section>" + content + "</section></grammar>");
  };
  // Counts take two bytes, so 65535 alternatives are the most that fit and one more must be
  // refused rather than wrapped to 0.
  EXPECT_EQ(S_OK, Try(grammar("<def name='a'>" + repeat("<alt/>", 65535) + "</def>")));
  EXPECT_EQ(kTooLargeForRules, Try(grammar("<def name='a'>" + repeat("<alt/>", 65536) + "</def>")));
  // The size of a text takes two bytes as well.
  EXPECT_EQ(kTooLargeForRules, Try(grammar("<def name='" + repeat("x", 65536) + "'/>")));
  // Lists in a circle, and a few that would hold 2^40 definitions.
  EXPECT_EQ(kTooLargeForRules,
            Try(grammar("<alias_list name='a'><alias_list_ref ref='a'/></alias_list>")));
  // Each further list takes in the one before it twice: list 1 has 2 definitions, list 2 has 4,
  // and list 16 would have 65536, already one too many for a two-byte count. The refusal has to
  // come while the lists are being expanded, since the full result would not fit into memory.
  std::string lists = "<alias_list name='0'><alias_def/></alias_list>";
  for (int i = 1; i <= 40; ++i) {
    const std::string before = "<alias_list_ref ref='" + std::to_string(i - 1) + "'/>";
    lists += "<alias_list name='" + std::to_string(i) + "'>" + before + before + "</alias_list>";
  }
  EXPECT_EQ(kTooLargeForRules, Try(grammar(lists)));
  // A missing alias list is an error, unlike the unknown definition Nobody in kWhole, whose
  // element is just left out.
  EXPECT_EQ(E_INVALIDARG,
            Try(grammar("<alias_list name='a'><alias_list_ref ref='b'/></alias_list>")));
  EXPECT_EQ(E_INVALIDARG, Try(Locator("")));  // no outputs anywhere
}

// Without a name an element is known by what stands in front of it.
TEST(RulesCompiler, FindsElementsWithoutANameByTheirPlace) {
  // The reference def has to lead to the nameless definition itself, d1. The name of the second
  // one is written with its blanks, yet the reference b without them finds it as d2.
  const RulesReader rules(Compile(Locator(
      kOutputs +
      "<grammar><section><def><alt ref='def'/></def><def name=' b '><alt ref='b'/><alt>x</alt>"
      "</def></section></grammar>")));
  // The first definition has 2 elements in front of it, and so has its alternative: ancestors do
  // not count.
  EXPECT_EQ(rules.Section(5), "multiline d0\n''\n  | d1\n b \n  | d2\n  |\n    x\n");
}

TEST(RulesCompiler, SurvivesDamagedDefinitions) {
  // Every 37th byte is replaced in turn by characters that open a tag, end an attribute, close an
  // element or merely change a name. The last kind mostly leaves valid XML, so it is the compiler
  // that meets references leading nowhere.
  for (size_t i = 0; i < kWhole.size(); i += 37) {
    for (const char byte : {'<', '"', '/', 'x'}) {
      std::string changed = kWhole;
      changed[i] = byte;
      const Document document = FromText(ToWide(changed).c_str(), true);
      if (!document) continue;
      std::string bytes;
      const HRESULT hr = Guard([&] {
        RulesCompiler compiler(document.Get());
        if (compiler.HasLocator()) bytes = compiler.Compile();
      });
      // A refusal is a valid outcome, and no bytes means that the damaged document has no locator
      // left.
      if (Failed(hr) || bytes.empty()) continue;
      // What was written must be consistent: the reader throws if the header is wrong or a section
      // does not end where the next one begins.
      const RulesReader rules(bytes);
      for (int section = 1; section <= 13; ++section) {
        if (!rules.Has(section)) continue;
        EXPECT_NO_THROW(rules.Section(section)) << i << byte;
      }
    }
  }
}

}  // namespace

}  // namespace Vrel
