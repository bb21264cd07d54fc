// Opens the data by which a broker's locators are rated, and says how frequent words are in them.
//
//   const LocatorFreqData town = LocatorFreqData::Load(JoinPath(folder, u"Freq/Town"));
//   town.GetWordFrequency(u"Main");                             // 3 streets begin so
//
//   StoreLocatorWords(*index, {3, 5}, JoinPath(folder, u"Freq/Town"));        // makes it
//
// Functions throw a StatusError. One thread at a time uses what they give.
#ifndef BROKER_SERVICE_RECOGNITION_DATA_H_
#define BROKER_SERVICE_RECOGNITION_DATA_H_

#include <optional>
#include <vector>

#include "index/search/gg_data_manager.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/index/search/data_manager.h"
#include "interfaces/index/search/find_result.h"
#include "interfaces/index/search/index_relationship.h"
#include "interfaces/index/search/search_strategy.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// ---- Opening -----------------------------------------------------------------------------------

// A definition and all components of its index, in the order in which the storage lists them.
struct RecognitionDataSet {
  // From a folder that holds <its name>.loc.xml and either <its name>.lox or the index's own files.
  static RecognitionDataSet Open(const String& folder);

  ComPtr<IConfiguration> definition;
  ComPtr<IDataManager> index;  // shared by all who have it open
  std::vector<ComPtr<IDictionaryEx>> dictionaries;
  std::vector<ComPtr<IHashDictionary>> hashed_dictionaries;
  std::vector<ComPtr<IIndexRelationship>> relationships;
};

// ---- Looking words up --------------------------------------------------------------------------

// With the rules of `spelling`, or the built-in ones where it is null.
ComPtr<ISearchStrategy> MakeTolerantStrategy(ICharacterEquivalencyTable* spelling);

// The keys of all words that match the whole text. A dictionary that refuses the search has none;
// one that cannot be read fails.
std::vector<uint32_t> FindKeys(IDictionaryEx* dictionary, std::u16string_view text,
                               ISearchStrategy* strategy);

// ---- The words of one locator ------------------------------------------------------------------

// How words are compared. All locators of one matcher have the same.
struct WordStrategies {
  static WordStrategies Make();
  ComPtr<ISearchStrategy> exact, tolerant;
};

struct LocatorFreqData {
  static LocatorFreqData Load(const String& folder,
                              WordStrategies strategies = WordStrategies::Make());

  // The frequency of the most frequent match in each dictionary, summed. 0 for an unknown word. With
  // errors, that of words for which it may be misspelt.
  uint64_t GetWordFrequency(std::u16string_view word, bool allows_errors = false) const;
  uint64_t GetLetterFrequency(char16_t letter) const;  // in either case

  String name;
  std::vector<ComPtr<IDictionaryEx>> dictionaries;
  WordStrategies strategies;
  std::optional<ShapeExtent> extent;
  ComPtr<ISpatialReference> reference;  // of the extent; may be empty. Whoever knows it sets it
  ComPtr<IDataManager> index;
};

// Writes what LocatorFreqData reads: the words that a locator's index has in these fields. The
// folder is made when it is missing, its parent must exist.
void StoreLocatorWords(CGGDataManager& index, const std::vector<uint32_t>& fields,
                       const String& folder);

}  // namespace Vrel

#endif  // BROKER_SERVICE_RECOGNITION_DATA_H_
