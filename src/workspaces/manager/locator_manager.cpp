#include "workspaces/manager/locator_manager.h"

#include <algorithm>

#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/com/enum_string.h"
#include "module/diag/cancel_trackers.h"
#include "module/diag/locator_log.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/sharing_analyzer.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/server_connection.h"
#include "platform/data/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/http/portal.h"
#include "styles/compiler/xml_to_binary_locator_converter.h"
#include "workspaces/database/database_locator_workspace.h"
#include "workspaces/database/pgdb_locator_workspace.h"
#include "workspaces/entries/locator_enumerators.h"
#include "workspaces/folder/legacy_index_file.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/attached_locator.h"
#include "workspaces/manager/compile_locator.h"
#include "workspaces/manager/default_locators.h"
#include "workspaces/manager/locator_packaging.h"
#include "workspaces/manager/self_contained_composite.h"
#include "workspaces/names/portal_services.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

constexpr uint32_t kCopyingMessage = 1022, kCopyMessage = 1029, kMovingMessage = 1034,
                   kNotInDatabasesMessage = 1200;

// Whether the copy of an older locator reads the original's index, which must then stay.
bool SharesOlderIndex(const BString& original, ILocator* copy) {
  ComPtr<IPropertySet> properties;
  String index;
  if (!IsLegacyIndexFile(original)) return false;
  Check(GetLocatorPropertySet(copy, properties.Out()));
  GetPropertyAsString(properties.Get(), u"RD.IndexFileName", &index);
  const FileSystemPath path(index);
  return CompareNoCase(path.GetName(), LegacyCompanionFile(original)) == 0;
}

}  // namespace

// ---- Workspaces --------------------------------------------------------------------------------

HRESULT LocatorManager::GetLocatorWorkspace(IWorkspace* workspace, ILocatorWorkspace** out) {
  return GuardOut(out, [&] {
    BString path;
    if (workspace) {
      if (QueryFor<INoLocators>(workspace)) throw StatusError{E_FAIL};
      int32_t type;
      Check(workspace->GetType(&type));
      if (type == kEnterpriseDatabase) {
        *out = MakeObject<DatabaseLocatorWorkspace>(workspace).Detach();
        return;
      }
      if (type == kLocalDatabase) {
        *out = MakeObject<PGDBLocatorWorkspace>(workspace).Detach();
        return;
      }
      Check(workspace->GetPathName(path.Out()));
      if (path.IsEmpty()) throw StatusError{E_FAIL};
    }
    *out = LocatorWorkspace::Open(path).Detach();
  });
}

HRESULT LocatorManager::GetLocatorWorkspaceFromPath(const char16_t* path, ILocatorWorkspace** out) {
  return GuardOut(out, [&] {
    const String place(ViewOf(path));
    const ComPtr<ILocatorWorkspaceName> name =
        place.empty() ? nullptr : NameDatabaseOrServer(place, /*ask_host=*/false);
    if (name) return OpenName(name.Get(), out);
    *out = LocatorWorkspace::Open(place).Detach();
    return S_OK;
  });
}

HRESULT LocatorManager::GetServerLocatorWorkspace(IServerConnection* server,
                                                  ILocatorWorkspace** out) {
  if (!server || !out) return Refused(E_POINTER);
  *out = nullptr;
  ComPtr<IServerLocators> locators;
  HRESULT hr = CreateInstance(kServerLocatorsClass, locators.Out());
  if (Succeeded(hr)) hr = locators->SetConnection(server);
  if (Failed(hr)) return hr;
  return locators->QueryInterface(ILocatorWorkspace::kIid, reinterpret_cast<void**>(out));
}

// ---- Copies ------------------------------------------------------------------------------------

