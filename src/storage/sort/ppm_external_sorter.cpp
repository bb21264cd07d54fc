#include "storage/sort/ppm_external_sorter.h"

#include <algorithm>
#include <deque>
#include <vector>

#include "platform/core/path.h"
#include "storage/sort/tournament.h"
#include "storage/streams/cached_file.h"

namespace Vrel {

namespace QBIndex {

namespace {

constexpr size_t kMaxSources = 64;  // merged at once, each with a file and its window
constexpr size_t kMaxRuns = 256;    // waiting: a process often may open no more than 1024 files
constexpr uint32_t kNotifyInterval = 10000;

// The first four units as a number, which compares like them; zeros stand for missing ones.
uint64_t FourUnits(std::u16string_view text) {
  uint64_t value = 0;
  for (size_t i = 0; i < 4; ++i) value = value << 16 | (i < text.size() ? text[i] : 0);
  return value;
}

// The texts of a run while they are in memory, one behind the other.
class CTexts {
 public:
  uint64_t GetSize() const { return entries_.size() * sizeof(Entry) + units_.size() * 2; }
  void Add(std::u16string_view text) {
    entries_.push_back({FourUnits(text), static_cast<uint32_t>(units_.size()),
                        static_cast<uint32_t>(text.size())});
    units_.append(text);
  }
  void Sort() { Sort(entries_.begin(), entries_.end(), 0); }
  void Write(CFileBase& file) const {
    for (const Entry& entry : entries_) CStrSerializer::Write(GetText(entry), file);
  }
  void Clear() {
    entries_.clear();
    units_.clear();
  }

 private:
  struct Entry {
    uint64_t next_units;  // the four that are compared next
    uint32_t start;
    uint32_t size;
  };
  using Place = std::vector<Entry>::iterator;

  // Sorts texts that agree in the units before `depth` by the next four, and those that agree in
  // these too by what follows. Comparing whole texts takes twice the time.
  void Sort(Place first, Place last, uint32_t depth) {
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

  std::u16string_view GetText(const Entry& entry) const {
    return {units_.data() + entry.start, entry.size};
  }

  std::vector<Entry> entries_;
  String units_;
};

// A run that is being merged, and its next text.
class CSource {
 public:
  explicit CSource(const CHndl<CCachedFile>& run) : run_(MakeEngineObject<CFileEnumerator>(run)) {
    run_->Reset();
    Next();
  }
  const String& GetText() const { return text_; }
  bool Next() {
    if (!run_->Next(&text_)) return false;
    beginning_ = FourUnits(text_);
    return true;
  }
  bool operator<(const CSource& other) const {
    return beginning_ != other.beginning_ ? beginning_ < other.beginning_ : text_ < other.text_;
  }

 private:
  CHndl<CFileEnumerator> run_;
  String text_;
  uint64_t beginning_ = 0;
};

// One call of Sort.
class CSorting {
 public:
  CSorting(const String& folder, const std::function<void(const SProgressState&)>& on_progress)
      : folder_(folder), on_progress_(on_progress) {}

  uint64_t GetCount() const { return state_.count; }

  void MakeRuns(CFileEnumerator& source, uint32_t run_size, CFileBase& output) {
    CTexts texts;
    String text;
    for (source.Reset(); !source.IsEnd(); texts.Clear()) {
      while (source.Next(&text)) {
        texts.Add(text);
        if (++state_.count % kNotifyInterval == 0) Notify();
        if (texts.GetSize() >= run_size) break;
      }
      texts.Sort();
      const bool is_all = runs_.empty() && source.IsEnd();
      texts.Write(is_all ? output : AddRun());
      if (runs_.size() == kMaxRuns) MergeFirst(kMaxSources);
    }
  }

  void MergeRuns(CFileBase& output) {
    merged_ = 0;
    for (size_t left = runs_.size(); left > 1; left = (left + kMaxSources - 1) / kMaxSources) {
      to_merge_ += state_.count;
    }
    while (runs_.size() > kMaxSources) {
      // Only as many as leave a full last merge.
      MergeFirst(std::min(kMaxSources, runs_.size() - kMaxSources + 1));
    }
    std::vector<CSource> sources = TakeRuns(runs_.size());
    Merge(sources, output);
    state_.percent = 100;
    Notify();
  }

 private:
  CFileBase& AddRun() {
    runs_.push_back(OpenCachedFile(JoinPath(folder_, Format(u"ppms%u.tmp", run_number_++))));
    return *runs_.back();
  }

  std::vector<CSource> TakeRuns(size_t count) {
    std::vector<CSource> sources;
    for (; count > 0; --count) {
      runs_.front()->Seek(0, CFileBase::kBegin);
      sources.emplace_back(runs_.front());
      runs_.pop_front();
    }
    return sources;
  }

  void MergeFirst(size_t count) {
    std::vector<CSource> sources = TakeRuns(count);
    Merge(sources, AddRun());
  }

  // A run is gone as soon as it is used up.
  void Merge(std::vector<CSource>& sources, CFileBase& output) {
    const auto before = [&](uint32_t a, uint32_t b) { return sources[a] < sources[b]; };
    while (!sources.empty()) {
      Tournament tournament(static_cast<uint32_t>(sources.size()), before);
      for (;; tournament.Replay()) {
        CSource& source = sources[tournament.First()];
        CStrSerializer::Write(source.GetText(), output);
        if (++merged_ % kNotifyInterval == 0) {
          // Nothing is known of the whole before all runs are made.
          const uint64_t percent = to_merge_ ? merged_ * 100 / to_merge_ : 0;
          state_.percent = static_cast<uint32_t>(std::min<uint64_t>(percent, 100));
          Notify();
        }
        if (!source.Next()) {
          std::swap(source, sources.back());
          sources.pop_back();
          break;
        }
      }
    }
  }

  void Notify() const {
    if (on_progress_) on_progress_(state_);
  }

  const String& folder_;
  const std::function<void(const SProgressState&)>& on_progress_;
  SProgressState state_ = {};
  std::deque<CHndl<CCachedFile>> runs_;
  uint32_t run_number_ = 0;
  uint64_t merged_ = 0;  // texts, each as often as it is merged
  uint64_t to_merge_ = 0;
};

}  // namespace

uint64_t CPPMExternalSorter::Sort(CFileEnumerator& source, CFileBase& output) const {
  CSorting sorting(folder_, on_progress);
  sorting.MakeRuns(source, run_size_, output);
  sorting.MergeRuns(output);
  return sorting.GetCount();
}

}  // namespace QBIndex

}  // namespace Vrel
