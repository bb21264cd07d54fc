// Turns search labels into the labels that users see. Each search label stands for one or more
// display labels. They get the typed house number, and the best ones remain.

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "suggest/label_score.h"
#include "suggest/search_stages.h"

namespace Vrel {

namespace {

constexpr uint16_t kNoPlace = 0xFFFF;        // the label has no postal code
constexpr uint32_t kMainLabel = 0x80000000;  // marks one number in a list of related labels

// Keys hold borders with two decimals. They are rounded outwards, so that no cell is cut.
MagicKeyLocation MakeKeyArea(const CellSummary& cells) {
  MagicKeyLocation area;
  area.is_extent = cells.bounded;
  if (cells.bounded) {
    area.x_min = std::floor(cells.bounds.min_longitude * 100) / 100;
    area.y_min = std::floor(cells.bounds.min_latitude * 100) / 100;
    area.x_max = std::ceil(cells.bounds.max_longitude * 100) / 100;
    area.y_max = std::ceil(cells.bounds.max_latitude * 100) / 100;
  }
  area.geohashes.insert(cells.cells.begin(), cells.cells.end());
  return area;
}

class DisplayLabels {
 public:
  DisplayLabels(const SearchScope& scope, const SearchData& input)
      : scope_(scope), index_(scope.index), generator_(scope.words.generator), input_(input) {}

  SuggestionRecords Run(const SearchLabels& search_labels);

 private:
  // Names of one place form a group, of which only the best display label is shown.
  struct AliasGroup {
    float score;
    uint32_t rank;
    std::set<uint32_t> related;  // numbers of display labels; kMainLabel marks the main one
  };
  // A display label that competes with others.
  struct Competitor : SuggestionRecord {
    uint32_t label_of_cells = kNoId;  // the search label whose cells the key gets
    String street;                    // the text without the typed house number, or empty
  };
  struct FittedLabel {
    String text;
    String street;  // the text without the typed house number; empty when it has none
    float score = 0;
    bool has_house_number = false;
    HouseNumbers::Answer house = HouseNumbers::kKnown;  // the typed one
    // The only number of the input was taken for the beginning of the postal code. The label may
    // fit better when the number is the house.
    bool may_retry = false;
  };

  // Tells how much of a label's postal code the user has typed.
  struct TypedCode {
    bool is_typed = false;  // at least the beginning, so that the label shows its code
    bool is_whole = false;
    const String* house_token = nullptr;  // the typed number that is the code and not the house
  };

  // ---- One search label ----
  void Expand(const SearchLabel& candidate);
  FittedLabel FitLabel(const SearchLabel& candidate, const SLabelItem& item, const String& label,
                       bool match_postal_code) const;
  void ApplyHouseNumberAndPostalCode(const SLabelItem& item, const StringArray& house_tokens,
                                     bool allows_house_number, bool match_postal_code,
                                     FittedLabel* fitted) const;
  TypedCode FindTypedCode(const SLabelItem& item, const String& label,
                          const StringArray& house_tokens) const;
  void InsertHouseNumber(uint16_t slot, const String& number, String* label) const;
  String MakeScoringText(String* label) const;
  void Add(const SearchLabel& candidate, const SLabelItem& item, FittedLabel label);
  // Returns false when the place of the label lies outside the extent.
  bool FillKey(uint32_t search_label, const SLabelItem& item, Competitor* label) const;

  // ---- One of each group ----
  SuggestionRecords SelectBest();
  void LogAliases() const;

