// Two rules for files that several users reach.
//
// A path that stands in a file, or in a link, is followed only where the owner of that file could read what it leads to.
// Else others could have the user copy for them what they may not read. This is asked where files are opened to
// be read (CFile, Store), of their paths. Who opens what a file names only says so:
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
#include <string>
#include <vector>

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

struct FileRights;
struct Original;
class Sentence;

// The owner of a file answers for what stands in it, also where he lets others write it.
struct Author {
  bool operator==(const Author&) const = default;

  std::string file;  // without links
  uid_t owner;
  gid_t group;
};

// All paths are native ones. The gate for what is read: all in whose names it is read have to be able to read what the path
// leads to, and so has who has made a link on the way. `end` becomes the path without links, and `author` who answers
// for what stands there. False leaves the reason, also for another user's link in a folder of everybody.
bool MayRead(const std::string& path, std::string* end = nullptr, NamedBy* author = nullptr);
// Adds the owner of a file that is read already.
void AddAuthor(const std::string& end, const FileRights& file, NamedBy* by);
// Whether all who have led to a path without links may write what stands there. Leaves no reason.
bool MayWrite(const NamedBy& by, const std::string& end);

// Leaves the sentence and answers false.
bool RefuseAccess(const Sentence& sentence);
// By the rights of the file alone.
bool CanRead(uid_t somebody, const FileRights& file);

class [[nodiscard]] OnBehalfOf {
 public:
  // The innermost one counts. Without a file the user names what this thread opens, or the library itself.
  explicit OnBehalfOf(NamedBy file = {});
  ~OnBehalfOf();
  OnBehalfOf(const OnBehalfOf&) = delete;
  OnBehalfOf& operator=(const OnBehalfOf&) = delete;

  static NamedBy Current();
  // Throws what was refused meanwhile, else the failure of a call: some do without what they cannot read, or do not say
  // why.
  void Check(HRESULT hr) const;

 private:
  friend bool MayUse(const NamedBy& by, const std::string& path, const FileRights& file,
                     mode_t right);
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
  // Takes from a new file the rights that its originals do not give.
  static void Close(int made);
  // Whether everybody may read all originals.
  static bool AreOpen();
  // Whether what was made of the originals may stand at the path with the rights of what is there. False leaves the
  // reason.
  static bool MayReplace(const std::string& path, const FileRights& there);
  // The originals, without links, that a closed folder keeps from some who may read the file at the path.
  static StringArray ClosedTo(const std::string& path);

 private:
  void Put(const std::string& path);
  static StringArray Find(const std::function<bool(const Original&)>& is_it);

  AsPrivateAs* const outer_;
  std::map<std::string, Original> originals_;  // with their rights when they were read
};

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PRIVACY_H_
