#include "platform/system/privacy.h"

#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"

namespace Vrel {

namespace {

constinit thread_local AsPrivateAs* innermost = nullptr;

struct Who {
  bool is_group;
  uint32_t id;
  auto operator<=>(const Who&) const = default;
};

// Who has a right to a file or folder.
struct Holders {
  std::map<Who, bool> listed;  // its owner, its group, and those of its access list
  bool others = false;
  Who group = {true, 0};  // in which the owner is, too

  // ACL_READ, ACL_WRITE or ACL_EXECUTE, by which one enters a folder.
  Holders(const std::string& path, uint32_t right) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return;
    group.id = status.st_gid;
    listed[{false, status.st_uid}] = status.st_mode >> 6 & right;
    // In a folder such as /tmp nobody changes what belongs to others.
    if (right == ACL_WRITE && S_ISDIR(status.st_mode) && status.st_mode & kEachHisOwn) return;
    others = status.st_mode & right;
    // With a list the rights of the group are the most that all who are listed have.
    right &= status.st_mode >> 3;
    if (!AddList(path, "system.posix_acl_access", right)) listed[group] = right;
  }

  // Who could read a new file of the folder.
  explicit Holders(const std::string& folder) {
    struct stat status = {};
    stat(folder.c_str(), &status);
    group.id = status.st_mode & S_ISGID ? status.st_gid : getegid();
    others = true;
    if (!AddList(folder, "system.posix_acl_default", ACL_READ)) listed[group] = true;
  }

  bool Include(const Who& who) const {
    const auto found = listed.find(who);
    return found == listed.end() ? others : found->second;
  }
  bool IncludeAll() const {
    return others && std::ranges::all_of(listed, [](const auto& each) { return each.second; });
  }

 private:
  bool AddList(const std::string& path, const char* name, uint32_t right) {
    std::vector<uint32_t> list(XATTR_SIZE_MAX / sizeof(uint32_t));
    const ssize_t size = getxattr(path.c_str(), name, list.data(), XATTR_SIZE_MAX);
    // Behind its version stand the kind and rights of each, and who it is.
    for (size_t i = 1; size > 0 && i + 1 < size / sizeof(uint32_t); i += 2) {
      const uint32_t kind = list[i] & 0xFFFF;
      const bool has = list[i] >> 16 & right;
      if (kind == ACL_USER) listed[{false, list[i + 1]}] = has;
      if (kind == ACL_GROUP) listed[{true, list[i + 1]}] = has;
      if (kind == ACL_GROUP_OBJ) listed[group] = has;
    }
    return size > 0;
  }
};

// Those who have a right to a file and may enter all folders on the way there.
std::vector<Holders> WhoReaches(std::filesystem::path file, uint32_t right) {
  std::error_code error;
  file = std::filesystem::canonical(file, error);
  std::vector<Holders> steps = {{file, right}};
  while (file.has_relative_path()) steps.emplace_back(file = file.parent_path(), ACL_EXECUTE);
  return steps;
}

// Whether `wanted` includes all of `some`. The user, root, and the group that has the user's number, for it is
// his own, need not be asked.
bool Covers(const std::vector<Holders>& wanted, const std::vector<Holders>& some) {
  const auto is_in = [](const std::vector<Holders>& steps, const Who& who) {
    return std::ranges::all_of(steps, [&](const Holders& step) { return step.Include(who); });
  };
  for (const Holders& step : some) {
    for (const auto& [who, has] : step.listed) {
      const Who as = who.is_group ? Who{false, who.id} : step.group;
      if (has && who.id != geteuid() && who.id != 0 && is_in(some, who) && !is_in(wanted, who) &&
          !is_in(wanted, as)) {
        return false;
      }
    }
  }
  return !std::ranges::all_of(some, &Holders::others) ||
         std::ranges::all_of(wanted, &Holders::IncludeAll);
}

bool Refuse(const std::string& path, const std::string& original) {
  FailWith(E_ACCESSDENIED, ToWide(path) + u" is open to users who may not read " +
                               ToWide(original) +
                               u", of which it would be made. Change the rights of one of them.");
  SetLastError(kErrorAccessDenied);
  return false;
}

}  // namespace

bool MayBeNamedIn(const std::string& file, const std::string& by) {
  const std::vector<Holders> readers = WhoReaches(file, ACL_READ);
  return Covers(readers, WhoReaches(by, ACL_WRITE)) &&
         Covers(readers, WhoReaches(FolderOf(by), ACL_WRITE));
}

AsPrivateAs::AsPrivateAs(const StringArray& originals, NamedBy by)
    : named_by_(by), outer_(innermost) {
  for (const String& original : originals) Put(NativePath(original));
  innermost = this;  // last: without memory there is no object
}

AsPrivateAs::~AsPrivateAs() { innermost = outer_; }

void AsPrivateAs::Add(const std::string& path) {
  for (AsPrivateAs* each = innermost; each; each = each->outer_) each->Put(path);
}

void AsPrivateAs::Put(const std::string& path) {
  std::error_code error;
  // One that is open may have a passing name.
  const std::string file = std::filesystem::canonical(path, error);
  // A pipe says nothing of those who may read what comes out of it, nor does a file that is not finished.
  if (std::filesystem::is_regular_file(file, error) && std::ranges::count(originals_, file) == 0 &&
      !ScratchHold::IsName(file.substr(file.rfind('/') + 1))) {
    originals_.push_back(file);
  }
}

mode_t AsPrivateAs::RightsOfNew(const std::string& path) {
  mode_t rights = 0666;
  if (!innermost) return rights;
  const Holders readers(FolderOf(path));
  for (const AsPrivateAs* each = innermost; each; each = each->outer_) {
    for (const std::string& original : each->originals_) {
      const Holders allowed(original, ACL_READ);
      if (!allowed.IncludeAll()) rights &= 0660;
      for (const auto& [who, _] : readers.listed) {
        if (!allowed.Include(who)) rights &= 0600;
      }
    }
  }
  return rights;
}

bool AsPrivateAs::MayReplace(const std::string& path) {
  if (!innermost) return true;
  std::error_code error;
  const std::vector<Holders> readers = WhoReaches(path, ACL_READ);
  for (const AsPrivateAs* each = innermost; each; each = each->outer_) {
    for (const std::string& original : each->originals_) {
      if (!std::filesystem::equivalent(original, path, error) &&
          !(Covers({{original, ACL_READ}}, readers) &&
            (each->named_by_ == kUser || MayBeNamedIn(original, path)))) {
        return Refuse(path, original);
      }
    }
  }
  return true;
}

}  // namespace Vrel
