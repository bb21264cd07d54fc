// The countries whose names were typed. Inputs and search labels have the codes of countries in
// place of their names, and words of a label may look like such a code: "germany" is searched as
// DE, which DELHI begins with. So a code that stands for a typed name must stand for the country in
// the label, too.
//
//   const TypedCountries countries(scope, input);
//   const StringArray codes = countries.Find(words);            // of one list of words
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

  // The codes in a list of words whose countries were typed by name.
  StringArray Find(const StringArray& words) const;
  // The code of the country when its name is the whole input and the index holds places; else "".
  String GetOnlyOne() const;
  // Whether all codes stand at the end of a search label, or one of its display labels shows the
  // typed name.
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
