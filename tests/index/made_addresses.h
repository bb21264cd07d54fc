// Addresses that nobody lives at, an index over them, and users who ask it all at once. What they
// get is compared with a plain scan of the addresses.
//
//   MadeAddresses addresses(100'000);
//   if (!addresses.Build(folder)) …
//   const CHndl<CGGDataManager> index = addresses.Open();
//   const std::vector<std::string> wrong = addresses.Ask(*index, 8, 50);   // 8 threads, 50 times
#ifndef TESTS_INDEX_MADE_ADDRESSES_H_
#define TESTS_INDEX_MADE_ADDRESSES_H_

#include <algorithm>
#include <cmath>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "index/search/gg_data_manager.h"
#include "index/search/gg_result_record_assembler.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "index/writers/gg_idx_builder.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/search_strategy.h"
#include "made_records.h"
#include "module/core/basic_enumerator.h"
#include "storage/index-files/compound_file_factory.h"

namespace Vrel {

// One letter may be another one, one too many, or missing before the last one.
class OneErrorStrategy final : public EngineObject<CGGSearchStrategyI> {
 public:
  // The common start is skipped, and the rest must be equal after leaving out at most one letter
  // on either side. For the text "MINO" and the word "MINNO" three letters agree, then "O" equals
  // what follows the word's second N. For "MINOR" only the last letter is missing, O and R differ,
  // and the word is turned down. The text must not be empty.
  static bool Accepts(std::u16string_view text, std::u16string_view word) {
    const size_t same =
        std::mismatch(text.begin(), text.end(), word.begin(), word.end()).first - text.begin();
    const auto rest_is = [&](size_t of_text, size_t of_word) {
      return same + of_text <= text.size() && same + of_word <= word.size() &&
             text.substr(same + of_text) == word.substr(same + of_word);
    };
    return rest_is(0, 0) || rest_is(1, 1) || rest_is(1, 0) ||
           (rest_is(0, 1) && text.back() == word.back());
  }

  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override {
    if (position >= length) return false;
    // These must cover each character used in kParts and kKinds, or the search would miss words
    // that Accepts expects.
    out->chars = u" 'ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖ";
    out->mayDrop = out->fuzzyPosition = true;
    return text != nullptr;
  }
  uint32_t GetAllowedErrors(uint32_t) override { return 1; }
};

// The constructor makes the records, Build hands the same ones to the index builder, and Ask lets
// one User per thread compare the index with a scan of them. Nothing changes the records after the
// constructor, so the threads read them without a lock.
class MadeAddresses {
 public:
  // The order is that of kFields and of the values in Make. The shape stays last, as the loop over
  // the texts ends at kShape.
  enum Field : uint32_t { kNumber, kStreet, kTown, kNote, kShape };

  explicit MadeAddresses(uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) records_.push_back(Make(i, count));
    for (const MadeRecord& record : records_) streets_.push_back(record.values[kStreet]);
    std::ranges::sort(streets_);
    streets_.erase(std::unique(streets_.begin(), streets_.end()), streets_.end());
  }

  // The index comes to lie in `files`, a locator's storage. The folder is for the build.
  bool Build(const CHndl<CSimpleFileFactoryI>& files, const String& folder) const {
    const auto source =
        MakeEngineObject<MadeRecords>(folder, kFields, static_cast<uint32_t>(records_.size()),
                                      [this](uint32_t record) { return records_[record]; });
    const auto builder = MakeEngineObject<CGGIdxBuilder>();
    auto near = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
    for (uint32_t field : {kStreet, kTown}) {
      near->Add(MakeObject<LE::SpatialIndexDesc>(field, kFields[field], 3600, 1800));
    }
    // The steps run in this order and the first failure ends the build. Town before Street is also
    // the order in which User asks for the pairs and fills its keys.
    return builder->Init(source, files, JoinPath(folder, u"build")) &&
           builder->StoreDataFieldsInfo() && builder->StoreShapes() &&
           builder->BuildL1Dictionaries(u"Street", {}, u" ") &&
           builder->BuildL1Dictionaries(u"Town") && builder->BuildL1Relationship(u"Street") &&
           builder->BuildL1Relationship(u"Town") &&
           builder->BuildL2Dictionary({u"Town", u"Street"}) &&
           builder->BuildL2Relationship({u"Town", u"Street"}) &&
           builder->BuildReverseRelationship(kFields) && builder->BuildSpatialIndex(near);
  }

