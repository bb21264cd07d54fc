// What brokers have to know of their participants.
#include <fcntl.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "commands.h"
#include "interfaces/broker/locator_broker_data_manager.h"
#include "interfaces/locators/locator_extent_info.h"
#include "library.h"
#include "platform/data/arrays.h"
#include "platform/system/temp_folder_path.h"

namespace Host {

namespace {

// Only words give way to words. Links in a folder that was sent may lead to folders of the user.
void CheckHoldsWords(const std::filesystem::path& known) {
  for (const std::filesystem::path& path : {known.parent_path(), known}) {
    if (std::filesystem::is_symlink(path)) {
      throw Trouble(path.string() + " is a link: delete it, so that a folder can take its place");
    }
  }
  if (std::filesystem::exists(known) &&
      !std::filesystem::exists(known / (known.filename().string() + ".loc.xml"))) {
    throw Trouble(known.string() + " holds something else than the words of a locator");
  }
}

// Puts a new folder in the place of the old one, if any, which is at the path of the new one then.
bool Exchange(const std::string& next, const std::string& known) {
  for (;;) {
    const auto move = [&](unsigned flags) {
      return renameat2(AT_FDCWD, next.c_str(), AT_FDCWD, known.c_str(), flags) == 0;
    };
    if (move(RENAME_EXCHANGE) || (errno == ENOENT && move(RENAME_NOREPLACE))) return true;
    if (errno == EEXIST) continue;  // another run came first
    if (errno != EINVAL) return false;
    // This file system has no exchange: for a moment there is no folder of words.
    const std::string old = next + ".old";
    if (rename(known.c_str(), old.c_str()) != 0 && errno != ENOENT) return false;
    if (rename(next.c_str(), known.c_str()) == 0) return true;
    const int error = errno;
    rename(old.c_str(), known.c_str());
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
  const std::filesystem::path folder = std::filesystem::absolute(data).lexically_normal(),
                              known = folder / "Freq" / name;
  CheckHoldsWords(known);
  std::filesystem::create_directories(known.parent_path());
  CTempFolderPath scratch(ToWide(folder.string()));
  if (!scratch.Create()) throw Trouble("No file can be written to " + folder.string());
  const std::filesystem::path next = std::filesystem::path(NativePath(scratch.Text())) / name;
  const std::string file = std::filesystem::absolute(at.folder) / (at.name + ".loc");
  const HRESULT hr =
      writer->StoreWords(ToWide(file).c_str(), ToWide(next.string()).c_str(), fields.Get());
  const bool is_done = Succeeded(hr) && Exchange(next, known);
  if (Succeeded(hr) && !is_done) {
    throw Trouble("The folder " + known.string() + " cannot be replaced: " + std::strerror(errno));
  }
  Must(hr, "The words of the locator " + locator + " cannot be written down");
}

}  // namespace Host
