// Sorts the arrays of tmp_file_array.h, however large, in the memory that their blocks have.
//
//   ExternalSort(pairs, CompareUIntPairLess());
//   ExternalSort(cells, CompareCellThenShape(), tracker, 80);   // any order of any record
//
//   ExternalSortL2Keys(keys, tracker);                          // by all words of the records
//
// As many records as fit into the memory are sorted at a time and written back to their place. Then
// the sorted runs are merged, all at once where each can have a buffer of some size, into a second
// scratch file, which takes the place of the first. The more memory the array was created with, the
// longer the runs and the fewer the merges.
//
// A tracker is given exactly the units, and asked to continue, but a sort runs to its end whatever
// it answers. Records that compare equal come in any order. After a failure, which throws, the
// array is good for nothing but Close.
#ifndef STORAGE_SORT_EXTERNAL_SORT_H_
#define STORAGE_SORT_EXTERNAL_SORT_H_

#include <algorithm>
#include <cstring>
#include <type_traits>
#include <vector>

#include "storage/sort/merge_sorted.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

// The steps of a sort, for records of any size: Size is uint32_t, or a constant of that type.
class CRunSorter {
 public:
  // A run takes one part in `memory_share` of the memory; the rest is for the sort.
  CRunSorter(CTmpFileBlocks& array, const BuildTracker& tracker, uint32_t units,
             uint32_t memory_share = 1);

  // sort(records, count) sorts in memory.
  template <class Sort>
  void SortRuns(Sort sort) {
    while (const uint64_t count = ReadRun()) {
      sort(memory_, count);
      WriteRun();
    }
  }

  // less(a, b) compares two records by their addresses.
  template <class Size, class Less>
  void MergeRuns(Size size, Less less) {
    while (StartPass()) {
      while (OpenSources()) Merge(size, less);
      EndPass();
    }
  }

 private:
  struct Run {
    uint64_t begin, end;  // bytes in the file
  };
  // A run that is being merged: what of it is in memory, and what is still to come.
  struct Source {
    const uint8_t* next;
    const uint8_t* end;
    uint8_t* buffer;
    Run rest;
  };

  template <class Size, class Less>
  void Merge(Size size, Less less) {
    const auto before = [&](const Source& a, const Source& b) { return less(a.next, b.next); };
    uint8_t* out = out_;
    uint8_t* const out_end = out_ + buffer_size_;
    MergeSorted(sources_, before, [&](Source& source) {
      std::memcpy(out, source.next, size);
      source.next += size;
      out += size;
      if (out == out_end) {
        WriteOut(out_end);
        out = out_;
      }
      return source.next != source.end || Refill(source);
    });
    WriteOut(out);
  }

  uint64_t ReadRun();  // the number of records, 0 after the last
  void WriteRun();
  bool StartPass();
  bool OpenSources();  // the next runs to merge
  bool Refill(Source& source);
  void WriteOut(const uint8_t* end);
  void EndPass();
  uint64_t WholeRecords(uint64_t size) const;
  void StepTo(uint64_t units);

  // Sizes and positions are in bytes.
  CTmpFileBlocks& array_;
  BuildTracker tracker_;
  uint64_t file_size_;
  uint32_t record_size_;
  uint8_t* memory_;  // the array's
  uint64_t memory_size_;
  std::vector<Run> runs_;
  uint64_t run_size_ = 0;

  CFile merged_;  // becomes the array's file at the end of a pass
  std::vector<Run> merged_runs_;
  std::vector<Source> sources_;
  uint64_t max_sources_ = 0;
  size_t next_run_ = 0;
  uint64_t buffer_size_ = 0;
  uint8_t* out_ = nullptr;    // the buffer of what is merged
  uint64_t merged_size_ = 0;  // in all passes, of size_to_merge_
  uint64_t size_to_merge_ = 0;

  uint32_t units_;
  uint32_t run_units_ = 0;  // of each run
  uint32_t merge_units_ = 0;
  uint64_t stepped_ = 0;
};

template <class T, class Less>
void ExternalSort(CTmpFileArray<T>& array, Less less, const BuildTracker& tracker = {},
                  uint32_t units = 0) {
  CRunSorter sorter(array, tracker, units);
  sorter.SortRuns([&](uint8_t* records, uint64_t count) {
    T* first = reinterpret_cast<T*>(records);
    std::sort(first, first + count, less);
  });
  sorter.MergeRuns(std::integral_constant<uint32_t, sizeof(T)>(),
                   [&](const uint8_t* a, const uint8_t* b) {
                     return less(*reinterpret_cast<const T*>(a), *reinterpret_cast<const T*>(b));
                   });
}

void ExternalSortL2Keys(CTmpFileRecordArray& array, const BuildTracker& tracker = {},
                        uint32_t units = 0);

}  // namespace Vrel

#endif  // STORAGE_SORT_EXTERNAL_SORT_H_
