// The kinds of places that a locator finds, as its definition lists them, and whether a request
// that asks for some of them is for this locator.
//
//   class OrimundLocator final : public WithFaces<…, CategorySupportMixin> { … };
//   …
//   const std::optional<CategoryMatch> match = MatchCategories(request);
//   if (!match) return …;                                              // an empty answer
//
// In the definition, below "locator":
//
//   <categories>
//     <category name="Address">
//       <localization><alt code="de">Adresse</alt></localization>
//       <categories><category name="Point Address"/></categories>
//       <!-- or the category without a list around it -->
//     </category>
//   </categories>
//
// Loaded while the locator opens; afterwards any thread may ask.
#ifndef LOCATORS_BASE_CATEGORY_SUPPORT_H_
#define LOCATORS_BASE_CATEGORY_SUPPORT_H_

#include <optional>
#include <set>

#include "interfaces/locators/completer.h"
#include "platform/core/text.h"
#include "platform/data/arrays.h"

namespace Vrel {

struct IConfiguration;
struct IPropertySet;
struct IXMLDOMNode;

// What a request and a locator have in common.
struct CategoryMatch {
  bool has_category = false;  // the request names categories
  bool intersection = false;
  bool address = false;
  bool coordinate_system = false;  // "MGRS" and "USNG" too
  bool finds_coordinates = true;   // the locator does

  // Whether an answer, by its "Addr_type", is of a wanted kind: crossings only when they are asked
  // for, and then nothing else. Coordinates are no town.
  bool Accepts(IPropertySet* answer) const;
};

class CategorySupportMixin : public ICategoryHierarchyReader {
 public:
  // A list of nodes: property sets with "name", "localizedNames" (a property set with a text for
  // each language) and "categories" (the list of nodes below). It stays the same object for the
  // locator's life, also when the categories are loaded again.
  HRESULT GetCategoryHierarchy(IArray** out) override;

  // Replaces all categories, unless they are those that it loaded last. A definition without any is
  // fine. E_FAIL for one without a name or translations without a language, E_INVALIDARG for a name
  // that comes twice, in any letter case; what stood before it then stays.
  HRESULT LoadCategories(IConfiguration* definition);

  // None when the request's "category", a comma list, names only what this locator does not find.
  // Without categories a locator finds everything.
  std::optional<CategoryMatch> MatchCategories(IPropertySet* request) const;
  bool SupportsPointAddress() const { return Supports(u"POINT ADDRESS"); }
  bool SupportsStreetAddress() const { return Supports(u"STREET ADDRESS"); }

 protected:
  CategorySupportMixin();
  ~CategorySupportMixin() = default;

  // Replaces all categories by those of a node, where LoadCategories finds them below "locator".
  HRESULT ReplaceCategories(IXMLDOMNode* node);
  // Adds the categories of an element to a list of nodes.
  HRESULT ReadCategories(IXMLDOMNode* node, IArray* parent);

 private:
  bool Supports(const char16_t* name) const { return names_.empty() || names_.contains(name); }

  std::set<String> names_;  // of all levels, in capitals
  ComPtr<IArray> root_;
  std::optional<String> loaded_;  // the element from which both were made
};

// The names of a comma list in capitals and in order, without white space around them. Empty ones
// are dropped, equal ones stay.
StringArray NormalizeCategoryList(std::u16string_view text);
// Those that a request names; none without a request, and for the empty text that forms on the web send.
StringArray ReadWantedCategories(IPropertySet* request);

}  // namespace Vrel

#endif  // LOCATORS_BASE_CATEGORY_SUPPORT_H_
