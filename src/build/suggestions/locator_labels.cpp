// From the labels of the records to display labels, search labels and search keys.

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "storage/sort/external_sort.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

// Turns a locator's label lines into numbered lists of texts and an index of hashed search keys.
// Reading puts each label into labels_ and its text into texts_ in the same order, so once the
// texts are sorted their numbers can be handed back label by label. A label's search_label first
// holds the number of its text and later that of its search text; labels_ is sorted again after
// each change. Text files are written in number order, so a line's position is its number. The
// steps share these members and depend on the order of the table in BuildIntermediateSource.
constexpr size_t kMostWords = 16;  // of a label, by which it is found
// Used both to shorten a search text and to split it for its keys, so the two count words alike.
constexpr char16_t kLabelSeparators[] = u" ,";

// "Main Street (Old Town) 12": "Main Street   12".
String WithoutParentheses(std::u16string_view text) {
  String shorter(text);
  // Without a "(" the second search starts at npos and finds nothing. A ")" ahead of the first "("
  // does not count, so "a) b (c" stays as it is.
  const size_t open = shorter.find(u'('), close = shorter.find(u')', open);
  if (open != String::npos && close != String::npos) {
    shorter.replace(open, close + 1 - open, u" ");
  }
  return shorter;
}

// Compares both label numbers as one 64-bit value, so {1, 9} comes before {2, 0}; the record
// breaks ties. After a sort the labels of one search label lie together, and within them those of
// one display label, which the loops over labels_ build on.
struct LabelLess {
  bool operator()(const SLabelRecord& a, const SLabelRecord& b) const {
    const auto joined = [](const SLabelRecord& label) {
      return uint64_t{label.search_label} << 32 | label.display_label;
    };
    return joined(a) != joined(b) ? joined(a) < joined(b) : a.record < b.record;
  }
};

}  // namespace

