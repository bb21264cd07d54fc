/*
 * Writes values, objects, arrays and property sets as XML elements and reads them back. An
 * XmlSerializer stands on one element: writing appends a child for a member, reading finds a child
 * by name, and nested objects get a serializer on their own element. A type attribute, or the name
 * of the root, picks the class from kTypes; objects without a listed interface travel as Base64 of
 * their stream. Writers and readers mirror each other and have to change together. Helpers throw,
 * and the methods that call them do so inside Guard or GuardOut.
 */
#include "platform/xml/xml_serializer.h"

#include <openssl/evp.h>

#include <cmath>
#include <limits>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/create.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geoprocessing/gp_value.h"
#include "platform/system/late_function.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_DecodeBlock);
VREL_LATE(VREL_LIBRARY_CRYPTO, EVP_EncodeBlock);

namespace {

using Node = ComPtr<IXMLDOMNode>;

// ---- Elements ----------------------------------------------------------------------------------

void ForEachElement(IXMLDOMNode* parent, const std::function<bool(const String& name, Node)>& use) {
  for (Node node = FirstXmlChild(parent); node; node = NextXmlSibling(node.Get())) {
    int32_t type = 0;
    BString name;
    Check(node->nodeType(&type));
    Check(node->nodeName(name.Out()));
    // Texts and comments between the elements are passed over. `use` returns false to end the
    // walk.
    if (type == IXMLDOMNode::kElement && !use(name.Str(), node)) return;
  }
}

Node FindElement(IXMLDOMNode* parent, std::u16string_view wanted) {
  Node found;
  ForEachElement(parent, [&](const String& name, const Node& node) {
    if (name == wanted) found = node;
    // Going on while nothing is found makes the first of several equal names win. Deeper
    // descendants are not searched.
    return !found;
  });
  return found;
}

// A missing attribute reads as an empty text, so callers cannot tell the two apart.
String AttributeOf(IXMLDOMNode* element, const char16_t* name) {
  BString text;
  Check(element->getAttribute(name, text.Out()));
  return text.Str();
}

// ---- Texts -------------------------------------------------------------------------------------

constexpr char16_t kEscaped[] = u"escaped";

// The top six bits mark the halves of a surrogate pair: 0xD83D & 0xFC00 is 0xD800, a high one.
bool IsHigh(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLow(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

// Whether the unit at this place comes back from a document as it was.
bool IsSafe(std::u16string_view text, size_t at) {
  const char16_t unit = text[at];
  // XML 1.0 allows no other control characters but the carriage return, and a parser turns that
  // one into a line feed, so it counts as changed.
  if (unit < 0x20) return unit == u'\t' || unit == u'\n';
  // Half a pair alone is no character and has no form in UTF-8; each half is good just beside its
  // partner.
  if (IsHigh(unit)) return at + 1 < text.size() && IsLow(text[at + 1]);
  if (IsLow(unit)) return at > 0 && IsHigh(text[at - 1]);
  // 0xFFFE and 0xFFFF are not characters of XML.
  return unit < 0xFFFE;
}

// The text as a document can hold it; says in the element when it had to be changed.
String Escape(std::u16string_view text, IXMLDOMNode* element) {
  bool is_safe = true;
  for (size_t i = 0; i < text.size() && is_safe; ++i) is_safe = IsSafe(text, i);
  // A text without such units stays as it is and unmarked, even when it holds backslashes.
  if (is_safe) return String(text);
  Check(element->setAttribute(kEscaped, u"true"));
  String escaped;
  for (size_t i = 0; i < text.size(); ++i) {
    // In a marked text the backslash is escaped too, so every backslash there begins an escape.
    if (text[i] != u'\\' && IsSafe(text, i)) {
      escaped += text[i];
    } else {
      // Always four digits, so the reader knows where an escape ends: unit 1 becomes \0001 and a
      // backslash \005C.
      escaped += Format(u"\\%04X", static_cast<uint32_t>(text[i]));
    }
  }
  return escaped;
}

String Unescape(std::u16string_view text, IXMLDOMNode* element) {
  // Without the mark a backslash is an ordinary character and must not be taken for an escape.
  if (AttributeOf(element, kEscaped) != u"true") return String(text);
  String plain;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != u'\\') {
      plain += text[i];
      continue;
    }
    uint32_t unit = 0;
    for (int digit = 0; digit < 4; ++digit) {
      // A text that ends within an escape yields a zero here, which fails the test for a digit and
      // throws.
      const char16_t c = ++i < text.size() ? ToUpper(text[i]) : u'\0';
      if (!IsDigit(c) && (c < u'A' || c > u'F')) throw StatusError{E_FAIL};
      // For \005C the value runs 0, 0, 5 and 5 * 16 + 12 = 92, the backslash.
      unit = unit * 16 + (IsDigit(c) ? c - u'0' : c - u'A' + 10);
    }
    plain += static_cast<char16_t>(unit);
  }
  return plain;
}

void PutText(IXMLDOMNode* element, std::u16string_view text) {
  // Passing c_str() loses nothing, because a zero within the text is below 0x20 and has been
  // escaped.
  Check(element->putText(Escape(text, element).c_str()));
}

String TextOf(IXMLDOMNode* element) {
  BString text;
  Check(element->getText(text.Out()));
  return Unescape(text, element);
}

// ---- Objects -----------------------------------------------------------------------------------

constexpr char16_t kStream[] = u"Stream";

// `name` stands in the document, `face` is the interface an object is recognised by, and `clsid`
// the class made for it in reading.
struct Type {
  const char16_t* name;
  GUID face, clsid;
};
// TypeOf takes the first entry whose interface an object offers, so the order decides for objects
// that offer several.
constexpr Type kTypes[] = {
    {u"Fields", IFields::kIid, kFieldsClass},
    {u"Field", IField::kIid, kFieldClass},
    {u"PropertySet", IPropertySet::kIid, kPropertySetClass},
    {u"DETable", IDETable::kIid, kTableElementClass},
    // These classes are the library's own, so their interfaces are known here by identifier only.
    {u"DEAddressLocator", Uuid("438EF066-D70C-4FF0-95BD-E026B1E27070"),
     Uuid("69175164-88EB-446D-8291-AAF0ACA3E9D8")},
    {u"GPAddressLocatorStyle", Uuid("2F0B6C8E-51D7-4A39-9E64-B8D03C7A15F1"),
     Uuid("C0B10685-71F8-4CD2-B33A-8C9190B8E807")},
};

bool Offers(IUnknown* object, const GUID& face) {
  void* answer = nullptr;
  if (Failed(object->QueryInterface(face, &answer))) return false;
  // QueryInterface has added a reference, which is given back at once, since just the answer
  // matters.
  static_cast<IUnknown*>(answer)->Release();
  return true;
}

String TypeOf(IUnknown* object) {
  for (const Type& type : kTypes) {
    if (Offers(object, type.face)) return type.name;
  }
  // An object of no listed interface is written in its binary form.
  return kStream;
}

void PutStream(IXMLDOMNode* element, IUnknown* object) {
  const ComPtr<IStream> stream = NewMemoryStream();
  uint64_t size = 0;
  if (!stream) throw std::bad_alloc();
  const OwnClassesAlone known;
  Check(SaveObject(stream.Get(), object, false));
  Check(stream->GetSize(&size));
  // EVP_EncodeBlock counts in int. Base64 grows by a third, so half the range leaves room for its
  // length as well.
  if (size > std::numeric_limits<int>::max() / 2) throw StatusError{E_FAIL};
  // Four characters for each three bytes, a last group and the closing zero: 10 bytes need 16 + 1,
  // and 10 / 3 * 4 + 5 is 17.
  std::vector<uint8_t> bytes(size), text(size / 3 * 4 + 5);
  // Saving has left the position at the end, and reading has to begin at the start.
  Check(stream->Seek(0, IStream::kBegin, nullptr));
  Check(stream->Read(bytes.data(), static_cast<uint32_t>(size), nullptr));
  const int length = EVP_EncodeBlock(text.data(), bytes.data(), static_cast<int>(size));
  // The returned length leaves out the closing zero. Base64 holds nothing to escape, so the text
  // is put directly, and ReadStream gets it directly too.
  Check(element->putText(String(text.begin(), text.begin() + length).c_str()));
}

ComPtr<IUnknown> ReadStream(IXMLDOMNode* element) {
  BString text;
  Check(element->getText(text.Out()));
  std::string digits;
  for (const char16_t unit : text.View()) {
    // Base64 may be broken into lines, but EVP_DecodeBlock does not take blanks in the middle.
    if (IsSpace(unit)) continue;
    // The cast would otherwise fold a wide unit onto a valid digit, such as 0x0141 onto "A".
    if (unit > 127) throw StatusError{E_FAIL};
    digits += static_cast<char>(unit);
  }
  if (digits.size() > static_cast<size_t>(std::numeric_limits<int>::max())) {
    throw StatusError{E_FAIL};
  }
  std::vector<uint8_t> bytes(digits.size() / 4 * 3 + 3);
  // Counts the padding as zero bytes: the 16 digits for 10 bytes give 12. Broken digits, or a
  // count that is no multiple of four, give -1.
  int size = EVP_DecodeBlock(bytes.data(), reinterpret_cast<const uint8_t*>(digits.data()),
                             static_cast<int>(digits.size()));
  if (size < 0) throw StatusError{E_FAIL};
  const ComPtr<IStream> stream = NewMemoryStream();
  if (!stream) throw std::bad_alloc();
  Check(stream->Write(bytes.data(), static_cast<uint32_t>(size), nullptr));  // with a few zeros
  Check(stream->Seek(0, IStream::kBegin, nullptr));
  const OwnClassesAlone known;
  ComPtr<IUnknown> object;
  Check(LoadObject(stream.Get(), IUnknown::kIid, reinterpret_cast<void**>(object.Out())));
  return object;
}

void PutMembers(IXMLDOMNode* element, const String& type, IUnknown* object) {
  // Held until the members are done, because they may hold objects that lead back here through
  // WriteObject.
  const ValueDepth depth;
  if (type == kStream) return PutStream(element, object);
  XmlSerializer members(element);
  // The object's own way of writing comes first; the plain listing of properties serves those that
  // have none.
  if (const auto own = QueryFor<IXMLSerialize>(object)) {
    Check(own->Serialize(&members));
  } else if (const auto set = QueryFor<IPropertySet>(object)) {
    Check(members.WriteProperties(set.Get()));  // of a class of the library
  } else {
    throw StatusError{E_NOINTERFACE};
  }
}

// Null for an unknown type.
ComPtr<IUnknown> ReadMembers(IXMLDOMNode* element, const String& name) {
  const ValueDepth depth;
  if (name == kStream) return ReadStream(element);
  // Just names from this table lead to a class, so a document cannot ask for another one by its
  // name.
  for (const Type& type : kTypes) {
    if (name != type.name) continue;
    const auto object = CreateObject<IXMLSerialize>(type.clsid);
    if (!object) throw StatusError{E_NOINTERFACE};
    XmlSerializer members(element);
    Check(object->Deserialize(&members));
    return object;
  }
  // The callers differ here: XmlSerializer::ReadObject fails, while
  // ObjectXmlSerializer::ReadObject succeeds with a null object.
  return nullptr;
}

// ---- Variants ----------------------------------------------------------------------------------

String NumberText(const VARIANT& value) {
  switch (value.vt) {
    case VT_R4:
      return ValueToUSString(value.fltVal);
    case VT_R8:
    case VT_DATE:
      return ValueToUSString(value.dblVal);
    // Kept apart because values above the range of VT_I8 would fail in the conversion below.
    case VT_UI8:
      return Format(u"%u", value.ullVal);
    // VariantChangeType does not convert error codes, so the number is taken from the field
    // directly.
    case VT_ERROR:
      return Format(u"%d", value.lVal);
    default: {
      Variant whole;
      Check(VariantChangeType(whole.Out(), &value, VT_I8));
      return Format(u"%d", whole.Get().llVal);
    }
  }
}

void PutVariant(IXMLDOMNode* element, const VARIANT& value) {
  if (value.vt & VT_BYREF) throw StatusError{E_INVALIDARG};
  // The kind is written as a number with the array bit included: an array of VT_BSTR is 8192 + 8 =
  // 8200.
  Check(element->setAttribute(u"kind", Format(u"%u", uint32_t{value.vt}).c_str()));
  if (value.vt & VT_ARRAY) {
    const ValueDepth depth;
    // A missing array is written without items and comes back as an array of length 0.
    const uint32_t count = value.parray ? SafeArrayCount(value.parray) : 0;
    for (uint32_t i = 0; i < count; ++i) {
      Variant item;
      Check(SafeArrayGetElement(value.parray, i, item.Out()));
      // Each item carries its own kind, so arrays of variants may mix them.
      PutVariant(AddXmlElement(element, u"Item").Get(), item);
    }
    return;
  }
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return;
    case VT_BSTR:
      // The length comes from the BSTR, so zeros within the text survive. A null BSTR is written
      // as an empty text.
      return PutText(element, {value.bstrVal ? value.bstrVal : u"", SysStringLen(value.bstrVal)});
    case VT_BOOL:
      return PutText(element, value.boolVal ? u"true" : u"false");
    case VT_UNKNOWN:
      // A null object writes no child. ReadObject finds none later and leaves null, so it comes
      // back the same.
      Check(XmlSerializer(element).WriteObject(u"Object", nullptr, value.punkVal));
      return;
    default: {
      const bool is_real = value.vt == VT_R4 || value.vt == VT_R8 || value.vt == VT_DATE;
      // Whole numbers get 0 here, which is finite, and so go on to NumberText.
      const double real = value.vt == VT_R4 ? value.fltVal : is_real ? value.dblVal : 0;
      PutText(element, std::isfinite(real) ? NumberText(value)
                       : std::isnan(real)  ? u"nan"
                       : real > 0          ? u"inf"
                                           : u"-inf");
    }
  }
}

