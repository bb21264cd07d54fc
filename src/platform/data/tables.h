// Tables: opening and creating them, choosing, reading, changing and adding rows.
//
//   ComPtr<ITable> table;
//   if (HRESULT hr = store->OpenTable(u"Streets", table.Out()); Failed(hr)) return hr;
//   ComPtr<IQueryFilter> filter = CreateObject<IQueryFilter>(kQueryFilterClass);
//   filter->PutWhere(u"NAME = 'Elm'");
//   ComPtr<ICursor> cursor;
//   if (HRESULT hr = table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()); Failed(hr)) …
//   ComPtr<IRow> row;
//   while ((hr = cursor->NextRow(row.Out())) == S_OK) …     // S_FALSE: the end
//
// Cursors hold their table, tables their workspace. Reading goes in pages, and no statement of the
// database stays open between two calls: rows may be written while a cursor is read. Several
// threads may use one table or cursor.
// A field that a name does not find has index -1, with S_OK. Names ignore letter case.
#ifndef PLATFORM_DATA_TABLES_H_
#define PLATFORM_DATA_TABLES_H_

#include "platform/com/com.h"

namespace Vrel {

struct IClassExtension;
struct IEnvelope;
struct IField;
struct IFields;
struct IFeatureBuffer;
struct IFeature;
struct IQueryDefinition;
struct IRow;
struct IRowBuffer;

// ---- Choosing rows -----------------------------------------------------------------------------

// Which rows and fields of a table a call is about. A null filter means all.
inline constexpr GUID kQueryFilterClass = Uuid("FDFEBD95-ED75-11D0-9A95-080009EC734B");
struct IQueryFilter : IUnknown {
  static constexpr GUID kIid = Uuid("FDFEBD93-ED75-11D0-9A95-080009EC734B");
  // Names joined with ",", null for all. Blanks, quotes and a table name in front are allowed,
  // unknown names are ignored. A cursor still has all fields: one not listed reads as VT_EMPTY.
  virtual HRESULT PutSubFields(const char16_t* names) = 0;
  virtual HRESULT AddSubField(const char16_t* name) = 0;  // as ListedName (fields.h) writes it
  virtual HRESULT GetSubFields(BSTR* out) = 0;
  // An SQL condition; null, empty or blank selects all. It runs as one expression that can only
  // read. "T.F" in one pair of quotes is field F of table T.
  virtual HRESULT PutWhere(const char16_t* condition) = 0;
  virtual HRESULT GetWhere(BSTR* out) = 0;
};

// Describes an index for ITable::AddIndex.
inline constexpr GUID kIndexClass = Uuid("826E2701-4DA6-11D1-8824-0000F877762D");
struct IIndex : IUnknown {
  static constexpr GUID kIid = Uuid("2063FD01-4CE0-11D1-89DB-006097AFF44E");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetUnique(VARIANT_BOOL* out) = 0;
  virtual HRESULT GetAscending(VARIANT_BOOL* out) = 0;
  virtual HRESULT GetFields(IFields** out) = 0;
};
struct IIndexEdit : IIndex {
  static constexpr GUID kIid = Uuid("2063FD02-4CE0-11D1-89DB-006097AFF44E");
  using Extends = IIndex;
  virtual HRESULT PutName(const char16_t* name) = 0;  // quotes are taken off
  virtual HRESULT PutUnique(VARIANT_BOOL unique) = 0;
  virtual HRESULT PutAscending(VARIANT_BOOL ascending) = 0;
  virtual HRESULT PutFields(IFields* fields) = 0;  // only their names count
};

// ---- Cursors -----------------------------------------------------------------------------------

// Walks, changes or adds rows; which of the three it can do depends on who opened it. Hosts hand
// their input rows to a batch as a cursor too.
struct ICursor : IUnknown {
  static constexpr GUID kIid = Uuid("D4803EE7-79F4-11D0-97FC-0080C7F79481");
  virtual HRESULT FindField(const char16_t* name, int32_t* out) = 0;
  virtual HRESULT GetFields(IFields** out) = 0;
  // S_OK with a row; S_FALSE and null at the end and after it. Tables that are filled while they
  // are read also answer E_PENDING: ask again.
  virtual HRESULT NextRow(IRow** out) = 0;
  // Finds the stored row by its identifier, whatever cursor or thread fetched it, and writes only
  // the values set since. A row that is gone fails.
  virtual HRESULT UpdateRow(IRow* row) = 0;
  // Copies the values; the buffer is used again. The identifier is a 32-bit integer, `identifier`
  // may be null.
  virtual HRESULT InsertRow(IRowBuffer* row, VARIANT* identifier) = 0;
  // The last call of a batch: what was inserted since the opening or the last flush is committed,
  // or becomes part of the open edit session.
  virtual HRESULT Flush() = 0;
};

// Another interface of the same cursor.
struct IFeatureCursor : IUnknown {
  static constexpr GUID kIid = Uuid("D4803EF8-79F4-11D0-97FC-0080C7F79481");
  virtual HRESULT FindField(const char16_t* name, int32_t* out) = 0;
  virtual HRESULT GetFields(IFields** out) = 0;
  virtual HRESULT UpdateRow(IRow* row) = 0;
  virtual HRESULT InsertRow(IRowBuffer* row, VARIANT* identifier) = 0;
  virtual HRESULT Flush() = 0;
};

// ---- Tables ------------------------------------------------------------------------------------

// A table. One object with IObjectClass, IDataset (workspace.h), ISQLPrivilege, its name's
// interfaces and, with a shape field, IFeatureClass and ITableExtent.
struct ITable : IUnknown {
  static constexpr GUID kIid = Uuid("FCB01CB5-9F0B-11D0-BEC7-00805F7C4268");
  virtual HRESULT FindField(const char16_t* name, int32_t* out) = 0;
  // One shared collection: clone it before changing it.
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT AddField(IField* field) = 0;  // stored tables: E_NOTIMPL
  // A taken or invalid name fails. A unique index refuses a second equal value from then on.
  virtual HRESULT AddIndex(IIndex* index) = 0;
  virtual HRESULT HasIdentifierField(VARIANT_BOOL* out) = 0;
  virtual HRESULT GetIdentifierFieldName(BSTR* out) = 0;  // fails without one
  virtual HRESULT CreateRow(IRow** out) = 0;              // in the table only after Store
  virtual HRESULT NewRowBuffer(IRowBuffer** out) = 0;
  virtual HRESULT DeleteRows(IQueryFilter* filter) = 0;  // no match is a success
  virtual HRESULT CountRows(IQueryFilter* filter, int32_t* out) = 0;
  // Rows in the order of insertion; rows added after the opening do not appear. With `recycling`
  // one row object serves all rows; without it every row stays valid, in other threads too.
  virtual HRESULT OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) = 0;
  // The same, and it updates. Cheap: batches open one per row.
  virtual HRESULT OpenUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) = 0;
  // Several may be open on one table. `buffering` is not used.
  virtual HRESULT OpenInsertCursor(VARIANT_BOOL buffering, ICursor** out) = 0;
};

