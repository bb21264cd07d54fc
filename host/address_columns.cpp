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

const String kFlag = u"flag";  // beside a street, with "N" for north or for no

bool IsOneOf(const String& text, const StringArray& list) {
  return std::ranges::count(list, text) > 0;
}

bool HasDigit(const StringArray& texts) { return std::ranges::any_of(texts[0], IsDigit); }
bool IsWholeNumber(const StringArray& texts) {
  constexpr size_t kMostDigits = 4;  // of most house numbers; postal codes have five
  return texts[0].size() <= kMostDigits && std::ranges::all_of(texts[0], IsDigit);
}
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
bool IsDirectionAndNoFlag(const StringArray& texts) {
  return IsDirection(texts) && CompareNoCase(texts[0], u"N") != 0;
}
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
}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<InputColumn>& columns,
                               const std::vector<std::string>& chosen, const std::string& command)
    : path_(path), command_(command), table_(table), sample_(table) {
  KnownNames known;
  ReadFields(locator, &known);
  AddSharedNames(&known);
  for (const InputColumn& column : columns) {
    const NameReading reading = ReadName(known, column.name);
    // Another column may have what the name of an empty one says.
    if (!reading.kinds.empty() && sample_.IsEmpty(column.column)) continue;
    Column& read = columns_.emplace_back(reading, column.column, Folded(column.name));
    const auto holds = [&](auto condition) {
      return sample_.HoldsMostly({column.column}, condition);
    };
    if (read.Is(kState) && read.name.ends_with(u"ST") && holds(IsNoState)) read.kinds = {kStreet};
    const bool has_numbers = read.Is(kNumber) || read.Is(kCounter);
    if ((read.Is(kStreet) && holds(IsOtherAddress)) || (has_numbers && !holds(HasDigit))) {
      read.kinds.clear();
    }
  }
  FindStreets();
  Choose(columns, chosen);
  if (!is_line_) {
    Part* const street = PartOf(kStreet);
    FindAddress();
    if (street) FindStreet(street);
    FindPlaces();
    // The middle of a town is no answer for a house: whoever wants it says so with --column.
    const bool needs_street = chosen.empty() && street && KnowsStreets(ComPtr<ILocator>(locator));
    if (needs_street ? street->pieces.empty() : Columns().empty()) {
      throw Trouble("No column of " + path_ + " seems to hold addresses: it has " +
                        ListColumns(table_.Get()) + ". Name the one that does",
                    command_ + " --column NAME");
    }
  }
  ChooseFields();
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

// ---- What columns hold -------------------------------------------------------------------------

// An address is one by whatever name. Of several columns with the same one the best stays.
void AddressColumns::FindStreets() {
  const bool has_named = std::ranges::any_of(columns_, IsStreet);
  const auto is_street = [&](const Column& column) {
    const bool has_both = sample_.HoldsNumbersAndStreets(column.column);
    if (!has_named || (has_both && sample_.HoldsManyNames(column.column))) return has_both;
    return sample_.HoldsMostly({column.column}, HasStreetType) && HasHouses(column);
  };
  for (const bool are_lines : {false, true}) {  // "Address 2" may be the only one
    for (Column& column : columns_) {
      const bool may_be = are_lines ? !column.kinds.empty() && IsOneOf(column.kinds[0], kLines)
                                    : column.kinds.empty();
      if (!may_be || !is_street(column)) continue;
      column.kinds = {kStreet};
      column.rank = String::npos;
    }
    if (std::ranges::any_of(columns_, IsStreet)) break;
  }
  std::vector<Column*> streets;
  for (Column& column : columns_) {
    if (IsStreet(column)) streets.push_back(&column);
  }
  const auto order = [this](const Column* street) {
    return std::tuple(!HasHouses(*street), !street->owner.empty(), street->rank);
  };
  std::ranges::stable_sort(streets, {}, order);
  for (size_t i = 1; i < streets.size(); ++i) {
    const auto has_the_same = [&](const Column* better) {
      return IsStreet(*better) && HoldTheSame(streets[i]->column, better->column);
    };
    // "Nearest Street" is none beside "Street", but "Owner Address" may be meant as well as "Address".
    const bool is_lesser =
        streets[0]->owner.empty() && !HasHouses(*streets[i]) && !HasOwn(*streets[i], kCity);
    if (is_lesser || std::any_of(streets.begin(), streets.begin() + i, has_the_same)) {
      streets[i]->kinds.clear();
    }
  }
}

bool AddressColumns::HoldTheSame(const String& street, const String& other) const {
  constexpr double kNearlyAll = 0.95;  // many owners live in their houses
  return sample_.HoldsMostly({street, other}, IsSameAddress, kNearlyAll);
}

// By its name.
bool AddressColumns::HasOwn(const Column& street, const String& kind) const {
  return std::ranges::any_of(
      columns_, [&](const Column& column) { return column.Is(kind) && AreAlike(street, column); });
}

bool AddressColumns::HasHouses(const Column& street) const {
  return sample_.HoldsMostly({street.column}, HasHouse) || !WordsOf(street)[kNumber].empty();
}

// The columns with the number, type and directions of a street: by their names, else the next ones beside it by what they
// hold. A street with whole addresses has its numbers in itself.
std::map<String, String> AddressColumns::WordsOf(const Column& street, bool by_name) const {
  constexpr double kNearlyAll = 0.9;
  std::map<String, String> words;
  for (const String& kind : kOfStreet) words[kind] = ColumnOf(kind, street);
  const size_t at = std::ranges::find(columns_, street.column, &Column::column) - columns_.begin();
  if (at == columns_.size()) return words;
  if (sample_.HoldsNumbersAndStreets(street.column)) {
    words[kNumber].clear();
    return words;
  }
  StringArray numbers;
  for (const int step : {-1, 1}) {
    for (size_t i = at + step; i < columns_.size() && !columns_[i].Is(kStreet); i += step) {
      const Column& beside = columns_[i];
      const auto holds = [&](auto condition, double share) {
        return sample_.HoldsMostly({beside.column}, condition, share);
      };
      String kind;
      // "Customer No" may count anything.
      if (!beside.kinds.empty() && !beside.Is(kCounter)) {
        if (!IsOneOf(beside.kinds[0], kOfStreet)) break;
        continue;
      } else if (holds(IsStreetType, kNearlyAll)) {
        kind = u"suffix_type";
      } else if (holds(IsDirection, kNearlyAll)) {
        kind = !holds(IsDirectionAndNoFlag, 0) ? kFlag : step > 0 ? u"suffix_dir" : u"prefix_dir";
      } else {
        if (holds(IsWholeNumber, 0.5)) numbers.push_back(beside.column);
        break;
      }
      if (words[kind].empty()) words[kind] = beside.column;
    }
  }
  String& number = words[kNumber];
  if (number.empty()) number = ColumnOf(kCounter, street);
  const bool needs_number = number.empty() && !sample_.HoldsMostly({street.column}, HasHouse);
  if (needs_number && !by_name && numbers.size() == 1) number = numbers[0];
  return words;
}

// ---- Which ones to take ------------------------------------------------------------------------

// By common words in their names: what one has besides its part of an address begins or ends the other.
bool AddressColumns::AreAlike(const Column& one, const Column& other) {
  const auto has_owner_of = [](const Column& named, const Column& owned) {
    if (owned.owner.empty()) return false;
    if (named.name.starts_with(owned.owner)) return true;
    if (named.IsPlain()) return false;  // "Town" is not that of "Own Address"
    const String bare = named.name.substr(0, named.name.find_last_not_of(u"0123456789") + 1);
    return named.name.ends_with(owned.owner) ||
           bare.ends_with(owned.owner);  // "ADDRGL1" and "CITYGL"
  };
  return has_owner_of(one, other) || has_owner_of(other, one);
}

// What has no such words is of the address that has none either, or of all. A town is of the street that it stands
// behind, or else of the next one.
bool AddressColumns::BelongsTo(const Column& address, const Column& column) const {
  if (AreAlike(address, column)) return true;
  if (!column.owner.empty()) return false;
  if (!IsStreet(address) || !IsPlace(column.kinds[0])) {
    const auto is_better = [&](const Column& other) {
      return other.owner.empty() && other.kinds == address.kinds;
    };
    return address.owner.empty() || std::ranges::none_of(columns_, is_better);
  }
  const Column* street = nullptr;
  for (const Column& other : columns_) {
    if (street && &other > &column) break;
    if (IsStreet(other) && !HasOwn(other, column.kinds[0])) street = &other;
  }
  return !street || std::ranges::any_of(Columns(), [&](const String& own) {
    return own == street->column || HoldTheSame(own, street->column);
  });
}

// Whether a column tells of an address whose street is not known: a second town, or house numbers that are not those of
// the address.
bool AddressColumns::IsOfOther(const Column& street, const Column& column) const {
  if (AreAlike(street, column) || (street.owner.empty() && !column.owner.empty())) return false;
  if (column.Is(kNumber)) {
    return sample_.HoldsNumbersAndStreets(street.column) &&
           !sample_.HoldsMostly({column.column, street.column}, IsWordOfSecond);
  }
  return (column.Is(kCity) || column.Is(kZip)) && HasOwn(street, column.kinds[0]);
}

String AddressColumns::ColumnOf(const String& kind, const Column& address) const {
  const Column* found = nullptr;
  const auto order = [](const Column& column) {
    return std::pair(column.owner.empty(), column.rank);
  };
  for (const Column& column : columns_) {
    if (!column.Is(kind) || !BelongsTo(address, column)) continue;
    if (!found || order(column) < order(*found)) found = &column;
  }
  return found ? found->column : String();
}

void AddressColumns::Choose(const std::vector<InputColumn>& columns,
                            const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    const bool is_exact = sign != text.npos && FindField(table_.Get(), ToWide(text).c_str()) < 0;
    const String field = ToWide(is_exact ? text.substr(0, sign) : ""),
                 column = ToWide(is_exact ? text.substr(sign + 1) : text);
    if (FindField(table_.Get(), column.c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + ToUtf8(column) + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    const auto own = std::ranges::find(columns, column, &InputColumn::name);
    const String name = own == columns.end() ? column : own->column;
    const auto known = std::ranges::find(columns_, name, &Column::column);
    const auto is_it = [&](const Part& part) {
      return is_exact ? CompareNoCase(part.field, field) == 0
                      : known != columns_.end() && known->kinds == StringArray{part.kind};
    };
    auto part = std::ranges::find_if(parts_, is_it);
    is_line_ |= is_exact && CompareNoCase(whole_, field) == 0;
    if (part == parts_.end() && is_exact && !is_line_) {
      throw Trouble("This locator has no field \"" + ToUtf8(field) + "\"; it has " +
                    Joined(inputs_));
    }
    const StringArray kinds = known == columns_.end() ? StringArray() : known->kinds;
    const bool is_beside_street =  // as "House No", "City, State" and "Country" are
        kinds.size() > 1 || (kinds.size() == 1 && IsOneOf(kinds[0], kOfStreet)) ||
        kinds == StringArray{kCountry};
    if (part == parts_.end() && !is_exact && is_beside_street &&
        std::ranges::any_of(columns_, IsStreet)) {
      address_ = *known;  // of which the street is found
      continue;
    }
    if (part == parts_.end()) part = std::ranges::find(parts_, kStreet, &Part::kind);
    if (part == parts_.end()) part = parts_.begin();
    if (!is_exact && !part->pieces.empty()) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(part->field) + "=" + text) + "; there are " + Joined(inputs_));
    }
    part->pieces.push_back({name});
    for (Part& each : parts_) each.is_exact |= is_exact && each.field == part->field;
    if (known == columns_.end()) continue;
    // Then it is nothing else: "X-St" may be a street, and no state.
    if (!IsOneOf(part->kind, known->kinds)) static_cast<NameReading&>(*known) = {{part->kind}};
    address_ = *known;
  }
}

