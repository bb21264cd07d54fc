/*
 * Turns the records of a gazetteer's index into suggestion labels: a text to search by, a text to
 * show and a normalized type. The shown texts are first built for the whole index and sorted,
 * because only then do equal ones stand together. Runs of equal texts get their types added, and
 * what is still equal but lies at different shapes gets cities. Afterwards the labels return to
 * the order of their records and go to the receiver one by one, with search labels made on the
 * way.
 */
#include "build/suggestions/gazetteer_labels.h"

#include <algorithm>
#include <span>

#include "build/suggestions/build_log.h"
#include "index/search/gg_result_record_assembler.h"
#include "index/structures/dictionary/gg_hashed_dictionary.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogNormal;

namespace {

constexpr uint32_t kNoField = SLocatorInfo::kNoField;

// The texts of an index's records, by their fields.
class PlaceRecords {
 public:
  // Resolves the fields once, so that a missing one stops the build before a record is read.
  PlaceRecords(CGGDataManager& index, bool trim_spaces) : trim_spaces_(trim_spaces) {
    if (!rows_->Init(index) || !index.GetDataFieldsInfo(&fields_) ||
        !index.GetReverseRelationship(0, &values_)) {
      throw StatusError{FailWith(E_FAIL, u"The gazetteer's index holds no records.")};
    }
    const std::pair<const char16_t*, uint32_t*> required[] = {
        {u"PlaceName", &name},      {u"Description", &description},
        {u"Type", &type},           {u"City", &city},
        {u"State", &state},         {u"Country", &country},
        {u"FullAddress", &address}, {u"Shape", &shape}};
    for (const auto& [field_name, field] : required) {
      *field = fields_->FindField(field_name);
      // A field must be known to the index and also have a column in the values.
      if (*field != kNoField && values_->FindField(*field) != kNoField) continue;
      throw StatusError{FailWith(E_FAIL, u"The gazetteer has no field %s.", field_name)};
    }
    // From here on shape is a column of values_, as GetShape needs it, while the other members
    // stay field numbers for Get. ID may be missing; its texts are then empty.
    shape = values_->FindField(shape);
    id = fields_->FindField(u"ID");
  }

  uint32_t GetCount() const { return values_->GetRecordCount(); }
  // Empty for a field that is not there.
  String Get(uint32_t record, uint32_t field) const {
    String text;
    rows_->GetFieldValue(record, field, &text);
    if (trim_spaces_) text = Trim(text);
    // Keeps each text on a single line.
    std::replace(text.begin(), text.end(), u'\n', u' ');
    return text;
  }
  uint32_t GetShape(uint32_t record) const {
    uint32_t number;
    if (values_->GetUInt32(record, shape, &number)) return number;
    throw StatusError{FailWith(E_FAIL, u"Record %u has no shape.", record)};
  }

  uint32_t name, description, type, city, state, country, address, id;

