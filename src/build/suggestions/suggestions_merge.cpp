/*
 * Joins the intermediate files of one or more locators into the components of one suggestions
 * index. Files with sorted keys are walked side by side by MergeByKey, which brings equal keys of
 * different locators together. The two label steps come first, because they record how a locator's
 * own label numbers map to the merged ones; items, cells and search keys depend on these tables.
 * Scratch files in the target folder hold the larger lists between reading and storing, and what
 * fails is thrown.
 */
#include "build/suggestions/suggestions_merge.h"

#include <algorithm>

#include "build/suggestions/intermediate_files.h"
#include "index/search/component_files.h"
#include "index/writers/suggestion_files.h"
#include "module/diag/logger.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "storage/locator/locator_storage.h"
#include "storage/locator/storage_files.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogNormal;

namespace {

// These stand first in LocsInfo.dat and in the file of search items, ahead of the counts.
constexpr uint32_t kLocatorsVersion = 0x00010000, kItemsVersion = 0x00010002;

// Calls visit(tags) for each key, ascending, with the readers whose current item has it.
template <class Reader, class Visit>
void MergeByKey(std::vector<Reader>& readers, Visit&& visit) {
  // Keys must ascend within each reader, as the heap knows only the current item of each; a key
  // out of order would be visited apart from its equals. Readers with the keys a, c and b, c give
  // three visits: {0} for a, {1} for b and {0, 1} for c.
  std::vector<size_t> waiting, group;  // the first is a heap with the smallest key on top
  // The standard heap keeps its greatest element on top, so the comparison is turned round to
  // bring up the smallest key. Equal keys come out by ascending tag, which makes the first tag of
  // a group the lowest one.
  const auto comes_after = [&](size_t a, size_t b) {
    const auto &key_a = readers[a].GetKey(), &key_b = readers[b].GetKey();
    return key_a == key_b ? a > b : key_b < key_a;
  };
  const auto advance = [&](size_t tag) {
    // A reader at its end is not pushed again, so empty and finished files simply drop out.
    if (!readers[tag].Next()) return;
    waiting.push_back(tag);
    std::push_heap(waiting.begin(), waiting.end(), comes_after);
  };
  for (size_t tag = 0; tag < readers.size(); ++tag) advance(tag);
  while (!waiting.empty()) {
    group.clear();
    do {
      std::pop_heap(waiting.begin(), waiting.end(), comes_after);
      group.push_back(waiting.back());
      waiting.pop_back();
    } while (!waiting.empty() &&
             readers[waiting.front()].GetKey() == readers[group.front()].GetKey());
    visit(group);
    // Readers move on only after the visit, because the visitor still reads the key and values of
    // their current items.
    for (const size_t tag : group) advance(tag);
  }
}

// The shapes of a locator's index, which has one file of them.
void CopyShapes(const SLocatorInfo& locator, const String& folder) {
  ComPtr<LE::IFileStorage> storage;
  Check(OpenLocatorStorageFromName(locator.workspace.Get(), locator.name.c_str(), kReadStorage,
                                   locator.segment_size, storage.Out()));
  char name[260];
  int32_t kind = 0;
  uint64_t size = 0;
  HRESULT hr = storage->FindFirst(&kind, &size, name, sizeof(name));
  // The loop goes on only while S_OK comes back. Another success code ends the list quietly, while
  // a failure reaches the check below the loop and is thrown.
  for (; hr == S_OK; hr = storage->FindNext(&kind, &size, name, sizeof(name))) {
    if (!ToWide(name).ends_with(kShapesExt)) continue;
    ComPtr<LE::ISequentialFile> source;
    const auto target = MakeObject<LE::PlainFile>();
    Check(storage->OpenFile(name, "rb", source.Out()));
    Check(target->Open(JoinPath(folder, u"0.shs").c_str(), "wb"));
    Check(CopyStreamData(source.Get(), target.Get()));
    // Closing is checked as well, since a write error can show up as late as this.
    Check(target->Close());
    return;
  }
  Check(hr);
}

// The length goes before the text and counts UTF-16 units, so a character outside the basic plane
// counts as two.
void WriteCountedText(CIntermediateWriter& file, const String& text) {
  file.WriteUInt32(static_cast<uint32_t>(text.size()));
  file.WriteText(text);
}

}  // namespace

