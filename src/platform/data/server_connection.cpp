#include "platform/data/server_connection.h"

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

class CServerConnection final
    : public ValueObject<CServerConnection, IServerConnection, IServerConnectionText, IName> {
 public:
  static constexpr GUID kClass = kServerConnectionClass;

  HRESULT PutProperties(IPropertySet* properties) override {
    ComPtr<IPropertySet> copy;
    if (HRESULT hr = CopyPropertySet(properties, copy.Out()); Failed(hr)) return hr;
    OpenPassword(copy.Get());  // another user's stays encrypted, and the server will ask for one
    properties_ = std::move(copy);
    return S_OK;
  }
  HRESULT GetProperties(IPropertySet** out) override { return properties_.CopyTo(out); }
  HRESULT GetConnectionText(BSTR* out) override {
    return WriteConnectionText(properties_.Get(), out);
  }

  HRESULT PutNameString(const char16_t* text) override { return TakeIn(text, &name_string_); }
  HRESULT GetNameString(BSTR* out) override { return HandOut(name_string_, out); }
  // A server is asked request by request; there is no object to open.
  HRESULT Open(IUnknown** out) override {
    return GuardOut(out, [] { return E_NOTIMPL; });
  }

  void CopyFrom(const CServerConnection& other) {
    ComPtr<IPropertySet> properties;
    Check(CopyPropertySet(other.properties_.Get(), properties.Out()));
    name_string_ = other.name_string_;
    properties_ = std::move(properties);
  }
  bool Equals(const CServerConnection& other) const {
    return SameContent(properties_.Get(), other.properties_.Get());
  }
  // Saved: name string, properties.
  void SaveContent(IStream* stream) const {
    Check(WriteString(stream, name_string_));
    Check(SaveConnection(stream, properties_.Get()));
  }
  void LoadContent(IStream* stream) {
    Check(ReadString(stream, &name_string_));
    Check(LoadConnection(stream, properties_.Out()));
  }

 private:
  String name_string_;
  ComPtr<IPropertySet> properties_ = NewPropertySet();
};

class CConnectionFiles final : public ComObject<IConnectionFiles, IConnectionTexts> {
 public:
  HRESULT ReadFile(const char16_t* path, IPropertySet** out) override {
    return GuardOut(out, [&] {
      ComPtr<IPropertySet> set;
      Variant names, values;
      Check(ReadConnectionFile(path, set.Out()));
      Check(set->GetAllProperties(names.Out(), values.Out()));
      // Database connections have the same form; the first key tells them apart.
      Variant first;
      SafeArrayGetElement(names.Get().parray, 0, first.Out());
      return CompareNoCase(ToText(first), u"CONNECTIONTYPE") == 0 ? set.CopyTo(out) : E_FAIL;
    });
  }
  HRESULT ReadText(const char16_t* text, IPropertySet** out) override {
    return ReadConnectionText(text, out);
  }
};

}  // namespace

static const ClassRows class_rows = {{kServerConnectionClass, CreateComponent<CServerConnection>},
                                     {kConnectionFilesClass, CreateComponent<CConnectionFiles>}};

}  // namespace Vrel
