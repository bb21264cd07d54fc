#include "workspaces/manager/compile_locator.h"

#include "interfaces/locators/composite_locator.h"
#include "locators/base/participant_walk.h"
#include "module/values/objects.h"
#include "platform/com/com_object.h"
#include "platform/progress/progress.h"

namespace Vrel {

namespace {

void Compile(ILocatorName* name, ITrackCancel* tracker, const DefinitionCompiler& compile) {
  ComPtr<ILocator> locator;
  Check(OpenName(name, locator.Out()));
  if (!locator.As<ICompositeLocatorImpl>()) {
    locator.Reset();  // closed before it is compiled
    return Check(compile(name));
  }
  ForEachStoredParticipant(locator.Get(), [&](const String&, ILocatorName* each) {
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (tracker) tracker->Continue(&go_on);
    if (!go_on) throw StatusError{E_ABORT};
    Compile(each, tracker, compile);
  });
}

}  // namespace

HRESULT CompileLocatorTree(ILocatorName* name, ITrackCancel* tracker,
                           const DefinitionCompiler& compile) {
  if (!name) return E_INVALIDARG;
  return Guard([&] { Compile(name, tracker, compile); });
}

}  // namespace Vrel
