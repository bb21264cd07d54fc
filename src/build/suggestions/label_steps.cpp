// From the labels of the records to display labels, search labels and search keys.

#include <algorithm>
#include <unordered_set>

#include "build/suggestions/gazetteer_labels.h"
#include "build/suggestions/suggestion_steps.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/writers/suggestion_files.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/record_labels.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

constexpr size_t kMostWords = 16;  // of a label, by which it is found
constexpr char16_t kLabelSeparators[] = u" ,";

// "Main Street (Old Town) 12": "Main Street   12".
String WithoutParentheses(std::u16string_view text) {
  String shorter(text);
  const size_t open = shorter.find(u'('), close = shorter.find(u')', open);
  // A closing parenthesis counts only behind the opening one. Without a pair the text stays as it
  // is, and only the first pair is taken out.
  if (open != String::npos && close != String::npos) {
    shorter.replace(open, close + 1 - open, u" ");
  }
  return shorter;
}

// By search label, display label and record. The steps that go through labels_ in runs, here and
// when the items are stored, rely on this order.
struct LabelLess {
  bool operator()(const SLabelRecord& a, const SLabelRecord& b) const {
    const auto joined = [](const SLabelRecord& label) {
      return uint64_t{label.search_label} << 32 | label.display_label;
    };
    return joined(a) != joined(b) ? joined(a) < joined(b) : a.record < b.record;
  }
};

}  // namespace

// The opened locator calls `receive` for each record in turn, and the lines of the file with shown
// texts, if there is one, are read along with it. Record numbers come only from counting these
// calls, so too many and too few are both errors.
void SuggestionSteps::ReadLabels(const SLocatorInfo& locator, IUnknown* opened,
                                 const LabelOptions& options) {
  const Geocoding::CallTrace trace("IndexBuilder::_DumpLabels", log_);
  const auto fail = [&](HRESULT hr, const Sentence& text) {
    LogLine(log_, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(hr, text)};
  };
  // Options that are not set are passed as null rather than as empty texts.
  const auto text_or_null = [](const String& text) {
    return text.empty() ? nullptr : text.c_str();
  };
  Log(u"Locator %s begin dumping labels", locator.name);
  const auto source = QueryFor<IRecordLabels>(opened);
  if (!source) fail(E_FAIL, {u"Locator %s does not support address extraction", locator.name});
  if (const auto memory = QueryFor<ILocatorMemMgr>(opened)) {
    Check(memory->SetMaxIndexCacheMemoryKB(SLocatorInfo::kIndexMemoryKB));
  }
  CCompFileStream shown_texts(CZStream::kReading);
  if (!locator.shown_texts_file.empty()) {
    shown_texts.Open(locator.shown_texts_file, CCompFileStream::kComponentWords);
    // The file begins with its number of lines and their size in bytes. Only the first is checked;
    // the second is read to get to the text.
    if (shown_texts.Read(64) != locator.record_count) {
      fail(E_FAIL, {u"The file %s has not one line for each record.", locator.shown_texts_file});
    }
    shown_texts.Read(64);
  }

  uint32_t record = 0, empty = 0;
  String shown;
  // Clears what an earlier call left on this thread, so that the reason logged below belongs to
  // this one.
  SetErrorInfo(nullptr);
  const auto receive = [&](const SRecordLabel& label) {
    // Stops before a surplus record gets a number that belongs to the next locator.
    if (record == locator.record_count) throw StatusError{E_UNEXPECTED};
    shown.clear();
    if (shown_texts.IsOpen()) {
      // A line is taken for each record, even when its label is empty, or all later records would
      // be shown with the wrong text.
      for (char16_t unit; (unit = shown_texts.ReadUInt16()) != u'\n';) shown += unit;
    }
    AddLabel(locator, record++, label, shown);
    empty += label.text.empty();
  };
  const HRESULT hr =
      source->ReadLabels(ToVariantBool(has_house_numbers_), ToVariantBool(has_postal_codes_),
                         options.append_country_code ? text_or_null(locator.country_code) : nullptr,
                         text_or_null(options.custom_steps), text_or_null(locator.custom_format),
                         text_or_null(options.format), ToVariantBool(options.trim_spaces), receive);
  if (Failed(hr)) {
    const String reason = TakeErrorText();
    fail(hr,
         Sentence(u"!!! Failed to extract addresses." + (reason.empty() ? u"" : u' ' + reason)));
  }
  if (record != locator.record_count) {
    fail(E_FAIL, {u"The index of the locator %s ends before its last record.", locator.name});
  }
  Log(u"Locator %s has %u zero lines of %u total", locator.name, empty, locator.record_count);
  if (empty > 0) tracker_.ShowMessage(u"Warning on dumping labels - zero lines");
  // Some empty labels only give a warning; a locator with nothing else ends the build.
  if (empty == locator.record_count) {
    constexpr char16_t kText[] =
        u"Error - there is no valid labels in this locator at all. Aborting";
    tracker_.ShowMessage(kText);
    throw StatusError{FailWith(E_FAIL, kText)};
  }
}

