// The single words of a dictionary's key.
#ifndef INDEX_WRITERS_KEY_WORDS_H_
#define INDEX_WRITERS_KEY_WORDS_H_

#include <string_view>
#include <vector>

#include "interfaces/build/gg_database.h"

namespace Vrel {

// The distinct words of the text and, with a standardizer, of its forms; ascending. Each unit of
// `separators` parts words.
void SplitKeyIntoWords(std::u16string_view text, const CHndl<CStandardizerI>& standardizer,
                       std::u16string_view separators, std::vector<String>* words);

}  // namespace Vrel

#endif  // INDEX_WRITERS_KEY_WORDS_H_
