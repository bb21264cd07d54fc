// The records of reference data: of one query to a workspace, and of several one after the other.
#ifndef ENGINE_DEFINITION_GDB_QUERY_H_
#define ENGINE_DEFINITION_GDB_QUERY_H_

#include <vector>

#include "engine/definition/value.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/engine/definition/query.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace LE {

// "(a) AND (b)", or the one that is not blank.
String AndConditions(const String& a, const String& b);

class GDBQuery final : public ComObject<IQuery> {
 public:
  struct Definition {
    ComPtr<IWorkspace> workspace;
    StringArray tables;   // names as the workspace takes them; several are joined by `where`
    StringArray columns;  // the fields of the query
    String where;
  };
  // Call Execute before reading records.
  explicit GDBQuery(Definition definition) : definition_(std::move(definition)) {}

  HRESULT NextRecord() override;
  HRESULT GetFieldCount(int32_t* out) override;
  HRESULT GetValue(int32_t field, VARIANT* out) override;
  HRESULT GetFieldName(int32_t field, BSTR* out) override;
  HRESULT GetFieldTypeName(int32_t field, BSTR* out) override;
  HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor) override;
  HRESULT GetCoordref(ICoordref** out) override;
  HRESULT GetExtent(ShapeExtent* out) override;
  HRESULT GetMemoryUsage(uint32_t*, uint32_t*, uint32_t*) override { return E_NOTIMPL; }
  HRESULT SetMemoryBudget(uint32_t) override { return E_NOTIMPL; }

  // Whether the table knows the bounds of its shapes; without them GetExtent gives the bounds that
  // its coordinates may have.
  bool HasExtent() const;

  ComPtr<ISpatialReference> GetSpatialReference() const;  // null: none

  // What the progressor is told: the records read since the last Execute, and those before them.
  uint32_t record_count() const { return record_count_; }
  void CountFrom(uint32_t records_before) { record_count_ = records_before; }

 private:
  ComPtr<IField> At(int32_t field) const;
  void OpenCursor(ITableStore* store, const String& where);
  void BindFields(ITableStore* store);
  void ReadExtent(ITableStore* store, const String& column);

  const Definition definition_;
  String condition_;        // of the last Execute
  bool is_unread_ = false;  // it stands before its first record
  ComPtr<IRealRecordsProgressor> progressor_;
  ComPtr<ICursor> cursor_;
  ComPtr<IFields> cursor_fields_;
  std::vector<int32_t> fields_;  // the place of each column in the cursor
  ComPtr<IRow> row_;
  uint32_t record_count_ = 0;
  ComPtr<IGeometryDefinition> geometry_;
  ComPtr<IEnvelope> extent_;  // of the table whose shapes are read; may be null
};

// The records of several queries as one row of values. Each query has its own columns: those of the
// row are given by their places in each, -1 for one that a query lacks, whose values are then empty.
// Shapes come in the coordinate system of the first query.
class MultiQuery final : public ConversionRow {
 public:
  // The query must have been executed, and is not executed again.
  void Add(ComPtr<GDBQuery> query, std::vector<int32_t> columns);
  // The values of the row, once all queries are there. Each has the type of the first query that
  // has its column.
  void AddValues(const StringArray& names);

  HRESULT Next() override;
  HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor) override;
  HRESULT GetCoordref(ICoordref** out) override;  // of the first query
  HRESULT GetExtent(ShapeExtent* out) override;   // of all

 private:
  struct Part {
    ComPtr<GDBQuery> query;
    std::vector<int32_t> columns;
    bool is_projected;  // it has another coordinate system than the first one
  };
  void ReadRecord(const Part& part);
  // A copy in the first query's system, empty where that has no such place.
  ComPtr<IGeometry> Project(IGeometry* shape) const;
  HRESULT GetProjectedExtent(const Part& part, ShapeExtent* out) const;

  std::vector<Part> parts_;
  std::vector<SimpleValue*> columns_;
  size_t current_ = 0;
  String condition_;
  ComPtr<IRealRecordsProgressor> progressor_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_GDB_QUERY_H_
