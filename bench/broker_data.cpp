// Makes what a broker needs beside its settings. See doc/broker.md.
//
//   bench_broker_data FOLDER               the shipped broker over the sample town, ready to be asked
//   bench_broker_data FOLDER LOCATOR …     the recognition data of these locators of the folder
#include <cstdio>

#include "shipped_broker.h"

using namespace Vrel;

int main(int count, char** arguments) {
  if (count < 2) {
    std::printf("bench_broker_data FOLDER [LOCATOR …]\n");
    return 2;
  }
  const std::string folder = std::filesystem::absolute(arguments[1]);
  const auto stop = [](const std::string& why) {
    std::fprintf(stderr, "%s.\n", why.c_str());
    return 2;
  };
  if (count == 2) {
    if (std::filesystem::exists(folder + "/Broker.loc")) {
      return stop("The folder already has a broker: name the locators whose data are wanted");
    }
    ShippedBroker broker(kTownParts, folder);
  } else {
    const FileLocatorClasses classes;
    for (int i = 2; i < count; ++i) {
      if (!std::filesystem::exists(folder + '/' + arguments[i] + ".loc")) {
        return stop(std::string("The folder has no locator \"") + arguments[i] + '"');
      }
    }
    RecognitionData data(ToWide(folder + "/Recognition"));
    for (int i = 2; i < count; ++i) {  // those of other locators stay
      const std::string old = folder + "/Recognition/Freq/" + arguments[i];
      std::filesystem::remove_all(old);
      std::filesystem::remove(old + ".loc.xml");
      AddWordsOfLocator(ToWide(folder), ToWide(arguments[i]), &data);
    }
  }
  return testing::UnitTest::GetInstance()->ad_hoc_test_result().Failed() ? 1 : 0;
}
