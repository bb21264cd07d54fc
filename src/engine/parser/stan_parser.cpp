#include "engine/parser/stan_parser.h"

#include <algorithm>

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/parser/parse_components.h"
#include "module/diag/locator_log.h"
#include "module/values/field_names.h"
#include "module/values/properties.h"
#include "module/values/variants.h"

namespace Vrel {

// ---- Reading the definition --------------------------------------------------------------------

// Each selector and each of several parsers reads the whole grammar for itself.
static void RefuseManyGrammars(IXMLDOMNode* element, size_t count, const Grammar& grammar) {
  constexpr size_t kMostItems = 2'000'000;
  if (count * grammar.items.size() > kMostItems) {
    LE::Refuse(element, {u"is the %u. that would read this large grammar anew", count});
  }
}

StanParser::StanParser(IConfiguration* definition, IXMLDOMNode* element, bool for_building) {
  Open(definition, element, u"##std_input");
  for (const StandardizationSelector& selector : grammar().selectors) {
    const ComPtr<IXMLDOMNode> value = LE::FirstChild(selector.element.Get());
    selectors_.push_back({selector.alternative, LE::Value::Read(value.Get()), nullptr});
  }
  const ComPtr<IXMLDOMNode> outputs = LE::FindUniqueChild(element, u"outputs");
  if (!outputs) LE::Refuse(element, u"has no outputs");
  outputs_.ReadOutputs(outputs.Get(), definition);
  if (for_building) CheckParts(outputs.Get());
  outputs_.BindOutputs(definition, ItemsOf(definition, &IConfiguration::GetFieldNames));
  ComPtr<IPropertySet> properties;
  Check(definition->GetPropertySet(properties.Out()));
  outputs_.Select(properties.Get());
  if (const auto format = LE::FindUniqueChild(element, u"format")) ReadFormat(format.Get());
  if (const auto flag = LE::FindUniqueChild(element, u"use_standard_values")) {
    use_standard_values_ = ReadXmlBoolean(LE::ElementText(flag.Get())).value_or(false);
  }
}

// A part that no parse has would empty its field in every record.
void StanParser::CheckParts(IXMLDOMNode* element) const {
  for (const LE::OutputDef& output : outputs_.outputs()) {
    const auto* value = dynamic_cast<const LE::VirtualValueComponent*>(output.value);
    // Components are found by name in any letter case.
    if (!value || std::ranges::any_of(grammar().symbols, [&](const Symbol& symbol) {
          return CompareNoCase(symbol.name, value->component()) == 0;
        })) {
      continue;
    }
    LE::Refuse(element,
               {u"name a component that the grammar does not define: %s", value->component()});
  }
}

void StanParser::ReadFormat(IXMLDOMNode* element) {
  LE::ForEachChild(element, [&](IXMLDOMNode* child, const String&) {
    FormatItem item;
    if (!Try([&] { item.value = LE::Value::Read(child); })) return;  // not a value
    item.pre_separator = LE::Attribute(child, u"pre_separator");
    item.nulls = LE::Attribute(child, u"nulls");
    format_.push_back(std::move(item));
  });
}

HRESULT StanParser::Bind(LE::ConversionRow* row, IConfiguration* definition) {
  if (!row || !definition) return E_INVALIDARG;
  return Guard([&] {
    for (size_t i = 0; i < selectors_.size(); ++i) {
      RefuseManyGrammars(grammar().selectors[i].element.Get(), i + 1, grammar());
      selectors_[i].value->Bind(definition, row);
      selectors_[i].parser =
          std::make_unique<MatchParser>(definition, grammar().selectors[i].element.Get());
    }
    for (FormatItem& item : format_) item.value->Bind(definition, row);
  });
}

HRESULT StanParser::GetOutputFields(IFields** out) {
  return outputs_.CreateFields(false, nullptr, out);
}

// ---- Records -----------------------------------------------------------------------------------

HRESULT StanParser::StandardizeRow(IPropertySet** out) {
  return GuardOut(out, [&] {
    for (Selector& selector : selectors_) Check(selector.value->Refresh());
    const HRESULT hr = Standardize(BuildText().c_str(), out);
    if (hr != S_FALSE) return hr;
    // Every part is there, without a value.
    const ComPtr<IPropertySet> empty = NewPropertySet();
    for (const LE::OutputDef& output : outputs_.outputs()) {
      if (output.IsWritten(true)) Check(empty->SetProperty(output.name.c_str(), Variant(u"")));
    }
    return empty.CopyTo(out);
  });
}

String StanParser::BuildText() {
  String text;
  for (FormatItem& item : format_) {
    Check(item.value->Refresh());
    const String value(Trim(VariantToText(item.value->GetValueRef())));
    if (value.empty() || CompareNoCase(value, item.nulls) == 0) continue;
    if (!text.empty()) text += item.pre_separator;
    text += value;
  }
  return text;
}

// Switches the alternatives whose selector does not fit this record off. Gives the selectors'
// texts.
String StanParser::SelectAlternatives() {
  String texts;
  for (Selector& selector : selectors_) {
    if (!selector.parser) continue;  // no row is bound
    const String text = ToText(selector.value->GetValueRef());
    loop_.SetDisabled(selector.alternative, !selector.parser->Match(text));
    texts += u'\n' + text;
  }
  return texts;
}

HRESULT StanParser::Standardize(const char16_t* text, IPropertySet** out) {
  if (!text) return E_INVALIDARG;
  return GuardOut(out, [&] {
    String request = text + SelectAlternatives();
    if (last_request_ != request) {
      last_request_.reset();
      last_result_.Reset();
      has_best_ = false;
      Parse(text);
      if (has_best_) last_result_ = WriteParts();
      if (!has_run_out_of_time()) last_request_ = std::move(request);
    }
    return last_result_ ? last_result_.CopyTo(out) : S_FALSE;
  });
}

// ---- Parses ------------------------------------------------------------------------------------

namespace {

// What counts of a component: letters and digits.
double CountWordCharacters(std::u16string_view text) {
  return static_cast<double>(std::count_if(
      text.begin(), text.end(), [](char16_t unit) { return unit == u'_' || IsAlnum(unit); }));
}

}  // namespace

bool StanParser::OnParse(const ParseTree& tree) {
  if (is_tracing()) trace_.AddParse(DescribeParse(tree));
  double score = 0;
  tree.Walk([&](uint32_t step) {
    const double weight = tree.ItemOf(step).stan_weight;
    if (weight > 0) score += weight * CountWordCharacters(tree.TextOf(step));
    return true;
  });
  if (has_best_ && score <= best_score_) return false;
  has_best_ = true;
  best_score_ = score;
  best_parts_.clear();
  tree.Walk([&](uint32_t step) {
    const Symbol* symbol = tree.SymbolOf(step);
    if (symbol && (symbol->kind == Symbol::kDefinition || tree.ItemOf(step).stan_weight > 0)) {
      best_parts_.push_back({tree.ItemOf(step).symbol, StandardForm(tree, step)});
    }
    return true;
  });
  return false;  // "final" must not end the search: a better parse may come
}

String StanParser::StandardForm(const ParseTree& tree, uint32_t step) const {
  const std::u16string_view text = Trim(tree.TextOf(step));
  const Symbol& symbol = *tree.SymbolOf(step);
  const TerminalDict* words = use_standard_values_ ? grammar().WordsOf(symbol) : nullptr;
  if (!words) return String(text);
  const CCharSet& separators = grammar().separator_sets[tree[step].separator_set];
  const int32_t key = words->Find(NormalizeText(text, separators),
                                  spellings()[grammar().symbols[symbol.words_of].character_table]);
  if (key == WordTrie::kNoKey || words->Values(key).empty()) return String(text);
  const int32_t value = words->Values(key).front();
  return value == TerminalDict::kNoSymbol ? String(text)
                                          : grammar().symbols[static_cast<size_t>(value)].standard;
}

ComPtr<IPropertySet> StanParser::WriteParts() {
  const auto candidate = MakeObject<Candidate>();
  for (const Part& part : best_parts_) {
    Check(candidate->SetProperty(grammar().symbols[part.symbol].name.c_str(), Variant(part.text)));
  }
  const ComPtr<IPropertySet> result = NewPropertySet();
  Check(
      outputs_.WriteCandidateValues(static_cast<ICandidate*>(candidate.Get()), true, result.Get()));
  if (is_tracing()) {
    LocatorLog("===== Standardize properties ==============\n");
    PropertySetIterator all;
    Check(all.Load(result.Get()));
    for (size_t i = 0; i < all.Names().size(); ++i) {
      LocatorLog("%s: '%s'\n", all.Names()[i], VariantToText(all.Values()[i]));
    }
  }
  return result;
}

// ---- Several parsers as one --------------------------------------------------------------------

namespace {

class StanParserCompound final : public ComObject<IStanParser> {
 public:
  StanParserCompound(IConfiguration* definition, IXMLDOMNode* element) {
    LE::ForEachChild(element, u"part", [&](IXMLDOMNode* part) {
      parts_.push_back(MakeObject<StanParser>(definition, part, true));
      RefuseManyGrammars(part, parts_.size(), parts_.back()->grammar());
    });
  }

