// Making a locator from a style: the definition first, then the index that it describes.
//
//   template                                     definition
//   locator                                      locator
//     name, properties, plugins, grammar, …        the same; properties with the host's settings
//     mapping_schemas                              those that the reference data needs
//     ref_data_styles/ref_data_style               ref_data
//       table_roles, data_source                     the same, with the names of tables and columns
//       name, desc, type, priority                 style_name, style_desc and so on
//       inputs, multiline_grammar, categories      in place of the template's
#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/parser/parser.h"
#include "engine/plugins/create_plugin_method.h"
#include "locators/base/build_locator_index.h"
#include "locators/style/ref_data_style.h"

namespace Vrel {

namespace LE {

namespace {

constexpr const char16_t* kLine = u"\n\t\t";

// Takes a child out of its parent; null when there is none.
ComPtr<IXMLDOMNode> TakeChild(IXMLDOMNode* parent, const char16_t* name) {
  ComPtr<IXMLDOMNode> child;
  Check(FindChildElement(parent, name, child.Out(), /*unique=*/false));
  if (child) Check(parent->removeChild(child.Get()));
  return child;
}

// Appends the child on a line of its own.
void Append(IXMLDOMNode* parent, IXMLDOMNode* child) {
  Check(AppendXmlText(parent, kLine));
  Check(parent->insertBefore(child, nullptr));
}
void AppendText(IXMLDOMNode* parent, const char16_t* name, const String& text) {
  Check(AppendXmlText(parent, kLine));
  Check(CreateXmlElement(parent, name, nullptr, text.c_str()));
}

ComPtr<IXMLDOMNode> ChildAt(IXMLDOMNode* parent, const char16_t* name, size_t place) {
  ComPtr<IXMLDOMNode> found;
  ForEachChild(parent, name, [&](IXMLDOMNode* child) {
    if (place-- == 0) found = ComPtr(child);
  });
  return found;
}

// Leaves the schema of the reference data and those that it is based on, and takes the remark in
// front of each other one away with it.
void KeepUsedSchemas(IXMLDOMNode* locator, const String& schema_name) {
  struct Schema {
    String name;
    String base;
    ComPtr<IXMLDOMNode> element;
    bool is_used = false;
  };
  std::vector<Schema> schemas;
  const ComPtr<IXMLDOMNode> list = FindUniqueChild(locator, u"mapping_schemas");
  if (!list) return;
  ForEachChild(list.Get(), u"mapping_schema", [&](IXMLDOMNode* element) {
    schemas.push_back({Attribute(element, u"name"), Attribute(element, u"base"), ComPtr(element)});
  });
  const auto find = [&](const String& name) { return FindByName(schemas, &Schema::name, name); };
  for (Schema* schema = find(schema_name); schema && !schema->is_used;
       schema = find(schema->base)) {
    schema->is_used = true;
  }
  for (const Schema& schema : schemas) {
    if (schema.is_used) continue;
    ComPtr<IXMLDOMNode> remark;
    int32_t type = 0;
    Check(schema.element->previousSibling(remark.Out()));
    if (remark) Check(remark->nodeType(&type));
    if (type == IXMLDOMNode::kComment) Check(list->removeChild(remark.Get()));
    Check(list->removeChild(schema.element.Get()));
  }
}

void ReplaceMultilineGrammar(IXMLDOMNode* locator, IXMLDOMNode* own) {
  const ComPtr<IXMLDOMNode> grammar = FindUniqueChild(locator, u"grammar");
  if (!grammar) Refuse(locator, u"has no grammar for the style's multiline_grammar");
  if (const auto old = FindUniqueChild(grammar.Get(), u"multiline_grammar")) {
    Check(grammar->removeChild(old.Get()));
  }
  Check(grammar->insertBefore(own, FirstXmlChild(grammar.Get()).Get()));
}

}  // namespace

// Names the assigned tables and their fields, and leaves out optional ones that nobody has
// assigned. What is required has to be there: without it the locator would find nothing.
void RefDataStyle::WriteTableRoles(IXMLDOMNode* table_roles) {
  Check(ForEachChildElement(table_roles, u"table_role", [&](IXMLDOMNode* element) {
    Check(WriteTableRole(element));
    const TableRole& role = (*FindByName(
                                 table_roles_, [](const auto& info) { return info->Role().name; },
                                 Attribute(element, u"name")))
                                ->Role();
    if (!role.dataset) {
      if (role.required) Refuse(element, u"is required, and nobody has assigned a table");
      return table_roles->removeChild(element);
    }
    for (const auto& field : role.fields) {
      if (!field->Role().required || !field->Role().field_name.empty()) continue;
      Refuse(element, {u"has no column for the required field %s", field->Role().name});
    }
    return S_OK;
  }));
}

// Twice: the locator's own description, and what it was made from.
void RefDataStyle::WriteDescription(IXMLDOMNode* locator) {
  Check(AppendXmlText(locator, kLine));
  Check(texts_.WriteXml(locator, nullptr, u"style_desc"));
  // No locator opens without one.
  if (!ChildAt(locator, u"style_desc", 0)) {
    Check(CreateXmlElement(locator, u"style_desc", nullptr, u""));
  }
  const ComPtr<IXMLDOMNode> version = FindUniqueChild(locator, u"version");
  Check(texts_.WriteXml(locator, version.Get(), u"desc"));
}

ComPtr<IXMLDOMNode> RefDataStyle::MakeDefinition() {
  ComPtr<IXMLDOMNode> document, ref_data;
  Check(template_->cloneNode(document.Out()));
  const ComPtr<IXMLDOMNode> locator = FindLocatorElement(document.Get());
  const ComPtr<IXMLDOMNode> styles = TakeChild(locator.Get(), u"ref_data_styles");
  const ComPtr<IXMLDOMNode> style = ChildAt(styles.Get(), u"ref_data_style", place_);

  const ComPtr<IXMLDOMNode> table_roles = TakeChild(style.Get(), u"table_roles");
  WriteTableRoles(table_roles.Get());
  const ComPtr<IXMLDOMNode> data_source = TakeChild(style.Get(), u"data_source");
  Check(WriteQueries(data_source.Get()));
  const auto schema = FindOnlyChild(data_source.Get(), u"mapping_schema");
  KeepUsedSchemas(locator.Get(), schema ? Attribute(schema.Get(), u"ref") : String());

  for (const char16_t* old : {u"data_source", u"ref_data", u"style_name", u"style_type",
                              u"style_priority", u"metadata"}) {
    Check(RemoveXmlChildElements(locator.Get(), old));
  }
  Check(AppendXmlText(locator.Get(), kLine));
  Check(CreateXmlElement(locator.Get(), u"ref_data", ref_data.Out()));
  Append(ref_data.Get(), table_roles.Get());
  Append(ref_data.Get(), data_source.Get());
  AppendText(locator.Get(), u"style_name", name_);
  WriteDescription(locator.Get());
  AppendText(locator.Get(), u"style_type", style_type_);
  AppendText(locator.Get(), u"style_priority", style_priority_);

  if (const auto own = TakeChild(style.Get(), u"multiline_grammar")) {
    ReplaceMultilineGrammar(locator.Get(), own.Get());
  }
  for (const char16_t* name : {u"inputs", u"categories"}) {
    const ComPtr<IXMLDOMNode> own = TakeChild(style.Get(), name);
    if (!own) continue;
    Check(RemoveXmlChildElements(locator.Get(), name));
    Append(locator.Get(), own.Get());
  }
  Check(WriteLocatorSettings(locator.Get()));
  AppendText(locator.Get(), u"metadata", {});
  return document;
}

namespace {

// Refuses what the locator would refuse when it is opened, before its index is built.
void CheckDefinition(IXMLDOMNode* document, IPropertySet* settings) {
  ComPtr<IXMLDOMNode> copy;
  Check(document->cloneNode(copy.Out()));
  const ComPtr<IXMLDOMNode> locator = FindLocatorElement(copy.Get());
  const ComPtr<IXMLDOMNode> plugins = FindUniqueChild(locator.Get(), u"plugins");
  const auto check_plugin = [](IXMLDOMNode* plugin) {
    if (FindUniqueChild(plugin, u"com_clsid") || FindUniqueChild(plugin, u"com_progid")) {
      // Third-party classes may be missing here: a built-in method replaces them for this check.
      for (const char16_t* name : {u"com_clsid", u"com_progid", u"builtin"}) {
        Check(RemoveXmlChildElements(plugin, name));
      }
      Check(CreateXmlElement(plugin, u"builtin", nullptr, u"Select"));
    } else if (const auto builtin = FindUniqueChild(plugin, u"builtin")) {
      ComPtr<IPluginMethod> method;
      const String name = ElementText(builtin.Get());
      const HRESULT hr = CreatePluginMethod(name.c_str(), method.Out());
      if (Failed(hr)) Refuse(plugin, {u"there is no method %s", name}, hr);
    }
  };
  if (plugins) ForEachChild(plugins.Get(), u"plugin", check_plugin);

  const auto definition = MakeObject<Configuration>();
  int32_t mode = IConfiguration::kNoSource;
  Check(definition->LoadFromDocument(copy.Get(), nullptr));
  Check(definition->SetProperties(settings));
  Check(definition->GetDataSourceMode(&mode));
  if (mode == IConfiguration::kLive) {
    Refuse(nullptr, u"no locator searches its table itself, as the type \"live\" asks");
  }
  const RankingStrategy& ranking = definition->ranking();
  if (!ranking.field.empty() && ranking.field_index < 0) {
    Refuse(nullptr, {u"the ranking names a field that is not there: %s", ranking.field});
  }
  Check(CheckParser(definition.Get(), definition->ListStoredFields()));
}

}  // namespace

HRESULT RefDataStyle::OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                               ITrackCancel* tracker) {
  return Guard([&] {
    std::unique_lock turn(lock_);
    Check(EnsureInitialized());  // the engine knows the properties that are written
    const ComPtr<IXMLDOMNode> document = MakeDefinition();
    CheckDefinition(document.Get(), properties_.Get());
    const auto definition = MakeObject<Configuration>();
    int32_t mode = IConfiguration::kNoSource;
    Check(definition->LoadFromDocument(document.Get(), nullptr));
    Check(definition->SetProperties(properties_.Get()));
    Check(definition->GetDataSourceMode(&mode));
    turn.unlock();  // the host's tracker is asked
    // One without data of its own has no index.
    Check(mode == IConfiguration::kIndexed
              ? BuildLocatorIndex(definition.Get(), workspace_name_.Get(), tracker)
              : OrimundLocatorBase::OnCreate(reason, reserved, keyword, tracker));
    made_ = document;
  });
}

}  // namespace LE

}  // namespace Vrel
