#include "platform/data/geopackage.h"

#include <algorithm>
#include <map>

#include "platform/com/failure.h"
#include "platform/core/values.h"
#include "platform/data/metadata_table.h"
#include "platform/data/stored_shape.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/spatial_reference.h"

namespace Vrel {

namespace {

constexpr int32_t kUnlimitedText = 65535;  // what a text column without limit reports
constexpr int32_t kUndefinedCartesian = -1;
constexpr int32_t kUndefinedGeographic = 0;

}  // namespace

// ---- Files -------------------------------------------------------------------------------------

namespace {

void MakeGeometryColumns(Store& store, const char* schema) {
  store.Run(std::string("CREATE TABLE IF NOT EXISTS ") + schema +
            ".gpkg_geometry_columns (table_name TEXT NOT NULL, column_name TEXT NOT NULL,"
            " geometry_type_name TEXT NOT NULL, srs_id INTEGER NOT NULL, z TINYINT NOT NULL,"
            " m TINYINT NOT NULL, CONSTRAINT pk_geom_cols PRIMARY KEY (table_name, column_name),"
            " CONSTRAINT uk_gc_table_name UNIQUE (table_name), CONSTRAINT fk_gc_tn FOREIGN KEY"
            " (table_name) REFERENCES gpkg_contents(table_name), CONSTRAINT fk_gc_srs FOREIGN KEY"
            " (srs_id) REFERENCES gpkg_spatial_ref_sys (srs_id))");
}

// Files without shapes may lack the list of shape columns. An empty one of the connection takes its
// place until the file gets its own, which another process may make too.
void UseGeometryColumns(Store& store) {
  if (store.Prepare("SELECT 1 FROM main.sqlite_schema WHERE name = 'gpkg_geometry_columns'")
          .Step()) {
    store.Run("DROP TABLE IF EXISTS temp.gpkg_geometry_columns");
  } else {
    MakeGeometryColumns(store, "temp");
  }
}

}  // namespace

void CheckGeoPackage(Store& store) {
  // Both are there. No row is read: either may be a view without an end.
  store.Prepare("SELECT 1 FROM gpkg_contents, gpkg_spatial_ref_sys");
  UseGeometryColumns(store);
}

void MakeGeoPackage(Store& store) {
  const std::string systems =
      "INSERT INTO gpkg_spatial_ref_sys VALUES"
      " ('Undefined Cartesian SRS', -1, 'NONE', -1, 'undefined', NULL),"
      " ('Undefined geographic SRS', 0, 'NONE', 0, 'undefined', NULL),"
      " ('WGS 84 geodetic', 4326, 'EPSG', 4326, '" +
      std::string(kGeoPackageWgs84Text) + "', NULL)";
  const char* const statements[] = {
      "CREATE TABLE gpkg_spatial_ref_sys (srs_name TEXT NOT NULL, srs_id INTEGER PRIMARY KEY,"
      " organization TEXT NOT NULL, organization_coordsys_id INTEGER NOT NULL,"
      " definition TEXT NOT NULL, description TEXT)",
      "CREATE TABLE gpkg_contents (table_name TEXT NOT NULL PRIMARY KEY, data_type TEXT NOT NULL,"
      " identifier TEXT UNIQUE, description TEXT DEFAULT '', last_change DATETIME NOT NULL"
      " DEFAULT (strftime('%Y-%m-%dT%H:%M:%fZ','now')), min_x DOUBLE, min_y DOUBLE, max_x DOUBLE,"
      " max_y DOUBLE, srs_id INTEGER, CONSTRAINT fk_gc_r_srs_id FOREIGN KEY (srs_id)"
      " REFERENCES gpkg_spatial_ref_sys(srs_id))",
      systems.c_str(),
      "PRAGMA application_id = 0x47504B47",  // "GPKG"
      "PRAGMA user_version = 10300",         // version 1.3 of the format
  };
  for (const char* statement : statements) store.Run(statement);
  MakeGeometryColumns(store, "main");
}

// ---- Spatial references ------------------------------------------------------------------------

namespace {

// The text of a system stands in version 1 of its language, or else as kNoText. Files may have a
// column for version 2 beside it, and some systems have no other text.
constexpr const char* kNoText = "undefined";
constexpr const char* kSecondText = "definition_12_063";

bool HasSecondTexts(Store& store) {
  return store
      .Prepare(
          std::string("SELECT 1 FROM pragma_table_info('gpkg_spatial_ref_sys') WHERE name = '") +
          kSecondText + "'")
      .Step();
}

// Null when PROJ cannot say it so.
std::string TextInVersion(int version, ISpatialReference* reference) {
  BString text;
  const HRESULT hr = WellKnownText(reference, version, text.Out());
  Check(hr);
  return hr == S_OK ? ToUtf8(text) : std::string(kNoText);
}

void AddSecondTexts(Store& store) {
  store.Run(std::string("ALTER TABLE gpkg_spatial_ref_sys ADD COLUMN ") + kSecondText +
            " TEXT NOT NULL DEFAULT '" + kNoText + "'");
  Statement list = store.Prepare("SELECT srs_id, definition FROM gpkg_spatial_ref_sys");
  std::vector<std::pair<int64_t, std::string>> texts;
  while (list.Step()) texts.emplace_back(list.Integer(0), list.Text(1));
  Statement enter = store.Prepare(std::string("UPDATE gpkg_spatial_ref_sys SET ") + kSecondText +
                                  " = ?2 WHERE srs_id = ?1");
  for (const auto& [srs, text] : texts) {
    const ComPtr<ISpatialReference> reference = FindSpatialReference(ToWide(text).c_str());
    if (!reference) continue;
    const std::string second = TextInVersion(2, reference.Get());
    enter.Run(srs, second);
  }
  store.Run(
      "CREATE TABLE IF NOT EXISTS gpkg_extensions (table_name TEXT, column_name TEXT,"
      " extension_name TEXT NOT NULL, definition TEXT NOT NULL, scope TEXT NOT NULL,"
      " CONSTRAINT ge_tce UNIQUE (table_name, column_name, extension_name))");
  store.Run(std::string("INSERT INTO gpkg_extensions VALUES ('gpkg_spatial_ref_sys', '") +
            kSecondText +
            "', 'gpkg_crs_wkt', 'http://www.geopackage.org/spec120/#extension_crs_wkt',"
            " 'read-write')");
}

// Where the number of a system is its EPSG code, the code counts and not the text: so do other tools.
constexpr const char* kIsCoded =
    "(upper(organization) = 'EPSG' AND organization_coordsys_id = srs_id)";

ComPtr<ISpatialReference> ReadReference(Store& store, int32_t srs) {
  ComPtr<ISpatialReference> reference;
  Statement find = store.Prepare(std::string("SELECT definition, ") +
                                     (HasSecondTexts(store) ? kSecondText : "NULL") + ", " +
                                     kIsCoded + " FROM gpkg_spatial_ref_sys WHERE srs_id = ?1",
                                 srs);
  if (srs != kUndefinedCartesian && srs != kUndefinedGeographic && find.Step()) {
    for (int text = 0; text < 2 && !reference; ++text) {
      reference = FindSpatialReference(ToWide(find.Text(text)).c_str());
    }
    reference = ChooseReference(reference.Get(), find.Integer(2) != 0 ? srs : 0);
  }
  // Unreadable definitions do not keep the data from being read.
  if (!reference) Check(MakeSpatialReference(kUnknownReferenceText, reference.Out()));
  return reference;
}

// The reference's number in the file, where it is entered when it is new.
int32_t EnterReference(Store& store, ISpatialReference* reference) {
  BString text;
  int32_t code = 0;
  if (reference) Check(reference->GetText(text.Out()));
  if (!reference || text.View() == kUnknownReferenceText) return kUndefinedCartesian;
  Check(reference->GetFactoryCode(&code));
  if (code != 0) {  // the texts of most systems are never needed
    Statement find = store.Prepare(
        std::string("SELECT 1 FROM gpkg_spatial_ref_sys WHERE srs_id = ?1 AND ") + kIsCoded, code);
    if (find.Step()) return code;
  }
  std::string definition = TextInVersion(1, reference);
  const std::string second = TextInVersion(2, reference);
  // Neither version: a text of another kind is better than none.
  if (definition == kNoText && second == kNoText) definition = ToUtf8(text);
  const bool has_second_texts = HasSecondTexts(store);
  Statement find = store.Prepare(
      std::string("SELECT srs_id FROM gpkg_spatial_ref_sys WHERE definition = ?1 AND ") +
          (has_second_texts ? std::string("(definition <> 'undefined' OR ") + kSecondText + " = ?2)"
                            : std::string("definition <> 'undefined' AND ?2 IS NOT NULL")) +
          " AND NOT " + kIsCoded,
      definition, second);
  if (find.Step()) return static_cast<int32_t>(find.Integer(0));

  // Its EPSG code is its number, others count from 100000.
  Statement choose = store.Prepare(
      "SELECT CASE WHEN ?1 AND ?1 NOT IN (SELECT srs_id FROM gpkg_spatial_ref_sys) THEN ?1"
      " ELSE max(max(srs_id), 99999) + 1 END FROM gpkg_spatial_ref_sys",
      code);
  choose.Step();
  int64_t srs = choose.Integer(0);
  choose.Reset();

  if (definition == kNoText && !has_second_texts) AddSecondTexts(store);
  const bool writes_second = definition == kNoText || has_second_texts;

  // The name is the first quoted text of the definition.
  const std::string& named = definition == kNoText ? second : definition;
  size_t from = named.find('"') + 1;
  std::string name = named.substr(from, named.find('"', from) - from);
  Statement enter = store.Prepare(
      std::string("INSERT INTO gpkg_spatial_ref_sys (srs_name, srs_id, organization,"
                  " organization_coordsys_id, definition") +
      (writes_second ? std::string(", ") + kSecondText + ") VALUES (?1, ?2, ?3, ?4, ?5, ?6)"
                     : std::string(") VALUES (?1, ?2, ?3, ?4, ?5)")));
  enter.BindAll(name, srs, code ? "EPSG" : "NONE", code ? code : srs, definition);
  if (writes_second) enter.Bind(6, second);
  enter.Run();
  return static_cast<int32_t>(srs);
}

// ---- Column types ------------------------------------------------------------------------------

struct GeometryTypeName {
  const char* name;
  int32_t type;
  Column::Form form = Column::kMultiForm;
};
// The first name of a type is the one that new tables get.
constexpr GeometryTypeName kGeometryTypes[] = {
    {"POINT", IGeometry::kPoint},
    {"MULTIPOINT", IGeometry::kMultipoint},
    {"MULTILINESTRING", IGeometry::kLine},
    {"MULTIPOLYGON", IGeometry::kPolygon},
    {"LINESTRING", IGeometry::kLine, Column::kOnePart},
    {"POLYGON", IGeometry::kPolygon, Column::kOnePart},
    {"CURVE", IGeometry::kLine, Column::kOnePart},
    {"SURFACE", IGeometry::kPolygon, Column::kOnePart},
    {"CURVEPOLYGON", IGeometry::kPolygon, Column::kOnePart},
    {"MULTICURVE", IGeometry::kLine},
    {"MULTISURFACE", IGeometry::kPolygon},
    {"COMPOUNDCURVE", IGeometry::kLine, Column::kCompound},
    {"CIRCULARSTRING", IGeometry::kLine, Column::kArcs},
};

struct ColumnType {
  const char* name;  // a part of it is enough
  int32_t type;
  bool Column::*mark = nullptr;
};
// The types of the format, then whatever plain SQLite tables call theirs. Whole numbers of 64 bits
// are read as real ones, or as texts where those would lose digits: no field has room for them.
constexpr ColumnType kColumnTypes[] = {
    {"BOOL", kFieldInt16, &Column::is_flag},
    {"TINYINT", kFieldInt16},
    {"SMALLINT", kFieldInt16},
    {"MEDIUMINT", kFieldInt32},
    {"INT", kFieldDouble, &Column::is_long},
    {"FLOAT", kFieldFloat},
    {"DOUBLE", kFieldDouble},
    {"REAL", kFieldDouble},
    {"TEXT", kFieldText},
    {"CHAR", kFieldText},
    {"CLOB", kFieldText},
    {"BLOB", kFieldBinary},
    {"TIME", kFieldDate},
    {"DATE", kFieldDate, &Column::is_day},
    {"NUM", kFieldDouble},
    {"DEC", kFieldDouble},
};

std::string Upper(std::string_view text) {
  std::string upper(text);
  for (char& c : upper) c = c >= 'a' && c <= 'z' ? c - 32 : c;
  return upper;
}

void ReadColumnType(std::string_view declared, Column* column) {
  std::string name = Upper(declared);
  column->type = kFieldText;
  for (const ColumnType& type : kColumnTypes) {
    if (name.find(type.name) == std::string::npos) continue;
    column->type = type.type;
    if (type.mark) column->*type.mark = true;
    break;
  }
  if (column->type == kFieldText) {
    size_t limit = name.find('(');
    if (limit != std::string::npos) {
      column->length = ToNumber<int32_t>(std::string_view(name).substr(limit + 1));
    }
    if (column->length <= 0) column->length = kUnlimitedText;
  }
}

std::string ColumnTypeName(int32_t type, int32_t length, IGeometryDefinition* definition) {
  switch (type) {
    case kFieldInt16:
      return "SMALLINT";
    case kFieldInt32:
      return "MEDIUMINT";
    case kFieldFloat:
      return "FLOAT";
    case kFieldDouble:
      return "DOUBLE";
    case kFieldText:
      return length > 0 ? "TEXT(" + std::to_string(length) + ")" : "TEXT";
    case kFieldDate:
      return "DATETIME";
    case kFieldIdentifier:
      // Numbers of deleted rows are never given again: an update of such a row must not hit a new
      // one.
      return "INTEGER PRIMARY KEY AUTOINCREMENT";
    case kFieldBinary:
      return "BLOB";
    case kFieldIdentifierText:
      return "TEXT(38)";
    case kFieldGeometry: {
      int32_t shape = IGeometry::kPoint;
      if (definition) Check(definition->GetGeometryType(&shape));
      auto found = std::ranges::find(kGeometryTypes, shape, &GeometryTypeName::type);
      if (found != std::end(kGeometryTypes)) return found->name;
      break;
    }
  }
  throw StatusError{E_INVALIDARG};
}

}  // namespace

// ---- Descriptions of tables --------------------------------------------------------------------

int32_t TableInfo::Find(std::u16string_view column) const {
  const auto same = std::ranges::find(columns, column, &Column::name);
  const auto is_alike = [&](const Column& each) { return CompareNoCase(each.name, column) == 0; };
  const auto found = same != columns.end() ? same : std::ranges::find_if(columns, is_alike);
  return found != columns.end() ? static_cast<int32_t>(found - columns.begin()) : -1;
}

void TableInfo::Complete(bool joined) {
  ComPtr<IFieldsEdit> collection = NewFields(joined);
  for (size_t i = 0; i < columns.size(); ++i) {
    const Column& column = columns[i];
    ComPtr<IFieldEdit> field = NewField(column.name.c_str(), column.type, column.length);
    Check(field->PutAlias(column.name.c_str()));
    Check(field->PutNullable(ToVariantBool(column.nullable)));
    if (column.is_generated) Check(field->PutEditable(VARIANT_FALSE));
    if (column.type == kFieldIdentifier && identifier < 0) identifier = static_cast<int32_t>(i);
    if (column.type == kFieldGeometry) {
      if (shape < 0) shape = static_cast<int32_t>(i);
      const auto definition = MakeGeometryDefinition(column.geometry_type, column.reference.Get());
      Check(definition->SetHasZ(ToVariantBool(column.has_z)));
      Check(definition->SetHasM(ToVariantBool(column.has_m)));
      Check(field->PutGeometryDefinition(definition.Get()));
    }
    Check(collection->AddField(field.Get()));
  }
  fields = collection;
}

namespace {

// The table's spelling and kind: empty when it does not exist.
struct Found {
  std::string name;
  std::string type;
  std::string sql;
};

Found FindTable(Store& store, std::u16string_view name) {
  std::string exact = ToUtf8(name);
  Found found;
  Statement list =
      store.Prepare("SELECT name, type, sql FROM sqlite_schema WHERE type IN ('table', 'view')");
  while (list.Step()) {
    std::string_view candidate = list.Text(0);
    if (candidate != exact && CompareNoCase(ToWide(candidate), name) != 0) continue;
    found = {std::string(candidate), std::string(list.Text(1)), std::string(list.Text(2))};
    if (candidate == exact) break;
  }
  return found;
}

// Row numbers can be asked for under three names, unless columns have taken them, and by the key.
std::string FindRowId(Store& store, const TableInfo& table, int32_t key) {
  for (const char* name : {"rowid", "_rowid_", "oid"}) {
    if (table.Find(ToWide(name)) >= 0) continue;
    try {
      store.Prepare(std::string("SELECT ") + name + " FROM " + table.quoted);
      return name;
    } catch (const StatusError&) {
      return {};  // a table without row numbers
    }
  }
  return key >= 0 ? table.columns[key].quoted : std::string();
}

// The type of a column that takes shapes of any kind is that of its first shape.
int32_t LookAtFirstShape(Store& store, const TableInfo& table, const Column& column) {
  Statement first = store.Prepare("SELECT " + column.quoted + " FROM " + table.quoted + " WHERE " +
                                  column.quoted + " IS NOT NULL LIMIT 1");
  ComPtr<IGeometry> shape;
  int32_t type = IGeometry::kPoint;
  if (first.Step() && Try([&] { return ShapeFromStored(first.Text(0), nullptr, shape.Out()); })) {
    Check(shape->GetGeometryType(&type));
  }
  return type;
}

void ReadShapeColumn(Store& store, TableInfo* table) {
  Statement find = store.Prepare(
      "SELECT column_name, upper(geometry_type_name), srs_id, z, m FROM gpkg_geometry_columns"
      " WHERE table_name = ?1 COLLATE NOCASE",
      table->stored_name);
  if (!find.Step()) return;
  int32_t at = table->Find(ToWide(find.Text(0)));
  if (at < 0) return;
  Column& column = table->columns[at];
  column.type = kFieldGeometry;
  column.length = 0;
  column.srs = static_cast<int32_t>(find.Integer(2));
  column.has_z = find.Integer(3) != 0;
  column.has_m = find.Integer(4) != 0;
  column.needs_z = find.Integer(3) == 1;
  column.needs_m = find.Integer(4) == 1;
  column.reference = ReadReference(store, column.srs);
  std::string_view name = find.Text(1);
  auto type = std::ranges::find_if(kGeometryTypes, [&](auto& row) { return name == row.name; });
  column.takes_any_shape = type == std::end(kGeometryTypes);
  column.geometry_type =
      column.takes_any_shape ? LookAtFirstShape(store, *table, column) : type->type;
  if (!column.takes_any_shape) column.form = type->form;
  if (name == "GEOMETRYCOLLECTION") column.form = Column::kCollection;
}

// Columns whose numbers a double cannot hold exactly, such as keys that were made from other keys,
// are read as texts: two keys would become one. Only the first and the last rows are checked, so
// that a large table opens at once; a number elsewhere comes as it is.
void ReadLongNumbersAsTexts(Store& store, TableInfo* table) {
  constexpr const char* kRows = " LIMIT 10000)";
  for (Column& column : table->columns) {
    if (!column.is_long || column.type != kFieldDouble) continue;
    std::string rows = "SELECT * FROM (SELECT " + column.quoted + " AS n FROM " + table->quoted;
    std::string all = rows + kRows;
    if (!table->row_id.empty()) {
      all += " UNION ALL " + rows + " ORDER BY " + table->row_id + " DESC" + kRows;
    }
    const std::string most = std::to_string(kMostExactInteger);
    if (store
            .Prepare("SELECT 1 FROM (" + all + ") WHERE typeof(n) = 'integer' AND (n > " + most +
                     " OR n < -" + most + ") LIMIT 1")
            .Step()) {
      column.type = kFieldText;
      column.length = 20;  // digits and sign
    }
  }
}

}  // namespace

TableInfoPtr ReadTable(Store& store, std::u16string_view name, const TableInfoPtr& known) {
  Found found = FindTable(store, name);
  if (found.name.empty()) return nullptr;
  UseGeometryColumns(store);
  const CancellableReading reading(store);

  // All that the description is made of.
  Statement describe = store.Prepare(
      "SELECT (SELECT count(*) FROM gpkg_contents WHERE table_name = ?1 COLLATE NOCASE),"
      " (SELECT g.geometry_type_name || g.srs_id || g.z || g.m || s.definition"
      " FROM gpkg_geometry_columns g LEFT JOIN gpkg_spatial_ref_sys s USING (srs_id)"
      " WHERE g.table_name = ?1 COLLATE NOCASE)",
      found.name);
  describe.Step();
  auto table = std::make_shared<TableInfo>();
  table->definition = found.sql;
  table->definition += describe.Text(0);
  table->definition += describe.Text(1);
  if (known && known->stored_name == found.name && known->definition == table->definition) {
    return known;
  }

  table->name = ToWide(found.name);
  table->stored_name = found.name;
  table->quoted = QuoteName(found.name);
  table->is_listed = describe.Integer(0) != 0;
  table->is_view = found.type == "view";
  Statement columns = store.Prepare(
      "SELECT name, type, \"notnull\", pk, hidden, sum(pk > 0) OVER ()"
      " FROM pragma_table_xinfo(?1) WHERE hidden <> 1 ORDER BY cid",
      found.name);
  int32_t key = -1;
  while (columns.Step()) {
    Column column;
    column.name = ToWide(columns.Text(0));
    column.quoted = QuoteColumn(columns.Text(0));
    ReadColumnType(columns.Text(1), &column);
    column.nullable = columns.Integer(2) == 0;
    column.is_generated = columns.Integer(4) != 0;
    // The one whole-number key is the row number itself. A listed view begins with its key.
    bool is_key = table->is_view ? table->is_listed && table->columns.empty()
                                 : columns.Integer(3) == 1 && columns.Integer(5) == 1;
    if (is_key && Upper(columns.Text(1)) == "INTEGER") {
      key = static_cast<int32_t>(table->columns.size());
    }
    table->columns.push_back(std::move(column));
  }
  if (!table->is_view) table->row_id = FindRowId(store, *table, key);
  if (key >= 0 && (table->is_view || !table->row_id.empty())) {
    table->columns[key].type = kFieldIdentifier;
    table->columns[key].nullable = false;
  }
  ReadShapeColumn(store, table.get());
  ReadLongNumbersAsTexts(store, table.get());
  table->Complete(false);
  return table;
}

// ---- Creating, dropping, renaming --------------------------------------------------------------

namespace {

// The tables that speak of other tables by name, each with its column for it: those of the system, and by which other
// programs show them.
std::map<std::string, std::string> TablesAboutTables(Store& store) {
  std::map<std::string, std::string> columns;
  Statement list = store.Prepare(
      "SELECT m.name, c.name FROM sqlite_schema m, pragma_table_info(m.name) c"
      " WHERE m.type = 'table' AND lower(c.name) ="
      " CASE WHEN m.name LIKE 'gpkg\\_%' ESCAPE '\\' THEN 'table_name'"
      " WHEN lower(m.name) = 'layer_styles' THEN 'f_table_name' END");
  while (list.Step()) columns[QuoteName(list.Text(0))] = list.Text(1);
  return columns;
}

std::string ShapeColumn(const TableInfo& table) {
  return table.shape < 0 ? "" : ToUtf8(table.columns[table.shape].name);
}

std::string SpatialIndex(const std::string& table, const std::string& column) {
  return "rtree_" + table + "_" + column;
}

void DropSpatialIndex(Store& store, const std::string& table, const std::string& column) {
  if (!column.empty()) store.Run("DROP TABLE IF EXISTS " + QuoteName(SpatialIndex(table, column)));
}

void ForgetName(Store& store, std::u16string_view table) {
  DeleteStoredMetadata(store, IWorkspaceMetadata::kTable, table);
  if (store.Prepare("SELECT 1 FROM sqlite_schema WHERE name = 'sqlite_sequence'").Step()) {
    store.Run("DELETE FROM sqlite_sequence WHERE name = ?1 COLLATE NOCASE", table);
  }
  for (const auto& [list, column] : TablesAboutTables(store)) {
    store.Run("DELETE FROM " + list + " WHERE " + column + " = ?1 COLLATE NOCASE", table);
  }
}

// "gpkg_" and "sqlite_" begin the names of system tables. Two others say what tables remember, and how QGIS shows them. What
// a file tells of a table that is not there is left over, or waits for one of the user's: a new table takes nothing of it.
void TakeNewName(Store& store, std::u16string_view name, const std::string& shape_column) {
  bool is_reserved = CompareNoCase(name.substr(0, 5), u"gpkg_") == 0 ||
                     CompareNoCase(name.substr(0, 7), u"sqlite_") == 0 ||
                     CompareNoCase(name, u"vrel_metadata") == 0 ||
                     CompareNoCase(name, u"layer_styles") == 0;
  if (name.empty() || is_reserved) {
    throw StatusError{FailWith(E_INVALIDARG, u"No table can be called %s.", name)};
  }
  if (!FindTable(store, name).name.empty()) {
    throw StatusError{FailWith(E_FAIL, u"There is a table %s already.", name)};
  }
  ForgetName(store, name);
  DropSpatialIndex(store, ToUtf8(name), shape_column);
}

// Other tools keep a spatial index and a count of rows beside a table, both tied to its name by
// triggers. They make them anew when they want them.
void DropHelpers(Store& store, const TableInfo& table) {
  DropSpatialIndex(store, table.stored_name, ShapeColumn(table));
  KeepHelpers(store, table);  // ends the triggers of the connection
  std::vector<std::string> drops;
  Statement triggers = store.Prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ?1"
      " AND (name LIKE 'rtree\\_%' ESCAPE '\\' OR sql LIKE '%gpkg\\_ogr\\_contents%' ESCAPE '\\')",
      table.stored_name);
  while (triggers.Step()) drops.push_back("DROP TRIGGER " + QuoteName(triggers.Text(0)));
  for (const std::string& drop : drops) store.Run(drop);
  for (const auto& [list, column] : TablesAboutTables(store)) {
    if (list != "\"gpkg_ogr_contents\"" && list != "\"gpkg_extensions\"") continue;
    store.Run("DELETE FROM " + list + " WHERE table_name = ?1 COLLATE NOCASE" +
                  (list == "\"gpkg_extensions\"" ? " AND extension_name = 'gpkg_rtree_index'" : ""),
              table.stored_name);
  }
}

}  // namespace

