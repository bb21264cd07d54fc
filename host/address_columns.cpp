#include "address_columns.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "made_columns.h"
#include "spellings.h"

namespace Host {

namespace {

bool IsOneOf(const String& text, const StringArray& list) {
  return std::ranges::count(list, text) > 0;
}

bool HasDigit(const StringArray& texts) { return std::ranges::any_of(texts[0], IsDigit); }
// Of another kind, such as "anna@example.org" or "10.0.0.1".
bool IsOtherAddress(const StringArray& texts) {
  return texts[0].find(u' ') == String::npos && texts[0].find_first_of(u"@.:/") != String::npos;
}
bool IsWordOfSecond(const StringArray& texts) {
  return FindNoCase(u' ' + texts[1] + u' ', u' ' + texts[0] + u' ') != String::npos;
}
// What stands behind the last word that is a type of street: as "12 Elm St" has, and "3 boxes" has not.
std::optional<std::u16string_view> BehindStreetType(const String& text) {
  std::optional<std::u16string_view> behind;
  for (size_t at = 0, end; at < text.size(); at = end + 1) {
    end = std::min(text.find_first_of(u" ,.", at), text.size());
    const bool is_all = end - at == text.size();  // "St" is no street
    if (is_all || !kStreetTypes.Knows(text.substr(at, end - at))) continue;
    behind = std::u16string_view(text).substr(end);
  }
  return behind;
}
bool HasStreetType(const StringArray& texts) { return BehindStreetType(texts[0]).has_value(); }
// As "12 Elm St" and "Elm St 12, Salem" have.
bool HasHouse(const StringArray& texts) {
  const auto behind = BehindStreetType(texts[0]);
  return (HasNumberAndStreet(texts[0]) && !IsNumberedStreet(texts[0])) ||
         (behind && behind->size() > 1 && (*behind)[0] == u' ' && IsDigit((*behind)[1]));
}
bool IsStreetType(const StringArray& texts) { return kStreetTypes.Knows(texts[0]); }
bool IsDirection(const StringArray& texts) { return kDirections.Knows(texts[0]); }
bool IsN(const StringArray& texts) { return CompareNoCase(texts[0], u"N") == 0; }  // or "no"
// Of a column "ST", which may have streets as well as states.
bool IsNoState(const StringArray& texts) {
  constexpr size_t kLongestCode = 3;
  return HasSharedLists() && texts[0].size() > kLongestCode && !kStateNames.Knows(texts[0]);
}
// As "12 Elm St" and "12 ELM STREET, Salem" are, and "Elm St".
bool IsSameAddress(const StringArray& texts) {
  const auto number = [](const String& text) { return text.substr(0, text.find(u' ')); };
  const auto contains = [&](int one, int other) {
    return FindNoCase(texts[one], texts[other]) != String::npos;
  };
  return number(texts[0]) == number(texts[1]) || contains(0, 1) || contains(1, 0);
}
// Not in the countries whose addresses the shipped styles know.
bool IsAbroad(const StringArray& texts) {
  const StringArray names = kCountryNames.WaysToWrite(texts[0]);
  return names.size() > 1 && !IsOneOf(u"US", names) && !IsOneOf(u"CA", names);
}
bool TellsTown(const String& kind) { return kind != kStreet && kind != kState && kind != kCountry; }

bool IsStreet(const NameReading& column) { return column.Is(kStreet); }
bool IsLine(const NameReading& column) { return column.Is(kLines[0]) || column.Is(kLines[1]); }
}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<InputColumn>& columns,
                               const std::vector<std::string>& chosen, const std::string& command)
    : path_(path), command_(command), table_(table), sample_(table) {
  KnownNames known;
  ReadFields(locator, &known);
  AddSharedNames(&known);
  for (const InputColumn& each : columns) {
    Column column{ReadName(known, each.name), each.column, Folded(WordsIn(each.name))};
    // Another column may have what the name of an empty one says.
    if (!column.kinds.empty() && sample_.IsEmpty(each.column)) continue;
    if (column.Is(kState) && column.name.ends_with(u"ST") && Holds(column, IsNoState)) {
      column.kinds = {kStreet};
    }
    if (IsMisnamed(column)) column.kinds.clear();
    columns_.push_back(column);
  }
  FindStreets();
  const Part* const street = PartOf(kStreet);
  const bool asks_street = street && IsAsked(*street);
  for (const String& kind :
       asks_street ? StringArray{kStreet, kCity, kZip} : StringArray{kCity, kZip, kStreet}) {
    head_ = kind;
    if (std::ranges::any_of(columns_, [this](const Column& each) { return IsHead(each); })) break;
  }
  Choose(columns, chosen);
  if (!is_line_) {
    FindAddress();
    FillParts();
    // The middle of a town is no answer for a house: whoever wants it says so with --column.
    const bool needs_street = chosen.empty() && street && KnowsStreets(ComPtr<ILocator>(locator));
    const auto is_filled = [&](const Part& part) {
      return !part.pieces.empty() && (part.kind == kStreet || !needs_street);
    };
    if (std::ranges::none_of(parts_, is_filled)) {
      throw Trouble("No column of " + path_ + " seems to hold addresses: it has " +
                        ListColumns(table_.Get()) + ". Name the one that does",
                    command_ + " --column NAME");
    }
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
    const String kind = PlainName(name);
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

// ---- Which columns belong together -------------------------------------------------------------

bool AddressColumns::Holds(const Column& column, const TableSample::Condition& condition,
                           double share) const {
  return sample_.HoldsMostly({column.column}, condition, share);
}

// Whether a column holds something else than its name says.
bool AddressColumns::IsMisnamed(const Column& column) const {
  if (IsStreet(column)) return Holds(column, IsOtherAddress);
  const bool has_numbers = column.Is(kNumber) || column.Is(kCounter);
  return column.Is(kAnyName) || (has_numbers && !Holds(column, HasDigit)) ||
         (!IsLine(column) && Holds(column, HasStreetType) && Holds(column, HasHouse));
}

// A street is one by its name, or by what it and the columns beside it hold. "Address 2" is one where it has a town of
// its own or is the only one.
void AddressColumns::FindStreets() {
  for (const bool are_lines : {false, true}) {
    for (Column& column : columns_) {
      if (are_lines ? !IsLine(column) : !column.kinds.empty()) continue;
      const NameReading named = column;
      const bool is_needed = !are_lines || std::ranges::none_of(columns_, IsStreet);
      // Its town and house numbers are looked for as those of a street.
      static_cast<NameReading&>(column) = {{kStreet}, named.owner};
      if ((is_needed || HasOwn(column, kCity)) && LooksLikeStreet(column)) continue;
      static_cast<NameReading&>(column) = named;
    }
  }
  std::vector<Column*> streets;
  for (Column& column : columns_) {
    if (IsStreet(column)) streets.push_back(&column);
  }
  std::ranges::stable_sort(streets, {}, [this](const Column* street) {
    return std::tuple(!HasHouses(*street), !street->owner.empty(), street->rank);
  });
  for (Column* street : streets) {
    // "Nearest Street" is none beside "Street", but "Owner Address" may be meant as well as "Address".
    const bool is_lesser = street != streets[0] && streets[0]->owner.empty() && !HasHouses(*street);
    if (is_lesser) street->kinds.clear();
    if (IsStreet(*street)) TakeForStreet(street);
  }
}

bool AddressColumns::LooksLikeStreet(const Column& column) const {
  if (Holds(column, HasStreetType)) return HasHouses(column);
  auto words = WordsOf(column);
  const bool is_only = std::ranges::count_if(columns_, IsStreet) == 1;
  return (is_only && !words[kNumber].empty() && !words[kType].empty()) ||
         (Holds(column, HasHouse) && sample_.HoldsManyNames(column.column));
}

bool AddressColumns::HasHouses(const Column& street) const {
  return Holds(street, HasHouse) || !WordsOf(street)[kNumber].empty();
}

// The columns with the number, type and directions of a street, by their names. Types and directions beside it are also
// known by what they are.
std::map<String, String> AddressColumns::WordsOf(const Column& street) const {
  constexpr double kNearlyAll = 0.9;
  std::map<String, String> words;
  if (sample_.HoldsNumbersAndStreets(street.column)) return words;
  for (const String& kind : kOfStreet) words[kind] = ColumnOf(kind, street);
  if (words[kNumber].empty()) words[kNumber] = ColumnOf(kCounter, street);
  const auto kind_of = [&](const Column& beside, bool is_behind) {
    const auto holds = [&](auto condition) { return Holds(beside, condition, kNearlyAll); };
    const bool is_unknown = beside.kinds.empty();
    if (beside.Is(kCounter) && beside.owner.empty()) return kNumber;
    if (is_unknown && holds(IsStreetType)) return kType;
    if (beside.Is(kDirection) || (is_unknown && holds(IsDirection) && !holds(IsN))) {
      return String(is_behind ? u"suffix_dir" : u"prefix_dir");
    }
    return is_unknown ? kOther : beside.kinds[0];
  };
  const auto at = std::ranges::find(columns_, street.column, &Column::column) - columns_.begin();
  for (const int step : {-1, 1}) {
    for (size_t i = at + step; i < columns_.size() && !IsStreet(columns_[i]); i += step) {
      const String kind = kind_of(columns_[i], step > 0);
      if (!IsOneOf(kind, kOfStreet)) break;
      if (words[kind].empty() && !columns_[i].Is(kind)) words[kind] = columns_[i].column;
    }
  }
  return words;
}

// Whether they have common words in their names: what one has besides its part of an address begins or ends the other.
bool AddressColumns::AreAlike(const Column& one, const Column& other) {
  const auto has_owner_of = [](const Column& named, const Column& owned) {
    if (owned.owner.empty()) return false;
    if (named.name.starts_with(owned.owner)) return true;
    // "Town" is not that of "Own Address".
    if (named.IsPlain() && !IsDigit(owned.owner[0])) return false;
    const String bare = named.name.substr(0, named.name.find_last_not_of(u"0123456789") + 1);
    return named.name.ends_with(owned.owner) ||
           bare.ends_with(owned.owner);  // "ADDRGL1" and "CITYGL"
  };
  return has_owner_of(one, other) || has_owner_of(other, one);
}

bool AddressColumns::HasOwn(const Column& head, const String& kind) const {
  return std::ranges::any_of(
      columns_, [&](const Column& column) { return column.Is(kind) && AreAlike(head, column); });
}

// The head of the address that a column belongs to; null without one.
const AddressColumns::Column* AddressColumns::HeadOf(const Column& column) const {
  if (IsHead(column)) return &column;
  const bool is_counter = column.Is(kCounter), is_number = column.Is(kNumber) || is_counter,
             is_place = IsPlace(column.kinds[0]);
  const auto order = [](const Column& head) { return std::pair(!head.owner.empty(), head.rank); };
  const Column* found = nullptr;
  for (const Column& head : columns_) {
    if (!IsHead(head) || (is_number && sample_.HoldsNumbersAndStreets(head.column))) continue;
    if (AreAlike(head, column)) return &head;
    if (!column.owner.empty() || is_counter || HasOwn(head, column.kinds[0])) continue;
    // A town is that of the street in front of it, or else of the next one; a number is that of the plainest street.
    if (!found || (is_place ? &head < &column : order(head) < order(*found))) found = &head;
  }
  return found;
}

String AddressColumns::ColumnOf(const String& kind, const Column& head) const {
  const Column* found = nullptr;
  const auto order = [](const Column& column) {
    return std::tuple(column.kinds.size(), column.owner.empty(), column.rank);
  };
  for (const Column& column : columns_) {
    if (!IsOneOf(kind, column.kinds)) continue;
    const Column* const own = HeadOf(column);
    const bool belongs = own ? own->column == head.column : head.column.empty();
    if (belongs && (!found || order(column) < order(*found))) found = &column;
  }
  return found ? found->column : String();
}

// ---- Which ones to take ------------------------------------------------------------------------

void AddressColumns::Choose(const std::vector<InputColumn>& columns,
                            const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    const bool is_exact = sign != text.npos && FindField(table_.Get(), ToWide(text).c_str()) < 0;
    const String field = ToWide(is_exact ? text.substr(0, sign) : ""),
                 named = ToWide(is_exact ? text.substr(sign + 1) : text);
    if (FindField(table_.Get(), named.c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + ToUtf8(named) + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    const auto own = std::ranges::find(columns, named, &InputColumn::name);
    const String name = own == columns.end() ? named : own->column;
    auto column = std::ranges::find(columns_, name, &Column::column);
    if (column == columns_.end())
      column = columns_.insert(column, {{}, name, Folded(WordsIn(name))});
    if (is_exact) {
      TakeFor(field, &*column);
      continue;
    }
    if (column->kinds.empty() || IsLine(*column)) TakeForStreet(&*column);
    const Column* const head = HeadOf(*column);
    if (!head) AskForStreetOf(*column);
    if (!address_.column.empty() && address_.column != head->column) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(parts_[0].field) + "=" + text) + "; there are " +
                    Joined(inputs_));
    }
    address_ = *head;
  }
}