// By what the user has named, else by the only street or, where the locator asks for none, by the only town.
void AddressColumns::FindAddress() {
  const Part* const street = PartOf(kStreet);
  const bool needs_street = street && IsAsked(*street);
  for (const String& kind :
       needs_street ? StringArray{kStreet, kCity, kZip} : StringArray{kCity, kZip, kStreet}) {
    Part* const part = PartOf(kind);
    const bool is_known = !address_.column.empty(), is_street = kind == kStreet;
    if (!part || !part->pieces.empty() || (is_known && !(is_street && needs_street))) continue;
    std::vector<Column> found;
    for (const Column& column : columns_) {
      const bool is_new = is_street || std::ranges::count(found, column.owner, &Column::owner) == 0;
      if (is_new && IsOneOf(kind, column.kinds)) found.push_back(column);
    }
    const auto keep = [&](auto condition) {
      if (std::ranges::any_of(found, condition)) std::erase_if(found, std::not_fn(condition));
    };
    keep([this](const Column& column) { return AreAlike(address_, column); });
    if (is_known || !is_street) {
      keep([this](const Column& column) { return BelongsTo(address_, column); });
    }
    if (found.size() > 1) Ask(part->field, found);
    if (found.empty()) continue;
    const auto is_of_other = [&](const Column& column) {
      return IsOfOther(found[0], column) && (!is_known || column.column == address_.column);
    };
    const auto other = std::ranges::find_if(columns_, is_of_other);
    if (is_street && other != columns_.end()) {
      throw Trouble(Excerpt(ToUtf8(other->column)) + " in " + path_ +
                        " seems to belong to another address than " +
                        Excerpt(ToUtf8(found[0].column)) +
                        ". End this command with the column of the street that is meant",
                    command_ + " --column");
    }
    address_ = found[0];
    if (is_street) part->pieces = {{address_.column}};
  }
}

