// The lists that the engine hands out through its enumerator interfaces.
//
//   auto names = MakeObject<LE::BasicEnumerator<IStringEnum>>();
//   names->Add(u"City");
//   return names.CopyTo(out);
#ifndef MODULE_CORE_BASIC_ENUMERATOR_H_
#define MODULE_CORE_BASIC_ENUMERATOR_H_

#include <type_traits>
#include <vector>

#include "interfaces/engine/definition/string_enum.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

// I is an interface over EnumOf: a list of texts, of numbers or of objects.
template <class I>
class BasicEnumerator final : public ComObject<I> {
  using Item = typename I::Item;
  static constexpr bool kTexts = std::is_same_v<Item, BSTR>;
  static constexpr bool kObjects = std::is_pointer_v<Item> && !kTexts;

 public:
  // String for a text, ComPtr for an object, else the number itself.
  using Element =
      std::conditional_t<kTexts, String,
                         std::conditional_t<kObjects, ComPtr<std::remove_pointer_t<Item>>, Item>>;

  void Add(Element element) { elements_.push_back(std::move(element)); }  // throws std::bad_alloc

  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT Next(Item* out) override {
    if (!out) return E_POINTER;
    *out = {};
    if (next_ == elements_.size()) return S_FALSE;
    const Element& element = elements_[next_];
    if constexpr (kTexts) {
      if (HRESULT hr = HandOut(element, out); Failed(hr)) return hr;
    } else if constexpr (kObjects) {
      element.CopyTo(out);
    } else {
      *out = element;
    }
    ++next_;
    return S_OK;
  }

 private:
  std::vector<Element> elements_;
  size_t next_ = 0;
};

}  // namespace LE

}  // namespace Vrel

#endif  // MODULE_CORE_BASIC_ENUMERATOR_H_
