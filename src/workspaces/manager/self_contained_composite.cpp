/*
 * Works in two passes over the tree of participants. The first notes which entries the composite
 * depends on, before and after their workspaces are mapped to the server. The second goes depth
 * first: it writes the nested composites, points their parent at the copies and then writes the
 * parent. The set from the first pass keeps the second from overwriting an entry that is still
 * needed. Folders and locators made on the way register their removal in one shared list of undo
 * steps, which is kept once the result is complete or an existing locator has been replaced.
 */
#include "workspaces/manager/self_contained_composite.h"

#include <functional>
#include <set>

#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/participant_walk.h"
#include "locators/base/stored_locator.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/class_extensions.h"
#include "platform/data/names.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/stored_paths.h"
#include "workspaces/entries/undo_steps.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/broker_files.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

ComPtr<ILocatorWorkspaceName> WorkspaceNameOf(ILocatorName* name) {
  ComPtr<ILocatorWorkspaceName> workspace;
  Check(name->GetWorkspaceName(workspace.Out()));
  return workspace;
}

bool IsOnServer(ILocatorName* name) {
  return GetWorkspaceKind(name) == ILocatorWorkspaceName::kServer;
}

// An object serves a single run, since needed_ and undo_ fill up on the way and are not reset.
class Copier {
 public:
  Copier(IServerContext* server, ILocatorManager2* manager) : server_(server), manager_(manager) {}

  ComPtr<ILocatorName> Run(ILocatorName* name, const String& folder) {
    // Has to finish before Copy writes anything, because Write consults needed_ before it replaces
    // an entry.
    CollectParticipants(name);
    ComPtr<ILocatorName> written = Copy(name, [&] {
      // Copy calls this only when it meets a participant to handle, so a composite without any
      // leaves no empty folder behind. A folder that was there before gets no undo step and
      // survives a failure.
      if (CreateFolder(folder)) {
        undo_.Add([=] { RemoveFolder(folder); });
      } else if (!FolderExists(folder)) {
        throw StatusError{E_FAIL};
      }
      return folder;
    });
    undo_.Keep();
    return written;
  }

 private:
  void CollectParticipants(ILocatorName* name);
  // Null means that the locator can be used where it lies: it is on a server, is no composite or
  // has no participants outside a server.
  ComPtr<ILocatorName> Copy(ILocatorName* name, const std::function<String()>& make_folder);
  void MapToServer(ILocatorName* name);
  // Makes the first free folder: others may belong to composites, also to the one that is replaced.
  String MakeFreeFolder(const std::function<String(int32_t)>& name_path);
  ComPtr<ILocatorName> Write(ILocator* composite, ILocatorName* name, const String& folder);

  IServerContext* const server_;
  ILocatorManager2* const manager_;
  std::set<String> needed_;  // entries of all participants, here and as the server has them
  UndoSteps undo_;
};

void Copier::CollectParticipants(ILocatorName* name) {
  if (IsOnServer(name)) return;
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocator> locator;
  BString text;
  Check(name->GetName(text.Out()));
  Check(OpenName(WorkspaceNameOf(name).Get(), workspace.Out()));
  const String entry = IdentityOfLocator(workspace.Get(), text.Str());
  // The set also ends the walk early: a participant shared by two composites is followed once. An
  // empty identity is never stored, so the lookup in Write cannot hit one.
  if (!entry.empty() && !needed_.insert(entry).second) return;
  Check(OpenName(name, locator.Out()));
  ForEachStoredParticipant(locator.Get(), [&](const String&, ILocatorName* each) {
    if (IsOnServer(each)) return;
    // The first call notes the entry where it lies now, the second where MapToServer has moved the
    // name to. If the name did not move, the second finds the identity known and returns.
    CollectParticipants(each);
    MapToServer(each);
    CollectParticipants(each);
  });
}

// Gives the name the workspace that the server has in place of its own, when it has one.
void Copier::MapToServer(ILocatorName* name) {
  const auto locators = WorkspaceNameOf(name);
  ComPtr<IWorkspaceName> workspace;
  if (locators) Check(locators->GetWorkspaceName(workspace.Out()));
  const auto place = workspace.As<IWorkspaceName2>();
  VARIANT_BOOL is_mapped = VARIANT_FALSE;
  BString client, mapped, path;
  // A missing workspace name at either level ends up here as a null place, so locators can be used
  // below without a test of its own.
  if (!place) return;
  Check(server_->MapToServer(place.Get(), &is_mapped, client.Out(), mapped.Out()));
  Check(locators->GetPath(path.Out()));
  if (!is_mapped || client.IsEmpty() ||
      CompareNoCase(path.View().substr(0, client.Length()), client) != 0) {
    return;
  }
  // With the client folder /data mapped to /srv/gis, the path /data/city becomes /srv/gis/city.
  const String there = mapped.Str() + String(path.View().substr(client.Length()));
  ComPtr<ILocatorWorkspace> target;
  ComPtr<ILocatorWorkspaceName> target_name;
  Check(manager_->GetLocatorWorkspaceFromPath(there.c_str(), target.Out()));
  Check(target->GetLocatorWorkspaceName(target_name.Out()));
  Check(name->SetWorkspaceName(target_name.Get()));
}

