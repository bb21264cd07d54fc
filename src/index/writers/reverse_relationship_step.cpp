// The step that stores the values of each record, to show the records that a search found.

#include <algorithm>

#include "index/search/component_files.h"
#include "index/writers/build_steps.h"
#include "index/writers/rev_rel_columns_writer.h"

namespace Vrel {

namespace {

using Type = CRevRelColumnsWriter::Type;

// A column of numbers has no place for an empty text: a missing house number would become 0.
Type ChooseType(const FieldValues& texts) {
  // Nine digits always fit in 32 bits, while ten may exceed 4294967295; likewise 19 digits fit in
  // 64 bits and 20 may not. A digit count of 0 selects text.
  const size_t digits = texts.GetDigits();
  if (digits == 0 || digits > 19) return Type::kText;
  return digits > 9 ? Type::kUInt64 : Type::kKeyId;
}

// The type of the value picks the writer in Add, so each case must convert to exactly the type its
// column was created with; std::get throws on another.
void AddText(const String& text, Type type, uint32_t column, CRevRelColumnsWriter& values) {
  switch (type) {
    case Type::kKeyId:
      return values.Add(column, ToNumber<uint32_t>(text));
    case Type::kUInt64:
      return values.Add(column, ToNumber<uint64_t>(text));
    default:
      return values.Add(column, text);
  }
}

}  // namespace

void BuildReverseRelationship(CGGIdxBuilder& build, const StringArray& field_names) {
  build.StartStep();
  std::vector<uint32_t> fields = build.FindFields(field_names);
  // Sorted and without repeats, the same fields give the same columns and the same component name,
  // however the caller lists them.
  std::sort(fields.begin(), fields.end());
  fields.erase(std::unique(fields.begin(), fields.end()), fields.end());

  std::vector<FieldValues*> texts;  // by column; none where it holds keys
  std::vector<RecordKeys*> keys;    // the other way round
  std::vector<Type> types;
  for (uint32_t field : fields) {
    // Each column gets exactly one source: keys if the build has them for the field, else its
    // texts. The three vectors stay parallel, with null for the source that is not used.
    const auto found = build.record_keys.find(field);
    keys.push_back(found == build.record_keys.end() ? nullptr : &found->second);
    if (keys.back()) {
      texts.push_back(nullptr);
      types.push_back(Type::kKeyId);
    } else {
      std::optional<FieldValues>& values = build.source->fields[field].values;
      if (!values) throw CNotSupportedException();
      values->BeginRead();
      texts.push_back(&*values);
      types.push_back(ChooseType(*texts.back()));
    }
  }

  const uint32_t record_count = build.source->count;
  const CHndl<CCompFileStream> stream =
      build.CreateComponent(ComponentName(fields, kReverseRelationshipExt));
  CRevRelColumnsWriter values(*stream, fields, types, record_count,
                              build.options.reverse_relationship_block_size, build.options.wide);
  {
    CProgressStepper progress(build.tracker, 1000, record_count);
    for (uint32_t record = 0; record < record_count; ++record) {
      for (uint32_t column = 0; column < fields.size(); ++column) {
        if (keys[column]) {
          values.Add(column, keys[column]->keys.At(record));
        } else {
          // Texts are read in sequence, not by record number, so each record must take exactly one
          // from each text column, or all later values would shift to the wrong records.
          AddText(texts[column]->Next(), types[column], column, values);
        }
      }
      progress.Tick();
    }
  }
  // The writers still use the stream here, so this comes before Close.
  values.Finish();
  stream->Close();
  build.EndStep();
}

}  // namespace Vrel
