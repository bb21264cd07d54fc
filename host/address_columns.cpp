#include "address_columns.h"

#include <algorithm>
#include <utility>

#include "columns.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "platform/data/rows.h"
#include "styles.h"

namespace Host {

namespace {

// What a column may hold: a field of a request, or a piece of the street by its role in reference tables.
const String kStreet = u"Street", kCity = u"City", kState = u"State", kZip = u"Zip",
             kCountry = u"Country", kWhole = u"whole", kNumber = u"number",
             kMaybeNumber = u"number?";
const StringArray kLines = {u"2", u"3"};  // of "Address 2"
const StringArray kPlaces = {kCity, kState, kZip, kCountry};
const StringArray kOfStreet = {kNumber, u"number_suffix", u"prefix_dir", u"prefix_type",
                               kStreet, u"suffix_type",   u"suffix_dir"};
// More names of a column with house numbers than styles know: beside a column of streets it can
// hardly be anything else.
const StringArray kHouseNumber = {u"house_num", u"house_nr",  u"hse_no",
                                  u"hse_num",   u"street_no", u"street_num",
                                  u"st_no",     u"st_num",    u"addr_number"};
// Columns that may also count the rows or a company's buildings, or tell the names of houses.
const StringArray kMaybeHouseNumber = {u"house", u"number",       u"no",
                                       u"num",   u"building_num", u"building_number"};

bool IsOneOf(const String& text, const StringArray& list) {
  return std::ranges::count(list, text) > 0;
}

// The field's names for a column. Only who calls a postal code "Zone" means that: else it is one for building.
StringArray ColumnsNamedLike(const String& field) {
  StringArray names = NamesLike(field);
  if (field != u"Zone") std::erase(names, u"Zone");
  return names;
}

bool BeginsWithDigit(const StringArray& texts) { return IsDigit(texts[0][0]); }
// Of another kind, such as "anna@example.org" or "10.0.0.1".
bool IsOtherAddress(const StringArray& texts) {
  return texts[0].find(u' ') == String::npos && texts[0].find_first_of(u"@.:/") != String::npos;
}
bool IsWordOfSecond(const StringArray& texts) {
  return FindNoCase(u' ' + texts[1] + u' ', u' ' + texts[0] + u' ') != String::npos;
}

}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<InputColumn>& columns,
                               const std::vector<std::string>& chosen)
    : path_(path), table_(table) {
  ReadFields(locator);
  AddNamesOfStyles();
  for (const InputColumn& column : columns) {
    readings_.push_back(Read(column.name));
    readings_.back().column = column.column;
    readings_.back().name = Folded(column.name);
  }
  Choose(chosen);
  if (!is_whole_) FindFront();
  Part* const street = PartOf(kStreet);
  if (street && !is_whole_) FindStreet(street);
  if (!is_whole_) FindPlaces();
  // The middle of a town is no answer for a house: whoever wants it says so with --column.
  const bool needs_street = chosen.empty() && street && IsAsked(*street);
  if (needs_street ? street->columns.empty() : Columns().empty()) {
    throw Trouble("No column of " + path_ + " has a usual name for " +
                  (whole_.empty() ? "parts of an address: write "
                                  : "addresses: write --column NAME for whole ones, or ") +
                  "--column FIELD=NAME for each of " + Joined(inputs_) + "; the table has " +
                  ListColumns(table_.Get()));
  }
  MakeList();
}

// ---- What the names of columns say -------------------------------------------------------------

void AddressColumns::ReadFields(ILocator* locator) {
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("This locator finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t) {
    const StringArray alike = ColumnsNamedLike(name);
    Variant known;
    inputs->GetDefaultInputFieldNames(name.c_str(), known.Out());
    AddNames(alike[0], TextsOf(known));
    AddNames(alike[0], alike);
    inputs_.push_back(name);
    parts_.push_back({name, alike[0]});
  });
  if (const auto line = ComPtr<ILocator>(locator).As<ISingleLineAddressInput>()) {
    ComPtr<IField> field;
    BString name;
    Variant known;
    Must(line->GetSingleLineAddressField(field.Out()), "This locator cannot be opened");
    field->GetName(name.Out());
    line->GetSingleLineFieldNames(known.Out());
    whole_ = name.Str();
    inputs_.push_back(whole_);
    // It also takes what the locator has no field for.
    for (const String& kind : {kStreet, kCity, kState, kZip}) {
      if (PartOf(kind)) continue;
      AddNames(kind, ColumnsNamedLike(kind));
      parts_.push_back({kind, kind});
    }
    AddNames(kWhole, TextsOf(known));
  }
  if (parts_.empty()) throw Trouble("This locator takes no address");
  const StringArray order = {kStreet, kCity, kState, kZip};
  std::ranges::stable_sort(parts_, {},
                           [&](const Part& part) { return std::ranges::find(order, part.kind); });
  SetErrorInfo(nullptr);
}

