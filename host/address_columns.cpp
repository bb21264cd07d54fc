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

// More names of a column with house numbers than styles know: beside a column of streets it can
// hardly be anything else.
const StringArray kHouseNumber = {u"house_num",   u"house_nr",     u"hse_no",         u"hse_num",
                                  u"street_no",   u"street_num",   u"st_no",          u"st_num",
                                  u"addr_number", u"building_num", u"building_number"};
// Columns that may also count the rows, or tell the names of houses.
const StringArray kMaybeHouseNumber = {u"house", u"number", u"no", u"num"};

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

// The column with the house numbers that are missing in that of the street; empty without one.
String FindNumbers(ITable* table, const String& street) {
  StringArray names = UsualNamesOf("number");
  std::erase_if(names,
                [](const String& name) { return std::ranges::count(kMaybeHouseNumber, name) > 0; });
  names.insert(names.end(), kHouseNumber.begin(), kHouseNumber.end());
  for (const String& name : names) {
    const StringArray columns = ColumnsLike(table, {name});
    if (columns.empty()) continue;
    const bool is_in_street =  // as in "12A Elm St", but not in "104 St"
        HoldsMostly(table, {columns[0], street}, [](const StringArray& texts) {
          const size_t end = texts[1].find_first_not_of(u"0123456789");
          return texts[1].starts_with(texts[0]) && end <= texts[0].size();
        });
    return is_in_street ? String() : columns[0];
  }
  if (HoldsNumbersAndStreets(table, street)) return {};
  for (const String& name : kMaybeHouseNumber) {
    const StringArray columns = ColumnsLike(table, {name});
    const auto begins_with_digit = [](const StringArray& texts) { return IsDigit(texts[0][0]); };
    if (!columns.empty() && HoldsMostly(table, {columns[0]}, begins_with_digit)) return columns[0];
  }
  return {};
}

// A copy of a table, without its shapes, that has more columns: each holds some texts of the row
// with blanks between them.
ComPtr<ITable> WithJoined(ITable* from, const std::vector<JoinedColumns>& joins) {
  const std::string sentence = "The columns of an address cannot be joined";
  ComPtr<IFields> old;
  Must(from->get_Fields(old.Out()), sentence);
  const ComPtr<IFieldsEdit> fields = NewFields();
  std::vector<int32_t> kept;
  std::vector<std::vector<int32_t>> joined;
  int32_t at = 0;
  ForEachField(old.Get(), [&](IField* field, const String&, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) {
      fields->AddField(field);
      kept.push_back(at);
    }
    ++at;
  });
  for (const JoinedColumns& join : joins) {
    fields->AddField(NewField(join.name.c_str(), kFieldText).Get());
    joined.emplace_back();
    for (const String& column : join.columns) {
      joined.back().push_back(FindField(from, column.c_str()));
    }
  }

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
    for (const std::vector<int32_t>& join : joined) {
      String text;
      for (const int32_t each : join) {
        Must(row->GetValue(each, value.Out()), sentence);
        const String part = ToText(value);
        text += (text.empty() || part.empty() ? u"" : u" ") + part;
      }
      Must(copy->SetValue(place++, Variant(text)), sentence);
    }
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
      joins_.push_back({column, part.columns});
    }
    if (&part != &parts_[0]) list_ += u',';
    if (!column.empty()) list_ += ListedName(column);
  }
}

ITable* AddressColumns::Table() {
  if (!joins_.empty()) table_ = WithJoined(table_.Get(), std::exchange(joins_, {}));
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
  const String numbers = FindNumbers(table_.Get(), street->columns[0]);
  if (!numbers.empty()) street->columns.insert(street->columns.begin(), numbers);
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

std::string AddressColumns::Advice() {
  const auto street = Street();
  const auto has_no_digit = [](const StringArray& texts) {
    return texts[0].find_first_of(u"0123456789") == String::npos;
  };
  if (street == PartsEnd() || street->columns.size() != 1 ||
      !HoldsMostly(table_.Get(), street->columns, has_no_digit)) {
    return {};
  }
  std::string options;
  for (const Part& part : parts_) {
    const std::string field = ToUtf8(part.field);
    if (&part == &*street) options += " --column " + ForShell(field + "=NUMBERS");
    for (const String& column : part.columns) {
      options += " --column " + ForShell(field + "=" + ToUtf8(column));
    }
  }
  return "Hardly any street has a house number, so its middle is found. If another column has the "
         "numbers, name it, too:\n " +
         options;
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
