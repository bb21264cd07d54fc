#include "module/com/unknown.h"

#include "platform/core/values.h"

namespace Vrel {

// ---- Errors ------------------------------------------------------------------------------------

HRESULT UnknownErrorBase::SetError(HRESULT code, uint32_t message, const GUID& iid) const noexcept {
  Guard([&] {
    String text = ModuleMessage(message);
    if (!text.empty()) SetError(code, text.c_str(), iid);
  });
  return code;
}

HRESULT UnknownErrorBase::SetError(HRESULT code, const char16_t* text,
                                   const GUID& iid) const noexcept {
  if (ComPtr<IErrorInfo> info = MakeErrorInfo(iid, GetErrorSource(), text, GetHelpFile())) {
    SetErrorInfo(info.Get());
  }
  return code;
}

// ---- Interfaces that are made on demand --------------------------------------------------------

namespace {

// An interface in an object of its own, made for each request: few hosts ask, so the main objects
// stay smaller. It holds the controlling object, which holds its parts.
template <class I>
class TearOff : public I {
 public:
  explicit TearOff(IUnknown* outer) : outer_(outer) {}
  HRESULT QueryInterface(const GUID& iid, void** out) final {
    return outer_->QueryInterface(iid, out);
  }
  uint32_t AddRef() final { return count_.fetch_add(1, std::memory_order_relaxed) + 1; }
  uint32_t Release() final {
    uint32_t left = count_.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~TearOff() = default;

 private:
  ComPtr<IUnknown> outer_;
  std::atomic<uint32_t> count_{1};
};

class ErrorInfoImpl final : public TearOff<ISupportErrorInfo> {
 public:
  using TearOff::TearOff;
  HRESULT InterfaceSupportsErrorInfo(const GUID&) override { return S_OK; }
};

}  // namespace

class Unknown::ClassIDImpl final : public TearOff<IClassID> {
 public:
  explicit ClassIDImpl(const Unknown* object) : TearOff(object->Outer()), object_(object) {}
  HRESULT GetClassID(GUID* out) override { return HandOut(object_->ClassIdentifier(), out); }
  HRESULT GetProgID(BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    GUID clsid = object_->ClassIdentifier();
    return clsid.IsZero() ? E_FAIL : ProgIDFromCLSID(clsid, out);
  }

 private:
  const Unknown* object_;
};

// No Guard: hosts look for interfaces before they read why a call has failed.
HRESULT Unknown::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return StatusOf([&] {
    if (iid == ISupportErrorInfo::kIid && GetErrorSource()) {
      *out = static_cast<ISupportErrorInfo*>(new ErrorInfoImpl(Outer()));
    } else if (iid == IClassID::kIid) {
      *out = static_cast<IClassID*>(new ClassIDImpl(this));
    }
    return *out ? S_OK : Aggregable::InternalQueryInterface(iid, out);
  });
}

}  // namespace Vrel
