/*
 * Loads, builds, edits and saves XML documents through the IXMLDOM interfaces, and replaces
 * include elements by copies of nodes from other files. Helpers throw through Check, and the
 * public functions turn that into an HRESULT with Guard or GuardOut. For includes, Resolve goes
 * through a document, Replace picks and copies nodes for one element, and Read loads the file and
 * calls Resolve on it before its nodes are copied. One IncludeResolver serves the whole recursion,
 * so its counters bound the load as a whole and not a single file.
 */
#include "module/xml/xml.h"

#include <algorithm>
#include <filesystem>

#include "module/workspaces/settings.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace {

// The document of a node, which may be the document itself.
ComPtr<IXMLDOMDocument> DocumentOf(IXMLDOMNode* node) {
  // A document has no owner document, so anything but S_OK leads to asking the node itself for the
  // document interface. A null node gives an empty pointer, which the callers answer with
  // E_POINTER.
  ComPtr<IXMLDOMDocument> document;
  if (node && node->ownerDocument(document.Out()) != S_OK) {
    document = QueryFor<IXMLDOMDocument>(node);
  }
  return document;
}

BString NameOf(IXMLDOMNode* node) {
  BString name;
  Check(node->nodeName(name.Out()));
  return name;
}

int32_t TypeOf(const ComPtr<IXMLDOMNode>& node) {
  int32_t type = 0;
  Check(node->nodeType(&type));
  return type;
}

// The length of "scheme://" at the beginning of a text that names something behind it, else 0.
size_t SchemeLength(std::u16string_view text) {
  constexpr size_t kLongest = 99;
  const size_t colon = text.find(u':');
  if (colon == 0 || colon > kLongest || text.substr(colon, 3) != u"://") return 0;
  return Trim(text.substr(colon + 3)).empty() ? 0 : colon + 3;
}

// A colon in second place counts as a drive when something follows: "C:a.xml" is absolute, a bare
// "C:" is not.
bool IsAbsolute(std::u16string_view uri) {
  if (SchemeLength(uri) > 0 || uri.starts_with(u'/') || uri.starts_with(u'\\')) return true;
  return uri.find(u':') == 1 && !Trim(uri.substr(2)).empty();
}

// Replaces the include elements of a document by what they select in other files. Failures are
// exceptions (Guard).
class IncludeResolver {
 public:
  // A document whose includes are being resolved; `outer` is the one that includes it.
  struct Level {
    // Points to a local variable of an outer Resolve call, which is still running while this level
    // exists. Read follows the chain to find a file that includes itself.
    const Level* outer;
    String path;  // empty for a text
    // 0 for the document that was asked for. Replace refuses at kMostLevels, so includes work from
    // depths 0 to 31.
    int depth;
    uint64_t nodes;  // of all levels up to this one, which are in memory together
  };

  // Takes the includes of the whole document, even when `node` lies deep inside it. `strict` is
  // the default for elements without that attribute, and Read hands it on to the includes of the
  // included file.
  void Resolve(IXMLDOMNode* node, bool strict, const Level* outer = nullptr) {
    const ComPtr<IXMLDOMDocument> document = DocumentOf(node);
    if (!document) throw StatusError{E_POINTER};
    BString path;
    Check(document->url(path.Out()));
    // With 400 nodes in the outer levels and 50 in this document, `nodes` is 450.
    const Level level{outer, path.Str(), outer ? outer->depth + 1 : 0,
                      (outer ? outer->nodes : 0) + CountXmlNodes(document.Get())};

    ComPtr<IXMLDOMNodeList> includes;
    // The index below goes up although Replace takes elements out of the document, so the loop
    // counts on the list keeping its entries.
    Check(document->selectNodes(u"//include", includes.Out()));
    ComPtr<IXMLDOMNode> include;
    Source source;
    for (int32_t i = 0; IsThere(includes->item(i, include.Out())); ++i) {
      BString uri;
      if (include->getAttribute(u"uri", uri.Out()) != S_OK) {
        // Thrown outside the Guard below, so strict="false" on the same element does not excuse
        // it.
        throw StatusError{FailWith(E_FAIL, u"%s: an include has no attribute uri.", path.Str())};
      }
      bool is_strict = strict;
      // The result may be ignored: a missing or unreadable value leaves the inherited `strict` in
      // place.
      GetXmlAttributeBool(include.Get(), u"strict", &is_strict);
      const HRESULT hr = Guard([&] { Replace(include.Get(), uri, is_strict, level, &source); });
      // Running out of a bound or of memory goes on to the caller even when the include is not
      // strict. As is_exhausted_ stays set, the outer levels pass the failure on in the same way.
      if (is_strict || is_exhausted_ || hr == E_OUTOFMEMORY) Check(hr);
      // The include stays where it is, and the text of its failure must not be taken for that of a
      // later one.
      if (Failed(hr)) SetErrorInfo(nullptr);
    }
  }