  // From as many threads at once, each with questions of its own. Returns what was answered
  // wrongly.
  std::vector<std::string> Ask(CGGDataManagerI& index, uint32_t threads, uint32_t questions) const {
    std::vector<std::string> wrong;
    std::mutex lock;
    std::vector<std::jthread> users;
    for (uint32_t i = 0; i < threads; ++i) {
      // The number is copied because the loop goes on changing it while the thread starts. It also
      // seeds the user's random numbers, so each thread repeats its questions from run to run.
      users.emplace_back([&, i] {
        User user(*this, index, i);
        for (uint32_t k = 0; k < questions; ++k) {
          std::string mistake = CatchEngine(std::string("a failure"), [&] { return user.Ask(); });
          if (!mistake.empty()) {
            std::lock_guard guard(lock);
            wrong.push_back(std::move(mistake));
          }
        }
      });
    }
    // Destroying a jthread waits for it to end. Without this the list could be returned while
    // users still add to it.
    users.clear();
    return wrong;
  }

 private:
  using Ids = std::vector<uint32_t>;
  inline static const StringArray kFields = {u"Number", u"Street", u"Town", u"Note", u"Shape"};
  // Coordinates are stored in steps over the whole globe.
  static constexpr double kStep = 360 / 80e6 * 1.01;

  // About 25 to a street and 500 to a town. Streets run through several towns.
  static MadeRecord Make(uint32_t record, uint32_t count) {
    // Seeded with the record's number, so the same number gives the same record. Adding or moving
    // a draw changes the values drawn after it.
    std::mt19937 random(record);
    // One is added so that a small count does not lead to a division by zero. 100,000 records
    // share up to 4001 streets and 201 towns.
    const uint32_t street = random() % (count / 25 + 1), town = random() % (count / 500 + 1);
    MadeRecord made = {{Format(u"%u", random() % 300 + 1), Name(street) + kKinds[street % 4],
                        Name(town * 7919 + 1), random() % 3 ? u"" : Format(u"Flat %u, 2º", record),
                        u""}};
    // Towns lie on both sides of the date line, and some records have no place.
    const double x = town % 40 * 0.5 - 10, y = town / 40 % 100 * 0.5 - 20;
    // The first town begins at x = -10, which becomes 170, and the fortieth at 9.5, which becomes
    // -170.5.
    const auto place = [&] {
      const double east = x + random() % 10000 * 4e-5;
      return SShapePoint{east < 0 ? east + 180 : east - 180, y + random() % 10000 * 4e-5};
    };
    // Leaves the shape null, as MadeRecord begins with it, for one record in fifty.
    if (record % 50 == 7) return made;
    if (record % 5 == 0) {
      made.shape = PartsShape({{place(), place(), place()}, {place(), place()}});
    } else {
      made.shape = PartsShape({{place()}});
    }
    return made;
  }
  // Writes the number plus 12 in base 12, lowest digit first, a syllable for each digit: 0 becomes
  // 12, digits 0 and 1, "BARDÖ". There are at least two syllables, and as they begin with
  // different letters, different numbers have different names.
  static String Name(uint32_t number) {
    constexpr const char16_t* kParts[] = {u"BAR", u"DÖ",  u"FEN", u"GIL", u"HOR", u"KU",
                                          u"LAS", u"MIN", u"NO",  u"PÄR", u"RIS", u"TOV"};
    String name;
    for (uint32_t left = number + 12; left > 0; left /= 12) name += kParts[left % 12];
    return name;
  }
  static constexpr const char16_t* kKinds[] = {u" STREET", u" ROAD", u"", u" HILL ROAD"};

  template <class Accept>
  Ids Scan(Accept&& accept) const {
    Ids ids;
    for (uint32_t i = 0; i < records_.size(); ++i) {
      if (accept(records_[i])) ids.push_back(i);
    }
    return ids;
  }

