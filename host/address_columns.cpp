#include "address_columns.h"

#include <algorithm>
#include <utility>

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "spellings.h"

namespace Host {

namespace {

bool IsOneOf(const String& text, const StringArray& list) {
  return std::ranges::count(list, text) > 0;
}

bool HasDigit(const StringArray& texts) { return std::ranges::any_of(texts[0], IsDigit); }
bool IsWholeNumber(const StringArray& texts) {
  constexpr size_t kMostDigits = 4;  // of most house numbers; postal codes have five
  return texts[0].size() <= kMostDigits && std::ranges::all_of(texts[0], IsDigit);
}
bool HasNoDigit(const StringArray& texts) { return !HasDigit(texts); }
// Of another kind, such as "anna@example.org" or "10.0.0.1".
bool IsOtherAddress(const StringArray& texts) {
  return texts[0].find(u' ') == String::npos && texts[0].find_first_of(u"@.:/") != String::npos;
}
bool IsWordOfSecond(const StringArray& texts) {
  return FindNoCase(u' ' + texts[1] + u' ', u' ' + texts[0] + u' ') != String::npos;
}
// As "12 Elm St" has, and "3 boxes" has not.
bool HasStreetType(const StringArray& texts) {
  std::u16string_view rest = texts[0];
  while (!rest.empty()) {
    const size_t end = std::min(rest.find_first_of(u" ,."), rest.size());
    if (end > 0 && StreetTypes().Knows(String(rest.substr(0, end)))) return true;
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return false;
}
// As "12 Elm St" and "12 ELM STREET, Salem" are, and "Elm St".
bool IsSameAddress(const StringArray& texts) {
  const auto number = [](const String& text) { return text.substr(0, text.find(u' ')); };
  const auto contains = [&](int one, int other) {
    return FindNoCase(texts[one], texts[other]) != String::npos;
  };
  return number(texts[0]) == number(texts[1]) || contains(0, 1) || contains(1, 0);
}
bool TellsTown(const String& kind) { return kind != kStreet && kind != kState && kind != kCountry; }

}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<InputColumn>& columns,
                               const std::vector<std::string>& chosen, const std::string& command)
    : path_(path), command_(command), table_(table), sample_(table) {
  KnownNames known;
  ReadFields(locator, &known);
  AddSharedNames(&known);
  StringArray named;
  for (const InputColumn& column : columns) {
    const String name = WithGroupInFront(column.name);
    NameReading reading = ReadName(known, name);
    if (!reading.kinds.empty()) named.push_back(column.column);
    columns_.push_back({std::move(reading), column.column, Folded(name)});
  }
  // Another column may have what the name of an empty one says.
  const StringArray empty = sample_.Empty(named);
  std::erase_if(columns_, [&](const Column& column) { return IsOneOf(column.column, empty); });
  for (Column& column : columns_) {
    const bool is_street = IsOneOf(kStreet, column.kinds);
    if (is_street && sample_.HoldsMostly({column.column}, IsOtherAddress)) column.kinds.clear();
  }
  FindAddresses();
  Choose(columns, chosen);
  if (!is_line_) {
    Part* const street = PartOf(kStreet);
    if (street && !street->is_chosen) FindNumbers();
    FindFront();
    FindNeighbours(known);
    if (street) FindStreet(street);
    FindPlaces();
    // The middle of a town is no answer for a house: whoever wants it says so with --column.
    const bool needs_street = chosen.empty() && street && KnowsStreets(ComPtr<ILocator>(locator));
    if (needs_street ? street->pieces.empty() : Columns().empty()) RefuseAll();
  }
  FillFields();
}

// ---- What the names of columns say -------------------------------------------------------------

void AddressColumns::ReadFields(ILocator* locator, KnownNames* names) {
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("This locator finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t) {
    const String kind = NamesLike(name)[0];
    Variant known;
    inputs->GetDefaultInputFieldNames(name.c_str(), known.Out());
    names->Add(kind, TextsOf(known));
    names->Add(kind, {name, kind});
    inputs_.push_back(name);
    parts_.push_back({name, kind});
  });
  // A zone is whatever tells the place: what has no field of its own goes there.
  const auto zone = std::ranges::find_if(
      inputs_, [](const String& name) { return CompareNoCase(name, u"Zone") == 0; });
  for (const String& kind : {kCity, kState}) {
    if (zone != inputs_.end() && !PartOf(kind)) parts_.push_back({*zone, kind});
  }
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
      if (!PartOf(kind)) parts_.push_back({kind, kind});
    }
    names->Add(kStreet, {u"Address"});
    names->Add(kStreet, TextsOf(known));
  }
  if (parts_.empty()) throw Trouble("This locator takes no address");
  const StringArray order = {kStreet, kCity, kState, kZip};
  std::ranges::stable_sort(parts_, {},
                           [&](const Part& part) { return std::ranges::find(order, part.kind); });
  SetErrorInfo(nullptr);
}

