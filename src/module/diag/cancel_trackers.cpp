#include "module/diag/cancel_trackers.h"

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/progress/cancel_scope.h"

namespace Vrel {

namespace {

// The rows that the condition selects, counted by their identifiers.
HRESULT CountRows(ITable* table, const char16_t* where, int32_t* out) {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  if (!filter) return E_FAIL;
  BString identifier;
  table->GetIdentifierFieldName(identifier.Out());  // null, which is all fields, without one
  if (HRESULT hr = filter->PutSubFields(identifier.Get()); Failed(hr)) return hr;
  if (HRESULT hr = filter->PutWhere(where); Failed(hr)) return hr;
  return table->CountRows(filter.Get(), out);
}

}  // namespace

// ---- Trackers ----------------------------------------------------------------------------------

HRESULT CEventCancellationTracker::get_Progressor(IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return E_NOTIMPL;
}

HRESULT CEventCancellationTracker::Cancel() {
  event_.Set();
  return S_OK;
}

HRESULT CEventCancellationTracker::Reset() {
  event_.Reset();
  return S_OK;
}

HRESULT CEventCancellationTracker::Continue(VARIANT_BOOL* go_on) {
  if (!go_on) return E_INVALIDARG;
  *go_on = ToVariantBool(HmKernel::Wait(event_, 0) != 0);
  return S_OK;
}

HRESULT TrackCancelStub::put_Progressor(IUnknown* progressor) {
  progressor_ = QueryFor<IStepProgressor>(progressor);
  return S_OK;
}

HRESULT TrackCancelStub::get_Progressor(IUnknown** out) {
  return ComPtr<IUnknown>(progressor_).CopyTo(out);
}

HRESULT TrackCancelStub::Continue(VARIANT_BOOL* go_on) {
  if (!progressor_) return E_UNEXPECTED;
  if (!go_on) return E_POINTER;
  *go_on = VARIANT_TRUE;
  progressor_->Step();
  return S_OK;
}

// ---- Holders for the time of a batch -----------------------------------------------------------

ComPtr<IStepProgressor> ProgressorOf(ITrackCancel* tracker) {
  ComPtr<IUnknown> progressor;
  if (tracker) tracker->get_Progressor(progressor.Out());
  return progressor.As<IStepProgressor>();
}

TrackCancelHelper::TrackCancelHelper(ITrackCancel* tracker, ITable* table, const char16_t* where)
    : events_(QueryFor<IBatchEvents>(tracker)) {
  const ComPtr<IStepProgressor> progressor = ProgressorOf(tracker);
  if (!table || (!progressor && !events_)) return;
  int32_t count = 0;
  const CancelScope scope(tracker);
  const bool is_counted = Succeeded(CountRows(table, where, &count));
  if (is_counted && events_) events_->Begin(count);
  if (!progressor) return;
  if (is_counted) {
    progressor->PutMaximum(count);
    progressor->PutStepValue(1);
    progressor->Show();
  } else {
    progressor->Hide();
  }
  progressor->PutMinimum(0);
  progressor->PutPosition(0);
}

TrackCancelHelper::~TrackCancelHelper() {
  if (events_) events_->End();
}

OutputSwitchGuard::OutputSwitchGuard(IUnknown* output) : output_(QueryFor<ILoadMode>(output)) {
  if (output_) output_->PutLoadMode(VARIANT_TRUE);
}

OutputSwitchGuard::~OutputSwitchGuard() {
  if (output_) output_->PutLoadMode(VARIANT_FALSE);
}

}  // namespace Vrel
