// A match that someone else than the index has found, for conditions of a search.
//
//   search->AddCondition(MakeObject<OtherMatch>(Ids{1, 7}).Get(), field);
#ifndef TESTS_INDEX_OTHER_MATCH_H_
#define TESTS_INDEX_OTHER_MATCH_H_

#include <utility>
#include <vector>

#include "interfaces/index/search/match_result.h"
#include "platform/com/com_object.h"

namespace Vrel {

class OtherMatch final : public ComObject<IMatch> {
 public:
  explicit OtherMatch(std::vector<uint32_t> keys, HRESULT end = S_FALSE)
      : keys_(std::move(keys)), end_(end) {}
  HRESULT GetValue(uint32_t*) override { return E_NOTIMPL; }
  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT NextRecord(CGGSDHit* out) override { return Next(&out->id); }
  HRESULT Next(uint32_t* key) override {
    if (next_ == keys_.size()) return end_;
    *key = keys_[next_++];
    return S_OK;
  }
  HRESULT GetKeyText(uint32_t, BSTR*) override { return E_NOTIMPL; }

 private:
  const std::vector<uint32_t> keys_;
  const HRESULT end_;
  size_t next_ = 0;
};

}  // namespace Vrel

#endif  // TESTS_INDEX_OTHER_MATCH_H_