// ---- What columns hold -------------------------------------------------------------------------

// An address is one by whatever name, unless another column has the same. The street of one is none.
void AddressColumns::FindAddresses() {
  const auto is_street = [](const Column& column) { return column.kinds == StringArray{kStreet}; };
  const bool has_named = std::ranges::any_of(columns_, is_street);
  // Then numbers beside another one are not those of its houses.
  const bool has_whole = std::ranges::any_of(columns_, [&](const Column& column) {
    return is_street(column) && sample_.HoldsNumbersAndStreets(column.column);
  });
  const auto is_address = [&](const Column& column) {
    const bool has_numbers = sample_.HoldsNumbersAndStreets(column.column);
    if (!has_named) return has_numbers;
    return HasSharedLists() && sample_.HoldsMostly({column.column}, HasStreetType) &&
           (has_numbers || (has_whole && NumbersBeside(column)));
  };
  for (Column& column : columns_) {
    if (!column.kinds.empty() || !is_address(column) || IsTold(column)) continue;
    column.kinds = {kStreet};
    column.front = column.name;  // whose it is nobody knows
  }
  for (Column& column : columns_) {
    if (is_street(column) && !HasHouses(column) && IsTold(column)) column.kinds.clear();
  }
  if (std::ranges::any_of(columns_, is_street)) return;
  for (Column& column : columns_) {
    const bool is_line = !column.kinds.empty() && IsOneOf(column.kinds[0], kLines);
    if (is_line && is_address(column)) column.kinds = {kStreet};
  }
}

bool AddressColumns::IsTold(const Column& column) const {
  return std::ranges::any_of(columns_, [&](const Column& other) {
    constexpr double kNearlyAll = 0.95;  // many owners live in their houses
    return other.column != column.column && other.kinds == StringArray{kStreet} &&
           HasHouses(other) &&
           sample_.HoldsMostly({column.column, other.column}, IsSameAddress, kNearlyAll);
  });
}

bool AddressColumns::HasHouses(const Column& street) const {
  const auto has_its_numbers = [&](const Column& column) {
    return column.kinds == StringArray{kNumber} && street.name.starts_with(column.front) &&
           sample_.HoldsMostly({column.column}, HasDigit);
  };
  return sample_.HoldsNumbersAndStreets(street.column) ||
         std::ranges::any_of(columns_, has_its_numbers);
}

// Whole numbers beside a street without any are those of its houses.
AddressColumns::Column* AddressColumns::NumbersBeside(const Column& street) {
  const size_t at = &street - columns_.data();
  Column* numbers = nullptr;
  for (const size_t beside : {at - 1, at + 1}) {
    Column* const column = beside < columns_.size() ? &columns_[beside] : nullptr;
    if (!column || !column->kinds.empty()) continue;
    if (!sample_.HoldsMostly({column->column}, IsWholeNumber)) continue;
    if (numbers) return nullptr;  // which of both, nobody knows
    numbers = column;
  }
  return numbers;
}