double ReadReal(const String& text) {
  if (text == u"nan") return std::numeric_limits<double>::quiet_NaN();
  if (text == u"inf") return std::numeric_limits<double>::infinity();
  if (text == u"-inf") return -std::numeric_limits<double>::infinity();
  std::u16string_view rest;
  const double value = ToNumber<double>(text, &rest);
  // The entire text must be a number: "1.5x" leaves a rest and fails.
  if (text.empty() || !rest.empty()) throw StatusError{E_FAIL};
  return value;
}

Variant ReadVariantOf(IXMLDOMNode* element) {
  std::u16string_view rest;
  const String kind_text = AttributeOf(element, u"kind");
  const uint32_t kind = ToNumber<uint32_t>(kind_text, &rest);
  // Sets the upper bound at 0x20FF, which shuts out VT_BYREF with its 0x4000.
  if (kind_text.empty() || !rest.empty() || kind > (VT_ARRAY | 0xFF)) throw StatusError{E_FAIL};
  Variant value;
  if (kind & VT_ARRAY) {
    const ValueDepth depth;
    std::vector<Variant> items;
    ForEachElement(element, [&](const String& name, const Node& node) {
      if (name == u"Item") items.push_back(ReadVariantOf(node.Get()));
      return true;
    });
    const uint16_t item_kind = kind & ~VT_ARRAY;
    VARIANT array;
    VariantInit(&array);
    array.parray = SafeArrayCreateVector(item_kind, static_cast<uint32_t>(items.size()));
    if (!array.parray) throw StatusError{E_FAIL};
    // `value` takes over the array before it is filled, so an exception at a later item releases
    // it. `array` keeps just the pointer for filling.
    array.vt = static_cast<decltype(array.vt)>(kind);
    *value.Out() = array;
    for (uint32_t i = 0; i < items.size(); ++i) {
      // Storing goes by the kind of the array, so an item of another kind would be misread. An
      // array of variants takes every kind.
      if (item_kind != VT_VARIANT && items[i].Kind() != item_kind) throw StatusError{E_FAIL};
      Check(SafeArrayPutElement(array.parray, i, items[i]));
    }
    return value;
  }
  const auto numeric = [&](Variant number) {
    // Converts to the kind written in the document and fails when the number does not fit, such as
    // 300 for VT_UI1.
    Check(VariantChangeType(value.Out(), &number.Get(), static_cast<uint16_t>(kind)));
  };
  switch (kind) {
    case VT_EMPTY:
      break;
    case VT_NULL:
      value = Variant::Null();
      break;
    case VT_BSTR:
      value = Variant(TextOf(element));
      break;
    case VT_BOOL:
      // Every text but "true" reads as false.
      value = Variant(TextOf(element) == u"true");
      break;
    case VT_UNKNOWN: {
      ComPtr<IUnknown> object;
      // A missing child is S_FALSE, which passes Check and leaves the null object that was
      // written.
      Check(XmlSerializer(element).ReadObject(u"Object", nullptr, object.Out()));
      value = Variant(object);
      break;
    }
    case VT_R4:
    case VT_R8:
    case VT_DATE:
      numeric(Variant(ReadReal(TextOf(element))));
      break;
    case VT_UI8:
      // Read directly, as a detour over VT_I8 would lose the upper half of the range.
      value = Variant(ToNumber<uint64_t>(TextOf(element)));
      break;
    case VT_ERROR: {
      // Filled by hand for the same reason as in NumberText: there is no conversion to VT_ERROR.
      VARIANT* error = value.Out();
      error->lVal = ToNumber<int32_t>(TextOf(element));
      error->vt = VT_ERROR;
      break;
    }
    default:
      // Takes the remaining kinds of whole numbers. A kind that VariantChangeType cannot make
      // fails there.
      numeric(Variant(ToNumber<int64_t>(TextOf(element))));
  }
  return value;
}

}  // namespace

