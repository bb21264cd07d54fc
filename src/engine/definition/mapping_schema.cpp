#include "engine/definition/mapping_schema.h"

#include <algorithm>

#include "engine/definition/names.h"

namespace Vrel {

namespace LE {

// ---- Reading -----------------------------------------------------------------------------------

void SchemaField::ReadXml(IXMLDOMNode* element) {
  name = RequiredAttribute(element, u"name");
  grammar_ref = Attribute(element, u"grammar_ref");
  ReadAttribute(element, u"required", &required);
  ReadAttribute(element, u"store", &store);
  ReadAttribute(element, u"empty_fits", &empty_fits);
  if (const ComPtr<IXMLDOMNode> scoring = FindOnlyChild(element, u"scoring_method")) {
    auto method = std::make_shared<VirtualValueMethod>();
    if (Try([&] { method->ReadXml(scoring.Get()); })) scoring_method = std::move(method);
  }
}

void FieldReference::ReadXml(IXMLDOMNode* element) {
  ref = RequiredAttribute(element, u"ref");
  ReadAttribute(element, u"search", &search);
  ReadAttribute(element, u"spatial_index", &spatial_index);
  if (spatial_index) {
    for (auto [name, cells] :
         {std::pair(u"cell_per_x", &cells_per_x), {u"cell_per_y", &cells_per_y}}) {
      RequiredAttribute(element, name);
      ReadAttribute(element, name, cells);
    }
  }
  input_field_ref = Attribute(element, u"input_field_ref");
  type = Attribute(element, u"type");
  separator_list = FindAttribute(element, u"separator_list").value_or(u" ");
  search_mode = Attribute(element, u"search_mode");
}

namespace {

std::vector<FieldReference> ReadReferences(IXMLDOMNode* element, const char16_t* name) {
  std::vector<FieldReference> references;
  ForEachChild(element, name,
               [&](IXMLDOMNode* child) { references.emplace_back().ReadXml(child); });
  return references;
}

void ReadGeometryMethod(IXMLDOMNode* element, std::optional<GeometryMethod>* out) {
  ComPtr<IXMLDOMNode> geometry;
  Check(FindChildElement(element, u"geometry", geometry.Out(), false));
  const ComPtr<IXMLDOMNode> method =
      FindUniqueChild(geometry ? geometry.Get() : element, u"get_geometry_method");
  if (!method) return;
  out->emplace().selector = Attribute(method.Get(), u"selector");
  (*out)->method.ReadXml(method.Get());
}

}  // namespace

void SchemaIndex::ReadXml(IXMLDOMNode* element) {
  dictionaries = ReadReferences(element, u"dictionary");
  ForEachChild(element, u"relationship", [&](IXMLDOMNode* child) {
    relationships.push_back(ReadReferences(child, u"field_ref"));
  });
  if (const ComPtr<IXMLDOMNode> reverse = FindUniqueChild(element, u"reverse_relationship")) {
    reverse_relationship = ReadReferences(reverse.Get(), u"field_ref");
  }
  ReadAttribute(element, u"override_base_schema", &override_base_schema);
}

void MappingSchema::ReadXml(IXMLDOMNode* element) {
  name = RequiredAttribute(element, u"name");
  base_name = Attribute(element, u"base");
  ForEachChild(FindOnlyChild(element, u"fields").Get(), u"field",
               [&](IXMLDOMNode* field) { fields.emplace_back().ReadXml(field); });
  ForEachChild(
      FindOnlyChild(element, u"conversions").Get(), u"conversion", [&](IXMLDOMNode* conversion) {
        Conversion& mappings = conversions.emplace_back();
        ForEachChild(conversion, u"mapping",
                     [&](IXMLDOMNode* mapping) { mappings.push_back(Value::ReadNamed(mapping)); });
      });
  ForEachChild(element, u"virtualize_field", [&](IXMLDOMNode* field) {
    virtual_fields.push_back(MakeObject<VirtualField>());
    virtual_fields.back()->ReadXml(field);
  });
  ReadGeometryMethod(element, &geometry_method);
  if (const ComPtr<IXMLDOMNode> node = FindUniqueChild(element, u"index")) {
    index.ReadXml(node.Get());
  }
  properties = NewPropertySet();
  ReadPropertyList(element, u"properties", properties.Get());
  outputs = FindUniqueChild(element, u"outputs");
  reverse_geocoding = FindUniqueChild(element, u"reverse_geocoding");
  selection_clause.ReadXml(element, u"selection_clause");
  if (const ComPtr<IXMLDOMNode> node = FindOnlyChild(element, u"ranking")) {
    ranking.emplace().ReadXml(node.Get());
  }
}

// ---- Chains ------------------------------------------------------------------------------------

const SchemaField* MappingSchema::FindField(std::u16string_view field) const {
  return FindByName(fields, &SchemaField::name, field);
}

bool MappingSchema::IsConsistent() const {
  return !base_name.empty() || (conversions.empty() && virtual_fields.empty());
}

const VirtualField* MappingSchema::FindVirtualField(std::u16string_view field) const {
  const auto* const found = FindByName(virtual_fields, &VirtualField::base_ref, field);
  return found ? found->Get() : nullptr;
}

void MappingSchema::InheritFrom(MappingSchema* base) {
  base_ = base;
  for (const Conversion& mappings : conversions) {
    for (const auto& value : mappings) {
      const MappingSchema* at = this;  // its own fields, then those of the whole chain
      while (at && !at->FindField(value->name())) at = at->base_;
      if (at) continue;
      Refuse(nullptr, {u"mapping schema %s fills a field that its base %s does not have: %s", name,
                       base->name, value->name()});
    }
  }
  auto is_converted = [&](const String& field) {
    return std::ranges::any_of(conversions, [&](const Conversion& mappings) {
      return FindByName(mappings, &Value::name, field) != nullptr;
    });
  };
  for (const SchemaField& inherited : base->fields) {
    if (FindField(inherited.name)) {
      Refuse(nullptr,
             {u"mapping schema %s and its base both have a field %s", name, inherited.name});
    }
    if (is_converted(inherited.name)) continue;
    SchemaField& field = fields.emplace_back(inherited);
    field.store = true;
    if (FindVirtualField(field.name)) field.virtualized = true;
  }
  properties = MergeProperties(properties.Get(), base->properties.Get());
  if (!selection_clause.is_given()) selection_clause = base->selection_clause;
}

void MappingSchema::MarkVirtualized() {
  for (const ComPtr<VirtualField>& computed : virtual_fields) {
    for (MappingSchema* schema = base_; schema; schema = schema->base_) {
      SchemaField* field = FindByName(schema->fields, &SchemaField::name, computed->base_ref());
      if (!field) break;
      field->virtualized = true;
    }
  }
  if (base_) base_->MarkVirtualized();
}

// ---- Records -----------------------------------------------------------------------------------

// A value that each conversion makes in its own way.
class MappingSchema::OneToMultipleRow::OneToMultipleRowValue final : public Value {
 public:
  OneToMultipleRowValue(const OneToMultipleRow& row, const String& name) : current_(row.current_) {
    SetName(name);
    for (const Conversion& mappings : row.conversions_) {
      const auto* const found = FindByName(mappings, &Value::name, name);
      values_.push_back(found ? found->get() : nullptr);
    }
  }
  const VARIANT& GetValueRef() const override {
    const Value* value = current_ < values_.size() ? values_[current_] : nullptr;
    return value ? value->GetValueRef() : value_.Get();
  }

