// Writes a compressed value storage, the form in which an index keeps its long sequences of values.
//
//   StoreValues<uint32_t>(ids, *stream, 512);                  // at hand: in one call
//
//   QBIndex::CCompStorageWriter<String> names(*stream, 1024);  // one by one
//   for (…) names.Add(name);
//   names.Finish();                                            // else it reads back as empty
//
// The storage begins at the stream's next word. Several writers may fill one stream in turns, say
// one for each column of a table: each finds its blocks again through its own directory.
// CFCCompStorage reads it.
//
//   uint32 0xFFFFFFFF        missing in the narrow layout, whose next two numbers have 32 bits
//   uint64 directory         where it begins; all offsets are bytes from the start of the storage
//   uint64 number of values
//   uint32 values per block
//   blocks                   (block_coders.h) each at a whole word; the last one may have fewer
//   directory                the offset of each block, coded like a block of uint64, narrow uint32
#ifndef STORAGE_INDEX_FILES_COMP_STORAGE_WRITER_H_
#define STORAGE_INDEX_FILES_COMP_STORAGE_WRITER_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "storage/streams/comp_file_stream.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace QBIndex {

// T is uint32_t, uint64_t or String.
template <class T>
class CCompStorageWriter {
 public:
  // More values in a block would not be read.
  static constexpr uint32_t kMostInBlock = 1 << 24;

  // The stream outlives the writer. `wide` is the index's 64-bit flag: the narrow layout holds less
  // than 4 GiB and 2^32 values. Throws CNotSupportedException for a block size that cannot be.
  CCompStorageWriter(CCompFileStream& stream, uint32_t values_per_block, bool wide = true);

  uint64_t GetStart() const { return start_; }  // of the storage, in bytes from that of the file
  // In texts, line feeds and zero units become blanks.
  void Add(T value) {
    block_.push_back(std::move(value));
    if (block_.size() == values_per_block_) WriteBlock();
  }
  // The stream then stands behind the storage. Throws what failed, and CNotSupportedException when
  // the narrow layout is too small.
  void Finish();

 private:
  void WriteSize(uint64_t directory, uint64_t count);
  void WriteBlock();

  CCompFileStream* stream_;
  uint32_t values_per_block_;
  bool wide_;
  uint64_t start_;
  uint64_t count_ = 0;  // of values in blocks written
  std::vector<T> block_;
  std::vector<uint64_t> directory_;
};

extern template class CCompStorageWriter<uint32_t>;
extern template class CCompStorageWriter<uint64_t>;
extern template class CCompStorageWriter<String>;

}  // namespace QBIndex

// All values of a CTmpFileArray, or of a container with size() and places. `share` is what storing
// them adds to the tracker's progress. Throws CException when the build is cancelled.
template <class T, class Values>
void StoreValues(Values&& values, CCompFileStream& stream, uint32_t values_per_block,
                 bool wide = true, BuildTracker tracker = {}, uint32_t share = 0) {
  constexpr bool kIsTmpFileArray = requires { values.GetCount(); };
  uint64_t count;
  if constexpr (kIsTmpFileArray) {
    count = values.GetCount();
  } else {
    count = values.size();
  }
  QBIndex::CCompStorageWriter<T> writer(stream, values_per_block, wide);
  CProgressStepper progress(std::move(tracker), share, count);
  for (uint64_t i = 0; i < count; ++i) {
    if constexpr (kIsTmpFileArray) {
      writer.Add(values.At(i));
    } else {
      writer.Add(values[i]);
    }
    progress.Tick();
  }
  writer.Finish();
}

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_COMP_STORAGE_WRITER_H_
