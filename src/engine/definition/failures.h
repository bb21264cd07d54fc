// Status codes of the engine, and the failures that end a request.
//
//   const HRESULT hr = row->GetShape(shape.Out());
//   if (IsReadFailure(hr)) return hr;                     // whatever else went wrong: no shape
#ifndef ENGINE_DEFINITION_FAILURES_H_
#define ENGINE_DEFINITION_FAILURES_H_

#include "interfaces/index/search/data_manager.h"
#include "platform/com/com_object.h"
#include "platform/system/late_function.h"

namespace Vrel {

// The system refused something: the index could not be read, memory ran out, or a library is missing. It must not be taken
// for a missing value, or an incomplete answer would look complete.
inline bool IsReadFailure(HRESULT hr) {
  return Failed(hr) && hr == HResultFromSystemError(hr) && hr != E_INVALIDARG;
}

// Whether a step had a result. Throws such a failure.
inline bool IsDone(HRESULT hr) {
  if (IsReadFailure(hr)) throw StatusError{hr};
  return hr == S_OK;
}

// The answer of value buffers, virtual rows and candidates to a position beyond their last item.
inline constexpr HRESULT kBadPosition = HRESULT(0x80040585);

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_FAILURES_H_
