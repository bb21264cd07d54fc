#include "composite/batch/result_writer.h"

#include <algorithm>
#include <chrono>

#include "composite/batch/dispatcher.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"

namespace Vrel {

BatchResultFields::BatchResultFields(IFields* match_fields, const BatchLocateInfo& rows) {
  const StringArray all = ListFieldNames(match_fields);
  columns = rows.output_columns();
  names = rows.output_names();
  const StringArray fields = FieldsOfColumns(names, all);
  for (size_t i = 0; i < names.size(); ++i) {
    if (!fields[i].empty()) names[i] = fields[i];
  }
  const auto place_of = [&](const char16_t* name) {
    const auto is_it = [&](const String& each) { return CompareNoCase(each, name) == 0; };
    auto at = std::ranges::find_if(names, is_it);
    if (at == names.end()) {
      if (std::ranges::none_of(all, is_it)) return -1;
      at = names.insert(at, name);
    }
    return static_cast<int32_t>(at - names.begin());
  };
  status = place_of(u"Status");
  type = place_of(u"Addr_type");
  score = place_of(u"Score");
  address = place_of(u"Match_addr");
  shape = place_of(u"Shape");
  rank = place_of(u"Rank");
  reference_id = place_of(u"Ref_ID");
}

bool BatchResultWriter::WaitForRoom(ITrackCancel* stop) {
  constexpr uint32_t kStepMs = 50;
  while (unwritten_ >= kMostRows && !is_holding_) {
    wanted_.Set();
    HmKernel::Wait(has_room_, kStepMs);
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (stop && Succeeded(stop->Continue(&go_on)) && !go_on) return false;
  }
  return true;
}

HRESULT BatchResultWriter::Add(Row row) {
  HmAutoLock guard(lock_);
  return Guard([&] {
    added_.push_back(std::move(row));
    if (++unwritten_ == kMostRows / 2) wanted_.Set();
  });
}

HRESULT BatchResultWriter::Flush(const std::function<void()>& look_around) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kStep(100);
  Clock::time_point looked = Clock::now();
  if (is_holding_) return failure_;
  std::vector<Row> rows;
  {
    HmAutoLock guard(lock_);
    rows.swap(added_);
  }
  for (Row& row : rows) {
    if (Succeeded(failure_)) failure_ = Write(row.output.Get(), row.answer);
    row = {};  // frees the row now, not after the last one
    if (--unwritten_ == kMostRows / 2) has_room_.Set();
    if (Clock::now() - looked < kStep) continue;
    look_around();
    looked = Clock::now();
  }
  if (!rows.empty()) rows_->ReportProgress();
  return failure_;
}

void BatchResultWriter::Release(bool is_written) {
  if (!is_written) added_.clear();
  unwritten_ = added_.size();
  is_holding_ = false;
}

HRESULT BatchResultWriter::Write(IRowBuffer* output, const ResultRow& answer) {
  return Guard([&] {
    const bool is_matched = Geocoding::IsMatched(answer, fields_);
    for (size_t i = 0; i < fields_.columns.size(); ++i) {
      if (fields_.columns[i] < 0) continue;
      const int32_t place = static_cast<int32_t>(i);
      Variant value = i < answer.size() ? answer[i] : Variant();
      const bool is_nothing = value.Kind() == VT_EMPTY || value.Kind() == VT_NULL;
      if (place == fields_.reference_id && is_nothing) value = -1;
      if (place == fields_.score && is_nothing && !is_matched) value = 0.0;
      if (place == fields_.status && VariantToText(value).empty()) value = u"U";
      Check(rows_->SetOutputValue(output, fields_.columns[i], value));
    }
    return rows_->WriteOutputRow(output);
  });
}

HRESULT BatchResultWriter::Write(IRowBuffer* output, IPropertySet* match) {
  return Guard([&] {
    ResultRow answer;
    for (const String& name : fields_.names) {
      answer.push_back(BatchLocateInfo::GetResultValue(match, name));
    }
    return Write(output, answer);
  });
}

}  // namespace Vrel