void AddressColumns::FindNumbers() {
  if (!NumbersOf(kCounter).empty()) return;
  for (const Column& street : columns_) {
    if (street.kinds != StringArray{kStreet} || HasHouses(street)) continue;
    Column* const numbers = NumbersBeside(street);
    if (!numbers) continue;
    numbers->kinds = {kNumber};
    numbers->front = street.front;
    numbers_beside_.push_back(numbers->column);
  }
}

// ---- Which ones to take ------------------------------------------------------------------------

void AddressColumns::Choose(const std::vector<InputColumn>& columns,
                            const std::vector<std::string>& chosen) {
  bool has_bare = false;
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
        is_line_ = true;
      } else if (named == parts_.end()) {
        throw Trouble("This locator has no field \"" + ToUtf8(field) + "\"; it has " +
                      Joined(inputs_));
      } else {
        part = &*named;
      }
    } else if (std::exchange(has_bare, true)) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(parts_[0].field) + "=" + text) + "; there are " +
                    Joined(inputs_));
    }
    if (FindField(table_.Get(), ToWide(column).c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + column + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    const auto own = std::ranges::find(columns, ToWide(column), &InputColumn::name);
    part->pieces.push_back({own == columns.end() ? ToWide(column) : own->column});
    // Then it is nothing else: "X-St" may be a street, and no state.
    for (Column& each : columns_) {
      const bool is_it = each.column == part->pieces.back().column;
      if (is_it && !IsOneOf(part->kind, each.kinds)) each.kinds.clear();
    }
    for (Part& each : parts_) each.is_chosen |= each.field == part->field;
  }
}

// By a chosen column, else by the only one that has an address.
void AddressColumns::FindFront() {
  const StringArray chosen = Columns();
  for (const Column& column : columns_) {
    if (!column.kinds.empty() && IsOneOf(column.column, chosen)) front_ = column.name;
  }
  for (const String& kind : {kStreet, kCity, kZip}) {
    if (const Part* part = PartOf(kind); !front_.empty() || (part && part->is_chosen)) continue;
    std::vector<Column> found;  // one of each front
    for (const Column& column : columns_) {
      const bool is_new = std::ranges::count(found, column.front, &Column::front) == 0;
      if (is_new && column.kinds == StringArray{kind}) found.push_back(column);
    }
    // "Nearest Street" is none beside "Street", but "Owner Address" may be meant as well as "Address".
    const auto is_lesser = [this](const Column& column) {
      return !column.front.empty() && !column.IsUnnamed() &&
             (!sample_.HoldsNumbersAndStreets(column.column) || IsTold(column));
    };
    if (std::ranges::count(found, String(), &Column::front) > 0) std::erase_if(found, is_lesser);
    if (found.size() > 1) RefuseBoth(found);
    if (!found.empty()) front_ = found[0].name;
  }
}

// "CITYGL" belongs to "ADDRGL1", and "MAILCITY" to "MAILADDR", before any town without an owner.
void AddressColumns::FindNeighbours(const KnownNames& known) {
  constexpr size_t kLeast = 3;  // letters: "St" begins many words
  const String street = front_.substr(0, front_.find_last_not_of(u"0123456789") + 1);
  for (Column& column : columns_) {
    for (size_t at = 1; column.kinds.empty() && at < column.name.size(); ++at) {
      const String begin = column.name.substr(0, at), end = column.name.substr(at);
      const String rest = street.starts_with(begin) ? end
                          : street.ends_with(end)   ? begin
                                                    : String();
      const auto part = rest.size() < kLeast ? std::nullopt : known.Find(rest);
      if (!part || part->is_cut || part->meaning == kStreet || !PartOf(part->meaning)) continue;
      column.kinds = {part->meaning};
      column.front = front_;
    }
  }
}

String AddressColumns::ColumnOf(const String& kind) const {
  std::vector<Column> found;
  for (const Column& column : columns_) {
    if (column.kinds == StringArray{kind} && Belongs(column)) found.push_back(column);
  }
  if (found.empty()) return {};
  const auto order = [](const Column& column) {
    return std::pair(-static_cast<int>(column.front.size()), column.rank);
  };
  std::ranges::stable_sort(found, {}, order);
  if (found.size() > 1 && order(found[0]) == order(found[1])) RefuseBoth({found[0], found[1]});
  return found[0].column;
}

