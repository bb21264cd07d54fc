#include "module/workspaces/sharing_analyzer.h"

#include <algorithm>

#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/workspaces/locator_connection.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/class_extensions.h"
#include "platform/geoprocessing/analyzer_message.h"

namespace Vrel {

namespace {

struct Finding {
  int32_t code, category, severity;
  uint32_t text;  // number of the library's message
};
constexpr Finding kFindings[] = {
    {kParticipantIsMissing, 0, 0, 1163},
    {kCustomPlugins, 0, 0, 1164},
    {kLocatorIsInvalid, 0, 0, 1165},
    {kAliasTableNotSupported, 0, 0, 1168},
    {kUnknownSpatialReference, 4, 1, 1166},
    {kLocatorWillBeCopied, 4, 1, 1162},
    {kPersonalGeodatabaseWillBeCopied, 4, 2, 1170},
    {kAliasTableWillBeReset, 4, 2, 1169},
    {kCompositeWillBeCopied, 3, 2, 1167},
    {kLocatorMustBeRegistered, 0, 0, 1171},
    {kCompositeMustBeCopied, 0, 0, 1201},
    {kLocatorTooOld, 0, 0, 1183},
    {kSelectionNotSupported, 4, 2, 1184},
};

HRESULT AddAliasFinding(IMessageCollection* messages, uint32_t flag, IUnknown* locator,
                        ILocatorName* name, IUnknown* extra) {
  ComPtr<IPlaceNameAlias> alias = QueryFor<IPlaceNameAlias>(locator);
  ComPtr<ITableName> table;
  if (!alias || Failed(alias->GetAliasTable(table.Out())) || !table) return S_OK;
  return AddAnalyzerMessage(messages, kAliasTableNotSupported, name, flag, extra);
}

// The finding about the locator's data when it is shared with a server, 0 for none.
int32_t FindCopying(ILocator* locator, ILocatorName* name) {
  bool registered = false;
  Check(BuildWorkspaceConnectionString(CreateObject<IServerContext>(kServerContextClass).Get(),
                                       name, &registered, nullptr));
  const bool stays = registered || GetWorkspaceKind(name) == ILocatorWorkspaceName::kServer;
  if (QueryFor<ICompositeLocator>(locator)) return kCompositeWillBeCopied;
  if (IsPersonalGeodatabaseWorkspace(name)) return kPersonalGeodatabaseWillBeCopied;
  return stays ? 0 : kLocatorWillBeCopied;
}

}  // namespace

HRESULT AddAnalyzerMessage(IMessageCollection* messages, int32_t code, ILocatorName* name,
                           uint32_t flag, IUnknown* extra) {
  if (!messages || !name) return E_INVALIDARG;
  const Finding* finding = std::ranges::find(kFindings, code, &Finding::code);
  if (finding == std::end(kFindings)) return S_OK;
  return Guard([&] {
    const ComPtr<IArray> objects = NewArray();
    ComPtr<IAnalyzerMessage> message;
    Check(CreateInstance(kAnalyzerMessageClass, message.Out()));
    for (IUnknown* object : {static_cast<IUnknown*>(name), static_cast<IUnknown*>(name), extra}) {
      if (object) Check(objects->Add(object));
    }
    Check(message->PutCode(code));
    Check(message->PutObjects(objects.Get()));
    Check(message->PutCategory(finding->category));
    Check(message->PutSeverity(finding->severity));
    Check(message->PutText(ModuleMessage(finding->text).c_str()));
    Check(message->PutFlag(flag));
    return messages->Add(message.Get());
  });
}

HRESULT AnalyzeLocator(IMessageCollection* messages, uint32_t flag, ILocator* locator,
                       IUnknown* extra) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    const auto dataset = QueryFor<ILocatorDataset>(locator);
    if (!dataset) return E_NOINTERFACE;
    ComPtr<ILocatorName> name;
    Check(dataset->GetLocatorName(name.Out()));
    if (!name) return E_INVALIDARG;
    const int32_t copying = flag == 0 ? FindCopying(locator, name.Get()) : 0;
    if (copying) Check(AddAnalyzerMessage(messages, copying, name.Get(), flag, extra));
    return AddAliasFinding(messages, flag, locator, name.Get(), extra);
  });
}

HRESULT AnalyzeLocatorFromName(ILocatorName* name, uint32_t flag, IMessageCollection* messages,
                               IUnknown* extra) {
  if (!messages) return E_INVALIDARG;
  ComPtr<ILocator> locator;
  if (Failed(OpenName(name, locator.Out()))) {
    return AddAnalyzerMessage(messages, kLocatorIsInvalid, name, flag, extra);
  }
  ComPtr<IAnalyzeLocator> analysis = locator.As<IAnalyzeLocator>();
  return analysis ? analysis->AnalyzeForServerSharing(messages, static_cast<int32_t>(flag), extra)
                  : S_OK;
}

HRESULT AnalyzeLocatorFromNameB(ILocatorName* name, IMessageCollection* messages) {
  if (!messages) return E_INVALIDARG;
  ComPtr<ILocator> locator;
  if (Failed(OpenName(name, locator.Out()))) {
    return AddAnalyzerMessage(messages, kLocatorIsInvalid, name);
  }
  if (ComPtr<IAnalyzeLocator> analysis = locator.As<IAnalyzeLocator>()) {
    HRESULT hr = analysis->AnalyzeForStandaloneSharing(messages);
    if (Failed(hr)) return hr;
  }
  return AddAliasFinding(messages, 0, locator.Get(), name, nullptr);
}

}  // namespace Vrel
