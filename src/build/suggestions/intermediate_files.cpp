/*
 * Writes and reads the files between the build steps, on top of two classes that move plain
 * numbers and text. A writer leaves room for its counts at the front, takes the items, and lets
 * Finish put the real counts in, pad the file and close it. The item readers take the counts in
 * their constructors and then go forward one item at a time with Next, which overwrites what the
 * getters gave for the item before. Linked items lie in two files that are read in step.
 */
#include "build/suggestions/intermediate_files.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// Leaves 31 bits for the number itself, so WriteLinkedItemsFile refuses numbers that need the top
// bit.
constexpr uint32_t kLastLink = 0x80000000;

CHndl<QBIndex::CCachedFile> OpenFile(const String& path, FileMode mode) {
  CFile file;
  if (!file.Open(path, mode)) {
    const HRESULT hr = HResultFromSystemError(LastError());
    throw StatusError{FailWith(hr, u"The file " + path + u" cannot be opened.")};
  }
  return MakeEngineObject<QBIndex::CCachedFile>(std::move(file));
}

}  // namespace

// ---- Writing and reading numbers and texts -----------------------------------------------------

CIntermediateWriter::CIntermediateWriter(const String& path, size_t counts) : counts_(counts) {
  CreateFolder(FileSystemPath(path).GetPath(false));
  file_ = OpenFile(path, FileMode::kCreate);
  for (size_t i = 0; i < counts; ++i) WriteUInt64(0);
}

void CIntermediateWriter::Write(const void* bytes, size_t size) {
  file_->Write(bytes, static_cast<uint32_t>(size));
}

void CIntermediateWriter::Finish(std::initializer_list<uint64_t> counts) {
  constexpr uint32_t kZero = 0;
  // The negated position modulo 4 is what is missing to a multiple of 4: 2 bytes at position 10,
  // none at 12. This must come before the seek, while the position is still the end of the file.
  file_->Write(&kZero, static_cast<uint32_t>(-file_->GetPosition() & 3));
  if (counts.size() != counts_) throw StatusError{E_UNEXPECTED};
  if (counts_ > 0) {
    file_->Seek(0, CFileBase::kBegin);
    for (const uint64_t count : counts) WriteUInt64(count);
  }
  Close();
}

void CIntermediateWriter::Close() {
  file_->WriteBack();
  file_->Close();
}

CIntermediateReader::CIntermediateReader(const String& path)
    : file_(OpenFile(path, FileMode::kRead)) {}

void CIntermediateReader::ReadLine(String* out) {
  out->clear();
  for (char16_t unit; (unit = ReadUInt16()) != u'\n';) out->push_back(unit);
}

void CIntermediateReader::CheckRoom(uint64_t count, uint64_t size) const {
  // Divides the bytes left rather than multiplying the count, as a damaged count could overflow
  // the product. With 20 bytes left and a size of 8, a count of 2 passes and 3 is refused.
  if (count > (file_->GetLength() - file_->GetPosition()) / size) Refuse();
}

void CIntermediateReader::Refuse() const {
  throw StatusError{FailWith(E_FAIL, u"The file " + file_->Path() + u" is damaged or not whole.")};
}

// ---- Lines -------------------------------------------------------------------------------------

void CLinesFile::WriteLine(std::u16string_view line) {
  line_ = line;
  std::replace(line_.begin(), line_.end(), u'\n', u' ');
  line_ += u'\n';
  file_.WriteText(line_);
  ++count_;
  // In bytes and with the line feed: "Main" adds 10.
  size_ += 2 * line_.size();
}

// ---- Linked items ------------------------------------------------------------------------------

