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
#include <mutex>
#include <optional>
#include <set>
#include <vector>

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

bool Refuse(const String& sentence) {
  FailWith(E_ACCESSDENIED, sentence);
  SetLastError(kErrorAccessDenied);
  return false;
}

// Who may read a file, or enter a folder, beside its owner, or write it. As for the system, the first entry that names
// somebody decides, and the last one names all others.
struct Readers {
  enum : char { kOthers, kUser = 2, kOwnGroup = 4, kGroup = 8 };  // as access lists have them
  struct Entry {
    char kind = kOthers;
    uint32_t id = 0;
    bool has_right = false;
    bool operator==(const Entry&) const = default;
  };
  // What is missing may be there by now, with any rights.
  explicit Readers(const FileRights& file, bool writes = false);

  // The user and root always count. In doubt somebody is not included. He may be known to be in a group.
  bool Include(uid_t somebody, std::optional<gid_t> group = {}) const;
  bool Include(const Readers& all) const;

  uid_t owner;
  std::vector<Entry> entries;
};

constexpr uid_t kAnybody = -1;

Readers::Readers(const FileRights& file, bool writes) : owner(file.status.st_uid) {
  mode_t mode = file.status.st_mode ? file.status.st_mode : 0777;
  const mode_t right = (S_ISDIR(mode) ? S_IXOTH : writes ? 0 : S_IROTH) | (writes ? S_IWOTH : 0);
  if (writes && mode & S_ISVTX) mode &= ~077;  // each may delete only his own
  const auto has_right = [&](mode_t rights) { return (rights & right) == right; };
  const bool named = has_right(mode >> 3), others = has_right(mode);
  const gid_t group = file.status.st_gid;
  if (file.list.empty()) entries = {{kGroup, group, named}};
  // Behind four bytes of its version a list has eight for each entry: its kind, the rights, at most those of the group,
  // and whom it names.
  for (size_t i = 4; i + 8 <= file.list.size(); i += 8) {
    Entry entry = {file.list[i], group, named && has_right(file.list[i + 2])};
    if (entry.kind != kOwnGroup) memcpy(&entry.id, &file.list[i + 4], sizeof entry.id);
    if (entry.kind == kOwnGroup) entry.kind = kGroup;
    if (entry.kind == kUser || entry.kind == kGroup) entries.push_back(entry);
  }
  // Of somebody's groups any may have the right.
  std::ranges::stable_partition(
      entries, [](const Entry& each) { return each.kind == kUser || each.has_right; });
  entries.push_back({kOthers, 0, others});
}

bool Readers::Include(uid_t somebody, std::optional<gid_t> group) const {
  const bool is_known = IsKnown(somebody);
  if ((is_known && somebody == owner) || somebody == geteuid() || somebody == 0) return true;
  if (std::ranges::all_of(entries, &Entry::has_right)) return true;
  char texts[4096];
  passwd account, *found = nullptr;
  gid_t groups[1024];
  if (is_known) getpwuid_r(somebody, &account, texts, sizeof texts, &found);
  int count = found ? std::size(groups) : 0;
  if (found && getgrouplist(account.pw_name, account.pw_gid, groups, &count) < 0) return false;
  const auto names_him = [&](const Entry& entry) {
    if (entry.kind == kUser) return is_known && entry.id == somebody;
    return entry.kind == kOthers || entry.id == group ||
           (IsKnown(entry.id) && std::count(groups, groups + count, entry.id) > 0);
  };
  const Entry& first = *std::ranges::find_if(entries, names_him);
  return first.has_right && (found || first.kind != kOthers);
}

// Nobody asks who is in a group.
bool Readers::Include(const Readers& all) const {
  const auto shuts_out = [](const Entry& each) { return each.kind == kUser && !each.has_right; };
  const auto is_here = [&](const Entry& each) {
    return !each.has_right || (each.kind != kOthers && std::ranges::count(entries, each) > 0);
  };
  if (std::ranges::all_of(entries, &Entry::has_right)) return true;
  return Include(all.owner) &&
         (entries == all.entries ||
          (std::ranges::none_of(entries, shuts_out) && std::ranges::all_of(all.entries, is_here)));
}

