// Opens the components of an index for whoever reads them as values.
//
//   const CHndl<IStreamAdapter> stream =
//       CreateIndexComponentStream(u"labels.lfo", 4096, factory);
#ifndef STORAGE_STREAMS_COMPONENT_STREAM_H_
#define STORAGE_STREAMS_COMPONENT_STREAM_H_

#include <utility>

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "storage/streams/comp_file_stream.h"

namespace Vrel {

// A new stream at the start of a component of the factory or, without one, of a plain file at that
// path. One of a mapped container is read in place, others through a buffer of `words` words.
// Throws when there is no such component, or it cannot be opened.
CHndl<IStreamAdapter> CreateIndexComponentStream(const String& name, uint32_t words,
                                                 CSimpleFileFactoryI* factory);

// A component that is read through a buffer.
class CCompressedStream final : public EngineObject<IStreamAdapter> {
 public:
  explicit CCompressedStream(CHndl<CCompFileStream> stream) : stream_(std::move(stream)) {}

  uint64_t Tell() override { return stream_->Tell(); }
  void Seek(uint64_t position) override { stream_->SeekByte(position); }
  void ReadUInt16(uint16_t* out) override { *out = stream_->ReadUInt16(); }
  void ReadUInt32(uint32_t* out) override { *out = stream_->ReadUInt32(); }
  void ReadUInt64(uint64_t* out) override { *out = stream_->Read(64); }
  void ReadBits(uint32_t bits, void* buffer) override { stream_->ReadBits(buffer, bits); }
  void ReadBytes(uint32_t bytes, void* buffer) override {
    stream_->ReadBits(buffer, uint64_t{bytes} * 8);
  }
  bool IsMapped() override { return false; }
  const uint8_t* GetMappedBase() override { return nullptr; }
  uint64_t GetSize() override { return stream_->GetSize(); }

  const CHndl<CCompFileStream>& GetBits() const { return stream_; }

 private:
  CHndl<CCompFileStream> stream_;
};

// The bit stream behind a component that is not mapped: what value storages and coders read. Throws
// CNotSupportedException for any other.
CHndl<CCompFileStream> GetBitStream(const CHndl<IStreamAdapter>& stream);

}  // namespace Vrel

#endif  // STORAGE_STREAMS_COMPONENT_STREAM_H_