// ---- Members -----------------------------------------------------------------------------------

int32_t XmlSerializer::GetVersion() const {
  constexpr int32_t kNewest = 9;
  ComPtr<IXMLDOMDocument> document;
  Node root;
  BString version;
  // An element without a document, root or version attribute counts as the newest version, so
  // content made in memory needs no mark.
  if (Failed(element_->ownerDocument(document.Out())) || !document) return kNewest;
  if (document->selectSingleNode(u"/*", root.Out()) != S_OK) return kNewest;
  if (root->getAttribute(u"version", version.Out()) != S_OK) return kNewest;
  return ToNumber<int32_t>(version.View());
}

HRESULT XmlSerializer::WriteText(const char16_t* name, std::u16string_view text) {
  // Appends without looking for the name. When a name is written twice, reading finds the first.
  return Guard([&] { PutText(AddXmlElement(element_.Get(), name).Get(), text); });
}

HRESULT XmlSerializer::WriteFlag(const char16_t* name, bool flag) {
  return WriteText(name, flag ? u"true" : u"false");
}

HRESULT XmlSerializer::WriteVariant(const char16_t* name, const VARIANT& value) {
  return Guard([&] { PutVariant(AddXmlElement(element_.Get(), name).Get(), value); });
}

HRESULT XmlSerializer::WriteObject(const char16_t* name, const char16_t* type, IUnknown* object) {
  // Nothing is written for null, and ReadObject reports the missing element with S_FALSE.
  if (!object) return S_OK;
  return Guard([&] {
    // A given type is written as it is, and ReadObject has to be asked for the same one. Without
    // it the table decides.
    const String known = type ? String(type) : TypeOf(object);
    const Node element = AddXmlElement(element_.Get(), name);
    Check(element->setAttribute(u"type", known.c_str()));
    PutMembers(element.Get(), known, object);
  });
}