 private:
  // The file of the last include, since most follow others of the same file. It counts each time.
  struct Source {
    String path;
    // Part of the key: the same file read with another default may have ended with other includes
    // left in place.
    bool strict = false;
    uint64_t bytes = 0;  // with its own includes
    ComPtr<IXMLDOMDocument> document;
  };

  // Ends the work on one include. Whether the load fails with it is decided in Resolve, so a
  // caller that has hit a bound sets is_exhausted_ first.
  [[noreturn]] static void RefuseFile(const Level& level, std::u16string_view uri,
                                      const char16_t* why) {
    const String by = level.path.empty() ? String() : level.path + u": ";
    throw StatusError{
        FailWith(E_FAIL, u"%scannot include %s: %s", Sentence(by), uri, Sentence(why))};
  }

  static constexpr int kMostLevels = 32;
  // A file can include itself under other names, and several times on each level.
  static constexpr int kMostFiles = 5000;
  // What all includes of one document bring in. A few short files can name each other's elements so
  // often that no memory holds them, and a file below /proc need not end: beyond these bounds the
  // load fails, strict or not.
  static constexpr uint64_t kMostBytes = 64 << 20;
  // Compared with two sums: the nodes of the documents open at the same time, and the nodes copied
  // so far.
  static constexpr uint64_t kMostNodes = 1'000'000;
  // How many steps all selections may take: so many, and more for what is read.
  static constexpr uint64_t kSteps = 10'000'000, kStepsForNode = 20;

  // What can be refused is tested before the first copy is inserted, so a refused include leaves
  // the tree as it was. The steps are: bounds, path, file, selection, count, copies, removal.
  void Replace(IXMLDOMNode* include, std::u16string_view uri, bool strict, const Level& level,
               Source* source) {
    // Counts uses and not different files: the 5,000th include passes, the next one is refused.
    if (level.depth >= kMostLevels || ++file_count_ > kMostFiles) {
      RefuseFile(level, uri, u"there are too many includes");
    }
    // level.nodes was taken when Resolve began. What was inserted since then is covered by
    // node_count_.
    is_exhausted_ = level.nodes > kMostNodes;
    if (is_exhausted_) RefuseFile(level, uri, u"too many elements stand around it");
    // The absolute text is what the kept source, the folder tests and the search for cycles
    // compare, so it has to be made before them.
    FileSystemPath path(ResolveRelativeUri(level.path, uri));
    path.MakeAbsolute();
    // The old entry is emptied before Read, so that a failing Read leaves no document behind under
    // a path that does not belong to it.
    if (!source->document || source->path != path.Text() || source->strict != strict) {
      *source = {};
      // Read also counts the files included further down. If 1,000 bytes were counted before, and
      // a file of 300 includes one of 200, the entry gets 1,500 - 1,000 = 500.
      const uint64_t before = byte_count_;
      const ComPtr<IXMLDOMDocument> document = Read(include, path, uri, strict, level);
      *source = {path.Text(), strict, byte_count_ - before, document};
    } else {
      // Compared with what is left, which is 67,108,864 less the bytes so far. After 60,000,000
      // bytes, 7,108,864 are left, and using a source of 8,000,000 again is refused.
      is_exhausted_ = source->bytes > kMostBytes - byte_count_;
      if (is_exhausted_) RefuseFile(level, uri, u"it is too large");
      byte_count_ += source->bytes;
    }
    const ComPtr<IXMLDOMDocument>& file = source->document;

    BString xpath;
    const HRESULT has_xpath = include->getAttribute(u"xpath", xpath.Out());
    Check(has_xpath);
    ComPtr<IXMLDOMNodeList> nodes;
    // The allowance grows before the selection draws on it: a file of 1,000 nodes adds 20,000
    // steps, also when it is used again.
    steps_ += kStepsForNode * CountXmlNodes(file.Get());
    const HRESULT selected =
        SelectXmlNodes(file.Get(), has_xpath == S_OK ? xpath.c_str() : u"/*", &steps_, nodes.Out());
    // Tested ahead of the result, so that running out of steps fails the load even for an include
    // that is not strict. An xpath that cannot be read is left to the strictness of the element.
    is_exhausted_ = steps_ == 0;
    if (is_exhausted_) RefuseFile(level, uri, u"its xpath takes too long");
    if (selected == E_FAIL) RefuseFile(level, uri, u"its xpath cannot be read");
    Check(selected);
    ComPtr<IXMLDOMNode> parent, node, copy;
    if (include->parentNode(parent.Out()) != S_OK) throw StatusError{E_FAIL};
    // A pass of its own, for a bound met while copying would leave half of the selection in the
    // document.
    for (int32_t i = 0; IsThere(nodes->item(i, node.Out())); ++i) {
      node_count_ += CountXmlNodes(node.Get());
      is_exhausted_ = node_count_ > kMostNodes;
      if (is_exhausted_) RefuseFile(level, uri, u"it has too many elements");
    }
    for (int32_t i = 0; IsThere(nodes->item(i, node.Out())); ++i) {
      // Copies, because the file may be kept as the source of the next include and must stay
      // whole.
      Check(node->cloneNode(copy.Out()));
      // Inserting in front of the include keeps the order of the selection: a, b, c end up as a,
      // b, c. The include is the mark for this and therefore goes last.
      Check(parent->insertBefore(copy.Get(), include));
    }
    Check(parent->removeChild(include));
  }

