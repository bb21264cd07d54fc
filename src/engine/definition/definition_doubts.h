// Tells the log what a definition says in vain. Such a definition can be read, and its locator
// finds addresses, but not as the author meant: a name leads nowhere, or a number is none.
//
//   if (LocatorLogIsOn()) LogDoubts(document, index);
//
// Two tables in the .cpp say which attributes hold a name, and what gives such names. What cannot
// work at all is refused where it is read (definition_xml.h).
#ifndef ENGINE_DEFINITION_DEFINITION_DOUBTS_H_
#define ENGINE_DEFINITION_DEFINITION_DOUBTS_H_

#include "interfaces/index/search/data_manager.h"
#include "module/xml/xml.h"

namespace Vrel {

namespace LE {

// Never fails. The index may be null.
void LogDoubts(IXMLDOMNode* document, IDataManager* index);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_DEFINITION_DOUBTS_H_
