// A grammar from a few lines of text, as a definition would hold it.
//
//   Grammar grammar = ReadGrammar(u"<def name='Road'><alt ref='Name'/></def>");
#ifndef TESTS_ENGINE_PARSER_TEST_GRAMMAR_H_
#define TESTS_ENGINE_PARSER_TEST_GRAMMAR_H_

#include <stdexcept>

#include "engine/parser/grammar.h"
#include "module/xml/xml.h"

namespace Vrel {

// The section and the multiline text go into one fixed skeleton of elements, and both of their
// elements are there even when the text is empty. Text that isn't well-formed XML throws with the
// whole assembled document in the message, so a typing error in a test shows up at once.
inline ComPtr<IXMLDOMDocument> ReadDocument(std::u16string_view section,
                                            std::u16string_view multiline = {}) {
  const String text = u"<locators><locator><grammar><section>" + String(section) +
                      u"</section><multiline_grammar>" + String(multiline) +
                      u"</multiline_grammar></grammar></locator></locators>";
  ComPtr<IXMLDOMDocument> document;
  if (Failed(LoadXmlDocumentFromText(text.c_str(), document.Out()))) {
    throw std::invalid_argument("no XML: " + ToUtf8(text));
  }
  return document;
}

// Both loads run before the dictionaries are filled, and both read the same document. The callback
// adds no words of its own.
inline Grammar ReadGrammar(std::u16string_view section, std::u16string_view multiline = {}) {
  const ComPtr<IXMLDOMDocument> document = ReadDocument(section, multiline);
  Grammar grammar;
  grammar.LoadDefinitions(document.Get());
  grammar.LoadMultilineDefinitions(document.Get());
  grammar.FillDictionaries([](const Symbol&, TerminalDict*) { return true; });
  return grammar;
}

}  // namespace Vrel

#endif  // TESTS_ENGINE_PARSER_TEST_GRAMMAR_H_
