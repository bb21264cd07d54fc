// What is scored, ranked, formatted and put out of a candidate.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "definitions.h"
#include "engine/definition/failures.h"
#include "engine/plugins/candidate.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

constexpr HRESULT kUnreadable = kIndexUnreadable;  // what a damaged index answers

// ---- Records and candidates --------------------------------------------------------------------

// A record of an index; its fields are those of kFields below.
class Record final : public ComObject<IDatabaseRecord> {
 public:
  explicit Record(StringArray texts) : texts_(std::move(texts)) {}
  HRESULT GetRecordId(uint32_t* out) override {
    *out = 7;
    return S_OK;
  }
  // The pointer lasts only until the next call for any field, so a caller has to copy the text
  // before it reads another. A field past the last text reads as empty, and with a bad status
  // nothing is written to out.
  HRESULT GetFieldValue(uint32_t field, const char16_t** out) override {
    if (status != S_OK) return status;
    buffer_ = field < texts_.size() ? texts_[field] : u"";  // one room for all fields
    *out = buffer_.c_str();
    return S_OK;
  }
  HRESULT GetShape(int32_t, IPrimitiveShape** out) override {
    *out = nullptr;
    return status;
  }
  // Tests set this to make values and shapes fail as they would in a damaged index; the record id
  // is still given.
  HRESULT status = S_OK;

 private:
  const StringArray texts_;
  String buffer_;
};

// The fields are Shape 0, Name 1, Town 2, From 3, To 4 and House 5, and the tests use these
// positions. The schema "made" takes them from "base" but replaces House with a computed field,
// which matches the input to the range between From and To. Name is scored by its spelling; Town
// has no method.
constexpr char16_t kFields[] =
    u"<mapping_schemas><mapping_schema name='base'><fields><field name='Shape'/>"
    u"<field name='Name' grammar_ref='street'><scoring_method ref='spell'><parameter><input_value/>"
    u"</parameter><parameter><field_value ref='name'/></parameter></scoring_method></field>"
    u"<field name='Town'/><field name='From'/><field name='To'/><field name='House'/></fields>"
    u"</mapping_schema><mapping_schema name='made' base='base'><virtualize_field base_ref='House'>"
    u"<scoring_method ref='range'><parameter><input_value/></parameter><parameter>"
    u"<field_value ref='From'/></parameter><parameter><field_value ref='To'/></parameter>"
    u"</scoring_method></virtualize_field></mapping_schema></mapping_schemas>"
    u"<data_source><mapping_schema ref='made'/><workspace_properties><factory_progid>"
    u"vrelTassvirn.FileWorkspaceFactory</factory_progid><path>none</path></workspace_properties>"
    u"<queries/></data_source><plugins><plugin name='spell'><builtin>CalculateScore</builtin>"
    u"</plugin><plugin name='range'><builtin>MatchHouseToRange</builtin></plugin></plugins>";

// The text in more follows the elements above, so it has to be whole elements, such as outputs or
// formats.
ComPtr<LE::Configuration> DefineCandidates(const String& more = {}) {
  return MakeDefinition(kFields + more);
}

// The texts go by position: Town is "Ulm" and the range runs from 10 to 20. There is none for
// House, which therefore reads as empty.
ComPtr<Record> Elm() { return MakeObject<Record>(StringArray{u"", u"Elm", u"Ulm", u"10", u"20"}); }

// One record serves as both the source and the computed row, so a test can take away or spoil
// either of them alone. The score 0.875 shows up below as 87.5, or as 88 without decimals.
ComPtr<Candidate> MakeCandidate(const ComPtr<Record>& record) {
  auto candidate = MakeObject<Candidate>();
  candidate->source_record = record;
  candidate->computed_row = record;
  candidate->values_bound = true;
  candidate->values = NewPropertySet();
  candidate->score = 0.875;
  return candidate;
}

// ---- Rows --------------------------------------------------------------------------------------