void WriteLinkedItemsFile(const String& path, std::span<const String> texts,
                          CTmpFileArray<UIntPair>* links) {
  // `order` lists the texts by rank, `places` is its inverse. For the texts "b", "a" both are {1,
  // 0}: a link to text 0 becomes a link to place 1, so sorting the links by number also sorts them
  // by text.
  std::vector<uint32_t> order(texts.size()), places(texts.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(),
            [&](uint32_t a, uint32_t b) { return texts[a] < texts[b]; });
  for (uint32_t i = 0; i < order.size(); ++i) places[order[i]] = i;
  for (uint64_t i = 0; i < links->GetCount(); ++i) {
    const UIntPair link = links->At(i);
    links->Set(i, {places[link.first], link.second});
  }
  ExternalSort(*links, CompareUIntPairLess());

  CLinesFile items(path);
  CIntermediateWriter numbers(path + u"_links", 1);
  uint64_t count = 0;
  for (uint64_t i = 0; i < links->GetCount(); ++i) {
    const UIntPair link = links->At(i);
    const bool has_next = i + 1 < links->GetCount();
    const UIntPair next = has_next ? links->At(i + 1) : UIntPair();
    if (link.second & kLastLink) throw StatusError{E_FAIL};
    // Of equal links only the last copy goes on. It alone sees a different successor, so the end
    // of a text is recognised even when its last number is repeated.
    if (has_next && next == link) continue;
    const bool is_last = !has_next || next.first != link.first;
    // The line is written together with its last number, so both files have the same order, and a
    // text without links gets into neither.
    if (is_last) items.WriteLine(texts[order[link.first]]);
    numbers.WriteUInt32(is_last ? link.second | kLastLink : link.second);
    ++count;
  }
  numbers.Finish({count});
  items.Finish();
}

CLinkedItemsReader::CLinkedItemsReader(const String& path, bool has_links) : items_(path) {
  count_ = items_.ReadUInt64();
  items_.ReadUInt64();
  // Even an empty line takes the 2 bytes of its line feed.
  items_.CheckRoom(count_, 2);
  if (!has_links) return;
  links_.emplace_back(path + u"_links");
  links_[0].ReadUInt64();
}

bool CLinkedItemsReader::Next() {
  if (next_ == count_) return false;
  items_.ReadLine(&text_);
  numbers_.clear();
  if (links_.empty()) {
    numbers_.push_back(static_cast<uint32_t>(next_));
  } else {
    uint32_t link;
    // The marked number ends the list, so each line needs at least one number; the writer sees to
    // that.
    do {
      link = links_[0].ReadUInt32();
      numbers_.push_back(link & ~kLastLink);
    } while (!(link & kLastLink));
  }
  ++next_;
  return true;
}

// ---- Search items ------------------------------------------------------------------------------

CSearchItemsReader::CSearchItemsReader(const String& path, uint32_t base)
    : file_(path), base_(base), flags_(file_.ReadUInt32()), count_(file_.ReadUInt64()) {}

uint16_t CSearchItemsReader::Copy16() {
  const uint16_t value = file_.ReadUInt16();
  bytes_.insert(bytes_.end(), {static_cast<uint8_t>(value), static_cast<uint8_t>(value >> 8)});
  return value;
}
uint32_t CSearchItemsReader::Copy32(uint32_t add) {
  // Returns the number as it was read, without `add`, so that it can serve as a count. Adding the
  // base to a marked label leaves bit 31 alone while the sum of the lower bits stays below it:
  // 0x80000005 and 100 give 0x80000069.
  const uint32_t value = file_.ReadUInt32(), stored = value + add;
  const size_t place = bytes_.size();
  bytes_.resize(place + 4);
  std::memcpy(bytes_.data() + place, &stored, 4);
  return value;
}

bool CSearchItemsReader::Next() {
  if (next_ == count_) return false;
  bytes_.clear();
  // The fields have no marks of their own. They must be copied in just the order in which they
  // were stored, or all that follows is misread.
  if (flags_ & kItemTag) Copy16();
  for (uint32_t labels = Copy32(); labels > 0; --labels) {
    Copy32(base_);
    if (flags_ & kItemRelated) {
      for (uint32_t related = Copy32(); related > 0; --related) Copy32(base_);
    }
    if (flags_ & kItemRank) Copy32();
    if (flags_ & kItemType) Copy32();
    if (flags_ & kItemHouseNumber) Copy16();
    // Place and length, two u16, in one go.
    if (flags_ & kItemPostalCode) Copy32();
    if (flags_ & kItemShapes) {
      for (uint32_t pairs = Copy32(); pairs > 0; --pairs) {
        Copy32();
        Copy32();
      }
    }
  }
  ++next_;
  return true;
}

// ---- Search keys -------------------------------------------------------------------------------

bool CSearchKeysReader::Next() {
  if (next_ == count_) return false;
  key_ = file_.ReadUInt64();
  const uint32_t values = file_.ReadUInt32();
  // Checked before the resize, so that a damaged count does not ask for a huge piece of memory.
  file_.CheckRoom(values, 8);
  values_.resize(values);
  for (uint64_t& value : values_) value = file_.ReadUInt64();
  ++next_;
  return true;
}

}  // namespace Vrel
