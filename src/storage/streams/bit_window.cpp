/*
 * Refills a bit window from the stream's storage when the buffered words run out.
 */
#include "storage/streams/bit_window.h"

namespace Vrel {

CBitWindow CBitWindow::Load(CBitWindow window, uint32_t count) {
  for (;;) {
    window.Fill();
    if (window.count_ >= count) return window;
    CZWordStream& words = *window.stream_->words_;
    // Fill fell short, so the buffered bytes are all in bits_ already.
    words.position_ = words.count_;
    words.RefillEmpty();
    window.next_ = Begin(words) + uint64_t{words.position_} * 4;
    window.end_ = Begin(words) + uint64_t{words.count_} * 4;
  }
}

}  // namespace Vrel
