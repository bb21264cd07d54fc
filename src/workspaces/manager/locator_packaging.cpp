/*
 * Copies a locator into a folder on disk and, for a composite, its participants below it, level by
 * level. Package settles the name in the target and hands over to PackageComposite or Write;
 * PackageComposite calls Package again for each participant it copies and then points its own
 * properties at the copies. One list of undo steps grows along the way and takes everything back
 * unless Run reaches its end with something packaged. Warnings are collected meanwhile and become
 * error records after the work is done. ListLocatorsToPackage uses the same test for copying,
 * HasToBeCopied, but writes nothing.
 */
#include "workspaces/manager/locator_packaging.h"

#include <algorithm>
#include <optional>

#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/participant_walk.h"
#include "locators/base/stored_locator.h"
#include "module/com/error_records.h"
#include "module/diag/cancel_trackers.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/locator_connection.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/data/names.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/temp_folder_path.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/stored_paths.h"
#include "workspaces/entries/undo_steps.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/broker_files.h"
#include "workspaces/manager/multiprocess_progress_indicator.h"
#include "workspaces/names/unique_locator_name.h"

namespace Vrel {

namespace {

// Codes for the error records of a package that succeeded. kNotCut has the severity bit of a
// failure, although the whole locator was written; kLeftOut has the value of S_FALSE.
constexpr HRESULT kNotCut = static_cast<HRESULT>(0x80040219);
constexpr HRESULT kLeftOut = 1;
constexpr uint32_t kCopyingMessage = 1161, kCannotBeCutMessage = 1180, kCuttingFailedMessage = 1181,
                   kLeftOutMessage = 1182;

String NameOf(ILocator* locator) {
  BString name;
  Check(locator->GetName(name.Out()));
  return name.Str();
}

// Throws E_NOINTERFACE for a locator that is not a dataset, so a single such participant ends the
// packaging of its composite.
ComPtr<ILocatorName> StoredNameOf(ILocator* locator) {
  const auto dataset = QueryFor<ILocatorDataset>(locator);
  ComPtr<ILocatorName> name;
  if (!dataset) throw StatusError{E_NOINTERFACE};
  Check(dataset->GetLocatorName(name.Out()));
  return name;
}

// Composites and personal geodatabases are always copied, others unless reachable in place.
bool HasToBeCopied(ILocatorName* name, bool is_composite, IServerContext* server,
                   bool copy_from_databases) {
  bool is_registered = false;
  Check(BuildWorkspaceConnectionString(server, name, &is_registered, nullptr));
  const int32_t kind = GetWorkspaceKind(name);
  // The first clause lets a server locator stay, and one in an enterprise database too unless
  // copy_from_databases is set. The last two override it: a composite is copied even when it is
  // registered.
  return (!is_registered && kind != ILocatorWorkspaceName::kServer &&
          (kind != ILocatorWorkspaceName::kEnterpriseDatabase || copy_from_databases)) ||
         IsPersonalGeodatabaseWorkspace(name) || is_composite;
}

// The host's tracker with the bar of one part.
class PartTracker final : public ComObject<ITrackCancel> {
 public:
  PartTracker(ITrackCancel* host, IStepProgressor* progressor)
      : host_(host), progressor_(progressor) {}
  // Replaces the bar of this part alone; the host's tracker keeps its own.
  HRESULT put_Progressor(IUnknown* progressor) override {
    progressor_ = QueryFor<IStepProgressor>(progressor);
    return S_OK;
  }
  HRESULT get_Progressor(IUnknown** out) override {
    return ComPtr<IUnknown>(progressor_).CopyTo(out);
  }
  HRESULT Cancel() override { return host_ ? host_->Cancel() : E_NOTIMPL; }
  HRESULT Reset() override { return host_ ? host_->Reset() : E_NOTIMPL; }
  HRESULT Continue(VARIANT_BOOL* go_on) override {
    // Without a host nobody can cancel, so the answer is to go on.
    return host_ ? host_->Continue(go_on) : HandOut(true, go_on);
  }