TEST(VirtualRow, ScoresRealAndComputedFields) {
  const auto definition = DefineCandidates();
  // Both rows come from one definition, but only the first is ever bound.
  ComPtr<IVirtualRow> row, copy;
  ASSERT_EQ(definition->CreateVirtualRow(row.Out()), S_OK);
  ASSERT_EQ(definition->CreateVirtualRow(copy.Out()), S_OK);
  uint32_t count = 0;
  EXPECT_EQ(row->GetFieldCount(&count), S_OK);
  // The computed House takes the place of the real one and adds no seventh field.
  EXPECT_EQ(count, 6u);
  const ComPtr<IPropertySet> values = NewPropertySet();
  ASSERT_EQ(row->Bind(Elm().Get(), values.Get()), S_OK);

  auto field = [&](IVirtualRow* of, uint32_t index) {
    ComPtr<IVirtualField> found;
    EXPECT_EQ(of->GetField(index, found.Out()), S_OK);
    return found;
  };
  // Gives the score, or the HRESULT with its sign turned. S_FALSE becomes -1, while a failure,
  // being negative, becomes a huge positive number that no check for a score can take for one.
  auto score = [&](uint32_t index, const char16_t* text) {
    double result = -1;
    const HRESULT hr = field(row.Get(), index)->GetScore(text, Variant(), &result);
    return hr == S_OK ? result : -hr;
  };
  EXPECT_EQ(score(1, u"ELM"), 1);
  EXPECT_LT(score(1, u"Elf"), 1);
  EXPECT_EQ(score(2, u"Ulm"), -S_FALSE);  // nothing scores it
  EXPECT_EQ(score(5, u"14"), 1);
  // Its own value decides the score of a name. A house is matched to a range, and the method tells
  // the candidate more.
  for (const auto& [index, deciding] : {std::pair(1u, 1u), {2, 2}, {5, FieldScoring::kNoField}}) {
    FieldScoring scoring;
    EXPECT_EQ(field(row.Get(), index)->GetScoring(&scoring), S_OK);
    // Town names itself although no method scores it; only House, which depends on two other
    // fields, names none.
    EXPECT_EQ(scoring.deciding, deciding);
  }
  const auto record = row.As<IDatabaseRecord>();
  const char16_t* text = nullptr;
  ASSERT_EQ(record->GetFieldValue(5, &text), S_OK);  // the method has told the candidate
  // The record has no text for House, so this is the number that was scored above. Reading it
  // before the score would not give it.
  EXPECT_EQ(String(text), u"14");
  // The row refuses a position past its fields, where the record alone would give an empty text.
  EXPECT_EQ(record->GetFieldValue(6, &text), HRESULT(0x80040585));

  BString name, symbol;
  EXPECT_EQ(field(row.Get(), 1)->GetName(name.Out()), S_OK);
  EXPECT_EQ(field(row.Get(), 1)->GetAlias(symbol.Out()), S_OK);
  // The alias of a field is its grammar_ref: "Name" and "street" together. House has none, and its
  // alias is a null string.
  EXPECT_EQ(name.Str() + symbol.Str(), u"Namestreet");
  EXPECT_EQ(field(row.Get(), 5)->GetAlias(symbol.Out()), S_OK);
  EXPECT_TRUE(symbol.IsNull());

  // The other row has a host and methods of its own.
  double unbound = 0;
  // Had the rows shared their methods, this one would see the range from 10 to 20 of the other and
  // give a score instead of refusing.
  EXPECT_EQ(field(copy.Get(), 5)->GetScore(u"14", Variant(), &unbound), E_UNEXPECTED);
  ASSERT_EQ(row->Bind(nullptr, nullptr), S_OK);
  // This is the same row seen through another interface, so taking its record away shows here too.
  EXPECT_EQ(record->GetFieldValue(1, &text), E_UNEXPECTED);
}

TEST(VirtualRow, NeverHidesAnUnreadableIndex) {
  const auto definition = DefineCandidates();
  ComPtr<IVirtualRow> row;
  ASSERT_EQ(definition->CreateVirtualRow(row.Out()), S_OK);
  const ComPtr<Record> broken = Elm();
  broken->status = kUnreadable;
  ASSERT_EQ(row->Bind(broken.Get(), nullptr), S_OK);
  ComPtr<IVirtualField> field;
  ASSERT_EQ(row->GetField(1, field.Out()), S_OK);
  double score = 0;
  // The code of the index has to arrive unchanged. A score of 0 would look like a poor match and
  // hide the damage.
  EXPECT_EQ(field->GetScore(u"Elm", Variant(), &score), kUnreadable);
  ComPtr<IPrimitiveShape> shape;
  EXPECT_EQ(row->GetShape(shape.Out()), kUnreadable);
}

