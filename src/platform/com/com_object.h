// The base of component classes: count, table of interfaces, identity.
//
//   class CArray final : public ComObject<IArray, IArrayReplace, IClone> { … };
//   return MakeObject<CArray>(arguments…);       // ComPtr<CArray>, count 1
//
// The object answers every interface of the list, what those extend, and IUnknown (the first
// one's). A class whose objects differ in their interfaces, or have more, overrides QueryMore.
// An interface may be in the list only once: list the most extended one.
//
// A class that can also be part of another object, and share its identity, stands on Aggregable instead.
#ifndef PLATFORM_COM_COM_OBJECT_H_
#define PLATFORM_COM_COM_OBJECT_H_

#include <atomic>
#include <new>
#include <tuple>

#include "platform/com/com.h"
#include "platform/core/small_memory.h"

namespace Vrel {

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

// An interface that the object has and shows only when its QueryMore hands it out: tables are
// feature classes when they have shapes.
//
//   class CTable final : public ComObject<ITable, OnDemand<IFeatureClass>> { … };
template <class I>
struct OnDemand : I {
  static constexpr GUID kIid = Uuid("D1A3C5E7-0B2D-4F60-8C9E-7A5B3D1F2E40");  // nobody asks for it
  using Extends = OnDemand;
};

template <class... Interfaces>
class ComObject : public Interfaces..., public ObjectMemory {
 public:
  ComObject(const ComObject&) = delete;
  ComObject& operator=(const ComObject&) = delete;

  HRESULT QueryInterface(const GUID& iid, void** out) final {
    if (!out) return E_POINTER;
    *out = FindFace(iid);
    if (!*out) return E_NOINTERFACE;
    AddRef();
    return S_OK;
  }
  uint32_t AddRef() final { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t Release() final { return DropReferences(1); }
  // For a list that finds living objects without holding them: false when the last reference was
  // released already. The object's constructor has to call CountToZero, and its destructor to
  // remove it from the list under the list's lock.
  bool AddRefIfAlive() {
    uint32_t count = count_.load(std::memory_order_relaxed);
    while (count && !count_.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) {
    }
    return count != 0;
  }

  // What QueryInterface hands out, without a reference added.
  void* FindFace(const GUID& iid) {
    if (iid == IUnknown::kIid) return Identity();
    void* face = nullptr;
    ((face = com_detail::MatchFace<Interfaces>(this, iid)) || ...);
    return face ? face : QueryMore(iid);
  }
  // The one pointer by which objects are compared.
  IUnknown* Identity() {
    using First = std::tuple_element_t<0, std::tuple<Interfaces...>>;
    return static_cast<First*>(this);
  }

 protected:
  ComObject() = default;
  virtual ~ComObject() = default;
  // Adds several references at once, for a holder that hands them out without changing the count.
  void AddReferences(uint32_t count) { count_.fetch_add(count, std::memory_order_relaxed); }
  uint32_t DropReferences(uint32_t count) {
    // A caller that holds all references is the object's only user. It skips the subtraction, which
    // is most of the cost of counting a short-lived object.
    if (counts_to_zero_ || count_.load(std::memory_order_acquire) != count) {
      uint32_t left = count_.fetch_sub(count, std::memory_order_acq_rel) - count;
      if (left != 0) return left;
    }
    delete this;
    return 0;
  }
  void CountToZero() { counts_to_zero_ = true; }
  // A further interface for `iid`, without a reference added, or null.
  virtual void* QueryMore(const GUID& iid) {
    (void)iid;
    return nullptr;
  }

 private:
  std::atomic<uint32_t> count_{1};
  bool counts_to_zero_ = false;
};

// The base of an object that may also be made inside a controlling object: its interfaces then pass queries and counts
// on to that. The outer object holds the part by the IUnknown that the creation hands out, and releases itself once for
// each other interface of the part that it keeps.
//
//   class CFeature final : public WithFaces<Aggregable, IFeature, IRelatedObjectEvents> {
//    public:
//     explicit CFeature(IUnknown* outer) : WithFaces(outer) {}     // null: an object alone
//   };
class Aggregable {
 public:
  Aggregable& operator=(const Aggregable&) = delete;

