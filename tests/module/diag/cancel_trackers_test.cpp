/*
 * Checks the cancellation trackers and the guards around a batch of rows against fakes of a host.
 * One fake is a progress bar that records its calls as text; the other is a tracker that offers
 * this bar as its progressor and passes row events on to it. Both kinds of calls thus land in one
 * list, and the tests compare its content and order after construction and again after destruction
 * of the object under test.
 */
#include "module/diag/cancel_trackers.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A host's bar and its counter of rows.
class Display final : public ComObject<IStepProgressor, IBatchEvents> {
 public:
  // Not recorded, like OnEvent below, so the expected lists say nothing about these two calls.
  HRESULT PutMessage(const char16_t*) override { return S_OK; }
  HRESULT Show() override { return Note("show"); }
  HRESULT Hide() override { return Note("hide"); }
  HRESULT Step() override { return Note("step"); }
  HRESULT PutMinimum(int32_t value) override { return Note("minimum ", value); }
  HRESULT PutMaximum(int32_t value) override { return Note("maximum ", value); }
  HRESULT PutStepValue(int32_t value) override { return Note("step value ", value); }
  HRESULT PutPosition(int32_t value) override { return Note("position ", value); }
  HRESULT Begin(int32_t rows) override { return Note("begin ", rows); }
  HRESULT OnEvent(int32_t, const char16_t*) override { return S_OK; }
  HRESULT End() override { return Note("end"); }

  // Empties the list as it hands it over, so each expectation sees only the calls made since the
  // one before.
  std::vector<std::string> Take() { return std::exchange(calls_, {}); }

 private:
  HRESULT Note(const char* call) {
    calls_.push_back(call);
    return S_OK;
  }
  // Appends the number to the name, so PutMaximum(2) is recorded as "maximum 2".
  HRESULT Note(const char* call, int32_t value) {
    calls_.push_back(call + std::to_string(value));
    return S_OK;
  }
  std::vector<std::string> calls_;
};

// A host's tracker, which also hears of the rows.
class HostTracker final : public ComObject<ITrackCancel, IBatchEvents> {
 public:
  explicit HostTracker(ComPtr<Display> display) : display_(std::move(display)) {}
  HRESULT put_Progressor(IUnknown*) override { return S_OK; }
  HRESULT get_Progressor(IUnknown** out) override {
    // The bar goes out as a plain IUnknown, so the receiver has to query it for the progress
    // interface.
    return ComPtr<IUnknown>(display_.As<IUnknown>()).CopyTo(out);
  }
  HRESULT Cancel() override { return S_OK; }
  HRESULT Reset() override { return S_OK; }
  // Cancel and Reset keep no state here, so this tracker lets the work go on each time it is
  // asked.
  HRESULT Continue(VARIANT_BOOL* go_on) override { return HandOut(true, go_on); }
  HRESULT Begin(int32_t rows) override { return display_->Begin(rows); }
  HRESULT OnEvent(int32_t, const char16_t*) override { return S_OK; }
  HRESULT End() override { return display_->End(); }

 private:
  const ComPtr<Display> display_;
};

TEST(CancelTrackersThreadsTest, EventStopsAllWhoAsk) {
  auto tracker = MakeObject<CEventCancellationTracker>();
  std::vector<std::thread> workers;
  for (int i = 0; i < 4; ++i) {
    workers.emplace_back([&] {
      VARIANT_BOOL go_on = VARIANT_TRUE;
      while (go_on) ASSERT_EQ(tracker->Continue(&go_on), S_OK);
    });
  }
  EXPECT_EQ(tracker->Cancel(), S_OK);
  // The workers leave their loops only after Continue has told them to stop. Reset has to wait for
  // all of them, since a worker that missed the cancelled state would loop forever and join would
  // hang.
  for (std::thread& worker : workers) worker.join();

  VARIANT_BOOL go_on = VARIANT_FALSE;
  tracker->Reset();
  tracker->Continue(&go_on);
  EXPECT_EQ(go_on, VARIANT_TRUE);
  EXPECT_EQ(tracker->Continue(nullptr), E_INVALIDARG);
}

