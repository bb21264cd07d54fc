// Styles: the tables and columns that they need, and which of the user's play these roles.
#include "styles.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <filesystem>
#include <map>

#include "columns.h"
#include "commands.h"
#include "extent.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "library.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/sqlite.h"
#include "platform/geometry/geometry.h"
#include "table_sample.h"

namespace Host {

namespace {

std::string NameOf(ILocator* locator) {
  BString name;
  Must(locator->GetName(name.Out()), "A style has no name");
  return ToUtf8(name);
}

// The tables that a style needs. Throws a Trouble for one whose definition has a fault.
std::vector<ComPtr<IReferenceDataTable>> TablesOf(ILocator* style) {
  std::vector<ComPtr<IReferenceDataTable>> all;
  const std::string sentence = "The style " + NameOf(style) + " cannot be used";
  SetErrorInfo(nullptr);
  const auto tables = ComPtr<ILocator>(style).As<IReferenceDataTables>();
  ComPtr<IEnumReferenceDataTable> list;
  if (!tables) {
    ComPtr<IErrorInfo> fault;
    if (GetErrorInfo(fault.Out()) != S_OK) return all;
    SetErrorInfo(fault.Get());
    Must(E_FAIL, sentence);
  }
  Must(tables->GetTables(list.Out()), sentence);
  list->Reset();
  for (ComPtr<IReferenceDataTable> table; list->Next(table.Out()) == S_OK;) all.push_back(table);
  return all;
}

std::vector<ComPtr<IReferenceDataField>> RolesOf(IReferenceDataTable* table) {
  std::vector<ComPtr<IReferenceDataField>> all;
  ComPtr<IEnumReferenceDataField> list;
  Must(table->Fields(list.Out()), "The roles of a table cannot be listed");
  list->Reset();
  for (ComPtr<IReferenceDataField> field; list->Next(field.Out()) == S_OK;) all.push_back(field);
  return all;
}

std::string RoleName(IReferenceDataField* role) {
  BString name;
  role->Name(name.Out());
  return ToUtf8(name);
}
bool IsRequired(IReferenceDataField* role) {
  VARIANT_BOOL required = VARIANT_FALSE;
  role->Required(&required);
  return required;
}

std::string TableRoleName(IReferenceDataTable* table) {
  BString name;
  table->DisplayName(name.Out());
  return ToUtf8(name);
}
bool IsRequired(IReferenceDataTable* table) {
  VARIANT_BOOL required = VARIANT_TRUE;
  if (const auto more = ComPtr<IReferenceDataTable>(table).As<IReferenceDataTable3>()) {
    more->Required(&required);
  }
  return required;
}

// Whether a role is for the first or last house number of a street, such as "left_from".
bool IsEndOfRange(const std::string& role) {
  return role.ends_with("from") || role.ends_with("From") || role.ends_with("_to") ||
         role.ends_with("To");
}

// A table of streets has such roles.
bool NeedsLines(IReferenceDataTable* table) {
  return std::ranges::any_of(RolesOf(table), [](const ComPtr<IReferenceDataField>& role) {
    return IsEndOfRange(RoleName(role.Get()));
  });
}

// What the user has given to "create": the tables and columns that play a role, and the one table
// that was named without any.
struct Choices {
  std::map<std::string, std::string> by_role;
  std::string table;
};

Choices ReadChoices(const std::vector<std::string>& arguments) {
  Choices chosen;
  for (const std::string& argument : arguments) {
    const size_t sign = argument.find('=');
    const std::string role = argument.substr(0, sign);
    if (sign != std::string::npos && role.find('/') == std::string::npos) {
      chosen.by_role[role] = argument.substr(sign + 1);
    } else if (chosen.table.empty()) {
      chosen.table = argument;
    } else {
      throw Trouble("The tables " + chosen.table + " and " + argument +
                    " need their roles, as in streets=" + argument);
    }
  }
  return chosen;
}

bool HasShapes(ITable* table) {
  BString name;
  const auto shapes = ComPtr<ITable>(table).As<IFeatureClass>();
  return shapes && Succeeded(shapes->GetShapeFieldName(name.Out())) && !name.IsEmpty();
}

bool HoldsLines(ITable* table) {
  ComPtr<IFields> fields;
  BString name;
  ComPtr<IField> field;
  ComPtr<IGeometryDefinition> definition;
  int32_t type = IGeometry::kPoint;
  const auto shapes = ComPtr<ITable>(table).As<IFeatureClass>();
  if (!shapes || Failed(shapes->GetShapeFieldName(name.Out())) ||
      Failed(table->get_Fields(fields.Out())) ||
      Failed(fields->GetField(FindField(fields.Get(), name.Str().c_str()), field.Out())) ||
      Failed(field->GetGeometryDefinition(definition.Out())) || !definition) {
    return false;
  }
  definition->GetGeometryType(&type);
  return type == IGeometry::kLine;
}

std::string ColumnOf(IReferenceDataField* role) {
  BString column;
  return Succeeded(role->FieldName(column.Out())) ? ToUtf8(column) : "";
}
StringArray UsualNames(IReferenceDataField* role) {
  Variant names;
  if (const auto edit = ComPtr<IReferenceDataField>(role).As<IReferenceDataFieldEdit>()) {
    edit->PreferredNames(names.Out());
  }
  return TextsOf(names);
}

// Gives a role its column: as the user says, else as the library has found it, else one alike.
void AssignColumn(IReferenceDataField* role, ITable* data, const std::string& path,
                  std::map<std::string, std::string>* chosen) {
  const std::string name = RoleName(role);
  const auto choice = chosen->extract(name);
  String column;
  if (choice) {
    column = ToWide(choice.mapped());
    if (!column.empty() && FindField(data, column.c_str()) < 0) {
      throw Trouble("The table " + path + " has no column \"" + choice.mapped() +
                    "\" for the role \"" + name + "\"; it has " + ListColumns(data));
    }
  } else {
    if (!ColumnOf(role).empty()) return;
    const StringArray alike = ColumnsLike(data, UsualNames(role));
    if (alike.empty()) return;
    if (alike.size() > 1) {
      throw Trouble("Several columns of " + path + " may play the role " + name + ": " +
                    Joined(alike) + "; choose one, as in " +
                    ForShell(name + "=" + ToUtf8(alike[0])));
    }
    column = alike[0];
  }
  Must(
      ComPtr<IReferenceDataField>(role).As<IReferenceDataFieldEdit>()->SetFieldName(column.c_str()),
      "The role \"" + name + "\" does not take the column \"" + Excerpt(ToUtf8(column)) + "\"");
}

// GDAL's command for a new table in the same file, which has the name of the old one and an ending. In the
// SQL a "#" stands for the old one and an "@" for a column of it.
std::string CommandForTable(const std::string& path, const char* ending, const std::string& sql,
                            const String& column = {}) {
  const TablePath from(path);
  std::string text;
  for (const char unit : sql) {
    text += unit == '#'   ? QuoteName(from.table)
            : unit == '@' ? QuoteName(column)
                          : std::string(1, unit);
  }
  return kOgr2ogr + "-f GPKG -update " + ForGdal(from.file) + " " + ForGdal(from.file) + " -nln " +
         ForShell(from.table + ending) + " -unsetFid -dialect sqlite -sql " + ForShell(text);
}

// As in "200-204": houses on one side of a street.
bool IsRange(const String& text) {
  constexpr int kWidest = 20;
  std::u16string_view rest, end;
  const auto first = ToNumber<uint32_t>(std::u16string_view(text), &rest);
  if (!rest.starts_with(u'-')) return false;
  const int64_t more = int64_t{ToNumber<uint32_t>(rest.substr(1), &end)} - first;
  return end.empty() && more > 0 && more <= kWidest && more % 2 == 0;
}

// The way to a house for each number of a range: a new table with a row for each of them.
Remark WayToEach(const std::string& path, const String& column) {
  return {"GDAL makes a row for each number. Take the new table " + path +
              "_each with number=each_number",
          CommandForTable(path, "_each",
                          "SELECT *, iif(each_width BETWEEN 2 AND 20, @ + each_step, @) || '' "
                          "AS each_number "
                          "FROM (SELECT *, (@ LIKE '%-%') * (substr(@, instr(@, '-') + 1) - @) "
                          "AS each_width FROM #) "
                          "JOIN (SELECT value AS each_step "
                          "FROM json_each('[0,2,4,6,8,10,12,14,16,18,20]')) "
                          "ON each_step = 0 OR each_step <= each_width AND each_width <= 20",
                          column)};
}

// The columns of a table with house numbers, towns and states.
struct AddressRoles {
  StringArray numbers, towns, states;
};

// What the rows say of them.
class AddressSurvey {
 public:
  explicit AddressSurvey(const AddressRoles& roles) : roles_(roles) {}
  void Add(const StringArray& texts);        // in the order of the roles
  void Tell(const std::string& path) const;  // how many rows will not be found by them

