// Tables of addresses: each row takes the way of a single request, on as many threads as the settings
// allow (TableRun).
#include "locators/batch/table_run.h"
#include "locators/file/orimund_locator.h"
#include "module/workspaces/workspaces.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"

namespace Vrel {

class OrimundLocator::RowMatcher final : public ComObject<IRowMatcher> {
 public:
  explicit RowMatcher(OrimundLocator* locator) : locator_(locator) {
    const Turn turn(locator_->lock_);
    Check(locator_->EnsureInitialized());
    context_ = locator_->context_->Clone();
    name_ = locator_->name_;
    ++locator_->matchers_;
  }
  ~RowMatcher() override {
    const Turn turn(locator_->lock_);
    --locator_->matchers_;
  }
  HRESULT MatchRow(IPropertySet* address, ITrackCancel*, IPropertySet** match) override {
    const OnBehalfOf by(locator_->lock_.file);  // as in the locator's turn
    return TellDamagedIndex(Guard([&] {
                              Check(context_->GeocodeAddress(address, match));
                              context_->WriteElapsedTime(*match);  // of unmatched rows, too
                            }),
                            name_);
  }

 private:
  const ComPtr<OrimundLocator> locator_;
  std::unique_ptr<MatchContext> context_;
  String name_;
};

HRESULT OrimundLocator::NewRowMatcher(IRowMatcher** out) {
  return GuardOut(out, [&] { return MakeObject<RowMatcher>(this).CopyTo(out); });
}

// Other threads will match. What they need is read here, on the host's, and so counts for what is made of it.
HRESULT OrimundLocator::OnBatchStart() {
  return InTurn([&] {
    Check(EnsureInitialized());
    AsPrivateAs::Add(NativePath(GetDefinitionPath()));
    Try([&] { return EnsureAliasTableLoaded(); });  // else requests do without, or fail
  });
}

HRESULT OrimundLocator::MatchBatch(const BatchRequest& request) {
  return request.Write([&] {
    Check(OnBatchStart());
    const OutputSwitchGuard load_mode(request.separate_output ? request.output : nullptr);
    BatchLocateInfo rows;
    Check(request.OpenForMatches(Outer(), &rows));
    const TrackCancelHelper progress = request.ShowProgress();
    const bool uses_threads = !request.by_key && UsesThreads(request.input, request.output);
    Check(TableRun(this, &rows, request.tracker)
              .Match(uses_threads ? TableRun::CountThreads(num_threads_) : 0));
    return rows.FlushOutput();
  });
}

// Only folders hold locators that many threads may read.
bool OrimundLocator::UsesThreads(IUnknown* input, IUnknown* output) const {
  int32_t kind = ILocatorWorkspaceName::kNothing;
  {
    const Turn turn(lock_);
    if (workspace_name_) workspace_name_->GetKind(&kind);
  }
  return use_multithreading_ && num_threads_ != 1 &&
         kind != ILocatorWorkspaceName::kLocalGeodatabase &&
         kind != ILocatorWorkspaceName::kEnterpriseDatabase && !IsInPersonalGeodatabase(input) &&
         !IsInPersonalGeodatabase(output);
}

}  // namespace Vrel
