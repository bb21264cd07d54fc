// What completes an input. The locator's completer searches; the locator only says where the
// request comes from and where its rows lead to.
#include <algorithm>
#include <cmath>
#include <optional>
#include <span>

#include "locators/base/magic_key.h"
#include "locators/file/orimund_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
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

// A label or an address.
struct Label {
  // Only labels have a comma before the postal code.
  explicit Label(std::u16string_view text)
      : words(DelimitedList(text, u", ", /*trim=*/false, /*drop_empty=*/true)) {
    if (words.empty() || !IsDigit(words[0].front())) return;
    String digits = words[0];
    std::erase(digits, u'-');
    std::u16string_view rest;
    const auto joined = ToNumber<double>(digits, &rest);
    const bool is_street = rest.size() > 1 && IsAlpha(rest[0]) && IsAlpha(rest[1]);  // 12th
    if (is_street) return;
    number = joined;
    first = ToNumber<double>(words[0], &rest);
  }
  std::span<const String> WithoutNumber() const { return std::span(words).subspan(number ? 1 : 0); }

  StringArray words;
  // Of the house. "37-52" may be 3752, or the houses from 37 on.
  std::optional<double> number, first;
};

// Whether an address is the one that a label names, which may lack its end.
bool BeginsWith(std::span<const String> address, std::span<const String> label) {
  return label.size() <= address.size() &&
         std::equal(label.begin(), label.end(), address.begin(),
                    [](const String& a, const String& b) { return CompareNoCase(a, b) == 0; });
}

constexpr double kHalfScore = 50;  // numbers by which a house is half as near

// How a house differs from the one that a label names, the more important first.
struct Difference {
  bool is_elsewhere = false;  // the address lacks the end of the label: its postal code
  double number = 0;          // how far apart the numbers are; across the street is farther
  auto operator<=>(const Difference&) const = default;
};

Difference Compare(const Label& address, const Label& label) {
  Difference difference;
  difference.is_elsewhere = std::ranges::none_of(address.words, [&](const String& word) {
    return CompareNoCase(word, label.words.back()) == 0;
  });
  if (label.number && address.number) {
    const double apart = std::min(std::abs(*label.number - *address.number),
                                  std::abs(*label.first - *address.number));
    difference.number = apart + (std::fmod(apart, 2) != 0 ? kHalfScore : 0);
  } else if (label.number) {
    difference.number = HUGE_VAL;
  }
  return difference;
}

// What locators that look for neighbours give them, so that hosts may rely on one limit.
double ScoreNeighbour(double distance) {
  constexpr double kMostLost = 4.31, kNext = 0.8;
  return LE::RoundToDigits(100 - kMostLost * (1 - kNext * std::exp2(-distance / kHalfScore)), 2);
}

}  // namespace

ICompleter* OrimundLocator::GetCompleter() {
  if (completer_) return completer_.Get();
  bool use = false;
  GetPropertyAsBool(opened_->definition->settings().definition.Get(), u"UseSuggestions", &use);
  const auto index = opened_->index.As<IDataManagerImpl>();
  if (use && index) {
    Check(index->CreateCompleter(opened_->definition.Get(), opened_->reference.Get(),
                                 completer_.Out()));
  }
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
  return BeginsWith(Label(address).words, Label(text).words);
}

ComPtr<IArray> OrimundLocator::PickedText::Arrange(IArray* candidates) const {
  const Label label(text);
  if (label.words.empty()) return ComPtr(candidates);
  std::vector<ComPtr<IPropertySet>> groups[3];
  for (const auto& candidate : ElementsOf<IPropertySet>(candidates)) {
    String address_text;
    GetPropertyAsString(candidate.Get(), u"Match_addr", &address_text);
    const Label address(address_text);
    const bool is_street = BeginsWith(address.WithoutNumber(), label.WithoutNumber());
    const bool is_named = BeginsWith(address.words, label.words);
    groups[is_named ? 0 : is_street ? 1 : 2].push_back(candidate);
  }
  const ComPtr<IArray> arranged = NewArray();
  for (const auto& group : groups) {
    for (const auto& candidate : group) Check(arranged->Add(candidate.Get()));
  }
  return arranged;
}

