#include "workspaces/entries/reference_data.h"

#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/values/objects.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// That of the first reference table; null when there is none.
ComPtr<IWorkspace> FindReferenceWorkspace(IUnknown* locator) {
  ComPtr<IReferenceDataTables> tables = QueryFor<IReferenceDataTables>(locator);
  ComPtr<IEnumReferenceDataTable> list;
  if (tables) tables->GetTables(list.Out());
  if (!list) return nullptr;
  ComPtr<IReferenceDataTable> first;
  ComPtr<IUnknown> dataset;
  ComPtr<IWorkspaceName> name;
  ComPtr<IWorkspace> workspace;
  list->Reset();  // the host walks the same list
  list->Next(first.Out());
  list->Reset();
  if (first) first->Dataset(dataset.Out());
  if (ComPtr<IDatasetName> table = dataset.As<IDatasetName>()) table->GetWorkspaceName(name.Out());
  OpenName(name.Get(), workspace.Out());
  return workspace;
}

}  // namespace

void SetBuildText(IUnknown* locator) {
  const auto options = QueryFor<IVrelLocatorBuildOptionsEdit>(locator);
  BString text;
  if (!options) return;
  Check(options->GetGeodatabaseVersion(text.Out()));
  if (!text.IsEmpty()) return;
  const auto source = QueryFor<IBuildTextSource>(FindReferenceWorkspace(locator).Get());
  ComPtr<IBuildText> found;
  if (!source || Failed(source->GetBuildObject(found.Out())) || !found) return;
  Check(found->GetText(text.Out()));
  Check(options->SetGeodatabaseVersion(text.c_str()));
}

}  // namespace Vrel
