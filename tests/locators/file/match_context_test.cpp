/*
 * Checks how a MatchContext turns requests into parser calls, and parser candidates into answers,
 * without a real index. The fixture builds a small locator definition as XML and opens a context
 * on a scripted parser, which plays back a list of candidates and writes down its calls as text. A
 * test sets the parser's list or result codes, sends a property set through the context, then
 * compares the answer and the call texts. The parser belongs to the fixture and outlives a
 * reopened context, so its script stays in force until the test changes it. One test further down
 * needs no fixture and ranks languages directly.
 */
#include "locators/file/match_context.h"

#include <gmock/gmock.h>

#include "definitions.h"
#include "index/structures/proximity/geohash.h"
#include "locators/file/language_ranking.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/fields.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// A missing answer and a missing property both give "-", so a test can check for absence with the
// same comparison that it uses for values.
String TextOf(const ComPtr<IPropertySet>& answer, const char16_t* name) {
  Variant value;
  return answer && answer->GetProperty(name, value.Out()) == S_OK ? ToText(value) : u"-";
}

// Notes what it is asked, and hands out the candidates that the test gives it.
class NotingParser final : public ComObject<IParserQuery, IQuery> {
 public:
  struct Found {
    // Scores run up to 1 here, while an answer shows them in percent: 0.5 is read back as "50".
    // The defaults describe a perfect street address at the origin, so a test names just what
    // differs.
    double score = 1;
    const char16_t* type = u"StreetAddress";
    double x = 0, y = 0;
    const char16_t* language = u"";
    double rank = 0;
  };
  std::vector<Found> found;
  // Geocode of the fixture empties this before it asks. A test that calls the context directly
  // finds its calls added to the earlier ones unless it clears them itself.
  StringArray calls;
  HRESULT parsed = S_OK, end = S_FALSE;  // of a parse, and behind the last candidate
  ComPtr<ISpatialReference> reference;   // of the candidates
  bool has_timed_out = false;
  // The last search area received. A null box or point leaves the older numbers standing, so these
  // values mean something only after a request that sets them.
  double distance = 0;
  double location[2] = {}, extent[4] = {};

  NotingParser() {
    for (const char16_t* name : {u"Score", u"Addr_type"}) outputs_.AddComponent(name, 20);
    outputs_.BindOutputs(nullptr, {});
  }

  HRESULT ParseText(const char16_t* text, VARIANT_BOOL best_only, VARIANT_BOOL exact) override {
    return Start(Format(u"text %s", text), best_only, exact);
  }
  // A field that the request lacks is written as nothing: a Street without a City becomes "fields
  // 7 Elm|".
  HRESULT ParseRecord(IPropertySet* address, VARIANT_BOOL best_only, VARIANT_BOOL exact) override {
    String street, city;
    GetPropertyAsString(address, u"Street", &street);
    GetPropertyAsString(address, u"City", &city);
    return Start(Format(u"fields %s|%s", street, city), best_only, exact);
  }
  HRESULT CandidateFromRecord(IDatabaseRecord* record) override {
    uint32_t number = 0;
    record->GetRecordId(&number);
    return Start(Format(u"record %u", number), 0, 0);
  }
  HRESULT ReverseGeocode(const char16_t* method, const double* point, double search,
                         double tolerance) override {
    return Start(Format(u"%s %g %g %.9g %.9g", method, point[0], point[1], search, tolerance), 0,
                 0);
  }
  HRESULT SetSearchArea(IEnvelope* box, IPoint* point, double radius) override {
    distance = radius;
    if (point) point->GetXY(&location[0], &location[1]);
    if (box) box->GetBounds(&extent[0], &extent[1], &extent[2], &extent[3]);
    return S_OK;
  }
  // The pointer leads into this object, so it is good only as long as the parser lives.
  HRESULT GetVirtualRecord(LE::VirtualRecordBase** out) override {
    *out = &outputs_;
    return S_OK;
  }
  // The position counts from one, and zero means before the first candidate. With one candidate
  // the first call makes it 1 and succeeds, the second makes it 2 and returns the end code, which
  // a test may replace with a failure.
  HRESULT NextRecord() override { return ++next_ <= found.size() ? S_OK : end; }
  HRESULT GetValue(int32_t field, VARIANT* out) override {
    // Any field but the candidate is answered with the time-out flag, so the context can ask for
    // it without a candidate at hand.
    if (field != kCandidate) return Variant(has_timed_out).CopyTo(out);
    // Needs a NextRecord that has just succeeded: at position zero, or behind the end, the index
    // would lie outside the list.
    const Found& item = found[next_ - 1];
    auto candidate = MakeObject<Candidate>();
    candidate->score = item.score;
    candidate->rank = item.rank;
    candidate->SetAuxText(item.language);
    candidate->values = NewPropertySet();
    candidate->values->SetProperty(u"Addr_type", Variant(item.type));
    // The coordinates are taken as they are in the locator's own reference: degrees after a plain
    // Open, metres after one with EPSG:3857.
    const ComPtr<IPoint> point = MakePoint(item.x, item.y, reference.Get());
    candidate->geometry = point;
    return Variant(static_cast<ICandidate*>(candidate.Get())).CopyTo(out);
  }

