#include "engine/parser/named_searches.h"

#include <algorithm>
#include <functional>

#include "engine/definition/failures.h"

namespace Vrel {

// ---- Combinations without records --------------------------------------------------------------

bool EmptyCombinations::IsCompleted(Matches matches, const DictionaryMatch* next) const {
  return std::ranges::any_of(all_, [&](Matches each) {
    return std::ranges::count(each, next) && std::ranges::all_of(each, [&](const auto* match) {
             return match == next || std::ranges::count(matches, match);
           });
  });
}

namespace LE {

IOrimundSearch* DelayedSearch::Prepare(size_t count) {
  if (!search_) Check(index_->CreateSearch(clock_, search_.Out()));
  Check(search_->Reset());
  for (size_t i = 0; i < count; ++i) {
    if (!IsDone(search_->AddCondition(matches_[i]->keys, fields_[i]))) return nullptr;
  }
  return IsDone(search_->Prepare()) ? search_.Get() : nullptr;
}

bool DelayedSearch::HasRecords(size_t count) {
  IOrimundSearch* const search = Prepare(count);
  return !search || IsDone(search->FindNext());  // nobody knows without an index for their fields
}

void NamedSearchArray::Open(ComPtr<IDataManager> index, SearchClock* clock,
                            ComPtr<IRankingStrategy> ranking) {
  index_ = std::move(index);
  clock_ = clock;
  ranking_ = std::move(ranking);
}

int16_t NamedSearchArray::GetOrAdd(std::u16string_view name) {
  if (NamedSearch* const open = Find(name)) {
    ++open->use_count;
    return open->number;
  }
  if (count_ == INT16_MAX) throw StatusError{E_FAIL};
  if (count_ == searches_.size()) {
    searches_.push_back(std::make_unique<NamedSearch>(static_cast<int16_t>(count_), String(), 0,
                                                      DelayedSearch(index_, clock_),
                                                      MakeObject<ParserResultArray>(ranking_)));
  }
  NamedSearch& search = *searches_[count_++];
  search.search.Reset();
  search.results->Reset();
  search.name = name;
  search.use_count = 1;
  return search.number;
}

void NamedSearchArray::Close(int16_t number) {
  if (--searches_[static_cast<size_t>(number)]->use_count == 0) --count_;
}

NamedSearch* NamedSearchArray::Find(std::u16string_view name) const {
  for (const std::unique_ptr<NamedSearch>& each : all()) {
    if (each->name == name) return each.get();
  }
  return nullptr;
}

}  // namespace LE

}  // namespace Vrel
