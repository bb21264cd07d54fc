/*
 * Turns each style of a template document into an object that hosts can fill in, and writes the
 * metadata entry under which the style or its locator is stored. The styles of one document point
 * to the same tree and tell themselves apart by their place in its list, so the methods that need
 * a changed tree clone it first. ReadXml has to come before the rest, because the configuration is
 * loaded later from that tree. OnCreate leaves a finished definition in made_, which
 * UpdateMetadata prefers to the template and then drops.
 */
#include "locators/style/ref_data_style.h"

#include "engine/definition/address_inputs.h"
#include "engine/definition/definition_xml.h"
#include "module/core/basic_enumerator.h"
#include "module/values/objects.h"
#include "platform/core/create.h"
#include "platform/data/metadata.h"
#include "platform/geometry/geometry.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace LE {

namespace {

String ChildText(IXMLDOMNode* element, const char16_t* name) {
  const ComPtr<IXMLDOMNode> child = FindUniqueChild(element, name);
  return child ? ElementText(child.Get()) : String();
}

// Empty for a node that is no document and for a document without a URL: url then answers S_FALSE,
// which a mere test for success would let through.
String PathOf(IXMLDOMNode* document) {
  BString path;
  const auto file = QueryFor<IXMLDOMDocument>(document);
  return file && file->url(path.Out()) == S_OK ? path.Str() : String();
}

}  // namespace

// ---- Reading -----------------------------------------------------------------------------------

HRESULT ParseLocatorXml(const char16_t* path, IUnknownEnum** out) {
  return GuardOut(out, [&] {
    ComPtr<IXMLDOMDocument> document;
    Check(LoadXmlDocument(path, /*resolve_includes=*/true, document.Out()));
    // One that has found nothing here would find files of the user beside the locator that is made.
    ComPtr<IXMLDOMNodeList> left;
    ComPtr<IXMLDOMNode> include, parent;
    Check(document->selectNodes(u"//include", left.Out()));
    for (int32_t i = 0; IsThere(left->item(i, include.Out())); ++i) {
      Check(include->parentNode(parent.Out()));
      Check(parent->removeChild(include.Get()));
    }
    return ReadRefDataStyles(document.Get(), out);
  });
}

HRESULT ReadRefDataStyles(IXMLDOMNode* document, IUnknownEnum** out) {
  return GuardOut(out, [&] {
    if (!document) return E_INVALIDARG;
    const ComPtr<IXMLDOMNode> locator = FindLocatorElement(document);
    const String name = ChildText(locator.Get(), u"name");
    const ComPtr<IXMLDOMNode> styles = FindUniqueChild(locator.Get(), u"ref_data_styles");
    if (!styles) return E_FAIL;  // the definition of a locator, not a template
    auto list = MakeObject<BasicEnumerator<IUnknownEnum>>();
    size_t place = 0;
    ForEachChild(styles.Get(), u"ref_data_style", [&](IXMLDOMNode* element) {
      auto style = MakeObject<RefDataStyle>();
      // The place counts the ref_data_style elements alone, from 0, just as ChildAt and
      // MakeOwnTemplate count them again in a clone. Counting differently here would make a
      // locator from a neighbouring style.
      style->ReadXml(document, name, element, place++);
      list->Add(ComPtr<IUnknown>(style->Identity()));
    });
    return list.CopyTo(out);
  });
}

void RefDataStyle::ReadXml(IXMLDOMNode* document, const String& template_name, IXMLDOMNode* element,
                           size_t place) {
  // A locator that is made from the style is one of files.
  Check(properties_->SetProperty(u"CLSID", Variant(u"{DA70B7E3-10B2-42E3-BFF7-6C81355862BC}")));
  Check(properties_->SetProperty(u"UICLSID", Variant(u"{AE5A3A0E-F756-11D2-9F4F-00C04F8ED1C4}")));
  is_style_ = true;
  style_name_ = ChildText(element, u"name");
  style_type_ = ChildText(element, u"type");
  // Without the element the priority stays "0"; ChildText would have made it empty.
  if (const auto priority = FindOnlyChild(element, u"priority")) {
    style_priority_ = ElementText(priority.Get());
  }
  name_ = template_name + u" - " + style_name_;
  category_ = u"Address";
  Check(texts_.ReadXml(element, u"desc"));
  // Calls the base directly, since texts_ already holds this text and the override would only
  // write it there again.
  Check(OrimundLocatorBase::SetDescription(texts_.GetDefault().c_str()));
  Check(ReadTableRoles(element, &table_roles_));
  RequiredChild(element, u"data_source");

  template_ = ComPtr(document);
  place_ = place;
  AddressInputs inputs;
  inputs.ReadXml(document);
  Check(inputs.CreateInputFields(input_fields_.Out()));
  Check(inputs.CreateRecognizedNames(recognized_names_.Out()));
  Check(inputs.CreateDefaultInputField(default_input_field_.Out()));
  ReadAliasTable(FindLocatorElement(document).Get(), {});
  // Others may have written the style: the user names all tables.
  Check(ReplaceAliasTable(nullptr));
}