void KeepHelpers(Store& store, const TableInfo& table) {
  const auto has = [&](const std::string& name) {
    return store.Prepare("SELECT 1 FROM pragma_table_info(?1)", name).Step();
  };
  if (has("gpkg_ogr_contents")) {
    store.Run(
        "UPDATE gpkg_ogr_contents SET feature_count = NULL WHERE table_name = ?1 COLLATE NOCASE",
        table.stored_name);
  }
  if (table.shape < 0) return;
  const std::string name = SpatialIndex(table.stored_name, ShapeColumn(table));
  const std::string index = QuoteName(name), column = table.columns[table.shape].quoted;
  const std::string shape = "(NEW." + column + ")";
  const std::string remove = "DELETE FROM " + index + " WHERE id = OLD." + table.row_id + "; ";
  const std::string add = "INSERT OR REPLACE INTO " + index + " SELECT NEW." + table.row_id +
                          ", ST_MinX" + shape + ", ST_MaxX" + shape + ", ST_MinY" + shape +
                          ", ST_MaxY" + shape + " WHERE NOT ST_IsEmpty" + shape + "; ";
  const std::pair<std::string, std::string> triggers[] = {
      {"INSERT", add}, {"UPDATE OF " + column, remove + add}, {"DELETE", remove}};
  const bool is_there = has(name);
  for (const auto& [event, body] : triggers) {
    const std::string trigger = "temp." + QuoteName(name + event);
    store.Run(is_there ? "CREATE TRIGGER IF NOT EXISTS " + trigger + " AFTER " + event +
                             " ON main." + table.quoted + " BEGIN " + body + "END"
                       : "DROP TRIGGER IF EXISTS " + trigger);
  }
}

