// The methods that the engine brings with it.
//
//   ComPtr<IPluginMethod> method;
//   if (HRESULT hr = CreatePluginMethod(u"Interpolate", method.Out()); Failed(hr)) return hr;
#ifndef ENGINE_PLUGINS_CREATE_PLUGIN_METHOD_H_
#define ENGINE_PLUGINS_CREATE_PLUGIN_METHOD_H_

#include "interfaces/engine/plugins/plugin_method.h"

namespace Vrel {

// E_FAIL, and `out` as it was, for any other name. Letter case counts.
HRESULT CreatePluginMethod(const char16_t* name, IPluginMethod** out);

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_CREATE_PLUGIN_METHOD_H_
