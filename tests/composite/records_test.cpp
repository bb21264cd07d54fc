// What a composite keeps of its participants, and the threads on which they work.
#include <gmock/gmock.h>

#include <thread>

#include "composite/participant_selection.h"
#include "composite/participant_worker.h"
#include "composite/request_kinds.h"
#include "composite/working_locator.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// Runs three cases through Apply: a table without entries, a table together with a second one that
// goes before it, and a null set.
TEST(Mappings, RenameThePropertiesAndKeepTheirValues) {
  Mappings table, first;
  ComPtr<IPropertySet> set = NewPropertySet(), out;
  set->SetProperty(u"address", Variant(u"City"));
  set->SetProperty(u"City", Variant(1));
  EXPECT_EQ(table.Apply(set.Get(), out.Out()), S_OK);
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  set->IsEqual(out.Get(), &is_equal);
  EXPECT_TRUE(is_equal);

  // Three names lead to Street. The set has the first not at all, the second in another case, and
  // Place is claimed by the table in first, so Street gets its value from address.
  for (const char16_t* from : {u"Zone", u"ADDRESS", u"Place"}) table.Add(from, u"Street");
  first.Add(u"Place", u"SingleLine");
  set->SetProperty(u"Place", Variant());
  ASSERT_EQ(table.Apply(set.Get(), out.Out(), &first), S_OK);
  Variant value;
  EXPECT_EQ(out->GetProperty(u"Street", value.Out()), S_OK);
  // The value City is also the name of a property here, yet it stays as it is: names are renamed,
  // values are not.
  EXPECT_EQ(value, Variant(u"City"));
  EXPECT_EQ(out->GetProperty(u"City", value.Out()), S_OK);
  EXPECT_EQ(out->GetProperty(u"SingleLine", value.Out()), S_OK);
  EXPECT_EQ(out->GetProperty(u"address", value.Out()), E_FAIL);
  // A null set is no failure, but the result of the call before must be gone from the output.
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
  // The text is compared without regard to case or outer spaces, so " Vt " meets 'vt'. Region
  // works as the alias of State. A request that has City alone is refused, for it has no State to
  // compare.
  for (const auto& each : cases) {
    ASSERT_EQ(ParticipantSelection::Parse(each.text, fields.Get(), &selection), S_OK);
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(each.field, Variant(each.value));
    EXPECT_EQ(selection->Accepts(request.Get()), each.accepts) << ToUtf8(each.value);
  }
  EXPECT_EQ(ParticipantSelection::Parse(u"STATE = ", fields.Get(), &selection),
            ParticipantSelection::kBadExpression);
  // The last case of the loop left a selection here, so a failed parse has to clear it.
  EXPECT_FALSE(selection);
  EXPECT_EQ(ParticipantSelection::Parse(u"ZIP > 500", fields.Get(), &selection),
            ParticipantSelection::kUnknownField);
  // A blank text gives S_OK and no selection. Callers must go by the status to tell this from a
  // bad expression.
  EXPECT_EQ(ParticipantSelection::Parse(u"  ", fields.Get(), &selection), S_OK);
  EXPECT_FALSE(selection);
}

TEST(UnmatchedResult, StandsForNobodysAnswer) {
  ParticipantAnswer answer;
  // A reference, so that it shows what FinishMatch puts into the answer, which starts without a
  // match.
  ComPtr<IPropertySet>& result = answer.match;
  ASSERT_EQ(FinishMatch(&answer), S_OK);
  Variant value;
  result->GetProperty(u"Loc_name", value.Out());
  EXPECT_EQ(value.Kind(), VT_NULL);
  result->GetProperty(u"Shape", value.Out());
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  const auto shape = QueryFor<IPoint>(value.Get().punkVal);
  ASSERT_TRUE(shape);
  shape->IsEmpty(&is_empty);
  EXPECT_TRUE(is_empty);
  // Kept for its address alone: a second call must leave an existing match in place and not build
  // another.
  const IPropertySet* first = result.Get();
  EXPECT_EQ(FinishMatch(&answer), S_OK);
  EXPECT_EQ(result.Get(), first);
}

// ---- Workers -----------------------------------------------------------------------------------

TEST(ParticipantWorkerThreads, RunEachTaskOnceAndInOrder) {
  // No lock guards this vector. The worker's thread writes it, and the test reads it after Wait or
  // after the worker is gone.
  std::vector<int> done, expected;
  const std::thread::id here = std::this_thread::get_id();
  {
    ParticipantWorker worker;
    worker.Wait();  // for nothing
    for (int i = 0; i < 200; ++i) {
      expected.push_back(i);
      // The number is captured by value because the loop goes on while the task may still be
      // waiting.
      worker.Start([&, i] {
        EXPECT_NE(here, std::this_thread::get_id());
        done.push_back(i);
      });
      // Waits after tasks 0, 50, 100 and 150, then pauses for as many milliseconds, so that Start
      // also meets a worker that has been idle for a while.
      if (i % 50 != 0) continue;
      worker.Wait();
      EXPECT_EQ(expected, done);
      std::this_thread::sleep_for(std::chrono::milliseconds(i));  // its thread may end meanwhile
    }
  }
  // Tasks 151 to 199 had no Wait after them, so the worker's destructor must have run them to the
  // end.
  EXPECT_EQ(expected, done);
}

}  // namespace

}  // namespace Vrel