// The first kind that has a name keeps it.
void AddressColumns::AddNames(const String& kind, const StringArray& names) {
  for (const String& name : names) names_.emplace(Folded(name), std::pair(kind, names_.size()));
}

void AddressColumns::AddNamesOfStyles() {
  // Behind "Address 1" comes "Address 2".
  for (const auto& [name, meaning] : std::map(names_)) {
    if (meaning.first != kStreet || !name.ends_with(u'1')) continue;
    for (const String& line : kLines) AddNames(line, {name.substr(0, name.size() - 1) + line});
  }
  AddNames(u"customer", {u"name"});  // which is a street's in reference tables
  AddNames(kMaybeNumber, kMaybeHouseNumber);
  AddNames(kNumber, kHouseNumber);
  std::map<std::string, StringArray> known = UsualNames();
  for (const auto& [role, kind] :
       {std::pair("city", kCity), {"state", kState}, {"zip", kZip}, {"country", kCountry}}) {
    AddNames(kind, known[role]);
  }
  for (const String& piece : kOfStreet) {
    AddNames(piece, known[piece == kStreet ? "name" : ToUtf8(piece)]);
  }
}

// By the longest name at its end: "Street Number" is no number of a "STREET".
AddressColumns::Reading AddressColumns::Read(const String& name) const {
  for (size_t at = 0; at < name.size(); ++at) {
    if (!BeginsWord(name, at)) continue;
    const auto known = names_.find(Folded(name.substr(at)));
    if (known == names_.end()) continue;
    const auto& [kind, rank] = known->second;
    const String front = name.substr(0, at);
    Reading before = IsOneOf(kind, kPlaces) ? Read(front) : Reading();
    if (before.kinds.empty() || !IsOneOf(before.kinds[0], kPlaces)) {
      return {{kind}, Folded(front), rank};
    }
    if (!IsOneOf(kind, before.kinds)) before.kinds.push_back(kind);  // unlike "Zip/Postal Code"
    return before;
  }
  const auto longer = names_.lower_bound(Folded(name));
  const bool is_cut = name.size() == kLongestInShapefile && longer != names_.end() &&
                      longer->first.starts_with(Folded(name));
  return is_cut ? Reading{{longer->second.first}, {}, names_.size()} : Reading();
}

// ---- Which ones to take ------------------------------------------------------------------------

void AddressColumns::Choose(const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    std::string column = text;
    Part* part = PartOf(kStreet) ? PartOf(kStreet) : &parts_[0];
    if (FindField(table_.Get(), ToWide(text).c_str()) < 0 && sign != text.npos) {
      const String field = ToWide(text.substr(0, sign));
      const auto named = std::ranges::find_if(
          parts_, [&](const Part& each) { return CompareNoCase(each.field, field) == 0; });
      column = text.substr(sign + 1);
      if (!whole_.empty() && CompareNoCase(field, whole_) == 0) {
        is_whole_ = true;
      } else if (named == parts_.end()) {
        throw Trouble("This locator has no field \"" + ToUtf8(field) + "\"; it has " +
                      Joined(inputs_));
      } else {
        part = &*named;
      }
    } else if (chosen.size() > 1) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(parts_[0].field) + "=" + text) + "; there are " +
                    Joined(inputs_));
    }
    if (FindField(table_.Get(), ToWide(column).c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + column + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    part->columns.push_back(ToWide(column));
    part->is_chosen = true;
  }
}

