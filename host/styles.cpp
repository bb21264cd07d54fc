// Styles: the tables and columns that they need, and which of the user's play these roles.
#include "styles.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <map>
#include <optional>

#include "address_columns.h"
#include "columns.h"
#include "commands.h"
#include "extent.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "library.h"
#include "platform/data/rows.h"
#include "platform/data/sqlite.h"
#include "platform/geometry/geometry.h"
#include "platform/system/privacy.h"

namespace Host {

namespace {

std::string NameOf(ILocator* locator) {
  BString name;
  Must(locator->GetName(name.Out()), "A style has no name");
  return ToUtf8(name);
}

// A column that a style needs or can have.
struct Role {
  ComPtr<IReferenceDataField> field;
  std::string name;
  bool is_required, is_shape;
  StringArray usual;   // names of columns that play it
  String kind = {};    // of these columns, such as "State" for "line_state"
  String column = {};  // of the user's table; empty without one

  bool IsNumber() const { return name == "number" || IsEndOfRange(); }
  bool IsEndOfRange() const {  // the first or last house number of a street, such as "left_from"
    // The lower-case "to" needs its underscore: without it any role whose name happens to end in
    // these two letters would count as a house number.
    return name.ends_with("from") || name.ends_with("From") || name.ends_with("_to") ||
           name.ends_with("To");
  }
};

// One table that a style asks for, with the roles of its columns. TablesOf fills in what the style
// defines, AssignTables adds data and path, and AssignColumns the columns. Data stays null for an
// optional table that the user has left out.
struct TableRole {
  ComPtr<IReferenceDataTable> table;
  std::string name;
  bool is_required;
  std::vector<Role> roles = {};
  ComPtr<ITable> data = {};  // the user's table
  std::string path = {};
  String other_town = {};  // a column that may belong to another address

