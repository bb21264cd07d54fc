/*
 * Decides which columns of a table make up the address for each field of a locator, and joins them
 * where a field needs several. Construction does the choosing: ReadFields lists the fields, Choose
 * applies what the user named, FillFields gives each field its pieces, and CheckCounter may try a
 * doubtful number on some rows and have the fields filled anew. After that, Table and List belong
 * together, as List may name columns that exist only in the table that Table returns. All of them
 * work on fields_ and is_line_, from which Tell also reports the choice.
 */
#include "request_columns.h"

#include <algorithm>

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/single_line_address_input.h"
#include "made_columns.h"
#include "spellings.h"

namespace Host {

namespace {

// Not in the countries whose addresses the shipped styles know.
bool IsAbroad(const StringArray& texts) {
  const StringArray names = kCountryNames.WaysToWrite(texts[0]);
  return names.size() > 1 && !IsIn(names, u"US") && !IsIn(names, u"CA");
}
// Whatever is left counts, such as a city or a postal code, and also a kind that only this locator
// has.
bool TellsTown(const String& kind) { return kind != kStreet && kind != kState && kind != kCountry; }

}  // namespace

// ReadFields runs while address_ is being built, and already fills fields_. So fields_, like
// sample_ and knows_streets_, must be declared before address_ in the class: members are built in
// that order, not in the one written here.
RequestColumns::RequestColumns(ILocator* locator, const ComPtr<ITable>& table,
                               const std::string& path, const std::vector<InputColumn>& columns,
                               const std::vector<std::string>& chosen, const std::string& command)
    : path_(path),
      table_(table),
      knows_streets_(KnowsStreets(ComPtr<ILocator>(locator))),
      sample_(table),
      address_(
          sample_, path, command + " --column", columns,
          [known = ReadFields(locator)](const String& name) { return known.Read(name); },
          knows_streets_ ? StringArray{kStreet, kCity, kZip} : StringArray{kCity, kZip, kStreet}) {
  Choose(columns, chosen);
  // The middle of a town is no answer for a house: whoever wants it says so with --column.
  const bool is_enough = !knows_streets_ || !chosen.empty() || address_.Head() == kStreet;
  if (is_enough) {
    FillFields();
    CheckCounter(locator);
  }
  if (!is_enough || (Columns(true).empty() && Columns(false).empty())) {
    throw Trouble("No column of " + path_ + " seems to hold addresses: it has " +
                      ListColumns(table_.Get()) + ". Name the one that does",
                  command + " --column NAME");
  }
}

// With the names that columns for them have.
KnownNames RequestColumns::ReadFields(ILocator* locator) {
  // Besides returning the names by which columns are recognised, this fills fields_ in the
  // locator's order, which List keeps.
  KnownNames names;
  const auto inputs = ComPtr<ILocator>(locator).As<IAddressInputs>();
  ComPtr<IFields> fields;
  if (!inputs) throw Trouble("This locator finds no addresses");
  Must(inputs->GetAddressFields(fields.Out()), "This locator cannot be opened");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t) {
    const String kind = PlainName(name);
    Variant known;
    inputs->GetDefaultInputFieldNames(name.c_str(), known.Out());
    names.Add(kind, TextsOf(known));
    names.Add(kind, {name, kind});
    fields_.push_back({name, {kind}});
  });
  // Puts in front of a field's own kinds those that no field takes yet. With one field for the
  // street and a zone, the zone gets city, state and postal code.
  const auto add_others = [this](Field* field) {
    StringArray others = {kStreet, kCity, kState, kZip};
    std::erase_if(others, [this](const String& kind) { return FieldFor(kind); });
    field->kinds.insert(field->kinds.begin(), others.begin(), others.end());
  };
  for (Field& field : fields_) {
    if (CompareNoCase(field.name, u"Zone") == 0)
      add_others(&field);  // it is whatever tells the place
  }
  if (const auto line = ComPtr<ILocator>(locator).As<ISingleLineAddressInput>()) {
    ComPtr<IField> field;
    BString name;
    Variant known;
    Must(line->GetSingleLineAddressField(field.Out()), "This locator cannot be opened");
    field->GetName(name.Out());
    line->GetSingleLineFieldNames(known.Out());
    // The line comes last, which List relies on. It gets only kinds that no other field takes,
    // possibly none, so Choose and PiecesFor use kStreet for it instead of kinds[0].
    add_others(&fields_.emplace_back(Field{name.Str()}));
    fields_.back().is_line = true;
    names.Add(kStreet, {u"Address"});
    names.Add(kStreet, TextsOf(known));
  }
  if (fields_.empty()) throw Trouble("This locator takes no address");
  // Some results above are not checked. What such a call left on this thread must not turn up as
  // the reason of a later failure.
  SetErrorInfo(nullptr);
  names.AddShared();
  return names;
}

