#include "platform/system/privacy.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <optional>
#include <set>
#include <sstream>
#include <string_view>
#include <vector>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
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

// Who has a right to a file beside its owner. As for the system, the first entry that names somebody decides, and the last
// one names all others.
struct Readers {
  enum : char { kOthers, kUser = 2, kOwnGroup = 4, kGroup = 8 };  // as access lists have them
  struct Entry {
    char kind = kOthers;
    uint32_t id = 0;
    bool has_right = false;
    bool operator==(const Entry&) const = default;
  };
  // The user and root always count. In doubt somebody is not included.
  bool Include(uid_t somebody) const;
  bool Include(const Readers& all) const;

  uid_t owner = 0;
  std::vector<Entry> entries = {{}};
};

// The right is that of all others in a mode. What is missing may be there by now, with any rights.
Readers ThoseWith(mode_t right, const FileRights& file) {
  const mode_t mode = file.status.st_mode ? file.status.st_mode : 0777;
  const bool named = mode >> 3 & right, others = mode & right;
  const gid_t group = file.status.st_gid;
  constexpr char kNamed = Readers::kUser | Readers::kOwnGroup | Readers::kGroup;
  Readers all = {file.status.st_uid, {}};
  if (file.list.empty()) all.entries = {{Readers::kOwnGroup, group, named}};
  // Behind four bytes of its version a list has eight for each entry: its kind, the rights, at most those of the group,
  // and whom it names.
  for (size_t i = 4; i + 8 <= file.list.size(); i += 8) {
    Readers::Entry entry = {file.list[i], group, named && file.list[i + 2] & right};
    if (entry.kind != Readers::kOwnGroup) memcpy(&entry.id, &file.list[i + 4], sizeof entry.id);
    if (entry.kind & kNamed) all.entries.push_back(entry);
  }
  // Of somebody's groups any may have the right.
  std::ranges::stable_partition(all.entries, [](const Readers::Entry& each) {
    return each.kind == Readers::kUser || each.has_right;
  });
  all.entries.push_back({Readers::kOthers, 0, others});
  return all;
}

// Who may enter a folder, or read a file.
Readers ThoseWhoPass(const fs::path& path) {
  const FileRights file(path);
  return ThoseWith(S_ISDIR(file.status.st_mode) ? S_IXOTH : S_IROTH, file);
}

// Who may have written what a file says, or a link, which nobody changes; of a folder, who may give other names to what
// lies there.
Readers ThoseWhoWrite(const fs::path& path) {
  const FileRights file(path);
  const mode_t mode = file.status.st_mode;
  return ThoseWith(S_ISLNK(mode) || (S_ISDIR(mode) && mode & S_ISVTX) ? 0 : S_IWOTH, file);
}

// The user's own link may lead to a file of others, who say what stands there.
std::string Followed(const std::string& file) {
  std::error_code error;
  return fs::canonical(file, error);
}

bool Readers::Include(uid_t somebody) const {
  if (somebody == owner || somebody == geteuid() || somebody == 0) return true;
  if (std::ranges::none_of(entries, &Entry::has_right)) return false;
  char texts[4096];
  passwd account, *found = nullptr;
  gid_t groups[1024];
  int count = std::size(groups);
  getpwuid_r(somebody, &account, texts, sizeof texts, &found);
  if (!found || getgrouplist(account.pw_name, account.pw_gid, groups, &count) < 0) return false;
  const auto names_him = [&](const Entry& entry) {
    if (entry.kind == kUser) return entry.id == somebody;
    return entry.kind == kOthers || std::count(groups, groups + count, entry.id) > 0;
  };
  return std::ranges::find_if(entries, names_him)->has_right;
}

// Whether all accounts stand in /etc/passwd. A directory on the network seldom lists its own.
bool AreAccountsListed() {
  std::ifstream sources("/etc/nsswitch.conf");
  for (std::string line, word; std::getline(sources, line);) {
    std::istringstream words(line);
    if (!(words >> word) || word != "passwd:") continue;
    while (words >> word) {
      if (word != "files" && word != "systemd") return false;
    }
  }
  return true;
}

