#include "workspaces/manager/compile_locator.h"

#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/values/objects.h"
#include "platform/com/com_object.h"
#include "platform/data/arrays.h"
#include "platform/progress/progress.h"

namespace Vrel {

namespace {

constexpr int kDeepest = 32;

void Compile(ILocatorName* name, ITrackCancel* tracker, const DefinitionCompiler& compile,
             int depth) {
  if (depth > kDeepest) throw StatusError{E_FAIL};
  ComPtr<IEnumLocatorName> participants;
  {
    // Closed before anything is compiled.
    ComPtr<ILocator> locator;
    Check(OpenName(name, locator.Out()));
    if (const auto composite = locator.As<ICompositeLocatorImpl>()) {
      ComPtr<IEnumBSTR> ignored;
      Check(composite->GetParticipantNames(participants.Out(), ignored.Out()));
      if (!participants) return;
    }
  }
  if (!participants) return Check(compile(name));
  for (ComPtr<ILocatorName> each; IsThere(participants->Next(each.Out()));) {
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (tracker) tracker->Continue(&go_on);
    if (!go_on) throw StatusError{E_ABORT};
    Compile(each.Get(), tracker, compile, depth + 1);
  }
}

}  // namespace

HRESULT CompileLocatorTree(ILocatorName* name, ITrackCancel* tracker,
                           const DefinitionCompiler& compile) {
  if (!name) return E_INVALIDARG;
  return Guard([&] { Compile(name, tracker, compile, 0); });
}

}  // namespace Vrel
