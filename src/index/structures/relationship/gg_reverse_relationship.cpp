#include "index/structures/relationship/gg_reverse_relationship.h"

#include <bit>
#include <charconv>

#include "index/structures/relationship/fu_row_storage.h"

namespace Vrel {

// ---- Loading -----------------------------------------------------------------------------------

void CGGReverseRelationship::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  stream->IsMapped() ? LoadRows(stream, in) : LoadStorages(stream, in);
}

template <class Open>
auto CGGReverseRelationship::OpenField(uint32_t type, uint32_t data_field, Open&& open) -> Field {
  switch (type) {
    case kKeyId:
      return {type, data_field, open(uint32_t{})};
    case kUInt64:
    case kDouble:
      return {type, data_field, open(uint64_t{})};
    case kText:
      return {type, data_field, open(String())};
    default:
      throw CNotSupportedException();
  }
}

void CGGReverseRelationship::LoadStorages(const CHndl<IStreamAdapter>& stream,
                                          ComponentReader& in) {
  in.Read<uint32_t>();
  const uint32_t count = in.Read<uint32_t>();
  const auto data_fields = in.ReadList<uint32_t>(count);
  record_count_ = in.Read<uint32_t>();
  if (in.Read<uint32_t>() != count) throw CArchiveException();
  const auto types = in.ReadList<uint32_t>(count), starts = in.ReadList<uint32_t>(count);
  for (uint32_t i = 0; i < count; ++i) {
    if (types[i] == kDouble) throw CNotSupportedException();
    fields_.push_back(OpenField(types[i], data_fields[i], [&]<class T>(T) {
      Values<T> values = OpenValues<T>(stream, starts[i], kMostBlocks);
      if (values->GetCount() != record_count_) throw CArchiveException();
      return values;
    }));
  }
}

void CGGReverseRelationship::LoadRows(const CHndl<IStreamAdapter>& stream, ComponentReader& in) {
  constexpr size_t kWords = 6;  // of each description
  if (in.Read<uint32_t>() != 1) throw CNotSupportedException();
  record_count_ = in.Read<uint32_t>();
  const uint32_t count = in.Read<uint32_t>();
  const auto words = in.ReadList<uint32_t>(count * uint64_t{kWords});
  // A place or field that is missing shows that another one is there twice.
  std::vector<CFURowStorage::Column> columns(count);
  for (size_t i = 0; i < words.size(); i += kWords) {
    const uint32_t field = words[i + 3], place = words[i + 5];
    if (field >= count || place >= count) throw CArchiveException();
    columns[place] = {words[i], words[i + 1], words[i + 2]};
  }
  const auto rows =
      MakeEngineObject<CFURowStorage>(stream, in.Tell(), record_count_, std::move(columns));
  fields_.resize(count);
  for (size_t i = 0; i < words.size(); i += kWords) {
    fields_[words[i + 3]] = OpenField(words[i], words[i + 4], [&]<class T>(T) {
      return Values<T>(MakeEngineObject<RowColumn<T>>(rows, words[i + 5]));
    });
  }
  for (const Field& field : fields_) {
    if (field.type == kNoId) throw CArchiveException();
  }
}

// ---- Values ------------------------------------------------------------------------------------

bool CGGReverseRelationship::GetUInt32(uint32_t record, uint32_t field, uint32_t* out) {
  if (GetFieldType(field) != kKeyId) return false;
  *out = GetValues<uint32_t>(field).GetAt(record);
  return true;
}

bool CGGReverseRelationship::GetUInt64(uint32_t record, uint32_t field, uint64_t* out) {
  if (GetFieldType(field) != kUInt64) return false;
  *out = GetValues<uint64_t>(field).GetAt(record);
  return true;
}

bool CGGReverseRelationship::GetValueText(uint32_t record, uint32_t field, String* out) {
  const auto write = [out](uint64_t number) {
    char digits[20];
    out->assign(digits, std::to_chars(digits, std::end(digits), number).ptr);
  };
  switch (GetFieldType(field)) {
    case kKeyId:
      write(GetValues<uint32_t>(field).GetAt(record));
      return true;
    case kUInt64:
      write(GetValues<uint64_t>(field).GetAt(record));
      return true;
    case kText:
      GetValues<String>(field).GetRange(record, 1, out);  // keeps its memory
      return true;
    case kDouble:
      *out = Format("%.17f", std::bit_cast<double>(GetValues<uint64_t>(field).GetAt(record)));
      return true;
    default:
      return false;
  }
}

bool CGGReverseRelationship::GetNumbers(std::span<const uint32_t> records, uint32_t field,
                                        int32_t* out) {
  const uint32_t type = GetFieldType(field);
  if (type != kKeyId && type != kText) return false;
  if (std::visit([&](const auto& values) { return values->GetNumbers(records, out); },
                 fields_[field].values)) {
    return true;
  }
  String text;
  for (const uint32_t record : records) {
    GetValueText(record, field, &text);
    *out++ = ToPlainNumber(text);
  }
  return true;
}

void CGGReverseRelationship::Prefetch(uint32_t record, uint32_t field) {
  if (GetFieldType(field) == kNoId) return;
  std::visit([&](const auto& values) { values->Prefetch(record); }, fields_[field].values);
}

uint32_t CGGReverseRelationship::GetDataFieldIndex(uint32_t field) const {
  return field < fields_.size() ? fields_[field].data_field : kNoId;
}

uint32_t CGGReverseRelationship::GetFieldType(uint32_t field) const {
  return field < fields_.size() ? fields_[field].type : kNoId;
}

uint32_t CGGReverseRelationship::FindField(uint32_t data_field) const {
  const auto found = std::ranges::find(fields_, data_field, &Field::data_field);
  return found == fields_.end() ? kNoId : static_cast<uint32_t>(found - fields_.begin());
}

}  // namespace Vrel
