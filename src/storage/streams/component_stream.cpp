#include "storage/streams/component_stream.h"

#include "platform/system/errors.h"
#include "storage/index-files/uncompressed_file_factory.h"

namespace Vrel {

bool CreateIndexComponentStream(const String& name, uint32_t words, bool use_factory,
                                CSimpleFileFactoryI* factory, CHndl<IStreamAdapter>* out) {
  return GuardBool([&] {
    if (factory && factory->IsMapped()) {
      CHndl<CMMFStream> stream;
      if (!OpenIndexFileStream(factory, name, &stream)) return false;
      *out = std::move(stream);
      return true;
    }
    auto stream = MakeEngineObject<CCompFileStream>(CZStream::kReading);
    stream->Open(name, words, use_factory ? factory : nullptr);
    *out = MakeEngineObject<CCompressedStream>(std::move(stream));
    return true;
  });
}

CHndl<CCompFileStream> GetBitStream(const CHndl<IStreamAdapter>& stream) {
  if (auto* compressed = dynamic_cast<CCompressedStream*>(stream.Get())) {
    return compressed->GetBits();
  }
  throw CNotSupportedException();
}

}  // namespace Vrel
