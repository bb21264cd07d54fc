/*
 * Picks how a component is read, in place when its factory is mapped and otherwise through a
 * buffered bit stream, which GetBitStream can recover from the adapter.
 */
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
  return stream;
}

CHndl<CCompFileStream> GetBitStream(const CHndl<IStreamAdapter>& stream) {
  // A null pointer casts to null as well, so it throws just like a mapped stream.
  auto* const bits = dynamic_cast<CCompFileStream*>(stream.Get());
  if (!bits) throw CNotSupportedException();
  return CHndl<CCompFileStream>(bits);
}

}  // namespace Vrel
