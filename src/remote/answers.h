// Reads the answers of the services: each result element becomes a property set, its leaves become
// the fields that a table names.
#ifndef REMOTE_ANSWERS_H_
#define REMOTE_ANSWERS_H_

#include <vector>

#include "module/shapes/search_extent.h"
#include "platform/data/property_set.h"
#include "platform/xml/xml.h"

namespace Vrel {

// In the order of the service.
using Candidates = std::vector<ComPtr<IPropertySet>>;

// The results of a NAVTEQ answer from `first` on, each node behind it included; null gives none.
// Points get the reference `degrees`; those outside a valid extent are left out. Throws a
// StatusError, also for a result without a relevance.
Candidates ReadNAVTEQResults(ComPtr<IXMLDOMNode> first, const CSearchExtent& extent,
                             ISpatialReference* degrees);

}  // namespace Vrel

#endif  // REMOTE_ANSWERS_H_
