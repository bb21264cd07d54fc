/*
 * Checks the scores that a parse gives to records. ScorerHost parses a text by a small grammar,
 * scores the first parse against a list of fields and can hand the scorer to a callback while that
 * parse is current. Small test classes supply the data: a field that counts its reads, a record
 * with a key, and a batch that gives keys and numbers for many records. The tests go from weights
 * and the comparison of words to what spares work: values compared once, and upper limits found
 * before a record is read.
 */
#include "engine/parser/parse_scorer.h"

#include <gmock/gmock.h>

#include "engine/definition/character_equivalency_table.h"
#include "engine/parser/parse_loop.h"
#include "engine/parser/test_grammar.h"
#include "index/search/search_strategies.h"
#include "interfaces/engine/plugins/plugin_method.h"

namespace Vrel {

namespace {

// A field of a record: its text, and how well other texts fit it when equal ones are not all.
class TestField final : public ComObject<IVirtualField> {
 public:
  TestField(String text, std::map<String, double> scores)
      : text_(std::move(text)), scores_(std::move(scores)) {}
  HRESULT GetName(BSTR*) override { return E_NOTIMPL; }
  // Counts the reads, by which a test can tell whether the scorer compared the text or used an
  // earlier result. The pointer is valid as long as the field lives.
  HRESULT GetText(const char16_t** out) override { return ++reads, *out = text_.c_str(), S_OK; }
  HRESULT GetAlias(BSTR*) override { return E_NOTIMPL; }
  HRESULT GetScore(const char16_t* input, const VARIANT&, double* out) override {
    // S_FALSE leaves the decision to the comparison of the texts. Otherwise an input that is
    // missing from the map scores 0, as operator[] adds it with that value.
    if (scores_.empty()) return S_FALSE;
    *out = scores_[input];
    return S_OK;
  }
  HRESULT GetReverseValue(IPrimitiveShape*, IPrimitiveShape**, VARIANT*) override {
    return E_NOTIMPL;
  }
  HRESULT GetScoring(FieldScoring* out) override { return *out = scoring, S_OK; }
  HRESULT Reset() override { return S_OK; }
  HRESULT Clone(IVirtualField**) override { return E_NOTIMPL; }

  int reads = 0;
  FieldScoring scoring;

 private:
  const String text_;
  std::map<String, double> scores_;
};

// A record of which only the key of its field 7 is known.
class KeyedRecord final : public ComObject<IDatabaseRecord> {
 public:
  explicit KeyedRecord(uint32_t key) : key_(key) {}
  HRESULT GetRecordId(uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetFieldValue(uint32_t, const char16_t**) override { return E_NOTIMPL; }
  HRESULT GetShape(int32_t, IPrimitiveShape**) override { return E_NOTIMPL; }
  HRESULT GetFieldKeys(const uint32_t* fields, uint32_t count, uint32_t* out) override {
    for (uint32_t i = 0; i < count; ++i) out[i] = fields[i] == 7 ? key_ : kNotNumbered;
    return S_OK;
  }

 private:
  const uint32_t key_;
};

// Records of which only the key of their field 7 and the number in their field 8 are known.
class Houses final : public ComObject<IRecordBatch, INumberScoring> {
 public:
  HRESULT NextIds(uint32_t, std::vector<uint32_t>*) override { return E_NOTIMPL; }
  HRESULT GetRecord(uint32_t, IDatabaseRecord**) override { return E_NOTIMPL; }
  HRESULT SummarizeShapes(std::span<const uint32_t>, std::vector<ShapeSummary>*,
                          const BoxFilter&) override {
    return E_NOTIMPL;
  }
  HRESULT GetKeys(std::span<const uint32_t> ids, uint32_t field, uint32_t* out) override {
    // An id holds both values: 305 is a record with the name key 3 and the number 5.
    for (const uint32_t id : ids) *out++ = field == 7 ? id / 100 : IDatabaseRecord::kNotNumbered;
    return S_OK;
  }
  HRESULT GetNumbers(std::span<const uint32_t> ids, uint32_t field, int32_t* out) override {
    for (const uint32_t id : ids) *out++ = static_cast<int32_t>(id % 100);
    return field == 8 ? S_OK : E_FAIL;
  }
  // Tenths.
  HRESULT ScoreNumbers(const char16_t*, const int32_t* from, const int32_t*, size_t count,
                       double* out) override {
    for (size_t i = 0; i < count; ++i) out[i] = from[i] / 10.0;
    return S_OK;
  }
};

// The score of records against the first parse of a text. Fields are the defs F0, F1 ….
class ScorerHost final : public ParseHost, public ParseScorer::Context {
 public:
  ScorerHost(std::u16string_view definitions, std::u16string_view text) : text_(text) {
    grammar_ = ReadGrammar(definitions);
    for (int32_t i = 0; i < 4; ++i) {
      const uint32_t symbol = grammar_.Find(Format(u"F%d", i), Symbol::kDefinition);
      // Definitions that the grammar lacks are passed over. F1 gets the row field 1 and the
      // dictionary field 11.
      if (symbol == kNoIndex) continue;
      grammar_.symbols[symbol].row_field = i;
      grammar_.symbols[symbol].dictionary_field = 10 + i;
    }
  }

