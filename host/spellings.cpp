#include "spellings.h"

#include <algorithm>
#include <iterator>

#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "platform/xml/xml.h"

namespace Host {

namespace {

template <class Visit>
void ForEachNode(IXMLDOMNode* node, const char16_t* xpath, Visit visit) {
  ComPtr<IXMLDOMNodeList> found;
  Must(node->selectNodes(xpath, found.Out()), "A list of the styles cannot be read");
  ComPtr<IXMLDOMNode> each;
  for (int32_t i = 0; found->item(i, each.Out()) == S_OK; ++i) visit(each.Get());
}

}  // namespace

Spellings::Spellings(const char16_t* file, const char16_t* groups) {
  const String path = JoinPath(VrelSxS::GetCurrentInstallDir(), String(u"Locators/shared/") + file);
  const auto document = CreateObject<IXMLDOMDocument>(kXmlDocumentClass);
  VARIANT_BOOL is_loaded = VARIANT_FALSE;
  const HRESULT hr = document->load(path.c_str(), &is_loaded);
  Must(Failed(hr) || is_loaded ? hr : E_FAIL, "The names in " + ToUtf8(path) + " cannot be read");
  ForEachNode(document.Get(), groups, [&](IXMLDOMNode* group) {
    StringArray& ways = groups_.emplace_back();
    ForEachNode(group, u"alt", [&](IXMLDOMNode* way) {
      BString text;
      way->getText(text.Out());
      ways.push_back(text.Str());
    });
  });
}

StringArray Spellings::WaysToWrite(const String& name) const {
  StringArray all = {name};
  for (const StringArray& group : groups_) {
    const auto is = [](const String& text) {
      return [&](const String& way) { return CompareNoCase(way, text) == 0; };
    };
    if (std::ranges::none_of(group, is(name))) continue;
    for (const String& way : group) {
      if (std::ranges::none_of(all, is(way))) all.push_back(way);
    }
  }
  return all;
}

StringArray Spellings::AllBut(const std::set<String>& names) const {
  StringArray left_out, all;
  for (const String& name : names) {
    const StringArray ways = WaysToWrite(name);
    left_out.insert(left_out.end(), ways.begin(), ways.end());
  }
  for (const StringArray& group : groups_) {
    std::ranges::copy_if(group, std::back_inserter(all),
                         [&](const String& way) { return std::ranges::count(left_out, way) == 0; });
  }
  return all;
}

const Spellings& CountryNames() {
  static const Spellings names(u"countries.xml", u"countries/section/def[alt[not(@ref)]]");
  return names;
}

const Spellings& StateNames() {
  static const Spellings names(u"words.xml", u"words/section/def[starts-with(@name, 'in_')]");
  return names;
}

const Spellings& TownWords() {
  static const Spellings words(
      u"words.xml",
      u"words/section/alias_list[@name = 'names' or @name = 'towns' or @name = 'municipalities']"
      u"/alias_def");
  return words;
}

}  // namespace Host
