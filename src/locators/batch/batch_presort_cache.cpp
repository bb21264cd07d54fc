#include "locators/batch/batch_presort_cache.h"

#include <algorithm>

#include "interfaces/locators/address_inputs.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

HRESULT BatchInput::Next(IRow** out) {
  *out = nullptr;
  if (ended_ == S_OK) {
    HRESULT hr = cursor_->NextRow(out);
    if (hr == S_OK && !*out) hr = S_FALSE;
    row_count_ += hr == S_OK;
    if (hr == S_OK || hr == E_PENDING) return hr;
    ended_ = hr;
    if (Failed(hr)) GetErrorInfo(error_.Out());
  }
  if (error_) SetErrorInfo(error_.Get());
  return ended_;
}

HRESULT BatchPresortCache::Configure(IUnknown* locator, std::vector<int32_t>* inputs) {
  inputs->clear();
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    Check(GetLocatorPropertySet(locator, properties.Out()));
    const PropertyValue names = GetPropertyVariant(properties.Get(), u"BatchPresortInputs");
    if (!properties || Failed(names.status)) return S_OK;  // not asked for
    int32_t block_size = 0;
    GetPropertyAsLong(properties.Get(), u"BatchPresortCacheSize", &block_size, 50000);
    if (block_size == 0) return E_FAIL;
    block_size_ = block_size < 0 ? 50000 : block_size;

    const auto address = QueryFor<IAddressInputs>(locator);
    if (!address) return E_NOINTERFACE;
    ComPtr<IFields> fields;
    Check(address->GetAddressFields(fields.Out()));
    std::vector<int32_t> places;
    for (const String& name : names.texts) {
      int32_t place = FindField(fields.Get(), name.c_str());
      if (place < 0 && fields) fields->FindFieldByAlias(name.c_str(), &place);
      if (place < 0) return E_FAIL;
      places.push_back(place);
    }
    *inputs = std::move(places);
    return S_OK;
  });
}

HRESULT BatchPresortCache::NextRow(BatchInput& input, IRow** out, int32_t* number) {
  *out = nullptr;
  if (next_ == block_.size()) {
    if (const HRESULT hr = ReadBlock(input); block_.empty()) return hr;
    SortBlock();
  }
  auto& [row, its_number] = block_[next_++];
  *out = row.Detach();
  *number = its_number;
  return S_OK;
}

// Returns what ended the reading; the input repeats it at the next call.
HRESULT BatchPresortCache::ReadBlock(BatchInput& input) {
  block_.clear();
  next_ = 0;
  HRESULT hr = S_OK;
  for (ComPtr<IRow> row; block_.size() < block_size_ && (hr = input.Next(row.Out())) == S_OK;) {
    block_.emplace_back(std::move(row), input.row_count());
  }
  return hr;
}

void BatchPresortCache::SortBlock() {
  // All keys of a row as one text in which a shorter key comes first.
  std::vector<std::pair<String, size_t>> keys(block_.size());
  for (size_t i = 0; i < block_.size(); ++i) {
    keys[i].second = i;
    for (const int32_t column : key_columns_) {
      Variant value;
      if (column >= 0) block_[i].first->GetValue(column, value.Out());
      String text = VariantToText(value);
      MakeUpper(&text);
      keys[i].first += text;
      keys[i].first += u'\0';
    }
  }
  std::ranges::stable_sort(keys, [this](const auto& a, const auto& b) {
    return ascending_ ? a.first < b.first : b.first < a.first;
  });
  decltype(block_) sorted;
  sorted.reserve(block_.size());
  for (const auto& [key, place] : keys) sorted.push_back(std::move(block_[place]));
  block_ = std::move(sorted);
  ascending_ = !ascending_;
}

}  // namespace Vrel
