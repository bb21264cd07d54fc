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
  if (!folder) {
    throw Trouble("The folder " + path + " cannot take the words: it is a link, or missing");
  }
  return folder;
}

// Lets a new folder change places with the old one of the same name, if there is one.
bool Exchange(int next, int known, const char* name) {
  if (renameat(next, name, known, name) == 0 ||  // there was none, or an empty one
      renameat2(next, name, known, name, RENAME_EXCHANGE) == 0) {
    return true;
  }
  // Some file systems have no exchange: for a moment there is no folder of words.
  const std::string old = std::string(name) + ".old";
  if (errno != EINVAL || renameat(known, name, next, old.c_str()) != 0) return false;
  const bool is_done = renameat(next, name, known, name) == 0;
  const int error = errno;
  renameat(next, old.c_str(), is_done ? next : known, name);
  errno = error;
  return is_done;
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
  MakeFolder(folder);
  const Folder words = OpenFolder(AT_FDCWD, folder), known = OpenFolder(dirfd(words.get()), "Freq");
  CTempFolderPath scratch(ToWide(folder.string()));
  if (!scratch.Create()) throw Trouble("No file can be written to " + folder.string());
  const std::filesystem::path next = NativePath(scratch.Text());
  const Folder made = OpenFolder(dirfd(words.get()), next.filename());
  const std::string file = at.folder + '/' + at.name + ".loc";
  Must(writer->StoreWords(ToWide(file).c_str(), ToWide((next / name).string()).c_str(),
                          fields.Get()),
       "The words of the locator " + locator + " cannot be written down");
  const std::string old = folder / "Freq" / name, entry = name + '/' + name + ".loc";
  const auto exchange = [&] {
    return Exchange(dirfd(made.get()), dirfd(known.get()), name.c_str());
  };
  if (!exchange()) {
    throw Trouble("The folder " + old + " cannot be replaced: " + std::strerror(errno));
  }
  // What was there goes with the scratch folder, where nobody else can change it any more.
  const auto has = [&](const std::string& path) {
    return faccessat(dirfd(made.get()), path.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
  };
  if (has(name) && (!has(entry + ".xml") || has(entry))) {
    exchange();
    throw Trouble(old + " holds something else than the words of a locator");
  }
}

}  // namespace Host
