// What is stored is as private as all that it was made of: the gates for files see to that.
//
//   const AsPrivateAs original({from});
//   WriteWholeFile(to, bytes);
//
// While it lives, its originals and every table of a GeoPackage that this thread reads count for all that the
// thread stores with CFile, FileReplacement or in a GeoPackage. A new file is open to nobody who may not read each
// of them. One that is there, and that others may use, is never narrowed: where it is open to more of them, nothing
// is written, and the sentence that is left names the private file.
#ifndef PLATFORM_SYSTEM_PRIVACY_H_
#define PLATFORM_SYSTEM_PRIVACY_H_

#include <sys/types.h>

#include <string>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

class [[nodiscard]] AsPrivateAs {
 public:
  explicit AsPrivateAs(const StringArray& originals = {});  // those that are missing do not count
  ~AsPrivateAs();
  AsPrivateAs(const AsPrivateAs&) = delete;
  AsPrivateAs& operator=(const AsPrivateAs&) = delete;

  // For the gates, with native paths. One more original of all that live:
  static void Add(const std::string& path);
  // Less the user's mask:
  static mode_t RightsOfNew(const std::string& path);
  // Whether a file may hold what was made of the originals. False leaves the reason, also below.
  static bool MayReplace(const std::string& path);
  // Whether the originals may be named in a file (see below).
  bool MayBeNamedIn(const std::string& path) const;

 private:
  void Put(const std::string& path);

  AsPrivateAs* const outer_;
  std::vector<std::string> originals_;
};

// Whether all who may change the one file can read the other. Else they could name it there, to find what it holds in
// what somebody else stores.
bool MayBeNamedIn(const std::string& file, const std::string& by);

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