// The folders around a file, the innermost first. Whatever others move meanwhile, each lies in the next one. None where
// the path does not lead to the file any more.
std::vector<FileRights> FoldersAround(fs::path path, const FileRights& file) {
  const std::string name = path.filename();
  const bool is_missing = file.status.st_nlink == 0;
  OwnedFile folder;
  do {
    path = path.parent_path();
    folder = open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
  } while (folder < 0 && is_missing && path.has_relative_path());
  std::string at = "/proc/self/fd/" + std::to_string(folder) + '/';
  if (!is_missing && !FileRights(at + name).IsOfOneFile(file)) return {};
  std::vector<FileRights> folders;
  for (at += '.';; at += "/..") {
    const FileRights next(at);
    if (!folders.empty() && next.IsOfOneFile(folders.back())) return folders;
    folders.push_back(next);
  }
}

// Whoever owns a file answers for what stands in it, also where he lets others write it.
struct Author {
  Author() = default;
  Author(const std::string& path, const FileRights& rights) : file(path) {
    if (!rights.status.st_mode) return;
    owner = rights.status.st_uid;
    group = rights.status.st_gid;
    // Closed to all but somebody whom nobody knows, and yet opened: on some network disks so are the user's own.
    const bool is_closed = S_ISREG(rights.status.st_mode) && !(rights.status.st_mode & 077);
    if (is_closed && !IsKnown(owner) && geteuid() != 0) owner = geteuid();
    if (!IsTrusted() || !rights.authors.empty()) passed = FoldersAround(path, rights);
  }
  bool IsTrusted() const { return IsFriend(owner); }

  std::string file;
  uid_t owner = kAnybody;  // of a missing one, which may be there by now
  gid_t group = -1;
  std::vector<FileRights> passed;  // around his file, whoever has brought it there
};

bool CanReach(const Author& somebody, const std::vector<FileRights>& folders) {
  const auto lets_in = [&](const FileRights& folder) {
    const auto is_it = [&](const FileRights& each) { return each.IsOfOneFile(folder); };
    return std::ranges::any_of(somebody.passed, is_it) || Readers(folder).Include(somebody.owner);
  };
  return !folders.empty() && std::ranges::all_of(folders, lets_in);
}

// A container does not know all accounts, or takes them for others. But whoever could put his file beside another one is
// in the group that both have, where no others may write the folder.
bool CanUse(const Author& somebody, const std::vector<FileRights>& folders, const FileRights& file,
            bool writes) {
  if (!CanReach(somebody, folders)) return false;
  const FileRights& around = folders.front();
  const bool is_beside = !somebody.passed.empty() && around.IsOfOneFile(somebody.passed.front()) &&
                         !(around.status.st_mode & S_IWOTH) && around.list.empty();
  return Readers(file, writes)
      .Include(somebody.owner, is_beside ? std::optional(somebody.group) : std::nullopt);
}

// The user's own link may lead to a file of others, who say what stands there.
std::string Followed(const std::string& file) {
  std::error_code error;
  return fs::canonical(file, error);
}

// What the user has named himself, without links.
class OwnPaths {
 public:
  void Add(const std::string& path) {
    const std::lock_guard turn(lock_);
    paths_.insert(Followed(path));
  }
  bool Hold(fs::path end) const {
    const std::lock_guard turn(lock_);
    if (paths_.empty()) return false;
    while (end.has_relative_path() && !paths_.contains(end)) end = end.parent_path();
    return end.has_relative_path();
  }

 private:
  mutable std::mutex lock_;
  std::set<std::string> paths_;
};

// What this process is making, by its numbers: others may give its name to something else.
struct MadeByProcess {
  static MadeByProcess& All() {
    static auto* made = new MadeByProcess;  // outlives every static object that has made something
    return *made;
  }
  static std::string KeyOf(const struct stat& file) {
    return std::to_string(file.st_dev) + ':' + std::to_string(file.st_ino);
  }
  bool Holds(const FileRights& file) {
    const std::lock_guard turn(lock);
    return keys.contains(KeyOf(file.status));
  }
  std::mutex lock;
  std::multiset<std::string> keys;
};

}  // namespace

