// One locator for many brokers.
#include <atomic>
#include <future>

#include "author_of.h"
#include "composite/composite_test.h"
#include "composite/locator_adapter.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

// Answers with the street that it was asked for and its own minimum score, and can be held up.
// Copies share what they count.
class SlowLocator final
    : public WithFaces<BareboneLocator, IAddressGeocoding, IAddressCandidates2, IReverseGeocoding> {
 public:
  // Belongs to the test and has to outlive each copy of the locator, since they hold a bare
  // pointer to it. The numbers are atomic because copies count on several threads. `go_on` is set
  // at first and needs a manual reset: requests pass until a test resets it, and one Set releases
  // all that wait.
  struct Shared {
    std::atomic<int> asked = 0, inside = 0, tables = 0, openings = 0;
    HmEvent go_on{/*manual_reset=*/true, /*initially_set=*/true};
  };
  explicit SlowLocator(Shared* shared) : WithFaces(nullptr), shared_(shared) {
    properties_->SetProperty(u"MinimumMatchScore", Variant(80));
  }

  HRESULT Clone(IUnknown** out) override {
    // The settings reach the copy by way of SetProperties, so that each clone adds one to
    // `openings`.
    const auto copy = MakeObject<SlowLocator>(shared_);
    copy->SetProperties(properties_.Get());
    return ComPtr(copy->Identity()).CopyTo(out);
  }
  HRESULT GetProperties(IPropertySet** out) override { return properties_.CopyTo(out); }
  HRESULT SetProperties(IPropertySet* properties) override {
    ++shared_->openings;
    return CopyPropertySet(properties, properties_.Out());
  }
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override {
    // `asked` counts the questions that get as far as a locator, and `inside` those that are held
    // up at the event now. An answer that the adapter remembers raises neither.
    ++shared_->asked;
    ++shared_->inside;
    HmKernel::Wait(shared_->go_on, HmKernel::kInfinite);
    --shared_->inside;
    const String street = TextOf(address, u"Street");
    int32_t score = 0;
    // Read after the wait, so the answer tells which setting this copy has when it goes on.
    GetMinimumMatchScore(&score);
    return NewSet({{u"Street", Variant(street)},
                   {u"Status", Variant(u"M")},
                   {u"Score", Variant(score)},
                   {u"Shape", Variant(NewPoint(1, 2))}})
        .CopyTo(match);
  }
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override {
    const ComPtr<IArray> all = NewArray();
    for (const char16_t* street : {u"Elm", u"Oak"}) {
      ComPtr<IPropertySet> match;
      // Overwrites the street in the set it was given. Each list asks GeocodeAddress twice and so
      // adds two to `asked`, where FindMatchingCandidates adds one and finds nothing.
      address->SetProperty(u"Street", Variant(street));
      GeocodeAddress(address, match.Out());
      all->Add(match.Get());
    }
    return all.CopyTo(out);
  }
  HRESULT FindMatchingCandidates(IPropertySet*, IArray** out) override {
    ++shared_->asked;
    return NewArray().CopyTo(out);
  }
  HRESULT ReverseGeocode(IPoint*, VARIANT_BOOL, IPropertySet** out) override {
    return GeocodeAddress(NewSet({{u"Street", Variant(u"Elm")}}).Get(), out);
  }
  HRESULT GetAddressFields(IFields** out) override {
    return MakeFields({{u"Street", kFieldText, 20}}).CopyTo(out);
  }
  HRESULT GetMatchFields(IFields** out) override {
    return MakeFields(
               {{u"Street", kFieldText, 20}, {u"Status", kFieldText, 1}, {u"Type", kFieldText, 5}})
        .CopyTo(out);
  }
  HRESULT GetCandidateFields(IFields** out) override { return GetMatchFields(out); }
  HRESULT ConvertStoredPaths(bool, const String&) override { return S_OK; }
  HRESULT CheckLocatorValid() override { return S_OK; }
  // Waits for a second table, as participants of one batch wait for each other's answers.
  HRESULT MatchTable(ITable*, const char16_t*, const char16_t*, IUnknown*, const char16_t*,
                     IPropertySet* copies, ITrackCancel*) override {
    // The score goes into `copies` because that is the one place where the caller can see which
    // settings this table was matched with.
    int32_t score = 0;
    GetMinimumMatchScore(&score);
    copies->SetProperty(u"Score", Variant(score));
    ++shared_->tables;
    // At most 500 waits of 10 ms, about five seconds, on an event that nobody sets. If tables ran
    // one after the other, the first would still count 1 at the end and fail.
    for (int i = 0; i < 500 && shared_->tables < 2; ++i) HmKernel::Wait(never_, 10);
    return shared_->tables < 2 ? E_FAIL : S_OK;
  }

 private:
  Shared* const shared_;
  HmEvent never_{/*manual_reset=*/true};
};

