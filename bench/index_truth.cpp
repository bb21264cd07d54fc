// Does an index give back what was put in? The reference data as three indexes: the addresses, the
// places under all their names, and the streets. Of each,
//
//   20,000 records at random   are looked for by their exact fields, by a misspelt word, by two
//                              fields and by where they lie. They must come back with all their
//                              values and their shape, and the exact searches must find no others.
//   2,000 squares at random    must hold the records that a plain loop finds there.
//
//   bench_index_truth folder [records] [squares]         writes there; numbers for a shorter check
#include <cmath>
#include <unordered_map>

#include "goals.h"
#include "index_session.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "reference_index.h"

using namespace Vrel;

namespace {

class Truth {
 public:
  Truth(const ReferenceRecords& records, IDataManager* index)
      : records_(records), session_(index), random_(1) {
    for (const String& name : records.fields) {
      is_number_.push_back(!Contains(records.names, name) && !Contains(records.codes, name));
    }
    for (uint32_t id = 0; id < records.count; ++id) {
      const MadeRecord made = records.make(id);
      extents_.push_back(made.shape.extent);
      for (uint32_t field = 0; field < made.values.size(); ++field) {
        is_number_[field] = is_number_[field] && IsNumber(made.values[field]);
      }
    }
    // Stored coordinates are steps over the whole extent.
    const XYExtent& all = records.extent;
    step_ = std::max(all.x_max - all.x_min, all.y_max - all.y_min) / 80e6 * 1.01;
  }

  // Returns what was wrong.
  uint32_t CountWrong(uint32_t count, uint32_t square_count) {
    uint32_t missed[4] = {}, squares_missed = 0;
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t id = random_() % records_.count;
      const MadeRecord made = records_.make(id);
      missed[0] += !CheckTexts(id, made, records_.together[0]);
      missed[1] += !CheckMisspelt(id, made);
      missed[2] += !CheckTexts(id, made, records_.together[1]);
      missed[3] += !CheckPlace(id, made);
    }
    for (uint32_t i = 0; i < square_count; ++i) squares_missed += !CheckSquare();
    std::printf(
        "%u records: not found by their fields %u, a misspelt word %u, two fields %u, their "
        "place %u; of %u squares wrong: %u\n",
        count, missed[0], missed[1], missed[2], missed[3], square_count, squares_missed);
    return missed[0] + missed[1] + missed[2] + missed[3] + squares_missed;
  }

 private:
  uint32_t FieldOf(const String& name) const {
    return static_cast<uint32_t>(std::ranges::find(records_.fields, name) -
                                 records_.fields.begin());
  }
  static bool Contains(const StringArray& names, const String& name) {
    return std::ranges::find(names, name) != names.end();
  }

  // Texts that an exact search may take for each other have one key.
  String KeyOf(const MadeRecord& made, const StringArray& names) const {
    String key;
    for (const String& name : names) {
      for (char16_t unit : made.values[FieldOf(name)]) key += ToLower(ToUpper(unit));
      key += u'\n';
    }
    return key;
  }
  // An exact search takes each letter of the input in its two cases. So İ finds i, which is its
  // small letter, but i finds no İ: its capital is I.
  bool Finds(const std::vector<IndexSession::Condition>& conditions, uint32_t id) const {
    const MadeRecord made = records_.make(id);
    return std::ranges::all_of(conditions, [&](const IndexSession::Condition& condition) {
      return std::ranges::equal(
          condition.text, made.values[condition.field],
          [](char16_t a, char16_t b) { return b == ToLower(a) || b == ToUpper(a); });
    });
  }

  static bool IsNumber(const String& value) {
    return value.size() < 20 && (value.size() < 2 || value[0] != u'0') &&
           std::ranges::all_of(value, IsDigit);
  }
  // How the index gives a value back. Where all values of a field without keys are numbers, it
  // stores them as such, and an empty one as 0. No field here is empty throughout.
  String Stored(uint32_t field, const String& value) const {
    return is_number_[field] && value.empty() ? u"0" : value;
  }

  bool IsSame(IDatabaseRecord& row, const MadeRecord& made) const {
    for (uint32_t field = 0; field + 1 < records_.fields.size(); ++field) {
      const char16_t* value = nullptr;
      if (row.GetFieldValue(field, &value) != S_OK) return false;
      if (Stored(field, made.values[field]) != value) return false;
    }
    ComPtr<IPrimitiveShape> shape;
    uint32_t parts = 0, count = 0, first = 0;
    if (row.GetShape(0, shape.Out()) != S_OK || shape->GetPartCount(&parts) != S_OK ||
        shape->GetPointCount(0, &count) != S_OK || parts != 1 ||
        count != made.shape.points.size()) {
      return false;
    }
    std::vector<double> xy(2 * count);
    if (shape->GetPoints(&first, xy.data(), nullptr, nullptr) != S_OK) return false;
    for (uint32_t i = 0; i < count; ++i) {
      const SShapePoint& point = made.shape.points[i];
      if (std::abs(xy[2 * i] - point.x) > step_ || std::abs(xy[2 * i + 1] - point.y) > step_) {
        return false;
      }
    }
    return true;
  }

  // By those of the fields that have a text.
  bool CheckTexts(uint32_t id, const MadeRecord& made, const StringArray& names) {
    std::vector<IndexSession::Condition> conditions;
    StringArray asked;
    for (const String& name : names) {
      const String& text = made.values[FieldOf(name)];
      if (text.empty()) continue;
      conditions.push_back({FieldOf(name), text});
      asked.push_back(name);
    }
    if (asked.empty()) return true;
    std::vector<uint32_t> found;
    bool is_same = false;
    session_.Find(conditions, exact_.Get(), false, [&](IDatabaseRecord& row) {
      row.GetRecordId(&found.emplace_back());
      if (found.back() == id) is_same = IsSame(row, made);
      return true;
    });
    std::ranges::sort(found);
    std::vector<uint32_t> expected = GetAlike(made, asked);
    std::erase_if(expected, [&](uint32_t other) { return !Finds(conditions, other); });
    if (is_same && found == expected) return true;
    Tell(is_same ? "others than" : "not", id, made);
    return false;
  }

