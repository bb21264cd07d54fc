// Files of locators and tables with damage in them: an index with its suggestions, the words that a
// broker knows of its locators, and a GeoPackage, which is read, of which a locator is made, or which
// a classic one matches against.
//
// The first letter of a text says which file, each eight further bytes one change of it.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "fuzz.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"

namespace Fuzz {

namespace {

// Binary mode keeps each byte as it is. A file that cannot be opened gives an empty string, not an
// error.
std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// One change as it lies in the input, copied over byte for byte. The size must stay 8, since
// Damage steps through the text by it.
struct Change {
  uint8_t kind, place[3];
  uint16_t length, value;
};
static_assert(sizeof(Change) == 8);

// A file that is damaged and made sound again, by writing no more of it than changes.
class DamagedFile {
 public:
  DamagedFile(const std::string& path, std::string bytes) : sound_(std::move(bytes)), now_(sound_) {
    std::filesystem::remove(path);  // it may be a link to the town's own file
    // O_EXCL makes this fail if something still stands at the path. The descriptor is then -1, and
    // the first Write aborts.
    file_ = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, 0600);
    Write(0, sound_.size());
    // Only where there is more than zeros is damage of interest.
    for (size_t at = 0; at < sound_.size(); at += kBlock) {
      const std::string_view block = std::string_view(sound_).substr(at, kBlock);
      if (block.find_first_not_of('\0') != block.npos) used_.push_back(at);
    }
  }

  // Changes apply in turn, each on top of the ones before; a rest of under eight bytes is ignored,
  // so 20 bytes make two changes. A file of nothing but zeros has no used blocks, and PlaceOf
  // would divide by zero.
  void Damage(std::string_view changes) {
    for (; changes.size() >= sizeof(Change) && !used_.empty(); changes.remove_prefix(kChange)) {
      Change change;
      std::memcpy(&change, changes.data(), kChange);
      Apply(change);
    }
  }

  // Mends the copy in memory first, then the file. If 100 bytes were changed at 50 to 57 and then
  // cut at 54, the loop brings back 50 to 53 and the append the rest from 54. Only then is now_
  // long enough again to write the full length of each change.
  void Restore() {
    for (const auto& [place, length] : changed_) {
      const size_t end = std::min(place + length, now_.size());
      if (place < end) std::copy_n(sound_.begin() + place, end - place, now_.begin() + place);
    }
    const size_t cut = now_.size();
    now_.append(sound_, cut);
    Write(cut, sound_.size() - cut);
    for (const auto& [place, length] : changed_) Write(place, length);
    changed_.clear();
  }

 private:
  static constexpr size_t kBlock = 16, kChange = sizeof(Change);

  // Spreads any number over the used blocks only: the quotient picks the block, the remainder the
  // byte in it. With blocks at 0 and 64, number 53 gives block 3 % 2 = 1 and byte 5, so place 69.
  size_t PlaceOf(size_t number) const {
    return used_[number / kBlock % used_.size()] + number % kBlock;
  }

  // Brings a range of now_ to the file. A failure aborts, because memory and file would differ
  // from here on and later inputs would run on the wrong bytes.
  void Write(size_t place, size_t length) {
    if (pwrite(file_, now_.data() + place, length, place) != static_cast<ssize_t>(length)) abort();
  }

