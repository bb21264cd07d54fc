// Computes the columns of index tables.
//
//   const Evaluator evaluator({u"Soundex,lib,Soundex,\"Sound\""});
//   evaluator.Evaluate(u"@Soundex(\"Main\", 5)");                                   // "M5000"
#ifndef CLASSIC_ENGINE_EVALUATOR_H_
#define CLASSIC_ENGINE_EVALUATOR_H_

#include "classic/engine/engine_settings.h"

namespace Vrel {

class Evaluator {
 public:
  // Each text gives a function its name: name, library, function and a text to show, parted by
  // commas. Throws an EngineError for a function that is not one of these:
  //
  //   Soundex(text, length)   the sound-alike code of the text, 4 (default) or 5 characters
  //   RoundHN(number)         a house number rounded down to hundreds; empty for no number
  //   Upper(text)
  explicit Evaluator(const StringArray& functions);
  // `@Name(a, b)`, where an argument may stand in double quotes, with quotes inside it doubled. A
  // text without the "@" is its own value.
  String Evaluate(const String& expression) const;

  struct Function {
    const char16_t* name;
    size_t most_arguments;
    String (*run)(const StringArray& arguments);
  };

 private:
  std::vector<std::pair<String, const Function*>> functions_;  // by the names of the properties
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_EVALUATOR_H_
