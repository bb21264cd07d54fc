#include "index/access/data_manager.h"

#include <algorithm>
#include <map>
#include <memory>

#include "index/access/adapter.h"
#include "index/access/adapters.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/gg_s_dictionary.h"
#include "index/writers/extract/index_extraction.h"
#include "index/writers/gg_idx_builder.h"
#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/index/search/database_record.h"
#include "interfaces/index/search/index_relationship.h"
#include "interfaces/index/search/orimund_search.h"
#include "interfaces/locators/completer.h"
#include "module/com/module.h"
#include "module/core/basic_enumerator.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/index-files/whole_db_records.h"

namespace Vrel {

namespace {

// ---- Opening -----------------------------------------------------------------------------------

CHndl<CSimpleFileFactoryI> OpenFiles(LE::IFileStorageOpener* storage) {
  const char16_t* path = nullptr;
  Check(storage->GetStoragePath(&path));
  auto container = MakeEngineObject<CUncompressedFileFactory>();
  if (container->Init(String(ViewOf(path)))) return container;
  auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(storage);
  return files;
}

IndexOptions ReadOptions(const IndexSource& source) {
  IndexOptions options;
  options.separators = ItemsOf(source.definition, &IConfiguration::GetFieldSeparatorLists);
  options.search_modes = ItemsOf(source.definition, &IConfiguration::GetFieldSearchModes);
  return options;
}

// ---- An opened index ---------------------------------------------------------------------------

class DataManager : public ComObject<IDataManager, IDataManagerImpl, IAreaSearches> {
 public:
  explicit DataManager(const IndexSource& source) : files_(OpenFiles(source.storage)) {
    index_->LoadIndexDirectory(files_, ReadOptions(source));
    CheckFields(*source.definition);
  }

  // An index knows its fields by their numbers: under another definition it would answer with the
  // values of others, or find nothing. Definitions may have further fields, which are computed.
  void CheckFields(IConfiguration& definition) {
    CHndl<CDataFieldsInfo> stored;
    if (!index_->GetDataFieldsInfo(&stored)) return;
    const StringArray names = ItemsOf(&definition, &IConfiguration::GetFieldNames);
    for (uint32_t i = 0; i < std::min<size_t>(names.size(), stored->GetFieldCount()); ++i) {
      const char16_t* name = nullptr;
      CheckDone(stored->GetFieldName(i, &name));
      if (CompareNoCase(name, names[i]) == 0) continue;
      throw StatusError{FailWith(
          E_FAIL,
          Sentence(
              u"The index was made with another definition: it has the field %s in place of %s.",
              name, names[i]))};
    }
  }

  // ---- Searches and records ----

  HRESULT CreateSearch(SearchClock* clock, IOrimundSearch** out) override {
    return ReadIndex(out, [&] { return Wrap(index_->CreateSearch(clock), out); });
  }
  HRESULT GetRecords(const uint32_t* ids, uint32_t count, ISearchResult** out) override {
    return ReadIndex(out, [&] {
      if (!ids) return E_INVALIDARG;
      const uint32_t record_count = index_->GetRecordCount();
      auto records = MakeEngineObject<CGGSearchResult>();
      for (uint32_t i = 0; i < count; ++i) {
        if (ids[i] >= record_count) return E_INVALIDARG;
        records->Add(ids[i]);
      }
      return HandOutRows(records, out);
    });
  }
  HRESULT GetAllRecords(ISearchResult** out) override {
    return ReadIndex(out, [&] {
      return HandOutRows(MakeEngineObject<CWholeDBRecords>(index_->GetRecordCount()), out);
    });
  }
  HRESULT PrepareAreaSearches() override {
    return ReadIndex([&] { index_->PrepareProximitySearches(); });
  }
  HRESULT GetStoredRecordCount(uint64_t* out) override {
    if (!out) return E_POINTER;
    if (index_->GetReverseRelationshipCount() == 0) return E_FAIL;
    return HandOut<uint64_t>(index_->GetRecordCount(), out);
  }

  // ---- Components ----