// The common structures stand outside the table because they take an argument. The callback runs
// after them and after each step of the table, eight times in a full run; it is called without a
// test, so it must hold a function. An exception from it ends the merge.
void SuggestionsMerge::Run(bool store_shapes, const std::function<void()>& between_steps) {
  const struct {
    const char16_t* text;
    void (SuggestionsMerge::*run)();
  } steps[] = {
      {u"Merging display labels and info...", &SuggestionsMerge::MergeDisplayLabels},
      {u"Merging search labels...", &SuggestionsMerge::MergeSearchLabels},
      {u"Merging search items...", &SuggestionsMerge::MergeSearchItems},
      {u"Storing records of labels...", &SuggestionsMerge::StoreRecordsOfLabels},
      {u"Merging geohashes...", &SuggestionsMerge::MergeGeohashes},
      {u"Merging words...", &SuggestionsMerge::MergeWords},
      {u"Merging searchkeys...", &SuggestionsMerge::MergeSearchKeys},
  };
  if (log_) log_->Log(u"Creating common structures...", kLogNormal);
  CreateCommonDataStructures(store_shapes);
  between_steps();
  for (const auto& step : steps) {
    if (log_) log_->Log(step.text, kLogNormal);
    (this->*step.run)();
    between_steps();
  }
}

// The work is over before this is entered, as its result is the second argument; the function only
// turns false into an exception that names the component.
void SuggestionsMerge::Write(std::u16string_view what, bool is_done) const {
  if (is_done) return;
  throw StatusError{
      ExplainFailure(E_FAIL, String(what) + u" of the suggestions cannot be written.")};
}

void SuggestionsMerge::LogStored(std::u16string_view what, uint64_t count) const {
  LogLine(log_, kLogNormal, u"Store %s with %u items", what, count);
}

// Several steps use the same extension, such as links or strings. Their scratch objects are locals
// of the step, so that two of them do not hold one path at the same time.
String SuggestionsMerge::ScratchPath(const char16_t* extension) const {
  return JoinPath(folder_, String(u"_merged.") + extension);
}

// Translates a label number of one locator into the merged number, and needs the tables of
// MergeSearchLabels. With 3 and 2 labels the bases are 0 and 3: label 1 of the second locator is
// at place 4, while label 2 would be at place 5, the end, and fails.
uint32_t SuggestionsMerge::MergedLabel(size_t tag, uint32_t label) const {
  const uint64_t end =
      tag + 1 < search_bases_.size() ? search_bases_[tag + 1] : merged_labels_.size();
  // The sum is made in 64 bits so that a huge number from a file cannot wrap round into the valid
  // range. Without the test against the end, a wrong number could land among the labels of the
  // next locator.
  const uint64_t place = uint64_t{search_bases_[tag]} + label;
  if (place >= end) {
    throw StatusError{FailWith(E_FAIL, u"The intermediate files of the locator " +
                                           locators_[tag].name + u" do not fit together.")};
  }
  return merged_labels_[place];
}

// ---- What stands in no record ------------------------------------------------------------------

void SuggestionsMerge::CreateCommonDataStructures(bool store_shapes) {
  const CallTrace trace("IndexBuilder::_CreateCommonDataStructures", log_);
  const std::pair<const char16_t*, TextSet> dictionaries[] = {
      {u"aliases", words_.GetStreetTypeWords()},
      {u"stAliases", words_.GetRegionNames()},
      {u"StreetSplitters", words_.GetStreetSplitters()}};
  for (const auto& [name, texts] : dictionaries) {
    if (texts.empty()) continue;
    Write(name, StoreFieldDictionary(StringArray(texts.begin(), texts.end()), name, folder_));
    if (log_) {
      log_->LogValue(ToUtf8(name).c_str(), static_cast<uint64_t>(texts.size()), kLogNormal);
    }
  }
  StoreLocatorInfo();

  const SLocatorInfo& only = locators_[0];
  // Types and shapes belong to a single gazetteer; with several locators, or one of another kind,
  // the work ends here.
  if (locators_.size() != 1 || !only.is_gazetteer) return;
  const String types = only.GetIntermediatePath(u"typeIDs") + kDictionaryExt;
  // The types are optional: a gazetteer without this file is no failure, but a copy that does not
  // succeed is.
  if (FileExists(types)) {
    Write(u"Types", CopyFile(types, JoinPath(folder_, SuggestionFiles::kTypes)));
  }
  if (!store_shapes || !only.store_geometry) return;
  CopyShapes(only, folder_);
}