  // The members from here to the private part play no role in the script. They refuse with
  // E_NOTIMPL, except DefineSymbol, which accepts a symbol and drops it.
  HRESULT CreateInputFields(IFields**) override { return E_NOTIMPL; }
  HRESULT CreateDefaultInputField(IField**) override { return E_NOTIMPL; }
  HRESULT CreateRecognizedNames(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT DefineSymbol(const char16_t*, const char16_t*, const char16_t*) override { return S_OK; }
  HRESULT Clone(IParserQuery**) override { return E_NOTIMPL; }
  HRESULT BuildSuggestionData(VARIANT_BOOL, VARIANT_BOOL, const char16_t*, const char16_t*,
                              const char16_t*, VARIANT_BOOL, const LabelReceiver&) override {
    return E_NOTIMPL;
  }
  HRESULT BuildSuggestionLabels(VARIANT_BOOL, uint32_t, VARIANT_BOOL, IPropertySet**) override {
    return E_NOTIMPL;
  }
  HRESULT GenerateCandidates() override { return E_NOTIMPL; }
  HRESULT GetFieldCount(int32_t*) override { return E_NOTIMPL; }
  HRESULT GetFieldName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetFieldTypeName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT Execute(const char16_t*, IRealRecordsProgressor*) override { return E_NOTIMPL; }
  HRESULT GetCoordref(ICoordref**) override { return E_NOTIMPL; }
  HRESULT GetExtent(ShapeExtent*) override { return E_NOTIMPL; }
  HRESULT GetMemoryUsage(uint32_t*, uint32_t*, uint32_t*) override { return E_NOTIMPL; }
  HRESULT SetMemoryBudget(uint32_t) override { return E_NOTIMPL; }

 private:
  // Every kind of search ends up here. It rewinds the list, so a second parse for the same
  // request, say as one text after the fields, sees the same candidates again. The call is noted
  // even if the parse is set to fail.
  HRESULT Start(const String& call, VARIANT_BOOL best_only, VARIANT_BOOL exact) {
    calls.push_back(call + (best_only ? u" best" : u"") + (exact ? u" exact" : u""));
    next_ = 0;
    return parsed;
  }
  LE::OutputDefs outputs_;
  size_t next_ = 0;
};

// Lives as a plain member of the fixture, so the counting is a dummy: a Release that deleted at
// zero would free memory that the fixture owns.
class Categories final : public CategorySupportMixin {
 public:
  HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
};

class MatchContextTest : public testing::Test {
 protected:
  void SetUp() override { Open(u""); }

