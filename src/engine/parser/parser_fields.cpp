// Whether records have what the grammar compares texts with.

#include <algorithm>

#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "engine/parser/parser.h"
#include "engine/parser/symbol_uses.h"
#include "interfaces/engine/definition/configuration.h"
#include "module/values/variants.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// A record as the index will have it.
class StoredRecord final : public ComObject<IDatabaseRecord> {
 public:
  explicit StoredRecord(std::span<const int32_t> fields) : fields_(fields) {}
  HRESULT GetRecordId(uint32_t* out) override { return HandOut(0u, out); }
  HRESULT GetFieldValue(uint32_t field, const char16_t** out) override {
    *out = u"1";
    if (std::ranges::find(fields_, static_cast<int32_t>(field)) == fields_.end()) missing = field;
    return S_OK;
  }
  HRESULT GetShape(int32_t, IPrimitiveShape**) override { return E_NOTIMPL; }

  std::optional<uint32_t> missing;  // that was asked for last

 private:
  const std::span<const int32_t> fields_;
};

}  // namespace

// A field belongs to the symbol that it refers to, else to one of its own name. The same name may
// be a coincidence: the symbol's text then fits no record, or all requests fail.
void Parser::CheckFields(std::span<const int32_t> stored) const {
  const Grammar& grammar = *model_->grammar_;
  const auto has_field = [](const Symbol& symbol) { return symbol.row_field >= 0; };
  if (stored.empty() || std::ranges::none_of(grammar.symbols, has_field)) return;
  const int32_t last = *std::ranges::max_element(stored);
  ComPtr<IVirtualRow> row;
  Check(model_->definition->CreateVirtualRow(row.Out()));
  const SymbolUses uses(grammar);
  for (uint32_t i = 0; i < grammar.symbols.size(); ++i) {
    const Symbol& symbol = grammar.symbols[i];
    if (symbol.row_field < 0) continue;
    ComPtr<IVirtualField> field;
    BString alias, name;
    Check(row->GetField(static_cast<uint32_t>(symbol.row_field), field.Out()));
    Check(field->GetAlias(alias.Out()));
    Check(field->GetName(name.Out()));

    const auto record = MakeObject<StoredRecord>(stored);
    Check(row->Bind(record.Get(), NewPropertySet().Get()));
    double score = 0;
    const char16_t* text = nullptr;
    if (field->GetScore(u"1", Variant(), &score) == S_FALSE) field->GetText(&text);
    if (!record->missing) continue;

    const bool fails = static_cast<int32_t>(*record->missing) > last;
    const bool counts = std::ranges::any_of(uses.Of(i), [&](uint32_t item) {
      return fails || (alias.IsEmpty() && grammar.items[item].weight > 0);
    });
    if (!counts) continue;
    LE::Refuse(nullptr, u"the grammar compares its symbol " + symbol.name + u" with the field " +
                            name.Str() + u", which no reverse_relationship stores: store it, or " +
                            u"give the field another name");
  }
}

}  // namespace Vrel
