// What brokers have to know of their participants.
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "commands.h"
#include "interfaces/broker/locator_broker_data_manager.h"
#include "interfaces/locators/locator_extent_info.h"
#include "library.h"
#include "platform/data/arrays.h"
#include "platform/system/owners.h"
#include "platform/system/temp_folder_path.h"

namespace Host {

namespace {

// Makes a folder that is missing. One that was sent may hold links to folders of the user, and where everybody may
// write somebody else may have made it.
std::filesystem::path OwnFolder(const std::filesystem::path& path) {
  mkdir(path.c_str(), 0777);
  struct stat status;
  if (lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
      IsReliable(status.st_uid, path)) {
    return path;
  }
  throw Trouble("The folder " + path.string() +
                " cannot take the words: it is a link or missing, or belongs to somebody else");
}

// Puts a new folder in the place of the old one, if any, which then lies beside where the new one was.
bool Replace(const std::string& next, const std::string& known) {
  if (rename(next.c_str(), known.c_str()) == 0 ||  // there was none, or an empty one
      renameat2(AT_FDCWD, next.c_str(), AT_FDCWD, known.c_str(), RENAME_EXCHANGE) == 0) {
    return true;
  }
  if (errno != EINVAL) return false;
  // This file system has no exchange: for a moment there is no folder of words.
  const std::string old = next + ".old";
  if (rename(known.c_str(), old.c_str()) != 0) return false;
  if (rename(next.c_str(), known.c_str()) == 0) return true;
  const int error = errno;
  rename(old.c_str(), known.c_str());
  errno = error;
  return false;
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
  const std::filesystem::path place = (std::filesystem::absolute(data) / "").lexically_normal();
  std::filesystem::create_directories(place.parent_path().parent_path());
  const std::filesystem::path folder = OwnFolder(place.parent_path());
  CTempFolderPath scratch(ToWide(folder.string()));
  if (!scratch.Create()) throw Trouble("No file can be written to " + folder.string());
  const std::string next = NativePath(scratch.Text()) + '/' + name;
  const std::string file = std::filesystem::absolute(at.folder) / (at.name + ".loc");
  Must(writer->StoreWords(ToWide(file).c_str(), ToWide(next).c_str(), fields.Get()),
       "The words of the locator " + locator + " cannot be written down");

  const std::filesystem::path known = OwnFolder(folder / "Freq") / name;
  const std::string entry = known / (name + ".loc");
  if (std::filesystem::exists(known) &&
      (!std::filesystem::exists(entry + ".xml") || std::filesystem::exists(entry))) {
    throw Trouble(known.string() + " holds something else than the words of a locator");
  }
  if (!Replace(next, known)) {
    throw Trouble("The folder " + known.string() + " cannot be replaced: " + std::strerror(errno));
  }
}

}  // namespace Host
