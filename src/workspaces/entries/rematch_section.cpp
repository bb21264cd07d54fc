/*
 * Stores a locator's properties as tagged elements under one section of a metadata document and
 * reads them back. On the way in, names are escaped into valid element names and texts that need
 * it are wrapped in colons; CopyTo finds the elements by their tag and undoes both. Everything
 * happens in the property set given to the constructor, so the caller has to store that set
 * afterwards. Clear belongs before a new round of writing, since putting elements does not remove
 * old ones.
 */
#include "workspaces/entries/rematch_section.h"

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace {

constexpr char16_t kSection[] = u"Vrel/RematchLocator";
constexpr char16_t kPrefix[] = u"Vrel/RematchLocator/";
// The attribute of each element, and its value.
constexpr char16_t kTag[] = u"Locator";
constexpr char16_t kTagValue[] = u"Review";

// ---- Names -------------------------------------------------------------------------------------

// Whether the name of an element can hold the unit. The document knows which letters of other
// scripts XML allows.
bool FitsName(IXMLDOMDocument* document, char16_t unit, bool is_first) {
  // A digit, hyphen or dot may not begin a name: "2nd" is therefore written as "_x0032_nd", while
  // "nd2" stays as it is.
  if (unit < 0x80) {
    return IsAlpha(unit) || unit == u'_' ||
           (!is_first && (IsDigit(unit) || unit == u'-' || unit == u'.'));
  }
  // Halves of surrogate pairs are not tried alone. Each is escaped by itself, and reading restores
  // them in order.
  if ((unit & 0xF800) == 0xD800) return false;
  // A later unit is tried behind an "a", because XML allows some characters only after the first.
  // For a first unit the second place ends the text.
  const char16_t name[] = {is_first ? unit : u'a', is_first ? u'\0' : unit, u'\0'};
  ComPtr<IXMLDOMNode> element;
  return Succeeded(document->createElement(name, element.Out()));
}

String EscapeName(std::u16string_view name) {
  const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
  String escaped;
  for (size_t i = 0; i < name.size(); ++i) {
    // A name that already contains "_x" must not be mistaken for an escape. "_x0041_" is written
    // as "_x005F_x0041_" and reads back unchanged, where unescaped it would come back as "A".
    const bool looks_escaped = name[i] == u'_' && i + 1 < name.size() && name[i + 1] == u'x';
    if (!looks_escaped && FitsName(document.Get(), name[i], i == 0)) {
      escaped += name[i];
    } else {
      escaped += Format(u"_x%04X_", uint32_t{name[i]});
    }
  }
  return escaped;
}

// The unit that is written at the beginning of the text, or -1.
int32_t ReadEscape(std::u16string_view text) {
  constexpr size_t kLength = 7;
  if (text.size() < kLength || !text.starts_with(u"_x") || text[kLength - 1] != u'_') return -1;
  int32_t unit = 0;
  for (const char16_t digit : text.substr(2, 4)) {
    // Only capital digits count, as EscapeName writes them. "_x005F_" gives 5 * 16 + 15 = 95, the
    // underscore. Four digits reach at most 65535, so -1 cannot be a unit.
    const size_t value = std::u16string_view(u"0123456789ABCDEF").find(digit);
    if (value == std::u16string_view::npos) return -1;
    unit = unit * 16 + static_cast<int32_t>(value);
  }
  return unit;
}

String UnescapeName(std::u16string_view name) {
  String plain;
  while (!name.empty()) {
    const int32_t unit = ReadEscape(name);
    plain += unit < 0 ? name[0] : static_cast<char16_t>(unit);
    // An escape takes seven units, anything else one. The decoded unit is not read again, so an
    // underscore from an escape cannot begin another.
    name.remove_prefix(unit < 0 ? 1 : 7);
  }
  return plain;
}

// ---- Texts -------------------------------------------------------------------------------------

String ToStoredText(std::u16string_view text) {
  // Empty texts and those with a space at either end are wrapped to keep them intact: " Main"
  // becomes ": Main:". A text that has colons at both ends is wrapped as well, ":a:" to "::a::",
  // because reading takes off one pair.
  const bool is_plain = !text.empty() && text.front() != u' ' && text.back() != u' ' &&
                        !(text.front() == u':' && text.back() == u':');
  return is_plain ? String(text) : u":" + String(text) + u":";
}

void SetPropertyFromTexts(IPropertySet* target, const String& name, StringArray texts) {
  for (String& text : texts) {
    // The length is tested because a single colon is both front and back.
    if (text.size() >= 2 && text.front() == u':' && text.back() == u':') {
      text = text.substr(1, text.size() - 2);
    }
  }
  Check(target->SetProperty(name.c_str(), TextsToVariant(texts)));
}

}  // namespace

RematchSection::RematchSection(IPropertySet* metadata)
    : properties_(metadata), tags_(properties_.As<IXmlPropertySetTags>()) {
  if (!tags_) throw StatusError{E_NOINTERFACE};
}

bool RematchSection::Exists() const {
  Variant value;
  return properties_->GetProperty(kSection, value.Out()) == S_OK;
}

void RematchSection::CopyTo(IPropertySet* target) const {
  Variant name_array, value_array;
  Check(tags_->FindTagged(kTag, kTagValue, name_array.Out(), value_array.Out()));
  StringArray paths, texts;
  Check(GetBstrArrayFromVariant(name_array, &paths));
  for (uint32_t i = 0; i < paths.size(); ++i) {
    // The tag is searched in the whole document, so elements outside this section are passed over.
    if (!paths[i].starts_with(kPrefix)) continue;
    Variant value;
    Check(SafeArrayGetElement(value_array.Get().parray, i, value.Out()));
    texts.push_back(VariantToText(value));
    // Neighbours with the same path are the texts of one array and are gathered until the path
    // changes. The exchange below then empties the list for the next property.
    if (i + 1 < paths.size() && paths[i + 1] == paths[i]) continue;
    SetPropertyFromTexts(target, UnescapeName(paths[i].substr(ViewOf(kPrefix).size())),
                         std::exchange(texts, {}));
  }
}

// Repeats because a document can hold more than one such section. A removal that fails throws and
// so ends the loop.
void RematchSection::Clear() {
  while (Exists()) Check(properties_->RemoveProperty(kSection));
}

void RematchSection::PutText(std::u16string_view name, std::u16string_view text) {
  PutElement(kPrefix + EscapeName(name), text);
}

// The index is added after escaping, so that its brackets stay part of the path. An empty array
// writes no element, and CopyTo then gives no property for it.
void RematchSection::PutTexts(std::u16string_view name, const VARIANT& value) {
  StringArray texts;
  Check(GetBstrArrayFromVariant(value, &texts));
  const String path = kPrefix + EscapeName(name);
  for (size_t i = 0; i < texts.size(); ++i) PutElement(path + Format(u"[%u]", i), texts[i]);
}

void RematchSection::PutElement(const String& path, std::u16string_view text) {
  Check(properties_->SetProperty(path.c_str(), Variant(ToStoredText(text))));
  // The element has to exist before it can be tagged, and without the tag CopyTo would not find
  // it.
  Check(tags_->TagElement(path.c_str(), kTag, kTagValue));
}

}  // namespace Vrel