// Who is in a group; nothing where that cannot be told, or where it would take long to ask about each.
std::optional<std::vector<uid_t>> MembersOf(gid_t id) {
  constexpr size_t kMost = 100;
  char texts[8192];
  group entry, *found = nullptr;
  getgrgid_r(id, &entry, texts, sizeof texts, &found);
  if (!found) return {};
  std::set<std::string> names;
  while (*entry.gr_mem) names.insert(*entry.gr_mem++);
  const std::string own = entry.gr_name;
  passwd account, *user = nullptr;
  getpwnam_r(own.c_str(), &account, texts, sizeof texts, &user);
  // Many systems give each user a group of his name.
  if (user && user->pw_gid == id && names.size() == names.count(own)) return {{user->pw_uid}};
  const std::unique_ptr<FILE, decltype(&fclose)> accounts(fopen("/etc/passwd", "re"), fclose);
  if (!accounts || !AreAccountsListed()) return {};
  std::vector<uid_t> members;
  while (fgetpwent_r(accounts.get(), &account, texts, sizeof texts, &user) == 0) {
    if (!names.erase(user->pw_name) && user->pw_gid != id) continue;
    if (members.size() == kMost) return {};
    members.push_back(user->pw_uid);
  }
  if (!names.empty()) return {};
  return members;
}

bool Readers::Include(const Readers& all) const {
  const auto is_included = [&](uid_t somebody) { return Include(somebody); };
  const auto shuts_out = [](const Entry& entry) { return entry.kind == kUser && !entry.has_right; };
  const auto has_group = [&](gid_t id) {
    return std::ranges::none_of(entries, shuts_out) &&
           std::ranges::any_of(entries, [&](const Entry& entry) {
             return entry.kind & (kOwnGroup | kGroup) && entry.id == id && entry.has_right;
           });
  };
  if (std::ranges::all_of(entries, &Entry::has_right)) return true;
  if (!Include(all.owner)) return false;
  return all.entries == entries || std::ranges::all_of(all.entries, [&](const Entry& each) {
           if (!each.has_right) return true;
           if (each.kind == kUser) return Include(each.id);
           if (each.kind == kOthers || has_group(each.id)) return each.kind != kOthers;
           const auto members = MembersOf(each.id);
           return members && std::ranges::all_of(*members, is_included);
         });
}

}  // namespace

// Those who have a right to a file, and get to it through all folders around it.
struct Visitors {
  Visitors(const fs::path& end, const Readers& rights) : path(end), gates{rights} {
    for (fs::path at = end; at.has_relative_path(); gates.push_back(ThoseWhoPass(at))) {
      at = at.parent_path();
    }
  }
  bool AreAmong(const Readers& others) const {
    return std::ranges::any_of(gates, [&](const Readers& all) { return others.Include(all); });
  }
  bool AreAmong(const Visitors& others) const {
    return std::ranges::all_of(others.gates, [&](const Readers& each) { return AreAmong(each); });
  }

  fs::path path;               // without links
  std::vector<Readers> gates;  // the file's own rights, then those to enter each folder
};

namespace {

Visitors WritersOf(const std::string& path) { return {path, ThoseWhoWrite(path)}; }

// Who may have written a file or link, if others than the user and root may.
std::optional<Visitors> AuthorsOf(const std::string& file) {
  const Readers nobody, writers = ThoseWhoWrite(file);
  if (nobody.Include(writers)) return {};  // mostly: the folders around it need not be asked
  Visitors authors(file, writers);
  return authors.AreAmong(nobody) ? std::nullopt : std::optional(std::move(authors));
}

bool CanRead(const Visitors& authors, const std::string& target) {
  std::error_code error;
  const fs::path end = fs::weakly_canonical(fs::absolute(target, error), error);
  const Readers readers = ThoseWhoPass(end);
  // They are in the folder already when both lie in it.
  const bool is_beside = authors.path.parent_path() == end.parent_path();
  return (is_beside ? authors.AreAmong(readers) : authors.AreAmong(Visitors(end, readers))) ||
         Refuse(ToWide(authors.path.native()) + u" leads to " + ToWide(end.native()) +
                u", and not everybody who may write the one is known to be able to read the other. "
                u"Name that yourself, change the rights of one of them, or keep the first where "
                u"nobody else may write.");
}

// What the user has named or made himself, without links.
class OwnPaths {
 public:
  std::string Add(const std::string& path) {
    const std::lock_guard turn(lock_);
    return *paths_.insert(Followed(path));
  }
  void Remove(const std::string& added) {
    const std::lock_guard turn(lock_);
    paths_.extract(added);
  }
  bool Hold(fs::path end) const {
    const std::lock_guard turn(lock_);
    if (paths_.empty()) return false;
    while (end.has_relative_path() && !paths_.contains(end)) end = end.parent_path();
    return end.has_relative_path();
  }

