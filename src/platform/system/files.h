// Files and folders by path text, and one open file. All path texts pass NativePath.
//
//   CFile file;
//   if (!file.Open(path, FileMode::kRead)) return HResultFromSystemError(LastError());
//   uint32_t got = file.Read(buffer, size);       // fewer only at the end; a failure throws
//
// Free functions answer false and leave the reason in LastError (errors.h).
#ifndef PLATFORM_SYSTEM_FILES_H_
#define PLATFORM_SYSTEM_FILES_H_

#include <sys/types.h>

#include <cstdio>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/system/descriptors.h"
#include "platform/system/errors.h"
#include "platform/system/file_place.h"

namespace Vrel {

struct FileRights;
struct Author;
// Who answers for a path. Nobody where only the user and his friends do (IsFriend): they name what they like. See
// privacy.h.
using NamedBy = std::vector<Author>;

// "\" becomes "/", text becomes UTF-8. A drive or a share gives an empty text and error 3: no
// folder named "C:" is ever made. Also for paths handed to SQLite, libxml2 or a C file.
std::string NativePath(std::u16string_view path);

bool FileExists(std::u16string_view path);    // a last separator is ignored
bool FolderExists(std::u16string_view path);  // the same
// One level, the parent must exist. Error 183 when it is there already.
// One with a name of ScratchHold is for its user alone.
bool CreateFolder(std::u16string_view path);
bool RemoveFolder(std::u16string_view path);  // empty folders only
bool DeleteFile(std::u16string_view path);    // error 2 when missing, 5 when not allowed
// Without `replace` an existing target stays and the call fails with 183. A change of letter case
// alone works. When both are names of one file, both stay.
bool MoveFile(std::u16string_view from, std::u16string_view to, bool replace);
// Replaces the target, as WriteWholeFile does.
bool CopyFile(std::u16string_view from, std::u16string_view to);
// All bytes of a file; false leaves nothing in them. One that has more bytes than `most`, whatever
// it says of its length, fails with kErrorTooLarge: settings may name a file without an end. `by` becomes who answers
// for what stands there (privacy.h).
bool ReadWholeFile(std::u16string_view path, std::string* bytes, uint64_t most,
                   NamedBy* by = nullptr);
constexpr uint64_t kLargestDocument = 64 << 20;  // a limit for XML files and lists
// For a database: from before SQLite opens it until it has closed it. Else a CFile that reads the file could end the locks
// that SQLite takes.
std::shared_ptr<void> KeepLocksOf(const std::string& native_path);
// Replaces the whole file, or makes it: the bytes are on the disk, or a failure leaves the old file
// as it was. Never seen half written. Keeps the old file's rights and, where the user may, owner
// and group; refuses one that is read-only. A link gives way to the new file: nothing is written where it
// leads, as somebody else may have made it.
bool WriteWholeFile(std::u16string_view path, std::string_view bytes);
// The owner, group and rights of another file or folder, as far as the user may give them.
void GiveRightsOf(const std::string& native_original, const std::string& native_path);
// Makes a journal or log with those of its file. What is there stays; false says that others can read it who may not read
// the file.
bool CreateWithRightsOf(const std::string& native_original, const std::string& native_path);
// Whether WriteWholeFile would be allowed now.
bool CanWriteWholeFile(std::u16string_view path);
// The gate for files whose paths come from settings: those may be a stranger's, and so may the texts
// that are written. False for all but a new or empty file with one of the extensions, and one whose
// first bytes, 256 at most, are `ours`.
//
//   if (!IsFreeOrOurs(settings.path, {u".log"}, BeginsAsLog)) …
bool IsFreeOrOurs(std::u16string_view path, std::initializer_list<std::u16string_view> extensions,
                  bool (*ours)(std::string_view start));
// The gate for paths that stand in other files: whether a file or folder that exists lies in the folder
// or below it, or beside the file, with the links of both followed. The folder itself does, too. Not what
// a hidden name leads to, as programs keep their settings: others' files may have been unpacked into the
// user's home.
bool LiesBelow(std::u16string_view path, std::u16string_view place);
// A text that differs for any two files that exist at one time, also when one has taken the path of
// the other, which somebody still has open.
bool GetFileIdentity(std::u16string_view path, String* out);

class CFile;

// Marks a temporary file or folder as in use, by a lock that keeps nobody from opening it. Its name
// ends in 32 hexadecimal digits. What has such a name and no lock was left by a killed process, and
// the next process that works in the same folder removes it.
//
//   ScratchHold::DeleteLeftovers(folder);
//   ScratchHold hold;
//   if (!hold.MakeFolder(ScratchHold::NewPath(folder))) …    // again, under another name
//   hold.Delete();                                           // or let it stay
//
// On file systems that several machines share, locks of other machines may be invisible. There
// nothing counts as a leftover.
class ScratchHold {
 public:
  ScratchHold() = default;
  ~ScratchHold() { Release(); }
  ScratchHold(const ScratchHold&) = delete;
  ScratchHold& operator=(const ScratchHold&) = delete;
  static String NewPath(std::u16string_view folder);
  static bool IsName(std::string_view name);  // of what it marks
  // Whether this process holds what lies at a path, or a folder around it, and has made that.
  static bool IsOfThisProcess(const std::string& native_path);
  static bool IsPossible(std::u16string_view folder);  // whether leftovers are found there
  // Makes what is held, for who may write the folder around it can give its name to something else at once: only an
  // empty folder is held, and the very file that CreateNew has made. Error 32 when another process took it for a
  // leftover.
  bool MakeFolder(const String& path);
  bool Take(const CFile& made);
  bool Take(const String& path);  // what is there
  void Release();
  bool IsHeld() const { return file_ >= 0; }
  bool HasItsName() const;
  int Descriptor() const { return file_; }
  // Deletes what is held, a folder with all that is in it. Links in it are removed, never followed. Something else that
  // has its name by now stays, and so does a closed folder that others have moved into it. Whether nothing stays.
  bool Delete();
  static void DeleteLeftovers(std::u16string_view folder);

