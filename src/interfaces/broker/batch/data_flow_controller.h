// Slows down whoever fills a batch's queue, and knows the rows that are alive when a batch ends.
#ifndef INTERFACES_BROKER_BATCH_DATA_FLOW_CONTROLLER_H_
#define INTERFACES_BROKER_BATCH_DATA_FLOW_CONTROLLER_H_

namespace Vrel {

namespace Geocoding {

struct CProducerDataFlowControllerI {
  virtual void OnItemProduced() = 0;  // before each push; may wait until the batch is cancelled

 protected:
  ~CProducerDataFlowControllerI() = default;
};

struct CConsumerDataFlowControllerI {
  virtual void OnItemConsumed() = 0;  // once for each finished row

 protected:
  ~CConsumerDataFlowControllerI() = default;
};

// A row that the batch's registry of rows in memory knows. It holds a plain pointer to the
// registry, which the batch owns.
struct CMemoryRegistryItemI {
  virtual void DetachAndDelete() = 0;  // leaves the registry's list alone

 protected:
  ~CMemoryRegistryItemI() = default;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // INTERFACES_BROKER_BATCH_DATA_FLOW_CONTROLLER_H_