  // Each thread has its own, with its own handles, random numbers and buffer for shapes. What the
  // users share is the index and the unchanging records.
  class User {
   public:
    User(const MadeAddresses& addresses, CGGDataManagerI& index, uint32_t number)
        : addresses_(addresses), index_(index), random_(number) {
      is_ready_ = index.GetDictionaryByField(kStreet, &streets_) &&
                  index.GetDictionaryByField(kTown, &towns_) &&
                  index.GetRelationshipByFields({kStreet}, &of_street_) &&
                  index.GetL2DictionaryByFields({kTown, kStreet}, &pairs_) &&
                  index.GetRelationshipByFields({kTown, kStreet}, &of_pair_) && rows_->Init(index);
    }

    // Empty when all is right.
    std::string Ask() {
      if (!is_ready_) return "a component is missing";
      const uint32_t id = random_() % addresses_.records_.size();
      const MadeRecord& record = addresses_.records_[id];
      const String text = Misspell(record.values[kStreet]);
      // The first wrong answer ends the round. The message names the misspelt street for each kind
      // of mistake; the record's number tells which town or street was meant.
      const char* wrong = !AskMisspelt(text)             ? "streets like "
                          : !AskPair(record)             ? "town and street of "
                          : !AskNearest(kTown, record)   ? "nearest in the town of "
                          : !AskNearest(kStreet, record) ? "nearest in the street of "
                                                         : nullptr;
      return wrong ? wrong + ToUtf8(text) + ", record " + std::to_string(id) : std::string();
    }

   private:
    // The place is never the last letter, since Accepts may turn down a text that lacks it. The
    // remainder needs at least two letters, which Name provides. One time in four the text stays
    // right.
    String Misspell(String text) {
      const size_t place = random_() % (text.size() - 1);
      const auto letter = static_cast<char16_t>(u'A' + random_() % 26);
      switch (random_() % 4) {
        case 0:
          return text.erase(place, 1);
        case 1:
          return text.insert(place, 1, letter);
        case 2:
          text[place] = letter;
          return text;
        default:
          return text;
      }
    }

    bool AskMisspelt(const String& text) {
      CHndl<CGGSearchResultI> words;
      if (!streets_->Search(text.c_str(), static_cast<uint32_t>(text.size()), one_error_, &words)) {
        return false;
      }
      StringArray found;
      Ids records;
      for (uint32_t word : Read(*words)) {
        const char16_t* street;
        CHndl<CGGSearchResultI> ids;
        if (!streets_->GetWord(word, &street) || !of_street_->GetIds(word, &ids)) return false;
        found.push_back(street);
        const Ids more = Read(*ids);
        records.insert(records.end(), more.begin(), more.end());
      }
      StringArray expected;
      for (const String& street : addresses_.streets_) {
        if (OneErrorStrategy::Accepts(text, street)) expected.push_back(street);
      }
      // The records were gathered street by street, while the scan goes by number, so they are
      // sorted first. The streets are compared as found: they must come ascending and once each.
      std::ranges::sort(records);
      return found == expected && records == addresses_.Scan([&](const MadeRecord& made) {
        return std::ranges::binary_search(expected, made.values[kStreet]);
      }) && AreRight(records);
    }

    // With all their values and shapes.
    bool AreRight(const Ids& records) {
      for (uint32_t id : records) {
        const MadeRecord& made = addresses_.records_[id];
        String value;
        for (uint32_t field = 0; field < kShape; ++field) {
          if (!rows_->GetFieldValue(id, field, &value) || value != made.values[field]) return false;
        }
        // The field holds the number of the shape as text, which leads to the shape itself. Parts
        // must agree exactly, the points only within a step.
        if (!rows_->GetFieldValue(id, kShape, &value) ||
            !rows_->GetShapeStorage()->GetShapeData(
                static_cast<uint32_t>(std::strtoul(ToUtf8(value).c_str(), nullptr, 10)), &shape_) ||
            shape_.is_null != made.shape.is_null || shape_.parts != made.shape.parts ||
            !std::ranges::equal(shape_.points, made.shape.points, IsSamePlace)) {
          return false;
        }
      }
      return true;
    }
    // Stored coordinates are rounded to steps of 360 / 80e6 = 4.5e-6 degrees, so they need not
    // equal the made ones. kStep is one percent more than such a step.
    static bool IsSamePlace(const SShapePoint& a, const SShapePoint& b) {
      return std::abs(a.x - b.x) <= kStep && std::abs(a.y - b.y) <= kStep;
    }

