// Cuts addresses into their parts, each in its standard form: "n main street" is N, MAIN and St.
//
//   <build>
//     <format><field_value ref="Label"/></format>              what is parsed of each record
//     <grammar><alt>
//       <elt ref="Dir" stan_weight="1"/><elt ref="Name"/><elt ref="Type" stan_weight="5"/>
//     </alt></grammar>
//     <outputs><output component="Dir" type="string"/> … </outputs>
//     <use_standard_values>true</use_standard_values>
//   </build>
//
//   ComPtr<IStanParser> parser = MakeStandardizer(definition, element, true);
//   parser->Bind(row, definition);
//   parser->StandardizeRow(parts.Out());
//
// Of all parses the best one counts: each letter and digit of a component is worth its stan_weight.
// Alternatives with a standardization_selector are tried only for records whose selector value is
// what its grammar says.
#ifndef ENGINE_PARSER_STAN_PARSER_H_
#define ENGINE_PARSER_STAN_PARSER_H_

#include "engine/definition/output_defs.h"
#include "engine/definition/value.h"
#include "engine/parser/text_parser.h"
#include "interfaces/engine/parser/stan_parser.h"

namespace Vrel {

// From a `build` or `tool` element. Below `build` a `multipart` child may have several parsers,
// each for some of the parts. Throws a StatusError.
ComPtr<IStanParser> MakeStandardizer(IConfiguration* definition, IXMLDOMNode* element,
                                     bool for_building);

class StanParser final : public ComObject<IStanParser>, private TextParser {
 public:
  StanParser(IConfiguration* definition, IXMLDOMNode* element, bool for_building);

  HRESULT StandardizeRow(IPropertySet** out) override;
  // S_FALSE and null for a text that does not parse.
  HRESULT Standardize(const char16_t* text, IPropertySet** out) override;
  HRESULT GetOutputFields(IFields** out) override;
  HRESULT Bind(LE::ConversionRow* row, IConfiguration* definition) override;
  using TextParser::grammar;

 private:
  struct FormatItem {
    std::unique_ptr<LE::Value> value;
    String pre_separator;
    String nulls;  // a text that counts as no value
  };
  struct Selector {
    uint32_t alternative;
    std::unique_ptr<LE::Value> value;
    std::unique_ptr<MatchParser> parser;
  };
  struct Part {
    uint32_t symbol;
    String text;
  };

  void CheckParts(IXMLDOMNode* outputs) const;
  void ReadFormat(IXMLDOMNode* element);
  String BuildText();
  String SelectAlternatives();
  bool OnParse(const ParseTree& tree) override;
  String StandardForm(const ParseTree& tree, uint32_t step) const;
  ComPtr<IPropertySet> WriteParts();

  LE::OutputDefs outputs_;
  std::vector<FormatItem> format_;
  std::vector<Selector> selectors_;
  bool use_standard_values_ = false;

  bool has_best_ = false;
  double best_score_ = 0;
  std::vector<Part> best_parts_;

  std::optional<String> last_request_;  // the last text that was finished, with its selectors
  ComPtr<IPropertySet> last_result_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_STAN_PARSER_H_
