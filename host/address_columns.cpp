#include "address_columns.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <tuple>
#include <utility>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/single_line_address_input.h"
#include "made_columns.h"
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
// Not in the countries whose addresses the shipped styles know.
bool IsAbroad(const StringArray& texts) {
  const StringArray names = kCountryNames.WaysToWrite(texts[0]);
  return names.size() > 1 && !IsIn(names, u"US") && !IsIn(names, u"CA");
}
bool TellsTown(const String& kind) { return kind != kStreet && kind != kState && kind != kCountry; }
bool IsStreet(const NameReading& column) { return column.Is(kStreet); }
bool IsLine(const NameReading& column) { return column.Is(kLines[0]) || column.Is(kLines[1]); }

// Whether a locator, and each that it asks, has an index here. All others ask servers.
bool HasAllData(const ComPtr<ILocator>& locator) {
  const auto composite = locator.As<ICompositeLocator>();
  Variant names;
  if (!composite) return locator.As<ILocatorMemMgr>() != nullptr;
  Must(composite->ListParticipantNames(names.Out()), "This locator cannot be opened");
  return std::ranges::all_of(TextsOf(names), [&](const String& name) {
    ComPtr<ILocator> participant;
    Must(composite->FindParticipantLocator(name.c_str(), participant.Out()),
         "This locator cannot be opened");
    return HasAllData(participant);
  });
}

}  // namespace

AddressColumns::AddressColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<std::string>& chosen,
                               const Command& command)
    : path_(path), command_(command), table_(table), sample_(table), for_roles_(false) {
  const bool knows_streets = KnowsStreets(ComPtr<ILocator>(locator));
  ReadFields(locator);
  ReadColumns(knows_streets ? StringArray{kStreet, kCity, kZip}
                            : StringArray{kCity, kZip, kStreet});
  Choose(chosen);
  // The middle of a town is no answer for a house: whoever wants it says so with --column.
  const bool is_enough = !knows_streets || !chosen.empty() || head_ == kStreet;
  if (is_enough) {
    FillFields();
    CheckCounters(locator);
  }
  if (!is_enough || (Columns(true).empty() && Columns(false).empty())) {
    throw Trouble("No column of " + path_ + " seems to hold addresses: it has " +
                      ListColumns(table_.Get()) + ". Name the one that does",
                  command + " --column NAME");
  }
}

AddressColumns::AddressColumns(const std::vector<Role>& roles, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<std::string>& chosen,
                               const Command& command)
    : path_(path), command_(command), table_(table), sample_(table), for_roles_(true) {
  if (roles.empty()) return;
  for (const Role& role : roles) {
    fields_.push_back({role.name, {role.kind}});
    fields_.back().names.Add(role.kind, role.usual);
  }
  known_.AddShared();
  ReadColumns({FieldFor(kStreet) ? kStreet : roles[0].kind});
  Choose(chosen);
  FillFields();
  for (Field& field : fields_) {
    StringArray alike;
    for (const String& name : ColumnsOf(table.Get())) {
      if (Folded(name) == Folded(field.column)) alike.push_back(name);
      // An empty one plays the role where there is no other.
      const bool is_own = field.column.empty() && field.names.FindWhole(name);
      if (is_own && sample_.IsEmpty(name)) field.column = name;
    }
    if (alike.size() > 1 && field.chosen.empty()) AskWhich(field.kinds[0], alike);
  }
}

// ---- What each column is -----------------------------------------------------------------------

void AddressColumns::ReadFields(ILocator* locator) {
  const auto add_others = [this](Field* field) {
    StringArray others = {kStreet, kCity, kState, kZip};
    std::erase_if(others, [this](const String& kind) { return FieldFor(kind); });
    field->kinds.insert(field->kinds.begin(), others.begin(), others.end());
  };
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("This locator finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t) {
    const String kind = PlainName(name);
    // Somebody may have sent the locator, to get other columns by it: the user names those.
    const bool is_address = kind == kStreet || IsPlace(kind);
    fields_.push_back({name, {is_address ? kind : String()}});
    if (is_address) {
      known_.Add(kind, NamesOfInput(kind));
      known_.Add(kind, {name, kind});
    }
    // The last one of classic locators is whatever tells the place.
    if (CompareNoCase(name, u"Zone") == 0) add_others(&fields_.back());
  });
  if (const auto line = ComPtr<ILocator>(locator).As<ISingleLineAddressInput>()) {
    ComPtr<IField> field;
    BString name;
    Must(line->GetSingleLineAddressField(field.Out()), "This locator cannot be opened");
    field->GetName(name.Out());
    add_others(&fields_.emplace_back(Field{name.Str()}));
    fields_.back().is_line = true;
    known_.Add(kStreet, {u"Address"});
    known_.Add(kStreet, NamesOfInput(u"Address"));
  }
  if (fields_.empty()) throw Trouble("This locator takes no address");
  SetErrorInfo(nullptr);
  known_.AddShared();
}

