// Reads the tables of a CIndexGenerator from a definition.

#include <algorithm>
#include <numeric>
#include <optional>

#include "build/index_generator.h"
#include "engine/definition/character_equivalency_table.h"
#include "engine/definition/definition_xml.h"
#include "interfaces/engine/definition/configuration.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/logger.h"
#include "platform/core/values.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

struct Transition {
  int32_t type = 0;
  String from, to;
};

std::vector<Transition> ReadTransitions(ICharacterEquivalencyTable* table) {
  std::vector<Transition> transitions;
  for (const auto& item : ItemsOf(table, &ICharacterEquivalencyTable::GetTransitions)) {
    Transition read;
    BString from, to;
    Check(item->GetType(&read.type));
    Check(item->GetFrom(from.Out()));
    Check(item->GetTo(to.Out()));
    read.from = from.Str();
    read.to = to.Str();
    transitions.push_back(std::move(read));
  }
  return transitions;
}

// Sections are found by their description. Every one before it must have a description, too.
class Sections {
 public:
  // Fetches the sections once, in document order, so that later calls of Find walk the same list
  // without another query.
  explicit Sections(IXMLDOMNode* locator) {
    ComPtr<IXMLDOMNodeList> list;
    Check(locator->selectNodes(u"grammar/section", list.Out()));
    int32_t count = 0;
    Check(list->length(&count));
    for (int32_t i = 0; i < count; ++i) Check(list->item(i, sections_.emplace_back().Out()));
  }

  // Null when there is none. Tells the log of each section that it looks at.
  IXMLDOMNode* Find(std::u16string_view description, const CIndexGenerator::Log& log = {}) const {
    for (const ComPtr<IXMLDOMNode>& section : sections_) {
      const String found = LE::RequiredAttribute(section.Get(), u"desc");
      if (log) log->LogValue("desc", found, Geocoding::kLogLow);
      // Compared exactly, without normalizing. When a description occurs twice, the first section
      // wins.
      if (found == description) return section.Get();
    }
    return nullptr;
  }

 private:
  std::vector<ComPtr<IXMLDOMNode>> sections_;
};

// Comments are the one kind of node left out; children of other types reach visit whatever they
// are called.
template <class Visit>
void ForEachNode(IXMLDOMNode* parent, Visit&& visit) {
  for (auto node = FirstXmlChild(parent); node; node = NextXmlSibling(node.Get())) {
    int32_t type = 0;
    Check(node->nodeType(&type));
    if (type != IXMLDOMNode::kComment) visit(node.Get());
  }
}

String TextOf(IXMLDOMNode* node) {
  BString text;
  Check(node->getText(text.Out()));
  return text.Str();
}

// Calls visit(value) for each value of a section that is a list of words.
template <class Visit>
void ForEachWord(IXMLDOMNode* section, Visit&& visit) {
  // A missing section counts as an empty one, so callers can pass on the result of Find unchecked.
  if (!section) return;
  ForEachNode(section, [&](IXMLDOMNode* node) {
    if (String text = TextOf(node); !text.empty()) visit(std::move(text), node);
  });
}

// Calls visit(name, value) for each value of a section whose entries have names.
template <class Visit>
void ForEachEntryValue(IXMLDOMNode* section, Visit&& visit) {
  // Empty texts are passed on here, unlike in ForEachWord, so a visitor that cannot use them has
  // to test for them.
  if (!section) return;
  ForEachNode(section, [&](IXMLDOMNode* entry) {
    const String name = LE::RequiredAttribute(entry, u"name");
    ForEachNode(entry, [&](IXMLDOMNode* value) { visit(name, TextOf(value)); });
  });
}

}  // namespace

// Keeps the log first, because the traces of the steps below use it. Errors thrown inside Guard
// come back as the HRESULT; tables filled before a failure keep what they have.
HRESULT CIndexGenerator::SetConfigurableInternals(IConfiguration* definition,
                                                  std::u16string_view categories,
                                                  bool read_ordinals, Log log) {
  if (!definition) return E_INVALIDARG;
  log_ = std::move(log);
  return Guard([&] {
    const CallTrace trace("CIndexGenerator::SetConfigurableInternals", log_);
    ComPtr<IXMLDOMNode> document;
    Check(definition->GetDocument(document.Out()));
    if (!document) throw StatusError{E_INVALIDARG};
    InitTransitions(definition);
    const ComPtr<IXMLDOMNode> locator = LE::FindLocatorElement(document.Get());
    if (read_ordinals) InitOrdinals(locator.Get());
    ReadSections(locator.Get());
    LoadSupportedCategories(locator.Get(), categories);
    // True when no names were asked for and also when the definition has no categories element.
    if (tables_.supported_categories.empty() && log_) {
      log_->Log("Categories not supported", Geocoding::kLogHigh);
    }
  });
}

