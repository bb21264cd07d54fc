// The addresses of a table, all at once.
#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <set>

#include "address_columns.h"
#include "columns.h"
#include "commands.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/geocoding_properties_impl.h"
#include "library.h"
#include "platform/data/rows.h"
#include "platform/system/privacy.h"
#include "progress.h"
#include "styles.h"

namespace Host {

namespace {

// Makes a field for the new table. An identifier becomes a plain whole number, since there it is
// one column among others. Any other field is cloned first, so that the new name does not reach
// the field it was made from.
ComPtr<IFieldEdit> CopyOf(IField* field, const String& name) {
  int32_t type = 0;
  field->GetType(&type);
  if (type == kFieldIdentifier) return NewField(name.c_str(), kFieldInt32);
  ComPtr<IUnknown> copy;
  ComPtr<IField>(field).As<IClone>()->Clone(copy.Out());
  const auto edit = copy.As<IFieldEdit>();
  edit->PutName(name.c_str());
  return edit;
}

// What the user asked for, kept as typed so that hints can repeat the command.
struct Job {
  std::string locator, input, output;
  std::vector<std::string> columns;  // as the user chose them

  // The same command with another output. Each column gets a --column of its own, even if it was
  // typed without: Nr and Street become --column Nr --column Street.
  Command CommandTo(const std::string& to) const {
    std::vector<std::string> words = {"table", locator, input, to};
    for (const std::string& column : columns) words.insert(words.end(), {"--column", column});
    return CommandLine(words);
  }
};

// Prints what was found, why other rows were not, and what to do. The output calls the input's columns by their
// copies.
void TellAnswers(const Job& job, ITable* output, const AddressColumns& addresses,
                 std::map<String, String> copies) {
  // The first kind that fits counts. An answer's type is looked for within types, and the last
  // entry, whose types are empty, takes whatever is left, so the search below always ends on an
  // entry.
  struct {
    std::u16string_view types;
    const char *one, *several;
    int64_t count = 0;
  } kinds[] = {{u"PointAddress StreetAddress", "house", "houses"},
               {u"NearestAddress", "house nearby", "houses nearby"},
               {u"Postal", "postal code", "postal codes"},
               {u"Locality", "place", "places"},
               {u"StreetName", "street", "streets"},
               {u"StreetInt", "crossing", "crossings"},
               {u"", "other", "others"}};
  // Three fields of the answer, then the columns that tell the place, then the rest of the
  // address. With two of each, first is 3 and behind_places 5: the places are texts[3] and
  // texts[4], and the rest begins at texts[5].
  StringArray columns = {kAnswer + u"Status", kAnswer + u"Addr_type", kAnswer + u"City"};
  const StringArray places = addresses.Columns(true);
  const size_t first = columns.size(), behind_places = first + places.size();
  for (const String& column : places) columns.push_back(copies[column]);
  for (const String& column : addresses.Columns(false)) columns.push_back(copies[column]);
  std::map<String, int64_t> by_status, lost;  // these by their towns
  std::set<String> known_towns;
  int64_t open = 0, empty = 0;
  ForEachRow(output, columns, [&](const StringArray& texts) {
    const String &status = texts[0], &type = texts[1], &city = texts[2],
                 town = places.empty() ? String() : texts[first];
    ++by_status[status];
    const auto is_filled = [](const String& text) { return !text.empty(); };
    // A row without an answer goes no further than this, so known_towns holds only towns of rows
    // that were found.
    if (status == u"U") {
      empty += std::none_of(texts.begin() + first, texts.end(), is_filled);
      if (!town.empty()) ++lost[town];
      return;
    }
    known_towns.insert(town);
    const auto is_kind = [&](const auto& kind) {
      return kind.types.empty() || kind.types.find(type) != type.npos;
    };
    if (!type.empty()) ++std::ranges::find_if(kinds, is_kind)->count;
    const auto names_city = [&](const String& text) { return FindNoCase(text, city) != text.npos; };
    // Counts an answer whose town the row itself does not name: "12 Elm St" found in Salem counts,
    // "12 Elm St, Salem" does not, nor does a row with a place column filled.
    open += !city.empty() &&
            std::none_of(texts.begin() + first, texts.begin() + behind_places, is_filled) &&
            std::none_of(texts.begin() + behind_places, texts.end(), names_city);
  });
  const int64_t found = by_status[u"M"] + by_status[u"T"], unmatched = by_status[u"U"];
  Print(std::to_string(by_status[u"M"]) + " matched, " + std::to_string(by_status[u"T"]) +
        " tied, " + std::to_string(unmatched) + " unmatched");
  std::string list;
  for (const auto& kind : kinds) {
    if (kind.count > 0) Append(&list, Counted(kind.count, kind.one, kind.several), ", ");
  }
  if (!list.empty()) PrintBelow("found: " + list);
  // Some write their post office's town into the address.
  if (open > (places.empty() ? found / 2 : 0)) {
    // With a column for places, one such row is enough to tell this. Without one, it takes more
    // than half of those found: of 9, at least 5.
    PrintBelow(Counted(open, "of them has", "of them have") +
               " no town, and may lie in another one than was found");
    const String town = addresses.OtherTown();
    if (places.empty()) {
      PrintBelow(IfItHasTowns(town), job.CommandTo(job.output + "_2") + " --column " +
                                         ForShell("City=" + ToUtf8(town.empty() ? u"NAME" : town)));
      PrintBelow(WayToTown(job.input));
    }
  }
  if (unmatched == 0) return;
  int64_t far = 0;
  // Adds up the rows of towns in which no row was found: with 3 lost in Salem and 2 in Bath, and
  // some found in Bath, far is 3.
  for (const auto& [town, count] : lost) far += known_towns.contains(town) ? 0 : count;
  list.clear();
  if (empty > 0) list = std::to_string(empty) + " without an address";
  if (far > 0) {
    Append(&list, Counted(far, "in a town", "in towns") + " where nothing was found", ", ");
  }
  if (!list.empty()) PrintBelow("not found: " + list);
  const TablePath made(job.output);
  PrintBelow("GDAL lists the unmatched",
             CommandToMake("unmatched.csv", kOgr2ogr,
                           " " + ForGdal(made.file) + " " + ForShell(made.table) + " -where " +
                               Quoted(ToUtf8(kAnswer) + "Status = 'U'")));
  if (found > 0) return;
  Print(
      "None was found: look whether the right column was taken, and try one address with "
      "\"find\", with and without its town");
}

// Rows without an answer have an empty point, which other programs refuse to project and write as "nan", and with
// some locators 0 points. Here they have neither a shape nor a score.
void EmptyUnmatched(ITable* table) {
  const std::string sentence = "The rows without an answer cannot be written";
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  std::vector<int32_t> places;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // The cursor gets only the shape and the score; places remembers where they stand in the table,
  // for SetValue.
  ForEachField(table, [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && name != kAnswer + u"Score") return;
    places.push_back(FindField(table, name.c_str()));
    filter->AddSubField(name.c_str());
  });
  filter->PutWhere((kAnswer + u"Status = 'U'").c_str());
  Must(table->OpenUpdateCursor(filter.Get(), VARIANT_TRUE, cursor.Out()), sentence);
  HRESULT hr = S_OK;
  // Ends at the first result that is not S_OK. hr is kept, so that Must sees whether the rows came
  // to an end or the reading failed.
  while ((hr = cursor->NextRow(row.Out())) == S_OK) {
    for (const int32_t place : places) Must(row->SetValue(place, Variant::Null()), sentence);
    Must(cursor->UpdateRow(row.Get()), sentence);
  }
  Must(hr, sentence);
}

}  // namespace

