/*
 * Carries out the steps of the sort in bytes, so that they serve records of any size. The
 * constructor plans runs, merge width and progress; ReadRun and WriteRun then alternate until the
 * file is used up, and each pass merges groups of neighbouring runs into the other file. Runs and
 * merge buffers share the array's memory, so the runs must all be written before the first pass.
 */
#include "storage/sort/external_sort.h"

#include <cstdlib>

namespace Vrel {

namespace {

void ReadAt(CFile& file, uint64_t position, uint8_t* bytes, uint64_t size) {
  file.Seek(position);
  if (file.Read(bytes, static_cast<uint32_t>(size)) != size) throw CNotSupportedException();
}

void WriteAt(CFile& file, uint64_t position, const uint8_t* bytes, uint64_t size) {
  file.Seek(position);
  file.Write(bytes, static_cast<uint32_t>(size));
}

uint64_t DivideUp(uint64_t a, uint64_t b) { return (a + b - 1) / b; }

}  // namespace

CRunSorter::CRunSorter(CTmpFileBlocks& array, const BuildTracker& tracker, uint32_t units,
                       uint32_t memory_share)
    : array_(array), tracker_(tracker), units_(units) {
  constexpr uint64_t kMaxRun = 1 << 30;     // what a file reads at once
  constexpr uint64_t kMinBuffer = 1 << 16;  // what a merge reads at once, but for smaller blocks
  // The sort reads from the file and overwrites the memory, so what the blocks still hold has to
  // be written first.
  array.Flush();
  record_size_ = array.record_size_;
  file_size_ = array.count_ * record_size_;
  memory_ = array.memory_.get();
  memory_size_ = array.GetBlockSize() * array.blocks_.size();
  if (file_size_ == 0) {
    StepTo(units);
    return;
  }

  run_size_ = WholeRecords(std::min(memory_size_ / memory_share, kMaxRun));
  const uint64_t runs = DivideUp(file_size_, run_size_);
  const uint64_t buffer = std::min(kMinBuffer, array.GetBlockSize());
  // One buffer is set aside for the output: 1 MiB in buffers of 64 KiB gives 15 sources. 100 runs
  // then become 7 and these become 1, so the file is written twice.
  max_sources_ = memory_size_ / std::max<uint64_t>(buffer, record_size_) - 1;
  // With a single source a pass would leave as many runs as before, and the loop below would not
  // end.
  max_sources_ = std::max<uint64_t>(max_sources_, 2);
  for (uint64_t left = runs; left > 1; left = DivideUp(left, max_sources_)) {
    size_to_merge_ += file_size_;
  }
  // A third of the units is for the runs, unless there is nothing to merge.
  run_units_ = static_cast<uint32_t>((runs == 1 ? units : units / 3) / runs);
  // Takes what the divisions leave over. Of 80 units with 4 runs each run gets 26 / 4 = 6, and 56
  // remain for merging.
  merge_units_ = static_cast<uint32_t>(units - run_units_ * runs);
}

uint64_t CRunSorter::WholeRecords(uint64_t size) const { return size - size % record_size_; }

// ---- Runs --------------------------------------------------------------------------------------

uint64_t CRunSorter::ReadRun() {
  const uint64_t begin = runs_.empty() ? 0 : runs_.back().end;
  if (begin == file_size_) return 0;
  const uint64_t size = std::min(run_size_, file_size_ - begin);
  ReadAt(array_.file_, begin, memory_, size);
  runs_.push_back({begin, begin + size});
  return size / record_size_;
}

void CRunSorter::WriteRun() {
  const Run& run = runs_.back();
  WriteAt(array_.file_, run.begin, memory_, run.end - run.begin);
  StepTo(run_units_ * runs_.size());
}

// ---- Merging -----------------------------------------------------------------------------------

bool CRunSorter::StartPass() {
  if (runs_.size() <= 1) return false;
  // The array's own name may have another file by now.
  const String path = array_.file_.Path() + u".sort";
  // Created in the first pass only. Later it is the file that EndPass took from the array, whose
  // runs are merged already and may be overwritten.
  if (!merged_.IsOpen() && !merged_.CreateScratch(path)) {
    throw CFileException(LastError(), path);
  }
  next_run_ = 0;
  return true;
}

bool CRunSorter::OpenSources() {
  // A last group may be a single run, as with 16 runs and 15 sources. It is copied all the same,
  // since the new file must hold every record.
  const uint64_t count = std::min(max_sources_, runs_.size() - next_run_);
  if (count == 0) return false;
  const uint64_t position = runs_[next_run_].begin;
  merged_runs_.push_back({position, runs_[next_run_ + count - 1].end});
  // Whole records, so that none is split between two reads and Merge meets the end of the output
  // buffer exactly. With 3 sources, 1 MiB and records of 12 bytes it is 262140.
  buffer_size_ = WholeRecords(memory_size_ / (count + 1));
  uint8_t* buffer = memory_;
  for (uint64_t i = 0; i < count; ++i, buffer += buffer_size_) {
    Source source = {nullptr, nullptr, buffer, runs_[next_run_++]};
    Refill(source);
    sources_.push_back(source);
  }
  out_ = buffer;
  return true;
}

bool CRunSorter::Refill(Source& source) {
  const uint64_t size = std::min(buffer_size_, source.rest.end - source.rest.begin);
  if (size == 0) return false;
  ReadAt(array_.file_, source.rest.begin, source.buffer, size);
  source.rest.begin += size;
  source.next = source.buffer;
  source.end = source.buffer + size;
  return true;
}

void CRunSorter::WriteOut(const uint8_t* end) {
  const uint64_t size = end - out_;
  WriteAt(merged_, merged_size_ % file_size_, out_, size);  // each pass writes the whole file
  merged_size_ += size;
  // Halfway through the merging, with 56 of 80 units for it, this is 24 + 28 = 52. The product is
  // taken in 128 bits because 64 may not hold it.
  StepTo(units_ - merge_units_ +
         static_cast<uint64_t>(static_cast<unsigned __int128>(merge_units_) * merged_size_ /
                               size_to_merge_));
}

void CRunSorter::EndPass() {
  std::swap(array_.file_, merged_);
  runs_ = std::move(merged_runs_);
  merged_runs_.clear();
}

void CRunSorter::StepTo(uint64_t units) {
  if (units > stepped_) tracker_.Step(static_cast<int64_t>(units - stepped_));
  stepped_ = units;
  tracker_.Continue();
}

// ---- Records of words --------------------------------------------------------------------------

void ExternalSortL2Keys(CTmpFileRecordArray& array, const BuildTracker& tracker, uint32_t units) {
  uint32_t words = array.GetWords();
  // The C library sorts with a copy of the run.
  CRunSorter sorter(array, tracker, units, 2);
  sorter.SortRuns([&](uint8_t* records, uint64_t count) {
    qsort_r(
        records, count, words * 4,
        [](const void* a, const void* b, void* words) {
          const uint32_t* x = static_cast<const uint32_t*>(a);
          const uint32_t* y = static_cast<const uint32_t*>(b);
          // Stops at the last word at the latest, so nothing behind the record is read. The order
          // must be that of the comparison in MergeRuns, or the runs would not count as sorted
          // there.
          uint32_t left = *static_cast<const uint32_t*>(words);
          while (--left > 0 && *x == *y) ++x, ++y;
          return (*x > *y) - (*x < *y);
        },
        &words);
  });
  sorter.MergeRuns(words * 4, [&](const uint8_t* a, const uint8_t* b) {
    const auto* x = reinterpret_cast<const uint32_t*>(a);
    const auto* y = reinterpret_cast<const uint32_t*>(b);
    return std::lexicographical_compare(x, x + words, y, y + words);
  });
}

}  // namespace Vrel
