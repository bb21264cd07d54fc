// From the labels of the records to display labels, search labels and search keys.

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "build/vector_files.h"
#include "index/structures/dictionary/gg_std_hash_calculator.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "storage/sort/external_sort.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

constexpr size_t kMostWords = 16;  // of a label, by which it is found
constexpr char16_t kLabelSeparators[] = u" ,";

// "Main Street (Old Town) 12": "Main Street   12".
String WithoutParentheses(std::u16string_view text) {
  String shorter(text);
  const size_t open = shorter.find(u'('), close = shorter.find(u')', open);
  if (open != String::npos && close != String::npos) {
    shorter.replace(open, close + 1 - open, u" ");
  }
  return shorter;
}

}  // namespace

void LocatorSteps::BuildIntermediateSource() {
  const CallTrace trace("IndexBuilder::_BuildIntermediateSourceForLocator", log_);
  const String& country = locator_.country_code;
  Log(u"%s - start building index for %s", country, locator_.name);
  Log(u"%s - store house number pos : %s", country,
      locator_.store_house_numbers ? "true" : "false");
  Log(u"%s - store postal code pos : %s", country, locator_.store_postal_codes ? "true" : "false");
  const struct {
    void (LocatorSteps::*run)();
    const char16_t* done;
  } steps[] = {{&LocatorSteps::ReadLabels, nullptr},
               {&LocatorSteps::PrepareSearchLabels, u" - search labels preparation done"},
               {&LocatorSteps::CombineStreetGeohashes, nullptr},
               {&LocatorSteps::SwitchToDisplayTexts, nullptr},
               {&LocatorSteps::PrepareDisplayLabels, u" - display labels stored"},
               {&LocatorSteps::StoreUniqueSearchLabels, u" - search labels stored"},
               {&LocatorSteps::StoreRecordsOfLabels, nullptr},
               {&LocatorSteps::NumberRecordSources, nullptr},
               {&LocatorSteps::StoreRecordsInfo, nullptr},
               {&LocatorSteps::GenerateSearchKeys, nullptr},
               {&LocatorSteps::StoreUniqueGeohashes, nullptr}};
  for (const auto& step : steps) {
    (this->*step.run)();
    if (step.done) Log(u"%s%s", country, step.done);
    CheckCancel();
  }
  Log(u"%s: intermediate index building done", country);
}

// ---- Labels ------------------------------------------------------------------------------------

void LocatorSteps::ReadLabels() {
  texts_ = ReadLinesFile(locator_.label_file);
  const auto check_count = [&](const CLines& lines, const String& path) {
    if (lines.GetCount() == locator_.record_count) return;
    throw StatusError{
        FailWith(E_FAIL, u"The file " + path + u" has not one line for each record.")};
  };
  check_count(texts_, locator_.label_file);
  if (FileExists(locator_.label_address_file)) {
    addresses_ = ReadLinesFile(locator_.label_address_file);
    check_count(addresses_, locator_.label_address_file);
    has_second_.resize(locator_.record_count);
  }
  LogMemoryStatus(log_, "Labels readed");
  labels_.clear();
  labels_.reserve(locator_.record_count);
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    const char16_t* text = texts_[record];
    if (*text) labels_.push_back({text, record});
    if (!has_second_.empty() && record % kRecordsBetweenLines == 0) {
      Log(u"%s - source records analyzing %u of %u", locator_.country_code, record,
          locator_.record_count);
    }
    if (has_second_.empty() || AreLabelsSimilar(text, addresses_[record])) continue;
    has_second_[record] = true;
    labels_.push_back({addresses_[record], record});
    labels_.back().is_second = true;
  }
  if (!has_second_.empty()) LogSecondLabels();
  if (labels_.empty()) throw StatusError{FailWith(E_FAIL, u"No record has a label.")};
}

