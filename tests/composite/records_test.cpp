// What a composite keeps of its participants, and the threads on which they work.
#include <gmock/gmock.h>

#include <thread>

#include "composite/participant_selection.h"
#include "composite/participant_worker.h"
#include "composite/unmatched_result.h"
#include "composite/working_locator.h"
#include "module/diag/cancel_trackers.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(Mappings, RenameThePropertiesAndKeepTheirValues) {
  Mappings table, first;
  ComPtr<IPropertySet> set = NewPropertySet(), out;
  set->SetProperty(u"address", Variant(u"City"));
  set->SetProperty(u"City", Variant(1));
  EXPECT_EQ(table.Apply(set.Get(), out.Out()), S_OK);
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  set->IsEqual(out.Get(), &is_equal);
  EXPECT_TRUE(is_equal);

  for (const char16_t* from : {u"Zone", u"ADDRESS", u"Place"}) table.Add(from, u"Street");
  first.Add(u"Place", u"SingleLine");
  set->SetProperty(u"Place", Variant());
  ASSERT_EQ(table.Apply(set.Get(), out.Out(), &first), S_OK);
  Variant value;
  EXPECT_EQ(out->GetProperty(u"Street", value.Out()), S_OK);
  EXPECT_EQ(value, Variant(u"City"));
  EXPECT_EQ(out->GetProperty(u"City", value.Out()), S_OK);
  EXPECT_EQ(out->GetProperty(u"SingleLine", value.Out()), S_OK);
  EXPECT_EQ(out->GetProperty(u"address", value.Out()), E_FAIL);
  EXPECT_EQ(table.Apply(nullptr, out.Out()), S_OK);
  EXPECT_FALSE(out);
}

TEST(ParticipantSelection, DecidesByTheFieldsOfTheRequest) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  const ComPtr<IFieldEdit> state = NewField(u"State", kFieldText, 2);
  state->PutAlias(u"Region");
  fields->AddField(state.Get());
  std::shared_ptr<const ParticipantSelection> selection;
  const struct {
    const char16_t *text, *field, *value;
    bool accepts;
  } cases[] = {
      {u" state = 'vt' ", u"State", u" Vt ", true},      {u"STATE = 'vt'", u"region", u"VT", true},
      {u"STATE = 'vt'", u"State", u"NY", false},         {u"STATE = 'vt'", u"City", u"VT", false},
      {u"state in ('NY', 'vt')", u"STATE", u"ny", true},
  };
  for (const auto& each : cases) {
    ASSERT_EQ(ParticipantSelection::Parse(each.text, fields.Get(), &selection), S_OK);
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(each.field, Variant(each.value));
    EXPECT_EQ(selection->Accepts(request.Get()), each.accepts) << ToUtf8(each.value);
  }
  EXPECT_EQ(ParticipantSelection::Parse(u"STATE = ", fields.Get(), &selection),
            ParticipantSelection::kBadExpression);
  EXPECT_FALSE(selection);
  EXPECT_EQ(ParticipantSelection::Parse(u"ZIP > 500", fields.Get(), &selection),
            ParticipantSelection::kUnknownField);
  EXPECT_EQ(ParticipantSelection::Parse(u"  ", fields.Get(), &selection), S_OK);
  EXPECT_FALSE(selection);
}

TEST(UnmatchedResult, StandsForNobodysAnswer) {
  ComPtr<IPropertySet> result;
  ASSERT_EQ(CreateUnmatchedResultSet(&result), S_OK);
  Variant value;
  result->GetProperty(u"Loc_name", value.Out());
  EXPECT_EQ(value.Kind(), VT_NULL);
  result->GetProperty(u"Shape", value.Out());
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  const auto shape = QueryFor<IPoint>(value.Get().punkVal);
  ASSERT_TRUE(shape);
  shape->IsEmpty(&is_empty);
  EXPECT_TRUE(is_empty);
  const IPropertySet* first = result.Get();
  EXPECT_EQ(CreateUnmatchedResultSet(&result), S_OK);
  EXPECT_EQ(result.Get(), first);
}

// ---- Workers -----------------------------------------------------------------------------------

struct Step final : CGeocodingTaskI {
  Step(int number, std::vector<int>* done) : number(number), done(done) {}
  void Run(HRESULT refused) override {
    if (begins) begins->Set();
    if (wait_for) HmKernel::Wait(*wait_for, HmKernel::kInfinite);
    EXPECT_EQ(refused, S_OK);
    done->push_back(number);
  }
  const int number;
  std::vector<int>* const done;
  HmEvent* begins = nullptr;
  HmEvent* wait_for = nullptr;
};

TEST(ParticipantWorkerThreads, RunEachTaskOnceAndInOrder) {
  std::vector<int> done[2];
  HmEvent go_on(/*manual_reset=*/true);
  std::vector<Step> steps;
  for (int i = 0; i < 200; ++i) steps.emplace_back(i, &done[i % 2]);
  steps[0].wait_for = &go_on;
  {
    ParticipantWorker workers[2];
    STaskCompletion completion;
    for (Step& step : steps) {
      ASSERT_EQ(completion.Post(workers[step.number % 2], &step), S_OK);
    }
    go_on.Set();
    completion.Wait();
    EXPECT_EQ(done[0].size() + done[1].size(), steps.size());
  }
  for (const auto& each : done) EXPECT_TRUE(std::ranges::is_sorted(each));

  // A worker that goes takes its posted tasks along; the poster waits, whichever way it leaves.
  auto worker = std::make_unique<ParticipantWorker>();
  done[0].clear();
  {
    STaskCompletion completion;
    for (int i = 0; i < 3; ++i) completion.Post(*worker, &steps[2 * i + 2]);
    worker.reset();
    EXPECT_THAT(done[0], ElementsAre(2, 4, 6));
  }
}

TEST(ParticipantWorkerThreads, AnswerOnTheCallingThreadUnlessTheyAreBusy) {
  std::vector<int> done;
  HmEvent begins(/*manual_reset=*/true), go_on(/*manual_reset=*/true);
  Step first(1, &done), second(2, &done);
  ParticipantWorker worker;
  EXPECT_TRUE(worker.RunHere(&second));
  EXPECT_THAT(done, ElementsAre(2));

  first.begins = &begins;
  first.wait_for = &go_on;
  STaskCompletion completion;
  ASSERT_EQ(completion.Post(worker, &first), S_OK);
  HmKernel::Wait(begins, HmKernel::kInfinite);
  EXPECT_FALSE(worker.RunHere(&second));
  go_on.Set();
  completion.Wait();
  EXPECT_THAT(done, ElementsAre(2, 1));
}

}  // namespace

}  // namespace Vrel
