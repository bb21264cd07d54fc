/*
 * Fits a locator's settings to the database that holds its reference data. The workspace of the
 * first reference table is found first and may supply a build text, then the prefixed properties
 * that suit its kind of database are applied. The properties are read only after the build text is
 * set and are written back as one set, so that the earlier step is not undone by an older copy.
 */
#include "workspaces/entries/reference_data.h"

#include "engine/definition/data_source.h"
#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// That of the first reference table; null when there is none.
ComPtr<IWorkspace> FindReferenceWorkspace(IUnknown* locator) {
  ComPtr<IReferenceDataTables> tables = QueryFor<IReferenceDataTables>(locator);
  ComPtr<IEnumReferenceDataTable> list;
  // The steps from here on are not checked: a locator without reference tables, or with one that
  // names no dataset, is no error and simply yields no workspace.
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

void SetBuildText(IUnknown* locator, IWorkspace* workspace) {
  const auto options = QueryFor<IVrelLocatorBuildOptionsEdit>(locator);
  const auto source = QueryFor<IBuildTextSource>(workspace);
  BString text;
  // Nothing is set unless the locator can take the text and the workspace can give one.
  if (!options || !source) return;
  Check(options->GetGeodatabaseVersion(text.Out()));
  ComPtr<IBuildText> found;
  // A text that the locator already has wins, and the database is then not asked.
  if (!text.IsEmpty() || Failed(source->GetBuildObject(found.Out())) || !found) return;
  Check(found->GetText(text.Out()));
  Check(options->SetGeodatabaseVersion(text.c_str()));
}

}  // namespace

void ApplyReferenceDataDefinitions(IUnknown* locator) {
  ComPtr<ILocatorImpl> stored = QueryFor<ILocatorImpl>(locator);
  if (!stored) throw StatusError{E_NOINTERFACE};
  const ComPtr<IWorkspace> workspace = FindReferenceWorkspace(locator);
  SetBuildText(locator, workspace.Get());

  ComPtr<IPropertySet> properties;
  Check(stored->GetProperties(properties.Out()));
  bool is_changed = false;  // else a locator that just matches a table need not take them
  const auto apply = [&](const char16_t* prefix) {
    // Only S_OK counts as a change. Another success code leaves the flag alone, and a failure
    // throws before anything is written back.
    const HRESULT hr = GetPrefixedProperties(properties.Get(), prefix, nullptr);
    Check(hr);
    is_changed |= hr == S_OK;
  };
  // The general definitions go first so that those for the database win. With "RdDef::X" as 1 and
  // "RdSQL::X" as 2, X ends as 2 on "MSSql" and as 1 on "Oracle" if that has no X of its own.
  apply(u"RdDef");
  const String database = LE::GetDbmsKind(workspace.Get());
  for (const auto& [kind, prefix] : {std::pair{u"Oracle", u"RdOra"},
                                     {u"Informix", u"RdInf"},
                                     {u"MSSql", u"RdSQL"},
                                     {u"DB2", u"RdDB2"}}) {
    // The kinds differ, so at most one prefix applies. For an unlisted kind the general
    // definitions stand alone.
    if (kind == database) apply(prefix);
  }
  if (is_changed) Check(stored->SetProperties(properties.Get()));
}

}  // namespace Vrel
