// What completes an input. The locator's completer searches; the locator only says where the
// request comes from and where its rows lead to.
#include <algorithm>

#include "locators/base/magic_key.h"
#include "locators/file/orimund_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// The same request with its location in the given coordinates. A host may send one request to many
// locators at once, so it is never changed.
ComPtr<IPropertySet> ProjectLocation(IPropertySet* request, ISpatialReference* reference) {
  Variant location;
  if (request->GetProperty(u"location", location.Out()) != S_OK || location.Kind() != VT_UNKNOWN) {
    return ComPtr(request);
  }
  const ComPtr<IPoint> point = ObjectOf<IPoint>(location);
  if (!point) throw StatusError{E_NOINTERFACE};
  ComPtr<IPoint> projected;
  ComPtr<IPropertySet> copy;
  Check(CloneAs(point.Get(), projected.Out()));
  Check(projected->Project(reference));
  Check(CloneAs(request, copy.Out()));
  Check(copy->SetProperty(u"location", Variant(projected)));
  return copy;
}

// How far apart the first numbers are in which the addresses differ: 2 for "44 Elm St, Ulm" and
// "46 Elm St, Ulm 89073".
uint64_t HouseDistance(std::u16string_view a, std::u16string_view b) {
  const auto next = [](std::u16string_view* text, uint64_t* number) {
    const auto begin = std::ranges::find_if(*text, IsDigit);
    const auto end = std::find_if_not(begin, text->end(), IsDigit);
    *number = ToNumber<uint64_t>(std::u16string_view(begin, end));
    *text = std::u16string_view(end, text->end());
    return begin != end;
  };
  for (uint64_t x, y; next(&a, &x) && next(&b, &y);) {
    if (x != y) return x < y ? y - x : x - y;
  }
  return 0;
}

}  // namespace

ICompleter* OrimundLocator::GetCompleter() {
  if (!completer_) completer_ = opened_->completer ? opened_->completer : CreateCompleter(*opened_);
  return completer_.Get();
}

OrimundLocator::PickedText OrimundLocator::ReadPickedText(IPropertySet* request) const {
  PickedText picked;
  String text;
  if (Failed(GetPropertyAsString(request, u"magicKey", &text)) || text.empty()) return picked;
  MagicKeyRecord key;
  MagicKey::Decode(text, &key);
  if (key.record_id != MagicKeyRecord::kNone) return picked;  // the record identifies the answer
  picked.text = context_->ReadLine(request);
  int32_t wanted = 0;
  GetPropertyAsLong(request, kPickedAnswer, &wanted);
  picked.wanted = static_cast<PickedAnswer>(wanted);
  return picked;
}

bool OrimundLocator::PickedText::IsAnsweredBy(IPropertySet* answer) const {
  String address;
  if (text.empty() || Failed(GetPropertyAsString(answer, u"Match_addr", &address))) return true;
  return CompareNoCase(address.substr(0, text.size()), text) == 0;
}

ComPtr<IPropertySet> OrimundLocator::FollowSuggestion(IPropertySet* request,
                                                      const PickedText& picked) {
  const String& line = picked.text;
  ComPtr<IPropertySet> asked;
  if (line.empty() || picked.wanted == PickedAnswer::kItself) return asked;
  const ComPtr<ICompleter> completer(GetCompleter());
  const auto source = completer ? completer.As<ISuggestionRecords>() : nullptr;
  if (!source) return asked;

  std::vector<uint32_t> records;
  Check(source->FindRecords(line.c_str(), &records));
  if (records.empty()) return asked;
  Check(CopyPropertySet(request, asked.Out()));
  const auto find_address = [&] {
    ComPtr<IPropertySet> house;
    String address;
    Check(context_->GeocodeAddress(asked.Get(), house.Out()));
    GetPropertyAsString(house.Get(), u"Match_addr", &address);
    return address;
  };
  // The house may be there and lie just outside the cells of its street.
  Check(asked->RemoveProperty(u"magicKey"));
  const String by_text = find_address();
  if (CompareNoCase(by_text.substr(0, line.size()), line) == 0) return asked;
  MagicKeyRecord house_key;
  house_key.sub_source_name = opened_->name;
  const auto ask_for = [&](uint32_t record) {
    house_key.record_id = record;
    Check(asked->SetProperty(u"magicKey", Variant(MagicKey::Encode(house_key))));
  };
  uint64_t least = UINT64_MAX;
  uint32_t nearest = records[0];
  for (const uint32_t record : records) {
    ask_for(record);
    const String address = find_address();
    if (std::ranges::none_of(address, IsDigit)) continue;  // it has no place, or no number
    if (CompareNoCase(by_text, address) == 0) {
      // The text alone has found this neighbour, and its answer says that it is one.
      Check(asked->RemoveProperty(u"magicKey"));
      return asked;
    }
    const uint64_t distance = HouseDistance(line, address);
    if (distance >= least) continue;
    least = distance;
    nearest = record;
  }
  ask_for(nearest);
  return asked;
}

HRESULT OrimundLocator::Suggest(IPropertySet* request, IArray** out) {
  const Turn turn(lock_);
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = BeginRequest(); Failed(hr)) return hr;
  return Guard([&] {
    if (!GetCompleter()) return E_NOTIMPL;
    const ComPtr<IPropertySet> own = ProjectLocation(request, opened_->reference.Get());
    ComPtr<IArray> rows;
    const HRESULT hr = completer_->Suggest(own.Get(), rows.Out());
    if (Failed(hr)) return hr;
    const int32_t count = hr == S_OK ? CountOf(rows.Get()) : 0;
    for (int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> item;
      Check(rows->Element(i, item.Out()));
      const auto row = QueryFor<IPropertySet>(item.Get());
      if (!row) throw StatusError{E_INVALIDARG};
      String text;
      Check(GetPropertyAsString(row.Get(), u"magicKey", &text));
      MagicKeyRecord key;
      MagicKey::Decode(text, &key);
      if (!key.sub_source_name.empty()) {
        key.sub_source_name = opened_->name;
        key.build = opened_->build;
        Check(row->SetProperty(u"magicKey", Variant(MagicKey::Encode(key))));
      }
      row->SetProperty(u"Priority", Variant(style_.priority));
    }
    Check(rows.CopyTo(out));
    return hr;
  });
}

}  // namespace Vrel
