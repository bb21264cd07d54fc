// Reference data of a few rows, and the definition of an index over it.
//
//   auto data = MakeObject<MadeReferenceData>(StringArray{u"Name", u"Shape"});
//   data->rows = {{u"Elm Street", Variant(point)}, …};
//   data->dictionaries = {{0, u"word", u" "}};
//   auto definition = MakeObject<MadeDefinition>(data);
#ifndef TESTS_BUILD_REFERENCE_DATA_H_
#define TESTS_BUILD_REFERENCE_DATA_H_

#include <utility>
#include <vector>

#include "engine/definition/ux_coordref_wrapper.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/engine/definition/query.h"
#include "interfaces/engine/definition/ref_data_description.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"
#include "test_definition.h"

namespace Vrel {

// Serves rows held in memory through the query interface, and field lists for dictionaries and
// relationships through the description interface. Execute rewinds to the start and keeps the
// progressor, NextRecord steps forward, and GetValue reads the row stepped to last, so the three
// must be called in that order. The definition below holds such data, hands it out as its query
// and sizes its own settings to the number of fields.
class MadeReferenceData final : public ComObject<IQuery, OnDemand<IRefDataDescription>> {
 public:
  // Entry i of the three dictionary enumerators comes from the same element here, so the lists
  // stay in step.
  struct Dictionary {
    int32_t field;
    String type;
    String separators;
  };

  explicit MadeReferenceData(StringArray fields) : fields(std::move(fields)) {}

  const StringArray fields;
  // Each row needs a value for every field that is read, since GetValue indexes without a check.
  std::vector<std::vector<Variant>> rows;
  // Zero-based: with 2, two rows are read and the third call of NextRecord fails. The default is
  // beyond any real row.
  size_t failing_row = ~size_t{0};
  bool describes_index = true;
  std::vector<Dictionary> dictionaries;
  std::vector<std::vector<int32_t>> relationships;
  std::vector<int32_t> stored;

  HRESULT NextRecord() override {
    // Tested before the end and without moving next_, so a repeated call fails again, and a
    // failing_row equal to rows.size() fails instead of ending.
    if (next_ == failing_row) return E_ACCESSDENIED;
    if (next_ == rows.size()) return S_FALSE;
    ++next_;
    // The progressor hears the count including this row, and its result becomes the result of the
    // read, so it can break off the reading.
    return progressor_ ? progressor_->OnRecordsRead(static_cast<uint32_t>(next_)) : S_OK;
  }
  HRESULT GetFieldCount(int32_t* out) override {
    return *out = static_cast<int32_t>(fields.size()), S_OK;
  }
  HRESULT GetValue(int32_t field, VARIANT* out) override {
    // next_ is already one past the current row, hence the - 1; NextRecord must have succeeded
    // first.
    return VariantCopy(out, &rows[next_ - 1][field].Get());
  }
  HRESULT GetFieldName(int32_t field, BSTR* out) override { return HandOut(fields[field], out); }
  HRESULT GetFieldTypeName(int32_t, BSTR* out) override { return HandOut(u"string", out); }
  HRESULT Execute(const char16_t*, IRealRecordsProgressor* progressor) override {
    next_ = 0;
    progressor_ = ComPtr<IRealRecordsProgressor>(progressor);
    return S_OK;
  }
  HRESULT GetCoordref(ICoordref** out) override {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(kWgs84Text);
    const auto geometry = MakeGeometryDefinition(IGeometry::kPoint, reference.Get());
    return UxCoordrefWrapper::Create(geometry.Get(), out);
  }
  // A fixed extent of the whole world in degrees, whatever the rows hold.
  HRESULT GetExtent(ShapeExtent* out) override {
    return *out = {{-180, -90, 180, 90}, 0, 0, 0, 0}, S_OK;
  }
  HRESULT GetMemoryUsage(uint32_t*, uint32_t*, uint32_t*) override { return E_NOTIMPL; }
  HRESULT SetMemoryBudget(uint32_t) override { return E_NOTIMPL; }

  HRESULT GetDictionaryFieldPositions(ILongEnum** out) override {
    return List(dictionaries, &Dictionary::field, out);
  }
  HRESULT GetDictionaryTypes(IStringEnum** out) override {
    return List(dictionaries, &Dictionary::type, out);
  }
  HRESULT GetDictionarySeparatorLists(IStringEnum** out) override {
    return List(dictionaries, &Dictionary::separators, out);
  }
  HRESULT GetRelationshipFieldPositions(ILongEnumEnum** out) override {
    auto numbers = [](const std::vector<int32_t>& fields) {
      ComPtr<ILongEnum> list;
      List(fields, std::identity(), list.Out());
      return list;
    };
    // List runs at two levels: the lambda makes an enumerator of each inner vector, and this call
    // collects those.
    return List(relationships, numbers, out);
  }
  HRESULT GetReverseRelationshipFieldPositions(ILongEnum** out) override {
    // Nothing stored gives a null list with S_OK, whereas the other getters give an empty
    // enumerator.
    return stored.empty() ? (*out = nullptr, S_OK) : List(stored, std::identity(), out);
  }

 private:
  // std::invoke lets get be a member pointer, std::identity or a lambda; the order of items is
  // kept.
  template <class Items, class Get, class I>
  static HRESULT List(const Items& items, Get get, I** out) {
    auto list = MakeObject<LE::BasicEnumerator<I>>();
    for (const auto& item : items) list->Add(std::invoke(get, item));
    return list.CopyTo(out);
  }
  void* QueryMore(const GUID& iid) override {
    return describes_index ? com_detail::MatchFace<IRefDataDescription>(this, iid) : nullptr;
  }

  size_t next_ = 0;
  ComPtr<IRealRecordsProgressor> progressor_;
};

class MadeDefinition final : public TestDefinition {
 public:
  explicit MadeDefinition(ComPtr<MadeReferenceData> data) : data_(std::move(data)) {
    // The count is taken from data_, because the parameter has been moved from. Both lists need
    // one entry per field.
    separators.assign(data_->fields.size(), u" ");
    search_modes.assign(data_->fields.size(), u"");
  }
  HRESULT GetRefDataDescription(IQuery** out) override { return data_.CopyTo(out); }
  HRESULT CreateNormalizer(int32_t, IStandardizer** out) override { return *out = nullptr, S_OK; }
  HRESULT GetSpatialIndexDescs(IUnknownEnum** out) override { return *out = nullptr, S_FALSE; }

 private:
  const ComPtr<MadeReferenceData> data_;
};

}  // namespace Vrel

#endif  // TESTS_BUILD_REFERENCE_DATA_H_
