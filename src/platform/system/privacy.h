// Two rules for files that several users reach.
//
// A path that stands in a file, or in a link, is followed only where whoever may change that file could read what it
// leads to (MayBeNamedIn). Else others could have the user copy for them what they may not read.
//
// What is stored is at most as open as the files of which it is made: their modes count, as for cp. The gates for new
// and replaced files see to that (CFile, FileReplacement, the tables of a GeoPackage).
//
//   const AsPrivateAs original({from});
//   WriteWholeFile(to, bytes);
//
// While it lives, its originals and every table of a GeoPackage that this thread reads count for all that the thread
// stores. A file that is there keeps its rights: where it is more open, nothing is written, and the sentence that is left
// names both.
#ifndef PLATFORM_SYSTEM_PRIVACY_H_
#define PLATFORM_SYSTEM_PRIVACY_H_

#include <sys/types.h>

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "platform/core/text.h"

namespace Vrel {

struct FileRights;
struct Visitors;

// For native paths. Whether nobody but the user and root can have written what a file says.
bool IsFromUser(const std::string& file);
// Whether whoever may have written it, or put it there, could read the target. False leaves the reason.
bool MayBeNamedIn(const std::string& target, const std::string& file);
// The same of a link itself.
bool MayLeadTo(const std::string& target, const std::string& link);
// Whether whoever may change the one file may change the other, too, of which it becomes a part.
bool MayBePartOf(const std::string& whole, const std::string& part);

class [[nodiscard]] AsPrivateAs {
 public:
  // Originals that are missing do not count.
  explicit AsPrivateAs(const StringArray& originals = {});
  ~AsPrivateAs();
  AsPrivateAs(const AsPrivateAs&) = delete;
  AsPrivateAs& operator=(const AsPrivateAs&) = delete;

  // For the gates, with native paths. One more original of all that live:
  static void Add(const std::string& path);
  // The same of a file that is open, whatever has its name by now.
  static void Add(const std::string& path, const FileRights& opened);
  // Less the user's mask:
  static mode_t RightsOfNew(const std::string& path);
  // Whether what was made of the originals may stand at the path with the rights of what is there. False leaves the
  // reason.
  static bool MayReplace(const std::string& path, const FileRights& there);
  // The originals, without links, that a closed folder keeps from some who may read the file at the path.
  static StringArray ClosedTo(const std::string& path);

 private:
  void Put(const std::string& path, const FileRights& file);
  static StringArray FindClosed(const std::function<bool(const Visitors&)>& is_open);

  AsPrivateAs* const outer_;
  // As they were when they were read, whatever has their names later.
  std::map<std::pair<std::string, ino_t>, Visitors> originals_;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