  HRESULT CheckDictionaries() override {
    return ReadIndex([&] { index_->CheckDictionaries(); });
  }
  HRESULT GetDictionaryCount(uint32_t* out) override {
    return HandOut(index_->GetDictionaryCount(), out);
  }
  HRESULT GetDictionary(uint32_t index, IDictionary** out) override {
    return HandOutPart(&CGGDataManager::GetDictionary, index, out);
  }
  HRESULT GetDataFieldsInfo(IDataFieldsInfo** out) override {
    return ReadIndex(out, [&] {
      CHndl<CDataFieldsInfo> fields;
      return index_->GetDataFieldsInfo(&fields) ? Wrap(fields, out) : E_FAIL;
    });
  }
  HRESULT GetExtent(ShapeExtent* out) override {
    return out ? ReadIndex([&] { return Answer(index_->GetExtent(out)); }) : E_POINTER;
  }
  HRESULT TestGeometryCoverage(IGeometry* geometry, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    if (!geometry) return E_INVALIDARG;
    return ReadIndex([&] { return HandOut(index_->TestGeometryCoverage(geometry), out); });
  }

  HRESULT GetRelationshipCount(uint32_t* out) override {
    return HandOut(index_->GetRelationshipCount(), out);
  }
  HRESULT GetRelationship(uint32_t index, IIndexRelationship** out) override {
    return HandOutPart(&CGGDataManager::GetRelationship, index, out);
  }
  HRESULT GetHashedDictionaryCount(uint32_t* out) override {
    return HandOut(index_->GetHashedDictionaryCount(), out);
  }
  HRESULT GetHashedDictionary(uint32_t index, IHashDictionary** out) override {
    return HandOutPart(&CGGDataManager::GetHashedDictionary, index, out);
  }
  HRESULT GetShapeStorage(uint32_t, IShapeStorage** out) override {
    return HandOutPart(&CGGDataManager::GetShapeStorage, 0, out);
  }

  // ---- Memory ----

  HRESULT GetMemoryUsage(uint32_t* limit, uint32_t* used, uint32_t* wanted) override {
    if (!limit || !used || !wanted) return E_POINTER;
    uint64_t bytes[3] = {};
    index_->GetMemoryUsage(&bytes[0], &bytes[1], &bytes[2]);
    const auto kilobytes = [](uint64_t size) {
      return static_cast<uint32_t>(std::min<uint64_t>(size / 1024, UINT32_MAX));
    };
    *limit = kilobytes(bytes[0]);
    *used = kilobytes(bytes[1]);
    *wanted = kilobytes(bytes[2]);
    return S_OK;
  }
  HRESULT SetMemoryBudget(int32_t kilobytes) override {
    if (kilobytes < 0) return E_FAIL;
    index_->SetMemoryBudget(uint64_t{1024} * static_cast<uint32_t>(kilobytes));
    return S_OK;
  }

  // ---- Other objects over the index ----

  HRESULT ExtractIndex(IGeometry* selection, LE::IFileStorageOpener* target,
                       const char16_t* scratch_folder) override {
    if (!selection || !target || ViewOf(scratch_folder).empty()) return E_INVALIDARG;
    return ReadIndex([&] {
      HmAutoLock guard(extraction_lock_);
      const auto files = MakeEngineObject<CCompoundFileFactory>();
      auto build = MakeEngineObject<CGGIdxBuilder>();
      files->Init(target);
      build->InitForDataManager(files, scratch_folder);
      if (!Vrel::ExtractIndex(*build, *index_, selection)) return S_FALSE;
      build.Reset();  // closes its files
      files->Commit();
      return S_OK;
    });
  }
  HRESULT CreateCompleter(IConfiguration* definition, ISpatialReference* reference,
                          ICompleter** out) override {
    return GuardOut(out, [&] {
      if (!definition) return E_NOINTERFACE;
      ComPtr<ICompleterInit> completer;
      Check(CreateInstance(kCompleterClass, completer.Out()));
      Check(completer->Init(index_, files_, definition, reference));
      return completer->QueryInterface(ICompleter::kIid, reinterpret_cast<void**>(out));
    });
  }

 private:
  // Hands out the component that a getter of the index gives.
  template <class T, class Interface>
  HRESULT HandOutPart(bool (CGGDataManager::*get)(uint32_t, CHndl<T>*), uint32_t index,
                      Interface** out) {
    return ReadIndex(out, [&] {
      CHndl<T> part;
      return ((*index_).*get)(index, &part) ? Wrap(part, out) : E_FAIL;
    });
  }
  // Only a search makes rows, so one is taken from the index.
  HRESULT HandOutRows(const CHndl<CGGSearchResultI>& records, ISearchResult** out) {
    return WrapRecords(index_->CreateSearch(nullptr), records, nullptr, out);
  }