// By a chosen column, else by the only one that has an address.
void AddressColumns::FindFront() {
  for (const Reading& reading : readings_) {
    const auto has = [&](const Part& part) { return IsOneOf(reading.column, part.columns); };
    if (!reading.kinds.empty() && std::ranges::any_of(parts_, has)) front_ = reading.name;
  }
  for (const String& kind : {kStreet, kWhole, kCity, kZip}) {
    if (const Part* part = PartOf(kind); !front_.empty() || (part && part->is_chosen)) continue;
    std::vector<Reading> found;  // one of each front
    for (const Reading& reading : readings_) {
      if (reading.kinds != StringArray{kind}) continue;
      if (reading.front.empty()) return;
      if (std::ranges::count(found, reading.front, &Reading::front) == 0 &&
          !HoldsMostly(table_.Get(), {reading.column}, IsOtherAddress)) {
        found.push_back(reading);
      }
    }
    const auto is_empty = [&](const Reading& reading) {
      return !HoldsMostly(table_.Get(), {reading.column}, [](const StringArray&) { return true; });
    };
    if (found.size() > 1) std::erase_if(found, is_empty);
    if (found.size() > 1) RefuseBoth(found);
    if (!found.empty()) front_ = found[0].name;
  }
}

std::vector<AddressColumns::Reading> AddressColumns::Of(const String& kind) const {
  std::vector<Reading> found;
  for (const Reading& reading : readings_) {
    if (reading.kinds == StringArray{kind} && Belongs(reading)) found.push_back(reading);
  }
  std::ranges::stable_sort(found, {}, [](const Reading& reading) {
    return std::pair(-static_cast<int>(reading.front.size()), reading.rank);
  });
  return found;
}

String AddressColumns::ColumnOf(const String& kind) const {
  const std::vector<Reading> found = Of(kind);
  if (found.empty()) return {};
  if (found.size() > 1 && found[0].rank == found[1].rank && found[0].front == found[1].front) {
    RefuseBoth({found[0], found[1]});
  }
  return found[0].column;
}

void AddressColumns::RefuseBoth(const std::vector<Reading>& readings) const {
  StringArray columns;
  for (const Reading& reading : readings) columns.push_back(reading.column);
  const auto part = std::ranges::find(parts_, readings[0].kinds[0], &Part::kind);
  const std::string field = ToUtf8(part == parts_.end() ? kStreet : part->field);
  throw Trouble("Of the columns of " + path_ + " both " + Joined(columns, " and ") +
                " may be the field " + field + ": choose with --column " +
                ForShell(field + "=" + ToUtf8(columns[0])));
}

void AddressColumns::FindStreet(Part* street) {
  StringArray& columns = street->columns;
  needs_lines_ = columns.size() > 1;
  if (!needs_lines_) {
    String named = columns.empty() ? ColumnOf(kStreet) : columns[0];
    if (named.empty()) {
      const String whole = ColumnOf(kWhole);
      is_whole_ = !whole.empty();
      if (is_whole_) columns = {whole};
      return;
    }
    const std::vector<Reading> streets = Of(kStreet);
    if (front_.empty() && !streets.empty()) front_ = streets[0].name;
    const String number = FindNumbers(named);
    for (const Reading& other : streets) {  // "Address" beside "Street", which has no numbers
      if (street->is_chosen || !number.empty() || HoldsNumbersAndStreets(table_.Get(), named))
        break;
      if (HoldsNumbersAndStreets(table_.Get(), other.column)) named = other.column;
    }
    columns.clear();
    for (const String& piece : kOfStreet) {
      const String column = piece == kStreet ? named : piece == kNumber ? number : ColumnOf(piece);
      if (column.empty()) continue;
      const bool is_said =
          column != named && HoldsMostly(table_.Get(), {column, named}, IsWordOfSecond);
      if (!is_said) columns.push_back(column);
    }
    for (const String& line : kLines) {
      if (const String column = ColumnOf(line); !column.empty()) street->lines.push_back(column);
    }
  }
  if (columns.size() == 1) return;
  if (HoldsMostly(table_.Get(), {columns[0]}, BeginsWithDigit) &&
      !HoldsNumbersAndStreets(table_.Get(), columns[0])) {
    number_ = columns[0];
  } else if (needs_lines_) {
    street->lines.assign(columns.begin() + 1, columns.end());
    columns.resize(1);
  }
}