 private:
  const AddressRoles roles_;
  int64_t rows_ = 0, without_number_ = 0, without_town_ = 0, without_state_ = 0, with_range_ = 0;
  String odd_number_, odd_column_, range_, column_with_range_;
};

void AddressSurvey::Add(const StringArray& texts) {
  const auto town = texts.begin() + roles_.numbers.size(), state = town + roles_.towns.size();
  const auto odd = std::find_if(texts.begin(), town, [](const String& text) {
    return !text.empty() && !IsHouseNumber(text);
  });
  if (odd != town && ++without_number_ == 1) {
    odd_number_ = *odd;
    odd_column_ = roles_.numbers[odd - texts.begin()];
  }
  const auto several = std::find_if(texts.begin(), town, IsRange);
  if (several != town && ++with_range_ == 1) {
    range_ = *several;
    column_with_range_ = roles_.numbers[several - texts.begin()];
  }
  // A street may have houses, and so a town, on one side only.
  without_town_ += std::count(town, state, String()) == state - town;
  without_state_ += std::count(state, texts.end(), String()) == texts.end() - state;
  ++rows_;
}

void AddressSurvey::Tell(const std::string& path) const {
  const std::string rows = Counted(rows_, "row has", "rows have");
  if (without_number_ > 0) {
    Print("  " + TellOddNumbers(without_number_, odd_number_, odd_column_));
  }
  if (!roles_.states.empty() && without_state_ > 0 && without_state_ < rows_) {
    Print("  " + std::to_string(without_state_) + " of " + rows +
          " no state: an address that names it finds a neighbour in their place. Write the state "
          "into each row.");
  }
  if (!roles_.towns.empty() && without_town_ * 2 > rows_) {
    Print(
        "  " + std::to_string(without_town_) + " of " + rows +
        " no town, and will not be found with it. Where a spreadsheet has joined cells, write the "
        "town into each row.");
  }
  if (with_range_ > 0) {
    const Remark way = WayToEach(path, column_with_range_);
    Print("  In " + Counted(with_range_, "row", "rows") +
              " the house number stands for several, such as " + ToUtf8(range_) +
              ": one of them alone will be taken for a neighbour. " + way.sentence,
          way.command);
  }
}

// Where the places of a table lie, whoever made it.
class PlaceSurvey {
 public:
  PlaceSurvey() { MakeSpatialReference(kWgs84Text, wgs84_.Out()); }
  void Add(const Variant& shape);
  void Tell(const std::string& path) const;

