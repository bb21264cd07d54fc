/*
 * Reads one XML Schema from a file and checks documents against it. add() parses the file into a
 * tree, turns away schemas that point to other files and compiles the rest. Check() then validates
 * a document with the compiled schema and reports the first fault, so add() has to succeed before
 * it. The tree is kept beside the schema, which goes on using it.
 */
#include "platform/xml/xml_schema.h"

#include <mutex>

#include "platform/com/class_table.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// Whether the schema would have libxml2 open other files, be they on the net.
bool NamesOtherFiles(xmlDoc* schema) {
  const xmlNode* top = xmlDocGetRootElement(schema);
  // Includes, imports and redefinitions stand directly below the top element, so its children are
  // enough. An import without a location opens no file and passes.
  for (xmlNode* node = top ? top->children : nullptr; node; node = node->next) {
    if (node->type == XML_ELEMENT_NODE && xmlHasProp(node, XmlChars("schemaLocation"))) return true;
  }
  return false;
}

std::shared_ptr<xmlSchema> ReadSchema(xmlDoc* source) {
  static std::mutex types;  // libxml2 makes its table of types at the first schema, unguarded
  std::lock_guard guard(types);
  const std::unique_ptr<xmlSchemaParserCtxt, decltype(&xmlSchemaFreeParserCtxt)> parser(
      Made(xmlSchemaNewDocParserCtxt(source)), xmlSchemaFreeParserCtxt);
  // Takes the messages and drops them, so libxml2 does not print them; a bad schema shows as null
  // below.
  xmlSchemaSetParserStructuredErrors(
      parser.get(), [](auto...) {}, nullptr);
  xmlSchema* schema = xmlSchemaParse(parser.get());
  if (!schema) throw StatusError{E_FAIL};
  return {schema, xmlSchemaFree};
}

}  // namespace

HRESULT CXmlSchemaCache::add(const char16_t* name_space, const char16_t* path) {
  if (!ViewOf(name_space).empty()) return E_INVALIDARG;
  return Guard([&] {
    std::string bytes;
    if (!ReadWholeFile(ViewOf(path), &bytes, kLargestDocument))
      return HResultFromSystemError(LastError());
    std::shared_ptr<XmlTree> source = XmlTree::Parse(bytes, /*keep_blanks=*/false);
    if (!source || NamesOtherFiles(source->Document())) return E_FAIL;
    // The order matters: ReadSchema may throw and then leaves both members as they were, and the
    // old schema is released while its source still lives.
    schema_ = ReadSchema(source->Document());
    source_ = std::move(source);
    return S_OK;
  });
}

XmlFault CXmlSchemaCache::Check(xmlDoc* document) const {
  if (!schema_) throw StatusError{E_FAIL};
  const std::unique_ptr<xmlSchemaValidCtxt, decltype(&xmlSchemaFreeValidCtxt)> checker(
      Made(xmlSchemaNewValidCtxt(schema_.get())), xmlSchemaFreeValidCtxt);
  XmlFault fault;
  const auto keep_first = [](void* fault, auto* error) {
    auto* first = static_cast<XmlFault*>(fault);
    // libxml2 calls this for each error, and later ones often follow from the first. Code 0 means
    // none was kept yet.
    if (first->code != 0) return;
    first->code = error->code;
    first->line = error->line;
    first->reason = Trim(ToWide(ViewOf(reinterpret_cast<const xmlChar*>(error->message))));
  };
  xmlSchemaSetValidStructuredErrors(checker.get(), keep_first, &fault);
  const int result = xmlSchemaValidateDoc(checker.get(), document);
  // A negative result says that the checking itself failed, which tells nothing about the
  // document.
  if (result < 0) throw StatusError{E_FAIL};
  if (result == 0) return {};
  // Without a reported error the positive result stands in, so the caller does not take code 0 for
  // a valid document.
  if (fault.code == 0) fault.code = result;
  return fault;
}

static const ClassRows class_rows = {{kXmlSchemaCacheClass, CreateComponent<CXmlSchemaCache>}};

}  // namespace Vrel
