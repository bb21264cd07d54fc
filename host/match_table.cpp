// The addresses of a table, all at once.
#include <algorithm>
#include <cstdio>
#include <map>

#include "address_columns.h"
#include "columns.h"
#include "commands.h"
#include "interfaces/locators/address_geocoding.h"
#include "library.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/sqlite.h"
#include "progress.h"
#include "styles.h"

namespace Host {

namespace {

ComPtr<IFieldEdit> CopyOf(IField* field, const String& name) {
  ComPtr<IUnknown> copy;
  ComPtr<IField>(field).As<IClone>()->Clone(copy.Out());
  const auto edit = copy.As<IFieldEdit>();
  edit->PutName(name.c_str());
  return edit;
}

const String kGaveWay = u"in_";

// The columns of a table for a locator with these answers. Where it was matched before, the old answers stand
// together in their order: they are left out, and columns that gave way to them have their names back.
std::vector<InputColumn> ColumnsForMatch(ITable* input, const StringArray& answers) {
  static const StringArray kOfComposite = {u"Loc_name",  u"Status", u"Score",  u"Match_addr",
                                           u"Addr_type", u"House",  u"Street", u"City",
                                           u"State",     u"Zip",    u"Side",   u"Country"};
  const StringArray columns = ColumnsOf(input);
  StringArray old;
  for (StringArray order : {answers, kOfComposite}) {
    // Beside houses only composites answer with a country, and they name the locator, too.
    if (order[0] == kOfComposite[0] && std::ranges::count(columns, order[0]) == 0) {
      std::erase(order, u"Country");
    }
    StringArray run;
    auto next = order.begin();
    for (const String& column : columns) {
      const auto at = std::find(next, order.end(), column);
      if (at == order.end() && !run.empty()) break;
      if (at == order.end()) continue;
      run.push_back(column);
      next = at + 1;
    }
    if (std::ranges::count(run, u"Match_addr") > 0 && run.size() > old.size()) old = run;
  }
  std::vector<InputColumn> kept;
  for (const String& column : columns) {
    const String name = column.starts_with(kGaveWay) ? column.substr(kGaveWay.size()) : column;
    const bool is_old = std::ranges::count(old, name) > 0;
    if (!is_old || name != column) kept.push_back({column, is_old ? name : column});
  }
  return kept;
}

int32_t CountRows(ITable* table, const String& condition) {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  int32_t count = 0;
  Must(filter->PutWhere(condition.c_str()), "The answers cannot be counted");
  Must(table->CountRows(filter.Get(), &count), "The answers cannot be counted");
  return count;
}

// Prints what was found, and why other rows were not. The columns are those of the output that have the address;
// among them the places tell its town. The ways lead on where none does, and where only towns can be found.
void TellAnswers(ITable* output, const TablePath& path, const StringArray& columns,
                 const StringArray& places, const String& town, const ProgressState& state,
                 const std::vector<Remark>& without_town, const Remark& for_towns) {
  static constexpr struct {
    const char16_t* types;
    const char *one, *several;
  } kKinds[] = {{u"'PointAddress', 'StreetAddress'", "house", "houses"},
                {u"'NearestAddress'", "house nearby", "houses nearby"},
                {u"'Postal'", "postal code", "postal codes"},
                {u"'Locality'", "place", "places"},
                {u"'StreetName'", "street", "streets"},
                {u"'StreetInt'", "crossing", "crossings"}};
  const auto add = [](std::string* list, int32_t count, const char* one, const char* several) {
    if (count > 0) *list += (list->empty() ? "" : ", ") + Counted(count, one, several);
    return count;
  };
  const auto quoted = [](const String& name) { return ToWide(QuoteName(name)); };
  std::string kinds, reasons;
  int32_t left = FindField(output, u"Addr_type") < 0 ? 0 : state.matched + state.tied;
  for (const auto& [types, one, several] : kKinds) {
    if (left == 0) break;
    left -=
        add(&kinds, CountRows(output, u"Status <> 'U' AND Addr_type IN (" + String(types) + u")"),
            one, several);
  }
  add(&kinds, left, "other", "others");
  if (!kinds.empty()) Print("  found: " + kinds);
  if (FindField(output, u"City") >= 0) {
    String is_open = u"Status <> 'U' AND City <> ''";
    for (const String& column : places) is_open += u" AND ifnull(" + quoted(column) + u", '') = ''";
    for (const String& column : columns) {
      is_open += u" AND instr(upper(ifnull(" + quoted(column) + u", '')), upper(City)) = 0";
    }
    const int32_t open = CountRows(output, is_open);
    // Some write their post office's town into the address.
    if (open > (places.empty() ? (state.matched + state.tied) / 2 : 0)) {
      Print("  " + Counted(open, "of them has", "of them have") +
            " no town, and may lie in another one than was found");
      for (const Remark& way : without_town) {
        if (places.empty()) Print("  " + way.sentence, way.command);
      }
    }
  }
  if (state.unmatched == 0) return;

  String is_empty = u"Status = 'U'";
  for (const String& column : columns) is_empty += u" AND ifnull(" + quoted(column) + u", '') = ''";
  add(&reasons, CountRows(output, is_empty), "without an address", "without an address");
  int32_t far = 0;
  if (!town.empty()) {
    const String name = quoted(town), table = quoted(ToWide(path.table));
    far = add(&reasons,
              CountRows(output, u"Status = 'U' AND " + name + u" <> '' AND " + name +
                                    u" NOT IN (SELECT " + name + u" FROM " + table +
                                    u" WHERE Status <> 'U' AND " + name + u" IS NOT NULL)"),
              "in a town where nothing was found", "in towns where nothing was found");
  }
  if (!reasons.empty()) Print("  not found: " + reasons);
  if (far > 0 && !for_towns.sentence.empty()) {
    Print("  " + for_towns.sentence, for_towns.command);
  }
  Print("  GDAL lists the unmatched", kOgr2ogr + FreePath("unmatched.csv") + " " +
                                          ForGdal(path.file) + " " + ForShell(path.table) +
                                          " -where " + ForShell("Status = 'U'"));
}

// Rows without an answer have an empty point, which other programs refuse to project and write as "nan", and with
// some locators 0 points. Here they have neither a shape nor a score. `answers` are the fields that the locator fills:
// a column of the input may have the name of one that it lacks.
void EmptyUnmatched(ITable* table, IFields* answers) {
  const std::string sentence = "The rows without an answer cannot be written";
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  std::vector<int32_t> places;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ForEachField(answers, [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && name != u"Score") return;
    places.push_back(FindField(table, name.c_str()));
    filter->AddSubField(name.c_str());
  });
  filter->PutWhere(u"Status = 'U'");
  Must(table->OpenUpdateCursor(filter.Get(), VARIANT_TRUE, cursor.Out()), sentence);
  HRESULT hr = S_OK;
  while ((hr = cursor->NextRow(row.Out())) == S_OK) {
    for (const int32_t place : places) Must(row->SetValue(place, Variant::Null()), sentence);
    Must(cursor->UpdateRow(row.Get()), sentence);
  }
  Must(hr, sentence);
}

}  // namespace

