// The lists that the engine hands out through its enumerator interfaces.
//
//   return HandOutItems(names_, out);
//
// Any interface with Reset and Next will do; one that has Count gets it answered, too. ItemsOf reads
// such lists, whoever has made them:
//
//   const StringArray names = ItemsOf(definition, &IConfiguration::GetFieldNames);
#ifndef MODULE_CORE_BASIC_ENUMERATOR_H_
#define MODULE_CORE_BASIC_ENUMERATOR_H_

#include <functional>
#include <type_traits>
#include <vector>

#include "interfaces/engine/definition/string_enum.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

namespace enumerator_detail {

template <class Owner, class T>
T ItemOf(HRESULT (Owner::*next)(T*));

template <class I>
concept HasCount = requires(I* list, int32_t* out) {
  list->Count(out);
};

template <class I, class Element>
struct List : ComObject<I> {
  std::vector<Element> elements_;
};
template <HasCount I, class Element>
struct List<I, Element> : ComObject<I> {
  HRESULT Count(int32_t* out) override {
    if (!out) return E_POINTER;
    *out = static_cast<int32_t>(elements_.size());
    return S_OK;
  }
  std::vector<Element> elements_;
};

// What a list of such items holds: String for a text, ComPtr for an object, else the number itself.
template <class Item>
struct ElementOf {
  using Type = Item;
};
template <>
struct ElementOf<BSTR> {
  using Type = String;
};
template <class T>
struct ElementOf<T*> {
  using Type = ComPtr<T>;
};

}  // namespace enumerator_detail

// I lists texts, numbers or objects.
template <class I>
class BasicEnumerator final
    : public enumerator_detail::List<I, typename enumerator_detail::ElementOf<
                                            decltype(enumerator_detail::ItemOf(&I::Next))>::Type> {
  using Item = decltype(enumerator_detail::ItemOf(&I::Next));
  static constexpr bool kTexts = std::is_same_v<Item, BSTR>;
  static constexpr bool kObjects = std::is_pointer_v<Item> && !kTexts;

 public:
  using Element = typename enumerator_detail::ElementOf<Item>::Type;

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
  using enumerator_detail::List<I, Element>::elements_;
  size_t next_ = 0;
};

}  // namespace LE

// A list of these items, or of what `get` makes of each.
template <class I, class Items, class Get = std::identity>
HRESULT HandOutItems(const Items& items, I** out, Get get = {}) {
  return GuardOut(out, [&] {
    const auto list = MakeObject<LE::BasicEnumerator<I>>();
    for (const auto& item : items) list->Add(std::invoke(get, item));
    return list.template CopyTo<I>(out);
  });
}

// All that a list holds, from its start; null holds nothing. Throws a StatusError.
template <class List>
auto ItemsOf(List* list) {
  using Item = decltype(LE::enumerator_detail::ItemOf(&List::Next));
  std::vector<typename LE::enumerator_detail::ElementOf<Item>::Type> items;
  if (!list) return items;
  Check(list->Reset());
  for (Item item = {}; IsThere(list->Next(&item));) {
    if constexpr (std::is_same_v<Item, BSTR>) {
      items.push_back(BString::Attach(item).Str());
    } else if constexpr (std::is_pointer_v<Item>) {
      items.push_back(ComPtr<std::remove_pointer_t<Item>>::Attach(item));
    } else {
      items.push_back(item);
    }
  }
  return items;
}
// Of the list that a member hands out.
template <class Object, class Owner, class List>
auto ItemsOf(Object* object, HRESULT (Owner::*get)(List**)) {
  ComPtr<List> list;
  Check((object->*get)(list.Out()));
  return ItemsOf(list.Get());
}

}  // namespace Vrel

#endif  // MODULE_CORE_BASIC_ENUMERATOR_H_
