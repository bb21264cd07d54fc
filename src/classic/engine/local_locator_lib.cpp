#include "classic/engine/local_locator_lib.h"

#include <algorithm>

#include "interfaces/locators/locator.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "locators/batch/batch_locate_info_callbacks.h"
#include "module/com/error_records.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

constexpr HRESULT kBadValue = static_cast<HRESULT>(0x8004020B);
constexpr HRESULT kUnknownFieldType = static_cast<HRESULT>(0x80040655);
constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);

// Properties that a locator changes for a single call; they take effect even during a batch.
constexpr const char16_t* kLiveProperties[] = {u"Mode", u"CandidateMode", u"InputAddressType",
                                               u"MinimumCandidateScore", u"SearchNear"};

LE_Properties ReadProperties(IPropertySet* set) {
  LE_Properties properties;
  Check(PropertySetToLEProperties(set, &properties));
  return properties;
}

LE_Properties ReadLiveProperties(IPropertySet* set) {
  LE_Properties properties;
  for (const char16_t* name : kLiveProperties) {
    Variant value;
    if (set->GetProperty(name, value.Out()) == S_OK) {
      properties.push_back({ToUtf8(ViewOf(name)), ToUtf8(VariantToText(value))});
    }
  }
  return properties;
}

bool IsLive(const LE_Property& property) {
  return std::ranges::any_of(kLiveProperties, [&](const char16_t* name) {
    return CompareNoCase(ToWide(property.name), name) == 0;
  });
}

// ---- Values of a request -----------------------------------------------------------------------

// The values of a request in the engine's form. Numbers stay in the caller's value.
class RequestValues {
 public:
  explicit RequestValues(const VARIANT& values) {
    std::span<const VARIANT> all(&values, 1);
    if (values.vt == (VT_ARRAY | VT_VARIANT)) {
      all = {static_cast<const VARIANT*>(SafeArrayAccessData(values.parray)),
             SafeArrayCount(values.parray)};
    } else if (values.vt & VT_ARRAY) {
      all = {};
    }
    texts_.reserve(all.size());
    for (const VARIANT& value : all) Add(value);
  }

  std::vector<LE_Type> types;
  std::vector<void*> values;

 private:
  void Add(const VARIANT& value) {
    void* place = const_cast<uint64_t*>(&value.ullVal);
    LE_Type type;
    switch (value.vt) {
      case VT_I2:
        type.type = LE_Type::kInt16;
        break;
      case VT_I4:
        type.type = LE_Type::kInt32;
        break;
      case VT_R4:
        type.type = LE_Type::kFloat;
        break;
      case VT_R8:
        type.type = LE_Type::kDouble;
        break;
      case VT_EMPTY:
      case VT_NULL:
      case VT_BSTR: {
        std::string& text = texts_.emplace_back();
        if (value.vt == VT_BSTR) text = ToUtf8(ViewOfText(value.bstrVal));
        type = {LE_Type::kText, static_cast<int32_t>(text.size())};
        place = text.data();
        break;
      }
      default:
        throw StatusError{kBadValue};
    }
    types.push_back(type);
    values.push_back(place);
  }

  std::vector<std::string> texts_;
};

// ---- Records of the engine ---------------------------------------------------------------------

std::vector<LE_OutputField> DescribeOutput(LE_Locator* engine) {
  std::vector<LE_OutputField> fields;
  CheckEngine(LE_locator_describe_output(engine, &fields));
  return fields;
}

// One record after the other, each as a property set.
class ResultReader {
 public:
  explicit ResultReader(LE_Locator* engine) : engine_(engine) {
    const std::vector<LE_OutputField> fields = DescribeOutput(engine);
    shapes_.resize(fields.size());
    indicators_.resize(fields.size());
    for (size_t i = 0; i < fields.size(); ++i) {
      names_.push_back(ToWide(fields[i].name));
      columns_.Add({fields[i].type, fields[i].length});
      if (fields[i].type == LE_Type::kShape) columns_.values[i] = &shapes_[i];
    }
  }

