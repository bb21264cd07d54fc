#include "engine/parser/stan_parser.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "definitions.h"
#include "log_lines.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/values/properties.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

constexpr char16_t kGrammar[] =
    u"<properties><prop name='Long'>false</prop></properties>"
    u"<inputs><default_input name='Line' grammar_ref='Word'/></inputs>"
    u"<grammar><section>"
    u"<def name='Word'><alt>`[^ ]+`</alt></def>"
    u"<def name='Words'><alt ref='Word'/><alt><elt ref='Word'/><elt ref='Words'/></alt></def>"
    u"<def name='Core'><alt ref='Words'/></def>"
    u"<def name='Dir' optimize='true'><alt ref='n'/><alt/></def>"
    u"<def name='n' is_alias_list='true'><alt>N</alt><alt>North</alt></def>"
    u"<def name='Type' optimize='true'><alt ref='st'/><alt/></def>"
    u"<def name='st' is_alias_list='true'><alt>St</alt><alt>Street</alt></def>"
    u"</section></grammar>";
constexpr char16_t kElement[] =
    u"<grammar><alt><elt ref='Dir' stan_weight='1' post_separator='required'/><elt ref='Core'/>"
    u"<elt ref='Type' stan_weight='5' pre_separator='required'/></alt></grammar>"
    u"<outputs><output component='Dir' type='string' length='60'/><output component='Core' "
    u"name='Name'"
    u" type='string' length='60'/><output component='Type' type='string' length='60'/></outputs>"
    u"<use_standard_values>true</use_standard_values>";

ComPtr<IXMLDOMNode> ReadElement(const String& content) {
  ComPtr<IXMLDOMDocument> document;
  Check(LoadXmlDocumentFromText((u"<build>" + content + u"</build>").c_str(), document.Out()));
  ComPtr<IXMLDOMNode> element;
  Check(GetFirstChildElement(document.Get(), element.Out()));
  return element;
}

StringArray TextsOf(IPropertySet* set) {
  PropertySetIterator all;
  StringArray texts;
  if (set) Check(all.Load(set));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    texts.push_back(all.Names()[i] + String(u"=") + ToText(all.Values()[i]));
  }
  return texts;
}

TEST(StanParserTest, CutsAnAddressIntoItsParts) {
  const auto definition = MakeDefinition(kGrammar);
  const auto parser = MakeStandardizer(definition.Get(), ReadElement(kElement).Get(), true);
  const struct {
    const char16_t* text;
    StringArray parts;
  } kCases[] = {
      {u"north main STREET", {u"Dir=N", u"Name=main", u"Type=St"}},
      {u" N Old Main St ", {u"Dir=N", u"Name=Old Main", u"Type=St"}},
      {u"N&nbsp;Elm%20St", {u"Dir=N", u"Name=Elm", u"Type=St"}},  // from a web page
      {u"Elm", {u"Dir=", u"Name=Elm", u"Type="}},
      {u"N St", {u"Dir=", u"Name=N", u"Type=St"}},  // a type is worth more than a direction
  };
  for (const auto& each : kCases) {
    ComPtr<IPropertySet> result, again;
    ASSERT_EQ(S_OK, parser->Standardize(each.text, result.Out())) << ToUtf8(each.text);
    EXPECT_EQ(TextsOf(result.Get()), each.parts);
    ASSERT_EQ(S_OK, parser->Standardize(each.text, again.Out()));
    EXPECT_EQ(result, again);  // parsed once
  }
  ComPtr<IPropertySet> result;
  EXPECT_EQ(S_FALSE, parser->Standardize(u"", result.Out()));
  EXPECT_FALSE(result);
}

TEST(StanParserTest, ShowsAuthorsWhatItDoes) {
  const auto log_of = [](const String& debug) {
    const auto definition = MakeDefinition(kGrammar + debug);
    const auto parser = MakeStandardizer(definition.Get(), ReadElement(kElement).Get(), true);
    const auto logger = MakeObject<RecordingLogger>();
    PushLocatorLogger(logger.Get());
    ComPtr<IPropertySet> result;
    EXPECT_EQ(S_OK, parser->Standardize(u"N Elm St", result.Out()));
    PopLocatorLogger();
    StringArray lines;
    for (const auto& message : logger->Take()) lines.push_back(message.text);
    return lines;
  };
  constexpr std::string_view kVariant = "===== Parse variant", kFailed = "xxxxxxxxx Failed Parse",
                             kSteps = " INPUT ADDRESS: N Elm St",
                             kResult = "===== Standardize properties";
  EXPECT_TRUE(log_of(u"<debug>false</debug>").empty());
  StringArray lines = log_of(u"<debug>true</debug>");
  EXPECT_EQ("", MissingLine(lines, {kVariant, kResult, "Dir: 'N'"}));
  EXPECT_EQ(kFailed, MissingLine(lines, {kFailed}));
  lines = log_of(u"<debug report_failed_parse='true'>true</debug>");
  EXPECT_EQ("", MissingLine(lines, {kFailed, kResult}));
  EXPECT_EQ("", MissingLine(lines, {kVariant, kResult}));
  // Variants stand among the steps.
  lines = log_of(u"<debug report_failed_parse='true' report_parse_steps='true'>true</debug>");
  EXPECT_EQ("", MissingLine(lines, {kSteps, "= SUCCESS ==", "--------", kResult}));
  EXPECT_EQ(kVariant, MissingLine(lines, {kVariant}));
  EXPECT_EQ(kFailed, MissingLine(lines, {kFailed}));
}

