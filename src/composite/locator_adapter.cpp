#include "composite/locator_adapter.h"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// ---- The adapters of the process ---------------------------------------------------------------

namespace {

struct Registry {
  HmCriticalSection lock;
  struct Entry {
    String key, locator_name;
    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<LocatorAdapter> adapter;
  };
  std::vector<Entry> adapters;

  void ReleaseUnused() {
    decltype(adapters) kept, unused;
    const HmAutoLock guard(lock);
    for (auto& each : adapters) {
      const bool is_used = each.adapter->AddRef() > 2;
      each.adapter->Release();
      (is_used ? kept : unused).push_back(std::move(each));
    }
    adapters = std::move(kept);
  }
};
Lasting<Registry> registry;
const UnusedObjects unused_adapters([] { registry->ReleaseUnused(); });

}  // namespace

HRESULT LocatorAdapter::GetSharedAdapter(ILocatorWorkspace* workspace, const String& locator_name,
                                         const String& key, ILocator* opened, ILocator** out) {
  if (!workspace || !out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    const HmAutoLock guard(registry->lock);  // two brokers that ask at once get the same one
    ComPtr<ILocator> locator(opened);
    if (!locator) Check(workspace->GetLocator(locator_name.c_str(), locator.Out()));
    if (!locator) return E_FAIL;
    if (key.empty()) return locator.CopyTo(out);
    for (const Registry::Entry& known : registry->adapters) {
      if (known.key == key && known.locator_name == locator_name &&
          IsSameLocatorWorkspace(known.workspace.Get(), workspace)) {
        return known.adapter.CopyTo(out);
      }
    }
    const ComPtr<LocatorAdapter> adapter = MakeObject<LocatorAdapter>();
    SetErrorInfo(nullptr);
    if (const HRESULT hr = adapter->Initialize(locator.Get()); Failed(hr)) {
      return ExplainFailure(hr, u"The locator \"" + locator_name +
                                    u"\" cannot be copied, and so it can have no \"Adapter\".");
    }
    registry->adapters.push_back({key, locator_name, ComPtr(workspace), adapter});
    return adapter.CopyTo(out);
  });
}

HRESULT LocatorAdapter::Initialize(ILocator* locator) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    const HmAutoLock guard(lock_);
    if (locator_) return S_OK;
    const auto source = QueryFor<IClone>(locator);
    if (!source) return E_NOINTERFACE;
    std::array<Copy, kCopies> copies;
    for (Copy& copy : copies) {
      ComPtr<IUnknown> clone;
      Check(source->Clone(clone.Out()));
      copy.locator = QueryFor<ILocator>(clone.Get());
      if (!copy.locator) return E_NOINTERFACE;
    }
    copies_ = std::move(copies);
    locator_ = ComPtr(locator);
    return S_OK;
  });
}

HRESULT LocatorAdapter::Run(const std::function<HRESULT()>& call) {
  const HmAutoLock guard(lock_);
  return Guard(call);
}

// ---- Settings ----------------------------------------------------------------------------------

HRESULT LocatorAdapter::Change(const Setting& setting) {
  return Run([&] {
    const Variant before = setting.get(locator_.Get());
    const HRESULT hr = setting.set(locator_.Get());
    if (!VariantEqual(before, setting.get(locator_.Get()))) TellCopies(setting);
    return hr;
  });
}

HRESULT LocatorAdapter::GetProperties(IPropertySet** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> now;
    const HRESULT hr = Call(locator_.Get(), &ILocatorImpl::GetProperties, now.Out());
    return Failed(hr) || !now ? hr : CopyPropertySet(now.Get(), out);
  });
}

HRESULT LocatorAdapter::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  return Run([&] {
    // Copies: a locator may hand out its own set, which then changes.
    const auto read = [&](ComPtr<IPropertySet>* out) {
      ComPtr<IPropertySet> now;
      const HRESULT hr = Call(locator_.Get(), &ILocatorImpl::GetProperties, now.Out());
      return Failed(hr) ? hr : CopyPropertySet(now.Get(), out->Out());
    };
    ComPtr<IPropertySet> before, after, given;
    Check(read(&before));
    Check(CopyPropertySet(properties, given.Out()));
    Check(Call(locator_.Get(), &ILocatorImpl::SetProperties, properties));
    if (Succeeded(read(&after)) && SameContent(before.Get(), after.Get())) return S_OK;

    int32_t factor = 1;
    GetPropertyAsLong(properties, u"RequestTimeout", &factor, 1);
    longest_wait_ = 2000u * static_cast<uint32_t>(std::clamp(factor, 1, 1'000'000));
    static constexpr char kName = 0;
    TellCopies({&kName,
                {},
                [given](IUnknown* locator) {
                  return Call(locator, &ILocatorImpl::SetProperties, given.Get());
                },
                {}});
    return S_OK;
  });
}

void LocatorAdapter::TellCopies(const Setting& setting) {
  answers_.clear();
  ++generation_;
  const HmAutoLock guard(copies_lock_);
  std::erase_if(changes_, [&](const NumberedChange& change) {
    return change.setting.name == setting.name && change.setting.field == setting.field;
  });
  changes_.push_back({++change_count_, setting});
}

// ---- Answers that are remembered ---------------------------------------------------------------

template <class T>
bool LocatorAdapter::FindAnswer(IPropertySet* question, T** out) {
  for (const Answer& known : answers_) {
    VARIANT_BOOL is_same = VARIANT_FALSE;
    if (Failed(known.question->IsEqual(question, &is_same)) || !is_same) continue;
    return Succeeded(CloneAs(known.answer.Get(), out));
  }
  return false;
}