  // Empty after the last one.
  ComPtr<IPropertySet> Next() {
    const int32_t code = LE_locate_get_next_result(engine_, columns_.values, indicators_);
    if (code == LE_NO_MATCH) return nullptr;
    CheckEngine(code);
    ComPtr<IPropertySet> result = NewPropertySet();
    for (size_t i = 0; i < names_.size(); ++i) {
      Variant value;
      if (indicators_[i] != 1) {
        Check(EngineValueToVariant(columns_.types[i], columns_.values[i], &value));
      }
      Check(result->SetProperty(names_[i].c_str(), value));
    }
    return result;
  }

 private:
  LE_Locator* const engine_;
  StringArray names_;
  EngineColumns columns_;
  std::vector<DuvoShape> shapes_;
  std::vector<int16_t> indicators_;
};

// Points in the system of the reference data.
ComPtr<IGeometryDefinition> DescribeShape(LE_Locator* engine) {
  DuvoCoordRef system;
  int32_t type = 0;
  bool has_z = false, has_m = false;
  CheckEngine(LE_locator_describe_shape_parameters(engine, &system, &type, &has_z, &has_m));
  if (!system.reference) {
    Check(MakeSpatialReference(kUnknownReferenceText, system.reference.Out()));
  }
  ComPtr<IGeometryDefinition> definition;
  Check(CreateInstance(kGeometryDefinitionClass, definition.Out()));
  Check(definition->SetGeometryType(IGeometry::kPoint));
  Check(definition->SetSpatialReference(system.reference.Get()));
  return definition;
}

ComPtr<IFieldEdit> MakeOutputField(const LE_OutputField& output, LE_Locator* engine) {
  const auto make = [&](FieldType type, int32_t length) {
    return NewField(ToWide(output.name).c_str(), type, length);
  };
  switch (output.type) {
    case LE_Type::kInt16:
      return make(kFieldInt16, sizeof(int16_t));
    case LE_Type::kInt32:
      return make(kFieldInt32, sizeof(int32_t));
    case LE_Type::kFloat:
      return make(kFieldFloat, sizeof(float));
    case LE_Type::kDouble:
      return make(kFieldDouble, sizeof(double));
    case LE_Type::kText:
      return make(kFieldText, output.length);
    case LE_Type::kShape: {
      const ComPtr<IFieldEdit> field = make(kFieldGeometry, 0);
      Check(field->PutGeometryDefinition(DescribeShape(engine).Get()));
      return field;
    }
    default:
      throw StatusError{kUnknownFieldType};
  }
}

}  // namespace

HRESULT SetLocationEngineErrorInfo(int32_t code) {
  constexpr int32_t kLastCode = -592;
  const HRESULT added = Guard([&] {
    return AddErrorRecord(code, ILocator::kIid, u"LocationEngine", ToWide(LE_last_error()).c_str());
  });
  if (Failed(added)) return added;
  return code < kLastCode ? E_FAIL : code;
}

void CheckEngine(int32_t code) {
  if (code != 0) throw StatusError{SetLocationEngineErrorInfo(code)};
}

// ---- The engine's locator ----------------------------------------------------------------------

LE_Locator* LocalLocatorLib::OpenWith(const LE_Properties& properties) {
  ++changes_;
  if (engine_ && LE_locator_reusable(engine_.get(), properties) == 0) {
    CheckEngine(LE_locator_set_property(engine_.get(), properties));
  } else {
    LE_LocatorPtr opened;
    engine_.reset();
    CheckEngine(LE_return_locator_no_caching(properties, &opened));
    engine_ = std::move(opened);
  }
  return engine_.get();
}

