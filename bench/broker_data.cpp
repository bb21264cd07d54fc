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
  if (count == 2) {
    ShippedBroker broker(kTownParts, folder);
  } else {
    const FileLocatorClasses classes;
    std::filesystem::remove_all(folder + "/Recognition");
    RecognitionData data(ToWide(folder + "/Recognition"));
    for (int i = 2; i < count; ++i) {
      AddWordsOfLocator(ToWide(folder), ToWide(arguments[i]), &data);
    }
  }
  return testing::UnitTest::GetInstance()->ad_hoc_test_result().Failed() ? 1 : 0;
}
