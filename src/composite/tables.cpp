// Whole tables: each row is a single request, on as many threads as the participants allow.
#include "composite/composite_locator.h"
#include "composite/participant_settings.h"
#include "engine/definition/failures.h"
#include "locators/batch/table_run.h"
#include "module/values/field_names.h"
#include "module/workspaces/workspaces.h"

namespace Vrel {

// All of them ask the same participants. The first one locks the composite while it prepares these, and
// the last one at the end; a thread that joins a running table does not wait for a long request.
class CompositeLocator::RowMatcher final : public ComObject<IRowMatcher> {
 public:
  explicit RowMatcher(CompositeLocator* composite) : composite_(composite) {
    if (CountUnlessLast(+1)) return;
    const Turn turn(composite_->lock_);
    Check(composite_->EnsureInitialized());
    if (composite_->matchers_ == 0) {
      composite_->PrepareRows();
      composite_->TellParticipants(&IBatchLocateEvents::OnBatchStart);
    }
    ++composite_->matchers_;
  }
  ~RowMatcher() override {
    if (CountUnlessLast(-1)) return;
    const Turn turn(composite_->lock_);
    if (--composite_->matchers_ > 0) return;
    composite_->TellParticipants(&IBatchLocateEvents::OnBatchEnd);
    for (const auto& participant : composite_->setup_.participants) participant->rows.reset();
  }

  HRESULT MatchRow(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match) override {
    return GuardOut(match, [&] {
      const OnBehalfOf by(composite_->lock_.file);  // as in the locator's turn
      RequestKind kind = kGeocodeRow;
      kind.tracker = tracker;
      ParticipantAnswer answer;
      const HRESULT hr = composite_->Answer(kind, address, &answer);
      // An unmatched row would hide that the reference data cannot be read, that a server has gone, or that
      // nobody knows the category which the host asks for.
      const bool ends_table =
          IsReadFailure(hr) || hr == kUnknownCategory ||
          (Failed(hr) &&
           std::ranges::any_of(composite_->setup_.participants, [](const auto& participant) {
             return participant->rows->HasGivenUp();
           }));
      if (!ends_table) *match = answer.match.Detach();
      return hr;
    });
  }

 private:
  // False, and nothing is counted, when there is no other one.
  bool CountUnlessLast(int step) {
    const size_t own = step < 0;
    size_t all = composite_->matchers_;
    while (all > own && !composite_->matchers_.compare_exchange_weak(all, all + step)) {
    }
    return all > own;
  }

  const ComPtr<CompositeLocator> composite_;
};

HRESULT CompositeLocator::NewRowMatcher(IRowMatcher** out) {
  return GuardOut(out, [&] { return MakeObject<RowMatcher>(this).CopyTo(out); });
}

void CompositeLocator::PrepareRows() {
  for (const auto& participant : setup_.participants) {
    int32_t threads;
    GetPropertyAsLong(properties_.Get(), (u"CL." + participant->name + u".NumThreads").c_str(),
                      &threads);
    ILocator* const locator = participant->locator.Get();
    participant->rows = std::make_unique<ParticipantRows>(
        locator, AsksServer(locator) ? ParticipantRows::kTogether : TableRun::CountThreads(threads),
        IsOnServer(locator));
  }
}

HRESULT CompositeLocator::MatchBatch(const BatchRequest& asked) {
  return asked.Write([&] {
    BatchRequest request = asked;
    size_t threads = 0;
    {
      const Turn turn(lock_);
      Check(EnsureInitialized());
      if (TakesWholeAddresses(asked.address_fields)) request.first_name = setup_.single_line.name;
      const bool use_threads = CanUseThreads() && num_threads_ != 1 && !asked.by_key &&
                               !IsInPersonalGeodatabase(asked.input) &&
                               !IsInPersonalGeodatabase(asked.output);
      if (use_threads) threads = TableRun::CountThreads(num_threads_);
      if (use_threads && std::ranges::any_of(setup_.participants, [](const auto& participant) {
            return AsksServer(participant->locator.Get());
          })) {
        threads = std::max(threads, ParticipantRows::kTogether);
      }
    }
    const OutputSwitchGuard load_mode(asked.separate_output ? asked.output : nullptr);
    BatchLocateInfo rows;
    Check(request.OpenForMatches(Outer(), &rows));
    const TrackCancelHelper progress = request.ShowProgress();
    TableRun run(this, &rows, request.tracker);
    Check(MatchRows(threads, &rows, &run));
    return rows.FlushOutput();
  });
}

// Whether only the first column is given, and the composite takes a whole address there.
bool CompositeLocator::TakesWholeAddresses(const char16_t* address_fields) const {
  const StringArray columns = ReadNameList(ViewOf(address_fields));
  return !setup_.single_line.name.empty() && !columns.empty() && !columns[0].empty() &&
         std::all_of(columns.begin() + 1, columns.end(),
                     [](const String& name) { return name.empty(); });
}

}  // namespace Vrel
