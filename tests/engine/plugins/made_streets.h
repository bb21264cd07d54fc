// Candidates that stand on streets of the test's own.
//
//   ComPtr<ICandidate> main = MakeStreet({u"Main St"}, {{0, 0}, {100, 0}}, 0.8);
//   Variant streets = ListOf({main, …});                 // as methods get them
#ifndef TESTS_ENGINE_PLUGINS_MADE_STREETS_H_
#define TESTS_ENGINE_PLUGINS_MADE_STREETS_H_

#include <gtest/gtest.h>

#include "engine/plugins/candidate.h"
#include "module/shapes/test_shape.h"
#include "module/values/variants.h"
#include "platform/core/create.h"

namespace Vrel {

// A record with these values in its fields.
class MadeStreet final : public ComObject<IDatabaseRecord> {
 public:
  MadeStreet(StringArray its_values, ComPtr<TestShape> its_line)
      : values(std::move(its_values)), line(std::move(its_line)) {}
  HRESULT GetRecordId(uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetFieldValue(uint32_t field, const char16_t** out) override {
    *out = values.at(field).c_str();
    return S_OK;
  }
  HRESULT GetShape(int32_t, IPrimitiveShape** out) override { return line.CopyTo(out); }

  const StringArray values;
  const ComPtr<TestShape> line;
};

// The first name is the address, too. Its fields are called Name0, Name1 …
inline ComPtr<ICandidate> MakeStreet(const StringArray& names, const ComPtr<TestShape>& line,
                                     double score = 1) {
  auto candidate = MakeObject<Candidate>();
  candidate->computed_row = MakeObject<MadeStreet>(names, line);
  candidate->values_bound = true;
  candidate->match_address = names[0];
  candidate->score = score;
  ComPtr<IFieldsEdit> fields = NewFields();
  for (size_t i = 0; i < names.size(); ++i) {
    fields->AddField(NewField(Format(u"Name%d", i).c_str(), kFieldText).Get());
  }
  candidate->fields = fields;
  return candidate.As<ICandidate>();
}
inline ComPtr<ICandidate> MakeStreet(const StringArray& names,
                                     const std::vector<std::pair<double, double>>& line,
                                     double score = 1) {
  return MakeStreet(names, TestShape::Make({line}), score);
}

inline Variant ListOf(const std::vector<ComPtr<ICandidate>>& candidates) {
  ComPtr<IArray> list = NewArray();
  for (const auto& candidate : candidates) list->Add(candidate.Get());
  return list;
}
inline std::vector<ComPtr<ICandidate>> CandidatesOf(const VARIANT& list) {
  std::vector<ComPtr<ICandidate>> candidates;
  if (const ComPtr<IArray> array = ObjectOf<IArray>(list)) {
    ForEachCandidate(array.Get(), [&](auto candidate) { candidates.push_back(candidate); });
  }
  return candidates;
}

inline Variant PropertyOf(IUnknown* candidate, const char16_t* name) {
  Variant value;
  QueryFor<IPropertySet>(candidate)->GetProperty(name, value.Out());
  return value;
}
inline double NumberOf(IUnknown* candidate, const char16_t* name) {
  const Variant value = PropertyOf(candidate, name);
  return value.Kind() == VT_R8 ? value.Get().dblVal : -1e9;
}
inline std::string AddressOf(IUnknown* candidate) {
  return ToUtf8(ToText(PropertyOf(candidate, u"Match_addr")));
}

inline Variant PointAt(double x, double y, const char16_t* reference = nullptr) {
  auto point = CreateObject<IPoint>(kPointClass);
  ComPtr<ISpatialReference> system;
  if (reference) MakeSpatialReference(reference, system.Out());
  point->SetSpatialReference(system.Get());
  point->SetXY(x, y);
  return point;
}
// As the property "Locator.SpatialReference".
inline Variant InMeters() { return MakeSpatialReference(u"EPSG:32618"); }

}  // namespace Vrel

#endif  // TESTS_ENGINE_PLUGINS_MADE_STREETS_H_
