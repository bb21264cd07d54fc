#include "index/structures/dictionary/gg_s_dictionary.h"

#include <bit>
#include <utility>

#include "index/structures/dictionary/gg_tree_writer.h"

namespace {

// In bytes, beside the tree.
constexpr uint64_t kManagedMemory = 199840;
constexpr uint64_t kUnmanagedMemory = 233120;
constexpr uint64_t kMappedMemory = 399520;

template <class Tree>
CHndl<CGGDictionaryI> OpenDictionary(const CHndl<IStreamAdapter>& stream, uint32_t field,
                                     std::u16string_view option, uint64_t memory) {
  return MakeEngineObject<CGGSDictionary<Tree>>(MakeEngineObject<Tree>(stream), field, option,
                                                memory);
}

}  // namespace

// ---- Opening -----------------------------------------------------------------------------------

CHndl<CGGDictionaryI> OpenManagedTreeDictionary(const CHndl<IStreamAdapter>& stream, uint32_t field,
                                                std::u16string_view option) {
  return OpenDictionary<CGGTree>(stream, field, option, kManagedMemory);
}

CHndl<CGGDictionaryI> OpenUnmanagedTreeDictionary(const CHndl<IStreamAdapter>& stream,
                                                  uint32_t field, std::u16string_view option) {
  return OpenDictionary<CGGTree_>(stream, field, option, kUnmanagedMemory);
}

CHndl<CGGDictionaryI> OpenUncompressedTreeDictionary(const CHndl<IStreamAdapter>& stream,
                                                     uint32_t field, std::u16string_view option) {
  if (!stream || !stream->IsMapped()) throw CNotSupportedException();
  return OpenDictionary<CGGTree>(stream, field, option, kMappedMemory);
}

CHndl<CGGTree> BuildMemoryTree(std::span<const String> words) {
  std::vector<uint32_t> array{0};
  GGTreeWriter writer([&](uint32_t value) { array.push_back(value); });
  for (const String& word : words) writer.Add(word);
  array[0] = writer.Finish();
  return MakeEngineObject<CGGTree>(std::move(array));
}

bool BuildMemoryTreeDictionary(std::span<const String> words, CHndl<CGGDictionaryI>* out) {
  return Guarded([&] {
    *out =
        MakeEngineObject<CGGSDictionary<CGGTree>>(BuildMemoryTree(words), 0, u"", kManagedMemory);
  });
}

// ---- The object --------------------------------------------------------------------------------

template <class Tree>
CGGSDictionary<Tree>::CGGSDictionary(CHndl<Tree> tree, uint32_t field, std::u16string_view option,
                                     uint64_t memory, CHndl<CGGSDictionary> source)
    : tree_(std::move(tree)),
      field_(field),
      option_(option),
      memory_(memory),
      source_(std::move(source)) {}

template <class Tree>
CGGSDictionary<Tree>::~CGGSDictionary() {
  if (source_) source_->word_memory_ -= word_memory_;
}

template <class Tree>
void CGGSDictionary<Tree>::AddWordMemory(uint64_t bytes) {
  word_memory_ += bytes;
  if (source_) source_->word_memory_ += bytes;
}

template <class Tree>
bool CGGSDictionary<Tree>::IsLoaded() {
  return Guarded([&] { tree_->GetRoot(); });
}

template <class Tree>
bool CGGSDictionary<Tree>::Clone(CHndl<CGGDictionaryI>* out) {
  return Guarded(lock_, [&] {
    auto copy = MakeEngineObject<CGGSDictionary>(tree_, field_, option_, memory_,
                                                 source_ ? source_ : CHndl<CGGSDictionary>(this));
    const auto clone = [](const Linked& linked, Linked& to) {
      to.links = linked.links;
      return !linked.words || linked.words->Clone(&to.words);
    };
    if (!clone(words_, copy->words_) || !clone(forms_, copy->forms_)) return false;
    copy->separators_ = separators_;
    copy->word_frequencies_ = word_frequencies_;
    copy->char_frequencies_ = char_frequencies_;
    copy->empty_word_matches_all_ = empty_word_matches_all_;
    *out = std::move(copy);
    return true;
  });
}

// ---- Links and tables --------------------------------------------------------------------------

template <class Tree>
bool CGGSDictionary<Tree>::GetWordsDictionary(CHndl<CGGDictionaryI>* words,
                                              CHndl<CGGRelationshipI>* links) {
  return words_.Get(words, links);
}

template <class Tree>
bool CGGSDictionary<Tree>::SetWordsDictionary(const CHndl<CGGDictionaryI>& words,
                                              const char16_t* separators,
                                              const CHndl<CGGRelationshipI>& links) {
  return Guarded(lock_, [&] {
    words_ = {words, links};
    separators_ = ViewOf(separators);
    return !separators_.empty();
  });
}

template <class Tree>
bool CGGSDictionary<Tree>::GetStdDictionary(CHndl<CGGDictionaryI>* forms,
                                            CHndl<CGGRelationshipI>* links) {
  return forms_.Get(forms, links);
}

template <class Tree>
bool CGGSDictionary<Tree>::SetStdDictionary(const CHndl<CGGDictionaryI>& forms,
                                            const CHndl<CGGRelationshipI>& links) {
  return Guarded(lock_, [&] { forms_ = {forms, links}; });
}

template <class Tree>
uint32_t CGGSDictionary<Tree>::GetFrequency(const Frequencies& table, uint32_t index) {
  return CatchEngine(0u,
                     [&] { return table && index < table->GetCount() ? table->GetAt(index) : 0; });
}

