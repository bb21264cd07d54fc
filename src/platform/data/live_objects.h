// The living objects of one kind, found again by what they stand for and never held.
//
//   if (ComPtr<CTable> table = tables.Find([&](const CTable& t) { return t.IsCalled(name); })) …
//   tables.Add(table);
//
// The object's constructor calls CountToZero, its destructor begins with tables.Remove(this).
//
// A caller that must not make two objects for one thing holds a lock of its own from Find to Add.
#ifndef PLATFORM_DATA_LIVE_OBJECTS_H_
#define PLATFORM_DATA_LIVE_OBJECTS_H_

#include <mutex>
#include <vector>

#include "platform/com/com_object.h"

namespace Vrel {

template <class Object>
class LiveObjects {
 public:
  // `test` may get objects that are being destroyed: it reads fields and calls nothing virtual.
  template <class Test>
  ComPtr<Object> Find(Test&& test) {
    std::lock_guard guard(lock_);
    for (Object* object : objects_) {
      if (test(*object) && object->AddRefIfAlive()) return ComPtr<Object>::Attach(object);
    }
    return {};
  }
  void Add(Object* object) {
    std::lock_guard guard(lock_);
    objects_.push_back(object);
  }
  void Remove(Object* object) {  // one that is not there is no fault
    std::lock_guard guard(lock_);
    std::erase(objects_, object);
  }

 private:
  std::mutex lock_;
  std::vector<Object*> objects_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_LIVE_OBJECTS_H_
