/*
 * Opens a folder of recognition data, tells how often a word or letter occurs in it, and writes
 * such folders. LocatorFreqData::Load goes through RecognitionDataSet::Open, which gathers the
 * definition, the shared index and its components, and keeps what rating needs. GetWordFrequency
 * searches each dictionary with the exact or the tolerant strategy and turns the keys it finds
 * into frequencies. StoreLocatorWords works the other way and writes an index with a minimal
 * definition. Failures inside travel as a thrown StatusError; Open and StoreLocatorWords catch
 * them once, to add the folder to the message.
 */
#include "broker/service/recognition_data.h"

#include <algorithm>

#include "engine/definition/character_equivalency_table.h"
#include "engine/definition/configuration.h"
#include "engine/definition/failures.h"
#include "index/access/data_manager.h"
#include "index/search/search_strategies.h"
#include "index/writers/broker_index.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

// ---- Opening -----------------------------------------------------------------------------------

namespace {

// Asks for the count first, then fills one place per component, so that a position in the result
// is the component's number in the index. One failing getter throws and drops those already
// fetched.
template <class Face, class T>
std::vector<ComPtr<Face>> ListComponents(IDataManagerImpl* index,
                                         HRESULT (IDataManagerImpl::*get_count)(uint32_t*),
                                         HRESULT (IDataManagerImpl::*get)(uint32_t, T**)) {
  uint32_t count = 0;
  Check((index->*get_count)(&count));
  std::vector<ComPtr<Face>> components(count);
  for (uint32_t i = 0; i < count; ++i) Check((index->*get)(i, components[i].Out()));
  return components;
}

// The key changes with the files, since the replaced data may still be open under the old one. Who may not read them all
// gets none.
String KeyOf(const String& path, const String& storage) {
  // The path stays in the key beside the identities, with a line break between the parts. A file
  // added to the folder, removed or replaced therefore gives another key, and GetSharedDataManager
  // is not asked for the old data.
  String key = path + u'\n' + IdentityOfIndex(storage);
  std::vector<FolderEntry> files;  // none when the storage is a file
  ListFolder(storage, u"*", &files);
  for (const FolderEntry& file : files) {
    if (!file.is_folder) key += u'\n' + IdentityOfIndex(JoinPath(storage, file.name));
  }
  return key;
}

// The definition has to be loaded before the index, because the index source refers to it. A throw
// on the way leaves nothing behind but the local set, which releases what it holds.
RecognitionDataSet ReadData(const String& folder) {
  // A dot in the name begins no extension: "St. Johns.loc.xml".
  const String path = JoinPath(folder, FileSystemPath(folder).GetName());
  RecognitionDataSet data;
  Check(LE::LoadLocatorXml((path + u".loc").c_str(), data.definition.Out()));
  const String file = path + u".lox";
  // A .lox file wins over loose index files in the same folder. The key below is made from the
  // same place, so it follows the files that are really read.
  const String place = FileExists(file) ? file : folder;
  const auto storage = MakeObject<LE::FolderStorageOpener>(place);
  const IndexSource source = {data.definition.Get(), storage.Get()};
  Check(GetSharedDataManager(source, KeyOf(path, place).c_str(), data.index.Out()));

  uint32_t count = 0;
  Check(data.index->GetDictionaryCount(&count));
  for (uint32_t i = 0; i < count; ++i) {
    ComPtr<IDictionary> dictionary;
    Check(data.index->GetDictionary(i, dictionary.Out()));
    data.dictionaries.push_back(dictionary.As<IDictionaryEx>());
    // The lookups need the extended interface. A dictionary without it fails the whole opening,
    // since leaving it out would make words look rarer than they are.
    if (!data.dictionaries.back()) throw StatusError{E_NOINTERFACE};
  }
  const auto components = data.index.As<IDataManagerImpl>();
  if (!components) throw StatusError{E_NOINTERFACE};
  data.hashed_dictionaries =
      ListComponents<IHashDictionary>(components.Get(), &IDataManagerImpl::GetHashedDictionaryCount,
                                      &IDataManagerImpl::GetHashedDictionary);
  data.relationships =
      ListComponents<IIndexRelationship>(components.Get(), &IDataManagerImpl::GetRelationshipCount,
                                         &IDataManagerImpl::GetRelationship);
  return data;
}

}  // namespace