// ---- Formats -----------------------------------------------------------------------------------

String FormatOf(const String& content, Candidate* candidate, bool trim = false) {
  const auto definition = DefineCandidates(u"<output_formats><format_definition name='x'>" +
                                           content + u"</format_definition></output_formats>");
  const LE::CandidateFormatter* shared = nullptr;
  EXPECT_EQ(definition->FindCandidateFormatter(u"x", &shared), S_OK);
  // The definition keeps the shared formatter and gives it out as const. Binding changes a
  // formatter, so that is done to a copy.
  LE::CandidateFormatter format(*shared);
  format.BindValues(definition.Get());
  String text;
  EXPECT_EQ(format.FormatCandidate(candidate, &text, trim), S_OK);
  return text;
}

TEST(CandidateFormatter, WritesSeparatorsBetweenWhatIsThere) {
  const ComPtr<Candidate> street = MakeCandidate(Elm());
  street->SetProperty(u"Blank", Variant(u" x "));
  // An array has no text, so a format passes over it as over a missing value.
  street->SetProperty(u"List", Variant::Array(SafeArrayCreateVector(VT_I4, 2)));
  const ComPtr<Candidate> crossing = MakeObject<Candidate>();
  // A crossing of two records: the first is the street, the second is an empty property set.
  crossing->AddRelated(street->Identity());
  crossing->AddRelated(NewPropertySet().Get());
  // A separator is written only if some text stands before it and its own part has text. In the
  // first case Unit is missing, so "; " is dropped before "Elm"; House is empty and takes its ", "
  // along; Town adds ", Ulm". In the second, nulls='ulm' makes "Ulm" count as nothing whatever its
  // case, and so "a" comes without the blank. An unknown element and an Int that is no number
  // write nothing, while defaultValue steps in for a missing one.
  const struct {
    const char16_t* content;
    const char16_t* text;
    // Trimming takes the blanks off " x " before the next part is added: "x-b" instead of " x -b".
    bool trim = false;
    // In a crossing, record counts from 1. Record 1 is the street and gives "Elm"; 0, 3 and 1.1
    // name no record, and even a fixed value for the empty second one isn't written.
    bool crossing = false;
  } kCases[] = {
      {u"<component_value component='Unit' pre_separator='#'/><field_value ref='Name' "
       u"pre_separator='; '/><field_value ref='House' pre_separator=', '/>"
       u"<field_value ref='Town' pre_separator=', '/>",
       u"Elm, Ulm"},
      {u"<field_value ref='Town' nulls='ulm'/><value pre_separator=' '>a</value>", u"a"},
      {u"<component_value component='Blank'/><value pre_separator='-'>b</value>", u" x -b"},
      {u"<component_value component='Blank'/><value pre_separator='-'>b</value>", u"x-b", true},
      {u"<nothing/><value type='Int'>many</value><value>a</value>", u"a"},
      {u"<component_value component='List'/><component_value component='Score' "
       u"pre_separator='-'/>",
       u"87.5"},
      {u"<component_value component='Unit' type='Int' defaultValue='3'/>", u"3"},
      {u"<field_value ref='Name' record='1'/><value record='3'>a</value><value record='0'>b</value>"
       u"<value record='2'>c</value><value record='1.1'>d</value>",
       u"Elm", false, true},
  };
  for (const auto& each : kCases) {
    EXPECT_EQ(
        ToUtf8(FormatOf(each.content, each.crossing ? crossing.Get() : street.Get(), each.trim)),
        ToUtf8(each.text))
        << ToUtf8(each.content);
  }
}

// ---- Outputs -----------------------------------------------------------------------------------

