// One user of an opened index, who asks it as the engine does: keys from the dictionaries, records
// that have them, rows with their values and shapes.
//
//   IndexSession session(index.Get());                        // one for each thread
//   session.Find({{kStreet, u"LARKSPUR LN"}, {kZip, u"00042"}}, exact, [&](IDatabaseRecord& row) {
//     …
//     return false;                                           // enough
//   });
#ifndef BENCH_INDEX_SESSION_H_
#define BENCH_INDEX_SESSION_H_

#include <map>
#include <span>

#include "index/access/data_manager.h"
#include "index/search/search_strategies.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/find_result.h"
#include "interfaces/index/search/orimund_search.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "spelling_table.h"
#include "storage_file.h"
#include "test_definition.h"

namespace Vrel {

inline ComPtr<IDataManager> OpenIndex(const String& path) {
  const auto definition = MakeObject<TestDefinition>();
  const auto storage = MakeObject<StorageFile>(path, "rb");
  // As locators open theirs, unless their properties say otherwise.
  const IndexSource source{.definition = definition.Get(), .storage = storage.Get()};
  ComPtr<IDataManager> index;
  CreateDataManager(source, index.Out());
  return index;
}

inline ComPtr<ISearchStrategy> MakeExactStrategy() {
  ComPtr<ISearchStrategy> strategy;
  CreateExactStrategy(strategy.Out());
  return strategy;
}

// Any one letter but the first may be wrong, missing or too many.
inline ComPtr<ISearchStrategy> MakeMisspellingStrategy() {
  constexpr char16_t kLetters[] = u"abcdefghijklmnopqrstuvwxyz";
  const auto table = MakeObject<TestTable>();
  table->transitions.push_back({kLetters, kLetters});
  table->noise.push_back({kLetters});
  table->ends.push_back({kLetters});
  table->penalties.push_back({u"0,1"});
  ComPtr<ISearchStrategy> strategy;
  CreateSoundexLikeStrategy(table.Get(), table.Get(), strategy.Out());
  return strategy;
}

class IndexSession {
 public:
  struct Condition {
    uint32_t field;
    std::u16string_view text;
  };

  explicit IndexSession(IDataManager* index) {
    index->CreateSearch(nullptr, search_.Out());
    uint32_t count = 0;
    index->GetDictionaryCount(&count);
    for (uint32_t i = 0; i < count; ++i) {
      ComPtr<IDictionary> dictionary;
      uint32_t field;
      if (Succeeded(index->GetDictionary(i, dictionary.Out())) &&
          Succeeded(dictionary->GetField(&field))) {
        dictionaries_[field] = dictionary;
      }
    }
  }

  // False when a condition has no key, when nothing leads to such records, and after a failure.
  // With `words` the texts may be parted into their words. Calls row(record) as long as it answers
  // true.
  template <class Row>
  bool Find(std::span<const Condition> conditions, ISearchStrategy* strategy, bool words,
            Row&& row) {
    search_->Reset();
    for (const Condition& condition : conditions) {
      std::vector<DictionaryMatch> matches;
      const auto size = static_cast<uint32_t>(condition.text.size());
      if (dictionaries_[condition.field]->Match(condition.text.data(), size, nullptr, !words,
                                                strategy, false, &matches) != S_OK ||
          matches.empty() || matches[0].length != size ||
          search_->AddCondition(matches[0].keys, condition.field) != S_OK) {
        return false;
      }
    }
    if (search_->Prepare() != S_OK) return false;
    while (search_->FindNext() == S_OK) {
      ComPtr<ISearchResult> rows;
      if (Failed(search_->GetResult(nullptr, rows.Out()))) return false;
      for (ComPtr<IDatabaseRecord> record; rows->Next(record.Out()) == S_OK;) {
        if (!row(*record)) return true;
      }
    }
    return true;
  }

  // Whose shapes touch the square with this half-side.
  template <class Row>
  bool FindNear(double x, double y, double distance, Row&& row) {
    const double point[] = {x, y};
    ComPtr<ISearchResult> rows;
    search_->Reset();
    if (Failed(search_->FindNear(point, distance, rows.Out()))) return false;
    for (ComPtr<IDatabaseRecord> record; rows->Next(record.Out()) == S_OK;) row(*record);
    return true;
  }

 private:
  ComPtr<IOrimundSearch> search_;
  std::map<uint32_t, ComPtr<IDictionary>> dictionaries_;
};

}  // namespace Vrel

#endif  // BENCH_INDEX_SESSION_H_