// Writes the version and the number of locators, then a country code and a name for each, in the
// order of locators_.
void SuggestionsMerge::StoreLocatorInfo() {
  const CallTrace trace("IndexBuilder::_StoreLocatorInfo", log_);
  CIntermediateWriter file(JoinPath(folder_, u"LocsInfo.dat"), 0);
  file.WriteUInt32(kLocatorsVersion);
  file.WriteUInt32(static_cast<uint32_t>(locators_.size()));
  for (const SLocatorInfo& locator : locators_) {
    WriteCountedText(file, locator.country_code);
    WriteCountedText(file, locator.name);
  }
  file.Finish();
  if (log_) log_->LogValue("Locators", uint64_t{locators_.size()}, kLogNormal);
}

// ---- Labels ------------------------------------------------------------------------------------

void SuggestionsMerge::MergeDisplayLabels() {
  const CallTrace trace("IndexBuilder::_MergeDisplayLabels", log_);
  CFileStringStorage labels;
  labels.Create(ScratchPath(u"labels"));
  for (const SLocatorInfo& locator : locators_) {
    // The base is the number of labels appended so far. Labels are put one after another and not
    // merged, so a text that two locators share is stored twice, and a locator's own number plus
    // its base gives the place.
    display_bases_.push_back(static_cast<uint32_t>(labels.GetCount()));
    const String path = locator.GetIntermediatePath(u"uniq_labels");
    LogLine(log_, kLogNormal, u"Load labels from %s", path);
    CLinkedItemsReader reader(path, false);
    while (reader.Next()) labels.Append(reader.GetKey());
  }
  if (log_) log_->LogValue("Display labels", labels.GetCount(), kLogNormal);
  Write(u"Labels", BuildAddressLabels(labels, folder_, u"Labels"));
}

// Merges the sorted search labels and numbers them anew in key order. It leaves the bases, the
// table from old to new numbers and the source of each merged label for the steps that follow.
void SuggestionsMerge::MergeSearchLabels() {
  const CallTrace trace("IndexBuilder::_MergeSearchLabels", log_);
  std::vector<CLinkedItemsReader> readers;
  uint64_t count = 0;
  for (const SLocatorInfo& locator : locators_) {
    readers.emplace_back(locator.GetIntermediatePath(u"search_labels"), false);
    search_bases_.push_back(static_cast<uint32_t>(count));
    count += readers.back().GetCount();
  }
  // This table is filled at scattered places and needs its full size at once; the sources are
  // appended in merged order, so reserving is enough for them.
  merged_labels_.resize(count);
  label_sources_.reserve(count);

  CFileStringStorage labels;
  labels.Create(ScratchPath(u"strings"));
  MergeByKey(readers, [&](const std::vector<size_t>& tags) {
    const size_t tag = tags[0];
    // More than one tag means that locators share a search label, which the index cannot express;
    // the whole merge fails, naming the first two of them.
    if (tags.size() > 1) {
      // Each label leads to the records of one locator.
      const String text = u"2 ore more equal search keys found in different source ";
      if (log_) log_->Log((text + readers[tag].GetKey()).c_str(), kLogNormal);
      throw StatusError{FailWith(E_FAIL, u"The locators " + locators_[tag].name + u" and " +
                                             locators_[tags[1]].name + u" both have the label \"" +
                                             readers[tag].GetKey() + u"\".")};
    }
    // The new number is the count of labels merged before. If one locator has elm as 0 and oak as
    // 1 and another has fir as 0, the bases are 0 and 2, the order is elm, fir, oak, and the table
    // becomes {0, 2, 1} with the sources {0, 1, 0}.
    merged_labels_[search_bases_[tag] + readers[tag].GetValues()[0]] =
        static_cast<uint32_t>(label_sources_.size());
    label_sources_.push_back(static_cast<uint16_t>(tag));
    labels.Append(readers[tag].GetKey());
  });
  Write(u"Addresses", StoreFieldDictionary(labels, u"Addresses", folder_));
}