 private:
  const CHndl<CGGResultRecordAssembler> rows_ = MakeEngineObject<CGGResultRecordAssembler>();
  CHndl<CDataFieldsInfo> fields_;
  CHndl<CGGReverseRelationship> values_;
  uint32_t shape;  // its column
  const bool trim_spaces_;
};

// Record 0 gives a line, too, then each millionth.
void LogRecord(const BuildLog& log, uint32_t record, uint64_t count) {
  if (record % kRecordsBetweenLines != 0) return;
  LogLine(log, kLogNormal, u"Record processed: %u of %u", record, count);
}

void AppendLabelPart(String* label, const String& part) {
  if (part.empty()) return;
  if (!label->empty()) *label += u", ";
  *label += part;
}

// By what a place is found.
SRecordLabel MakeSearchLabel(const PlaceRecords& records, uint32_t record, const String& kind,
                             const String& city) {
  // The name, or the description when there is none, then the regions above the place. Kinds are
  // compared exactly as the index spells them. A country stands alone, a state gets its country, a
  // city its state and country. Other places get all three, but a state named like the city only
  // once: "Elm Park, Berlin, Germany".
  SRecordLabel label;
  label.text = records.Get(record, records.name);
  if (label.text.empty()) label.text = records.Get(record, records.description);
  if (kind != u"Country") {
    const String state = records.Get(record, records.state);
    if (kind == u"City" || kind == u"State Capital" || kind == u"National Capital") {
      AppendLabelPart(&label.text, state);
    } else if (kind != u"State or Province") {
      AppendLabelPart(&label.text, city);
      if (state != city) AppendLabelPart(&label.text, state);
    }
    AppendLabelPart(&label.text, records.Get(record, records.country));
  }
  String id = records.Get(record, records.id);
  // IDs that differ only in case give the same feature.
  std::transform(id.begin(), id.end(), id.begin(), ToUpper);
  if (!id.empty()) label.feature = HashText(id);
  return label;
}

// ---- Labels that users see ---------------------------------------------------------------------

struct DisplayLabel {
  String text;
  uint32_t record = 0;
  uint32_t shape = 0;       // records with one shape are one place
  // Types are inserted and removed at this place, so it must not count the address behind the
  // name.
  uint32_t name_units = 0;  // length of the name, with which the text begins
  bool has_address = false, has_type = false;
  // Both point into the set of names in ReadGazetteerLabels, which has to outlive the labels and
  // keep its elements in place while it grows.
  const String* type = nullptr;
  const String* city = nullptr;
};
using DisplayLabels = std::span<DisplayLabel>;

// Calls visit for each run of two or more equal texts.
template <class Visit>
void ForEachRun(DisplayLabels labels, Visit&& visit) {
  // Finds only neighbours, so equal texts must stand together. The end of a run is fixed before
  // the visit, which may therefore change and reorder the labels inside it.
  for (size_t begin = 0, end; begin < labels.size(); begin = end) {
    for (end = begin + 1; end < labels.size() && labels[end].text == labels[begin].text;) ++end;
    if (end - begin > 1) visit(labels.subspan(begin, end - begin));
  }
}

bool AreOnePlace(DisplayLabels labels) {
  return std::all_of(labels.begin(), labels.end(),
                     [&](const DisplayLabel& label) { return label.shape == labels[0].shape; });
}

void DisambiguateByCity(DisplayLabels labels) {
  std::stable_sort(labels.begin(), labels.end(),
                   [](const DisplayLabel& a, const DisplayLabel& b) { return *a.city < *b.city; });
  // Empty cities sort first, so an empty last one means that no label has a city. The types then
  // stay, too.
  if (labels.back().city->empty()) return;
  if (*labels.front().city != *labels.back().city) {
    for (DisplayLabel& label : labels) {
      // A label with an address goes without the city.
      if (!label.city->empty() && !label.has_address) label.text += u", " + *label.city;
    }
  }
  // Removes types that do not tell the places apart.
  ForEachRun(labels, [](DisplayLabels run) {
    if (AreOnePlace(run)) return;
    for (DisplayLabel& label : run) {
      if (!std::exchange(label.has_type, false)) continue;
      // The 3 are the blank and the two parentheses: for "Park", 7 units go. Cities were appended
      // behind, so the place still fits.
      label.text.erase(label.name_units, label.type->size() + 3);
    }
  });
}

void DisambiguateByType(DisplayLabels labels) {
  // The labels of a run come sorted by type, so equal first and last types mean that there is just
  // one.
  if (*labels.front().type != *labels.back().type) {
    for (DisplayLabel& label : labels) {
      if (label.type->empty()) continue;
      // Goes between name and address: "Elm Park, 5 Main St" becomes "Elm Park (Park), 5 Main St".
      label.text.insert(label.name_units, u" (" + *label.type + u")");
      label.has_type = true;
    }
  }
  // Labels with the same type are still neighbours and form the new runs. Those of a single shape
  // are one place and may stay equal.
  ForEachRun(labels, [](DisplayLabels run) {
    if (!AreOnePlace(run)) DisambiguateByCity(run);
  });
}

}  // namespace

void ReadGazetteerLabels(CGGDataManager& index, const CIndexGenerator& words, bool trim_spaces,
                         const BuildLog& log,
                         const std::function<void(const SRecordLabel& label, const String& shown,
                                                  const String& type)>& receive) {
  const CallTrace trace("IndexBuilder::_BuildGazetteerLabels", log);
  const PlaceRecords records(index, trim_spaces);
  TextSet names;  // of all types and cities
  std::vector<DisplayLabel> labels(records.GetCount());
  LogLine(log, kLogNormal, u"Extracting basic display labels for %u records", records.GetCount());
  for (uint32_t record = 0; record < labels.size(); ++record) {
    LogRecord(log, record, labels.size());
    DisplayLabel& label = labels[record];
    label.record = record;
    label.text = records.Get(record, records.description);
    // Must be taken before the address is appended.
    label.name_units = static_cast<uint32_t>(label.text.size());
    const String full_address = records.Get(record, records.address);
    label.has_address = !full_address.empty();
    AppendLabelPart(&label.text, full_address);
    label.shape = records.GetShape(record);
    label.type = &*names.insert(records.Get(record, records.type)).first;
    label.city = &*names.insert(records.Get(record, records.city)).first;
  }
  // The order by type serves DisambiguateByType; the record makes the result the same in each
  // build.
  std::sort(labels.begin(), labels.end(), [](const DisplayLabel& a, const DisplayLabel& b) {
    return std::tie(a.text, *a.type, a.record) < std::tie(b.text, *b.type, b.record);
  });
  LogLine(log, kLogNormal, u"Add additional info to basic display labels to disambiguate them");
  // Two parks and a school, all "Central", become "Central (Park)" twice and "Central (School)".
  // Parks in Ulm and Bonn then become "Central (Park), Ulm" and "Central (Park), Bonn".
  ForEachRun(labels, DisambiguateByType);

  // The receiver gets the records in ascending order.
  std::sort(labels.begin(), labels.end(),
            [](const DisplayLabel& a, const DisplayLabel& b) { return a.record < b.record; });
  LogLine(log, kLogNormal, u"Extracting search labels for %u records", records.GetCount());
  for (const DisplayLabel& label : labels) {
    LogRecord(log, label.record, labels.size());
    // A copy, because normalizing works in place, while the original is shared by other labels and
    // still decides the form of the search label.
    String type_name = *label.type;
    words.NormalizeText(false, &type_name);
    receive(MakeSearchLabel(records, label.record, *label.type, *label.city), label.text,
            type_name);
  }
}

}  // namespace Vrel
