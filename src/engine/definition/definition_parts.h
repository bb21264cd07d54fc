// The definition of a locator in two documents. They differ between the locators of a style in their own settings and
// tables alone, so all that are open read one document for the rest.
//
//   DefinitionParts parts = ReadInParts(bytes, path);
//   if (parts.own) Check(definition->LoadFromParts(parts));      // else load the file as a whole
#ifndef ENGINE_DEFINITION_DEFINITION_PARTS_H_
#define ENGINE_DEFINITION_DEFINITION_PARTS_H_

#include <memory>
#include <string>
#include <vector>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace LE {

struct CharacterTable {
  String name;
  ComPtr<ICharacterEquivalencyTable> table;
};
std::vector<CharacterTable> ReadCharacterTables(IXMLDOMNode* locator);  // throws a StatusError

// Nobody changes it, and it is gone with the last definition that holds it.
struct SharedDefinition {
  std::string text;
  ComPtr<IXMLDOMDocument> document;
  std::vector<CharacterTable> character_tables;
  bool has_input_components = false;  // a name "input_component.…" stands somewhere
};

struct DefinitionParts {
  std::shared_ptr<const SharedDefinition> shared;
  // "properties", "ref_data" and "metadata", which the shared one has empty.
  ComPtr<IXMLDOMDocument> own;
};
// The parts are null for a definition that is written in another way than ours, and for one with includes: what
// these name may change without it. `path` becomes the address of the documents.
DefinitionParts ReadInParts(std::string text, const char16_t* path);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_DEFINITION_PARTS_H_
