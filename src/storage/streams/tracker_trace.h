// Trace lines of an index build, which are put together only for a tracker that keeps them.
//
//   Trace(*tracker, 3, u"Sorting block %u of %u\n", block, last_block);
#ifndef STORAGE_STREAMS_TRACKER_TRACE_H_
#define STORAGE_STREAMS_TRACKER_TRACE_H_

#include "interfaces/index/writers/track_cancel.h"
#include "platform/core/text.h"

namespace Vrel {

template <class... Values>
void Trace(CTrackCancelI& tracker, int32_t level, std::u16string_view format,
           const Values&... values) {
  if (tracker.KeepsLog()) tracker.LogMessage(level, Format(format, values...).c_str());
}

}  // namespace Vrel

#endif  // STORAGE_STREAMS_TRACKER_TRACE_H_