void SuggestionsMerge::MergeSearchItems() {
  const CallTrace trace("IndexBuilder::_MergeSearchItems", log_);
  std::vector<CSearchItemsReader> readers;
  for (size_t tag = 0; tag < locators_.size(); ++tag) {
    // The reader is given the base of its locator's display labels, so MergeDisplayLabels must
    // have run before.
    readers.emplace_back(locators_[tag].GetIntermediatePath(u"rec_info"), display_bases_[tag]);
    // One header with one set of flags describes all items of the merged file, so locators whose
    // flags differ from the first one's cannot be joined.
    if (readers[tag].GetFlags() == readers[0].GetFlags()) continue;
    const String text = u"The labels of the locators " + locators_[0].name + u" and " +
                        locators_[tag].name + u" have different kinds of items.";
    if (log_) log_->Log(text.c_str(), kLogNormal);
    throw StatusError{FailWith(E_FAIL, text)};
  }

  const String path = JoinPath(folder_, SuggestionFiles::kLabels);
  if (const std::vector<uint32_t>& ranks = locators_[0].ranks;
      locators_.size() == 1 && !ranks.empty()) {
    // Ranks are written without a label number, only by position, so there must be exactly one for
    // each search label.
    if (ranks.size() != label_sources_.size()) throw StatusError{E_FAIL};
    CIntermediateWriter file(path + u".ranks", 0);
    for (const uint32_t rank : ranks) file.WriteUInt32(rank);
    file.Finish();
  }

  CIntermediateWriter items(path, 0), offsets(path + u".offsets", 0);
  items.WriteUInt32(kItemsVersion);
  items.WriteUInt32(readers[0].GetFlags());
  items.WriteUInt32(static_cast<uint32_t>(label_sources_.size()));
  // Offsets count the bytes of items only, not the three header values before them: items of 10
  // and 6 bytes get the offsets 0 and 10.
  uint64_t offset = 0;
  // The source of each merged label says whose next item to take, so items land in the order of
  // the merged labels. A reader that runs out early holds fewer items than its locator has labels,
  // and the merge fails.
  for (const uint16_t tag : label_sources_) {
    // Merging has kept the order of each locator's labels.
    if (!readers[tag].Next()) throw StatusError{E_UNEXPECTED};
    const std::vector<uint8_t>& item = readers[tag].GetBytes();
    offsets.WriteUInt64(offset);
    items.Write(item.data(), item.size());
    offset += item.size();
  }
  items.Finish();
  offsets.Finish();
}

void SuggestionsMerge::StoreRecordsOfLabels() {
  // Only a single locator with house numbers gets this relation; otherwise the step does nothing
  // and leaves no component.
  if (locators_.size() != 1 || !locators_[0].store_house_numbers) return;
  const CallTrace trace("IndexBuilder::_StoreRecordsOfLabels", log_);
  CIntermediateReader file(locators_[0].GetIntermediatePath(u"records"));
  CTmpFileArray<UIntPair> links;
  links.Create(ScratchPath(u"links"));
  // The file starts with a 64-bit count, followed by that many pairs of label and record.
  for (uint64_t left = file.ReadUInt64(); left > 0; --left) {
    const uint32_t label = file.ReadUInt32();
    links.Append({label, file.ReadUInt32()});
  }
  // The pairs are put in order on disk, so their number is not bound by memory, before the
  // relation is built from them.
  ExternalSort(links, CompareUIntPairLess());
  Write(u"LabelsToRecords", BuildFlatRelationship(links, folder_, u"LabelsToRecords"));
}

// ---- Cells, words and keys ---------------------------------------------------------------------

