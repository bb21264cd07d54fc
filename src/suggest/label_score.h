// Rates how well a label covers the words that a user has typed.
//
//   GetLabelScore({u"MAIN", u"ST"}, u"MAIN ST", {});                            // 1
//   GetLabelScore({u"MAI"}, u"MAIN", {.count_missing_characters = true});       // 0.975
//
// The score falls when typed words are missing in the label, stand there in another order, or when
// words of the label are passed over between them. Only the last typed word may be incomplete.
#ifndef SUGGEST_LABEL_SCORE_H_
#define SUGGEST_LABEL_SCORE_H_

#include "platform/core/text.h"

namespace Vrel {

struct LabelScoreOptions {
  bool count_missing_characters = false;  // an incomplete last word lowers the score
  bool keep_weak_matches = false;         // by default a label that lacks too much has the score 0
};

// Returns 0 to 1. Only the first 16 words of the input and of the label count. `lacks_word` tells
// whether the label has not all of the typed words.
float GetLabelScore(const StringArray& words, std::u16string_view label,
                    const LabelScoreOptions& options, bool* lacks_word = nullptr);

}  // namespace Vrel

#endif  // SUGGEST_LABEL_SCORE_H_