void AddressColumns::RefuseBoth(const std::vector<Column>& candidates) const {
  StringArray columns;
  for (const Column& column : candidates) columns.push_back(column.column);
  const auto part = std::ranges::find(parts_, candidates[0].kinds[0], &Part::kind);
  const String field = part == parts_.end() ? kStreet : part->field;
  std::string choice;
  const auto choose = [&](const String& column) {
    choice += " --column " + ForShell(ToUtf8(field + u'=' + column));
  };
  for (const Column& column : columns_) {
    const bool is_beside = IsOneOf(column.column, numbers_beside_);
    if (is_beside && column.front == candidates[0].front) choose(column.column);
  }
  choose(columns[0]);
  throw Trouble("Of the columns of " + path_ + " both " + Joined(columns, " and ") +
                    " may be the field " + ToUtf8(field) + ": choose one",
                command_ + choice);
}

void AddressColumns::RefuseAll() const {
  throw Trouble("No column of " + path_ + " seems to hold addresses: it has " +
                    ListColumns(table_.Get()) +
                    ". Name the one that does, and in the same way what else is not found of " +
                    Joined(inputs_),
                command_ + " --column " + ForShell(ToUtf8(parts_[0].field) + "=NAME"));
}

void AddressColumns::FindStreet(Part* street) {
  std::vector<AddressFields::Piece>& pieces = street->pieces;
  const auto has_all = [&](const String& column) { return sample_.HoldsNumbersAndStreets(column); };
  if (pieces.size() > 1) {  // all that the user has named
    const String& first = pieces[0].column;
    pieces[0].is_number = sample_.HoldsMostly({first}, HasDigit) && !has_all(first);
    for (AddressFields::Piece& piece : pieces) piece.before = pieces[0].is_number ? u" " : u", ";
    return;
  }
  String name = pieces.empty() ? ColumnOf(kStreet) : pieces[0].column, number = NumbersOf(kNumber);
  if (name.empty() && !number.empty()) name = ColumnOf(kCustomer);
  if (name.empty()) return;
  if (number.empty() && !has_all(name)) number = NumbersOf(kCounter);
  pieces.clear();
  for (const String& kind : kOfStreet) {
    const String column = kind == kStreet ? name : kind == kNumber ? number : ColumnOf(kind);
    // "St" may stand beside "Elm St".
    const bool is_said =
        column != name && !column.empty() && sample_.HoldsMostly({column, name}, IsWordOfSecond);
    if (!column.empty() && !is_said) pieces.push_back({column, u" ", false, kind == kNumber});
  }
  for (const String& kind : kLines) {
    const String column = ColumnOf(kind);
    if (!column.empty()) pieces.push_back({column, u", ", true});
  }
}

String AddressColumns::NumbersOf(const String& kind) const {
  const String column = ColumnOf(kind);
  return !column.empty() && sample_.HoldsMostly({column}, HasDigit) ? column : String();
}

void AddressColumns::FindPlaces() {
  for (Part& part : parts_) {
    if (part.is_chosen || part.kind == kStreet) continue;
    if (const String column = ColumnOf(part.kind); !column.empty()) part.pieces = {{column}};
  }
  for (const Column& column : columns_) {
    if (column.kinds.size() < 2 || !Belongs(column)) continue;
    int fields = 0;
    for (Part& part : parts_) {
      if (!part.pieces.empty() || !IsOneOf(part.kind, column.kinds)) continue;
      part.pieces = {{column.column}};
      ++fields;
    }
    is_line_ |= fields > 1;  // nobody knows which word belongs to which field
  }
}

