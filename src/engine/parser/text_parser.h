// The grammar of a definition with a start of its own, for texts that are no requests: the parts of
// a reference address, the text that chooses among alternatives.
//
//   struct HouseParser : TextParser {
//     bool OnParse(const ParseTree& tree) override { … return false; }
//   };
//   parser.Open(definition, element, u"##house");       // parses begin at its `grammar` child
//   parser.Parse(u"12 Main St");
//
// It uses no index: symbols that a request looks up there match by their alternatives.
#ifndef ENGINE_PARSER_TEXT_PARSER_H_
#define ENGINE_PARSER_TEXT_PARSER_H_

#include "engine/parser/parser_model.h"
#include "engine/parser/spellings.h"
#include "module/diag/locator_log.h"

namespace Vrel {

class TextParser : protected ParseHost {
 protected:
  ~TextParser() = default;

  // Throws a StatusError.
  void Open(IConfiguration* definition, IXMLDOMNode* element, const char16_t* start_name);
  // Hands every parse to OnParse, until SearchTimeout is over. False for a text that is too long. The
  // log tells of both. Throws a StatusError.
  bool Parse(std::u16string_view text);
  bool has_run_out_of_time() const { return clock_.has_expired(); }  // the last one

  const Grammar& grammar() const { return *grammar_; }
  std::span<LetterSpellings* const> spellings() const { return spellings_.all(); }
  bool is_tracing() const { return model_.trace && LocatorLogIsOn(); }

  ParseLoop loop_;
  ParseTrace trace_;

 private:
  SearchClock clock_;
  ParserModel model_;
  std::shared_ptr<const Grammar> grammar_;
  GrammarSpellings spellings_;
  String text_;
};

// Whether a text is what a `grammar` element says.
class MatchParser final : private TextParser {
 public:
  MatchParser(IConfiguration* definition, IXMLDOMNode* element) {
    Open(definition, element, u"##match_input");
  }
  bool Match(const String& text);  // throws a StatusError

 private:
  bool OnParse(const ParseTree& tree) override;

  std::optional<String> last_text_;
  bool matched_ = false;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_TEXT_PARSER_H_