TEST(CancelTrackersTest, StubStepsItsProgressObject) {
  const auto stub = MakeObject<TrackCancelStub>();
  VARIANT_BOOL go_on = VARIANT_FALSE;
  // Without a progress object the stub cannot answer. Once it has one, each Continue steps it and
  // says to go on.
  EXPECT_EQ(stub->Continue(&go_on), E_UNEXPECTED);
  auto display = MakeObject<Display>();
  EXPECT_EQ(stub->put_Progressor(display.As<IUnknown>().Get()), S_OK);
  EXPECT_EQ(stub->Continue(&go_on), S_OK);
  EXPECT_EQ(go_on, VARIANT_TRUE);
  EXPECT_THAT(display->Take(), ElementsAre("step"));
  ComPtr<IUnknown> progressor;
  EXPECT_EQ(stub->get_Progressor(progressor.Out()), S_OK);
  EXPECT_TRUE(IsSameObject(progressor.Get(), display.As<IUnknown>().Get()));

  // The call succeeds although the object does not fit, and the bar set before is dropped: the
  // getter then hands out an empty pointer with S_OK.
  EXPECT_EQ(stub->put_Progressor(stub.Get()), S_OK);  // which is no progress object
  EXPECT_EQ(stub->get_Progressor(progressor.Out()), S_OK);
  EXPECT_FALSE(progressor);
}

TEST(CancelTrackersTest, HelperSizesTheBarToTheRowsOfTheTable) {
  auto table = CreateObject<ITable>(kScratchTableClass);
  const auto fields = MakeFields({{u"Id", kFieldIdentifier}, {u"Name", kFieldText, 40}});
  ASSERT_EQ(table.As<ITableCreation>()->Create(fields.Get()), S_OK);
  ASSERT_EQ(InsertNames(table.Get(), {u"Elm", u"Oak", u"Elm"}), S_OK);
  auto display = MakeObject<Display>();
  auto host = MakeObject<HostTracker>(display);
  {
    const TrackCancelHelper helper(host.Get(), table.Get(), u"Name = 'Elm'");
    // Two of the three rows match the clause, so both the announced batch and the maximum are 2,
    // not 3. All of this comes from the constructor; "end" follows when the helper is destroyed.
    EXPECT_THAT(display->Take(), ElementsAre("begin 2", "maximum 2", "step value 1", "show",
                                             "minimum 0", "position 0"));
  }
  EXPECT_THAT(display->Take(), ElementsAre("end"));

  { const TrackCancelHelper helper(host.Get(), table.Get(), u"No such = 1"); }
  // The clause names no field of the table, so there is no count: the bar is hidden and no "begin"
  // is sent. The destructor still sends "end".
  EXPECT_THAT(display->Take(), ElementsAre("hide", "minimum 0", "position 0", "end"));
  { const TrackCancelHelper helper(host.Get(), nullptr, nullptr); }  // of a cursor
  // Without a table the bar is left alone, and only the end of the batch is reported.
  EXPECT_THAT(display->Take(), ElementsAre("end"));
  // With no tracker there is nobody to tell. Construction and destruction just have to get by
  // without one.
  const TrackCancelHelper nobody(nullptr, table.Get(), nullptr);
}

TEST(CancelTrackersTest, OutputIsInItsLoadModeDuringTheBatch) {
  struct Output final : ComObject<ILoadMode> {
    HRESULT PutLoadMode(VARIANT_BOOL on) override {
      calls.push_back(on);
      return S_OK;
    }
    std::vector<VARIANT_BOOL> calls;
  };
  auto output = MakeObject<Output>();
  {
    const OutputSwitchGuard guard(output.Get());
    // The constructor switches the mode on and the destructor switches it off, so the second value
    // may appear only after the block.
    EXPECT_THAT(output->calls, ElementsAre(VARIANT_TRUE));
  }
  EXPECT_THAT(output->calls, ElementsAre(VARIANT_TRUE, VARIANT_FALSE));
  // A missing output is allowed and must not be called.
  const OutputSwitchGuard nothing(nullptr);
}

}  // namespace

}  // namespace Vrel
