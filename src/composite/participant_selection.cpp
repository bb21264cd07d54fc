#include "composite/participant_selection.h"

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

HRESULT ParticipantSelection::Parse(std::u16string_view text, IFields* address_fields,
                                    std::shared_ptr<const ParticipantSelection>* out) {
  out->reset();
  return Guard([&] {
    String condition(Trim(text));
    if (condition.empty()) return S_OK;
    MakeUpper(&condition);
    const std::shared_ptr<ParticipantSelection> selection(new ParticipantSelection(condition));
    if (!selection->query_.IsValid()) return kBadExpression;

    std::vector<int32_t> types;
    for (const String& name : selection->query_.GetColumnNames()) {
      const int32_t at = FindField(address_fields, name.c_str());
      if (at < 0) return kUnknownField;
      ComPtr<IField> field;
      BString alias;
      Check(address_fields->GetField(at, field.Out()));
      Check(field->GetAlias(alias.Out()));
      Check(field->GetType(&types.emplace_back()));
      selection->columns_.emplace_back(name, alias.Str());
    }
    if (!selection->query_.SetColumnTypes(types)) return kBadExpression;
    *out = selection;
    return S_OK;
  });
}

bool ParticipantSelection::Accepts(IPropertySet* request) const {
  std::vector<Variant> values;
  values.reserve(columns_.size());
  String texts;
  bool has_texts_only = true;
  for (const auto& [name, alias] : columns_) {
    Variant value;
    if (Failed(request->GetProperty(name.c_str(), value.Out()))) {
      request->GetProperty(alias.c_str(), value.Out());
    }
    if (value.Kind() == VT_BSTR) {
      String text(Trim(ViewOfText(value.Get().bstrVal)));
      MakeUpper(&text);
      value = Variant(text);
      texts += text;
    } else {
      has_texts_only &= value.Kind() == VT_EMPTY;
      texts += u'\1';
    }
    texts += u'\0';
    values.push_back(std::move(value));
  }
  constexpr size_t kLongest = 200;
  if (!has_texts_only || texts.size() > kLongest) return query_.EvaluateExpression(values);
  {
    const std::lock_guard hold(lock_);
    if (const auto known = known_.find(texts); known != known_.end()) return known->second;
  }
  const bool is_accepted = query_.EvaluateExpression(values);
  const std::lock_guard hold(lock_);
  if (known_.size() < kMostKnown) known_.emplace(std::move(texts), is_accepted);
  return is_accepted;
}

}  // namespace Vrel