// Then other columns with the same addresses are none.
void AddressColumns::TakeForStreet(Column* column) {
  constexpr double kNearlyAll = 0.95;  // many owners live in their houses
  column->kinds = {head_ = kStreet};
  for (Column& other : columns_) {
    if (&other != column && IsStreet(other) &&
        sample_.HoldsMostly({column->column, other.column}, IsSameAddress, kNearlyAll)) {
      other.kinds.clear();
    }
  }
}

// As the user says.
void AddressColumns::TakeFor(const String& field, Column* column) {
  auto part = std::ranges::find_if(
      parts_, [&](const Part& each) { return CompareNoCase(each.field, field) == 0; });
  if (CompareNoCase(whole_, field) == 0) {
    is_line_ = true;
    part = parts_.begin();
  } else if (part == parts_.end()) {
    throw Trouble("This locator has no field \"" + ToUtf8(field) + "\"; it has " + Joined(inputs_));
  }
  const bool is_first = part->pieces.empty();
  part->pieces.push_back({column->column});
  for (Part& each : parts_) each.is_exact |= each.field == part->field;
  column->kinds = {part->kind};  // and nothing else: "X-St" may be a street, and no state
  if (part->kind != kStreet) {
    const Column* const head = HeadOf(*column);
    if (address_.column.empty() && head && AreAlike(*head, *column)) address_ = *head;
  } else if (is_first) {
    TakeForStreet(column);
    address_ = *column;
  } else {
    column->kinds.clear();  // the first one is the head
  }
}

