#include "engine/parser/text_parser.h"

#include <ctime>

#include "engine/definition/definition_xml.h"
#include "module/diag/locator_log.h"
#include "platform/core/plain_text.h"

namespace Vrel {

void TextParser::Open(IConfiguration* definition, IXMLDOMNode* element,
                      const char16_t* start_name) {
  const ComPtr<IXMLDOMNode> def = LE::FindUniqueChild(element, u"grammar");
  if (!def) LE::Refuse(element, u"has no grammar");
  auto grammar = std::make_shared<Grammar>();
  model_.Begin(definition);
  model_.ReadGrammar(def.Get(), start_name, grammar.get());
  spellings_.Open(definition, *grammar);
  model_.grammar_ = std::move(grammar);
  uint32_t version = 0;
  model_.UpdateGrammar(&grammar_, &version);
  if (model_.search_timeout < std::numeric_limits<double>::max()) {
    clock_.SetLimit(model_.search_timeout);
  }
}

bool TextParser::IsTimeUp() {
  if (!clock_.IsExpired()) return false;
  timespec own = {};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &own);
  const double now = own.tv_sec * 1e3 + own.tv_nsec / 1e6;
  if (own_end_ == 0) own_end_ = now + model_.search_timeout;
  return has_run_out_ = now >= own_end_;
}

bool TextParser::Parse(std::u16string_view text) {
  text_ = PlainText(Trim(text));
  if (text_.size() > model_.inputs.default_input().LongestText()) {
    LocatorLog("A text of %u characters is too long to be parsed: '%s…'\n",
               static_cast<uint32_t>(text_.size()), text_.substr(0, 40));
    return false;
  }
  // Fields of a request are empty here.
  std::vector<std::u16string_view> inputs(model_.inputs.size() + 2);
  inputs[0] = text_;
  clock_.Restart();
  own_end_ = 0;
  has_run_out_ = false;
  loop_.Begin(grammar_.get(), std::move(inputs), this,
              {.has_time_limit = clock_.HasLimit(),
               .spellings = spellings_.all(),
               .observer = trace_.Begin(is_tracing() ? model_.trace : ParseTrace::kNone,
                                        std::span(&text_, 1))});
  const HRESULT hr = Guard([&] { loop_.Run(model_.line_start); });
  trace_.End();
  Check(hr);
  if (has_run_out_) {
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
