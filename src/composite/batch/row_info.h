// One address of a threaded batch on its way: who may answer it, who has it now, and the answer
// that it will be written with.
//
//   auto row = std::make_unique<CMemRowInfo>();
//   row->participants = {{streets}, {codes}};
//   if (HRESULT hr = batch.Add(std::move(row)); Failed(hr)) return hr;
//
// A record belongs to the thread that feeds the batch until it is added, and then to the
// dispatcher.
#ifndef COMPOSITE_BATCH_ROW_INFO_H_
#define COMPOSITE_BATCH_ROW_INFO_H_

#include <optional>
#include <vector>

#include "composite/best_answer.h"
#include "platform/core/values.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace Geocoding {

struct CMemRowInfo {
  ChosenParticipants participants;  // in the order in which they are asked
  size_t next = 0;                  // the next one of them
  bool has_country_code = false;    // the address has one
  bool refuses_countries = false;   // and says more

  ComPtr<IRow> input;            // what the participants get
  ComPtr<IRowBuffer> output;     // with the fields to copy; gets the answer
  ComPtr<IPropertySet> match;    // the best one so far
  BestAnswer best;               // what it is worth
  std::optional<size_t> holder;  // the run that has the row and has not answered yet
  uint64_t key = 0;  // by which the participants' tables speak of it; given by the dispatcher
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_ROW_INFO_H_