// By what the user has named, else the only one.
void AddressColumns::FindAddress() {
  if (!address_.column.empty()) return;
  std::vector<Column> heads;
  for (const Column& column : columns_) {
    // "City" and "Municipality" are of one address.
    const bool is_new =
        IsStreet(column) || std::ranges::count(heads, column.owner, &Column::owner) == 0;
    if (IsHead(column) && is_new) heads.push_back(column);
  }
  if (heads.empty()) return;
  if (heads.size() > 1) {
    std::string choice;
    for (const Column& head : heads) Append(&choice, ForShell(ToUtf8(head.column)), " or ");
    throw Trouble("Several columns of " + path_ + " may be the field " +
                      ToUtf8(PartOf(heads[0].kinds[0])->field) +
                      ". End this command with the one that is meant, " + choice,
                  command_ + " --column");
  }
  address_ = heads[0];
  // A second town, or house numbers that are not those of the address, are of one whose street is not known.
  for (const Column& column : columns_) {
    const bool is_second =
        column.Is(kNumber)
            ? !sample_.HoldsMostly({column.column, address_.column}, IsWordOfSecond)
            : (column.Is(kCity) || column.Is(kZip)) && HasOwn(address_, column.kinds[0]);
    if (is_second && !HeadOf(column) && (column.owner.empty() || !address_.owner.empty())) {
      AskForStreetOf(column);
    }
  }
}