struct Original {
  fs::path path;  // without links
  Readers readers;
};

struct NamingFile {
  bool HasOwn(const std::string& end) const {
    return own.Hold(end) || (outer && outer->HasOwn(end));
  }

  const Author author;
  const NamedBy outer;   // that names this file
  mutable OwnPaths own;  // in place of what the file says
};

static void AddAuthors(const std::string& file, const FileRights& rights, NamedBy* by) {
  Author author(file, rights);
  const auto add = [&] {
    if (!author.IsTrusted()) *by = std::make_shared<const NamingFile>(author, *by);
  };
  add();
  const String others = ToWide(rights.authors);
  for (const String& each : DelimitedList(others, u",", /*trim=*/false, /*drop_empty=*/true)) {
    author.owner = ToNumber<uint32_t>(std::u16string_view(each));
    add();
  }
}

// The user answers for what he has named himself, whoever has it opened.
static NamedBy NamerOf(const std::string& path) {
  std::error_code error;
  const NamedBy by = OnBehalfOf::Current();
  return by && by->HasOwn(fs::weakly_canonical(fs::absolute(path, error), error)) ? nullptr : by;
}

NamedBy AuthorOf(const std::string& end, const FileRights& opened) {
  NamedBy by = NamerOf(end);
  AddAuthors(end, opened, &by);
  return by;
}

// Who has made the links on the way names what they lead to, too. `end` becomes the path without any.
static bool FollowLinks(const std::string& native_path, std::string* end, NamedBy* by) {
  constexpr int kMostLinks = 40;  // as the system
  std::error_code error;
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
    // Root's, also where a container hides his number: in his folder, and on the way to the user's home.
    const std::string home = ToUtf8(GetEnvironment("HOME")) + '/';
    if (FolderOf(link) == "/" || home.starts_with(link + '/')) continue;
    const FileRights rights(held);
    AddAuthors(link, rights, by);
    if (!MayBeWritten(rights.status.st_uid, link)) {
      return Refuse(ToWide(link) + u" is another user's link in a folder of everybody.");
    }
  }
  if (links > 0 && links <= kMostLinks) *end = at.lexically_normal();
  return true;
}

bool MayUse(const NamedBy& by, const std::string& path, const FileRights& opened, bool writes) {
  if (!by) return true;
  std::error_code error;
  const fs::path end = fs::weakly_canonical(fs::absolute(path, error), error);
  const NamedBy named = OnBehalfOf::Current();
  const std::vector<FileRights> folders = FoldersAround(end, opened);
  const auto is_made = [](const FileRights& each) { return MadeByProcess::All().Holds(each); };
  for (const NamingFile* file = by.get(); file; file = file->outer.get()) {
    if (file == named.get() && (is_made(opened) || std::ranges::any_of(folders, is_made))) {
      return true;
    }
    if (CanUse(file->author, folders, opened, writes)) continue;
    const String verb = writes ? u"write" : u"read";
    const bool can_tell = access("/proc/self/fd", X_OK) == 0;  // by FoldersAround
    Refuse(ToWide(file->author.file) + u" leads to " + ToWide(end.native()) +
           (can_tell ? u", and who has written it is not known to be able to " + verb +
                           u" that. Name it yourself, change the rights of one of them, or put "
                           u"your own copy in the place of the first."
                     : u", and without /proc nobody can tell whether its owner may " + verb +
                           u" that."));
    if (named) namer->refusal_ = ComPtr<IErrorInfo>(ErrorOfThread::Own());
    return false;
  }
  return true;
}

bool OpenNamed(const std::string& path,
               const std::function<FileRights(const std::string& end)>& open, NamedBy* author) {
  std::error_code error;
  const bool is_open = IsOpened(path);
  std::string end = is_open ? fs::read_symlink(path, error).native() : path;
  NamedBy by = NamerOf(end);
  if (!is_open && !FollowLinks(path, &end, &by)) return false;
  // Nothing is said of what is closed to them, not even whether it is there.
  if (by && !is_open && !MayUse(by, end, FileRights(end), /*writes=*/false)) return false;
  const FileRights opened = open(is_open ? path : end);
  if (by && !MayUse(by, end, opened, /*writes=*/false)) return false;
  if (author) {
    AddAuthors(end, opened, &by);
    *author = std::move(by);
  }
  return true;
}