void LocatorAdapter::KeepAnswer(IPropertySet* question, IUnknown* answer) {
  Answer known;
  Check(CopyPropertySet(question, known.question.Out()));
  Check(CloneObject(answer, known.answer.Out()));
  std::erase_if(answers_, [&](const Answer& other) {
    return SameContent(other.question.Get(), known.question.Get());
  });
  if (answers_.size() == kMaxAnswers) answers_.pop_back();
  answers_.push_front(std::move(known));
}

// ---- Requests ----------------------------------------------------------------------------------

HRESULT LocatorAdapter::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address) return E_INVALIDARG;
  return GuardOut(match, [&] {
    uint64_t generation;
    {
      const HmAutoLock guard(lock_);
      if (FindAnswer(address, match)) return S_OK;
      generation = generation_;
    }
    ComPtr<IPropertySet> answer;
    const HRESULT hr = MatchWithCopy(address, answer.Out());
    if (answer && Succeeded(hr)) {
      const HmAutoLock guard(lock_);
      // Settings may have changed meanwhile.
      if (generation == generation_) KeepAnswer(address, answer.Get());
    }
    *match = answer.Detach();
    return hr;
  });
}

HRESULT LocatorAdapter::BringUpToDate(Copy* copy) {
  std::vector<NumberedChange> news;
  {
    const HmAutoLock guard(copies_lock_);
    for (const NumberedChange& change : changes_) {
      if (change.number > copy->last_change) news.push_back(change);
    }
  }
  for (const NumberedChange& change : news) {
    if (const HRESULT hr = change.setting.set(copy->locator.Get()); Failed(hr)) return hr;
    copy->last_change = change.number;
  }
  return S_OK;
}

HRESULT LocatorAdapter::MatchWithCopy(IPropertySet* address, IPropertySet** match) {
  struct Lease {
    LocatorAdapter* adapter;
    Copy* copy;
    ~Lease() {
      if (copy == adapter->copies_.end()) return;
      const HmAutoLock guard(adapter->copies_lock_);
      copy->is_busy = false;
      adapter->has_free_copy_.notify_one();
    }
  } lease{this, copies_.end()};
  {
    std::unique_lock guard(copies_lock_);
    has_free_copy_.wait_for(guard, std::chrono::milliseconds(longest_wait_), [&] {
      lease.copy = std::ranges::find(copies_, false, &Copy::is_busy);
      return lease.copy != copies_.end();
    });
    if (lease.copy == copies_.end()) return S_FALSE;
    lease.copy->is_busy = true;
  }
  Check(BringUpToDate(lease.copy));
  return Call(lease.copy->locator.Get(), &IAddressGeocoding::GeocodeAddress, address, match);
}

template <class I>
HRESULT LocatorAdapter::FindCandidates(IPropertySet* address,
                                       HRESULT (I::*find)(IPropertySet*, IArray**),
                                       const char16_t* kind, IArray** out) {
  if (!address) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> question;
    Check(CopyPropertySet(address, question.Out()));
    Check(question->SetProperty(kind, Variant(u"")));
    if (FindAnswer(question.Get(), out)) return S_OK;
    ComPtr<IArray> answer;
    const HRESULT hr = Call(locator_.Get(), find, address, answer.Out());
    if (Succeeded(hr) && answer) KeepAnswer(question.Get(), answer.Get());
    *out = answer.Detach();
    return hr;
  });
}

HRESULT LocatorAdapter::FindCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates::FindCandidates, u"All candidates", out);
}
HRESULT LocatorAdapter::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates2::FindMatchingCandidates, u"Matching only",
                        out);
}

HRESULT LocatorAdapter::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                       IPropertySet** out) {
  if (!point) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  return Run([&] {
    double x, y;
    Check(point->GetXY(&x, &y));
    ComPtr<ISpatialReference> reference;  // the same numbers are another place in another one
    point->GetSpatialReference(reference.Out());
    const ComPtr<IPropertySet> question = NewPropertySet();
    Check(question->SetProperty(u"Point", Variant(Format(u"%f%f", x, y))));
    Check(question->SetProperty(u"Reference", Variant(reference)));
    if (intersection) Check(question->SetProperty(u"Intersection", Variant(u"")));
    if (FindAnswer(question.Get(), out)) return S_OK;
    ComPtr<IPropertySet> answer;
    const HRESULT hr =
        Call(locator_.Get(), &IReverseGeocoding::ReverseGeocode, point, intersection, answer.Out());
    if (hr == S_OK && answer) KeepAnswer(question.Get(), answer.Get());
    *out = answer.Detach();
    return hr;
  });
}

HRESULT LocatorAdapter::GetMatchFields(IFields** out) {
  if (!out) return E_POINTER;
  return Run([&] {
    const auto geocoding = QueryFor<IAddressGeocoding>(locator_.Get());
    return geocoding ? geocoding->GetMatchFields(out) : E_FAIL;
  });
}

HRESULT LocatorAdapter::MatchTable(ITable* input, const char16_t* address_fields,
                                   const char16_t* where_clause, IUnknown* output,
                                   const char16_t* output_fields, IPropertySet* fields_to_copy,
                                   ITrackCancel* tracker) {
  if (!input || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_INVALIDARG;
  }
  return Guard([&] {
    Copy copy;
    Check(Run([&] { return CloneAs(locator_.Get(), copy.locator.Out()); }));
    Check(BringUpToDate(&copy));
    const auto geocoding = QueryFor<IAddressGeocoding>(copy.locator.Get());
    return geocoding ? geocoding->MatchTable(input, address_fields, where_clause, output,
                                             output_fields, fields_to_copy, tracker)
                     : E_FAIL;
  });
}

}  // namespace Vrel
