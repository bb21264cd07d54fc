// The base of the classes that hosts see: locators, styles, workspaces, names, enumerators.
//
//   class LocatorName final : public WithFaces<Unknown, IName, ILocatorName, IPersistStream> {
//    public:
//     explicit LocatorName(IUnknown* outer = nullptr) : WithFaces(outer) {}
//     HRESULT Open(IUnknown** out) override {
//       if (…) return SetError(E_FAIL, 1200, IName::kIid);       // a text of the message table
//       …
//     }
//     …
//    protected:
//     GUID ClassIdentifier() const override { return kLocatorNameClass; }
//     const char16_t* GetErrorSource() const override { return u"\"vrelLocation.LocatorName\""; }
//   };
//   auto name = MakeObject<LocatorName>();
//
// A class that extends another one adds its interfaces to it: WithFaces<CompositeLocator,
// ILocatorMatcher>. One that offers an interface only at times overrides InternalQueryInterface.
//
// Every object keeps the library loaded while it lives, and can be a part of a controlling object.
// The engine's own small objects do neither: their base is ComObject (platform/com/com_object.h).
#ifndef MODULE_COM_UNKNOWN_H_
#define MODULE_COM_UNKNOWN_H_

#include <atomic>

#include "module/com/module.h"
#include "platform/com/com_object.h"

namespace Vrel {

// What a class says about its failures.
class UnknownErrorBase {
 public:
  // Leaves error information for the caller, on the calling thread, and returns `code`. `iid` is
  // the interface that failed. A message without a text leaves what is there.
  HRESULT SetError(HRESULT code, uint32_t message, const GUID& iid) const noexcept;
  // With a text of its own, such as Format(ModuleMessage(1015), field).c_str().
  HRESULT SetError(HRESULT code, const char16_t* text, const GUID& iid) const noexcept;

 protected:
  ~UnknownErrorBase() = default;
  // The programmatic identifier in double quotes, the quotes included; null for a class that
  // reports no errors.
  virtual const char16_t* GetErrorSource() const { return nullptr; }
  virtual const char16_t* GetHelpFile() const { return nullptr; }
};

class Unknown : public UnknownErrorBase {
 public:
  using IsAggregable = void;  // for CreateComponent: the constructor takes the controlling object
  Unknown& operator=(const Unknown&) = delete;

  // The object's own IUnknown, by which a controlling object holds its part.
  IUnknown* Identity() { return &own_; }

 protected:
  explicit Unknown(IUnknown* outer = nullptr) : own_(this), outer_(outer ? outer : &own_) {}
  Unknown(const Unknown&) : Unknown() {}  // a copy is another object, counted by itself
  virtual ~Unknown() = default;

  // What the object itself offers, whoever controls it; success adds a reference. The base answers
  // IUnknown, IClassID and, for a class with an error source, ISupportErrorInfo.
  virtual HRESULT InternalQueryInterface(const GUID& iid, void** out);
  // The class by which hosts make such objects; zero when they cannot.
  virtual GUID ClassIdentifier() const { return {}; }

  // The controlling object, or the object's own IUnknown when it stands alone.
  IUnknown* Outer() const { return outer_; }

 private:
  class ClassIDImpl;

  class Own final : public IUnknown {
   public:
    explicit Own(Unknown* object) : object_(object) {}
    HRESULT QueryInterface(const GUID& iid, void** out) override {
      return object_->InternalQueryInterface(iid, out);
    }
    uint32_t AddRef() override { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t Release() override;

   private:
    Unknown* object_;
    std::atomic<uint32_t> count_{1};
  };

  ModuleHold hold_;
  Own own_;
  IUnknown* outer_;  // borrowed: the controlling object outlives its parts
};

// Adds interfaces to Base, which is Unknown or derives from it. An interface may be listed only
// once in the whole chain: list the most extended one.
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

}  // namespace Vrel

#endif  // MODULE_COM_UNKNOWN_H_