  // A file with its own includes resolved.
  ComPtr<IXMLDOMDocument> Read(IXMLDOMNode* include, const FileSystemPath& path,
                               std::u16string_view uri, bool strict, const Level& level) {
    // Only by its text at first: looking at a path elsewhere may ask another machine.
    const auto begins_as = [&](const String& place) {
      FileSystemPath folder(place);
      folder.MakeAbsolute();
      return path.Text().starts_with(folder.GetPath(true));
    };
    const auto lies_in = [&](const String& place) { return LiesBelow(path.Text(), place); };
    const StringArray shared = FoldersSharedByStyles();
    // The comparison of texts stands first here and in the condition below, so LiesBelow is not
    // asked about a path that has already failed it.
    const bool is_near = begins_as(level.path) || std::ranges::any_of(shared, begins_as),
               is_installed = is_near && std::ranges::any_of(shared, lies_in);
    // Two ways lead past this: below a shared folder, or below the folder of the including file.
    // From /a/x.xml, /a/styles/b.xml passes by the second.
    if (!is_installed && (!is_near || !lies_in(level.path))) {
      RefuseFile(level, uri,
                 u"there is no such file beside this one or below it, where links lead, nor in the "
                 u"folder \"shared\" of the installed styles");
    }
    // Begins with the including file and goes outwards: when a includes b and b includes a, the
    // second a is found one step out. Paths are compared as texts, so another name for the same
    // file is stopped by the bound on levels instead.
    for (const Level* at = &level; at; at = at->outer) {
      if (at->path == path.Text()) RefuseFile(level, uri, u"it includes itself");
    }
    // The styles may lie in a closed folder. What is closed itself somebody else may have moved there.
    const std::string native = NativePath(path.Text());
    std::error_code error;
    // Holds for installed files alone, by the read permission for others: mode 0644 has that bit,
    // 0640 does not.
    const bool is_open_to_all =
        is_installed && (std::filesystem::status(native, error).permissions() &
                         std::filesystem::perms::others_read) != std::filesystem::perms::none;
    AsPrivateAs::Add(native);
    ComPtr<IXMLDOMDocument> file;
    std::string bytes;
    NamedBy author;
    const OnBehalfOf naming(is_open_to_all ? NamedBy() : NamerOf(include));
    // The limit is what remains of the bytes for the whole load. LastError has to be read before
    // another call can change it; a missing file does not set is_exhausted_ and is left to the
    // strictness of the include.
    if (!ReadWholeFile(path.Text(), &bytes, kMostBytes - byte_count_, &author)) {
      is_exhausted_ = LastError() == kErrorTooLarge;
      RefuseFile(level, uri,
                 is_exhausted_ ? u"it is too large"
                               : u"it cannot be read, or not by the owner of this file");
    }
    // Counted before the nested includes are read, so that they get what this file has left over.
    byte_count_ += bytes.size();
    // Stands after the read, which fills `author`, and before the parsing and the nested includes,
    // which happen within its scope.
    const OnBehalfOf part(author);
    Check(ReadXmlDocument(bytes, path.c_str(), file.Out()));
    bytes = {};
    // Passing the address of this level links the chain that the search for cycles follows.
    Resolve(file.Get(), strict, &level);
    // Asked after Resolve, which may itself set namers inside this file. An installed file open to
    // all leaves the include's namer alone.
    if (!is_open_to_all) SetNamer(include, NamerOf(file.Get()));
    return file;
  }

