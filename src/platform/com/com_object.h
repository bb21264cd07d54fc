// The base of component classes: count, table of interfaces, identity.
//
//   class CArray final : public ComObject<IArray, IArrayReplace, IClone> { … };
//   return MakeObject<CArray>(arguments…);       // ComPtr<CArray>, count 1
//
// The object answers every interface of the list, what those extend, and IUnknown (the first
// one's). A class that offers more, or other faces from case to case, overrides QueryMore.
// Interfaces of the list must stand in it once: list the most extended one only.
#ifndef PLATFORM_COM_COM_OBJECT_H_
#define PLATFORM_COM_COM_OBJECT_H_

#include <atomic>
#include <new>
#include <tuple>

#include "platform/com/com.h"

namespace com_detail {

template <class I>
concept HasExtends = requires {
  typename I::Extends;
};

// The address of `face` when `iid` names I or one of the interfaces that I extends.
template <class I>
void* MatchFace(I* face, const GUID& iid) {
  if (iid == I::kIid) return face;
  if constexpr (HasExtends<I>) {
    // An inherited Extends names the type itself when a level was left out: stop there.
    if constexpr (!std::is_same_v<typename I::Extends, I>) {
      return MatchFace<typename I::Extends>(face, iid);
    }
  }
  return nullptr;
}

}  // namespace com_detail

template <class... Interfaces>
class ComObject : public Interfaces... {
 public:
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(const GUID& iid, void** out) override {
    if (!out) return E_POINTER;
    void* face = nullptr;
    if (iid == IUnknown::kIid) {
      face = Identity();
    } else {
      ((face = com_detail::MatchFace<Interfaces>(this, iid)) || ...);
      if (!face) face = QueryMore(iid);
    }
    *out = face;
    if (!face) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() override { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t Release() override {
    uint32_t left = count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }

  // The one pointer by which objects are compared.
  IUnknown* Identity() {
    using First = std::tuple_element_t<0, std::tuple<Interfaces...>>;
    return static_cast<First*>(this);
  }

 protected:
  ComObject() = default;
  virtual ~ComObject() = default;
  // A further face for `iid`, without a reference added, or null.
  virtual void* QueryMore(const GUID& iid) {
    (void)iid;
    return nullptr;
  }

 private:
  std::atomic<uint32_t> count_{1};
};

// A new object in a holder; throws what its constructor throws.
template <class T, class... Args>
ComPtr<T> MakeObject(Args&&... args) {
  return ComPtr<T>::Attach(new T(std::forward<Args>(args)...));
}

// Runs the body of a component method: an exception becomes its status code, so no method writes
// its own catch list. E_OUTOFMEMORY for std::bad_alloc, E_FAIL for all others.
//
//   HRESULT Add(IUnknown* item) override { return Guard([&] { items_.emplace_back(item); }); }
//
// The body returns an HRESULT or nothing, which means S_OK.
template <class Body>
HRESULT Guard(Body&& body) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return S_OK;
    } else {
      return body();
    }
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  } catch (...) {
    return E_FAIL;
  }
}

#endif  // PLATFORM_COM_COM_OBJECT_H_
