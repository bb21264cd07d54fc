#include "platform/xml/xml_tree.h"

#include <libxml/SAX2.h>
#include <libxml/parser.h>

#include <algorithm>
#include <climits>

namespace Vrel {

namespace {

// ---- Parsing -----------------------------------------------------------------------------------

using Parser = std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)>;

// The first fault counts: others follow from it.
void Note(void* parser, int code, int line, std::string_view reason) {
  auto* fault = static_cast<XmlFault*>(static_cast<xmlParserCtxt*>(parser)->_private);
  if (fault && fault->code == 0) *fault = {code, line, String(TrimRight(ToWide(reason)))};
}

void Refuse(void* parser, std::string_view reason = "entities are not read") {
  auto* context = static_cast<xmlParserCtxt*>(parser);
  Note(parser, XML_ERR_USER_STOP, context->input ? context->input->line : 0, reason);
  xmlStopParser(context);
  context->wellFormed = 0;
}

// Nothing is printed and the host's own settings do not count. Entities are refused at the first
// declaration or unknown reference, so none is ever expanded or opened.
void SetHandlers(xmlParserCtxt* parser) {
  xmlSAXHandler* sax = parser->sax;
  sax->serror = [](void* context, auto* error) {
    if (error->level >= XML_ERR_ERROR) {
      Note(context, error->code, error->line, error->message ? error->message : "");
    }
  };
  sax->ignorableWhitespace = sax->characters;
  parser->keepBlanks = 1;

  sax->entityDecl = [](void* context, auto...) { Refuse(context); };
  sax->unparsedEntityDecl = [](void* context, auto...) { Refuse(context); };
  sax->reference = [](void* context, auto...) { Refuse(context); };
  // An element takes time by the square of their number.
  sax->startElementNs = [](void* context, const xmlChar* name, const xmlChar* prefix,
                           const xmlChar* uri, int namespace_count, const xmlChar** namespaces,
                           int count, int defaulted, const xmlChar** attributes) {
    constexpr int kMost = 1000;
    if (count > kMost) return Refuse(context, "an element has more than 1000 attributes");
    xmlSAX2StartElementNs(context, name, prefix, uri, namespace_count, namespaces, count, defaulted,
                          attributes);
  };
  sax->elementDecl = nullptr;
  sax->attributeDecl = nullptr;
  sax->notationDecl = nullptr;
  // Called when the type declaration ends: attributes that it gives to elements are dropped too.
  sax->externalSubset = [](void* context, auto...) {
    auto* parser = static_cast<xmlParserCtxt*>(context);
    xmlHashFree(parser->attsDefault, xmlHashDefaultDeallocator);
    parser->attsDefault = nullptr;
  };
}

bool IsBlank(const xmlNode* text) {
  return ViewOf(text->content).find_first_not_of(" \t\r\n") == std::string_view::npos;
}

// What xml:space says at the element, else what holds around it.
bool KeepsBlanks(const xmlNode* element, bool around) {
  for (const xmlAttr* each = element->properties; each; each = each->next) {
    if (each->ns && ViewOf(each->ns->prefix) == "xml" && ViewOf(each->name) == "space") {
      return each->children && ViewOf(each->children->content) == "preserve";
    }
  }
  return around;
}

// Calls for each text that is only layout; the call may unlink it. The parser lets no more than 256
// levels through.
template <class Call>
void ForEachBlank(xmlNode* parent, bool keep, const Call& call) {
  for (xmlNode *node = parent->children, *next; node; node = next) {
    next = node->next;
    if (node->type == XML_ELEMENT_NODE) {
      ForEachBlank(node, KeepsBlanks(node, keep), call);
    } else if (!keep && node->type == XML_TEXT_NODE && IsBlank(node)) {
      call(node);
    }
  }
}

// Also frees the document when there is no memory for the tree.
std::shared_ptr<XmlTree> TakeOver(xmlDoc* document) {
  std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> owner(document, xmlFreeDoc);
  auto tree = std::make_shared<XmlTree>(document);
  owner.release();
  return tree;
}

std::shared_ptr<XmlTree> ParseBytes(std::string_view bytes, int options, bool keep_blanks,
                                    XmlFault* fault) {
  if (bytes.empty() || bytes.size() > INT_MAX) {
    if (fault)
      *fault = {XML_ERR_DOCUMENT_EMPTY, 0, bytes.empty() ? u"it is empty" : u"it is too long"};
    return nullptr;
  }
  xmlInitParser();
  Parser parser(Made(xmlNewParserCtxt()), xmlFreeParserCtxt);
  SetHandlers(parser.get());
  parser->_private = fault;
  xmlDoc* document =
      xmlCtxtReadMemory(parser.get(), bytes.data(), static_cast<int>(bytes.size()), nullptr,
                        nullptr, options | XML_PARSE_NONET | XML_PARSE_BIG_LINES);
  const std::shared_ptr<XmlTree> tree = document ? TakeOver(document) : nullptr;
  // The parser leaves out what it has no memory for.
  if (parser->errNo == XML_ERR_NO_MEMORY) throw std::bad_alloc();
  if (!tree) return nullptr;
  if (xmlDtd* types = document->intSubset) {
    xmlUnlinkNode(reinterpret_cast<xmlNode*>(types));
    xmlFreeDtd(types);
  }
  if (!keep_blanks) {
    ForEachBlank(tree->Top(), false, [](xmlNode* blank) {
      xmlUnlinkNode(blank);
      xmlFreeNode(blank);
    });
  }
  return tree;
}

// ---- Editing -----------------------------------------------------------------------------------

// Calls for the node and all elements below it, in document order.
template <class Call>
void ForEachElement(xmlNode* top, Call&& call) {
  if (top->type != XML_ELEMENT_NODE) return;
  for (xmlNode* node = top; node; node = NextNode(node, top)) {
    if (node->type == XML_ELEMENT_NODE) call(node);
  }
}

// Lets a prefix mean at the element what it meant where the element stood before.
void KeepNamespace(xmlNode* top, xmlNode* element, xmlNs** used) {
  if (!*used) return;
  const xmlChar* prefix = (*used)->prefix;
  const xmlNs* known = xmlSearchNs(element->doc, element, prefix);
  if (known && xmlStrEqual(known->href, (*used)->href)) return;
  xmlNode* place = known ? element : top;
  // A declaration that was set as an attribute stands.
  const std::string name = prefix ? "xmlns:" + std::string(ViewOf(prefix)) : "xmlns";
  for (const xmlAttr* each = place->properties; each; each = each->next) {
    if (!each->ns && ViewOf(each->name) == name) return;
  }
  if (xmlNs* declared = xmlNewNs(place, (*used)->href, prefix)) *used = declared;
}

}  // namespace

