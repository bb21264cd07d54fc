// The word trees with the names of all places and streets, beside what a user would pick instead.
// "ratio" is our time by the other's.
#include <marisa.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <set>

#include "compare.h"
#include "data.h"
#include "index/structures/dictionary/gg_s_dictionary.h"
#include "index/structures/dictionary/gg_tree_writer.h"
#include "storage/index-files/comp_storage_writer.h"

using namespace Vrel;

namespace {

// All names, ascending; empty without the reference data.
const std::vector<String>& Names() {
  static const std::vector<String> names = [] {
    std::set<String> sorted;
    for (const auto& [file, column] : {std::pair{"places.csv.xz", "name"},
                                       {"streets.csv.xz", "full_name"},
                                       {"streets_derived.csv.xz", "full_name"}}) {
      for (const std::string& name : ReadColumn(file, column)) sorted.insert(ToWide(name));
    }
    return std::vector<String>(sorted.begin(), sorted.end());
  }();
  return names;
}

// The tree of all names as a component of an index.
CHndl<IStreamAdapter> NamesTree() {
  std::vector<uint32_t> array{0};
  GGTreeWriter writer([&](uint32_t value) { array.push_back(value); });
  for (const String& name : Names()) writer.Add(name);
  array[0] = writer.Finish();
  auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
  stream->OpenMemory(1 << 20, CCompFileStream::kComponentWords);
  StoreValues<uint32_t>(array, *stream, 8192);
  stream->SwitchToRead();
  return MakeEngineObject<CCompressedStream>(std::move(stream));
}

std::vector<uint32_t> RandomOrder() {
  std::vector<uint32_t> order(Names().size());
  for (uint32_t i = 0; i < order.size(); ++i) order[i] = i;
  std::shuffle(order.begin(), order.end(), std::mt19937(1));
  return order;
}

// Names side by side in memory: only the trees are to be waited for.
template <class Char>
class Queries {
 public:
  Queries(const std::vector<uint32_t>& order, std::basic_string<Char> (*convert)(const String&)) {
    for (uint32_t i : order) {
      text_ += convert(Names()[i]);
      ends_.push_back(text_.size());
    }
  }
  size_t size() const { return ends_.size() - 1; }
  std::basic_string_view<Char> operator[](size_t i) const {
    return {text_.data() + ends_[i], ends_[i + 1] - ends_[i]};
  }

 private:
  std::basic_string<Char> text_;
  std::vector<size_t> ends_ = {0};
};
Queries<char16_t> WideQueries(const std::vector<uint32_t>& order) {
  return {order, [](const String& name) { return name; }};
}

struct Marisa {
  explicit Marisa(const std::vector<uint32_t>& order)
      : queries(order, [](const String& name) { return ToUtf8(name); }) {
    marisa::Keyset keys;
    for (const String& name : Names()) keys.push_back(ToUtf8(name).c_str());
    trie.build(keys);
  }
  void FindAll() { Find(0, queries.size()); }
  void Find(size_t begin, size_t end) {
    for (size_t i = begin; i < end; ++i) {
      agent.set_query(queries[i].data(), queries[i].size());
      found += trie.lookup(agent);
    }
  }
  marisa::Trie trie;
  marisa::Agent agent;
  Queries<char> queries;
  uint64_t found = 0;
};

// Every name once, in random order. "memory" is that of the tree by marisa's.
void FindWords(benchmark::State& state) {
  if (Names().empty()) return state.SkipWithError("no reference data");
  const std::vector<uint32_t> order = RandomOrder();
  const Queries<char16_t> queries = WideQueries(order);
  Marisa marisa(order);
  const auto tree = MakeEngineObject<CGGTree>(NamesTree());
  const CGGTreeNode root = tree->GetRoot();
  uint64_t wrong = 0;
  constexpr size_t kParts = 100;
  const auto begin = [&](size_t part) { return order.size() * part / kParts; };
  CompareParts(
      state, kParts,
      [&](size_t part) {
        for (size_t i = begin(part); i < begin(part + 1); ++i) {
          uint32_t id = 0;
          wrong += !FindWord(root, queries[i], &id) || id != order[i];
        }
      },
      [&](size_t part) { marisa.Find(begin(part), begin(part + 1)); });
  if (wrong > 0) state.SkipWithError("not found");
  state.counters["memory"] =
      static_cast<double>(tree->GetMemoryUsed()) / static_cast<double>(marisa.trie.io_size());
}
BENCHMARK(FindWords)->Iterations(50)->Unit(benchmark::kMillisecond);

// ---- Through the dictionary --------------------------------------------------------------------

// Any Latin letter for any other, one left out, one too many.
class OneError final : public EngineObject<CGGSearchStrategyI> {
 public:
  explicit OneError(uint32_t errors) : errors_(errors) {
    std::set<char16_t> letters;
    for (const String& name : Names()) {
      std::copy_if(name.begin(), name.end(), std::inserter(letters, letters.end()),
                   [](char16_t unit) { return unit < 0x250; });
    }
    letters_.assign(letters.begin(), letters.end());
  }
  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override {
    if (position >= length) return false;
    out->mayDrop = out->fuzzyPosition = errors_ > 0;
    if (errors_ > 0) {
      out->chars = letters_;
    } else {
      out->chars.assign(1, text[position]);
    }
    return true;
  }
  uint32_t GetAllowedErrors(uint32_t) override { return errors_; }
  const char16_t* GetEndChars() override { return u""; }
  double SubstitutionCost(char16_t, char16_t) override { return 1.0; }
  double NoiseCost(char16_t) override { return 1.0; }
  double DoubleCost(char16_t) override { return 1.0; }
  void SetDropAllowed(bool) override {}

