#include "workspaces/manager/self_contained_composite.h"

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/class_extensions.h"
#include "platform/data/names.h"
#include "platform/system/files.h"
#include "workspaces/entries/undo_steps.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

constexpr int kDeepest = 32;

ComPtr<ILocatorWorkspaceName> WorkspaceNameOf(ILocatorName* name) {
  ComPtr<ILocatorWorkspaceName> workspace;
  Check(name->GetWorkspaceName(workspace.Out()));
  return workspace;
}

bool IsOnServer(ILocatorName* name) {
  int32_t kind = ILocatorWorkspaceName::kNothing;
  const auto workspace = WorkspaceNameOf(name);
  if (workspace) Check(workspace->GetKind(&kind));
  return kind == ILocatorWorkspaceName::kServer;
}

// Gives the name the workspace that the server has in place of its own, when it has one.
void MapToServer(ILocatorName* name, IServerContext* server, ILocatorManager2* manager) {
  const auto locators = WorkspaceNameOf(name);
  ComPtr<IWorkspaceName> workspace;
  if (locators) Check(locators->GetWorkspaceName(workspace.Out()));
  const auto place = workspace.As<IWorkspaceName2>();
  VARIANT_BOOL is_mapped = VARIANT_FALSE;
  BString client, mapped, path;
  if (!place) return;
  Check(server->MapToServer(place.Get(), &is_mapped, client.Out(), mapped.Out()));
  Check(locators->GetPath(path.Out()));
  if (!is_mapped || client.IsEmpty() ||
      CompareNoCase(path.View().substr(0, client.Length()), client) != 0) {
    return;
  }
  const String there = mapped.Str() + String(path.View().substr(client.Length()));
  ComPtr<ILocatorWorkspace> target;
  ComPtr<ILocatorWorkspaceName> target_name;
  Check(manager->GetLocatorWorkspaceFromPath(there.c_str(), target.Out()));
  Check(target->GetLocatorWorkspaceName(target_name.Out()));
  Check(name->SetWorkspaceName(target_name.Get()));
}

// In place of one of its name, which comes back when the new one cannot be written.
ComPtr<ILocatorName> Write(ILocator* composite, ILocatorName* name, const String& folder,
                           ILocatorManager2* manager) {
  ComPtr<ILocatorWorkspace> source, target;
  ComPtr<ILocatorName> written;
  BString text, owner, bare_name;
  Check(manager->GetLocatorWorkspaceFromPath(folder.c_str(), target.Out()));
  Check(OpenName(WorkspaceNameOf(name).Get(), source.Out()));
  Check(composite->GetName(text.Out()));
  if (IsSameLocatorWorkspace(source.Get(), target.Get())) {
    Check(target->SaveLocator(composite));
    Check(target->GetLocatorName(text.c_str(), written.Out()));
    return written;
  }
  const auto names = target.As<ILocatorWorkspaceImpl>();
  if (!names) throw StatusError{E_NOINTERFACE};
  Check(names->SplitName(text.c_str(), owner.Out(), bare_name.Out()));
  UndoSteps undo;
  String old_name;
  ComPtr<ILocatorName> old;
  if (Succeeded(target->GetLocatorName(bare_name.c_str(), old.Out()))) {
    old_name = MakeUniqueLocatorName(bare_name, target.Get());
    Check(target->RenameLocator(bare_name.c_str(), old_name.c_str()));
    undo.Add([&] { target->RenameLocator(old_name.c_str(), bare_name.c_str()); });
  }
  Check(target->AddLocator(bare_name.c_str(), composite, nullptr, nullptr, nullptr));
  undo.Keep();
  if (old) Check(target->DeleteLocator(old_name.c_str()));
  Check(target->GetLocatorName(bare_name.c_str(), written.Out()));
  return written;
}

ComPtr<ILocatorName> Copy(ILocatorName* name, IServerContext* server, const String& folder,
                          ILocatorManager2* manager, int depth) {
  if (depth > kDeepest) throw StatusError{E_FAIL};
  ComPtr<ILocator> locator;
  if (IsOnServer(name)) return nullptr;
  Check(OpenName(name, locator.Out()));
  const auto composite = locator.As<ICompositeLocatorImpl>();
  if (!composite) return nullptr;
  const auto properties = locator.As<IGeocodingProperties>();
  if (!properties) throw StatusError{E_NOINTERFACE};
  Check(properties->SetUseRelativePaths(VARIANT_FALSE));
  // Those of the participants come into it.
  UndoSteps undo;
  if (CreateFolder(folder)) {
    undo.Add([&] { RemoveFolder(folder); });
  } else if (!FolderExists(folder)) {
    throw StatusError{E_FAIL};
  }

  ComPtr<IEnumLocatorName> participants;
  ComPtr<IEnumBSTR> names;
  Check(composite->GetParticipantNames(participants.Out(), names.Out()));
  bool has_any = false;
  int32_t copies = 0;
  HRESULT hr;
  for (ComPtr<ILocatorName> each; (hr = participants->Next(each.Out())) == S_OK;) {
    BString own_name;
    if (names->Next(own_name.Out()) != S_OK) throw StatusError{E_FAIL};
    if (IsOnServer(each.Get())) continue;
    MapToServer(each.Get(), server, manager);
    const String place = JoinPath(folder, Format(u"%02d", copies));
    const ComPtr<ILocatorName> copy = Copy(each.Get(), server, place, manager, depth + 1);
    if (copy) ++copies;
    Check(composite->SetParticipantLocatorName(own_name.c_str(), copy ? copy.Get() : each.Get()));
    has_any = true;
  }
  Check(hr);
  if (!has_any) return nullptr;
  ComPtr<ILocatorName> written = Write(locator.Get(), name, folder, manager);
  undo.Keep();
  return written;
}

}  // namespace

ComPtr<ILocatorName> CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                               const String& folder, ILocatorManager2* manager) {
  return Copy(name, server, folder, manager, 0);
}

}  // namespace Vrel
