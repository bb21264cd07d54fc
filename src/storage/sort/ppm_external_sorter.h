// Sorts texts that outgrow memory, such as the keys of a dictionary.
//
//   const CHndl<QBIndex::CCachedFile> sorted = QBIndex::OpenCachedFile();
//   QBIndex::CPPMExternalSorter sorter(folder);
//   const uint64_t count = sorter.Sort(*texts, *sorted);       // texts: file_enumerator.h
//   sorted->Seek(0, CFileBase::kBegin);                        // and read them as they were
//   written
//
// By their units, as operator< does; equal texts all stay. Texts are collected up to the size of a
// run, sorted and written to a scratch file; then the runs are merged, up to kMaxSources at once.
#ifndef STORAGE_SORT_PPM_EXTERNAL_SORTER_H_
#define STORAGE_SORT_PPM_EXTERNAL_SORTER_H_

#include <functional>

#include "storage/index-files/file_enumerator.h"

namespace QBIndex {

struct SProgressState {
  uint64_t count;    // texts read so far
  uint32_t percent;  // of the merging
};

class CPPMExternalSorter {
 public:
  static constexpr uint32_t kRunSize = 16 << 20;  // bytes of memory
  static constexpr uint32_t kMaxSources = 64;

  // The scratch files lie in the folder.
  explicit CPPMExternalSorter(std::u16string_view folder, uint32_t run_size = kRunSize);

  // Called now and then; what it throws ends the sort.
  std::function<void(const SProgressState&)> on_progress;

  // Writes all texts of the source, from its first one on, to the output and returns their number.
  // After a failure, which throws, the output may hold some of them.
  uint64_t Sort(CFileEnumerator& source, CFileBase& output);
};

}  // namespace QBIndex

#endif  // STORAGE_SORT_PPM_EXTERNAL_SORTER_H_