void LocatorSteps::BuildIntermediateSource() {
  const CallTrace trace("IndexBuilder::_BuildIntermediateSourceForLocator", log_);
  const String& country = locator_.country_code;
  Log(u"%s - start building index for %s", country, locator_.name);
  Log(u"%s - store house number pos : %s", country,
      locator_.store_house_numbers ? "true" : "false");
  Log(u"%s - store postal code pos : %s", country, locator_.store_postal_codes ? "true" : "false");
  // The order matters: FindStreets sorts the shown texts that PrepareDisplayLabels writes, and
  // StoreUniqueSearchLabels frees all texts, so whatever needs them has to run before it.
  // GenerateSearchKeys reads the file of search labels back.
  const struct {
    void (LocatorSteps::*run)();
    const char16_t* done;
  } steps[] = {{&LocatorSteps::ReadLabels, nullptr},
               {&LocatorSteps::PrepareSearchLabels, u" - search labels preparation done"},
               {&LocatorSteps::FindStreets, nullptr},
               {&LocatorSteps::PrepareDisplayLabels, u" - display labels stored"},
               {&LocatorSteps::StoreUniqueSearchLabels, u" - search labels stored"},
               {&LocatorSteps::StoreRecordsOfLabels, nullptr},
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

String LocatorSteps::GetFolder() const {
  return FileSystemPath(locator_.label_file).GetPath(false);
}

void LocatorSteps::ReadLabels() {
  // Texts and addresses are read side by side, line n for record n, so a file with another number
  // of lines cannot be matched to the records and ends the build.
  const auto open = [&](const String& path) {
    CLinkedItemsReader lines(path, false);
    if (lines.GetCount() == locator_.record_count) return lines;
    throw StatusError{
        FailWith(E_FAIL, u"The file " + path + u" has not one line for each record.")};
  };
  CLinkedItemsReader texts = open(locator_.label_file);
  std::optional<CLinkedItemsReader> addresses;
  if (FileExists(locator_.label_address_file)) addresses = open(locator_.label_address_file);
  std::optional<CIntermediateReader> house_numbers, postal_codes, features = OpenFeatures();
  if (locator_.store_house_numbers) house_numbers = OpenNumbers(u"hn", 2);
  if (locator_.store_postal_codes) postal_codes = OpenNumbers(u"pc", 2);
  has_house_numbers_ = house_numbers.has_value();
  has_postal_codes_ = postal_codes.has_value();

  texts_.emplace(GetFolder());
  if (addresses) shown_texts_.emplace(GetFolder());
  labels_.Create(locator_.GetIntermediatePath(u"labels"));
  uint64_t second = 0;
  const String none;
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    CheckCancel(record);
    // Every reader moves on once for each record, even if the label turns out empty and is
    // dropped; otherwise later records would get the values of their neighbours.
    texts.Next();
    if (addresses) addresses->Next();
    const String& text = texts.GetKey();
    const String& address = addresses ? addresses->GetKey() : none;
    // Both label numbers stay 0 until FindStreets. With the record as its feature, a record is
    // related to no other unless a file of features says so.
    SLabelRecord label{0, 0, record, 0xFFFF, 0xFFFF, record};
    if (house_numbers) label.house_number = house_numbers->ReadUInt16();
    if (postal_codes) label.postal_code = postal_codes->ReadUInt16();
    if (features) label.feature = features->ReadUInt64();
    // Texts, shown texts and labels grow together. FindStreets takes the numbers back in this
    // order, so an empty label must be skipped in all of them.
    const auto add = [&](const String& label_text, const String& shown) {
      if (label_text.empty()) return;
      texts_->Add(label_text);
      if (addresses) shown_texts_->Add(shown);
      labels_.Append(label);
    };
    if (addresses && record % kRecordsBetweenLines == 0) {
      Log(u"%s - source records analyzing %u of %u", locator_.country_code, record,
          locator_.record_count);
    }
    // A similar address only replaces what is shown: the record is found by its text and displayed
    // with its address. A different one becomes a second label of the same record, and then each
    // label shows its own text.
    const bool has_second = addresses && !AreLabelsSimilar(text.c_str(), address.c_str());
    add(text, has_second || address.empty() ? text : address);
    if (has_second) add(address, address);
    second += has_second;
  }
  if (addresses) LogSecondLabels(second);
  LogMemoryStatus(log_, "Labels readed");
  if (labels_.GetCount() == 0) throw StatusError{FailWith(E_FAIL, u"No record has a label.")};
}

// The file starts with a 64-bit count that must equal the number of records; the numbers follow in
// record order. The returned reader already stands at the first of them.
std::optional<CIntermediateReader> LocatorSteps::OpenNumbers(const char16_t* extension,
                                                             uint64_t size) const {
  const String path = locator_.label_file + extension;
  if (!FileExists(path)) return std::nullopt;
  CIntermediateReader numbers(path);
  if (numbers.ReadUInt64() != locator_.record_count) numbers.Refuse();
  numbers.CheckRoom(locator_.record_count, size);
  return numbers;
}

// Where all records have the same number, or the file is no good, each stands for itself.
std::optional<CIntermediateReader> LocatorSteps::OpenFeatures() const {
  std::optional<CIntermediateReader> features;
  // A failure in here leaves `features` empty instead of ending the build, since relations between
  // records are optional.
  Guard([&] {
    auto numbers = OpenNumbers(u"id", 8);
    if (!numbers) return;
    const uint64_t first = numbers->ReadUInt64();
    // Looks for the first number that differs. With 7, 7, 9 it stops at record 2 of 3 and the file
    // counts; with 7, 7, 7 it reaches 3 and the file is ignored.
    uint32_t record = 1;
    while (record < locator_.record_count && numbers->ReadUInt64() == first) ++record;
    // Opened anew because the comparison has used up the first numbers of the other reader.
    if (record < locator_.record_count) features = OpenNumbers(u"id", 8);
  });
  return features;
}

void LocatorSteps::LogSecondLabels(uint64_t count) const {
  const String& country = locator_.country_code;
  const uint64_t records = locator_.record_count;
  Log(u"%s - source records to process: %u", country, records);
  Log(u"%s - diff labels added as new records: %u", country, count);
  Log(u"%s - total records to process: %u", country, records + count);
}

// Decides whether a record needs a second label. Words are compared after parentheses are taken
// out, from the cheapest test to the costliest.
bool LocatorSteps::AreLabelsSimilar(const char16_t* label, const char16_t* address) const {
  if (!*address || CompareNoCase(label, address) == 0) return true;
  const StringArray a = words_.GetSearchWords(WithoutParentheses(label));
  const StringArray b = words_.GetSearchWords(WithoutParentheses(address));
  // std::mismatch below gets no end for its second range, so the shorter list has to be the first.
  const auto& [fewer, more] = a.size() <= b.size() ? std::tie(a, b) : std::tie(b, a);
  const size_t same_first =
      std::mismatch(fewer.begin(), fewer.end(), more.begin()).first - fewer.begin();
  // The shorter list is the beginning of the longer one, or has no words at all.
  if (same_first == fewer.size()) return true;
  if (same_first == 0) return false;
  constexpr size_t kFewWords = 5;
  // Here the first words agree. The same last word is enough, and so are fewer than five words
  // left after the common start: lists of three words that share only the first are similar.
  if (fewer.back() == more.back() || fewer.size() - same_first < kFewWords) return true;
  const size_t common =
      std::count_if(fewer.begin(), fewer.end(), [&more = more](const String& word) {
        return std::find(more.begin(), more.end(), word) != more.end();
      });
  // The shared words must exceed half the average length of the lists: with 8 and 10 words, 5 are
  // enough (20 > 18) but 4 are not (16 < 18).
  return 4 * common > a.size() + b.size();
}

// Short texts pass unchanged, even with more than kMostWords words. Longer ones are cut at a word,
// first by number of words and then by length.
String LocatorSteps::MakeSearchText(const char16_t* label) const {
  constexpr size_t kShortText = 50, kLongestText = 128;
  const String text = JoinWords(words_.GetSearchWords(label));
  if (text.size() <= kShortText) return text;
  StringArray words = SplitWordsCJK(text, kLabelSeparators);
  if (words.size() > kMostWords) words.resize(kMostWords);
  size_t length = 0, count = 0;
  for (const String& word : words) {
    length += word.size() + (count > 0 ? 1 : 0);
    // The length includes one separator between words: lengths 100, 27 and 5 give 100, 128 and
    // 134, so two words stay. The first word is kept however long it is, so the result does not
    // become empty here.
    if (length > kLongestText && count > 0) break;
    ++count;
  }
  words.resize(count);
  return JoinWords(words);
}

void LocatorSteps::PrepareSearchLabels() {
  const CallTrace trace("IndexBuilder::_PrepareSearchLabels", log_);
  Log(u"Storing search labels...");
  texts_->Sort();
  search_texts_.emplace(GetFolder());
  // Goes over the sorted, distinct texts, so the search text added as number i belongs to text i.
  // StoreUniqueSearchLabels relies on this to get from one to the other.
  for (uint64_t i = 0; i < texts_->GetCount(); ++i) {
    CheckCancel(i);
    search_texts_->Add(MakeSearchText(texts_->Get(i).c_str()));
  }
}

void LocatorSteps::StoreTexts(const char16_t* file, TextNumbers& texts) const {
  CLinesFile lines(locator_.GetIntermediatePath(file));
  for (uint64_t i = 0; i < texts.GetCount(); ++i) lines.WriteLine(texts.Get(i));
  lines.Finish();
}

// Without an address file the texts themselves are shown, and FindStreets has then given each
// label the same number for both. The lines match the display_label numbers in either case.
void LocatorSteps::PrepareDisplayLabels() {
  const CallTrace trace("IndexBuilder::_PrepareDisplayLabels", log_);
  Log(u"Storing display labels...");
  StoreTexts(u"uniq_labels", shown_texts_ ? *shown_texts_ : *texts_);
}

// Of the sorted texts, those of one street follow each other.
void LocatorSteps::FindStreets() {
  Log(u"Start combine geohashes for streets %s", locator_.name);
  if (shown_texts_) shown_texts_->Sort();
  // Next() hands out the numbers in the order in which ReadLabels added the texts, so labels_ must
  // not be sorted before this loop is through.
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    SLabelRecord label = labels_.At(i);
    label.search_label = texts_->Next();
    label.display_label = shown_texts_ ? shown_texts_->Next() : label.search_label;
    labels_.Set(i, label);
  }
  ExternalSort(labels_, LabelLess());

  street_labels_.Create(locator_.GetIntermediatePath(u"street_labels"));
  record_streets_.Create(locator_.GetIntermediatePath(u"record_streets"));
  String last_text;
  uint32_t street = 0;
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    const SLabelRecord label = labels_.At(i);
    // Text numbers have no gaps and now ascend, so this holds just for the first label of each
    // text. Entry n of street_labels_ thus belongs to text n.
    if (label.search_label == street_labels_.GetCount()) {
      String text = texts_->Get(label.search_label);
      // Place and length of the postal code share the number: 0x0507 means 5 characters from place
      // 7. Texts that differ only there become equal once it is cut out.
      const uint16_t span = label.postal_code;
      if (span != 0xFFFF) RemoveLabelSpan(span & 0xFF, span >> 8, &text);
      // The first text opens street 0; without the test of `i` it could open street 1.
      street += i > 0 && text != last_text;
      last_text = std::move(text);
      street_labels_.Append({street, label.search_label});
    }
    // Written for each label, so a record with two labels can belong to two streets.
    record_streets_.Append({label.record, street});
  }
  LogMemoryStatus(log_, "End combine geohashes for streets");
}

