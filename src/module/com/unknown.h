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

class Unknown : public UnknownErrorBase, private ModuleHold, public Aggregable {
 protected:
  explicit Unknown(IUnknown* outer = nullptr) : Aggregable(outer) {}

  // IUnknown, IClassID and, for a class with an error source, ISupportErrorInfo.
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  // The class by which hosts make such objects; zero when they cannot.
  virtual GUID ClassIdentifier() const { return {}; }

 private:
  class ClassIDImpl;
};

}  // namespace Vrel

#endif  // MODULE_COM_UNKNOWN_H_