void AddressColumns::AskForStreetOf(const Column& column) const {
  throw Trouble(Excerpt(ToUtf8(column.column)) + " in " + path_ +
                    " seems to belong to an address whose street is not known. End this command "
                    "with the column of the street that is meant",
                command_ + " --column");
}

void AddressColumns::FillParts() {
  for (Part& part : parts_) {
    if (part.kind == kStreet) {
      FillStreet(&part.pieces);
    } else if (const String column = ColumnOf(part.kind, address_);
               !part.is_exact && !column.empty()) {
      part.pieces = {{column}};
    }
  }
  for (const Column& column : columns_) {
    const auto has_it = [&](const Part& part) {
      return std::ranges::count(part.pieces, column.column, &Piece::column) > 0;
    };
    // Nobody knows which word of "City State Zip" belongs to which field.
    is_line_ |= column.kinds.size() > 1 && std::ranges::count_if(parts_, has_it) > 1;
  }
}

void AddressColumns::FillStreet(std::vector<Piece>* pieces) {
  if (pieces->size() > 1) {  // all that the user has named
    const Column first = {{}, (*pieces)[0].column, {}};
    (*pieces)[0].is_number = Holds(first, HasDigit) && !Holds(first, HasHouse);
    for (Piece& piece : *pieces) piece.before = (*pieces)[0].is_number ? u" " : u", ";
    return;
  }
  if (!IsStreet(address_)) return;
  pieces->clear();
  auto words = WordsOf(address_);
  words[kStreet] = address_.column;
  for (const String& kind : kOfStreet) {
    const String& column = words[kind];
    // "St" may stand beside "Elm St".
    const bool is_said = column != address_.column && !column.empty() &&
                         sample_.HoldsMostly({column, address_.column}, IsWordOfSecond);
    if (!column.empty() && !is_said) pieces->push_back({column, u" ", false, kind == kNumber});
  }
  for (const String& kind : kLines) {
    const String column = ColumnOf(kind, address_);
    if (!column.empty()) pieces->push_back({column, u", ", true});
  }
}

