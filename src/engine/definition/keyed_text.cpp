#include "engine/definition/keyed_text.h"

#include <algorithm>

#include "module/xml/xml.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

namespace {

constexpr char16_t kLineEnd = u'\n';

}  // namespace

KeyedText::Entry* KeyedText::Find(std::u16string_view key) {
  const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    return CompareNoCase(entry.key, key) == 0;
  });
  return found == entries_.end() ? nullptr : &*found;
}

const String& KeyedText::GetDefault() const {
  static const String kNone;
  if (entries_.empty()) return kNone;
  const Entry* entry = const_cast<KeyedText*>(this)->Find(u"");
  return entry ? entry->text : entries_[0].text;
}

void KeyedText::SetDefault(const char16_t* text) {
  Entry* entry = Find(u"");
  if (!entry) entry = &entries_.Add();
  entry->text = ViewOf(text);
}

HRESULT KeyedText::ReadXml(IXMLDOMNode* node, const char16_t* element) {
  if (!node || !element) return E_POINTER;
  element_ = element;
  ComPtr<IXMLDOMNode> child;
  HRESULT hr = GetFirstChildElement(node, child.Out());
  for (; hr == S_OK; hr = GetNextSiblingElement(&child)) {
    String name;
    if (Failed(GetXmlNodeName(child.Get(), &name)) || name != element) continue;
    BString key;
    String text;
    if (hr = child->getAttribute(key_attribute_.c_str(), key.Out()); Failed(hr)) return hr;
    if (hr = GetXmlElementText(child.Get(), &text); Failed(hr)) return hr;
    if (Entry* known = Find(key.View())) {
      if (!known->text.empty() && !text.empty()) known->text += kLineEnd;
      known->text += text;
    } else {
      entries_.Add(std::move(text), String(key.View()));
    }
  }
  return Failed(hr) ? hr : S_OK;
}

HRESULT KeyedText::WriteXml(IXMLDOMNode* parent, IXMLDOMNode* before,
                            const char16_t* element) const {
  const String name(element ? element : element_);
  if (HRESULT hr = RemoveXmlChildElements(parent, name.c_str()); Failed(hr)) return hr;
  for (const Entry& entry : entries_) {
    for (size_t start = 0, end = 0; end != String::npos; start = end + 1) {
      end = entry.text.find(kLineEnd, start);
      ComPtr<IXMLDOMNode> line;
      HRESULT hr = CreateXmlElement(parent, name.c_str(), line.Out(), before);
      if (Succeeded(hr)) hr = line->putText(entry.text.substr(start, end - start).c_str());
      if (Succeeded(hr) && !entry.key.empty()) {
        hr = line->setAttribute(key_attribute_.c_str(), entry.key.c_str());
      }
      if (Failed(hr)) return hr;
    }
  }
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