void CIndexGenerator::InitTransitions(IConfiguration* definition) {
  const CallTrace trace("CIndexGenerator::_InitTransitions", log_);
  ComPtr<ICharacterEquivalencyTable> table;
  // The suggest table is preferred to the default one, and the first that is found ends the
  // search.
  for (const char16_t* name : {u"suggest", u"default"}) {
    if (table) break;
    // Anything but S_OK counts as not found, even a success code such as S_FALSE, and whatever
    // pointer came with it is dropped.
    if (definition->GetCharacterEquivalencyTable(name, table.Out()) != S_OK) table.Reset();
  }
  if (!table) Check(LE::CharacterEquivalencyTable::BuildDefault(table.Out()));
  InitTransitionTable(table.Get());
}

void CIndexGenerator::InitTransitionTable(ICharacterEquivalencyTable* table) {
  const CallTrace trace("CIndexGenerator::_InitTransitionTable", log_);
  std::vector<char16_t> characters(characters_.size());
  // Each unit starts out standing for itself, so those that no group mentions stay unchanged. The
  // array is indexed by the code unit.
  std::iota(characters.begin(), characters.end(), char16_t{0});
  for (const Transition& each : ReadTransitions(table)) {
    if (each.type == ITransitionItem::kSimple) {
      if (!each.from.empty()) replacements_.emplace(each.from, each.to);
    } else if (each.type == ITransitionItem::kGroup) {
      // Groups often list the letters again in front of the one that they become.
      std::u16string_view to = each.to;
      // With from "àá" and to "àáa" the repeated letters are cut off and "a" is left; a plain "a"
      // is kept as it is. If to merely repeats from, nothing is left and the group is skipped.
      if (!each.from.empty() && to.starts_with(each.from)) to.remove_prefix(each.from.size());
      if (to.empty()) continue;
      // Just the first unit of the target counts, as one unit is mapped to one unit. A later group
      // overrides an earlier one for the same letter.
      for (const char16_t unit : each.from) characters[unit] = to[0];
    }
  }
  // Replaced at the end, so an error while reading the transitions leaves the old mapping in
  // place.
  characters_ = std::move(characters);
}

void CIndexGenerator::InitOrdinals(IXMLDOMNode* locator) {
  const CallTrace trace("CIndexGenerator::_InitOrdinalsPreprossedInfo", log_);
  ComPtr<IXMLDOMNode> ordinals;
  Check(locator->selectSingleNode(u"grammar/ordinals", ordinals.Out()));
  // A definition without ordinals is accepted; the status logged below is then false unless the
  // table had entries before.
  if (ordinals) {
    LE::ForEachChild(ordinals.Get(), u"suffices", [&](IXMLDOMNode* element) {
      const String number = LE::RequiredAttribute(element, u"ref");
      const String list = LE::RequiredAttribute(element, u"list");
      if (number.empty() || list.empty()) {
        LE::Refuse(element, u"has an empty ref or list", E_UNEXPECTED);
      }
      TextSet suffixes;
      // Both the comma and the space separate, so "st, nd" gives two suffixes and no empty one
      // between them.
      for (const String& suffix : SplitWords(list, u", ")) suffixes.insert(Normalized(suffix));
      tables_.ordinals.emplace(number, std::move(suffixes));
    });
  }
  if (log_) {
    log_->LogValue("Ordinals process status", !tables_.ordinals.empty(), Geocoding::kLogHigh);
  }
}

