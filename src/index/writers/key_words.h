// The single words of a dictionary's key.
#ifndef INDEX_WRITERS_KEY_WORDS_H_
#define INDEX_WRITERS_KEY_WORDS_H_

#include <functional>

#include "platform/core/text.h"

namespace Vrel {

// Appends other forms of a key to the list. May be empty.
using KeyForms = std::function<void(const String& key, StringArray* forms)>;

// The distinct words of the text and of its forms; ascending. Each unit of `separators` parts words.
void SplitKeyIntoWords(std::u16string_view text, const KeyForms& forms,
                       std::u16string_view separators, std::vector<String>* words);

}  // namespace Vrel

#endif  // INDEX_WRITERS_KEY_WORDS_H_
