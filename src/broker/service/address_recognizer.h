// Tells what a text looks like: an address, a postal code, the name of a place.
//
//   auto recognizer = std::make_unique<CAddressRecognizer>(address);
//   String found;
//   recognizer->Recognize(u"12 Main St", &found);              // 41, "Valid StreetType: ST; …"
//
// One thread at a time may use one.
#ifndef BROKER_SERVICE_ADDRESS_RECOGNIZER_H_
#define BROKER_SERVICE_ADDRESS_RECOGNIZER_H_

#include "broker/service/recognition_data.h"
#include "build/index_generator.h"

namespace Vrel {

// Without any of them a text may name a place, such as a museum, or nothing was found.
enum RecognizerFlag : uint32_t {
  kHasDigits = 1,            // also such as "三"
  kHasDigitsAmongWords = 2,  // and four words or more
  kHasPostalCode = 4,
  kHasStreet = 8,
  kHasStreetAmongWords = 16,  // one with a usual street type, and four words or more
  kIsStreet = 32,             // the same, and at most one other word
};

// Without data of addresses: looks for digits only.
class CSimpleRecognizer {
 public:
  virtual ~CSimpleRecognizer() = default;

  // A combination of RecognizerFlag. `description` is replaced by what was found, for logs:
  // "ContDigits=True; ".
  virtual uint32_t Recognize(std::u16string_view text, String* description);
  // Whether the second text, of a candidate, can be an answer to the first one.
  virtual bool TextsAgree(std::u16string_view first, std::u16string_view second);

 protected:
  // Appends to the description.
  static bool TestDigits(std::u16string_view text, String* description);
};

// Knows the street names, street types and postal codes of all locators.
//
//   dictionary 0             single words
//   hashed dictionary 0      postal codes
//   hashed dictionary 1      street names, with their types
//   hashed dictionary 2      street types
class CAddressRecognizer final : public CSimpleRecognizer {
 public:
  // Throws a StatusError: E_FAIL when the data lack a dictionary.
  explicit CAddressRecognizer(const RecognitionDataSet& address);

  uint32_t Recognize(std::u16string_view text, String* description) override;
  // More than about half of the first text's words are in the second one.
  bool TextsAgree(std::u16string_view first, std::u16string_view second) override;

 private:
  // The words by which the data are searched; `folded` may be null.
  StringArray GetSearchKeys(std::u16string_view text, String* folded) const;

  // Each tells whether it found something, and appends to the description.
  bool FindStreetName(const StringArray& keys, size_t* other_keys, String* description) const;
  bool FindStreetNameWithType(const StringArray& keys, String* description) const;
  bool FindStreetType(const StringArray& keys, String* description) const;
  bool FindPostCode(const StringArray& keys, String* description) const;
  // `is_at_edge`: at the beginning, or of several words.
  bool FindPOIWord(const StringArray& keys, bool* is_at_edge, String* description) const;

  ComPtr<IDictionaryEx> words_;
  ComPtr<IHashDictionary> postal_codes_, street_names_, street_types_;
  ComPtr<ISearchStrategy> exact_;
  CIndexGenerator generator_;
  String last_first_;  // of TextsAgree: one input is compared with many candidates
  StringArray last_keys_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_ADDRESS_RECOGNIZER_H_
