#include "classic/integration/soundex_table.h"

#include "classic/engine/locator_engine.h"
#include "module/values/properties.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

Variant RequireProperty(IPropertySet* properties, const String& name) {
  Variant value;
  if (Failed(properties->GetProperty(name.c_str(), value.Out()))) throw StatusError{E_INVALIDARG};
  return value;
}

// As an argument of an expression.
String Quoted(String text) {
  ReplaceAll(&text, u"\"", u"\"\"");
  return u'"' + text + u'"';
}

}  // namespace

void SoundexTableClassExtension::ReadSettings(IPropertySet* properties) {
  if (!properties) throw StatusError{E_INVALIDARG};
  evaluator_.reset();
  columns_.clear();

  String table;
  StringArray functions, entries;
  GetBstrArrayFromVariant(RequireProperty(properties, u"RD.Func"), &functions);
  auto evaluator = AskEngine([&] { return std::make_unique<Evaluator>(functions); });

  if (Failed(GetPropertyAsString(properties, u"RD.IdxTable", &table))) {
    throw StatusError{E_INVALIDARG};
  }
  table = table.substr(0, table.find(u','));
  const Variant list = RequireProperty(properties, u"RD." + table + u".IdxColumn");
  if (Failed(GetBstrArrayFromVariant(list, &entries))) throw StatusError{E_INVALIDARG};
  for (const String& entry : entries) {
    const StringArray parts = DelimitedList(entry, u",", true, false);
    if (parts.size() != 4) throw StatusError{E_INVALIDARG};
    const String field =
        VariantToText(RequireProperty(properties, u"RD.Val." + table + u'.' + parts[0]));
    columns_.push_back({RequireField(Table(), field), parts[3]});
  }
  properties_ = ComPtr<IPropertySet>(properties);
  evaluator_ = std::move(evaluator);
}

String SoundexTableClassExtension::FillTemplate(const String& text, IRow* source) const {
  const bool is_expression = text.starts_with(u'@');
  const ComPtr<IFields> fields = FieldsOf(source);
  String filled;
  for (size_t at = 0; at < text.size();) {
    if (text[at] != u'$') {
      filled += text[at++];
      continue;
    }
    const size_t begin = ++at;
    while (at < text.size() && (IsAlnum(text[at]) || text[at] == u'.' || text[at] == u'_')) ++at;
    const String variable = text.substr(begin, at - begin);
    const String field = VariantToText(RequireProperty(properties_.Get(), u"RD.Val." + variable));
    Variant value;
    Check(source->GetValue(RequireField(fields.Get(), field), value.Out()));
    filled += is_expression ? Quoted(ToText(value)) : ToText(value);
  }
  return filled;
}

void SoundexTableClassExtension::FillRow(IRow* source, IRow* row) {
  if (!evaluator_) throw StatusError{E_UNEXPECTED};
  for (const Column& column : columns_) {
    String value = FillTemplate(column.value, source);
    if (column.value.starts_with(u'@')) {
      value = AskEngine([&] { return evaluator_->Evaluate(value); });
    }
    Check(row->SetValue(column.index, Variant(value)));
  }
}

HRESULT SoundexTableClassExtension::OnRelatedObjectChanged(IRelationshipClass*, IRow* changed,
                                                           IRow* related) {
  if (!changed || !related) return E_POINTER;
  return Guard([&] {
    const auto stored = QueryFor<IStoredObject>(related);
    if (!stored) throw StatusError{E_NOINTERFACE};
    FillRow(changed, related);
    Check(stored->Store());
  });
}

}  // namespace Vrel
