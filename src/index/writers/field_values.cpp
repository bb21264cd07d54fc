/*
 * Stores values as runs of equal neighbours and unrolls them again. Add holds back the current run
 * until another value or the first BeginRead ends it; from then on the same members count down the
 * run being read.
 */
#include "index/writers/field_values.h"

#include <algorithm>

namespace Vrel {

void FieldValues::Add(std::u16string_view value) {
  if (is_written_) throw CNotSupportedException();
  // The count tells whether there is a run at all: an empty first value would equal the initial
  // value_.
  if (repeats_ == 0 || value != value_) {
    StoreLast();
    value_ = value;
    longest_ = std::max(longest_, value.size());
    // "0" is a plain number, "07" and the empty text are not; one such value settles it for the
    // field.
    are_numbers_ = are_numbers_ && !value.empty() && std::ranges::all_of(value, IsDigit) &&
                   (value.size() == 1 || value[0] != u'0');
  }
  ++repeats_;
}

void FieldValues::StoreLast() {
  if (repeats_ == 0) return;
  file_->Write(&repeats_, sizeof(repeats_));
  QBIndex::WriteText(value_, *file_);
  repeats_ = 0;
}

void FieldValues::BeginRead() {
  if (!is_written_) StoreLast();
  is_written_ = true;
  repeats_ = 0;  // of an earlier reader
  file_->Seek(0);
}

const String& FieldValues::Next() {
  if (repeats_ == 0) {
    if (file_->Read(&repeats_, sizeof(repeats_)) != sizeof(repeats_)) throw CArchiveException();
    QBIndex::ReadText(&value_, *file_);
  }
  --repeats_;
  return value_;
}

}  // namespace Vrel