// The counterpart of ReadLabels for a gazetteer, which is the first locator. Labels come with a
// shown text and a type. The types are numbered in the order of their texts, and types_ then has
// one number for each record.
void SuggestionSteps::ReadPlaces(bool trim_spaces) {
  shown_texts_.emplace(folder_);
  TextNumbers types(folder_);
  ReadLocatorIndex(locators_[0], [&](CGGDataManager& index) {
    uint32_t record = 0;
    ReadGazetteerLabels(index, words_, trim_spaces, log_,
                        [&](const SRecordLabel& label, const String& shown, const String& type) {
                          AddLabel(locators_[0], record++, label, shown);
                          // Added for each record, even one whose label is empty, since the
                          // numbers are later handed out by record.
                          types.Add(type);
                        });
  });
  types.Sort();
  for (uint32_t record = 0; record < record_count_; ++record) types_.push_back(types.Next());
  StoreFieldDictionary(types.GetTexts(), u"Types", folder_);
}

// Called for each record of each locator. The feature number is made unique over all locators:
// with three of them, feature 7 of the second becomes 7 * 3 + 1 = 22. Feature 0 means none, and
// the inverted record number makes the record a feature of its own.
void SuggestionSteps::AddLabel(const SLocatorInfo& locator, uint32_t record,
                               const SRecordLabel& from, const String& shown) {
  CheckCancel(record);
  // Works only for an element of locators_ itself, not for a copy.
  const size_t place = &locator - locators_.data();
  SLabelRecord label{0, 0, first_records_[place] + record, from.house_number, 0xFFFF, 0};
  if (has_postal_codes_) label.postal_code = from.GetPostalCodeSpan();
  // Those of other locators are other features.
  label.feature = from.feature ? from.feature * locators_.size() + place : ~uint64_t{label.record};
  // When the shown text reads quite differently, the record can be found by both texts.
  const bool has_second = !AreLabelsSimilar(from.text, shown);

  // Texts, shown texts and labels belong together by position alone, so no other call may add
  // between them.
  const std::lock_guard guard(adding_);
  const auto add = [&](const String& text, const String& shown_text) {
    if (text.empty()) return;
    texts_->Add(text);
    if (shown_texts_) shown_texts_->Add(shown_text);
    labels_.Append(label);
  };
  // A label with a similar shown text is displayed as that text. Otherwise each of the two is
  // displayed as itself.
  add(from.text, has_second || shown.empty() ? from.text : shown);
  if (has_second) add(shown, shown);
}