void LocatorSteps::LogSecondLabels() const {
  const String& country = locator_.country_code;
  const uint64_t records = locator_.record_count;
  const uint64_t second = std::count(has_second_.begin(), has_second_.end(), true);
  Log(u"%s - source records to process: %u", country, records);
  Log(u"%s - diff labels added as new records: %u", country, second);
  Log(u"%s - total records to process: %u", country, records + second);
}

bool LocatorSteps::AreLabelsSimilar(const char16_t* label, const char16_t* address) const {
  if (!*address || CompareNoCase(label, address) == 0) return true;
  const StringArray a = words_.GetSearchWords(WithoutParentheses(label));
  const StringArray b = words_.GetSearchWords(WithoutParentheses(address));
  const auto& [fewer, more] = a.size() <= b.size() ? std::tie(a, b) : std::tie(b, a);
  const size_t same_first =
      std::mismatch(fewer.begin(), fewer.end(), more.begin()).first - fewer.begin();
  if (same_first == fewer.size()) return true;
  if (same_first == 0) return false;
  constexpr size_t kFewWords = 5;
  if (fewer.back() == more.back() || fewer.size() - same_first < kFewWords) return true;
  const size_t common =
      std::count_if(fewer.begin(), fewer.end(), [&more = more](const String& word) {
        return std::find(more.begin(), more.end(), word) != more.end();
      });
  return 4 * common > a.size() + b.size();
}

void LocatorSteps::SortLabels() {
  std::sort(labels_.begin(), labels_.end(), [](const SLabelRecord& a, const SLabelRecord& b) {
    if (a.text != b.text) {
      if (WideTextLess(a.text, b.text)) return true;
      if (WideTextLess(b.text, a.text)) return false;
    }
    return a.display_label < b.display_label;
  });
}

String LocatorSteps::MakeSearchText(const char16_t* label) const {
  constexpr size_t kShortText = 50, kLongestText = 128;
  const String text = JoinWords(words_.GetSearchWords(label));
  if (text.size() <= kShortText) return text;
  StringArray words = SplitWordsCJK(text, kLabelSeparators);
  if (words.size() > kMostWords) words.resize(kMostWords);
  size_t length = 0, count = 0;
  for (const String& word : words) {
    length += word.size() + (count > 0 ? 1 : 0);
    if (length > kLongestText && count > 0) break;
    ++count;
  }
  words.resize(count);
  return JoinWords(words);
}

void LocatorSteps::PrepareSearchLabels() {
  const CallTrace trace("IndexBuilder::_PrepareSearchLabels", log_);
  Log(u"Storing search labels...");
  SortLabels();
  if (locator_.store_postal_codes) postal_codes_ = LoadPositions(u"pc");
  CLinesFile file(locator_.GetIntermediatePath(u"search_labels"));
  const char16_t* last = nullptr;
  String last_address;  // the label before without its postal code
  for (SLabelRecord& label : labels_) {
    if (last && std::u16string_view(label.text) == last) {
      label.is_repeated = true;
    } else {
      CheckCancel(file.GetCount());
      file.WriteLine(MakeSearchText(label.text));
      if (!postal_codes_.empty()) {
        String address = label.text;
        const uint16_t span = postal_codes_[label.record];
        if (span != 0xFFFF) RemoveLabelSpan(span & 0xFF, span >> 8, &address);
        label.is_repeated = last && address == last_address;
        last_address = std::move(address);
      }
      last = label.text;
    }
    label.search_label = static_cast<uint32_t>(file.GetCount() - 1);
  }
  file.Finish();
}

std::vector<uint16_t> LocatorSteps::LoadPositions(const char16_t* extension) const {
  const String path = locator_.label_file + extension;
  std::vector<uint16_t> positions;
  if (!FileExists(path)) return positions;
  if (!ReadUInt16VectorFile(path, &positions) || positions.size() != locator_.record_count) {
    throw StatusError{FailWith(E_FAIL, u"The file " + path + u" is damaged or not whole.")};
  }
  return positions;
}

