#include "platform/system/privacy.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/openat2.h>
#include <pwd.h>
#include <sys/syscall.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <filesystem>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/system/file_place.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

constinit thread_local AsPrivateAs* innermost = nullptr;
constinit thread_local OnBehalfOf* namer = nullptr;

// ---- What an account may do --------------------------------------------------------------------

// Those of the account, and that of his file: a container or another machine may not know him.
std::vector<gid_t> GroupsOf(const Author& he) {
  char texts[4096];
  passwd account, *found = nullptr;
  std::vector<gid_t> groups(1024);
  getpwuid_r(he.owner, &account, texts, sizeof texts, &found);
  int count = found ? groups.size() : 0;
  if (found && getgrouplist(account.pw_name, account.pw_gid, groups.data(), &count) < 0) count = 0;
  groups.resize(count);
  groups.push_back(he.group);
  return groups;
}

// Whether a file gives somebody the right, which is written as that of all others. As for the system, the first entry of
// an access list that names him decides, but any of his groups may have the right.
bool Gives(const FileRights& file, const Author& he, mode_t right) {
  const mode_t mode = file.status.st_mode;
  if (!mode || he.owner == file.status.st_uid) return true;  // a missing one has nothing to hide
  if (right & S_IWOTH && mode & S_ISVTX) return false;       // each may delete only his own
  if ((mode & right) == right && (mode >> 3 & right) == right && file.list.empty()) return true;
  const std::vector<gid_t> groups = GroupsOf(he);
  const auto has = [&](mode_t rights) { return (rights & mode >> 3 & right) == right; };
  const auto is_in = [&](gid_t group) { return std::ranges::count(groups, group) > 0; };
  bool is_named = is_in(file.status.st_gid), is_given = file.list.empty() && is_named && has(07);
  // Behind four bytes of its version a list has eight for each entry: its kind, the rights, at most those of the group,
  // and whom it names.
  for (size_t i = 4; i + 8 <= file.list.size(); i += 8) {
    enum : char { kUser = 2, kOwnGroup = 4, kGroup = 8 };
    const char kind = file.list[i];
    uint32_t id;
    memcpy(&id, &file.list[i + 4], sizeof id);
    if (kind == kUser && id == he.owner) return has(file.list[i + 2]);
    if (kind == kOwnGroup ? !is_in(file.status.st_gid) : kind != kGroup || !is_in(id)) continue;
    is_named = true;
    is_given = is_given || has(file.list[i + 2]);
  }
  return is_named ? is_given : (mode & right) == right;
}

// Whether he gets there, too. The folders around his own file count as open to him, whoever has brought it there.
bool Reaches(const Author& he, const fs::path& path) {
  for (fs::path folder = path.parent_path();; folder = folder.parent_path()) {
    if (he.file.starts_with((folder / "").native()) || !folder.has_relative_path()) return true;
    if (!Gives(FileRights(folder), he, S_IXOTH)) return false;
  }
}

}  // namespace

bool RefuseAccess(const Sentence& sentence) {
  FailWith(E_ACCESSDENIED, sentence);
  SetLastError(kErrorAccessDenied);
  return false;
}

// ---- Who names a path --------------------------------------------------------------------------

// Each owner answers for the last of his files that led there.
void AddAuthor(const std::string& end, const FileRights& file, NamedBy* by) {
  const struct stat& status = file.status;
  if (!status.st_mode || IsFriend(status.st_uid)) return;
  // Where everybody may write, the folder may have given the file its group.
  const mode_t around = FileRights(FolderOf(end) + "/.").status.st_mode;
  std::erase_if(*by, [&](const Author& known) { return known.owner == status.st_uid; });
  by->push_back({end, status.st_uid, around & S_IWOTH ? gid_t(-1) : status.st_gid});
}

