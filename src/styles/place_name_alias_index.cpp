#include "styles/place_name_alias_index.h"

#include <algorithm>
#include <numeric>

#include "module/values/objects.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"

namespace Vrel {

namespace LE {

HRESULT PlaceNameAliasIndex::Load(IUnknown* table_name, const String& alias_field,
                                  const StringArray& address_fields) {
  ComPtr<ITable> table;
  if (HRESULT hr = OpenName(table_name, table.Out()); Failed(hr)) return hr;

  StringArray names = {alias_field};
  names.insert(names.end(), address_fields.begin(), address_fields.end());
  auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  if (!filter) return E_FAIL;
  std::vector<int32_t> columns;
  for (const String& name : names) {
    int32_t column = -1;
    if (!name.empty()) {
      HRESULT hr = table->FindField(name.c_str(), &column);
      if (Succeeded(hr)) hr = filter->AddSubField(name.c_str());
      if (Failed(hr)) return hr;
    }
    columns.push_back(column);
    has_column_.push_back(column >= 0);
  }

  ComPtr<ICursor> cursor;
  HRESULT hr = table->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out());
  if (Failed(hr)) return hr;
  ComPtr<IRow> row;
  BString text;
  while ((hr = cursor->NextRow(row.Out())) == S_OK) {
    if (hr = RowGetValueAsString(row.Get(), columns[0], &text); Failed(hr)) return hr;
    if (text.IsNull()) return E_UNEXPECTED;
    AddText(text);
    for (size_t i = 1; i < columns.size(); ++i) {
      text = BString();
      if (columns[i] >= 0) hr = RowGetValueAsString(row.Get(), columns[i], &text);
      if (Failed(hr)) return hr;
      AddText(text);
    }
  }
  if (Failed(hr)) return hr;
  const size_t count = starts_.size() / columns.size();
  starts_.push_back(texts_.size());

  sorted_.resize(count);
  std::iota(sorted_.begin(), sorted_.end(), size_t{0});
  std::stable_sort(sorted_.begin(), sorted_.end(), [this](size_t a, size_t b) {
    return CompareNoCase(Text(a, 0), Text(b, 0)) < 0;
  });
  return S_OK;
}

namespace {

// Postal codes lose their leading zeros where a table keeps them as numbers.
std::u16string_view WithoutZeros(std::u16string_view text) {
  if (!std::all_of(text.begin(), text.end(), IsDigit)) return text;
  return TrimLeft(text, u"0");
}

}  // namespace

bool PlaceNameAliasIndex::Find(std::span<const String> keys,
                               std::vector<std::u16string_view>* address) const {
  address->clear();
  if (keys.empty() || keys.size() >= has_column_.size() || keys[0].empty()) return false;
  auto row = std::lower_bound(
      sorted_.begin(), sorted_.end(), keys[0],
      [this](size_t at, const String& alias) { return CompareNoCase(Text(at, 0), alias) < 0; });
  auto found = sorted_.end();
  for (; row != sorted_.end() && CompareNoCase(Text(*row, 0), keys[0]) == 0; ++row) {
    bool agrees = true;
    for (size_t i = 1; i < keys.size() && agrees; ++i) {
      agrees = keys[i].empty() || !has_column_[i + 1] ||
               CompareNoCase(WithoutZeros(Text(*row, i + 1)), WithoutZeros(keys[i])) == 0;
    }
    if (!agrees) continue;
    if (found != sorted_.end()) return false;
    found = row;
  }
  if (found == sorted_.end()) return false;
  for (size_t column = 1; column < has_column_.size(); ++column) {
    address->push_back(Text(*found, column));
  }
  return true;
}

std::u16string_view PlaceNameAliasIndex::Text(size_t row, size_t column) const {
  const size_t at = row * has_column_.size() + column;
  return std::u16string_view(texts_).substr(starts_[at], starts_[at + 1] - starts_[at]);
}

void PlaceNameAliasIndex::AddText(std::u16string_view text) {
  starts_.push_back(texts_.size());
  texts_ += text;
}

}  // namespace LE

}  // namespace Vrel