ComPtr<ILocator> NewSlowLocator(SlowLocator::Shared* shared) {
  return QueryFor<ILocator>(MakeObject<SlowLocator>(shared)->Identity());
}

class LocatorAdapterThreads : public testing::Test {
 protected:
  // "Elm 80", "" without an answer.
  std::string Match(const String& street, HRESULT* hr = nullptr) {
    ComPtr<IPropertySet> match;
    const HRESULT result =
        adapter->GeocodeAddress(NewSet({{u"Street", Variant(street)}}).Get(), match.Out());
    if (hr) *hr = result;
    return match ? ToUtf8(TextOf(match.Get(), u"Street") + u" " + TextOf(match.Get(), u"Score"))
                 : "";
  }

  // Declared before the locator and the adapter, so it is destroyed after them and their copies
  // can count to the last.
  SlowLocator::Shared shared;
  const ComPtr<ILocator> locator = NewSlowLocator(&shared);
  const ComPtr<LocatorAdapter> adapter = MakeObject<LocatorAdapter>(locator.Get());
};

TEST_F(LocatorAdapterThreads, MatchesOnTenCopiesAtOnceAndTellsEachOfSettings) {
  // With the event reset each request stays inside GeocodeAddress, so `inside` gets to 10 only
  // when ten run at the same time.
  shared.go_on.Reset();
  EXPECT_EQ(S_OK, adapter->SetMinimumMatchScore(90));
  std::vector<std::future<std::string>> matches;
  for (int i = 0; i < 10; ++i) {
    matches.push_back(
        std::async(std::launch::async, [=, this] { return Match(Format(u"%d", i)); }));
  }
  while (shared.inside < 10) std::this_thread::yield();
  HRESULT hr;
  // The eleventh finds all ten copies busy. It comes back at once with S_FALSE and no match; if it
  // waited, the test would hang, as the event is set only afterwards.
  EXPECT_EQ("", Match(u"one too many", &hr));
  EXPECT_EQ(S_FALSE, hr);
  shared.go_on.Set();
  for (int i = 0; i < 10; ++i) EXPECT_EQ(std::to_string(i) + " 90", matches[i].get());

  const ComPtr<IPropertySet> properties = NewSet({{u"MinimumMatchScore", Variant(70)}});
  EXPECT_EQ(S_OK, adapter->SetProperties(properties.Get()));
  shared.go_on.Reset();
  for (int i = 0; i < 10; ++i) {
    // The streets are new ones, so no remembered answer can take the place of a request. With ten
    // inside at once again, a copy that had kept the score of 90 would show.
    matches[i] = std::async(std::launch::async, [=, this] { return Match(Format(u"new %d", i)); });
  }
  while (shared.inside < 10) std::this_thread::yield();
  shared.go_on.Set();
  for (int i = 0; i < 10; ++i) EXPECT_EQ("new " + std::to_string(i) + " 70", matches[i].get());
}