// ---- Which ones to take ------------------------------------------------------------------------

void RequestColumns::Choose(const std::vector<InputColumn>& columns,
                            const std::vector<std::string>& chosen) {
  for (const std::string& text : chosen) {
    const size_t sign = text.find('=');
    // A text that is itself the name of a column wins over FIELD=COLUMN, so a column called A=B
    // can be chosen. Otherwise the first sign splits it: Street=Nr gives the field Street and the
    // column Nr.
    const bool is_exact = sign != text.npos && FindField(table_.Get(), ToWide(text).c_str()) < 0;
    const String field = ToWide(is_exact ? text.substr(0, sign) : ""),
                 named = ToWide(is_exact ? text.substr(sign + 1) : text);
    if (FindField(table_.Get(), named.c_str()) < 0) {
      throw Trouble("The table " + path_ + " has no column \"" + ToUtf8(named) + "\"; it has " +
                    ListColumns(table_.Get()));
    }
    const auto own = std::ranges::find(columns, named, &InputColumn::name);
    const String name = own == columns.end() ? named : own->column;
    if (!is_exact) {
      if (address_.TakeAddressOf(name)) continue;
      throw Trouble("Of several columns each needs its field, as in --column " +
                    ForShell(ToUtf8(fields_[0].name) + "=" + text) + "; there are " + ListFields());
    }
    const auto to = std::ranges::find_if(
        fields_, [&](const Field& each) { return CompareNoCase(each.name, field) == 0; });
    if (to == fields_.end()) {
      throw Trouble("This locator has no field \"" + ToUtf8(field) + "\"; it has " + ListFields());
    }
    to->chosen.push_back(name);
    const String& kind = to->is_line ? kStreet : to->kinds[0];
    // With Street=Nr and Street=Name, Nr is taken as the street and Name without a kind. PiecesFor
    // then joins both from chosen, in this order.
    const bool is_joined = kind == kStreet && to->chosen.size() > 1;  // with the head
    address_.Take(name, is_joined ? String() : kind);
  }
}

// ---- The fields of requests --------------------------------------------------------------------

void RequestColumns::FillFields() {
  // May run twice, as CheckCounter calls it again, so pieces and is_line_ are set anew. If the
  // user chose a column for the line, address_ does not search, and only fields with a choice get
  // pieces.
  const auto whole = std::ranges::find(fields_, true, &Field::is_line);
  const bool has_line = whole != fields_.end();
  is_line_ = has_line && !whole->chosen.empty();
  if (!is_line_) address_.FindAddress();
  std::vector<Piece> all;
  bool has_town = false, is_mixed = false;
  for (Field& field : fields_) {
    field.pieces.clear();
    if (!is_line_ || !field.chosen.empty()) field.pieces = PiecesFor(field);
    for (const Piece& piece : field.pieces) {
      has_town |= !field.is_line && TellsTown(piece.kind);
      // Add returns false where two fields want the same column. It has to run for each piece, as
      // it also collects them for the line.
      is_mixed |= !Add(piece, &all);
    }
  }
  // Without a field for the town, all goes into one line: else a town that the locator does not know would be any. So it
  // does where nobody knows which word of "City State Zip" belongs to which field.
  is_line_ = has_line && (is_line_ || !has_town || is_mixed);
  for (Field& field : fields_) {
    // Only one form is asked for: either the line gets all pieces, or the other fields keep theirs
    // and the line gets none.
    if (is_line_ || field.is_line) field.pieces.clear();
    if (is_line_ && field.is_line) field.pieces = all;
    field.column = field.pieces.size() == 1 ? field.pieces[0].column : String();
    if (field.pieces.size() < 2) continue;
    // A single piece is read from its own column. Several need a made one, named after the field,
    // with underscores until the name is free: Street becomes Street_ where the table has a
    // Street.
    field.column = field.name;
    while (FindField(table_.Get(), field.column.c_str()) >= 0) field.column += u'_';
  }
}