struct IObjectClass : IUnknown {
  static constexpr GUID kIid = Uuid("1AFCDB31-AC09-11D2-8A1E-006097AFF44E");
  // 0 or more, and stable, for tables that other tools see too; -1 for private ones.
  virtual HRESULT GetRegistrationNumber(int32_t* out) = 0;
  // What a host has attached to the class, or null.
  virtual HRESULT GetExtension(IClassExtension** out) = 0;
  virtual HRESULT PutExtension(IClassExtension* extension) = 0;
};

// Only tables with a shape field answer this and ITableExtent.
struct IFeatureClass : IUnknown {
  static constexpr GUID kIid = Uuid("D4803EE6-79F4-11D0-97FC-0080C7F79481");
  virtual HRESULT FindField(const char16_t* name, int32_t* out) = 0;  // these three as in ITable
  virtual HRESULT get_Fields(IFields** out) = 0;
  virtual HRESULT AddField(IField* field) = 0;
  virtual HRESULT GetShapeFieldName(BSTR* out) = 0;
  virtual HRESULT CreateFeature(IFeature** out) = 0;  // in the table only after Store
  virtual HRESULT NewFeatureBuffer(IFeatureBuffer** out) = 0;
  virtual HRESULT OpenFeatureUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling,
                                          IFeatureCursor** out) = 0;
  virtual HRESULT OpenFeatureInsertCursor(VARIANT_BOOL buffering, IFeatureCursor** out) = 0;
};

struct ITableExtent : IUnknown {
  static constexpr GUID kIid = Uuid("3D7F6B0A-2C1E-4B57-8E93-61A4C5D2F708");
  // x and y bounds of all shapes, empty without any. They are read once after each change, since
  // those that a file tells are not kept by all programs.
  virtual HRESULT GetExtent(IEnvelope** out) = 0;
};

// Tells callers how long they may keep what they have read. Stored tables answer it.
struct ITableChanges : IUnknown {
  static constexpr GUID kIid = Uuid("41B93E75-D064-4C23-AFD4-2553B231B518");
  // Two numbers, of this process's changes and of those of others. While both stay the same, so do
  // the rows. S_FALSE: a transaction is open and may be undone; what is read now must not be kept.
  virtual HRESULT GetChanges(int64_t* own, int64_t* others) = 0;
};