// Tells whether one search label will do for both texts. Compares their search words from the
// front, then the last words, and only for long texts with different ends the share of common
// words.
bool SuggestionSteps::AreLabelsSimilar(const String& label, const String& address) const {
  if (address.empty() || CompareNoCase(label, address) == 0) return true;
  const StringArray a = words_.GetSearchWords(WithoutParentheses(label));
  const StringArray b = words_.GetSearchWords(WithoutParentheses(address));
  // std::mismatch below needs the second list to be at least as long as the first.
  const auto& [fewer, more] = a.size() <= b.size() ? std::tie(a, b) : std::tie(b, a);
  const size_t same_first =
      std::mismatch(fewer.begin(), fewer.end(), more.begin()).first - fewer.begin();
  // The shorter text is the beginning of the longer one, or has no words at all.
  if (same_first == fewer.size()) return true;
  if (same_first == 0) return false;
  constexpr size_t kFewWords = 5;
  // After a common beginning, the same last word or a rest of fewer than 5 words is no real
  // difference.
  if (fewer.back() == more.back() || fewer.size() - same_first < kFewWords) return true;
  const size_t common =
      std::count_if(fewer.begin(), fewer.end(), [&more = more](const String& word) {
        return std::find(more.begin(), more.end(), word) != more.end();
      });
  // More than half of the average length must be common: of 8 and 10 words, 5 are enough (20 > 18)
  // and 4 are not.
  return 4 * common > a.size() + b.size();
}

// Up to 50 units the text stays whole, however many words it has. A longer one is cut between
// words, to at most 16 of them and 128 units.
String SuggestionSteps::MakeSearchText(const String& label) const {
  constexpr size_t kShortText = 50, kLongestText = 128;
  const String text = JoinWords(words_.GetSearchWords(label));
  if (text.size() <= kShortText) return text;
  StringArray words = SplitWordsCJK(text, kLabelSeparators);
  if (words.size() > kMostWords) words.resize(kMostWords);
  size_t length = 0, count = 0;
  for (const String& word : words) {
    length += word.size() + (count > 0 ? 1 : 0);
    // The first word stays even when it is too long by itself. Words of 60, 60 and 10 units need
    // 60, 121 and 132 with their blanks, so two are kept.
    if (length > kLongestText && count > 0) break;
    ++count;
  }
  words.resize(count);
  return JoinWords(words);
}

// To be called when all labels have been added. The search texts are added in the order of the
// sorted texts, and StoreSearchLabels relies on that when it takes their numbers.
void SuggestionSteps::MakeSearchLabels() {
  texts_->Sort();
  search_texts_.emplace(folder_);
  CFileStringStorage& texts = texts_->GetTexts();
  for (uint64_t i = 0; i < texts.GetCount(); ++i) {
    CheckCancel(i);
    search_texts_->Add(MakeSearchText(texts.Get(i)));
  }
}

// Of the sorted texts, those of one street follow each other.
void SuggestionSteps::FindStreets() {
  if (shown_texts_) shown_texts_->Sort();
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    SLabelRecord label = labels_.At(i);
    // The numbers come in the order in which the texts were added, so labels_ may be sorted only
    // after this loop. For now search_label is the number of the whole text; StoreSearchLabels
    // replaces it.
    label.search_label = texts_->Next();
    label.display_label = shown_texts_ ? shown_texts_->Next() : label.search_label;
    labels_.Set(i, label);
  }
  ExternalSort(labels_, LabelLess());

  street_labels_.Create(ScratchPath(u"street_labels"));
  record_streets_.Create(ScratchPath(u"record_streets"));
  String last_text;
  uint32_t street = 0;
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    const SLabelRecord label = labels_.At(i);
    // The list has one entry for each text so far, so a number equal to its length is a text seen
    // for the first time.
    if (label.search_label == street_labels_.GetCount()) {
      String text = texts_->GetTexts().Get(label.search_label);
      const uint16_t span = label.postal_code;
      // Without their postal codes, texts that differ only there become equal and share a street.
      if (span != 0xFFFF) RemoveLabelSpan(span & 0xFF, span >> 8, &text);
      // The first text has nothing before it and keeps street 0.
      street += i > 0 && text != last_text;
      last_text = std::move(text);
      street_labels_.Append({street, label.search_label});
    }
    record_streets_.Append({label.record, street});
  }
}

