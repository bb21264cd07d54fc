#include "index/writers/numbered_texts.h"

#include <algorithm>

#include "platform/core/path.h"
#include "storage/index-files/file_enumerator.h"
#include "storage/sort/ppm_external_sorter.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace {

// What follows a text in the scratch file: a zero, which comes before all units that a longer text
// may have there, and the number, its high half first. So one sort of texts orders both.
constexpr size_t kNumberUnits = 3;

}  // namespace

NumberedTexts::NumberedTexts(std::u16string_view folder)
    : folder_(folder), texts_(QBIndex::OpenCachedFile(JoinPath(folder, u"texts.tmp"))) {}

void NumberedTexts::Add(std::u16string_view text, uint32_t number) {
  text_ = text.substr(0, text.find(u'\0'));
  text_ += u'\0';
  text_ += static_cast<char16_t>(number >> 16);
  text_ += static_cast<char16_t>(number);
  QBIndex::CStrSerializer::Write(text_, *texts_);
  ++count_;
}

void NumberedTexts::Sort(CFileStringStorage& unique, CTmpFileArray<UIntPair>& origins,
                         const CHndl<CTrackCancelI>& tracker, uint32_t units) {
  const auto sorted = QBIndex::OpenCachedFile(JoinPath(folder_, u"sorted.tmp"));
  const uint32_t sort_units = units / 10 * 6;
  SortInto(*sorted, tracker, sort_units);

  sorted->Seek(0, CFileBase::kBegin);
  const auto texts = MakeEngineObject<QBIndex::CFileEnumerator>(sorted);
  texts->Reset();
  CProgressStepper progress(tracker, units - sort_units, count_);
  String last;
  UIntPair origin = {};
  for (bool is_first = true; texts->Next(&text_); is_first = false) {
    const size_t length = text_.size() - kNumberUnits;
    const uint32_t number = uint32_t{text_[length + 1]} << 16 | text_[length + 2];
    text_.resize(length);
    const bool is_new = is_first || text_ != last;
    if (is_new) {
      origin.first = static_cast<uint32_t>(unique.GetCount());
      unique.Append(text_);
      std::swap(last, text_);
    }
    if (is_new || number != origin.second) {
      origin.second = number;
      origins.Append(origin);
    }
    progress.Tick();
  }
}

void NumberedTexts::SortInto(CFileBase& sorted, const CHndl<CTrackCancelI>& tracker,
                             uint32_t units) {
  QBIndex::CPPMExternalSorter sorter(folder_);
  uint64_t stepped = 0;
  if (tracker) {
    sorter.on_progress = [&](const QBIndex::SProgressState& state) {
      const uint64_t percent = state.count * 100 / std::max<uint64_t>(count_, 1) + state.percent;
      const uint64_t reached = percent * units / 200;
      tracker->Step(static_cast<int64_t>(reached - stepped));
      stepped = reached;
      if (!tracker->Continue()) throw CException();
    };
  }
  texts_->Seek(0, CFileBase::kBegin);
  sorter.Sort(*MakeEngineObject<QBIndex::CFileEnumerator>(texts_), sorted);
  texts_.Reset();  // frees the disk
}

}  // namespace Vrel
