#include "address_columns.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <tuple>
#include <utility>

#include "spellings.h"

namespace Host {

namespace {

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

bool IsStreet(const NameReading& column) { return column.Is(kStreet); }
bool IsLine(const NameReading& column) { return column.Is(kLines[0]) || column.Is(kLines[1]); }

}  // namespace

void AskWhich(const std::string& path, const String& kind, const StringArray& columns,
              const std::string& command) {
  String name = kind;
  MakeLower(&name);
  std::string choice;
  for (const String& column : columns) Append(&choice, ForShell(ToUtf8(column)), " or ");
  throw Trouble("Several columns of " + path + " may be the " + ToUtf8(name) +
                    ". End this command with the one that is meant, " + choice,
                command);
}

AddressColumns::AddressColumns(const TableSample& sample, const std::string& path,
                               const std::string& command, const std::vector<InputColumn>& columns,
                               const Reader& read, const StringArray& heads, bool apart)
    : path_(path), command_(command), sample_(sample), apart_(apart) {
  for (const InputColumn& each : columns) {
    Column column{read(each.name), each.column, Folded(each.name)};
    // Another column may have what the name of an empty one says.
    if (!column.kinds.empty() && sample_.IsEmpty(each.column)) continue;
    if (column.Is(kState) && column.name.ends_with(u"ST") && Holds(column, IsNoState)) {
      column.kinds = {kStreet};
    }
    if (IsMisnamed(column)) column.kinds.clear();
    columns_.push_back(column);
  }
  FindStreets();
  for (const String& kind : heads) {
    head_ = kind;
    if (std::ranges::any_of(columns_, [this](const Column& each) { return IsHead(each); })) break;
  }
}

// ---- Streets -----------------------------------------------------------------------------------

bool AddressColumns::Holds(const Column& column, const TableSample::Condition& condition,
                           double share) const {
  return sample_.HoldsMostly({column.column}, condition, share);
}

// Whether a column holds something else than its name says.
bool AddressColumns::IsMisnamed(const Column& column) const {
  if (IsStreet(column)) return Holds(column, IsOtherAddress);
  const bool has_numbers = column.Is(kNumber) || column.Is(kCounter);
  return column.Is(kAnyName) || (has_numbers && Holds(column, std::not_fn(HasDigit))) ||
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
    return std::tuple(IsTogether(*street), !HasHouses(*street), !street->owner.empty(),
                      street->rank);
  });
  for (Column* street : streets) {
    // "Nearest Street" is none beside "Street", but "Owner Address" may be meant as well as "Address".
    const bool is_lesser = street != streets[0] && streets[0]->IsPlain() && !HasHouses(*street);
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
    // "Elm" may stand beside "Elm St", as between that and its number.
    if (is_unknown && sample_.HoldsMostly({beside.column, street.column}, IsWordOfSecond)) {
      return kStreet;
    }
    return is_unknown ? kOther : beside.kinds[0];
  };
  const auto at = std::ranges::find(columns_, street.column, &Column::column) - columns_.begin();
  for (const int step : {-1, 1}) {
    for (size_t i = at + step; i < columns_.size() && !IsStreet(columns_[i]); i += step) {
      const String kind = kind_of(columns_[i], step > 0);
      if (!IsIn(kOfStreet, kind)) break;
      if (words[kind].empty() && !columns_[i].Is(kind)) words[kind] = columns_[i].column;
    }
  }
  // "St" may stand beside "Elm St".
  for (auto& [kind, column] : words) {
    if (!column.empty() && sample_.HoldsMostly({column, street.column}, IsWordOfSecond))
      column = {};
  }
  return words;
}

// Whether they have common words in their names: what one has besides its part of an address begins or ends the other.
bool AddressColumns::AreAlike(const Column& one, const Column& other) {
  const auto has_owner_of = [](const Column& named, const Column& owned) {
    if (owned.owner.empty()) return false;
    // "Site Town" is not that of "Own Address".
    if (!named.owner.empty()) return named.owner.starts_with(owned.owner);
    if (named.name.starts_with(owned.owner)) return true;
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
    if (!IsIn(column.kinds, kind)) continue;
    const Column* const own = HeadOf(column);
    const bool belongs = own ? own->column == head.column : head.column.empty();
    if (belongs && (!found || order(column) < order(*found))) found = &column;
  }
  return found ? found->column : String();
}

String AddressColumns::ColumnOf(const String& kind) const {
  if (!HasStreet() || !IsIn(kOfStreet, kind)) return ColumnOf(kind, address_);
  return kind == kStreet ? address_.column : WordsOf(address_)[kind];
}

String AddressColumns::Counter() const {
  const auto number = std::ranges::find(columns_, ColumnOf(kNumber), &Column::column);
  return number != columns_.end() && number->Is(kCounter) ? number->column : String();
}

String AddressColumns::OtherTown() const {
  const auto other = std::ranges::find(columns_, StringArray{kCity}, &Column::kinds);
  return other == columns_.end() ? String() : other->column;
}

// ---- Which address is meant --------------------------------------------------------------------

AddressColumns::Column* AddressColumns::Find(const String& column) {
  const auto found = std::ranges::find(columns_, column, &Column::column);
  if (found != columns_.end()) return &*found;
  return &columns_.emplace_back(Column{{}, column, Folded(column)});
}

bool AddressColumns::TakeAddressOf(const String& name) {
  Column* const column = Find(name);
  if (column->kinds.empty() || IsLine(*column)) TakeForStreet(column);
  const Column* const head = HeadOf(*column);
  if (!head) AskForStreetOf(*column);
  if (!address_.column.empty() && address_.column != head->column) return false;
  address_ = *head;
  return true;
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

void AddressColumns::Take(const String& name, const String& kind) {
  Column* const column = Find(name);
  column->kinds = kind.empty() ? StringArray() : StringArray{kind};  // "X-St" may be no state
  if (IsStreet(*column)) {
    TakeForStreet(column);
    address_ = *column;
  } else if (!kind.empty() && address_.column.empty()) {
    const Column* const head = HeadOf(*column);
    if (head && AreAlike(*head, *column)) address_ = *head;
  }
}

void AddressColumns::FindAddress() {
  if (!address_.column.empty()) return;
  std::vector<Column*> heads;
  for (Column& column : columns_) {
    if (!IsHead(column) || IsTogether(column)) continue;
    const auto same = std::ranges::find(heads, column.owner, &Column::owner);
    if (same == heads.end() || IsStreet(column)) {
      heads.push_back(&column);
    } else {  // "City" and "Municipality" are of one address
      Column* const lesser = column.rank < (*same)->rank ? std::exchange(*same, &column) : &column;
      lesser->kinds.clear();
    }
  }
  if (heads.empty()) return;
  if (heads.size() > 1) {
    StringArray names;
    for (const Column* head : heads) names.push_back(head->column);
    AskWhich(path_, head_, names, command_);
  }
  address_ = *heads[0];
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
                command_);
}

}  // namespace Host
