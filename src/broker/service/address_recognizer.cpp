#include "broker/service/address_recognizer.h"

#include <algorithm>

#include "broker/service/word_runs.h"
#include "composite/best_answer.h"
#include "index/search/search_strategies.h"
#include "module/values/texts.h"

namespace Vrel {

// ---- Digits only -------------------------------------------------------------------------------

bool CSimpleRecognizer::TestDigits(std::u16string_view text, String* description) {
  const bool has_digits = HasNumber(text);
  *description += has_digits ? u"ContDigits=True; " : u"ContDigits=False; ";
  return has_digits;
}

uint32_t CSimpleRecognizer::Recognize(std::u16string_view text, String* description) {
  description->clear();
  return TestDigits(text, description) ? uint32_t{kHasDigits} : 0;
}

bool CSimpleRecognizer::TextsAgree(std::u16string_view, std::u16string_view) { return true; }

// ---- With data of addresses --------------------------------------------------------------------

namespace {

constexpr char16_t kSeparators[] = u" ,?\u00AC";
constexpr size_t kManyKeys = 4;

bool Contains(const ComPtr<IHashDictionary>& texts, const String& text) {
  bool is_there = false;
  return Succeeded(texts->Contains(text.c_str(), static_cast<uint32_t>(text.size()), &is_there)) &&
         is_there;
}

void Describe(std::u16string_view what, std::u16string_view found, String* description) {
  description->append(what).append(u": ").append(found).append(u"; ");
}

}  // namespace

CAddressRecognizer::CAddressRecognizer(const RecognitionDataSet& address) {
  if (address.dictionaries.empty() || address.hashed_dictionaries.size() < 3) {
    throw StatusError{E_FAIL};
  }
  words_ = address.dictionaries[0];
  postal_codes_ = address.hashed_dictionaries[0];
  street_names_ = address.hashed_dictionaries[1];
  street_types_ = address.hashed_dictionaries[2];
  Check(CreateExactStrategy(exact_.Out()));
  Check(generator_.SetConfigurableInternals(address.definition.Get(), u"", false));
}

StringArray CAddressRecognizer::GetSearchKeys(std::u16string_view text, String* folded) const {
  String normalized(text);
  generator_.NormalizeText(true, &normalized);
  StringArray keys = SplitWords(normalized, kSeparators);
  generator_.GenerateSearchKeys(words_.Get(), exact_.Get(), &keys);
  generator_.ApplyStreetTypeMapping(&keys);
  if (folded) *folded = std::move(normalized);
  return keys;
}

uint32_t CAddressRecognizer::Recognize(std::u16string_view text, String* description) {
  description->clear();
  String folded;
  const StringArray keys = GetSearchKeys(text, &folded);
  size_t other_keys = 0;
  const bool has_usual_street = FindStreetName(keys, &other_keys, description);
  const bool has_other_street = !has_usual_street && FindStreetNameWithType(keys, description);
  const bool has_postal_code = FindPostCode(keys, description);
  bool is_at_edge = false;
  if (FindPOIWord(keys, &is_at_edge, description) && is_at_edge && !has_postal_code &&
      !has_other_street) {
    return 0;
  }

  const bool has_many_keys = keys.size() >= kManyKeys;
  uint32_t flags = 0;
  if (TestDigits(folded, description)) {
    flags |= kHasDigits;
    if (has_many_keys) flags |= kHasDigitsAmongWords;
  }
  if (has_postal_code) flags |= kHasPostalCode;
  if (has_usual_street || has_other_street) flags |= kHasStreet;
  if (has_usual_street && has_many_keys) flags |= kHasStreetAmongWords;
  if (has_usual_street && other_keys < 2) flags |= kIsStreet;
  return flags;
}

bool CAddressRecognizer::FindStreetName(const StringArray& keys, size_t* other_keys,
                                        String* description) const {
  const auto type = std::ranges::find_if(keys, [&](const String& key) {
    return !generator_.IsIgnorableWord(key) && generator_.tables().valid_street_types.contains(key);
  });
  if (type == keys.end()) return false;
  return FindWordRun(keys, 1, [&](const String& phrase, size_t, size_t count) {
    if (!Contains(street_names_, phrase)) return false;
    *other_keys = keys.size() - count;
    Describe(u"Valid StreetType", *type, description);
    Describe(u"StreetName", phrase, description);
    return true;
  });
}

bool CAddressRecognizer::FindStreetNameWithType(const StringArray& keys,
                                                String* description) const {
  return FindWordRun(keys, 2,
                     [&](const String& phrase, size_t, size_t) {
                       if (!Contains(street_names_, phrase)) return false;
                       Describe(u"StreetName", phrase, description);
                       return true;
                     }) &&
         FindStreetType(keys, description);
}

bool CAddressRecognizer::FindStreetType(const StringArray& keys, String* description) const {
  for (size_t i = 0; i < keys.size(); ++i) {
    if (generator_.IsIgnorableWord(keys[i])) continue;
    String type = keys[i];
    if (!Contains(street_types_, type)) {
      if (i + 1 == keys.size()) continue;
      type += u' ' + keys[i + 1];
      if (!Contains(street_types_, type)) continue;
    }
    Describe(u"StreetType", type, description);
    return true;
  }
  return false;
}

// One or two digits are taken for a house number, even where they are a postal code.
bool CAddressRecognizer::FindPostCode(const StringArray& keys, String* description) const {
  const auto is_code = [&](const String& text) {
    return Contains(postal_codes_, text) && !(text.size() <= 2 && IsNumericText(text));
  };
  for (size_t i = 0; i < keys.size(); ++i) {
    String code = keys[i];
    if (!is_code(code)) {
      if (i + 1 == keys.size()) continue;
      code += u' ' + keys[i + 1];
      if (!Contains(postal_codes_, code)) {
        code = keys[i] + keys[i + 1];
        if (!is_code(code)) continue;
      }
    }
    Describe(u"PostCode", code, description);
    return true;
  }
  return false;
}

bool CAddressRecognizer::FindPOIWord(const StringArray& keys, bool* is_at_edge,
                                     String* description) const {
  return FindWordRun(keys, 1, [&](const String& phrase, size_t first, size_t count) {
    if (!generator_.tables().poi_words.contains(phrase)) return false;
    *is_at_edge = first == 0 || count > 1;
    Describe(u"POIWord", phrase, description);
    return true;
  });
}

bool CAddressRecognizer::TextsAgree(std::u16string_view first, std::u16string_view second) {
  if (first.empty() || second.empty() || HasCJKCharacters(first)) return true;
  if (first != last_first_) {
    last_keys_ = GetSearchKeys(first, nullptr);
    last_first_ = first;
  }
  if (last_keys_.empty()) return true;
  StringArray others = GetSearchKeys(second, nullptr);
  size_t common = 0;
  for (const String& key : last_keys_) {
    const auto same = std::ranges::find(others, key);
    if (same == others.end()) continue;
    others.erase(same);
    ++common;
  }
  constexpr size_t kThresholds[] = {0, 1, 1, 2, 3, 3, 4, 4, 5, 5};
  const size_t count = last_keys_.size();
  return common >= (count < std::size(kThresholds) ? kThresholds[count] : count / 2 + 1);
}

}  // namespace Vrel
