/*
 * Reads, changes, searches and compares an XML document by paths of element names. A path is first
 * parsed into steps; FindAll then follows them from the top element and only looks, while
 * FindOrMake adds what is missing. The helpers throw when something fails, and the methods that
 * use them run inside Guard or GuardOut. A property set's one piece of state is its loaded
 * document; cloning and comparing go through the markup, so they also work with another object
 * that offers the text interface. The value writer keeps nothing and writes through the property
 * set it is given.
 */
#include "platform/data/metadata.h"

#include <algorithm>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace {

using Node = ComPtr<IXMLDOMNode>;

// ---- Elements ----------------------------------------------------------------------------------

// Calls for each child, which may be removed meanwhile.
template <class Call>
void ForEachChild(const Node& parent, Call&& call) {
  for (Node next, child = FirstXmlChild(parent.Get()); child; child = std::move(next)) {
    // Fetched before the call, since a child that the call removes no longer has a next sibling
    // and the loop would end early.
    next = NextXmlSibling(child.Get());
    call(child);
  }
}

int32_t TypeOf(const Node& node) {
  int32_t type = 0;
  Check(node->nodeType(&type));
  return type;
}
bool IsElement(const Node& node) { return TypeOf(node) == IXMLDOMNode::kElement; }
// Character data sections count as text, so they are read and replaced together with plain text.
bool IsText(const Node& node) {
  const int32_t type = TypeOf(node);
  return type == IXMLDOMNode::kText || type == IXMLDOMNode::kCharacterData;
}
bool IsNamed(const Node& node, std::u16string_view name) {
  BString own;
  Check(node->nodeName(own.Out()));
  return own.View() == name;
}

// Without the text of elements in it. Between those, white space is only layout.
String OwnText(const Node& element) {
  String text;
  // Decides about trimming: " x " alone in an element stays " x ", but with an element beside it
  // the result is "x".
  bool has_elements = false;
  ForEachChild(element, [&](const Node& child) {
    BString part;
    if (IsText(child)) {
      Check(child->getText(part.Out()));
      text += part.View();
    } else if (IsElement(child)) {
      has_elements = true;
    }
  });
  return has_elements ? String(Trim(text)) : text;
}

// Removes the text directly in the element, keeps its child elements, and puts the new text in
// front of them. An empty text only removes.
void SetOwnText(const Node& element, const String& text) {
  ForEachChild(element, [&](const Node& child) {
    if (IsText(child)) Check(element->removeChild(child.Get()));
  });
  if (text.empty()) return;
  ComPtr<IXMLDOMDocument> document;
  Node added;
  Check(element->ownerDocument(document.Out()));
  Check(document->createTextNode(text.c_str(), added.Out()));
  // The first child is looked up after the removal, so it is a node that is still there. With no
  // children left it is null, and the text goes to the end, which is then the only place.
  Check(element->insertBefore(added.Get(), FirstXmlChild(element.Get()).Get()));
}

// ---- Paths -------------------------------------------------------------------------------------

struct Step {
  String name;
  int32_t index = -1;  // -1: none is given, which means the first
};

// "A/N[1]" becomes the steps A with index -1 and N with index 1. The index stays -1 only where no
// bracket is given, and FindAll relies on that to tell "N" from "N[0]".
std::vector<Step> ReadPath(std::u16string_view path) {
  std::vector<Step> steps;
  for (const String& part : DelimitedList(path, u"/", /*trim=*/false, /*drop_empty=*/false)) {
    Step step{part};
    if (const size_t bracket = part.find(u'['); bracket != String::npos) {
      std::u16string_view rest = std::u16string_view(part).substr(bracket + 1);
      // A digit must follow the bracket at once, so "N[]" and "N[-1]" fail.
      if (rest.empty() || !IsDigit(rest[0])) throw StatusError{E_INVALIDARG};
      step.index = ToNumber<int32_t>(rest, &rest);
      step.name.resize(bracket);
      // What the number leaves over must be exactly the closing bracket: "N[1]x" and "N[1" fail.
      if (rest != u"]") throw StatusError{E_INVALIDARG};
    }
    if (step.name.empty()) throw StatusError{E_INVALIDARG};
    steps.push_back(std::move(step));
  }
  constexpr size_t kDeepest = 250;  // a document with more than 256 levels could not be loaded
  if (steps.empty() || steps.size() > kDeepest) throw StatusError{E_INVALIDARG};
  return steps;
}

