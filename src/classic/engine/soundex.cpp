#include "classic/engine/soundex.h"

namespace Vrel {

namespace {

constexpr char16_t kSilent = u'7';
constexpr char16_t kNone = u'8';

char16_t ClassOfSound(char16_t unit) {
  //                                ABCDEFGHIJKLMNOPQRSTUVWXYZ
  constexpr char16_t kClasses[] = u"71237127722455712623717272";
  const char16_t letter = ToUpper(unit);
  return letter >= u'A' && letter <= u'Z' ? kClasses[letter - u'A'] : kNone;
}

}  // namespace

String SoundexCode(std::u16string_view text, size_t length) {
  text = TrimLeft(text);
  String code;
  code.reserve(length);
  char16_t previous = 0;
  bool copies = false;  // since the first digit
  for (const char16_t unit : text) {
    if (code.size() == length) break;
    if (code.empty()) {
      code += unit;
      copies = IsDigit(unit);
      if (!copies) previous = ClassOfSound(unit);
      continue;
    }
    copies = copies || IsDigit(unit);
    if (copies) {
      if (!IsSpace(unit)) code += unit;
      continue;
    }
    const char16_t sound = ClassOfSound(unit);
    if (sound == kNone || sound == previous) continue;
    previous = sound;
    if (sound != kSilent) code += sound;
  }
  code.resize(length, u'0');
  return code;
}

}  // namespace Vrel