// ---- A tree ------------------------------------------------------------------------------------

XmlTree::XmlTree() : XmlTree((xmlInitParser(), Made(xmlNewDoc(XmlChars("1.0"))))) {}

XmlTree::XmlTree(xmlDoc* document) : document_(document) {
  // The encoding of what is written, not of what was read. Without one, attributes would be written
  // in ASCII.
  if (document->encoding) xmlFree(const_cast<xmlChar*>(document->encoding));
  document->encoding = xmlStrdup(XmlChars("utf-8"));
}

XmlTree::~XmlTree() {
  for (xmlNode* node : loose_) xmlFreeNode(node);
  xmlFreeDoc(document_);
}

std::shared_ptr<XmlTree> XmlTree::Parse(std::string_view bytes, bool keep_blanks, XmlFault* fault) {
  // Each begins or ends a node, which takes 30 times as much memory as "<a/>".
  constexpr ptrdiff_t kMostMarks = 2'000'000;
  const auto is_mark = [](char byte) { return byte == '<' || byte == '='; };
  if (std::ranges::count_if(bytes, is_mark) > kMostMarks) {
    if (fault) *fault = {XML_ERR_USER_STOP, 0, u"it has too many elements"};
    return nullptr;
  }
  const auto byte = [&](size_t i) { return i < bytes.size() ? static_cast<uint8_t>(bytes[i]) : 0; };
  // A character of 8 bits is never zero in XML, one of the first two of 16 bits always ASCII.
  const bool wide =
      bytes.size() >= 2 && (byte(0) == 0 || byte(1) == 0 || bytes.starts_with("\xFF\xFE") ||
                            bytes.starts_with("\xFE\xFF"));
  if (!wide) {
    if (bytes.starts_with("\xEF\xBB\xBF")) return ParseUtf8(bytes, keep_blanks, fault);
    return ParseBytes(bytes, 0, keep_blanks, fault);
  }
  const int low = byte(0) == 0 || byte(0) == 0xFE ? 1 : 0;
  String text(bytes.size() / 2, 0);
  for (size_t i = 0; i < text.size(); ++i) {
    text[i] = static_cast<char16_t>(byte(2 * i + low) | byte(2 * i + 1 - low) << 8);
  }
  return ParseUtf8(ToUtf8(text), keep_blanks, fault);
}

