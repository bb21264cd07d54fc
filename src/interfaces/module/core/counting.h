// Reference counting of the index engine's plain classes (component objects have ComPtr).
//
//   struct CWordsI { virtual bool Find(…) = 0; virtual CMyUnknownI* GetUnknown() = 0; … };
//   class CWords final : public EngineObject<CWordsI> { … };
//   CHndl<CWordsI> words = MakeEngineObject<CWords>(arguments…);
//
// Counts change atomically and start at 0: the first handle adds the first reference, the last one
// to go destroys the object, outside any lock of the object.
#ifndef INTERFACES_MODULE_CORE_COUNTING_H_
#define INTERFACES_MODULE_CORE_COUNTING_H_

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "platform/com/com.h"
#include "platform/core/small_memory.h"

namespace Vrel {

// The counter of an object. Plain interfaces hand it out by GetUnknown, without a reference added.
struct CMyUnknownI {
  virtual void AddRef() = 0;
  virtual void Release() = 0;  // the last one destroys the owner
  virtual uint32_t GetRefCount() const = 0;

 protected:
  ~CMyUnknownI() = default;
};

// A counted reference to an object behind a plain interface T; empty = no object.
template <class T>
class CHndl {
 public:
  constexpr CHndl() = default;
  constexpr CHndl(std::nullptr_t) {}
  // Asks the object for its counter and adds a reference.
  explicit CHndl(T* object) : CHndl(object, object ? object->GetUnknown() : nullptr) {}
  // For an object that another one owns: `counter` keeps the owner alive.
  CHndl(T* object, CMyUnknownI* counter) : object_(object), counter_(counter) {
    if (counter_) counter_->AddRef();
  }
  CHndl(const CHndl& other) : CHndl(other.object_, other.counter_) {}
  CHndl(CHndl&& other) noexcept
      : object_(std::exchange(other.object_, nullptr)),
        counter_(std::exchange(other.counter_, nullptr)) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) CHndl(const CHndl<U>& other)
      : CHndl(static_cast<T*>(other.Get()), other.Counter()) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) CHndl(CHndl<U>&& other)
  noexcept
      : object_(std::exchange(other.object_, nullptr)),
        counter_(std::exchange(other.counter_, nullptr)) {}
  ~CHndl() {
    if (counter_) counter_->Release();
  }
  CHndl& operator=(CHndl other) noexcept {
    std::swap(object_, other.object_);
    std::swap(counter_, other.counter_);
    return *this;
  }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const CHndl& other) const { return object_ == other.object_; }
  CMyUnknownI* Counter() const { return counter_; }
  void Reset() { *this = CHndl(); }

 private:
  template <class U>
  friend class CHndl;

  T* object_ = nullptr;
  CMyUnknownI* counter_ = nullptr;
};

// Base of the classes behind plain interfaces: count and GetUnknown.
template <class... Interfaces>
class EngineObject : public Interfaces..., public CMyUnknownI, public ObjectMemory {
 public:
  EngineObject(const EngineObject&) = delete;
  EngineObject& operator=(const EngineObject&) = delete;

  void AddRef() final { count_.fetch_add(1, std::memory_order_relaxed); }
  void Release() final {
    // The last holder is the object's only user and skips the subtraction, most of the cost.
    if (count_.load(std::memory_order_acquire) == 1 ||
        count_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
      delete this;
    }
  }
  uint32_t GetRefCount() const final { return count_.load(std::memory_order_relaxed); }
  CMyUnknownI* GetUnknown() { return this; }

 protected:
  EngineObject() = default;
  virtual ~EngineObject() = default;

 private:
  std::atomic<uint32_t> count_{0};
};

template <class T, class... Args>
CHndl<T> MakeEngineObject(Args&&... args) {
  return CHndl<T>(new T(std::forward<Args>(args)...));
}

namespace Geocoding {

// Counting of threads, logs, queues, mapped views and spatial indexes, held in a CRefHandle.
class CReferenceCountedBase {
 public:
  CReferenceCountedBase(const CReferenceCountedBase&) = delete;
  CReferenceCountedBase& operator=(const CReferenceCountedBase&) = delete;
  void AddRef() { count_.fetch_add(1, std::memory_order_relaxed); }
  void Release() {
    if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) DeleteSelf();
  }

 protected:
  CReferenceCountedBase() = default;
  virtual ~CReferenceCountedBase() = default;
  virtual void DeleteSelf() { delete this; }  // called by whoever brings the count to 0

 private:
  std::atomic<uint32_t> count_{0};
};

template <class T>
using CRefHandle = ComPtr<T>;

template <class T, class... Args>
CRefHandle<T> MakeCounted(Args&&... args) {
  return CRefHandle<T>(new T(std::forward<Args>(args)...));
}

}  // namespace Geocoding

}  // namespace Vrel

#endif  // INTERFACES_MODULE_CORE_COUNTING_H_
