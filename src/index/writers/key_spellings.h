// Other spellings of a field's keys, each with a relationship that leads to the keys. The step of
// the field's dictionary calls these when its keys are sorted.
#ifndef INDEX_WRITERS_KEY_SPELLINGS_H_
#define INDEX_WRITERS_KEY_SPELLINGS_H_

#include "index/writers/file_string_storage.h"
#include "index/writers/gg_idx_builder.h"
#include "index/writers/key_words.h"

namespace Vrel {

// The dictionary of all standardized forms of the keys (".std"), and from the forms to the keys
// (".str"). Neither of them when there is no form.
void BuildStandardizedKeys(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
                           const KeyForms& forms);

// The same for the words of the keys (".ggw" and ".wdr"; key_words.h).
void BuildWords(const CGGIdxBuilder& build, uint32_t field, CFileStringStorage& keys,
                const KeyForms& forms, const String& separators);

}  // namespace Vrel

#endif  // INDEX_WRITERS_KEY_SPELLINGS_H_
