#include "classic/integration/style_description.h"

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/simple_standardization.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/com/module.h"
#include "platform/core/create.h"
#include "platform/geoprocessing/values.h"

namespace Vrel {

namespace {

int32_t CountFields(IFields* fields) {
  int32_t count = 0;
  if (fields) Check(fields->GetCount(&count));
  return count;
}

String NameOfField(IFields* fields, int32_t index) {
  ComPtr<IField> field;
  BString name;
  Check(fields->GetField(index, field.Out()));
  Check(field->GetName(name.Out()));
  return name.Str();
}

}  // namespace

// ---- Roles in streams --------------------------------------------------------------------------

void RDTable::SetFields(IFields* new_fields) {
  std::vector<Variant> names(static_cast<size_t>(CountFields(new_fields)));
  fields = Owned(new_fields);
  default_names = std::move(names);
}

void RDTable::Save(IStream* stream, int version) const {
  Check(WriteString(stream, name));
  if (version >= 4) SaveNumber<VARIANT_BOOL>(stream, ToVariantBool(is_required));
  const int32_t filter_count = CountOf(filters.Get());
  SaveNumber(stream, filter_count);
  for (int32_t i = 0; i < filter_count; ++i) {
    ComPtr<IUnknown> filter;
    Check(filters.Get()->Element(i, filter.Out()));
    Check(SaveObject(stream, filter.Get(), false));
  }
  SaveNumber(stream, static_cast<int32_t>(default_names.size()));
  fields.Save(stream, version);
  for (const Variant& names : default_names) Check(SaveVariant(stream, names));
  mapped_table.Save(stream, version);
}

void RDTable::Load(IStream* stream, int version) {
  Check(ReadString(stream, &name));
  if (version >= 4) is_required = LoadNumber<VARIANT_BOOL>(stream) != 0;
  const auto filter_count = LoadNumber<int32_t>(stream);
  if (filter_count < 0) throw StatusError{E_FAIL};
  if (filter_count > 0 && version >= 2) {
    const ComPtr<IArray> loaded = NewArray();
    for (int32_t i = 0; i < filter_count; ++i) {  // a wrong count ends with the stream
      ComPtr<IClassIdentifier> filter;
      Check(LoadObject(stream, IClassIdentifier::kIid, reinterpret_cast<void**>(filter.Out())));
      if (!filter) throw StatusError{E_FAIL};
      Check(loaded->Add(filter.Get()));
    }
    filters = Owned(loaded.Get());
  }
  const auto field_count = LoadNumber<int32_t>(stream);
  Owned<IFields> loaded_fields;
  loaded_fields.Load(stream, version);
  SetFields(loaded_fields.Get());
  if (default_names.size() != static_cast<size_t>(field_count)) throw StatusError{E_FAIL};
  for (Variant& names : default_names) Check(LoadVariant(stream, names.Out()));
  mapped_table.Load(stream, version);
}

void RDTables::Save(IStream* stream, int version) const {
  SaveNumber(stream, static_cast<int32_t>(size()));
  for (const RDTable& table : *this) table.Save(stream, version);
}

void RDTables::Load(IStream* stream, int version) {
  const auto count = LoadNumber<int32_t>(stream);
  if (count < 0) throw StatusError{E_FAIL};
  clear();
  for (int32_t i = 0; i < count; ++i) emplace_back().Load(stream, version);
  if (version == 1) LoadNumber<uint8_t>(stream);  // of no meaning
}

// ---- Roles in XML documents --------------------------------------------------------------------

void RDTable::Write(XmlSerializer* document) const {
  const ComPtr<IPropertySet> names = NewPropertySet();
  for (size_t i = 0; i < default_names.size(); ++i) {
    Check(names->SetProperty(NameOfField(fields.Get(), static_cast<int32_t>(i)).c_str(),
                             default_names[i]));
  }
  Check(document->WriteText(u"Name", name));
  Check(document->WriteArray(u"ReferenceDataFilters", u"FilterUID", filters.Get()));
  fields.Write(document, u"Fields");
  Check(document->WriteObject(u"DefaultFieldNames", u"PropertySet", names.Get()));
  mapped_table.Write(document, u"MappedTable");
  Check(document->WriteFlag(u"Required", is_required));
}

void RDTable::Read(XmlSerializer* document) {
  const auto make_filter = [](IUnknown** out) {
    return NewClassIdentifier(GUID{}).CopyTo<IUnknown>(out);
  };
  ComPtr<IArray> read_filters;
  ComPtr<IUnknown> names;
  Owned<IFields> read_fields;
  if (!IsThere(document->ReadText(u"Name", &name))) throw StatusError{E_FAIL};
  Check(
      document->ReadArray(u"ReferenceDataFilters", u"FilterUID", make_filter, read_filters.Out()));
  filters = Owned(read_filters.Get());
  read_fields.Read(document, u"Fields");
  SetFields(read_fields.Get());
  Check(document->ReadObject(u"DefaultFieldNames", u"PropertySet", names.Out()));
  const auto properties = names.As<IPropertySet>();
  for (size_t i = 0; properties && i < default_names.size(); ++i) {
    // A missing one stays empty.
    properties->GetProperty(NameOfField(fields.Get(), static_cast<int32_t>(i)).c_str(),
                            default_names[i].Out());
  }
  mapped_table.Read(document, u"MappedTable");
  if (!mapped_table.Get()) mapped_table.Read(document, u"AddressTable");  // its older name
  XmlReader{document, 0}(u"Required", is_required);
}

namespace {

class RDTableInfo final : public ComObject<IXMLSerialize> {
 public:
  RDTableInfo() = default;
  explicit RDTableInfo(const RDTable& of) : table(of) {}
  HRESULT Serialize(XmlSerializer* document) override {
    return Guard([&] { table.Write(document); });
  }
  HRESULT Deserialize(XmlSerializer* document) override {
    return Guard([&] { table.Read(document); });
  }
  RDTable table;
};

constexpr char16_t kElementType[] = u"ReferenceDataTable";

}  // namespace

void RDTables::Write(XmlSerializer* document, const char16_t* name) const {
  const ComPtr<IArray> tables = NewArray();
  for (const RDTable& table : *this) Check(tables->Add(MakeObject<RDTableInfo>(table).Get()));
  Check(document->WriteArray(name, kElementType, tables.Get()));
}

void RDTables::Read(XmlSerializer* document, const char16_t* name) {
  clear();
  const auto make = [&](IUnknown** out) { return MakeObject<RDTableInfo>().CopyTo<IUnknown>(out); };
  ComPtr<IArray> tables;
  Check(document->ReadArray(name, kElementType, make, tables.Out()));
  for (int32_t i = 0; i < CountOf(tables.Get()); ++i) {
    ComPtr<IUnknown> table;
    Check(tables->Element(i, table.Out()));
    push_back(static_cast<RDTableInfo*>(table.Get())->table);
  }
}

// ---- Reading a style ---------------------------------------------------------------------------

namespace {

// A field for each role of a column, and the names that such columns usually have.
void ReadFields(IReferenceDataTable* source, RDTable* table) {
  ComPtr<IEnumReferenceDataField> roles;
  Check(source->Fields(roles.Out()));
  const ComPtr<IFieldsEdit> fields = NewFields();
  std::vector<Variant> default_names;
  for (ComPtr<IReferenceDataField> role; roles && IsThere(roles->Next(role.Out()));) {
    const ComPtr<IFieldEdit> field = CreateObject<IFieldEdit>(kFieldClass);
    if (!field) throw std::bad_alloc();
    BString name;
    VARIANT_BOOL is_required = VARIANT_FALSE, is_id = VARIANT_FALSE, is_geometry = VARIANT_FALSE;
    Check(role->DisplayName(name.Out()));
    Check(role->Required(&is_required));
    Check(role->IsID(&is_id));
    Check(role->IsGeometry(&is_geometry));
    Check(field->PutName(name.c_str()));
    Check(field->PutRequired(is_required));
    if (is_id || is_geometry) Check(field->PutType(is_id ? kFieldIdentifier : kFieldGeometry));
    Check(fields->AddField(field.Get()));
    Variant names;
    const auto preferred = role.As<IReferenceDataFieldEdit>();
    if (preferred) preferred->PreferredNames(names.Out());  // or none
    default_names.push_back(std::move(names));
  }
  table->fields = Owned<IFields>(fields.Get());
  table->default_names = std::move(default_names);
}

void ReadTables(IReferenceDataTables* source, RDTables* out) {
  ComPtr<IEnumReferenceDataTable> tables;
  Check(source->GetTables(tables.Out()));
  for (ComPtr<IReferenceDataTable> each; tables && IsThere(tables->Next(each.Out()));) {
    RDTable& table = out->emplace_back();
    BString name;
    Check(each->DisplayName(name.Out()));
    table.name = name.Str();
    ComPtr<IArray> filters;
    const auto with_filters = each.As<IReferenceDataTable2>();
    if (with_filters && Succeeded(with_filters->FilterClassIDs(filters.Out()))) {
      table.filters = Owned(filters.Get());
    }
    VARIANT_BOOL is_required = VARIANT_TRUE;
    const auto optional = each.As<IReferenceDataTable3>();
    if (optional && Succeeded(optional->Required(&is_required))) table.is_required = is_required;
    ReadFields(each.Get(), &table);
  }
}

template <class Face>
Owned<IFields> ReadFieldsOf(ILocatorStyle* style, HRESULT (Face::*get)(IFields**)) {
  ComPtr<IFields> fields;
  const auto source = QueryFor<Face>(style);
  if (source && Failed((source.Get()->*get)(fields.Out()))) fields.Reset();
  return Owned(fields.Get());
}

}  // namespace

void ReadStyle(ILocatorStyle* style, StyleDescription* out) {
  if (const auto tables = QueryFor<IReferenceDataTables>(style)) {
    ReadTables(tables.Get(), &out->tables);
  } else if (const auto file = QueryFor<IReferenceDataFile2>(style)) {
    RDTable& table = out->tables.emplace_back();
    ComPtr<IArray> filters;
    table.name = ModuleMessage(1026);
    if (Succeeded(file->GetReferenceDataFilterClasses(filters.Out()))) {
      table.filters = Owned(filters.Get());
    }
  }
  out->standardize_fields = ReadFieldsOf(style, &ISimpleStandardization::GetStandardizationFields);
  out->address_fields = ReadFieldsOf(style, &IAddressInputs::GetAddressFields);
  out->match_fields = ReadFieldsOf(style, &IGeocodingOutputs::GetOutputFields);
  const auto inputs = QueryFor<IAddressInputs>(style);
  for (int32_t i = 0; i < CountFields(out->address_fields.Get()); ++i) {
    const String name = NameOfField(out->address_fields.Get(), i);
    Variant names;
    if (Succeeded(inputs->GetDefaultInputFieldNames(name.c_str(), names.Out()))) {
      out->default_names.Set(name.c_str(), names);
    }
  }
  out->supports_aliases = true;
  if (const auto aliases = QueryFor<IPlaceNameAlias>(style)) {
    aliases->GetDefaultFieldNames(out->default_alias_names.Out());
  }
}

}  // namespace Vrel