TEST_F(LocatorAdapterThreads, MatchesWhileTheLocatorMakesAList) {
  EXPECT_EQ("Elm 80", Match(u"Elm"));
  // Holds the list up within its first street, while it has a copy of the locator to itself.
  shared.go_on.Reset();
  auto list = std::async(std::launch::async, [this] {
    ComPtr<IArray> all;
    return adapter->FindCandidates(NewSet({{u"City", Variant(u"Ulm")}}).Get(), all.Out());
  });
  while (shared.inside < 1) std::this_thread::yield();
  auto match = std::async(std::launch::async, [this] { return Match(u"Oak"); });
  // Gives up after about five seconds. If the match had to queue behind the list, the check below
  // would fail and the test would still come to its end.
  for (int i = 0; i < 500 && shared.inside < 2; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(2, shared.inside);
  shared.go_on.Set();
  EXPECT_EQ("Oak 80", match.get());
  EXPECT_EQ(S_OK, list.get());
}

TEST_F(LocatorAdapterThreads, RemembersAnswersUntilASettingChangesItsValue) {
  EXPECT_EQ("Elm 80", Match(u"Elm"));
  EXPECT_EQ("Elm 80", Match(u"Elm"));
  EXPECT_EQ(1, shared.asked);
  // 80 is the score already in force. Setting it again changes no answer, so the remembered ones
  // stay and `asked` remains 1.
  EXPECT_EQ(S_OK, adapter->SetMinimumMatchScore(80));
  EXPECT_EQ("Elm 80", Match(u"Elm"));
  EXPECT_EQ(1, shared.asked);
  shared.openings = 0;
  // A new value makes the old answers useless, so the locator is asked a second time.
  // SetProperties must not be called for it on any copy, which `openings` would show.
  EXPECT_EQ(S_OK, adapter->SetMinimumMatchScore(81));
  EXPECT_EQ("Elm 81", Match(u"Elm"));
  EXPECT_EQ(2, shared.asked);
  EXPECT_EQ(0, shared.openings) << "a setting is no reason to open all data anew";

  // The oldest of 200 goes.
  for (int i = 0; i < 200; ++i) Match(Format(u"%d", i));
  shared.asked = 0;
  Match(u"0");
  EXPECT_EQ(0, shared.asked);
  Match(u"Elm");
  EXPECT_EQ(1, shared.asked);

  // Each kind of question has its own answers.
  const ComPtr<IPropertySet> address = NewSet({{u"City", Variant(u"Ulm")}});
  ComPtr<IArray> all, matching, again;
  // Equal to `address` but another object, and never handed to FindCandidates before. The list is
  // found again by what the set holds, not by which set it is.
  const ComPtr<IPropertySet> other = NewSet({{u"City", Variant(u"Ulm")}});
  EXPECT_EQ(S_OK, adapter->FindCandidates(address.Get(), all.Out()));
  EXPECT_EQ(S_OK, adapter->FindMatchingCandidates(other.Get(), matching.Out()));
  EXPECT_EQ(2, CountOf(all.Get()));
  EXPECT_EQ(0, CountOf(matching.Get()));
  shared.asked = 0;
  EXPECT_EQ(S_OK, adapter->FindCandidates(other.Get(), again.Out()));
  EXPECT_EQ(0, shared.asked);
  EXPECT_EQ(2, CountOf(again.Get()));

  // The same numbers are another place in other coordinates.
  const auto reverse = [&](const ComPtr<IPoint>& point) {
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK, adapter->ReverseGeocode(point.Get(), VARIANT_FALSE, match.Out()));
  };
  reverse(NewPoint(1, 2));
  // 0.0000001 away from the point before, which is near enough to count as the same place: `asked`
  // stays at 1.
  reverse(NewPoint(1, 2.0000001));
  EXPECT_EQ(1, shared.asked);
  reverse(NewPoint(1, 2, u"EPSG:3857"));
  EXPECT_EQ(2, shared.asked);
  EXPECT_EQ(S_OK, adapter->SetReverseDistance(50));
  reverse(NewPoint(1, 2));
  EXPECT_EQ(3, shared.asked) << "another address may be near enough";
  double distance = 0;
  // The adapter has to pass the setting on to the locator behind it as well, not only to its
  // copies.
  locator.As<IReverseGeocodingProperties>()->GetReverseDistance(&distance);
  EXPECT_EQ(50, distance);
}

TEST_F(LocatorAdapterThreads, GivesEachCallerAnswersOfHisOwn) {
  for (int i = 0; i < 3; ++i) {
    ComPtr<IPropertySet> match;
    Variant shape;
    adapter->GeocodeAddress(NewSet({{u"Street", Variant(u"Elm")}}).Get(), match.Out());
    match->GetProperty(u"Shape", shape.Out());
    // Each round spoils its answer at the end: it moves the point to 7, 7 and adds a time. The
    // next round must see x = 1 and no time again, although only the first one asks the locator.
    double x = 0, y = 0;
    const auto point = ObjectOf<IPoint>(shape);
    point->GetXY(&x, &y);
    EXPECT_EQ(x, 1);
    EXPECT_EQ(TextOf(match.Get(), u"Match_time"), u"-");
    point->SetXY(7, 7);
    match->SetProperty(u"Match_time", Variant(0.5));
  }
  EXPECT_EQ(1, shared.asked);
}

