// The index of a classic locator: which rows of the reference table sound like a name, and which
// lie near a place. A small SQLite file, or the same in memory.
//
//   StreetIndex::Write(path, table, cancel);
//   StreetIndex index(path, table);
//   index.FindCode(SoundexCode(u"MAIN"));                       // identifiers of rows
//
// The file:
//
//   application_id  "VRLX", by which files of others are told apart
//   user_version    of this format
//   about           (name, value)               "Table" and "Field" that were indexed
//   codes           (code, id)                  the sound-alike code of every row
//   extents         R-tree (id, x, y)           of every row with a shape
//   zones           (zone)                      all of them, as PlainZone writes them
//
// The files of older programs lack the last one; some have a further table, "common_names".
//
// Each page ends with a check sum, so that no street is missing where bytes have changed. Older
// programs pass over it, and their files have none.
//
// Failures throw an EngineError.
#ifndef CLASSIC_ENGINE_STREET_INDEX_H_
#define CLASSIC_ENGINE_STREET_INDEX_H_

#include <array>
#include <memory>
#include <set>

#include "classic/engine/reference_table.h"
#include "platform/data/sqlite.h"

namespace Vrel {

struct ITrackCancel;

class StreetIndex {
 public:
  // Opens a file. LE_NO_REFERENCE_DATA when it cannot be opened, and LE_INDEX_OF_OTHER_KIND when it
  // is damaged, of another version, or made for another table. The table stays with the caller.
  StreetIndex(const String& path, const ReferenceTable& table);
  // Makes the index in memory, from one walk through the table.
  StreetIndex(const ReferenceTable& table, ITrackCancel* cancel);

  std::vector<int64_t> FindCode(std::u16string_view code);
  // Whether any row tells its zone, and whether one lies in this zone, which PlainZone has written.
  bool HasZones();
  bool HasZone(std::u16string_view zone);
  // Whether a row of this zone lies within some steps of the row. For a row without a zone: whether one
  // is among the nearest rows that have any.
  bool IsBesideZone(int64_t id, const String& zone);
  // Whose extents touch the box.
  std::vector<int64_t> FindInBox(double x_min, double y_min, double x_max, double y_max);
  void SetCacheSize(int32_t kilobytes);

  // Builds the file anew; a failure leaves the old one.
  static void Write(const String& path, const ReferenceTable& table, ITrackCancel* cancel);
  // Whether the file is of this kind, sound or not.
  static bool IsIndexFile(const String& path);
  static bool BeginsAsIndex(std::string_view start);

 private:
  struct CloseDatabase {
    void operator()(sqlite3* db) const { sqlite3_close_v2(db); }
  };
  using Database = std::unique_ptr<sqlite3, CloseDatabase>;
  static Database Open(const std::string& path, int flags);
  template <class Body>
  auto Search(Body&& body);
  static void Fill(sqlite3* db, const ReferenceTable& table, ITrackCancel* cancel);
  using Zones = std::set<String>;
  static void AddZonesOf(const ReferenceRow& row, Zones* zones);
  static void WriteZones(sqlite3* db, const char* kind_of_table, const Zones& zones);
  void PrepareSearches();
  void PrepareZones();

  const ReferenceTable& table_;
  // Steps of SQLite, in thousands: the R-tree of a file from others may lead in circles.
  int64_t most_steps_ = 0, steps_left_ = 0;
  Database db_;
  // Destroyed before the database. The last one is empty until it is needed.
  Statement find_code_, find_in_box_, find_extent_, find_zone_;
  bool has_zones_ = false;
  // The last answer of IsBesideZone: a tower has thousands of rows at one place.
  struct {
    std::array<double, 4> box = {};
    String zone;
    bool is_beside = false;
  } last_beside_;
};

// Throws LE_CANCELLED when the host wants the work to end.
void CheckCancel(ITrackCancel* cancel);

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_STREET_INDEX_H_
