#include "address_columns.h"

#include <algorithm>
#include <utility>

#include "columns.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "platform/data/rows.h"

namespace Host {

namespace {

// The usual names of a column with house numbers beside that of the street, the clearest first.
const StringArray kHouseNumber = {
    u"house_number", u"house_no",   u"house_num",       u"street_number",
    u"street_no",    u"street_num", u"address_number",  u"addr:housenumber",
    u"addr_number",  u"addr_num",   u"building_number", u"number",
    u"no",           u"num"};

// The first of the names that the table has as a column. Where it has none, all columns with a
// similar name.
StringArray FindColumns(ITable* table, const StringArray& names) {
  for (const String& name : names) {
    const int32_t at = FindField(table, name.c_str());
    if (at < 0) continue;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    BString own;
    if (Failed(table->get_Fields(fields.Out())) || Failed(fields->GetField(at, field.Out()))) break;
    field->GetName(own.Out());
    return {own.Str()};
  }
  return ColumnsLike(table, names);
}

// Whether streets are written with their houses, as in "12A Elm St", but not "5th Ave".
bool HasNumbers(ITable* table, const String& column, const String& number) {
  constexpr int kEnough = 100;
  // A column with one of these names may count the customers: then the look of the street decides.
  const bool is_certain =
      !std::ranges::any_of(StringArray{u"number", u"no", u"num"},
                           [&](const String& name) { return CompareNoCase(name, number) == 0; });
  const std::string sentence = "The streets cannot be read";
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  int with = 0, without = 0;
  const int32_t at = FindField(table, column.c_str()), house_at = FindField(table, number.c_str());
  Must(table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()), sentence);
  HRESULT hr = S_OK;
  while (with + without < kEnough && (hr = cursor->NextRow(row.Out())) == S_OK) {
    Variant value, house_value;
    Must(row->GetValue(at, value.Out()), sentence);
    Must(row->GetValue(house_at, house_value.Out()), sentence);
    const String text = ToText(value), house = ToText(house_value);
    if (text.empty() || (is_certain && house.empty())) continue;
    const size_t end = text.find_first_not_of(u"0123456789");
    const bool is_number = is_certain
                               ? text.starts_with(house) && end != house.npos && end <= house.size()
                               : end > 0 && end != text.npos && text.find(u' ', end) <= end + 1;
    ++(is_number ? with : without);
  }
  Must(hr, sentence);
  return with > without;
}

// A copy of a table, without its shapes, that has one more column: some texts of each row with
// blanks between them.
ComPtr<ITable> WithJoined(ITable* from, const StringArray& columns, const String& name) {
  const std::string sentence = "The columns " + Joined(columns, " and ") + " cannot be joined";
  ComPtr<IFields> old;
  Must(from->get_Fields(old.Out()), sentence);
  const ComPtr<IFieldsEdit> fields = NewFields();
  std::vector<int32_t> kept, joined;
  int32_t at = 0;
  ForEachField(old.Get(), [&](IField* field, const String&, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) {
      fields->AddField(field);
      kept.push_back(at);
    }
    ++at;
  });
  fields->AddField(NewField(name.c_str(), kFieldText).Get());
  for (const String& column : columns) joined.push_back(FindField(from, column.c_str()));

  const auto to = CreateObject<ITable>(kScratchTableClass);
  Must(to.As<ITableCreation>()->Create(fields.Get()), sentence);
  ComPtr<ICursor> read, write;
  ComPtr<IRowBuffer> copy;
  ComPtr<IRow> row;
  Must(from->OpenCursor(nullptr, VARIANT_TRUE, read.Out()), sentence);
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
    String text;
    for (const int32_t each : joined) {
      Must(row->GetValue(each, value.Out()), sentence);
      const String part = ToText(value);
      text += (text.empty() || part.empty() ? u"" : u" ") + part;
    }
    Must(copy->SetValue(place, Variant(text)), sentence);
    Must(write->InsertRow(copy.Get(), nullptr), sentence);
  }
  Must(hr, sentence);
  Must(write->Flush(), sentence);
  return to;
}

}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<std::string>& chosen)
    : path_(path), table_(table) {
  ReadFields(locator);
  if (chosen.empty()) {
    Find();
  } else {
    Choose(chosen);
  }
  for (const Part& part : parts_) {
    String column = part.columns.empty() ? String() : part.columns[0];
    if (part.columns.size() > 1) {
      column = part.field;
      while (FindField(table_.Get(), column.c_str()) >= 0) column += u'_';
      joins_.emplace_back(column, part.columns);
    }
    if (&part != &parts_[0]) list_ += u',';
    if (!column.empty()) list_ += ListedName(column);
  }
}

ITable* AddressColumns::Table() {
  for (const auto& [name, columns] : std::exchange(joins_, {})) {
    table_ = WithJoined(table_.Get(), columns, name);
  }
  return table_.Get();
}

