// The sound-alike code of a text: streets that sound like the one asked for have the same.
//
//   SoundexCode(u"Robert")        R163
//   SoundexCode(u"Lee")           L000
//   SoundexCode(u"Main", 5)       M5000
//   SoundexCode(u"12 Main", 5)    12Mai
//
// The first character stands as it is, the others as the class of their sound. Vowels, H, W and Y
// only part two letters of one class. From the first digit on characters are copied.
#ifndef CLASSIC_ENGINE_SOUNDEX_H_
#define CLASSIC_ENGINE_SOUNDEX_H_

#include "platform/core/text.h"

namespace Vrel {

String SoundexCode(std::u16string_view text, size_t length = 4);

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_SOUNDEX_H_
