// A list of texts that a host reads one by one.
//
//   return MakeObject<EnumString>(std::move(names)).CopyTo(out);          // IEnumBSTR** out
#ifndef MODULE_COM_ENUM_STRING_H_
#define MODULE_COM_ENUM_STRING_H_

#include "module/com/unknown.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"

namespace Vrel {

class EnumString final : public WithFaces<Unknown, IEnumBSTR> {
 public:
  explicit EnumString(StringArray texts) : texts_(std::move(texts)) {}

  HRESULT Next(BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (next_ == texts_.size()) return S_FALSE;
    HRESULT hr = HandOut(texts_[next_], out);
    if (Succeeded(hr)) ++next_;
    return hr;
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }

 private:
  StringArray texts_;
  size_t next_ = 0;
};

}  // namespace Vrel

#endif  // MODULE_COM_ENUM_STRING_H_