String Copier::MakeFreeFolder(const std::function<String(int32_t)>& name_path) {
  for (int32_t number = 0;; ++number) {
    const String path = name_path(number);
    const auto made = std::make_shared<ScratchHold>();
    // Making the folder is itself the test whether the name is free, which leaves no gap between a
    // check and the creation. Only a name in use leads to the next number; after any other error
    // the loop would never end, so it throws.
    if (made->MakeFolder(path)) {
      // The step shares ownership of the hold, which therefore outlives this function.
      undo_.Add([=] { made->Delete(); });
      return path;
    }
    if (LastError() != kErrorAlreadyExists) {
      throw StatusError{HResultFromSystemError(LastError())};
    }
  }
}

// Saves the composite in `folder`, in the place of another composite of its name.
ComPtr<ILocatorName> Copier::Write(ILocator* composite, ILocatorName* name, const String& folder) {
  const ComPtr<LocatorWorkspace> target = LocatorWorkspace::Open(folder);
  ComPtr<ILocatorWorkspace> source;
  ComPtr<ILocatorName> written;
  BString text, owner, own_name;
  Check(OpenName(WorkspaceNameOf(name).Get(), source.Out()));
  Check(composite->GetName(text.Out()));
  // Lives until the function returns and so spans the saving in each branch below.
  const AsPrivateAs original(FilesOfLocator(FindLocatorFile(source.Get(), text.Str())));
  Check(target->SplitName(text.c_str(), owner.Out(), own_name.Out()));

  const String there = IdentityOfLocator(target.Get(), own_name.Str());
  // An occupied name is kept, as the entry there is to be saved or replaced. Only a new entry may
  // get an altered name to be unique.
  const String bare_name =
      there.empty() ? MakeUniqueLocatorName(own_name.View(), target.Get()) : own_name.Str();
  // Tested before needed_, which contains the composite itself as the first entry collected: the
  // other way round, saving in place would be refused.
  if (!there.empty() && there == IdentityOfLocator(source.Get(), text.Str())) {
    Check(source->SaveLocator(composite));
  } else {
    // Replacing this entry would destroy something that the new composite refers to.
    if (needed_.contains(there)) target->FailForExisting();
    ComPtr<IPropertySet> properties;
    Check(CopyLocatorPropertySet(composite, properties.Out()));
    CopyBrokerFiles(NamerOf(composite), properties.Get(), /*relative=*/false, [&] {
      return MakeFreeFolder([&](int32_t number) {
        // For Town the names tried are "Town files", "Town 2 files", "Town 3 files" and so on.
        const String distinct = number == 0 ? bare_name : bare_name + Format(u" %d", number + 1);
        return JoinPath(folder, distinct + u" files");
      });
    });
    if (there.empty()) {
      Check(target->StoreLocator(composite, bare_name.c_str(), properties.Get()));
      // Registered as soon as the entry exists, so that a failure to copy the metadata takes it
      // out again.
      undo_.Add([=] { target->DeleteLocator(bare_name.c_str()); });
      Check(CopyMetadata(source.Get(), text.Str(), target.Get(), bare_name));
    } else {
      target->ReplaceLocator(bare_name, composite, properties.Get());
      undo_.Keep();  // it names the new folders
      // The result is not checked, unlike for a new entry: the old locator is already replaced, so
      // a failed result here no longer fails the copy.
      CopyMetadata(source.Get(), text.Str(), target.Get(), bare_name);
    }
  }
  Check(target->GetLocatorName(bare_name.c_str(), written.Out()));
  return written;
}

ComPtr<ILocatorName> Copier::Copy(ILocatorName* name, const std::function<String()>& make_folder) {
  ComPtr<ILocator> locator;
  if (IsOnServer(name)) return nullptr;
  Check(OpenName(name, locator.Out()));
  const auto composite = locator.As<ICompositeLocatorImpl>();
  if (!composite) return nullptr;

  String folder;  // made for the first participant: a composite without any is not copied
  ForEachStoredParticipant(locator.Get(), [&](const String& participant, ILocatorName* each) {
    if (IsOnServer(each)) return;
    if (folder.empty()) folder = make_folder();
    // Comes before Copy, so that a nested composite is read from the server's place and a plain
    // participant is referred to there.
    MapToServer(each);
    const ComPtr<ILocatorName> copy = Copy(each, [&] {
      // Only composites that are copied use up a number. With 00 and 01 present, from this run or
      // an earlier one, the next gets 02.
      return MakeFreeFolder(
          [&](int32_t number) { return JoinPath(folder, Format(u"%02d", number)); });
    });
    // Without a copy the participant keeps its own name, which MapToServer may have changed.
    Check(composite->SetParticipantLocatorName(participant.c_str(), copy ? copy.Get() : each));
  });
  if (folder.empty()) return nullptr;
  MakeStoredPathsAbsolute(locator.Get());  // includes the participants set above
  return Write(locator.Get(), name, folder);
}

}  // namespace

ComPtr<ILocatorName> CopyCompositeParticipants(ILocatorName* name, IServerContext* server,
                                               const String& folder, ILocatorManager2* manager) {
  FileSystemPath path(folder);
  path.MakeAbsolute();  // locators store it
  return Copier(server, manager).Run(name, path.Text());
}

}  // namespace Vrel
