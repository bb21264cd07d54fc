// The suggestion engine over one suggestions index.
//
//   CGGCompleter engine;
//   if (!engine.Init({.path = folder, .config_name = u"Town"}, log)) return E_UNEXPECTED;
//   std::vector<SuggestionRecord> records;
//   engine.Search({.text = u"12 main", .most_records = 5}, &records);
//
// One thread at a time.
#ifndef SUGGEST_GG_COMPLETER_H_
#define SUGGEST_GG_COMPLETER_H_

#include "suggest/suggestion_search.h"

namespace Vrel {

class CGGCompleter {
 public:
  using Logger = StageTimer::Logger;

  struct Settings {
    String path = {};           // of the index: a folder, or one with a container named like it
    String config_folder = {};  // of the locator definition; empty: that of the index
    String config_name = {};    // of its file, <name>.loc.xml
    String category = {};       // the categories that the index supports
    bool managed_dictionaries = false;
    SuggestionsIndex::DefaultRanks ranks = {};
    uint32_t default_candidates = 0;  // for the log
  };

  // False when the index or its definition cannot be used; GetFailure and the log say why.
  bool Init(const Settings& settings, Logger log);
  // Over an index that is open. A null reference: its shapes are in degrees.
  bool Init(const CHndl<CGGDataManagerI>& manager, const CHndl<CSimpleFileFactoryI>& files,
            IConfiguration* definition, ISpatialReference* reference, Logger log);

  const String& GetFailure() const { return failure_; }

  // Each supported category and the one above it; "" for none.
  const TextMap& GetCategoryHierarchy() const {
    return words_.generator.tables().supported_categories;
  }

  // At most 50 records, not in their order. E_UNEXPECTED without an index. Throws when the index
  // cannot be read.
  HRESULT Search(const SuggestionRequest& request, std::vector<SuggestionRecord>* records);
  // As ISuggestionRecords has it.
  std::vector<uint32_t> FindRecords(const String& text);

 private:
  template <class Load>
  bool Initialize(Logger log, Load&& load);
  void InitWords(IConfiguration* definition, const String& category);
  void SetSearchStrategy(IConfiguration* definition);
  String GetStreet(uint32_t label) const;

  bool is_initialized_ = false;
  String failure_;
  SuggestionWords words_;
  SuggestionsIndex index_;
  StageTimer timer_;
  uint32_t most_records_ = 5;  // of the last request, for the log
};

}  // namespace Vrel

#endif  // SUGGEST_GG_COMPLETER_H_