TEST(OutputDefs, RoundsHalvesAwayFromZero) {
  // 1.125 is exact in binary and so a true half: 112.5 hundredths become 113, and -112.5 become
  // -113. A value that has few digits already, as -71.2, has to come back unchanged.
  for (const auto& [value, rounded] : {std::pair(1.125, 1.13), std::pair(-1.125, -1.13),
                                       std::pair(-1.121, -1.12), std::pair(-71.2, -71.2)}) {
    EXPECT_DOUBLE_EQ(LE::RoundToDigits(value, 2), rounded);
  }
  Variant text(u"1.125");
  // A text is turned into the wanted type first and then rounded.
  LE::FormatOutputValue(2, VT_R8, &text);
  EXPECT_EQ(text, Variant(1.13));
  // What can't be turned into the type leaves an empty value, not the old text.
  LE::FormatOutputValue(2, VT_DATE, &(text = Variant(u"soon")));
  EXPECT_EQ(text.Kind(), VT_EMPTY);
}

// Only WritePct has a property that is true, so Pct_along is put out and X, whose selector names
// no property, is not. No schema has a field "Gone", so the format of Label is left with Name.
constexpr char16_t kOutputs[] =
    u"<outputs><output component='Shape' type='geometry'/>"
    u"<output component='Score' type='float' decimal_digits='0'/>"
    u"<output ref='Town' type='string' length='9' batch_mode='false'/>"
    u"<output component='Pct_along' type='float' selector='WritePct'/>"
    u"<output component='X' type='float' selector='WriteX'/>"
    u"<output name='Label' type='string' length='9'><format>"
    u"<field_value ref='Gone'/><field_value ref='Name'/></format>"
    u"</output></outputs><properties><prop name='WritePct'>true</prop></properties>";

TEST(OutputDefs, DescribesAndWritesACandidate) {
  const auto definition = DefineCandidates(kOutputs);
  LE::OutputDefs outputs;
  ASSERT_EQ(definition->ReadOutputs(&outputs), S_OK);
  ComPtr<IFields> fields;
  ASSERT_EQ(outputs.CreateFields(true, nullptr, fields.Out()), S_OK);
  EXPECT_THAT(ListFieldNames(fields.Get()), ElementsAre(u"Score", u"Town", u"Pct_along", u"Label"));
  // Without the first flag, Town drops out because of its batch_mode='false'. Shape is missing
  // from both lists, since no geometry definition is given.
  ASSERT_EQ(outputs.CreateFields(false, nullptr, fields.Out()), S_OK);
  EXPECT_THAT(ListFieldNames(fields.Get()), ElementsAre(u"Score", u"Pct_along", u"Label"));
  const auto geometry = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  // For crossings, what belongs to a street comes once for each of the two, numbered 1 and 2,
  // after the fields that the crossing has as a whole.
  ASSERT_EQ(outputs.CreateFilteredFields(geometry.Get(), fields.Out()), S_OK);
  EXPECT_THAT(ListFieldNames(fields.Get()), ElementsAre(u"Shape", u"Score", u"Label", u"Town1",
                                                        u"Pct_along1", u"Town2", u"Pct_along2"));

  // Writes the whole row as text in the order of the set, so that a missing, surplus or misplaced
  // value shows. Objects such as the shape have no text and are left out.
  auto write = [&](Candidate* candidate) {
    const ComPtr<IPropertySet> row = NewPropertySet();
    EXPECT_EQ(outputs.WriteCandidateValues(candidate->Identity(), true, row.Get()), S_OK);
    PropertySetIterator all;
    EXPECT_EQ(all.Load(row.Get()), S_OK);
    String text;
    for (size_t i = 0; i < all.Names().size(); ++i) {
      if (all.Values()[i].vt != VT_UNKNOWN) {
        text += String(all.Names()[i]) + u"=" + ToText(all.Values()[i]) + u" ";
      }
    }
    return ToUtf8(text);
  };
  const ComPtr<Candidate> street = MakeCandidate(Elm());
  street->SetShape(CreateObject<IPoint>(kPointClass).Get());
  street->SetProperty(u"Pct_along", Variant(12.5));
  // The score 0.875 is 87.5 of 100 and rounds up to 88 with no decimals. Label comes before Town,
  // as it does in the filtered fields, not as in the definition.
  EXPECT_EQ(write(street.Get()), "Score=88 Label=Elm Town=Ulm Pct_along=12.5 ");
  const ComPtr<Candidate> crossing = MakeObject<Candidate>();
  crossing->SetShape(CreateObject<IPoint>(kPointClass).Get());
  crossing->score = 1;
  crossing->AddRelated(street->Identity());
  // The same street stands for both sides, so both sets of numbered values are equal. Label is
  // written but empty, for the crossing itself has no Name.
  crossing->AddRelated(street->Identity());
  EXPECT_EQ(write(crossing.Get()),
            "Score=100 Label= Town1=Ulm Pct_along1=12.5 Town2=Ulm Pct_along2=12.5 ");

  const ComPtr<Record> broken = Elm();
  broken->status = kUnreadable;
  // Only the source is spoiled; the computed row still reads well. The failure must come through
  // all the same. It has to be last, since the street is of no use afterwards.
  street->source_record = broken;
  EXPECT_EQ(outputs.WriteCandidateValues(street->Identity(), true, NewPropertySet().Get()),
            kUnreadable);
}