  double Score(const std::vector<std::pair<String, std::map<String, double>>>& record,
               std::u16string_view search = u"a") {
    std::vector<ComPtr<IVirtualField>> fields;
    for (const auto& [text, scores] : record) {
      fields.push_back(MakeObject<TestField>(text, scores));
    }
    return Score(std::move(fields), search);
  }
  double Score(std::vector<ComPtr<IVirtualField>> fields, std::u16string_view search = u"a") {
    fields_ = std::move(fields);
    search_ = search;
    score_.reset();
    ParseLoop loop;
    loop.Begin(&grammar_, {text_}, this, {.spellings = spellings});
    loop.Run(grammar_.AddStart(grammar_.Find(u"Start", Symbol::kDefinition)));
    // Marks a text without a parse. It cannot be mistaken for a score in these tests, where the
    // lowest is -2.
    return score_.value_or(-99);
  }

  std::function<void(ParseScorer* scorer)> score_more;  // of the same parse
  std::vector<LetterSpellings*> spellings;
  ScoredTextList components;
  ParseScorer::Weights weights;

 private:
  bool OnParse(const ParseTree& tree) override {
    // Only the first parse is scored; the loop may go on, but later ones change nothing.
    if (score_) return true;
    ParseScorer scorer;
    scorer.Begin(tree, search_, true, spellings, this, nullptr);
    components.clear();
    score_ = scorer.ScoreRecord(nullptr, fields_, &components);
    // No component has the dictionary field 99, and 11 is that of F1.
    const uint32_t kFields[] = {99, 11};
    weights = scorer.WeighConditions(kFields);
    // The scorer lives only during this call, so more scoring of the same parse has to happen in
    // the callback.
    if (score_more) score_more(&scorer);
    return true;
  }
  bool GetResultText(uint32_t, String*) override { return false; }
  bool IsInputListed(int32_t) override { return true; }