// Rights on a table, of the table or of its name.
struct ISQLPrivilege : IUnknown {
  static constexpr GUID kIid = Uuid("A867A185-C5CB-11D2-AAE2-00C04FA37849");
  enum Bits : int32_t { kRead = 1, kUpdate = 2, kInsert = 4, kDelete = 8 };
  virtual HRESULT GetPrivileges(int32_t* out) = 0;  // 15, or 1 when it can only be read
  // A file has no users: E_NOTIMPL.
  virtual HRESULT Grant(const char16_t* user, int32_t bits, VARIANT_BOOL with_grant) = 0;
  virtual HRESULT Revoke(const char16_t* user, int32_t bits) = 0;
};

// ---- The tables of a workspace -----------------------------------------------------------------

// What ITableStore, which every workspace answers, returns for a missing table. A table that cannot
// be read gives another code.
inline constexpr HRESULT kTableNotFound = static_cast<HRESULT>(0x80070002);

struct ITableStore : IUnknown {
  static constexpr GUID kIid = Uuid("D9CAB491-3F69-11D1-B095-0000F8780820");
  // Quoted and qualified names too. kTableNotFound for a missing one.
  virtual HRESULT OpenTable(const char16_t* name, ITable** out) = 0;
  // Fields in the given order. With a geometry field a feature class, which gets an identifier
  // field when it has none; else with an identifier field a table that other tools list; else a
  // private table of the file. A taken name fails. In a folder it makes the file too.
  // The two classes and the keyword are not used and may be null.
  virtual HRESULT CreateTable(const char16_t* name, IFields* fields, const GUID* row_class,
                              const GUID* extension_class, const char16_t* keyword,
                              ITable** out) = 0;
  virtual HRESULT CreateQuery(IQueryDefinition** out) = 0;
};

// A query over one or more tables of a workspace.
//
//   query->PutTables(u"A, B");
//   query->PutFields(u"A.ID,B.Value");
//   query->PutWhere(u"A.Name = B.LocName");
struct IQueryDefinition : IUnknown {
  static constexpr GUID kIid = Uuid("5E0C1F7B-94A3-4D28-B6E2-0F8D3A917C45");
  virtual HRESULT PutTables(const char16_t* names) = 0;     // joined with ","
  virtual HRESULT PutFields(const char16_t* names) = 0;     // joined with ",", or "*"
  virtual HRESULT PutWhere(const char16_t* condition) = 0;  // as in IQueryFilter, with the join
  // Read only, in any order. Its fields are the listed ones under the listed names, "Table.Column"
  // for "*"; FindField also takes the bare column.
  virtual HRESULT Evaluate(ICursor** out) = 0;
};

// ---- Rows without a table of their own ---------------------------------------------------------

// Where a batch writes its rows when the host gives no table.
struct IRowSink : IUnknown {
  static constexpr GUID kIid = Uuid("C4A95E36-7B0D-4F8A-A1D7-8E2B60F3D519");
  virtual HRESULT NewRowBuffer(IRowBuffer** out) = 0;
  virtual HRESULT OpenInsertCursor(ICursor** out) = 0;  // also opened only to read its fields
  virtual HRESULT GetTable(ITable** out) = 0;           // its fields are those of the output
};

// A table in a temporary file, which is deleted with the object. Answers IRowSink, ITableCreation,
// ITable and IFeatureClass.
inline constexpr GUID kScratchTableClass = Uuid("0A6D2E94-F15B-4C73-9B8E-D7413C60A2F5");
struct ITableCreation : IUnknown {
  static constexpr GUID kIid = Uuid("4510A65B-ACD1-4046-B8B0-10F9D0DA673F");
  // Once, before rows are written; until then everything else fails.
  virtual HRESULT Create(IFields* fields) = 0;
};

// ---- Asked for by callers; the layer's tables answer neither -----------------------------------

struct ILoadMode : IUnknown {
  static constexpr GUID kIid = Uuid("C3BFF943-E069-11D1-AA82-00C04FA37585");
  virtual HRESULT PutLoadMode(VARIANT_BOOL on) = 0;
};
struct IDirectEditing : IUnknown {
  static constexpr GUID kIid = Uuid("2840C37D-0513-11D4-9FA7-00C04F6BDF0C");
  virtual HRESULT CanEditDirectly(VARIANT_BOOL* out) = 0;  // false: an edit session is needed
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_TABLES_H_
