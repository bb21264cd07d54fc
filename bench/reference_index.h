// The reference data as indexes: their records, what is searched in them, and the build.
//
//   const ReferenceRecords addresses = ReadAddresses(1'000'000);
//   if (addresses.count == 0) …                              // no reference data
//   BuildIndex(addresses, folder, [](const char* step) { … });
//   CHndl<CCompoundFileFactory> files = OpenFiles(IndexPath(folder), "rb");
#ifndef BENCH_REFERENCE_INDEX_H_
#define BENCH_REFERENCE_INDEX_H_

#include <array>
#include <charconv>
#include <filesystem>
#include <functional>
#include <memory>
#include <random>
#include <string_view>
#include <utility>
#include <vector>

#include "index/structures/spatial/spatial_index_desc.h"
#include "index/writers/build_steps.h"
#include "made_records.h"
#include "module/core/basic_enumerator.h"
#include "reference_data.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage_file.h"

namespace Vrel {

// What BuildIndex needs to know of a data set: its fields, how each is to be found, and a function
// that makes a record on demand. The readers fill it with designated initializers, which have to
// keep the order of these members.
struct ReferenceRecords {
  StringArray fields;  // the last one is "Shape"
  StringArray names;   // fields whose keys are found by their words, too
  StringArray codes;   // other fields with keys; those without are stored as they are
  // Which fields lead to records, alone and together.
  StringArray alone;
  // Each inner list is one compound key and gives one relationship of its own.
  std::vector<StringArray> together;
  StringArray near;  // fields by which the nearest record is found
  uint32_t count = 0;
  ShapeExtent extent;
  // Called with a record number below count. It returns the values in the order of fields, without
  // "Shape", and the shape beside them. The functions of the readers share ownership of the
  // columns, so the records outlive the reader that made them.
  MadeRecords::Maker make;
};

// ---- Records -----------------------------------------------------------------------------------

inline double ToDouble(std::string_view text) {
  // from_chars leaves the value alone when no number can be read, so an empty text gives 0. It
  // knows no locale: the decimal sign is always a point.
  double value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

struct Address {
  // In the order of the first five columns, which Get copies by index.
  std::array<std::string, 5> texts;  // number, street, city, state, zip
  double lon, lat;
};

// The addresses of the reference data, and as often as it takes once more: other houses in towns
// with other names and codes, which lie to the east.
class Addresses {
 public:
  Addresses()
      : columns_(ReadColumns("address_points.csv.xz",
                             {"number", "full_street", "city", "state", "zip", "lon", "lat"})) {}
  uint32_t GetRowCount() const { return columns_[0].GetCount(); }

  Address Get(uint32_t record) const {
    // With 500 rows, record 1200 is row 200 in round 2: "12" becomes "122", "Fernhollow" becomes
    // "Fernhollow 2", "00042" becomes "00042-2", and the longitude grows by 4 degrees. Street and
    // state stay the same. There has to be at least one row, or this divides by zero.
    const uint32_t row = record % GetRowCount(), round = record / GetRowCount();
    Address address = {{}, ToDouble(columns_[5][row]) + kShift * round, ToDouble(columns_[6][row])};
    for (size_t i = 0; i < address.texts.size(); ++i) address.texts[i] = columns_[i][row];
    if (round > 0) {
      const std::string mark = std::to_string(round);
      address.texts[0] += mark;
      address.texts[2] += ' ' + mark;
      address.texts[4] += '-' + mark;
    }
    return address;
  }
  ShapeExtent GetExtent(uint32_t count) const {
    // The east side moves with the rounds: 1200 records over 500 rows give 2 rounds more and an
    // edge at -67. A count that is an exact multiple gets one shift more than its last record
    // needs.
    return {{-78, 36, -71 + kShift * (count / GetRowCount()), 46}, 0, 0, 0, 0};
  }

 private:
  static constexpr double kShift = 2;  // degrees

  std::vector<ReferenceColumn> columns_;
};

// All of them once for a count of 0.
inline ReferenceRecords ReadAddresses(uint32_t count = 0) {
  const auto addresses = std::make_shared<Addresses>();
  // An empty result has a count of 0, by which callers see that there is no data. Going on would
  // divide by the number of rows.
  if (addresses->GetRowCount() == 0) return {};
  if (count == 0) count = addresses->GetRowCount();
  return {.fields = {u"Number", u"Street", u"City", u"State", u"Zip", u"Shape"},
          .names = {u"Street", u"City"},
          .codes = {u"Number", u"State", u"Zip"},
          .alone = {u"Street", u"City", u"Zip"},
          .together = {{u"Street", u"City", u"Zip"}, {u"Street", u"Zip"}},
          .near = {u"Street", u"City"},
          .count = count,
          .extent = addresses->GetExtent(count),
          .make = [addresses](uint32_t record) {
            const Address address = addresses->Get(record);
            MadeRecord made;
            for (const std::string& text : address.texts) made.values.push_back(ToWide(text));
            made.shape = PointShape(address.lon, address.lat);
            return made;
          }};
}

// Every name of a place is a record.
inline ReferenceRecords ReadPlaces() {
  struct Places {
    std::vector<ReferenceColumn> columns = ReadColumns(
        "places.csv.xz",
        {"name", "country", "admin1_name", "population", "lon", "lat", "alternate_names"});
    std::vector<std::pair<uint32_t, std::string>> names;  // with their place
  };
  const auto places = std::make_shared<Places>();
  for (uint32_t row = 0; row < places->columns[0].GetCount(); ++row) {
    // The main name comes first, then each alternate one, all with the row of their place. A place
    // with two alternates thus makes three records that differ in the name alone.
    places->names.emplace_back(row, places->columns[0][row]);
    std::string_view others = places->columns[6][row];
    while (!others.empty()) {
      // Without another '|' find returns npos, and the minimum makes that the end of the text.
      // "A|B" gives "A", then "B".
      const size_t end = std::min(others.find('|'), others.size());
      places->names.emplace_back(row, others.substr(0, end));
      // Skips the name and its '|'. The last name has none, and remove_prefix must not go past the
      // end, hence the minimum.
      others.remove_prefix(std::min(end + 1, others.size()));
    }
  }
  return {.fields = {u"Name", u"Country", u"Region", u"Population", u"Shape"},
          .names = {u"Name", u"Region"},
          .codes = {u"Country"},
          .alone = {u"Name", u"Country"},
          .together = {{u"Name", u"Country", u"Region"}, {u"Name", u"Country"}},
          .near = {u"Country"},
          .count = static_cast<uint32_t>(places->names.size()),
          .extent = {{-180, -90, 180, 90}, 0, 0, 0, 0},
          .make = [places](uint32_t record) {
            const auto& [row, name] = places->names[record];
            MadeRecord made{{ToWide(name)}};
            // Columns 1 to 3 are country, region and population. Column 0 is left out, as the name
            // of this record, perhaps an alternate one, has taken its place.
            for (size_t i = 1; i < 4; ++i) {
              made.values.push_back(ToWide(std::string(places->columns[i][row])));
            }
            made.shape =
                PointShape(ToDouble(places->columns[4][row]), ToDouble(places->columns[5][row]));
            return made;
          }};
}

inline ReferenceRecords ReadStreets() {
  const auto columns = std::make_shared<std::vector<ReferenceColumn>>(
      ReadColumns("streets.csv.xz", {"prefix_dir", "name", "suffix_type", "left_from", "left_to",
                                     "right_from", "right_to", "left_city", "left_zip", "wkt"}));
  return {.fields = {u"Prefix", u"Name", u"Type", u"LeftFrom", u"LeftTo", u"RightFrom", u"RightTo",
                     u"City", u"Zip", u"Shape"},
          .names = {u"Name", u"City"},
          .codes = {u"Prefix", u"Type", u"Zip"},
          .alone = {u"Name", u"City", u"Zip"},
          .together = {{u"Name", u"Type", u"City"}, {u"Name", u"Zip"}},
          .near = {u"Name", u"City"},
          .count = (*columns)[0].GetCount(),
          .extent = {{-112, 35, -70, 47}, 0, 0, 0, 0},
          .make = [columns](uint32_t record) {
            MadeRecord made;
            // The first nine columns match the nine fields before "Shape" one for one. The tenth
            // is the line.
            for (size_t i = 0; i < 9; ++i) {
              made.values.push_back(ToWide(std::string((*columns)[i][record])));
            }
            std::string_view line = (*columns)[9][record];  // LINESTRING (x y, x y)
            std::vector<SShapePoint> points;
            // Drops everything up to and including the bracket. An empty text stays empty and
            // gives a line without points.
            line.remove_prefix(std::min(line.find('(') + 1, line.size()));
            while (!line.empty()) {
              // In "-80 40, -81 41)" the blank is at 3 and the end at 6, so the point is (-80,
              // 40). The next start is the first character from 6 on that is no comma, bracket or
              // blank, here at 8. After the last point there is none, and the minimum empties the
              // text, which ends the loop.
              const size_t blank = line.find(' ', 1), end = line.find_first_of(",)");
              points.push_back({ToDouble(line.substr(0, blank)),
                                ToDouble(line.substr(blank + 1, end - blank - 1))});
              line.remove_prefix(std::min(line.find_first_not_of(",) ", end), line.size()));
            }
            made.shape = PartsShape({points});
            return made;
          }};
}

// ---- Questions ---------------------------------------------------------------------------------

// One letter of the text, but never the first one of a word, is wrong, missing or too many. Two
// letters lose none: a text of one letter may have no error.
inline String Misspell(String text, std::mt19937& random) {
  std::vector<size_t> places;
  // Only ASCII letters count, so accented letters and digits are neither changed nor taken as
  // neighbors.
  const auto is_letter = [](char16_t unit) { return unit < 128 && IsAlpha(unit); };
  for (size_t i = 1; i < text.size(); ++i) {
    // A letter right after a letter is not the first of its word. In "12 OAK" these are positions
    // 4 and 5.
    if (is_letter(text[i]) && is_letter(text[i - 1])) places.push_back(i);
  }
  // Texts such as "12" or "A" have no such place and come back unchanged.
  if (places.empty()) return text;
  const size_t place = places[random() % places.size()];
  const auto letter = static_cast<char16_t>(u'A' + random() % 26);
  // The third case, which drops a letter, is open only to texts longer than two units. At place 1
  // with the letter X, "OAK" becomes "OXK", "OXAK" or "OK".
  switch (random() % (text.size() > 2 ? 3 : 2)) {
    case 0:
      text[place] = letter;
      return text;
    case 1:
      return text.insert(place, 1, letter);
    default:
      return text.erase(place, 1);
  }
}

// ---- The build ---------------------------------------------------------------------------------

inline String IndexPath(const std::filesystem::path& folder) {
  // The build writes to this path and readers open it, so both have to get it from here.
  return ToWide((folder / "index.lox").native());
}

inline CHndl<CCompoundFileFactory> OpenFiles(const String& path, const char* mode) {
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(MakeObject<StorageFile>(path, mode).Get());
  return files;
}

// Calls report(step) after each step. Throws what fails.
template <class Report>
void BuildIndex(const ReferenceRecords& records, const std::filesystem::path& folder,
                Report&& report) {
  struct Scratch {  // for the build alone
    explicit Scratch(std::filesystem::path folder) : path(std::move(folder)) {
      // Clears what a build that was cut short may have left. The destructor clears again, also
      // when a step throws.
      std::filesystem::remove_all(path);
      std::filesystem::create_directories(path);
    }
    ~Scratch() { std::filesystem::remove_all(path); }
    // The object that holds this is declared before the source, the files and the builder, so the
    // folder is removed only after those local handles have let go.
    const std::filesystem::path path;
  } const files_of_build(folder / "scratch");
  const String scratch = ToWide(files_of_build.path.native());
  const auto source =
      MakeEngineObject<MadeRecords>(scratch, records.fields, records.count, records.make);
  source->extent = records.extent;
  // The index lies beside the scratch folder, not in it, and so outlasts the cleanup.
  const CHndl<CCompoundFileFactory> files = OpenFiles(IndexPath(folder), "wb");
  const auto builder = MakeEngineObject<CGGIdxBuilder>();
  builder->Init(source, files, scratch);
  report("records");
  StoreDataFieldsInfo(*builder);
  StoreShapes(*builder);
  report("shapes");
  for (const String& field : records.names) {
    // The blank is where names are split into words. Codes, below, are given no separator.
    BuildL1Dictionaries(*builder, field, {}, u" ");
  }
  for (const String& field : records.codes) {
    BuildL1Dictionaries(*builder, field);
  }
  report("keys and their words");
  // The readers list here only fields that are also in names or codes, so their dictionaries have
  // been built by now. The same holds for the compound keys.
  for (const String& field : records.alone) {
    BuildL1Relationship(*builder, field);
  }
  report("records of keys");
  for (const StringArray& fields : records.together) {
    BuildL2Relationship(*builder, fields);
  }
  report("compound keys");
  BuildReverseRelationship(*builder, records.fields);
  report("stored values");
  auto near = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
  for (const String& name : records.near) {
    // 360 degrees over 14400 cells are 0.025 degrees each. Half as many cover the 180 degrees from
    // pole to pole, so a cell is as high as it is wide in degrees.
    constexpr int64_t kCells = 14400;  // round the globe: 2.8 km at the equator
    near->Add(MakeObject<LE::SpatialIndexDesc>(source->FindField(name.c_str()), name, kCells,
                                               kCells / 2));
  }
  BuildSpatialIndex(*builder, near);
  // Comes after the last step, so a build that throws never gets to it.
  files->Commit();
  report("nearest records");
}

}  // namespace Vrel

#endif  // BENCH_REFERENCE_INDEX_H_