// Without a field for the town, all goes into one line: else a town that the locator does not know would be any.
void AddressColumns::FillFields() {
  is_line_ |= std::ranges::none_of(parts_, [&](const Part& part) {
    return TellsTown(part.kind) && IsAsked(part) && !part.pieces.empty();
  });
  is_line_ &= !whole_.empty();
  for (Part& part : parts_) {
    if (!is_line_ && !IsAsked(part)) part.pieces.clear();
  }
  fields_ = AddressFields(table_, inputs_);
  for (const Part& part : parts_) {
    for (AddressFields::Piece piece : part.pieces) {
      if (piece.column == part.pieces[0].column) piece.before = u", ";
      piece.is_spare &= !is_line_;
      fields_.Add(is_line_ ? whole_ : part.field, piece);
    }
  }
}

// ---- For the user ------------------------------------------------------------------------------

AddressColumns::Part* AddressColumns::PartOf(const String& kind) {
  const auto part = std::ranges::find(parts_, kind, &Part::kind);
  return part == parts_.end() ? nullptr : &*part;
}

StringArray AddressColumns::Columns() const {
  StringArray columns;
  for (const Part& part : parts_) {
    for (const AddressFields::Piece& piece : part.pieces) columns.push_back(piece.column);
  }
  return columns;
}

StringArray AddressColumns::PlaceColumns() const {
  StringArray columns;
  for (const Part& part : parts_) {
    if (TellsTown(part.kind) && !part.pieces.empty()) columns.push_back(part.pieces[0].column);
  }
  return columns;
}

String AddressColumns::TownColumn() const {
  const auto part = std::ranges::find(parts_, kCity, &Part::kind);
  return part == parts_.end() || part->pieces.size() != 1 ? String() : part->pieces[0].column;
}

std::vector<std::string> AddressColumns::Sentences() const {
  std::string sentence;
  StringArray missing;
  for (const String& field : inputs_) {
    const StringArray columns = fields_.Columns(field);
    if (!columns.empty()) {
      sentence +=
          (sentence.empty() ? "" : ", ") + ToUtf8(field) + " from " + Joined(columns, " and ");
    } else if (!is_line_ && field != whole_) {
      missing.push_back(field);
    }
  }
  std::vector<std::string> sentences = {sentence};
  if (!missing.empty()) sentences.push_back("  without a column: " + Joined(missing));
  const auto country = std::ranges::find(columns_, StringArray{kCountry}, &Column::kinds);
  if (country != columns_.end() && std::ranges::count(parts_, kCountry, &Part::kind) == 0) {
    sentences.push_back("  not read: " + Excerpt(ToUtf8(country->column)) +
                        ". Addresses of other countries may be found in this one, unless "
                        "\"combine\" adds a locator of places");
  }
  return sentences;
}

Remark AddressColumns::Advice() const {
  const auto is_known = [this](const Part& part) { return TellsTown(part.kind) && IsAsked(part); };
  if (!PlaceColumns().empty() && std::ranges::none_of(parts_, is_known)) {
    return {
        "This locator does not know towns, and finds no address that names one: \"create\" shows "
        "how to tell it its town"};
  }
  const auto street = std::ranges::find(parts_, kStreet, &Part::kind);
  if (street == parts_.end() || street->pieces.empty()) return {};
  const std::string field = ToUtf8(street->field);
  const String& first = street->pieces[0].column;
  if (IsOneOf(first, numbers_beside_)) {
    return {Excerpt(ToUtf8(first)) +
                " stands beside the street, and is taken for its house numbers. If it is "
                "something else, name the street alone",
            "--column " + ForShell(field + "=" + ToUtf8(ColumnOf(kStreet)))};
  }
  if (!IsAsked(*street) || street->pieces.size() > 1) return {};
  if (!sample_.HoldsMostly({first}, HasNoDigit)) return {};
  return {
      "Hardly any row has a house number, so streets and places are found, but no houses. If "
      "another column has the numbers, name it, too",
      "--column " + ForShell(field + "=NUMBERS") + " --column " +
          ForShell(field + "=" + ToUtf8(first))};
}

}  // namespace Host
