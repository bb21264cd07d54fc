// The factories of the classes that hosts make, for the rows of the object map.
//
//   {kLocatorNameClass, u"LocatorName", &class_factory<LocatorName>},
//
// A factory lives as long as the library is loaded, so it is not counted. What it makes keeps the
// library loaded.
#ifndef LIBRARY_FACTORIES_H_
#define LIBRARY_FACTORIES_H_

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/module/com/singleton.h"
#include "module/com/unknown.h"

namespace Vrel {

// Makes a new T for each request. Faces are interfaces of the factory beside IClassFactory.
template <class T, class... Faces>
class ClassFactory : public IClassFactory, public Faces... {
 public:
  HRESULT QueryInterface(const GUID& iid, void** out) final {
    if (!out) return E_POINTER;
    IClassFactory* self = this;
    *out = iid == IUnknown::kIid ? self : com_detail::MatchFace(self, iid);
    if (!*out) (void)((*out = com_detail::MatchFace<Faces>(this, iid)) || ...);
    return *out ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() final { return 1; }
  uint32_t Release() final { return 1; }
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) override {
    return CreateComponent<Made>(outer, iid, out);
  }
  HRESULT LockServer(bool lock) final {
    lock ? LockModule() : UnlockModule();
    return S_OK;
  }

 private:
  // For the engine's objects, which do not keep the library loaded by themselves. Their classes
  // must not be final.
  class Held final : public T {
   public:
    using T::T;

   private:
    ModuleHold hold_;
  };
  using Made = std::conditional_t<std::is_base_of_v<Unknown, T>, T, Held>;
};

template <class T>
inline constinit ClassFactory<T> class_factory;

// One T for each thread, made by the thread's first request. The factory lets it go when the thread
// ends, or earlier when the library is asked whether it may be unloaded; who still holds it then
// keeps it.
template <class T>
class SingletonClassFactory final : public ClassFactory<T, ISingleton> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (outer) return CLASS_E_NOAGGREGATION;
    if (has_instance) return thread_instance->QueryInterface(iid, out);
    return Guard([&] {
      ComPtr<IUnknown> made = ComPtr<IUnknown>::Attach((new T(nullptr))->Identity());
      HRESULT hr = made->QueryInterface(iid, out);
      if (Succeeded(hr)) {
        thread_instance = std::move(made);
        has_instance = true;
      }
      return hr;
    });
  }
  HRESULT ReleaseThreadInstance() override {
    if (!has_instance) return S_OK;
    thread_instance->AddRef();
    if (thread_instance->Release() == 1) {
      thread_instance.Reset();
      has_instance = false;
    }
    return S_OK;
  }

 private:
  static inline thread_local ComPtr<IUnknown> thread_instance;
  // Checked before thread_instance: once a thread has used that, the system keeps the library
  // loaded until the thread ends.
  static inline thread_local bool has_instance = false;
};

// For a locator class that comes with styles, the models from which its locators are made.
template <class Locator, class Style>
class CustomLocatorClassFactory final : public ClassFactory<Locator, ICreateLocStyle> {
 public:
  HRESULT CreateLocatorStyle(ILocatorImpl** out) override {
    return CreateComponent<Style>(nullptr, ILocatorImpl::kIid, reinterpret_cast<void**>(out));
  }
};

}  // namespace Vrel

#endif  // LIBRARY_FACTORIES_H_
