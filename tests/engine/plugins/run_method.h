// A plug-in method made by its name, configured and called.
//
//   TestMethod match(u"MatchHouseToRange", {{u"ParityOddValue", u"U"}});
//   match.Run({u"150", u"100", u"198"});
//   match.value;                                       // 1.0
//   match.Result(u"House");                            // "150"
#ifndef TESTS_ENGINE_PLUGINS_RUN_METHOD_H_
#define TESTS_ENGINE_PLUGINS_RUN_METHOD_H_

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "engine/definition/failures.h"
#include "engine/plugins/create_plugin_method.h"
#include "interfaces/engine/definition/value_buffer.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

// An argument that cannot be read.
inline Variant Unreadable(HRESULT hr) {
  // The status travels inside a value of kind VT_ERROR. TestArguments::GetValue returns it as its
  // own result instead of handing out the value.
  VARIANT value;
  VariantInit(&value);
  value.vt = VT_ERROR;
  value.scode = hr;
  return Variant::Attach(value);
}

// Hands the arguments of one call to a method, and fails the test when the same one is read twice.
// Each Run makes a new one, so the record of what was read starts empty.
class TestArguments final : public ComObject<IValueBuffer> {
 public:
  explicit TestArguments(std::vector<Variant> values) : values_(std::move(values)) {}
  HRESULT GetCount(int32_t* out) override {
    *out = static_cast<int32_t>(values_.size());
    return S_OK;
  }
  HRESULT GetValue(int32_t index, VARIANT* out) override {
    // A negative index becomes a huge number in the cast and is refused as well.
    if (static_cast<size_t>(index) >= values_.size()) return kBadPosition;
    EXPECT_TRUE(read_.insert(index).second) << index << " was read before, and may take long";
    const Variant& value = values_[index];
    return value.Kind() == VT_ERROR ? value.Get().scode : value.CopyTo(out);
  }
  HRESULT GetName(int32_t, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetOriginalValue(int32_t index, VARIANT* out) override {
    VariantInit(out);
    if (index != 0 || replaced.empty()) return S_FALSE;
    // Points into the text of this object, so it holds only while the arguments live and is not
    // the caller's to free.
    out->vt = VT_BYREF | VT_UI1;
    out->byref = replaced.data();
    return S_OK;
  }

  std::string replaced;  // for each letter of the first argument: 1 when it was replaced already

 private:
  std::vector<Variant> values_;
  std::set<int32_t> read_;
};

// Holds a method with the outcome of its latest call. The constructor creates and configures it,
// Run may follow any number of times, and Configure may come in between. Result and ResultNumber
// need an earlier Run, since there is no result set before it.
struct TestMethod {
  using Properties = std::vector<std::pair<const char16_t*, Variant>>;

  explicit TestMethod(const char16_t* name, const Properties& parameters = {}) {
    EXPECT_EQ(CreatePluginMethod(name, method.Out()), S_OK) << ToUtf8(name);
    EXPECT_EQ(Configure(parameters), S_OK);
  }
  HRESULT Configure(const Properties& parameters) {
    // Each call passes a new set with just these parameters and nothing from earlier calls.
    ComPtr<IPropertySet> set = NewPropertySet();
    for (const auto& [key, parameter] : parameters) set->SetProperty(key, parameter);
    return method->Configure(set.Get());
  }
  HRESULT Run(std::vector<Variant> values, std::string replaced = {}) {
    // A new set for each call, so that a result of an earlier one cannot be mistaken for a new
    // one.
    results = NewPropertySet();
    const auto arguments = MakeObject<TestArguments>(std::move(values));
    arguments->replaced = std::move(replaced);
    return method->Execute(arguments.Get(), results.Get(), value.Out());
  }
  // Only a double counts. Any other kind gives -1e9, which fails a comparison with an ordinary
  // expected number.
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