// E_INVALIDARG for an object that ReadXml has not filled. This configuration describes the style
// itself and finds it by name, not by place_; OnCreate loads a separate one from the definition
// that it builds.
HRESULT RefDataStyle::Initialize() {
  return Guard([&] {
    if (!template_) return E_INVALIDARG;
    ComPtr<IXMLDOMNode> document;  // a copy, since hosts may get its nodes
    Check(template_->cloneNode(document.Out()));
    definition_ = MakeObject<Configuration>();
    Check(definition_->LoadFromDocument(document.Get(), style_name_.c_str()));
    return definition_->SetProperties(properties_.Get());
  });
}

// ---- What hosts ask ----------------------------------------------------------------------------

HRESULT RefDataStyle::SetDescription(const char16_t* text) {
  return Guard([&] {
    // WriteDescription takes the locator's description from texts_, so telling the base alone
    // would not reach a new locator.
    texts_.SetDefault(text);
    return OrimundLocatorBase::SetDescription(text);
  });
}

HRESULT RefDataStyle::GetOutputFields(IFields** out) {
  return InTurn(out, [&] {
    Check(EnsureInitialized());
    OutputDefs outputs;
    Check(definition_->ReadOutputs(&outputs));
    const auto points = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
    return outputs.CreateFields(/*for_candidates=*/false, points.Get(), out);
  });
}

// The template with this style alone: by that it is found again where it is stored.
ComPtr<IXMLDOMNode> RefDataStyle::MakeOwnTemplate() const {
  ComPtr<IXMLDOMNode> document;
  if (!template_) throw StatusError{E_FAIL};
  Check(template_->cloneNode(document.Out()));
  const ComPtr<IXMLDOMNode> styles =
      FindUniqueChild(FindLocatorElement(document.Get()).Get(), u"ref_data_styles");
  std::vector<ComPtr<IXMLDOMNode>> others;
  size_t place = 0;
  // Collects first and removes after the walk, so that no element vanishes under the iteration.
  // With three styles and place_ 1, those at 0 and 2 go.
  ForEachChild(styles.Get(), u"ref_data_style", [&](IXMLDOMNode* style) {
    if (place++ != place_) others.emplace_back(style);
  });
  for (const auto& other : others) Check(styles->removeChild(other.Get()));
  return document;
}

HRESULT RefDataStyle::UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IXmlPropertySet> copy;
    ComPtr<IXMLDOMDocument> document;
    ComPtr<IXMLDOMNode> root, definition;
    Check(CloneAs(metadata, copy.Out()));
    Check(copy->GetDocument(document.Out()));
    Check(copy->GetRoot(root.Out()));
    // An XML document has room for one root element, so the old one goes before the definition
    // comes in.
    if (root) Check(document->removeChild(root.Get()));
    const ComPtr<IXMLDOMNode> source = made_ ? made_ : MakeOwnTemplate();
    AsPrivateAs::Add(NativePath(PathOf(template_.Get())));  // whose texts are stored
    // Inserting the element itself would move it out of its document and leave made_ without
    // content if a later step failed.
    Check(FindUniqueChild(source.Get(), u"locators")->cloneNode(definition.Out()));
    Check(document->insertBefore(definition.Get(), nullptr));
    Check(copy->QueryInterface(IPropertySet::kIid, reinterpret_cast<void**>(out)));
    // Comes last, so that a failure above keeps the definition for another call. After a success
    // the next call writes the template instead.
    made_.Reset();
  });
}

}  // namespace LE

}  // namespace Vrel
