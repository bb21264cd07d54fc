// The bases of what a host's tools see as values: copies, comparisons, streams, XML documents and
// the question whether something has changed.
//
//   class CCity final : public GPValue<CCity, ICity> {
//    public:
//     static constexpr GUID kClass = kCityClass;
//     HRESULT IsEmpty(VARIANT_BOOL* out) override;          // these three for the tools
//     HRESULT GetAsText(BSTR* out) override;
//     HRESULT SetAsText(const char16_t* text, IGPMessages** messages) override;
//
//     void CopyFrom(const CCity& other);                    // a deep copy
//     bool Equals(const CCity& other) const;
//     void SaveContent(IStream* stream) const;
//     void LoadContent(IStream* stream);                    // only ever called on a new object
//     void WriteContent(XmlSerializer* document) const;
//     void ReadContent(XmlSerializer* document);            // the same
//   };
//
// Of the last six each begins with the part of the base: SaveBase, ReadBase and so on. They may
// throw. Setters call Edit.
#ifndef PLATFORM_GEOPROCESSING_GP_VALUE_H_
#define PLATFORM_GEOPROCESSING_GP_VALUE_H_

#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/geoprocessing/values.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

template <class Self, class Face, class... More>
class GPValue : public ValueObject<Self, Face, IGPValue, IXMLSerialize, More...> {
  using Object = ValueObject<Self, Face, IGPValue, IXMLSerialize, More...>;

 public:
  HRESULT Empty() override {
    return Edit([&] { self().CopyFrom(*MakeObject<Self>()); });
  }

  HRESULT Assign(IUnknown* source) override {
    const HRESULT hr = Object::Assign(source);
    if (Succeeded(hr)) is_changed_ = true;
    return hr;
  }
  // E_INVALIDARG for a value of another class.
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    return Object::From(other) ? Object::IsEqual(other, out) : E_INVALIDARG;
  }

  HRESULT IsDirty() override { return is_changed_ ? S_OK : S_FALSE; }
  HRESULT Save(IStream* stream, VARIANT_BOOL clear_dirty) override {
    if (!stream) return E_INVALIDARG;
    return Guard([&] {
      const ValueDepth depth;
      self().SaveContent(stream);
      if (clear_dirty) is_changed_ = false;
    });
  }
  // A failure leaves the value as it was, here and in Deserialize.
  HRESULT Load(IStream* stream) override {
    if (!stream) return E_INVALIDARG;
    return Replace([&](Self& loaded) { loaded.LoadContent(stream); });
  }

  HRESULT Serialize(XmlSerializer* document) override {
    return document ? Guard([&] { self().WriteContent(document); }) : E_INVALIDARG;
  }
  HRESULT Deserialize(XmlSerializer* document) override {
    if (!document) return E_INVALIDARG;
    return Replace([&](Self& read) { read.ReadContent(document); });
  }

 protected:
  // Calls `change()`; the value then counts as changed.
  template <class Change>
  HRESULT Edit(Change change) {
    return Guard([&] {
      change();
      is_changed_ = true;
    });
  }

  // The base has no members of its own. A part of a later version cannot be read.
  void SaveBase(IStream* stream) const { SaveNumber(stream, kBaseVersion); }
  void LoadBase(IStream* stream) {
    if (LoadNumber<int16_t>(stream) > kBaseVersion) throw StatusError{E_FAIL};
  }

  // What SetAsText has to say: nothing. `messages` may be null.
  static HRESULT MakeMessages(IGPMessages** messages) {
    return messages ? CreateInstance(kGPMessagesClass, messages) : S_OK;
  }

 private:
  static constexpr int16_t kBaseVersion = 1;
  Self& self() { return static_cast<Self&>(*this); }

  template <class Read>
  HRESULT Replace(Read read) {
    return Guard([&] {
      const ValueDepth depth;
      const ComPtr<Self> loaded = MakeObject<Self>();
      read(*loaded);
      self().CopyFrom(*loaded);
      is_changed_ = false;
    });
  }

  bool is_changed_ = false;
};

// A value that stands for something in the catalog: a name, and a path that is its text.
template <class Self, class Face, class... More>
class DataElement : public GPValue<Self, Face, IDataElement, More...> {
  using Value = GPValue<Self, Face, IDataElement, More...>;

 public:
  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  HRESULT PutName(const char16_t* name) override { return Put(name, &name_); }

  HRESULT IsEmpty(VARIANT_BOOL* out) override { return HandOut(HasNothing(), out); }
  HRESULT GetAsText(BSTR* out) override { return HandOut(catalog_path_, out); }
  HRESULT SetAsText(const char16_t* text, IGPMessages** messages) override {
    const HRESULT hr = Put(text, &catalog_path_);
    return Failed(hr) ? hr : Value::MakeMessages(messages);
  }

 protected:
  bool HasNothing() const { return name_.empty() && catalog_path_.empty(); }

  void CopyBase(const DataElement& other) {
    name_ = other.name_;
    catalog_path_ = other.catalog_path_;
  }
  bool EqualsBase(const DataElement& other) const {
    return name_ == other.name_ && catalog_path_ == other.catalog_path_;
  }
  void SaveBase(IStream* stream) const {
    Value::SaveBase(stream);
    Check(WriteString(stream, name_));
    Check(WriteString(stream, catalog_path_));
  }
  void LoadBase(IStream* stream) {
    Value::LoadBase(stream);
    Check(ReadString(stream, &name_));
    Check(ReadString(stream, &catalog_path_));
  }
  void WriteBase(XmlSerializer* document) const {
    Check(document->WriteText(u"Name", name_));
    Check(document->WriteText(u"CatalogPath", catalog_path_));
  }
  void ReadBase(XmlSerializer* document) {
    Check(document->ReadText(u"Name", &name_));
    Check(document->ReadText(u"CatalogPath", &catalog_path_));
  }

 private:
  HRESULT Put(const char16_t* text, String* place) {
    return this->Edit([&] { *place = ViewOf(text); });
  }

  String name_, catalog_path_;
};

// The data element of a table. Its second interface has no members and only marks it.
inline constexpr GUID kTableElementClass = Uuid("4C1D7A52-93E8-4F06-B5B1-6E2A0F8D9C37");
struct IDETable : IUnknown {
  static constexpr GUID kIid = Uuid("4C1D7A53-93E8-4F06-B5B1-6E2A0F8D9C37");
};

}  // namespace Vrel

#endif  // PLATFORM_GEOPROCESSING_GP_VALUE_H_
