// The datasets that hosts give to a style or locator, by their names.
#ifndef STYLES_DATASET_NAME_H_
#define STYLES_DATASET_NAME_H_

#include "platform/core/values.h"
#include "platform/data/names.h"

namespace Vrel {

struct ITable;

// A host gives a table or its name; the name is what is kept, so that nothing stays open. E_FAIL
// for anything else.
HRESULT GetDatasetName(IUnknown* dataset, ITableName** out);
// The name by which the workspace knows the dataset: "Streets", in a folder's container
// "Town:Streets".
HRESULT GetNameInWorkspace(ITableName* dataset, String* out);
// The way back: a dataset in a workspace. Only one with shapes can lie in a container.
HRESULT CreateDatasetName(IWorkspaceName* workspace, std::u16string_view name_in_workspace,
                          bool has_shapes, ITableName** out);

// The column of a table that plays a role: that of the shapes, or the first of the preferred names
// that is there, as the table spells it. Empty when none is; E_FAIL without shapes.
HRESULT FindColumn(ITable* table, bool for_shapes, const StringArray& preferred_names,
                   BString* out);

}  // namespace Vrel

#endif  // STYLES_DATASET_NAME_H_