void OrimundLocator::FollowedPick::TellNeighbour(IPropertySet* answer) const {
  String type;
  if (!neighbour_score) return;
  Check(answer->SetProperty(u"Score", Variant(*neighbour_score)));
  GetPropertyAsString(answer, u"Addr_type", &type);
  if (type == u"PointAddress") {
    Check(answer->SetProperty(u"Addr_type", Variant(u"NearestAddress")));
  }
}

OrimundLocator::FollowedPick OrimundLocator::FollowSuggestion(IPropertySet* request,
                                                              const PickedText& picked,
                                                              MatchContext::Threshold threshold,
                                                              bool has_answer) {
  if (picked.text.empty() || picked.wanted == PickedAnswer::kItself) return {};
  std::vector<uint32_t> records;
  const HRESULT hr = Guard([&] {
    const ComPtr<ICompleter> completer(GetCompleter());
    const auto source = completer ? completer.As<ISuggestionRecords>() : nullptr;
    if (source) Check(source->FindRecords(picked.text.c_str(), &records));
  });
  // Suggestions that cannot be read hide no answer that the text has found.
  if (!has_answer) Check(hr);
  if (Failed(hr) || records.empty()) return {};
  const Label label(picked.text);
  FollowedPick followed;
  ComPtr<IPropertySet>& asked = followed.request;
  Check(CopyPropertySet(request, asked.Out()));
  const auto find_address = [&] {
    ComPtr<IPropertySet> house;
    String address;
    Check(context_->GeocodeAddress(asked.Get(), house.Out()));
    GetPropertyAsString(house.Get(), u"Match_addr", &address);
    return Label(address);
  };
  // The house may be there and lie just outside the cells of its street. Most locators also find its
  // neighbour by the text.
  Check(asked->RemoveProperty(u"magicKey"));
  if (BeginsWith(find_address().WithoutNumber(), label.WithoutNumber())) return followed;
  MagicKeyRecord house_key;
  house_key.sub_source_name = opened_->name;
  const auto ask_for = [&](uint32_t record) {
    house_key.record_id = record;
    Check(asked->SetProperty(u"magicKey", Variant(MagicKey::Encode(house_key))));
  };
  // The houses that are as near as any: for a label without a number all of its street.
  Difference least{true, HUGE_VAL};
  std::vector<uint32_t> nearest = {records[0]};
  for (const uint32_t record : records) {
    ask_for(record);
    const Label address = find_address();
    if (address.words.empty()) continue;  // it has no place
    const Difference difference = Compare(address, label);
    if (difference > least) continue;
    if (difference < least) nearest.clear();
    least = difference;
    nearest.push_back(record);
  }
  ask_for(nearest[nearest.size() / 2]);
  // A house that stands for its street is not the one that was picked, either.
  if (least.number == 0 && label.number) return followed;
  followed.neighbour_score = ScoreNeighbour(least.number);
  return *followed.neighbour_score < context_->GetLeastScore(threshold) ? FollowedPick() : followed;
}

// The locator may have been renamed since its suggestions were built.
void OrimundLocator::NameSource(IPropertySet* row) const {
  const String text = RequiredText(row, u"magicKey");
  MagicKeyRecord key;
  MagicKey::Decode(text, &key);
  if (key.sub_source_name.empty()) return;
  key.sub_source_name = opened_->name;
  key.build = opened_->build;
  Check(row->SetProperty(u"magicKey", Variant(MagicKey::Encode(key))));
}

HRESULT OrimundLocator::Suggest(IPropertySet* request, IArray** out) {
  const Turn turn(lock_);
  if (!request || !out) return E_POINTER;
  *out = nullptr;
  if (HRESULT hr = EnsureInitialized(); Failed(hr)) return hr;
  return Answer([&] {
    if (!GetCompleter()) return E_NOTIMPL;
    const ComPtr<IPropertySet> own = ProjectLocation(request, opened_->reference.Get());
    ComPtr<IArray> rows;
    const HRESULT hr = completer_->Suggest(own.Get(), rows.Out());
    if (Failed(hr)) return hr;
    // Only keys of places name a record, and with it this locator.
    const bool are_places = CompareNoCase(style_.type, u"POI") == 0;
    for (const auto& row : ElementsOf<IPropertySet>(hr == S_OK ? rows.Get() : nullptr)) {
      if (!row) throw StatusError{E_INVALIDARG};
      if (are_places) NameSource(row.Get());
      row->SetProperty(u"Priority", Variant(style_.priority));
    }
    Check(rows.CopyTo(out));
    return hr;
  });
}

}  // namespace Vrel
