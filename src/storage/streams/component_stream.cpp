#include "storage/streams/component_stream.h"

#include <utility>

#include "platform/system/errors.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/streams/comp_file_stream.h"

namespace {

// A component that is read through a buffer.
class CCompressedStream final : public EngineObject<IStreamAdapter> {
 public:
  CCompressedStream(const String& name, uint32_t words, CSimpleFileFactoryI* factory)
      : stream_(CZStream::kReading) {
    stream_.Open(name, words, factory);
  }

  uint64_t Tell() override { return stream_.Tell(); }
  void Seek(uint64_t position) override { stream_.SeekByte(position); }
  uint64_t MarkOrigin() override { throw CNotSupportedException(); }
  void ReadUInt16(uint16_t* out) override { *out = stream_.ReadUInt16(); }
  void ReadUInt32(uint32_t* out) override { *out = stream_.ReadUInt32(); }
  void ReadUInt64(uint64_t* out) override { *out = stream_.Read(64); }
  void ReadBits(uint32_t bits, void* buffer) override { stream_.ReadBits(buffer, bits); }
  void ReadBytes(uint32_t bytes, void* buffer) override {
    stream_.ReadBits(buffer, uint64_t{bytes} * 8);
  }
  bool IsMapped() override { return false; }
  const uint8_t* GetMappedBase() override { return nullptr; }
  uint64_t GetSize() override { return stream_.GetSize(); }

 private:
  CCompFileStream stream_;
};

}  // namespace

bool CreateIndexComponentStream(const String& name, uint32_t words, bool use_factory,
                                CSimpleFileFactoryI* factory, CHndl<IStreamAdapter>* out) {
  return CatchEngine(false, [&] {
    if (factory && factory->IsMapped()) {
      CHndl<CMMFStream> stream;
      if (!OpenIndexFileStream(factory, name, &stream)) return false;
      *out = std::move(stream);
      return true;
    }
    *out = MakeEngineObject<CCompressedStream>(name, words, use_factory ? factory : nullptr);
    return true;
  });
}
