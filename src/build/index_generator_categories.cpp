// The categories of places that a definition describes, and what requests ask of them.
//
//   <categories>
//     <category name="Food"><category name="Bakery"/></category>
//     <alias_list><def><alt>Bakery</alt><alt>Baker</alt></def></alias_list>
//   </categories>

#include "build/index_generator.h"
#include "engine/definition/definition_xml.h"
#include "module/diag/logger.h"
#include "platform/core/values.h"

namespace Vrel {

// Splits at commas alone, so a name may hold spaces. A piece of nothing but spaces is trimmed to
// an empty name, which is then erased.
TextSet CIndexGenerator::LoadCategoryNames(std::u16string_view list) const {
  TextSet names;
  for (const String& name : SplitWords(list, u",")) names.insert(Normalized(Trim(name)));
  names.erase(u"");  // a comma too many
  return names;
}

// The order matters: the asked names go in as roots, the tree adds what stands below them, the
// alias lists follow, and the members are derived from both tables. Without asked names or a
// categories element the tables stay as they are.
void CIndexGenerator::LoadSupportedCategories(IXMLDOMNode* locator, std::u16string_view names) {
  const Geocoding::CallTrace trace("CIndexGenerator::_LoadSupportedCategories", log_);
  const TextSet asked = LoadCategoryNames(names);
  if (asked.empty()) return;
  ComPtr<IXMLDOMNode> categories;
  Check(locator->selectSingleNode(u"categories", categories.Out()));
  if (!categories) return;
  // An empty parent marks a root. Roots must be in the table before the walk, which takes in an
  // entry when its parent is already there.
  for (const String& name : asked) tables_.supported_categories.emplace(name, String());
  LoadCategoryEntries(categories.Get(), {});
  LoadCategoryAliases(categories.Get());
  BuildCategoryMembers();
}

void CIndexGenerator::LoadCategoryEntries(IXMLDOMNode* node, const String& parent) {
  LE::ForEachChild(node, u"category", [&](IXMLDOMNode* element) {
    const String name = Normalized(Trim(LE::RequiredAttribute(element, u"name")));
    // The emplace records the parent and detects a clash at once. With Food asked for, Bakery
    // below it gets Food as its parent; were Bakery asked for as well, its key would exist already
    // and the element would be refused.
    if (!parent.empty() && tables_.supported_categories.contains(parent) &&
        !tables_.supported_categories.emplace(name, parent).second) {
      LE::Refuse(element, u"stands below two supported categories, or is one itself", E_UNEXPECTED);
    }
    // Goes on below unsupported categories too, since an asked one may stand deeper.
    LoadCategoryEntries(element, name);
  });
}

// The first text of a group that is not empty names the category, and later ones become its
// aliases, whether or not the category is supported.
void CIndexGenerator::LoadCategoryAliases(IXMLDOMNode* categories) {
  LE::ForEachChild(categories, u"alias_list", [&](IXMLDOMNode* list) {
    LE::ForEachChild(list, [&](IXMLDOMNode* group, const String&) {
      String category;
      LE::ForEachChild(group, [&](IXMLDOMNode* value, const String&) {
        BString text;
        Check(value->getText(text.Out()));
        const String name = Normalized(Trim(text.Str()));
        if (name.empty()) return;
        if (category.empty()) {
          category = name;
          return;
        }
        // An alias keeps its first category; a later mapping, even to the same one, is merely
        // logged.
        const auto [entry, is_new] = tables_.category_aliases.emplace(name, category);
        if (is_new || !log_) return;
        log_->Log((u"WARNING: Category Alias \"" + name + u"\" already mapped to \"" +
                   entry->second + u"\" map to \"" + category + u"\" ignored")
                      .c_str(),
                  Geocoding::kLogHigh);
      });
    });
  });
}

void CIndexGenerator::BuildCategoryMembers() {
  // Enters the name under the categories above the given one, not under that one itself.
  const auto add = [&](const String& name, std::u16string_view category) {
    StringArray above;
    FindSupportedCategory(category, &above);
    for (String& each : above) tables_.category_members.emplace(std::move(each), name);
  };
  const String* last = nullptr;
  for (const auto& [alias, category] : tables_.category_aliases) {
    // Of aliases that stand side by side for one category only the first is a member.
    if (last && *last == category) continue;
    last = &category;
    add(alias, category);
    tables_.category_members.emplace(category, alias);
  }
  for (const auto& entry : tables_.supported_categories) add(entry.first, entry.first);
}

bool CIndexGenerator::IsCategoryAlias(String* name) const {
  const auto found = tables_.category_aliases.find(*name);
  if (found == tables_.category_aliases.end()) return false;
  *name = found->second;
  return true;
}

// Lists the parents from the nearest up to the root. The result is false for a root as well as for
// an unknown name, so callers that must tell them apart look the name up themselves.
bool CIndexGenerator::FindSupportedCategory(std::u16string_view name, StringArray* above) const {
  above->clear();
  const TextMap& parents = tables_.supported_categories;
  for (auto found = parents.find(name); found != parents.end() && !found->second.empty();
       found = parents.find(found->second)) {
    above->push_back(found->second);
  }
  return !above->empty();
}

bool CIndexGenerator::GetRootCategory(std::u16string_view name, String* root) const {
  const auto found = tables_.supported_categories.find(name);
  if (found == tables_.supported_categories.end()) return false;
  StringArray above;
  *root = FindSupportedCategory(name, &above) ? above.back() : found->first;
  return true;
}

bool CIndexGenerator::PruneRequestedCategories(TextSet* names) const {
  // The order of erasing does not matter: if a parent went because of its own parent, that one is
  // also above this name and still covers it.
  std::erase_if(*names, [&](const String& name) {
    if (!tables_.supported_categories.contains(name)) return true;
    StringArray above;
    FindSupportedCategory(name, &above);
    for (const String& each : above) {
      if (names->contains(each)) return true;
    }
    return false;
  });
  return !names->empty();
}

}  // namespace Vrel
