// What brokers have to know of their participants.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>

#include "commands.h"
#include "interfaces/broker/locator_broker_data_manager.h"
#include "interfaces/locators/locator_extent_info.h"
#include "library.h"
#include "platform/data/arrays.h"
#include "platform/system/temp_folder_path.h"

namespace Host {

namespace {

using Folder = std::unique_ptr<DIR, int (*)(DIR*)>;

// Opens a folder, which is made when it is missing. What happens in it by this object does so there, whoever
// gives its name to another one meanwhile.
Folder OpenFolder(int around, const std::string& path) {
  mkdirat(around, path.c_str(), 0777);
  Folder folder(fdopendir(openat(around, path.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)),
                closedir);
  struct stat own, above;
  if (!folder || fstat(dirfd(folder.get()), &own) != 0 ||
      fstatat(dirfd(folder.get()), "..", &above, 0) != 0 ||
      (own.st_uid != geteuid() && (above.st_mode & S_IWOTH))) {
    throw Trouble("The folder " + path +
                  " cannot take the words: it is a link or missing, or belongs to somebody else");
  }
  return folder;
}

// Puts a new folder in the place of the old one of the same name, if any, which then lies among the new ones.
bool Exchange(int next, int known, const char* name) {
  for (;;) {
    const auto move = [&](unsigned flags) {
      return renameat2(next, name, known, name, flags) == 0;
    };
    if (move(RENAME_EXCHANGE) || (errno == ENOENT && move(RENAME_NOREPLACE))) return true;
    if (errno == EEXIST) continue;  // another run came first
    if (errno != EINVAL) return false;
    // This file system has no exchange: for a moment there is no folder of words.
    const std::string old = std::string(name) + ".old";
    if (renameat(known, name, next, old.c_str()) != 0 && errno != ENOENT) return false;
    if (renameat(next, name, known, name) == 0) {
      renameat(next, old.c_str(), next, name);
      return true;
    }
    const int error = errno;
    renameat(next, old.c_str(), known, name);
    errno = error;
    return false;
  }
}

}  // namespace

void StoreWords(const std::string& data, const std::string& locator, const std::string& name,
                const std::vector<std::string>& field_names) {
  const LocatorPath at(locator);
  // Those that can give a part of their index have one with words.
  if (!OpenLocator(locator).As<ILocatorExtraction2>()) {
    throw Trouble(
        "The locator " + locator +
        " has no words that could be written down, as those have that \"create\" makes of "
        "tables: a broker cannot choose it; \"combine\" without --broker joins it with "
        "others");
  }
  const auto fields = CreateObject<IStringList>(kStringListClass);
  // Where the shipped styles keep what tells one place from another.
  for (const char16_t* field :
       {u"Name", u"Town", u"Region", u"Postal", u"RegionName", u"RegionCode"}) {
    fields->Add(field);
  }
  for (const std::string& field : field_names) fields->Add(ToWide(field).c_str());
  const auto writer = CreateObject<ILocatorBrokerDataWriter>(kLocatorBrokerDataManagerClass);
  if (!writer) throw Trouble("The library cannot write down the words of locators");

  // Written beside the old ones, with which they change places at once: whoever looks finds a whole
  // folder of words, and a failure leaves the old one.
  const std::filesystem::path folder =
      (std::filesystem::absolute(data) / "").lexically_normal().parent_path();
  std::filesystem::create_directories(folder.parent_path());
  const Folder words = OpenFolder(AT_FDCWD, folder), known = OpenFolder(dirfd(words.get()), "Freq");
  const std::string old = folder / "Freq" / name;
  const auto is_free_or_words = [&](const Folder& around) {
    const auto has = [&](const std::string& path) {
      return faccessat(dirfd(around.get()), path.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
    };
    const std::string entry = name + '/' + name + ".loc";
    return !has(name) || (has(entry + ".xml") && !has(entry));
  };
  const Trouble refusal(old + " holds something else than the words of a locator");
  if (!is_free_or_words(known)) throw refusal;
  CTempFolderPath scratch(ToWide(folder.string()));
  if (!scratch.Create()) throw Trouble("No file can be written to " + folder.string());
  const std::filesystem::path next = NativePath(scratch.Text());
  const Folder made = OpenFolder(dirfd(words.get()), next.filename());
  const std::string file = std::filesystem::absolute(at.folder) / (at.name + ".loc");
  const HRESULT hr = writer->StoreWords(ToWide(file).c_str(),
                                        ToWide((next / name).string()).c_str(), fields.Get());
  if (Succeeded(hr) && !Exchange(dirfd(made.get()), dirfd(known.get()), name.c_str())) {
    throw Trouble("The folder " + old + " cannot be replaced: " + std::strerror(errno));
  }
  if (Succeeded(hr) && !is_free_or_words(made)) {
    // It came while the words were written, and would go with the scratch folder.
    Exchange(dirfd(made.get()), dirfd(known.get()), name.c_str());
    throw refusal;
  }
  Must(hr, "The words of the locator " + locator + " cannot be written down");
}

}  // namespace Host