HRESULT XmlSerializer::WriteArray(const char16_t* name, const char16_t* element_type,
                                  IArray* array) {
  if (!array) return S_OK;
  return Guard([&] {
    const Node element = AddXmlElement(element_.Get(), name);
    Check(element->setAttribute(u"type", (u"ArrayOf" + String(element_type)).c_str()));
    // Stands on the array's own element, so the items become its children and not neighbours of
    // it.
    XmlSerializer items(element.Get());
    int32_t count = 0;
    Check(array->Count(&count));
    for (int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> item;
      Check(array->Element(i, item.Out()));
      if (!item) return E_INVALIDARG;  // its place would be lost
      Check(items.WriteObject(element_type, element_type, item.Get()));
    }
    return S_OK;
  });
}

HRESULT XmlSerializer::ReadText(const char16_t* name, String* out) {
  // Cleared first, so a missing element leaves an empty text along with S_FALSE.
  out->clear();
  return Guard([&] {
    const Node element = FindElement(element_.Get(), name);
    if (!element) return S_FALSE;
    *out = TextOf(element.Get());
    return S_OK;
  });
}

HRESULT XmlSerializer::ReadFlag(const char16_t* name, bool* out) {
  String text;
  const HRESULT hr = ReadText(name, &text);
  *out = text == u"true";
  // A missing flag is false with S_FALSE, by which callers can tell it from a written "false".
  return hr;
}

