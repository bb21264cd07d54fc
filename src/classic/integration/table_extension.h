// Keeps a derived table up to date with the rows that it is made from. A host relates the two
// tables and reports new and changed rows:
//
//   new row of the source      the extension of the derived table (TableExtension) makes a row,
//                              relates it, fills it from the new one and stores it
//   changed row of the source  the derived row itself (RelatedRow) asks the extension to fill it
//                              again, and stores itself
#ifndef CLASSIC_INTEGRATION_TABLE_EXTENSION_H_
#define CLASSIC_INTEGRATION_TABLE_EXTENSION_H_

#include "module/com/unknown.h"
#include "platform/core/text.h"
#include "platform/core/values.h"
#include "platform/data/class_extensions.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

inline constexpr HRESULT kRelatedFieldMissing = static_cast<HRESULT>(0x80040653);

// The place of a field that has to be there: throws kRelatedFieldMissing.
template <class Owner>
int32_t RequireField(Owner* owner, const String& name) {
  const int32_t index = FindField(owner, name.c_str());
  if (index < 0) throw StatusError{kRelatedFieldMissing};
  return index;
}
ComPtr<IFields> FieldsOf(IRowBuffer* row);

class TableExtension
    : public WithFaces<Unknown, IClassExtension, IObjectClassExtension, IRelatedObjectClassEvents> {
 public:
  HRESULT Init(IClassHelper* helper, IPropertySet* properties) override;
  HRESULT Shutdown() override { return table_ = nullptr, S_OK; }
  // After a failure nothing is stored. Fails when Init has failed.
  HRESULT OnRelatedObjectCreated(IRelationshipClass* relationship, IRow* created) override;

 protected:
  using WithFaces::WithFaces;
  // `properties` may be null. Throws a StatusError, as the next one does.
  virtual void ReadSettings(IPropertySet* properties) = 0;
  virtual void FillRow(IRow* source, IRow* row) = 0;
  ITable* Table() const { return table_; }

 private:
  ITable* table_ = nullptr;  // not counted: the table holds its extension
};

// A row object that wraps the framework's own one and passes on its other interfaces.
class RelatedRow : public WithFaces<Unknown, IRelatedObjectEvents> {
 public:
  // Then passes the call on to the wrapped row.
  HRESULT OnRelatedObjectChanged(IRelationshipClass* relationship, IRow* changed) override;

 protected:
  RelatedRow(IUnknown* outer, const GUID& row_class);
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;

  // Fills the row anew through the extension of its table, which may be of another kind. True when
  // it is to be stored. Throws a StatusError.
  virtual bool Follow(IClassExtension* extension, IRow* changed, IRow* row) = 0;

 private:
  ComPtr<IUnknown> inner_;  // the wrapped row's own
  // Interfaces of inner_. A reference to them would count on this object and keep it alive.
  IStoredObject* row_ = nullptr;
  IRelatedObjectEvents* events_ = nullptr;
  ComPtr<IClassExtension> extension_;  // once it was needed
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_TABLE_EXTENSION_H_
