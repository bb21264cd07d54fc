/*
 * Runs CompileLocatorTree over small trees of composites and counts how often its callback is
 * reached. Composite hands out whatever names a test puts into its list, so trees can be built and
 * changed between runs. The callback must get the plain locator and no composite, and its result
 * decides whether the walk goes on.
 */
#include "workspaces/manager/compile_locator.h"

#include <gmock/gmock.h>

#include "interfaces/locators/composite_locator.h"
#include "platform/data/arrays.h"
#include "platform/progress/progress.h"
#include "stop_at.h"
#include "workspaces/entries/locator_enumerators.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

class Composite final : public PlainLocator<ICompositeLocatorImpl> {
 public:
  // Detach passes the reference on to the caller. The second enumerator is left untouched.
  HRESULT GetParticipantNames(IEnumLocatorName** stored, IEnumBSTR**) override {
    *stored = MakeObject<LocatorNameEnumerator>(participants).Detach();
    return S_OK;
  }
  HRESULT SetParticipantLocatorName(const char16_t*, ILocatorName*) override { return E_NOTIMPL; }
  HRESULT SetParticipantLocator(const char16_t*, ILocator*) override { return E_NOTIMPL; }

  std::vector<ComPtr<ILocatorName>> participants;
};

ComPtr<TestLocatorName> NameOf(IUnknown* locator) {
  auto name = MakeObject<TestLocatorName>();
  name->locator = ComPtr<IUnknown>(locator);
  return name;
}

TEST(CompileLocator, OnlyTheParticipantsOfComposites) {
  const auto locator = MakeObject<TestLocator>();
  const ComPtr<ILocatorName> plain(NameOf(static_cast<ILocator*>(locator.Get())).Get());
  const auto inner = MakeObject<Composite>(), outer = MakeObject<Composite>(),
             empty = MakeObject<Composite>();
  const ComPtr<ILocatorName> inner_name(NameOf(static_cast<ILocator*>(inner.Get())).Get());
  inner->participants = {plain, plain};
  // Three calls are expected: two through the inner composite and one for the plain locator beside
  // it, since repeated participants are not merged.
  outer->participants = {inner_name, plain};
  const auto outer_name = NameOf(static_cast<ILocator*>(outer.Get()));
  int compiled = 0;
  HRESULT answer = S_OK;
  // The answer is captured by reference, so assigning it later changes what the callback returns.
  const auto run = [&](ILocatorName* name, ITrackCancel* tracker = nullptr) {
    compiled = 0;
    return CompileLocatorTree(name, tracker, [&](ILocatorName* each) {
      EXPECT_EQ(plain.Get(), each);
      ++compiled;
      return answer;
    });
  };
  EXPECT_EQ(S_OK, run(outer_name.Get()));
  EXPECT_EQ(3, compiled);
  EXPECT_EQ(S_OK, run(NameOf(static_cast<ILocator*>(empty.Get())).Get()));
  EXPECT_EQ(0, compiled);
  EXPECT_EQ(E_ABORT, run(outer_name.Get(), MakeObject<StopAt>(0).Get()));
  EXPECT_EQ(0, compiled);
  // The tracker is asked more often than locators are compiled: stopping at 2 leaves room for one.
  EXPECT_EQ(E_ABORT, run(outer_name.Get(), MakeObject<StopAt>(2).Get()));
  EXPECT_EQ(1, compiled);
  EXPECT_EQ(E_NOINTERFACE, run(NameOf(NewPropertySet().Get()).Get()));
  answer = E_ACCESSDENIED;
  EXPECT_EQ(E_ACCESSDENIED, run(outer_name.Get()));
  EXPECT_EQ(1, compiled);

  inner->participants.push_back(inner_name);  // it contains itself
  answer = S_OK;
  EXPECT_EQ(E_FAIL, run(outer_name.Get()));
  // The composite holds a name that holds the composite. Emptying the list breaks this ring, which
  // would otherwise keep both alive.
  inner->participants.clear();
}

}  // namespace

}  // namespace Vrel
