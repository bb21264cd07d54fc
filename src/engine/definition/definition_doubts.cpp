/*
 * Checks a locator definition for names that lead nowhere and values that cannot be read, and logs
 * each as a doubt. The tree is walked twice: the first pass gathers the names that are declared,
 * the second tests references, settings and patterns, so a reference may stand before its
 * declaration. LogDoubts then adds two doubts about the definition as a whole, for a missing
 * relationship and a missing geometry method. The document itself is not changed.
 */
#include "engine/definition/definition_doubts.h"

#include <set>

#include "engine/definition/definition_xml.h"
#include "engine/parser/char_pattern.h"
#include "interfaces/index/search/index_relationship.h"
#include "module/values/units.h"

namespace Vrel {

namespace LE {

namespace {

// What an attribute or a setting has to be.
enum Kind { kSymbol, kField, kSearch, kAliasList, kCharacterTable, kNumber, kScore, kFlag, kUnit };
// Indexed by Kind, so the order must be that of the enum. The kinds before kNumber are kinds of
// names and have a set in names_; a new one belongs before kNumber, with its text at the same
// place here.
constexpr std::u16string_view kSaid[] = {
    u"names no symbol of the grammar",
    u"names no field",
    u"names no search_context",
    u"names no alias_list",
    u"names no character_equivalency_table",
    u"is no number",
    u"is no score from 0 to 100",
    u"is neither true nor false",
    u"is no unit",
};

// ---- The rules ---------------------------------------------------------------------------------

// An empty element stands for any.
struct Rule {
  std::u16string_view element;
  const char16_t* attribute;
  Kind kind;
  // Empty stands for any parent, as with the element.
  std::u16string_view parent = {};
};

constexpr Rule kNames[] = {
    {u"def", u"name", kSymbol},
    {u"multiline_def", u"name", kSymbol},
    {u"field", u"name", kField},
    {u"", u"search_context", kSearch},
    {u"alias_list", u"name", kAliasList},
    {u"character_equivalency_table", u"name", kCharacterTable},
};

// A field_ref is tested under the three parents given here; one in a selection_clause, for
// example, is passed over.
constexpr Rule kReferences[] = {
    {u"field", u"grammar_ref", kSymbol},
    {u"dictionary", u"ref", kField},
    {u"field_ref", u"ref", kField, u"relationship"},
    {u"field_ref", u"ref", kField, u"reverse_relationship"},
    {u"field_ref", u"ref", kField, u"ranking"},
    {u"search_value", u"ref", kSearch},
    {u"alias_list_ref", u"ref", kAliasList},
    {u"", u"search_shared", kSymbol},
    {u"", u"override_alias_list", kAliasList},
    {u"", u"character_table", kCharacterTable},
    {u"", u"search_character_table", kCharacterTable},
    {u"", u"weight", kNumber},
    {u"", u"stan_weight", kNumber},
    {u"", u"fallback_score", kNumber},
    {u"", u"search_fallback_score", kNumber},
    {u"", u"cost", kNumber},
};

struct Setting {
  std::u16string_view name;
  Kind kind;
};
// Names are compared exactly, and a setting that is not in this list is not tested.
constexpr Setting kSettings[] = {
    {u"MinimumMatchScore", kScore},       {u"MinimumCandidateScore", kScore},
    {u"MatchIfScoresTie", kFlag},         {u"SpellingSensitivity", kScore},
    {u"CharacterTable", kCharacterTable}, {u"SearchTimeout", kNumber},
    {u"MaxCandidates", kNumber},          {u"MaxPerfectCandidates", kNumber},
    {u"ExactPresearch", kFlag},           {u"SideOffset", kNumber},
    {u"SideOffsetUnits", kUnit},          {u"EndOffset", kNumber},
    {u"EndOffsetUnits", kUnit},           {u"SearchDistance", kNumber},
    {u"SearchDistanceUnits", kUnit},      {u"supportsIntersections", kFlag},
    {u"StoreStandardizedRefData", kFlag},
};

// ---- Following them ----------------------------------------------------------------------------

bool Converts(const String& text, uint16_t kind, Variant* converted) {
  const Variant value(text);
  // The converted value means something only if this succeeds.
  return Succeeded(VariantChangeType(converted->Out(), &value.Get(), kind));
}

// Calls visit(element, name, name of its parent) for everything below a node, texts included.
template <class Visit>
void ForEachBelow(IXMLDOMNode* node, const String& parent, const Visit& visit) {
  ForEachChild(node, [&](IXMLDOMNode* child, const String& name) {
    // The parent is visited before its children. Children of the starting node get the parent name
    // that the caller passed, which is empty for the locator.
    visit(child, name, parent);
    ForEachBelow(child, name, visit);
  });
}

// The constructor does the whole check and logs as it goes. Afterwards the object only answers
// which elements occur.
class Doubts {
 public:
  explicit Doubts(IXMLDOMNode* locator) {
    names_[kSymbol].insert(u"intConnector");  // which the engine defines
    ForEachBelow(locator, {}, [&](IXMLDOMNode* element, const String& name, const String& parent) {
      elements_.insert(name);
      ForEachRule(kNames, element, name, parent, [&](const Rule& rule, const String& text) {
        names_[rule.kind].insert(Fold(rule.kind, text));
      });
    });
    ForEachBelow(locator, {}, [&](IXMLDOMNode* element, const String& name, const String& parent) {
      ForEachRule(kReferences, element, name, parent, [&](const Rule& rule, const String& text) {
        Test(element, rule.kind, rule.attribute, text);
      });
      if (name == u"prop") TestSetting(element);
      if (name == u"#text" && (parent == u"alt" || parent == u"elt")) TestPattern(element);
    });
  }

