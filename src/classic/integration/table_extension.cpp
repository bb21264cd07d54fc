#include "classic/integration/table_extension.h"

#include "platform/core/create.h"

namespace Vrel {

ComPtr<IFields> FieldsOf(IRowBuffer* row) {
  ComPtr<IFields> fields;
  Check(row->GetFields(fields.Out()));
  return fields;
}

HRESULT TableExtension::Init(IClassHelper* helper, IPropertySet* properties) {
  if (!helper) return E_POINTER;
  return Guard([&] {
    ComPtr<IObjectClass> extended;
    Check(helper->GetClass(extended.Out()));
    const ComPtr<ITable> table = extended.As<ITable>();
    if (!table) throw StatusError{E_NOINTERFACE};
    table_ = table.Get();
    ReadSettings(properties);
  });
}

HRESULT TableExtension::OnRelatedObjectCreated(IRelationshipClass* relationship, IRow* created) {
  if (!relationship || !created) return E_POINTER;
  if (!table_) return E_FAIL;
  return Guard([&] {
    ComPtr<IRow> row;
    Check(table_->CreateRow(row.Out()));
    const auto stored = row.As<IStoredObject>();
    if (!stored) throw StatusError{E_NOINTERFACE};
    // First what can fail: a relationship cannot be taken back. It may write into the row.
    FillRow(created, row.Get());
    Check(relationship->CreateRelationship(created, row.Get()));
    Check(stored->Store());
  });
}

RelatedRow::RelatedRow(IUnknown* outer, const GUID& row_class) : WithFaces(outer) {
  Check(HmCreateInstance(row_class, Outer(), kAnyContext, IUnknown::kIid,
                         reinterpret_cast<void**>(inner_.Out())));
  auto find = [&]<class I>(I** face) {
    *face = inner_.As<I>().Get();
    if (!*face) throw StatusError{E_NOINTERFACE};
  };
  find(&row_);
  find(&events_);
}

HRESULT RelatedRow::InternalQueryInterface(const GUID& iid, void** out) {
  const HRESULT hr = WithFaces::InternalQueryInterface(iid, out);
  return hr == E_NOINTERFACE ? inner_->QueryInterface(iid, out) : hr;
}

HRESULT RelatedRow::OnRelatedObjectChanged(IRelationshipClass* relationship, IRow* changed) {
  if (!relationship || !changed) return E_POINTER;
  return Guard([&] {
    if (!extension_) {
      ComPtr<IObjectClass> table;
      Check(row_->GetClass(table.Out()));
      Check(table->GetExtension(extension_.Out()));
    }
    if (extension_ && Follow(extension_.Get(), changed, row_)) Check(row_->Store());
    return events_->OnRelatedObjectChanged(relationship, changed);
  });
}

}  // namespace Vrel