// ---- Searching ---------------------------------------------------------------------------------

template <class Tree>
bool CGGSDictionary<Tree>::Search(const char16_t* text, uint32_t length,
                                  const CHndl<CGGSearchStrategyI>& strategy,
                                  CHndl<CGGSearchResultI>* out) {
  return Guarded(lock_, [&] {
    if (!strategy && !find_embedded_) throw CNotSupportedException();
    std::vector<CGGSDSearchResult::Range> found;
    CGGSearchStrategyI& chosen = find_embedded_ ? *alias_strategy_ : *strategy;
    const Node root = tree_->GetRoot();
    frontier_.Start(root);
    for (uint32_t i = 0; i < length; ++i) {
      frontier_.Advance(text, length, i, chosen, chosen);
      if (!find_embedded_) continue;
      CollectWords(0, &found);
      frontier_.Add({root});  // the next word may begin here
    }
    if (!find_embedded_) CollectWords(chosen.GetAllowedErrors(length), &found);
    *out = MakeEngineObject<CGGSDSearchResult>(std::move(found));
  });
}

template <class Tree>
void CGGSDictionary<Tree>::CollectWords(uint32_t most_errors,
                                        std::vector<CGGSDSearchResult::Range>* found) const {
  for (const CGGSDPath<Node>& path : frontier_.GetPaths()) {
    if (path.errors > most_errors || !path.node.EndsWord()) continue;
    const uint32_t id = path.node.GetFirstId();
    found->push_back({id, id});
  }
}

// ---- From ids to words -------------------------------------------------------------------------

template <class Tree>
bool CGGSDictionary<Tree>::GetWord(uint32_t id, const char16_t** out) {
  if (id >= GetWordCount()) return false;
  return Guarded(lock_, [&] {
    if (known_word_places_.empty()) {
      known_word_places_.resize(std::bit_ceil(std::min(GetWordCount(), kMostKnownWords)));
      AddWordMemory(known_word_places_.size() * sizeof(known_word_places_[0]));
    }
    uint16_t& place = known_word_places_[id & (known_word_places_.size() - 1)];
    if (place == 0 || known_words_[place - 1].id != id) {
      const uint16_t next = NextKnownWord();
      KnownWord& word = known_words_[next];
      word.id = kNoId;  // until it is read
      ReadWord(id, &word.text);
      word.id = id;
      place = next + 1;
    }
    *out = known_words_[place - 1].text.c_str();
  });
}

template <class Tree>
uint16_t CGGSDictionary<Tree>::NextKnownWord() {
  if (known_words_.size() < kMostKnownWords) {
    known_words_.emplace_back();
    AddWordMemory(sizeof(KnownWord));
    return static_cast<uint16_t>(known_words_.size() - 1);
  }
  const uint16_t next = oldest_known_word_;
  oldest_known_word_ = (next + 1) % kMostKnownWords;
  return next;
}

// Neighbouring ids have most of their way in common.
template <class Tree>
void CGGSDictionary<Tree>::ReadWord(uint32_t id, String* out) {
  const auto holds = [&](const Node& node) {
    return node.GetFirstId() <= id && id <= node.GetLastId();
  };
  if (way_.empty()) way_.push_back(tree_->GetRoot());
  while (way_.size() > 1 && !holds(way_.back())) way_.pop_back();
  way_text_.resize(way_.size() - 1);
  while (!way_.back().HasOneWord() && !(way_.back().EndsWord() && id == way_.back().GetFirstId())) {
    children_.Load(way_.back());
    const uint32_t i = children_.FindId(id);
    if (i == children_.GetCount()) throw CArchiveException();
    const Node child = children_.GetChild(i);
    if (!holds(child)) throw CArchiveException();
    way_text_.push_back(children_.GetUnit(i));
    way_.push_back(child);
  }
  *out = way_text_;
  if (way_.back().HasOneWord()) way_.back().AppendRest(out);
}

// ---- Not built yet: they find nothing ----------------------------------------------------------

template <class Tree>
void CGGSDictionary<Tree>::ClearMatchCache() {}

template <class Tree>
bool CGGSDictionary<Tree>::Match(const char16_t*, uint32_t, const uint8_t*, bool,
                                 const CHndl<CGGSearchStrategyI>&, bool, CHndl<CGGMatchResultI>*) {
  return false;
}

template <class Tree>
bool CGGSDictionary<Tree>::SearchNear(const char16_t*, bool, const CHndl<CGGSearchStrategyI>&,
                                      ProximityFilter*, RecordIdFilter*, StreamArray<uint32_t>*,
                                      StreamCellArray*, const std::set<uint16_t>*, uint32_t,
                                      std::vector<CGGSDHit>*) {
  return false;
}

template <class Tree>
bool CGGSDictionary<Tree>::SearchIds(const char16_t*, bool, const CHndl<CGGSearchStrategyI>&,
                                     StreamArray<uint32_t>*, bool, ProximityFilter*,
                                     RecordIdFilter*, StreamCellArray*, const std::set<uint16_t>*,
                                     uint32_t, std::vector<CGGSDHit>*) {
  return false;
}

template <class Tree>
bool CGGSDictionary<Tree>::SearchIdsDefault(const char16_t*, bool, const CHndl<CGGSearchStrategyI>&,
                                            uint32_t, std::vector<CGGSDHit>*) {
  return false;
}

template class CGGSDictionary<CGGTree>;
template class CGGSDictionary<CGGTree_>;