void AddressColumns::ReadColumns(const StringArray& heads) {
  for (const String& name : ColumnsOf(table_.Get())) {
    Column column{Read(name), name, Folded(name)};
    // Another column may have what the name of an empty one says.
    if (!column.kinds.empty() && sample_.IsEmpty(name)) continue;
    // Of the many houses that a style gets, some have the same number.
    std::set<String> numbers;
    const auto is_again = [&](const StringArray& texts) {
      return !numbers.insert(texts[0]).second;
    };
    if (for_roles_ && column.Is(kCounter) && !Holds(column, is_again, 0)) continue;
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

NameReading AddressColumns::Read(const String& name) const {
  NameReading reading;
  size_t least = String::npos;  // a name that was cut may begin several
  for (const Field& field : fields_) {
    const auto found = field.names.FindWhole(name);
    if (!found || found->length > least) continue;
    if (found->length < least) reading.kinds.clear();
    reading.kinds.push_back(found->meaning);  // one city may be that of both sides of a street
    reading.rank = found->rank;
    least = found->length;
  }
  return reading.kinds.empty() ? known_.Read(name) : reading;
}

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

// ---- Which ones belong together ----------------------------------------------------------------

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
  constexpr int kFarthest = 10;  // columns, more than the words of a street need
  for (const int step : {-1, 1}) {
    const size_t end = at + step * kFarthest;
    for (size_t i = at + step; i != end && i < columns_.size() && !IsStreet(columns_[i]);
         i += step) {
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
  if (!IsStreet(address_) || !IsIn(kOfStreet, kind)) return ColumnOf(kind, address_);
  return kind == kStreet ? address_.column : WordsOf(address_)[kind];
}

// ---- Which address is meant --------------------------------------------------------------------

void AddressColumns::Choose(const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    const bool is_exact = sign != text.npos && FindField(table_.Get(), ToWide(text).c_str()) < 0;
    const String field = ToWide(is_exact ? text.substr(0, sign) : ""),
                 name = ToWide(is_exact ? text.substr(sign + 1) : text);
    if (FindField(table_.Get(), name.c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column " + Excerpt(ToUtf8(name)) + "; it has " +
                    ListColumns(table_.Get()));
    }
    auto column = std::ranges::find(columns_, name, &Column::column);
    if (column == columns_.end()) column = columns_.insert(column, {{}, name, Folded(name)});
    if (is_exact) {
      TakeFor(field, &*column);
      continue;
    }
    if (column->Is(kCounter)) column->kinds = {kNumber};
    if (column->kinds.empty() || IsLine(*column)) TakeForStreet(&*column);
    const Column* const head = HeadOf(*column);
    if (!head) AskForStreetOf(*column);
    if (!address_.column.empty() && address_.column != head->column) {
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(fields_[0].name) + "=" + text).Text() + "; there are " +
                    ListFields());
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

void AddressColumns::TakeFor(const String& name, Column* column) {
  const auto field = std::ranges::find_if(
      fields_, [&](const Field& each) { return CompareNoCase(each.name, name) == 0; });
  if (field == fields_.end()) {
    throw Trouble("This locator has no field " + Excerpt(ToUtf8(name)) + "; it has " +
                  ListFields());
  }
  field->chosen.push_back(column->column);
  // And nothing else: "X-St" may be a street, and no state.
  column->kinds = {field->is_line ? kStreet : field->kinds[0]};
  if (!IsStreet(*column)) {
    const Column* const head = HeadOf(*column);
    if (address_.column.empty() && head && AreAlike(*head, *column)) address_ = *head;
  } else if (field->chosen.size() == 1) {
    TakeForStreet(column);
    address_ = *column;
  } else {
    column->kinds.clear();  // the first one is the head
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
    AskWhich(head_, names);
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

// Up to the name of a column of this kind.
Command AddressColumns::CommandFor(const String& kind) const {
  const Field* const role = for_roles_ ? FieldFor(kind) : nullptr;
  return command_ + " --column" + (role ? " " + ForShell(ToUtf8(role->name)) + "=" : Command());
}

void AddressColumns::AskWhich(const String& kind, const StringArray& columns) const {
  std::string choice;
  for (const String& column : columns) Append(&choice, ForShell(ToUtf8(column)).Text(), " or ");
  throw Trouble("Several columns of " + path_ + " may be the " + Excerpt(ToUtf8(kind)) +
                    ". End this command with the one that is meant, " + choice,
                CommandFor(kind));
}

void AddressColumns::AskForStreetOf(const Column& column) const {
  throw Trouble("The column " + Excerpt(ToUtf8(column.column)) + " of " + path_ +
                    " seems to belong to an address whose street is not known. End this command "
                    "with the column of the street that is meant",
                CommandFor(head_));
}

// ---- The fields --------------------------------------------------------------------------------

void AddressColumns::FillFields() {
  const auto whole = std::ranges::find(fields_, true, &Field::is_line);
  const bool has_line = whole != fields_.end();
  is_line_ = has_line && !whole->chosen.empty();
  if (!is_line_) FindAddress();
  std::vector<Piece> all;
  bool has_town = false, is_mixed = false;
  for (Field& field : fields_) {
    field.pieces.clear();
    if (!is_line_ || !field.chosen.empty()) field.pieces = PiecesFor(field);
    for (const Piece& piece : field.pieces) {
      has_town |= !field.is_line && TellsTown(piece.kind);
      is_mixed |= !Add(piece, &all);
    }
  }
  // Without a field for the town, all goes into one line: else a town that the locator does not know would be any. So it
  // does where nobody knows which word of "City State Zip" belongs to which field.
  is_line_ = has_line && (is_line_ || !has_town || is_mixed);
  for (Field& field : fields_) {
    if (is_line_ || field.is_line) field.pieces.clear();
    if (is_line_ && field.is_line) field.pieces = all;
    field.column = field.pieces.size() == 1 ? field.pieces[0].column : String();
    if (field.pieces.size() < 2) continue;
    field.column = field.name;
    while (FindField(table_.Get(), field.column.c_str()) >= 0) field.column += u'_';
  }
}

// "No" and "Customer No" may count anything: they are house numbers where the locator finds houses by some of them. No
// server learns what they count: where one may be asked, they are none unless the user names them.
void AddressColumns::CheckCounters(ILocator* locator) {
  for (;;) {
    const StringArray taken = Columns(false);
    const auto counter = std::ranges::find_if(columns_, [&](const Column& column) {
      return column.Is(kCounter) && std::ranges::count(taken, column.column) > 0;
    });
    if (counter == columns_.end()) return;
    if (HasAllData(ComPtr<ILocator>(locator)) && FindsHouses(locator)) return;
    counter->kinds.clear();
    FillFields();  // perhaps with another one
  }
}

bool AddressColumns::FindsHouses(ILocator* locator) {
  constexpr int kRows = 50;
  constexpr double kSome = 0.25;
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  StringArray columns;
  for (const Field& field : fields_) columns.push_back(field.column);
  int houses = 0, all = 0;
  const auto ask = [&](const StringArray& texts) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    for (size_t i = 0; i < texts.size(); ++i) {
      if (!texts[i].empty()) request->SetProperty(fields_[i].name.c_str(), Variant(texts[i]));
    }
    ComPtr<IPropertySet> answer;
    Must(geocoding->GeocodeAddress(request.Get(), answer.Out()), "An address cannot be matched");
    const std::string type = TextOf(answer.Get(), u"Addr_type");
    houses += type == "PointAddress" || type == "StreetAddress";
    all += !type.empty();
  };
  ForEachRow(Table(), columns, ask, CountRows(table_.Get()) / kRows + 1);
  spoilt_ = {};
  return houses >= kSome * all;
}

// A column counts once. False where it is there.
bool AddressColumns::Add(const Piece& piece, std::vector<Piece>* pieces) {
  if (std::ranges::count(*pieces, piece.column, &Piece::column) > 0) return false;
  pieces->push_back(piece);
  return true;
}

std::vector<AddressColumns::Piece> AddressColumns::PiecesFor(const Field& field) const {
  std::vector<Piece> pieces;
  const bool is_street = !for_roles_ && IsStreet(address_) && IsIn(field.kinds, kStreet);
  if (!field.chosen.empty() && !(is_street && field.chosen.size() == 1)) {
    for (const String& column : field.chosen)
      pieces.push_back({column, field.is_line ? kStreet : field.kinds[0]});
    pieces[0].is_number = pieces.size() > 1 && sample_.HoldsMostly({pieces[0].column}, HasDigit) &&
                          !sample_.HoldsNumbersAndStreets(pieces[0].column);
    for (Piece& piece : pieces) piece.before = pieces[0].is_number ? u" " : u", ";
    return pieces;
  }
  const auto add = [&](const String& kind, Piece piece) {
    piece.column = ColumnOf(kind);
    if (!piece.column.empty()) Add(piece, &pieces);
  };
  if (is_street) {
    for (const String& kind : kOfStreet) add(kind, {{}, kStreet, u" ", false, kind == kNumber});
    for (const String& kind : kLines) add(kind, {{}, kStreet, u", ", true});
  }
  for (const String& kind : field.kinds) {
    if (for_roles_ || kind != kStreet) add(kind, {{}, kind});
  }
  return pieces;
}

String AddressColumns::List() const {
  // Some composites take whole addresses in their first field, and have no other for them.
  if (is_line_ && fields_.back().name == fields_[0].name) return ListedName(fields_.back().column);
  String list;
  for (const Field& field : fields_) {
    list += (&field == &fields_[0] ? u"" : u",") + ListedName(field.column);
  }
  return list;
}

ITable* AddressColumns::Table() {
  std::vector<MadeColumn> joined;
  for (const Field& field : fields_) {
    const std::vector<Piece>& pieces = field.pieces;
    if (pieces.size() < 2) continue;
    const StringArray columns = NamesOf(pieces);
    joined.push_back({field.column, columns, [=, this](const StringArray& texts) {
                        if (pieces[0].is_number) spoilt_.Add(columns, {texts[0]}, IsSpoiltNumber);
                        String text;
                        for (size_t i = 0; i < pieces.size(); ++i) {
                          const bool is_spoilt = pieces[i].is_number && IsSpoiltNumber(texts[i]);
                          if (pieces[i].is_spare && !is_line_ && HasNumberAndStreet(text)) continue;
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

const AddressColumns::Field* AddressColumns::FieldFor(const String& kind) const {
  const auto field =
      std::ranges::find_if(fields_, [&](const Field& each) { return IsIn(each.kinds, kind); });
  return field == fields_.end() ? nullptr : &*field;
}

std::string AddressColumns::ListFields() const {
  StringArray names;
  for (const Field& field : fields_) names.push_back(field.name);
  return Joined(names);
}

StringArray AddressColumns::NamesOf(const std::vector<Piece>& pieces) {
  StringArray columns;
  for (const Piece& piece : pieces) columns.push_back(piece.column);
  return columns;
}

StringArray AddressColumns::Columns(bool of_places) const {
  StringArray columns;
  for (const Field& field : fields_) {
    for (const Piece& piece : field.pieces) {
      if (TellsTown(piece.kind) == of_places) columns.push_back(piece.column);
    }
  }
  return columns;
}

String AddressColumns::ColumnFor(const String& name) const {
  const auto field = std::ranges::find(fields_, name, &Field::name);
  return field == fields_.end() ? String() : field->column;
}

String AddressColumns::OtherTown() const {
  const auto other = std::ranges::find(columns_, StringArray{kCity}, &Column::kinds);
  return other == columns_.end() ? String() : other->column;
}

void AddressColumns::Tell() const {
  std::string taken;
  Command command;
  StringArray missing;
  const Field* const street = FieldFor(kStreet);
  const auto option = [&](const std::string& column) {
    return "--column " + ForShell(ToUtf8(street->name) + '=' + column);
  };
  bool has_numbers = false;
  for (const Field& field : fields_) {
    if (!field.pieces.empty()) {
      const StringArray columns = NamesOf(field.pieces);
      Append(&taken, Excerpt(ToUtf8(field.name)) + " from " + Joined(columns, u" and "), ", ");
    } else if (!is_line_ && !field.is_line) {
      missing.push_back(field.name);
    }
    for (const Piece& piece : field.pieces) {
      if (piece.kind != kStreet) continue;
      has_numbers |= !sample_.HoldsMostly({piece.column}, std::not_fn(HasDigit));
      command = command + " " + option(ToUtf8(piece.column));
    }
  }
  Print(taken);
  if (!missing.empty()) PrintBelow("without a column: " + Joined(missing));
  const String country = ColumnOf(kCountry);
  if (!FieldFor(kCountry) && !country.empty() && sample_.HoldsMostly({country}, IsAbroad, 0)) {
    PrintBelow("not read: " + Excerpt(ToUtf8(country)) +
               ". Addresses of other countries may be found in this one, unless \"combine\" adds a "
               "locator of places");
  }
  const auto knows_town = [](const Field& field) {
    return !field.is_line && std::ranges::any_of(field.kinds, TellsTown);
  };
  if (!Columns(true).empty() && std::ranges::none_of(fields_, knows_town)) {
    Print(
        "This locator does not know towns, and finds no address that names one: \"create\" shows "
        "how to tell it its town");
  }
  if (!command.Text().empty() && !street->is_line && !has_numbers) {
    Print(
        "Hardly any row has a house number, so streets and places are found, but no houses. If "
        "another column has the numbers, name it, too",
        option("NUMBERS") + command);
  }
}

}  // namespace Host