  // The columns of some roles, each once.
  template <class Condition>
  StringArray Columns(Condition condition) const {
    StringArray columns;
    for (const Role& role : roles) {
      // One column can play several roles, such as number and name. TellTable compares such lists
      // with each other and reads their columns row by row, so a column must not come twice.
      if (condition(role) && !role.column.empty() &&
          std::ranges::count(columns, role.column) == 0) {
        columns.push_back(role.column);
      }
    }
    return columns;
  }
};

// The tables that a style needs. Throws a Trouble for one whose definition has a fault.
std::vector<TableRole> TablesOf(ILocator* style) {
  std::vector<TableRole> all;
  const std::string sentence = "The style " + Excerpt(NameOf(style)) + " cannot be used";
  // An error that an earlier call has left on this thread would otherwise be taken below for a
  // fault of this style.
  SetErrorInfo(nullptr);
  const auto tables = ComPtr<ILocator>(style).As<IReferenceDataTables>();
  ComPtr<IEnumReferenceDataTable> list;
  if (!tables) {
    ComPtr<IErrorInfo> fault;
    // Without an error the style just needs no tables, and the list is empty. GetErrorInfo takes
    // the error off the thread, so it is put back before Must reports the failure.
    if (GetErrorInfo(fault.Out()) != S_OK) return all;
    SetErrorInfo(fault.Get());
    Must(E_FAIL, sentence);
  }
  Must(tables->GetTables(list.Out()), sentence);
  list->Reset();
  for (ComPtr<IReferenceDataTable> table; list->Next(table.Out()) == S_OK;) {
    BString name;
    // A table that cannot tell whether it is required counts as required. For the fields below it
    // is the other way round: each starts as neither required nor a shape, so that nothing is
    // carried over from the one before.
    VARIANT_BOOL required = VARIANT_TRUE;
    table->DisplayName(name.Out());
    if (const auto more = table.As<IReferenceDataTable3>()) more->Required(&required);
    TableRole& role = all.emplace_back(TableRole{table, ToUtf8(name), required != VARIANT_FALSE});
    ComPtr<IEnumReferenceDataField> fields;
    Must(table->Fields(fields.Out()), "The roles of a table cannot be listed");
    fields->Reset();
    for (ComPtr<IReferenceDataField> field; fields->Next(field.Out()) == S_OK;) {
      VARIANT_BOOL is_shape = required = VARIANT_FALSE;
      field->Name(name.Out());
      field->Required(&required);
      field->IsGeometry(&is_shape);
      Variant usual;
      if (const auto edit = field.As<IReferenceDataFieldEdit>()) edit->PreferredNames(usual.Out());
      role.roles.push_back({field, ToUtf8(name), required != VARIANT_FALSE,
                            is_shape != VARIANT_FALSE, TextsOf(usual)});
    }
    const bool has_houses = std::ranges::any_of(role.roles, &Role::IsNumber);
    for (Role& each : role.roles) {
      // The prefix goes, so that "line_state" is matched like "state". A "name" is the name of a
      // street only in a table that also has house numbers, which is why the kinds are set after
      // all roles are read.
      const String part = ToWide(each.name.starts_with("line_") ? each.name.substr(5) : each.name);
      each.kind = has_houses && part == u"name" ? kStreet : PlainName(part);
    }
  }
  return all;
}

// Of the shapes of a table; 0 without any.
int32_t ShapeType(ITable* table) {
  int32_t shape = 0;
  ForEachField(table, [&](IField* field, const String&, int32_t type) {
    ComPtr<IGeometryDefinition> definition;
    if (type != kFieldGeometry) return;
    // A column of shapes that does not tell their type counts as one of points; 0 is left only for
    // a table without such a column.
    shape = IGeometry::kPoint;
    if (Succeeded(field->GetGeometryDefinition(definition.Out())) && definition) {
      definition->GetGeometryType(&shape);
    }
  });
  return shape;
}

// GDAL's command for a new table in the same file, whose readers know the old one. It has the name of that and an
// ending. In the SQL a "#" stands for the old one and an "@" for a column of it.
Command CommandForTable(const std::string& path, const char* ending, const std::string& sql,
                        const String& column = {}) {
  const TablePath from(path);
  std::string text;
  // One pass over the SQL, unit by unit: a "#" or "@" within the name of a table or column is not
  // replaced again. The SQL itself can therefore use these two signs for nothing else.
  for (const char unit : sql) {
    text += unit == '#'   ? QuoteName(InCommand(from.table))
            : unit == '@' ? QuoteName(InCommand(ToUtf8(column)))
                          : std::string(1, unit);
  }
  // ogr2ogr takes the target before the source. Here both are the same file, and -update adds the
  // new table to it instead of making the file anew.
  return Command(kOgr2ogr) + "-f GPKG -update " + ForGdal(from.file) + " " + ForGdal(from.file) +
         " -nln " + ForShell(from.table + ending) + " -unsetFid -dialect sqlite -sql " +
         Quoted(text);
}

// GDAL's command for a new file with all tables, each under the name of its role. None of the user's goes into a file
// from others: a view there could show it to whoever asks the locator.
Command CommandToJoin(const std::vector<TableRole>& tables,
                      const std::map<std::string, std::string>& chosen) {
  Command copies;
  for (const TableRole& table : tables) {
    const auto choice = chosen.find(table.name);
    if (choice == chosen.end()) continue;
    const TablePath from(choice->second);
    // Only the first copy goes without -update, as it makes the file that the later ones add to.
    // Each brings its own " && ", the first one too, so that it follows what CommandToMake writes
    // before it and a failure stops the rest.
    copies = copies + " && " + kOgr2ogr + "-f GPKG " +
             (copies.Text().empty() ? Command() : "-update ") + "\"$new\" " + ForGdal(from.file) +
             " " + ForShell(from.table) + " -nln " + ForShell(table.name) + " -unsetDefault";
  }
  return CommandToMake("tables.gpkg", "new=", copies);
}

// From the first to the second number of a text such as "200-204".
std::optional<int64_t> WidthOf(const String& text) {
  std::u16string_view rest, end;
  // "200-204" gives 200 with "-204" left, then 204 with nothing left: the width is 4. "204-200"
  // gives -4, as the difference is signed. "200-" and "12A-14" give none, because there the rest
  // is a lone hyphen or does not begin with one.
  const auto first = ToNumber<uint32_t>(std::u16string_view(text), &rest);
  if (!rest.starts_with(u'-') || rest.size() == 1) return {};
  const int64_t last = ToNumber<uint32_t>(rest.substr(1), &end);
  return end.empty() ? std::optional(last - first) : std::nullopt;
}

// Houses on one side of a street.
bool IsRange(const String& text) {
  constexpr int kWidest = 20;
  // An even width keeps to one side of the street: "200-204" is a range, "12-13" and "37-50" are
  // not. Text that is no pair has the width 0 and fails as well. The limit of 20 stands also in
  // the SQL of WayToEach, in its conditions and its list of steps, and has to change there too.
  const int64_t width = WidthOf(text).value_or(0);
  return width > 0 && width <= kWidest && width % 2 == 0;
}

// The way to a house for each number of a range: a new table with a row for each of them.
Remark WayToEach(const std::string& path, const String& column) {
  // SQLite reads a text as the number that it begins with, so "200-204" has the width 204 - 200 =
  // 4. The steps 0, 2 and 4 join it and give rows for 200, 202 and 204. A number without a hyphen
  // has the width 0 and one wider than 20 meets only step 0: both keep a single row with their
  // text as it is.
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

// The way out where one column has the numbers and the streets, and maybe the towns: a new table with them apart.
Remark WayToSplit(const TableSample& sample, const std::string& path, const String& column) {
  const bool has_town = sample.HoldsMostly({column}, [](const StringArray& texts) {
    return texts[0].find(u',') != String::npos;  // as in "12 Elm St, Salem"
  });
  // "12 Elm St, Salem" is cut at its first space and first comma into "12" and "Elm St"; the comma
  // added within instr lets a text without one run to its end. For the town the text becomes a
  // JSON array, split at the commas, whose second item is " Salem" before trim. json_quote keeps
  // quotation marks in the text from breaking the array. The column split_town is made in any
  // case, but named only where most texts have a comma.
  return {"GDAL splits it. Take the new table " + path +
              "_split with number=split_number name=split_street" +
              (has_town ? " city=split_town" : ""),
          CommandForTable(path, "_split",
                          "SELECT *, substr(@, 1, instr(@, char(32)) - 1) AS split_number, "
                          "substr(@, instr(@, char(32)) + 1, "
                          "instr(@ || ',', ',') - instr(@, char(32)) - 1) AS split_street, "
                          "trim(json_extract('[' || replace(json_quote(@), ',', '\",\"') || ']', "
                          "'$[1]')) AS split_town FROM #",
                          column)};
}

// Prints which column plays which role, and what keeps rows from being found. Returns how many there are.
int64_t TellTable(const TableRole& table) {
  const std::string& path = table.path;
  std::string played, empty;
  for (const Role& role : table.roles) {
    const std::string column = Excerpt(ToUtf8(role.column));
    if (column.empty())
      Append(&empty, Excerpt(role.name), ", ");
    else
      Append(&played, Excerpt(role.name) + "=" + column, ", ");
  }
  Print(path + ": " + played);
  if (!empty.empty()) PrintBelow("without a column: " + empty);
  const auto columns_for = [&](const char* part) {
    return table.Columns([&](const Role& role) { return role.name.ends_with(part); });
  };
  const StringArray numbers = table.Columns([](const Role&role) { return role.IsNumber(); }),
                    towns = columns_for("city"),
                    shapes = table.Columns([](const Role&role) { return role.is_shape; });
  // The order counts: numbers, then towns, then shapes. The function for each row takes its texts
  // from the front by these sizes and the place from the back.
  StringArray columns = numbers;
  columns.insert(columns.end(), towns.begin(), towns.end());
  columns.insert(columns.end(), shapes.begin(), shapes.end());
  int64_t rows = 0, without_town = 0;
  Extent places;
  CellsAlike odd, pairs, ranges;
  ForEachRow(table.data.Get(), columns, [&](const std::vector<Variant>& row) {
    StringArray texts(numbers.size() + towns.size());
    std::transform(row.begin(), row.begin() + texts.size(), texts.begin(), TextIn);
    if (++rows; !shapes.empty()) places.Add(row.back(), static_cast<int>(rows));
    // A row lacks its town only if all its columns for towns are empty, such as those for both
    // sides of a street. Without such columns this is true of every row, so the count is used only
    // when there are some.
    without_town += std::all_of(texts.begin() + numbers.size(), texts.end(),
                                [](const String& text) { return text.empty(); });
    // Without the towns again, so that each text stands at the index of its column in numbers.
    texts.resize(numbers.size());
    odd.Add(numbers, texts,
            [](const String& text) { return !text.empty() && !IsHouseNumber(text); });
    // All pairs of numbers are counted beside the likely ranges, to tell how this table uses the
    // hyphen. With 10 pairs, 5 ranges bring the advice below and 4 do not: there the hyphen is
    // more likely part of a single house number.
    pairs.Add(numbers, texts, [](const String& text) { return WidthOf(text).has_value(); });
    ranges.Add(numbers, texts, IsRange);
  });
  if (const std::string where = places.Tell(); !where.empty()) PrintBelow(where);
  if (!places.NoDegrees().empty()) {
    PrintBelow("Places such as " + places.NoDegrees() +
                   " cannot be told in degrees: their coordinate system is not known. GDAL makes a "
                   "table " +
                   path + "_placed that names it by its EPSG code",
               CommandForTable(path, "_placed", "SELECT * FROM #") + " -a_srs EPSG:CODE");
  }
  if (odd.rows > 0) PrintBelow(TellOddNumbers(odd));
  // In Queens "37-50" is one house, and so is "37-39" there.
  if (ranges.rows > 0 && ranges.rows * 2 >= pairs.rows) {
    PrintBelow("In " + Counted(ranges.rows, "row", "rows") +
               " the house number stands for several, such as " + Excerpt(ToUtf8(ranges.first)) +
               ": one of them alone will be taken for a neighbour. " +
               WayToEach(path, ranges.column));
  }
  if (!towns.empty() && without_town * 2 > rows) {
    PrintBelow(
        std::to_string(without_town) + " of " + Counted(rows, "row has", "rows have") +
        " no town, and will not be found with it. Where a spreadsheet has joined cells, write "
        "the town into each row.");
  }
  // The role and not its column: a style that has no role for a town gets no advice to name one.
  const auto town = std::ranges::find_if(
      table.roles, [](const Role& role) { return role.name.ends_with("city"); });
  if (towns.empty() && town != table.roles.end()) {
    PrintBelow(
        std::string("No column tells the town: \"12 Antrim St, Cambridge\" may not be found") +
        (columns_for("zip").empty() ? "" : " without its postal code") +
        ", or be taken for a house here.");
    PrintBelow(
        IfItHasTowns(table.other_town) + ", as in " +
        ForShell(town->name + '=' + ToUtf8(table.other_town.empty() ? u"NAME" : table.other_town))
            .Text() +
        ". " + WayToTown(path));
  }
  const StringArray names = columns_for("name");
  // Equal only where both roles were given the same column, since Columns names each one once.
  if (!names.empty() && numbers == names) {
    PrintBelow("Numbers and streets come from one column, so that some answers will lie far off. " +
               WayToSplit(TableSample(table.data), path, names[0]));
  }
  // Both texts are empty only if no row had a place, neither one in degrees nor one whose
  // coordinate system is unknown.
  const bool lacks_places = !shapes.empty() && (places.Tell() + places.NoDegrees()).empty();
  if (rows == 0 || lacks_places) {
    PrintBelow(std::string("The table ") + (rows == 0 ? "is empty" : "has no places") +
               ": nothing of it will be found.");
  }
  return rows;
}

// Gives the roles of a table their columns: as the user says, else as they are found.
void AssignColumns(TableRole* table, const Command& command,
                   const std::map<std::string, std::string>& chosen) {
  ITable* const data = table->data.Get();
  const std::string& path = table->path;
  std::vector<AddressColumns::Role> wanted;
  std::vector<std::string> choices;
  for (const Role& role : table->roles) {
    const auto choice = chosen.find(role.name);
    const bool is_chosen = choice != chosen.end();
    // Two kinds of roles stay out of the search: one that the user has given as "city=", with
    // nothing behind the sign, and one without usual names that the user has not mentioned, for
    // which the library's own find is taken below.
    if (is_chosen ? choice->second.empty() : role.usual.empty()) continue;
    wanted.push_back({ToWide(role.name), role.kind, role.usual});
    if (is_chosen) choices.push_back(role.name + '=' + choice->second);
  }
  const AddressColumns columns(wanted, table->data, path, choices, command);
  table->other_town = columns.OtherTown();
  StringArray lacking;
  Command options;
  for (Role& role : table->roles) {
    BString found;  // by the library, which knows shapes and identifiers
    role.field->FieldName(found.Out());
    role.column = columns.ColumnFor(ToWide(role.name));
    if (role.column.empty() && role.usual.empty()) role.column = found.Str();
    // Set even when it is empty: a role that is to have no column must not keep the one that the
    // library has found by itself.
    Must(role.field.As<IReferenceDataFieldEdit>()->SetFieldName(role.column.c_str()),
         "The role " + Excerpt(role.name) + " does not take the column " +
             Excerpt(ToUtf8(role.column)));
    if (!role.is_required || !role.column.empty()) continue;
    // No --column could help here, as the table has no shapes at all, so this is told at once.
    // Other missing roles are gathered first, and the command at the end then has an option for
    // each of them.
    if (role.is_shape && ShapeType(data) == 0) {
      const bool are_lines =
          std::ranges::any_of(table->roles, [](const Role& each) { return each.IsEndOfRange(); });
      throw Trouble("The table " + path + " has no places: load it from a file with " +
                    (are_lines ? "the lines of the streets in a column wkt, such as "
                                 "LINESTRING (-71.1 42.37, -71.1 42.38)"
                               : "the columns lon and lat in degrees, or wkt"));
    }
    lacking.push_back(ToWide(role.name));
    options = options + " --column " + ForShell(role.name + "=NAME");
  }
  SetErrorInfo(nullptr);
  if (lacking.empty()) return;
  const TableSample sample(table->data);
  const StringArray names = ColumnsOf(data);
  const auto both = std::ranges::find_if(
      names, [&](const String& column) { return sample.HoldsNumbersAndStreets(column); });
  // Beside a street without numbers it may be the address of somebody else.
  const String street = columns.ColumnFor(u"name");
  // Splitting helps only if the number is what is missing and no other column with streets is in
  // use.
  if (lacking[0] == u"number" && both != names.end() &&
      (street.empty() || sample.IsEmpty(street))) {
    throw Trouble("The table " + path + " has the numbers and the streets in one column, " +
                  Excerpt(ToUtf8(*both)) + ". " + WayToSplit(sample, path, *both));
  }
  throw Trouble("No column of " + path + " seems to play the role " + Joined(lacking, u" or ") +
                    ": it has " + ListColumns(data) + ". Name the one that does",
                command + options);
}

// Of a table that was named without one: the only one that the style needs, else that of its kind.
std::string RoleOf(const std::vector<TableRole>& tables, const std::string& path) {
  if (std::ranges::count(tables, true, &TableRole::is_required) == 1) {
    return std::ranges::find(tables, true, &TableRole::is_required)->name;
  }
  // The table is opened only where its shapes have to decide. Lines then go to the role "streets"
  // and everything else, also a table without shapes, to "houses", if the style has that role.
  const bool holds_lines =
      tables.size() > 1 && ShapeType(OpenTable(path).Get()) == IGeometry::kLine;
  std::string names;
  for (const TableRole& table : tables) {
    if (tables.size() == 1 || table.name == (holds_lines ? "streets" : "houses")) return table.name;
    Append(&names, Excerpt(table.name), " or ");
  }
  throw Trouble("The table " + path + " needs its role, which is " + names + ", as in " +
                ForShell("ROLE=" + path).Text());
}

// The tables and columns that play a role, as the user has given them to "create".
std::map<std::string, std::string> ReadChoices(const std::vector<TableRole>& tables,
                                               const std::vector<std::string>& arguments) {
  std::map<std::string, std::string> chosen;
  StringArray names;
  for (const TableRole& table : tables) {
    names.push_back(ToWide(table.name));
    for (const Role& role : table.roles) names.push_back(ToWide(role.name));
  }
  for (const std::string& argument : arguments) {
    const size_t sign = argument.find('=');
    // An "=" behind the first "/" belongs to the name of a table: "houses=in.gpkg/a" names a role,
    // "in.gpkg/a=b" is a path alone. Without any "=" sign is npos, which is less than nothing, so
    // the argument is a path too.
    const bool is_named = sign < argument.find('/');
    const std::string named = is_named ? argument.substr(0, sign) : RoleOf(tables, argument),
                      one = is_named ? argument.substr(sign + 1) : argument;
    const auto known = std::ranges::find_if(
        names, [&](const String& name) { return CompareNoCase(name, ToWide(named)) == 0; });
    if (known == names.end()) {
      throw Trouble("The style has no role " + Excerpt(named) + "; it has " + Joined(names));
    }
    // As the style writes it: case was ignored above, but the map is later searched for the exact
    // name.
    const std::string role = ToUtf8(*known);
    // emplace does not replace an earlier choice, so a second one for the same role is refused
    // here and the message can name both.
    if (const auto other = chosen.emplace(role, one); !other.second) {
      throw Trouble("Both " + other.first->second + " and " + one + " are to play the role " +
                    role + ": name the role of each, as in " + ForShell(role + '=' + one).Text());
    }
  }
  return chosen;
}

}  // namespace

std::string IfItHasTowns(const String& column) {
  return "If " + (column.empty() ? "a column" : Excerpt(ToUtf8(column))) +
         " has the towns, name it";
}

Remark WayToTown(const std::string& path) {
  return {"If all of it lies in one town, GDAL makes a table " + path +
              "_town that says so, with the name of yours",
          CommandForTable(path, "_town", "SELECT *, 'Cambridge' AS city FROM #")};
}

int64_t AssignTables(ILocator* style, const std::vector<std::string>& arguments,
                     const Command& command) {
  const AsPrivateAs originals;  // of what a command makes
  std::vector<TableRole> tables = TablesOf(style);
  const std::map<std::string, std::string> chosen = ReadChoices(tables, arguments);
  const TableRole* first = nullptr;
  for (TableRole& table : tables) {
    const auto choice = chosen.find(table.name);
    const auto is_chosen = [&](const Role& role) { return chosen.contains(role.name); };
    if (choice == chosen.end()) {
      // An optional table may be left out only while none of its roles has been given a column.
      if (!table.is_required && std::ranges::none_of(table.roles, is_chosen)) continue;
      throw Trouble("The table " + Excerpt(table.name) + " is missing: name it, as in " +
                    ForShell(table.name + "=town.gpkg/" + table.name).Text());
    }
    const TablePath from(choice->second);
    table.path = from.Text();
    table.data = OpenTable(table.path);
    if (!first) TellFollowed(from.named);
    if (!first) first = &table;
    // Compares the files and not their paths, so that two ways to write the path of one file are
    // accepted.
    if (!std::filesystem::equivalent(TablePath(first->path).file, from.file)) {
      throw Trouble("The tables " + first->path + " and " + table.path +
                        " have to lie in one GeoPackage; GDAL copies them into a new one",
                    CommandToJoin(tables, chosen));
    }
    // Has to come before AssignColumns, which asks the library for the columns that it finds in
    // this table.
    Must(table.table.As<IReferenceDataTableEdit>()->SetDataset(table.data.Get()),
         "The table " + table.path + " does not suit the style " + Excerpt(NameOf(style)));
    AssignColumns(&table, command, chosen);
  }
  if (!first) throw Trouble("No table was named");
  int64_t rows = 0;
  // Only now, when every table has its columns: a Trouble with a later table comes before anything
  // is printed about the first.
  for (const TableRole& table : tables) rows += table.data ? TellTable(table) : 0;
  return rows;
}

void ListStyles() {
  constexpr size_t kShownNames = 5;
  const auto mark = [](bool is_required) -> std::string { return is_required ? "* " : "- "; };
  ComPtr<IEnumLocator> styles;
  Must(OpenDefaultLocators()->GetLocators(ILocatorWorkspace::kStyles, nullptr, styles.Out()),
       "The styles cannot be listed");
  for (ComPtr<ILocator> style; styles->Next(style.Out()) == S_OK;) {
    BString description;
    style->GetDescription(description.Out());
    // Nothing that a style's maker has chosen stands alone in a line, like advice of this program.
    Print(Quoted(NameOf(style.Get())).Text() + ": " + Excerpt(ToUtf8(description)));
    std::vector<TableRole> tables;
    try {
      tables = TablesOf(style.Get());
    } catch (const Trouble& trouble) {
      // A style with a fault gets this line in place of its roles, and the list goes on with the
      // next one.
      PrintBelow(std::string("! ") + trouble.what());
    }
    for (const TableRole& table : tables) {
      // With a single table the user need not name its role, as RoleOf finds it.
      if (tables.size() > 1) PrintBelow(mark(table.is_required) + Excerpt(table.name) + "=TABLE");
      for (const Role& role : table.roles) {
        StringArray names = role.usual;
        // min keeps a short list as it is, where resize alone would fill it up with empty names.
        // Of seven names, five are shown and then "...".
        names.resize(std::min(names.size(), kShownNames));
        PrintBelow(mark(role.is_required) + Excerpt(role.name) + ": " + Joined(names) +
                   (role.usual.size() > kShownNames ? ", ..." : ""));
      }
    }
  }
  Print("* must have a column. Behind it: columns that are found without help, and others alike.");
  Print(std::string("A style of yours that is missing here cannot be read: \"") +
        program_invocation_name + " create\" with its name says why.");
}

}  // namespace Host
