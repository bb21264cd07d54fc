// What is known of one spatial index before or after it is built.
#ifndef INDEX_STRUCTURES_SPATIAL_SPATIAL_INDEX_DESC_H_
#define INDEX_STRUCTURES_SPATIAL_SPATIAL_INDEX_DESC_H_

#include <utility>

#include "interfaces/engine/definition/ref_data_description.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

namespace LE {

// Carries a field number, a name and two cell counts, fixed at construction, to callers across a
// COM interface.
class SpatialIndexDesc final : public ComObject<ISpatialIndexDesc> {
 public:
  SpatialIndexDesc(int32_t field, String name, int64_t cells_per_x, int64_t cells_per_y)
      : field_(field),
        name_(std::move(name)),
        cells_per_x_(cells_per_x),
        cells_per_y_(cells_per_y) {}

  // The name is lent, not copied: it points into this object, so it holds only as long as the
  // caller keeps a reference.
  HRESULT GetDescription(int32_t* field, const char16_t** name, int64_t* cells_per_x,
                         int64_t* cells_per_y) override {
    // Checking the four pointers before the first write means that a failed call leaves the
    // caller's variables as they were.
    if (!field || !name || !cells_per_x || !cells_per_y) return E_POINTER;
    *field = field_;
    *name = name_.c_str();
    *cells_per_x = cells_per_x_;
    *cells_per_y = cells_per_y_;
    return S_OK;
  }

 private:
  const int32_t field_;
  const String name_;
  const int64_t cells_per_x_;
  const int64_t cells_per_y_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPATIAL_INDEX_DESC_H_