// The candidate keeps its place: others read it in the coordinates of the index.
TEST(OutputDefs, WritesAShapeInItsOwnCoordinates) {
  const auto definition = DefineCandidates(
      u"<outputs><output component='Shape' type='geometry'/>"
      u"<output name='Meters' component='Shape' type='geometry' spatial_ref_string='EPSG:3857'/>"
      u"<output component='X' type='float'/></outputs>");
  LE::OutputDefs outputs;
  ASSERT_EQ(definition->ReadOutputs(&outputs), S_OK);
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  const ComPtr<IPoint> place = MakePoint(10, 50, degrees.Get());
  const ComPtr<Candidate> street = MakeCandidate(Elm());
  street->SetShape(place.Get());
  const auto write = [&] {
    ComPtr<IPropertySet> row = NewPropertySet();
    EXPECT_EQ(outputs.WriteCandidateValues(street->Identity(), true, row.Get()), S_OK);
    return row;
  };
  // Both start as NaN, which equals nothing, so coordinates that were never filled in can't pass a
  // comparison. Rounding leaves whole meters or degrees to compare.
  const auto point_of = [](const ComPtr<IPropertySet>& row, const char16_t* name) {
    Variant shape;
    double x = NAN, y = NAN;
    EXPECT_EQ(row->GetProperty(name, shape.Out()), S_OK);
    ObjectOf<IPoint>(shape)->GetXY(&x, &y);
    return std::pair(std::round(x), std::round(y));
  };
  const ComPtr<IPropertySet> row = write();
  // For x, 10 of 180 degrees is an eighteenth of 20037508 m, which is 1113195 m.
  EXPECT_EQ(point_of(row, u"Meters"), std::pair(1113195.0, 6446276.0));
  // If Meters had projected the candidate's own point, this and X below would no longer be in
  // degrees.
  EXPECT_EQ(point_of(row, u"Shape"), std::pair(10.0, 50.0));
  Variant x;
  row->GetProperty(u"X", x.Out());
  EXPECT_EQ(x, Variant(10.0));
  place->SetXY(10, 95);  // nowhere on earth
  street->SetShape(place.Get());
  // A place beyond the pole can't be projected. The row is still written without an error, with a
  // point that has no usable coordinates.
  EXPECT_TRUE(std::isnan(point_of(write(), u"Meters").first));

  const auto index = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  index->SetSpatialReference(degrees.Get());
  ComPtr<IFields> fields;
  // With a geometry definition, Shape gets a column that takes the system of the index, here 4326,
  // while Meters keeps the 3857 that it states itself.
  ASSERT_EQ(outputs.CreateFields(true, index.Get(), fields.Out()), S_OK);
  for (const auto& [column, code] : {std::pair(0, 4326), {1, 3857}}) {
    ComPtr<IField> field;
    ComPtr<IGeometryDefinition> shape;
    ComPtr<ISpatialReference> reference;
    int32_t known = 0;
    fields->GetField(column, field.Out());
    field->GetGeometryDefinition(shape.Out());
    shape->GetSpatialReference(reference.Out());
    reference->GetFactoryCode(&known);
    EXPECT_EQ(known, code);
  }
}

