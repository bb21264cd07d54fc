/*
 * Splits the text of a definition into a part that open locators can share and a part of their
 * own, so that equal shared text is parsed once. The cut is made by plain text search before any
 * parsing, and marks left in the text let the parsed document prove that it hit the right places.
 * Whenever the layout is not as expected, the parts stay without an own document and the caller
 * loads the file as a whole.
 */
#include "engine/definition/definition_parts.h"

#include <algorithm>
#include <cstring>

#include "engine/definition/character_equivalency_table.h"
#include "engine/definition/definition_xml.h"
#include "module/com/module.h"
#include "module/core/objects_in_use.h"

namespace Vrel {

namespace LE {

namespace {

// These names steer both the cutting and the later check of the marks.
constexpr std::string_view kOwnElements[] = {"properties", "ref_data", "metadata"};

Lasting<ObjectsInUse<const SharedDefinition>> definitions;
const UnusedObjects unused_definitions([] { definitions->Clean(); });

// std::string::find stops at each "<", of which a definition has ten thousand.
size_t Find(const std::string& text, std::string_view word, size_t from = 0) {
  // Also catches npos from an earlier search, so that searches can be chained.
  if (from >= text.size()) return text.npos;
  const char* const begin = text.data() + from;
  const void* const at = memmem(begin, text.size() - from, word.data(), word.size());
  return at ? from + (static_cast<const char*>(at) - begin) : text.npos;
}

// Leaves marks in the place of the own elements, and gives a definition that has these alone. Empty when one is
// missing.
std::string CutOwnElements(std::string* text) {
  constexpr std::string_view kLocator = "<locator>";
  const size_t head = Find(*text, kLocator);
  if (head == text->npos) return {};
  // The head up to and including the locator tag goes into both documents; the closing tags added
  // at the end complete it here.
  std::string own = text->substr(0, head + kLocator.size());
  for (const std::string_view each : kOwnElements) {
    const std::string name(each), end = "</" + name + ">";
    const size_t first = Find(*text, "<" + name + ">"), last = Find(*text, end, first);
    // One test covers both tags: if the opening one is missing, the search for the end starts at
    // npos and finds nothing.
    if (last == text->npos) return {};
    const size_t length = last + end.size() - first;
    own.append(*text, first, length);
    text->replace(first, length, "<" + name + " own=\"\"/>");
  }
  return own + "</locator></locators>";
}

// Else the text had an element of this name elsewhere, perhaps in a comment, before its own one.
bool HasAllMarks(IXMLDOMNode* locator) {
  return std::ranges::all_of(kOwnElements, [&](std::string_view name) {
    const auto place = FindOnlyChild(locator, ToWide(name).c_str());
    return place && FindAttribute(place.Get(), u"own");
  });
}

std::shared_ptr<const SharedDefinition> ReadShared(const std::string& text, const char16_t* path) {
  auto shared = std::make_shared<SharedDefinition>(text);
  // The word rules out sharing wherever it stands, even within a name or a comment.
  if (Find(text, "include") != text.npos) return nullptr;
  // Looks at the shared text alone, as the own elements are already cut out.
  shared->has_input_components = Find(text, "input_component.") != text.npos;
  Check(ReadXmlDocument(text, path, shared->document.Out()));
  const ComPtr<IXMLDOMNode> locator = FindLocatorElement(shared->document.Get());
  if (!HasAllMarks(locator.Get())) return nullptr;
  shared->character_tables = ReadCharacterTables(locator.Get());
  return shared;
}

}  // namespace

std::vector<CharacterTable> ReadCharacterTables(IXMLDOMNode* locator) {
  std::vector<CharacterTable> tables;
  ForEachChild(locator, u"grammar", [&](IXMLDOMNode* grammar) {
    ForEachChild(grammar, u"spelling", [&](IXMLDOMNode* spelling) {
      ForEachChild(spelling, u"character_equivalency_table", [&](IXMLDOMNode* element) {
        const String name = RequiredAttribute(element, u"name");
        ComPtr<IXMLDOMNode> content;
        // The child is optional; without it the table reads its content from its own element.
        Check(FindChildElement(element, u"spelling_parameters", content.Out(), false));
        auto table = MakeObject<CharacterEquivalencyTable>();
        table->ReadXml(content ? content.Get() : element);
        tables.push_back({name, table});
      });
    });
  });
  return tables;
}

DefinitionParts ReadInParts(std::string text, const char16_t* path) {
  DefinitionParts parts;
  const std::string own = CutOwnElements(&text);
  if (own.empty() || own.find("include") != own.npos) return parts;
  // What is wrong with a definition is told when it is read as a whole.
  Try([&] {
    // The whole text is compared, marks included, so definitions that differ only in the cut
    // elements match.
    const auto fits = [&](const SharedDefinition& each) { return each.text == text; };
    parts.shared = definitions->Find(fits);
    if (!parts.shared) parts.shared = ReadShared(text, path);
    if (!parts.shared) return;
    parts.shared = definitions->Add(parts.shared, fits);
    // Filled last, so a caller who finds the own document can rely on the shared one too.
    Check(ReadXmlDocument(own, path, parts.own.Out()));
  });
  return parts;
}

}  // namespace LE

}  // namespace Vrel