  // These totals run on across the levels, and a failed include gives nothing back.
  int file_count_ = 0;
  uint64_t byte_count_ = 0;
  uint64_t node_count_ = 0;
  uint64_t steps_ = kSteps;  // that are left
  bool is_exhausted_ = false;
};

}  // namespace

// ---- Documents ---------------------------------------------------------------------------------

HRESULT LoadXmlDocument(const char16_t* path, bool resolve_includes, IXMLDOMDocument** out) {
  return GuardOut(out, [&] {
    const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
    VARIANT_BOOL loaded = VARIANT_FALSE;
    Check(document->load(path, &loaded));
    // The call can succeed for a file that is no XML; `loaded` tells the difference.
    if (!loaded) return E_FAIL;
    document.CopyTo(out);
    // Changes the document in place, so `out`, which already holds the same object, shows the
    // result.
    return resolve_includes ? ResolveXmlIncludes(document.Get()) : S_OK;
  });
}

HRESULT LoadXmlDocumentFromText(const char16_t* text, IXMLDOMDocument** out) {
  return GuardOut(out, [&] {
    const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
    VARIANT_BOOL loaded = VARIANT_FALSE;
    Check(document->loadXML(text, &loaded));
    return loaded ? document.CopyTo(out) : E_FAIL;
  });
}

HRESULT ResolveXmlIncludes(IXMLDOMNode* node) {
  // A new resolver for each call starts the totals at zero.
  return Guard([&] { IncludeResolver().Resolve(node, /*strict=*/true); });
}

String ResolveRelativeUri(std::u16string_view base, std::u16string_view reference) {
  if (base.empty() || IsAbsolute(reference)) return String(reference);
  // The slashes of "scheme://" end no folder, and a base without a separator has an empty folder.
  const size_t scheme = SchemeLength(base);
  const size_t separator = base.find_last_of(u"/\\");
  // "/a/b.xml" with "c.xml": the last separator is at 2, the folder is the first 3 characters, the
  // result "/a/c.xml". Nothing is folded, so "../c.xml" gives "/a/../c.xml".
  const size_t folder = separator == String::npos ? 0 : std::max(separator + 1, scheme);
  return String(base.substr(0, folder)).append(reference);
}

HRESULT CreateXmlDocumentWithDeclaration(const char16_t* root_name, IXMLDOMDocument** out,
                                         IXMLDOMNode** root) {
  // Cleared first, so that a failure on the way leaves null. On success the caller owns a
  // reference to the root besides the one to the document.
  if (root) *root = nullptr;
  return GuardOut(out, [&] {
    const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
    ComPtr<IXMLDOMNode> element;
    Check(CreateXmlElement(document.Get(), root_name, element.Out()));
    if (root) *root = element.Detach();
    return document.CopyTo(out);
  });
}

HRESULT SaveXmlDocument(IXMLDOMNode* node, const char16_t* path) {
  const ComPtr<IXMLDOMDocument> document = DocumentOf(node);
  return document ? document->save(path) : E_POINTER;
}

HRESULT CreateXmlElement(IXMLDOMNode* parent, const char16_t* name, IXMLDOMNode** out,
                         IXMLDOMNode* before) {
  return GuardOut(out, [&] {
    const ComPtr<IXMLDOMDocument> document = DocumentOf(parent);
    if (!document) return E_POINTER;
    ComPtr<IXMLDOMNode> element;
    Check(document->createElement(name, element.Out()));
    // The element belongs to the document from its creation but has no place in it until now. A
    // null `before` appends.
    Check(parent->insertBefore(element.Get(), before));
    return element.CopyTo(out);
  });
}