void SuggestionSteps::StoreDisplayLabels() {
  // Display labels are numbered by the shown texts where there are any, else by the labels
  // themselves, as in FindStreets.
  CFileStringStorage& texts = (shown_texts_ ? shown_texts_ : texts_)->GetTexts();
  Log(u"Display labels = %u", texts.GetCount());
  BuildAddressLabels(texts, folder_);
  // Kept for FindRelatedLabels, which compares first units after the texts are gone. AddLabel lets
  // no empty text in, so there is a first unit.
  for (uint64_t i = 0; i < texts.GetCount(); ++i) first_units_.push_back(texts.Get(i)[0]);
  // MakeSearchLabels and FindStreets read these texts and must be done by now.
  texts_.reset();  // gives memory and disk back
  shown_texts_.reset();
}

void SuggestionSteps::StoreSearchLabels() {
  search_texts_->Sort();
  // Both lists have the labels in the order of their texts.
  for (uint64_t text = 0, i = 0; text < street_labels_.GetCount(); ++text) {
    CheckCancel(text);
    const uint32_t number = search_texts_->Next();
    // The street stays; the number of the text gives way to that of its search text.
    street_labels_.Set(text, {street_labels_.At(text).first, number});
    for (; i < labels_.GetCount(); ++i) {
      SLabelRecord label = labels_.At(i);
      // Belongs to a later text, so `i` stays here for the next round. The test has to see the old
      // number, before it is replaced below.
      if (label.search_label != text) break;
      label.search_label = number;
      labels_.Set(i, label);
    }
  }
  // Different texts can have the same search text, so their runs have to be merged by sorting
  // again.
  ExternalSort(labels_, LabelLess());
  StoreFieldDictionary(search_texts_->GetTexts(), u"Addresses", folder_);
}

// Labels have no house numbers: the records tell which houses a street has. Those of several locators
// have no common numbers.
void SuggestionSteps::StoreRecordsOfLabels() {
  // Needs labels_, which StoreItems closes at its end, so it has to run before that.
  if (locators_.size() != 1 || !has_house_numbers_) return;
  CTmpFileArray<UIntPair> links;
  links.Create(ScratchPath(u"links"));
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    const SLabelRecord label = labels_.At(i);
    links.Append({label.display_label, label.record});
  }
  ExternalSort(links, CompareUIntPairLess());
  BuildFlatRelationship(links, folder_, u"LabelsToRecords");
}

// ---- Search keys -------------------------------------------------------------------------------

namespace {

// The keys of a label, each with a number that orders the labels of one key: those whose first
// choice of words gives the key come first.
class LabelKeys {
 public:
  // Keeps a reference to the word rules, which have to outlive this object.
  explicit LabelKeys(const CIndexGenerator& words) : words_(words) {}

