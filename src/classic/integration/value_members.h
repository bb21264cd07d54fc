// The members of data elements and style values, and their four forms: streams and XML documents,
// written and read. A class lists its members once, and each form walks the list:
//
//   template <class Form, class Members>
//   static void List(Form& form, Members& members) {
//     form(u"AddressFields", members.address_fields);
//     if (form.version >= 3) form(u"SingleLineField", members.single_line_field);
//   }
//   …
//   StreamSaver form{stream, 3};
//   List(form, members_);
//
// The name is that of the XML element. Failures are thrown as a StatusError.
#ifndef CLASSIC_INTEGRATION_VALUE_MEMBERS_H_
#define CLASSIC_INTEGRATION_VALUE_MEMBERS_H_

#include <map>

#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

// ---- Members -----------------------------------------------------------------------------------

// An object that is copied with its holder: fields, a field or the data element of a table.
template <class T>
class Owned {
 public:
  Owned() = default;
  explicit Owned(T* object) : object_(object) {}
  Owned(const Owned& other) {
    if (other.object_) Check(other.CloneTo(object_.Out()));
  }
  Owned(Owned&&) = default;
  Owned& operator=(Owned other) noexcept {
    object_ = std::move(other.object_);
    return *this;
  }
  bool operator==(const Owned& other) const {
    return SameContent(object_.Get(), other.object_.Get());
  }

  T* Get() const { return object_.Get(); }
  // `missing` when there is none.
  HRESULT CopyTo(T** out, HRESULT missing) const {
    const HRESULT hr = object_.CopyTo(out);
    return Succeeded(hr) && !object_ ? missing : hr;
  }
  HRESULT CloneTo(T** out, HRESULT missing = E_FAIL) const {
    return GuardOut(out, [&] {
      ComPtr<IUnknown> copy;
      Check(CloneObject(object_.Get(), copy.Out()));
      return copy ? copy->QueryInterface(T::kIid, reinterpret_cast<void**>(out)) : missing;
    });
  }

  void Save(IStream* stream, int) const { Check(SaveObject(stream, object_.Get(), false)); }
  void Load(IStream* stream, int) {
    Check(LoadObject(stream, T::kIid, reinterpret_cast<void**>(object_.Out())));
  }
  void Write(XmlSerializer* document, const char16_t* name) const {
    Check(document->WriteObject(name, kType, object_.Get()));
  }
  void Read(XmlSerializer* document, const char16_t* name) {
    ComPtr<IUnknown> object;
    Check(document->ReadObject(name, kType, object.Out()));
    object_ = object.As<T>();
  }

 private:
  static constexpr const char16_t* kType = std::is_same_v<T, IFields>  ? u"Fields"
                                           : std::is_same_v<T, IField> ? u"Field"
                                                                       : u"DETable";
  ComPtr<T> object_;
};

// The column names under which tables usually carry the fields, by the fields' names. Stored as a
// property set.
class DefaultFieldNames {
 public:
  // Null for an unknown field.
  const Variant* Find(const char16_t* field) const {
    const auto found = names_.find(String(ViewOf(field)));
    return found == names_.end() ? nullptr : &found->second;
  }
  void Set(const char16_t* field, const VARIANT& names) {
    names_[String(ViewOf(field))] = Variant(names);
  }
  // The number of names in the stored property set, which ignores letter case.
  int32_t GetStoredCount() const;

  void Save(IStream* stream, int) const {
    Check(SaveObject(stream, ToProperties().Get(), /*clear_dirty=*/false));
  }
  void Load(IStream* stream, int);
  void Write(XmlSerializer* document, const char16_t* name) const {
    Check(document->WriteObject(name, u"PropertySet", ToProperties().Get()));
  }
  void Read(XmlSerializer* document, const char16_t* name);

 private:
  ComPtr<IPropertySet> ToProperties() const;
  void SetAll(IPropertySet* properties);

  std::map<String, Variant> names_;
};

// ---- Forms -------------------------------------------------------------------------------------

struct StreamSaver {
  static constexpr bool kIsStream = true;
  IStream* stream;
  int version;

  void operator()(const char16_t*, bool flag) {
    SaveNumber<VARIANT_BOOL>(stream, ToVariantBool(flag));
  }
  void operator()(const char16_t*, const String& text) { Check(WriteString(stream, text)); }
  void operator()(const char16_t*, const Variant& value) { Check(SaveVariant(stream, value)); }
  template <class Member>
  void operator()(const char16_t*, const Member& member) {
    member.Save(stream, version);
  }
};

struct StreamLoader {
  static constexpr bool kIsStream = true;
  IStream* stream;
  int version;

  void operator()(const char16_t*, bool& flag) { flag = LoadNumber<VARIANT_BOOL>(stream) != 0; }
  void operator()(const char16_t*, String& text) { Check(ReadString(stream, &text)); }
  void operator()(const char16_t*, Variant& value) { Check(LoadVariant(stream, value.Out())); }
  template <class Member>
  void operator()(const char16_t*, Member& member) {
    member.Load(stream, version);
  }
};

struct XmlWriter {
  static constexpr bool kIsStream = false;
  XmlSerializer* document;
  int version;

  void operator()(const char16_t* name, bool flag) { Check(document->WriteFlag(name, flag)); }
  void operator()(const char16_t* name, const String& text) {
    Check(document->WriteText(name, text));
  }
  void operator()(const char16_t* name, const Variant& value) {
    Check(document->WriteVariant(name, value));
  }
  template <class Member>
  void operator()(const char16_t* name, const Member& member) {
    member.Write(document, name);
  }
};

// A missing element leaves its member as it was.
struct XmlReader {
  static constexpr bool kIsStream = false;
  XmlSerializer* document;
  int version;

  void operator()(const char16_t* name, bool& flag) {
    bool read = false;
    if (IsThere(document->ReadFlag(name, &read))) flag = read;
  }
  void operator()(const char16_t* name, String& text) {
    String read;
    if (IsThere(document->ReadText(name, &read))) text = std::move(read);
  }
  void operator()(const char16_t* name, Variant& value) {
    Check(document->ReadVariant(name, value.Out()));
  }
  template <class Member>
  void operator()(const char16_t* name, Member& member) {
    member.Read(document, name);
  }
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_VALUE_MEMBERS_H_
