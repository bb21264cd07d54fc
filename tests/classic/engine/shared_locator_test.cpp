// One classic locator that many threads of a host use.
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "class_for_test.h"
#include "classic/engine/address_locator.h"
#include "classic/engine/local_locator_lib.h"
#include "classic_streets.h"
#include "composite/answered.h"
#include "locators/batch/host_rows.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Holds one locator over a small set of streets, which the threads of a test share. GoogleTest
// builds the fixture anew for each test, so settings changed in one don't reach the next.
class SharedClassicLocatorThreads : public testing::Test {
 protected:
  SharedClassicLocatorThreads() {
    CreateClassicStreets(folder_ / u"town.gpkg");
    properties_ = ClassicProperties(folder_ / u"town.gpkg");
    properties_->SetProperty(u"CLSID", Variant(GuidToText(kLocalAddressLocatorClass)));
    properties_->SetProperty(u"DefaultPath", Variant(folder_ / u""));
    // An ASSERT can't be used in a constructor, as it returns a value-less return; a failure here
    // is recorded and the test still runs.
    EXPECT_EQ(S_OK, locator_->SetProperties(properties_.Get()));
  }

  // "M 150 MAIN ST".
  std::string Match(const char16_t* street) {
    // The address and the match belong to this call, so threads that call Match share nothing but
    // the locator.
    const ComPtr<IPropertySet> address = NewPropertySet();
    ComPtr<IPropertySet> match;
    address->SetProperty(u"Street", Variant(street));
    const HRESULT hr = locator_->GeocodeAddress(address.Get(), match.Out());
    // The failure becomes part of the returned text, so a comparison with the expected answer
    // shows the code.
    if (hr != S_OK) return "failed " + std::to_string(hr);
    String status, found;
    GetPropertyAsString(match.Get(), u"Status", &status);
    GetPropertyAsString(match.Get(), u"Match_addr", &found);
    return ToUtf8(status + u' ' + found);
  }
  // The same for a table with some of its rows twice, and what is done when the first row is there.
  std::vector<std::string> MatchTable(std::function<void()> meanwhile = [] {}) {
    std::vector<HostRows::Row> rows;
    // Twenty rows with five different addresses: row 0 asks for 150, row 4 for 158, and row 5 for
    // 150 again.
    for (int i = 0; i < 20; ++i)
      rows.push_back({Variant(Format(u"%d Main St", 150 + 2 * (i % 5)))});
    const auto answered = MakeObject<Answered>(
        MakeFields({{u"Status", kFieldText, 1}, {u"Match_addr", kFieldText, 100}}),
        std::vector<const char16_t*>{u"Status", u"Match_addr"});
    // The size is 1 just once, after the first row has arrived, so meanwhile runs a single time
    // and in the middle of the batch. The pointer is captured by reference, as a copy would make
    // the object own itself.
    answered->on_row = [&] {
      if (answered->rows.size() == 1) meanwhile();
    };
    const auto input =
        MakeObject<HostRows>(MakeFields({{u"Road", kFieldText, 60}}), std::move(rows));
    EXPECT_EQ(S_OK, locator_->MatchRowBatch(input.Get(), u"Road", answered.Get(),
                                            u"Status,Match_addr", NewPropertySet().Get(), nullptr));
    return answered->rows;
  }

  // Members are destroyed in reverse order: the locator goes before the library class and before
  // the folder with its data.
  TempFolder folder_;
  ClassForTest<LocalLocatorLib, kLocalLocatorLibClass> libraries_;
  ComPtr<IPropertySet> properties_;
  ComPtr<AddressLocator> locator_ = MakeObject<AddressLocator>();
};

TEST_F(SharedClassicLocatorThreads, GetTheAnswersOfOne) {
  constexpr int kThreads = 4, kRequests = 20;
  std::atomic<int> waiting = kThreads;
  const auto host = [&](int number) {
    // Each thread has a house number of its own, 150 to 153, so an answer that belongs to another
    // thread is noticed.
    const String street = Format(u"%d Main St", 150 + number);
    const std::string expected = ToUtf8(Format(u"M %d MAIN ST", 150 + number));
    // Each thread counts itself off and then waits for the rest, so that the requests start
    // together and really overlap.
    --waiting;
    while (waiting > 0) std::this_thread::yield();
    for (int i = 0; i < kRequests; ++i) {
      EXPECT_EQ(expected, Match(street.c_str()));
      // The score moves from 60 to 79 while other threads are matching, and their answers must
      // stay the same.
      EXPECT_EQ(S_OK, locator_->SetMinimumMatchScore(60 + i));
      ComPtr<IPropertySet> parts;
      EXPECT_EQ(S_OK, locator_->StandardizeAddress(street.c_str(), parts.Out()));
    }
  };
  // A jthread joins when it is destroyed. The vector comes after the counter and the lambda, so
  // both outlive the threads.
  std::vector<std::jthread> hosts;
  for (int i = 0; i < kThreads; ++i) hosts.emplace_back(host, i);
}

