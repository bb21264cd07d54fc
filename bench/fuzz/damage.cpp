// Files of locators and tables with damage in them: an index with its suggestions, the words that a
// broker knows of its locators, and a GeoPackage, which is read, of which a locator is made, or which
// a classic one matches against.
//
// The first letter of a text says which file, each eight further bytes one change of it.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "fuzz.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"

namespace Fuzz {

namespace {

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

struct Change {
  uint8_t kind, place[3];
  uint16_t length, value;
};
static_assert(sizeof(Change) == 8);

// The bytes of a file, and where it has any besides zeros: only there is damage of interest.
class SoundFile {
 public:
  explicit SoundFile(std::string bytes) : bytes_(std::move(bytes)) {
    for (size_t at = 0; at < bytes_.size(); at += kBlock) {
      const std::string_view block = std::string_view(bytes_).substr(at, kBlock);
      if (block.find_first_not_of('\0') != block.npos) used_.push_back(at);
    }
  }
  std::string Damaged(std::string_view changes) const;

 private:
  static constexpr size_t kBlock = 16;
  size_t PlaceOf(size_t number) const {
    return used_[number / kBlock % used_.size()] + number % kBlock;
  }
  std::string bytes_;
  std::vector<size_t> used_;
};

std::string SoundFile::Damaged(std::string_view changes) const {
  std::string bytes = bytes_;
  if (used_.empty()) return bytes;
  for (; changes.size() >= sizeof(Change); changes.remove_prefix(sizeof(Change))) {
    Change change;
    std::memcpy(&change, changes.data(), sizeof(change));
    const size_t place = PlaceOf(change.place[0] | change.place[1] << 8 | change.place[2] << 16);
    if (place + 8 >= bytes.size()) continue;
    char* const at = bytes.data() + place;
    const size_t other = PlaceOf(change.value * kBlock);
    const size_t length = std::min<size_t>(change.length % 4096, bytes.size() - place);
    constexpr uint32_t kNumbers[] = {0, 1, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
    const double kDoubles[] = {NAN, INFINITY, -INFINITY, 1e308, -1, 0, 1e-308};
    switch (change.kind % 9) {
      case 0:
        *at = static_cast<char>(change.value);
        break;
      case 1:
        *at = static_cast<char>(*at ^ 1 << change.value % 8);
        break;
      case 2:
        std::memcpy(at, &kNumbers[change.value % std::size(kNumbers)], 4);
        break;
      case 3: {  // a number that is a little larger or smaller
        uint32_t number;
        std::memcpy(&number, at, 4);
        number += static_cast<uint32_t>(static_cast<int16_t>(change.value));
        std::memcpy(at, &number, 4);
        break;
      }
      case 4:
        std::memcpy(at, &kDoubles[change.value % std::size(kDoubles)], 8);
        break;
      case 5:
        std::memset(at, change.value % 2 ? 0 : 0xFF, length);
        break;
      case 6:
        if (other + length <= bytes.size()) std::memmove(at, bytes.data() + other, length);
        break;
      case 7:
        bytes.erase(place, length);
        break;
      default:
        bytes.resize(place);
    }
  }
  return bytes;
}

// An index whose directory has no check sums any more: they would refuse all damage at once.
std::string WithoutSums(std::string bytes) {
  constexpr size_t kDirectory = 4096;
  const size_t at = bytes.find("SUMS");
  if (at < kDirectory) std::fill(bytes.begin() + at, bytes.begin() + kDirectory, '\0');
  return bytes;
}

// Reads all that a table has.
void ReadTable(const std::string& path) {
  const Watch watch(5);
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  try {
    table = Host::OpenTable(path);
  } catch (const Host::Trouble&) {
    return;
  }
  if (Failed(table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()))) return;
  ComPtr<IFields> fields;
  int32_t count = 0;
  if (Failed(cursor->GetFields(fields.Out())) || Failed(fields->GetCount(&count))) return;
  for (ComPtr<IRow> row; cursor->NextRow(row.Out()) == S_OK;) {
    for (int32_t i = 0; i < count; ++i) {
      Variant value;
      if (Failed(row->GetValue(i, value.Out())) || value.Kind() != VT_UNKNOWN) continue;
      const auto shape = QueryFor<IGeometry>(value.Get().punkVal);
      ComPtr<IEnvelope> box;
      if (shape) shape->GetEnvelope(box.Out());
      if (const auto line = shape.As<IProximity>()) {
        ComPtr<IPoint> nearest;
        double distance;
        line->GetNearestPoint(MakePoint(-69.2046, 43.2034).Get(), nearest.Out(), &distance);
      }
    }
  }
  watch.Check("Reading a table");
}

class Harness {
 public:
  Harness() {
    for (const char* name : kTown)
      indexes_.emplace_back(WithoutSums(ReadFile(Town(name) + ".lox")));
    classic_ = ReadFile(Town("Classic") + ".loc");
    const std::string table = std::filesystem::canonical(VREL_FUZZ_TOWN "/../town.gpkg");
    if (const size_t at = classic_.find(table); at != std::string::npos) {
      classic_.replace(at, table.size(), folder_.Path() + "/Case.gpkg");
    }
    const std::filesystem::path words = VREL_FUZZ_TOWN "/Recognition";
    if (!std::filesystem::exists(words)) return;
    const std::string copy = folder_.Path() + "/Words";
    std::filesystem::copy(words, copy, std::filesystem::copy_options::recursive);
    for (const auto& file : std::filesystem::recursive_directory_iterator(copy)) {
      if (!file.is_regular_file()) continue;
      words_.emplace_back("Words/" + std::filesystem::relative(file.path(), copy).string(),
                          ReadFile(file.path()));
    }
    std::sort(words_.begin(), words_.end(),
              [](const auto& a, const auto& b) { return a.first < b.first; });
    folder_.Write("Categories.xml", ReadFile(VREL_FUZZ_BROKER "/Categories.xml"));
    std::string broker = ReadFile(VREL_FUZZ_BROKER "/Broker.loc");
    for (const auto& [from, to] : {std::pair("Recognition", "Words"),
                                   {"USPoints", "Points"},
                                   {"USStreets", "Streets"},
                                   {"CAStreets", "Nearest"}}) {
      for (size_t at = 0; (at = broker.find(from, at)) != std::string::npos;) {
        broker.replace(at, std::strlen(from), to);
      }
    }
    folder_.Write("Broker.loc", broker);
  }

