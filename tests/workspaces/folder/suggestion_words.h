// What the definition of the tests' streets needs for suggestions.
//
//   town.AddStreets(u"Streets", AddSuggestionWords);
#ifndef TESTS_WORKSPACES_FOLDER_SUGGESTION_WORDS_H_
#define TESTS_WORKSPACES_FOLDER_SUGGESTION_WORDS_H_

#include <gtest/gtest.h>

#include "platform/core/text.h"

namespace Vrel {

// The tests' style folds all letters into one, which is nothing for suggestions.
inline constexpr char16_t kLetters[] =
    u"<character_equivalency_table name=\"suggest\"><entry type=\"group\" from=\"é\" to=\"E\"/>"
    u"</character_equivalency_table>";
inline constexpr char16_t kWords[] =
    u"<section desc=\"Street mapping\"><def name=\"ST\"><alt>STREET</alt></def></section>";
// Gives texts such as "N MAIN ST, Springfield, MA, 01101" for a street without a house.
inline constexpr char16_t kLabel[] =
    u"<component_value component=\"House\"/><field_value ref=\"Label\" pre_separator=\" \"/>"
    u"<field_value ref=\"Town\" pre_separator=\", \"/><field_value ref=\"Region\" "
    u"pre_separator=\", \"/><field_value ref=\"Postal\" pre_separator=\", \"/>";

// Changes the definition in place. It needs the tags named below; if one is missing, the assertion
// leaves only the lambda, so the later insertions still run.
inline void AddSuggestionWords(String* definition) {
  const auto insert = [&](std::u16string_view behind, const String& text) {
    const size_t place = definition->find(behind);
    ASSERT_NE(place, String::npos) << ToUtf8(behind);
    definition->insert(place + behind.size(), text);
  };
  // The letters belong inside the spelling element and the words right behind its end, so the two
  // insertions look for different tags.
  insert(u"<spelling>", kLetters);
  insert(u"</spelling>", kWords);
  insert(u"<output_formats>",
         String(u"<format_definition name=\"format_completer_Sample - Ranges\">") + kLabel +
             u"</format_definition>");
  // Must come before callers replace the type again, as the test of places does with "Address".
  ReplaceAll(definition, u"<style_type>Streets", u"<style_type>Address");
}

}  // namespace Vrel

#endif  // TESTS_WORKSPACES_FOLDER_SUGGESTION_WORDS_H_
