// The parts of a request that a parse recognized, for its candidates: they outlive the parse.
//
//   auto components = MakeObject<ParseComponents>(grammar, tree, spellings, parser);
//   components->GetComponent(u"Road.Name", false, &name);
#ifndef ENGINE_PARSER_PARSE_COMPONENTS_H_
#define ENGINE_PARSER_PARSE_COMPONENTS_H_

#include "engine/parser/parse_scorer.h"
#include "engine/parser/parse_tree.h"
#include "interfaces/engine/parser/get_parse_components.h"
#include "platform/com/com_object.h"

namespace Vrel {

class ParseComponents final : public ComObject<IGetParseComponents> {
 public:
  // `spellings` by the grammar's character tables, as in ParseLoop::Options.
  ParseComponents(std::shared_ptr<const Grammar> grammar, const ParseTree& tree,
                  std::span<LetterSpellings* const> spellings, ParseScorer::Context* results);

  // The path names symbols from the outside in; those between may be left out. The first component
  // that fits counts. Without one, symbols also go by the name that they are matched as: "House"
  // is whatever was read as the house. "" when nothing fits. The standard form is what the
  // symbol's result gives, or the first phrase of the value that the text stands for.
  HRESULT GetComponent(const char16_t* path, bool standardized, VARIANT* out) override;

 private:
  // ParseStep::kNoStep when nothing fits.
  uint32_t Find(std::u16string_view path) const;
  // Whether the path ends at this step. The symbols go by one of their names.
  bool Fits(uint32_t step, std::u16string_view path, String Symbol::*name_of) const;

  // The tree of the parse, on copies of what it stands on: few requests ask for a component.
  const std::shared_ptr<const Grammar> grammar_;
  const std::vector<ParseStep> steps_;
  const StringArray texts_;
  const std::vector<std::u16string_view> inputs_;
  const ParseTree tree_;
  std::vector<std::pair<uint32_t, String>> standards_;  // of steps
};

// A text for comparisons: without separators in front and behind, and one blank for each run of
// them inside.
String NormalizeText(std::u16string_view text, const CCharSet& separators);

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSE_COMPONENTS_H_