void SuggestionsMerge::MergeGeohashes() {
  const CallTrace trace("IndexBuilder::_MergeGeohashes", log_);
  std::vector<CLinkedItemsReader> readers;
  for (const SLocatorInfo& locator : locators_) {
    readers.emplace_back(locator.GetIntermediatePath(u"gh"), true);
  }
  CFileStringStorage cells;
  cells.Create(ScratchPath(u"strings"));
  CTmpFileArray<UIntPair> links;
  links.Create(ScratchPath(u"links"));
  std::vector<uint32_t> labels;
  MergeByKey(readers, [&](const std::vector<size_t>& tags) {
    labels.clear();
    for (const size_t tag : tags) {
      // One cell may hold labels of several locators, and each number is translated with the tag
      // of the locator it came from.
      for (const uint32_t label : readers[tag].GetValues()) {
        labels.push_back(MergedLabel(tag, label));
      }
    }
    // Translated numbers of different locators can interleave, such as 0, 2 from one and 1 from
    // another. Sorting them here, with cells numbered in the order of visits, makes the links
    // ascend as a whole without an external sort.
    std::sort(labels.begin(), labels.end());
    const uint32_t cell = static_cast<uint32_t>(cells.GetCount());
    for (const uint32_t label : labels) links.Append({cell, label});
    cells.Append(readers[tags[0]].GetKey());
  });
  LogStored(u"dictionary quadrants", cells.GetCount());
  Write(u"quadrants", StoreFieldDictionary(cells, u"quadrants", folder_));
  LogStored(u"flat relation SpatialToAddresses", links.GetCount());
  Write(u"SpatialToAddresses", BuildFlatRelationship(links, folder_, u"SpatialToAddresses"));
  // The same pairs now serve the opposite direction: {5, 2}, cell 5 with label 2, becomes {2, 5}.
  // The first relation has to be built before this, since the array is overwritten in place, and
  // the turned pairs need a sort of their own.
  for (uint64_t i = 0; i < links.GetCount(); ++i) {
    const UIntPair link = links.At(i);
    links.Set(i, {link.second, link.first});
  }
  ExternalSort(links, CompareUIntPairLess());
  Write(u"AddressesToSpatial", BuildFlatRelationship(links, folder_, u"AddressesToSpatial"));
}

void SuggestionsMerge::MergeWords() {
  const CallTrace trace("IndexBuilder::_MergeWords", log_);
  std::vector<CLinkedItemsReader> readers;
  for (const SLocatorInfo& locator : locators_) {
    readers.emplace_back(locator.GetIntermediatePath(u"wl"), false);
  }
  CFileStringStorage words;
  words.Create(ScratchPath(u"strings"));
  // A word that several locators have comes in one visit and is stored once; only its text is
  // needed, so the first reader of the group will do.
  MergeByKey(readers,
             [&](const std::vector<size_t>& tags) { words.Append(readers[tags[0]].GetKey()); });
  LogStored(u"dictionary all_words", words.GetCount());
  Write(u"all_words", StoreFieldDictionary(words, u"all_words", folder_));
}

void SuggestionsMerge::MergeSearchKeys() {
  const CallTrace trace("IndexBuilder::_MergeSearchKeys", log_);
  std::vector<CSearchKeysReader> readers;
  for (const SLocatorInfo& locator : locators_) {
    readers.emplace_back(locator.GetIntermediatePath(u"sk"));
  }
  CTmpFileArray<uint64_t> keys;
  keys.Create(ScratchPath(u"skeys"));
  CTmpFileArray<UIntPair> links;
  links.Create(ScratchPath(u"links"));
  std::vector<uint64_t> values;  // the order in the upper half, the label in the lower one
  MergeByKey(readers, [&](const std::vector<size_t>& tags) {
    values.clear();
    for (const size_t tag : tags) {
      for (const uint64_t value : readers[tag].GetValues()) {
        // The shifts clear the lower half, and the merged label takes its place while the order
        // stays: 0x0000000300000005 becomes 0x0000000300000009 if label 5 is merged as 9.
        values.push_back((value >> 32 << 32) | MergedLabel(tag, static_cast<uint32_t>(value)));
      }
    }
    // Sorting whole values puts the order first and lets the label number decide between equals,
    // also across locators.
    std::sort(values.begin(), values.end());
    const uint32_t key = static_cast<uint32_t>(keys.GetCount());
    // The order itself is dropped here and lives on only in the sequence of the links, so these
    // must not be sorted again by label as the links of other steps are.
    for (const uint64_t value : values) links.Append({key, static_cast<uint32_t>(value)});
    keys.Append(readers[tags[0]].GetKey());
  });
  Write(u"searchkeys", StoreSearchKeys(keys, folder_));
  Write(u"KeyToAddresses", BuildKeyToAddresses(links, folder_));
}

}  // namespace Vrel