HRESULT XmlSerializer::ReadVariant(const char16_t* name, VARIANT* out) {
  // Releases the old value, so `out` has to be an initialised variant and not raw memory.
  VariantClear(out);
  return Guard([&] {
    const Node element = FindElement(element_.Get(), name);
    if (!element) return S_FALSE;
    *out = ReadVariantOf(element.Get()).Detach();
    return S_OK;
  });
}

HRESULT XmlSerializer::ReadObject(const char16_t* name, const char16_t* type, IUnknown** out) {
  return GuardOut(out, [&] {
    const Node element = FindElement(element_.Get(), name);
    if (!element) return S_FALSE;
    const String known = AttributeOf(element.Get(), u"type");
    // Without a wanted type any type from the table will do; otherwise it must match exactly.
    if (type && known != type) return E_FAIL;
    const ComPtr<IUnknown> object = ReadMembers(element.Get(), known);
    return object ? object.CopyTo(out) : E_FAIL;
  });
}

HRESULT XmlSerializer::ReadArray(const char16_t* name, const char16_t* element_type,
                                 const MakeElement& make, IArray** out) {
  return GuardOut(out, [&] {
    const Node element = FindElement(element_.Get(), name);
    if (!element) return S_FALSE;
    if (AttributeOf(element.Get(), u"type") != u"ArrayOf" + String(element_type)) return E_FAIL;
    const ComPtr<IArray> array = NewArray();
    ForEachElement(element.Get(), [&](const String&, const Node& node) {
      // The type attribute is compared and not the element's name. One wrong item fails the whole
      // array, and the half-filled one is dropped.
      if (AttributeOf(node.Get(), u"type") != element_type) throw StatusError{E_FAIL};
      const ValueDepth depth;
      ComPtr<IUnknown> item;
      // The caller makes the items, so an array may hold types that are not in kTypes.
      Check(make(item.Out()));
      const auto members = QueryFor<IXMLSerialize>(item.Get());
      if (!members) throw StatusError{E_NOINTERFACE};
      XmlSerializer document(node.Get());
      Check(members->Deserialize(&document));
      Check(array->Add(item.Get()));
      return true;
    });
    return array.CopyTo(out);
  });
}

