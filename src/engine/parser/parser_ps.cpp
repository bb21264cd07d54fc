#include "engine/parser/parser_ps.h"

#include "engine/definition/names.h"
#include "engine/parser/parser.h"

namespace Vrel {

HRESULT ParserPS::Count(int32_t* out) { return scope_.values ? scope_.values->Count(out) : S_OK; }

HRESULT ParserPS::GetProperty(const char16_t* name, VARIANT* out) {
  if (!out) return E_POINTER;
  if (!name) return E_INVALIDARG;
  if (scope_.step == ParseStep::kNoStep) return E_UNEXPECTED;
  return Guard([&] {
    if (*name == u'.') {
      const bool original = name[1] == u'.';
      ComPtr<IUnknown> found;
      const HRESULT hr =
          parser_->GetSearchResults(name + (original ? 2 : 1), original, found.Out());
      if (Failed(hr)) return hr;
      VariantClear(out);
      return Variant(found).CopyTo(out);
    }
    if (*name == u'_') return GetElement(name + 1, out);
    if (LE::IsSameName(name, u"searchExtent")) {
      VariantClear(out);
      return Variant(static_cast<IUnknown*>(parser_->search_extent())).CopyTo(out);
    }
    return scope_.values ? scope_.values->GetProperty(name, out) : E_FAIL;
  });
}

HRESULT ParserPS::GetElement(const char16_t* number, VARIANT* out) {
  const ParseTree tree = parser_->Tree();
  uint32_t step = tree.Child(scope_.step);
  int32_t left = ToNumber<int32_t>(number);
  if (left < 1) return E_FAIL;
  while (--left > 0 && step != ParseStep::kNoStep) step = tree.Next(step);
  if (step == ParseStep::kNoStep || !tree.SymbolOf(step)) return E_FAIL;
  Variant value;
  if (HRESULT hr = parser_->GetStepValue(step, &value); Failed(hr)) return hr;
  VariantClear(out);
  return value.CopyTo(out);
}

HRESULT ParserPS::GetProperties(VARIANT* out) {
  return scope_.values ? scope_.values->GetProperties(out) : S_OK;
}
HRESULT ParserPS::GetAllProperties(VARIANT* names, VARIANT* values) {
  return scope_.values ? scope_.values->GetAllProperties(names, values) : S_OK;
}
HRESULT ParserPS::SetProperty(const char16_t* name, const VARIANT& value) {
  if (name && (*name == u'_' || *name == u'.')) return E_FAIL;
  return scope_.values ? scope_.values->SetProperty(name, value) : S_OK;
}
HRESULT ParserPS::SetProperties(const VARIANT& names, const VARIANT& values) {
  return scope_.values ? scope_.values->SetProperties(names, values) : S_OK;
}
HRESULT ParserPS::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  return scope_.values ? scope_.values->IsEqual(other, out) : S_OK;
}
HRESULT ParserPS::RemoveProperty(const char16_t* name) {
  return scope_.values ? scope_.values->RemoveProperty(name) : S_OK;
}

}  // namespace Vrel
