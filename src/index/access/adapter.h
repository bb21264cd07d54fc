// What the adapters of an index have in common.
//
//   class RelationWrp final : public Adapter<CGGRelationshipI, IIndexRelationship> {
//     using Adapter::Adapter;
//     HRESULT Lookup(uint32_t key, IFindResult** out) override {
//       return ReadIndex(out, [&] { … object_->GetIds(key) … });
//     }
//   };
//   return MakeObject<RelationWrp>(relationship).CopyTo(out);
#ifndef INDEX_ACCESS_ADAPTER_H_
#define INDEX_ACCESS_ADAPTER_H_

#include <utility>

#include "interfaces/index/search/data_manager.h"
#include "interfaces/module/core/counting.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/system/errors.h"

namespace Vrel {

template <class T, class... Interfaces>
class Adapter : public ComObject<Interfaces...> {
 public:
  explicit Adapter(CHndl<T> object) : object_(std::move(object)) {}

 protected:
  const CHndl<T> object_;
};

// Answer tells whether an operation succeeded, AnswerNext whether a list had a next item.
inline HRESULT Answer(bool done) { return done ? S_OK : E_FAIL; }
inline HRESULT AnswerNext(bool found) { return found ? S_OK : S_FALSE; }

// Guard for the body of a member that reads the index: kIndexUnreadable for what is damaged, and the system's code for a
// file that it does not let us read.
template <class Body>
HRESULT ReadIndex(Body&& body) {
  return Guard([&] {
    try {
      return body();
    } catch (const CException& failure) {
      const auto* const file = dynamic_cast<const CFileException*>(&failure);
      if (file && file->HasReason()) throw;
      throw StatusError{kIndexUnreadable};
    }
  });
}

// The same for a member that hands out an object.
template <class Interface, class Body>
HRESULT ReadIndex(Interface** out, Body&& body) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  const HRESULT hr = ReadIndex(body);
  if (Failed(hr) && *out) std::exchange(*out, nullptr)->Release();
  return hr;
}

// A new adapter for an out-pointer.
template <class A, class Interface, class... Args>
HRESULT HandOutNew(Interface** out, const Args&... args) {
  return GuardOut(out, [&] { *out = MakeObject<A>(args...).Detach(); });
}

}  // namespace Vrel

#endif  // INDEX_ACCESS_ADAPTER_H_
