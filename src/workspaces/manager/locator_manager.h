// The entry point for hosts: finds locators by folder, workspace or path, copies them, and keeps
// the host's logger. Each thread has one manager, which remembers nothing.
//
//   const auto manager = CreateObject<ILocatorManager2>(kLocatorManagerClass);
//   ComPtr<ILocatorWorkspace> folder;
//   HRESULT hr = manager->GetLocatorWorkspaceFromPath(u"/data/town", folder.Out());
#ifndef WORKSPACES_MANAGER_LOCATOR_MANAGER_H_
#define WORKSPACES_MANAGER_LOCATOR_MANAGER_H_

#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "workspaces/names/locator_catalog_path_parser.h"

namespace Vrel {

class LocatorManager final
    : public WithFaces<LocatorCatalogPathParser, ILocatorManager2, ILocatorManagerImpl> {
 public:
  explicit LocatorManager(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // ---- Workspaces ------------------------------------------------------------------------------

  HRESULT GetLocatorWorkspace(IWorkspace* workspace, ILocatorWorkspace** out) override;
  // A folder, a connection file or a database.
  HRESULT GetLocatorWorkspaceFromPath(const char16_t* path, ILocatorWorkspace** out) override;
  HRESULT GetServerLocatorWorkspace(IServerConnection* server, ILocatorWorkspace** out) override;

  // ---- Copies ----------------------------------------------------------------------------------

  // Into any folder. In its own workspace a copy of "Streets" is named "Streets Copy"; a number
  // behind the name keeps it apart from others. A move that cannot delete the original, or whose
  // copy still needs it, sets the flag to false and succeeds.
  HRESULT CopyLocator(ILocatorName* name, ILocatorWorkspace* target, VARIANT_BOOL* move,
                      const char16_t* keyword, ITrackCancel* tracker) override;
  HRESULT CopyLocatorWithProgress(ILocatorName* name, ILocatorWorkspace* target, VARIANT_BOOL* move,
                                  const char16_t* keyword, IStepProgressor* progressor) override;

  // ---- Packages (locator_packaging.h, self_contained_composite.h) ------------------------------

  HRESULT PackageLocator(ILocatorName* name, const char16_t* folder, VARIANT_BOOL version_folder,
                         VARIANT_BOOL copy, IServerContext* server, ITrackCancel* tracker,
                         IEnumLocatorName** packaged) override;
  HRESULT PackageLocatorStrings(ILocatorName* name, const char16_t* folder, VARIANT_BOOL copy,
                                IServerContext* server, ITrackCancel* tracker,
                                IEnumBSTR** packaged) override;
  HRESULT PackageLocatorInGeometry(ILocatorName* name, IGeometry* area, const char16_t* folder,
                                   VARIANT_BOOL copy, IServerContext* server, ITrackCancel* tracker,
                                   IEnumBSTR** packaged) override;
  HRESULT PackageLocatorClipped(ILocatorName* name, IEnvelope* extent, const char16_t* folder,
                                VARIANT_BOOL copy, IServerContext* server, ITrackCancel* tracker,
                                IEnumBSTR** packaged) override;
  HRESULT GetLocatorsToPackage(ILocatorName* name, IServerContext* server,
                               IEnumLocatorName** out) override;
  // S_FALSE when there is nothing to do.
  HRESULT CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                    const char16_t* base_path, ILocatorName** out) override;

  // ---- Tables that were matched (attached_locator.h) -------------------------------------------

  // Of a table or its name; S_FALSE for anything else.
  HRESULT HasLocatorAttached(IUnknown* table, VARIANT_BOOL* out) override;
  HRESULT GetAttachedLocator(IUnknown* table, IAttachedLocator** out) override;

  // ---- Definitions (compile_locator.h) ---------------------------------------------------------

  HRESULT CompileLocator(ILocatorName* name, ITrackCancel* tracker) override;
  HRESULT CompileLocatorEx(ILocatorName* name, int32_t mode, ITrackCancel* tracker) override;

  // ---- What a map starts with (default_locators.h) ---------------------------------------------

  HRESULT GetDefaultLocators(IEnumLocator** out) override;
  HRESULT GetDefaultLocatorNames(IEnumLocatorName** out) override;
  HRESULT GetPortalDefaultLocators(IEnumLocator** out) override;

  // ---- The user's portal (portal_services.h) ---------------------------------------------------

  // S_FALSE unless it fails.
  HRESULT GetOnlineServiceInfo(IUnknown* object, BSTR* text, BSTR* token) override;
  HRESULT IsOnlineGeocodeService(ILocatorName* name, VARIANT_BOOL* out,
                                 VARIANT_BOOL* has_token) override;
  HRESULT CheckOnlineService(ILocator* locator, VARIANT_BOOL allow_sign_in, VARIANT_BOOL* declined,
                             ILocator** out) override;

  // ---- Sharing and logging ---------------------------------------------------------------------

  HRESULT AnalyzeLocatorByName(ILocatorName* name, uint32_t flag, IMessageCollection* messages,
                               IUnknown* options) override;
  HRESULT AnalyzeLocatorByNameB(ILocatorName* name, IMessageCollection* messages) override;
  HRESULT GetLocatorLogger(ILocatorLogger** out) override;
  HRESULT AttachLocatorLogger(ILocatorLogger* logger) override;
  HRESULT DetachLocatorLogger() override;

 protected:
  GUID ClassIdentifier() const override { return kLocatorManagerClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.LocatorManager\""; }
};

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_LOCATOR_MANAGER_H_
