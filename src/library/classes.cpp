// The table of all classes: the only file that knows every folder.
#include "library/factories.h"
#include "library/object_map.h"

namespace Vrel {

std::span<const ObjectMapEntry> ObjectMap() {
  return {};  // no class of the library stands yet
}

}  // namespace Vrel
