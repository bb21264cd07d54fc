// Locators of an older generation: an index file "Streets.mxs" beside "Streets.ixs". They
// can be opened and deleted, never changed.
//
// The file is the text dump of a small object database: a version line, then records that open with
// "(Class.number", hold lines of "key:value" and end with ")".
//
//   V3.0
//   (ODB.1 … )            what kind of dump it is
//   (MSrc.2 … )           offsets and the field for zones
//   (MTab.3 … )           the reference table, its rule files, and the numbers of the records below
//   (MField.4 … )         one each for its fields, indexes and queries
//
// A style file (".kds") gives all that the dump does not say.
#ifndef WORKSPACES_FOLDER_LEGACY_INDEX_FILE_H_
#define WORKSPACES_FOLDER_LEGACY_INDEX_FILE_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;
struct LocatorFileHeader;

// By the extension, ".mx" and a letter for the kind of reference data.
bool IsLegacyIndexFile(std::u16string_view path);
// "Streets.ixs" for "Streets.mxs".
String LegacyCompanionFile(std::u16string_view path);

// As ReadLocatorFile (locator_file.h). E_FAIL for a dump that cannot be understood whole.
HRESULT ReadLegacyIndexFile(const String& path, LocatorFileHeader* header,
                            IPropertySet* properties);

}  // namespace Vrel

#endif  // WORKSPACES_FOLDER_LEGACY_INDEX_FILE_H_
