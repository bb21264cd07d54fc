// The reference data as the index wants it: records of the fields that the definition declares, and
// which of them get dictionaries, relationships and spatial indexes.
#ifndef ENGINE_DEFINITION_REF_DATA_QUERY_H_
#define ENGINE_DEFINITION_REF_DATA_QUERY_H_

#include "engine/definition/mapping_schema.h"
#include "interfaces/engine/definition/ref_data_description.h"
#include "interfaces/engine/definition/string_enum.h"

namespace Vrel {

namespace LE {

// A field of the definition. Stored ones come first and have the same numbers in the index.
struct FieldEntry {
  enum State : uint8_t { kStored, kVirtual, kNotStored };
  String name;
  String grammar_ref;
  std::shared_ptr<const VirtualValueMethod> scoring_method;
  bool empty_fits = false;
  State state = kStored;
};
std::vector<FieldEntry> ListFields(const MappingSchema* first);

// Calls visit(schema) for each schema of a chain whose index declarations count.
template <class Visit>
void ForEachIndex(const MappingSchema* first, Visit&& visit) {
  for (const MappingSchema* schema = first; schema; schema = schema->base()) {
    visit(*schema);
    if (schema->index.override_base_schema) return;
  }
}
// Calls visit(dictionary, field) for the dictionaries of a chain. One whose field its schema does
// not have is refused.
template <class Visit>
void ForEachDictionary(const MappingSchema* first, Visit&& visit) {
  ForEachIndex(first, [&](const MappingSchema& schema) {
    for (const FieldReference& dictionary : schema.index.dictionaries) {
      const SchemaField* field = schema.FindField(dictionary.ref);
      if (!field) {
        Refuse(nullptr, {u"a dictionary of mapping schema %s refers to no field: %s", schema.name,
                         dictionary.ref});
      }
      visit(dictionary, *field);
    }
  });
}

class TransformedRDQuery final : public ComObject<IQuery, IRefDataDescription> {
 public:
  // A row whose values are the stored fields. Throws a StatusError.
  TransformedRDQuery(std::unique_ptr<ConversionRow> row, const MappingSchema* schema);

  struct SpatialIndex {
    int32_t field;
    String name;
    int64_t cells_per_x;
    int64_t cells_per_y;
  };
  const std::vector<SpatialIndex>& spatial_indexes() const { return spatial_indexes_; }

  HRESULT NextRecord() override { return row_->Next(); }
  HRESULT GetFieldCount(int32_t* out) override;
  HRESULT GetValue(int32_t field, VARIANT* out) override;
  HRESULT GetFieldName(int32_t field, BSTR* out) override;
  HRESULT GetFieldTypeName(int32_t field, BSTR* out) override;
  HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor) override;
  HRESULT GetCoordref(ICoordref** out) override;
  HRESULT GetExtent(ShapeExtent* out) override;
  HRESULT GetMemoryUsage(uint32_t*, uint32_t*, uint32_t*) override { return E_NOTIMPL; }
  HRESULT SetMemoryBudget(uint32_t) override { return E_NOTIMPL; }

  HRESULT GetDictionaryFieldPositions(ILongEnum** out) override;
  HRESULT GetDictionaryTypes(IStringEnum** out) override;
  HRESULT GetDictionarySeparatorLists(IStringEnum** out) override;
  HRESULT GetRelationshipFieldPositions(ILongEnumEnum** out) override;
  HRESULT GetReverseRelationshipFieldPositions(ILongEnum** out) override;

 private:
  const Value* At(int32_t field) const;  // null beyond the fields
  int32_t FindPosition(std::u16string_view name) const;
  void ListDictionaries(const MappingSchema* schema);
  void ListRelationships(const MappingSchema* schema);

  const std::unique_ptr<ConversionRow> row_;
  struct Dictionary {
    int32_t field;
    String type;
    String separators;
  };
  std::vector<Dictionary> dictionaries_;
  std::vector<std::vector<int32_t>> relationships_;
  std::vector<int32_t> reverse_relationship_;
  std::vector<SpatialIndex> spatial_indexes_;
};

// The records of the source's queries, taken through the schemas of its chain. Throws a
// StatusError.
std::unique_ptr<ConversionRow> CreateReferenceRow(const DataSource& source,
                                                  IConfiguration* definition,
                                                  const String& base_folder);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_REF_DATA_QUERY_H_