RecognitionDataSet RecognitionDataSet::Open(const String& folder) {
  RecognitionDataSet data;
  // Clears the thread's COM error text, so that the message of some earlier failure is not taken
  // for the reason of this one.
  SetErrorInfo(nullptr);
  // The set is assigned only after ReadData has returned, so a half-filled one never gets out.
  // Guard makes a status of what was thrown, which ExplainFailure then words for the caller.
  const HRESULT hr = Guard([&] { data = ReadData(folder); });
  if (Succeeded(hr)) return data;
  throw StatusError{
      ExplainFailure(hr, u"The words that tell locators apart cannot be read from %s.", folder)};
}

// ---- Looking words up --------------------------------------------------------------------------

namespace {

// Keeps the alternatives of each character that a tolerant strategy has, but allows no errors.
class ConfigurableSearchStrategy final : public ComObject<ISearchStrategy> {
 public:
  explicit ConfigurableSearchStrategy(ComPtr<ISearchStrategy> inner) : inner_(std::move(inner)) {}

  HRESULT GetCharAlternatives(const char16_t* text, int32_t length, int32_t position,
                              CharAlternatives* out) override {
    const HRESULT hr = inner_->GetCharAlternatives(text, length, position, out);
    // Both flags are cleared after the inner strategy has filled the record; before the call they
    // would be overwritten. The alternatives themselves stay, so "exact" still lets one character
    // stand for another where the rules say so.
    if (Succeeded(hr)) out->mayDrop = out->fuzzyPosition = false;
    return hr;
  }
  HRESULT GetErrorsByLength(std::vector<uint32_t>* out) override {
    return inner_->GetErrorsByLength(out);
  }
  HRESULT GetEndChars(BSTR* out) override { return inner_->GetEndChars(out); }
  HRESULT GetSubstitutionCost(char16_t from, char16_t to, double* out) override {
    return inner_->GetSubstitutionCost(from, to, out);
  }
  HRESULT GetNoiseCost(char16_t dropped, double* out) override {
    return inner_->GetNoiseCost(dropped, out);
  }
  HRESULT SetThreshold(double threshold, bool* changed) override {
    return inner_->SetThreshold(threshold, changed);
  }

 private:
  const ComPtr<ISearchStrategy> inner_;
};

}  // namespace

ComPtr<ISearchStrategy> MakeTolerantStrategy(ICharacterEquivalencyTable* spelling) {
  ComPtr<ICharacterEquivalencyTable> rules(spelling);
  // Only a null table is replaced by the built-in rules. A given one is held by its own reference
  // while the strategy is made.
  if (!rules) Check(LE::CharacterEquivalencyTable::BuildDefault(rules.Out()));
  ComPtr<ISearchStrategy> strategy;
  Check(CreateSoundexLikeStrategy(rules.Get(), nullptr, strategy.Out()));
  return strategy;
}

std::vector<uint32_t> FindKeys(IDictionaryEx* dictionary, std::u16string_view text,
                               ISearchStrategy* strategy) {
  std::vector<uint32_t> keys;
  ComPtr<IFindResult> found;
  const HRESULT hr =
      dictionary->Find(text.data(), static_cast<uint32_t>(text.size()), strategy, found.Out());
  // The order of the two tests matters: unreadable data must not pass for an unknown word, while
  // any other failure means that this dictionary has no match.
  if (IsReadFailure(hr)) throw StatusError{hr};
  if (Failed(hr) || !found) return keys;
  Check(found->Reset());
  for (uint32_t key = 0; IsThere(found->Next(&key));) keys.push_back(key);
  return keys;
}

// The same with errors: unlike FindKeys, also words that go on with one more letter.
static std::vector<uint32_t> FindLikeKeys(IDictionaryEx* dictionary, std::u16string_view text,
                                          ISearchStrategy* strategy) {
  std::vector<uint32_t> keys;
  const auto size = static_cast<uint32_t>(text.size());
  std::vector<DictionaryMatch> found;
  Check(QueryFor<IDictionary>(dictionary)
            ->Match(text.data(), size, nullptr, true, strategy, false, &found));
  // Only the first match counts, and only when it covers the whole text. One that ends earlier
  // would give the frequency of a mere beginning of the word.
  if (found.empty() || found[0].length != size) return keys;
  for (const CGGSDHit& hit : found[0].keys) keys.push_back(hit.id);
  return keys;
}

// ---- The words of one locator ------------------------------------------------------------------

WordStrategies WordStrategies::Make() {
  ComPtr<ICharacterEquivalencyTable> one_error;
  Check(LE::CharacterEquivalencyTable::BuildForOneError(one_error.Out()));
  // The exact strategy is a tolerant one with the default rules behind the wrapper that forbids
  // errors; the tolerant one takes the one-error table and has no wrapper.
  return {MakeObject<ConfigurableSearchStrategy>(MakeTolerantStrategy(nullptr)),
          MakeTolerantStrategy(one_error.Get())};
}