// As when the locator is saved. The set is the locator's own.
TEST_F(SharedClassicLocatorThreads, ReadItsSettingsWhileOthersAsk) {
  ComPtr<IPropertySet> settings;
  ASSERT_EQ(S_OK, locator_->GetProperties(settings.Out()));
  std::atomic<bool> is_done = false;
  const std::jthread host([&] {
    for (int i = 0; i < 20; ++i) EXPECT_EQ("M 150 MAIN ST", Match(u"150 Main St"));
    is_done = true;
  });
  while (!is_done) {
    ComPtr<IPropertySet> copy;
    Variant mode;
    // A failed ASSERT leaves the test early, which is fine here: the other thread ends by itself
    // after 20 requests.
    ASSERT_EQ(S_OK, CopyPropertySet(settings.Get(), copy.Out()));
    ASSERT_NE(S_OK, copy->GetProperty(u"Mode", mode.Out())) << "that of a request";
  }
}

TEST_F(SharedClassicLocatorThreads, StoreItsSettingsWhileOthersChangeThem) {
  std::atomic<bool> is_done = false;
  const std::jthread host([&] {
    while (!is_done) {
      for (const VARIANT_BOOL store : {VARIANT_TRUE, VARIANT_FALSE}) {
        EXPECT_EQ(S_OK, locator_->SetStoreStandardizedRefData(store));
      }
    }
  });
  // Only EXPECT is used in this loop. Leaving the test before is_done is set would wait forever
  // for the other thread.
  for (int i = 0; i < 1000; ++i) {
    ComPtr<IPropertySet> copy;
    EXPECT_EQ(S_OK, CopyLocatorPropertySet(locator_->Identity(), copy.Out()));
  }
  is_done = true;
}

TEST_F(SharedClassicLocatorThreads, CopyItWhileOthersReplaceItsSettings) {
  std::atomic<bool> is_done = false;
  const std::jthread host([&] {
    while (!is_done) EXPECT_EQ(S_OK, locator_->SetProperties(properties_.Get()));
  });
  const ComPtr<IPropertySet> copy = NewPropertySet();
  for (int i = 0; i < 1000; ++i) {
    EXPECT_EQ(S_OK, locator_->OnCopy(nullptr, u"Copy", copy.Get(), nullptr, nullptr));
  }
  // Must come before the end of the scope, where host is joined.
  is_done = true;
}

TEST_F(SharedClassicLocatorThreads, WorkWhileATableRuns) {
  // A run with nothing going on beside it gives the answers to compare with.
  const std::vector<std::string> expected = MatchTable();
  ASSERT_EQ(20u, expected.size());
  // Row 1 asks for 150 + 2 * 1.
  EXPECT_EQ("M 152 MAIN ST", expected[1]);
  // The callback holds up the first table until the inner thread has ended. If the locator kept a
  // lock for the length of a table, the inner requests would wait for the table and the table for
  // them, and the test would hang.
  EXPECT_EQ(expected, MatchTable([&] {
              std::thread([&] {
                EXPECT_EQ("M 198 MAIN ST", Match(u"198 Main St"));
                EXPECT_EQ(expected, MatchTable());
                // Other data: the table goes on with those that it began with.
                CreateClassicStreets(folder_ / u"other.gpkg", {{{u"ELM", u"ST", {0, 0, 100, 0}}}});
                const ComPtr<IPropertySet> other = ClassicProperties(folder_ / u"other.gpkg");
                other->SetProperty(u"CLSID", Variant(GuidToText(kLocalAddressLocatorClass)));
                EXPECT_EQ(S_OK, locator_->SetProperties(other.Get()));
                EXPECT_EQ("M 150 ELM ST", Match(u"150 Elm St"));
              }).join();
            }));
  // The end of the first table must not bring the former data back.
  EXPECT_EQ("M 150 ELM ST", Match(u"150 Elm St"));
}

}  // namespace

}  // namespace Vrel
