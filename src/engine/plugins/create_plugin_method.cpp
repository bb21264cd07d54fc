#include "engine/plugins/create_plugin_method.h"

#include <algorithm>
#include <string_view>

#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

namespace {

struct Builtin {
  std::u16string_view name;
  ComPtr<IPluginMethod> (*make)();
};

template <class Method>
ComPtr<IPluginMethod> Make() {
  return MakeObject<Method>();
}

constexpr std::initializer_list<Builtin> kBuiltins = {};

}  // namespace

HRESULT CreatePluginMethod(const char16_t* name, IPluginMethod** out) {
  if (!out) return E_POINTER;
  const auto found = std::find_if(kBuiltins.begin(), kBuiltins.end(), [&](const Builtin& builtin) {
    return builtin.name == ViewOf(name);
  });
  if (found == kBuiltins.end()) return E_FAIL;
  return Guard([&] { *out = found->make().Detach(); });
}

}  // namespace Vrel