std::shared_ptr<XmlTree> XmlTree::ParseUtf8(std::string_view text, bool keep_blanks,
                                            XmlFault* fault) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return ParseBytes(text, XML_PARSE_IGNORE_ENC, keep_blanks, fault);
}

std::shared_ptr<XmlTree> XmlTree::Copy(xmlNode* node, xmlNode** copy) const {
  std::shared_ptr<XmlTree> tree;
  if (node == Top()) {
    tree = TakeOver(Made(xmlCopyDoc(document_, 1)));
    *copy = tree->Top();
  } else {
    tree = std::make_shared<XmlTree>();
    *copy = tree->AddLoose(Made(xmlDocCopyNode(node, tree->document_, 1)));
  }
  tree->url = url;
  tree->by = by;
  return tree;
}

xmlNode* XmlTree::AddLoose(xmlNode* node) {
  try {
    loose_.insert(node);
  } catch (...) {
    xmlFreeNode(node);
    throw;
  }
  return node;
}

void XmlTree::Detach(xmlNode* node) {
  if (!node->parent) return;
  loose_.insert(node);
  xmlUnlinkNode(node);
}

void XmlTree::DropBlanks() {
  ForEachBlank(Top(), false, [this](xmlNode* blank) { Detach(blank); });
}

void XmlTree::Insert(xmlNode* parent, xmlNode* node, xmlNode* before) {
  if (node->parent) xmlUnlinkNode(node);
  loose_.erase(node);
  // By hand: the functions of libxml2 merge neighbouring texts and free the new one.
  xmlNode* previous = before ? before->prev : parent->last;
  node->parent = parent;
  node->prev = previous;
  node->next = before;
  (previous ? previous->next : parent->children) = node;
  (before ? before->prev : parent->last) = node;

  ForEachElement(node, [&](xmlNode* element) {
    KeepNamespace(node, element, &element->ns);
    for (xmlAttr* each = element->properties; each; each = each->next) {
      KeepNamespace(node, element, &each->ns);
    }
  });
}

// ---- Texts -------------------------------------------------------------------------------------

namespace {

// libxml2 prints errors in names through a function that is set per thread. While this object lives
// they are dropped; then the host's function is back.
class Quiet {
 public:
  Quiet() { xmlSetGenericErrorFunc(nullptr, Drop); }
  ~Quiet() { xmlSetGenericErrorFunc(context_, print_); }
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;

 private:
  static void Drop(void*, const char*, ...) {}

  void* const context_ = xmlGenericErrorContext;
  const xmlGenericErrorFunc print_ = xmlGenericError;
};

}  // namespace

bool IsXmlName(const std::string& text) {
  const Quiet quiet;
  return xmlValidateName(XmlChars(text), 0) == 0;
}

std::string ToXmlText(std::u16string_view text) {
  const auto is_forbidden = [](char16_t unit) {
    return (unit < 0x20 && unit != u'\t' && unit != u'\n' && unit != u'\r') || unit >= 0xFFFE;
  };
  if (std::none_of(text.begin(), text.end(), is_forbidden)) return ToUtf8(text);
  String allowed(text);
  std::replace_if(allowed.begin(), allowed.end(), is_forbidden, u'\xFFFD');
  return ToUtf8(allowed);
}

void AppendMarkup(xmlNode* node, std::string* out) {
  const auto append = [](void* out, const char* bytes, int count) {
    try {
      static_cast<std::string*>(out)->append(bytes, count);
      return count;
    } catch (const std::exception&) {
      return -1;
    }
  };
  xmlOutputBuffer* output = Made(xmlOutputBufferCreateIO(append, nullptr, out, nullptr));
  xmlNodeDumpOutput(output, node->doc, node, 0, 0, "utf-8");
  if (xmlOutputBufferClose(output) < 0) throw std::bad_alloc();
}

}  // namespace Vrel