 private:
  bool Lock(bool is_folder);
  bool Remember();

  OwnedFile file_;
  std::optional<std::pair<dev_t, ino_t>> made_;
  FilePlace place_;
};

// Replaces a file as WriteWholeFile does, for writers that need a path or write in pieces.
//
//   FileReplacement next;
//   if (!next.Begin(path) || !WriteIndex(next.Scratch()) || !next.Finish()) return LastError();
//
// Only Finish replaces the old file; whoever has that open goes on reading it. Without Finish the
// new file is deleted with this object, or after a kill by the next replacement in the folder.
class FileReplacement {
 public:
  FileReplacement() = default;
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  // Makes the empty file, for its owner only; `file` may take it over as it is open.
  bool Begin(std::u16string_view path, CFile* file = nullptr);
  const String& Scratch() const { return scratch_; }
  // Once the new file is on the disk and closed. Gives it the old one's rights.
  bool Finish();

 private:
  FilePlace target_;
  String scratch_;
  ScratchHold hold_;
};

// A lock between threads and processes for work that takes long, so that only one of them does it
// at a time.
//
//   PathClaim claim;
//   if (!claim.Take(path) && LastError() == kErrorSharing) …   // somebody else is at it
//
// The path names a lock file of its own, which is deleted with this object. That of a killed
// process stays, and the next claim takes it over. The file holds what no copied or unpacked one
// has, so that only what was left here is taken for a leftover; never on file systems that several
// machines share, where locks may be invisible. Only who may write the folder can open it, where
// rights can say so.
class PathClaim {
 public:
  PathClaim() = default;
  ~PathClaim();
  PathClaim(const PathClaim&) = delete;
  PathClaim& operator=(const PathClaim&) = delete;

  bool Take(std::u16string_view path);  // once
  // Takes only what a killed process of this user has left: whoever made a claim chose what is done for it,
  // and where its path leads by then.
  bool TakeOver(std::u16string_view path);
  bool IsLeft() const { return is_left_; }  // whether a killed process had it before
  // Gives the claim up and keeps the lock file for the next claim.
  void Leave() { file_ = -1; }

 private:
  bool Find(std::u16string_view path);
  bool TakeExisting();
  bool Hold(OwnedFile file);

  OwnedFile file_;
  bool is_left_ = false;
  FilePlace place_;
};

struct FolderEntry {
  String name;
  uint64_t size = 0;
  bool is_folder = false;
  bool is_link = false;  // deleting a tree removes a link and never enters it
};
// A pattern is a name, or "*" and the end of names; letter case does not count. "." and ".." come
// first, as folders; then by name without letter case. Names that hold a separator are left out.
// False when the folder cannot be read; an empty one gives true.
bool ListFolder(std::u16string_view folder, std::u16string_view pattern,
                std::vector<FolderEntry>* out);

// What is made or written is no link, has no other name, and belongs to no stranger (owners.h).
enum class FileMode : uint32_t {
  kRead = 0,         // existing; others may read
  kUpdate = 1,       // existing, read and write; nobody else may use it
  kCreate = 0x1000,  // new or emptied, read and write; nobody else may use it
  // Existing or new, not emptied, read and write; nobody else may use it. For logs: made for its
  // owner only, refused when it is another user's.
  kKeep = 0x3000,
};

// An open file. One position for all who use the object; one thread at a time. Unbuffered.
class CFile {
 public:
  CFile() = default;
  CFile(CFile&& other) noexcept;
  CFile& operator=(CFile&& other) noexcept;
  ~CFile() { Abort(); }

  // False leaves the reason in LastError. The lock against other openers is taken before a file is
  // emptied, so a refused second writer leaves the first one's data alone.
  // A new file is readable for whom the user's mask allows it, or for its owner alone. `by` as ReadWholeFile has it.
  bool Open(std::u16string_view path, FileMode mode, NamedBy* by = nullptr);
  // A new empty file, for its owner only and without a lock. Error 183 when there is one.
  bool CreateNew(std::u16string_view path);
  // A new empty file that is gone with this object, also when the process is killed: it has the
  // name only while it is being made. For its owner only. What had the name before is deleted.
  bool CreateScratch(std::u16string_view path);
  bool IsOpen() const { return file_ >= 0; }
  const String& Path() const { return path_; }
  int Descriptor() const { return file_; }  // for mapping
  // As Read, from a place of the caller's: leaves the position alone, so several threads may read
  // at once.
  uint32_t ReadAt(uint64_t offset, void* buffer, uint32_t count) const;

  uint32_t Read(void* buffer, uint32_t count);  // fewer only at the end
  void Write(const void* bytes, size_t count);  // all, or CFileException
  void Seek(uint64_t position);                 // beyond the end is allowed
  uint64_t GetPosition() const;
  uint64_t GetLength() const;
  void SetEndOfFile();  // cuts or grows the file to the position
  void Flush();         // the data are on the disk
  // Throws when the system reports a late failure; the file is closed all the same. Does not wait
  // for the disk.
  void Close();
  void Abort();  // closes, never throws

 private:
  OwnedFile file_;
  uint64_t position_ = 0;
  String path_;
};

// A log that the host names, for writing at its end. It is made for its owner only. Null leaves the reason in
// LastError; the caller closes the file.
FILE* OpenLog(std::u16string_view path);

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_FILES_H_
