#include "engine/definition/keyed_text.h"

#include "engine/definition/names.h"
#include "module/xml/xml.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

namespace {

constexpr char16_t kLineEnd = u'\n';
constexpr char16_t kLanguage[] = u"xml:lang";

}  // namespace

KeyedText::Entry* KeyedText::Find(std::u16string_view language) {
  return FindByName(entries_, &Entry::language, language);
}

const String& KeyedText::GetDefault() const {
  static const String kNone;
  if (entries_.empty()) return kNone;
  const Entry* entry = const_cast<KeyedText*>(this)->Find(u"");
  return entry ? entry->text : entries_[0].text;
}

void KeyedText::SetDefault(const char16_t* text) {
  Entry* entry = Find(u"");
  if (!entry) entry = &entries_.emplace_back();
  entry->text = ViewOf(text);
}

HRESULT KeyedText::ReadXml(IXMLDOMNode* node, const char16_t* element) {
  if (!node || !element) return E_POINTER;
  ComPtr<IXMLDOMNode> child;
  HRESULT hr = GetFirstChildElement(node, child.Out());
  for (; hr == S_OK; hr = GetNextSiblingElement(&child)) {
    String name;
    if (Failed(GetXmlNodeName(child.Get(), &name)) || name != element) continue;
    BString language;
    String text;
    if (hr = child->getAttribute(kLanguage, language.Out()); Failed(hr)) return hr;
    if (hr = GetXmlElementText(child.Get(), &text); Failed(hr)) return hr;
    if (Entry* known = Find(language.View())) {
      if (!known->text.empty() && !text.empty()) known->text += kLineEnd;
      known->text += text;
    } else {
      entries_.push_back({std::move(text), String(language.View())});
    }
  }
  return Failed(hr) ? hr : S_OK;
}

HRESULT KeyedText::WriteXml(IXMLDOMNode* parent, IXMLDOMNode* before,
                            const char16_t* element) const {
  if (HRESULT hr = RemoveXmlChildElements(parent, element); Failed(hr)) return hr;
  for (const Entry& entry : entries_) {
    for (size_t start = 0, end = 0; end != String::npos; start = end + 1) {
      end = entry.text.find(kLineEnd, start);
      ComPtr<IXMLDOMNode> line;
      HRESULT hr = CreateXmlElement(parent, element, line.Out(), before);
      if (Succeeded(hr)) hr = line->putText(entry.text.substr(start, end - start).c_str());
      if (Succeeded(hr) && !entry.language.empty()) {
        hr = line->setAttribute(kLanguage, entry.language.c_str());
      }
      if (Failed(hr)) return hr;
    }
  }
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