namespace {

// Who has made the links on the way names what they lead to, too. `end` becomes the path without any.
bool FollowLinks(const std::string& native_path, std::string* end, NamedBy* by) {
  constexpr int kMostLinks = 40;  // as the system
  std::error_code error;
  *end = native_path;
  fs::path path = fs::absolute(native_path, error), at;
  int links = 0;
  for (auto part = path.begin(); part != path.end() && links <= kMostLinks;) {
    at /= *part++;
    if (!fs::is_symlink(at, error)) continue;
    const std::string link = at.lexically_normal();
    const OwnedFile held = open(at.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    char to[PATH_MAX];
    const ssize_t length = readlinkat(held, "", to, sizeof to);
    if (length < 0) continue;  // exchanged meanwhile
    fs::path next = at.parent_path() / std::string(to, length);
    while (part != path.end()) next /= *part++;
    path = std::move(next);
    part = path.begin();
    at.clear();
    ++links;
    const FileRights rights(held);
    AddAuthor(link, rights, by);
    if (!IsFriend(rights.status.st_uid) && !MayBeWritten(rights.status.st_uid, link)) {
      return RefuseAccess({u"%s is another user's link in a folder of everybody.", link});
    }
  }
  if (links <= kMostLinks) *end = at.lexically_normal();
  return true;
}

// As it was written, where no link leads elsewhere.
std::string AsNamed(const std::string& path, const std::string& end) {
  std::error_code error;
  return fs::absolute(path, error).lexically_normal() == end ? path : end;
}

// Links may lead to a file of others, who say what stands there.
std::string Followed(const std::string& file) {
  std::error_code error;
  return fs::weakly_canonical(fs::absolute(file, error), error);
}

}  // namespace

// The first who may not. What this process makes for a file of others, it reads for that, too.
static const Author* FindRefused(const NamedBy& by, const std::string& path, const FileRights& file,
                                 mode_t right) {
  const auto closed = std::ranges::find_if(
      by, [&](const Author& he) { return !Gives(file, he, right) || !Reaches(he, path); });
  return closed == by.end() || ScratchHold::IsOfThisProcess(path) ? nullptr : &*closed;
}

bool MayWrite(const NamedBy& by, const std::string& end) {
  return !FindRefused(by, end, FileRights(end), S_IWOTH);
}

bool MayUse(const NamedBy& by, const std::string& path, const FileRights& file, mode_t right) {
  const Author* const closed = FindRefused(by, path, file, right);
  if (!closed) return true;
  RefuseAccess(
      {u"%s leads to %s, and who has written it is not known to be able to %s that. Change the "
       u"rights of one of them, or put your own copy in the place of the first.",
       closed->file, path, right & S_IWOTH ? u"write" : u"read"});
  if (namer && !namer->file_.empty()) namer->refusal_ = ComPtr<IErrorInfo>(ErrorOfThread::Own());
  return false;
}

bool MayRead(const std::string& path, std::string* end, NamedBy* author) {
  const bool is_open = IsOpened(path);  // perhaps without a name
  std::error_code error;
  std::string found = is_open ? fs::read_symlink(path, error).native() : path;
  NamedBy by = OnBehalfOf::Current();
  if (!is_open && !FollowLinks(path, &found, &by)) return false;
  const FileRights file(found);
  if (!MayUse(by, found, file, S_IROTH)) return false;
  if (author) {
    AddAuthor(found, file, &by);
    *author = std::move(by);
  }
  if (end) *end = is_open ? path : AsNamed(path, found);
  return true;
}

bool CanRead(uid_t somebody, const FileRights& file) {
  return IsFriend(somebody) || Gives(file, {{}, somebody, gid_t(-1)}, S_IROTH);
}

// Opens a path that has no links, whatever others put there meanwhile. Old systems look at the last name alone.
static int OpenWithoutLinks(const std::string& path, int flags) {
  const open_how how = {static_cast<uint64_t>(flags), /*mode=*/0, RESOLVE_NO_SYMLINKS};
  const int file = syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof(how));
  return file < 0 && (errno == ENOSYS || errno == EPERM) ? open(path.c_str(), flags) : file;
}