    bool AskPair(const MadeRecord& record) {
      uint32_t key[2], pair;
      CHndl<CGGSearchResultI> ids;
      // The keys of town and street lead to the key of the pair, and that to the records. Nothing
      // is sorted here, so the index itself must give them ascending.
      return FindKey(kTown, record, &key[0]) && FindKey(kStreet, record, &key[1]) &&
             pairs_->Lookup(key, 2, &pair) && of_pair_->GetIds(pair, &ids) &&
             Read(*ids) == addresses_.Scan([&](const MadeRecord& made) {
               return made.values[kTown] == record.values[kTown] &&
                      made.values[kStreet] == record.values[kStreet];
             });
    }

    // Of those with the same value. The first one found says how far to look for nearer ones.
    bool AskNearest(Field field, const MadeRecord& record) {
      std::uniform_real_distribution<double> x(-180, 180), y(-20, 30);
      const SShapePoint from = record.shape.is_null || random_() % 2
                                   ? SShapePoint{x(random_), y(random_)}
                                   : record.shape.points.back();
      const auto distance = [&](uint32_t id) {
        if (id >= addresses_.records_.size()) throw CArchiveException();
        const MadeRecord& made = addresses_.records_[id];
        if (made.shape.is_null) return HUGE_VAL;
        const SShapePoint& place = made.shape.points[0];
        // The remainder measures the shorter way round the globe: from 179 to -179 is -358, which
        // becomes 2.
        return std::hypot(std::remainder(place.x - from.x, 360), place.y - from.y);
      };
      double expected = HUGE_VAL;
      for (uint32_t id : addresses_.Scan([&](const MadeRecord& made) {
             return made.values[field] == record.values[field];
           })) {
        expected = std::min(expected, distance(id));
      }
      uint32_t key, id;
      CHndl<CGGSearchResultI> ids;
      if (!FindKey(field, record, &key) ||
          !index_.SearchProximityIndex(field, key, from.x, from.y, &ids)) {
        return false;
      }
      // No answer is right only if no record with this value has a place.
      if (!ids->Next(&id)) return expected == HUGE_VAL;
      double found = distance(id);
      if (found == HUGE_VAL) return false;
      // Whatever is nearer than the first hit lies within this box. It may reach past 180 degrees:
      // from 179 with a distance of 3 it ends at 182.
      const XYExtent near = {from.x - found, from.y - found, from.x + found, from.y + found};
      ids->Reset(&near);
      while (ids->Next(&id)) {
        found = std::min(found, distance(id));
        // The call of distance has thrown for an id out of range by now, so it must stay before
        // this access.
        if (addresses_.records_[id].values[field] != record.values[field]) return false;
      }
      // Equality can be exact because both sides come from distance and the made coordinates, not
      // from stored ones.
      return found == expected;
    }

    // Takes the first hit of an exact search and fails when there is none. Fields other than kTown
    // go to the dictionary of streets.
    bool FindKey(Field field, const MadeRecord& record, uint32_t* key) {
      const String& text = record.values[field];
      CHndl<CGGSearchResultI> ids;
      return (field == kTown ? towns_ : streets_)
                 ->Search(text.c_str(), static_cast<uint32_t>(text.size()), exact_, &ids) &&
             ids->Next(key);
    }
    static Ids Read(CGGSearchResultI& result) {
      Ids ids;
      result.Reset(nullptr);
      for (uint32_t id; result.Next(&id);) ids.push_back(id);
      return ids;
    }

    const MadeAddresses& addresses_;
    CGGDataManagerI& index_;
    std::mt19937 random_;
    bool is_ready_;
    CHndl<CGGDictionaryI> streets_, towns_;
    CHndl<CGGL2DictionaryI> pairs_;
    CHndl<CGGRelationshipI> of_street_, of_pair_;
    CHndl<CGGResultRecordAssembler> rows_ = MakeEngineObject<CGGResultRecordAssembler>();
    CHndl<CGGSearchStrategyI> one_error_ = MakeEngineObject<OneErrorStrategy>();
    CHndl<CGGSearchStrategyI> exact_ = MakeEngineObject<CAliasStrategy>();
    SShapeData shape_;
  };

  std::vector<MadeRecord> records_;
  StringArray streets_;  // ascending, each once
};

}  // namespace Vrel

#endif  // TESTS_INDEX_MADE_ADDRESSES_H_