  // The records with the same texts there, in any letter case.
  const std::vector<uint32_t>& GetAlike(const MadeRecord& made, const StringArray& names) {
    const auto [found, is_new] = by_texts_.try_emplace(names);
    auto& records = found->second;
    for (uint32_t id = 0; is_new && id < records_.count; ++id) {
      records[KeyOf(records_.make(id), names)].push_back(id);
    }
    return records[KeyOf(made, names)];
  }

  bool CheckMisspelt(uint32_t id, const MadeRecord& made) {
    const StringArray& names = records_.together[1];  // the first one is a name
    const uint32_t name = FieldOf(names[0]), other = FieldOf(names[1]);
    const String misspelt = Misspell(made.values[name], random_);
    std::vector<IndexSession::Condition> conditions{{name, misspelt}};
    if (!made.values[other].empty()) conditions.push_back({other, made.values[other]});
    bool is_same = false;
    session_.Find(conditions, misspelling_.Get(), true, [&](IDatabaseRecord& row) {
      uint32_t found;
      row.GetRecordId(&found);
      if (found == id) is_same = IsSame(row, made);
      return found != id;
    });
    if (!is_same) Tell(("by " + ToUtf8(misspelt) + " not").c_str(), id, made);
    return is_same;
  }

  bool CheckPlace(uint32_t id, const MadeRecord& made) {
    const SShapePoint& point = made.shape.points[random_() % made.shape.points.size()];
    bool is_same = false;
    session_.FindNear(point.x, point.y, 2 * step_, [&](IDatabaseRecord& row) {
      uint32_t found;
      row.GetRecordId(&found);
      is_same = is_same || (found == id && IsSame(row, made));
    });
    if (!is_same) Tell("at its place not", id, made);
    return is_same;
  }

  // Somewhere near a record. What touches the border may count or not: coordinates are stored in
  // steps.
  bool CheckSquare() {
    const XYExtent& near = extents_[random_() % extents_.size()];
    std::uniform_real_distribution<double> aside(-0.05, 0.05), half(0, 0.05);
    const double x = near.x_min + aside(random_), y = near.y_min + aside(random_);
    const double distance = half(random_);
    std::vector<uint32_t> found;
    session_.FindNear(x, y, distance,
                      [&](IDatabaseRecord& row) { row.GetRecordId(&found.emplace_back()); });
    std::ranges::sort(found);
    const auto touches = [&](const XYExtent& box, double border) {
      const double reach = distance + border;
      return box.x_min <= x + reach && box.x_max >= x - reach && box.y_min <= y + reach &&
             box.y_max >= y - reach;
    };
    auto next = found.begin();
    for (uint32_t id = 0; id < extents_.size(); ++id) {
      const bool is_found = next != found.end() && *next == id;
      if (is_found) ++next;
      if (is_found ? !touches(extents_[id], 2 * step_) : touches(extents_[id], -2 * step_)) {
        std::printf("square at %f, %f of %f: record %u wrong\n", x, y, distance, id);
        return false;
      }
    }
    return next == found.end();
  }

  void Tell(const char* what, uint32_t id, const MadeRecord& made) {
    if (++told_ > 20) return;
    std::printf("%s found: %u", what, id);
    for (const String& value : made.values) std::printf(" | %s", ToUtf8(value).c_str());
    std::printf("\n");
  }

  const ReferenceRecords& records_;
  IndexSession session_;
  std::mt19937 random_;
  const ComPtr<ISearchStrategy> exact_ = MakeExactStrategy();
  const ComPtr<ISearchStrategy> misspelling_ = MakeMisspellingStrategy();
  std::vector<XYExtent> extents_;
  std::vector<bool> is_number_;  // by field: stored as numbers
  // By fields, then by KeyOf; read when they are first needed.
  std::map<StringArray, std::unordered_map<String, std::vector<uint32_t>>> by_texts_;
  double step_;
  int told_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return std::fprintf(stderr, "bench_index_truth folder [records] [squares]\n"), 2;
  const uint32_t count = argc > 2 ? std::atoi(argv[2]) : 20000;
  const uint32_t squares = argc > 3 ? std::atoi(argv[3]) : 2000;
  uint32_t wrong = 0;
  for (const auto& [name, read] :
       {std::pair<const char*, ReferenceRecords (*)()>{"addresses", [] { return ReadAddresses(); }},
        {"places", ReadPlaces},
        {"streets", ReadStreets}}) {
    const ReferenceRecords records = read();
    if (records.count == 0) return std::fprintf(stderr, "no reference data\n"), 1;
    const std::filesystem::path folder = std::filesystem::path(argv[1]) / name;
    std::filesystem::create_directories(folder);
    BuildIndex(records, folder, [](const char*) {});
    const ComPtr<IDataManager> index = OpenIndex(IndexPath(folder));
    if (!index) return std::fprintf(stderr, "the index of the %s does not open\n", name), 1;
    std::printf("%s, %u records\n", name, records.count);
    wrong += Truth(records, index.Get()).CountWrong(count, squares);
  }
  Goals goals(argv[1]);
  goals.Add("records and squares that came back wrong", "none", wrong, "", wrong == 0);
  return goals.AreReached() ? 0 : 1;
}