 private:
  ComPtr<ISpatialReference> wgs84_;
  int rows_ = 0;
  Extent extent_;
  std::string odd_;
};

void PlaceSurvey::Add(const Variant& shape) {
  ++rows_;
  ComPtr<IEnvelope> box;
  ComPtr<IPoint> middle;
  double lon = 0, lat = 0;
  if (shape.Kind() != VT_UNKNOWN ||
      Failed(QueryFor<IGeometry>(shape.Get().punkVal)->GetEnvelope(box.Out())) ||
      Failed(box.As<IArea>()->GetLabelPoint(middle.Out())) ||
      Failed(middle->Project(wgs84_.Get())) || Failed(middle->GetXY(&lon, &lat))) {
    return;
  }
  if (std::abs(lon) <= 360 && std::abs(lat) <= 90) {
    extent_.Add(lon, lat, rows_);
  } else if (odd_.empty()) {
    odd_ = ToUtf8(Format("%.1f, %.1f", lon, lat));
  }
}

void PlaceSurvey::Tell(const std::string& path) const {
  for (const std::string& sentence : extent_.Tell()) Print("  " + sentence);
  if (odd_.empty()) return;
  Print("  Places such as " + odd_ +
            " are no degrees, and nothing names their coordinate system. GDAL makes a table " +
            path + "_placed that does, with its EPSG code",
        CommandForTable(path, "_placed", "SELECT * FROM #") + " -a_srs EPSG:CODE");
}

// Prints what the rows of a table say, which are read once, and returns how many there are.
int64_t TellRows(ITable* data, const std::string& path, const AddressRoles& roles) {
  const std::string sentence = "The table " + path + " cannot be read";
  AddressSurvey addresses(roles);
  PlaceSurvey places;
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  std::vector<int32_t> columns;
  const auto read = [&](const String& name) {
    Must(filter->AddSubField(ListedName(name).c_str()), sentence);
    columns.push_back(FindField(data, name.c_str()));
  };
  for (const StringArray& names : {roles.numbers, roles.towns, roles.states}) {
    std::ranges::for_each(names, read);
  }
  const size_t text_count = columns.size();
  BString shape;
  const auto shapes = ComPtr<ITable>(data).As<IFeatureClass>();
  if (shapes && Succeeded(shapes->GetShapeFieldName(shape.Out()))) read(shape.Str());
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  Must(data->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()), sentence);
  HRESULT hr = S_OK;
  int64_t rows = 0;
  for (; (hr = cursor->NextRow(row.Out())) == S_OK; ++rows) {
    StringArray texts;
    Variant value;
    for (const int32_t column : columns) {
      Must(row->GetValue(column, value.Out()), sentence);
      if (texts.size() < text_count) texts.push_back(TextIn(value));
    }
    addresses.Add(texts);
    places.Add(value);  // the shape stands last
  }
  Must(hr, sentence);
  places.Tell(path);
  addresses.Tell(path);
  return rows;
}

// Prints which column plays which role, and what a table without towns means. Returns how many rows there are.
int64_t PrintColumns(IReferenceDataTable* table, ITable* data, const std::string& path) {
  std::string played, empty, town;
  bool has_code = false;
  AddressRoles roles;
  for (const ComPtr<IReferenceDataField>& role : RolesOf(table)) {
    const std::string name = RoleName(role.Get()), column = ColumnOf(role.Get());
    const auto add_to = [&](StringArray* columns) {
      const String text = ToWide(column);
      if (!column.empty() && std::ranges::count(*columns, text) == 0) columns->push_back(text);
    };
    if (name == "number" || IsEndOfRange(name)) add_to(&roles.numbers);
    if (name.ends_with("city")) {
      if (town.empty()) town = name;
      add_to(&roles.towns);
    }
    if (name.ends_with("state")) add_to(&roles.states);
    has_code |= name.ends_with("zip") && !column.empty();
    std::string& list = column.empty() ? empty : played;
    list += (list.empty() ? "" : ", ") + name + (column.empty() ? "" : "=" + Excerpt(column));
  }
  Print(path + ": " + played);
  if (!empty.empty()) Print("  without a column: " + empty);
  const int64_t rows = TellRows(data, path, roles);
  if (!roles.towns.empty() || town.empty()) return rows;
  Print(std::string("  No column tells the town: \"12 Antrim St, Cambridge\" may not be found") +
        (has_code ? " without its postal code" : "") + ", or be taken for a house here.");
  const Remark way = WayToTown(path);
  Print("  If the table has one, name it, as in " + town + "=COLUMN. " + way.sentence, way.command);
  return rows;
}

// The way out where one column has the numbers and the streets: a new table with both apart.
Remark WayToSplit(ITable* data, const std::string& path, const String& column) {
  const auto free_name = [&](String name) {
    while (FindField(data, name.c_str()) >= 0) name += u'_';
    return ToUtf8(name);
  };
  const std::string number = free_name(u"house_number"), street = free_name(u"street_name"),
                    town = free_name(u"town_name");
  const bool has_town =
      TableSample(ComPtr<ITable>(data)).HoldsMostly({column}, [](const StringArray& texts) {
        return texts[0].find(u',') != String::npos;  // as in "12 Elm St, Salem"
      });
  std::string sql = "SELECT *, substr(@, 1, instr(@, char(32)) - 1) AS " + number +
                    ", substr(@, instr(@, char(32)) + 1";
  if (has_town) sql += ", instr(@ || ',', ',') - instr(@, char(32)) - 1";
  sql += ") AS " + street;
  if (has_town) {
    sql +=
        ", trim(json_extract('[' || replace(json_quote(@), ',', '\",\"') || ']', '$[1]')) "
        "AS " +
        town;
  }
  return {"GDAL splits it. Take the new table " + path + "_split with number=" + number +
              " name=" + street + (has_town ? " city=" + town : ""),
          CommandForTable(path, "_split", sql + " FROM #", column)};
}

// Where the columns of these roles are one, some answers lie far off.
void TellOfSplit(IReferenceDataTable* table, ITable* data, const std::string& path) {
  std::string number, name;
  for (const ComPtr<IReferenceDataField>& role : RolesOf(table)) {
    if (RoleName(role.Get()) == "number") number = ColumnOf(role.Get());
    if (RoleName(role.Get()) == "name") name = ColumnOf(role.Get());
  }
  if (number.empty() || number != name) return;
  const Remark way = WayToSplit(data, path, ToWide(name));
  Print("  Numbers and streets come from one column, so that some answers will lie far off. " +
            way.sentence,
        way.command);
}

// Returns how many rows the table has.
int64_t AssignColumns(IReferenceDataTable* table, ITable* data, const std::string& path,
                      std::map<std::string, std::string>* chosen) {
  std::string missing;
  for (const ComPtr<IReferenceDataField>& role : RolesOf(table)) {
    AssignColumn(role.Get(), data, path, chosen);
    if (!IsRequired(role.Get()) || !ColumnOf(role.Get()).empty()) continue;
    VARIANT_BOOL is_shape = VARIANT_FALSE;
    role->IsGeometry(&is_shape);
    if (is_shape && !HasShapes(data)) {
      throw Trouble("The table " + path + " has no places: load it from a file with " +
                    (NeedsLines(table) ? "the lines of the streets in a column wkt, such as "
                                         "LINESTRING (-71.1 42.37, -71.1 42.38)"
                                       : "the columns lon and lat in degrees, or wkt"));
    }
    missing += (missing.empty() ? "" : ", ") + RoleName(role.Get());
  }
  SetErrorInfo(nullptr);
  if (missing.starts_with("number")) {
    const TableSample sample{ComPtr<ITable>(data)};
    for (const String& column : ColumnsOf(data)) {
      if (!sample.HoldsNumbersAndStreets(column)) continue;
      const bool has_streets = missing == "number";
      const Remark way = WayToSplit(data, path, column);
      throw Trouble(
          "The table " + path + " has the numbers and the streets in one column, " +
              Excerpt(ToUtf8(column)) + ". " +
              (has_streets ? "If another one has the numbers, name it: number=COLUMN. Otherwise "
                           : "") +
              way.sentence,
          way.command);
    }
  }
  if (!missing.empty()) {
    throw Trouble("The table " + path + " has no column that is known to play the role " + missing +
                  ": name it, as in " + missing.substr(0, missing.find(',')) +
                  "=COLUMN; the table has " + ListColumns(data));
  }
  const int64_t rows = PrintColumns(table, data, path);
  TellOfSplit(table, data, path);
  if (rows == 0) Print("  The table is empty: nothing of it will be found.");
  return rows;
}

// Of a table that was named without one: the only one that the style needs, else that of its kind.
std::string RoleOf(const std::vector<ComPtr<IReferenceDataTable>>& tables,
                   const std::string& path) {
  const auto is_required = [](const auto& table) { return IsRequired(table.Get()); };
  if (std::ranges::count_if(tables, is_required) == 1) {
    return TableRoleName(std::ranges::find_if(tables, is_required)->Get());
  }
  const bool holds_lines = tables.size() > 1 && HoldsLines(OpenTable(path).Get());
  std::string names;
  for (const ComPtr<IReferenceDataTable>& table : tables) {
    const std::string name = TableRoleName(table.Get());
    if (tables.size() == 1 || name == (holds_lines ? "streets" : "houses")) return name;
    names += (names.empty() ? "" : " or ") + name;
  }
  throw Trouble("The table " + path + " needs its role, which is " + names +
                ", as in ROLE=" + path);
}

}  // namespace