// ---- The fields of requests --------------------------------------------------------------------

// Without a field for the town, all goes into one line: else a town that the locator does not know would be any.
void AddressColumns::FillFields() {
  is_line_ |= std::ranges::none_of(parts_, [&](const Part& part) {
    return TellsTown(part.kind) && IsAsked(part) && !part.pieces.empty();
  });
  is_line_ &= !whole_.empty();
  for (const String& name : inputs_) {
    Field& field = fields_.emplace_back(Field{name});
    for (const Part& part : parts_) {
      if (name != (is_line_ ? whole_ : part.field)) continue;
      for (const Piece& piece : part.pieces) {
        if (std::ranges::count(field.pieces, piece.column, &Piece::column) > 0) continue;
        field.pieces.push_back(piece);
        if (&piece == &part.pieces[0]) field.pieces.back().before = u", ";
        field.pieces.back().is_spare &= !is_line_;
      }
    }
    if (field.pieces.empty()) continue;
    const bool is_joined = field.pieces.size() > 1;
    field.column = is_joined ? name : field.pieces[0].column;
    while (is_joined && FindField(table_.Get(), field.column.c_str()) >= 0) field.column += u'_';
  }
  std::erase_if(parts_, [this](const Part& part) { return !is_line_ && !IsAsked(part); });
}

String AddressColumns::List() const {
  String list;
  for (const Field& field : fields_) {
    list += (&field == &fields_[0] ? u"" : u",") + ListedName(field.column);
  }
  return list;
}

