#include "platform/system/privacy.h"

#include <sys/stat.h>

#include "platform/system/files.h"

namespace Vrel {

namespace {

constinit thread_local mode_t rights_of_new = 0666;

}  // namespace

AsPrivateAs::AsPrivateAs(const StringArray& originals) : outer_(rights_of_new) {
  for (const String& original : originals) {
    struct stat status;
    if (stat(NativePath(original).c_str(), &status) != 0) continue;
    const mode_t readers = status.st_mode & 0444;
    rights_of_new &= 0600 | readers | readers >> 1;
  }
}

AsPrivateAs::~AsPrivateAs() { rights_of_new = outer_; }

mode_t AsPrivateAs::RightsOfNew() { return rights_of_new; }

}  // namespace Vrel
