// The GeoPackage format: system tables and descriptions of tables.
//
// All functions need the store's lock and throw StatusError.
#ifndef PLATFORM_DATA_GEOPACKAGE_H_
#define PLATFORM_DATA_GEOPACKAGE_H_

#include <memory>
#include <vector>

#include "platform/data/fields.h"
#include "platform/data/store.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// A double holds every whole number up to here exactly.
inline constexpr int64_t kMostExactInteger = int64_t{1} << 53;

struct Column {
  String name;
  std::string quoted;  // as in an SQL expression
  int32_t type;        // a FieldType
  int32_t length = 0;  // of a text, in characters
  bool nullable = true;
  bool is_generated = false;  // computed by the file: never written
  bool is_flag = false;       // a truth value: 0 or 1
  bool is_day = false;        // a date without time
  bool is_long = false;       // whole numbers of 64 bits

  // Of a shape column:
  int32_t geometry_type = 0;     // IGeometry::Type
  bool takes_any_shape = false;  // the type is only that of the first one
  enum Form {
    kMultiForm,   // points, and whatever else a column of any shapes takes
    kOnePart,     // lines or areas of one part
    kCompound,    // a compound curve, made of one line
    kArcs,        // which nobody here can make
    kCollection,  // shapes of any kind, made of one
  };
  Form form = kMultiForm;
  int32_t srs = 0;
  bool has_z = false;
  bool has_m = false;
  bool needs_z = false;  // shapes without are refused by others
  bool needs_m = false;
  ComPtr<ISpatialReference> reference;  // may be the unknown one
};

// A table as it is stored. Never changes: a changed table is described anew.
struct TableInfo {
  String name;              // as the file spells it
  std::string stored_name;  // the same in UTF-8
  std::string quoted;       // the same as SQL
  std::string definition;   // by which a changed table is noticed
  std::string row_id;       // SQL name of the row number; empty for views and the few without one
  std::vector<Column> columns;
  int32_t identifier = -1;  // the column of that kind, -1: none
  int32_t shape = -1;
  bool is_listed = false;  // in the contents list, which other tools read
  bool is_view = false;
  ComPtr<IFields> fields;

  int32_t Find(std::u16string_view column) const;  // without letter case; -1: none
  // After the last column: finds identifier and shape and describes the fields.
  void Complete(bool joined);
};
using TableInfoPtr = std::shared_ptr<const TableInfo>;

// Gives a new file its system tables.
void MakeGeoPackage(Store& store);
// Throws for a file that is no GeoPackage.
void CheckGeoPackage(Store& store);

// Null when there is no such table. Names compare without letter case, an exact one goes first.
// Gives back `known` when it still describes the table.
TableInfoPtr ReadTable(Store& store, std::u16string_view name, const TableInfoPtr& known = {});

// A taken, reserved or empty name fails, and so does a field that cannot be stored.
void CreateStoredTable(Store& store, std::u16string_view name, IFields* fields);
// Call it before rows change. Other programs keep a spatial index and a count of rows by triggers. Those of a file may do
// anything, and never run: triggers of the connection keep the index, and the count is left to whoever counts anew.
void KeepHelpers(Store& store, const TableInfo& table);
// With everything that the file's system tables say about it.
void DropStoredTable(Store& store, const TableInfo& table);
void RenameStoredTable(Store& store, const TableInfo& table, std::u16string_view name);

}  // namespace Vrel

#endif  // PLATFORM_DATA_GEOPACKAGE_H_