void AddressColumns::Ask(const String& field, const std::vector<Column>& columns) const {
  std::string choice;
  for (const Column& column : columns) Append(&choice, ForShell(ToUtf8(column.column)), " or ");
  throw Trouble("Several columns of " + path_ + " may be the field " + ToUtf8(field) +
                    ". End this command with the one that is meant, " + choice,
                command_ + " --column");
}

void AddressColumns::FindStreet(Part* street) {
  std::vector<Piece>& pieces = street->pieces;
  if (pieces.size() > 1) {  // all that the user has named
    const String& first = pieces[0].column;
    pieces[0].is_number =
        sample_.HoldsMostly({first}, HasDigit) && !sample_.HoldsNumbersAndStreets(first);
    for (Piece& piece : pieces) piece.before = pieces[0].is_number ? u" " : u", ";
    return;
  }
  const String name = pieces.empty() ? ColumnOf(kCustomer, address_) : pieces[0].column;
  const auto own = std::ranges::find(columns_, name, &Column::column);
  // What a customer has is that of a street only beside house numbers.
  if (name.empty() || (pieces.empty() && ColumnOf(kNumber, address_).empty())) return;
  auto words = WordsOf(own == columns_.end() ? address_ : *own, street->is_exact);
  words[kStreet] = name;
  pieces.clear();
  for (const String& kind : kOfStreet) {
    const String& column = words[kind];
    // "St" may stand beside "Elm St".
    const bool is_said =
        column != name && !column.empty() && sample_.HoldsMostly({column, name}, IsWordOfSecond);
    if (!column.empty() && !is_said) pieces.push_back({column, u" ", false, kind == kNumber});
  }
  for (const String& kind : kLines) {
    const String column = ColumnOf(kind, address_);
    if (!column.empty()) pieces.push_back({column, u", ", true});
  }
}

