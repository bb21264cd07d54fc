/*
 * Writes a header and then one value storage for each column, all into the same stream. The
 * constructor leaves room for the column starts, creates the writers, and goes back to fill the
 * starts in. Values then go to the writer of their column through Add, and Finish completes the
 * writers once the last value is in.
 */
#include "index/writers/rev_rel_columns_writer.h"

#include "index/search/component_files.h"

namespace Vrel {

CRevRelColumnsWriter::CRevRelColumnsWriter(CCompFileStream& stream,
                                           const std::vector<uint32_t>& fields,
                                           const std::vector<Type>& types, uint32_t record_count,
                                           uint32_t values_per_block, bool wide) {
  const uint32_t count = static_cast<uint32_t>(fields.size());
  if (types.size() != count) throw CNotSupportedException();
  stream.WriteUInt32(kComponentVersion);
  stream.WriteUInt32(count);
  for (uint32_t field : fields) stream.WriteUInt32(field);
  stream.WriteUInt32(record_count);
  stream.WriteUInt32(count);
  for (Type type : types) stream.WriteUInt32(type);

  const uint64_t starts = stream.AlignToWord();
  for (uint32_t i = 0; i < count; ++i) stream.WriteUInt32(0);
  // The variant's alternative must be known at compile time, so the type comes as a tag.
  const auto add = [&]<class T>(std::type_identity<T>) {
    columns_.emplace_back(std::in_place_type<QBIndex::CCompStorageWriter<T>>, stream,
                          values_per_block, wide);
  };
  for (Type type : types) {
    switch (type) {
      case Type::kKeyId:
        add(std::type_identity<uint32_t>());
        break;
      case Type::kUInt64:
        add(std::type_identity<uint64_t>());
        break;
      case Type::kText:
        add(std::type_identity<String>());
        break;
      default:
        throw CNotSupportedException();
    }
  }
  // The stream has to return here after the starts are filled in, or later blocks would overwrite
  // the header.
  const uint64_t end = stream.AlignToWord();
  stream.Seek(starts);
  for (const Column& column : columns_) {
    const uint64_t start = std::visit([](const auto& writer) { return writer.GetStart(); }, column);
    stream.WriteUInt32(static_cast<uint32_t>(start));
  }
  stream.Seek(end);
}

void CRevRelColumnsWriter::Finish() {
  for (Column& column : columns_) {
    std::visit([](auto& writer) { writer.Finish(); }, column);
  }
}

}  // namespace Vrel
