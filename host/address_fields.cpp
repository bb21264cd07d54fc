#include "address_fields.h"

#include <algorithm>
#include <map>

#include "columns.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"

namespace Host {

AddressFields::AddressFields(const ComPtr<ITable>& table, const StringArray& names)
    : table_(table) {
  for (const String& name : names) fields_.push_back({name});
}

void AddressFields::Add(const String& field, const Piece& piece) {
  Field& to = *std::ranges::find(fields_, field, &Field::name);
  if (std::ranges::count(to.pieces, piece.column, &Piece::column) > 0) return;
  to.pieces.push_back(piece);
  to.column = to.IsJoined() ? field : piece.column;
  while (to.IsJoined() && FindField(table_.Get(), to.column.c_str()) >= 0) to.column += u'_';
}

StringArray AddressFields::Columns(const String& field) const {
  StringArray columns;
  for (const Field& each : fields_) {
    for (const Piece& piece : each.pieces) {
      if (field.empty() || each.name == field) columns.push_back(piece.column);
    }
  }
  return columns;
}

String AddressFields::List() const {
  String list;
  for (const Field& field : fields_) {
    if (&field != &fields_[0]) list += u',';
    if (!field.column.empty()) list += ListedName(field.column);
  }
  return list;
}

String AddressFields::Field::TextOf(const Row& row) const {
  String text;
  for (const Piece& piece : pieces) {
    if (piece.is_spare && HasNumberAndStreet(text)) break;
    const String part = row(piece.column);
    if (part.empty() || (piece.is_number && IsSpoiltNumber(part))) continue;
    text += (text.empty() ? u"" : piece.before) + part;
  }
  return text;
}

ComPtr<IPropertySet> AddressFields::Request(const Row& row) const {
  const ComPtr<IPropertySet> request = NewPropertySet();
  for (const Field& field : fields_) {
    request->SetProperty(field.name.c_str(), Variant(field.TextOf(row)));
  }
  return request;
}

ITable* AddressFields::Table() {
  if (std::ranges::none_of(fields_, &Field::IsJoined)) return table_.Get();
  const std::string sentence = "The columns of an address cannot be joined";
  const ComPtr<IFieldsEdit> fields = NewFields();
  std::map<String, int32_t> places;
  std::vector<int32_t> kept;
  ComPtr<IFields> old;
  Must(table_->get_Fields(old.Out()), sentence);
  ForEachField(old.Get(), [&](IField* field, const String& name, int32_t type) {
    const auto place = static_cast<int32_t>(places.size());
    places[name] = place;
    if (type == kFieldGeometry || type == kFieldIdentifier) return;
    fields->AddField(field);
    kept.push_back(place);
  });
  for (const Field& field : fields_) {
    if (field.IsJoined()) fields->AddField(NewField(field.column.c_str(), kFieldText).Get());
  }

  const auto to = CreateObject<ITable>(kScratchTableClass);
  Must(to.As<ITableCreation>()->Create(fields.Get()), sentence);
  ComPtr<ICursor> read, write;
  ComPtr<IRowBuffer> copy;
  ComPtr<IRow> row;
  Must(table_->OpenCursor(nullptr, VARIANT_TRUE, read.Out()), sentence);
  Must(to->OpenInsertCursor(VARIANT_TRUE, write.Out()), sentence);
  Must(to->NewRowBuffer(copy.Out()), sentence);
  Variant value;
  const Row text_of = [&](const String& column) {
    Must(row->GetValue(places[column], value.Out()), sentence);
    return TextIn(value);
  };
  HRESULT hr = S_OK;
  while ((hr = read->NextRow(row.Out())) == S_OK) {
    int32_t place = 0;
    for (const int32_t each : kept) {
      Must(row->GetValue(each, value.Out()), sentence);
      Must(copy->SetValue(place++, value), sentence);
    }
    for (const Field& field : fields_) {
      if (!field.IsJoined()) continue;
      Must(copy->SetValue(place++, Variant(field.TextOf(text_of))), sentence);
    }
    Must(write->InsertRow(copy.Get(), nullptr), sentence);
  }
  Must(hr, sentence);
  Must(write->Flush(), sentence);
  return (table_ = to).Get();
}

}  // namespace Host
