/*
 * Writes files that belong to suggestions: dictionaries of keys, a packed list of hashes, and two
 * forms of the relation from keys to ids. The functions do not depend on each other's results.
 * Both relationship writers go through their pairs with ForEachKey, so these have to be sorted by
 * key, with keys that run from 0 without a gap.
 */
#include "index/writers/suggestion_files.h"

#include "index/writers/dictionary_file.h"
#include "index/writers/folder_component.h"
#include "index/writers/relationship_file.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

// ---- Dictionaries ------------------------------------------------------------------------------

void StoreFieldDictionary(CFileStringStorage& keys, const String& name, const String& folder) {
  constexpr uint32_t kNoField = 255;
  StoreDictionary(folder, name + kDictionaryExt, kNoField, keys);
}

// Puts the keys into a scratch file first, because the other overload reads them from there.
void StoreFieldDictionary(const StringArray& keys, const String& name, const String& folder) {
  CFileStringStorage texts;
  texts.Create(JoinPath(folder, name + u".uktmp"));
  for (const String& key : keys) texts.Append(key);
  StoreFieldDictionary(texts, name, folder);
}

void StoreSearchKeys(CTmpFileArray<uint64_t>& hashes, const String& folder) {
  constexpr uint32_t kValuesPerBlock = 8192;
  const auto stream = CreateFolderComponent(folder, SuggestionFiles::kSearchKeys, {0});
  QBIndex::CCompStorageWriter<uint64_t> values(*stream, kValuesPerBlock);
  // The count goes in as the first value, ahead of the hashes: three hashes make four values.
  values.Add(hashes.GetCount());
  for (uint64_t i = 0; i < hashes.GetCount(); ++i) values.Add(hashes.At(i));
  values.Finish();
  stream->Close();
}

// ---- Relationships -----------------------------------------------------------------------------

namespace {

// Calls use(begin, end) with the places of each key's pairs. Throws when a key is missing.
template <class Use>
void ForEachKey(CTmpFileArray<UIntPair>& pairs, Use&& use) {
  // Keys 0, 0, 1 give the calls (0, 2) and (2, 3). Keys 0, 2 throw at the second pair, and so do
  // keys out of order. Without pairs there is no call.
  uint32_t key = 0;
  for (uint64_t begin = 0, end; begin < pairs.GetCount(); begin = end, ++key) {
    if (pairs.At(begin).first != key) throw CNotSupportedException();
    for (end = begin + 1; end < pairs.GetCount() && pairs.At(end).first == key;) ++end;
    use(begin, end);
  }
}

}  // namespace

void BuildKeyToAddresses(CTmpFileArray<UIntPair>& pairs, const String& folder) {
  constexpr uint32_t kNoField = 255, kValuesPerBlock = 4096;
  IdLists ids(JoinPath(folder, u"KeyToAddressesl1rel.la"));
  uint32_t key_count = 0;
  ForEachKey(pairs, [&](uint64_t begin, uint64_t end) {
    for (; begin < end; ++begin) ids.Add(key_count, pairs.At(begin).second);
    // Counts in step with ForEachKey, so during a call it equals the key, and at the end the
    // number of keys.
    ++key_count;
  });
  const auto stream =
      CreateFolderComponent(folder, SuggestionFiles::kKeyToAddresses, {1, kNoField});
  ids.Store(key_count, *stream, kValuesPerBlock, true);
  stream->Close();
}

// Once through the pairs for the table of keys, and once for the lists behind it.
void BuildFlatRelationship(CTmpFileArray<UIntPair>& pairs, const String& folder,
                           const String& name) {
  // The top bit marks an entry that is the single id itself and not the place of a list.
  constexpr uint32_t kOnlyId = 0x80000000;
  // The pairs must not be empty, and the last one has the largest key because they are sorted.
  const uint32_t last_key = pairs.At(pairs.GetCount() - 1).first;
  if (last_key >= kOnlyId - 1) throw CNotSupportedException();
  const uint32_t key_count = last_key + 1;
  const auto stream = CreateFolderComponent(folder, name + kFlatRelationshipExt, {key_count});
  // For the pairs {0, 5}, {1, 7}, {1, 9} the lists begin at 8 + 2 * 4 = 16. Key 0 gets the entry
  // 0x80000005, key 1 gets 16, and the next list would begin at 16 + 3 * 4 = 28.
  uint64_t list = 8 + uint64_t{key_count} * 4;  // where the next one begins, in bytes
  ForEachKey(pairs, [&](uint64_t begin, uint64_t end) {
    const bool is_only = end - begin == 1;
    const uint64_t entry = is_only ? pairs.At(begin).second : list;
    // Ids and places alike have to leave the top bit free, or they could not be told apart.
    if (entry >= kOnlyId) throw CNotSupportedException();
    stream->WriteUInt32(static_cast<uint32_t>(entry) | (is_only ? kOnlyId : 0));
    if (!is_only) list += (1 + end - begin) * 4;
  });
  // Has to skip the same keys and keep the same order as the first pass, which has already written
  // the places of these lists.
  ForEachKey(pairs, [&](uint64_t begin, uint64_t end) {
    if (end - begin == 1) return;
    stream->WriteUInt32(static_cast<uint32_t>(end - begin));
    for (; begin < end; ++begin) stream->WriteUInt32(pairs.At(begin).second);
  });
  stream->Close();
}

}  // namespace Vrel
