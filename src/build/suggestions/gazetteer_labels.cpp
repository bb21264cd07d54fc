#include "build/suggestions/gazetteer_labels.h"

#include <algorithm>
#include <numeric>
#include <span>

#include "build/suggestions/build_log.h"
#include "index/search/gg_result_record_assembler.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "storage/streams/label_files.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogNormal;

namespace {

constexpr uint32_t kNoField = SLocatorInfo::kNoField;

// The texts of an index's records, by the names of their fields.
class RecordTexts {
 public:
  RecordTexts(CGGDataManager& index, bool trim_spaces) : trim_spaces_(trim_spaces) {
    if (!rows_->Init(index) || !index.GetDataFieldsInfo(&fields_) ||
        !index.GetReverseRelationship(0, &values_)) {
      throw StatusError{FailWith(E_FAIL, u"The gazetteer's index holds no records.")};
    }
  }

  uint32_t GetCount() const { return values_->GetRecordCount(); }
  CGGReverseRelationship& Values() const { return *values_; }
  uint32_t Find(std::u16string_view name) const { return fields_->FindField(name); }
  uint32_t FindRequired(std::u16string_view name) const {
    const uint32_t field = Find(name);
    if (field != kNoField && values_->FindField(field) != kNoField) return field;
    throw StatusError{FailWith(E_FAIL, u"The gazetteer has no field " + String(name) + u".")};
  }
  String Get(uint32_t record, uint32_t field) const {
    String text;
    rows_->GetFieldValue(record, field, &text);
    return trim_spaces_ ? String(Trim(text)) : text;
  }

 private:
  const CHndl<CGGResultRecordAssembler> rows_ = MakeEngineObject<CGGResultRecordAssembler>();
  CHndl<CDataFieldsInfo> fields_;
  CHndl<CGGReverseRelationship> values_;
  const bool trim_spaces_;
};

void LogRecord(const BuildLog& log, uint32_t record, uint64_t count) {
  if (record % kRecordsBetweenLines != 0) return;
  LogLine(log, kLogNormal, u"Record processed: %u of %u", record, count);
}

void AppendLabelPart(String* label, const String& part) {
  if (part.empty()) return;
  if (!label->empty()) *label += u", ";
  *label += part;
}

// ---- Which records are one place ---------------------------------------------------------------

// Equal identifiers get one number, and so do those that differ in letter case and stand side by
// side when all are sorted.
std::vector<uint64_t> NumberTexts(const StringArray& texts) {
  std::vector<uint32_t> order(texts.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(),
            [&](uint32_t a, uint32_t b) { return texts[a] < texts[b]; });
  std::vector<uint64_t> numbers(texts.size());
  uint64_t number = 0;
  for (size_t i = 0, first = 0; i < order.size(); ++i) {
    if (CompareNoCase(texts[order[i]], texts[order[first]]) != 0) {
      ++number;
      first = i;
    }
    numbers[order[i]] = number;
  }
  return numbers;
}

void StorePlaceNumbers(const RecordTexts& records, const String& path, const BuildLog& log) {
  const uint32_t field = records.Find(u"ID");
  if (field == kNoField) return;
  CGGReverseRelationship& values = records.Values();
  const uint32_t column = values.FindField(field);
  if (column == kNoField) return;
  const uint32_t type = values.GetFieldType(column);
  std::vector<uint64_t> numbers(records.GetCount());
  StringArray texts;
  for (uint32_t record = 0; record < numbers.size(); ++record) {
    uint32_t key = 0;
    if (type == CGGReverseRelationship::kKeyId) {
      values.GetUInt32(record, column, &key);
      numbers[record] = key;
    } else if (type == CGGReverseRelationship::kUInt64) {
      values.GetUInt64(record, column, &numbers[record]);
    } else if (type == CGGReverseRelationship::kText) {
      String text = records.Get(record, field);
      texts.push_back(text.empty() ? Format(u"_X%u", record) : std::move(text));
    } else {
      LogLine(log, kLogNormal, u"Failed to get ID values due to unknown ID field type %u record",
              record);
      return;
    }
  }
  if (!texts.empty()) numbers = NumberTexts(texts);
  CNumberFile file(path, 1);
  for (const uint64_t number : numbers) file.WriteUInt64(number);
  file.Finish({numbers.size()});
}

}  // namespace

