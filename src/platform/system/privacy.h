// Two rules for files that several users reach.
//
// A path that stands in a file, or in a link, is followed only where the owner of that file could read what it leads to.
// Else others could have the user copy for them what they may not read. This is asked where files are opened to
// be read (CFile, Store). Who opens what a file names only says so:
//
//   NamedBy author;
//   ReadWholeFile(file, &text, kLargestDocument, &author);
//   const OnBehalfOf by(author);
//   ReadWholeFile(named, &bytes, kLargestDocument);       // fails, and leaves the reason
//
// What opens such paths later remembers OnBehalfOf::Current() from when it was made: locators, names of workspaces, data
// sources. So what a host names is opened for the host, whichever locator uses it.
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
#include <memory>
#include <string>
#include <utility>

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

struct FileRights;
struct Original;

// All paths are native ones. The gate for what is read: `open` gets the path without links, opens it with none on the way
// and tells what it has opened, whatever others exchange meanwhile. All in whose names it is read have to be able to read
// that, and so has who has made a link on the way. False leaves the reason, also for another user's link in a folder of
// everybody. `author` becomes who answers for what stands there.
bool OpenNamed(const std::string& path,
               const std::function<FileRights(const std::string& end)>& open,
               NamedBy* author = nullptr);
// The last for what is open already. It has that path without links.
NamedBy AuthorOf(const std::string& end, const FileRights& opened);
// Opens a path that has no links, whatever others put there meanwhile. Old systems look at the last name alone.
int OpenWithoutLinks(const std::string& path, int flags);
// Whether the same files name what is opened, as when one of them was opened twice.
bool IsSame(const NamedBy& by, const NamedBy& other);
// Whether a file that was opened in the name of another one may become a part of that, as if its owner had written it.
bool MayBePartOf(const NamedBy& whole, const NamedBy& part);

// Only whether the links on the way may be followed, for what is opened by other means, and perhaps written in place. `end`
// becomes the path without them, and stays where the answer is false.
bool MayFollowLinks(const std::string& path, std::string* end = nullptr, bool writes = false);

// By the rights of the file alone. In doubt he cannot.
bool CanRead(uid_t somebody, const FileRights& file);

class [[nodiscard]] OnBehalfOf {
 public:
  // The innermost one counts. Without a file the user names what this thread opens, or the library itself.
  explicit OnBehalfOf(NamedBy file = {});
  ~OnBehalfOf();
  OnBehalfOf(const OnBehalfOf&) = delete;
  OnBehalfOf& operator=(const OnBehalfOf&) = delete;

  static NamedBy Current();
  // The user has named the path himself to whatever the file made, such as an open locator.
  static void AddOwn(const std::string& path);
  // This process is making what lies there, and reads it for anybody until the answer is removed.
  static std::string AddMade(const std::string& path);
  static void RemoveMade(const std::string& added);
  // Throws what was refused meanwhile, else the failure of a call: some do without what they cannot read, or do not say
  // why.
  void Check(HRESULT hr) const;

 private:
  friend bool MayUse(const NamedBy& by, const std::string& end, const FileRights& opened,
                     bool writes);
  const NamedBy file_;
  OnBehalfOf* const outer_;
  ComPtr<IErrorInfo> refusal_;
};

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
  static StringArray FindClosed(const std::function<bool(const Original&)>& is_open);

  AsPrivateAs* const outer_;
  // As they were when they were read, whatever has their names later.
  std::map<std::pair<std::string, ino_t>, Original> originals_;
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