Status MatchTable(const std::string& path, const std::string& input_path,
                  const std::string& output_path, const std::vector<std::string>& chosen) {
  const ComPtr<ILocator> locator = OpenLocator(path);
  const auto geocoding = locator.As<IAddressGeocoding>();
  if (!geocoding) throw Trouble("The locator " + path + " finds no addresses");
  const ComPtr<ITable> input = OpenTable(input_path);

  // The answer's fields, then the columns of the input, but not its shape.
  const ComPtr<IFieldsEdit> fields = NewFields();
  const ComPtr<IPropertySet> copies = NewPropertySet();
  ComPtr<IFields> match, columns;
  StringArray answers;
  String answer;
  Must(geocoding->GetMatchFields(match.Out()), "The locator " + path + " cannot be opened");
  ForEachField(match.Get(), [&](IField* field, const String& name, int32_t) {
    fields->AddField(CopyOf(field, name).Get());
    answers.push_back(name);
    answer += (answer.empty() ? u"" : u",") + ListedName(name);
  });
  std::vector<InputColumn> taken = ColumnsForMatch(input.Get(), answers);
  const auto command = [&](const std::string& with, const std::string& to) {
    std::vector<std::string> words = {"table", with, input_path, to};
    for (const std::string& column : chosen) words.insert(words.end(), {"--column", column});
    return CommandLine(words);
  };
  AddressColumns addresses(locator.Get(), input, input_path, taken, chosen,
                           command(path, output_path));
  // An old answer stays where the user takes it for the address.
  for (const String& column : addresses.Columns()) {
    if (std::ranges::count(taken, column, &InputColumn::column) == 0) {
      taken.push_back({column, column});
    }
  }
  Must(input->get_Fields(columns.Out()), "The table " + input_path + " cannot be read");
  std::map<String, String> copy_of;
  for (const InputColumn& column : taken) {
    ComPtr<IField> field;
    String copy = column.name;
    while (FindField(fields.Get(), copy.c_str()) >= 0) copy = kGaveWay + copy;
    Must(columns->GetField(FindField(input.Get(), column.column.c_str()), field.Out()),
         "The table " + input_path + " cannot be read");
    fields->AddField(CopyOf(field.Get(), copy).Get());
    copies->SetProperty(copy.c_str(), Variant(column.column));
    copy_of[column.column] = copy;
  }
  NewTable output(output_path);
  output.Create(fields.Get());
  for (const std::string& line : addresses.Sentences()) Print(line);
  ITable* const table = addresses.Table();
  if (const Remark advice = addresses.Advice(); !advice.sentence.empty()) {
    Print(advice.sentence, advice.command);
  }
  {
    const Work work;
    const HRESULT hr = geocoding->MatchTable(table, addresses.List().c_str(), nullptr, output.Get(),
                                             answer.c_str(), copies.Get(), work.Tracker());
    if (work.IsCancelled()) throw Trouble("Cancelled: no table was made");
    Must(hr, "The addresses of " + input_path + " cannot be matched");
  }
  EmptyUnmatched(output.Get(), match.Get());
  output.Keep();
  ProgressState state;
  state.matched = CountRows(output.Get(), u"Status = 'M'");
  state.tied = CountRows(output.Get(), u"Status = 'T'");
  state.unmatched = CountRows(output.Get(), u"Status = 'U'");
  Print(std::to_string(state.matched) + " matched, " + std::to_string(state.tied) + " tied, " +
        std::to_string(state.unmatched) + " unmatched");
  const auto in_output = [&](StringArray names) {
    for (String& column : names) column = copy_of[column];
    return names;
  };
  const std::vector<Remark> without_town = {
      {"If a column has the towns, name it",
       command(path, output_path + "_2") + " --column City=NAME"},
      WayToTown(input_path)};
  Remark for_towns;
  if (KnowsStreets(locator)) {
    for_towns = {"A locator of places finds the towns themselves",
                 command(LocatorPath(path).folder + "/PLACES", output_path + "_towns")};
  }
  TellAnswers(output.Get(), TablePath(output_path), in_output(addresses.Columns()),
              in_output(addresses.PlaceColumns()), copy_of[addresses.TownColumn()], state,
              without_town, for_towns);
  if (const std::string spoilt = addresses.TellSpoiltNumbers(); !spoilt.empty()) {
    Print("  " + spoilt);
  }
  if (state.unmatched > 0 && state.matched + state.tied == 0) {
    Print(
        "None was found: look whether the right column was taken, and try one address with "
        "\"find\", with and without its town");
  }
  return kFound;
}

}  // namespace Host
