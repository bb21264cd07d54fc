// Rows: the values of one record, fetched, created or made for an insertion.
//
//   while ((hr = cursor->NextRow(row.Out())) == S_OK) {
//     Variant name;
//     row->GetValue(name_index, name.Out());
//   }
//
// A row owns its values and holds its table, so it may wait in a queue and cross threads. It has no
// lock: many readers, or one thread that writes. Indexes count the fields of the table from 0.
#ifndef PLATFORM_DATA_ROWS_H_
#define PLATFORM_DATA_ROWS_H_

#include "platform/com/com.h"

namespace Vrel {

struct IFields;
struct IGeometry;
struct IObjectClass;
struct ITable;

// Values by index. What ITable::NewRowBuffer makes answers this and IFeatureBuffer; fetched and
// created rows answer every interface of this header but IRowBinding, without a shape field too, so
// that a plain table can be matched in place.
struct IRowBuffer : IUnknown {
  static constexpr GUID kIid = Uuid("93684651-1A83-11D1-8802-0000F877762D");
  // A copy, of an object one more reference: clone a shape before changing it. VT_EMPTY for a value
  // that was not fetched or not set, VT_NULL for none; E_INVALIDARG for a bad index.
  virtual HRESULT GetValue(int32_t index, VARIANT* out) = 0;
  // Into the row only; IStoredObject::Store or a cursor writes it. Identifier fields refuse.
  virtual HRESULT SetValue(int32_t index, const VARIANT& value) = 0;
  virtual HRESULT GetFields(IFields** out) = 0;
};

// Answered by a table's new buffers, for threads that share a cursor and insert rows as they finish
// them: the table then has the rows in the order of their places, behind those that it had. Rows
// that others add meanwhile may come between them. When a place stays empty, since the work was
// cancelled, the flush takes out the rows behind it: who goes on behind the last row misses none.
struct IPlacedRow : IUnknown {
  static constexpr GUID kIid = Uuid("2F7A0C94-6B1D-4E38-9A55-C3E80D17B64F");
  virtual HRESULT SetPlace(int32_t place) = 0;  // from 1 on, each once
};

struct IRow : IRowBuffer {
  static constexpr GUID kIid = Uuid("FCB01CB4-9F0B-11D0-BEC7-00805F7C4268");
  using Extends = IRowBuffer;
};

// A row that knows its place in a table.
struct IStoredObject : IRow {
  static constexpr GUID kIid = Uuid("1AFCDB34-AC09-11D2-8A1E-006097AFF44E");
  using Extends = IRow;
  // Writes a new or changed row; a new one gets its identifier.
  virtual HRESULT Store() = 0;
  virtual HRESULT GetClass(IObjectClass** out) = 0;
};

// What IFeatureCursor::UpdateRow takes.
struct IFeature : IStoredObject {
  static constexpr GUID kIid = Uuid("D4803EE9-79F4-11D0-97FC-0080C7F79481");
  using Extends = IStoredObject;
};

struct IFeatureBuffer : IRowBuffer {
  static constexpr GUID kIid = Uuid("956A4E53-2482-11D1-89D8-006097AFF44E");
  using Extends = IRowBuffer;
  virtual HRESULT GetShape(IGeometry** out) = 0;      // null without a shape or a shape field
  virtual HRESULT SetShape(IGeometry* geometry) = 0;  // null clears; ignored without a shape field
};

struct IRowChanges : IUnknown {
  static constexpr GUID kIid = Uuid("E5EEBC87-C462-11D3-9F6B-00C04F6BDDD9");
  // Set since the row was fetched or stored?
  virtual HRESULT HasValueChanged(int32_t index, VARIANT_BOOL* out) = 0;
};

// Row objects made by class, for a host's own row classes that wrap one: created with a controlling
// object they answer for it. They also answer IRelatedObjectEvents (class_extensions.h), without
// effect. A host binds them to their table before use.
inline constexpr GUID kFeatureRowClass = Uuid("52353152-891A-11D0-BEC6-00805F7C4268");
inline constexpr GUID kPlainRowClass = Uuid("7A566981-C114-11D2-8A28-006097AFF44E");
struct IRowBinding : IUnknown {
  static constexpr GUID kIid = Uuid("8B0C6C52-5D0E-4E0B-9C59-2F1D7C0A6E11");
  // Fetches the stored row with that identifier; -1 makes a new one.
  virtual HRESULT Bind(ITable* table, int32_t identifier) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_ROWS_H_