// "No" and "Customer No" may count anything: they are house numbers where the locator finds houses by some of them.
void RequestColumns::CheckCounter(ILocator* locator) {
  constexpr int kRows = 50;
  constexpr double kSome = 0.25;
  const String counter = address_.Counter();
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  if (counter.empty() || !IsIn(Columns(false), counter) || !geocoding) return;
  StringArray columns;
  // One for each field in the same order, so texts[i] above belongs to fields_[i].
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
  // Asks only a sample: 1000 rows give a step of 21, and so 48 requests.
  ForEachRow(Table(), columns, ask, CountRows(table_.Get()) / kRows + 1);
  // Reading the sample has already noted spoilt numbers, which would count again when the whole
  // table is read.
  spoilt_ = {};
  // Of 40 answers, 10 houses are enough to keep the counter. It also stays if nothing was
  // answered, as 0 >= 0. Otherwise it is taken without a kind, and the fields are filled again.
  if (houses >= kSome * all) return;
  address_.Take(counter, {});
  FillFields();
}

// A column counts once. False where it is there.
bool RequestColumns::Add(const Piece& piece, std::vector<Piece>* pieces) {
  if (std::ranges::count(*pieces, piece.column, &Piece::column) > 0) return false;
  pieces->push_back(piece);
  return true;
}

std::vector<RequestColumns::Piece> RequestColumns::PiecesFor(const Field& field) const {
  std::vector<Piece> pieces;
  const bool is_street = address_.HasStreet() && IsIn(field.kinds, kStreet);
  // A single column for the street does not end the search: Choose has told address_ of it, and
  // the part below can add a number or further lines. Any other choice is taken as it stands, in
  // the user's order.
  if (!field.chosen.empty() && !(is_street && field.chosen.size() == 1)) {
    for (const String& column : field.chosen)
      pieces.push_back({column, field.is_line ? kStreet : field.kinds[0]});
    // The first of several is a house number if it mostly has digits, but does not hold whole
    // streets. Then blanks join the pieces, as in "12 Elm St"; otherwise commas do.
    pieces[0].is_number = pieces.size() > 1 && HasNumbers(pieces[0].column) &&
                          !sample_.HoldsNumbersAndStreets(pieces[0].column);
    for (Piece& piece : pieces) piece.before = pieces[0].is_number ? u" " : u", ";
    return pieces;
  }
  const auto add = [&](const String& kind, Piece piece) {
    piece.column = address_.ColumnOf(kind);
    if (!piece.column.empty()) Add(piece, &pieces);
  };
  if (is_street) {
    for (const String& kind : kOfStreet) add(kind, {{}, kStreet, u" ", false, kind == kNumber});
    for (const String& kind : kLines) add(kind, {{}, kStreet, u", ", true});
  }
  for (const String& kind : field.kinds) {
    if (kind != kStreet) add(kind, {{}, kind});
  }
  return pieces;
}

String RequestColumns::List() const {
  // Some composites take whole addresses in their first field, and have no other for them.
  if (is_line_ && fields_.back().name == fields_[0].name) return ListedName(fields_.back().column);
  String list;
  for (const Field& field : fields_) {
    // The comma depends on the field's place, not on the text so far, so a field without a column
    // keeps its entry.
    list += (&field == &fields_[0] ? u"" : u",") + ListedName(field.column);
  }
  return list;
}

