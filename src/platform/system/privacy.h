// While it lives, only those who may read all of the originals get any rights to the files that this
// thread makes with CFile or FileReplacement: a copy is no more open than what it is made of.
//
//   const AsPrivateAs original({from});
//   WriteWholeFile(to, bytes);
#ifndef PLATFORM_SYSTEM_PRIVACY_H_
#define PLATFORM_SYSTEM_PRIVACY_H_

#include <sys/types.h>

#include "platform/core/text.h"

namespace Vrel {

class [[nodiscard]] AsPrivateAs {
 public:
  explicit AsPrivateAs(const StringArray& originals);  // those that are missing do not count
  ~AsPrivateAs();
  AsPrivateAs(const AsPrivateAs&) = delete;
  AsPrivateAs& operator=(const AsPrivateAs&) = delete;

  static mode_t RightsOfNew();  // less the user's mask

 private:
  const mode_t outer_;  // those before
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