LE_Locator* LocalLocatorLib::Open(ILocator* locator) {
  if (!locator) throw StatusError{E_POINTER};
  ComPtr<IPropertySet> set;
  Check(GetLocatorPropertySet(locator, set.Out()));
  // Most requests have the properties of the last one. Comparing them takes a tenth of the time of
  // reading them.
  if (engine_ && known_ && changes_ == known_change_ && batch_ != kAnnounced) {
    VARIANT_BOOL is_known = VARIANT_FALSE;
    Check(known_->IsEqual(set.Get(), &is_known));
    if (is_known) return engine_.get();
  }
  known_.Reset();
  LE_Properties properties;
  if (batch_ == kFrozen) {
    properties = frozen_;
    const LE_Properties live = ReadLiveProperties(set.Get());
    properties.insert(properties.end(), live.begin(), live.end());
  } else {
    properties = ReadProperties(set.Get());
  }
  OpenWith(properties);
  Check(CopyPropertySet(set.Get(), known_.Out()));
  known_change_ = changes_;
  if (batch_ == kAnnounced) {
    std::erase_if(properties, IsLive);
    frozen_ = std::move(properties);
    batch_ = kFrozen;
  }
  return engine_.get();
}

HRESULT LocalLocatorLib::BeginBatchLocate() {
  const Turn turn(lock_);
  batch_ = kAnnounced;
  return S_OK;
}

HRESULT LocalLocatorLib::EndBatchLocate() {
  const Turn turn(lock_);
  batch_ = kNone;
  known_.Reset();  // the engine may have older properties
  return S_OK;
}

HRESULT LocalLocatorLib::ValidateLocator(ILocator* locator) {
  const Turn turn(lock_);
  return Guard([&] { CheckEngine(LE_locator_validate(Open(locator))); });
}

HRESULT LocalLocatorLib::SetMaxIndexCacheMemoryKB(ILocator* locator, int32_t kilobytes) {
  const Turn turn(lock_);
  return Guard(
      [&] { CheckEngine(LE_locator_set_max_index_cache_memory_kb(Open(locator), kilobytes)); });
}

HRESULT LocalLocatorLib::GetIndexSizeKB(ILocator* locator, int32_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  const Turn turn(lock_);
  return Guard([&] { CheckEngine(LE_locator_get_index_size_kb(Open(locator), out)); });
}

// ---- Single requests ---------------------------------------------------------------------------

HRESULT LocalLocatorLib::MatchAddress(ILocator* locator, const VARIANT& values, IArray** out) {
  return FindCandidates(locator, values, nullptr, out);
}

HRESULT LocalLocatorLib::FindCandidates(ILocator* locator, const VARIANT& values, IEnvelope* extent,
                                        IArray** out) {
  if (!locator || !out) return E_POINTER;
  *out = nullptr;
  SetErrorInfo(nullptr);
  const Turn turn(lock_);
  return Guard([&] {
    LE_Locator* const engine = Open(locator);
    const RequestValues request(values);
    double box[4];
    // An empty extent does not restrict the search, as for other locators.
    const bool has_extent =
        extent && Succeeded(extent->GetBounds(&box[0], &box[1], &box[2], &box[3]));
    const ComPtr<IArray> found = NewArray();
    const int32_t code = LE_locate_with_search_extent(engine, request.types, request.values,
                                                      has_extent ? box : nullptr);
    if (code != LE_NO_MATCH && code != LE_LOW_SCORE) {
      CheckEngine(code);
      ResultReader results(engine);
      while (const ComPtr<IPropertySet> result = results.Next()) Check(found->Add(result.Get()));
    }
    return found.CopyTo(out);
  });
}