HRESULT LocatorManager::CopyLocator(ILocatorName* name, ILocatorWorkspace* target,
                                    VARIANT_BOOL* move, const char16_t* keyword,
                                    ITrackCancel* tracker) {
  if (!name || !target) return Refused(E_INVALIDARG);
  if (!move) return Refused(E_POINTER);
  return Guard([&] {
    ComPtr<ILocatorWorkspaceName> source_name, target_name;
    ComPtr<ILocatorWorkspace> source;
    ComPtr<ILocator> locator;
    BString old_name;
    Check(name->GetWorkspaceName(source_name.Out()));
    Check(OpenName(source_name.Get(), source.Out()));
    Check(OpenName(name, locator.Out()));
    Check(locator->GetName(old_name.Out()));

    int32_t kind;
    Check(target->GetLocatorWorkspaceName(target_name.Out()));
    if (!target_name) return E_INVALIDARG;
    Check(target_name->GetKind(&kind));
    if (kind == ILocatorWorkspaceName::kEnterpriseDatabase ||
        kind == ILocatorWorkspaceName::kLocalGeodatabase) {
      return SetError(E_FAIL, kNotInDatabasesMessage, ILocatorManagerImpl::kIid);
    }
    if (kind == ILocatorWorkspaceName::kServer) throw StatusError{E_FAIL};

    String new_name = old_name.Str();
    if (const auto names = source.As<ILocatorWorkspaceImpl>()) {
      BString owner, bare_name;
      Check(names->SplitName(old_name.c_str(), owner.Out(), bare_name.Out()));
      new_name = bare_name.Str();
    }
    if (IsSameLocatorWorkspace(source.Get(), target)) {
      new_name += u" " + ModuleMessage(kCopyMessage);
    }
    std::replace(new_name.begin(), new_name.end(), u'.', u'_');
    new_name = MakeUniqueLocatorName(new_name, target);
    ComPtr<ILocator> copy;
    Check(target->AddLocator(new_name.c_str(), locator.Get(), keyword, tracker, copy.Out()));
    const bool is_needed = SharesOlderIndex(old_name, copy.Get());
    locator.Reset();
    copy.Reset();
    if (*move && (is_needed || Failed(source->DeleteLocator(old_name.c_str())))) {
      *move = VARIANT_FALSE;
    }
    SetErrorInfo(nullptr);
    return S_OK;
  });
}

HRESULT LocatorManager::CopyLocatorWithProgress(ILocatorName* name, ILocatorWorkspace* target,
                                                VARIANT_BOOL* move, const char16_t* keyword,
                                                IStepProgressor* progressor) {
  if (!move || !name) return Refused(E_INVALIDARG);
  if (!progressor) return CopyLocator(name, target, move, keyword, nullptr);
  return Guard([&] {
    BString text;
    const auto tracker = MakeObject<TrackCancelStub>();
    Check(name->GetName(text.Out()));
    Check(tracker->put_Progressor(progressor));
    progressor->PutMinimum(0);
    progressor->PutMaximum(100);
    progressor->PutPosition(0);
    progressor->Show();
    const String message =
        Format(ModuleMessage(*move ? kMovingMessage : kCopyingMessage), text.Str());
    progressor->PutMessage(message.c_str());
    const HRESULT hr = CopyLocator(name, target, move, keyword, tracker.Get());
    progressor->PutMessage(u"");
    progressor->Hide();
    return hr;
  });
}

// ---- Packages ----------------------------------------------------------------------------------

HRESULT LocatorManager::PackageLocator(ILocatorName* name, const char16_t* folder,
                                       VARIANT_BOOL version_folder, VARIANT_BOOL copy,
                                       IServerContext* server, ITrackCancel* tracker,
                                       IEnumLocatorName** packaged) {
  if (packaged) *packaged = nullptr;
  if (!folder) return Refused(E_INVALIDARG);
  return Guard([&] {
    auto names = Vrel::PackageLocator(name, folder,
                                      {version_folder != 0, copy != 0, server, nullptr, tracker});
    if (packaged) *packaged = MakeObject<LocatorNameEnumerator>(std::move(names)).Detach();
  });
}

HRESULT LocatorManager::PackageLocatorInGeometry(ILocatorName* name, IGeometry* area,
                                                 const char16_t* folder, VARIANT_BOOL copy,
                                                 IServerContext* server, ITrackCancel* tracker,
                                                 IEnumBSTR** packaged) {
  if (packaged) *packaged = nullptr;
  if (!folder) return Refused(E_INVALIDARG);
  return Guard([&] {
    StringArray texts;
    for (const ComPtr<ILocatorName>& each :
         Vrel::PackageLocator(name, folder, {true, copy != 0, server, area, tracker})) {
      BString text;
      Check(each->GetName(text.Out()));
      texts.push_back(text.Str());
    }
    if (packaged) *packaged = MakeObject<EnumString>(std::move(texts)).Detach();
  });
}

HRESULT LocatorManager::PackageLocatorClipped(ILocatorName* name, IEnvelope* extent,
                                              const char16_t* folder, VARIANT_BOOL copy,
                                              IServerContext* server, ITrackCancel* tracker,
                                              IEnumBSTR** packaged) {
  return PackageLocatorInGeometry(name, QueryFor<IGeometry>(extent).Get(), folder, copy, server,
                                  tracker, packaged);
}

HRESULT LocatorManager::PackageLocatorStrings(ILocatorName* name, const char16_t* folder,
                                              VARIANT_BOOL copy, IServerContext* server,
                                              ITrackCancel* tracker, IEnumBSTR** packaged) {
  return PackageLocatorInGeometry(name, nullptr, folder, copy, server, tracker, packaged);
}

HRESULT LocatorManager::GetLocatorsToPackage(ILocatorName* name, IServerContext* server,
                                             IEnumLocatorName** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<LocatorNameEnumerator>(ListLocatorsToPackage(name, server)).Detach();
  });
}

