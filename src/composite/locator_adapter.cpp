/*
 * Shares one locator among many callers. Requests go through Remember, which looks for an equal
 * question among the stored answers and asks only when there is none. Single matches then run in
 * parallel on leased copies, while candidate searches and reverse geocoding use the locator itself
 * under lock_. A change that takes effect raises generation_, which both drops the stored answers
 * and marks the copies as outdated. Where two locks are nested, lock_ is taken before
 * answers_lock_; keep that order.
 */
#include "composite/locator_adapter.h"

#include <algorithm>
#include <chrono>
#include <mutex>

#include "composite/participant_rows.h"
#include "module/com/module.h"
#include "module/core/objects_in_use.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// ---- The adapters of the process ---------------------------------------------------------------

namespace {

Lasting<ObjectsInUse<const SharedLocator>> shared_locators;
const UnusedObjects unused_locators([] { shared_locators->Clean(); });

}  // namespace

std::shared_ptr<const SharedLocator> GetSharedAdapter(const String& key, ILocator* locator) {
  const NamedBy by = OnBehalfOf::Current();
  ComPtr<IPropertySet> now, properties;
  if (const auto face = QueryFor<ILocatorImpl>(locator)) Check(face->GetProperties(now.Out()));
  const auto fits = [&](const SharedLocator& known) {
    return known.key == key && known.by == by && SameContent(known.properties.Get(), now.Get());
  };
  if (auto known = shared_locators->Find(fits)) return known;
  ComPtr<LocatorAdapter> adapter;
  // An error text left by an earlier call would otherwise still be there when the failure below is
  // explained.
  SetErrorInfo(nullptr);
  const HRESULT hr = Guard([&] { adapter = MakeObject<LocatorAdapter>(locator); });
  if (Failed(hr)) {
    throw StatusError{
        ExplainFailure(hr, u"It cannot be copied, and so it can have no \"Adapter\".")};
  }
  // The entry keeps this copy and not `now`, which may be the locator's own set: later changes to
  // that would alter what the entry is found by.
  Check(adapter->GetProperties(properties.Out()));
  const SharedLocator own{key, by, properties, adapter};
  // Another thread can add a fitting locator between Find and this call, so the same test is
  // passed along.
  return shared_locators->Add(std::make_shared<const SharedLocator>(own), fits);
}

LocatorAdapter::LocatorAdapter(ILocator* locator) : locator_(locator) {
  // Made at once so that a locator that cannot be copied fails here and not at its first match.
  // The copy keeps generation 0 while generation_ starts at 1, so its first match still brings it
  // up to date.
  Check(CloneAs(locator, copies_[0].locator.Out()));
}