  HRESULT Standardize(const char16_t*, IPropertySet** out) override {
    if (out) *out = nullptr;
    return E_NOTIMPL;
  }
  HRESULT Bind(LE::ConversionRow* row, IConfiguration* definition) override {
    for (const ComPtr<StanParser>& part : parts_) {
      if (HRESULT hr = part->Bind(row, definition); Failed(hr)) return hr;
    }
    return S_OK;
  }
  HRESULT GetOutputFields(IFields** out) override {
    return GuardOut(out, [&] {
      const ComPtr<IFieldsEdit> all = NewFields();
      for (const ComPtr<StanParser>& part : parts_) {
        ComPtr<IFields> fields;
        Check(part->GetOutputFields(fields.Out()));
        for (const ComPtr<IField>& field : ListFields(fields.Get())) {
          Check(all->AddField(field.Get()));
        }
      }
      return all.CopyTo<IFields>(out);
    });
  }
  // A part that several parsers give is that of the first.
  HRESULT StandardizeRow(IPropertySet** out) override {
    return GuardOut(out, [&] {
      const ComPtr<IPropertySet> all = NewPropertySet();
      for (const ComPtr<StanParser>& part : parts_) {
        ComPtr<IPropertySet> result;
        Check(part->StandardizeRow(result.Out()));
        PropertySetIterator properties;
        Check(properties.Load(result.Get()));
        for (size_t i = 0; i < properties.Names().size(); ++i) {
          Variant known;
          if (all->GetProperty(properties.Names()[i], known.Out()) == S_OK) continue;
          Check(all->SetProperty(properties.Names()[i], properties.Values()[i]));
        }
      }
      return all.CopyTo(out);
    });
  }

 private:
  std::vector<ComPtr<StanParser>> parts_;
};

}  // namespace

ComPtr<IStanParser> MakeStandardizer(IConfiguration* definition, IXMLDOMNode* element,
                                     bool for_building) {
  const auto parts = for_building ? LE::FindOnlyChild(element, u"multipart") : nullptr;
  if (parts) return MakeObject<StanParserCompound>(definition, parts.Get());
  return MakeObject<StanParser>(definition, element, for_building);
}

}  // namespace Vrel
