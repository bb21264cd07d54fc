// What several owners may read at once, found again by what it was made from and never held.
//
//   Lasting<ObjectsInUse<const Grammar>> grammars;           // a static object
//   auto fits = [&](const Grammar& each) { return each.IsFrom(text); };
//   std::shared_ptr<const Grammar> grammar = grammars->Find(fits);
//   if (!grammar) grammar = grammars->Add(ReadGrammar(text), fits);
//
// It is gone with its last owner.
#ifndef MODULE_CORE_OBJECTS_IN_USE_H_
#define MODULE_CORE_OBJECTS_IN_USE_H_

#include <memory>
#include <mutex>
#include <vector>

namespace Vrel {

template <class T>
class ObjectsInUse {
 public:
  // Null when no owner has one that fits.
  template <class Fits>
  std::shared_ptr<T> Find(Fits&& fits) {
    std::lock_guard guard(lock_);
    return Look(fits);
  }
  // Gives the one that another thread has added meanwhile, if any.
  template <class Fits>
  std::shared_ptr<T> Add(std::shared_ptr<T> object, Fits&& fits) {
    std::lock_guard guard(lock_);
    if (std::shared_ptr<T> known = Look(fits)) return known;
    objects_.push_back(object);
    return object;
  }
  void Clean() {
    std::lock_guard guard(lock_);
    std::erase_if(objects_, [](const auto& each) { return each.expired(); });
    objects_.shrink_to_fit();
  }

 private:
  template <class Fits>
  std::shared_ptr<T> Look(Fits& fits) {
    std::erase_if(objects_, [](const auto& each) { return each.expired(); });
    for (const std::weak_ptr<T>& each : objects_) {
      if (std::shared_ptr<T> object = each.lock(); object && fits(*object)) return object;
    }
    return nullptr;
  }

  std::mutex lock_;
  std::vector<std::weak_ptr<T>> objects_;
};

}  // namespace Vrel

#endif  // MODULE_CORE_OBJECTS_IN_USE_H_