Remark WayToTown(const std::string& path) {
  return {"If all of it lies in one town, GDAL makes a table " + path +
              "_town that says so, with the name of yours",
          CommandForTable(path, "_town", "SELECT *, 'Cambridge' AS city FROM #")};
}

int64_t AssignTables(ILocator* style, const std::vector<std::string>& arguments) {
  Choices chosen = ReadChoices(arguments);
  const std::vector<ComPtr<IReferenceDataTable>> tables = TablesOf(style);
  if (!chosen.table.empty()) {
    const std::string role = RoleOf(tables, chosen.table);
    if (!chosen.by_role.emplace(role, chosen.table).second) {
      throw Trouble("Two tables are to play the role " + role + ": name the role of each");
    }
  }
  std::string roles, first;
  int64_t rows = 0;
  for (const ComPtr<IReferenceDataTable>& table : tables) {
    const std::string name = TableRoleName(table.Get());
    const auto choice = chosen.by_role.extract(name);
    if (tables.size() > 1) roles += (roles.empty() ? "" : ", ") + name;
    for (const ComPtr<IReferenceDataField>& role : RolesOf(table.Get())) {
      roles += (roles.empty() ? "" : ", ") + RoleName(role.Get());
      if (!choice && chosen.by_role.count(RoleName(role.Get()))) {
        throw Trouble("The role \"" + RoleName(role.Get()) + "\" is one of the table " + name +
                      ", which is missing: name it, as in " + name + "=town.gpkg/" + name);
      }
    }
    if (!choice) {
      if (!IsRequired(table.Get())) continue;
      throw Trouble("The table " + name + " is missing: name it, as in " + name + "=town.gpkg/" +
                    name);
    }
    const std::string& path = choice.mapped();
    const ComPtr<ITable> data = OpenTable(path);
    if (first.empty()) first = path;
    if (!std::filesystem::equivalent(TablePath(first).file, TablePath(path).file)) {
      const TablePath from(path);
      throw Trouble("The tables " + first + " and " + path +
                        " have to lie in one GeoPackage; GDAL copies one to the other",
                    kOgr2ogr + "-f GPKG -update " + ForGdal(TablePath(first).file) + " " +
                        ForGdal(from.file) + " " + ForShell(from.table));
    }
    Must(table.As<IReferenceDataTableEdit>()->SetDataset(data.Get()),
         "The table " + path + " does not suit the style " + NameOf(style));
    rows += AssignColumns(table.Get(), data.Get(), path, &chosen.by_role);
  }
  if (!chosen.by_role.empty()) {
    throw Trouble("The style has no role \"" + chosen.by_role.begin()->first + "\"; it has " +
                  roles);
  }
  if (first.empty()) throw Trouble("No table was named");
  return rows;
}