  // Replaces the context with one on a new definition. The given text is put in front of the
  // reverse geocoding part, so it has to consist of whole XML elements. Parser, categories and
  // aliases are the fixture's and are used again.
  void Open(std::u16string_view definition, const char16_t* reference = kWgs84Text) {
    auto opened = std::make_shared<OpenedLocator>();
    opened->definition = MakeDefinition(
        String(definition) +
        u"<reverse_geocoding><reverse_geocoding_method name=\"Address\"><outputs>"
        u"<output component=\"Score\" type=\"float\"/><output component=\"Rank\" type=\"float\"/>"
        u"</outputs></reverse_geocoding_method></reverse_geocoding>");
    EXPECT_EQ(S_OK, categories_.LoadCategories(opened->definition.Get()));
    opened->categories = &categories_;
    opened->aliases = &aliases_;
    opened->name = u"Streets";
    opened->build = u"2";
    opened->line_name = u"Line";
    opened->line_alias = u"Whole address";
    opened->input_names = {u"Street", u"City"};
    opened->reads_fields = reads_fields_;
    EXPECT_EQ(S_OK, MakeSpatialReference(reference, opened->reference.Out()));
    // The candidates have to be in the reference of the locator just opened, or the distances
    // between them would be measured in the wrong unit.
    parser_->reference = opened->reference;
    opened->wgs84 = CreateWgs84SpatialReference();
    context_ = std::make_unique<MatchContext>(opened, parser_);
  }

  // Forgets the earlier calls first, so that afterwards the list holds those of this request
  // alone.
  ComPtr<IPropertySet> Geocode(const ComPtr<IPropertySet>& request, HRESULT expected = S_OK) {
    ComPtr<IPropertySet> answer;
    parser_->calls.clear();
    EXPECT_EQ(expected, context_->GeocodeAddress(request.Get(), answer.Out()));
    return answer;
  }
  // Expects S_OK as well: an address that is not found is a status "U" and not a failed call.
  String StatusOf(const ComPtr<IPropertySet>& request) {
    return TextOf(Geocode(request), u"Status");
  }

  static ComPtr<IPropertySet> Request(
      std::initializer_list<std::pair<const char16_t*, Variant>> values) {
    ComPtr<IPropertySet> request = NewPropertySet();
    for (const auto& [name, value] : values) request->SetProperty(name, value);
    return request;
  }