void AddressColumns::FindPlaces() {
  for (Part& part : parts_) {
    if (part.is_exact || part.kind == kStreet || !part.pieces.empty()) continue;
    if (const String column = ColumnOf(part.kind, address_); !column.empty()) {
      part.pieces = {{column}};
    }
  }
  for (const Column& column : columns_) {
    if (column.kinds.size() < 2 || !BelongsTo(address_, column)) continue;
    int fields = 0;
    for (Part& part : parts_) {
      if (!part.pieces.empty() || !IsOneOf(part.kind, column.kinds)) continue;
      part.pieces = {{column.column}};
      ++fields;
    }
    is_line_ |= fields > 1;  // nobody knows which word belongs to which field
  }
}

// ---- The fields of requests --------------------------------------------------------------------

// Without a field for the town, all goes into one line: else a town that the locator does not know would be any.
void AddressColumns::ChooseFields() {
  is_line_ |= std::ranges::none_of(parts_, [&](const Part& part) {
    return TellsTown(part.kind) && IsAsked(part) && !part.pieces.empty();
  });
  is_line_ &= !whole_.empty();
  for (Part& part : parts_) {
    if (!is_line_ && !IsAsked(part)) part.pieces.clear();
  }
}

std::vector<AddressColumns::Piece> AddressColumns::PiecesOf(const String& field) const {
  std::vector<Piece> pieces;
  for (const Part& part : parts_) {
    if (field != (is_line_ ? whole_ : part.field)) continue;
    for (const Piece& piece : part.pieces) {
      if (std::ranges::count(pieces, piece.column, &Piece::column) > 0) continue;
      pieces.push_back(piece);
      if (&piece == &part.pieces[0]) pieces.back().before = u", ";
      pieces.back().is_spare &= !is_line_;
    }
  }
  return pieces;
}