bool MayFollowLinks(const std::string& path, std::string* end, bool writes) {
  std::string found = path;
  NamedBy by;
  if (!FollowLinks(path, &found, &by) || !MayUse(by, found, FileRights(found), writes))
    return false;
  if (end) *end = found;
  return true;
}

int OpenWithoutLinks(const std::string& path, int flags) {
  const open_how how = {static_cast<uint64_t>(flags), /*mode=*/0, RESOLVE_NO_SYMLINKS};
  const int file = syscall(SYS_openat2, AT_FDCWD, path.c_str(), &how, sizeof(how));
  return file < 0 && (errno == ENOSYS || errno == EPERM) ? open(path.c_str(), flags) : file;
}

FilePlace::FilePlace(const std::string& native_path) : error(ENOTDIR) {
  if (native_path.empty()) return;
  const std::string whole = native_path.substr(0, native_path.find_last_not_of('/') + 1);
  name = whole.substr(whole.rfind('/') + 1);
  std::error_code ignored;
  std::string end = fs::absolute(FolderOf(whole), ignored);
  NamedBy by;
  error = EACCES;
  if (!FollowLinks(end, &end, &by)) return;
  end = fs::path(end).lexically_normal();
  path = fs::path(end) / name;
  folder = BesideStreams(OpenWithoutLinks(end, O_PATH | O_DIRECTORY | O_CLOEXEC));
  if (folder < 0) {
    error = errno;
  } else if (by) {
    const FileRights opened("/proc/self/fd/" + std::to_string(folder) + "/.");
    if (!MayUse(by, end, opened, /*writes=*/true)) folder = -1;
  }
}

std::string FilePlace::Opened() const {
  const std::string opened = "/proc/self/fd/" + std::to_string(folder) + '/';
  return access(opened.c_str(), X_OK) == 0 ? opened + name : path;
}

bool CanRead(uid_t somebody, const FileRights& file) { return Readers(file).Include(somebody); }

OnBehalfOf::OnBehalfOf(NamedBy file) : file_(std::move(file)), outer_(namer) { namer = this; }

OnBehalfOf::~OnBehalfOf() {
  namer = outer_;
  if (refusal_ && outer_ && outer_->file_ == file_) outer_->refusal_ = refusal_;
}

NamedBy OnBehalfOf::Current() { return namer ? namer->file_ : nullptr; }

void OnBehalfOf::AddOwn(const std::string& path) {
  if (Current()) Current()->own.Add(path);
}

std::string OnBehalfOf::AddMade(const std::string& path) {
  struct stat made;
  if (stat(path.c_str(), &made) != 0) return {};
  const std::lock_guard turn(MadeByProcess::All().lock);
  return *MadeByProcess::All().keys.insert(MadeByProcess::KeyOf(made));
}

void OnBehalfOf::RemoveMade(const std::string& added) {
  const std::lock_guard turn(MadeByProcess::All().lock);
  MadeByProcess::All().keys.extract(added);
}

void OnBehalfOf::Check(HRESULT hr) const {
  if (refusal_) SetErrorInfo(refusal_.Get());
  Vrel::Check(refusal_ ? E_ACCESSDENIED : hr);
}

bool IsSame(const NamedBy& by, const NamedBy& other) {
  const NamingFile *a = by.get(), *b = other.get();
  while (a != b && a && b && a->author.file == b->author.file &&
         a->author.owner == b->author.owner) {
    a = a->outer.get();
    b = b->outer.get();
  }
  return a == b;
}

bool MayBePartOf(const NamedBy& whole, const NamedBy& part) {
  const NamingFile* file = part.get();
  while (file && whole && file != whole.get() && file->author.owner == whole->author.owner &&
         IsKnown(file->author.owner)) {
    file = file->outer.get();
  }
  return !file || file == whole.get();
}