  // The object's own IUnknown, by which a controlling object holds its part.
  IUnknown* Identity() { return &own_; }

 protected:
  explicit Aggregable(IUnknown* outer = nullptr) : own_(this), outer_(outer ? outer : &own_) {}
  Aggregable(const Aggregable&) : Aggregable() {}  // a copy is another object, counted by itself
  virtual ~Aggregable() = default;

  // What the object itself offers, whoever controls it; success adds a reference.
  virtual HRESULT InternalQueryInterface(const GUID& iid, void** out) {
    if (!out) return E_POINTER;
    *out = iid == IUnknown::kIid ? &own_ : nullptr;
    if (!*out) return E_NOINTERFACE;
    own_.AddRef();
    return S_OK;
  }
  // The controlling object, or the object's own IUnknown when it stands alone.
  IUnknown* Outer() const { return outer_; }

 private:
  class Own final : public IUnknown {
   public:
    explicit Own(Aggregable* object) : object_(object) {}
    HRESULT QueryInterface(const GUID& iid, void** out) override {
      return object_->InternalQueryInterface(iid, out);
    }
    uint32_t AddRef() override { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t Release() override {
      const uint32_t left = count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
      if (left == 0) {
        // The destructor may still add and release references on the object, as controlling objects do for the
        // interfaces of their parts. These must not destroy it a second time.
        constexpr uint32_t kDying = 1u << 30;
        count_.store(kDying, std::memory_order_relaxed);
        delete object_;
      }
      return left;
    }

   private:
    Aggregable* object_;
    std::atomic<uint32_t> count_{1};
  };

  Own own_;
  IUnknown* outer_;  // borrowed: the controlling object outlives its parts
};

// Adds interfaces to Base, which is Aggregable or derives from it. An interface may be listed only once in the whole
// chain: list the most extended one.
template <class Base, class... Interfaces>
class WithFaces : public Base, public Interfaces... {
 public:
  HRESULT QueryInterface(const GUID& iid, void** out) override {
    return this->Outer()->QueryInterface(iid, out);
  }
  uint32_t AddRef() override { return this->Outer()->AddRef(); }
  uint32_t Release() override { return this->Outer()->Release(); }

 protected:
  using Base::Base;

  HRESULT InternalQueryInterface(const GUID& iid, void** out) override {
    if (!out) return E_POINTER;
    void* face = nullptr;
    ((face = com_detail::MatchFace<Interfaces>(this, iid)) || ...);
    if (!face) return Base::InternalQueryInterface(iid, out);
    *out = face;
    AddRef();
    return S_OK;
  }
};

// A new object in a holder; throws what its constructor throws.
template <class T, class... Args>
ComPtr<T> MakeObject(Args&&... args) {
  return ComPtr<T>::Attach(new T(std::forward<Args>(args)...));
}

// Thrown to leave a long body with a status code, which Guard returns.
struct StatusError {
  HRESULT code;
};
// std::bad_alloc for E_OUTOFMEMORY: whoever does without something that failed does not catch it.
[[noreturn]] void ThrowStatus(HRESULT code);
// For bodies of many steps, of which each may fail: Check(field->GetName(name.Out()));
inline void Check(HRESULT hr) {
  if (Failed(hr)) ThrowStatus(hr);
}
void Check(bool) = delete;  // that is CheckDone: false would count as S_OK
// Whether a list had a next item: while (IsThere(list->Next(item.Out()))) … A failure is no end.
inline bool IsThere(HRESULT hr) {
  Check(hr);
  return hr == S_OK;
}

// The sentence about a failure (failure.h) stays on its thread until somebody takes it. A later call
// that fails without one of its own takes it away, or the host would read the wrong reason. Where a
// host's call begins and ends, only the outermost Guard of the thread knows.
class ErrorOfThread {
 public:
  static void BeginCall() {
    if (state_.calls++ == 0 && state_.error) KeepOld();
  }
  static HRESULT EndCall(HRESULT hr) {
    if (--state_.calls == 0) {
      if (state_.error) state_.code = hr;
      if (state_.old) DropOld(Failed(hr));
    }
    return hr;
  }
  // Whether the sentence is about a failure with this code, as far as that is known.
  static bool Explains(HRESULT code);
  static bool IsSet() { return state_.error; }
  // That of the running call, or null; without a reference.
  static IErrorInfo* Own() { return state_.error == state_.old ? nullptr : state_.error; }