// Replaces text numbers by numbers of search texts, in the labels and in the streets. Texts that
// differ only in what a search ignores get the same number here.
void LocatorSteps::StoreUniqueSearchLabels() {
  LogMemoryStatus(log_, "Store unique labels");
  const CallTrace trace("IndexBuilder::_StoreUniqueSearchLabels", log_);
  Log(u"Loading unique search labels...");
  search_texts_->Sort();
  StoreTexts(u"search_labels", *search_texts_);
  // Both lists have the labels in the order of their texts.
  for (uint64_t text = 0, i = 0; text < street_labels_.GetCount(); ++text) {
    CheckCancel(text);
    const uint32_t number = search_texts_->Next();
    street_labels_.Set(text, {street_labels_.At(text).first, number});
    // `i` runs on across the texts, so labels_ is passed through once. Labels already renumbered
    // lie behind it and are not compared again.
    for (; i < labels_.GetCount(); ++i) {
      SLabelRecord label = labels_.At(i);
      if (label.search_label != text) break;
      label.search_label = number;
      labels_.Set(i, label);
    }
  }
  // The new numbers follow another order: if texts 0, 1 and 2 have search labels 1, 0 and 1, the
  // labels of text 1 must now come first.
  ExternalSort(labels_, LabelLess());
  texts_.reset();  // gives memory and disk back
  shown_texts_.reset();
  search_texts_.reset();
}