void CreateStoredTable(Store& store, std::u16string_view name, IFields* fields) {
  if (!fields) throw StatusError{E_INVALIDARG};
  std::string stored_name = ToUtf8(name);
  std::string columns, shape_column, shape_type;
  ComPtr<IGeometryDefinition> shape;
  std::vector<String> names;
  bool has_identifier = false;
  auto add = [&](const String& column, const std::string& type, bool nullable) {
    if (!columns.empty()) columns += ", ";
    columns += QuoteName(column) + " " + type + (nullable ? "" : " NOT NULL");
    names.push_back(column);
  };

  int32_t count = 0;
  Check(fields->GetCount(&count));
  if (count == 0) throw StatusError{FailWith(E_INVALIDARG, u"A table needs a field.")};
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString column;
    int32_t type = 0, length = 0;
    VARIANT_BOOL nullable = VARIANT_TRUE;
    ComPtr<IGeometryDefinition> definition;
    Check(fields->GetField(i, field.Out()));
    if (!field) throw StatusError{E_INVALIDARG};
    Check(field->GetName(column.Out()));
    Check(field->GetType(&type));
    Check(field->GetLength(&length));
    Check(field->IsNullable(&nullable));
    if (type == kFieldGeometry) Check(field->GetGeometryDefinition(definition.Out()));
    std::string type_name = ColumnTypeName(type, length, definition.Get());
    if (type == kFieldGeometry) {
      if (!shape_type.empty()) throw StatusError{E_INVALIDARG};  // one to a table
      shape_type = type_name;
      shape_column = ToUtf8(column);
      shape = definition;
    }
    if (type == kFieldIdentifier) has_identifier = true;
    add(column.Str(), type_name, nullable && type != kFieldIdentifier);
  }
  if (!shape_type.empty() && !has_identifier) {
    String identifier = u"OBJECTID";
    auto is_taken = [&](const String& other) { return CompareNoCase(other, identifier) == 0; };
    while (std::ranges::any_of(names, is_taken)) identifier += u'_';
    add(identifier, ColumnTypeName(kFieldIdentifier, 0, nullptr), false);
    has_identifier = true;
  }
  TakeNewName(store, name, shape_column);
  store.Run("CREATE TABLE " + QuoteName(stored_name) + " (" + columns + ")");
  if (!has_identifier) return;

  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL has_z = VARIANT_FALSE, has_m = VARIANT_FALSE;
  if (shape) {
    Check(shape->GetSpatialReference(reference.Out()));
    Check(shape->GetHasZ(&has_z));
    Check(shape->GetHasM(&has_m));
  }
  int64_t srs = shape_type.empty() ? 0 : EnterReference(store, reference.Get());
  store.Run(
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id)"
      // Other tools let the user choose the identifier, so another table may have this one.
      " VALUES (?1, ?2, CASE WHEN ?1 IN (SELECT identifier FROM gpkg_contents)"
      " THEN NULL ELSE ?1 END, nullif(?3, 0))",
      stored_name, shape_type.empty() ? "attributes" : "features", srs);
  if (shape_type.empty()) return;
  MakeGeometryColumns(store, "main");
  UseGeometryColumns(store);
  constexpr int kAllowed = 2;  // what each shape has is up to the shape
  store.Run("INSERT INTO gpkg_geometry_columns VALUES (?1, ?2, ?3, ?4, ?5, ?6)", stored_name,
            shape_column, shape_type, srs, has_z ? kAllowed : 0, has_m ? kAllowed : 0);
}

