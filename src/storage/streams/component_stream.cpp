#include "storage/streams/component_stream.h"

#include "platform/system/errors.h"
#include "storage/index-files/uncompressed_file_factory.h"

namespace Vrel {

CHndl<IStreamAdapter> CreateIndexComponentStream(const String& name, uint32_t words,
                                                 CSimpleFileFactoryI* factory) {
  if (factory && factory->IsMapped()) {
    CHndl<CMMFStream> stream;
    CheckDone(OpenIndexFileStream(factory, name, &stream));
    return stream;
  }
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kReading);
  stream->Open(name, words, factory);
  return MakeEngineObject<CCompressedStream>(std::move(stream));
}

CHndl<CCompFileStream> GetBitStream(const CHndl<IStreamAdapter>& stream) {
  if (auto* compressed = dynamic_cast<CCompressedStream*>(stream.Get())) {
    return compressed->GetBits();
  }
  throw CNotSupportedException();
}

}  // namespace Vrel