  void Apply(const Change& change) {
    const size_t place = PlaceOf(change.place[0] | change.place[1] << 8 | change.place[2] << 16);
    // Leaves room for the widest number, 8 bytes. It also catches places past the end, which occur
    // once an earlier change has cut the file, as used_ still describes the sound one.
    if (place + 8 >= now_.size()) return;
    char* const at = now_.data() + place;
    // A multiple of the block size, so the source is always the start of a used block.
    const size_t other = PlaceOf(change.value * kBlock);
    // Counts only for the kinds that fill or copy; the others set their own length. It may be 0,
    // and then nothing changes.
    size_t length = std::min<size_t>(change.length % 4096, now_.size() - place);
    constexpr uint32_t kNumbers[] = {0, 1, 0xFFFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
    constexpr double kDoubles[] = {NAN, INFINITY, -INFINITY, 1e308, -1, 0, 1e-308};
    switch (change.kind % 8) {
      case 0:
        *at = static_cast<char>(change.value);
        length = 1;
        break;
      case 1:
        *at = static_cast<char>(*at ^ 1 << change.value % 8);
        length = 1;
        break;
      case 2:
        std::memcpy(at, &kNumbers[change.value % std::size(kNumbers)], length = 4);
        break;
      case 3: {  // a number that is a little larger or smaller
        uint32_t number;
        std::memcpy(&number, at, 4);
        // The value is taken as signed: 0xFFFF adds -1, and unsigned arithmetic wraps at either
        // end.
        number += static_cast<uint32_t>(static_cast<int16_t>(change.value));
        std::memcpy(at, &number, length = 4);
        break;
      }
      case 4:
        std::memcpy(at, &kDoubles[change.value % std::size(kDoubles)], length = 8);
        break;
      case 5:
        std::memset(at, change.value % 2 ? 0 : 0xFF, length);
        break;
      case 6:  // what stands elsewhere
        // After a cut the source may lie beyond the end.
        if (other + length > now_.size()) return;
        // The two ranges may overlap, which memcpy does not allow.
        std::memmove(at, now_.data() + other, length);
        break;
      // Cuts the file off at the place. Nothing is noted in changed_, since Restore sees the cut
      // from the size of now_.
      default:
        now_.resize(place);
        if (ftruncate(file_, static_cast<off_t>(place)) != 0) abort();
        return;
    }
    // Ranges may overlap or repeat: Restore takes the bytes from sound_, so their order does not
    // matter.
    changed_.emplace_back(place, length);
    Write(place, length);
  }

  const std::string sound_;
  std::string now_;
  int file_ = -1;
  std::vector<size_t> used_;                        // blocks
  std::vector<std::pair<size_t, size_t>> changed_;  // places and lengths
};

// An index whose directory has no check sums any more: they would refuse all damage at once.
std::string WithoutSums(std::string bytes) {
  constexpr size_t kDirectory = 4096;
  // If the mark is missing, find gives the largest size_t, and the comparison below fails as it
  // does for a mark after the directory.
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
  // Any answer but S_OK ends the reading, be it the end of the table or a failure.
  for (ComPtr<IRow> row; cursor->NextRow(row.Out()) == S_OK;) {
    for (int32_t i = 0; i < count; ++i) {
      Variant value;
      // A value that cannot be read is passed over, and the rest of the row is still tried.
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

// Sets up one folder of files once, then for each input damages one of them, uses it and restores
// it, so that every input starts from the same sound files.
class Harness {
 public:
  Harness() {
    for (size_t i = 0; i < kIndexes; ++i) {
      const std::string name = std::string(kTown[i]) + ".lox";
      indexes_.emplace_back(Path(name), WithoutSums(ReadFile(kFolder + name)));
    }
    const std::string table = std::filesystem::canonical(kFolder + "../town.gpkg");
    std::string classic = ReadFile(kFolder + "Classic.loc");
    // The locator's text names the original table by its full path; it must point at the copy, or
    // damage to the copy would never reach it.
    Replace(table, Path("town.gpkg"), &classic);
    folder_.Write("Classic.loc", classic);
    folder_.Write("Locators/Streets.lot.xml",
                  ReadFile(VREL_FUZZ_STYLES "/houses_and_streets.lot.xml"));

    // Without this folder words_ stays empty and no broker is written; Try then returns early for
    // that choice.
    if (!std::filesystem::exists(kFolder + "Recognition")) return;
    std::vector<std::filesystem::path> words;
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(kFolder + "Recognition")) {
      if (file.is_regular_file()) words.push_back(file.path());
    }
    // A directory is listed in no fixed order. Sorting lets the same input pick the same file in
    // each run.
    std::sort(words.begin(), words.end());
    for (const auto& file : words) {
      const std::string copy =
          Path("Words/" + std::filesystem::relative(file, kFolder + "Recognition").string());
      std::filesystem::create_directories(std::filesystem::path(copy).parent_path());
      words_.emplace_back(copy, ReadFile(file));
    }
    std::string broker = ReadFile(VREL_FUZZ_BROKER "/Broker.loc");
    Replace("Recognition", "Words", &broker);
    Replace("USPoints", "Points", &broker);
    Replace("USStreets", "Streets", &broker);
    Replace("CAStreets", "Addresses", &broker);
    folder_.Write("Broker.loc", broker);
    folder_.Write("Categories.xml", ReadFile(VREL_FUZZ_BROKER "/Categories.xml"));
  }

  void Try(const Input& input, bool makes_locator) {
    const size_t choice = makes_locator ? kChoices : input.choice;
    std::string_view changes = input.text;
    DamagedFile* file = &table_;
    if (choice < kIndexes) {
      file = &indexes_[choice];
    } else if (choice == kWords) {
      // Returns before any damage is done, so there is nothing to restore. The first byte picks
      // the file and is then removed; the changes start after it.
      if (words_.empty() || changes.empty()) return;
      file = &words_[static_cast<uint8_t>(changes[0]) % words_.size()];
      changes.remove_prefix(1);
    }
    file->Damage(changes);
    if (choice < kIndexes) {
      TryLocator(folder_.Path(), ToWide(kTown[choice]).c_str());
    } else if (choice == kWords) {
      TryLocator(folder_.Path(), u"Broker");
    } else if (choice == kWords + 1) {
      TryLocator(folder_.Path(), u"Classic");
    } else if (choice == kWords + 2) {
      ReadTable(Path("town.gpkg/streets"));
    } else {
      TryStyle(folder_.Path(), Path("town.gpkg/streets"));
    }
    file->Restore();
  }

  // Choices 0 to 5 are the indexes, 6 the words, 7 the classic locator and 8 reading the table. 9
  // lies outside the usual choices and stands for making a locator.
  static constexpr size_t kIndexes = 6, kWords = kIndexes, kChoices = kWords + 3;

 private:
  std::string Path(const std::string& file) const { return folder_.Path() + "/" + file; }
  static void Replace(const std::string& from, const std::string& to, std::string* text) {
    // Goes on behind the inserted text, so a replacement that contains the searched text is not
    // replaced again.
    for (size_t at = 0; (at = text->find(from, at)) != std::string::npos; at += to.size()) {
      text->replace(at, from.size(), to);
    }
  }

  const std::string kFolder = VREL_FUZZ_TOWN "/";
  const CaseFolder folder_;
  // A deque leaves its elements where they are as it grows, so no DamagedFile, with its descriptor
  // and two copies of the bytes, is ever duplicated.
  std::deque<DamagedFile> indexes_, words_;
  // Uses folder_ and kFolder, which must therefore be declared before it.
  DamagedFile table_{Path("town.gpkg"), ReadFile(kFolder + "../town.gpkg")};
};

}  // namespace

}  // namespace Fuzz

// The harness is built at the first input and serves all later ones in the process.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Fuzz::Harness harness;
  // Making a locator takes ten times longer than all else, so only one letter leads there.
  const bool makes_locator = size > 0 && data[0] == 'a' + Fuzz::Harness::kChoices;
  harness.Try(Fuzz::Input(data, size, Fuzz::Harness::kChoices), makes_locator);
  return 0;
}