String AddressColumns::ColumnFor(const String& field) const {
  const std::vector<Piece> pieces = PiecesOf(field);
  if (pieces.size() < 2) return pieces.empty() ? String() : pieces[0].column;
  String joined = field;
  while (FindField(table_.Get(), joined.c_str()) >= 0) joined += u'_';
  return joined;
}

String AddressColumns::List() const {
  String list;
  for (const String& field : inputs_) {
    list += (&field == &inputs_[0] ? u"" : u",") + ListedName(ColumnFor(field));
  }
  return list;
}

ITable* AddressColumns::Table() {
  std::vector<MadeColumn> joined;
  for (const String& field : inputs_) {
    const std::vector<Piece> pieces = PiecesOf(field);
    if (pieces.size() < 2) continue;
    const StringArray columns = NamesOf(pieces);
    joined.push_back({ColumnFor(field), columns, [=, this](const StringArray& texts) {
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

StringArray AddressColumns::Columns() const {
  StringArray columns;
  for (const Part& part : parts_)
    std::ranges::copy(NamesOf(part.pieces), std::back_inserter(columns));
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

String AddressColumns::OtherTown() const {
  const auto other = std::ranges::find(columns_, StringArray{kCity}, &Column::kinds);
  return other == columns_.end() ? String() : other->column;
}

std::vector<Remark> AddressColumns::Tell() const {
  std::string taken;
  StringArray missing;
  for (const String& field : inputs_) {
    const StringArray columns = NamesOf(PiecesOf(field));
    if (!columns.empty()) {
      Append(&taken, ToUtf8(field) + " from " + Joined(columns, " and "), ", ");
    } else if (!is_line_ && field != whole_) {
      missing.push_back(field);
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
  if (!PlaceColumns().empty() && std::ranges::none_of(parts_, is_known)) {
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
  if (const String flag = WordsOf(address_)[kFlag]; !flag.empty()) {
    told.push_back({"  not read: " + Excerpt(ToUtf8(flag)) +
                        ". If it has the directions of the streets, name it, too",
                    command.substr(1) + ' ' + option(ToUtf8(flag))});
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
