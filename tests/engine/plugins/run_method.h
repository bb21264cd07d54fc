// A plug-in method made by its name, configured and called.
//
//   TestMethod match(u"MatchHouseToRange", {{u"ParityOddValue", u"U"}});
//   match.Run({u"150", u"100", u"198"});
//   match.value;                                       // 1.0
//   match.Result(u"House");                            // "150"
#ifndef TESTS_ENGINE_PLUGINS_RUN_METHOD_H_
#define TESTS_ENGINE_PLUGINS_RUN_METHOD_H_

#include <gtest/gtest.h>

#include <vector>

#include "engine/plugins/create_plugin_method.h"
#include "interfaces/engine/definition/value_buffer.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

class TestArguments final : public ComObject<IValueBuffer> {
 public:
  explicit TestArguments(std::vector<Variant> values) : values_(std::move(values)) {}
  HRESULT GetCount(int32_t* out) override {
    *out = static_cast<int32_t>(values_.size());
    return S_OK;
  }
  // A VT_ERROR stands for an argument that cannot be read.
  HRESULT GetValue(int32_t index, VARIANT* out) override {
    const Variant& value = values_.at(index);
    return value.Kind() == VT_ERROR ? value.Get().scode : value.CopyTo(out);
  }
  HRESULT GetName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetOriginalValue(int32_t, VARIANT*) override { return E_NOTIMPL; }

 private:
  std::vector<Variant> values_;
};

struct TestMethod {
  using Properties = std::vector<std::pair<const char16_t*, Variant>>;

  explicit TestMethod(const char16_t* name, const Properties& parameters = {}) {
    EXPECT_EQ(CreatePluginMethod(name, method.Out()), S_OK) << ToUtf8(name);
    EXPECT_EQ(Configure(parameters), S_OK);
  }
  HRESULT Configure(const Properties& parameters) {
    ComPtr<IPropertySet> set = NewPropertySet();
    for (const auto& [key, parameter] : parameters) set->SetProperty(key, parameter);
    return method->Configure(set.Get());
  }
  HRESULT Run(std::vector<Variant> arguments) {
    results = NewPropertySet();
    return method->Execute(MakeObject<TestArguments>(std::move(arguments)).Get(), results.Get(),
                           value.Out());
  }
  double Number() const { return value.Kind() == VT_R8 ? value.Get().dblVal : -1e9; }
  Variant Result(const char16_t* name) const {
    Variant result;
    results->GetProperty(name, result.Out());
    return result;
  }
  double ResultNumber(const char16_t* name) const {
    const Variant result = Result(name);
    return result.Kind() == VT_R8 ? result.Get().dblVal : -1e9;
  }

  ComPtr<IPluginMethod> method;
  ComPtr<IPropertySet> results;
  Variant value;
};

}  // namespace Vrel

#endif  // TESTS_ENGINE_PLUGINS_RUN_METHOD_H_
