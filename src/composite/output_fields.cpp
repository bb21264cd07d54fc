// The fields of a composite's answers: its own ones, then those of all participants under the
// composite's names, each name once.
#include <algorithm>

#include "composite/composite_locator.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/properties.h"

namespace Vrel {

namespace {

using GetFields = HRESULT (*)(IUnknown* participant, IFields** out);

// BuildFields passes over a participant with this result, while another failure ends the whole
// list.
HRESULT HasNone(IUnknown*, IFields**) { return kNotOffered; }

// Makes a plain function of one interface and its getter, so that a FieldsRow can hold it as a
// pointer. A participant without the interface is asked through kOtherwise, which may be another
// FieldsOf; the fallbacks are thus chained at compile time.
template <class I, HRESULT (I::*kGetter)(IFields**), GetFields kOtherwise = HasNone>
HRESULT FieldsOf(IUnknown* participant, IFields** out) {
  const auto face = QueryFor<I>(participant);
  return face ? (face.Get()->*kGetter)(out) : kOtherwise(participant, out);
}

// Also the fallback for intersections: a participant without IIntersectionGeocoding gives its
// candidate fields there.
constexpr GetFields kCandidateFields =
    FieldsOf<IAddressCandidates, &IAddressCandidates::GetCandidateFields>;
constexpr GetFields kStandardizedFields =
    FieldsOf<IAdvancedGeocoding, &IAdvancedGeocoding::GetStandardizedFields>;

constexpr char16_t kLocName[] = u"Loc_name";
// It has room for the name of a participant, and for a full stop and the participant's own value.
int32_t LongestNameOf(const ParticipantList& participants) {
  // The least length, whatever the names: names of 6 and 9 characters give 14, names of 6 and 20
  // give 20.
  size_t longest = 14;
  for (const auto& participant : participants) {
    longest = std::max(longest, participant->name.size());
  }
  return static_cast<int32_t>(longest);
}

}  // namespace

// What differs between the kinds of answers; BuildFields does the rest for all of them. `names` is
// a pointer to a member, so the row picks which table of each participant translates its field
// names.
struct CompositeLocator::FieldsRow {
  GetFields get;
  Mappings WL::*names;
  bool has_loc_name;
  bool has_diagnostics;
  bool is_ordered;  // by "CL.OutputFieldOrder"
};

HRESULT CompositeLocator::GetMatchFields(IFields** out) {
  return BuildFields({FieldsOf<IAddressGeocoding, &IAddressGeocoding::GetMatchFields>,
                      &WL::output_map, true, false, true},
                     out);
}
// The only row with diagnostics, which BuildFields adds just when usage or timing information is
// switched on.
HRESULT CompositeLocator::GetCandidateFields(IFields** out) {
  return BuildFields({kCandidateFields, &WL::output_map, true, true, true}, out);
}
HRESULT CompositeLocator::GetStandardizedFields(IFields** out) {
  return BuildFields({kStandardizedFields, &WL::std_output_map, false, false, false}, out);
}
HRESULT CompositeLocator::GetIntersectionCandidateFields(IFields** out) {
  return BuildFields(
      {FieldsOf<IIntersectionGeocoding, &IIntersectionGeocoding::GetIntersectionCandidateFields,
                kCandidateFields>,
       &WL::output_map, true, false, false},
      out);
}
HRESULT CompositeLocator::GetStandardizedIntersectionFields(IFields** out) {
  return BuildFields({FieldsOf<IAdvancedIntersectionGeocoding,
                               &IAdvancedIntersectionGeocoding::GetStandardizedIntersectionFields,
                               kStandardizedFields>,
                      &WL::std_output_map, false, false, false},
                     out);
}

namespace {

// Fields of one name become one, which is long enough for all. `prefix` is what comes before the
// values.
void MergeField(IField* field, IFieldEdit* into, int32_t prefix) {
  // The field already in the list keeps its type, whatever the later one has; only a text field
  // has a length to adjust.
  int32_t type = 0, length = 0, held = 0;
  Check(into->GetLength(&held));
  Check(into->GetType(&type));
  Check(field->GetLength(&length));
  if (type != kFieldText) return;
  Check(into->PutLength(std::max(held + prefix, length)));
}

// Looks each field up under its translated name, so two participants that call a field differently
// still share one. The first participant to bring a name decides its place and type.
void AddParticipantFields(IFields* from, const Mappings& names, int32_t longest_name,
                          IFieldsEdit* to) {
  for (const ComPtr<IField>& field : ListFields(from)) {
    BString own_name;
    Check(field->GetName(own_name.Out()));
    const char16_t* name = names.Lookup(own_name.c_str());
    if (const int32_t at = FindField(to, name); at >= 0) {
      ComPtr<IField> held;
      Check(to->GetField(at, held.Out()));
      const auto edit = held.As<IFieldEdit>();
      if (!edit) throw StatusError{E_NOINTERFACE};
      const bool is_loc_name = CompareNoCase(name, kLocName) == 0;
      MergeField(field.Get(), edit.Get(), is_loc_name ? longest_name + 1 : 0);
    } else {
      // Renamed as a clone, so that the participant's own definition is not the one that changes.
      ComPtr<IFieldEdit> copy;
      Check(CloneAs(field.Get(), copy.Out()));
      Check(copy->PutName(name));
      Check(to->AddField(copy.Get()));
    }
  }
}

}  // namespace

// The order of the steps matters: own fields, participants' fields, corrections to both, and the
// reordering last, since the corrections find Loc_name by its position.
HRESULT CompositeLocator::BuildFields(const FieldsRow& row, IFields** out) {
  return InTurn(out, [&] {
    Check(EnsureInitialized());
    const ComPtr<IFieldsEdit> fields = NewFields();
    const auto add = [&](const String& name, int32_t type, int32_t length = 0) {
      Check(fields->AddField(NewField(name.c_str(), type, length).Get()));
    };
    const int32_t longest_name = LongestNameOf(setup_.participants);
    // Must be the first field added, because its length is later set through index 0.
    if (row.has_loc_name) add(kLocName, kFieldText, longest_name);
    if (row.has_diagnostics && usage_info_) {
      for (const auto& participant : setup_.participants) {
        // The participant with index 2 and the name Streets gets "_L2_Streets".
        add(Format(u"_L%d_%s", participant->index, participant->name), kFieldInt32);
      }
    }
    if (row.has_diagnostics && timing_info_) {
      add(u"_TotalTime", kFieldDouble);
      for (int32_t i = 1; i <= 5; ++i) add(Format(u"_ElapsedTime%d", i), kFieldDouble);
      add(u"Timeout_expired", kFieldInt32);
    }
    for (const auto& participant : setup_.participants) {
      ComPtr<IFields> own;
      const HRESULT hr = row.get(participant->locator.Get(), own.Out());
      // Not offering this kind of answer is no error, and neither is success without fields; any
      // other failure leaves the caller without a list.
      if (hr == kNotOffered) continue;
      Check(hr);
      if (!own) continue;
      AddParticipantFields(own.Get(), participant.get()->*row.names, longest_name, fields.Get());
    }

    // Comes after the participants, whose Loc_name fields would otherwise change the configured
    // length again.
    int32_t length;
    if (row.has_loc_name &&
        Succeeded(GetPropertyAsLong(properties_.Get(), u"LocNameFieldLength", &length))) {
      ComPtr<IField> loc_name;
      Check(fields->GetField(0, loc_name.Out()));
      Check(loc_name.As<IFieldEdit>()->PutLength(length));
    }
    // A geometry field can only have come from a participant, so its definition is set to the
    // reference and the Z and M flags of the composite. A list without one is left as it is.
    ComPtr<IField> shape;
    ComPtr<IGeometryDefinition> definition;
    if (Succeeded(FindGeometryField(fields.Get(), shape.Out())) &&
        Succeeded(shape->GetGeometryDefinition(definition.Out())) && definition) {
      Check(definition->SetSpatialReference(setup_.reference.Get()));
      Check(definition->SetHasZ(ToVariantBool(setup_.has_z)));
      Check(definition->SetHasM(ToVariantBool(setup_.has_m)));
    }
    return row.is_ordered ? ApplyOutputFieldOrder(fields.Get(), out) : fields.CopyTo(out);
  });
}

// The fields that the property names come first, in its order.
HRESULT CompositeLocator::ApplyOutputFieldOrder(IFieldsEdit* fields, IFields** out) const {
  // With the fields Loc_name, Shape, Status and Score, the property "Score, Status" gives Score,
  // Status, Loc_name, Shape. Without the property the list goes out unchanged.
  StringArray names;
  if (Failed(GetPropertyStrings(properties_.Get(), u"CL.OutputFieldOrder", &names))) {
    return ComPtr<IFields>(fields).CopyTo(out);
  }
  int32_t count = 0;
  Check(fields->GetCount(&count));
  std::vector<bool> is_taken(count);
  const ComPtr<IFieldsEdit> ordered = NewFields();
  // Passes over names that are not found, which come as a negative index, and fields that are
  // already in the new list, so a name given twice does no harm.
  const auto take = [&](int32_t at) {
    if (at < 0 || is_taken[at]) return;
    ComPtr<IField> field;
    Check(fields->GetField(at, field.Out()));
    Check(ordered->AddField(field.Get()));
    is_taken[at] = true;
  };
  for (const String& name : names) take(FindField(fields, name.c_str()));
  // Appends what the property did not name, in the old order, so no field gets lost.
  for (int32_t i = 0; i < count; ++i) take(i);
  return ordered.CopyTo(out);
}

}  // namespace Vrel
