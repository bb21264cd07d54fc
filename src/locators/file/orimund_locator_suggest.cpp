// What completes an input. The locator's completer searches; the locator only says where the
// request comes from and where its rows lead to.
#include "locators/base/magic_key.h"
#include "locators/file/orimund_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// The same request with its location in the given coordinates. A host may send one request to many
// locators at once, so it is never changed.
ComPtr<IPropertySet> ProjectLocation(IPropertySet* request, ISpatialReference* reference) {
  Variant location;
  if (request->GetProperty(u"location", location.Out()) != S_OK || location.Kind() != VT_UNKNOWN) {
    return ComPtr(request);
  }
  const ComPtr<IPoint> point = ObjectOf<IPoint>(location);
  if (!point) throw StatusError{E_NOINTERFACE};
  ComPtr<IPoint> projected;
  ComPtr<IPropertySet> copy;
  Check(CloneAs(point.Get(), projected.Out()));
  Check(projected->Project(reference));
  Check(CloneAs(request, copy.Out()));
  Check(copy->SetProperty(u"location", Variant(projected)));
  return copy;
}

}  // namespace

HRESULT OrimundLocator::Suggest(IPropertySet* request, IArray** out) {
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = BeginRequest(); Failed(hr)) return hr;
  return Guard([&] {
    if (!completer_)
      completer_ = opened_->completer ? opened_->completer : CreateCompleter(*opened_);
    if (!completer_) return E_NOTIMPL;
    const ComPtr<IPropertySet> own = ProjectLocation(request, opened_->reference.Get());
    ComPtr<IArray> rows;
    const HRESULT hr = completer_->Suggest(own.Get(), rows.Out());
    if (Failed(hr)) return hr;
    const int32_t count = hr == S_OK ? CountOf(rows.Get()) : 0;
    for (int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> item;
      Check(rows->Element(i, item.Out()));
      const auto row = QueryFor<IPropertySet>(item.Get());
      if (!row) throw StatusError{E_INVALIDARG};
      String text;
      Check(GetPropertyAsString(row.Get(), u"magicKey", &text));
      MagicKeyRecord key;
      MagicKey::Decode(text, &key);
      if (!key.sub_source_name.empty()) {
        key.sub_source_name = name_;
        Check(row->SetProperty(u"magicKey", Variant(MagicKey::Encode(key))));
      }
      row->SetProperty(u"Priority", Variant(style_.priority));
    }
    Check(rows.CopyTo(out));
    return hr;
  });
}

}  // namespace Vrel