 private:
  friend HRESULT GetErrorInfo(IErrorInfo** out);
  friend void SetErrorInfo(IErrorInfo* info);
  static void KeepOld();
  static void DropOld(bool has_failed);

  struct State {
    uint32_t calls = 0;           // that run, each within the one before
    HRESULT code = S_OK;          // what the last call answered that left a sentence
    IErrorInfo* error = nullptr;  // both with a reference
    IErrorInfo* old = nullptr;    // what was there when the outermost call began
  };
  // Every call looks at it: this model makes that two loads.
  [[gnu::tls_model("initial-exec")]] static constinit thread_local State state_;
};

// For an exception that is being handled, whose text becomes the sentence about the failure where
// there is none yet.
HRESULT StatusOfException() noexcept;
// The status code of a body; that of an exception as Guard tells.
template <class Body>
HRESULT StatusOf(Body&& body) noexcept {
  try {
    if constexpr (std::is_void_v<decltype(body())>) {
      body();
      return S_OK;
    } else {
      return body();
    }
  } catch (const StatusError& error) {
    return error.code;
  } catch (...) {
    return StatusOfException();
  }
}

// Runs the body of a component method: an exception becomes its status code, so no method writes its own
// catch list. E_OUTOFMEMORY for std::bad_alloc, the code of a StatusError or that of the system for a
// CFileException, and E_FAIL for all others.
//
//   HRESULT Add(IUnknown* item) override { return Guard([&] { items_.emplace_back(item); }); }
//
// The body returns an HRESULT or nothing, which means S_OK.
template <class Body>
HRESULT Guard(Body&& body) noexcept {
  ErrorOfThread::BeginCall();
  return ErrorOfThread::EndCall(StatusOf(body));
}

// Within a Guard, for what can be done without: false when it fails, which nobody else is told. Memory that
// runs out is thrown. The body answers with true or false, a status code or nothing.
//
//   if (!Try([&] { value = ReadValue(child); })) return;  // not a value
template <class Body>
bool Try(Body&& body) {
  bool is_done = true;
  const HRESULT hr = StatusOf([&] {
    if constexpr (std::is_same_v<decltype(body()), bool>) {
      is_done = body();
    } else {
      return body();
    }
  });
  if (Succeeded(hr)) return is_done;
  if (hr == E_OUTOFMEMORY) ThrowStatus(hr);
  SetErrorInfo(nullptr);
  return false;
}

// For a member that refuses an argument before its Guard begins: return Refused(E_INVALIDARG);
inline HRESULT Refused(HRESULT code) {
  return Guard([&] { return code; });
}

// Guard for a member that hands out something: first the pointer is checked and what it points to
// cleared.
//
//   HRESULT GetField(int32_t index, IField** out) override {
//     return GuardOut(out, [&] { return fields_.at(index).CopyTo(out); });
//   }
template <class T, class Body>
HRESULT GuardOut(T* out, Body&& body) noexcept {
  if (!out) return Refused(E_POINTER);
  *out = {};
  return Guard(body);
}

// What a class factory does for one object: makes a T and hands out one of its interfaces. Only an Aggregable one takes
// a controlling object, and then only its own IUnknown may be asked for.
template <class T>
HRESULT CreateComponent(IUnknown* outer, const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  constexpr bool kAggregable = std::is_base_of_v<Aggregable, T>;
  if (outer && (!kAggregable || iid != IUnknown::kIid)) return CLASS_E_NOAGGREGATION;
  return Guard([&] {
    if constexpr (kAggregable) {
      IUnknown* object = (new T(outer))->Identity();
      HRESULT hr = object->QueryInterface(iid, out);
      object->Release();
      return hr;
    } else {
      // The object's first reference goes to the caller as it is: no counting up and down.
      T* object = new T;
      *out = object->FindFace(iid);
      if (*out) return S_OK;
      object->Release();
      return E_NOINTERFACE;
    }
  });
}

}  // namespace Vrel

#endif  // PLATFORM_COM_COM_OBJECT_H_
