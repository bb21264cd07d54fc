// Styles: each says how a locator is made from one kind of reference data, such as streets with
// house numbers on two sides. They are written down in template files, locator definitions with a
// list of styles in place of the reference data:
//
//   <locators><locator>
//     <name>Sample</name> … <inputs/> <mapping_schemas/> <grammar/> …
//     <ref_data_styles>
//       <ref_data_style>
//         <name>Ranges</name><type>Streets</type><priority>3</priority><desc>Streets …</desc>
//         <table_roles>…</table_roles>                      see styles/table_role_info.h
//         <data_source>…</data_source>                      its queries, without tables and columns
//       </ref_data_style>
//     </ref_data_styles>
//   </locator></locators>
//
// What a style has of its own inputs, multiline_grammar and categories takes the place of the
// template's.
//
//   ComPtr<IUnknownEnum> styles;
//   ComPtr<IUnknown> style;
//   if (HRESULT hr = LE::ParseLocatorXml(path, styles.Out()); Failed(hr)) return hr;
//   styles->Next(style.Out());                                         // "Sample - Ranges"
//   // … assign a dataset to each table of IReferenceDataTables, then:
//   workspace->AddLocator(u"Town", style.As<ILocator>().Get(), nullptr, tracker, locator.Out());
//
// The workspace hands the style its name and properties, sends it OnCreate, and stores what
// UpdateMetadata then writes as the definition of the new locator.
#ifndef LOCATORS_STYLE_REF_DATA_STYLE_H_
#define LOCATORS_STYLE_REF_DATA_STYLE_H_

#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/locators/create_loc_style.h"
#include "locators/base/orimund_locator_base.h"

namespace Vrel {

namespace LE {

// The styles of a template file, its includes resolved: RefDataStyle objects. E_FAIL for a file
// that cannot be read or has no styles.
HRESULT ParseLocatorXml(const char16_t* path, IUnknownEnum** out);
// The same from a document, which nobody may change afterwards.
HRESULT ReadRefDataStyles(IXMLDOMNode* document, IUnknownEnum** out);

class RefDataStyle final : public WithFaces<OrimundLocatorBase, ILocatorStyle, IGeocodingOutputs> {
 public:
  using WithFaces::WithFaces;

  // Reads one `ref_data_style`, the one at `place` in its list. Throws a StatusError.
  void ReadXml(IXMLDOMNode* document, const String& template_name, IXMLDOMNode* element,
               size_t place);

  // The text without a language; the others stay.
  HRESULT SetDescription(const char16_t* text) override;
  HRESULT GetOutputFields(IFields** out) override;

  // Makes a locator over the assigned tables: its definition, and its index in the workspace. After
  // a failure the style is as before and no file is left. E_FAIL when a required table or a
  // column of a required field is missing. May be called again, for another locator.
  HRESULT OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                   ITrackCancel* tracker) override;
  // These do nothing: a style stores nothing beside its entry.
  HRESULT OnDelete(int32_t) override { return S_OK; }
  HRESULT OnRename(const char16_t*, int32_t) override { return S_OK; }
  HRESULT OnCopy(ILocatorWorkspace*, const char16_t*, IPropertySet*, const char16_t*,
                 ITrackCancel*) override {
    return S_OK;
  }

  // A copy of the document that holds the definition of the locator that was just made, once, and
  // else the template with this style alone.
  HRESULT UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                         IPropertySet** out) override;

 protected:
  HRESULT Initialize() override;
  GUID ClassIdentifier() const override { return Uuid("5EC87827-40C2-4F02-8ABB-5128AFCA13EB"); }

 private:
  ComPtr<IXMLDOMNode> MakeDefinition();
  ComPtr<IXMLDOMNode> MakeOwnTemplate() const;
  void WriteTableRoles(IXMLDOMNode* table_roles);
  void WriteDescription(IXMLDOMNode* locator);

  KeyedText texts_;  // the description, in all languages
  String style_name_;
  String style_type_;
  String style_priority_ = u"0";
  ComPtr<IXMLDOMNode> template_;  // shared by the styles of a file, never changed
  size_t place_ = 0;              // in its list
  ComPtr<IXMLDOMNode> made_;      // the definition of a locator, until it is stored
};

}  // namespace LE

}  // namespace Vrel

#endif  // LOCATORS_STYLE_REF_DATA_STYLE_H_
