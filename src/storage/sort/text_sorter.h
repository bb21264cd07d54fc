// Sorts texts that outgrow memory, such as the keys of a dictionary.
//
//   TextSorter texts(folder);
//   for (…) texts.Add(text);
//   texts.Sort([&](std::u16string_view text) { … });        // once
//
// The order is that of the units: "B" comes before "a", a text before its continuations. Equal
// texts all stay.
//
// Texts are collected until they fill the memory of a run, sorted, and written to a scratch file;
// then the runs are merged, many at once. What fits into one run stays in memory.
#ifndef STORAGE_SORT_TEXT_SORTER_H_
#define STORAGE_SORT_TEXT_SORTER_H_

#include <deque>
#include <functional>
#include <vector>

#include "storage/streams/cached_file.h"

namespace Vrel {

class TextSorter {
 public:
  static constexpr uint32_t kRunSize = 16 << 20;  // bytes

  // The scratch files lie in the folder.
  explicit TextSorter(std::u16string_view folder, uint32_t run_size = kRunSize)
      : folder_(folder), run_size_(run_size) {}

  void Add(std::u16string_view text);
  uint64_t GetCount() const { return count_; }

  using Visit = std::function<void(std::u16string_view text)>;
  // Calls visit(text) for each text in their order. What it throws ends the sort.
  void Sort(const Visit& visit);

 private:
  // Texts in memory, one behind the other.
  class Run {
   public:
    uint64_t GetSize() const { return entries_.size() * sizeof(Entry) + units_.size() * 2; }
    void Add(std::u16string_view text);
    void Sort(const Visit& visit);

   private:
    struct Entry {
      uint64_t next_units;  // the four that are compared next
      uint32_t start;
      uint32_t size;
    };
    using Place = std::vector<Entry>::iterator;
    void Sort(Place first, Place last, uint32_t depth);
    std::u16string_view GetText(const Entry& entry) const {
      return {units_.data() + entry.start, entry.size};
    }

    std::vector<Entry> entries_;
    String units_;
  };

  CHndl<QBIndex::CCachedFile> OpenRun() const;
  void StoreRun();
  void Merge(size_t count, const Visit& visit);
  void MergeFirst(size_t count);  // into one run

  String folder_;
  uint32_t run_size_;
  uint64_t count_ = 0;
  Run run_;                                       // not stored yet
  std::deque<CHndl<QBIndex::CCachedFile>> runs_;  // those that are
};

}  // namespace Vrel

#endif  // STORAGE_SORT_TEXT_SORTER_H_