  const CHndl<CSimpleFileFactoryI> files_;
  const CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
  HmCriticalSection extraction_lock_;  // an index has one memory budget, and one enumeration
};

// ---- Shared ones -------------------------------------------------------------------------------

class CachedDataManager;

// The index that is open under one key. Opening it and looking it up take the lock, so that callers
// wait only for others that want the same index.
struct SharedIndex {
  HmCriticalSection lock;
  CachedDataManager* open = nullptr;  // holds no reference: it may be in its destructor
};

class CachedDataManager final : public DataManager {
 public:
  CachedDataManager(const IndexSource& source, std::shared_ptr<SharedIndex> shared)
      : DataManager(source), shared_(std::move(shared)) {
    CountToZero();
    shared_->open = this;
  }
  ~CachedDataManager() override {
    HmAutoLock guard(shared_->lock);
    if (shared_->open == this) shared_->open = nullptr;
  }

 private:
  const std::shared_ptr<SharedIndex> shared_;
};

class SharedIndexes {
 public:
  std::shared_ptr<SharedIndex> Get(const String& key) {
    HmAutoLock guard(lock_);
    ReleaseUnused();
    std::shared_ptr<SharedIndex>& index = indexes_[key];
    if (!index) index = std::make_shared<SharedIndex>();
    return index;
  }

  // Removes the entries that nobody uses.
  void ReleaseUnused() {
    HmAutoLock guard(lock_);
    std::erase_if(indexes_, [](const auto& item) { return item.second.use_count() == 1; });
  }

 private:
  HmCriticalSection lock_;
  std::map<String, std::shared_ptr<SharedIndex>> indexes_;
};
Lasting<SharedIndexes> shared_indexes;
const UnusedObjects unused_indexes([] { shared_indexes->ReleaseUnused(); });

}  // namespace

HRESULT CreateDataManager(const IndexSource& source, IDataManager** out) {
  if (!source.definition || !source.storage) return E_INVALIDARG;
  return HandOutNew<DataManager>(out, source);
}

HRESULT GetSharedDataManager(const IndexSource& source, const char16_t* key, IDataManager** out) {
  return GuardOut(out, [&] {
    if (!source.definition || !source.storage || !key) return E_INVALIDARG;
    const std::shared_ptr<SharedIndex> shared = shared_indexes->Get(key);
    ComPtr<IDataManager> index;  // released without the lock, which its end takes
    HmAutoLock guard(shared->lock);
    if (shared->open && shared->open->AddRefIfAlive()) {
      *index.Out() = shared->open;
      shared->open->CheckFields(*source.definition);
    } else {
      Check(HandOutNew<CachedDataManager>(index.Out(), source, shared));
    }
    return index.CopyTo(out);
  });
}

// ---- Words in memory ---------------------------------------------------------------------------

HRESULT CreateMemoryDictionary(const char16_t* const* words, uint32_t count, uint32_t* positions,
                               IDictionary** out) {
  if (!positions || !out) return E_POINTER;
  *out = nullptr;
  if (!words) return E_INVALIDARG;
  std::fill_n(positions, count, kNoId);
  return Guard([&] {
    struct Word {
      String text;
      uint32_t position;
    };
    std::vector<Word> all;
    for (uint32_t i = 0; i < count; ++i) all.push_back({String(ViewOf(words[i])), i});
    const auto compare = [](const Word& a, const Word& b) { return CompareNoCase(a.text, b.text); };
    std::ranges::stable_sort(all, [&](const Word& a, const Word& b) { return compare(a, b) < 0; });
    const auto same = [&](const Word& a, const Word& b) { return compare(a, b) == 0; };
    all.erase(std::unique(all.begin(), all.end(), same), all.end());
    std::ranges::sort(all, {}, &Word::text);

    StringArray keys;
    for (Word& word : all) {
      positions[keys.size()] = word.position;
      keys.push_back(std::move(word.text));
    }
    return Wrap(BuildMemoryTreeDictionary(keys), out);
  });
}

}  // namespace Vrel