  Grammar grammar_;
  const std::u16string_view text_;
  std::vector<ComPtr<IVirtualField>> fields_;
  std::u16string_view search_;
  std::optional<double> score_;
};

constexpr char16_t kWords[] =
    u"<def name='F0'><alt>`[a-z]+`</alt></def><def name='F1'><alt>`[a-z]+`</alt></def>"
    u"<def name='Plain'><alt>`[0-9]+`</alt></def>";

TEST(ParseScorerTest, WeighsWhatFits) {
  // A component that fits by f adds its share times 3f - 2: 1 for a full fit and -2 for none. With
  // equal weights the last case gives 0.5 × 1 + 0.5 × (3 × 0.5 - 2) = 0.25.
  const struct {
    const char16_t* start;
    double score;
  } kCases[] = {
      // 0.75 × 1 + 0.25 × (3 × 0.5 − 2)
      {u"<elt ref='F0' weight='3'/><elt ref='F1'/>", 0.625},
      // What has no field does not count, and neither does a component of weight 0.
      {u"<elt ref='F0'/><elt ref='Plain' weight='0'/><elt ref='F1' weight='0'/>", 1.0},
      {u"<elt ref='F0' weight='3'/><elt ref='Inner'/>", 0.625},
      {u"<elt ref='F0'/><elt ref='F1' search_context='b'/>", 1.0},  // of another search
      {u"<elt ref='F0'/><elt ref='F1' search_context='a'/>", 0.25},
  };
  for (const auto& each : kCases) {
    const bool has_number = String(each.start).find(u"Plain") != String::npos;
    const String definitions = u"<def name='Start'><alt>" + String(each.start) +
                               u"</alt></def><def name='Inner'><alt ref='F1'/></def>" + kWords;
    ScorerHost host(definitions, has_number ? u"main 5 st" : u"main st");
    EXPECT_DOUBLE_EQ(host.Score({{u"MAIN", {}}, {u"", {{u"st", 0.5}}}}), each.score)
        << ToUtf8(each.start);
  }
}

TEST(ParseScorerTest, ComparesWordsByTheirMeaning) {
  const char16_t* const kDefinitions =
      u"<def name='Start'><alt ref='F0'/></def>"
      u"<def name='F0' optimize='true' character_table='t'><alt>N</alt><alt>S</alt>"
      u"<alt ref='st'/><alt>Café</alt></def>"
      u"<def name='st' is_alias_list='true'><alt>St</alt><alt>Street</alt></def>";
  ComPtr<IXMLDOMDocument> document;
  Check(LoadXmlDocumentFromText(u"<t><entry type='group' from='é' to='e'/></t>", document.Out()));
  ComPtr<IXMLDOMNode> element;
  Check(GetFirstChildElement(document.Get(), element.Out()));
  auto table = MakeObject<LE::CharacterEquivalencyTable>();
  table->ReadXml(element.Get());
  ComPtr<ISearchStrategy> strategy;
  Check(CreateSoundexLikeStrategy(table.Get(), nullptr, strategy.Out()));
  LetterSpellings accents(strategy);

  // "street" and "ST" meet in the alias list, and "Cafe" and "CAFÉ" through the table, which
  // groups é with e. "elsewhere" is not in the dictionary and fits nothing. A lone component
  // without a fit scores 3 × 0 - 2 = -2.
  const struct {
    const char16_t* input;
    const char16_t* field;
    bool fits;
  } kCases[] = {
      {u"N", u"N", true},          {u"N", u"S", false},      {u"street", u"ST", true},
      {u"Cafe", u"CAFÉ", true},    {u"Café", u"Cafe", true}, {u"Cafe", u"Street", false},
      {u"N", u"elsewhere", false},
  };
  for (const auto& each : kCases) {
    ScorerHost host(kDefinitions, each.input);
    host.spellings = {nullptr, &accents};
    EXPECT_EQ(host.Score({{each.field, {}}}), each.fits ? 1.0 : -2.0)
        << ToUtf8(each.input) << " and " << ToUtf8(each.field);
  }
}

TEST(ParseScorerTest, ComparesEachValueOnce) {
  ScorerHost host(u"<def name='Start'><alt ref='F0'/></def>" + String(kWords), u"main");
  const auto field = MakeObject<TestField>(u"MAIN", std::map<String, double>());
  // Records with the same key in field 7 have the same text in this field, so a result can be kept
  // by that key.
  field->scoring.deciding = 7;
  const std::vector<ComPtr<IVirtualField>> fields{field};
  host.score_more = [&](ParseScorer* scorer) {
    // Keys that are 16 apart share a place for the kept result: 21 drives out 5, which is then
    // compared again, while 6 leaves it alone. A value that is not numbered has no key to keep a
    // result by and is read each time.
    const struct {
      uint32_t key;
      bool is_compared;
    } kRecords[] = {{5, true},
                    {5, false},
                    {6, true},
                    {5, false},
                    {5 + 16, true},
                    {5, true},  // they share a place
                    {0xFFFFFFFF, true},
                    {0xFFFFFFFF, false},  // an empty value
                    {IDatabaseRecord::kNotNumbered, true},
                    {IDatabaseRecord::kNotNumbered, true}};
    for (const auto& each : kRecords) {
      const int reads = field->reads;
      EXPECT_EQ(scorer->ScoreRecord(MakeObject<KeyedRecord>(each.key).Get(), fields, nullptr), 1);
      EXPECT_EQ(field->reads - reads, each.is_compared) << each.key;
    }
  };
  host.Score(fields);
}

TEST(ParseScorerTest, KnowsWhatRecordsCanScoreBeforeTheyAreRead) {
  // The name has a share of 0.5, and the number of 0.25 × 0.5.
  ScorerHost host(
      u"<def name='Start'><alt><elt ref='F0' weight='2'/><elt ref='Inner' weight='2'/></alt></def>"
      u"<def name='Inner'><alt><elt ref='F1' weight='1'/><elt ref='F2' weight='3'/></alt></def>"
      u"<def name='F2'><alt>`[a-z]+`</alt></def>" +
          String(kWords),
      u"main st east");
  const auto name = MakeObject<TestField>(u"MAINE", std::map<String, double>{{u"main", 0.8}});
  const auto number = MakeObject<TestField>(u"", std::map<String, double>{{u"st", 0.5}});
  const auto other = MakeObject<TestField>(u"EAST", std::map<String, double>());
  const auto houses = MakeObject<Houses>();
  name->scoring.deciding = 7;
  // For a bounded field the scorer can count on a full fit as the most it may get; without that it
  // can give no limit.
  name->scoring.is_bounded = other->scoring.is_bounded = true;
  number->scoring = {true, houses.Get(), 8, 8};
  const std::vector<ComPtr<IVirtualField>> fields{name, number, other};
  // The first three records have the name 3 and the last has 4; their numbers are 0, 5, 10 and 10.
  const uint32_t kIds[] = {300, 305, 310, 410};
  const auto below = [&](ParseScorer& scorer, double score) {
    std::vector<bool> all;
    for (size_t i = 0; i < 4; ++i) all.push_back(scorer.IsBelow(score, houses.Get(), kIds[i], i));
    return all;
  };
  using testing::ElementsAre;
  host.score_more = [&](ParseScorer* scorer) {
    // A component with share w and fit f loses 3w(1 - f) against a full fit. The number can thus
    // cost up to 0.375, and the limits of the four records are 0.625, 0.8125, 1 and 1.
    const double share = 3 * 0.125;
    scorer->FindLimits(houses.Get(), kIds, fields);
    // The last two records share the highest limit, and the first of them is given.
    EXPECT_EQ(scorer->FindHighestLimit(), 2);
    // A limit that equals the score is not below it.
    EXPECT_THAT(below(*scorer, 1 - share), ElementsAre(false, false, false, false));
    EXPECT_THAT(below(*scorer, 1 - share / 2), ElementsAre(true, false, false, false));
    EXPECT_THAT(below(*scorer, 1), ElementsAre(true, true, false, false));
    // Once the name was compared, all of that name are known to have less.
    scorer->ScoreRecord(MakeObject<KeyedRecord>(3).Get(), fields, nullptr);
    // "MAINE" fits "main" by 0.8, which costs 3 × 0.5 × 0.2 = 0.3. The record 310 falls from 1 to
    // 0.7, while 410 has another name and keeps 1.
    EXPECT_THAT(below(*scorer, 1), ElementsAre(true, true, true, false));
    EXPECT_THAT(below(*scorer, 1 - 3 * 0.5 * 0.2), ElementsAre(true, true, false, false));
    // The same for many at once, and then for good.
    scorer->RuleOut(1, houses.Get(), kIds);
    // The record 310 now counts as below even a score of 0, although its limit was 0.7.
    EXPECT_THAT(below(*scorer, 0), ElementsAre(false, false, true, false));
    // Where all have that name, their numbers tell it.
    const double limit = 1 - 3 * 0.5 * 0.2;
    EXPECT_NEAR(scorer->Share(7, MakeObject<KeyedRecord>(3).Get(), fields), limit, 1e-9);
    scorer->FindLimits(houses.Get(), kIds, fields);
    // With the result of the name shared, the limits are 0.325, 0.5125, 0.7 and 0.7, and 410 is
    // taken to have that name too. The new FindLimits also forgets that 310 was ruled out.
    EXPECT_THAT(below(*scorer, limit - share / 2), ElementsAre(true, false, false, false));
    EXPECT_THAT(below(*scorer, limit), ElementsAre(true, true, false, false));
    scorer->ShareNothing();
  };
  host.Score(fields);

  // A method that does not say so may answer 100.
  other->scoring.is_bounded = false;
  host.score_more = [&](ParseScorer* scorer) {
    scorer->FindLimits(houses.Get(), kIds, fields);
    EXPECT_THAT(below(*scorer, 99), ElementsAre(false, false, false, false));
  };
  host.Score(fields);
}

TEST(ParseScorerTest, SaysWhatConditionsWeigh) {
  ScorerHost host(u"<def name='Start'><alt><elt ref='F0' weight='3'/><elt ref='F1'/></alt></def>" +
                      String(kWords),
                  u"main st");
  host.Score({{u"main", {}}, {u"st", {}}});
  // The first condition belongs to no component.
  EXPECT_THAT(host.weights.conditions, testing::ElementsAre(0.0, 0.25));
  // F0 has three of the four parts of the weight and none of the two conditions, so its 0.75 is
  // the rest. The condition on field 11 gets the 0.25 of F1.
  EXPECT_EQ(host.weights.rest, 0.75);
  ASSERT_EQ(host.components.size(), 2);
  EXPECT_EQ(host.components[0].name, u"F0");
  // The list holds the share of the whole, not the weight of 3 from the grammar.
  EXPECT_EQ(host.components[0].weight, 0.75);
}

}  // namespace

}  // namespace Vrel