HRESULT LocatorAdapter::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IUnknown> face;
  // ITableGeocoding is answered even when the locator lacks it, since MatchTable and NewRowMatcher
  // need only a copy and can do without that interface.
  const bool is_own =
      iid == IUnknown::kIid || iid == ILocator::kIid || iid == ITableGeocoding::kIid;
  if (!is_own && Failed(locator_->QueryInterface(iid, reinterpret_cast<void**>(face.Out())))) {
    return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

HRESULT LocatorAdapter::Run(const std::function<HRESULT()>& call) {
  // Methods that run under this lock call GetProperties, which comes back here, so the lock must
  // let the thread that holds it enter again.
  const HmAutoLock guard(lock_);
  return Guard(call);
}

// ---- Settings ----------------------------------------------------------------------------------

uint64_t LocatorAdapter::CountSettingChanges() {
  const auto changes = locator_.As<ISettingChanges>();
  return changes ? changes->CountSettingChanges() : 0;
}

HRESULT LocatorAdapter::ReadSetting(const LocatorSetting& setting, Variant* out) {
  return out ? Run([&] { return setting.get(locator_.Get(), out); }) : E_POINTER;
}

HRESULT LocatorAdapter::WriteSetting(const LocatorSetting& setting, const Variant& value) {
  return Run([&] {
    Variant before, after;
    setting.get(locator_.Get(), &before);
    const HRESULT hr = setting.set(locator_.Get(), value);
    setting.get(locator_.Get(), &after);
    // Compares what the locator reports before and after, not the value passed in. Writing 80 over
    // 80 keeps the answers, and a call that fails but still changed something drops them.
    if (!(before == after)) ForgetAnswers();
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
    ComPtr<IPropertySet> before, after;
    Check(GetProperties(before.Out()));
    Check(Call(locator_.Get(), &ILocatorImpl::SetProperties, properties));
    // If the properties cannot be read back, they count as changed.
    if (Succeeded(GetProperties(after.Out())) && SameContent(before.Get(), after.Get())) {
      return S_OK;
    }
    int32_t factor = 1;
    GetPropertyAsLong(properties, u"RequestTimeout", &factor, 1);
    // A factor of 30 gives 60,000 ms, and 0 or less counts as 1. The upper bound gives
    // 2,000,000,000, which still fits into 32 bits.
    longest_wait_ = 2000u * static_cast<uint32_t>(std::clamp(factor, 1, 1'000'000));
    ForgetAnswers();
    return S_OK;
  });
}

// With new properties a copy opens its data anew, with a setting it does not.
void LocatorAdapter::BringUpToDate(Copy* copy) {
  if (copy->generation == generation_) return;
  // WriteSetting and SetProperties raise generation_ while they hold this lock, so the values
  // copied below and the generation noted at the end belong together.
  const HmAutoLock guard(lock_);
  if (!copy->locator) Check(CloneAs(locator_.Get(), copy->locator.Out()));
  for (const LocatorSetting* setting : kLocatorSettings) {
    Variant wanted, present;
    setting->get(locator_.Get(), &wanted);
    setting->get(copy->locator.Get(), &present);
    if (!(present == wanted)) setting->set(copy->locator.Get(), wanted);
  }
  ComPtr<IPropertySet> wanted, present;
  Check(GetProperties(wanted.Out()));
  Check(Call(copy->locator.Get(), &ILocatorImpl::GetProperties, present.Out()));
  if (!SameContent(present.Get(), wanted.Get())) {
    Check(Call(copy->locator.Get(), &ILocatorImpl::SetProperties, wanted.Get()));
  }
  // Reached only when the checked steps have succeeded. After a failure the old number stays, and
  // the next match on this copy tries again.
  copy->generation = generation_;
}

// ---- Answers that are remembered ---------------------------------------------------------------

void LocatorAdapter::ForgetAnswers() {
  const HmAutoLock guard(answers_lock_);
  answers_.clear();
  // Raised under the same lock as the clearing, so KeepAnswer cannot put an outdated answer in
  // between the two.
  ++generation_;
}

bool LocatorAdapter::FindAnswer(IPropertySet* question, IUnknown** out) {
  const HmAutoLock guard(answers_lock_);
  for (const Answer& known : answers_) {
    if (!SameContent(known.question.Get(), question)) continue;
    // An answer that cannot be cloned counts as not found, so the locator is asked again. A hit
    // does not move the entry forward: age decides what is dropped, not use.
    return Succeeded(CloneObject(known.answer.Get(), out));
  }
  return false;
}

void LocatorAdapter::KeepAnswer(IPropertySet* question, IUnknown* answer, uint64_t generation) {
  Answer known;
  Check(CopyPropertySet(question, known.question.Out()));
  Check(CloneObject(answer, known.answer.Out()));
  const HmAutoLock guard(answers_lock_);
  if (generation != generation_) return;  // settings have changed meanwhile
  // Two threads can miss the same question and both ask it; the later answer replaces the earlier
  // one, so a question is stored once.
  std::erase_if(answers_, [&](const Answer& other) {
    return SameContent(other.question.Get(), known.question.Get());
  });
  // With 200 answers stored, the oldest at the back makes room for the new one.
  if (answers_.size() == kMaxAnswers) answers_.pop_back();
  answers_.push_front(std::move(known));
}

template <class T, class Ask>
HRESULT LocatorAdapter::Remember(IPropertySet* question, T** out, const Ask& ask) {
  return Guard([&] {
    // Read before asking. If it is 4 here and a setting raises it to 5 during the request, the
    // caller still gets the answer, but KeepAnswer does not store it.
    const uint64_t generation = generation_;
    ComPtr<IUnknown> known;
    if (FindAnswer(question, known.Out())) return known.As<T>().CopyTo(out);
    ComPtr<T> answer;
    const HRESULT hr = ask(answer.Out());
    // S_FALSE is passed on but not stored, so a match that found all copies busy is tried afresh
    // next time.
    if (hr == S_OK && answer) KeepAnswer(question, answer.Get(), generation);
    *out = answer.Detach();
    return hr;
  });
}

// ---- Requests ----------------------------------------------------------------------------------

HRESULT LocatorAdapter::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address) return E_INVALIDARG;
  if (!match) return E_POINTER;
  *match = nullptr;
  return Remember(address, match,
                  [&](IPropertySet** answer) { return MatchWithCopy(address, answer); });
}

