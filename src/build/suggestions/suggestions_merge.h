// Joins the intermediate files of all locators into one suggestions index.
//
//   SuggestionsMerge merge(folder, locators, words, log);
//   merge.Run(false, [&] { … });                           // called between the steps
//
// The numbers by which the components refer to each other:
//
//   search label    a text by which an input is found: its place in "Addresses", over all locators
//   display label   a text that users see: its place in "Labels", one locator after the other
//   key, cell       places in "searchkeys" and "quadrants"
//   tag             a locator's place in the list and in "LocsInfo.dat"
//
// Only one item of each locator is in memory, so the size of the locators does not matter.
#ifndef BUILD_SUGGESTIONS_SUGGESTIONS_MERGE_H_
#define BUILD_SUGGESTIONS_SUGGESTIONS_MERGE_H_

#include <functional>
#include <span>

#include "build/index_generator.h"
#include "build/suggestions/locator_info.h"

namespace Vrel {

class SuggestionsMerge {
 public:
  // The folder is there and empty; all arguments outlive the object.
  SuggestionsMerge(const String& folder, std::span<const SLocatorInfo> locators,
                   const CIndexGenerator& words, BuildLog log)
      : folder_(folder), locators_(locators), words_(words), log_(std::move(log)) {}

  // Throws what fails. Two locators with the same search label, or with items of different kinds,
  // cannot be joined: E_FAIL.
  void Run(bool store_shapes, const std::function<void()>& between_steps);

 private:
  // What stands in no record: words of the definition, types, the locators' names, shapes.
  void CreateCommonDataStructures(bool store_shapes);
  void StoreLocatorInfo();
  // Appends the labels of each locator.
  void MergeDisplayLabels();
  // Sorts the search labels of all locators, and notes the new number of each.
  void MergeSearchLabels();
  // Stores what each search label leads to.
  void MergeSearchItems();
  // The records of each display label. Those of several locators have no common numbers.
  void StoreRecordsOfLabels();
  // Cells with their search labels, and back.
  void MergeGeohashes();
  void MergeWords();
  // Keys with their search labels, best ones first.
  void MergeSearchKeys();

  uint32_t MergedLabel(size_t tag, uint32_t label) const;
  void Write(std::u16string_view what, bool is_done) const;        // throws unless done
  void LogStored(std::u16string_view what, uint64_t count) const;  // before it is written
  String ScratchPath(const char16_t* extension) const;

  const String& folder_;
  const std::span<const SLocatorInfo> locators_;
  const CIndexGenerator& words_;
  const BuildLog log_;

  std::vector<uint32_t> display_bases_;  // of each locator: its first display label
  std::vector<uint16_t> label_sources_;  // of each search label: the tag
  std::vector<uint32_t> search_bases_;   // of each locator: its first element in the next
  std::vector<uint32_t> merged_labels_;  // of each locator's search labels: the merged number
};

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_SUGGESTIONS_MERGE_H_
