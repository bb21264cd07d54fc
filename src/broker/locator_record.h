// The descriptions of remote locators as XML. See locator_cache.h for the form.
#ifndef BROKER_LOCATOR_RECORD_H_
#define BROKER_LOCATOR_RECORD_H_

#include "broker/locator_cache.h"

namespace Vrel {

struct IXMLDOMNode;

// Adds one "Locator" element for each record to the node.
HRESULT WriteLocatorRecords(IXMLDOMNode* parent,
                            const SRemoteAddressLocatorCache::Records& records);
// The "Locator" children of the node. Of two with one name the later one counts.
HRESULT ReadLocatorRecords(IXMLDOMNode* parent, SRemoteAddressLocatorCache::Records* out);

}  // namespace Vrel

#endif  // BROKER_LOCATOR_RECORD_H_
