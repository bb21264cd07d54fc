// A failure that says more than its code.
//
//   if (!OpenKey()) return FailWith(E_FAIL, u"The key file %s cannot be read.", path);
//   throw StatusError{FailWith(E_FAIL, u"There is no field %s.", name)};     // in the body of a Guard
#ifndef PLATFORM_COM_FAILURE_H_
#define PLATFORM_COM_FAILURE_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

// A name, a path or another text out of a file, as it stands in a sentence: in quotation marks unless it is one plain
// word or a plain path, so that nobody takes it for words of ours, without such marks inside, and cut where it is long.
String Excerpt(std::u16string_view text);
std::string Excerpt(const std::string& text);
String Excerpt(const StringArray& texts, const char16_t* between = u", ");  // several

// What the library says. A Format that is written here is ours, and all texts among its values stand there as Excerpts.
// Only other sentences go in as they are: Sentence(reason).
class Sentence {
 public:
  template <size_t size, class... Values>
  Sentence(const char16_t (&own)[size], const Values&... values)
      : text_(Format(own, Shown(values)...)) {}
  explicit Sentence(std::u16string_view text) : text_(text) {}
  operator const String&() const { return text_; }

 private:
  template <class Value>
  static auto Shown(const Value& value) {
    if constexpr (requires { Excerpt(value); }) {
      return Excerpt(value);
    } else {
      return value;
    }
  }

  String text_;
};

// Leaves the sentence as the thread's error information (GetErrorInfo) and gives the code back.
HRESULT FailWith(HRESULT code, const String& text);
template <size_t size, class Value, class... Values>
HRESULT FailWith(HRESULT code, const char16_t (&own)[size], const Value& value,
                 const Values&... values) {
  return FailWith(code, Sentence(own, value, values...));
}
// The same for a failure of something below, unless that has left a sentence itself. Clear the
// error information before: SetErrorInfo(nullptr).
HRESULT ExplainFailure(HRESULT code, const String& text);
template <size_t size, class Value, class... Values>
HRESULT ExplainFailure(HRESULT code, const char16_t (&own)[size], const Value& value,
                       const Values&... values) {
  return ExplainFailure(code, Sentence(own, value, values...));
}
// Takes the sentence of the last failure off the thread; empty when it left none.
String TakeErrorText();
// Why the last call failed, for people: takes its sentence off the thread, or says what its code means
// when it left none.
//
//   if (HRESULT hr = folder->GetLocator(name, locator.Out()); Failed(hr)) Show(ReasonOf(hr));
String ReasonOf(HRESULT code);

}  // namespace Vrel

#endif  // PLATFORM_COM_FAILURE_H_
