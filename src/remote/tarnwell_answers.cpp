/*
 * Turns sibling result nodes into candidate property sets, one node at a time. The fields read
 * from a node first decide whether its point is kept, then are completed with what the position
 * and the address text imply. The service's word for the kind of result is translated next, and
 * the score rules come last because their address type has to replace the translated one. The
 * candidates share one record of the top score, and their status is marked from it after the loop.
 * SetMapping prepares the rules beforehand.
 */
#include "remote/tarnwell_answers.h"

#include <algorithm>

#include "module/values/texts.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "remote/divisions.h"

namespace Vrel {

namespace {

// The order counts, for the first rule that fits wins: thresholds fall from row to row. By these
// rows a score of 62 misses 65.01, meets 60.01 and becomes 85 as a street, while 52 becomes 100 as
// a zone.
constexpr ScoreRule kUsualRules[] = {
    {u"MinPointAddress", 77.01, 0, kKeepScore, u"PointAddress", u"PointAddress"},
    {u"StreetName_Intv", 65.01, 0, 100, u"StreetName", u"StreetName"},
    {u"MinStreetName", 60.01, 0, 85, u"StreetName", u"StreetName"},
    {u"AdminPlace1_Intv3", 50, 0, 100, u"Zone", u"AdminPlaces1"},
    {u"AdminPlace1_Intv2", 40, 0, 85, u"Zone", u"AdminPlaces1"},
    {u"AdminPlace1_Intv1", 36, 0, 70, u"Zone", u"AdminPlaces1"},
    {u"MinAdminPlace1", 35.01, 0, 50, u"Zone", u"AdminPlaces1"},
    {u"AdminPlace2_Intv", 28, 0, 100, u"Locality", u"AdminPlaces2"},
    {u"MinAdminPlace2", 20, 0.001, 50, u"Locality", u"AdminPlaces2"},
};

// The service's words for the kind of a result.
constexpr struct {
  const char16_t *word, *address_type;
} kAddressTypeAliases[] = {
    {u"address", u"PointAddress"}, {u"housenumber", u"PointAddress"},  {u"street", u"StreetName"},
    {u"region", u"Admin"},         {u"intersection", u"intersection"},
};

void Set(IPropertySet* result, const char16_t* name, const Variant& value) {
  Check(result->SetProperty(name, value));
}

// Sets the value only if `fields` has a field of this name.
void SetKnown(IPropertySet* result, std::span<const ResponseFieldDef> fields, const char16_t* name,
              const Variant& value) {
  // The view makes this a comparison of the texts; two bare pointers would compare addresses.
  const auto has_name = [&](const ResponseFieldDef& field) {
    return std::u16string_view(field.name) == name;
  };
  if (std::ranges::any_of(fields, has_name)) Set(result, name, value);
}

// Fills in what follows from the position alone.
void SetFromPosition(IPropertySet* result, std::span<const ResponseFieldDef> fields,
                     const Position& at) {
  // In the units of the position: x = 116.4 gives Xmin 116.399 and Xmax 116.401.
  constexpr double kAround = 0.001;
  const std::pair<const char16_t*, Variant> values[] = {
      {u"Xmax", at.x + kAround}, {u"Xmin", at.x - kAround}, {u"DisplayX", at.x},
      {u"Ymax", at.y + kAround}, {u"Ymin", at.y - kAround}, {u"DisplayY", at.y},
      {u"Country", u"CHN"},      {u"LangCode", u"CHI"},
  };
  for (const auto& [name, value] : values) SetKnown(result, fields, name, value);
}

// City and region as the address names them, where the service gives none or a placeholder.
void CompleteDivisions(IPropertySet* result, const Divisions& divisions) {
  // A value that begins with this unit counts as missing.
  constexpr char16_t kPlaceholder = 0x7830;
  constexpr size_t kLongestAddress = 120;  // as the field
  Variant address;
  if (result->GetProperty(u"Match_addr", address.Out()) != S_OK) return;
  // The cut bounds the time of the two searches below, which run for each candidate kept so far.
  const String text = ToText(address).substr(0, kLongestAddress);
  const auto complete = [&](const char16_t* name,
                            String (Divisions::*find)(std::u16string_view) const) {
    Variant value;
    if (result->GetProperty(name, value.Out()) == S_OK &&
        !ToText(value).starts_with(kPlaceholder)) {
      return;
    }
    // When the address names no division either, the property stays as it was, placeholder
    // included.
    if (const String found = (divisions.*find)(text); !found.empty()) Set(result, name, found);
  };
  complete(u"City", &Divisions::FindCityInText);
  complete(u"Region", &Divisions::FindLeadingRegion);
}

// Afterwards Addr_type exists in each case: empty if the service gave none, unchanged if its word
// is not in the table. Loc_name is set only for a word that is.
void SetAddressType(IPropertySet* result) {
  Variant word;
  if (result->GetProperty(u"Addr_type", word.Out()) != S_OK) {
    Set(result, u"Addr_type", u"");
    return;
  }
  const String text = ToText(word);
  for (const auto& row : kAddressTypeAliases) {
    if (CompareNoCase(text, row.word) != 0) continue;
    Set(result, u"Addr_type", row.address_type);
    Set(result, u"Loc_name", row.address_type);
    return;
  }
}

// Applies the first rule that fits, and returns the candidate's new score.
double ApplyRules(IPropertySet* result, const TarnwellScoring& scoring, double score) {
  if (!scoring.recalculates) return score;
  for (const ScoreRule& rule : scoring.rules) {
    // The margin moves the limit up a little: with 20 and 0.001, a score of exactly 20 does not
    // fit, but 20.01 does.
    if (score < rule.threshold + rule.margin) continue;
    // A kept score still gets the rule's type: 80 stays 80 and becomes a PointAddress.
    if (rule.new_score != kKeepScore) {
      score = rule.new_score;
      Set(result, u"Score", score);
    }
    Set(result, u"Addr_type", rule.address_type);
    Set(result, u"Loc_name", rule.location_name);
    // Without this, 80 would go on through the lower rules and end as a Locality with 50.
    break;
  }
  return score;
}

}  // namespace

// Works on a copy that starts from the usual rules, so an error leaves the object untouched and
// thresholds of an earlier call do not linger. The minimum candidate score does carry over when no
// text sets it. Names that match nothing are ignored.
HRESULT TarnwellScoring::SetMapping(const StringArray& texts) {
  TarnwellScoring changed = *this;
  changed.rules.assign(std::begin(kUsualRules), std::end(kUsualRules));
  std::vector<std::u16string_view> words;
  for (const String& text : texts) {
    SplitTokens(text, u",", true, &words);
    if (words.size() < 2) return E_INVALIDARG;
    for (ScoreRule& rule : changed.rules) {
      // The rule keeps its place in the order. After "MinStreetName,55" a score of 57 becomes 85
      // as a street, where it was 100 as a zone before.
      if (words[0] == rule.name) rule.threshold = ToNumber<double>(words[1]);
    }
    if (words[0] == u"MinCandScore") {
      // Clamped first, since converting a double outside the range of int32_t is undefined. A
      // fraction is dropped: 25.7 gives 25.
      changed.minimum_candidate_score = static_cast<int32_t>(
          std::clamp<double>(ToNumber<double>(words[1]), INT32_MIN, INT32_MAX));
    }
  }
  *this = std::move(changed);
  return S_OK;
}

Candidates ReadTarnwellResults(ComPtr<IXMLDOMNode> node, const TarnwellReading& reading) {
  // A second or two at worst. A country has 3,500 names, but a sent locator may have any number.
  constexpr size_t kMostSearches = 1'000'000;
  // Nodes to read, fewer the more names each one is searched for: 3,500 names give 1 + 1,000,000 /
  // 3,501 = 286. The added ones avoid a division by zero and let at least one node through.
  size_t left = 1 + kMostSearches / (1 + reading.divisions.CountNames());
  Candidates candidates;
  TopScore top;
  for (; node && left > 0; node = NextXmlSibling(node.Get()), --left) {
    ComPtr<IPropertySet> result = ReadFields(node.Get(), reading.format);
    int32_t count = 0;
    Check(result->Count(&count));
    if (count == 0) break;
    if (const std::optional<Position> position = PositionOf(result.Get())) {
      // Done before the search for divisions, so that a point left out does not cost one. A result
      // without a position skips this and stays a candidate.
      if (!SetPoint(result.Get(), *position, reading.extent, reading.degrees)) continue;
      SetFromPosition(result.Get(), reading.format.fields, *position);
    }
    CompleteDivisions(result.Get(), reading.divisions);  // callers need the city of each candidate
    SetAddressType(result.Get());
    if (std::optional<double> score = ScoreOf(result.Get())) {
      // The minimum below is compared with the new score: a service score of 30 becomes 100 and
      // passes a minimum of 60.
      score = ApplyRules(result.Get(), reading.scoring, *score);
      // Counted before the minimum is applied, so a candidate that is left out still takes part in
      // the top score.
      top.Add(*score);
      if (*score < reading.minimum_score) continue;
    }
    candidates.push_back(std::move(result));
  }
  top.MarkStatus(candidates, reading.scoring.minimum_match_score);
  return candidates;
}

}  // namespace Vrel
