// One component of an index as a stream of bytes, read from the locator's compressed storage or in
// place from a mapped file.
//
//   stream->Seek(start);
//   uint32_t count = 0;
//   stream->ReadBytes(sizeof(count), &count);
//   if (count > (stream->GetSize() - stream->Tell()) / sizeof(uint32_t)) …   // damaged file
//
// Positions are bytes from the start of the component; numbers are little-endian. A read that
// cannot deliver all it was asked for throws. One thread at a time: who shares a stream locks
// around each seek and the reads that follow it.
#ifndef INTERFACES_STORAGE_STREAMS_STREAM_ADAPTER_H_
#define INTERFACES_STORAGE_STREAMS_STREAM_ADAPTER_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct IStreamAdapter {
  virtual uint64_t Tell() = 0;
  virtual void Seek(uint64_t position) = 0;  // any byte, not only multiples of 4
  virtual void ReadBytes(uint32_t bytes, void* buffer) = 0;
  // Address of the component's first byte, wherever the position is; null when the stream is not
  // mapped.
  virtual const uint8_t* GetMappedBase() = 0;
  bool IsMapped() { return GetMappedBase() != nullptr; }
  virtual CMyUnknownI* GetUnknown() = 0;
  // The size of the whole component. Readers check every count and offset against it before they
  // take memory or form an address.
  virtual uint64_t GetSize() = 0;

 protected:
  ~IStreamAdapter() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_STREAMS_STREAM_ADAPTER_H_
