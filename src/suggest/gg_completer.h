// The suggestion engine over one suggestions index.
//
//   CGGCompleter engine;
//   if (!engine.Init({.path = folder, .config_name = u"Town"}, log)) return E_UNEXPECTED;
//   std::vector<SuggestionRecord> records;
//   engine.Search({.text = u"12 main", .most_records = 5}, &records);
//
// Only one thread at a time may call an engine.
#ifndef SUGGEST_GG_COMPLETER_H_
#define SUGGEST_GG_COMPLETER_H_

#include "suggest/suggestion_search.h"

namespace Vrel {

class CGGCompleter {
 public:
  using Logger = StageTimer::Logger;

  struct Settings {
    // The folder of the index. Its files lie there, or in a container with the folder's name.
    String path = {};
    String config_folder = {};  // has the locator definition; by default the folder of the index
    String config_name = {};    // the definition is the file <config_name>.loc.xml
    String category = {};       // the categories that the index supports, separated by commas
    SuggestionsIndex::DefaultRanks ranks = {};
  };

  // Fails when the index or its definition cannot be used; kIndexUnreadable for a damaged index.
  HRESULT Init(const Settings& settings, Logger log);
  // Uses an index that the caller has opened. Without a reference its shapes are in degrees.
  HRESULT Init(const CHndl<CGGDataManager>& manager, const CHndl<CSimpleFileFactoryI>& files,
               IConfiguration* definition, ISpatialReference* reference, Logger log);

  // Maps each supported category to the one above it, or to "".
  const TextMap& GetCategoryHierarchy() const {
    return words_.generator.tables().supported_categories;
  }

  // Finds as many records as the request asks for at most; the caller has to sort them. Returns
  // E_UNEXPECTED before Init has succeeded, and kIndexUnreadable, with no records, when a part of
  // the index cannot be read.
  HRESULT Search(const SuggestionRequest& request, std::vector<SuggestionRecord>* records);
  // See ISuggestionRecords::FindRecords.
  HRESULT FindRecords(const String& text, std::vector<uint32_t>* records);

 private:
  template <class Load>
  HRESULT Initialize(Logger log, Load&& load);
  void InitWords(IConfiguration* definition, const String& category);
  String GetStreet(uint32_t label) const;

  bool is_initialized_ = false;
  SuggestionWords words_;
  SuggestionsIndex index_;
  StageTimer timer_;
};

}  // namespace Vrel

#endif  // SUGGEST_GG_COMPLETER_H_
