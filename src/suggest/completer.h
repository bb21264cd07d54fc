// Answers requests for suggestions from one or several suggestions indexes at once.
//
//   ComPtr<IPropertySet> request = NewPropertySet();
//   request->SetProperty(u"text", Variant(u"12 main"));
//   request->SetProperty(u"location", Variant(point));            // optional, as all that follow:
//   …                    // "distance", "searchExtent", "category", "CountryCode", "maxSuggestions"
//   ComPtr<IArray> rows;                                          // of IPropertySet
//   if (HRESULT hr = completer->Suggest(request.Get(), rows.Out()); Failed(hr)) return hr;
//
// A row has "Text", "SearchLabel", "isCollection" and "magicKey", with which the text is found
// again. Over an opened index "IntegralScore", "Score", "Rank" and "Proximity" come only when the
// request has "extendedResults".
//
// Each index is searched by a thread of its own, one request after the other. Any number of threads
// may ask.
#ifndef SUGGEST_COMPLETER_H_
#define SUGGEST_COMPLETER_H_

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "interfaces/locators/completer.h"
#include "module/diag/thread.h"
#include "platform/com/com_object.h"
#include "platform/geometry/geometry.h"
#include "suggest/gg_completer.h"
#include "suggest/priority_table.h"

namespace Vrel {

struct IArray;

class Completer
    : public ComObject<ICompleter, ICategoryHierarchyReader, ICompleterInit, ISuggestionRecords> {
 public:
  using Logger = CGGCompleter::Logger;

  // Items with "CL.Locator", the path of an index, are participants; they may have "ConfigPath",
  // "Category", "CategoryRank" and "BusinessRank". Others hold "DefaultCandidateNumber" and
  // "MaxSuggestCandidates" for all.
  struct Settings {
    IArray* participants = nullptr;
    String config_name;         // of the definition of each
    String country_priorities;  // path of a CPriorityTable; empty: all countries are alike
    bool managed_dictionaries = false;
  };

  Completer();
  ~Completer() override;

  // The log that "SuggestionLogPath" and "LogLevel" ask for; none without a path.
  static Logger OpenLog(IPropertySet* properties);

  // Opens all indexes at once. E_UNEXPECTED when one of them cannot be used.
  HRESULT Init(const Settings& settings, Logger log);
  HRESULT Init(const CHndl<CGGDataManagerI>& index, const CHndl<CSimpleFileFactoryI>& files,
               IConfiguration* definition, ISpatialReference* reference) override;

  HRESULT Suggest(IPropertySet* request, IArray** out) override;
  HRESULT FindRecords(const char16_t* text, std::vector<uint32_t>* records) override;
  // Nodes have "name" and, with categories below, "categories".
  HRESULT GetCategoryHierarchy(IArray** out) override;

 private:
  class Workers;

  void Reset();
  std::vector<CGGCompleter::Settings> ReadSettings(const Settings& settings);
  SuggestionRequest ReadRequest(IPropertySet* request) const;
  std::vector<SuggestionRecord> Search(const SuggestionRequest& request);
  ComPtr<IPropertySet> MakeRow(SuggestionRecord* record, bool extended) const;

  std::mutex lock_;  // around each call
  bool is_initialized_ = false;
  bool is_embedded_ = false;  // over an index that somebody else has opened
  std::deque<CGGCompleter> engines_;
  ThreadsHolder<Workers> workers_;  // from the first request on
  std::optional<CPriorityTable> countries_;
  ComPtr<ISpatialReference> degrees_;
  uint32_t default_rows_ = 5;
  uint32_t most_rows_ = 50;
};

}  // namespace Vrel

#endif  // SUGGEST_COMPLETER_H_
