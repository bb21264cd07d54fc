/*
 * Turns the map of locator records into XML elements and back. WriteRecords and ReadRecord both
 * return to themselves for the participants of a composite, so that the elements nest as the
 * records do. Two tables tie element names to members and serve both directions, which keeps the
 * names in step. Objects pass through the object serializer as text, and property sets are first
 * copied without certain entries. The helpers throw; the two public functions turn that into an
 * HRESULT.
 */
#include "broker/locator_record.h"

#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/values/variants.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

using Geocoding::MakeCounted;
using Record = SRemoteAddressLocatorCache;

namespace {

// Ties an element name to the member of the record that it stores. A new member of this kind needs
// only another row in the table. A renamed element makes existing files lose the member without an
// error, since a missing element is read as empty.
struct FieldsMember {
  const char16_t* element;
  ComPtr<IFields> Record::*fields;
};
constexpr FieldsMember kFieldsMembers[] = {
    {u"AddressFields", &Record::address_fields},
    {u"CandidateFields", &Record::candidate_fields},
    {u"IntersectionCandidateFields", &Record::intersection_candidate_fields},
    {u"StandardizedFields", &Record::standardized_fields},
    {u"StandardizedIntersectionFields", &Record::standardized_intersection_fields},
    {u"ResultFields", &Record::result_fields},
};
// The same for property sets. They have a table of their own because they are written as a
// filtered copy.
struct PropertiesMember {
  const char16_t* element;
  ComPtr<IPropertySet> Record::*properties;
};
constexpr PropertiesMember kPropertiesMembers[] = {
    {u"Properties", &Record::properties},
    {u"ServerProperties", &Record::server_properties},
};

// ---- Writing -----------------------------------------------------------------------------------

void WriteObject(IXMLDOMNode* parent, const char16_t* name, IUnknown* object) {
  // No object, no element: ReadObject then leaves the member null again.
  if (!object) return;
  const auto serializer = CreateObject<IObjectXmlSerializer>(kObjectXmlSerializerClass);
  if (!serializer) throw StatusError{E_FAIL};
  BString text;
  Check(serializer->WriteObject(object, text.Out()));
  ComPtr<IXMLDOMDocument> document;
  ComPtr<IXMLDOMNode> content, element;
  // The serializer gives a text with a root name of its own. It is parsed as a second document,
  // and its root is put inside a new element that has the name ReadObject looks for.
  Check(LoadXmlDocumentFromText(text.c_str(), document.Out()));
  Check(GetFirstChildElement(document.Get(), content.Out()));
  if (!content) throw StatusError{E_FAIL};
  Check(CreateXmlElement(parent, name, element.Out()));
  Check(element->insertBefore(content.Get(), nullptr));
}

// A copy without secrets and without the addresses of the connection.
ComPtr<IPropertySet> MakePublicCopy(IPropertySet* set) {
  const ComPtr<IPropertySet> copy = NewPropertySet();
  PropertySetIterator all;
  Check(all.Load(set));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const String name(ViewOfText(all.Names()[i]));
    // Left out altogether and not blanked, so that the name is missing after reading. The proxy
    // gets its connection from the workspace in CacheLocator.
    if (IsSecret(name) || CompareNoCase(name, u"ServerObjectURL") == 0 ||
        CompareNoCase(name, u"ServerConnectionURL") == 0 ||
        CompareNoCase(name, u"ConnectionFile") == 0) {
      continue;
    }
    const VARIANT& value = all.Values()[i];
    // A set within the set goes through the same filter, at any depth; otherwise a nested
    // connection would reach the file whole. The original is not changed, so the record in memory
    // keeps its values.
    const auto nested = ObjectOf<IPropertySet>(value);
    Check(copy->SetProperty(name.c_str(),
                            nested ? Variant(MakePublicCopy(nested.Get())) : Variant(value)));
  }
  return copy;
}

void WriteNames(IXMLDOMNode* parent, const Variant& names) {
  // A value without names gets no element, and ReadNames makes an empty value of that again.
  if (names.Kind() == VT_EMPTY || names.Kind() == VT_NULL) return;
  ComPtr<IXMLDOMNode> list;
  Check(CreateXmlElement(parent, u"DefaultFieldNames", list.Out()));
  StringArray texts;
  GetBstrArrayFromVariant(names, &texts);  // any other kind of value has none
  for (const String& text : texts) {
    ComPtr<IXMLDOMNode> name;
    Check(CreateXmlElement(list.Get(), u"Name", name.Out()));
    Check(name->setAttribute(u"Value", text.c_str()));
  }
}