String AddressColumns::FindNumbers(const String& street) const {
  const String column = ColumnOf(kNumber);
  if (!column.empty() || HoldsNumbersAndStreets(table_.Get(), street)) return column;
  for (const Reading& reading : Of(kMaybeNumber)) {
    if (!reading.front.empty()) continue;  // "Customer No"
    if (HoldsMostly(table_.Get(), {reading.column}, BeginsWithDigit)) return reading.column;
  }
  return {};
}

void AddressColumns::FindPlaces() {
  for (Part& part : parts_) {
    if (part.is_chosen || part.kind == kStreet) continue;
    if (const String column = ColumnOf(part.kind); !column.empty()) part.columns = {column};
  }
  for (const Reading& reading : readings_) {
    if (reading.kinds.size() < 2 || !Belongs(reading)) continue;
    int fields = 0;
    for (Part& part : parts_) {
      if (!part.columns.empty() || !IsOneOf(part.kind, reading.kinds)) continue;
      part.columns = {reading.column};
      ++fields;
    }
    is_line_ |= fields > 1;  // nobody knows which word belongs to which field
  }
}

// Without a field for the town, all goes into one line: else a town that the locator does not know would be any.
void AddressColumns::MakeList() {
  bool has_town = false, knows_towns = false, is_told = false;
  for (const Part& part : parts_) {
    if (IsOneOf(part.kind, {kStreet, kState, kCountry})) continue;
    is_told |= !part.columns.empty();
    knows_towns |= IsAsked(part);
    has_town |= !part.columns.empty() && IsAsked(part);
  }
  is_line_ = !whole_.empty() && (is_line_ || is_whole_ || !has_town);
  knows_no_town_ = is_line_ && is_told && !knows_towns;
  for (Part& part : parts_) {
    if (!is_line_ && !IsAsked(part)) part.columns = part.lines = {};
  }
  std::vector<Piece> line;
  std::map<String, std::vector<Piece>> fields;
  for (const Part& part : parts_) {
    std::vector<Piece>& pieces = is_line_ ? line : fields[part.field];
    const char16_t* before = u", ";
    for (const String& column : part.columns) {
      if (std::ranges::count(pieces, column, &Piece::column) > 0) continue;
      pieces.push_back({column, std::exchange(before, u" ")});
    }
    for (const String& column : part.lines) {
      pieces.push_back({column, u", ", !is_line_ && !needs_lines_});
    }
  }
  if (is_line_) fields[whole_] = std::move(line);
  bool is_first = true;
  for (const String& field : inputs_) {
    const std::vector<Piece>& pieces = fields[field];
    String column = pieces.empty() ? String() : pieces[0].column;
    if (pieces.size() > 1) {
      column = field;
      while (FindField(table_.Get(), column.c_str()) >= 0) column += u'_';
      joins_.emplace_back(column, pieces);
    }
    if (!std::exchange(is_first, false)) list_ += u',';
    if (!column.empty()) list_ += ListedName(column);
  }
}

// ---- The table ---------------------------------------------------------------------------------

ITable* AddressColumns::Table() {
  if (!joins_.empty()) table_ = WithJoined();
  joins_.clear();
  return table_.Get();
}

