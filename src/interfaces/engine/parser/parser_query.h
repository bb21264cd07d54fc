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
#include <functional>

#include "platform/com/com.h"
#include "platform/core/text.h"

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

// What suggestions show of a record: its address without the house number, for which the user types
// another one. Places count from the first unit of the text; 0xFFFF: it has none.
struct SRecordLabel {
  String text;  // empty: the record has no label
  uint16_t house_number = 0xFFFF;
  uint16_t postal_code = 0xFFFF, postal_code_length = 0xFFFF;
  uint64_t feature = 0;  // records of one feature have the same; 0: it stands for itself

  // As it is stored: the place in the low byte, the length in the high one; 0xFFFF: it has none that
  // fits.
  uint16_t GetPostalCodeSpan() const {
    const bool fits = postal_code < 0xFF && postal_code_length < 0xFF;
    return fits ? static_cast<uint16_t>(postal_code | postal_code_length << 8) : uint16_t{0xFFFF};
  }
};
using LabelReceiver = std::function<void(const SRecordLabel&)>;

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
  virtual HRESULT Reserved() { return E_NOTIMPL; }  // keeps the place of those behind it
  virtual HRESULT BuildSuggestionLabels(VARIANT_BOOL house_numbers, uint32_t record,
                                        VARIANT_BOOL formatter_mode, IPropertySet** out) = 0;
  virtual HRESULT GenerateCandidates() = 0;  // called by the parser for each complete parse
  // Hands out the label of every record, in their order. All texts may be null.
  virtual HRESULT BuildSuggestionData(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                                      const char16_t* suffix, const char16_t* format_name,
                                      const char16_t* id_field, VARIANT_BOOL formatter_mode,
                                      const LabelReceiver& receive) = 0;
};

struct IParserPersist : IUnknown {
  static constexpr GUID kIid = Uuid("AAC80E60-C2A3-4ECE-9220-04DFAC9042F8");
  virtual HRESULT Load(IConfiguration* definition, bool preload) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PARSER_PARSER_QUERY_H_