void ListStyles() {
  constexpr size_t kShownNames = 5;
  const auto mark = [](bool is_required) -> std::string {
    return is_required ? "    * " : "      ";
  };
  ComPtr<IEnumLocator> styles;
  Must(OpenDefaultLocators()->GetLocators(ILocatorWorkspace::kStyles, nullptr, styles.Out()),
       "The styles cannot be listed");
  for (ComPtr<ILocator> style; styles->Next(style.Out()) == S_OK;) {
    BString description;
    style->GetDescription(description.Out());
    Print(NameOf(style.Get()));
    Print("    " + ToUtf8(description));
    std::vector<ComPtr<IReferenceDataTable>> tables;
    try {
      tables = TablesOf(style.Get());
    } catch (const Trouble& trouble) {
      Print(std::string("    ! ") + trouble.what());
    }
    for (const ComPtr<IReferenceDataTable>& table : tables) {
      if (tables.size() > 1) {
        Print(mark(IsRequired(table.Get())) + TableRoleName(table.Get()) + "=TABLE");
      }
      for (const ComPtr<IReferenceDataField>& role : RolesOf(table.Get())) {
        StringArray names = UsualNames(role.Get());
        if (names.size() > kShownNames) {
          names.resize(kShownNames);
          names.push_back(u"...");
        }
        Print(mark(IsRequired(role.Get())) + RoleName(role.Get()) + ": " + Joined(names));
      }
    }
  }
  Print("* must have a column. Behind it: columns that are found without help, and others alike.");
  Print(std::string("A style of yours that is missing here cannot be read: \"") +
        program_invocation_name + " create\" with its name says why.");
}

}  // namespace Host