HRESULT LocatorAdapter::MatchWithCopy(IPropertySet* address, IPropertySet** match) {
  struct Lease {
    LocatorAdapter* adapter;
    Copy* copy;
    // Gives the copy back on every way out, also when BringUpToDate throws. The lease is declared
    // outside the block below, so the guard there has released copies_lock_ before it is taken
    // here.
    ~Lease() {
      if (copy == adapter->copies_.end()) return;
      const HmAutoLock guard(adapter->copies_lock_);
      copy->is_busy = false;
      adapter->has_free_copy_.notify_one();
    }
  } lease{this, copies_.end()};
  {
    std::unique_lock guard(copies_lock_);
    // The condition is tested before the first wait and once more at the timeout, each time
    // setting lease.copy anew. It stays at the end only if no copy was free at the last test.
    has_free_copy_.wait_for(guard, std::chrono::milliseconds(longest_wait_), [&] {
      lease.copy = std::ranges::find(copies_, false, &Copy::is_busy);
      return lease.copy != copies_.end();
    });
    if (lease.copy == copies_.end()) return S_FALSE;
    lease.copy->is_busy = true;
  }
  // The lease alone protects the copy from here on, so up to ten matches can run without holding
  // copies_lock_.
  BringUpToDate(lease.copy);
  return Call(lease.copy->locator.Get(), &IAddressGeocoding::GeocodeAddress, address, match);
}

template <class I>
HRESULT LocatorAdapter::FindCandidates(IPropertySet* address,
                                       HRESULT (I::*find)(IPropertySet*, IArray**),
                                       const char16_t* kind, IArray** out) {
  if (!address) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = nullptr;
  return Guard([&] {
    ComPtr<IPropertySet> question;
    Check(CopyPropertySet(address, question.Out()));
    // The marker keeps the questions apart: one address can have a stored match, a list of all
    // candidates and a list of matching ones. It goes into a copy, so neither the caller nor the
    // locator sees it.
    Check(question->SetProperty(kind, Variant(u"")));
    return Remember(question.Get(), out,
                    [&](IArray** answer) { return Forward(find, address, answer); });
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
  return Guard([&] {
    double x, y;
    Check(point->GetXY(&x, &y));
    ComPtr<ISpatialReference> reference;  // the same numbers are another place in another one
    point->GetSpatialReference(reference.Out());
    const ComPtr<IPropertySet> question = NewPropertySet();
    // With the six decimals of %f, x = 1.5 and y = 2 give "1.5000002.000000". Six digits after the
    // first point end x, so no separator is needed. Points that agree to six decimals share an
    // answer.
    Check(question->SetProperty(u"Point", Variant(Format(u"%f%f", x, y))));
    Check(question->SetProperty(u"Reference", Variant(reference)));
    if (intersection) Check(question->SetProperty(u"Intersection", Variant(u"")));
    return Remember(question.Get(), out, [&](IPropertySet** answer) {
      return Forward(&IReverseGeocoding::ReverseGeocode, point, intersection, answer);
    });
  });
}

HRESULT LocatorAdapter::MatchTable(ITable* input, const char16_t* address_fields,
                                   const char16_t* where_clause, IUnknown* output,
                                   const char16_t* output_fields, IPropertySet* fields_to_copy,
                                   ITrackCancel* tracker) {
  // where_clause and tracker may be null and are passed on as they are.
  if (!input || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_INVALIDARG;
  }
  return Guard([&] {
    ComPtr<ILocator> copy;
    // Only the copying holds lock_. The table itself runs without it, so a long one does not hold
    // up other callers.
    Check(Run([&] { return CloneAs(locator_.Get(), copy.Out()); }));
    return Call(copy.Get(), &IAddressGeocoding::MatchTable, input, address_fields, where_clause,
                output, output_fields, fields_to_copy, tracker);
  });
}

HRESULT LocatorAdapter::NewRowMatcher(IRowMatcher** out) {
  return GuardOut(out, [&] {
    ComPtr<ILocator> copy;
    Check(Run([&] { return CloneAs(locator_.Get(), copy.Out()); }));
    const auto table = copy.As<ITableGeocoding>();
    // A locator without table support of its own gets its rows matched through SingleRequests, on
    // the same private copy.
    return table ? table->NewRowMatcher(out)
                 : MakeObject<SingleRequests>(copy.Get()).CopyTo<IRowMatcher>(out);
  });
}

}  // namespace Vrel