// Lays out the new table, lets the locator fill it, and reads it back to tell what came out. The
// result is kFound even if no address was found; failures are thrown.
Status MatchTable(const std::string& path, const std::string& input_path,
                  const std::string& output_path, const std::vector<std::string>& chosen) {
  const Job job = {path, input_path, output_path, chosen};
  const AsPrivateAs originals;
  const ComPtr<ILocator> locator = OpenLocator(path);
  const auto geocoding = locator.As<IAddressGeocoding>();
  if (!geocoding) throw Trouble("The locator " + path + " finds no addresses");
  const ComPtr<ITable> input = OpenTable(input_path);
  TellFollowed(TablePath(input_path).named);

  // The answer's fields, then the columns of the input, but not its shape.
  const ComPtr<IFieldsEdit> fields = NewFields();
  // Leads from a column of the new table to that of the input, for the locator. copy_of leads the
  // other way, for TellAnswers.
  const ComPtr<IPropertySet> copies = NewPropertySet();
  ComPtr<IFields> match, columns;
  String answer;
  Must(geocoding->GetMatchFields(match.Out()), "The locator " + path + " cannot be opened");
  // Both EmptyUnmatched and TellAnswers read this field.
  if (FindField(match.Get(), u"Status") < 0) {
    throw Trouble("The answers of the locator " + path + " lack the Status, which tells a match");
  }
  ForEachField(match.Get(), [&](IField* field, const String& name, int32_t) {
    fields->AddField(CopyOf(field, kAnswer + name).Get());
    Append(&answer, ListedName(kAnswer + name), u",");
  });
  AddressColumns addresses(locator.Get(), input, input_path, chosen, job.CommandTo(output_path));
  StringArray taken = ColumnsOf(input.Get());
  // An old answer stays where the user takes it for the address.
  for (const bool of_places : {false, true}) {
    for (const String& column : addresses.Columns(of_places)) {
      // Columns of the address that are not in the list yet must come along, since TellAnswers
      // reads them from the new table.
      if (std::ranges::count(taken, column) == 0) taken.push_back(column);
    }
  }
  // A key of the user's own. The others are numbers that GeoPackages give.
  BString key;
  if (input->GetIdentifierFieldName(key.Out()) == S_OK && !IsIn({u"OBJECTID", u"fid"}, key)) {
    taken.insert(taken.begin(), key.Str());
  }
  Must(input->get_Fields(columns.Out()), "The table " + input_path + " cannot be read");
  std::map<String, String> copy_of;
  for (const String& column : taken) {
    ComPtr<IField> field;
    // A reference into copy_of, so the loop below renames the entry itself. X becomes in_X, or
    // in_in_X where that is taken, too; fields already holds the answer and the columns before
    // this one.
    String& copy = copy_of[column] = column;
    // GDAL calls the places in a CSV file X and Y.
    while (FindField(fields.Get(), copy.c_str()) >= 0 || IsIn({u"X", u"Y"}, copy)) {
      copy = u"in_" + copy;
    }
    Must(columns->GetField(FindField(input.Get(), column.c_str()), field.Out()),
         "The table " + input_path + " cannot be read");
    fields->AddField(CopyOf(field.Get(), copy).Get());
    copies->SetProperty(copy.c_str(), Variant(column));
  }
  // Opens all of which the answers are made: the new table is to be as closed as that.
  if (const auto events = locator.As<IBatchLocateEvents>()) {
    events->OnBatchStart();
    events->OnBatchEnd();
  }
  NewTable output(output_path);
  output.Create(fields.Get());
  addresses.Tell();
  ITable* const table = addresses.Table();
  {
    // Its end takes the bar off the screen and lets the signals through again, so the block closes
    // before the answers are printed.
    const Work work;
    const HRESULT hr = geocoding->MatchTable(table, addresses.List().c_str(), nullptr, output.Get(),
                                             answer.c_str(), copies.Get(), work.Tracker());
    // After Ctrl-C, hr is not looked at and the unmatched rows stay as they are. Keep is called
    // either way, with the same tracker.
    if (!work.IsCancelled()) {
      Must(hr, "The addresses of " + input_path + " cannot be matched");
      EmptyUnmatched(output.Get());
    }
    output.Keep(work.Tracker());
  }
  TellAnswers(job, output.Get(), addresses, copy_of);
  if (const std::string spoilt = addresses.TellSpoiltNumbers(); !spoilt.empty()) {
    PrintBelow(spoilt);
  }
  return kFound;
}

}  // namespace Host
