// Objects as XML and back: field collections, fields, property sets, and every other class of the
// layer that can be saved.
//
//   XmlSerializer document(element);                                  // writing a member
//   HRESULT hr = document.WriteObject(u"Fields", u"Fields", fields);
//   …
//   ComPtr<IUnknown> read;                                            // and reading it
//   HRESULT hr = document.ReadObject(u"Fields", u"Fields", read.Out());
//
// The form:
//
//   <PropertySet xml:space="preserve">                      root of an object: the type's name
//     <Property name="Score"><Value kind="5">99.5</Value></Property>
//     <Property name="Names"><Value kind="8200"><Item kind="8">a</Item>…</Value></Property>
//     <Property name="Shape">
//       <Value kind="13"><Object type="Stream">base64</Object></Value></Property>
//   </PropertySet>
//
// `kind` is that of the VARIANT. A text with units that XML forbids, or with a carriage return, has
// the attribute escaped="true": these units and the backslash stand as "\000D". Null objects are
// left out. There is no layout: white space belongs to the values.
#ifndef PLATFORM_XML_XML_SERIALIZER_H_
#define PLATFORM_XML_XML_SERIALIZER_H_

#include <functional>

#include "platform/xml/xml.h"

namespace Vrel {

struct IArray;
struct IPropertySet;

// Reads and writes the members of one object, which are child elements of its element. Writing
// keeps the order of the calls; reading finds members by name. A missing member is S_FALSE and
// leaves the place empty; a failure means that it is there and cannot be read.
class XmlSerializer {
 public:
  explicit XmlSerializer(IXMLDOMNode* element) : element_(element) {}

  // Of the document: the attribute "version" of its root, 9 without one.
  int32_t GetVersion() const;

  HRESULT WriteText(const char16_t* name, std::u16string_view text);
  HRESULT WriteFlag(const char16_t* name, bool flag);
  HRESULT WriteVariant(const char16_t* name, const VARIANT& value);
  // The type is "Fields", "Field", "PropertySet", "DETable" or what else offers IXMLSerialize; null
  // finds it.
  HRESULT WriteObject(const char16_t* name, const char16_t* type, IUnknown* object);
  // Each element under the name of its type.
  HRESULT WriteArray(const char16_t* name, const char16_t* element_type, IArray* array);

  HRESULT ReadText(const char16_t* name, String* out);
  HRESULT ReadFlag(const char16_t* name, bool* out);
  HRESULT ReadVariant(const char16_t* name, VARIANT* out);
  // E_FAIL for an object of another type; null takes any.
  HRESULT ReadObject(const char16_t* name, const char16_t* type, IUnknown** out);
  using MakeElement = std::function<HRESULT(IUnknown** out)>;  // an empty one
  HRESULT ReadArray(const char16_t* name, const char16_t* element_type, const MakeElement& make,
                    IArray** out);

  // The members of a property set are its properties.
  HRESULT WriteProperties(IPropertySet* set);
  HRESULT ReadProperties(IPropertySet* set);  // adds to the set

 private:
  ComPtr<IXMLDOMNode> element_;
};

// Fields, field collections and property sets as a text of their own.
inline constexpr GUID kObjectXmlSerializerClass = Uuid("4FE5C28E-35E6-403F-8431-E16B1F99AE4E");
struct IObjectXmlSerializer : IUnknown {
  static constexpr GUID kIid = Uuid("DEA199D0-371C-4955-844C-B67705E1EDB2");
  // What WriteObject wrote, also after its element has stood in another document. Null with S_OK
  // for an unknown root element. The two arguments between are 0.
  virtual HRESULT ReadObject(const char16_t* xml, IUnknown* properties, IUnknown* aliases,
                             IUnknown** out) = 0;
  virtual HRESULT WriteObject(IUnknown* object, BSTR* xml) = 0;  // one element, no declaration
};

}  // namespace Vrel

#endif  // PLATFORM_XML_XML_SERIALIZER_H_
