#include "storage/sort/text_sorter.h"

#include <algorithm>

#include "platform/core/path.h"
#include "storage/sort/merge_sorted.h"

namespace Vrel {

using QBIndex::CCachedFile;

namespace {

constexpr size_t kMaxSources = 64;  // merged at once, each with a file and its window
constexpr size_t kMaxRuns = 256;    // waiting: a process often may open no more than 1024 files

// The first four units as a number, which compares like them; zeros stand for missing ones.
uint64_t FourUnits(std::u16string_view text) {
  uint64_t value = 0;
  for (size_t i = 0; i < 4; ++i) value = value << 16 | (i < text.size() ? text[i] : 0);
  return value;
}

// A run that is being merged, and its next text.
class Source {
 public:
  explicit Source(CHndl<CCachedFile> run) : run_(std::move(run)), size_(run_->GetLength()) {
    run_->Seek(0);
    Next();
  }
  const String& GetText() const { return text_; }
  bool Next() {
    if (run_->GetPosition() == size_) return false;
    QBIndex::ReadText(&text_, *run_);
    beginning_ = FourUnits(text_);
    return true;
  }
  bool operator<(const Source& other) const {
    return beginning_ != other.beginning_ ? beginning_ < other.beginning_ : text_ < other.text_;
  }

 private:
  CHndl<CCachedFile> run_;
  uint64_t size_;
  String text_;
  uint64_t beginning_ = 0;
};

}  // namespace

// ---- In memory ---------------------------------------------------------------------------------

void TextSorter::Run::Add(std::u16string_view text) {
  entries_.push_back(
      {FourUnits(text), static_cast<uint32_t>(units_.size()), static_cast<uint32_t>(text.size())});
  units_.append(text);
}

void TextSorter::Run::Sort(const Visit& visit) {
  Sort(entries_.begin(), entries_.end(), 0);
  for (const Entry& entry : entries_) visit(GetText(entry));
}

// Sorts texts that agree in the units before `depth` by the next four, and those that agree in
// these too by what follows. Comparing whole texts takes twice the time.
void TextSorter::Run::Sort(Place first, Place last, uint32_t depth) {
  constexpr uint32_t kMaxDepth = 100;
  std::sort(first, last,
            [](const Entry& a, const Entry& b) { return a.next_units < b.next_units; });
  for (Place end; first != last; first = end) {
    uint32_t longest = 0;
    for (end = first; end != last && end->next_units == first->next_units; ++end) {
      longest = std::max(longest, end->size);
    }
    if (end - first == 1) continue;
    if (longest <= depth + 4 || depth >= kMaxDepth) {
      std::sort(first, end,
                [this](const Entry& a, const Entry& b) { return GetText(a) < GetText(b); });
      continue;
    }
    for (Place i = first; i != end; ++i) {
      i->next_units = FourUnits(GetText(*i).substr(std::min(depth + 4, i->size)));
    }
    Sort(first, end, depth + 4);
  }
}

// ---- In files ----------------------------------------------------------------------------------

void TextSorter::Add(std::u16string_view text) {
  run_.Add(text);
  ++count_;
  if (run_.GetSize() >= run_size_) StoreRun();
}

CHndl<CCachedFile> TextSorter::OpenRun() const {
  return QBIndex::OpenCachedFile(JoinPath(folder_, u"run.tmp"));
}

void TextSorter::StoreRun() {
  const CHndl<CCachedFile> file = OpenRun();
  std::exchange(run_, {}).Sort([&](std::u16string_view text) { QBIndex::WriteText(text, *file); });
  runs_.push_back(file);
  if (runs_.size() == kMaxRuns) MergeFirst(kMaxSources);
}

void TextSorter::Sort(const Visit& visit) {
  if (runs_.empty()) return std::exchange(run_, {}).Sort(visit);
  if (run_.GetSize() > 0) StoreRun();
  while (runs_.size() > kMaxSources) {
    // Only as many as leave a full last merge.
    MergeFirst(std::min(kMaxSources, runs_.size() - kMaxSources + 1));
  }
  Merge(runs_.size(), visit);
}

void TextSorter::MergeFirst(size_t count) {
  const CHndl<CCachedFile> file = OpenRun();
  Merge(count, [&](std::u16string_view text) { QBIndex::WriteText(text, *file); });
  runs_.push_back(file);
}

// A run is gone as soon as it is used up.
void TextSorter::Merge(size_t count, const Visit& visit) {
  std::vector<Source> sources;
  for (; count > 0; --count) {
    sources.emplace_back(std::move(runs_.front()));
    runs_.pop_front();
  }
  MergeSorted(sources, std::less<>(), [&](Source& source) {
    visit(source.GetText());
    return source.Next();
  });
}

}  // namespace Vrel