TEST(OutputDefs, GivesTextsOfTheDataTheirLength) {
  const auto definition = DefineCandidates(
      u"<outputs><output ref='Name' type='fromdata'/>"
      u"<output ref='Town' type='fromdata' length='70'/></outputs>");
  LE::OutputDefs outputs;
  ASSERT_EQ(definition->ReadOutputs(&outputs), S_OK);
  // A type taken from the data brings its own length, 200 here, and a stated length goes before
  // it.
  EXPECT_EQ(outputs.outputs()[0].length, 200);
  EXPECT_EQ(outputs.outputs()[1].length, 70);
}

TEST(OutputDefs, RefusesWhatHasNoValue) {
  const auto definition = DefineCandidates(kOutputs);
  // In turn: a string without a length, an unknown type, two sources at once, no source at all,
  // and a format that is empty on an output without a name.
  for (const char16_t* output : {
           u"<output component='a' type='string'/>",
           u"<output component='a' type='text' length='9'/>",
           u"<output component='a' ref='Town' type='float'/>",
           u"<output name='a' type='float'/>",
           u"<output type='float'><format/></output>",
       }) {
    LE::OutputDefs outputs;
    const Document document = FromText((u"<o>" + String(output) + u"</o>").c_str());
    EXPECT_EQ(Guard([&] { outputs.ReadOutputs(Top(document).Get(), definition.Get()); }), E_FAIL)
        << ToUtf8(output);
  }
}

// ---- Ranks -------------------------------------------------------------------------------------

TEST(Ranking, OrdersByFieldAndPlace) {
  // Ranks by the field Town, which is at position 2. The rank is read from the start of its text,
  // so "4.5 x" gives 4.5.
  RankingStrategy by_town{u"Town", 2, {{{u"Ulm", u"4.5 x"}, {u"5", u"1"}}}};
  LocationBasedRankingStrategy ranking(by_town);
  const ComPtr<Candidate> candidate = MakeCandidate(Elm());
  // The rank lands in the one shared candidate, so each call writes over the last.
  auto rank = [&](LocationBasedRankingStrategy& strategy, const StringArray& record) {
    EXPECT_EQ(strategy.Rank(MakeObject<Record>(record).Get(), candidate.Get()), S_OK);
    return candidate->rank;
  };
  EXPECT_EQ(rank(ranking, {u"", u"", u"Ulm"}), 4.5);
  // A value that isn't in the table ranks 0.
  EXPECT_EQ(rank(ranking, {u"", u"", u"7"}), 0);
  bool ignore = true;
  EXPECT_EQ(ranking.IgnoreScores(&ignore), S_OK);
  EXPECT_FALSE(ignore);

  // 50 km around (0, 0), in degrees and in meters.
  for (const char16_t* system : {u"EPSG:4326", u"EPSG:3857"}) {
    LocationBasedRankingStrategy near({});
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(system);
    const ComPtr<IPoint> place = MakePoint(0, 0, reference.Get());
    // The character after "EPSG:" tells the two systems apart.
    const bool degrees = system[5] == u'4';
    // The radius is in units of the system. With 20015077 m to 180 degrees, 50 km make about 0.45
    // degrees.
    ASSERT_EQ(near.SetLocation(place.Get(), degrees ? 50000 * 180 / 20015077.0 : 50000), S_OK);
    EXPECT_EQ(near.IgnoreScores(&ignore), S_OK);
    EXPECT_TRUE(ignore);
    candidate->score = 0.9;
    // The candidate is always placed in WGS84 degrees, whatever the system of the location. So
    // both rounds must give the same ranks.
    auto rank_at = [&](double x) {
      const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
      const ComPtr<IPoint> point = MakePoint(x, 0, wgs84.Get());
      candidate->SetShape(point.Get());
      return rank(near, {});
    };
    // 0.2 degrees are about 22 km and lie inside the radius; a whole degree, about 111 km, lies
    // outside and ranks much higher in number, which is worse.
    EXPECT_NEAR(rank_at(0.2), 1.199, 0.001) << ToUtf8(system);
    EXPECT_NEAR(rank_at(1), 89.1, 0.01);
    Variant distance;
    EXPECT_EQ(candidate->values->GetProperty(u"distance", distance.Out()), S_OK);
    // The distance is in meters in both systems: 20015077 / 180 is 111194.872.
    EXPECT_NEAR(distance.Get().dblVal, 111194.872, 0.001);
    // A full turn leads back to the same place, so 360.2 ranks as 0.2 does.
    EXPECT_NEAR(rank_at(360.2), 1.199, 0.001);
    candidate->SetShape(nullptr);
    // With neither a shape nor a computed row there is no place to measure, and the candidate
    // ranks behind both of those above.
    candidate->computed_row.Reset();
    EXPECT_NEAR(rank(near, {}), 2012.01, 0.01);
    // Taking the location away ends the ranking by distance.
    ASSERT_EQ(near.SetLocation(nullptr, 0), S_OK);
    EXPECT_EQ(rank(near, {}), 0);
  }
}

