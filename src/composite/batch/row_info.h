// One address of a threaded batch on its way: who may answer it, who has it now, and the answer
// that it will be written with.
//
//   auto row = std::make_unique<CMemRowInfo>();
//   row->services[CMemRowInfo::kCountry].participants = {0, 2};
//   if (HRESULT hr = batch.Add(std::move(row)); Failed(hr)) return hr;
//
// A record belongs to the thread that feeds the batch until it is added, and then to the
// dispatcher.
#ifndef COMPOSITE_BATCH_ROW_INFO_H_
#define COMPOSITE_BATCH_ROW_INFO_H_

#include <vector>

#include "composite/batch/memory_registry.h"
#include "interfaces/locators/address_estimate_info.h"
#include "platform/core/values.h"
#include "platform/data/rows.h"

namespace Vrel {

// The values of an answer, by the fields of BatchResultFields. Empty: there was no answer.
using ResultRow = std::vector<Variant>;

namespace Geocoding {

class CMemRowInfo final : public CMemoryRegistryItemI {
 public:
  // A composite asks all its participants as kCountry, a broker one tier after the other.
  enum Tier { kCountry, kGazetteer, kGeoCoordinate, kGeoName, kTierCount };
  struct Services {
    std::vector<size_t> participants;  // their indexes, in the order in which they are asked
    size_t next = 0;                   // the next one to ask
    bool AreAsked() const { return next == participants.size(); }
  };

  CMemRowInfo() = default;
  ~CMemRowInfo() {
    if (registry) registry->Unregister(key);
  }
  CMemRowInfo(const CMemRowInfo&) = delete;
  CMemRowInfo& operator=(const CMemRowInfo&) = delete;
  void DetachAndDelete() override {
    registry = nullptr;
    delete this;
  }

  Services services[kTierCount];
  // Brokers only.
  std::vector<int32_t> ratings;   // of the country services; one below 1 is not asked
  bool explicit_country = false;  // the country code chose exactly one country service
  bool has_country_code = false;  // the address has one
  bool address_expected = false;  // the answer should be an address, not a place
  String text;                    // the address, for log lines
  ComPtr<IAddressEstimateInfo> estimate;

  ComPtr<IRow> input;           // what the participants get
  ComPtr<IRowBuffer> output;    // with the fields to copy; gets the answer
  ResultRow best;               // the answer so far
  std::vector<size_t> holders;  // runs of participants that have the row and have not answered yet

  CMemoryRegistry* registry = nullptr;  // the batch's, once the row is added
  uint64_t key = 0;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_ROW_INFO_H_
