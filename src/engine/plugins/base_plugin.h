// The base of the engine's plug-in methods, and the arguments of a call.
//
//   class MatchToFloatRange : public BasePlugin<> {          // not final: hosts make it, too
//     void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override {
//       arguments.Expect(3, 3);
//       const double value = arguments.Number(0);
//       …
//     }
//   };
//
// What a method throws becomes its status code: a StatusError, std::bad_alloc, E_FAIL for others.
#ifndef ENGINE_PLUGINS_BASE_PLUGIN_H_
#define ENGINE_PLUGINS_BASE_PLUGIN_H_

#include "engine/definition/failures.h"
#include "interfaces/engine/definition/value_buffer.h"
#include "interfaces/engine/plugins/plugin_method.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

struct IPropertySet;

// Read each argument once: it may be computed when it is asked for. Failures to read one are
// thrown.
class PluginArguments {
 public:
  explicit PluginArguments(IValueBuffer* buffer) : buffer_(buffer) {
    if (buffer_) Check(buffer_->GetCount(&count_));
  }

  // Throws `failure` when there is another number of them.
  void Expect(int32_t least, int32_t most, HRESULT failure = E_FAIL) const {
    if (!buffer_ || count_ < least || count_ > most) throw StatusError{failure};
  }
  int32_t count() const { return count_; }

  Variant operator[](int32_t index) const {
    Variant value;
    Check(buffer_ ? buffer_->GetValue(index, value.Out()) : kBadPosition);
    return value;
  }
  // For arguments that may be missing, such as a property that was never set: false then.
  bool Find(int32_t index, Variant* value) const {
    const HRESULT hr = index < count_ ? buffer_->GetValue(index, value->Out()) : kBadPosition;
    if (IsReadFailure(hr)) throw StatusError{hr};
    return Succeeded(hr);
  }
  Variant OrEmpty(int32_t index) const {
    Variant value;
    if (!Find(index, &value)) value = Variant();
    return value;
  }
  // E_FAIL for an array.
  Variant Single(int32_t index) const {
    Variant value = (*this)[index];
    if (value.Kind() & VT_ARRAY) throw StatusError{E_FAIL};
    return value;
  }
  // As the request gave it, before it was standardized; see IValueBuffer.
  HRESULT GetOriginal(int32_t index, VARIANT* out) const {
    return buffer_->GetOriginalValue(index, out);
  }
  // What does not convert is the empty text or 0; an array is E_FAIL.
  String Text(int32_t index) const { return VariantToText(Single(index)); }
  // The same without a copy when the argument is stored as a text, else in `copy`. Valid until the
  // next argument is read.
  std::u16string_view ViewText(int32_t index, String* copy) const {
    const char16_t* text = nullptr;
    const HRESULT hr = buffer_ ? buffer_->GetReadyText(index, &text) : S_FALSE;
    Check(hr);
    return hr == S_OK ? ViewOf(text) : *copy = Text(index);
  }
  double Number(int32_t index) const { return ToKind(Single(index), VT_R8).dblVal; }
  int32_t Integer(int32_t index) const { return ToKind(Single(index), VT_I4).lVal; }
  // E_NOINTERFACE for what is no such object.
  template <class I>
  ComPtr<I> Object(int32_t index) const {
    ComPtr<I> object = ObjectOf<I>(Single(index));
    if (!object) throw StatusError{E_NOINTERFACE};
    return object;
  }

 private:
  IValueBuffer* buffer_;
  int32_t count_ = 0;
};

// `Faces` are the interfaces that the method offers beside IPluginMethod.
template <class... Faces>
class BasePlugin : public ComObject<IPluginMethod, Faces...> {
 public:
  HRESULT Configure(IPropertySet* parameters) override {
    return parameters ? Guard([&] { ReadParameters(parameters); }) : S_OK;
  }
  HRESULT Execute(IValueBuffer* arguments, IPropertySet* further_results,
                  VARIANT* result) override {
    if (!result) return E_POINTER;
    Variant value;
    const HRESULT hr = Guard([&] { Run(PluginArguments(arguments), further_results, &value); });
    VariantClear(result);
    *result = value.Detach();
    return hr;
  }

 protected:
  // Replaces everything that was read before.
  virtual void ReadParameters(IPropertySet* parameters) { (void)parameters; }
  // `results` may be null. The caller gets `out` even when the method throws.
  virtual void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) = 0;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_BASE_PLUGIN_H_