 private:
  const uint32_t errors_;
  String letters_;
};

void SearchExactly(benchmark::State& state) {
  if (Names().empty()) return state.SkipWithError("no reference data");
  const std::vector<uint32_t> order = RandomOrder();
  const Queries<char16_t> queries = WideQueries(order);
  Marisa marisa(order);
  const auto dictionary = OpenTreeDictionary(NamesTree(), 0, u"");
  const CHndl<CGGSearchStrategyI> strategy = MakeEngineObject<OneError>(0);
  uint64_t found = 0;
  Compare(
      state,
      [&] {
        for (size_t i = 0; i < queries.size(); ++i) {
          const std::u16string_view query = queries[i];
          uint32_t id;
          found += dictionary->Search(query.data(), static_cast<uint32_t>(query.size()), strategy)
                       ->Next(&id);
        }
      },
      [&] { marisa.FindAll(); }, 1);
  if (found < order.size()) state.SkipWithError("not found");
}
BENCHMARK(SearchExactly)->Iterations(15)->Unit(benchmark::kMillisecond);

// The edit distance of two texts, or bound + 1 when it is greater: only the cells near the
// diagonal, and only as long as one of them is within the bound.
uint32_t Distance(std::u16string_view a, std::u16string_view b, uint32_t bound) {
  const size_t width = b.size();
  if (std::max(a.size(), width) - std::min(a.size(), width) > bound) return bound + 1;
  static std::vector<uint32_t> row, above;
  row.resize(width + 2);
  above.assign(width + 2, bound + 1);
  for (uint32_t k = 0; k <= std::min<size_t>(width, bound); ++k) above[k] = k;
  for (size_t i = 1; i <= a.size(); ++i) {
    const size_t first = i > bound ? i - bound : 1, last = std::min(width, i + bound);
    row[first - 1] = i <= bound ? static_cast<uint32_t>(i) : bound + 1;
    uint32_t least = row[first - 1];
    for (size_t k = first; k <= last; ++k) {
      row[k] =
          std::min({above[k] + 1, row[k - 1] + 1, above[k - 1] + uint32_t{a[i - 1] != b[k - 1]}});
      least = std::min(least, row[k]);
    }
    row[last + 1] = bound + 1;
    if (least > bound) return bound + 1;
    std::swap(row, above);
  }
  return std::min(above[width], bound + 1);
}

// From ids back to names, one after the other as in a list of results.
void ReadWords(benchmark::State& state) {
  if (Names().empty()) return state.SkipWithError("no reference data");
  Marisa marisa({});
  const auto dictionary = OpenTreeDictionary(NamesTree(), 0, u"");
  size_t ours = 0, other = 0;
  Compare(
      state,
      [&] {
        const char16_t* name;
        for (uint32_t id = 0; id < Names().size(); ++id) ours += dictionary->GetWord(id, &name);
      },
      [&] {
        for (uint32_t id = 0; id < Names().size(); ++id) {
          marisa.agent.set_query(id);
          marisa.trie.reverse_lookup(marisa.agent);
          other += marisa.agent.key().length();
        }
      },
      1);
  if (ours < Names().size() || other == 0) state.SkipWithError("not found");
}
BENCHMARK(ReadWords)->Iterations(15)->Unit(benchmark::kMillisecond);

// Names with one wrong letter, beside a scan of all names. `find` returns the number of words.
template <class Find>
void WithOneError(benchmark::State& state, Find&& find) {
  if (Names().empty()) return state.SkipWithError("no reference data");
  std::mt19937 random(2);
  std::vector<String> queries;
  for (int i = 0; i < 200; ++i) {
    String name = Names()[random() % Names().size()];
    name[random() % name.size()] = u'a' + random() % 26;
    queries.push_back(name);
  }
  const auto dictionary = OpenTreeDictionary(NamesTree(), 0, u"");
  const CHndl<CGGSearchStrategyI> strategy = MakeEngineObject<OneError>(1);
  uint64_t found = 0, scanned = 0;
  Compare(
      state,
      [&] {
        for (const String& query : queries) found += find(*dictionary, query, strategy);
      },
      [&] {
        for (const String& query : queries) {
          for (const String& name : Names()) scanned += Distance(name, query, 1) <= 1;
        }
      },
      1);
  state.counters["found"] = static_cast<double>(found) / state.iterations() / queries.size();
  state.counters["scanned"] = static_cast<double>(scanned) / state.iterations() / queries.size();
}

uint32_t CountIds(CGGSearchResultI& ids) {
  uint32_t count = 0;
  ids.Reset(nullptr);
  for (uint32_t id; ids.Next(&id);) ++count;
  return count;
}

void SearchWithOneError(benchmark::State& state) {
  WithOneError(state, [](CGGDictionaryI& dictionary, const String& query, const auto& strategy) {
    return CountIds(
        *dictionary.Search(query.data(), static_cast<uint32_t>(query.size()), strategy));
  });
}
BENCHMARK(SearchWithOneError)->Iterations(15)->Unit(benchmark::kMillisecond);

// Finds also the names that the text only begins with.
void MatchWithOneError(benchmark::State& state) {
  WithOneError(state, [](CGGDictionaryI& dictionary, const String& query, const auto& strategy) {
    CHndl<CGGMatchResultI> matches;
    uint32_t count = 0, length = 0;
    if (!dictionary.Match(query.data(), static_cast<uint32_t>(query.size()), nullptr, false,
                          strategy, false, &matches)) {
      return count;
    }
    matches->Reset();
    for (CHndl<CGGSearchResultI> ids; matches->Next(&length, &ids);) count += CountIds(*ids);
    return count;
  });
}
BENCHMARK(MatchWithOneError)->Iterations(15)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