 private:
  const ComPtr<ITrackCancel> host_;
  ComPtr<IStepProgressor> progressor_;
};

// Removes the table of place names from the locator while it is written, since packages do not
// include that table. RemoveFrom does the same for a copy whose definition names one.
class WithoutPlaceNames {
 public:
  explicit WithoutPlaceNames(IUnknown* locator) : locator_(QueryFor<IPlaceNameAlias>(locator)) {
    // A null table_ marks that there is nothing to take away, and turns Restore and RemoveFrom
    // into no-ops.
    if (!locator_ || Failed(locator_->GetAliasTable(table_.Out())) || !table_) return;
    // All three values are read before the first is cleared. A failure here can simply throw, as
    // the locator is still unchanged.
    Check(locator_->GetAliasColumn(column_.Out()));
    Check(locator_->GetAddressColumns(address_columns_.Out()));
    // Put may fail after it has cleared the table. A constructor that throws gets no destructor
    // call, so the values are put back by hand.
    if (const HRESULT hr = Put(locator_.Get(), nullptr, nullptr, nullptr); Failed(hr)) {
      Restore();
      throw StatusError{hr};
    }
  }
  ~WithoutPlaceNames() { Restore(); }

  void RemoveFrom(ILocatorWorkspace* workspace, const String& name) const {
    ComPtr<ILocator> copy;
    ComPtr<ITableName> table;
    if (!table_) return;
    Check(workspace->GetLocator(name.c_str(), copy.Out()));
    const auto aliases = copy.As<IPlaceNameAlias>();
    if (!aliases || Failed(aliases->GetAliasTable(table.Out())) || !table) return;
    Check(Put(aliases.Get(), nullptr, nullptr, nullptr));
    Check(workspace->SaveLocator(copy.Get()));
  }

 private:
  // Failures are ignored: the locator was opened for the package only and is not stored.
  void Restore() {
    if (table_) Put(locator_.Get(), table_.Get(), column_.c_str(), address_columns_.c_str());
  }
  // Stops at the first failure, which can leave the locator with some of the values set. Null for
  // all three clears them.
  static HRESULT Put(IPlaceNameAlias* locator, ITableName* table, const char16_t* column,
                     const char16_t* address_columns) {
    HRESULT hr = locator->SetAliasTable(table);
    if (Succeeded(hr)) hr = locator->SetAliasColumn(column);
    return Failed(hr) ? hr : locator->SetAddressColumns(address_columns);
  }

  const ComPtr<IPlaceNameAlias> locator_;
  ComPtr<ITableName> table_;
  BString column_, address_columns_;
};

[[noreturn]] void FailToMake(const String& folder) {
  // The folder is looked up after the attempt has failed, just to tell an existing one from other
  // reasons.
  const char16_t* reason =
      FolderExists(folder) ? u": it is there already, perhaps of a package that was not finished."
                           : u".";
  throw StatusError{FailWith(E_FAIL, u"The folder %s cannot be made%s", folder, Sentence(reason))};
}

void ShowCopying(const String& name, IStepProgressor* progressor) {
  if (progressor) progressor->PutMessage(Format(ModuleMessage(kCopyingMessage), name).c_str());
}

// Kept until the end instead of being reported at once, because later calls may replace the
// thread's error information. The message is the number of a module text that takes the locator's
// name.
struct Warning {
  HRESULT code;
  uint32_t message;
  String locator;
};

// ---- Packaging ---------------------------------------------------------------------------------

class Packager {
 public:
  explicit Packager(const PackageOptions& options) : options_(options) {}

  void Run(ILocatorName* name, String folder);

  std::vector<ComPtr<ILocatorName>> packaged;  // participants first
  std::vector<Warning> warnings;

