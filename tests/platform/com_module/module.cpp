// A component module as the registry names it: one class, which announces itself while it is being
// opened.
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

constexpr GUID kRegisteredClass = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C04");

class CRegistered final : public ComObject<IClassID> {
 public:
  HRESULT GetClassID(GUID* out) override {
    *out = kRegisteredClass;
    return S_OK;
  }
  HRESULT GetProgID(BSTR* out) override { return ProgIDFromCLSID(kRegisteredClass, out); }
};

class CFactory final : public ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) override {
    return CreateComponent<CRegistered>(outer, iid, out);
  }
  HRESULT LockServer(bool) override { return S_OK; }
};

}  // namespace

extern "C" HRESULT DllGetClassObject(const GUID& clsid, const GUID& iid, void** out) {
  if (clsid != kRegisteredClass) return CLASS_E_CLASSNOTAVAILABLE;
  return MakeObject<CFactory>()->QueryInterface(iid, out);
}

namespace {
const bool announced = (AddClassSource(DllGetClassObject, nullptr), true);
}  // namespace

}  // namespace Vrel