HRESULT XmlSerializer::WriteProperties(IPropertySet* set) {
  return Guard([&] {
    Variant names, values;
    Check(set->GetAllProperties(names.Out(), values.Out()));
    // A set that gives no arrays has nothing to write, which is a success.
    if (!(names.Kind() & VT_ARRAY) || !(values.Kind() & VT_ARRAY)) return S_OK;
    for (uint32_t i = 0; i < SafeArrayCount(names.Get().parray); ++i) {
      Variant name, value;
      Check(SafeArrayGetElement(names.Get().parray, i, name.Out()));
      Check(SafeArrayGetElement(values.Get().parray, i, value.Out()));
      if (name.Kind() != VT_BSTR) return E_FAIL;
      const Node element = AddXmlElement(element_.Get(), u"Property");
      const BSTR text = name.Get().bstrVal;
      // The mark for an escaped name stands on the Property element and one for the value on its
      // Value child, so the two do not mix.
      Check(element->setAttribute(
          u"name", Escape({text ? text : u"", SysStringLen(text)}, element.Get()).c_str()));
      PutVariant(AddXmlElement(element.Get(), u"Value").Get(), value);
    }
    return S_OK;
  });
}

HRESULT XmlSerializer::ReadProperties(IPropertySet* set) {
  return Guard([&] {
    ForEachElement(element_.Get(), [&](const String& element_name, const Node& element) {
      // Other elements are passed over; true keeps the walk going.
      if (element_name != u"Property") return true;
      const String name = Unescape(AttributeOf(element.Get(), u"name"), element.Get());
      const Node value = FindElement(element.Get(), u"Value");
      // A property without its value is an error, since an empty value would still have been
      // written with its kind.
      if (!value) throw StatusError{E_FAIL};
      Check(set->SetProperty(name.c_str(), ReadVariantOf(value.Get())));
      return true;
    });
  });
}

