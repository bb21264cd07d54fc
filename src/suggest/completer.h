// Answers requests for suggestions from one or several suggestions indexes at once.
//
//   ComPtr<IPropertySet> request = NewPropertySet();
//   request->SetProperty(u"text", Variant(u"12 main"));
//   request->SetProperty(u"location", Variant(point));            // optional, as all that follow:
//   …                    // "distance", "searchExtent", "category", "CountryCode", "maxSuggestions"
//   ComPtr<IArray> rows;                                          // of IPropertySet
//   if (HRESULT hr = completer->Suggest(request.Get(), rows.Out()); Failed(hr)) return hr;
//
// A row has "Text", "SearchLabel", "isCollection" and "magicKey"; a locator finds the place again
// by the text and the key. A row also has "IntegralScore", "Score", "Rank" and "Proximity", but an
// object that was made from an opened index adds them only when the request has "extendedResults".
//
// Any number of threads may ask. The object answers one request at a time and searches several
// indexes at once, on as many threads as there are processors.
#ifndef SUGGEST_COMPLETER_H_
#define SUGGEST_COMPLETER_H_

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "interfaces/locators/completer.h"
#include "module/diag/thread_pool.h"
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

  static constexpr uint32_t kMostRows = 50;
  struct Settings {
    std::vector<CGGCompleter::Settings> participants;
    String country_priorities;  // path of a CPriorityTable; without one all countries are alike
    uint32_t most_rows = kMostRows;  // of an answer; more than that are never given
  };

  // Opens the log that "SuggestionLogPath" and "LogLevel" describe. Without a path there is none.
  static Logger OpenLog(IPropertySet* properties);

  // Opens all indexes at the same time. Returns E_UNEXPECTED when one of them cannot be used.
  HRESULT Init(const Settings& settings, Logger log);
  HRESULT Init(const CHndl<CGGDataManager>& index, const CHndl<CSimpleFileFactoryI>& files,
               IConfiguration* definition, ISpatialReference* reference) override;

  HRESULT Suggest(IPropertySet* request, IArray** out) override;
  HRESULT FindRecords(const char16_t* text, std::vector<uint32_t>* records) override;
  // Each node has "name" and, when there are categories below it, "categories".
  HRESULT GetCategoryHierarchy(IArray** out) override;

 private:
  void Reset();
  SuggestionRequest ReadRequest(IPropertySet* request) const;
  // On as many threads as there are processors.
  void ForEachEngine(const ThreadPool::Body& body);
  std::vector<SuggestionRecord> Search(const SuggestionRequest& request);
  ComPtr<IPropertySet> MakeRow(SuggestionRecord* record, bool extended) const;

  std::mutex lock_;  // held during each call
  bool is_initialized_ = false;
  bool is_embedded_ = false;    // the index was opened by the caller
  bool folds_letters_ = false;  // as the labels of the index were folded
  std::deque<CGGCompleter> engines_;
  ThreadsHolder<ThreadPool> pool_;
  std::optional<CPriorityTable> countries_;
  ComPtr<ISpatialReference> degrees_;
  uint32_t most_rows_ = kMostRows;
};

}  // namespace Vrel

#endif  // SUGGEST_COMPLETER_H_