// The pointer is borrowed from joined_: it holds until the next call or the end of this object.
ITable* RequestColumns::Table() {
  std::vector<MadeColumn> joined;
  for (const Field& field : fields_) {
    const std::vector<Piece>& pieces = field.pieces;
    if (pieces.size() < 2) continue;
    const StringArray columns = NamesOf(pieces);
    // The function has its own copies of pieces and columns, so filling the fields again does not
    // change it. But it reads is_line_ and writes to spoilt_ through this, so the object must
    // outlive the reading of the table.
    joined.push_back({field.column, columns, [=, this](const StringArray& texts) {
                        if (pieces[0].is_number) spoilt_.Add(columns, {texts[0]}, IsSpoiltNumber);
                        String text;
                        for (size_t i = 0; i < pieces.size(); ++i) {
                          const bool is_spoilt = pieces[i].is_number && IsSpoiltNumber(texts[i]);
                          // Behind "12 Elm St", a spare "Apt 4" is left out of a street field,
                          // while the line for the whole address gets "12 Elm St, Apt 4".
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

bool RequestColumns::HasNumbers(const String& column) const {
  return sample_.HoldsMostly({column}, HasDigit);
}

const RequestColumns::Field* RequestColumns::FieldFor(const String& kind) const {
  const auto field =
      std::ranges::find_if(fields_, [&](const Field& each) { return IsIn(each.kinds, kind); });
  return field == fields_.end() ? nullptr : &*field;
}

std::string RequestColumns::ListFields() const {
  StringArray names;
  for (const Field& field : fields_) names.push_back(field.name);
  return Joined(names);
}

StringArray RequestColumns::NamesOf(const std::vector<Piece>& pieces) {
  StringArray columns;
  for (const Piece& piece : pieces) columns.push_back(piece.column);
  return columns;
}

StringArray RequestColumns::Columns(bool of_places) const {
  StringArray columns;
  for (const Field& field : fields_) {
    for (const Piece& piece : field.pieces) {
      if (TellsTown(piece.kind) == of_places) columns.push_back(piece.column);
    }
  }
  return columns;
}

std::vector<Remark> RequestColumns::Tell() const {
  std::string taken, command;
  StringArray missing;
  // Null where no field takes streets. Then no piece has the kind kStreet either, so command stays
  // empty, which is tested below before street is used.
  const Field* const street = FieldFor(kStreet);
  const auto option = [&](const std::string& column) {
    return " --column " + ForShell(ToUtf8(street->name) + '=' + column);
  };
  bool has_numbers = false;
  for (const Field& field : fields_) {
    if (!field.pieces.empty()) {
      const StringArray columns = NamesOf(field.pieces);
      Append(&taken, ToUtf8(field.name) + " from " + Joined(columns, " and "), ", ");
    } else if (!is_line_ && !field.is_line) {
      missing.push_back(field.name);
    }
    for (const Piece& piece : field.pieces) {
      if (piece.kind != kStreet) continue;
      has_numbers |= HasNumbers(piece.column);
      command += option(ToUtf8(piece.column));
    }
  }
  std::vector<Remark> told = {{taken}};
  if (!missing.empty()) told.push_back({"  without a column: " + Joined(missing)});
  const String country = address_.ColumnOf(kCountry);
  if (!FieldFor(kCountry) && !country.empty() && sample_.HoldsMostly({country}, IsAbroad, 0)) {
    told.push_back({"  not read: " + Excerpt(ToUtf8(country)) +
                    ". Addresses of other countries may be found in this one, unless \"combine\" "
                    "adds a locator of places"});
  }
  // The line takes any text, so it is no sign that the locator knows towns.
  const auto knows_town = [](const Field& field) {
    return !field.is_line && std::ranges::any_of(field.kinds, TellsTown);
  };
  if (!Columns(true).empty() && std::ranges::none_of(fields_, knows_town)) {
    told.push_back(
        {"This locator does not know towns, and finds no address that names one: \"create\" shows "
         "how to tell it its town"});
  }
  // NUMBERS is put first, since PiecesFor looks for the house number only in the first of several
  // chosen columns.
  if (!command.empty() && !street->is_line && !has_numbers) {
    told.push_back(
        {"Hardly any row has a house number, so streets and places are found, but no "
         "houses. If another column has the numbers, name it, too",
         option("NUMBERS").substr(1) + command});
  }
  return told;
}

}  // namespace Host
