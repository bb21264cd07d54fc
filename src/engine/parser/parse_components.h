// The parts of a request that a parse recognized, for its candidates: they outlive the parse.
//
//   auto components = MakeObject<ParseComponents>(grammar, tree, spellings);
//   components->GetComponent(u"Road.Name", false, &name);
#ifndef ENGINE_PARSER_PARSE_COMPONENTS_H_
#define ENGINE_PARSER_PARSE_COMPONENTS_H_

#include "engine/parser/parse_tree.h"
#include "interfaces/engine/parser/get_parse_components.h"
#include "platform/com/com_object.h"

namespace Vrel {

class ParseComponents final : public ComObject<IGetParseComponents> {
 public:
  // `spellings` by the grammar's character tables, as in ParseLoop::Options.
  ParseComponents(std::shared_ptr<const Grammar> grammar, const ParseTree& tree,
                  std::span<LetterSpellings* const> spellings);

  // The path names symbols from the outside in; those between may be left out. The first component
  // that fits counts, "" when none does. The standard form is the first phrase of the value that
  // the text stands for.
  HRESULT GetComponent(const char16_t* path, bool standardized, VARIANT* out) override;

 private:
  struct Component {
    uint32_t symbol = kNoIndex;
    uint32_t parent = 0, next = 0, child = 0;  // ParseStep::kNoStep for none
    String text;
    uint32_t value = kNoIndex;  // the value symbol that the text stands for
  };
  const Component* Find(uint32_t first, std::u16string_view path) const;

  const std::shared_ptr<const Grammar> grammar_;
  std::vector<Component> components_;  // by the steps of the parse
};

// A text for comparisons: without separators in front and behind, and one blank for each run of
// them inside.
String NormalizeText(std::u16string_view text, const CCharSet& separators);

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSE_COMPONENTS_H_