  // Read by Open only, so a change takes effect with the next Open.
  bool reads_fields_ = true;
  Categories categories_;
  LE::PlaceNameAliasSupport aliases_;
  ComPtr<NotingParser> parser_ = MakeObject<NotingParser>();
  // Declared last and therefore destroyed first, while the categories, aliases and parser that it
  // was given still exist.
  std::unique_ptr<MatchContext> context_;
};

TEST_F(MatchContextTest, ARequestIsOneLineOrSeveralFields) {
  // The parser has no candidates here, so a search by fields is followed by one with the fields
  // joined by ", ". Blank fields do not count: a Street with a blank City is one line. Zero
  // characters inside a line become blanks and those at its end are dropped. A Line beside a City
  // is taken for the Street, and "Address,Place" makes even a lone Line a search by fields, but "
  // , " counts as no category.
  const struct {
    ComPtr<IPropertySet> request;
    const char16_t* parsed;
    const char16_t* parsed_again = u"";  // as one text, since the fields find nothing
  } cases[] = {
      {Request({{u"Line", u" 7 Elm "}}), u"text 7 Elm best"},
      {Request({{u"Whole address", u"7 Elm"}}), u"text 7 Elm best"},
      {Request({{u"Line", u" "}, {u"Whole address", u"7 Elm"}}), u"fields | best"},
      {Request({{u"Street", u"7 Elm"}}), u"text 7 Elm best"},
      {Request({{u"Street", u"7 Elm"}, {u"City", u" "}}), u"text 7 Elm best"},
      {Request({{u"Street", u"7 Elm"}, {u"City", u"Ulm"}}), u"fields 7 Elm|Ulm best",
       u"text 7 Elm, Ulm best"},
      {Request({{u"Line", u"7 Elm"}, {u"City", u"Ulm"}}), u"fields 7 Elm|Ulm best",
       u"text 7 Elm, Ulm best"},
      {Request({{u"Line", String(u"7 Elm\0Ulm\0", 10)}}), u"text 7 Elm Ulm best"},
      {Request({{u"Line", String(u"7 Elm\0\0", 7)}, {u"City", u"Ulm"}}), u"fields 7 Elm|Ulm best",
       u"text 7 Elm, Ulm best"},
      {Request({{u"Line", u"7 Elm"}, {u"category", u"Address,Place"}}), u"fields 7 Elm| best"},
      {Request({{u"Line", u"7 Elm"}, {u"category", u" , "}}), u"text 7 Elm best"},
  };
  for (const auto& each : cases) {
    // A Line beside a City is parsed as the Street. Were it filled into the request itself and not
    // into a copy, Street would be empty before and "7 Elm" after.
    String before;
    GetPropertyAsString(each.request.Get(), u"Street", &before);
    Geocode(each.request);
    StringArray calls = {each.parsed, each.parsed_again};
    // An empty second text stands for no second call. It must go, since the comparison also checks
    // the number of calls.
    std::erase(calls, String());
    EXPECT_THAT(parser_->calls, ElementsAreArray(calls));
    String after;
    GetPropertyAsString(each.request.Get(), u"Street", &after);
    EXPECT_EQ(before, after) << "the host's request is its own";
  }
}

TEST_F(MatchContextTest, ADefinitionWithoutAGrammarForFieldsReadsThemAsOneLine) {
  // Has to come before Open. Without the grammar there is a single parse, with the fields already
  // joined, even when a category is given.
  reads_fields_ = false;
  Open(u"");
  Geocode(Request({{u"Street", u" 7 Elm"}, {u"City", u"Ulm"}}));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm, Ulm best"));
  Geocode(Request({{u"Line", u"7 Elm"}, {u"City", u"Ulm"}}));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm, Ulm best"));
  Geocode(Request({{u"Line", u"7 Elm"}, {u"category", u"Address"}}));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best"));
}

TEST_F(MatchContextTest, TheStatusSaysHowManyAreGoodEnough) {
  const auto request = Request({{u"Line", u"7 Elm"}});
  // "M" is one good place, "T" several, "U" none. A score of 0.95 is good enough, while 0.5 and,
  // further down, 0.89 are not.
  parser_->found = {{0.95}};
  EXPECT_EQ(u"M", StatusOf(request));
  parser_->found = {{0.95}, {.score = 0.95, .x = 1}, {0.5}};
  EXPECT_EQ(u"T", StatusOf(request));
  // Two blocks may begin with one house.
  parser_->found = {{0.95}, {.score = 0.95, .x = 0.001}};
  // At the equator 0.001 degrees are about 111 metres, which still counts as the same place. The
  // candidate added next lies a whole degree away and makes it a tie.
  EXPECT_EQ(u"M", StatusOf(request));
  parser_->found.push_back({.score = 0.95, .x = 1});
  EXPECT_EQ(u"T", StatusOf(request));
  // Nobody knows what else there is when the time is up.
  parser_->has_timed_out = true;
  parser_->found = {{0.95}};
  EXPECT_EQ(u"T", StatusOf(request));
  // A perfect candidate stays a match even after a time-out, unlike the 0.95 just before.
  parser_->found = {{1}};
  EXPECT_EQ(u"M", StatusOf(request));
  parser_->has_timed_out = false;
  parser_->found = {{0.89}};
  EXPECT_EQ(u"U", StatusOf(request));

  // With this setting a tie is no match, and the answer loses the details of the candidates. A
  // single good candidate still matches, as the end of the test checks.
  Open(u"<properties><prop name=\"MatchIfScoresTie\">false</prop></properties>");
  parser_->found = {{0.95}, {.score = 0.95, .x = 1}};
  const auto answer = Geocode(request);
  int32_t count = 0;
  answer->Count(&count);
  EXPECT_EQ(2, count) << "only Shape and Status";
  EXPECT_EQ(u"U", TextOf(answer, u"Status"));
  parser_->found = {{0.95}};
  EXPECT_EQ(u"M", StatusOf(request));
}

TEST_F(MatchContextTest, OnlyFailuresThatHideAnAnswerAreFailures) {
  const auto request = Request({{u"Line", u"7 Elm"}});
  constexpr HRESULT kUnreadable = static_cast<HRESULT>(0x8007001E);
  parser_->found = {{1}};
  for (const HRESULT hr : {kUnreadable, E_OUTOFMEMORY, E_ACCESSDENIED}) {
    parser_->parsed = hr;
    Geocode(request, hr);
    parser_->parsed = S_OK;
    // The parse succeeds and a perfect candidate comes first, yet the failure behind it must reach
    // the caller: the rest of the list might have changed the answer.
    parser_->end = hr;
    Geocode(request, hr);
    parser_->end = S_FALSE;
  }
  ComPtr<IArray> found;
  for (const uint32_t code : {0x80041000u, 0x80040204u}) {  // too long, an input is missing
    parser_->parsed = static_cast<HRESULT>(code);
    EXPECT_EQ(u"U", StatusOf(request));
    // The two ways in differ. Geocoding answers "U" with S_OK for both codes, while the search for
    // candidates passes on the missing input as its result and turns only the overlong address
    // into an empty list.
    const HRESULT hr =
        context_->FindCandidates(request.Get(), MatchContext::kMinimumMatchScore, found.Out());
    EXPECT_EQ(code == 0x80041000u ? S_OK : static_cast<HRESULT>(code), hr);
    EXPECT_EQ(0, CountOf(found.Get()));
  }
  parser_->parsed = S_OK;
  EXPECT_EQ(u"U", StatusOf(Request({{u"Line", u"7 Elm"}, {u"location", u"no point"}})));
  // A null value counts as an absent one, so the perfect candidate is found as usual. The text "no
  // point" above is a value of the wrong kind, and gives "U".
  for (const char16_t* unknown : {u"location", u"searchExtent", u"category"}) {
    EXPECT_EQ(u"M", StatusOf(Request({{u"Line", u"7 Elm"}, {unknown, Variant::Null()}})));
  }
}

// Such a request looks like an address that nobody knows. A table may have the mistake in all its rows.
TEST_F(MatchContextTest, TheLogTellsOfMistakesButNotInEachRow) {
  Open(u"<categories><category name=\"Address\"/></categories>");
  const auto logger = MakeObject<RecordingLogger>();
  ASSERT_EQ(S_OK, PushLocatorLogger(logger.Get()));
  // Sends the same faulty request a hundred times and allows ten messages at most. Geocode also
  // expects S_OK each time, so the mistake shows in the log and not in the result. The last
  // message is returned, or an empty text if there was none.
  const auto told = [&](const ComPtr<IPropertySet>& request) {
    for (int i = 0; i < 100; ++i) Geocode(request);
    const auto messages = logger->Take();
    EXPECT_LE(messages.size(), 10);
    return messages.empty() ? String() : messages.back().text;
  };
  EXPECT_EQ(
      u"A request has no address: the fields of the locator Streets are Street, City, Line, "
      u"Whole address.\n",
      told(Request({{u"Adress", u"7 Elm"}})));
  EXPECT_EQ(
      u"A request is answered as if nobody knew its address: What the request has as "
      u"\"location\" is no such geometry.\n",
      told(Request({{u"Line", u"7 Elm"}, {u"location", u"here"}})));
  EXPECT_EQ(u"A request asks for a category that the locator does not have: Sea\n",
            told(Request({{u"Line", u"7 Elm"}, {u"category", u"Sea"}})));
  EXPECT_EQ(u"", told(Request({{u"magicKey", u"a suggestion"}}))) << "it needs no address";
  parser_->parsed = static_cast<HRESULT>(0x80041000);
  EXPECT_EQ(u"A request has a longer address than the fields of the locator take.\n",
            told(Request({{u"Line", u"7 Elm"}})));
  // Undoes the push above. The checks in between are EXPECT and not ASSERT, so a failed one does
  // not leave the logger in place for later tests.
  PopLocatorLogger();
}

// As one text they score a little less, here for the same answer.
TEST_F(MatchContextTest, FieldsKeepTheBetterOfTwoLists) {
  // Half a score is too little to stop at the fields, so both searches run. The result has to show
  // the 50 of the fields and not the reduced score of the joined text.
  parser_->found = {{0.5}};
  ComPtr<IArray> found;
  ComPtr<IUnknown> first;
  ASSERT_EQ(S_OK,
            context_->FindCandidates(Request({{u"Street", u"7 Elm"}, {u"City", u"Ulm"}}).Get(),
                                     MatchContext::kMinimumCandidateScore, found.Out()));
  EXPECT_THAT(parser_->calls, ElementsAre(u"fields 7 Elm|Ulm", u"text 7 Elm, Ulm"));
  ASSERT_EQ(S_OK, found->Element(0, first.Out()));
  EXPECT_EQ(u"50", TextOf(first.As<IPropertySet>(), u"Score"));
}

TEST_F(MatchContextTest, MisspellingsWaitForAPerfectCandidate) {
  Open(u"<properties><prop name=\"ExactPresearch\">true</prop></properties>");
  const auto request = Request({{u"Line", u"7 Elm"}});
  // A score of 1 ends the search after the exact pass. With 0.995 the status would be "M" anyway,
  // but a second pass without "exact" still runs, since a misspelling might hide something better.
  parser_->found = {{1}};
  Geocode(request);
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best exact"));
  parser_->found = {{0.995}};
  EXPECT_EQ(u"M", StatusOf(request));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best exact", u"text 7 Elm best"));
}

TEST_F(MatchContextTest, CategoriesChooseAmongAddressesAndCrossings) {
  const auto request = [](const char16_t* category) {
    return Request({{u"Line", u"7 Elm"}, {u"category", category}});
  };
  const auto types = [&](const char16_t* category) {
    ComPtr<IArray> found;
    EXPECT_EQ(S_OK, context_->FindCandidates(request(category).Get(),
                                             MatchContext::kMinimumCandidateScore, found.Out()));
    String joined;
    for (const auto& item : ElementsOf<IPropertySet>(found.Get())) {
      // Seven letters are enough to tell the types apart: "StreetA" is an address and "streeti" a
      // crossing. The crossing is spelled in small letters to show that case does not matter.
      joined += TextOf(item, u"Addr_type").substr(0, 7) + u" ";
    }
    return joined;
  };
  parser_->found = {{1, u"StreetAddress"}, {1, u"streetint"}};
  EXPECT_EQ(u"StreetA ", types(u"Place")) << "a locator without categories finds all but crossings";
  Open(
      u"<categories><category name=\"Address\"/><category name=\"Intersection\"/>"
      u"<category name=\"MGRS\"/></categories>");
  EXPECT_EQ(u"StreetA streeti ", types(u"address,intersection"));
  EXPECT_EQ(u"streeti ", types(u"Intersection"));
  EXPECT_EQ(u"StreetA streeti ", types(u" ,")) << "forms on the web send an empty one";
  // The search for candidates does not go through Geocode, so the calls are cleared by hand. A
  // category that the locator lacks then has to be answered without asking the parser at all.
  parser_->calls.clear();
  EXPECT_EQ(u"", types(u"Place"));
  EXPECT_TRUE(parser_->calls.empty());
  EXPECT_EQ(u"U", StatusOf(request(u"Place")));

  // Coordinates are read without a category.
  const auto place = request(u"MGRS");
  parser_->found = {{1, u"StreetInt"}};
  EXPECT_EQ(u"U", StatusOf(place));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best"));
  // The category is gone from the caller's own request after this search, so the same property set
  // sent again would ask without one.
  EXPECT_EQ(u"-", TextOf(place, u"category"));
}

// ---- Where to look -----------------------------------------------------------------------------

ComPtr<IUnknown> Place(double x, double y) {
  return MakePoint(x, y, CreateWgs84SpatialReference().Get());
}
// The y values go in as 2 and then 1, and reach the parser as a lower bound of 1 and an upper one
// of 2.
ComPtr<IUnknown> Box(double x_min, double x_max) {
  return MakeEnvelope(x_min, 2, x_max, 1, CreateWgs84SpatialReference().Get());
}

TEST_F(MatchContextTest, ThePlaceAndTheBoxOfARequestAreProjected) {
  // The distance is in metres and the locator in degrees: 1000 metres on a sphere of 6371
  // kilometres radius are 0.008993 degrees. Without a distance 50 kilometres apply, which are
  // 0.449661 degrees.
  const auto near = Request({{u"location", Variant(Place(10, 50))}, {u"distance", 1000}});
  Geocode(near);
  EXPECT_NEAR(0.008993, parser_->distance, 1e-6);
  near->RemoveProperty(u"distance");
  Geocode(near);
  EXPECT_NEAR(0.449661, parser_->distance, 1e-6);
  // A box wholly beyond 180 is moved back by a turn: 190 to 200 becomes -170 to -160. One that
  // straddles 180 stays as it is. Sides in the wrong order are swapped, and infinite ones are cut
  // to the whole range.
  const struct {
    double given[2], used[2];
  } boxes[] = {{{190, 200}, {-170, -160}},
               {{170, -170}, {-170, 170}},
               {{175, 185}, {175, 185}},
               {{-HUGE_VAL, HUGE_VAL}, {-180, 180}}};
  for (const auto& each : boxes) {
    Geocode(Request({{u"searchExtent", Variant(Box(each.given[0], each.given[1]))}}));
    EXPECT_THAT(parser_->extent, ElementsAre(each.used[0], 1, each.used[1], 2));
  }

  Open(u"", u"EPSG:3857");
  // The request has lost its distance above, so the default comes out here as plain metres. The
  // place is still given in degrees and is projected to the metres of the locator.
  Geocode(near);
  EXPECT_EQ(50000, parser_->distance);
  EXPECT_NEAR(1113194.908, parser_->location[0], 0.001);
  EXPECT_NEAR(6446275.841, parser_->location[1], 0.001);
}

TEST_F(MatchContextTest, TheKeyOfASuggestionLeadsToItsSource) {
  const auto request = [](const MagicKeyRecord& key) {
    return Request({{u"Line", u"7 Elm"}, {u"magicKey", Variant(MagicKey::Encode(key))}});
  };
  MagicKeyRecord key;
  key.source_name = u"Town";
  key.sub_source_name = u"STREETS";
  key.record_id = 42;
  Geocode(request(key));
  // The key names the record, so the text beside it is not parsed. An empty build is accepted, and
  // so is "2", the build of the opened locator. The sub-source matches the name "Streets"
  // regardless of case.
  EXPECT_THAT(parser_->calls, ElementsAre(u"record 42"));
  key.build = u"2";
  Geocode(request(key));
  EXPECT_THAT(parser_->calls, ElementsAre(u"record 42"));

  // In another index the number means another place: the text has to do, unless others are asked.
  const auto pass_over = [&] {
    Geocode(request(key));
    EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best"));
    const ComPtr<IPropertySet> of_composite = request(key);
    of_composite->SetProperty(kPickedAnswer, Variant(1));
    // A perfect candidate is on offer, so "U" can only mean that the parser was not asked. With
    // this property set, a foreign key does not fall back to the text.
    parser_->found = {{1}};
    EXPECT_EQ(u"U", StatusOf(of_composite));
    EXPECT_TRUE(parser_->calls.empty());
    parser_->found.clear();
  };
  key.build = u"1";
  pass_over();
  // The build is emptied so that the foreign sub-source alone makes the context pass over the
  // record.
  key.build.clear();
  key.sub_source_name = u"Towns";
  pass_over();

  // Its coordinates are degrees, whatever those of the locator are.
  Open(u"", u"EPSG:3857");
  // Without a record number the key still gives a place: the text is parsed, with the key's
  // coordinates as the search location.
  key.record_id = MagicKeyRecord::kNone;
  key.x = 10;
  key.y = 50;
  Geocode(request(key));
  EXPECT_THAT(parser_->calls, ElementsAre(u"text 7 Elm best"));
  EXPECT_NEAR(1113194.908, parser_->location[0], 0.001);

  // Of two candidates one lies in the cell.
  parser_->found = {{1, u"", 1113194.908, 6446275.841}, {1, u"", 0, 0}};
  EXPECT_EQ(u"T", StatusOf(request(key)));
  String cell;
  // Latitude comes first here, while the key holds x and y. A cell of five characters is 360 /
  // 8192 = 0.0439 degrees wide, about 4892 metres in this projection, which is why the box is
  // checked against 6000 below.
  ASSERT_TRUE(GeohashEncode({50, 10}, 5, &cell));
  key.location = MagicKeyLocation{.geohashes = {cell}};
  EXPECT_EQ(u"M", StatusOf(request(key)));
  // Elsewhere nothing is looked for: of many equal ones the parser gives the first few.
  EXPECT_LT(parser_->extent[0], 1113195);
  EXPECT_GT(parser_->extent[2], 1113194);
  EXPECT_LT(parser_->extent[2] - parser_->extent[0], 6000);
}

// ---- The address at a place --------------------------------------------------------------------

TEST_F(MatchContextTest, SettingsSayHowFarAnAddressMayBe) {
  const auto settings = [](const char16_t* distance, const char16_t* units,
                           const char16_t* offset) {
    return Format(
        u"<properties><prop name=\"SearchDistance\">%s</prop>"
        u"<prop name=\"SearchDistanceUnits\">%s</prop><prop name=\"SideOffset\">%s</prop>"
        u"</properties>",
        distance, units, offset);
  };
  // An offset of 20 adds 6.096012 to the search, 20 times the 0.3048006 metres of a foot, and
  // nothing to the tolerance. Fifty kilometres are cut to 15000 metres, and zero is raised to 2
  // metres, or 0.000017986 in degrees.
  const struct {
    const char16_t *distance, *units, *offset, *reference;
    double search, tolerance;
  } cases[] = {
      {u"100", u"Meters", u"20", u"EPSG:3857", 106.096012, 100},
      {u"50", u"Kilometers", u"0", u"EPSG:3857", 15000, 15000},
      {u"0", u"Meters", u"0", u"EPSG:3857", 2, 2},
      {u"0", u"Meters", u"0", kWgs84Text, 0.000017986, 0.000017986},
  };
  for (const auto& each : cases) {
    Open(settings(each.distance, each.units, each.offset), each.reference);
    const auto [search, tolerance] = context_->GetReverseDistances();
    // The allowed error is a share of the expected value, because these range from
    // hundred-thousandths of a degree to thousands of metres.
    EXPECT_NEAR(each.search, search, each.search * 1e-4);
    EXPECT_NEAR(each.tolerance, tolerance, each.tolerance * 1e-4);
  }
}

TEST(LanguageRankingTest, PrefersTheWantedLanguageThenWhatItsSpeakersCanRead) {
  // A higher rank is better and case is ignored. For "de" the order is "de", "xx", "en", "it",
  // with "ru" at 0. For "ja" the language "xx" gets 0 and "en" 1. For "eo" even "eo" itself gets
  // 0, just as if no language were wanted.
  const struct {
    const char16_t *wanted, *language;
    int rank;
  } cases[] = {{u"FR", u"fr", 5}, {u"de", u"XX", 4}, {u"de", u"en", 3}, {u"de", u"it", 2},
               {u"de", u"ru", 0}, {u"ja", u"en", 1}, {u"ja", u"xx", 0}, {u"ja", u"ja", 5},
               {u"", u"en", 1},   {u"", u"", 0},     {u"eo", u"eo", 0}, {u"eo", u"en", 1}};
  for (const auto& each : cases) {
    EXPECT_EQ(each.rank, LanguageRanking(each.wanted, u"xx", u"en").Rank(each.language))
        << ToUtf8(each.wanted) << " " << ToUtf8(each.language);
  }
}

TEST_F(MatchContextTest, TheBestAddressAtAPlaceIsThatOfItsLanguageAndRank) {
  const double place[] = {10, 50};
  const auto ask = [&](const char16_t* language) {
    ComPtr<IPropertySet> answer;
    EXPECT_EQ(S_OK, context_->ReverseGeocode(place, u"Address", language, answer.Out()));
    // The definition lists Score among the outputs of the method, yet the answer at a place must
    // not carry it.
    EXPECT_EQ(u"-", TextOf(answer, u"Score"));
    return TextOf(answer, u"Rank");
  };
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // The candidate without a usable rank stands first on purpose: comparisons with NaN are false,
  // so a simple search for the smallest would never leave it. Of the rest the lowest rank wins, 10
  // before 20, but a wanted language goes first, so "fr" gets 30.
  parser_->found = {{1, u"", 0, 0, u"en", nan},
                    {1, u"", 0, 0, u"en", 20},
                    {1, u"", 0, 0, u"en", 10},
                    {1, u"", 0, 0, u"fr", 30}};
  EXPECT_EQ(u"10", ask(u""));
  EXPECT_EQ(u"30", ask(u"fr"));
  ComPtr<IPropertySet> answer;
  // The definition has a method "Address" but no "Corner", and an unknown method is a failure. A
  // known one that finds no candidate has a result code of its own.
  EXPECT_EQ(E_FAIL, context_->ReverseGeocode(place, u"Corner", u"", answer.Out()));
  parser_->found.clear();
  EXPECT_EQ(kNothingNear, context_->ReverseGeocode(place, u"Address", u"", answer.Out()));
}

}  // namespace

}  // namespace Vrel
