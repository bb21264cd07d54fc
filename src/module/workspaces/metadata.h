// Metadata documents of locators.
#ifndef MODULE_WORKSPACES_METADATA_H_
#define MODULE_WORKSPACES_METADATA_H_

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

struct IXmlPropertySetText;  // platform/data/metadata.h

// Combines a document with a file that says how metadata is shown. Nothing here applies such files,
// so it fails, and the caller goes on with the document as it is: E_FAIL without the file,
// E_NOINTERFACE with it.
inline HRESULT MergeMetadataFile(IUnknown* metadata, const char16_t* path,
                                 IXmlPropertySetText** merged) {
  if (!merged) return E_POINTER;
  *merged = nullptr;
  if (!metadata) return E_INVALIDARG;
  return FileExists(ViewOf(path)) ? E_NOINTERFACE : E_FAIL;
}

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_METADATA_H_
