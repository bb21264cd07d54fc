// Opens the components of an index for whoever reads them as values.
//
//   const CHndl<IStreamAdapter> stream =
//       CreateIndexComponentStream(u"labels.lfo", 4096, factory);
#ifndef STORAGE_STREAMS_COMPONENT_STREAM_H_
#define STORAGE_STREAMS_COMPONENT_STREAM_H_

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "storage/streams/comp_file_stream.h"

namespace Vrel {

// A new stream at the start of a component of the factory or, without one, of a plain file at that
// path. One of a mapped container is read in place, others through a buffer of `words` words.
// Throws when there is no such component, or it cannot be opened.
CHndl<IStreamAdapter> CreateIndexComponentStream(const String& name, uint32_t words,
                                                 CSimpleFileFactoryI* factory);

// The bit stream behind a component that is not mapped: what value storages and coders read. Throws
// CNotSupportedException for any other.
CHndl<CCompFileStream> GetBitStream(const CHndl<IStreamAdapter>& stream);

}  // namespace Vrel

#endif  // STORAGE_STREAMS_COMPONENT_STREAM_H_