HRESULT LocalLocatorLib::ReverseGeocode(ILocator* locator, IPoint* point, VARIANT_BOOL intersection,
                                        IPropertySet** out) {
  if (!locator || !point || !out) return E_POINTER;
  *out = nullptr;
  SetErrorInfo(nullptr);
  const Turn turn(lock_);
  return Guard([&] {
    LE_Locator* const engine = Open(locator);
    std::vector<LE_InputField> fields;
    CheckEngine(LE_locator_describe_input(engine, &fields));
    const DuvoShape place{ComPtr<IGeometry>(point)};
    DuvoShape found;
    std::vector<std::string> texts;
    const int32_t code = LE_reverse_locate(engine, place, intersection != 0, &found, &texts);
    if (code == LE_END) return SetError(kNothingNear, 1035, IReverseGeocoding::kIid);
    CheckEngine(code);

    const ComPtr<IPropertySet> address = NewPropertySet();
    Variant shape;
    Check(EngineValueToVariant({LE_Type::kShape, 0}, &found, &shape));
    Check(address->SetProperty(u"Shape", shape));
    for (size_t i = 0; i < std::min(fields.size(), texts.size()); ++i) {
      Check(address->SetProperty(ToWide(fields[i].name).c_str(), Variant(ToWide(texts[i]))));
    }
    return address.CopyTo(out);
  });
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT LocalLocatorLib::GetAddressInputs(ILocator* locator, IFields** out) {
  if (!locator || !out) return E_POINTER;
  *out = nullptr;
  SetErrorInfo(nullptr);
  const Turn turn(lock_);
  return Guard([&] {
    std::vector<LE_InputField> inputs;
    CheckEngine(LE_locator_describe_input(Open(locator), &inputs));
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const LE_InputField& input : inputs) {
      const ComPtr<IFieldEdit> field =
          NewField(ToWide(input.name).c_str(), kFieldText, input.length);
      Check(field->PutAlias(ToWide(input.alias).c_str()));
      Check(field->PutRequired(input.required ? VARIANT_TRUE : VARIANT_FALSE));
      Check(fields->AddField(field.Get()));
    }
    return fields.CopyTo<IFields>(out);
  });
}

HRESULT LocalLocatorLib::GetOutputFields(ILocator* locator, IFields** out) {
  if (!locator || !out) return E_POINTER;
  *out = nullptr;
  SetErrorInfo(nullptr);
  const Turn turn(lock_);
  return Guard([&] {
    LE_Locator* const engine = Open(locator);
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const LE_OutputField& output : DescribeOutput(engine)) {
      const ComPtr<IFieldEdit> field = MakeOutputField(output, engine);
      Check(field->PutNullable(output.nullable ? VARIANT_TRUE : VARIANT_FALSE));
      Check(fields->AddField(field.Get()));
    }
    return fields.CopyTo<IFields>(out);
  });
}

// ---- Index files -------------------------------------------------------------------------------

// Closes the engine's locator first, so that the next request opens the changed data.
template <class Call>
HRESULT LocalLocatorLib::ChangeIndex(IPropertySet* properties, Call call) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    {
      const Turn turn(lock_);
      engine_.reset();
    }
    CheckEngine(call(ReadProperties(properties)));
  });
}

HRESULT LocalLocatorLib::DefineLocator(IPropertySet* properties, VARIANT_BOOL refresh,
                                       const char16_t* text, ITrackCancel* tracker) {
  if (!properties) return E_INVALIDARG;
  Variant maker;
  if (properties->GetProperty(u"Locator.FactoryCLSID", maker.Out()) != S_OK) return S_OK;
  return ChangeIndex(properties, [&](const LE_Properties& values) {
    return refresh ? LE_refresh_locator(values, ToUtf8(ViewOf(text)), tracker)
                   : LE_define_locator(values, tracker);
  });
}

HRESULT LocalLocatorLib::RenameLocator(IPropertySet* properties, const char16_t* new_name,
                                       ITrackCancel* tracker) {
  return ChangeIndex(properties, [&](const LE_Properties& values) {
    return LE_rename_locator(values, ToUtf8(ViewOf(new_name)), tracker);
  });
}

HRESULT LocalLocatorLib::DeleteLocator(IPropertySet* properties, ITrackCancel* tracker) {
  return ChangeIndex(
      properties, [&](const LE_Properties& values) { return LE_delete_locator(values, tracker); });
}

HRESULT LocalLocatorLib::CopyLocator(IPropertySet* properties, IPropertySet* target,
                                     ITrackCancel* tracker) {
  if (!target) return E_INVALIDARG;
  return ChangeIndex(properties, [&](const LE_Properties& values) {
    return LE_copy_locator_by_props(values, ReadProperties(target), tracker);
  });
}

}  // namespace Vrel
