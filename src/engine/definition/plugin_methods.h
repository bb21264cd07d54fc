// The plug-in methods that a definition declares, and those that were made from the declarations.
//
//   <plugins>
//     <plugin name="spell"><builtin>CalculateScore</builtin></plugin>
//     <plugin name="own"><com_progid>Example.Method</com_progid></plugin>
//   </plugins>
//
// Each user gets a method of its own. When the properties of the locator change, every method that
// is still in use is configured again.
#ifndef ENGINE_DEFINITION_PLUGIN_METHODS_H_
#define ENGINE_DEFINITION_PLUGIN_METHODS_H_

#include <atomic>
#include <mutex>
#include <vector>

#include "interfaces/engine/plugins/plugin_method.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

struct IXMLDOMNode;

// A method of a foreign class. An exception that it throws becomes a status code.
class ProtectedPluginMethod final : public ComObject<IPluginMethod, OnDemand<IPluginMethodSession>,
                                                     OnDemand<ISearchResultPluginMethod>> {
 public:
  explicit ProtectedPluginMethod(ComPtr<IPluginMethod> method);

  HRESULT Configure(IPropertySet* parameters) override;
  HRESULT Execute(IValueBuffer* arguments, IPropertySet* results, VARIANT* out) override;
  HRESULT BeginSession(IValueBuffer* arguments) override;
  HRESULT EndSession(IValueBuffer* unused, VARIANT* out) override;

 private:
  void* QueryMore(const GUID& iid) override;  // the interfaces that the method has

  const ComPtr<IPluginMethod> method_;
  const ComPtr<IPluginMethodSession> session_;
  const bool works_on_search_results_;
};

namespace LE {

class PluginMethods {
 public:
  // The `plugins` element. Throws a StatusError.
  void ReadXml(IXMLDOMNode* element);

  // A new method. It sees its own properties, and those of the locator that it does not have
  // itself. An unknown name gives E_FAIL. Any thread may ask.
  HRESULT Create(const char16_t* name, IPropertySet* own, IPropertySet* of_locator,
                 IPluginMethod** out);
  // Configures all methods again that are still in use, or only those of foreign classes.
  HRESULT Configure(IPropertySet* of_locator, bool only_custom = false);
  bool HasCustom() const { return has_custom_; }  // a method of a foreign class was made

 private:
  struct Declaration {
    String name;
    String builtin;  // empty: `class_id`
    GUID class_id;
    void ReadXml(IXMLDOMNode* element);
  };
  struct Made {
    ComPtr<IPropertySet> own;
    ComPtr<IPluginMethod> method;
    bool is_builtin = false;
  };
  static void Configure(const Made& made, IPropertySet* of_locator);
  void DropUnused();

  std::vector<Declaration> declarations_;
  std::atomic<bool> has_custom_ = false;
  std::mutex lock_;  // of those below
  std::vector<Made> made_;
  size_t sweep_at_ = 64;  // the count at which unused methods are dropped
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_PLUGIN_METHODS_H_