 private:
  // The name in the folder, none for a locator that was left out.
  std::optional<String> Package(ILocator* locator, const String& folder,
                                IStepProgressor* progressor, int depth);
  bool PackageComposite(ILocator* composite, const String& name, LocatorWorkspace* target,
                        const String& folder, IStepProgressor* progressor, int depth);
  bool Write(ILocator* locator, const String& name, LocatorWorkspace* target, const String& folder,
             IStepProgressor* progressor);
  bool MakeFolder(const String& folder);
  // Static, so the undo steps that call it hold copies of the folder and the name and no pointer
  // to the Packager.
  static void DeleteFiles(const String& folder, const String& name) {
    for (const String& file : FilesOfLocator(JoinPath(folder, name + u".lox"))) DeleteFile(file);
  }

  // A reference: the options have to outlive the Packager.
  const PackageOptions& options_;
  UndoSteps undo_;
};

bool Packager::MakeFolder(const String& folder) {
  // A folder that exists already gets no undo step, so a failure does not remove what this run did
  // not make.
  if (!CreateFolder(folder)) return false;
  undo_.Add([=] { RemoveFolder(folder); });
  return true;
}

void Packager::Run(ILocatorName* name, String folder) {
  if (GetWorkspaceKind(name) == ILocatorWorkspaceName::kServer) throw StatusError{E_UNEXPECTED};
  FileSystemPath path(folder);
  path.MakeAbsolute();  // the host may go to another folder meanwhile
  folder = path.Text();
  if (!FolderExists(folder)) {
    throw StatusError{FailWith(E_FAIL, u"There is no folder %s.", folder)};
  }
  if (options_.version_folder) {
    // A version folder from an earlier package is used again, provided that it really lies in the
    // given folder.
    const String version = JoinPath(folder, u"v101");
    // Somebody else may have put a link there, or sent it.
    if (!MakeFolder(version) && !LiesBelow(version, folder)) FailToMake(version);
    folder = version;
  }
  const ComPtr<IStepProgressor> bar = ProgressorOf(options_.tracker);
  ComPtr<ILocator> locator;
  Check(OpenName(name, locator.Out()));
  Package(locator.Get(), folder, bar.Get(), 0);
  if (bar) {
    bar->Hide();
    bar->PutMessage(nullptr);
  }
  // When the locator was left out, nothing is kept: a version folder made for it goes again with
  // the undo steps.
  if (!packaged.empty()) undo_.Keep();
}

std::optional<String> Packager::Package(ILocator* locator, const String& folder,
                                        IStepProgressor* progressor, int depth) {
  // Stops a composite that reaches itself through its participants, which would otherwise nest
  // without end. The outermost locator has depth 0.
  if (depth > kMostNested) throw StatusError{E_FAIL};
  const ComPtr<LocatorWorkspace> target = LocatorWorkspace::Open(folder);
  BString owner, name;
  Check(target->SplitName(NameOf(locator).c_str(), owner.Out(), name.Out()));
  // Checked first: copying the participants can take long, and an extraction does not check.
  if (MakeUniqueLocatorName(name, target.Get()) != name.Str()) target->FailForExisting();
  const bool is_written =
      QueryFor<ICompositeLocator>(locator)
          ? PackageComposite(locator, name.Str(), target.Get(), folder, progressor, depth)
          : Write(locator, name.Str(), target.Get(), folder, progressor);
  if (!is_written) return {};
  ComPtr<ILocatorName> stored;
  Check(target->GetLocatorName(name.c_str(), stored.Out()));
  // Added after PackageComposite has returned, which puts participants first: City with Streets
  // and Places gives Streets, Places, City.
  packaged.push_back(std::move(stored));
  return name.Str();
}

// With its participants, first. False when none of them was copied, and so it is left out.
bool Packager::PackageComposite(ILocator* composite, const String& name, LocatorWorkspace* target,
                                const String& folder, IStepProgressor* progressor, int depth) {
  struct Participant {
    String name;  // within the composite
    ComPtr<ILocator> locator;
    ComPtr<ILocatorName> stored;
    bool is_copied;
  };
  std::vector<Participant> participants;
  std::vector<uint64_t> sizes;
  // All participants are gathered before the first is copied, because the progress bar needs the
  // sizes of all parts at the start.
  ForEachParticipant(composite, [&](const String& own_name, ILocator* each) {
    const ComPtr<ILocatorName> stored = StoredNameOf(each);
    const bool is_copied = HasToBeCopied(stored.Get(), !!QueryFor<ICompositeLocator>(each),
                                         options_.server, options_.copy_from_databases);
    participants.push_back({own_name, ComPtr(each), stored, is_copied});
    // Sizes holds entries for copied participants alone, and NextPart is called for just these
    // below. With the first and third of three copied, there are two sizes and two calls.
    if (!is_copied) return;
    int32_t kilobytes = 0;
    const auto memory = QueryFor<ILocatorMemMgr>(each);
    if (memory) memory->GetIndexSizeKB(&kilobytes);
    // Negative sizes become 0 before the cast, which would make them huge. Widening comes before
    // multiplying: 3000000 KB are 3072000000 bytes, too many for 32 signed bits. A locator that
    // cannot tell its size counts as 0 and gets no width on the bar.
    sizes.push_back(static_cast<uint64_t>(std::max(kilobytes, 0)) * 1024);
  });
  const auto progress = MakeObject<MultiprocessProgressIndicator>(progressor, std::move(sizes));

  // What stays in place is found from the new folder, too. The copies are named relative to it.
  const bool uses_relative_paths = MakeStoredPathsAbsolute(composite);
  ComPtr<IPropertySet> properties;
  Check(CopyLocatorPropertySet(composite, properties.Out()));
  // The outermost composite refers to its copies by relative paths, whatever it used before; a
  // nested one keeps its setting.
  Check(SetPropertyBoolText(properties.Get(), u"UseRelativePaths",
                            depth == 0 || uses_relative_paths));
  StringArray copies;
  for (size_t i = 0; i < participants.size(); ++i) {
    const Participant& each = participants[i];
    // Properties of a participant are keyed by its name within the composite, as in
    // "CL.Streets.LocWks". The key stays the same even if the copy is stored under another name.
    const String prefix = u"CL." + each.name + u".";
    String place;
    if (!each.is_copied) {
      bool is_registered;
      // Without a server there is no other connection string to write, so the participant keeps
      // the absolute path from above.
      if (!options_.server) continue;
      Check(BuildWorkspaceConnectionString(options_.server, each.stored.Get(), &is_registered,
                                           &place));
      Check(SetPropertyTextChunked(properties.Get(), (prefix + u"LocWks").c_str(), place));
      continue;
    }
    // Stays true without a tracker. A cancel throws, and the undo steps then remove the
    // participants copied so far.
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (options_.tracker) options_.tracker->Continue(&go_on);
    if (!go_on) throw StatusError{E_ABORT};
    progress->NextPart();
    // Counts all participants, not just the copied ones, so numbers can be missing: if the first
    // stays in place, the second still goes to "01".
    const String number = Format(u"%02d", static_cast<int32_t>(i));
    const String own_folder = JoinPath(folder, number);
    if (!MakeFolder(own_folder)) FailToMake(own_folder);
    // The progress object is the bar of the next level, so a nested composite divides its own
    // slice among its participants.
    const std::optional<String> own_name =
        Package(each.locator.Get(), own_folder, progress.Get(), depth + 1);
    if (own_name) {
      place = u"Type=Local;Path=\".\\" + number + u"\"";
      Check(properties->SetProperty((prefix + u"LocWks").c_str(), Variant(place)));
      Check(properties->SetProperty((prefix + u"Name").c_str(), Variant(*own_name)));
      copies.push_back(each.name);
    } else {
      // The folder is empty here: Write leaves a locator out before storing anything, and a nested
      // composite only after its own participants' folders were removed. It has to go now, since
      // the undo steps do not run after a success.
      RemoveFolder(own_folder);
      // Without these keys the composite no longer describes a participant that is not in the
      // package.
      for (const char16_t* key : {u"LocWks", u"Name", u"Enabled", u"Select", u"Input"}) {
        Check(properties->RemoveProperty((prefix + key).c_str()));
      }
    }
  }
  // Without an area no participant is left out, so the list can stay as it is.
  if (options_.area) {
    Check(properties->SetProperty(u"CL.Locator", StringArrayToSafeArray(copies)));
  }
  // The outermost composite is left out when all participants stay in place, even without an area.
  // A nested one is then still written, because the composite above it will point to its folder.
  if (copies.empty() && (depth == 0 || options_.area)) return false;
  ComPtr<ILocatorWorkspace> source;
  Check(QueryFor<ILocatorDataset>(composite)->GetLocatorWorkspace(source.Out()));
  const String own_name = NameOf(composite);
  // Lives until the method returns, and so spans the writing of the broker files, the definition
  // and the metadata.
  const AsPrivateAs original(FilesOfLocator(FindLocatorFile(source.Get(), own_name)));
  if (!copies.empty()) {
    CopyBrokerFiles(NamerOf(composite), properties.Get(), /*relative=*/true, [&] {
      const String files = JoinPath(folder, name + u" files");
      // Shared, because the undo step still needs it after this callback has returned. The step is
      // added before the folder is made.
      const auto made = std::make_shared<ScratchHold>();
      undo_.Add([=] { made->Delete(); });
      if (!made->MakeFolder(files)) FailToMake(files);
      return files;
    });
  }
  ShowCopying(own_name, progressor);
  // The open one keeps its properties: it works in the name of its maker, who may not get into the new folder.
  Check(target->StoreLocator(composite, name.c_str(), properties.Get()));
  // Added after the store has succeeded: if it failed because the name was taken meanwhile, the
  // files would belong to another locator and must stay.
  undo_.Add([=] { DeleteFiles(folder, name); });
  Check(CopyMetadata(source.Get(), own_name, target, name));
  return true;
}

// False for a locator outside the area.
bool Packager::Write(ILocator* locator, const String& name, LocatorWorkspace* target,
                     const String& folder, IStepProgressor* progressor) {
  ShowCopying(NameOf(locator), progressor);
  const auto tracker = MakeObject<PartTracker>(options_.tracker, progressor);
  // Declared before any writing or cutting, so the table is absent during both and is put back on
  // every way out, exceptions included.
  const WithoutPlaceNames without_place_names(locator);
  const auto write = [&](ILocator* source) {
    Check(target->AddLocator(name.c_str(), source, nullptr, tracker.Get(), nullptr));
    // Comes before RemoveFrom, which can throw when the copy is already in the folder.
    undo_.Add([=] { DeleteFiles(folder, name); });
    without_place_names.RemoveFrom(target, name);
  };

  VARIANT_BOOL is_covered = VARIANT_FALSE;
  const auto extent = QueryFor<ILocatorExtentInfo>(locator);
  if (options_.area && extent) Check(extent->HasIndexData(options_.area, &is_covered));
  const auto extraction = QueryFor<ILocatorExtraction2>(locator);
  // Copied whole without an area, when the index data check says yes, or when the locator has no
  // means to be cut. A locator without extent information goes on to the cut.
  if (!options_.area || is_covered || !extraction) {
    write(locator);
    if (options_.area && !extraction) {
      warnings.push_back({kNotCut, kCannotBeCutMessage, name});
    }
    return true;
  }

  ComPtr<IPropertySet> properties;
  bool has_suggestions = false;
  Check(GetLocatorPropertySet(locator, properties.Out()));
  // Remembered from the original, since the cut starts without suggestions. The result is ignored:
  // a missing property leaves false.
  GetPropertyAsBool(properties.Get(), u"UseSuggestions", &has_suggestions);
  // A cut is made aside, and stored when it is complete: first it has no suggestions.
  CTempFolderPath aside(folder);
  if (!aside.Create()) throw StatusError{HResultFromSystemError(LastError())};
  const HRESULT hr = extraction->ExtractByShape(options_.area, nullptr, aside.c_str());
  if (hr == S_OK) {
    // The workspace and the cut are released at the end of this block, before aside is destroyed.
    const ComPtr<LocatorWorkspace> cuts = LocatorWorkspace::Open(aside.Text());
    ComPtr<ILocator> cut;
    // Built before the cut is opened, so that the locator passed to write is opened with them in
    // place.
    if (has_suggestions) Check(cuts->BuildSuggestions(name.c_str()));
    Check(cuts->GetLocator(name.c_str(), cut.Out()));
    write(cut.Get());
    return true;
  }
  // S_FALSE leaves the locator out. Any other result than S_OK, failures included, falls through
  // to a copy of the whole locator with a warning.
  if (hr == S_FALSE) {
    warnings.push_back({kLeftOut, kLeftOutMessage, name});
    return false;
  }
  write(locator);
  warnings.push_back({kNotCut, kCuttingFailedMessage, name});
  return true;
}

}  // namespace

std::vector<ComPtr<ILocatorName>> PackageLocator(ILocatorName* name, std::u16string_view folder,
                                                 const PackageOptions& options) {
  if (!name) throw StatusError{E_INVALIDARG};
  SetErrorInfo(nullptr);
  std::vector<ComPtr<ILocatorName>> packaged;
  std::vector<Warning> warnings;
  {
    // The inner block destroys the Packager, and with it any undo steps not kept, before the error
    // information is cleared. An exception skips that clearing, so the text set by FailWith still
    // reaches the caller.
    Packager packager(options);
    packager.Run(name, String(folder));
    packaged = std::move(packager.packaged);
    warnings = std::move(packager.warnings);
  }
  // Drops what tolerated failures may have left behind, so that the records below describe this
  // package's warnings.
  SetErrorInfo(nullptr);
  for (const Warning& each : warnings) {
    const String text = Format(ModuleMessage(each.message), each.locator);
    AddErrorRecord(each.code, kLocatorManagerClass, u"LocatorManager", text.c_str());
  }
  return packaged;
}

// ---- In advance --------------------------------------------------------------------------------

namespace {

// Lists a nested composite before its own participants, the reverse of the order in which they are
// packaged.
void Collect(ILocator* locator, IServerContext* server, std::vector<ComPtr<ILocatorName>>* names) {
  ForEachParticipant(locator, [&](const String&, ILocator* each) {
    const ComPtr<ILocatorName> stored = StoredNameOf(each);
    // Counts participants in enterprise databases as copied, as a package does with
    // copy_from_databases set.
    if (!HasToBeCopied(stored.Get(), !!QueryFor<ICompositeLocator>(each), server, true)) return;
    names->push_back(stored);
    Collect(each, server, names);
  });
}

}  // namespace

std::vector<ComPtr<ILocatorName>> ListLocatorsToPackage(ILocatorName* name,
                                                        IServerContext* server) {
  // The server is required here, while packaging accepts null and then treats nothing as reachable
  // in place.
  if (!name || !server) throw StatusError{E_INVALIDARG};
  if (GetWorkspaceKind(name) == ILocatorWorkspaceName::kServer) throw StatusError{E_UNEXPECTED};
  ComPtr<ILocator> locator;
  Check(OpenName(name, locator.Out()));
  std::vector<ComPtr<ILocatorName>> names;
  Collect(locator.Get(), server, &names);
  // A composite counts only if something below it is copied, which matches PackageComposite
  // leaving out an outermost one without copies.
  const bool is_copied = locator.As<ICompositeLocator>()
                             ? !names.empty()
                             : HasToBeCopied(name, /*is_composite=*/false, server, true);
  if (is_copied) names.push_back(ComPtr(name));
  return names;
}

}  // namespace Vrel