  void Try(const Input& input) {
    const size_t choice = input.choice;
    if (choice < kIndexes) {
      folder_.UseFile(".loc", choice);
      folder_.UseFile(".loc.xml", choice);
      folder_.Write("Case.lox", indexes_[choice].Damaged(input.text));
      TryLocator(folder_.Path(), u"Case");
    } else if (choice == kIndexes) {
      if (words_.empty() || input.text.empty()) return;
      const auto& [name, bytes] = words_[static_cast<uint8_t>(input.text[0]) % words_.size()];
      folder_.Write(name, SoundFile(bytes).Damaged(input.text.substr(1)));
      TryLocator(folder_.Path(), u"Broker");
      folder_.Write(name, bytes);
    } else {
      static const SoundFile tables(ReadFile(VREL_FUZZ_TOWN "/../town.gpkg"));
      folder_.Write("Case.gpkg", tables.Damaged(input.text));
      if (choice == kIndexes + 1) {
        folder_.Write("Case.loc", classic_);
        folder_.UseFile(".lox", kClassic);
        TryLocator(folder_.Path(), u"Case");
      } else if (choice == kIndexes + 2) {
        ReadTable(folder_.Path() + "/Case.gpkg/Streets");
      } else {
        folder_.Write("Locators/Case.lot.xml", ReadFile(VREL_FUZZ_STYLES "/streets.lot.xml"));
        TryStyle(folder_.Path(), folder_.Path() + "/Case.gpkg/Streets");
      }
    }
  }

  static constexpr size_t kIndexes = 6, kClassic = 5, kChoices = kIndexes + 4;

 private:
  static std::string Town(const char* name) { return std::string(VREL_FUZZ_TOWN "/") + name; }

  const CaseFolder folder_;
  std::vector<SoundFile> indexes_;
  std::string classic_;  // its ".loc", over the table that gets damaged
  std::vector<std::pair<std::string, std::string>> words_;  // files with their bytes
};

}  // namespace

}  // namespace Fuzz

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Fuzz::Harness harness;
  harness.Try(Fuzz::Input(data, size, Fuzz::Harness::kChoices));
  return 0;
}
