// What is stored is as private as all that it was made of: the gates for files see to that.
//
//   const AsPrivateAs original({from});
//   WriteWholeFile(to, bytes);
//
// While it lives, its originals and every table of a GeoPackage that this thread reads count for all that the
// thread stores with CFile, FileReplacement or in a GeoPackage. A new file is open to nobody who may not read each
// of them. One that is there, and that others may use, is never narrowed: where it is open to more of them, nothing
// is written, and the sentence that is left names the private file.
//
// The rights of the originals themselves count, as they were when they were read, and not those of the folders around
// them: what is open in a closed folder may be copied into an open one. But where somebody may have led the user to an
// original that he perhaps cannot read himself, by a link or in a locator that is made anew, closed folders keep the
// readers from it, too.
#ifndef PLATFORM_SYSTEM_PRIVACY_H_
#define PLATFORM_SYSTEM_PRIVACY_H_

#include <sys/types.h>

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

struct FileRights;
struct Holders;

class [[nodiscard]] AsPrivateAs {
 public:
  // Whoever may write where a locator lies may have named the tables of which it is made anew.
  enum NamedBy { kUser, kWriters };
  // Originals that are missing do not count.
  explicit AsPrivateAs(const StringArray& originals = {}, NamedBy by = kUser);
  ~AsPrivateAs();
  AsPrivateAs(const AsPrivateAs&) = delete;
  AsPrivateAs& operator=(const AsPrivateAs&) = delete;

  // For the gates, with native paths. One more original of all that live, which may name others:
  static void Add(const std::string& path, bool is_definition = false);
  // Less the user's mask:
  static mode_t RightsOfNew(const std::string& path);
  // Whether what was made of the originals may stand at the path, with the rights that are there now, or those of a file
  // that is open. False leaves the reason.
  static bool MayReplace(const std::string& path);
  static bool MayReplace(const std::string& path, const FileRights& there);

 private:
  struct Original {
    std::vector<Holders> readers;
    bool may_be_led = false;  // whether others may have led the user there
  };
  void Put(const std::string& path);
  static std::pair<std::string, std::string> FindClosed(const std::string& target,
                                                        const std::vector<Holders>& readers);

  const NamedBy named_by_;
  AsPrivateAs* const outer_;
  std::map<std::pair<std::string, ino_t>, Original> originals_;
  std::vector<std::string> definitions_;  // which name the originals
};

// Whether all who may change the one file, or a link on the way there, can read the other. Else they could name it there,
// to find what it holds in what somebody else stores.
bool MayBeNamedIn(const std::string& file, const std::string& by);

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
