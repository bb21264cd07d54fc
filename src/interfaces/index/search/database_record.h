// The rows of a search, and one reference record: stored in the index, or computed from one.
//
//   for (ComPtr<IDatabaseRecord> row;;) {
//     const HRESULT hr = rows->Next(row.Out());
//     if (hr == E_FAIL) break;  // the end
//     Check(hr);
//     …
//   }
//
// Status codes as everywhere: a null out-pointer gives E_POINTER.
#ifndef INTERFACES_INDEX_SEARCH_DATABASE_RECORD_H_
#define INTERFACES_INDEX_SEARCH_DATABASE_RECORD_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IPrimitiveShape;

struct IDatabaseRecord : IUnknown {
  static constexpr GUID kIid = Uuid("7C253F52-4E87-4863-BDF4-E55A7B8A1C0F");
  virtual HRESULT GetRecordId(uint32_t* out) = 0;
  // Owned by the record, valid until its next call.
  virtual HRESULT GetFieldValue(uint32_t field, const char16_t** out) = 0;
  virtual HRESULT GetShape(int32_t unused, IPrimitiveShape** out) = 0;

  // Numbers of the values of several fields: where two records of a search have the same number,
  // they have the same text. kNotNumbered for a field whose values have none.
  static constexpr uint32_t kNotNumbered = 0xFFFFFFFE;
  virtual HRESULT GetFieldKeys(const uint32_t* fields, uint32_t count, uint32_t* out) {
    (void)fields, (void)count, (void)out;
    return E_NOTIMPL;
  }
};

struct ISearchResult : IUnknown {
  static constexpr GUID kIid = Uuid("90550EEE-4B68-4907-8996-20040318252E");
  virtual HRESULT Reset() = 0;
  // E_FAIL at the end, and for an index without shapes. kIndexUnreadable (data_manager.h) when
  // there may be more.
  virtual HRESULT Next(IDatabaseRecord** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_DATABASE_RECORD_H_