ITable* AddressColumns::Table() {
  std::vector<MadeColumn> joined;
  for (const auto& [name, pieces, column] : fields_) {
    if (pieces.size() < 2) continue;
    const StringArray columns = NamesOf(pieces);
    joined.push_back({column, columns, [=, this](const StringArray& texts) {
                        if (pieces[0].is_number) spoilt_.Add(columns, {texts[0]}, IsSpoiltNumber);
                        String text;
                        for (size_t i = 0; i < pieces.size(); ++i) {
                          const bool is_spoilt = pieces[i].is_number && IsSpoiltNumber(texts[i]);
                          if (pieces[i].is_spare && HasNumberAndStreet(text)) break;
                          if (texts[i].empty() || is_spoilt) continue;
                          Append(&text, texts[i], pieces[i].before);
                        }
                        return text;
                      }});
  }
  joined_ = joined.empty() ? table_ : WithMadeColumns(table_, std::move(joined));
  return joined_.Get();
}

// ---- For the user ------------------------------------------------------------------------------

AddressColumns::Part* AddressColumns::PartOf(const String& kind) {
  const auto part = std::ranges::find(parts_, kind, &Part::kind);
  return part == parts_.end() ? nullptr : &*part;
}

StringArray AddressColumns::NamesOf(const std::vector<Piece>& pieces) {
  StringArray columns;
  for (const Piece& piece : pieces) columns.push_back(piece.column);
  return columns;
}

StringArray AddressColumns::Columns(bool of_places) const {
  StringArray columns;
  for (const Part& part : parts_) {
    if (TellsTown(part.kind) != of_places) continue;
    std::ranges::copy(NamesOf(part.pieces), std::back_inserter(columns));
  }
  return columns;
}

String AddressColumns::OtherTown() const {
  const auto other = std::ranges::find(columns_, StringArray{kCity}, &Column::kinds);
  return other == columns_.end() ? String() : other->column;
}

std::vector<Remark> AddressColumns::Tell() const {
  std::string taken;
  StringArray missing;
  for (const Field& field : fields_) {
    if (!field.pieces.empty()) {
      const StringArray columns = NamesOf(field.pieces);
      Append(&taken, ToUtf8(field.name) + " from " + Joined(columns, " and "), ", ");
    } else if (!is_line_ && field.name != whole_) {
      missing.push_back(field.name);
    }
  }
  std::vector<Remark> told = {{taken}};
  if (!missing.empty()) told.push_back({"  without a column: " + Joined(missing)});
  const String country = ColumnOf(kCountry, address_);
  if (std::ranges::count(parts_, kCountry, &Part::kind) == 0 && !country.empty() &&
      sample_.HoldsMostly({country}, IsAbroad, 0)) {
    told.push_back({"  not read: " + Excerpt(ToUtf8(country)) +
                    ". Addresses of other countries may be found in this one, unless \"combine\" "
                    "adds a locator of places"});
  }
  const auto is_known = [this](const Part& part) { return TellsTown(part.kind) && IsAsked(part); };
  if (!Columns(true).empty() && std::ranges::none_of(parts_, is_known)) {
    told.push_back(
        {"This locator does not know towns, and finds no address that names one: \"create\" shows "
         "how to tell it its town"});
  }
  const auto street = std::ranges::find(parts_, kStreet, &Part::kind);
  if (street == parts_.end() || street->pieces.empty() || !IsAsked(*street)) return told;
  const auto option = [&](const std::string& column) {
    return "--column " + ForShell(ToUtf8(street->field) + '=' + column);
  };
  std::string command;
  bool has_numbers = false;
  for (const Piece& piece : street->pieces) {
    has_numbers |= !sample_.HoldsMostly({piece.column}, std::not_fn(HasDigit));
    command += ' ' + option(ToUtf8(piece.column));
  }
  if (!has_numbers) {
    told.push_back(
        {"Hardly any row has a house number, so streets and places are found, but no "
         "houses. If another column has the numbers, name it, too",
         option("NUMBERS") + command});
  }
  return told;
}

}  // namespace Host
