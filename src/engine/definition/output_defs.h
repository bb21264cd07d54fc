// The fields of an answer: their description for hosts, and their values for each candidate.
//
//   <outputs>
//     <output component="Shape" type="geometry"/>
//     <output component="Score" type="float" decimal_digits="2"/>
//     <output ref="Town" type="string" length="60" batch_mode="false"/>
//     <output name="Label" type="string" length="200"><format_ref ref="one"/></output>
//   </outputs>
//
//   LE::OutputDefs outputs;                                // one for each parser
//   if (HRESULT hr = definition->ReadOutputs(&outputs); Failed(hr)) return hr;
//   outputs.CreateFields(true, geometry_definition, fields.Out());
//   outputs.WriteCandidateValues(candidate, true, row);
//
// A candidate at a crossing has no record of its own but those of two streets: its fields from the
// reference data come twice, as "Town1" and "Town2".
#ifndef ENGINE_DEFINITION_OUTPUT_DEFS_H_
#define ENGINE_DEFINITION_OUTPUT_DEFS_H_

#include <deque>

#include "engine/definition/candidate_formatter.h"
#include "platform/data/fields.h"

namespace Vrel {

struct IDataFieldsInfo;

namespace LE {

struct OutputDef {
  // The field's type and its values' kind are those of `ref` in the reference data.
  static constexpr int32_t kFromData = -1;

  bool batch_mode = true;      // whether single answers and tables have the field
  bool candidate_mode = true;  // whether lists of candidates do
  bool enabled = true;         // when false, rows and descriptions leave the field out
  String name;
  String alias;
  String ref;                       // the reference field of kFromData
  int32_t field_type = kFieldText;  // a FieldType, or kFromData
  int32_t length = 50;
  uint16_t value_type = VT_BSTR;
  bool tells_of_record = false;   // a field of it, or how far along its line the house is
  VirtualValue* value = nullptr;  // owned by the list; null: the text of the format
  std::unique_ptr<CandidateFormatter> format;
  String selector;              // a boolean property of the locator that switches the field on
  int32_t decimal_digits = -1;  // -1: all
  // For shapes that are written in other coordinates than those of the index; else null.
  ComPtr<IGeometryDefinition> geometry;

  // `suffix` goes behind both names.
  HRESULT CreateField(std::u16string_view suffix, IField** out) const;
  bool IsWritten(bool for_candidates) const {
    return enabled && (for_candidates ? candidate_mode : batch_mode);
  }
  // One of the fields that a crossing has twice.
  bool IsPaired() const { return tells_of_record && field_type != kFieldGeometry; }
};

// The coordinates that the last shape among the `output` children of the element names, or null. The
// element may be null. Throws a StatusError.
ComPtr<ICoordref> FindNamedReference(IXMLDOMNode* element);

class OutputDefs : public VirtualRecordBase {
 public:
  // The `output` children of the element, which may be null. Throws a StatusError.
  void ReadOutputs(IXMLDOMNode* element, IConfiguration* definition);
  void Clear();
  // Hosts and binds all values; those of formats may lack their fields and are then empty. Throws a
  // StatusError.
  void BindOutputs(IConfiguration* definition, const StringArray& field_names);
  // Enables what the locator's properties switch on. ReadOutputs of a definition does it; call it
  // again when they change.
  void Select(IPropertySet* properties);
  // Gives the fields of kFromData the types that the index knows.
  HRESULT ResolveTypes(IDataFieldsInfo* fields);

  // A text field with a property of the candidate, to be bound by BindOutputs.
  OutputDef& AddComponent(String component, int32_t length);
  std::deque<OutputDef>& outputs() { return outputs_; }
  const std::deque<OutputDef>& outputs() const { return outputs_; }
  const OutputDef* Find(std::u16string_view name) const;

  // The fields of an answer. Shape fields get `geometry`, without it they are left out.
  HRESULT CreateFields(bool for_candidates, IGeometryDefinition* geometry, IFields** out) const;
  // The same for crossings, with the paired fields twice.
  HRESULT CreateFilteredFields(IGeometryDefinition* geometry, IFields** out) const;

  // The values of one candidate under the names of the fields. A value that cannot be computed is
  // empty; an unreadable index, lack of memory and what `row` refuses are failures.
  HRESULT WriteCandidateValues(IUnknown* candidate, bool for_candidates, IPropertySet* row);

 private:
  enum Filter { kAll, kPaired, kUnpaired };
  static bool Accepts(Filter filter, const OutputDef& output) {
    return filter == kAll || output.IsPaired() == (filter == kPaired);
  }
  void ReadOutput(IXMLDOMNode* element, IConfiguration* definition, OutputDef* output);
  HRESULT AddFields(bool for_candidates, Filter filter, std::u16string_view suffix,
                    IGeometryDefinition* geometry, IFieldsEdit* fields) const;
  HRESULT WriteValues(Candidate* candidate, bool for_candidates, Filter filter,
                      std::u16string_view suffix, IPropertySet* row);
  HRESULT GetOutputValue(const OutputDef& output, Candidate* candidate, Variant* out);

  std::deque<OutputDef> outputs_;
};

// Rounds a value to `digits` (-1: not) and converts it to `kind`, as an output writes it. It
// becomes empty when it does not convert.
void FormatOutputValue(int32_t digits, uint16_t kind, Variant* value);
// Rounds halves away from zero.
double RoundToDigits(double value, int32_t digits);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_OUTPUT_DEFS_H_