void BuildGazetteerSearchLabels(const SLocatorInfo& locator, CGGDataManager& index,
                                bool trim_spaces, const BuildLog& log) {
  const CallTrace trace("IndexBuilder::_BuildGazetteerSearchLabels", log);
  const RecordTexts records(index, trim_spaces);
  const uint32_t name = records.FindRequired(u"PlaceName"),
                 description = records.FindRequired(u"Description"),
                 type = records.FindRequired(u"Type"), city = records.FindRequired(u"City"),
                 state = records.FindRequired(u"State"), country = records.FindRequired(u"Country");
  CLinesFile file(locator.label_file);
  LogLine(log, kLogNormal, u"Extracting search labels for %u records", records.GetCount());
  for (uint32_t record = 0; record < records.GetCount(); ++record) {
    LogRecord(log, record, records.GetCount());
    String label = records.Get(record, name);
    if (label.empty()) label = records.Get(record, description);
    const String kind = records.Get(record, type);
    if (kind != u"Country") {
      const String state_name = records.Get(record, state);
      if (kind == u"City" || kind == u"State Capital" || kind == u"National Capital") {
        AppendLabelPart(&label, state_name);
      } else if (kind != u"State or Province") {
        const String city_name = records.Get(record, city);
        AppendLabelPart(&label, city_name);
        if (state_name != city_name) AppendLabelPart(&label, state_name);
      }
      AppendLabelPart(&label, records.Get(record, country));
    }
    file.WriteLine(label);
  }
  file.Finish();
  StorePlaceNumbers(records, locator.label_file + u"id", log);
}

// ---- Labels that users see ---------------------------------------------------------------------

namespace {

struct DisplayLabel {
  String text;
  uint32_t record = 0;
  uint32_t shape = 0;       // records with one shape are one place
  uint32_t name_units = 0;  // length of the name, with which the text begins
  bool has_address = false, has_type = false;
  const String* type = nullptr;
  const String* city = nullptr;
};
using DisplayLabels = std::span<DisplayLabel>;

// Calls visit for each run of two or more equal texts.
template <class Visit>
void ForEachRun(DisplayLabels labels, Visit&& visit) {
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
  if (labels.back().city->empty()) return;
  if (*labels.front().city != *labels.back().city) {
    for (DisplayLabel& label : labels) {
      if (!label.city->empty() && !label.has_address) label.text += u", " + *label.city;
    }
  }
  // Removes types that do not tell the places apart.
  ForEachRun(labels, [](DisplayLabels run) {
    if (AreOnePlace(run)) return;
    for (DisplayLabel& label : run) {
      if (!std::exchange(label.has_type, false)) continue;
      label.text.erase(label.name_units, label.type->size() + 3);
    }
  });
}

void DisambiguateByType(DisplayLabels labels) {
  if (*labels.front().type != *labels.back().type) {
    for (DisplayLabel& label : labels) {
      if (label.type->empty()) continue;
      label.text.insert(label.name_units, u" (" + *label.type + u")");
      label.has_type = true;
    }
  }
  ForEachRun(labels, [](DisplayLabels run) {
    if (!AreOnePlace(run)) DisambiguateByCity(run);
  });
}

}  // namespace

void BuildGazetteerDisplayLabels(const SLocatorInfo& locator, CGGDataManager& index,
                                 const CIndexGenerator& words, bool trim_spaces,
                                 const BuildLog& log) {
  const CallTrace trace("IndexBuilder::_BuildGazetteerDisplayLabels", log);
  const RecordTexts records(index, trim_spaces);
  const uint32_t description = records.FindRequired(u"Description"),
                 address = records.FindRequired(u"FullAddress"),
                 type = records.FindRequired(u"Type"), city = records.FindRequired(u"City"),
                 shape = records.Values().FindField(records.FindRequired(u"Shape"));
  TextSet names;  // of all types and cities
  std::vector<DisplayLabel> labels(records.GetCount());
  LogLine(log, kLogNormal, u"Extracting basic display labels for %u records", records.GetCount());
  for (uint32_t record = 0; record < labels.size(); ++record) {
    LogRecord(log, record, labels.size());
    DisplayLabel& label = labels[record];
    label.record = record;
    label.text = records.Get(record, description);
    label.name_units = static_cast<uint32_t>(label.text.size());
    const String full_address = records.Get(record, address);
    label.has_address = !full_address.empty();
    AppendLabelPart(&label.text, full_address);
    if (!records.Values().GetUInt32(record, shape, &label.shape)) {
      throw StatusError{FailWith(E_FAIL, Format(u"Record %u has no shape.", record))};
    }
    label.type = &*names.insert(records.Get(record, type)).first;
    label.city = &*names.insert(records.Get(record, city)).first;
  }
  std::sort(labels.begin(), labels.end(), [](const DisplayLabel& a, const DisplayLabel& b) {
    return std::tie(a.text, *a.type, a.record) < std::tie(b.text, *b.type, b.record);
  });
  LogLine(log, kLogNormal, u"Add additional info to basic display labels to disambiguate them");
  ForEachRun(labels, DisambiguateByType);

  std::sort(labels.begin(), labels.end(),
            [](const DisplayLabel& a, const DisplayLabel& b) { return a.record < b.record; });
  LogLine(log, kLogNormal, u"Storing display labels to file");
  CLinesFile label_file(locator.label_address_file), type_file(locator.types_file);
  for (const DisplayLabel& label : labels) {
    LogRecord(log, label.record, labels.size());
    label_file.WriteLine(label.text);
    String type_name = *label.type;
    words.NormalizeText(false, &type_name);
    type_file.WriteLine(type_name);
  }
  label_file.Finish();
  type_file.Finish();
}

}  // namespace Vrel