// A copy without the shapes.
ComPtr<ITable> AddressColumns::WithJoined() {
  const std::string sentence = "The columns of an address cannot be joined";
  ComPtr<IFields> old;
  Must(table_->get_Fields(old.Out()), sentence);
  const ComPtr<IFieldsEdit> fields = NewFields();
  std::vector<int32_t> kept;
  int32_t at = 0;
  ForEachField(old.Get(), [&](IField* field, const String&, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) {
      fields->AddField(field);
      kept.push_back(at);
    }
    ++at;
  });
  std::vector<std::vector<std::pair<int32_t, const Piece*>>> joined;
  for (const auto& [name, pieces] : joins_) {
    fields->AddField(NewField(name.c_str(), kFieldText).Get());
    joined.emplace_back();
    for (const Piece& piece : pieces) {
      joined.back().emplace_back(FindField(table_.Get(), piece.column.c_str()), &piece);
    }
  }

  const auto to = CreateObject<ITable>(kScratchTableClass);
  Must(to.As<ITableCreation>()->Create(fields.Get()), sentence);
  ComPtr<ICursor> read, write;
  ComPtr<IRowBuffer> copy;
  ComPtr<IRow> row;
  Must(table_->OpenCursor(nullptr, VARIANT_TRUE, read.Out()), sentence);
  Must(to->OpenInsertCursor(VARIANT_TRUE, write.Out()), sentence);
  Must(to->NewRowBuffer(copy.Out()), sentence);
  HRESULT hr = S_OK;
  while ((hr = read->NextRow(row.Out())) == S_OK) {
    Variant value;
    int32_t place = 0;
    for (const int32_t each : kept) {
      Must(row->GetValue(each, value.Out()), sentence);
      Must(copy->SetValue(place++, value), sentence);
    }
    for (const auto& pieces : joined) {
      String text;
      for (const auto& [column, piece] : pieces) {
        if (piece->is_spare && HasNumberAndStreet(text)) break;
        Must(row->GetValue(column, value.Out()), sentence);
        const String part = ToText(value);
        if (piece->column == number_ && IsSpoiltNumber(part)) {
          if (++odd_numbers_ == 1) odd_number_ = part;
        } else if (!part.empty()) {
          text += (text.empty() ? u"" : piece->before) + part;
        }
      }
      Must(copy->SetValue(place++, Variant(text)), sentence);
    }
    Must(write->InsertRow(copy.Get(), nullptr), sentence);
  }
  Must(hr, sentence);
  Must(write->Flush(), sentence);
  return to;
}

// ---- For the user ------------------------------------------------------------------------------

AddressColumns::Part* AddressColumns::PartOf(const String& kind) {
  const auto part = std::ranges::find(parts_, kind, &Part::kind);
  return part == parts_.end() ? nullptr : &*part;
}

StringArray AddressColumns::Columns() const {
  StringArray columns;
  for (const Part& part : parts_) {
    columns.insert(columns.end(), part.columns.begin(), part.columns.end());
    columns.insert(columns.end(), part.lines.begin(), part.lines.end());
  }
  return columns;
}

String AddressColumns::TownColumn() const {
  const auto part = std::ranges::find(parts_, kCity, &Part::kind);
  return part == parts_.end() || part->columns.size() != 1 ? String() : part->columns[0];
}

std::string AddressColumns::Sentence() const {
  std::vector<std::pair<std::string, std::string>> taken;
  StringArray missing;
  for (const Part& part : parts_) {
    StringArray columns = part.columns;
    columns.insert(columns.end(), part.lines.begin(), part.lines.end());
    const std::string from = Joined(columns, " and "), field = ToUtf8(part.field);
    if (columns.empty()) {
      if (IsAsked(part) && !is_whole_) missing.push_back(part.field);
    } else if (!taken.empty() && taken.back().second == from) {
      taken.back().first += " and " + field;
    } else {
      taken.emplace_back(field, from);
    }
  }
  if (is_line_ && taken.size() == 1) taken[0].first = ToUtf8(whole_);
  std::string sentence;
  for (const auto& [field, from] : taken) {
    sentence += (sentence.empty() ? "" : ", ") + field + " from " + from;
  }
  return sentence + (missing.empty() ? "" : "\n  without a column: " + Joined(missing));
}

std::string AddressColumns::Advice() const {
  if (knows_no_town_) {
    return "This locator does not know towns, and finds no address that names one: \"create\" "
           "shows how to tell it its town";
  }
  if (odd_numbers_ > 0) return TellOddNumbers(odd_numbers_, odd_number_, number_);
  const auto street = std::ranges::find(parts_, kStreet, &Part::kind);
  const auto has_no_digit = [](const StringArray& texts) {
    return texts[0].find_first_of(u"0123456789") == String::npos;
  };
  if (street == parts_.end() || street->columns.size() != 1 || is_whole_ ||
      !HoldsMostly(table_.Get(), street->columns, has_no_digit)) {
    return {};
  }
  const std::string field = ToUtf8(street->field);
  return "Hardly any street has a house number, so its middle is found. If another column has the "
         "numbers, name it, too:\n  --column " +
         ForShell(field + "=NUMBERS") + " --column " +
         ForShell(field + "=" + ToUtf8(street->columns[0]));
}

}  // namespace Host