 private:
  const size_t& current_;
  std::vector<const Value*> values_;  // null for a conversion that does not make it
};

MappingSchema::OneToMultipleRow::OneToMultipleRow(const MappingSchema& schema,
                                                  IConfiguration* definition,
                                                  std::unique_ptr<ConversionRow> source)
    : ConversionRow(std::move(source)) {
  for (const Conversion& mappings : schema.conversions) {
    Conversion& copies = conversions_.emplace_back();
    for (const auto& mapping : mappings) {
      copies.push_back(mapping->Clone());
      copies.back()->SetName(mapping->name());
      copies.back()->Bind(definition, source_.get());
    }
  }
  SkipRemainingConversions();
  for (const Conversion& mappings : conversions_) {
    for (const auto& mapping : mappings) {
      if (!FindField(mapping->name())) {
        AddOwned(std::make_unique<OneToMultipleRowValue>(*this, mapping->name()));
      }
    }
  }
  for (Value* value : source_->values()) {
    const SchemaField* field = schema.FindField(value->name());
    if (!FindField(value->name()) && (!field || field->store)) AddShared(value);
  }
  for (const SchemaField& field : schema.fields) {
    if (field.virtualized || field.required || FindField(field.name)) continue;
    AddOwned(std::make_unique<SimpleValue>())->SetName(field.name);
  }
}

HRESULT MappingSchema::OneToMultipleRow::Next() {
  if (current_ + 1 < conversions_.size()) {
    ++current_;
    return S_OK;
  }
  SkipRemainingConversions();  // so that a call after the end or a failure reads on in the source
  const HRESULT hr = ConversionRow::Next();
  if (hr != S_OK) return hr;
  for (const Conversion& mappings : conversions_) {
    for (const auto& mapping : mappings) {
      if (HRESULT refreshed = mapping->Refresh(); Failed(refreshed)) return refreshed;
    }
  }
  current_ = 0;
  return S_OK;
}

HRESULT MappingSchema::OneToMultipleRow::Execute(const char16_t* condition,
                                                 IRealRecordsProgressor* progressor) {
  SkipRemainingConversions();
  return ConversionRow::Execute(condition, progressor);
}

}  // namespace LE

}  // namespace Vrel