// Each letter can be read in two ways.
TEST(StanParserTest, StopsWhenTimeIsUp) {
  String grammar = kGrammar;
  ReplaceAll(&grammar, u"<properties>", u"<properties><prop name='SearchTimeout'>50</prop>");
  ReplaceAll(
      &grammar, u"<def name='Core'>",
      u"<def name='Maze'><alt><elt>x</elt><elt ref='Maze'/></alt>"
      u"<alt><elt>`x`</elt><elt ref='Maze'/></alt><alt/></def><def name='Core'><alt ref='Maze'/>");
  const auto definition = MakeDefinition(grammar);
  const auto parser = MakeStandardizer(definition.Get(), ReadElement(kElement).Get(), true);
  const auto start = std::chrono::steady_clock::now();
  ComPtr<IPropertySet> result;
  EXPECT_TRUE(Succeeded(parser->Standardize(String(60, u'x').c_str(), result.Out())));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
  ASSERT_EQ(S_OK, parser->Standardize(u"N Elm St", result.Out()));
  EXPECT_THAT(TextsOf(result.Get()), ElementsAre(u"Dir=N", u"Name=Elm", u"Type=St"));
}

// The time is what the parser works, so a build loses nothing of its texts when the machine is busy.
TEST(StanParserTest, DoesNotCountTheTimeOfOthers) {
  struct PausedParser : TextParser {
    PausedParser(IConfiguration* definition, IXMLDOMNode* element) {
      Open(definition, element, u"##paused");
    }
    int CountParses(std::chrono::milliseconds pause) {
      count = 0;
      pause_ = pause;
      EXPECT_TRUE(Parse(u"x x x x x x x x"));
      EXPECT_FALSE(has_run_out_of_time());
      return count;
    }
    bool OnParse(const ParseTree&) override {
      if (count++ == 0) std::this_thread::sleep_for(pause_);
      return false;
    }
    int count = 0;
    std::chrono::milliseconds pause_;
  };
  String grammar = kGrammar;
  ReplaceAll(&grammar, u"<properties>", u"<properties><prop name='SearchTimeout'>2000</prop>");
  ReplaceAll(&grammar, u"<def name='Core'>",
             u"<def name='Twice'><alt><elt ref='Word'/><elt ref='Twice'/></alt><alt><elt>`x`</elt>"
             u"<elt ref='Twice'/></alt><alt ref='Word'/></def><def name='Core'>");
  const auto definition = MakeDefinition(grammar);
  PausedParser parser(definition.Get(),
                      ReadElement(u"<grammar><alt ref='Twice'/></grammar>").Get());
  const int all = parser.CountParses({});
  EXPECT_GT(all, 100);
  EXPECT_EQ(all, parser.CountParses(std::chrono::milliseconds(2100)));
}

// A row with one text, which tests change.
struct LabelRow final : LE::ConversionRow {
  LabelRow() {
    auto value = std::make_unique<Label>();
    value->SetName(u"Label");
    label = value.get();
    AddOwned(std::move(value));
  }
  struct Label final : LE::Value {
    void Set(const char16_t* text) { value_ = Variant(text); }
    std::unique_ptr<Value> Clone() const override { return nullptr; }
  };
  Label* label;
};

StringArray StandardizeRow(const ComPtr<IStanParser>& parser, LabelRow* row, const char16_t* text) {
  row->label->Set(text);
  ComPtr<IPropertySet> result;
  EXPECT_EQ(S_OK, parser->StandardizeRow(result.Out())) << ToUtf8(text);
  return TextsOf(result.Get());
}

