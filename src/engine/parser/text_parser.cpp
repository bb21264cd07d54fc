#include "engine/parser/text_parser.h"

#include "engine/definition/definition_xml.h"
#include "module/diag/locator_log.h"
#include "platform/core/plain_text.h"

namespace Vrel {

void TextParser::Open(IConfiguration* definition, IXMLDOMNode* element,
                      const char16_t* start_name) {
  const ComPtr<IXMLDOMNode> def = LE::FindUniqueChild(element, u"grammar");
  if (!def) LE::Refuse(element, u"has no grammar");
  model_.Load(definition, def.Get(), start_name);
  uint32_t version = 0;
  model_.UpdateGrammar(&grammar_, &version);
  spellings_.Open(definition, *grammar_);
  // An index loses nothing because the machine was busy or asleep.
  clock_.SetLimit(model_.search_timeout, /*gives_own_time=*/true);
}

bool TextParser::Parse(std::u16string_view text) {
  text_ = PlainText(Trim(text));
  FoldLetters(&text_);
  if (text_.size() > model_.inputs.default_input().LongestText()) {
    LocatorLog("A text of %u characters is too long to be parsed: '%s…'\n",
               static_cast<uint32_t>(text_.size()), text_.substr(0, 40));
    return false;
  }
  // Fields of a request are empty here.
  std::vector<std::u16string_view> inputs(model_.inputs.size() + 2);
  inputs[0] = text_;
  clock_.Restart();
  loop_.Begin(grammar_.get(), std::move(inputs), this,
              {.clock = &clock_,
               .spellings = spellings_.all(),
               .observer = trace_.Begin(is_tracing() ? model_.trace : ParseTrace::kNone,
                                        std::span(&text_, 1))});
  const HRESULT hr = Guard([&] { loop_.Run(grammar_->line_start); });
  trace_.End();
  Check(hr);
  if (clock_.has_expired()) {
    LocatorLog("The time was over before this text was parsed in every way: '%s'\n", text);
  }
  return true;
}

bool MatchParser::Match(const String& text) {
  if (last_text_ == text) return matched_;
  last_text_.reset();
  matched_ = false;
  const bool fits = Parse(text);
  if (fits && !has_run_out_of_time()) last_text_ = text;  // else the result is not certain
  return matched_;
}

bool MatchParser::OnParse(const ParseTree& tree) {
  if (is_tracing()) trace_.AddParse(DescribeParse(tree));
  matched_ = true;
  loop_.Stop();
  return false;
}

}  // namespace Vrel
