/*
 * Turns the category elements of a definition into two things at once: a tree of property sets for
 * hosts, and a flat set of capitalized names by which requests are judged. ReadCategories fills
 * both in one recursive pass, and loaded_ remembers the XML they came from. Matching reads the set
 * without a lock, so a load that changes it must not run beside requests.
 */
#include "locators/base/category_support.h"

#include <algorithm>

#include "interfaces/engine/definition/configuration.h"
#include "locators/base/request_log.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"

namespace Vrel {

CategorySupportMixin::CategorySupportMixin() : root_(NewArray()) {}

HRESULT CategorySupportMixin::GetCategoryHierarchy(IArray** out) { return root_.CopyTo(out); }

HRESULT CategorySupportMixin::LoadCategories(IConfiguration* definition) {
  if (!definition) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<IXMLDOMNode> document, locator, categories;
    Check(definition->GetDocument(document.Out()));
    if (document) Check(document->selectSingleNode(u"/locators/locator", locator.Out()));
    if (locator) Check(locator->selectSingleNode(u"categories", categories.Out()));
    BString text;
    if (categories) Check(categories->getXml(text.Out()));
    // Another thread may be reading the list.
    if (locator && loaded_ == text.View()) return S_OK;
    // Forgotten first, so that a load that fails halfway does not count as done and the next one
    // reads again. The array is emptied, not exchanged, because hosts may hold it.
    loaded_.reset();
    names_.clear();
    root_->RemoveAll();
    if (!document) return E_FAIL;
    // By now the set is empty, so such a locator supports every category.
    if (!locator) return S_FALSE;
    if (categories) Check(ReadCategories(locator.Get(), root_.Get()));
    // Set only after success. Without a "categories" element the text is empty, which still
    // differs from no value, so a second load of the same definition ends early.
    loaded_ = text.View();
    return S_OK;
  });
}

// Leaves loaded_ without a value, so that a later LoadCategories never takes these categories for
// its own and reads the definition anew.
HRESULT CategorySupportMixin::ReplaceCategories(IXMLDOMNode* node) {
  loaded_.reset();
  names_.clear();
  root_->RemoveAll();
  return ReadCategories(node, root_.Get());
}

namespace {

// Gives an empty property set, not null, for a category without translations.
ComPtr<IPropertySet> ReadTranslations(IXMLDOMNode* category) {
  ComPtr<IPropertySet> names = NewPropertySet();
  ComPtr<IXMLDOMNode> localization;
  Check(category->selectSingleNode(u"localization", localization.Out()));
  if (!localization) return names;
  Check(ForEachChildElement(localization.Get(), u"alt", [&](IXMLDOMNode* alt) {
    String language, name;
    HRESULT hr = GetXmlAttributeText(alt, u"code", &language, /*required=*/true);
    if (Succeeded(hr)) hr = GetXmlElementText(alt, &name);
    return Failed(hr) ? hr : names->SetProperty(language.c_str(), Variant(name));
  }));
  return names;
}

}  // namespace

// Calls itself for the categories below each one. The set of names is shared by all levels, so a
// name may stand only once in the whole tree: "Address" at the top and "ADDRESS" below it fail
// with E_INVALIDARG.
HRESULT CategorySupportMixin::ReadCategories(IXMLDOMNode* node, IArray* parent) {
  if (!node || !parent) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<IXMLDOMNode> container;
    Check(node->selectSingleNode(u"categories", container.Out()));
    HRESULT hr = ForEachChildElement(
        container ? container.Get() : node, u"category", [&](IXMLDOMNode* category) {
          String name;
          Check(GetXmlAttributeText(category, u"name", &name, /*required=*/true));
          const ComPtr<IPropertySet> translations = ReadTranslations(category);
          String key = name;
          MakeUpper(&key);
          if (!names_.insert(key).second) return E_INVALIDARG;
          const ComPtr<IArray> children = NewArray();
          const ComPtr<IPropertySet> entry = NewPropertySet();
          Check(entry->SetProperty(u"name", Variant(name)));
          Check(entry->SetProperty(u"localizedNames", Variant(translations)));
          Check(entry->SetProperty(u"categories", Variant(children)));
          // Added before its children are read, so a failure further down leaves this entry in the
          // tree with the children read so far.
          Check(parent->Add(entry.Get()));
          return ReadCategories(category, children.Get());
        });
    return Failed(hr) ? hr : S_OK;
  });
}

// " Town, address,,town" becomes "ADDRESS", "TOWN", "TOWN".
StringArray NormalizeCategoryList(std::u16string_view text) {
  StringArray names = DelimitedList(text, u",", /*trim=*/true, /*drop_empty=*/true);
  for (String& name : names) MakeUpper(&name);
  std::ranges::sort(names);
  return names;
}

StringArray ReadWantedCategories(IPropertySet* request) {
  StringArray lists;
  if (Failed(GetPropertyStrings(request, u"category", &lists)) || lists.size() != 1) return {};
  return NormalizeCategoryList(lists[0]);
}

// Unknown names are passed over as long as one is known: where only ADDRESS exists, "Address,Foo"
// sets the address flag, while "Foo" alone is logged and gives no match. With an empty set of
// names the flags of the single kinds stay false, though has_category is set.
std::optional<CategoryMatch> CategorySupportMixin::MatchCategories(IPropertySet* request) const {
  CategoryMatch match = {.finds_coordinates = Supports(u"COORDINATE SYSTEM")};
  String text;
  if (Failed(GetPropertyAsString(request, u"category", &text))) return match;
  const StringArray asked = NormalizeCategoryList(text);
  match.has_category = !asked.empty();
  if (asked.empty() || names_.empty()) return match;
  bool finds_any = false;
  for (const String& name : asked) {
    if (!names_.contains(name)) continue;
    finds_any = true;
    if (name == u"INTERSECTION") match.intersection = true;
    if (name == u"ADDRESS") match.address = true;
    if (name == u"MGRS" || name == u"USNG" || name == u"COORDINATE SYSTEM") {
      match.coordinate_system = true;
    }
  }
  if (finds_any) return match;
  LogMistake(u"A request asks for a category that the locator does not have: " + text);
  return std::nullopt;
}

bool CategoryMatch::Accepts(IPropertySet* answer) const {
  // A request for addresses takes every answer, crossings and coordinates as well.
  if (!has_category || address) return true;
  String type;
  GetPropertyAsString(answer, u"Addr_type", &type);
  if (type == u"LatLong" && !finds_coordinates) return false;
  // Both sides must agree: with "Intersection" asked for, a "PointAddress" is refused, and without
  // it a crossing is. An answer without a type is judged by the empty text.
  return intersection == CompareNoCaseIntersection(type.c_str());
}

}  // namespace Vrel
