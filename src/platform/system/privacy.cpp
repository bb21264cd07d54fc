#include "platform/system/privacy.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"

namespace Vrel {

namespace {

constinit thread_local AsPrivateAs* innermost = nullptr;

// An access list, of which only the one right counts. Lists are compared, and not understood.
std::string OnlyRight(std::string list, mode_t right) {
  // Behind four bytes of its version stand eight for each entry. The third holds the rights.
  for (size_t i = 6; i < list.size(); i += 8) list[i] = list[i] & right >> 6 ? 1 : 0;
  return list;
}

}  // namespace

// Who has a right to a file or folder: its owner, who can always take it, and perhaps those who share it (its group and
// all of its access list) or everybody. The rights of the group are the most that a list gives.
struct Holders {
  std::filesystem::path path;
  uid_t owner = 0;
  gid_t group = 0;
  std::string list;
  bool is_shared = false, is_for_others = false;

  // S_IRUSR, S_IWUSR or S_IXUSR, by which one enters a folder. Nobody has a right to what is missing, nor reads a link.
  Holders(std::filesystem::path place, mode_t right) : Holders(place, right, FileRights(place)) {}
  Holders(std::filesystem::path place, mode_t right, const FileRights& rights)
      : path(std::move(place)) {
    const struct stat& status = rights.status;
    if (status.st_mode == 0) return;
    const bool is_link = S_ISLNK(status.st_mode);
    if (is_link && right == S_IRUSR) return;
    owner = status.st_uid;
    group = status.st_gid;
    list = OnlyRight(rights.list, right);
    // In a folder such as /tmp nobody changes what belongs to others.
    if (is_link || (right == S_IWUSR && S_ISDIR(status.st_mode) && status.st_mode & kEachHisOwn)) {
      return;
    }
    is_shared = status.st_mode & right >> 3;
    is_for_others = status.st_mode & right >> 6;
  }

  // Who could read a new file of the folder.
  static Holders OfNewIn(const std::string& folder, bool for_others) {
    Holders readers("", S_IRUSR);
    struct stat status;
    const bool keeps_group = stat(folder.c_str(), &status) == 0 && status.st_mode & S_ISGID;
    readers.owner = geteuid();
    readers.group = keeps_group ? status.st_gid : getegid();
    readers.list = OnlyRight(
        FileRights::ListOf(folder.c_str(), getxattr, "system.posix_acl_default"), S_IRUSR);
    readers.is_shared = true;
    readers.is_for_others = for_others;
    return readers;
  }

  // Whether all of them have the other right, too. In doubt they have not. The user and root need not be asked.
  bool AllHave(const Holders& other) const {
    if (other.is_shared && other.is_for_others && !other.LeavesSomebodyOut()) return true;
    if (other.is_shared && other.group == group && other.list == list) {
      return other.is_for_others || !is_for_others;
    }
    return !is_for_others && !is_shared &&
           (owner == other.owner || owner == geteuid() || owner == 0);
  }