void AddressColumns::ReadFields(ILocator* locator) {
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("This locator finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
  const auto add = [&](const String& field, const VARIANT& known, const StringArray& more) {
    parts_.push_back({field, TextsOf(known), {}});
    StringArray& names = parts_.back().names;
    names.insert(names.end(), more.begin(), more.end());
  };
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t) {
    Variant known;
    inputs->GetDefaultInputFieldNames(name.c_str(), known.Out());
    add(name, known, NamesLike(name));
  });
  if (const auto line = ComPtr<ILocator>(locator).As<ISingleLineAddressInput>()) {
    ComPtr<IField> field;
    BString name;
    Variant known;
    Must(line->GetSingleLineAddressField(field.Out()), "This locator cannot be opened");
    field->GetName(name.Out());
    line->GetSingleLineFieldNames(known.Out());
    add(name.Str(), known, {name.Str()});
    has_whole_ = true;
  }
  if (parts_.empty()) throw Trouble("This locator takes no address");
  SetErrorInfo(nullptr);
}

void AddressColumns::Choose(const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    std::string column = text;
    Part* part = has_whole_ ? &parts_.back() : &parts_[0];
    if (FindField(table_.Get(), ToWide(text).c_str()) < 0 && sign != text.npos) {
      column = text.substr(sign + 1);
      part = PartOf(text.substr(0, sign));
    } else if (chosen.size() > 1) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(parts_[0].field) + "=" + text) + "; there are " + FieldNames());
    }
    if (FindField(table_.Get(), ToWide(column).c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + column + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    part->columns.push_back(ToWide(column));
  }
}

AddressColumns::Part* AddressColumns::PartOf(const std::string& field) {
  for (auto part = parts_.rbegin(); part != parts_.rend(); ++part) {
    if (CompareNoCase(part->field, ToWide(field)) == 0) return &*part;
  }
  throw Trouble("This locator has no field \"" + field + "\"; it has " + FieldNames());
}

void AddressColumns::Find() {
  for (Part& part : parts_) {
    part.columns = FindColumns(table_.Get(), part.names);
    if (part.columns.size() < 2) continue;
    const std::string field = ToUtf8(part.field);
    throw Trouble("Of the columns of " + path_ + " both " + Joined(part.columns, " and ") +
                  " may be the field " + field + ": choose with --column " +
                  ForShell(field + "=" + ToUtf8(part.columns[0])));
  }
  if (TakeWhole() || TakeParts()) return;
  throw Trouble("No column of " + path_ + " has a usual name for " +
                (has_whole_ ? "addresses: write --column NAME for whole ones, or "
                            : "parts of an address: write ") +
                "--column FIELD=NAME for each of " + FieldNames() + "; the table has " +
                ListColumns(table_.Get()));
}

// A column "Address" beside one for the town is the street; alone it is the whole address.
bool AddressColumns::TakeWhole() {
  if (!has_whole_ || parts_.back().columns.empty()) return false;
  const auto last = parts_.end() - 1;
  const bool has_street = Street() == last || !Street()->columns.empty();
  if (has_street && HasTown()) {
    last->columns.clear();
    return false;
  }
  std::for_each(parts_.begin(), last, [](Part& part) { part.columns.clear(); });
  return true;
}

// The middle of a town is no answer for a house: whoever wants it says so with --column.
bool AddressColumns::TakeParts() {
  const auto street = Street();
  if (street == PartsEnd()) return HasTown();
  if (street->columns.empty()) return false;
  const StringArray number = FindColumns(table_.Get(), kHouseNumber);
  if (!number.empty() && !HasNumbers(table_.Get(), street->columns[0], number[0])) {
    street->columns.insert(street->columns.begin(), number[0]);
  }
  return true;
}

std::vector<AddressColumns::Part>::iterator AddressColumns::Street() {
  return std::find_if(parts_.begin(), PartsEnd(),
                      [](const Part& part) { return MeanTheSame(part.field, u"Street"); });
}

bool AddressColumns::HasTown() {
  return std::any_of(parts_.begin(), PartsEnd(), [](const Part& part) {
    return !part.columns.empty() && !MeanTheSame(part.field, u"Street") &&
           !MeanTheSame(part.field, u"State");
  });
}

std::string AddressColumns::FieldNames() const {
  StringArray names;
  for (const Part& part : parts_) names.push_back(part.field);
  return Joined(names, ", ");
}

std::string AddressColumns::Sentence() const {
  std::string sentence;
  for (const Part& part : parts_) {
    if (part.columns.empty()) continue;
    sentence += (sentence.empty() ? "" : ", ") + ToUtf8(part.field) + " from " +
                Joined(part.columns, " and ");
  }
  return sentence;
}

}  // namespace Host