void LocatorSteps::SwitchToDisplayTexts() {
  if (has_second_.empty()) return;
  for (SLabelRecord& label : labels_) {
    const char16_t* address = addresses_[label.record];
    if (*address && (label.is_second || !has_second_[label.record])) label.text = address;
  }
  SortLabels();
}

void LocatorSteps::StoreDistinctTexts(const char16_t* name, uint32_t SLabelRecord::*member) {
  CLinesFile file(locator_.GetIntermediatePath(name));
  const char16_t* last = nullptr;
  for (SLabelRecord& label : labels_) {
    if (!last || std::u16string_view(label.text) != last) file.WriteLine(last = label.text);
    label.*member = static_cast<uint32_t>(file.GetCount() - 1);
  }
  file.Finish();
}

void LocatorSteps::PrepareDisplayLabels() {
  const CallTrace trace("IndexBuilder::_PrepareDisplayLabels", log_);
  Log(u"Storing display labels...");
  StoreDistinctTexts(u"uniq_labels", &SLabelRecord::display_label);
  texts_ = {};  // gives the memory back
  addresses_ = {};
  has_second_ = {};
}

void LocatorSteps::StoreUniqueSearchLabels() {
  LogMemoryStatus(log_, "Store unique labels");
  const CallTrace trace("IndexBuilder::_StoreUniqueSearchLabels", log_);
  Log(u"Loading unique search labels...");
  const CLines texts = ReadLinesFile(locator_.GetIntermediatePath(u"search_labels"));
  for (SLabelRecord& label : labels_) label.text = texts[label.search_label];
  SortLabels();
  StoreDistinctTexts(u"search_labels", &SLabelRecord::search_label);
  for (SLabelRecord& label : labels_) label.text = nullptr;
}

// Labels have no house numbers: the records tell which houses a street has.
void LocatorSteps::StoreRecordsOfLabels() {
  if (!locator_.store_house_numbers) return;
  CIntermediateWriter file(locator_.GetIntermediatePath(u"records"), 1);
  for (const SLabelRecord& label : labels_) {
    file.WriteUInt32(label.display_label);
    file.WriteUInt32(label.record);
  }
  file.Finish({labels_.size()});
}

// ---- Groups ------------------------------------------------------------------------------------

void LocatorSteps::NumberRecordSources() {
  groups_.resize(locator_.record_count);
  std::iota(groups_.begin(), groups_.end(), 0);  // each record alone, unless the file says more
  uint32_t count = locator_.record_count;
  std::vector<uint64_t> ids;
  if (ReadUInt64VectorFile(locator_.label_file + u"id", &ids) && ids.size() == groups_.size()) {
    std::vector<uint64_t> distinct = ids;
    std::sort(distinct.begin(), distinct.end());
    distinct.erase(std::unique(distinct.begin(), distinct.end()), distinct.end());
    if (distinct.size() > 1) {
      for (size_t i = 0; i < ids.size(); ++i) {
        groups_[i] = static_cast<uint32_t>(
            std::lower_bound(distinct.begin(), distinct.end(), ids[i]) - distinct.begin());
      }
      count = static_cast<uint32_t>(distinct.size());
    }
  }

  group_starts_.assign(size_t{count} + 1, 0);
  for (const SLabelRecord& label : labels_) ++group_starts_[groups_[label.record]];
  std::exclusive_scan(group_starts_.begin(), group_starts_.end(), group_starts_.begin(), 0u);
  group_labels_.resize(labels_.size());
  std::vector<uint32_t> next = group_starts_;
  for (const SLabelRecord& label : labels_) {
    group_labels_[next[groups_[label.record]]++] = label.display_label;
  }
}

// ---- Search keys -------------------------------------------------------------------------------

namespace {

// The keys of a label, each with a number that orders the labels of one key: those whose first
// choice of words gives the key come first.
class LabelKeys {
 public:
  explicit LabelKeys(const CIndexGenerator& words) : words_(words) {}

