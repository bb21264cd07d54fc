#include "module/values/variants.h"
#include "platform/data/tables.h"
#include "styles/dataset_name.h"
#include "styles/refdata/reference_data_table.h"

namespace Vrel {

namespace {

constexpr HRESULT kNoIdentifierField = static_cast<HRESULT>(0x80040354);

}  // namespace

HRESULT ReferenceDataField::Init(const String& entry) {
  size_t at = 0;
  if (HRESULT hr = ReadEntry(entry, &role_, &display_name_, &at); Failed(hr)) return hr;
  // The last of two further elements says whether the role is required.
  for (int comma = 0; comma < 2 && at != String::npos; ++comma) {
    at = entry.find(u',', at);
    if (at != String::npos) ++at;
  }
  required_ =
      at == String::npos || CompareNoCase(std::u16string_view(entry).substr(at), u"FALSE") != 0;
  key_ += role_;
  context_->properties->GetProperty(key_.c_str(), preferred_names_.Out());
  return S_OK;
}

HRESULT ReferenceDataField::FindIn(ITable* table, BString* field_name) {
  *field_name = BString();
  if (CompareNoCase(role_, u"ID") == 0) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    HRESULT hr = table->HasIdentifierField(&exists);
    if (Succeeded(hr) && exists) hr = table->GetIdentifierFieldName(field_name->Out());
    if (Failed(hr)) return hr;
    const bool is_plain = field_name->View().find(u'.') == String::npos;
    if (!field_name->IsEmpty() && is_plain) return S_OK;
    return SetError(kNoIdentifierField, 1017, IReferenceDataField::kIid);
  }
  StringArray names;
  if (!IsShape() && Failed(GetBstrArrayFromVariant(preferred_names_, &names))) return E_FAIL;
  return FindColumn(table, IsShape(), names, field_name);
}

HRESULT ReferenceDataField::CopyFrom(IReferenceDataFieldEdit* other) {
  Variant names;
  if (HRESULT hr = other->PreferredNames(names.Out()); Failed(hr)) return hr;
  StringArray own;
  if (Succeeded(GetBstrArrayFromVariant(preferred_names_, &own)) && own.size() == 1) {
    if (HRESULT hr = SetFieldName(own[0].c_str()); Failed(hr)) return hr;
  }
  preferred_names_ = std::move(names);
  return S_OK;
}

// ---- For hosts ---------------------------------------------------------------------------------

HRESULT ReferenceDataField::InternalQueryInterface(const GUID& iid, void** out) {
  if (out && iid == IReferenceDataFieldEdit::kIid && !context_->editable) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

HRESULT ReferenceDataField::DisplayName(BSTR* out) { return HandOut(display_name_, out); }
HRESULT ReferenceDataField::Name(BSTR* out) { return HandOut(role_, out); }
HRESULT ReferenceDataField::IsID(VARIANT_BOOL* out) {
  return HandOut(CompareNoCase(role_, u"ID") == 0, out);
}
HRESULT ReferenceDataField::IsGeometry(VARIANT_BOOL* out) { return HandOut(IsShape(), out); }
HRESULT ReferenceDataField::Required(VARIANT_BOOL* out) { return HandOut(required_, out); }

HRESULT ReferenceDataField::FieldName(BSTR* out) {
  return GetTextProperty(context_->properties.Get(), key_, out);
}

HRESULT ReferenceDataField::PreferredNames(VARIANT* out) {
  return context_->editable ? preferred_names_.CopyTo(out) : E_UNEXPECTED;
}

HRESULT ReferenceDataField::SetFieldName(const char16_t* name) {
  return Guard([&] { return context_->properties->SetProperty(key_.c_str(), Variant(name)); });
}

}  // namespace Vrel
