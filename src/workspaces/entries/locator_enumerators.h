// Lists of locators and of their names, as hosts walk them.
//
//   std::vector<ComPtr<ILocatorName>> names = …;
//   return MakeObject<LocatorNameEnumerator>(std::move(names)).CopyTo(out);   // IEnumLocatorName**
#ifndef WORKSPACES_ENTRIES_LOCATOR_ENUMERATORS_H_
#define WORKSPACES_ENTRIES_LOCATOR_ENUMERATORS_H_

#include <memory>
#include <vector>

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/com/unknown.h"
#include "module/core/basic_enumerator.h"
#include "platform/core/values.h"

namespace Vrel {

// Walks a fixed list in both directions. The position lies between items: Next gives the item
// after it and steps forward, Previous steps back and gives that item. With A and B, two calls of
// Next give A and B, a third gives S_FALSE, and Previous then gives B.
template <class Item, class Interface>
class ItemEnumerator final : public WithFaces<Unknown, Interface> {
 public:
  using Items = std::vector<ComPtr<Item>>;
  explicit ItemEnumerator(Items items)
      : ItemEnumerator(std::make_shared<const Items>(std::move(items))) {}
  // Used by Clone to share the list instead of copying it.
  explicit ItemEnumerator(std::shared_ptr<const Items> items) : items_(std::move(items)) {}

  HRESULT Next(Item** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    // At the end the position stays where it is, so further calls keep giving S_FALSE with null.
    return next_ == items_->size() ? S_FALSE : (*items_)[next_++].CopyTo(out);
  }
  // The one that Next gave last.
  HRESULT Previous(Item** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return next_ == 0 ? S_FALSE : (*items_)[--next_].CopyTo(out);
  }
  HRESULT Reset() override {
    next_ = 0;
    return S_OK;
  }
  HRESULT Clone(Interface** out) override {
    // The clone starts at the first item, not at the position of this one.
    return GuardOut(out, [&] { *out = MakeObject<ItemEnumerator>(items_).Detach(); });
  }
  HRESULT Count(int32_t* out) override {
    // Counts the whole list, wherever the position is.
    return HandOut(static_cast<int32_t>(items_->size()), out);
  }

 protected:
  GUID ClassIdentifier() const override {
    // The choice is made by type at compile time: an item type other than ILocator gets the
    // identifier of the name list.
    return std::is_same_v<Item, ILocator> ? Uuid("FD2296FF-D564-4538-937D-F6508CB9E16F")
                                          : Uuid("1238F292-EC47-4128-A7DF-F3AE27887A91");
  }
  const char16_t* GetErrorSource() const override {
    return std::is_same_v<Item, ILocator> ? u"\"vrelLocation.LocatorEnumerator\""
                                          : u"\"vrelLocation.LocatorNameEnumerator\"";
  }

 private:
  // Never changed after construction, which is what lets clones share it while each keeps its own
  // position.
  const std::shared_ptr<const Items> items_;
  // Ranges from 0 to the size of the list, both included.
  size_t next_ = 0;
};

using LocatorEnumerator = ItemEnumerator<ILocator, IEnumLocator>;
using LocatorNameEnumerator = ItemEnumerator<ILocatorName, IEnumLocatorName>;

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_LOCATOR_ENUMERATORS_H_
