/*
 * Visits the direct participants of a composite locator, either opened or only as their stored
 * names. Both functions return at once for other locators, and both count their depth in one
 * counter per thread, so a composite that contains itself ends in an error instead of exhausting
 * the stack.
 */
#include "locators/base/participant_walk.h"

#include "interfaces/locators/composite_locator.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

thread_local int nested = 0;
struct [[nodiscard]] Walk {
  Walk() {
    // Up to 32 walks can be open on a thread, and the next one throws. The throw comes before the
    // increment, because the destructor does not run for an object whose constructor failed.
    if (nested == kMostNested) throw StatusError{E_FAIL};
    ++nested;
  }
  ~Walk() { --nested; }
};

}  // namespace

void ForEachParticipant(ILocator* locator,
                        const std::function<void(const String& name, ILocator*)>& visit) {
  const auto composite = QueryFor<ICompositeLocator>(locator);
  if (!composite) return;
  // Taken only for composites, so plain locators at the deepest level do not count.
  const Walk walk;
  Variant list;
  StringArray names;
  Check(composite->ListParticipantNames(list.Out()));
  Check(GetBstrArrayFromVariant(list, &names));
  for (const String& name : names) {
    ComPtr<ILocator> participant;
    Check(composite->FindParticipantLocator(name.c_str(), participant.Out()));
    visit(name, participant.Get());
  }
}

void ForEachStoredParticipant(ILocator* locator,
                              const std::function<void(const String& name, ILocatorName*)>& visit) {
  const auto composite = QueryFor<ICompositeLocatorImpl>(locator);
  if (!composite) return;
  const Walk walk;
  ComPtr<IEnumLocatorName> participants;
  ComPtr<IEnumBSTR> names;
  Check(composite->GetParticipantNames(participants.Out(), names.Out()));
  for (ComPtr<ILocatorName> each; IsThere(participants->Next(each.Out()));) {
    BString name;
    // The names advance in step with the participants, so each must be fetched even if `visit`
    // ignores it.
    if (names) Check(names->Next(name.Out()));
    visit(name.Str(), each.Get());
  }
}

}  // namespace Vrel