AsPrivateAs::AsPrivateAs(const StringArray& originals) : outer_(innermost) {
  for (const String& original : originals) {
    const std::string path = NativePath(original);
    Put(path, FileRights(Followed(path)));
  }
  innermost = this;  // last: without memory there is no object
}

AsPrivateAs::~AsPrivateAs() { innermost = outer_; }

void AsPrivateAs::Add(const std::string& path) {
  if (innermost) Add(path, FileRights(Followed(path)));
}

void AsPrivateAs::Add(const std::string& path, const FileRights& opened) {
  AsPrivateAs* unaware = innermost;  // hardly ever any: a table is read page by page
  const std::pair name(path, opened.status.st_ino);
  while (unaware && unaware->originals_.contains(name)) unaware = unaware->outer_;
  if (!unaware) return;
  const FileRights now(path);  // its owner may have changed them
  for (AsPrivateAs* each = innermost; each; each = each->outer_) {
    each->Put(path, now.IsOfOneFile(opened) ? now : opened);
  }
}

void AsPrivateAs::Put(const std::string& path, const FileRights& file) {
  // A pipe says nothing of those who may read what comes out of it, nor does a file that is not finished.
  if (!S_ISREG(file.status.st_mode)) return;
  const std::pair name(path, file.status.st_ino);
  if (originals_.contains(name)) return;
  if (MadeByProcess::All().Holds(file)) return;
  originals_.emplace(name, Original{Followed(path), Readers(file)});
}

StringArray AsPrivateAs::FindClosed(const std::function<bool(const Original&)>& is_open) {
  StringArray closed;
  for (const AsPrivateAs* each = innermost; each; each = each->outer_) {
    for (const auto& [name, original] : each->originals_) {
      if (!is_open(original)) closed.push_back(ToWide(original.path.native()));
    }
  }
  return closed;
}

mode_t AsPrivateAs::RightsOfNew(const std::string& path) {
  if (!innermost) return 0666;
  const std::string folder = FolderOf(path);
  const struct stat around = FileRights(folder + "/.").status;
  FileRights made("");
  made.status.st_uid = geteuid();
  made.status.st_gid = around.st_mode & S_ISGID ? around.st_gid : getegid();
  made.list = FileRights::ListOf(folder.c_str(), getxattr, "system.posix_acl_default");
  for (const mode_t rights : {0666, 0660}) {
    made.status.st_mode = rights;
    const Readers readers(made);
    const auto is_open = [&](const Original& each) { return each.readers.Include(readers); };
    if (FindClosed(is_open).empty()) return rights;
  }
  return 0600;
}

StringArray AsPrivateAs::ClosedTo(const std::string& path) {
  const auto can_anybody_reach = [](const std::string& file) {
    return CanReach({}, FoldersAround(file, FileRights(file)));
  };
  const std::string end = Followed(path);
  if (!Readers(FileRights(end)).Include(kAnybody) || !can_anybody_reach(end)) return {};
  return FindClosed([&](const Original& each) { return can_anybody_reach(each.path); });
}

// Some disks have no rights: everybody can read whatever is stored there, also what the user copies himself.
static bool KeepsRights(const std::string& folder) {
  CFile made;  // for its owner only
  return !made.CreateScratch(ScratchHold::NewPath(ToWide(folder))) ||
         !(FileRights(made.Descriptor()).status.st_mode & (S_IRWXG | S_IRWXO));
}

bool AsPrivateAs::MayReplace(const std::string& path, const FileRights& there) {
  if (!innermost || !S_ISREG(there.status.st_mode)) return true;        // nobody reads a link
  std::vector<FileRights> ways = FoldersAround(Followed(path), there);  // or nobody else gets there
  ways.push_back(there);
  const StringArray closed = FindClosed([&](const Original& each) {
    return std::ranges::any_of(
        ways, [&](const FileRights& way) { return each.readers.Include(Readers(way)); });
  });
  return closed.empty() || !KeepsRights(FolderOf(path)) ||
         Refuse(ToWide(path) + u" is open to users who may not read " + closed[0] +
                u", of which it would be made. Change the rights of one of them.");
}

}  // namespace Vrel