TEST(StanParserTest, StandardizesRecords) {
  const auto definition = MakeDefinition(kGrammar);
  LabelRow row;
  const auto parser =
      MakeStandardizer(definition.Get(),
                       ReadElement(u"<format><field_value ref='Label' nulls='none'/>"
                                   u"<value pre_separator=' '>St</value></format>" +
                                   String(kElement))
                           .Get(),
                       true);
  ASSERT_EQ(S_OK, parser->Bind(&row, definition.Get()));
  EXPECT_THAT(StandardizeRow(parser, &row, u"N Elm"),
              ElementsAre(u"Dir=N", u"Name=Elm", u"Type=St"));
  const auto empty = ElementsAre(u"Dir=", u"Name=", u"Type=");
  EXPECT_THAT(StandardizeRow(parser, &row, String(200, u'x').c_str()), empty);
  // "none" is no text, so "St" is left: a name.
  EXPECT_THAT(StandardizeRow(parser, &row, u"NONE"), ElementsAre(u"Dir=", u"Name=St", u"Type="));
}

// An alternative for some records only; what it was for one record does not count for the next.
TEST(StanParserTest, ChoosesAlternativesByRecord) {
  const auto definition = MakeDefinition(kGrammar);
  LabelRow row;
  String element = kElement;
  ReplaceAll(&element, u"<grammar>",
             u"<grammar><alt><standardization_selector><field_value ref='Label'/>"
             u"<grammar><alt><elt ref='Word'/></alt></grammar></standardization_selector>"
             u"<elt ref='Type' stan_weight='9'/></alt>");
  const auto parser = MakeStandardizer(
      definition.Get(), ReadElement(u"<format><field_value ref='Label'/></format>" + element).Get(),
      true);
  ASSERT_EQ(S_OK, parser->Bind(&row, definition.Get()));
  for (int round = 0; round < 2; ++round) {
    EXPECT_THAT(StandardizeRow(parser, &row, u"Street"),
                ElementsAre(u"Dir=", u"Name=", u"Type=St"));
    EXPECT_THAT(StandardizeRow(parser, &row, u"Elm Street"),
                ElementsAre(u"Dir=", u"Name=Elm", u"Type=St"));
  }
}

TEST(StanParserTest, ChoosesAnAlternativeWithoutTextByRecord) {
  String grammar = kGrammar, element = kElement;
  ReplaceAll(&grammar, u"</section>",
             u"<def name='Northern'><alt><standardization_selector><field_value ref='Label'/>"
             u"<grammar><alt><elt "
             u"ref='n'/></alt></grammar></standardization_selector></alt></def></section>");
  ReplaceAll(&element, u"<grammar>",
             u"<grammar><alt><elt ref='Northern'/><elt ref='Type' stan_weight='9'/></alt>");
  const auto definition = MakeDefinition(grammar.c_str());
  LabelRow row;
  const auto parser = MakeStandardizer(
      definition.Get(), ReadElement(u"<format><field_value ref='Label'/></format>" + element).Get(),
      true);
  ASSERT_EQ(S_OK, parser->Bind(&row, definition.Get()));
  EXPECT_THAT(StandardizeRow(parser, &row, u"Street"),
              ElementsAre(u"Dir=", u"Name=Street", u"Type="));
}

TEST(StanParserTest, JoinsThePartsOfSeveralParsers) {
  const auto definition = MakeDefinition(kGrammar);
  LabelRow row;
  const String format = u"<format><field_value ref='Label'/></format>";
  const auto parser = MakeStandardizer(
      definition.Get(),
      ReadElement(
          u"<multipart><part>" + format + kElement + u"</part><part>" + format +
          u"<grammar><alt><elt ref='Core'/></alt></grammar><outputs><output component='Core'"
          u" name='Name' type='string' length='60'/><output component='Core' name='All' "
          u"type='string' length='60'/>"
          u"</outputs></part></multipart>")
          .Get(),
      true);
  ASSERT_EQ(S_OK, parser->Bind(&row, definition.Get()));
  EXPECT_THAT(StandardizeRow(parser, &row, u"N Elm St"),
              ElementsAre(u"Dir=N", u"Name=Elm", u"Type=St", u"All=N Elm St"));
  ComPtr<IFields> fields;
  ASSERT_EQ(S_OK, parser->GetOutputFields(fields.Out()));
  int32_t count = 0;
  ASSERT_EQ(S_OK, fields->GetCount(&count));
  EXPECT_EQ(count, 5);
}

TEST(StanParserTest, RefusesWhatIsIncomplete) {
  const auto definition = MakeDefinition(kGrammar);
  for (const char16_t* bad : {u"<outputs/>", u"<grammar/>", u"<grammar/><grammar/><outputs/>"}) {
    EXPECT_THROW(MakeStandardizer(definition.Get(), ReadElement(bad).Get(), true), StatusError)
        << ToUtf8(bad);
  }
}

}  // namespace

}  // namespace Vrel
