// Dictionaries, and what they find.

#include "index/access/adapter.h"
#include "index/access/adapters.h"
#include "index/access/gg_search_strategy_wrp.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "interfaces/index/search/find_result.h"
#include "interfaces/index/search/index_relationship.h"

namespace Vrel {

namespace {

HRESULT GetWord(CGGDictionaryI& dictionary, uint32_t key, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  String word;
  const HRESULT hr = ReadIndex([&] { return Answer(dictionary.CopyWord(key, &word)); });
  return Failed(hr) ? hr : HandOut(word, out);
}

// ---- Results -----------------------------------------------------------------------------------

class FindResultWrp final : public Adapter<CGGSearchResultI, IFindResult> {
 public:
  using Adapter::Adapter;
  HRESULT Reset() override {
    return ReadIndex([&] { object_->Reset(nullptr); });
  }
  HRESULT Next(uint32_t* id) override {
    if (!id) return E_POINTER;
    return ReadIndex([&] { return AnswerNext(object_->Next(id)); });
  }
};

// ---- Dictionaries of words ---------------------------------------------------------------------

class DictionaryWrp final : public Adapter<CGGDictionaryI, IDictionary, IDictionaryEx> {
 public:
  using Adapter::Adapter;

  HRESULT Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
                bool own_words_only, ISearchStrategy* strategy, bool prefix_mode,
                std::vector<DictionaryMatch>* out) override {
    if (!text || !strategy || !out) return E_INVALIDARG;
    out->clear();
    return ReadIndex([&] {
      CHndl<CGGMatchResultI> matches;
      if (!object_->Match(text, length, exact_positions, own_words_only, ForEngine(strategy),
                          prefix_mode, &matches)) {
        return;
      }
      matches->Reset();
      CHndl<CGGSearchResultI> keys;
      for (uint32_t matched; matches->Next(&matched, &keys);) {
        DictionaryMatch& match = out->emplace_back(matched);
        keys->Reset(nullptr);
        for (CGGSDHit hit; keys->NextItem(&hit);) match.keys.push_back(hit);
      }
    });
  }
  HRESULT Find(const char16_t* text, uint32_t length, ISearchStrategy* strategy,
               IFindResult** out) override {
    return ReadIndex(out, [&] {
      if (!text || !strategy) return E_INVALIDARG;
      return HandOutNew<FindResultWrp>(out, object_->Search(text, length, ForEngine(strategy)));
    });
  }

  HRESULT GetField(uint32_t* out) override { return HandOut(object_->GetFieldIndex(), out); }
  HRESULT ClearCache() override {
    object_->ClearMatchCache();
    return S_OK;
  }
  HRESULT SetOption(bool empty_text_matches_all) override {
    object_->SetEmptyWordMatchesAll(empty_text_matches_all);
    return S_OK;
  }
  HRESULT GetKeyCount(uint32_t* out) override { return HandOut(object_->GetWordCount(), out); }
  HRESULT GetKeyText(uint32_t key, BSTR* out) override { return GetWord(*object_, key, out); }
  HRESULT GetKeyFrequency(uint32_t key, uint32_t* out) override {
    return ReadIndex([&] { return HandOut(object_->GetWordFrequency(key), out); });
  }
  HRESULT GetCharFrequency(char16_t unit, uint32_t* out) override {
    return ReadIndex([&] { return HandOut(object_->GetCharFrequency(unit), out); });
  }

 private:
  CHndl<CGGSearchStrategyI> ForEngine(ISearchStrategy* strategy) const {
    if (QueryFor<ISameLettersStrategy>(strategy)) return same_letters_;
    return MakeEngineObject<CGGSearchStrategyWrp>(strategy);
  }

  const CHndl<CGGSearchStrategyI> same_letters_ = MakeEngineObject<CAliasStrategy>();
};

// ---- Dictionaries of hashed texts --------------------------------------------------------------

class HashDictionaryWrp final : public Adapter<CGGHashedDictionary, IHashDictionary> {
 public:
  using Adapter::Adapter;
  HRESULT Contains(const char16_t* text, uint32_t length, bool* out) override {
    if (!text) return E_INVALIDARG;
    uint32_t position;
    return HandOut(object_->Find({text, length}, &position), out);
  }
  HRESULT Find(const char16_t* text, uint32_t length, uint32_t* position) override {
    if (!text) return E_INVALIDARG;
    return position ? Answer(object_->Find({text, length}, position)) : E_POINTER;
  }
};

// ---- Relationships -----------------------------------------------------------------------------

class RelationWrp final : public Adapter<CGGRelationshipI, IIndexRelationship> {
 public:
  using Adapter::Adapter;
  HRESULT Lookup(uint32_t key, IFindResult** out) override {
    return ReadIndex(out, [&] {
      if (key >= object_->GetKeyCount()) return S_FALSE;
      const CHndl<CGGSearchResultI> ids = object_->GetIds(key);
      if (ids->GetCount() == 0) return S_FALSE;
      return HandOutNew<FindResultWrp>(out, ids);
    });
  }
};

}  // namespace

HRESULT Wrap(const CHndl<CGGDictionaryI>& dictionary, IDictionary** out) {
  return HandOutNew<DictionaryWrp>(out, dictionary);
}
HRESULT Wrap(const CHndl<CGGHashedDictionary>& dictionary, IHashDictionary** out) {
  return ReadIndex(out, [&] {
    uint32_t position;  // decodes all hashes: a damaged one must not seem to lack texts
    dictionary->Find(uint64_t{0}, &position);
    return HandOutNew<HashDictionaryWrp>(out, dictionary);
  });
}
HRESULT Wrap(const CHndl<CGGRelationshipI>& relationship, IIndexRelationship** out) {
  return HandOutNew<RelationWrp>(out, relationship);
}

}  // namespace Vrel