// FindLeastScore answers which score a candidate somewhere in a box needs to reach a given rank.
// The test finds the best rank in each box by trying many places and holds the answer against it.
TEST(Ranking, KnowsWhatACandidateInABoxMustScore) {
  LocationBasedRankingStrategy near({}), by_town({u"Town", 2, {}});
  const ComPtr<Candidate> candidate = MakeCandidate(Elm());
  double least = 0;
  // Without a location there is nothing to derive a score from, and S_FALSE says so.
  EXPECT_EQ(near.FindLeastScore(1, {0, 0, 1, 1}, &least), S_FALSE);
  for (const char16_t* const name : {u"EPSG:4326", u"EPSG:4269", u"EPSG:3857"}) {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(name);
    const auto make_point = [&](double x, double y) {
      const auto point = MakePoint(x, y, MakeSpatialReference(u"EPSG:4326").Get());
      EXPECT_EQ(point->Project(reference.Get()), S_OK);
      return point;
    };
    // Compared as a string_view, since two plain pointers would be compared by address. The radius
    // is 50000 m or 0.45 degrees.
    const double radius = name == std::u16string_view(u"EPSG:3857") ? 50000 : 0.45;
    // The place is one degree short of the date line, so the box that begins at -179.9 is a close
    // neighbour, only 1.1 degrees further east.
    ASSERT_EQ(near.SetLocation(make_point(179, 60).Get(), radius), S_OK);
    for (const XYExtent& box : {XYExtent{179, 60, 179, 60}, XYExtent{179.8, 60.1, 179.9, 60.2},
                                XYExtent{-179.9, 59, -179.8, 59.3}, XYExtent{10, -40, 12, -35},
                                XYExtent{-2, 89, 0, 89.5}, XYExtent{178, 59, 180, 61}}) {
      // The box has to be in the system of the location, so its corners are projected as the
      // points are.
      XYExtent own;
      ASSERT_EQ(make_point(box.x_min, box.y_min)->GetXY(&own.x_min, &own.y_min), S_OK);
      ASSERT_EQ(make_point(box.x_max, box.y_max)->GetXY(&own.x_max, &own.y_max), S_OK);
      double best = 1e9;  // with the score 0.9
      // A grid of 10 by 10: i % 10 and i / 10 run from 0 to 9, and divided by 9 they reach both
      // edges of the box.
      for (int i = 0; i < 100; ++i) {
        const double x = std::lerp(box.x_min, box.x_max, (i % 10) / 9.0);
        const double y = std::lerp(box.y_min, box.y_max, (i / 10) / 9.0);
        candidate->score = i % 2 == 0 ? 0.9 : 0.8;
        candidate->SetShape(make_point(x, y).Get());
        ASSERT_EQ(near.Rank(nullptr, candidate.Get()), S_OK);
        best = std::min(best, candidate->rank);
      }
      ASSERT_EQ(near.FindLeastScore(best, own, &least), S_OK);
      // A candidate with the score 0.9 has reached this rank, so a higher demand would shut it
      // out. The small addition allows for rounding.
      EXPECT_LE(least, 0.9 + 1e-12) << box.x_min;
      // Only the first box is a single point. There the distance is known, so the answer has to be
      // exact and not just a lower bound.
      if (box.x_min == box.x_max) EXPECT_NEAR(least, 0.9, 1e-6);
    }
    // A strategy that also ranks by a field gives no such score, even with a location set.
    ASSERT_EQ(by_town.SetLocation(make_point(179, 60).Get(), radius), S_OK);
    EXPECT_EQ(by_town.FindLeastScore(1, {0, 0, 1, 1}, &least), S_FALSE);
  }
}

}  // namespace

}  // namespace Vrel
