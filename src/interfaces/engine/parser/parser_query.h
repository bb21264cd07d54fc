// The parser of one locator definition: it takes a request, and hands out candidates through its
// interface IQuery.
//
//   HRESULT hr = parser->ParseText(u"150 Main St, Newton", VARIANT_FALSE, VARIANT_FALSE);
//   if (Failed(hr)) return hr;
//   ComPtr<IQuery> candidates = parser.As<IQuery>();
//
// One request at a time; another thread takes a clone.
#ifndef INTERFACES_ENGINE_PARSER_PARSER_QUERY_H_
#define INTERFACES_ENGINE_PARSER_PARSER_QUERY_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IConfiguration;
struct IDatabaseRecord;
struct IEnvelope;
struct IField;
struct IFields;
struct IPoint;
struct IPropertySet;
namespace LE {
class VirtualRecordBase;
}

struct IParserQuery : IUnknown {
  static constexpr GUID kIid = Uuid("C1D3A5D2-FAAD-43E7-90F0-EF047627CF1D");
  virtual HRESULT CreateInputFields(IFields** out) = 0;
  virtual HRESULT CreateDefaultInputField(IField** out) = 0;
  virtual HRESULT CreateRecognizedNames(IPropertySet** out) = 0;
  // Only the record's id is read. One beyond the index gives no candidate.
  virtual HRESULT CandidateFromRecord(IDatabaseRecord* record) = 0;
  // `best_only` keeps only the candidates of the best score, `exact_only` allows no misspelling.
  virtual HRESULT ParseText(const char16_t* text, VARIANT_BOOL best_only,
                            VARIANT_BOOL exact_only) = 0;
  virtual HRESULT ParseRecord(IPropertySet* address, VARIANT_BOOL best_only,
                              VARIANT_BOOL exact_only) = 0;
  // What lies near a point {x, y}, by a method of the definition; distances in the units of its
  // coordinates. S_FALSE: nothing.
  virtual HRESULT ReverseGeocode(const char16_t* method, const double* point,
                                 double search_distance, double maximum_distance) = 0;
  // Gives a symbol of the grammar other words, written one after the other between separators.
  virtual HRESULT DefineSymbol(const char16_t* name, const char16_t* words,
                               const char16_t* separators) = 0;
  virtual HRESULT Clone(IParserQuery** out) = 0;
  virtual HRESULT GetVirtualRecord(LE::VirtualRecordBase** out) = 0;  // no reference added
  // For all requests until the next call. The extent and the location may be null.
  virtual HRESULT SetSearchArea(IEnvelope* extent, IPoint* location, double distance) = 0;
  // The label of every record, into the file `path` and others beside it. All texts but the path
  // may be null.
  virtual HRESULT BuildSuggestionData(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                                      const char16_t* path, const char16_t* suffix,
                                      const char16_t* format_name, const char16_t* id_field,
                                      VARIANT_BOOL formatter_mode, VARIANT_BOOL quiet,
                                      uint32_t* empty_labels) = 0;
  virtual HRESULT BuildSuggestionLabels(VARIANT_BOOL house_numbers, uint32_t record,
                                        VARIANT_BOOL formatter_mode, IPropertySet** out) = 0;
  virtual HRESULT GenerateCandidates() = 0;  // called by the parser for each complete parse
};

struct IParserPersist : IUnknown {
  static constexpr GUID kIid = Uuid("AAC80E60-C2A3-4ECE-9220-04DFAC9042F8");
  virtual HRESULT Load(IConfiguration* definition, bool preload) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PARSER_PARSER_QUERY_H_
