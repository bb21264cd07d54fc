// The rows of a reference table whose names have the same sound-alike code.
//
//   SoundAlikesCache cache(table, &index);
//   const std::shared_ptr<SoundAlikes> rows = cache.Find({SoundexCode(u"MAIN")});
//   for (size_t row = 0; row < rows->size(); ++row) … rows->Text(rows->Number(row, kStreetName)) …
//
// The cache keeps what it has read until somebody changes the table: in a table of addresses,
// thousands of rows ask for "Main St". Of shapes only the ends are kept, once a crossing needs them.
#ifndef CLASSIC_ENGINE_SOUND_ALIKES_H_
#define CLASSIC_ENGINE_SOUND_ALIKES_H_

#include <memory>
#include <unordered_map>

#include "classic/engine/reference_table.h"
#include "classic/engine/street_index.h"

namespace Vrel {

// Each text is there once and has a number, so that equal ones are compared with a request once.
class SoundAlikes {
 public:
  SoundAlikes(const ReferenceTable& table, std::span<const int64_t> ids);

  size_t size() const { return ids_.size(); }
  int64_t Id(size_t row) const { return ids_[row]; }
  // In bytes, about, with the ends of all rows.
  size_t Memory() const;
  std::optional<double> ReferenceId(size_t row) const { return reference_ids_[row]; }

  // The numbers of a row's texts.
  struct Side {
    uint32_t from, to, zone;
  };
  uint32_t Number(size_t row, size_t part) const { return Numbers(row)[part]; }
  Side GetSide(size_t row, size_t side) const {
    const uint32_t* numbers = Numbers(row) + part_count_ + kSideTexts * side;
    return {numbers[0], numbers[1], numbers[2]};
  }
  const String& Text(uint32_t number) const { return texts_[number]; }
  size_t text_count() const { return texts_.size(); }
  AddressParts Parts(size_t row) const;

  // The shape of each of these rows, null for none.
  std::vector<ComPtr<IGeometry>> ReadShapes(const ReferenceTable& table,
                                            std::span<const size_t> rows) const;
  // Each end of each row, in the order of the rows.
  struct End {
    size_t row;
    Place place;
  };
  const std::vector<End>& GetEnds(const ReferenceTable& table);
  // The different regions of the rows, and the place of a row's among them.
  const StringArray& regions() const { return regions_; }
  uint32_t RegionOf(size_t row) const { return region_of_rows_[row]; }

 private:
  static constexpr size_t kSideTexts = 3;
  const uint32_t* Numbers(size_t row) const { return &numbers_[row * stride_]; }

  size_t part_count_ = 0, stride_ = 0;
  std::vector<int64_t> ids_;
  std::vector<std::optional<double>> reference_ids_;
  std::vector<uint32_t> numbers_;  // stride_ for each row: its parts, then both sides
  StringArray texts_, regions_;
  std::vector<uint32_t> region_of_rows_;
  std::optional<std::vector<End>> ends_;  // none until somebody asks
};

class SoundAlikesCache {
 public:
  // Both stay with the caller.
  SoundAlikesCache(const ReferenceTable& table, StreetIndex* index)
      : table_(table), index_(index) {}

  // Within a transaction, rows are kept for one request only: nobody tells when it is undone.
  void BeginRequest();
  // The rows that have one of the codes, in the order of their identifiers.
  std::shared_ptr<SoundAlikes> Find(StringArray codes);
  // How many bytes may be kept, by default 32 MB. Counts for what is read from now on.
  void SetMostMemory(size_t bytes) { most_memory_ = bytes; }

 private:
  void Forget();

  const ReferenceTable& table_;
  StreetIndex* const index_;
  TableState state_;         // of the table when the rows were read
  bool is_passing_ = false;  // some were read within a transaction
  std::unordered_map<String, std::shared_ptr<SoundAlikes>> by_codes_;
  size_t memory_ = 0, most_memory_ = 32 * 1024 * 1024;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_SOUND_ALIKES_H_
