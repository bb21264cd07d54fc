#include "platform/system/privacy.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <filesystem>

#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

constinit thread_local AsPrivateAs* innermost = nullptr;

bool Refuse(const String& sentence) {
  FailWith(E_ACCESSDENIED, sentence);
  SetLastError(kErrorAccessDenied);
  return false;
}

// Many systems give each user a group of his name, in which nobody else is.
bool IsOwnGroup(const FileRights& file) {
  char texts[4096];
  group own, *found = nullptr;
  getgrgid_r(file.status.st_gid, &own, texts, sizeof texts, &found);
  if (!file.list.empty() || !found) return false;
  const std::string user = ToUtf8(NameOfUser(file.status.st_uid));
  char** member = own.gr_mem;  // a colleague may have been let in
  while (*member && user == *member) ++member;
  return !*member && user == own.gr_name;
}

bool IsInGroup(uid_t owner, gid_t group) {
  char texts[4096];
  passwd user, *found = nullptr;
  gid_t groups[1024];
  int count = std::size(groups);
  getpwuid_r(owner, &user, texts, sizeof texts, &found);
  return found && getgrouplist(user.pw_name, user.pw_gid, groups, &count) >= 0 &&
         std::find(groups, groups + count, group) != groups + count;
}

// Who may read a file. For the others below, the right that counts stands in the place of that to read.
using Readers = FileRights;

// Of those whom the rights name, a group in which only the owner is says nothing.
Readers WithoutOwnGroup(Readers all) {
  mode_t& rights = all.status.st_mode;
  if (rights & S_IRGRP && !(rights & S_IROTH) && IsOwnGroup(all)) rights &= ~S_IRGRP;
  return all;
}

// Who may enter a folder, or read a file. Of a missing one all is 0.
Readers ThoseWhoPass(const fs::path& path) {
  Readers all(path);
  if (S_ISDIR(all.status.st_mode)) all.status.st_mode <<= 2;
  return WithoutOwnGroup(all);
}

// Who may have written what a file says, or a link, which nobody changes; of a folder, who may give other names to what
// lies there.
Readers ThoseWhoWrite(const fs::path& path) {
  Readers all(path);
  mode_t& rights = all.status.st_mode;
  const bool is_shared = S_ISREG(rights) || (S_ISDIR(rights) && !(rights & S_ISVTX));
  rights = is_shared ? (rights & (S_IWGRP | S_IWOTH)) << 1 : 0;
  if (all.status.st_nlink == 0) rights = S_IROTH;  // it is away, and anybody may have taken it
  return WithoutOwnGroup(all);
}

// The user's own link may lead to a file of others, who say what stands there.
std::string Followed(const std::string& file) {
  std::error_code error;
  return fs::canonical(file, error);
}

// Whom a group or an access list names. Their rights are at most those of the group.
std::string NamedBy(const FileRights& file) {
  if (file.list.empty()) return std::to_string(file.status.st_gid);
  std::string named;
  // Behind four bytes of its version stand eight for each entry. The first tells its kind.
  constexpr char kUser = 2, kOwnGroup = 4, kGroup = 8;
  for (size_t i = 4; i < file.list.size(); i += 8) {
    if (file.list[i] & (kUser | kOwnGroup | kGroup)) named += file.list.substr(i, 8);
  }
  return named;
}

// Whether all of them are among others, or the user or root. In doubt they are not.
bool AreAmong(const Readers& others, const Readers& all) {
  const mode_t rights = all.status.st_mode;
  if (others.status.st_mode & S_IROTH) return true;
  if (rights & S_IROTH) return false;
  const bool has_group = others.status.st_mode & S_IRGRP;
  const bool is_same = has_group && NamedBy(others) == NamedBy(all);
  if (rights & S_IRGRP && !is_same) return false;
  const uid_t owner = all.status.st_uid;
  return owner == geteuid() || owner == 0 || owner == others.status.st_uid ||
         (others.list.empty() ? has_group && IsInGroup(owner, others.status.st_gid) : is_same);
}

}  // namespace

// Those who have a right to a file, and get to it through all folders around it.
struct Visitors {
  Readers rights;
  fs::path path;  // without links

  bool AreAmong(const Readers& others) const {
    Readers all = rights;
    for (fs::path at = path; !Vrel::AreAmong(others, all); all = ThoseWhoPass(at)) {
      if (!at.has_relative_path()) return false;
      at = at.parent_path();
    }
    return true;
  }
  bool AreAmong(const Visitors& others) const {
    Readers each = others.rights;
    for (fs::path at = others.path; each.status.st_nlink == 0 || AreAmong(each);) {
      if (!at.has_relative_path()) return true;
      each = ThoseWhoPass(at = at.parent_path());
    }
    return false;
  }
};

namespace {

Visitors WritersOf(const std::string& path) { return {ThoseWhoWrite(path), path}; }

}  // namespace

bool IsFromUser(const std::string& file) {
  const std::string end = Followed(file);
  const Readers nobody("");
  return WritersOf(end).AreAmong(nobody) && WritersOf(FolderOf(end)).AreAmong(nobody);
}

bool MayBeNamedIn(const std::string& target, const std::string& file) {
  return MayLeadTo(target, Followed(file));
}

bool MayLeadTo(const std::string& target, const std::string& link) {
  std::error_code error;
  const fs::path end = fs::weakly_canonical(fs::absolute(target, error), error);
  const Visitors readers = {ThoseWhoPass(end), end};
  for (const std::string& by : {link, FolderOf(link)}) {
    if (WritersOf(by).AreAmong(readers)) continue;
    return Refuse(
        ToWide(by) + u" leads to " + ToWide(end.native()) +
        u", and somebody who may write the one cannot read the other. Name that yourself, "
        u"or change the rights of one of them.");
  }
  return true;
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
  if (!innermost) return;
  const FileRights now(path);  // its owner may have changed them
  for (AsPrivateAs* each = innermost; each; each = each->outer_) {
    each->Put(path, now.IsOfOneFile(opened) ? now : opened);
  }
}

void AsPrivateAs::Put(const std::string& path, const FileRights& file) {
  // A pipe says nothing of those who may read what comes out of it, nor does a file that is not finished.
  if (!S_ISREG(file.status.st_mode)) return;
  const std::pair name(path, file.status.st_ino);
  if (originals_.contains(name)) return;  // a table is read page by page
  if (ScratchHold::IsName(path.substr(path.rfind('/') + 1))) return;
  originals_.emplace(name, Visitors{file, Followed(path)});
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
    const auto is_open = [&](const Visitors& original) { return AreAmong(original.rights, made); };
    if (FindClosed(is_open).empty()) return rights;
  }
  return 0600;
}

StringArray AsPrivateAs::ClosedTo(const std::string& path) {
  const Visitors readers = {FileRights(path), Followed(path)};
  return FindClosed([&](const Visitors& original) { return readers.AreAmong(original); });
}

bool AsPrivateAs::MayReplace(const std::string& path) { return MayReplace(path, FileRights(path)); }

bool AsPrivateAs::MayReplace(const std::string& path, const FileRights& there) {
  if (!innermost || !S_ISREG(there.status.st_mode)) return true;  // nobody reads a link
  std::error_code error;
  const Visitors readers = {there, fs::weakly_canonical(path, error)};
  const StringArray closed =
      FindClosed([&](const Visitors& original) { return readers.AreAmong(original.rights); });
  return closed.empty() ||
         Refuse(ToWide(path) + u" is open to users who may not read " + closed[0] +
                u", of which it would be made. Change the rights of one of them.");
}

}  // namespace Vrel
