// What the metadata of every locator say of it: its name, that it is a locator, where its places
// are.
#ifndef LOCATORS_BASE_DATASET_METADATA_H_
#define LOCATORS_BASE_DATASET_METADATA_H_

#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct IPropertySet;

// Writes it into a metadata document. Without a reference the old one stays. Throws a StatusError.
void DescribeDataset(IPropertySet* metadata, const String& name, ISpatialReference* reference);

}  // namespace Vrel

#endif  // LOCATORS_BASE_DATASET_METADATA_H_