// Looks at direct children only and keeps document order. An index in a path is a position in this
// list, so elements of other names between them do not count.
std::vector<Node> ChildrenNamed(const Node& parent, const String& name) {
  std::vector<Node> found;
  ForEachChild(parent, [&](const Node& child) {
    if (IsElement(child) && IsNamed(child, name)) found.push_back(child);
  });
  return found;
}

// All elements of the last name, or the one that its number says. Empty when there is none.
std::vector<Node> FindAll(Node from, std::u16string_view path) {
  std::vector<Node> found = {std::move(from)};
  for (const Step& step : ReadPath(path)) {
    // Only the first match is followed down. With two A, "A/N" finds the N of the first A, even if
    // only the second has one. The break below keeps found[0] valid.
    found = ChildrenNamed(found[0], step.name);
    if (step.index >= 0) {
      const bool there = static_cast<size_t>(step.index) < found.size();
      found = there ? std::vector<Node>{found[step.index]} : std::vector<Node>();
    }
    if (found.empty()) break;
  }
  return found;
}

// Makes the missing elements of the path. One that would leave a gap in its list fails.
Node FindOrMake(Node from, std::u16string_view path, bool add) {
  const std::vector<Step> steps = ReadPath(path);
  for (const Step& step : steps) {
    const std::vector<Node> found = ChildrenNamed(from, step.name);
    // When adding, the last step always points just past the existing elements, whatever index it
    // has. The test compares addresses, so the loop variable must stay a reference into `steps`.
    const size_t index = add && &step == &steps.back() ? found.size() : std::max(step.index, 0);
    // With two N, "N[1]" is the second, "N[2]" makes a third, and "N[3]" fails.
    if (index > found.size()) throw StatusError{E_INVALIDARG};
    from = index < found.size() ? found[index] : AddXmlElement(from.Get(), step.name.c_str());
  }
  return from;
}

// ---- The document ------------------------------------------------------------------------------

Variant ToArray(uint16_t kind, const std::vector<String>& texts) {
  SAFEARRAY* array = SafeArrayCreateVector(kind, static_cast<uint32_t>(texts.size()));
  Variant holder = Variant::Array(array);
  for (uint32_t i = 0; i < texts.size(); ++i) {
    Check(SafeArrayPutElement(array, i, Variant(texts[i])));
  }
  return holder;
}

