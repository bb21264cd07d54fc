// What completes an input. The locator's completer searches; the locator only says where the
// request comes from and where its rows lead to.
#include <algorithm>

#include "locators/base/magic_key.h"
#include "locators/file/orimund_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// The same request with its location in the given coordinates. A host may send one request to many
// locators at once, so it is never changed.
ComPtr<IPropertySet> ProjectLocation(IPropertySet* request, ISpatialReference* reference) {
  const auto location = ReadGeometry<IPoint>(request, u"location", reference);
  if (!location) return ComPtr(request);
  ComPtr<IPropertySet> copy;
  Check(CloneAs(request, copy.Out()));
  Check(copy->SetProperty(u"location", Variant(location)));
  return copy;
}

// The words of a label or an address. Only labels have a comma before the postal code.
StringArray WordsOf(std::u16string_view address) {
  return DelimitedList(address, u", ", /*trim=*/false, /*drop_empty=*/true);
}

bool AreEqual(const String& a, const String& b) { return CompareNoCase(a, b) == 0; }

bool BeginsWith(std::u16string_view address, std::u16string_view label) {
  const StringArray words = WordsOf(address), wanted = WordsOf(label);
  return wanted.size() <= words.size() &&
         std::equal(wanted.begin(), wanted.end(), words.begin(), AreEqual);
}

// How a house differs from the one that a label names, the more important first.
struct Difference {
  bool is_elsewhere = false;  // the address lacks the end of the label: its postal code
  uint64_t number = 0;        // between the first words that differ, if both are numbers
  auto operator<=>(const Difference&) const = default;
};

Difference Compare(std::u16string_view address, std::u16string_view label) {
  Difference difference;
  const std::u16string_view end = label.substr(label.find_last_of(u" ,") + 1);
  difference.is_elsewhere = FindNoCase(address, end) == String::npos;
  const StringArray words = WordsOf(address), wanted = WordsOf(label);
  const auto [word, other] = std::ranges::mismatch(words, wanted, AreEqual);
  if (word != words.end() && other != wanted.end() && IsDigit(word->front()) &&
      IsDigit(other->front())) {
    const auto x = ToNumber<uint64_t>(*word), y = ToNumber<uint64_t>(*other);
    difference.number = x < y ? y - x : x - y;
  }
  return difference;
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
  return BeginsWith(address, text);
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
  if (BeginsWith(by_text, line)) return asked;
  MagicKeyRecord house_key;
  house_key.sub_source_name = opened_->name;
  const auto ask_for = [&](uint32_t record) {
    house_key.record_id = record;
    Check(asked->SetProperty(u"magicKey", Variant(MagicKey::Encode(house_key))));
  };
  // The houses that are as near as any: for a label without a number all of its street.
  Difference least{true, UINT64_MAX};
  std::vector<uint32_t> nearest = {records[0]};
  for (const uint32_t record : records) {
    ask_for(record);
    const String address = find_address();
    if (std::ranges::none_of(address, IsDigit)) continue;  // it has no place, or no number
    if (CompareNoCase(by_text, address) == 0) {
      // The text alone has found this neighbour, and its answer says that it is one.
      Check(asked->RemoveProperty(u"magicKey"));
      return asked;
    }
    const Difference difference = Compare(address, line);
    if (difference > least) continue;
    if (difference < least) nearest.clear();
    least = difference;
    nearest.push_back(record);
  }
  ask_for(nearest[nearest.size() / 2]);
  return asked;
}

HRESULT OrimundLocator::Suggest(IPropertySet* request, IArray** out) {
  const Turn turn(lock_);
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = BeginRequest(); Failed(hr)) return hr;
  return Answer([&] {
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