// ---- ObjectXmlSerializer -----------------------------------------------------------------------

namespace {

class ObjectXmlSerializer final : public ComObject<IObjectXmlSerializer> {
 public:
  // The two middle parameters are accepted and not used.
  HRESULT ReadObject(const char16_t* xml, IUnknown*, IUnknown*, IUnknown** out) override {
    return GuardOut(out, [&] {
      if (!xml) return E_INVALIDARG;
      const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
      VARIANT_BOOL loaded = VARIANT_FALSE;
      Check(document->loadXML(xml, &loaded));
      // Text that is no XML gives S_FALSE, which passes Check, so the flag has to be tested as
      // well.
      if (!loaded) return E_FAIL;
      Node root;
      BString type;
      Check(document->selectSingleNode(u"/*", root.Out()));
      if (!root) return E_FAIL;
      Check(root->nodeName(type.Out()));
      // At the root the element's name is the type, whereas nested objects carry a type attribute.
      const ComPtr<IUnknown> object = ReadMembers(root.Get(), type.Str());
      return object ? object.CopyTo(out) : S_OK;
    });
  }

  HRESULT WriteObject(IUnknown* object, BSTR* xml) override {
    return GuardOut(xml, [&] {
      if (!object) return E_INVALIDARG;
      const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
      const String type = TypeOf(object);
      Node root;
      Check(document->createElement(type.c_str(), root.Out()));
      // Done through the document, because AddXmlElement accepts just parents that have an owner.
      Check(document->insertBefore(root.Get(), nullptr));
      // Asks the reader to keep texts of blanks alone, which loading may otherwise drop as mere
      // layout.
      Check(root->setAttribute(u"xml:space", u"preserve"));
      PutMembers(root.Get(), type, object);
      // Asked of the element and not of the document, so the result has no XML declaration.
      return root->getXml(xml);
    });
  }
};

}  // namespace

static const ClassRows class_rows = {
    {kObjectXmlSerializerClass, CreateComponent<ObjectXmlSerializer>}};

}  // namespace Vrel