LocatorFreqData LocatorFreqData::Load(const String& folder, WordStrategies strategies) {
  RecognitionDataSet data = RecognitionDataSet::Open(folder);
  LocatorFreqData locator;
  locator.name = FileSystemPath(folder).GetName();
  locator.dictionaries = std::move(data.dictionaries);
  locator.index = std::move(data.index);
  ShapeExtent extent;
  // An index that cannot tell its extent is still usable: the optional stays empty and loading
  // goes on.
  if (Succeeded(locator.index->GetExtent(&extent))) locator.extent = extent;
  locator.strategies = std::move(strategies);
  return locator;
}

// Works in two stages. First each dictionary is searched for the word itself; only if errors are
// allowed and nothing was found are swapped letters and a missing space tried, with exact lookups.
// These inner calls leave allows_errors false, so they do not try variants of variants.
uint64_t LocatorFreqData::GetWordFrequency(std::u16string_view word, bool allows_errors) const {
  // Numbers are typed right, and with an error "VT" may be anything.
  constexpr size_t kShortest = 3;
  // A word of one or two letters, or one with a digit, falls back to the exact search even when
  // the caller allows errors. This also switches off the loop over variants below.
  allows_errors &= word.size() >= kShortest && std::ranges::none_of(word, IsDigit);
  const auto find = allows_errors ? FindLikeKeys : FindKeys;
  ISearchStrategy* const like = (allows_errors ? strategies.tolerant : strategies.exact).Get();
  uint64_t sum = 0;
  for (const ComPtr<IDictionaryEx>& dictionary : dictionaries) {
    // Several keys of one dictionary may match the same word, and only the largest frequency is
    // taken. Matches of 3 and 7 in one dictionary and 2 in another give 7 + 2 = 9, not 12.
    uint32_t most = 0;
    for (uint32_t key : find(dictionary.Get(), word, like)) {
      uint32_t frequency = 0;
      Check(dictionary->GetKeyFrequency(key, &frequency));
      most = std::max(most, frequency);
    }
    sum += most;
  }
  // Two letters in the wrong order are two errors there, and "Pinehill" for "Pine Hill" is many.
  String swapped(word);
  // Ends at the first variant that is found, so the sum is that of one variant and not of all. A
  // word of n letters has n - 1 places to try.
  for (size_t i = 1; allows_errors && sum == 0 && i < word.size(); ++i) {
    std::swap(swapped[i - 1], swapped[i]);
    sum = GetWordFrequency(swapped);
    // Puts the letters back, so that each round differs from the word by one swap only.
    std::swap(swapped[i - 1], swapped[i]);
    // Both parts must be known, but the second alone gives the frequency. For "Pinehill" and i =
    // 4, "Pine" must be found, and the result is that of "hill"; if that is 0, the next place is
    // tried.
    if (sum == 0 && GetWordFrequency(word.substr(0, i)) > 0) sum = GetWordFrequency(word.substr(i));
  }
  return sum;
}

// The words, whose letters were counted, are in capitals.
uint64_t LocatorFreqData::GetLetterFrequency(char16_t letter) const {
  uint64_t sum = 0;
  for (const ComPtr<IDictionaryEx>& dictionary : dictionaries) {
    uint32_t frequency = 0;
    Check(dictionary->GetCharFrequency(ToUpper(letter), &frequency));
    sum += frequency;
  }
  return sum;
}

void StoreLocatorWords(CGGDataManager& index, const std::vector<uint32_t>& fields,
                       const String& folder) {
  SetErrorInfo(nullptr);
  const String definition = JoinPath(folder, FileSystemPath(folder).GetName()) + u".loc.xml";
  const HRESULT hr = Guard([&] {
    // The index comes first, so a failure there leaves no new definition that would point to
    // missing words.
    StoreBrokerIndex(index, fields, folder);
    // LocatorFreqData takes nothing from the definition, but opening the folder fails without one.
    // Hence this shortest form.
    return WriteWholeFile(definition, "<locators><locator><plugins/></locator></locators>")
               ? S_OK
               : E_FAIL;
  });
  if (Succeeded(hr)) return;
  // Must be taken before FailWith makes the new message. Whatever the cause was, the caller gets
  // E_FAIL, with the reason after a colon or, if there is none, just a full stop.
  const String reason = TakeErrorText();
  throw StatusError{FailWith(E_FAIL, u"The words of a locator cannot be written to %s%s", folder,
                             Sentence(reason.empty() ? u"." : u": " + reason))};
}

}  // namespace Vrel