void CIndexGenerator::ReadSections(IXMLDOMNode* locator) {
  const Sections sections(locator);
  std::optional<CallTrace> trace;  // each ends the one before

  trace.emplace("CIndexGenerator::_SetStreetTypeMapping", log_);
  ForEachEntryValue(sections.Find(u"Street mapping"), [&](const String& name, const String& text) {
    if (text.empty()) return;
    // A text with a space in it goes to the phrases, one without to the single words: "County
    // Road" is a phrase, "Road" is not. Both tables lead from the text to the name of its entry.
    const bool is_phrase = text.find(u' ') != String::npos;
    (is_phrase ? tables_.street_type_phrases : tables_.street_types).emplace(text, name);
  });
  trace.emplace("CIndexGenerator::_SetStreetTypeSplitters", log_);
  ForEachWord(sections.Find(u"Street splitters"), [&](const String& text, IXMLDOMNode*) {
    // Stored back to front, "strasse" as "essarts", so a lookup must read its word from the end,
    // too.
    tables_.street_splitters.emplace(text.rbegin(), text.rend());
  });
  // Ends the trace of the splitters here, so that the lines logged in the loop below do not fall
  // inside it.
  trace.reset();
  constexpr struct {
    const char* reader;
    const char16_t* description;
    TextSet Tables::*words;
  } kWordSets[] = {
      {"_SetIgnorableWords", u"Ignorable words", &Tables::ignorable_words},
      {"_SetPOIWords", u"POI words", &Tables::poi_words},
      {"_SetValidStTypes", u"Valid street types", &Tables::valid_street_types},
  };
  // The three sections differ just in description and target set, which the member pointer
  // selects. Their words are stored as written, whereas unit words are normalized.
  for (const auto& [reader, description, words] : kWordSets) {
    LogLine(log_, Geocoding::kLogNormal, u"CIndexGenerator::%s  -->>", reader);
    const CallTrace extraction("CIndexGenerator::_ExtractSimpleSection", log_);
    ForEachWord(sections.Find(description),
                [&](String text, IXMLDOMNode*) { (tables_.*words).insert(std::move(text)); });
  }

  ForEachWord(sections.Find(u"Unit words"), [&](const String& text, IXMLDOMNode*) {
    tables_.unit_words.insert(Normalized(text));
  });
  // Trims after normalizing, so that spaces which normalizing leaves at the ends go as well.
  const auto normalized = [&](const String& text) { return String(Trim(Normalized(text))); };
  // The name attribute of an entry is the country's code. The three tables lead from normalized
  // name to code, from code to normalized name, and from normalized name back to the text as
  // written.
  ForEachEntryValue(sections.Find(u"Country names"), [&](const String& code, const String& text) {
    const String name = normalized(text);
    tables_.country_names.emplace(name, code);
    tables_.country_code_names.emplace(code, name);
    tables_.country_name_texts.emplace(name, text);
  });
  // Keyed by the text as written, so lookups here must not normalize first.
  ForEachEntryValue(
      sections.Find(u"Country names ISO2"),
      [&](const String& code, const String& text) { tables_.country_iso2.emplace(text, code); });
  trace.emplace("CIndexGenerator::_SetStatesInfo", log_);
  if (IXMLDOMNode* section = sections.Find(u"State names")) {
    ForEachNode(section, [&](IXMLDOMNode* entry) {
      StringArray names;
      ForEachNode(entry, [&](IXMLDOMNode* value) {
        if (String name = Normalized(TextOf(value)); !name.empty()) names.push_back(name);
      });
      // The names are copied into the common set before the next statement moves the list away. An
      // entry without usable names still gets its empty list there.
      tables_.state_names.insert(names.begin(), names.end());
      tables_.states.emplace(LE::RequiredAttribute(entry, u"name"), std::move(names));
    });
  }
  trace.emplace("CIndexGenerator::_SetStreetPrefixes", log_);
  ForEachEntryValue(sections.Find(u"Street prefixes"), [&](const String& name, const String& text) {
    const String prefix = normalized(text);
    if (!prefix.empty()) tables_.street_prefixes.emplace(prefix, name);
  });
  trace.emplace("CIndexGenerator::_SetCityAliases", log_);
  // Keyed by the name of the entry, with the normalized text as value; the street prefixes above
  // go the other way, from text to name.
  ForEachEntryValue(sections.Find(u"City aliases"), [&](const String& name, const String& text) {
    const String city = normalized(text);
    if (!city.empty()) tables_.city_aliases.emplace(name, city);
  });

  trace.emplace("CIndexGenerator::_SetCategories", log_);
  // Of the sections read here, this is the one whose search is logged, with the description of
  // each section up to the match.
  if (IXMLDOMNode* section = sections.Find(u"Categories", log_)) {
    ForEachNode(section, [&](IXMLDOMNode* entry) {
      String category;
      ForEachNode(entry, [&](IXMLDOMNode* value) {
        const String text = TextOf(value), name = normalized(text);
        tables_.category_texts.emplace(name, text);
        // The first name that is not empty stands for the whole entry and is mapped to itself,
        // too: Bakery, Baker gives Bakery to Bakery and Baker to Bakery. In category_aliases, by
        // contrast, a category has no entry for itself from its own group.
        if (category.empty()) category = name;
        if (!name.empty()) tables_.category_keys.emplace(name, category);
      });
    });
  } else if (log_) {
    log_->Log("Type Aliases not supported!!!", Geocoding::kLogHigh);
  }

  trace.emplace("CIndexGenerator::_SetPostalCodeFormats", log_);
  const CallTrace extraction("CIndexGenerator::_ExtractPostalFormatters", log_);
  ForEachWord(sections.Find(u"Postal code formats"), [&](String text, IXMLDOMNode* node) {
    tables_.postal_code_formats.emplace_back(std::move(text), LE::Attribute(node, u"convert_to"));
  });
  auto& formats = tables_.postal_code_formats;
  // Sorting brings equal pairs together, since unique removes only neighbours; the order of the
  // definition is lost. A format that occurs with two different convert_to values stays twice.
  std::sort(formats.begin(), formats.end());
  formats.erase(std::unique(formats.begin(), formats.end()), formats.end());
}

}  // namespace Vrel
