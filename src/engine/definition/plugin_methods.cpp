#include "engine/definition/plugin_methods.h"

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "engine/definition/property_list.h"
#include "engine/plugins/create_plugin_method.h"
#include "platform/data/property_set.h"

namespace Vrel {

// ---- Foreign methods ---------------------------------------------------------------------------

ProtectedPluginMethod::ProtectedPluginMethod(ComPtr<IPluginMethod> method)
    : method_(std::move(method)),
      session_(method_.As<IPluginMethodSession>()),
      works_on_search_results_(method_.As<ISearchResultPluginMethod>()) {}

void* ProtectedPluginMethod::QueryMore(const GUID& iid) {
  if (iid == IPluginMethodSession::kIid && session_) {
    return static_cast<IPluginMethodSession*>(this);
  }
  if (iid == ISearchResultPluginMethod::kIid && works_on_search_results_) {
    return static_cast<ISearchResultPluginMethod*>(this);
  }
  return nullptr;
}

HRESULT ProtectedPluginMethod::Configure(IPropertySet* parameters) {
  return Guard([&] { return method_->Configure(parameters); });
}
HRESULT ProtectedPluginMethod::Execute(IValueBuffer* arguments, IPropertySet* results,
                                       VARIANT* out) {
  return Guard([&] { return method_->Execute(arguments, results, out); });
}
HRESULT ProtectedPluginMethod::BeginSession(IValueBuffer* arguments) {
  return Guard([&] { return session_->BeginSession(arguments); });
}
HRESULT ProtectedPluginMethod::EndSession(IValueBuffer* unused, VARIANT* out) {
  return Guard([&] { return session_->EndSession(unused, out); });
}

namespace LE {

// ---- Declarations ------------------------------------------------------------------------------

void PluginMethods::ReadXml(IXMLDOMNode* element) {
  declarations_.clear();
  ForEachChild(element, u"plugin",
               [&](IXMLDOMNode* plugin) { declarations_.emplace_back().ReadXml(plugin); });
}

void PluginMethods::Declaration::ReadXml(IXMLDOMNode* element) {
  name = RequiredAttribute(element, u"name");
  ComPtr<IXMLDOMNode> source;
  auto find = [&](const char16_t* kind) {
    Check(FindChildElement(element, kind, source.Out(), false));
    return static_cast<bool>(source);
  };
  if (find(u"com_clsid")) {
    const String text = ElementText(source.Get());
    const HRESULT hr = CLSIDFromString(text.c_str(), &class_id);
    if (Failed(hr)) Refuse(source.Get(), {u"is no class identifier: %s", text}, hr);
  } else if (find(u"com_progid")) {
    // A class that is not registered here fails when the method is made.
    CLSIDFromProgID(ElementText(source.Get()).c_str(), &class_id);
  } else if (find(u"builtin")) {
    builtin = ElementText(source.Get());
  } else {
    // Scripts are declared and never run.
    source = FindUniqueChild(element, u"script");
    if (!source) Refuse(element, u"names no method");
    const String language = RequiredAttribute(source.Get(), u"type");
    if (language != u"python" && language != u"vbscript" && language != u"javascript") {
      Refuse(source.Get(), {u"is in an unknown language: %s", language});
    }
  }
}

// ---- Methods -----------------------------------------------------------------------------------

HRESULT PluginMethods::Create(const char16_t* name, IPropertySet* own, IPropertySet* of_locator,
                              IPluginMethod** out) {
  return GuardOut(out, [&] {
    const Declaration* declaration = FindByName(declarations_, &Declaration::name, ViewOf(name));
    if (!declaration) Refuse(nullptr, {u"there is no plugin %s", ViewOf(name)});
    Made made{own ? ComPtr(own) : NewPropertySet(), nullptr, !declaration->builtin.empty()};
    if (!declaration->builtin.empty()) {
      const HRESULT hr = CreatePluginMethod(declaration->builtin.c_str(), made.method.Out());
      if (Failed(hr)) Refuse(nullptr, {u"there is no method %s", declaration->builtin}, hr);
    } else {
      ComPtr<IPluginMethod> foreign;
      const HRESULT hr = CreateInstance(declaration->class_id, foreign.Out());
      if (Failed(hr)) Refuse(nullptr, {u"cannot make the plugin %s", declaration->name}, hr);
      made.method = MakeObject<ProtectedPluginMethod>(std::move(foreign));
      has_custom_ = true;
    }
    Configure(made, of_locator);
    std::lock_guard guard(lock_);
    if (made_.size() >= sweep_at_) {
      DropUnused();
      sweep_at_ = std::max<size_t>(64, 2 * made_.size());
    }
    made_.push_back(made);
    return made.method.CopyTo(out);
  });
}

HRESULT PluginMethods::Configure(IPropertySet* of_locator, bool only_custom) {
  return Guard([&] {
    std::lock_guard guard(lock_);
    DropUnused();
    for (const Made& made : made_) {
      if (!only_custom || !made.is_builtin) Configure(made, of_locator);
    }
  });
}

void PluginMethods::Configure(const Made& made, IPropertySet* of_locator) {
  // Built-in methods do not change their properties: those without any share the locator's.
  int32_t own_count = 0;
  Check(made.own->Count(&own_count));
  if (made.is_builtin && own_count == 0) return Check(made.method->Configure(of_locator));
  Check(made.method->Configure(MergeProperties(made.own.Get(), of_locator).Get()));
}

void PluginMethods::DropUnused() {
  // A method with a single reference is held by this list alone, and stays so.
  std::erase_if(made_, [](const Made& made) {
    made.method->AddRef();
    return made.method->Release() == 1;
  });
}

}  // namespace LE

}  // namespace Vrel