  bool Has(const char16_t* element) const { return elements_.contains(element); }

 private:
  template <size_t kCount, class Visit>
  static void ForEachRule(const Rule (&rules)[kCount], IXMLDOMNode* element, const String& name,
                          const String& parent, const Visit& visit) {
    // Texts and comments have no attributes to test, yet a rule for any element would match them.
    if (name.starts_with(u'#')) return;
    for (const Rule& rule : rules) {
      if (!rule.element.empty() && rule.element != name) continue;
      if (!rule.parent.empty() && rule.parent != parent) continue;
      const String text(Trim(Attribute(element, rule.attribute)));
      // An empty or blank attribute counts as absent: it declares nothing and is not doubted.
      if (!text.empty()) visit(rule, text);
    }
  }

  // Letter case counts in the names of symbols alone.
  static String Fold(Kind kind, String text) {
    // Declarations and references both pass through here, so they meet in the same form. An alias
    // list Dirs is kept as DIRS and found by dirs, while a symbol Dirs is not found by dirs.
    if (kind != kSymbol) MakeUpper(&text);
    return text;
  }

  bool Fits(Kind kind, const String& text) const {
    DistanceUnit unit;
    Variant value;
    if (kind == kFlag) return Converts(text, VT_BOOL, &value);
    if (kind == kNumber || kind == kScore) {
      const bool is_number = Converts(text, VT_R8, &value);
      const double number = value.Get().dblVal;
      // The number counts only after a successful conversion. Both ends belong to the range: 0 and
      // 100 are scores, while 120 is a number but no score.
      return is_number && (kind == kNumber || (number >= 0 && number <= 100));
    }
    if (kind == kUnit) return UnitsFromName(text, &unit) == S_OK;
    // Only kinds of names may get this far, since names_ ends before kNumber. A new kind of value
    // needs its own branch above.
    return names_[kind].contains(Fold(kind, text));
  }

  void Test(IXMLDOMNode* element, Kind kind, const String& what, const String& text) const {
    if (!Fits(kind, text))
      Doubt(element, {u"%s %s: %s", Sentence(what), Sentence(kSaid[kind]), text});
  }

  void TestSetting(IXMLDOMNode* prop) const {
    const String name = Attribute(prop, u"name");
    for (const Setting& setting : kSettings) {
      if (setting.name == name) Test(prop, setting.kind, u"the setting", ElementText(prop));
    }
  }

  static void TestPattern(IXMLDOMNode* node) {
    const String text = ElementText(node);
    // Text without a backquote at either end is a plain word and no pattern, and a single
    // character is not tested.
    if (text.size() < 2 || (text.front() != u'`' && text.back() != u'`')) return;
    // Both ends must be backquotes, and what lies between them is the pattern: of four characters,
    // the middle two. With a backquote at one end only, the test fails and the text is doubted.
    if (text.front() == text.back() && CharPattern(text.substr(1, text.size() - 2)).IsValid()) {
      return;
    }
    // The doubt is tied to the element around the text, not to the text node.
    ComPtr<IXMLDOMNode> element;
    Check(node->parentNode(element.Out()));
    Doubt(element.Get(), {u"no text matches the pattern %s", text});
  }

  // The transparent comparison lets Has search with a plain character pointer, without building a
  // String.
  std::set<String, std::less<>> elements_;
  std::set<String> names_[kNumber];
};

// Whether the records have lines or areas, by the first one.
bool HasExtendedShapes(IDataManager* index) {
  const ComPtr<IDataManagerImpl> components = QueryFor<IDataManagerImpl>(index);
  ComPtr<IShapeStorage> shapes;
  ComPtr<IGeometry> shape;
  // Whatever is missing, be it the index, its components or the shape storage, answers false, so
  // that no doubt rests on data that could not be read.
  if (!components || Failed(components->GetShapeStorage(0, shapes.Out())) || !shapes) return false;
  // Anything that is not a point counts as a line or an area. An index without a first shape gives
  // false.
  return shapes->GetShape(0, shape.Out()) == S_OK && shape && !shape.As<IPoint>();
}

}  // namespace

void LogDoubts(IXMLDOMNode* document, IDataManager* index) {
  // Keeps a failure in here from reaching the caller, for whom the log is a side matter.
  Try([&] {
    const ComPtr<IXMLDOMNode> locator = FindLocatorElement(document);
    const Doubts doubts(locator.Get());
    const ComPtr<IXMLDOMNode> schemas = FindUniqueChild(locator.Get(), u"mapping_schemas");
    if (schemas && !doubts.Has(u"relationship")) {
      Doubt(schemas.Get(), u"has no relationship: no request will find anything");
    }
    // The index is read only when the definition lacks the method.
    if (!doubts.Has(u"get_geometry_method") && HasExtendedShapes(index)) {
      Doubt(schemas.Get(),
            u"has no get_geometry_method for these lines or areas: answers have no place");
    }
  });
}

}  // namespace LE

}  // namespace Vrel
