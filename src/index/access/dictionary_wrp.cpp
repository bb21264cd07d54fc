// Dictionaries, and what they find.

#include "index/access/adapter.h"
#include "index/access/adapters.h"
#include "index/access/gg_search_strategy_wrp.h"
#include "index/structures/dictionary/alias_strategy.h"
#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/index/search/find_result.h"
#include "interfaces/index/search/index_relationship.h"
#include "interfaces/index/search/match_result.h"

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

class MatchResultItem final : public Adapter<CGGSearchResultI, IMatch, IMatchResultItemImpl> {
 public:
  MatchResultItem(uint32_t length, CHndl<CGGSearchResultI> keys, CHndl<CGGDictionaryI> dictionary)
      : Adapter(std::move(keys)), length_(length), dictionary_(std::move(dictionary)) {}

  HRESULT GetValue(uint32_t* length) override { return HandOut(length_, length); }
  HRESULT Reset() override {
    return ReadIndex([&] { object_->Reset(nullptr); });
  }
  HRESULT NextRecord(CGGSDHit* out) override {
    if (!out) return E_POINTER;
    return ReadIndex([&] { return AnswerNext(object_->NextItem(out)); });
  }
  HRESULT Next(uint32_t* key) override {
    if (!key) return E_POINTER;
    return ReadIndex([&] { return AnswerNext(object_->Next(key)); });
  }
  HRESULT GetKeyText(uint32_t key, BSTR* out) override { return GetWord(*dictionary_, key, out); }
  void GetKeys(CHndl<CGGSearchResultI>* out) override { *out = object_; }

 private:
  const uint32_t length_;
  const CHndl<CGGDictionaryI> dictionary_;
};

class MatchResultWrp final : public Adapter<CGGMatchResultI, IMatchResult> {
 public:
  MatchResultWrp(CHndl<CGGMatchResultI> matches, CHndl<CGGDictionaryI> dictionary)
      : Adapter(std::move(matches)), dictionary_(std::move(dictionary)) {
    object_->Reset();
  }
  HRESULT Reset() override {
    object_->Reset();
    return S_OK;
  }
  HRESULT Next(IMatch** out) override {
    return ReadIndex(out, [&] {
      uint32_t length = 0;
      CHndl<CGGSearchResultI> keys;
      if (!object_->Next(&length, &keys)) return S_FALSE;
      return HandOutNew<MatchResultItem>(out, length, keys, dictionary_);
    });
  }

 private:
  const CHndl<CGGDictionaryI> dictionary_;
};

// ---- Dictionaries of words ---------------------------------------------------------------------

class DictionaryWrp final : public Adapter<CGGDictionaryI, IDictionary, IDictionaryEx> {
 public:
  using Adapter::Adapter;

  HRESULT Match(const char16_t* text, uint32_t length, const uint8_t* exact_positions,
                bool own_words_only, ISearchStrategy* strategy, bool prefix_mode,
                IMatchResult** out) override {
    return ReadIndex(out, [&] {
      if (!text || !strategy) return E_INVALIDARG;
      CHndl<CGGMatchResultI> matches;
      if (!object_->Match(text, length, exact_positions, own_words_only, ForEngine(strategy),
                          prefix_mode, &matches)) {
        return E_FAIL;
      }
      return HandOutNew<MatchResultWrp>(out, matches, object_);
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
  HRESULT CheckEntries(IUnknownEnum* entries) override {
    if (!entries) return E_INVALIDARG;
    if (const HRESULT hr = entries->Reset(); Failed(hr)) return hr;
    ComPtr<IUnknown> entry;
    const HRESULT hr = entries->Next(entry.Out());
    return hr == S_FALSE ? S_OK : Failed(hr) ? hr : E_NOINTERFACE;
  }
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

class HashCalculatorWrp final : public Adapter<CGGHashCalculatorI, IHashCalculator> {
 public:
  using Adapter::Adapter;
  HRESULT Hash(const char16_t* text, uint32_t length, uint64_t* out) override {
    if (!text) return E_INVALIDARG;
    return HandOut(object_->HashWide(text, length), out);
  }
};

class HashDictionaryWrp final : public Adapter<CGGHashedDictionaryI, IHashDictionary> {
 public:
  using Adapter::Adapter;
  HRESULT Contains(const char16_t* text, uint32_t length, bool* out) override {
    if (!text) return E_INVALIDARG;
    return HandOut(object_->Contains(text, length), out);
  }
  HRESULT ContainsHash(uint64_t hash, bool* out) override {
    return HandOut(object_->ContainsHash(hash), out);
  }
  HRESULT Find(const char16_t* text, uint32_t length, uint32_t* position) override {
    if (!text) return E_INVALIDARG;
    return position ? Answer(object_->FindIndex(text, length, position)) : E_POINTER;
  }
  HRESULT FindHash(uint64_t hash, uint32_t* position) override {
    return position ? Answer(object_->FindIndexOfHash(hash, position)) : E_POINTER;
  }
  HRESULT GetHashCalculator(IHashCalculator** out) override {
    return GuardOut(
        out, [&] { return HandOutNew<HashCalculatorWrp>(out, object_->GetHashCalculator()); });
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
HRESULT Wrap(const CHndl<CGGHashedDictionaryI>& dictionary, IHashDictionary** out) {
  return ReadIndex(out, [&] {
    dictionary->ContainsHash(0);  // decodes all hashes: a damaged one must not seem to lack texts
    return HandOutNew<HashDictionaryWrp>(out, dictionary);
  });
}
HRESULT Wrap(const CHndl<CGGRelationshipI>& relationship, IIndexRelationship** out) {
  return HandOutNew<RelationWrp>(out, relationship);
}

}  // namespace Vrel