HRESULT CreateXmlElement(IXMLDOMNode* parent, const char16_t* name, IXMLDOMNode** out,
                         const char16_t* text) {
  if (out) *out = nullptr;
  ComPtr<IXMLDOMNode> element;
  // Three arguments choose the overload above, the one whose last parameter has a default. From
  // here on the element is in the tree: if setting the text fails, it stays there and `out` is
  // null.
  if (HRESULT hr = CreateXmlElement(parent, name, element.Out()); Failed(hr)) return hr;
  if (HRESULT hr = element->putText(text); Failed(hr)) return hr;
  if (out) *out = element.Detach();
  return S_OK;
}

namespace {

// Appends what `create`, a member of the document, makes from the text.
template <class Create>
HRESULT AppendXmlNode(IXMLDOMNode* parent, Create create, const char16_t* text) {
  const ComPtr<IXMLDOMDocument> document = DocumentOf(parent);
  if (!document) return E_POINTER;
  ComPtr<IXMLDOMNode> node;
  // The pointer to a member lets one body serve texts and comments, whose create functions have
  // the same form.
  const HRESULT hr = (document.Get()->*create)(text, node.Out());
  return Failed(hr) ? hr : parent->insertBefore(node.Get(), nullptr);
}

}  // namespace

HRESULT AppendXmlText(IXMLDOMNode* parent, const char16_t* text) {
  return AppendXmlNode(parent, &IXMLDOMDocument::createTextNode, text);
}
HRESULT AppendXmlComment(IXMLDOMNode* parent, const char16_t* text) {
  return AppendXmlNode(parent, &IXMLDOMDocument::createComment, text);
}

// ---- Attributes --------------------------------------------------------------------------------

HRESULT GetXmlAttribute(IXMLDOMNode* node, const char16_t* name, VARIANT* out, uint16_t kind) {
  if (!out) return E_POINTER;
  // Releases what the variant holds, so `out` must be initialised before the call.
  VariantClear(out);
  if (!node) return E_NOINTERFACE;
  BString text;
  const HRESULT found = node->getAttribute(name, text.Out());
  if (Failed(found)) return found;
  if (found == S_OK) *out = Variant(std::move(text)).Detach();
  if (kind != VT_NULL) {
    // For a missing attribute the variant is still VT_EMPTY, which converts to 0, false or the
    // empty text. Returning `found` afterwards keeps S_FALSE visible.
    if (HRESULT hr = VariantChangeType(out, out, kind); Failed(hr)) return hr;
  }
  return found;
}

HRESULT GetXmlAttributeText(IXMLDOMNode* node, const char16_t* name, String* out, bool required) {
  out->clear();
  if (!node) return E_NOINTERFACE;
  BString text;
  const HRESULT hr = node->getAttribute(name, text.Out());
  if (hr == S_OK) *out = text.View();
  // When the attribute is required, other failures become E_FAIL as well.
  return hr == S_OK || !required ? hr : E_FAIL;
}

HRESULT GetXmlAttributeBool(IXMLDOMNode* node, const char16_t* name, bool* out) {
  Variant written, value;
  // Fetched unconverted, since a conversion would turn a missing attribute into false and
  // overwrite the caller's default.
  HRESULT hr = GetXmlAttribute(node, name, written.Out(), VT_NULL);
  if (hr != S_OK) return Failed(hr) ? hr : S_OK;
  hr = VariantChangeType(value.Out(), &written.Get(), VT_BOOL);
  if (Succeeded(hr)) *out = value.Get().boolVal != VARIANT_FALSE;
  return hr;
}

HRESULT GetXmlAttributeInt(IXMLDOMNode* node, const char16_t* name, int32_t* out) {
  Variant value;
  const HRESULT hr = GetXmlAttribute(node, name, value.Out(), VT_I4);
  // S_FALSE counts as success here, so a missing attribute writes 0; a text that is no number
  // leaves `out` untouched.
  if (Succeeded(hr)) *out = value.Get().lVal;
  return hr;
}

// ---- Children ----------------------------------------------------------------------------------

HRESULT GetXmlNodeName(IXMLDOMNode* node, String* out) {
  if (!node) return E_POINTER;
  return Guard([&] { *out = NameOf(node).View(); });
}

