// The configuration in data/broker over locators of the shipped styles.
#include <gmock/gmock.h>

#include "broker_answers.h"

namespace Vrel {

namespace {

constexpr char kLeading[] = "UseBrokerHeuristic = True\n";

TEST(ShippedBrokerThreads, AnswersInTheSampleTownWithWhateverRecognitionDataThereAre) {
  ShippedBroker broker(kTownParts);
  broker.AddVariant("Leading", [](std::string* settings) { *settings += kLeading; });
  const std::vector<KnownAddress> known = {
      {kTownExamples.house, u"USPoints", -69.2085, 43.2001, -69.2084, 43.2002},
      {kTownExamples.street, u"USStreets", -69.2082, 43.2014, -69.2080, 43.2016},
      {kTownExamples.in_canada, u"CAStreets", -69.1704, 43.2021, -69.1686, 43.2024},
      {u"xyzzy plugh", u"", 0, 0, 0, 0},
  };
  const auto check = [&] {
    ExpectShippedAnswers(broker.Open(), kTownExamples, /*on_threads=*/true);
    ExpectShippedAnswers(broker.Open(), kTownExamples, /*on_threads=*/false);
  };
  const auto check_tables = [&] {
    for (const char* name : {"Broker", "Leading"}) {
      EXPECT_EQ(CountFoundInTable(broker, name, known), 3u) << name;
    }
  };
  check();
  check_tables();
  broker.AddGlobal();
  check();
  broker.AddAddress();
  check();
  check_tables();
  EXPECT_THAT(broker.RunHost("find '" + broker.folder + "/Broker' 'Port Lark'"),
              testing::StartsWith("Port Lark, Maine, US\n"));
}

TEST(ShippedBroker, FindsRealAddressesOneByOneAndInTables) {
  if (!ShippedBroker::HasReferenceData()) GTEST_SKIP() << "the reference data are not here";
  ShippedBroker broker(kFewerReferenceParts);
  const std::vector<KnownAddress> known = ListPlacedAddresses(broker, 50);
  ASSERT_GT(known.size(), 190u);
  const double enough = 0.95 * known.size();
  const auto check = [&] {
    ExpectShippedAnswers(broker.Open(), kReferenceExamples, /*on_threads=*/true);
    EXPECT_THAT(broker.RunHost("find '" + broker.folder + "/Broker' '100 Mile House'"),
                testing::StartsWith("100 Mile House, British Columbia"));
    const ComPtr<ILocator> locator = broker.Open();
    EXPECT_GE(std::ranges::count_if(
                  known, [&](const KnownAddress& each) { return IsFound(each, locator); }),
              enough);
    EXPECT_GE(CountFoundInTable(broker, "Broker", known), enough);
  };
  check();
  // A table of one participant's addresses, which that one then matches alone.
  broker.AddVariant("Leading", [](std::string* settings) { *settings += kLeading; });
  std::vector<KnownAddress> canadian = known;
  std::erase_if(canadian,
                [](const KnownAddress& each) { return each.participant != String(u"CAStreets"); });
  EXPECT_GE(CountFoundInTable(broker, "Leading", canadian), 0.95 * canadian.size());
  broker.AddGlobal();
  broker.AddAddress();
  check();
}

}  // namespace

}  // namespace Vrel