// Labels have no house numbers: the records tell which houses a street has.
void LocatorSteps::StoreRecordsOfLabels() {
  if (!locator_.store_house_numbers) return;
  CIntermediateWriter file(locator_.GetIntermediatePath(u"records"), 1);
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    const SLabelRecord label = labels_.At(i);
    // Pairs follow the order of labels_, by search label first, so a display label found under two
    // search labels appears in two separate runs.
    file.WriteUInt32(label.display_label);
    file.WriteUInt32(label.record);
  }
  file.Finish({labels_.GetCount()});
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
    // Only choices that are kept lower the weight, and it stays above 0. With two choices the
    // weights are 1 and 0.55, giving the orders 0 and about 1.93 billion; a smaller order comes
    // first.
    const float step = 0.9f / static_cast<float>(choices.size());
    float weight = 1.0f;
    for (const auto& choice : choices) {
      if (!IsWorthAKey(choice)) continue;
      const uint32_t order = rank ? *rank : 0xFFFFFFFF - ToFraction(weight);
      // The order fills the high half and the label the low half, so comparing the values compares
      // the order first and the label only on a tie.
      keys_.push_back({HashText(choice.text), uint64_t{order} << 32 | label});
      weight -= step;
    }
    // std::unique drops neighbours only, hence the sort. Several choices may lead to the same key,
    // and the label is to be listed under it once.
    std::sort(keys_.begin(), keys_.end(), PairLess64());
    keys_.erase(
        std::unique(keys_.begin(), keys_.end(),
                    [](const UInt64Pair& a, const UInt64Pair& b) { return a.first == b.first; }),
        keys_.end());
    return keys_;
  }

 private:
  static uint32_t ToFraction(float weight) {
    // A weight of 1 scales to 2^32, which does not fit 32 bits, and converting it would be
    // undefined; it is capped at the largest value.
    const float scaled = weight * 4294967296.0f;
    return scaled >= 4294967296.0f ? 0xFFFFFFFF : static_cast<uint32_t>(scaled);
  }
  bool IsWorthAKey(const CIndexGenerator::WordGroup& choice) const {
    // A choice of weight 1 is judged as a whole and needs at least two characters. Others fall out
    // only if each of their words is ignorable, which includes a text without words.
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
    // Taken before the cut below, so the word list also has the words beyond the first kMostWords,
    // which get no key.
    texts.insert(words.begin(), words.end());
    if (words.size() > kMostWords) words.resize(kMostWords);
    // Ranks are looked up by search label, so unless the list is empty it must be filled for all
    // search labels before this step.
    const uint32_t rank = locator_.ranks.empty() ? 0xFFFFFFFF : locator_.ranks[label];
    for (const UInt64Pair& key :
         label_keys.Make(words, label, locator_.is_gazetteer ? &rank : nullptr)) {
      keys.Append(key);
    }
  }
  // The views point into `texts`, which must stay unchanged until the file is written. Sorting
  // makes the file independent of the order of the hash set.
  std::vector<std::u16string_view> sorted_words(texts.begin(), texts.end());
  std::sort(sorted_words.begin(), sorted_words.end());
  CLinesFile word_file(locator_.GetIntermediatePath(u"wl"));
  for (const std::u16string_view word : sorted_words) word_file.WriteLine(word);
  word_file.Finish();

  // Brings the entries of one key together from all labels; the grouping below only compares
  // neighbours.
  ExternalSort(keys, PairLess64());
  CIntermediateWriter file(locator_.GetIntermediatePath(u"sk"), 1);
  uint64_t groups = 0;
  // Each group is the key, the number of its labels and one 64-bit value for each: three labels
  // take 8 + 4 + 24 = 36 bytes. The number of groups is known only at the end and goes to Finish;
  // without keys it is 0.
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