HRESULT GetFirstChildElement(IXMLDOMNode* node, IXMLDOMNode** out) {
  return GuardOut(out, [&] {
    if (!node) return E_POINTER;
    auto child = FirstXmlChild(node);
    while (child && TypeOf(child) != IXMLDOMNode::kElement) child = NextXmlSibling(child.Get());
    return child ? child.CopyTo(out) : S_FALSE;
  });
}

HRESULT GetNextSiblingElement(ComPtr<IXMLDOMNode>* node) {
  // After the last node the pointer is empty and the result S_FALSE, so one more call ends here.
  if (!*node) return E_POINTER;
  return Guard([&] {
    do {
      *node = NextXmlSibling(node->Get());
    } while (*node && TypeOf(*node) == IXMLDOMNode::kComment);
    return *node ? S_OK : S_FALSE;
  });
}

HRESULT FindChildElement(IXMLDOMNode* node, const char16_t* name, IXMLDOMNode** out, bool unique) {
  return GuardOut(out, [&] {
    if (!node || !name) return E_POINTER;
    for (auto child = FirstXmlChild(node); child; child = NextXmlSibling(child.Get())) {
      if (NameOf(child.Get()) != name) continue;
      // Relies on `out` being null at the start. With `unique` the walk goes on behind the first
      // match just to find a second one.
      if (*out) return E_FAIL;
      child.CopyTo(out);
      if (!unique) break;
    }
    return *out ? S_OK : S_FALSE;
  });
}

HRESULT ForEachChildElement(IXMLDOMNode* node, const char16_t* name,
                            const std::function<HRESULT(IXMLDOMNode*)>& body) {
  if (!node || !name) return E_POINTER;
  return Guard([&] {
    HRESULT result = S_FALSE;
    for (ComPtr<IXMLDOMNode> next, child = FirstXmlChild(node); child; child = std::move(next)) {
      // Fetched before `body` runs, since a child that `body` removes has no next sibling any
      // more.
      next = NextXmlSibling(child.Get());
      if (NameOf(child.Get()) != name) continue;
      // S_FALSE from `body` is no failure and does not end the walk.
      Check(body(child.Get()));
      result = S_OK;
    }
    return result;
  });
}

HRESULT RemoveXmlChildElements(IXMLDOMNode* node, const char16_t* name) {
  return ForEachChildElement(node, name,
                             [&](IXMLDOMNode* child) { return node->removeChild(child); });
}

// ---- Texts -------------------------------------------------------------------------------------

HRESULT GetXmlElementText(IXMLDOMNode* node, String* out) {
  out->clear();
  if (!node) return E_POINTER;
  return Guard([&] {
    String joined;
    const auto add = [&](const ComPtr<IXMLDOMNode>& part) {
      BString text;
      if (TypeOf(part) == IXMLDOMNode::kText) Check(part->getText(text.Out()));
      joined += text.View();
    };
    const ComPtr<IXMLDOMNode> whole(node);
    add(whole);
    const bool is_element = TypeOf(whole) == IXMLDOMNode::kElement;
    // <a>x<b>y</b>z</a> gives "xz": the node b is visited but adds nothing. `out` is set after the
    // walk, so a failure leaves it empty.
    for (auto child = is_element ? FirstXmlChild(node) : nullptr; child;) {
      add(child);
      child = NextXmlSibling(child.Get());
    }
    *out = std::move(joined);
  });
}

HRESULT GetXmlChildText(IXMLDOMNode* node, const char16_t* name, String* out) {
  ComPtr<IXMLDOMNode> child;
  const HRESULT found = FindChildElement(node, name, child.Out());
  // With several matches `found` is E_FAIL although there is a child, so the first text is still
  // read before that result is returned.
  if (!child) return found;
  const HRESULT hr = GetXmlElementText(child.Get(), out);
  return Failed(hr) ? hr : found;
}

HRESULT GetXmlChildTexts(IXMLDOMNode* node, const char16_t* name, StringArray* out) {
  const HRESULT hr = ForEachChildElement(node, name, [&](IXMLDOMNode* child) {
    // The entry is added before its text is read, so a failure leaves an empty one at the end.
    // Earlier contents of `out` stay.
    return GetXmlElementText(child, &out->emplace_back());
  });
  return Failed(hr) ? hr : S_OK;
}

}  // namespace Vrel
