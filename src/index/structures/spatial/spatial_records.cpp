/*
 * Gives access to a long list of record numbers, either in place or through a cache of blocks.
 * SpatialRecords chooses once, at construction, and afterwards Read sees just the common array
 * interface. Without mapping, GetRange cuts a request at block borders, and Load fetches the
 * blocks that the cache lacks.
 */
#include "index/structures/spatial/spatial_records.h"

#include <algorithm>
#include <utility>

namespace Vrel {

namespace {

class RecordBlocks final : public EngineObject<QBIndex::CReadOnlyArrayI<uint32_t>>,
                           public BlockCache<ValueBlock<uint32_t>> {
 public:
  RecordBlocks(CHndl<CCompFileStream> stream, uint64_t count, uint64_t offset)
      : stream_(std::move(stream)), count_(count), offset_(offset) {
    constexpr uint32_t kMostBlocks = 1000;  // cached without a memory limit
    // Rounded up, so that a partial last block counts: 10,000 records make 3 blocks.
    StartCache(static_cast<uint32_t>((count + kBlock - 1) / kBlock), sizeof(*this), kMostBlocks,
               kBlock * sizeof(uint32_t));
  }

  uint64_t GetCount() override { return count_; }
  uint32_t GetAt(uint64_t index) override {
    uint32_t record;
    GetRange(index, 1, &record);
    return record;
  }
  void GetRange(uint64_t first, size_t count, uint32_t* out) override {
    // Written as a subtraction because first + count could overflow and pass.
    if (first > count_ || count > count_ - first) throw CNotSupportedException();
    while (count > 0) {
      const auto block = static_cast<uint32_t>(first / kBlock), place = uint32_t(first % kBlock);
      // Ten records from 4090 on take 6 from block 0, then 4 from block 1.
      const size_t here = std::min<size_t>(count, kBlock - place);
      const auto copy = [&](View records) { records.CopyTo(out, place, here); };
      if (!UseCached(block, copy)) {
        UseLoaded(
            block, [&](ValueBlock<uint32_t>& records) { Load(block, records); }, copy);
      }
      first += here;
      out += here;
      count -= here;
    }
  }

 private:
  using View = ValueBlock<uint32_t>::View;
  static constexpr uint32_t kBlock = 4096;  // records

  void Load(uint32_t block, ValueBlock<uint32_t>& out) const {
    const uint64_t first = uint64_t{block} * kBlock;
    // The last block may be shorter: of 10,000 records, block 2 holds 1808.
    std::vector<uint32_t> records(std::min<uint64_t>(count_ - first, kBlock));
    // CopyWords may deliver less than asked for, so the loop goes on behind what has arrived.
    for (size_t done = 0; done < records.size();) {
      done += stream_->CopyWords(offset_ + (first + done) * sizeof(uint32_t), &records[done],
                                 static_cast<uint32_t>(records.size() - done));
    }
    out.Assign(records);
  }

  const CHndl<CCompFileStream> stream_;
  const uint64_t count_, offset_;
};

}  // namespace

SpatialRecords::SpatialRecords(const CHndl<IStreamAdapter>& stream, uint64_t count, uint64_t offset)
    : count_(count) {
  if (stream->IsMapped()) {
    // The storage is given no offset, so the stream must stand at the first record before it is
    // made.
    ComponentReader(stream).Seek(offset);
    records_ = MakeEngineObject<CFUCompStorage<uint32_t>>(stream, count);
  } else {
    const auto blocks = MakeEngineObject<RecordBlocks>(GetBitStream(stream), count, offset);
    caches_.Add(blocks);
    records_ = blocks;
  }
}

}  // namespace Vrel
