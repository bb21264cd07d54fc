/*
 * Answers a host geodatabase's questions about the address locators kept in it and copies those
 * locators into the host's catalog. Init stores the host pointer that get_Workspace needs;
 * OpenLocatorWorkspace starts from get_Workspace, and the table names, GetName and
 * RegisterLocators start from OpenLocatorWorkspace. Helpers throw on failure, and the interface
 * methods turn that back into a status at their edge. RegisterLocators walks the list of locators
 * and hands each one to Register, whose answer decides whether the walk goes on.
 */
#include "workspaces/database/address_locator_workspace_extension.h"

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/core/basic_enumerator.h"
#include "module/values/properties.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/geoprocessing/registration.h"
#include "platform/geoprocessing/values.h"

namespace Vrel {

namespace {

using NoDatasetNames = LE::BasicEnumerator<IEnumDatasetName>;

// Not a final failure for Register: it makes it switch from AddItem to CreateItem and AddNewItem.
constexpr HRESULT kNeedsNewItem = static_cast<HRESULT>(0x80042602);
constexpr uint32_t kTitleMessage = 1006, kBeginMessage = 1007, kEndMessage = 1010,
                   kNoWorkspaceMessage = 1019, kNameMessage = 1028, kNoTableMessage = 1033,
                   kNoMetadataMessage = 1037, kNotAddedMessage = 1038;

}  // namespace

HRESULT AddressLocatorWorkspaceExtension::Init(IWorkspaceHost* host) {
  host_ = host;
  return S_OK;
}

HRESULT AddressLocatorWorkspaceExtension::Shutdown() {
  host_ = nullptr;
  return S_OK;
}

// ---- What the host asks ------------------------------------------------------------------------

HRESULT AddressLocatorWorkspaceExtension::get_Name(BSTR* out) {
  return HandOut(ModuleMessage(kNameMessage), out);
}

HRESULT AddressLocatorWorkspaceExtension::get_GUID(IClassIdentifier** out) {
  return GuardOut(out, [&] {
    ComPtr<IClassIdentifier> identifier;
    Check(CreateInstance(kClassIdentifierClass, identifier.Out()));
    Check(identifier->Put(ClassIdentifier()));
    *out = identifier.Detach();
  });
}

// Succeeds with a null enumerator, which stands for "no private names" and agrees with
// IsPrivateDataset. Callers have to test the pointer and not just the status.
HRESULT AddressLocatorWorkspaceExtension::get_PrivateDatasetNames(IEnumBSTR** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return S_OK;
}

HRESULT AddressLocatorWorkspaceExtension::get_DataDictionaryTableNames(IEnumBSTR** out) {
  return GuardOut(out, [&] {
    // A locator workspace without ILocatorWorkspaceImpl has no index tables to name, so that case
    // is a success and not an error.
    const auto tables = OpenLocatorWorkspace().As<ILocatorWorkspaceImpl>();
    return tables ? tables->GetIndexTableNames(out) : S_OK;
  });
}

HRESULT AddressLocatorWorkspaceExtension::IsPrivateDataset(const char16_t*, VARIANT_BOOL* out) {
  return HandOut(false, out);
}

HRESULT AddressLocatorWorkspaceExtension::get_Workspace(IWorkspace** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return host_ ? host_->GetWorkspace(out) : E_UNEXPECTED;
}

HRESULT AddressLocatorWorkspaceExtension::GetDatasetNames(IEnumDatasetName** first,
                                                          IEnumDatasetName** second) {
  if (!first || !second) return E_POINTER;
  *first = *second = nullptr;
  return Guard([&] {
    // The first enumerator stays in a ComPtr until the second exists. If making the second one
    // throws, the first is released and both outputs are still null.
    ComPtr<IEnumDatasetName> names = MakeObject<NoDatasetNames>();
    *second = MakeObject<NoDatasetNames>().Detach();
    *first = names.Detach();
  });
}

HRESULT AddressLocatorWorkspaceExtension::GetName(IDataElement* element, IName** out) {
  return GuardOut(out, [&] {
    if (!element) return E_INVALIDARG;
    BString text;
    ComPtr<ILocatorName> name;
    Check(element->GetName(text.Out()));
    Check(OpenLocatorWorkspace()->GetLocatorName(text.c_str(), name.Out()));
    // QueryInterface gives the caller a reference of its own; the one in name is released on
    // return.
    return name->QueryInterface(IName::kIid, reinterpret_cast<void**>(out));
  });
}

ComPtr<ILocatorWorkspace> AddressLocatorWorkspaceExtension::OpenLocatorWorkspace() {
  ComPtr<IWorkspace> workspace;
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> locators;
  // Comes first so that a missing host ends the call with E_UNEXPECTED before a manager is
  // created.
  Check(get_Workspace(workspace.Out()));
  Check(CreateInstance(kLocatorManagerClass, manager.Out()));
  Check(manager->GetLocatorWorkspace(workspace.Get(), locators.Out()));
  return locators;
}

// ---- The host's catalog ------------------------------------------------------------------------

HRESULT AddressLocatorWorkspaceExtension::RegisterLocators(IUnknown* report_object) {
  // Everything that follows is told to the host through this interface, so an object without it is
  // refused before any work starts.
  const auto report = QueryFor<IRegistrationReport>(report_object);
  if (!report) return E_INVALIDARG;
  return Guard([&] {
    report->PutTitle(ModuleMessage(kTitleMessage).c_str());
    report->PutMessage(ModuleMessage(kBeginMessage).c_str());
    ComPtr<ICatalogContainer> catalog;
    Check(report->GetContainer(catalog.Out()));
    ComPtr<ILocatorWorkspace> locators;
    // An inner Guard, so that a failure to open becomes a status that can be reported as fatal.
    // With the outer Guard alone the host would get the status but no message.
    const HRESULT opened = Guard([&] { locators = OpenLocatorWorkspace(); });
    if (Failed(opened)) {
      return report->ReportFatal(opened, ModuleMessage(kNoWorkspaceMessage).c_str());
    }
    ComPtr<IEnumLocator> list;
    Check(locators->GetLocators(ILocatorWorkspace::kLocators, nullptr, list.Out()));
    for (ComPtr<ILocator> locator; IsThere(list->Next(locator.Out()));) {
      // An empty answer means "go on", both after a locator was added and after one was skipped.
      // Any value ends the walk, even a success code returned by the report, and then the end
      // message is not sent.
      const std::optional<HRESULT> answer =
          Register(locator.Get(), locators.Get(), catalog.Get(), report.Get());
      if (answer) return *answer;
    }
    report->PutMessage(ModuleMessage(kEndMessage).c_str());
    return S_OK;
  });
}

// Gathers the properties and the index table first, then fills a catalog item, and adds it last.
// It leaves in three ways: nothing after adding or skipping, the status of ReportFailure, or an
// exception from Check, which the Guard in RegisterLocators turns into a status.
std::optional<HRESULT> AddressLocatorWorkspaceExtension::Register(ILocator* locator,
                                                                  ILocatorWorkspace* locators,
                                                                  ICatalogContainer* catalog,
                                                                  IRegistrationReport* report) {
  BString name, table_name;
  ComPtr<IPropertySet> properties, metadata;
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> table;
  ComPtr<ICatalogItem> item;
  const auto skip = [&](HRESULT hr, const BString& what) {
    report->ReportSkipped(hr, Format(ModuleMessage(kNoTableMessage), what.Str()).c_str(),
                          what.c_str());
    return std::nullopt;
  };
  const auto fail = [&](HRESULT hr, uint32_t message, const BString& what) {
    return report->ReportFailure(hr, Format(ModuleMessage(message), what.Str()).c_str(),
                                 what.c_str());
  };
  Check(locator->GetName(name.Out()));
  HRESULT hr = GetLocatorPropertySet(locator, properties.Out());
  if (Failed(hr)) return skip(hr, name);

  const auto store = QueryFor<ILocatorWorkspaceImpl>(locators);
  if (!store) throw StatusError{E_NOINTERFACE};
  // The table is found by the safe name from the properties, while the metadata below is found by
  // the locator's own name. The two can differ, so they must not be swapped.
  const String safe_name = RequiredText(properties.Get(), u"SafeLocatorName");
  Check(store->GetIndexTableName(safe_name.c_str(), table_name.Out()));
  Check(get_Workspace(workspace.Out()));
  const auto tables = workspace.As<ITableStore>();
  // A workspace that cannot open tables is treated like a missing table: the locator is skipped
  // and the walk continues.
  hr = tables ? tables->OpenTable(table_name.c_str(), table.Out()) : E_NOINTERFACE;
  if (Failed(hr)) return skip(hr, table_name);

  Check(report->MakeItem(table.As<IDataset>().Get(), item.Out()));
  hr = store->GetMetadata(name.c_str(), metadata.Out());
  // kNoMetadata is let through, so a locator without metadata is still registered.
  if (Failed(hr) && hr != kNoMetadata) return fail(hr, kNoMetadataMessage, name);
  hr = item->PutMetadata(metadata.Get());
  // Runs only if the metadata was accepted. Either of the two calls may therefore leave
  // kNeedsNewItem in hr.
  if (Succeeded(hr)) hr = catalog->AddItem(item.Get());
  if (hr == kNeedsNewItem) {
    // Replaces the item made from the table. The new one is a different object, so the metadata
    // has to be put into it again before it is added.
    hr = catalog->CreateItem(kLocatorItemType, table_name.c_str(), item.Out());
    if (Succeeded(hr)) hr = item->PutMetadata(metadata.Get());
    if (Succeeded(hr)) hr = catalog->AddNewItem(item.Get());
  }
  if (Failed(hr)) return fail(hr, kNotAddedMessage, table_name);
  return std::nullopt;
}

}  // namespace Vrel