class CXmlPropertySet final : public ComObject<IPropertySet, IXmlPropertySet, IXmlPropertySetText,
                                               IXmlPropertySetTags, IClone> {
 public:
  CXmlPropertySet() { Check(LoadText(u"<metadata/>")); }

  HRESULT Count(int32_t*) override { return E_NOTIMPL; }
  HRESULT GetProperties(VARIANT*) override { return E_NOTIMPL; }
  HRESULT GetAllProperties(VARIANT*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT SetProperties(const VARIANT&, const VARIANT&) override { return E_NOTIMPL; }

  // With two N holding "a" and "b", "N" gives an array of both, "N[0]" gives "a" and "N[1]" gives
  // "b". A path that finds nothing is E_FAIL.
  HRESULT GetProperty(const char16_t* path, VARIANT* out) override {
    if (!out) return E_POINTER;
    return Guard([&] {
      std::vector<String> texts;
      for (const Node& element : FindAll(Root(), ViewOf(path))) texts.push_back(OwnText(element));
      if (texts.empty()) return E_FAIL;
      Variant value = texts.size() == 1 ? Variant(texts[0]) : ToArray(VT_VARIANT, texts);
      // The old value is released only once the new one is complete, so a failure leaves it as it
      // was. The caller must therefore pass an initialized VARIANT.
      VariantClear(out);
      *out = value.Detach();
      return S_OK;
    });
  }
  HRESULT SetProperty(const char16_t* path, const VARIANT& value) override {
    return SetElement(path, value, kSet);
  }
  // A plain name removes only the first of several elements, and the later ones move up: what was
  // "N[1]" is "N[0]" afterwards. A path that finds nothing changes nothing.
  HRESULT RemoveProperty(const char16_t* path) override {
    return Guard([&] {
      const std::vector<Node> found = FindAll(Root(), ViewOf(path));
      if (found.empty()) return;
      Node parent;
      Check(found[0]->parentNode(parent.Out()));
      Check(parent->removeChild(found[0].Get()));
    });
  }

  HRESULT GetDocument(IXMLDOMDocument** out) override { return document_.CopyTo(out); }
  HRESULT GetRoot(IXMLDOMNode** out) override { return document_->selectSingleNode(u"/*", out); }

  HRESULT LoadText(const char16_t* text) override {
    return Guard([&] {
      // The text is loaded into a second document, which takes the place of the first only after
      // success. Nodes and documents handed out before then still belong to the old one.
      ComPtr<IXMLDOMDocument> document = NewXmlDocument();
      VARIANT_BOOL loaded = VARIANT_FALSE;
      // So that a definition comes out as it went in.
      Check(document->putPreserveWhiteSpace(VARIANT_TRUE));
      Check(document->loadXML(text, &loaded));
      // Tested apart from the status, because bad XML can be reported by this flag with a status
      // that is no failure.
      if (!loaded) return E_FAIL;
      document_ = std::move(document);
      return S_OK;
    });
  }
  HRESULT GetText(const char16_t* path, BSTR* out) override {
    return GuardOut(out, [&] {
      if (ViewOf(path).empty()) return document_->getXml(out);
      const std::vector<Node> found = FindAll(Root(), ViewOf(path));
      return found.empty() ? E_FAIL : found[0]->getXml(out);
    });
  }
  HRESULT SetElement(const char16_t* path, const VARIANT& value, int32_t mode) override {
    return Guard([&] {
      // Converted before the path is followed, so a value that has no text form fails before
      // elements are made for it.
      const String text = ToText(value);
      const Node element = FindOrMake(Root(), ViewOf(path), mode == kAdd);
      // Setting the text of an element replaces all its content, so child elements go too. Every
      // mode other than kReplace and kAdd acts like kSet.
      if (mode == kReplace) Check(element->putText(u""));
      SetOwnText(element, text);
    });
  }

  HRESULT FindTagged(const char16_t* attribute, const char16_t* tag, VARIANT* names,
                     VARIANT* values) override {
    if (!names || !values) return E_POINTER;
    VariantInit(names);
    VariantInit(values);
    return Guard([&] {
      // Filled in step: entry i of both lists belongs to the same element. The top element itself
      // is not tested, and paths begin below it.
      std::vector<String> paths, texts;
      const Node root = Root();
      ForEachChild(root, [&](const Node& child) {
        CollectTagged(child, String(), attribute, ViewOf(tag), &paths, &texts);
      });
      Variant found_names = ToArray(VT_BSTR, paths), found_values = ToArray(VT_VARIANT, texts);
      *names = found_names.Detach();
      *values = found_values.Detach();
    });
  }
  // Tags one element, the first that the path finds. To tag a later item of a list, the path needs
  // its index.
  HRESULT TagElement(const char16_t* path, const char16_t* attribute,
                     const char16_t* tag) override {
    return Guard([&] {
      const std::vector<Node> found = FindAll(Root(), ViewOf(path));
      return found.empty() ? E_FAIL : found[0]->setAttribute(attribute, tag);
    });
  }

  HRESULT Clone(IUnknown** out) override {
    return GuardOut(out, [&] {
      auto copy = MakeObject<CXmlPropertySet>();
      Check(copy->Assign(Identity()));
      *out = copy.Detach()->Identity();
    });
  }
  // Goes through the markup, so the two objects share no nodes afterwards. If the source cannot be
  // read or loaded, the present document stays.
  HRESULT Assign(IUnknown* source) override {
    ComPtr<IXmlPropertySetText> other = QueryFor<IXmlPropertySetText>(source);
    if (!other) return E_INVALIDARG;
    BString text;
    HRESULT hr = other->GetText(nullptr, text.Out());
    return Failed(hr) ? hr : LoadText(text.c_str());
  }
  // Compares markup character by character, so a difference in layout alone makes two documents
  // unequal. An object without the text interface is unequal, not an error.
  HRESULT IsEqual(IUnknown* source, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    ComPtr<IXmlPropertySetText> other = QueryFor<IXmlPropertySetText>(source);
    if (!other) return S_OK;
    BString mine, others;
    HRESULT hr = GetText(nullptr, mine.Out());
    if (Succeeded(hr)) hr = other->GetText(nullptr, others.Out());
    if (Succeeded(hr) && mine == others) *out = VARIANT_TRUE;
    return hr;
  }
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override {
    return HandOut(IsSameObject(Identity(), other), out);
  }

 private:
  Node Root() {
    Node root;
    // Not a test for failure: a removed top element gives S_FALSE, a success code, with a null
    // node.
    if (GetRoot(root.Out()) != S_OK) throw StatusError{E_FAIL};
    return root;
  }

  // Visits an element before its children, so results come in document order, and it searches
  // below tagged elements too. Two tagged b in one a both give the path "a/b", each with its own
  // text.
  static void CollectTagged(const Node& element, const String& above, const char16_t* attribute,
                            std::u16string_view tag, std::vector<String>* paths,
                            std::vector<String>* texts) {
    if (!IsElement(element)) return;
    BString name, own_tag;
    Check(element->nodeName(name.Out()));
    const String path = above + name.Str();
    // Only S_OK means that the attribute exists; a missing one must not match an empty tag.
    if (element->getAttribute(attribute, own_tag.Out()) == S_OK && own_tag.View() == tag) {
      paths->push_back(path);
      texts->push_back(OwnText(element));
    }
    ForEachChild(element, [&](const Node& child) {
      CollectTagged(child, path + u"/", attribute, tag, paths, texts);
    });
  }

  ComPtr<IXMLDOMDocument> document_;
};

// ---- What fills metadata -----------------------------------------------------------------------

class CMetadataSynchronizer final : public ComObject<IMetadataSynchronizer> {
 public:
  HRESULT NeedsFirstFilling(IPropertySet*, VARIANT_BOOL* out) override {
    return HandOut(false, out);
  }
  HRESULT Synchronize(IPropertySet*) override { return S_OK; }
  HRESULT Fill(IPropertySet*) override { return S_OK; }
};

class CMetadataValueWriter final : public ComObject<IMetadataValueWriter> {
 public:
  HRESULT WriteValue(IXmlPropertySetTags* metadata, const char16_t* name,
                     const VARIANT& value) override {
    ComPtr<IPropertySet> properties = QueryFor<IPropertySet>(metadata);
    if (!properties) return E_INVALIDARG;
    // Anything but an object goes on unchanged, and the property set turns it into text.
    if (value.vt != VT_UNKNOWN) return properties->SetProperty(name, value);
    ComPtr<ISpatialReference> reference = QueryFor<ISpatialReference>(value.punkVal);
    // A geometry definition is asked for its reference, which may turn out null; the test below
    // covers that as well as objects of neither kind.
    if (auto definition = QueryFor<IGeometryDefinition>(value.punkVal)) {
      if (HRESULT hr = definition->GetSpatialReference(reference.Out()); Failed(hr)) return hr;
    }
    if (!reference) return E_INVALIDARG;
    BString text;
    HRESULT hr = reference->GetText(text.Out());
    return Failed(hr) ? hr : properties->SetProperty(name, Variant(std::move(text)));
  }
};

}  // namespace

// The classes are local to this namespace block, so other code makes them by class id and uses
// them through their interfaces.
static const ClassRows class_rows = {
    {kXmlPropertySetClass, CreateComponent<CXmlPropertySet>},
    {kMetadataSynchronizerClass, CreateComponent<CMetadataSynchronizer>},
    {kMetadataValueWriterClass, CreateComponent<CMetadataValueWriter>}};

}  // namespace Vrel