// Participants are written inside their composite before the next record begins. The elements for
// default names by field and for participants are made even when they stay empty, unlike those of
// objects. The map gives the order by name, so it does not depend on which locator was added
// first.
void WriteRecords(IXMLDOMNode* parent, const Record::Records& records) {
  for (const auto& [name, record] : records) {
    ComPtr<IXMLDOMNode> element, defaults, sub_locators;
    Check(CreateXmlElement(parent, u"Locator", element.Out()));
    Check(element->setAttribute(u"Name", name.c_str()));
    for (const FieldsMember& member : kFieldsMembers) {
      WriteObject(element.Get(), member.element, ((*record).*member.fields).Get());
    }
    for (const PropertiesMember& member : kPropertiesMembers) {
      const ComPtr<IPropertySet>& set = (*record).*member.properties;
      if (set) WriteObject(element.Get(), member.element, MakePublicCopy(set.Get()).Get());
    }
    WriteObject(element.Get(), u"SingleLineAddressField", record->single_line_address_field.Get());
    WriteNames(element.Get(), record->default_field_names);
    Check(CreateXmlElement(element.Get(), u"AddressDefaultFieldNames", defaults.Out()));
    for (const auto& [field_name, names] : record->address_default_field_names) {
      ComPtr<IXMLDOMNode> field;
      Check(CreateXmlElement(defaults.Get(), u"AddressField", field.Out()));
      Check(field->setAttribute(u"Name", field_name.c_str()));
      WriteNames(field.Get(), names);
    }
    Check(CreateXmlElement(element.Get(), u"SubLocators", sub_locators.Out()));
    WriteRecords(sub_locators.Get(), record->sub_locators);
  }
}

// ---- Reading -----------------------------------------------------------------------------------

// Empty for a missing element or one without an object.
template <class I>
void ReadObject(IXMLDOMNode* parent, const char16_t* name, ComPtr<I>* out) {
  // Undoes WriteObject: the element inside the named one is turned back into text and given to the
  // serializer. An object that is there but cannot be restored, or lacks the interface of the
  // member, throws and makes the whole load fail.
  ComPtr<IXMLDOMNode> element, content;
  Check(FindChildElement(parent, name, element.Out()));
  if (element) Check(GetFirstChildElement(element.Get(), content.Out()));
  if (!content) return;
  BString text;
  Check(content->getXml(text.Out()));
  const auto serializer = CreateObject<IObjectXmlSerializer>(kObjectXmlSerializerClass);
  if (!serializer) throw StatusError{E_FAIL};
  ComPtr<IUnknown> object;
  Check(serializer->ReadObject(text.c_str(), nullptr, nullptr, object.Out()));
  if (!object) throw StatusError{E_UNEXPECTED};
  *out = object.As<I>();
  if (!*out) throw StatusError{E_NOINTERFACE};
}

// Of the "DefaultFieldNames" child; an empty value without any.
Variant ReadNames(IXMLDOMNode* parent) {
  ComPtr<IXMLDOMNode> list;
  StringArray names;
  Check(FindChildElement(parent, u"DefaultFieldNames", list.Out()));
  if (list) {
    // Each new entry of the array is filled in place. A name without its value is an error and
    // does not become an empty name.
    Check(ForEachChildElement(list.Get(), u"Name", [&](IXMLDOMNode* name) {
      return GetXmlAttributeText(name, u"Value", &names.emplace_back(), /*required=*/true);
    }));
  }
  // Even a single name comes back as an array. An empty list and a missing one give the same empty
  // value.
  return names.empty() ? Variant() : StringArrayToSafeArray(names);
}

// Puts the record into the map only after all of its parts are read, so that an error leaves no
// partial entry behind.
HRESULT ReadRecord(IXMLDOMNode* element, Record::Records* out) {
  String record_name;
  Check(GetXmlAttributeText(element, u"Name", &record_name, /*required=*/true));
  const auto record = MakeCounted<Record>();
  for (const FieldsMember& member : kFieldsMembers) {
    ReadObject(element, member.element, &((*record).*member.fields));
  }
  for (const PropertiesMember& member : kPropertiesMembers) {
    ReadObject(element, member.element, &((*record).*member.properties));
  }
  ReadObject(element, u"SingleLineAddressField", &record->single_line_address_field);
  record->default_field_names = ReadNames(element);

  ComPtr<IXMLDOMNode> defaults, sub_locators;
  Check(FindChildElement(element, u"AddressDefaultFieldNames", defaults.Out()));
  if (defaults) {
    Check(ForEachChildElement(defaults.Get(), u"AddressField", [&](IXMLDOMNode* field) {
      String name;
      Check(GetXmlAttributeText(field, u"Name", &name, /*required=*/true));
      // Of two elements for one address field the later one counts.
      record->address_default_field_names[name] = ReadNames(field);
      return S_OK;
    }));
  }
  Check(FindChildElement(element, u"SubLocators", sub_locators.Out()));
  // Goes back through the public function, which calls this one for each child. Check makes an
  // exception of its result again, so an error deep in the tree ends the reading at every level.
  if (sub_locators) Check(ReadLocatorRecords(sub_locators.Get(), &record->sub_locators));
  (*out)[record_name] = record;
  return S_OK;
}

}  // namespace

HRESULT WriteLocatorRecords(IXMLDOMNode* parent, const Record::Records& records) {
  return Guard([&] { WriteRecords(parent, records); });
}

// Adds to the map without clearing it, and records read before a damaged one stay in it. A caller
// that wants all or nothing passes a map of its own, as Load does.
HRESULT ReadLocatorRecords(IXMLDOMNode* parent, Record::Records* out) {
  return Guard([&] {
    Check(ForEachChildElement(parent, u"Locator",
                              [&](IXMLDOMNode* element) { return ReadRecord(element, out); }));
  });
}

}  // namespace Vrel
