/*
 * Looks up, in the XML lists of the installed styles, how people write a word and how tables call
 * a column. OpenShared loads a list and TextsIn takes out the texts that an XPath selects; the
 * functions that return names combine the two. The groups of a Spellings are read when first
 * needed and then kept, and WaysToWrite, AllBut and, through Knows, IsNumberedStreet work on them.
 * Where the shared folder is missing, nothing is opened and there are no groups.
 */
#include "spellings.h"

#include <algorithm>
#include <filesystem>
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

// What all installed styles share.
String SharedFolder() { return JoinPath(VrelSxS::GetCurrentInstallDir(), u"Locators/shared"); }

ComPtr<IXMLDOMDocument> OpenShared(const char16_t* file) {
  const String path = JoinPath(SharedFolder(), file);
  const auto document = CreateObject<IXMLDOMDocument>(kXmlDocumentClass);
  VARIANT_BOOL is_loaded = VARIANT_FALSE;
  const HRESULT hr = document->load(path.c_str(), &is_loaded);
  // The call can succeed and still leave is_loaded false, as for a file that is not well-formed
  // XML; this counts as E_FAIL, so that no empty document is searched.
  Must(Failed(hr) || is_loaded ? hr : E_FAIL, "The names in " + ToUtf8(path) + " cannot be read");
  return document;
}

StringArray TextsIn(IXMLDOMNode* node, const char16_t* xpath) {
  StringArray texts;
  ForEachNode(node, xpath, [&](IXMLDOMNode* each) {
    BString text;
    each->getText(text.Out());
    texts.push_back(text.Str());
  });
  return texts;
}

}  // namespace

bool HasSharedLists() { return std::filesystem::exists(NativePath(SharedFolder())); }

const std::vector<StringArray>& Spellings::Groups() const {
  if (groups_.empty() && HasSharedLists()) {
    ForEachNode(OpenShared(file_).Get(), xpath_,
                [&](IXMLDOMNode* group) { groups_.push_back(TextsIn(group, u"alt")); });
  }
  return groups_;
}

StringArray NamesOfColumns(const String& part) {
  if (!HasSharedLists()) return {};
  // Loaded by the first call that finds the lists, and kept until the program ends.
  static const ComPtr<IXMLDOMDocument> tables = OpenShared(u"tables.xml");
  const String role = u"[@name = '" + part + u"']/";
  const String names = u"tables/houses/field_role" + role + u"preferred_name | " +
                       u"tables/customers/part" + role + u"name";
  return TextsIn(tables.Get(), names.c_str());
}

StringArray NamesOfInput(const String& name) {
  if (!HasSharedLists()) return {};
  static const ComPtr<IXMLDOMDocument> styles = OpenShared(u"address.xml");
  return TextsIn(styles.Get(),
                 (u"address/inputs/*[@name = '" + name + u"']/recognized_name").c_str());
}

StringArray Spellings::WaysToWrite(const String& name) const {
  StringArray all = {name};
  for (const StringArray& group : Groups()) {
    if (!IsIn(group, name)) continue;
    for (const String& way : group) {
      if (!IsIn(all, way)) all.push_back(way);
    }
  }
  return all;
}

StringArray Spellings::AllBut(const StringArray& names) const {
  StringArray left_out, all;
  for (const String& name : names) {
    const StringArray ways = WaysToWrite(name);
    left_out.insert(left_out.end(), ways.begin(), ways.end());
  }
  for (const StringArray& group : Groups()) {
    std::ranges::copy_if(group, std::back_inserter(all),
                         [&](const String& way) { return std::ranges::count(left_out, way) == 0; });
  }
  return all;
}

bool IsNumberedStreet(const String& text) {
  // In "5 Ave NW" type is 2 and end is 5: "Ave" has to be a street type and "NW" a direction. In
  // "104 St" the second find gives npos, which min turns into the size, so no direction is asked
  // for. "12 Elm St" fails at "Elm".
  const size_t type = text.find(u' ') + 1, end = std::min(text.find(u' ', type), text.size());
  return kStreetTypes.Knows(text.substr(type, end - type)) &&
         (end == text.size() || kDirections.Knows(text.substr(end + 1)));
}

}  // namespace Host
