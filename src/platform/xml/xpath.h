// Selections by XPath 1.0, in steps that are counted.
//
//   uint64_t steps = 1'000'000;
//   for (xmlNode* def : SelectByXPath(top, "section/def[@name = 'type_Qy']", &steps)) …
//
// An expression may come from others, and a short one can compare all nodes and texts of a document
// with each other. The evaluator of libxml2 leaves texts, unions and what several nodes lead to out
// of its count: with a limit of 10 million, `//*[//*[contains(/, "y")]]` takes it 79 seconds on 50 KB.
// So paths are followed here, and only functions and operators are those of libxml2. Without
// namespaces: a prefix other than "xml" is refused, and so are variables, the function `id` and the
// axis `namespace`.
#ifndef PLATFORM_XML_XPATH_H_
#define PLATFORM_XML_XPATH_H_

#include <libxml/tree.h>

#include <cstdint>
#include <string_view>
#include <vector>

namespace Vrel {

// In document order, each node once. Each node that is looked at takes a step, and so do any 8
// bytes of text. Without `steps` there is no limit. Throws StatusError when the expression cannot
// be read or finds no nodes but a text or number, and when it takes more steps than there are: then
// 0 are left.
std::vector<xmlNode*> SelectByXPath(xmlNode* from, std::string_view xpath,
                                    uint64_t* steps = nullptr);

}  // namespace Vrel

#endif  // PLATFORM_XML_XPATH_H_