  // For a gazetteer `rank` takes the place of that number.
  const std::vector<UInt64Pair>& Make(const StringArray& label_words, uint32_t label,
                                      const uint32_t* rank) {
    keys_.clear();
    const auto choices = words_.ExpandEntryLists(label_words);
    const float step = 0.9f / static_cast<float>(choices.size());
    float weight = 1.0f;
    for (const auto& choice : choices) {
      if (!IsWorthAKey(choice)) continue;
      const uint32_t order = rank ? *rank : 0xFFFFFFFF - ToFraction(weight);
      keys_.push_back({HashText(choice.text), uint64_t{order} << 32 | label});
      weight -= step;
    }
    std::sort(keys_.begin(), keys_.end(), PairLess64());
    keys_.erase(
        std::unique(keys_.begin(), keys_.end(),
                    [](const UInt64Pair& a, const UInt64Pair& b) { return a.first == b.first; }),
        keys_.end());
    return keys_;
  }

 private:
  static uint32_t ToFraction(float weight) {
    const float scaled = weight * 4294967296.0f;
    return scaled >= 4294967296.0f ? 0xFFFFFFFF : static_cast<uint32_t>(scaled);
  }
  bool IsWorthAKey(const CIndexGenerator::WordGroup& choice) const {
    if (choice.weight == 1) return choice.text.size() > 1 && !words_.IsIgnorableWord(choice.text);
    const StringArray words = SplitWords(choice.text, u" ");
    return !std::all_of(words.begin(), words.end(),
                        [&](const String& word) { return words_.IsIgnorableWord(word); });
  }

  const CIndexGenerator& words_;
  std::vector<UInt64Pair> keys_;
};

}  // namespace

void LocatorSteps::GenerateSearchKeys() {
  const CallTrace trace("IndexBuilder::_GenerateSearchKeys", log_);
  CTmpFileArray<UInt64Pair> keys;
  keys.Create(locator_.GetIntermediatePath(u"search_keys"));
  std::unordered_set<String> texts;  // of all words
  LabelKeys label_keys(words_);
  CLinkedItemsReader labels(locator_.GetIntermediatePath(u"search_labels"), false);
  for (uint32_t label = 0; labels.Next(); ++label) {
    CheckCancel(label);
    StringArray words = SplitWordsCJK(labels.GetKey(), kLabelSeparators);
    texts.insert(words.begin(), words.end());
    if (words.size() > kMostWords) words.resize(kMostWords);
    const uint32_t rank = locator_.ranks.empty() ? 0xFFFFFFFF : locator_.ranks[label];
    for (const UInt64Pair& key :
         label_keys.Make(words, label, locator_.is_gazetteer ? &rank : nullptr)) {
      keys.Append(key);
    }
  }
  std::vector<std::u16string_view> sorted_words(texts.begin(), texts.end());
  std::sort(sorted_words.begin(), sorted_words.end());
  CLinesFile word_file(locator_.GetIntermediatePath(u"wl"));
  for (const std::u16string_view word : sorted_words) word_file.WriteLine(word);
  word_file.Finish();

  ExternalSort(keys, PairLess64());
  CIntermediateWriter file(locator_.GetIntermediatePath(u"sk"), 1);
  uint64_t groups = 0;
  for (uint64_t begin = 0, end; begin < keys.GetCount(); begin = end, ++groups) {
    const uint64_t key = keys.At(begin).first;
    for (end = begin + 1; end < keys.GetCount() && keys.At(end).first == key;) ++end;
    file.WriteUInt64(key);
    file.WriteUInt32(static_cast<uint32_t>(end - begin));
    for (uint64_t i = begin; i < end; ++i) file.WriteUInt64(keys.At(i).second);
  }
  file.Finish({groups});
}

}  // namespace Vrel