FilePlace::FilePlace(const std::string& native_path) : error(ENOTDIR) {
  if (native_path.empty()) return;
  const std::string whole = native_path.substr(0, native_path.find_last_not_of('/') + 1);
  name = whole.substr(whole.rfind('/') + 1);
  std::string end;
  NamedBy by;
  error = EACCES;
  if (!FollowLinks(FolderOf(whole), &end, &by)) return;
  path = fs::path(end) / name;
  folder = BesideStreams(OpenWithoutLinks(end, O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (folder < 0) {
    error = errno;
  } else if (!by.empty() &&  // its number alone does not tell an access list
             !MayUse(by, end, FileRights(FolderOf(Opened()) + "."), S_IWOTH | S_IXOTH)) {
    folder = -1;
  }
}

std::string FilePlace::Opened() const {
  const std::string opened = "/proc/self/fd/" + std::to_string(folder) + '/';
  return access(opened.c_str(), X_OK) == 0 ? opened + name : path;
}

OnBehalfOf::OnBehalfOf(NamedBy file) : file_(std::move(file)), outer_(namer) { namer = this; }

OnBehalfOf::~OnBehalfOf() {
  namer = outer_;
  if (refusal_ && outer_ && outer_->file_ == file_) outer_->refusal_ = refusal_;
}

NamedBy OnBehalfOf::Current() { return namer ? namer->file_ : NamedBy(); }

void OnBehalfOf::Check(HRESULT hr) const {
  if (refusal_) SetErrorInfo(refusal_.Get());
  Vrel::Check(refusal_ ? E_ACCESSDENIED : hr);
}

// ---- What is made of files ---------------------------------------------------------------------

struct Original {
  std::string path;  // without links
  FileRights rights;
};

namespace {

// Who may read a file, or enter a folder: its group (010) and all others (001).
mode_t ReadersOf(const FileRights& file) {
  const mode_t mode = file.status.st_mode;
  return (S_ISDIR(mode) ? mode : mode >> 2) & 011;
}

// Whether all who may read one file may read the other one, too. Nobody asks who is in a group.
bool IsOpenTo(const FileRights& readers, const FileRights& file) {
  const auto listed = [](const FileRights& each) {  // between the owner and the last two entries
    return each.list.size() < 28 ? std::string() : each.list.substr(12, each.list.size() - 28);
  };
  if (ReadersOf(file) == 011) return true;
  return CanRead(readers.status.st_uid, file) &&
         (!ReadersOf(readers) ||
          (!(ReadersOf(readers) & ~ReadersOf(file)) && listed(file) == listed(readers) &&
           file.status.st_gid == readers.status.st_gid));
}

// The files of a locator are one thing, as "Town.loc", "Town.loc.xml" and "Town.lox" beside each other.
std::string LocatorOf(const std::string& file) {
  for (const std::string_view kind : {"loc", "loc.xml", "locb", "lox"}) {
    if (file.ends_with("." + std::string(kind))) return file.substr(0, file.size() - kind.size());
  }
  return file;
}

// Some disks have no rights: everybody can read whatever is stored there, also what the user copies himself.
bool KeepsRights(const std::string& folder) {
  CFile made;  // for its owner only
  return !made.CreateScratch(ScratchHold::NewPath(ToWide(folder))) ||
         !ReadersOf(FileRights(made.Descriptor()));
}

}  // namespace

AsPrivateAs::AsPrivateAs(const StringArray& originals) : outer_(innermost) {
  for (const String& original : originals) Put(NativePath(original));
  innermost = this;  // last: without memory there is no object
}

AsPrivateAs::~AsPrivateAs() { innermost = outer_; }

void AsPrivateAs::Add(const std::string& path) {
  for (AsPrivateAs* each = innermost; each; each = each->outer_) each->Put(path);
}

void AsPrivateAs::Put(const std::string& path) {
  if (originals_.contains(path)) return;  // as usual: a table is read page by page
  const std::string end = Followed(path);
  const FileRights rights(end);
  // A pipe says nothing of those who may read what comes out of it, nor does a file that is not finished.
  if (S_ISREG(rights.status.st_mode) && !ScratchHold::IsName(fs::path(end).filename().native())) {
    originals_.emplace(path, Original{end, rights});
  }
}

StringArray AsPrivateAs::Find(const std::function<bool(const Original&)>& is_it) {
  StringArray found;
  for (const AsPrivateAs* each = innermost; each; each = each->outer_) {
    for (const auto& [name, original] : each->originals_) {
      if (is_it(original)) found.push_back(ToWide(original.path));
    }
  }
  return found;
}

bool AsPrivateAs::AreOpen() {
  return Find([](const Original& each) { return ReadersOf(each.rights) != 011; }).empty();
}

void AsPrivateAs::Close(int made) {
  const mode_t usual = FileRights(made).status.st_mode & 0777;
  for (const mode_t rights : {usual & 0770, mode_t{0600}}) {
    const FileRights readers(made);
    if (Find([&](const Original& each) { return !IsOpenTo(readers, each.rights); }).empty()) return;
    fchmod(made, rights);
  }
}

StringArray AsPrivateAs::ClosedTo(const std::string& path) {
  const Author anybody = {{}, uid_t(-1), gid_t(-1)};
  const std::string end = Followed(path);
  if (!Gives(FileRights(end), anybody, S_IROTH) || !Reaches(anybody, end)) return {};
  return Find([&](const Original& each) { return !Reaches(anybody, each.path); });
}

bool AsPrivateAs::MayReplace(const std::string& path, const FileRights& there) {
  if (!innermost || !S_ISREG(there.status.st_mode)) return true;  // nobody reads a link
  const std::string end = Followed(path), locator = LocatorOf(end);
  const auto find_closed_to = [&](const FileRights& readers) {
    return Find([&](const Original& each) {
      return !IsOpenTo(readers, each.rights) && LocatorOf(each.path) != locator;
    });
  };
  const StringArray closed = find_closed_to(there);
  // Or nobody else gets there.
  for (fs::path folder = end; !closed.empty() && folder.has_relative_path();) {
    folder = folder.parent_path();
    if (find_closed_to(FileRights(folder)).empty()) return true;
  }
  return closed.empty() || !KeepsRights(FolderOf(path)) ||
         RefuseAccess({u"%s is open to users who may not read %s, of which it would be made. "
                       u"Change the rights of one of them.",
                       path, closed[0]});
}

}  // namespace Vrel
