// From search labels to what users see: each found search label stands for one or more display
// labels. They get the house number that was typed, compete, and the best ones remain.

#include <algorithm>
#include <cmath>
#include <iterator>

#include "suggest/label_score.h"
#include "suggest/suggestion_search.h"

namespace Vrel {

namespace {

// Turns the collected candidate lists into the final, ranked suggestions. MergeCandidates joins
// the lists and drives the rest. Search labels go through ProcessCandidates: ExpandCandidate fits
// their display labels to the input, AddAliasRecord scores them, and SelectCandidates picks
// winners. Both share alias_groups_, which must hold the groups of all candidates before the
// selection starts, because a label is compared with rivals that other candidates may have brought
// in. Collections and records by type skip these steps and join only for the last comparison.
constexpr uint16_t kNoPlace = 0xFFFF;
// The highest bit marks a main label, so label numbers must stay below it. In an ordered set the
// marked numbers stand behind all plain ones, which SelectCandidates relies on.
constexpr uint32_t kMainLabel = 0x80000000;  // in the numbers of related labels

void MoveRecords(std::vector<SuggestionRecord>* from, std::vector<SuggestionRecord>* to) {
  std::move(from->begin(), from->end(), std::back_inserter(*to));
  from->clear();
}

// How often a word stands between blanks, commas or the ends.
ptrdiff_t CountWord(std::u16string_view text, std::u16string_view word) {
  // For a match at 0, `at - 1` wraps to the largest size_t and counts as a border, like the end of
  // the text. "100" is found once in "1000, 100", since a digit follows the first match.
  const auto is_border = [&](size_t at) {
    return at >= text.size() || text[at] == u' ' || text[at] == u',';
  };
  ptrdiff_t count = 0;
  for (size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) {
    if (is_border(at - 1) && is_border(at + word.size())) ++count;
  }
  return count;
}

// The borders of keys are written with two decimals: no cell may be cut.
MagicKeyLocation MakeKeyArea(const CellSummary& cells) {
  // Rounds outwards: x_min -97.743 becomes -97.75 and x_max -97.741 becomes -97.74. Plain rounding
  // could move a border inwards.
  MagicKeyLocation area;
  area.is_extent = cells.bounded;
  if (cells.bounded) {
    area.x_min = std::floor(cells.bounds.x_min * 100) / 100;
    area.y_min = std::floor(cells.bounds.y_min * 100) / 100;
    area.x_max = std::ceil(cells.bounds.x_max * 100) / 100;
    area.y_max = std::ceil(cells.bounds.y_max * 100) / 100;
  }
  area.geohashes.insert(cells.cells.begin(), cells.cells.end());
  return area;
}

}  // namespace

SuggestionSearch::Records SuggestionSearch::MergeCandidates(CandidateLists* lists) {
  constexpr double kFar = 50000;  // metres
  constexpr size_t kPostalCodeLength = 5;
  const auto log = [&](const char* name, const Records& records, int32_t level) {
    // The records are formatted only if this level is written, as the text is of no other use.
    if (timer_.Writes(level)) timer_.Log(name, FormatRecordsMultiLine(records), level);
  };
  log("Candidates by type", lists->by_type, Geocoding::kLogLow);
  log("Categories and business names", lists->collections, Geocoding::kLogNormal);
  log("Candidates from root", lists->from_root, Geocoding::kLogLow);
  log("Candidates by search key", lists->by_key, Geocoding::kLogLow);
  log("Candidates by spec input", lists->nearby, Geocoding::kLogLow);

  Records result = std::move(lists->from_root);
  // The lists are emptied as they are moved, so they have to be logged before this point.
  MoveRecords(&lists->by_key, &result);
  // Runs before the nearby list is added, so this limit of distance does not apply to that list.
  if (index_.uses_ranks && data_.is_short_number_nearby) {
    std::erase_if(result, [](const SuggestionRecord& record) { return record.distance > kFar; });
  }
  MoveRecords(&lists->nearby, &result);
  // Bounds the costly expansion below. Six candidates are kept for each wanted record, because
  // expansion can drop labels and the selection leaves one of several rivals.
  KeepBestRecords(6 * most_, &result);
  ProcessCandidates(&result);
  MoveRecords(&lists->collections, &result);
  MoveRecords(&lists->by_type, &result);
  std::stable_sort(result.begin(), result.end(), CompareRecordsByText);
  RemoveRepeatedTexts(&result);
  KeepBestRecords(most_, &result);

  // Five digits are likely to be a postal code.
  const StringArray& words = data_.upper_words;
  if (words.size() == 1 && words[0].size() == kPostalCodeLength && IsAllDigits(words[0])) {
    for (SuggestionRecord& record : result) {
      // Comes after the last cut, so it changes the score that is returned but not which records
      // remain. SelectCandidates clears the rank when the index has house numbers or postal codes,
      // so those records can qualify as well.
      if (record.score >= 1 && record.rank == kNoId) record.integral_score += 0.1f;
    }
  }
  return result;
}

void SuggestionSearch::ProcessCandidates(Records* records) {
  timer_.Start();
  Records shown;
  // Fills alias_groups_ as well as `shown`. SelectCandidates takes records in the order of the
  // sort below, so labels that come first there get the places.
  for (const SuggestionRecord& record : *records) ExpandCandidate(record, &shown);
  std::stable_sort(shown.begin(), shown.end(), CompareSuggestionRecords);
  timer_.StopAndLog("Pre-selected candidates", shown.size());
  timer_.Start();
  TraceAliases(shown);
  *records = SelectCandidates(shown);
  timer_.StopAndLog("Process candidates", records->size());
}

// ---- One search label --------------------------------------------------------------------------

void SuggestionSearch::ExpandCandidate(const SuggestionRecord& candidate, Records* shown) {
  std::vector<SLabelItem> items;
  if (!index_.labels->GetItems(candidate.id, &items)) return;
  // Numbers of all labels that the items name as related, without the mark. With a single item the
  // set stays empty, and the item is added without a contest.
  std::set<uint32_t> members;
  if (items.size() > 1) {
    for (const SLabelItem& item : items) {
      for (const uint32_t id : item.ids) members.insert(id & ~kMainLabel);
    }
  }
  const SLabelItem* best_item = nullptr;
  FittedLabel best;
  String text, last;
  for (const SLabelItem& item : items) {
    if (!type_names_.empty() && !type_names_.contains(item.type_code)) continue;
    if (!index_.labels->GetLabelText(item.text_index, &text) || text.empty() || text == last) {
      continue;
    }
    FittedLabel label = FitLabel(candidate, item, text, true);
    // The only typed number was taken for an unfinished postal code. The second attempt leaves it
    // free to be a house number; on equal scores the first reading stays.
    if (label.may_retry) {
      FittedLabel other = FitLabel(candidate, item, text, false);
      if (other.score > label.score) label = std::move(other);
    }
    last = label.text;
    // Items outside the group each give a record of their own. The others compete, and only the
    // best one is added after the loop.
    if (item.ids.empty() || !members.contains(item.text_index)) {
      AddAliasRecord(candidate, item, std::move(label), shown);
      continue;
    }
    const bool is_main =
        std::find(item.ids.begin(), item.ids.end(), item.text_index | kMainLabel) != item.ids.end();
    // On equal scores a main label replaces the one found before it.
    if (label.score > best.score || (label.score == best.score && is_main)) {
      best = std::move(label);
      best_item = &item;
    }
  }
  if (best_item) AddAliasRecord(candidate, *best_item, std::move(best), shown);
}

SuggestionSearch::FittedLabel SuggestionSearch::FitLabel(const SuggestionRecord& candidate,
                                                         const SLabelItem& item,
                                                         const String& label,
                                                         bool match_postal_code) const {
  FittedLabel fitted;
  fitted.text = label;
  const StringArray& typed = data_.upper_words;
  if (!candidate.text.empty()) {
    const bool wants_addresses = categories_.empty() || categories_.contains(u"ADDRESS") ||
                                 categories_.contains(u"POINT ADDRESS") ||
                                 categories_.contains(u"STREET ADDRESS");
    // A candidate with a search label brings house tokens that were already picked out. Without
    // one, the branch below tries all typed words, but only if the label does not begin with the
    // first of them, and never as a postal code.
    ApplyHouseNumberAndPostalCode(item, data_.house_tokens, wants_addresses, match_postal_code,
                                  &fitted);
  } else if (!typed.empty() && !label.starts_with(typed[0])) {
    ApplyHouseNumberAndPostalCode(item, typed, true, false, &fitted);
  }
  const String scored = MakeScoringText(&fitted.text);
  // Weak matches keep their score here, because AddAliasRecord applies its own limit to the
  // integral score, not to the text score alone.
  fitted.score = GetLabelScore(typed, scored, {.keep_weak_matches = true});
  return fitted;
}

// A country is shown under the name that was begun, a state is scored as it was typed.
String SuggestionSearch::MakeScoringText(String* label) const {
  String text, typed = data_.input_text, country;
  // May rewrite `label`, which is the text that users see, while the returned text serves only for
  // scoring. If the typed name equals the country, the label stays and the first typed word is
  // scored in its place.
  if (generator_.FindCountryName(Normalized(*label), &typed, &country)) {
    text = typed == country ? data_.upper_words[0] : * label = typed;
  } else {
    text = *label;
    MakeUpper(&text);
    const String& last = data_.upper_words.back();
    StringArray names;
    generator_.FindState(Normalized(last), &names);
    for (const String& name : names) {
      // The last occurrence is replaced: if NY stands for NEW YORK, "NEW YORK, NEW YORK" becomes
      // "NEW YORK, NY", and the city keeps its name. Only the first name that occurs in the label
      // is used.
      const size_t at = text.rfind(name);
      if (name.empty() || at == String::npos) continue;
      text.replace(at, name.size(), last);
      break;
    }
  }
  // GetLabelScore splits labels at blanks and commas, so the parts of a hyphenated name become
  // words of their own. The shown label keeps its hyphens.
  std::replace(text.begin(), text.end(), u'-', u' ');
  MakeUpper(&text);
  return text;
}

void SuggestionSearch::ApplyHouseNumberAndPostalCode(const SLabelItem& item,
                                                     const StringArray& house_tokens,
                                                     bool allows_house_number,
                                                     bool match_postal_code,
                                                     FittedLabel* fitted) const {
  String& label = fitted->text;
  const uint16_t slot = item.house_number_value;
  const uint16_t start = item.postal_code_value, length = item.extra_code;
  // Also rejects kNoPlace for labels of ordinary length. A slot equal to the size is valid and
  // means the end of the label.
  const bool has_slot = index_.has_house_numbers && slot <= label.size();

  // Which number is the beginning of the postal code?
  String code;
  if (start != kNoPlace && length >= 3 && size_t{start} + length <= label.size()) {
    code = Normalized(label.substr(start, length));
  }
  // Points into house_tokens, not to a copy: the loop over house numbers compares addresses to
  // skip exactly this token and still accept an equal one elsewhere in the list.
  const String* used = nullptr;
  bool keeps_code = false, is_exact = false;
  // The sizes must agree because token lengths are compared with the normalized code below.
  if (match_postal_code && index_.has_postal_codes && !code.empty() && code.size() == length) {
    const auto matches = [&](const String& token) {
      if (token.empty() || !code.starts_with(token)) return false;
      // A lone number may lack at most one character of the code: for 78701, "7870" passes, but
      // "787" does not and stays available as a house number.
      if (house_tokens.size() == 1 && token.size() + 1 < code.size()) return false;
      keeps_code = true;
      is_exact = is_exact || token.size() == code.size();
      return true;
    };
    for (const String& token : data_.postal_tokens) {
      if (!matches(token)) continue;
      const auto same = std::find(house_tokens.begin(), house_tokens.end(), token);
      if (same != house_tokens.end()) used = &*same;
    }
    // House tokens are tried only when no postal token fits. The longest match wins, and the later
    // one among equals.
    if (!keeps_code) {
      for (const String& token : house_tokens) {
        if (matches(token) && (!used || token.size() >= used->size())) used = &token;
      }
    }
  }
  fitted->may_retry = used && !is_exact && house_tokens.size() == 1;

  String number;
  if (has_slot && allows_house_number) {
    for (const String& token : house_tokens) {
      if (&token == used || token.empty()) continue;
      // "100 VT Route 100": the name of the street has one of them, the house the other.
      const auto before = std::count(house_tokens.data(), &token, token);
      // With the tokens 100 and 100 and the label "VT Route 100", the first has 0 equal tokens
      // before it and 1 > 0 skips it. The second has 1 before it, so it is inserted.
      if (CountWord(label, token) > before) continue;
      const bool follows_ordinal = slot > 2 && label[slot - 1] == u'.' && IsDigit(label[slot - 2]);
      const bool has_blank = !HasCJKCharacters(label) && !follows_ordinal;
      // At the front the blank goes behind the number, as in "12 Main St", elsewhere before it, as
      // in "Via Roma 12". CJK labels and slots after a digit and a full stop get none.
      number = !has_blank ? token : slot <= 1 ? token + u' ' : u' ' + token;
      fitted->has_house_number = true;
      break;
    }
  }

  // What lies behind goes first: the other place so stays right.
  const bool code_is_behind = start != kNoPlace && slot <= start;
  // Both places refer to the unchanged label. In "Main St, Austin 78701" with slot 0, inserting
  // "12 " first would move the code from 16 to 19, and the wrong characters would be removed.
  if (!keeps_code && code_is_behind) RemoveLabelSpan(start, length, &label);
  if (!number.empty()) InsertHouseNumber(slot, number, &label);
  if (!keeps_code && !code_is_behind) RemoveLabelSpan(start, length, &label);
}

// A Chinese or Japanese label may hold the beginning of the number: only the rest is inserted.
void SuggestionSearch::InsertHouseNumber(uint16_t slot, const String& number, String* label) const {
  constexpr char16_t kNumberSign = u'\u865F';
  if (slot > label->size() || label->empty()) return;
  if (!HasCJKCharacters(*label)) {
    label->insert(slot, number);
    return;
  }
  // `first` goes back to the start of the number that already stands before the slot.
  size_t at = slot, first = slot;
  while (first > 0 && IsHouseNumberChar((*label)[first - 1])) --first;
  size_t same = 0;
  while (first + same < at && same < number.size() &&
         Normalized({(*label)[first + same]}) == Normalized({number[same]})) {
    ++same;
  }
  // The rest is used only if the whole number in the label matches. With "12" there, 1234 adds
  // "34"; with "13" there, only one character agrees and all of 1234 is inserted.
  const String rest = first + same == at ? number.substr(same) : number;
  // Removes the hyphen before the slot if the rest brings its own or if nothing would follow it.
  if (at > 0 && (*label)[at - 1] == u'-' && (rest.empty() || rest[0] == u'-')) {
    label->erase(--at, 1);
  }
  label->insert(at, rest);
  at += rest.size();
  // `at` now stands behind the inserted text. A blank there is always removed, the number sign
  // only when nothing was inserted.
  if (at < label->size() && ((*label)[at] == u' ' || (rest.empty() && (*label)[at] == kNumberSign)))
    label->erase(at, 1);
}

void SuggestionSearch::AddAliasRecord(const SuggestionRecord& candidate, const SLabelItem& item,
                                      FittedLabel label, Records* shown) {
  constexpr float kLeastScore = 0.6f;
  SuggestionRecord record = candidate;
  record.text = std::move(label.text);
  record.search_label = candidate.text;
  // From here on the record carries the number of the display label. Lookups by search label, such
  // as the one for cells, still need candidate.id.
  record.id = item.text_index;
  record.rank = record.alias_rank = item.rank;
  record.score_input = label.score;
  record.house_number_inserted = label.has_house_number;

  uint32_t nearest = kNoId;
  NearestPoint point;
  if (!item.pairs.empty()) {
    index_.proximity.FindNearest(item.pairs, &nearest, &point, &record.distance);
    const GeoBox* extent = index_.proximity.GetExtent();
    // The nearest point decides about the extent: a label whose point lies outside is dropped
    // before it can enter a group.
    if (point.found && extent && !extent->Contains(point)) return;
  }

  MagicKeyRecord& key = record.magic_key;
  String categories;
  for (const String& name : categories_) categories += (categories.empty() ? u"" : u",") + name;
  key.category = categories_.empty() ? words_.category : categories;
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
  CellSummary cells;
  // An area of cells describes the place only when no single nearest record was found.
  if (index_.has_geohash_keys && nearest == kNoId &&
      index_.proximity.CollectCellCandidates(candidate.id, &cells) && cells.any) {
    key.location = MakeKeyArea(cells);
  }

  if (!type_names_.empty()) {
    const auto name = type_names_.find(item.type_code);
    record.search_label += u" + " + (name != type_names_.end() ? name->second : categories);
  }
  // Needs the rank, text score and distance set above, so changes to these fields belong before
  // this call.
  record.integral_score = CalcIntegralScore(record, index_.rank_scale);
  if (record.integral_score < kLeastScore) return;
  if (!item.ids.empty()) {
    // The first group stored for a label stays, even if another candidate leads to the same label
    // later. Labels that were dropped above have no group and thus cannot beat others.
    alias_groups_.try_emplace(
        record.id,
        AliasGroup{record.integral_score, item.rank, {item.ids.begin(), item.ids.end()}});
  }
  shown->push_back(std::move(record));
}

// ---- One of each group -------------------------------------------------------------------------

SuggestionSearch::Records SuggestionSearch::SelectCandidates(const Records& shown) const {
  Records selected;
  std::set<uint32_t> excluded;
  std::set<String> texts;
  // Whether a label may stand for its group. Others of the group that it beats are excluded.
  const auto wins = [&](const SuggestionRecord& record, const AliasGroup& group) {
    // Main labels go in with their mark and so do not match a plain record number. This shuts out
    // only the plain ones; the loop below judges the main ones. The exclusions hold even if this
    // record loses.
    excluded.insert(group.related.begin(), group.related.end());
    // Also stops a label that came up before through another candidate.
    if (!excluded.insert(record.id).second) return false;
    const bool is_main = group.related.contains(record.id | kMainLabel);
    // Marked numbers are the last ones in the set, so the backward loop can end at the first plain
    // one. A main label may meet itself here: it ties, its rank is not lower than its own, and the
    // loop goes on.
    for (auto id = group.related.rbegin(); id != group.related.rend() && *id >= kMainLabel; ++id) {
      const auto other = alias_groups_.find(*id & ~kMainLabel);
      if (other == alias_groups_.end()) continue;
      const AliasGroup& rival = other->second;
      if (record.integral_score > rival.score) {
        excluded.insert(other->first);
      } else if (record.integral_score == rival.score && is_main) {
        // On a tie between main labels, the rival is excluded only if this label has the lower
        // rank number or none. Otherwise both may be shown.
        if (record.alias_rank == kNoId || record.alias_rank < rival.rank) {
          excluded.insert(other->first);
        }
      } else {
        return false;
      }
    }
    return true;
  };
  for (const SuggestionRecord& record : shown) {
    if (selected.size() >= most_) break;
    const auto group = alias_groups_.find(record.id);
    if (group != alias_groups_.end() && !wins(record, group->second)) continue;
    // A repeated text would use up one of the most_ places.
    if (index_.has_postal_codes && !texts.insert(record.text).second) continue;
    selected.push_back(record);
  }
  if (index_.has_house_numbers || index_.has_postal_codes) {
    for (SuggestionRecord& record : selected) {
      // The rank has done its work in the choice above. The score is calculated again without it
      // before MergeCandidates compares these records with the other lists; alias_rank keeps the
      // old value.
      record.rank = kNoId;
      record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    }
  }
  return selected;
}

void SuggestionSearch::TraceAliases(const Records& shown) const {
  // Returns early, since building the text takes a lookup for each related label.
  if (!timer_.Writes()) return;
  String text = u"Aliases info:";
  const auto flag = [](bool value) { return value ? u"1" : u"0"; };
  for (const SuggestionRecord& record : shown) {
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
  timer_.Log(text);
}

}  // namespace Vrel
