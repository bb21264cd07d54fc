// Finds the countries whose names a user has typed. A search replaces such a name by the code of
// the country, and then also finds labels with words that only begin like the code: "germany"
// becomes DE, and DELHI begins with it. This class tells whether the code stands for the country in
// a label.
//
//   const TypedCountries countries(scope, input);
//   const StringArray codes = countries.Find(words);            // "DE"
//   if (countries.Fit(codes, id, label)) …
#ifndef SUGGEST_TYPED_COUNTRIES_H_
#define SUGGEST_TYPED_COUNTRIES_H_

#include "suggest/search_data.h"
#include "suggest/search_scope.h"

namespace Vrel {

class TypedCountries {
 public:
  TypedCountries(const SearchScope& scope, const SearchData& input)
      : index_(scope.index), generator_(scope.words.generator), input_(input) {}

  // Returns the codes in a list of words that stand for a typed name.
  StringArray Find(const StringArray& words) const;
  // Returns the code when the name of a country is the whole input and the index holds places.
  // Otherwise the text is empty.
  String GetOnlyOne() const;
  // Whether each code stands at the end of a search label, where labels have the country, or one of
  // its display labels shows the typed name.
  bool Fit(const StringArray& codes, uint32_t id, const String& label) const;

 private:
  bool IsNameTyped(const String& name) const;
  bool IsNameShown(const String& code, uint32_t id) const;

  const SuggestionsIndex& index_;
  const CIndexGenerator& generator_;
  const SearchData& input_;
};

}  // namespace Vrel

#endif  // SUGGEST_TYPED_COUNTRIES_H_
