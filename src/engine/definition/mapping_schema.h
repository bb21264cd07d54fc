// A mapping schema names the fields of one kind of reference data, and says what depends on them:
// how they are indexed, scored, ranked, placed and put out.
//
//   <mapping_schema name="two_sides" base="one_side"> … </mapping_schema>
//
// A schema that has a base computes the fields of the base from its own, once or several times for
// each record: a street with numbers on two sides becomes two records with numbers on one side.
//
//   fields L1 L2 LC R1 R2 RC  ──conversion 1──>  Start = L1, End = L2, Side = "L", Town = LC
//                             ──conversion 2──>  Start = R1, End = R2, Side = "R", Town = RC
//
// The chain of a schema is the schema itself, its base, the base of that, and so on. What the
// schemas of a chain may each declare is that of the first one that does.
// Reading throws a StatusError; afterwards a schema is only read, by any number of threads.
#ifndef ENGINE_DEFINITION_MAPPING_SCHEMA_H_
#define ENGINE_DEFINITION_MAPPING_SCHEMA_H_

#include "engine/definition/data_source.h"
#include "engine/definition/ranking_strategy.h"
#include "engine/definition/value.h"
#include "engine/definition/virtual_row.h"

namespace Vrel {

namespace LE {

struct SchemaField {
  String name;
  String grammar_ref;  // the symbol of the grammar that is scored against it
  bool required = true;
  bool store = true;
  bool empty_fits = false;                                   // an empty value fits any text
  bool virtualized = false;                                  // a schema above computes it
  std::shared_ptr<const VirtualValueMethod> scoring_method;  // null: none

  void ReadXml(IXMLDOMNode* element);
};

// A field in the declarations of the index.
struct FieldReference {
  String ref;
  String type;  // of a dictionary: "", "word", "ids"
  String separator_list = u" ";
  String search_mode;      // "TryIntegers", "OnlyIntegers"
  String input_field_ref;  // the input that is hidden when all keys are empty
  bool search = false;
  bool spatial_index = false;
  int32_t cells_per_x = 0;  // in 360 degrees
  int32_t cells_per_y = 0;  // in 180 degrees

  void ReadXml(IXMLDOMNode* element);
};

struct SchemaIndex {
  std::vector<FieldReference> dictionaries;
  std::vector<std::vector<FieldReference>> relationships;
  std::vector<FieldReference> reverse_relationship;
  bool override_base_schema = false;  // the declarations of the base do not count

  void ReadXml(IXMLDOMNode* element);
};

// Makes the place of an answer from the stored shape.
struct GeometryMethod {
  String selector;  // a boolean property of the locator that switches it on; empty: it always is
  VirtualValueMethod method;
};

class MappingSchema {
 public:
  using Conversion = std::vector<std::unique_ptr<Value>>;  // each named after what it fills

  void ReadXml(IXMLDOMNode* element);
  // Links the base, which has its own base already, and takes over what it declares.
  void InheritFrom(MappingSchema* base);
  // Only a schema with a base may convert or compute fields.
  bool IsConsistent() const;
  // For the schema that is in use: tells its bases which of their fields are computed. Another
  // schema with the same base may store them.
  void MarkVirtualized();

  // This one, then its bases.
  const MappingSchema* base() const { return base_; }
  const SchemaField* FindField(std::u16string_view name) const;
  const VirtualField* FindVirtualField(std::u16string_view name) const;

  String name;
  String base_name;
  std::vector<SchemaField> fields;  // its own, then those of the bases
  std::vector<Conversion> conversions;
  std::vector<ComPtr<VirtualField>> virtual_fields;
  std::optional<GeometryMethod> geometry_method;
  SchemaIndex index;
  ComPtr<IPropertySet> properties;
  ComPtr<IXMLDOMNode> outputs;
  ComPtr<IXMLDOMNode> reverse_geocoding;
  SelectionClause selection_clause;
  std::optional<RankingStrategy> ranking;

  class OneToMultipleRow;

 private:
  MappingSchema* base_ = nullptr;
};

// The records of the base that a schema makes of each record of its source. Has values of its own,
// so that several may read at the same time.
class MappingSchema::OneToMultipleRow final : public ConversionRow {
 public:
  // Throws a StatusError.
  OneToMultipleRow(const MappingSchema& schema, IConfiguration* definition,
                   std::unique_ptr<ConversionRow> source);
  HRESULT Next() override;
  HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor) override;
  // The next record is then made of a new one of the source.
  void SkipRemainingConversions() { current_ = conversions_.size(); }

 private:
  class OneToMultipleRowValue;

  std::vector<Conversion> conversions_;
  size_t current_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_MAPPING_SCHEMA_H_