  const SearchScope& scope_;
  SuggestionsIndex& index_;
  const CIndexGenerator& generator_;
  const SearchData& input_;
  std::vector<Competitor> shown_;
  StringArray typed_state_;  // the names of the state that the last typed word is
  std::map<uint32_t, AliasGroup> alias_groups_;  // by the number of a display label
};

SuggestionRecords DisplayLabels::Run(const SearchLabels& search_labels) {
  StageTimer& timer = scope_.timer;
  timer.Start();
  if (!input_.upper_words.empty()) {
    generator_.FindState(generator_.Normalized(input_.upper_words.back()), &typed_state_);
  }
  shown_.reserve(search_labels.size());  // moving records costs more than making them
  for (const SearchLabel& label : search_labels) Expand(label);
  std::stable_sort(shown_.begin(), shown_.end(), CompareSuggestionRecords);
  timer.StopAndLog("Pre-selected candidates", shown_.size());
  timer.Start();
  if (timer.Writes()) LogAliases();
  SuggestionRecords selected = SelectBest();
  timer.StopAndLog("Process candidates", selected.size());
  return selected;
}

// ---- One search label --------------------------------------------------------------------------

void DisplayLabels::Expand(const SearchLabel& candidate) {
  std::vector<SLabelItem> items;
  if (!index_.labels->GetItems(candidate.id, &items)) return;
  std::set<uint32_t> members;
  if (items.size() > 1) {
    for (const SLabelItem& item : items) {
      for (const uint32_t id : item.ids) members.insert(id & ~kMainLabel);
    }
  }
  const std::map<uint16_t, String>& shown_types = scope_.categories.shown_types;
  const SLabelItem* best_item = nullptr;
  FittedLabel best;
  String text, last;
  for (const SLabelItem& item : items) {
    if (!shown_types.empty() && !shown_types.contains(item.type_code)) continue;
    if (!index_.labels->GetLabelText(item.text_index, &text) || text.empty() || text == last) {
      continue;
    }
    FittedLabel label = FitLabel(candidate, item, text, true);
    if (label.may_retry) {
      FittedLabel other = FitLabel(candidate, item, text, false);
      if (other.score > label.score) label = std::move(other);
    }
    last = label.text;
    if (item.ids.empty() || !members.contains(item.text_index)) {
      Add(candidate, item, std::move(label));
      continue;
    }
    const bool is_main =
        std::find(item.ids.begin(), item.ids.end(), item.text_index | kMainLabel) != item.ids.end();
    if (label.score > best.score || (label.score == best.score && is_main)) {
      best = std::move(label);
      best_item = &item;
    }
  }
  if (best_item) Add(candidate, *best_item, std::move(best));
}

DisplayLabels::FittedLabel DisplayLabels::FitLabel(const SearchLabel& candidate,
                                                   const SLabelItem& item, const String& label,
                                                   bool match_postal_code) const {
  FittedLabel fitted;
  fitted.text = label;
  const StringArray& typed = input_.upper_words;
  if (!candidate.text.empty()) {
    const WantedCategories& wanted = scope_.categories;
    const bool wants_addresses = wanted.names.empty() || wanted.Contains(u"ADDRESS") ||
                                 wanted.Contains(u"POINT ADDRESS") ||
                                 wanted.Contains(u"STREET ADDRESS");
    ApplyHouseNumberAndPostalCode(item, input_.house_tokens, wants_addresses, match_postal_code,
                                  &fitted);
  } else if (!typed.empty() && !label.starts_with(typed[0])) {
    ApplyHouseNumberAndPostalCode(item, typed, true, false, &fitted);
  }
  const String scored = MakeScoringText(&fitted.text);
  fitted.score = GetLabelScore(typed, scored, {.keep_weak_matches = true});
  // The number that was typed fits, though the street is shown without it.
  if (fitted.house == HouseNumbers::kImpossible) {
    fitted.text = std::exchange(fitted.street, {});
    fitted.has_house_number = false;
  }
  return fitted;
}

// Returns the text that is compared with the input. When the user has begun to type one of several
// names of a country, the label gets that name. The returned text has the state as it was typed.
String DisplayLabels::MakeScoringText(String* label) const {
  String text, typed = input_.input_text, country;
  if (!index_.has_house_numbers &&
      generator_.FindCountryName(generator_.Normalized(*label), &typed, &country)) {
    text = typed == country ? input_.upper_words[0] : * label = typed;
    MakeUpper(&text);
  } else {
    text = *label;
    MakeUpper(&text);
    for (const String& name : typed_state_) {
      const size_t at = text.rfind(name);
      if (name.empty() || at == String::npos) continue;
      text.replace(at, name.size(), input_.upper_words.back());
      break;
    }
  }
  std::replace(text.begin(), text.end(), u'-', u' ');
  return text;
}

void DisplayLabels::ApplyHouseNumberAndPostalCode(const SLabelItem& item,
                                                  const StringArray& house_tokens,
                                                  bool allows_house_number, bool match_postal_code,
                                                  FittedLabel* fitted) const {
  String& label = fitted->text;
  const uint16_t slot = item.house_number_value, code_start = item.postal_code_value;
  TypedCode code;
  if (match_postal_code && index_.has_postal_codes) code = FindTypedCode(item, label, house_tokens);
  fitted->may_retry = code.house_token && !code.is_whole && house_tokens.size() == 1;

  String number;
  const String* const house = FindHouseToken(house_tokens, label, code.house_token);
  if (house && index_.has_house_numbers && slot <= label.size() && allows_house_number) {
    if (!scope_.request.any_house_number) {
      fitted->house = index_.houses.Find(item.text_index, *house);
    }
    const bool follows_ordinal = slot > 2 && label[slot - 1] == u'.' && IsDigit(label[slot - 2]);
    const bool has_blank = !HasCJKCharacters(label) && !follows_ordinal;
    number = !has_blank ? *house : slot <= 1 ? *house + u' ' : u' ' + *house;
    fitted->has_house_number = true;
  }

  // The change that lies further behind comes first, so that the other position stays right.
  const bool code_is_behind = code_start != kNoPlace && slot <= code_start;
  const auto remove_code = [&](String* text) {
    if (!code.is_typed) RemoveLabelSpan(code_start, item.extra_code, text);
  };
  if (!number.empty()) remove_code(&(fitted->street = label));
  if (code_is_behind) remove_code(&label);
  if (!number.empty()) InsertHouseNumber(slot, number, &label);
  if (!code_is_behind) remove_code(&label);
}

DisplayLabels::TypedCode DisplayLabels::FindTypedCode(const SLabelItem& item, const String& label,
                                                      const StringArray& house_tokens) const {
  constexpr uint16_t kShortestCode = 3;
  TypedCode typed;
  const uint16_t start = item.postal_code_value, length = item.extra_code;
  if (start == kNoPlace || length < kShortestCode || size_t{start} + length > label.size()) {
    return typed;
  }
  // A single number is taken for the code only when at most one character is missing.
  const bool is_short = house_tokens.size() == 1 && house_tokens[0].size() + 1 < length;
  if (is_short && input_.postal_tokens.empty()) return typed;
  const String code = generator_.Normalized(label.substr(start, length));
  if (code.size() != length) return typed;
  const auto matches = [&](const String& token) {
    if (token.empty() || !code.starts_with(token)) return false;
    if (house_tokens.size() == 1 && token.size() + 1 < code.size()) return false;
    typed.is_typed = true;
    typed.is_whole = typed.is_whole || token.size() == code.size();
    return true;
  };
  for (const String& token : input_.postal_tokens) {
    if (!matches(token)) continue;
    const auto same = std::find(house_tokens.begin(), house_tokens.end(), token);
    if (same != house_tokens.end()) typed.house_token = &*same;
  }
  if (typed.is_typed) return typed;
  for (const String& token : house_tokens) {
    if (matches(token) && (!typed.house_token || token.size() >= typed.house_token->size())) {
      typed.house_token = &token;
    }
  }
  return typed;
}

// A Chinese or Japanese label may already hold the beginning of the number. Only the rest is then
// inserted.
void DisplayLabels::InsertHouseNumber(uint16_t slot, const String& number, String* label) const {
  constexpr char16_t kNumberSign = u'\u865F';
  if (slot > label->size() || label->empty()) return;
  if (!HasCJKCharacters(*label)) {
    label->insert(slot, number);
    return;
  }
  size_t at = slot, first = slot;
  while (first > 0 && IsHouseNumberChar((*label)[first - 1])) --first;
  const auto is_same = [&](char16_t a, char16_t b) {
    return generator_.Normalized({&a, 1}) == generator_.Normalized({&b, 1});
  };
  size_t same = 0;
  while (first + same < at && same < number.size() &&
         is_same((*label)[first + same], number[same])) {
    ++same;
  }
  const String rest = first + same == at ? number.substr(same) : number;
  if (at > 0 && (*label)[at - 1] == u'-' && (rest.empty() || rest[0] == u'-')) {
    label->erase(--at, 1);
  }
  label->insert(at, rest);
  at += rest.size();
  if (at < label->size() && ((*label)[at] == u' ' || (rest.empty() && (*label)[at] == kNumberSign)))
    label->erase(at, 1);
}

void DisplayLabels::Add(const SearchLabel& candidate, const SLabelItem& item, FittedLabel label) {
  constexpr float kLeastScore = 0.6f;
  Competitor record;
  record.text = std::move(label.text);
  record.search_label = candidate.text;
  record.score = candidate.score;
  record.distance = candidate.distance;
  record.id = item.text_index;
  record.rank = item.rank;
  record.score_input = label.score;
  record.house_number_inserted = label.has_house_number;
  if (!FillKey(candidate.id, item, &record)) return;
  const std::map<uint16_t, String>& types = scope_.categories.shown_types;
  if (!types.empty()) {
    const auto type = types.find(item.type_code);
    record.search_label +=
        u" + " + (type != types.end() ? type->second : record.magic_key.category);
  }
  record.integral_score = CalcIntegralScore(record, index_.rank_scale);
  if (record.integral_score < kLeastScore) return;
  if (label.house != HouseNumbers::kKnown) {
    record.score *= HouseNumbers::kScores[label.house];
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
  }
  if (!item.ids.empty()) {
    alias_groups_.try_emplace(
        record.id,
        AliasGroup{record.integral_score, item.rank, {item.ids.begin(), item.ids.end()}});
  }
  record.street = std::move(label.street);
  shown_.push_back(std::move(record));
}

bool DisplayLabels::FillKey(uint32_t search_label, const SLabelItem& item,
                            Competitor* record) const {
  uint32_t nearest = kNoId;
  NearestPoint point;
  if (!item.pairs.empty()) {
    index_.proximity.FindNearest(item.pairs, &nearest, &point, &record->distance);
    const GeoBox* extent = index_.proximity.GetExtent();
    if (point.found && extent && !extent->Contains(point)) return false;
  }

  MagicKeyRecord& key = record->magic_key;
  const TextSet& categories = scope_.categories.names;
  if (categories.empty()) key.category = scope_.words.category;
  for (const String& name : categories) key.category += (key.category.empty() ? u"" : u",") + name;
  if (item.label_code < index_.locators.size()) {
    const auto& [source, sub_source] = index_.locators[item.label_code];
    key.source_name = source;
    if (nearest != kNoId) {
      key.sub_source_name = sub_source;
      key.record_id = nearest;
    }
  }
  if (point.found) {
    key.x = point.longitude;
    key.y = point.latitude;
  }
  if (index_.has_geohash_keys && nearest == kNoId) record->label_of_cells = search_label;
  return true;
}

// ---- One of each group -------------------------------------------------------------------------

SuggestionRecords DisplayLabels::SelectBest() {
  SuggestionRecords selected;
  selected.reserve(std::min(scope_.most, shown_.size()));
  std::set<uint32_t> excluded;
  std::set<String> texts;
  // Returns whether a label may stand for its group, and excludes the other labels that it beats.
  const auto wins = [&](const SuggestionRecord& record, const AliasGroup& group) {
    excluded.insert(group.related.begin(), group.related.end());
    if (!excluded.insert(record.id).second) return false;
    const bool is_main = group.related.contains(record.id | kMainLabel);
    for (auto id = group.related.rbegin(); id != group.related.rend() && *id >= kMainLabel; ++id) {
      const auto other = alias_groups_.find(*id & ~kMainLabel);
      if (other == alias_groups_.end()) continue;
      const AliasGroup& rival = other->second;
      if (record.integral_score > rival.score) {
        excluded.insert(other->first);
      } else if (record.integral_score == rival.score && is_main) {
        if (record.rank == kNoId || record.rank < rival.rank) {
          excluded.insert(other->first);
        }
      } else {
        return false;
      }
    }
    return true;
  };
  // Of a street with several postal codes only one may have the typed house.
  const auto is_shown_with_house = [&](const SuggestionRecord& record) {
    return !record.house_number_inserted && !input_.house_number.empty() &&
           std::ranges::find(shown_, record.text, &Competitor::street) != shown_.end();
  };
  for (Competitor& record : shown_) {
    if (selected.size() >= scope_.most) break;
    const auto group = alias_groups_.find(record.id);
    if (group != alias_groups_.end() && !wins(record, group->second)) continue;
    if (index_.has_postal_codes && !texts.insert(record.text).second) continue;
    if (is_shown_with_house(record)) continue;
    if (record.label_of_cells != kNoId) {
      const CellSummary cells = index_.proximity.CollectCellCandidates(record.label_of_cells);
      if (cells.any) record.magic_key.location = MakeKeyArea(cells);
    }
    selected.push_back(std::move(record));
  }
  if (index_.has_house_numbers || index_.has_postal_codes) {
    for (SuggestionRecord& record : selected) {
      record.rank = kNoId;
      record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    }
  }
  return selected;
}

void DisplayLabels::LogAliases() const {
  String text = u"Aliases info:";
  const auto flag = [](bool value) { return value ? u"1" : u"0"; };
  for (const SuggestionRecord& record : shown_) {
    text += Format("\nID=%u %s", record.id, record.text);
    const auto group = alias_groups_.find(record.id);
    if (group == alias_groups_.end()) continue;
    const auto& [score, rank, related] = group->second;
    text += Format("\tRank=%u,IntegralScore=%g,isPrimary=%s\n\tList of aliases: ", rank,
                   double{score}, flag(related.contains(record.id | kMainLabel)));
    for (const uint32_t id : related) {
      const auto other = alias_groups_.find(id & ~kMainLabel);
      text +=
          Format("\n\t\t\t\t%u(rank=%u,isPrimary=%s)", id & ~kMainLabel,
                 other != alias_groups_.end() ? other->second.rank : kNoId, flag(id >= kMainLabel));
    }
  }
  scope_.timer.Log(text);
}

}  // namespace

SuggestionRecords FindDisplayLabels(const SearchScope& scope, const SearchData& input,
                                    const SearchLabels& search_labels) {
  return DisplayLabels(scope, input).Run(search_labels);
}

}  // namespace Vrel
