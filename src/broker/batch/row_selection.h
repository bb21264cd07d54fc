// What holds for all rows of a broker's batch. Each row is then ranked by its own text.
#ifndef BROKER_BATCH_ROW_SELECTION_H_
#define BROKER_BATCH_ROW_SELECTION_H_

#include "broker/broker_composite_locator.h"
#include "composite/batch/geocoding_batch.h"

namespace Vrel {

struct BrokerCompositeLocator::BatchChoice {
  String country;                // in place of what the rows say
  std::vector<int32_t> classes;  // of the categories that are asked for, if any
  bool with_interest = false;    // points of interest are among them
  std::vector<size_t> gazetteers, coordinates, countries;  // participants, by their index
};

}  // namespace Vrel

#endif  // BROKER_BATCH_ROW_SELECTION_H_