HRESULT LocatorManager::CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                                  const char16_t* base_path, ILocatorName** out) {
  return GuardOut(out, [&] {
    if (!name || !server || !base_path) return E_INVALIDARG;
    *out = Vrel::CopyCompositeParticipants(name, server, base_path, this).Detach();
    return *out ? S_OK : S_FALSE;
  });
}

// ---- Tables that were matched ------------------------------------------------------------------

HRESULT LocatorManager::HasLocatorAttached(IUnknown* table, VARIANT_BOOL* out) {
  if (!table || !out) return Refused(E_POINTER);
  *out = VARIANT_FALSE;
  const auto name = QueryFor<ITableName>(table);
  if (!name) return S_FALSE;
  return Guard([&] {
    const bool has_locator = HasLocatorInMetadata(table) || HasLocatorInDatabase(name.Get());
    SetErrorInfo(nullptr);  // of a database that cannot tell
    return HandOut(has_locator, out);
  });
}

HRESULT LocatorManager::GetAttachedLocator(IUnknown* table, IAttachedLocator** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  const auto matched = QueryFor<ITable>(table);
  if (!matched) return Refused(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IPropertySet> record;
    ComPtr<ILocator> locator = OpenLocatorOfMetadata(matched.Get(), this, &record);
    if (!locator) locator = OpenLocatorOfDatabase(matched.Get());
    if (!locator) return;
    *out = MakeObject<AttachedLocator>(std::move(locator), matched.Get(), record).Detach();
  });
}

// ---- Definitions -------------------------------------------------------------------------------

HRESULT LocatorManager::CompileLocator(ILocatorName* name, ITrackCancel* tracker) {
  return CompileLocatorTree(name, tracker, [](ILocatorName* each) {
    return XMLToBinaryLocatorConverter().Convert(each);
  });
}

// The mode makes no difference.
HRESULT LocatorManager::CompileLocatorEx(ILocatorName* name, int32_t, ITrackCancel* tracker) {
  return CompileLocator(name, tracker);
}

// ---- What a map starts with --------------------------------------------------------------------

HRESULT LocatorManager::GetDefaultLocators(IEnumLocator** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<LocatorEnumerator>(ReadDefaultLocators<ILocator>(this)).Detach();
  });
}

HRESULT LocatorManager::GetDefaultLocatorNames(IEnumLocatorName** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<LocatorNameEnumerator>(ReadDefaultLocators<ILocatorName>(this)).Detach();
  });
}

HRESULT LocatorManager::GetPortalDefaultLocators(IEnumLocator** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<LocatorEnumerator>(ReadDefaultLocators<ILocator>(this, /*from_portal=*/true))
               .Detach();
  });
}

// ---- The user's portal -------------------------------------------------------------------------

HRESULT LocatorManager::GetOnlineServiceInfo(IUnknown* object, BSTR* text, BSTR* token) {
  if (!object || !text || !token) return Refused(E_POINTER);
  *text = *token = nullptr;
  return Guard([&] {
    ComPtr<ILocatorName> name;
    if (const auto dataset = QueryFor<ILocatorDataset>(object)) dataset->GetLocatorName(name.Out());
    if (name) GetTokenOfService(name.Get(), token);  // none while the portal cannot be asked
    if (const auto service = QueryFor<IPortalLocator>(object)) service->GetText(text);
    return S_FALSE;
  });
}

HRESULT LocatorManager::IsOnlineGeocodeService(ILocatorName* name, VARIANT_BOOL* out,
                                               VARIANT_BOOL* has_token) {
  return IsPortalGeocodeService(name, out, has_token);
}

HRESULT LocatorManager::CheckOnlineService(ILocator* locator, VARIANT_BOOL allow_sign_in,
                                           VARIANT_BOOL* declined, ILocator** out) {
  return PreparePortalLocator(locator, allow_sign_in != 0, declined, out);
}

// ---- Sharing and logging -----------------------------------------------------------------------

HRESULT LocatorManager::AnalyzeLocatorByName(ILocatorName* name, uint32_t flag,
                                             IMessageCollection* messages, IUnknown* options) {
  return AnalyzeLocatorFromName(name, flag, messages, options);
}

HRESULT LocatorManager::AnalyzeLocatorByNameB(ILocatorName* name, IMessageCollection* messages) {
  return AnalyzeLocatorFromNameB(name, messages);
}

HRESULT LocatorManager::GetLocatorLogger(ILocatorLogger** out) {
  return Vrel::GetLocatorLogger(out);
}
HRESULT LocatorManager::AttachLocatorLogger(ILocatorLogger* logger) {
  return PushLocatorLogger(logger);
}
HRESULT LocatorManager::DetachLocatorLogger() { return PopLocatorLogger(); }

}  // namespace Vrel