void DropStoredTable(Store& store, const TableInfo& table) {
  DropHelpers(store, table);
  store.Run((table.is_view ? "DROP VIEW " : "DROP TABLE ") + table.quoted);
  ForgetName(store, table.name);
}

void RenameStoredTable(Store& store, const TableInfo& table, std::u16string_view name) {
  std::string stored_name = ToUtf8(name);
  std::string quoted = table.quoted;
  DropHelpers(store, table);
  if (CompareNoCase(name, table.name) != 0) {
    TakeNewName(store, name, ShapeColumn(table));
  } else {  // SQLite takes another spelling of the name for one that is taken
    quoted = QuoteName("renamed " + stored_name);
    store.Run("ALTER TABLE " + table.quoted + " RENAME TO " + quoted);
  }
  store.Run("ALTER TABLE " + quoted + " RENAME TO " + QuoteName(stored_name));
  RenameStoredMetadata(store, IWorkspaceMetadata::kTable, table.name, name);
  store.Run(
      "UPDATE OR IGNORE gpkg_contents SET identifier = ?2 WHERE table_name = ?1 COLLATE NOCASE"
      " AND identifier = ?1 COLLATE NOCASE",
      table.stored_name, stored_name);
  for (const auto& [list, column] : TablesAboutTables(store)) {
    store.Run(
        "UPDATE " + list + " SET " + column + " = ?2 WHERE " + column + " = ?1 COLLATE NOCASE",
        table.stored_name, stored_name);
  }
}

}  // namespace Vrel
