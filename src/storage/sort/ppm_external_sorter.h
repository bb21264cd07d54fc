// Sorts texts that outgrow memory, such as the keys of a dictionary.
//
//   const CHndl<QBIndex::CCachedFile> sorted = QBIndex::OpenCachedFile();
//   QBIndex::CPPMExternalSorter sorter(folder);
//   const uint64_t count = sorter.Sort(*texts, *sorted);    // texts: a CFileEnumerator
//   sorted->Seek(0, CFileBase::kBegin);                     // and read them like the source
//
// The order is that of the units: "B" comes before "a", a text before its continuations. Equal
// texts all stay.
//
// Texts are collected until they fill the memory of a run, sorted, and written to a scratch file;
// then the runs are merged, many at once. What fits into one run goes straight to the output.
#ifndef STORAGE_SORT_PPM_EXTERNAL_SORTER_H_
#define STORAGE_SORT_PPM_EXTERNAL_SORTER_H_

#include <functional>

#include "storage/index-files/file_enumerator.h"

namespace Vrel {

namespace QBIndex {

struct SProgressState {
  uint64_t count;    // texts read from the source
  uint32_t percent;  // of the merging
};

class CPPMExternalSorter {
 public:
  static constexpr uint32_t kRunSize = 16 << 20;  // bytes

  // The scratch files lie in the folder.
  explicit CPPMExternalSorter(std::u16string_view folder, uint32_t run_size = kRunSize)
      : folder_(folder), run_size_(run_size) {}

  // Called every 10000 texts and at the end. What it throws ends the sort.
  std::function<void(const SProgressState&)> on_progress;

  // Writes all texts of the source, from its first one on, to the output and returns their number.
  // A failure throws; the output may then hold a part of them.
  uint64_t Sort(CFileEnumerator& source, CFileBase& output) const;

 private:
  String folder_;
  uint32_t run_size_;
};

}  // namespace QBIndex

}  // namespace Vrel

#endif  // STORAGE_SORT_PPM_EXTERNAL_SORTER_H_
