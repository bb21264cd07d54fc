// What an index asks a locator's definition for.
//
//   auto definition = MakeObject<TestDefinition>();
//   definition->separators = {u" ", u" -"};             // by field
//   definition->properties->SetProperty(u"L2NumThreads", …);
#ifndef TESTS_INDEX_TEST_DEFINITION_H_
#define TESTS_INDEX_TEST_DEFINITION_H_

#include "interfaces/engine/definition/configuration.h"
#include "module/core/basic_enumerator.h"
#include "platform/data/property_set.h"
#include "platform/xml/xml.h"

namespace Vrel {

// Answers from its public fields, which a test sets before or between calls: field separators,
// search modes, the property set and the document. The other calls return E_NOTIMPL and leave
// their outputs untouched, so code that starts to ask for more meets a failing HRESULT here and
// not made-up data.
class TestDefinition final : public ComObject<IConfiguration> {
 public:
  // Handed out in this order, with empty strings and duplicates kept, because List does not
  // filter. An empty array gives an enumerator to which nothing was added, not an error.
  StringArray separators;
  StringArray search_modes;
  ComPtr<IPropertySet> properties;
  // Read by GetFieldSearchModes alone, so the separators can still be listed while this holds an
  // error.
  HRESULT failure = S_OK;  // of the search modes
  ComPtr<IXMLDOMNode> document;

  HRESULT GetFieldSeparatorLists(IStringEnum** out) override { return List(separators, out); }
  // An error in failure comes back before out is touched. The caller must therefore look at the
  // HRESULT before it uses the enumerator.
  HRESULT GetFieldSearchModes(IStringEnum** out) override {
    return Failed(failure) ? failure : List(search_modes, out);
  }
  // The caller gets the very object that the field holds, so properties set later through the
  // field are visible to it as well.
  HRESULT GetPropertySet(IPropertySet** out) override { return properties.CopyTo(out); }

  // The loaders refuse and fill nothing: state gets in through the fields, so LoadFromDocument has
  // no influence on what GetDocument returns.
  HRESULT LoadFromFile(const char16_t*) override { return E_NOTIMPL; }
  HRESULT LoadFromDocument(IXMLDOMNode*, const char16_t*) override { return E_NOTIMPL; }
  HRESULT LoadFromString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT Validate(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetDocument(IXMLDOMNode** out) override { return document.CopyTo(out); }
  HRESULT GetRefDataDescription(IQuery**) override { return E_NOTIMPL; }
  HRESULT GetFieldNames(IStringEnum**) override { return E_NOTIMPL; }
  HRESULT GetFieldGrammarRefs(IStringEnum**) override { return E_NOTIMPL; }
  HRESULT CreateVirtualRow(IVirtualRow**) override { return E_NOTIMPL; }
  HRESULT CreateVirtualReverseRow(IVirtualRow**) override { return E_NOTIMPL; }
  HRESULT GetDictionaryGrammarRefs(IStringEnum**, bool) override { return E_NOTIMPL; }
  HRESULT CreateDictionaryFieldQuery(int32_t, IQuery**, BSTR*, BSTR*) override { return E_NOTIMPL; }
  // Refused too, so the set that GetPropertySet hands out changes only through the field.
  HRESULT SetProperties(IPropertySet*) override { return E_NOTIMPL; }
  HRESULT SetSpatialReference(ICoordref*) override { return E_NOTIMPL; }
  HRESULT GetSpatialReference(ICoordref**) override { return E_NOTIMPL; }
  HRESULT CreatePluginMethod(const char16_t*, IPropertySet*, IPluginMethod**) override {
    return E_NOTIMPL;
  }
  HRESULT GetReverseGeocodingMethod(const char16_t*, bool*, IPluginMethod**) override {
    return E_NOTIMPL;
  }
  HRESULT GetDataSourceMode(int32_t*) override { return E_NOTIMPL; }
  HRESULT GetCandidateFormatter(IXMLDOMNode*, LE::CandidateFormatter**) override {
    return E_NOTIMPL;
  }
  HRESULT GetDataSourceName(IWorkspaceName**) override { return E_NOTIMPL; }
  HRESULT CreateNormalizer(int32_t, IStandardizer**) override { return E_NOTIMPL; }
  HRESULT GetMinimumMatchScore(double*) override { return E_NOTIMPL; }
  HRESULT GetSpellingSensitivity(double*) override { return E_NOTIMPL; }
  HRESULT CreateStandardizer(bool, IStanParser**) override { return E_NOTIMPL; }
  HRESULT GetCharacterEquivalencyTable(const char16_t*, ICharacterEquivalencyTable**) override {
    return E_NOTIMPL;
  }
  HRESULT GetDictionaryInputField(const char16_t*, BSTR*) override { return E_NOTIMPL; }
  HRESULT ReadOutputs(LE::OutputDefs*) override { return E_NOTIMPL; }
  HRESULT CreateRankingStrategy(IRankingStrategy**) override { return E_NOTIMPL; }
  HRESULT GetUnmappedFieldRefs(IStringEnum**) override { return E_NOTIMPL; }
  HRESULT FindCandidateFormatter(const char16_t*, LE::CandidateFormatter**) override {
    return E_NOTIMPL;
  }
  HRESULT GetSpatialIndexDescs(IUnknownEnum**) override { return E_NOTIMPL; }
  HRESULT GetLanguageFieldIndex(int32_t*) override { return E_NOTIMPL; }

 private:
  // Builds a new enumerator at each call, so callers share no reading position and a change to the
  // array shows in the next call. The local pointer gives up its reference on return; the one made
  // by CopyTo belongs to the caller.
  static HRESULT List(const StringArray& texts, IStringEnum** out) {
    auto list = MakeObject<LE::BasicEnumerator<IStringEnum>>();
    for (const String& text : texts) list->Add(text);
    return list.CopyTo(out);
  }
};

}  // namespace Vrel

#endif  // TESTS_INDEX_TEST_DEFINITION_H_