TEST_F(LocatorAdapterThreads, MatchesTablesAtOnceWithTheNewestSettings) {
  ComPtr<IPropertySet> properties;
  ASSERT_EQ(S_OK, adapter->GetProperties(properties.Out()));
  properties->SetProperty(u"MinimumMatchScore", Variant(70));
  // The set from GetProperties has been changed but not given back, so the score is still 80.
  EXPECT_EQ("Elm 80", Match(u"Elm"));
  EXPECT_EQ(S_OK, adapter->SetProperties(properties.Get()));
  EXPECT_EQ("Elm 70", Match(u"Elm"));

  const auto table = CreateObject<ITable>(kScratchTableClass);
  const auto match = [&] {
    const ComPtr<IPropertySet> copies = NewPropertySet();
    const HRESULT hr = adapter->MatchTable(table.Get(), u"Street", nullptr, table.Get(), u"Street",
                                           copies.Get(), nullptr);
    return hr == S_OK ? ToUtf8(TextOf(copies.Get(), u"Score")) : "failed";
  };
  // SlowLocator fails a table that sees no second one in time, so both calls succeed only if the
  // adapter lets them run together.
  auto other = std::async(std::launch::async, match);
  EXPECT_EQ("70", match());
  EXPECT_EQ("70", other.get());

  // And for the rows of a composite's table.
  ComPtr<IRowMatcher> rows;
  ComPtr<IPropertySet> row;
  // A row matcher must have the score of 70 too, though it was set before the matcher was made.
  ASSERT_EQ(S_OK, adapter->NewRowMatcher(rows.Out()));
  EXPECT_EQ(S_OK, rows->MatchRow(NewSet({{u"Street", Variant(u"Oak")}}).Get(), nullptr, row.Out()));
  EXPECT_EQ(u"70", TextOf(row.Get(), u"Score"));
}

class SharedLocatorTest : public CompositeTest {};

TEST_F(SharedLocatorTest, IsTheSameForOneKeyAndTheSamePropertiesWhileItIsInUse) {
  SlowLocator::Shared counts;
  const ComPtr<ILocator> one = NewSlowLocator(&counts), other = NewSlowLocator(&counts);
  // Offers `other` each time, an object apart from `one` with equal properties. What comes back is
  // the earlier adapter only if key and properties are compared, not objects.
  const auto share = [&](const char16_t* key) { return GetSharedAdapter(key, other.Get()); };
  auto shared = GetSharedAdapter(u"a", one.Get());
  EXPECT_NE(shared->adapter, one);
  // What its users set later does not make it another one.
  shared->adapter.As<IGeocodingProperties>()->SetMinimumMatchScore(70);
  // The score of 70 was set on the adapter, while the comparison is with what the locator had when
  // it was shared. So the entry is still found.
  EXPECT_EQ(shared, share(u"a"));
  EXPECT_EQ(1, counts.openings) << "a copy opens its data";
  EXPECT_NE(shared, share(u"A"));
  // What it asks may be closed to whoever has written another broker.
  if (geteuid() == 0) {
    ASSERT_TRUE(WriteWholeFile(folder / u"theirs", ""));
    ASSERT_EQ(0, chown(NativePath(folder / u"theirs").c_str(), 65534, 65534));
    const auto share_theirs = [&] {
      // Lives until the return, so the adapter is asked for on behalf of whoever owns the file.
      // The same key and properties then give another adapter, but the same one each time for that
      // owner.
      const OnBehalfOf colleague(AuthorOf(NativePath(folder / u"theirs")));
      return share(u"a");
    };
    const auto theirs = share_theirs();
    EXPECT_NE(shared, theirs);
    EXPECT_EQ(theirs, share_theirs());
  }
  // Its file has changed since.
  other.As<ILocatorImpl>()->SetProperties(
      NewSet({{u"Server", Variant(u"another")}, {u"MinimumMatchScore", Variant(80)}}).Get());
  EXPECT_NE(shared, share(u"a"));
  // It shows what the locator can do and nothing else.
  EXPECT_TRUE(shared->adapter.As<IReverseGeocoding>());
  EXPECT_FALSE(shared->adapter.As<ISingleLineAddressInput>());
  // Whatever finds the adapter again must not keep it alive: it goes with its last user.
  const std::weak_ptr<const SharedLocator> gone = shared;
  shared.reset();
  EXPECT_TRUE(gone.expired());
}

}  // namespace

}  // namespace Vrel
