// The one door to the components of an index, for whoever reads them as values.
//
//   CHndl<IStreamAdapter> stream;
//   if (!CreateIndexComponentStream(u"labels.lfo", 4096, true, factory, &stream)) return false;
#ifndef STORAGE_STREAMS_COMPONENT_STREAM_H_
#define STORAGE_STREAMS_COMPONENT_STREAM_H_

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"

// A new stream at the component's start, read in place when the factory's container is mapped. Else
// it has a buffer of `words` words, and without `use_factory` the name is the path of a plain file.
// False, and `out` as it was, when there is no such component.
bool CreateIndexComponentStream(const String& name, uint32_t words, bool use_factory,
                                CSimpleFileFactoryI* factory, CHndl<IStreamAdapter>* out);

#endif  // STORAGE_STREAMS_COMPONENT_STREAM_H_
