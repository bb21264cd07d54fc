// Memory for many small things that go together.
//
//   LE::List texts(10240);
//   const char16_t* name = texts.AddString(u"Elm");        // until Reset or the list's end
#ifndef STORAGE_LOCATOR_LIST_H_
#define STORAGE_LOCATOR_LIST_H_

#include <algorithm>
#include <cstring>
#include <memory_resource>

#include "platform/core/text.h"

namespace Vrel {

namespace LE {

class List {
 public:
  explicit List(size_t chunk_size) : memory_(chunk_size) {}

  // Zeroed, and aligned for every type.
  void* Allocate(size_t bytes) { return std::memset(memory_.allocate(bytes), 0, bytes); }
  // A copy with its zero; null gives the empty text.
  const char16_t* AddString(const char16_t* text) { return Add(ViewOf(text)).data(); }
  // A copy with a zero behind it.
  template <class Unit>
  std::basic_string_view<Unit> Add(std::basic_string_view<Unit> text) {
    const size_t bytes = (text.size() + 1) * sizeof(Unit);
    auto* copy = static_cast<Unit*>(memory_.allocate(bytes, alignof(Unit)));
    *std::copy(text.begin(), text.end(), copy) = 0;
    return {copy, text.size()};
  }
  void Reset() { memory_.release(); }

 private:
  std::pmr::monotonic_buffer_resource memory_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_LIST_H_