  // For a gazetteer `rank` takes the place of that number.
  const std::vector<UInt64Pair>& Make(const StringArray& label_words, uint32_t label,
                                      const uint32_t* rank) {
    // The list is used again for each label: the result of Make holds until the next call.
    keys_.clear();
    const auto choices = words_.ExpandEntryLists(label_words);
    // Spreads the weights from 1 down to a little above 0.1: two choices have 1.0 and 0.55, three
    // have 1.0, 0.7 and 0.4. Choices that are skipped do not lower the weight.
    const float step = 0.9f / static_cast<float>(choices.size());
    float weight = 1.0f;
    for (const auto& choice : choices) {
      if (!IsWorthAKey(choice)) continue;
      // Turned round, so that a high weight sorts first: weight 1 gives 0, weight 0.5 gives
      // 0x7FFFFFFF.
      const uint32_t order = rank ? *rank : 0xFFFFFFFF - ToFraction(weight);
      // The order takes the upper half and the label the lower, so sorting by this number goes by
      // order first and then by label.
      keys_.push_back({HashText(choice.text), uint64_t{order} << 32 | label});
      weight -= step;
    }
    // Of equal keys the one with the smallest order comes first, and std::unique keeps just that
    // one.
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
    // A weight of 1 gives 2^32, which is one too many for 32 bits.
    return scaled >= 4294967296.0f ? 0xFFFFFFFF : static_cast<uint32_t>(scaled);
  }
  bool IsWorthAKey(const CIndexGenerator::WordGroup& choice) const {
    // A choice of weight 1 is judged as a whole: a single unit or an ignorable word would lead to
    // too many labels. Any other choice needs at least one word that is not ignorable.
    if (choice.weight == 1) return choice.text.size() > 1 && !words_.IsIgnorableWord(choice.text);
    const StringArray words = SplitWords(choice.text, u" ");
    return !std::all_of(words.begin(), words.end(),
                        [&](const String& word) { return words_.IsIgnorableWord(word); });
  }

  const CIndexGenerator& words_;
  std::vector<UInt64Pair> keys_;
};

}  // namespace

// Needs the final search labels and, for a gazetteer, the ranks that StoreItems collects. Stores
// two things: a dictionary of all words, and the keys with the labels they lead to.
void SuggestionSteps::StoreSearchKeys() {
  CTmpFileArray<UInt64Pair> keys;
  keys.Create(ScratchPath(u"search_keys"));
  std::unordered_set<String> texts;  // of all words
  LabelKeys label_keys(words_);
  CFileStringStorage& labels = search_texts_->GetTexts();
  for (uint32_t label = 0; label < labels.GetCount(); ++label) {
    CheckCancel(label);
    StringArray words = SplitWordsCJK(labels.Get(label), kLabelSeparators);
    // Before the cut to kMostWords, so the dictionary also has words that give no key.
    texts.insert(words.begin(), words.end());
    if (words.size() > kMostWords) words.resize(kMostWords);
    const uint32_t* rank = label_ranks_.empty() ? nullptr : &label_ranks_[label];
    for (const UInt64Pair& key : label_keys.Make(words, label, rank)) keys.Append(key);
  }
  // `labels` refers into this object and must not be used from here on.
  search_texts_.reset();

  CFileStringStorage sorted_words;
  sorted_words.Create(ScratchPath(u"words"));
  // The views point into the set, which must not change until the words are stored.
  std::vector<std::u16string_view> views(texts.begin(), texts.end());
  std::sort(views.begin(), views.end());
  for (const std::u16string_view word : views) sorted_words.Append(word);
  StoreFieldDictionary(sorted_words, u"all_words", folder_);

  // Of each key, the best labels come first.
  ExternalSort(keys, PairLess64());
  CTmpFileArray<uint64_t> hashes;
  hashes.Create(ScratchPath(u"hashes"));
  CTmpFileArray<UIntPair> links;
  links.Create(ScratchPath(u"links"));
  for (uint64_t i = 0, last = 0; i < keys.GetCount(); ++i) {
    const UInt64Pair key = keys.At(i);
    // The first key is tested by its place, since its hash may be 0 like the start value of
    // `last`.
    if (i == 0 || key.first != last) hashes.Append(last = key.first);
    // The hash gives way to its place among the different hashes, and the cast drops the order
    // from the upper half. What is left of the order is the sequence of the links, so they must
    // not be sorted again: keys A, A, B give links from 0, 0, 1.
    links.Append({static_cast<uint32_t>(hashes.GetCount() - 1), static_cast<uint32_t>(key.second)});
  }
  // The qualifier picks the free function; without it the name would mean this method.
  Vrel::StoreSearchKeys(hashes, folder_);
  BuildKeyToAddresses(links, folder_);
}

}  // namespace Vrel