 private:
  mutable std::mutex lock_;
  std::multiset<std::string> paths_;
};

OwnPaths& MadeByProcess() {
  static auto* made = new OwnPaths;  // outlives every static object that has made something
  return *made;
}

}  // namespace

struct NamingFile {
  bool HasOwn(const std::string& end) const {
    return own.Hold(end) || (outer && outer->HasOwn(end));
  }

  const Visitors authors;
  const NamedBy outer;   // that names this file
  mutable OwnPaths own;  // in place of what the file says
};

bool MayLeadTo(const std::string& target, const std::string& link) {
  const std::optional<Visitors> authors = AuthorsOf(link);
  return !authors || CanRead(*authors, target);
}

NamedBy AskWhoNames(const std::string& file) {
  NamedBy outer = OnBehalfOf::Current();
  if (file.empty()) return outer;
  const std::string end = Followed(file);
  if (outer && outer->HasOwn(end)) outer = nullptr;
  const std::optional<Visitors> authors = AuthorsOf(end);
  return authors ? std::make_shared<const NamingFile>(*authors, outer) : outer;
}

OnBehalfOf::OnBehalfOf(NamedBy file) : file_(std::move(file)), outer_(namer) { namer = this; }

OnBehalfOf::~OnBehalfOf() {
  namer = outer_;
  if (refusal_ && outer_ && outer_->file_ == file_) outer_->refusal_ = refusal_;
}

NamedBy OnBehalfOf::Current() { return namer ? namer->file_ : nullptr; }

void OnBehalfOf::AddOwn(const std::string& path) {
  if (Current()) Current()->own.Add(path);
}

std::string OnBehalfOf::AddMade(const std::string& path) { return MadeByProcess().Add(path); }

void OnBehalfOf::RemoveMade(const std::string& added) { MadeByProcess().Remove(added); }

bool OnBehalfOf::MayOpen(const std::string& path) {
  const NamingFile* file = namer ? namer->file_.get() : nullptr;
  if (!file || MadeByProcess().Hold(Followed(path)) || file->HasOwn(Followed(path))) return true;
  while (file && CanRead(file->authors, path)) file = file->outer.get();
  if (file) namer->refusal_ = ComPtr<IErrorInfo>(ErrorOfThread::Own());
  return !file;
}

void OnBehalfOf::Check(HRESULT hr) const {
  if (refusal_) SetErrorInfo(refusal_.Get());
  Vrel::Check(refusal_ ? E_ACCESSDENIED : hr);
}

bool MayBePartOf(const std::string& whole, const std::string& part) {
  return WritersOf(Followed(part)).AreAmong(WritersOf(Followed(whole)));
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
  if (ScratchHold::IsName(path.substr(path.rfind('/') + 1))) return;
  originals_.emplace(name, Visitors(Followed(path), ThoseWith(S_IROTH, file)));
}

StringArray AsPrivateAs::FindClosed(const std::function<bool(const Visitors&)>& is_open) {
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
    const Readers readers = ThoseWith(S_IROTH, made);
    // The user's own group is let in only where it was.
    const bool adds_nobody = Readers().Include(readers);
    const auto is_open = [&](const Visitors& original) {
      const Readers& old = original.gates[0];
      return adds_nobody ? old.entries == readers.entries : old.Include(readers);
    };
    if (FindClosed(is_open).empty()) return rights;
  }
  return 0600;
}

StringArray AsPrivateAs::ClosedTo(const std::string& path) {
  const std::string end = Followed(path);
  const Visitors readers(end, ThoseWhoPass(end));
  return FindClosed([&](const Visitors& original) { return readers.AreAmong(original); });
}

bool AsPrivateAs::MayReplace(const std::string& path, const FileRights& there) {
  if (!innermost || !S_ISREG(there.status.st_mode)) return true;  // nobody reads a link
  const Visitors readers(Followed(path), ThoseWith(S_IROTH, there));
  const StringArray closed =
      FindClosed([&](const Visitors& original) { return readers.AreAmong(original.gates[0]); });
  return closed.empty() ||
         Refuse(ToWide(path) + u" is open to users who may not read " + closed[0] +
                u", of which it would be made. Change the rights of one of them.");
}

}  // namespace Vrel
