// What brokers have to know of their participants.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>

#include "commands.h"
#include "interfaces/broker/locator_broker_data_manager.h"
#include "interfaces/locators/locator_extent_info.h"
#include "library.h"
#include "platform/core/path.h"
#include "platform/system/file_place.h"
#include "platform/system/owners.h"
#include "platform/system/privacy.h"
#include "platform/system/temp_folder_path.h"

namespace Host {

namespace {

namespace fs = std::filesystem;

// Lets a new folder change places with the old one, if there is one.
bool Exchange(const FilePlace& made, const FilePlace& known) {
  const auto move = [](const FilePlace& from, const FilePlace& to, unsigned how = 0) {
    const auto move_to = [&](int folder, const char* name) {
      return from.Do(renameat2, folder, name, how);
    };
    return to.Do(move_to) == 0;
  };
  if (move(made, known, RENAME_EXCHANGE) || move(made, known)) return true;
  // Some file systems have no exchange: for a moment there is no folder of words.
  const FilePlace old(made.path + ".old");
  if (!move(known, old)) return false;
  if (move(made, known)) return true;
  move(old, known);
  return false;
}

// The names of the files in it, without the numbers of fields: "12.frqb.txt" is ".frqb.txt".
std::set<std::string> KindsIn(const fs::path& folder) {
  std::set<std::string> kinds;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const std::string name = entry.path().filename();
    const size_t numbers = std::min(name.find_first_not_of("-_0123456789"), name.size());
    kinds.insert(name.substr(numbers) + (entry.is_directory() ? "/" : ""));
  }
  return kinds;
}

// Whoever may write the folder may have moved another one into it, and all files in it are deleted: so it has none but
// such as new words have.
void CheckHoldsWords(const fs::path& folder, const fs::path& words, const fs::path& known) {
  const std::set<std::string> kinds = KindsIn(folder);
  if (kinds.contains(known.filename().string() + ".loc.xml") &&
      std::ranges::includes(KindsIn(words), kinds)) {
    return;
  }
  throw Trouble(known.string() + " holds something else than the words of a locator");
}

// The name by which the broker beside its words knows a locator: several may be called alike. Read from its file, since
// it does not open while its words are damaged.
std::string NameInBroker(const std::string& words, const LocatorPath& at) {
  const fs::path broker = words.substr(0, words.rfind(" words")) + ".loc";
  std::string text;
  if (!fs::exists(broker)) return at.name;
  if (!ReadWholeFile(ToWide(broker.string()), &text, kLargestDocument)) {
    throw Trouble(broker.string() + " cannot be read");
  }
  // CL.Town2.LocWks = Type=Local;Path="../other", which stands in several lines when it is long
  const auto less = [](const String& a, const String& b) { return CompareNoCase(a, b) < 0; };
  std::map<String, String, decltype(less)> values(less);
  StringArray names;
  std::istringstream lines(text);
  for (std::string each; std::getline(lines, each);) {
    const String line = ToWide(each);  // some may be UTF-8, and others not
    const size_t sign = line.find(u'=');
    String value(Trim(line.substr(sign + 1)));
    // A part that begins or ends with a blank stands in quotation marks.
    const bool is_marked = value.size() > 1 && value.front() == u'"' && value.back() == u'"';
    if (is_marked) value = value.substr(1, value.size() - 2);
    const String key(Trim(line.substr(0, sign)));
    if (CompareNoCase(key, u"CL.Locator") == 0) names.push_back(value);
    values[key] += value;
  }
  for (const String& name : names) {
    if (CompareNoCase(values[u"CL." + name + u".Name"], ToWide(at.name)) != 0) continue;
    const String place = values[u"CL." + name + u".LocWks"];
    const String folder(Trim(place.substr(place.find(u'=', place.find(u';')) + 1), u" \""));
    std::error_code error;
    if (FileSystemPath::IsPlainName(name) &&
        fs::equivalent(broker.parent_path() / NativePath(folder), at.folder, error)) {
      return ToUtf8(name);
    }
  }
  throw Trouble("The broker " + broker.string() + " does not ask the locator " + Excerpt(at.name) +
                " in " + at.folder + ": \"combine --broker\" makes one that does");
}

}  // namespace

void StoreWords(const std::string& data, const std::string& locator,
                const std::vector<std::string>& field_names, std::string name) {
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
  const fs::path folder = (fs::absolute(data) / "").lexically_normal().parent_path(),
                 all = folder / "Freq";
  if (name.empty()) name = NameInBroker(folder, at);
  for (const fs::path& each : {folder, all}) {
    if (fs::is_symlink(each))
      throw Trouble(each.string() + " is a link, and cannot take the words");
    MakeFolder(each);
  }
  const fs::path known = all / name;
  CTempFolderPath scratch(ToWide(folder.string()));
  if (!scratch.Create()) throw Trouble("No file can be written to " + folder.string());
  const fs::path made = fs::path(NativePath(scratch.Text())) / name;
  const std::string sentence = "The words of the locator " + locator + " cannot be written down";
  const AsPrivateAs originals;
  Must(writer->StoreWords(ToWide(at.folder + '/' + at.name + ".loc").c_str(),
                          ToWide(made.string()).c_str(), fields.Get()),
       sentence);
  if (fs::exists(fs::symlink_status(known))) {
    CheckHoldsWords(known, made, known);
    const fs::path definition = known / (name + ".loc.xml");
    // The new ones stay theirs whose words they replace.
    Must(AsPrivateAs::MayReplace(definition, FileRights(definition)) ? S_OK : E_ACCESSDENIED,
         sentence);
    for (const auto& each : fs::directory_iterator(made)) GiveRightsOf(definition, each.path());
    GiveRightsOf(known, made);
  }
  const FilePlace new_words(made), old_words(known);
  if (!Exchange(new_words, old_words)) {
    throw Trouble("The folder " + known.string() + " cannot be replaced: " + std::strerror(errno));
  }
  try {
    if (fs::exists(made)) CheckHoldsWords(made, known, known);
  } catch (...) {
    Exchange(new_words, old_words);
    throw;
  }
  TellClosed(known / (name + ".loc.xml"));
}

}  // namespace Host
