// What brokers have to know of their participants.
#include <filesystem>

#include "commands.h"
#include "interfaces/broker/locator_broker_data_manager.h"
#include "library.h"
#include "platform/data/arrays.h"

namespace Host {

void StoreWords(const std::string& data, const std::string& locator, const std::string& name,
                const std::vector<std::string>& field_names) {
  const LocatorPath at(locator);
  OpenLocator(locator);  // tells what is wrong with it
  const auto fields = CreateObject<IStringList>(kStringListClass);
  // Where the shipped styles keep what tells one place from another.
  for (const char16_t* field :
       {u"Name", u"Town", u"Region", u"Postal", u"RegionName", u"RegionCode"}) {
    fields->Add(field);
  }
  for (const std::string& field : field_names) fields->Add(ToWide(field).c_str());
  const auto writer = CreateObject<ILocatorBrokerDataWriter>(kLocatorBrokerDataManagerClass);
  if (!writer) throw Trouble("The library cannot write down the words of locators");

  // Written beside the old ones, which stay when that fails.
  const std::filesystem::path folder = std::filesystem::absolute(data).lexically_normal(),
                              known = folder / "Freq" / name, next = folder / "New" / name;
  std::filesystem::create_directories(known.parent_path());
  std::filesystem::create_directories(next.parent_path());
  const std::string file = std::filesystem::absolute(at.folder) / (at.name + ".loc");
  const HRESULT hr =
      writer->StoreWords(ToWide(file).c_str(), ToWide(next.string()).c_str(), fields.Get());
  if (Succeeded(hr)) {
    std::filesystem::remove_all(known);
    std::filesystem::rename(next, known);
  }
  std::filesystem::remove_all(next.parent_path());
  Must(hr, "The words of the locator " + locator + " cannot be written down");
}

}  // namespace Host
