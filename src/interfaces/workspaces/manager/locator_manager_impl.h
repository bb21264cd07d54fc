// Further services of the locator manager: copies, packages, shared locators, the process's logger.
//
// `server` is the host's server context, which knows what a server has already; keywords and
// trackers may be null.
#ifndef INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_IMPL_H_
#define INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_IMPL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IEnumBSTR;
struct IEnumLocator;
struct IEnumLocatorName;
struct IEnvelope;
struct IGeometry;
struct ILocator;
struct ILocatorLogger;
struct ILocatorName;
struct ILocatorWorkspace;
struct IMessageCollection;
struct IServerContext;
struct IStepProgressor;
struct ITrackCancel;

struct ILocatorManagerImpl : IUnknown {
  static constexpr GUID kIid = Uuid("A600C1A0-D9E5-4340-B7D1-FD5716851490");
  // `move` is false afterwards when the locator was copied but could not be removed from its
  // source.
  virtual HRESULT CopyLocator(ILocatorName* name, ILocatorWorkspace* target, VARIANT_BOOL* move,
                              const char16_t* keyword, ITrackCancel* tracker) = 0;
  // The same with a bar that is shown meanwhile; it may be null.
  virtual HRESULT CopyLocatorWithProgress(ILocatorName* name, ILocatorWorkspace* target,
                                          VARIANT_BOOL* move, const char16_t* keyword,
                                          IStepProgressor* progressor) = 0;

  // What a host offers before its user has chosen anything.
  virtual HRESULT GetDefaultLocators(IEnumLocator** out) = 0;
  virtual HRESULT GetDefaultLocatorNames(IEnumLocatorName** out) = 0;
  virtual HRESULT GetPortalDefaultLocators(IEnumLocator** out) = 0;

  // A locator with all that it needs, in a folder that can be moved elsewhere. `packaged` are the
  // names of what lies there now, participants first; null when they are not wanted.
  virtual HRESULT PackageLocatorStrings(ILocatorName* name, const char16_t* folder,
                                        VARIANT_BOOL copy, IServerContext* server,
                                        ITrackCancel* tracker, IEnumBSTR** packaged) = 0;
  // May the locator be shared? Findings go into the message list. Options may be null.
  virtual HRESULT AnalyzeLocatorByName(ILocatorName* name, uint32_t flag,
                                       IMessageCollection* messages, IUnknown* options) = 0;
  virtual HRESULT PackageLocator(ILocatorName* name, const char16_t* folder,
                                 VARIANT_BOOL version_folder, VARIANT_BOOL copy,
                                 IServerContext* server, ITrackCancel* tracker,
                                 IEnumLocatorName** packaged) = 0;
  virtual HRESULT GetLocatorsToPackage(ILocatorName* name, IServerContext* server,
                                       IEnumLocatorName** out) = 0;
  // A composite with copies below `base_path` of those composites that it asks. One of its name there gives
  // way, but for the folders "00" and "Town files" that were made for it: delete them when nobody needs them.
  virtual HRESULT CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                            const char16_t* base_path, ILocatorName** out) = 0;

  // The receiver of coded messages of the whole process. None installed: E_FAIL. The first one
  // wins; each Attach needs its Detach.
  virtual HRESULT GetLocatorLogger(ILocatorLogger** out) = 0;
  virtual HRESULT AttachLocatorLogger(ILocatorLogger* logger) = 0;
  virtual HRESULT DetachLocatorLogger() = 0;

  // Geocoding services of the user's portal.
  virtual HRESULT GetOnlineServiceInfo(IUnknown* object, BSTR* text, BSTR* token) = 0;
  virtual HRESULT IsOnlineGeocodeService(ILocatorName* name, VARIANT_BOOL* out,
                                         VARIANT_BOOL* has_token) = 0;
  // The locator, opened anew with the portal's identity. `declined`: the user did not sign in.
  virtual HRESULT CheckOnlineService(ILocator* locator, VARIANT_BOOL allow_sign_in,
                                     VARIANT_BOOL* declined, ILocator** out) = 0;

  virtual HRESULT CompileLocator(ILocatorName* name, ITrackCancel* tracker) = 0;
  virtual HRESULT PackageLocatorInGeometry(ILocatorName* name, IGeometry* area,
                                           const char16_t* folder, VARIANT_BOOL copy,
                                           IServerContext* server, ITrackCancel* tracker,
                                           IEnumBSTR** packaged) = 0;
  virtual HRESULT AnalyzeLocatorByNameB(ILocatorName* name, IMessageCollection* messages) = 0;
  virtual HRESULT PackageLocatorClipped(ILocatorName* name, IEnvelope* extent,
                                        const char16_t* folder, VARIANT_BOOL copy,
                                        IServerContext* server, ITrackCancel* tracker,
                                        IEnumBSTR** packaged) = 0;
  virtual HRESULT CompileLocatorEx(ILocatorName* name, int32_t mode, ITrackCancel* tracker) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_MANAGER_LOCATOR_MANAGER_IMPL_H_
