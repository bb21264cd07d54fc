// One answer to a request, as the engine sees it: its members are public, and the code that makes
// it fills them in.
//
//   auto candidate = MakeObject<Candidate>();
//   candidate->score = 1;
//   candidate->source_record = record;
//   candidate->computed_row = row.As<IDatabaseRecord>();
//   candidate->virtual_row = row;
//   candidate->values = NewPropertySet();
//
// Nothing is computed before it is asked for. The virtual row and the address formats are shared by
// all candidates of a parser: each read binds them to the candidate's own record and values, and then
// releases these. So only the thread that has the parser may read a candidate; hosts get property
// sets with its values.
//
// The property view gives, in this order: the values; "component_score.<name>" in percent; "Shape",
// "Match_addr", "Score" in percent, "X", "Y", "Z", "Rank", "DBID"; "input_component.<path>" and
// "std_input_component.<path>". What is set goes into the values, but for "Match_addr" and "Score",
// which is set as a fraction.
#ifndef ENGINE_PLUGINS_CANDIDATE_H_
#define ENGINE_PLUGINS_CANDIDATE_H_

#include <memory>
#include <optional>
#include <vector>

#include "interfaces/engine/definition/virtual_row.h"
#include "interfaces/engine/parser/get_parse_components.h"
#include "interfaces/engine/plugins/candidate.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/database_record.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace LE {
class CandidateFormatter;
}

inline constexpr GUID kCandidateClass = Uuid("497F0708-4EC6-45F1-B42E-0AD49505D47E");

// How well one component of the input fits the record.
struct ScoredText {
  String name;  // of the component
  double score = 0;
  double weight = 0;
  String text;  // the record's, where the two were compared
};
using ScoredTextList = std::vector<ScoredText>;

class Candidate : public ComObject<ICandidate, ICandidateImpl, IPropertySet> {
 public:
  ComPtr<IPropertySet> values;            // made when the first one is set
  ComPtr<IDatabaseRecord> source_record;  // of the index
  ComPtr<IDatabaseRecord> computed_row;   // gives the texts of the fields, and the shape
  ComPtr<IVirtualRow> virtual_row;        // computes that row
  // The computed row is a record that needs no binding.
  bool values_bound = false;
  std::optional<ScoredTextList> component_scores;
  String match_address;
  // Writes `match_address` when it is first read: most candidates are dropped before; or null.
  std::shared_ptr<LE::CandidateFormatter> address_format;
  double score = -1;  // 1 is perfect
  double rank = 0;
  ComPtr<ISpatialReference> spatial_reference;  // of the shape
  ComPtr<IGeometry> geometry;                   // made from the row's shape when asked for
  ComPtr<IFields> fields;                       // of the locator's output
  ComPtr<IGetParseComponents> parse_components;

  // ICandidate
  HRESULT GetValue(int32_t index, VARIANT* out) override;
  HRESULT SetValue(int32_t index, const VARIANT& value) override;
  HRESULT GetFields(IFields** out) override;
  HRESULT GetScore(double* out) override;
  HRESULT SetScore(double value) override;
  HRESULT GetMatchAddress(BSTR* out) override;
  HRESULT SetMatchAddress(const char16_t* address) override;
  HRESULT GetShape(IGeometry** out) override;
  HRESULT SetShape(IGeometry* shape) override;
  HRESULT GetPropertySet(IPropertySet** out) override;
  HRESULT SetValues(IUnknown* set) override;
  HRESULT GetRelated(int32_t index, IUnknown** out) override;
  HRESULT AddRelated(IUnknown* object) override;
  HRESULT GetRank(double* out) override;
  HRESULT SetRank(double value) override;
  HRESULT GetAuxText(BSTR* out) override;
  HRESULT SetAuxText(const char16_t* text) override;

  // ICandidateImpl
  HRESULT GetObject(Candidate** out) override;

  // IPropertySet
  HRESULT Count(int32_t* out) override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetProperties(VARIANT* out) override;
  HRESULT GetAllProperties(VARIANT* names, VARIANT* all) override;
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override;
  HRESULT SetProperties(const VARIANT& names, const VARIANT& all) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT RemoveProperty(const char16_t* name) override;

 private:
  class RowBinding;

  IPropertySet* Values();  // made when there are none; throws std::bad_alloc
  void WriteAddress();     // by its format; throws what reading the index throws
  // A property that the candidate has by itself; false when the name is none of them.
  bool GetOwnProperty(std::u16string_view name, Variant* out);

  std::vector<ComPtr<IUnknown>> related_;
  BString aux_text_;
  bool row_is_bound_ = false;  // while a value is read
  bool makes_shape_ = false;
};

// ---- For methods that make candidates from others. All throw a StatusError ---------------------

// A new one at a point of the reference, made from another candidate, or from none.
ComPtr<Candidate> MakeCandidateAt(double x, double y, std::optional<double> z,
                                  ISpatialReference* reference, ICandidate* source);
// The shape of the record that a candidate was found from; empty when the record has none.
ComPtr<IPrimitiveShape> ReadStreetShape(ICandidate* street);
// The same, empty also for a candidate without a row.
ComPtr<IPrimitiveShape> ShapeOfStreet(Candidate* candidate);
// Calls use(candidate) for each element of a list, with null for one that is no candidate.
template <class Use>
void ForEachCandidate(IArray* list, const Use& use) {
  int32_t count = 0;
  Check(list->Count(&count));
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IUnknown> element;
    Check(list->Element(i, element.Out()));
    use(element.As<ICandidate>());
  }
}

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_CANDIDATE_H_