  // As an access list can do it where all others have the right.
  bool LeavesSomebodyOut() const {
    for (size_t i = 6; i < list.size(); i += 8) {
      if (!list[i]) return true;
    }
    return false;
  }
};

namespace {

// Those of a file or folder, and those of each folder on the way there.
std::vector<Holders> WayTo(Holders end) {
  std::filesystem::path path = end.path;
  std::vector<Holders> way = {std::move(end)};
  while (path.has_relative_path()) way.emplace_back(path = path.parent_path(), S_IXUSR);
  return way;
}

// Who gets to the end of the way has passed each step: he has the right to it, and all that those have whom it lets pass.
bool AllHave(const std::vector<Holders>& way, const Holders& other) {
  return std::ranges::any_of(
      way, [&](const Holders& step) { return step.path == other.path || step.AllHave(other); });
}

}  // namespace

static bool MayBeNamedIn(const std::vector<Holders>& readers, const std::string& by) {
  std::error_code error;
  std::vector<std::string> places = LinksTo(by);
  places.push_back(std::filesystem::weakly_canonical(std::filesystem::absolute(by, error), error));
  return std::ranges::all_of(places, [&](const std::filesystem::path& place) {
    const auto writers = {WayTo({place, S_IWUSR}), WayTo({place.parent_path(), S_IWUSR})};
    return std::ranges::all_of(readers, [&](const Holders& step) {
      return std::ranges::all_of(writers, [&](const auto& way) { return AllHave(way, step); });
    });
  });
}

bool MayBeNamedIn(const std::string& file, const std::string& by) {
  std::error_code error;
  return MayBeNamedIn(WayTo({std::filesystem::canonical(file, error), S_IRUSR}), by);
}

AsPrivateAs::AsPrivateAs(const StringArray& originals, NamedBy by)
    : named_by_(by), outer_(innermost) {
  for (const String& original : originals) Put(NativePath(original));
  innermost = this;  // last: without memory there is no object
}

AsPrivateAs::~AsPrivateAs() { innermost = outer_; }

void AsPrivateAs::Add(const std::string& path, bool is_definition) {
  for (AsPrivateAs* each = innermost; each; each = each->outer_) {
    each->Put(path);
    if (is_definition && each->named_by_ == kWriters) each->definitions_.push_back(path);
  }
}

void AsPrivateAs::Put(const std::string& path) {
  // A pipe says nothing of those who may read what comes out of it, nor does a file that is not finished.
  struct stat status;
  if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return;
  if (originals_.contains({path, status.st_ino})) return;  // a table is read page by page
  std::error_code error;
  // One that is open may have a passing name.
  const std::string file = std::filesystem::canonical(path, error);
  if (ScratchHold::IsName(file.substr(file.rfind('/') + 1))) return;
  Original& original = originals_[{file, status.st_ino}];
  if (original.readers.empty()) original.readers = WayTo({file, S_IRUSR});
  original.may_be_led |= !MayBeNamedIn(original.readers, path);
}

// The original that some of the readers may not read, and the file or folder that keeps them out.
std::pair<std::string, std::string> AsPrivateAs::FindClosed(const std::string& target,
                                                            const std::vector<Holders>& readers) {
  for (const AsPrivateAs* each = innermost; each; each = each->outer_) {
    for (const auto& [file, original] : each->originals_) {
      const auto may_name = [&](const std::string& by) {
        return MayBeNamedIn(original.readers, by);
      };
      const bool is_named_by_user = !original.may_be_led &&
                                    (each->named_by_ == kUser || may_name(target)) &&
                                    std::ranges::all_of(each->definitions_, may_name);
      for (const Holders& step : original.readers) {
        if (!AllHave(readers, step)) return {file.first, step.path};
        if (is_named_by_user) break;  // the folders do not count
      }
    }
  }
  return {};
}

mode_t AsPrivateAs::RightsOfNew(const std::string& path) {
  if (!innermost) return 0666;
  const auto may_be_read = [&](bool by_others) {
    return FindClosed(path, {Holders::OfNewIn(FolderOf(path), by_others)}).first.empty();
  };
  return may_be_read(true) ? 0666 : may_be_read(false) ? 0660 : 0600;
}

bool AsPrivateAs::MayReplace(const std::string& path) { return MayReplace(path, FileRights(path)); }

bool AsPrivateAs::MayReplace(const std::string& path, const FileRights& there) {
  if (!innermost) return true;
  std::error_code error;
  const std::filesystem::path target =
      std::filesystem::canonical(FolderOf(path), error) / std::filesystem::path(path).filename();
  const auto [original, closed] = FindClosed(target, WayTo({target, S_IRUSR, there}));
  if (original.empty()) return true;
  const String reason = closed == original ? u"" : u": " + ToWide(closed) + u" is closed to them";
  FailWith(E_ACCESSDENIED, ToWide(path) + u" is open to users who may not read " +
                               ToWide(original) + u", of which it would be made" + reason +
                               u". Change the rights of one of them.");
  SetLastError(kErrorAccessDenied);
  return false;
}

}  // namespace Vrel
