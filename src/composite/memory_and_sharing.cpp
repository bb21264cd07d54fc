// How the participants share the memory for their indexes, and whether a host may share the
// composite.
#include <algorithm>
#include <limits>

#include "composite/composite_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/sharing_analyzer.h"

namespace Vrel {

// ---- Memory ------------------------------------------------------------------------------------

namespace {

// Rounds down to whole units of 1024 bytes, so 1535 bytes give 1. From 2 TB on, the result stays
// at the largest int32_t instead of turning negative.
int32_t ToKilobytes(uint64_t bytes) {
  return static_cast<int32_t>(std::min<uint64_t>(bytes >> 10, std::numeric_limits<int32_t>::max()));
}

// False for a participant that does not tell its size.
bool GetIndexSize(const WL& participant, ComPtr<ILocatorMemMgr>* memory, int32_t* kilobytes) {
  *memory = participant.locator.As<ILocatorMemMgr>();
  *kilobytes = 0;
  return *memory && Succeeded((*memory)->GetIndexSizeKB(kilobytes));
}

}  // namespace

// The sum is kept in 64 bits and cut only at the end, so several large indexes cannot overflow it.
// A participant that does not tell its size adds nothing. SetMaxIndexCacheMemoryKB calls this with
// the lock already held, so a Turn must be able to nest within one thread.
HRESULT CompositeLocator::GetIndexSizeKB(int32_t* out) {
  const Turn turn(lock_);
  if (!out) return E_POINTER;
  int64_t total = 0;
  for (const auto& participant : setup_.participants) {
    ComPtr<ILocatorMemMgr> memory;
    int32_t size;
    if (GetIndexSize(*participant, &memory, &size)) total += size;
  }
  *out = static_cast<int32_t>(std::min<int64_t>(total, std::numeric_limits<int32_t>::max()));
  return S_OK;
}

// Splits the limit in proportion to the present index sizes. With a limit of 100000 and indexes of
// 50000 and 150000 the ratio is 0.5, and the participants get 25000 and 75000. The lower bound is
// for each of them, so the shares can add up to more than the limit: indexes of 1000 and 199000
// get 10240 and 99500.
HRESULT CompositeLocator::SetMaxIndexCacheMemoryKB(int32_t kilobytes) {
  const Turn turn(lock_);
  constexpr double kLeast = 10240;
  int32_t total = 0;
  GetIndexSizeKB(&total);
  // Without a known size there is nothing to divide by; a ratio of 1 leaves it to the lower bound
  // to set the limits.
  const double ratio = total < 1 ? 1.0 : static_cast<double>(kilobytes) / total;
  for (const auto& participant : setup_.participants) {
    ComPtr<ILocatorMemMgr> memory;
    int32_t size;
    if (!GetIndexSize(*participant, &memory, &size)) continue;
    constexpr double kMost = std::numeric_limits<int32_t>::max();
    // Clamped before the cast, since a double outside the range of int32_t has no defined
    // conversion. The result is not looked at, so a participant that refuses does not keep the
    // others from their limits.
    memory->SetMaxIndexCacheMemoryKB(static_cast<int32_t>(std::clamp(size * ratio, kLeast, kMost)));
  }
  return S_OK;
}

HRESULT CompositeLocator::ApplyRuntimeMemoryLimit() {
  return SetMaxIndexCacheMemoryKB(ToKilobytes(GetRuntimeMemoryLimit(properties_.Get())));
}

// ---- Sharing -----------------------------------------------------------------------------------

HRESULT CompositeLocator::AddFinding(IMessageCollection* messages, int32_t code, uint32_t flags,
                                     IUnknown* options) {
  // Each finding bears the name of the composite, so a name that cannot be read is an error of the
  // analysis itself.
  ComPtr<ILocatorName> name;
  const HRESULT hr = GetLocatorName(name.Out());
  return Failed(hr) ? hr : AddAnalyzerMessage(messages, code, name.Get(), flags, options);
}

// S_FALSE when there is no more to look at.
HRESULT CompositeLocator::Analyze(IMessageCollection* messages, uint32_t flags, IUnknown* options,
                                  ParticipantList* participants) {
  if (!messages) return E_INVALIDARG;
  return Guard([&] {
    Setup setup;
    if (Failed(CreateAddressFields(setup.address_fields.Out()))) {
      Check(AddFinding(messages, kLocatorIsInvalid, flags, options));
      return S_FALSE;
    }
    // The local setup takes what is read here, so setup_ is not overwritten by the analysis while
    // requests may be using it.
    if (matchers_ > 0) {
      setup.participants = setup_.participants;  // they are in use
    } else {
      is_ready_ = false;  // the next request reads everything anew, too
      // The inner Guard turns an exception into a result, so an unreadable participant becomes a
      // finding and not a failure of the whole call.
      if (Failed(Guard([&] { ReadParticipants(&setup); }))) {
        Check(AddFinding(messages, kParticipantIsMissing, flags, options));
        return S_FALSE;
      }
    }
    *participants = setup.participants;
    ComPtr<IFields> fields;
    ComPtr<ISpatialReference> reference;
    int32_t kind = ISpatialReference::kUnknown;
    // A failure on the way leaves `kind` as unknown, so missing fields, a missing geometry field
    // and an unknown reference all end in the same finding. It does not stop the analysis.
    if (Succeeded(GetMatchFields(fields.Out())) &&
        Succeeded(GetGeometryFieldDefinition(fields.Get(), reference.Out()))) {
      reference->GetKind(&kind, nullptr);
    }
    if (kind == ISpatialReference::kUnknown) {
      Check(AddFinding(messages, kUnknownSpatialReference, flags, options));
    }
    return S_OK;
  });
}

HRESULT CompositeLocator::AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                                  IUnknown* options) {
  const Turn turn(lock_);
  const uint32_t flag = static_cast<uint32_t>(flags);
  ParticipantList participants;
  HRESULT hr = Analyze(messages, flag, options, &participants);
  // S_FALSE becomes S_OK for the caller: the analysis did its work, and the findings are in
  // `messages`.
  if (hr != S_OK) return Failed(hr) ? hr : S_OK;
  hr = AnalyzeLocator(messages, flag, static_cast<ILocator2*>(this), options);
  if (Failed(hr)) return hr;
  for (const auto& participant : participants) {
    if (const auto analysis = participant->locator.As<IAnalyzeLocator>()) {
      // The result is dropped so that one participant's failure does not end the analysis of the
      // rest.
      analysis->AnalyzeForServerSharing(messages, flags, options);
    }
  }
  return S_OK;
}

HRESULT CompositeLocator::AnalyzeForStandaloneSharing(IMessageCollection* messages) {
  const Turn turn(lock_);
  ParticipantList participants;
  const HRESULT hr = Analyze(messages, 0, nullptr, &participants);
  if (hr != S_OK) return Failed(hr) ? hr : S_OK;
  return Guard([&] {
    for (const auto& participant : participants) {
      if (const auto analysis = participant->locator.As<IAnalyzeLocator>()) {
        analysis->AnalyzeForStandaloneSharing(messages);
      }
      // For a participant named Streets the key is "CL.Streets.Select". A property that is
      // missing, is no string or has no text counts as no selection.
      Variant selection;
      const String key = u"CL." + participant->name + u".Select";
      if (Succeeded(properties_->GetProperty(key.c_str(), selection.Out())) &&
          selection.Kind() == VT_BSTR && !ViewOfText(selection.Get().bstrVal).empty()) {
        Check(AddFinding(messages, kSelectionNotSupported, 0, nullptr));
      }
    }
  });
}

}  // namespace Vrel
