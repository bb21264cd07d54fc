// The creators of this area's classes, for the layer's table (com/class_table.h).
#ifndef PLATFORM_XML_CREATORS_H_
#define PLATFORM_XML_CREATORS_H_

#include "platform/com/class_table.h"

namespace Vrel {

ClassCreator CreateXmlDocument;
ClassCreator CreateXmlSchemaCache;
ClassCreator CreateObjectXmlSerializer;

}  // namespace Vrel

#endif  // PLATFORM_XML_CREATORS_H_
