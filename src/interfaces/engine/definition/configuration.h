// A loaded locator definition: where its reference data is, what its index holds, how inputs are
// read and candidates written.
//
//   if (HRESULT hr = definition->LoadFromFile(path); Failed(hr)) return hr;
//   definition->SetProperties(locator_properties);      // merge them right after this call
//
// Loaded once, then set up by its locator; afterwards it is only read.
#ifndef INTERFACES_ENGINE_DEFINITION_CONFIGURATION_H_
#define INTERFACES_ENGINE_DEFINITION_CONFIGURATION_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ICharacterEquivalencyTable;
struct ICoordref;
struct IPluginMethod;
struct IPropertySet;
struct IQuery;
struct IRankingStrategy;
struct IStandardizer;
struct IStanParser;
struct IStringEnum;
struct IUnknownEnum;
struct IVirtualRow;
struct IWorkspaceName;
struct IXMLDOMNode;
namespace LE {
class CandidateFormatter;
class OutputDefs;
}  // namespace LE

struct IConfiguration : IUnknown {
  static constexpr GUID kIid = Uuid("8269824B-1DEB-461C-9921-7103632E7F2E");
  enum DataSourceMode : int32_t {
    kNoSource = 0,
    kLive = 1,
    kIndexed = 2,
  };

  virtual HRESULT LoadFromFile(const char16_t* path) = 0;
  // `style` names reference data of the definition, or is null. Includes are not resolved.
  virtual HRESULT LoadFromDocument(IXMLDOMNode* document, const char16_t* style) = 0;
  virtual HRESULT LoadFromString(const char16_t* xml) = 0;
  virtual HRESULT Validate(const char16_t* schema_path) = 0;  // logs faults, does not return them
  virtual HRESULT GetDocument(IXMLDOMNode** out) = 0;         // null before loading

  // The reference data. Lists "per field" go with GetFieldNames.
  virtual HRESULT GetRefDataDescription(IQuery** out) = 0;  // an IRefDataDescription, too
  virtual HRESULT GetFieldNames(IStringEnum** out) = 0;
  virtual HRESULT GetFieldGrammarRefs(IStringEnum** out) = 0;  // per field
  virtual HRESULT CreateVirtualRow(IVirtualRow** out) = 0;
  virtual HRESULT CreateVirtualReverseRow(IVirtualRow** out) = 0;
  virtual HRESULT GetDictionaryGrammarRefs(IStringEnum** out, bool searchable) = 0;
  virtual HRESULT GetFieldSeparatorLists(IStringEnum** out) = 0;  // per field; " ": no dictionary
  virtual HRESULT GetFieldSearchModes(IStringEnum** out) = 0;     // per field; "": no dictionary
  virtual HRESULT CreateDictionaryFieldQuery(int32_t field, IQuery** out, BSTR* table,
                                             BSTR* object_id_field) = 0;

  // Properties: the definition's own set, not a copy.
  virtual HRESULT GetPropertySet(IPropertySet** out) = 0;
  // Null allowed. Methods that were configured before stay as they are.
  virtual HRESULT SetProperties(IPropertySet* properties) = 0;
  // Kept as a copy, "Locator.SpatialReference"; one with equal content changes nothing.
  virtual HRESULT SetSpatialReference(ICoordref* reference) = 0;
  virtual HRESULT GetSpatialReference(ICoordref** out) = 0;  // never set: E_UNEXPECTED

  // An unknown name gives E_FAIL, here and in the next one.
  virtual HRESULT CreatePluginMethod(const char16_t* name, IPropertySet* properties,
                                     IPluginMethod** out) = 0;
  virtual HRESULT GetReverseGeocodingMethod(const char16_t* name, bool* use_spatial_search,
                                            IPluginMethod** method_or_null) = 0;
  virtual HRESULT GetDataSourceMode(int32_t* out) = 0;  // a DataSourceMode
  virtual HRESULT Reserved() = 0;  // E_NOTIMPL: keeps the place of those behind it
  virtual HRESULT GetDataSourceName(IWorkspaceName** out) = 0;
  virtual HRESULT CreateNormalizer(int32_t field, IStandardizer** out) = 0;
  virtual HRESULT GetMinimumMatchScore(double* out) = 0;
  virtual HRESULT GetSpellingSensitivity(double* out) = 0;
  // E_FAIL when the definition standardizes nothing.
  virtual HRESULT CreateStandardizer(bool for_building, IStanParser** out) = 0;
  // By name; the parser asks for "default" and "scoring".
  virtual HRESULT GetCharacterEquivalencyTable(const char16_t* name,
                                               ICharacterEquivalencyTable** out) = 0;
  // The input field that searches this field's dictionary. S_FALSE: none.
  virtual HRESULT GetDictionaryInputField(const char16_t* field, BSTR* out) = 0;
  virtual HRESULT ReadOutputs(LE::OutputDefs* outputs) = 0;
  virtual HRESULT CreateRankingStrategy(IRankingStrategy** out) = 0;
  virtual HRESULT GetUnmappedFieldRefs(IStringEnum** out) = 0;  // fields that no table holds
  // Without a name "format_completer_label". It belongs to the definition. S_FALSE: none.
  virtual HRESULT FindCandidateFormatter(const char16_t* name,
                                         const LE::CandidateFormatter** out) = 0;
  virtual HRESULT GetSpatialIndexDescs(
      IUnknownEnum** out) = 0;                              // of ISpatialIndexDesc. S_FALSE: none
  virtual HRESULT GetLanguageFieldIndex(int32_t* out) = 0;  // absent: -1 and S_FALSE
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_CONFIGURATION_H_
