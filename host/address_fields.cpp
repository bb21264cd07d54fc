/*
 * Gathers the columns that fill each field of a request and joins their texts where a field has
 * several. All pieces are added first; Table() then swaps the table for one with the joined
 * columns, which List() names. Spoilt house numbers are counted while the joins run.
 */
#include "address_fields.h"

#include <algorithm>

#include "columns.h"
#include "made_columns.h"

namespace Host {

AddressFields::AddressFields(const ComPtr<ITable>& table, const StringArray& names)
    : table_(table) {
  for (const String& name : names) fields_.push_back({name});
}

void AddressFields::Add(const String& field, const Piece& piece) {
  Field& to = *std::ranges::find(fields_, field, &Field::name);
  if (std::ranges::count(to.pieces, piece.column, &Piece::column) > 0) return;
  to.pieces.push_back(piece);
  // A single piece is read from its own column. From the second on, the field needs a new name:
  // "Street" becomes "Street_" where the table has a "Street" already.
  to.column = to.IsJoined() ? field : piece.column;
  while (to.IsJoined() && FindField(table_.Get(), to.column.c_str()) >= 0) to.column += u'_';
}

StringArray AddressFields::Columns(const String& field) const {
  StringArray columns;
  for (const Piece& piece : std::ranges::find(fields_, field, &Field::name)->pieces) {
    columns.push_back(piece.column);
  }
  return columns;
}

String AddressFields::List() const {
  String list;
  for (const Field& field : fields_) {
    // A field without a column keeps its comma, since a column's position tells its field.
    if (&field != &fields_[0]) list += u',';
    if (!field.column.empty()) list += ListedName(field.column);
  }
  return list;
}

String AddressFields::Field::TextOf(const StringArray& texts) const {
  String text;
  for (size_t i = 0; i < pieces.size(); ++i) {
    // Ends the text here, so later pieces are left out too, spare or not.
    if (pieces[i].is_spare && HasNumberAndStreet(text)) break;
    if (texts[i].empty() || (pieces[i].is_number && IsSpoiltNumber(texts[i]))) continue;
    Append(&text, texts[i], pieces[i].before);
  }
  return text;
}

std::string AddressFields::TellSpoiltNumbers() const {
  return spoilt_->rows == 0 ? "" : TellOddNumbers(*spoilt_);
}

ITable* AddressFields::Table() {
  std::vector<MadeColumn> joined;
  for (const Field& field : fields_) {
    if (!field.IsJoined()) continue;
    const StringArray columns = Columns(field.name);
    // The join holds a copy of the field and a share of the counter, so it does not depend on this
    // object.
    const auto join = [field, columns, spoilt = spoilt_](const StringArray& texts) {
      if (field.pieces[0].is_number) spoilt->Add(columns, {texts[0]}, IsSpoiltNumber);
      return field.TextOf(texts);
    };
    joined.push_back({field.column, columns, join});
  }
  if (!joined.empty()) table_ = WithMadeColumns(table_, std::move(joined));
  return table_.Get();
}

}  // namespace Host
