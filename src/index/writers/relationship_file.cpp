/*
 * Gathers ids by key as pairs in a scratch file and writes them as one compact list for each key.
 * Add stores a range as one or two items, Sort brings them into the order that CodeLists needs,
 * and Store runs CodeLists twice: first to work out where each list starts, then to write the
 * lists.
 */
#include "index/writers/relationship_file.h"

#include "index/search/component_files.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

void IdLists::Add(uint32_t key, uint32_t begin, uint32_t end) {
  constexpr uint32_t kMostIds = 0x80000000;
  // Ids stay below 2^31 because they are doubled here and because the top bit marks pairs in the
  // lists.
  if (begin >= end || end > kMostIds) throw CNotSupportedException();
  const uint32_t last = end - 1;
  // The ids 4 to 6 become the items 9 and 12; the single id 4 becomes just 8.
  if (begin < last) runs_.Append({key, begin * 2 + 1});
  runs_.Append({key, last * 2});
}

void IdLists::Sort(const BuildTracker& tracker, uint32_t units) {
  ExternalSort(runs_, CompareUIntPairLess(), tracker, units);
}

// Calls use(entries) for each key from 0 on.
template <class Use>
void IdLists::CodeLists(uint32_t key_count, Use&& use) {
  // The two marks cannot clash: the highest pair starts at 2^31 - 2 and is coded as 0xFFFFFFFE.
  constexpr uint32_t kPair = 0x80000000, kRun = 0xFFFFFFFF;
  std::vector<uint32_t> entries;
  const auto add = [&](uint32_t begin, uint32_t end) {
    const uint32_t count = end - begin;
    if (count > 2) {
      entries.insert(entries.end(), {kRun, begin, count});
    } else if (count > 0) {
      entries.push_back(count == 2 ? begin | kPair : begin);
    }
  };

  uint64_t i = 0;
  for (uint32_t key = 0; key < key_count; ++key) {
    entries.clear();
    // The empty range ends at 0, so a list that begins with id 0 simply extends it.
    uint32_t begin = 0, end = 0;
    for (; i < runs_.GetCount() && runs_.At(i).first == key; ++i) {
      const uint32_t first = runs_.At(i).second;
      UIntPair last = {key, first};
      if (first & 1) last = runs_.At(++i);
      if (last.first != key || last.second & 1) throw CNotSupportedException();
      // Ranges that touch are joined: 4 to 5 and then 6 give one run of three ids.
      if (first / 2 != end) {
        add(begin, end);
        begin = first / 2;
      }
      end = last.second / 2 + 1;
    }
    add(begin, end);
    use(entries);
  }
  // Items remain when a key is out of order or not below key_count.
  if (i < runs_.GetCount()) throw CNotSupportedException();
}

void IdLists::Store(uint32_t key_count, CCompFileStream& stream, uint32_t values_per_block,
                    bool wide, const BuildTracker& tracker, uint32_t units) {
  QBIndex::CCompStorageWriter<uint32_t> values(stream, values_per_block, wide);
  CProgressStepper progress(tracker, units, uint64_t{key_count} * 2);
  values.Add(key_count);
  // The lists begin behind the count and the starts. Two keys with 1 and 3 entries start at 3 and
  // 5, as each list also holds its length.
  uint64_t start = uint64_t{key_count} + 1;
  CodeLists(key_count, [&](const std::vector<uint32_t>& entries) {
    values.Add(static_cast<uint32_t>(start));
    start += 1 + entries.size();
    progress.Tick();
  });
  CodeLists(key_count, [&](const std::vector<uint32_t>& entries) {
    values.Add(static_cast<uint32_t>(entries.size()));
    for (uint32_t entry : entries) values.Add(entry);
    progress.Tick();
  });
  values.Finish();
}

void StoreRelationship(const CGGIdxBuilder& build, const String& name,
                       const std::vector<uint32_t>& fields, IdLists& ids, uint32_t key_count,
                       uint32_t units) {
  const CHndl<CCompFileStream> stream = build.CreateComponent(name);
  stream->WriteUInt32(kComponentVersion);
  stream->WriteUInt32(static_cast<uint32_t>(fields.size()));
  for (uint32_t field : fields) stream->WriteUInt32(field);
  ids.Store(key_count, *stream, build.options.relationship_block_size, build.options.wide,
            build.tracker, units);
  stream->Close();
}

}  // namespace Vrel
