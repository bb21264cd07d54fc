/*
 * Works out the column expressions of index tables with a small fixed set of text functions. The
 * constructor ties each configured name to an entry of kFunctions. Evaluate then has CallReader
 * split a call into its name and arguments, and runs the function bound to that name. What cannot
 * be bound or parsed ends in an EngineError with LE_NOT_POSSIBLE.
 */
#include "classic/engine/evaluator.h"

#include <algorithm>

#include "classic/engine/soundex.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

using Arguments = StringArray;
using Function = Evaluator::Function;

String Soundex(const Arguments& arguments) {
  const int32_t length = arguments.size() > 1 ? ToNumber<int32_t>(arguments[1]) : 4;
  if (length != 4 && length != 5) throw EngineError{LE_NOT_POSSIBLE, u"Soundex"};
  return SoundexCode(arguments[0], length);
}

String RoundHouseNumber(const Arguments& arguments) {
  std::u16string_view rest;
  const int64_t number = ToNumber<int64_t>(arguments[0], &rest);
  // Nothing was taken as a number when the rest is as long as the text. Otherwise 1234 loses 1234
  // % 100 = 34 and gives "1200".
  if (rest.size() == arguments[0].size()) return {};
  return ToWide(std::to_string(number - number % 100));
}

String Upper(const Arguments& arguments) {
  String text = arguments[0];
  MakeUpper(&text);
  return text;
}

constexpr Function kFunctions[] = {
    {u"Soundex", 2, Soundex}, {u"RoundHN", 1, RoundHouseNumber}, {u"Upper", 1, Upper}};

// A call being read from left to right.
class CallReader {
 public:
  explicit CallReader(const String& text) : text_(text) {}

  // `Soundex("Main ""St""", 5)`, all of it; the quotes of an argument are taken off.
  String Read(Arguments* arguments) {
    const size_t open = text_.find(u'(');
    if (open == String::npos) Refuse();
    const String name(Trim(std::u16string_view(text_).substr(0, open)));
    at_ = open;
    // Each turn steps over the "(" or "," on which at_ stands. One argument is read even for
    // `Upper()`, an empty one, so the functions may use arguments[0] without a test.
    do {
      ++at_;
      arguments->push_back(ReadArgument());
    } while (text_[at_] == u',');
    if (!Trim(std::u16string_view(text_).substr(at_ + 1)).empty()) Refuse();
    return name;
  }
  [[noreturn]] void Refuse() const { throw EngineError{LE_NOT_POSSIBLE, Excerpt(text_)}; }

 private:
  // Ends on the "," or ")" behind it.
  String ReadArgument() {
    while (at_ < text_.size() && IsSpace(text_[at_])) ++at_;
    String argument;
    if (at_ < text_.size() && text_[at_] == u'"') {
      for (++at_;; ++at_) {
        if (at_ >= text_.size()) Refuse();
        // A quote followed by another is a doubled one: at_ moves to the second, which is appended
        // below. Otherwise at_ already stands behind the closing quote.
        if (text_[at_] == u'"' && (++at_ >= text_.size() || text_[at_] != u'"')) break;
        argument += text_[at_];
      }
      while (at_ < text_.size() && IsSpace(text_[at_])) ++at_;
      if (at_ >= text_.size() || (text_[at_] != u',' && text_[at_] != u')')) Refuse();
      return argument;
    }
    const size_t end = text_.find_first_of(u",)", at_);
    if (end == String::npos) Refuse();
    argument = Trim(std::u16string_view(text_).substr(at_, end - at_));
    at_ = end;
    return argument;
  }

  // Not a copy: the text must outlive the reader, as `call` does in Evaluate.
  const String& text_;
  size_t at_ = 0;
};

}  // namespace

Evaluator::Evaluator(const StringArray& functions) {
  for (const String& entry : functions) {
    const StringArray parts = DelimitedList(entry, u",", true, false);
    const String name = parts.empty() ? String() : parts[0];
    const auto function = std::ranges::find_if(kFunctions, [&](const Function& known) {
      return parts.size() > 2 && CompareNoCase(parts[2], known.name) == 0;
    });
    if (function == std::end(kFunctions)) throw EngineError{LE_NOT_POSSIBLE, Excerpt(entry)};
    functions_.emplace_back(name, function);
  }
}

String Evaluator::Evaluate(const String& expression) const {
  if (!expression.starts_with(u'@')) return expression;
  const String call = expression.substr(1);
  CallReader reader(call);
  Arguments arguments;
  const String name = reader.Read(&arguments);
  // Names need not be unique: an entry that takes too few arguments is passed over, and a later
  // one of the same name may still fit.
  for (const auto& [known, function] : functions_) {
    if (CompareNoCase(known, name) != 0 || arguments.size() > function->most_arguments) continue;
    return function->run(arguments);
  }
  reader.Refuse();
}

}  // namespace Vrel
