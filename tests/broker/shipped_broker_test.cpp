// The configuration in data/broker over locators of the shipped styles.
#include <gmock/gmock.h>

#include "broker_answers.h"

namespace Vrel {

namespace {

TEST(ShippedBrokerThreads, AnswersInTheSampleTownWithWhateverRecognitionDataThereAre) {
  ShippedBroker broker(kTownParts);
  const auto check = [&] {
    ExpectShippedAnswers(broker.Open(), kTownExamples, /*on_threads=*/true);
    ExpectShippedAnswers(broker.Open(), kTownExamples, /*on_threads=*/false);
  };
  check();
  broker.AddGlobal();
  check();
  broker.AddAddress();
  check();
}

TEST(ShippedBroker, FindsRealAddressesOneByOneAndInTables) {
  if (!ShippedBroker::HasReferenceData()) GTEST_SKIP() << "the reference data are not here";
  ShippedBroker broker(kFewerReferenceParts);
  const std::vector<KnownAddress> known = ListPlacedAddresses(broker, 50, kFewerPoints);
  ASSERT_GT(known.size(), 190u);
  const double enough = 0.95 * known.size();
  const auto check = [&] {
    for (const bool on_threads : {true, false}) {
      ExpectShippedAnswers(broker.Open(), kReferenceExamples, on_threads);
    }
    const ComPtr<ILocator> locator = broker.Open();
    EXPECT_GE(std::ranges::count_if(
                  known, [&](const KnownAddress& each) { return IsFound(each, locator); }),
              enough);
    EXPECT_GE(CountFoundInTable(broker, "Broker", known), enough);
  };
  check();
  // A table of one participant's addresses, which that one then matches alone, and a mixed one.
  broker.AddVariant("Leading",
                    [](std::string* settings) { *settings += "UseBrokerHeuristic = True\n"; });
  std::vector<KnownAddress> canadian = known;
  std::erase_if(canadian,
                [](const KnownAddress& each) { return each.participant != String(u"CAStreets"); });
  EXPECT_GE(CountFoundInTable(broker, "Leading", canadian), 0.95 * canadian.size());
  EXPECT_GE(CountFoundInTable(broker, "Leading", known), enough);
  broker.AddGlobal();
  check();
  broker.AddAddress();
  check();
}

}  // namespace

}  // namespace Vrel
