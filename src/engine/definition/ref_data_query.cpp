/*
 * Lists the fields that a chain of mapping schemas declares, builds the chain of rows that yields
 * their values, and presents the records and the index declarations as a query. One numbering ties
 * these together: ListFields puts the stored fields first, CreateReferenceRow arranges the row's
 * values in that order, and TransformedRDQuery finds its positions in those values. The row must
 * therefore be cut down to the stored fields before the query is constructed, because the
 * constructor turns names into positions once. After that, stepping and restarting go straight to
 * the row, and GetValue reads what the row holds at the moment.
 */
#include "engine/definition/ref_data_query.h"

#include <algorithm>

#include "engine/definition/names.h"
#include "module/core/basic_enumerator.h"

namespace Vrel {

namespace LE {

// ---- Fields ------------------------------------------------------------------------------------

std::vector<FieldEntry> ListFields(const MappingSchema* first) {
  // The walk runs from the given schema towards its bases, so the first schema that stores a name
  // settles its grammar, scoring method and empty_fits. A base can only withdraw the storing: if
  // the derived schema stores "City" and the base does not, the entry stays as kNotStored. The
  // other way round, the base adds it as kStored.
  std::vector<FieldEntry> fields;
  std::vector<const MappingSchema*> chain;
  for (const MappingSchema* schema = first; schema; schema = schema->base()) {
    chain.push_back(schema);
    for (const SchemaField& field : schema->fields) {
      FieldEntry* entry = FindByName(fields, &FieldEntry::name, field.name);
      if (entry) {
        if (!field.store) entry->state = FieldEntry::kNotStored;
      } else if (field.store) {
        fields.push_back({field.name, field.grammar_ref, field.scoring_method, field.empty_fits});
      }
    }
  }
  // Computed fields are marked once the list is complete, since a derived schema may compute a
  // field that only a base stores. The mark also replaces kNotStored.
  for (auto schema = chain.rbegin(); schema != chain.rend(); ++schema) {
    for (const ComPtr<VirtualField>& computed : (*schema)->virtual_fields) {
      FieldEntry* entry = FindByName(fields, &FieldEntry::name, computed->base_ref());
      if (entry) entry->state = FieldEntry::kVirtual;
    }
  }
  // The partition is stable because a position here becomes a field number. With A stored, B
  // virtual and C stored, the result is A, C, B, and C gets number 1.
  std::stable_partition(fields.begin(), fields.end(),
                        [](const FieldEntry& field) { return field.state == FieldEntry::kStored; });
  return fields;
}

// ---- Records -----------------------------------------------------------------------------------

std::unique_ptr<ConversionRow> CreateReferenceRow(const DataSource& source,
                                                  IConfiguration* definition,
                                                  const String& base_folder) {
  std::unique_ptr<ConversionRow> row = source.CreateRow(base_folder);
  const MappingSchema* schema = source.schema();
  // Each schema wraps the row made so far, so the source's own schema converts a record first and
  // the last base of the chain is outermost.
  for (; schema; schema = schema->base()) {
    row = std::make_unique<MappingSchema::OneToMultipleRow>(*schema, definition, std::move(row));
  }

  // The index numbers its fields as the field list does, so none may be missing.
  std::vector<Value*> values;
  for (const FieldEntry& field : ListFields(source.schema())) {
    if (field.state != FieldEntry::kStored) continue;
    values.push_back(row->FindField(field.name));
    if (!values.back()) Refuse(nullptr, {u"the reference data gives no value for %s", field.name});
  }
  // This replaces only the outermost row's list of pointers. Values left out of it stay alive in
  // the rows that own them, so values that read from them keep working.
  row->SetValues(std::move(values));
  return row;
}

// ---- The query ---------------------------------------------------------------------------------

TransformedRDQuery::TransformedRDQuery(std::unique_ptr<ConversionRow> row,
                                       const MappingSchema* schema)
    : row_(std::move(row)) {
  // Dictionaries come first: ListRelationships looks its fields up among them and would refuse
  // each stored field if the list were still empty.
  ListDictionaries(schema);
  ListRelationships(schema);
}

void TransformedRDQuery::ListDictionaries(const MappingSchema* schema) {
  // A dictionary on a field that is not stored, or that has no value in the row, is passed over
  // without an error, and so is its spatial index.
  ForEachDictionary(schema, [&](const FieldReference& dictionary, const SchemaField& field) {
    const int32_t position = FindPosition(dictionary.ref);
    if (!field.store || position < 0) return;
    dictionaries_.push_back({position, dictionary.type, dictionary.separator_list});
    if (dictionary.spatial_index) {
      spatial_indexes_.push_back(
          {position, dictionary.ref, dictionary.cells_per_x, dictionary.cells_per_y});
    }
  });
}

void TransformedRDQuery::ListRelationships(const MappingSchema* first) {
  ForEachIndex(first, [&](const MappingSchema& schema) {
    for (const std::vector<FieldReference>& relationship : schema.index.relationships) {
      if (relationship.empty()) {
        Refuse(nullptr, {u"a relationship of mapping schema %s names no field", schema.name});
      }
      std::vector<int32_t> positions;
      bool is_virtual = false;  // a relationship with a computed field is not in the index
      for (const FieldReference& reference : relationship) {
        positions.push_back(FindPosition(reference.ref));
        if (positions.back() >= 0) {
          // Relationships link dictionary entries, so a field with a position must have a
          // dictionary as well; otherwise the whole definition is refused.
          if (std::ranges::find(dictionaries_, positions.back(), &Dictionary::field) !=
              dictionaries_.end()) {
            continue;
          }
          Refuse(nullptr,
                 {u"a relationship of mapping schema %s names a field without a dictionary: %s",
                  schema.name, reference.ref});
        }
        // The row has no value of this name, so the position just added is -1. A name unknown to
        // the schema is refused, while a computed field only marks the relationship to be dropped.
        // With City at 0 and a computed Full, the positions 0, -1 are discarded. The loop still
        // runs to the end, so a wrong name after Full is refused too.
        const SchemaField* field = schema.FindField(reference.ref);
        if (!field) {
          Refuse(nullptr, {u"a relationship of mapping schema %s refers to no field: %s",
                           schema.name, reference.ref});
        }
        is_virtual = is_virtual || field->virtualized;
      }
      if (!is_virtual) relationships_.push_back(std::move(positions));
    }
    // Unlike above, a name without a position is simply left out here, and no dictionary is
    // required.
    for (const FieldReference& reference : schema.index.reverse_relationship) {
      const int32_t position = FindPosition(reference.ref);
      if (position >= 0) reverse_relationship_.push_back(position);
    }
  });
}

const Value* TransformedRDQuery::At(int32_t field) const {
  const std::vector<Value*>& values = row_->values();
  // The sign is tested before the cast, which would turn -1 into a huge index.
  return field >= 0 && static_cast<size_t>(field) < values.size() ? values[field] : nullptr;
}

int32_t TransformedRDQuery::FindPosition(std::u16string_view name) const {
  const std::vector<Value*>& values = row_->values();
  const auto* const found = FindByName(values, &Value::name, name);
  // The match points into the vector's own storage, so its distance from the start is the field
  // number.
  return found ? static_cast<int32_t>(found - values.data()) : -1;
}

HRESULT TransformedRDQuery::GetFieldCount(int32_t* out) {
  return HandOut(static_cast<int32_t>(row_->values().size()), out);
}

HRESULT TransformedRDQuery::GetValue(int32_t field, VARIANT* out) {
  // The caller must pass an initialized VARIANT, since both calls below release what it held. A
  // field number out of range is no failure: it gives an empty value and S_OK.
  if (!out) return E_POINTER;
  const Value* value = At(field);
  if (value) return VariantCopy(out, &value->GetValueRef());
  VariantClear(out);
  return S_OK;
}

HRESULT TransformedRDQuery::GetFieldName(int32_t field, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Value* value = At(field);
  return value ? HandOut(value->name(), out) : S_OK;
}

HRESULT TransformedRDQuery::GetFieldTypeName(int32_t field, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Value* value = At(field);
  return value ? HandOut(value->type(), out) : S_OK;
}

HRESULT TransformedRDQuery::Execute(const char16_t* condition, IRealRecordsProgressor* progressor) {
  return row_->Execute(condition, progressor);
}

HRESULT TransformedRDQuery::GetCoordref(ICoordref** out) { return row_->GetCoordref(out); }

HRESULT TransformedRDQuery::GetExtent(ShapeExtent* out) { return row_->GetExtent(out); }

// ---- The index ---------------------------------------------------------------------------------

HRESULT TransformedRDQuery::GetDictionaryFieldPositions(ILongEnum** out) {
  // This list and the next two run in parallel: the nth position, type and separator list describe
  // the same dictionary.
  return HandOutItems(dictionaries_, out, &Dictionary::field);
}
HRESULT TransformedRDQuery::GetDictionaryTypes(IStringEnum** out) {
  return HandOutItems(dictionaries_, out, &Dictionary::type);
}
HRESULT TransformedRDQuery::GetDictionarySeparatorLists(IStringEnum** out) {
  return HandOutItems(dictionaries_, out, &Dictionary::separators);
}
HRESULT TransformedRDQuery::GetRelationshipFieldPositions(ILongEnumEnum** out) {
  return HandOutItems(relationships_, out, [](const std::vector<int32_t>& relationship) {
    ComPtr<ILongEnum> positions;
    Check(HandOutItems(relationship, positions.Out()));
    return positions;
  });
}
HRESULT TransformedRDQuery::GetReverseRelationshipFieldPositions(ILongEnum** out) {
  return HandOutItems(reverse_relationship_, out);
}

}  // namespace LE

}  // namespace Vrel
