// One XML Schema, read by libxml2.
#ifndef PLATFORM_XML_XML_SCHEMA_H_
#define PLATFORM_XML_XML_SCHEMA_H_

#include <libxml/xmlschemas.h>

#include "platform/com/com_object.h"
#include "platform/xml/xml.h"
#include "platform/xml/xml_tree.h"

namespace Vrel {

class CXmlSchemaCache final : public ComObject<IXMLDOMSchemaCache> {
 public:
  HRESULT add(const char16_t* name_space, const char16_t* path) override;
  // Throws StatusError without a schema.
  XmlFault Check(xmlDoc* document) const;

 private:
  std::shared_ptr<XmlTree> source_;  // the schema reads it to its end
  std::shared_ptr<xmlSchema> schema_;
};

}  // namespace Vrel

#endif  // PLATFORM_XML_XML_SCHEMA_H_
