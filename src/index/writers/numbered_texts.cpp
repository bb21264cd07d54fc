#include "index/writers/numbered_texts.h"

#include "storage/streams/progress_stepper.h"

namespace Vrel {

namespace {

// What follows a text where it is sorted: a zero, which comes before all units that a longer text may
// have there, and the number, its high half first. So one sort of texts orders both.
constexpr size_t kNumberUnits = 3;

}  // namespace

void NumberedTexts::Add(std::u16string_view text, uint32_t number) {
  text_ = text.substr(0, text.find(u'\0'));
  text_ += u'\0';
  text_ += static_cast<char16_t>(number >> 16);
  text_ += static_cast<char16_t>(number);
  texts_.Add(text_);
}

void NumberedTexts::Sort(CFileStringStorage& unique, CTmpFileArray<UIntPair>& origins,
                         const BuildTracker& tracker, uint32_t units) {
  if (!tracker.Continue()) throw CException();
  CProgressStepper progress(tracker, units, GetCount());
  bool is_first = true;
  String last;
  UIntPair origin = {};
  texts_.Sort([&](std::u16string_view text) {
    const size_t length = text.size() - kNumberUnits;
    const uint32_t number = uint32_t{text[length + 1]} << 16 | text[length + 2];
    text = text.substr(0, length);
    const bool is_new = std::exchange(is_first, false) || text != last;
    if (is_new) {
      origin.first = static_cast<uint32_t>(unique.GetCount());
      unique.Append(text);
      last = text;
    }
    if (is_new || number != origin.second) {
      origin.second = number;
      origins.Append(origin);
    }
    progress.Tick();
  });
}

}  // namespace Vrel
