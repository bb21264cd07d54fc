#include "workspaces/folder/locator_workspace.h"

#include <list>
#include <set>

#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/create_loc_style.h"
#include "locators/style/ref_data_style.h"
#include "module/values/properties.h"
#include "module/workspaces/settings.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/entries/locator_enumerators.h"
#include "workspaces/entries/undo_steps.h"
#include "workspaces/folder/file_loc_info.h"
#include "workspaces/folder/kept_files.h"
#include "workspaces/folder/legacy_index_file.h"
#include "workspaces/folder/second_names.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

namespace {

constexpr const char16_t* kDefinition = u".loc.xml";  // styles have one too
constexpr std::u16string_view kClaim = u".adding";

ComPtr<IWorkspace> OpenFolder(const String& folder) {
  ComPtr<IWorkspace> workspace;
  const auto factory = CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass);
  if (factory) factory->OpenFromPath(folder.c_str(), 0, workspace.Out());
  return workspace;
}

}  // namespace

ComPtr<LocatorWorkspace> LocatorWorkspace::Open(std::u16string_view path) {
  LocatorFolders folders;
  if (path.empty()) {
    // Either folder may not exist; then nothing is found in it.
    folders.user = GetDefaultLocatorFolder(/*per_machine=*/false);
    folders.system = GetLocatorFolderPath(/*per_machine=*/true);
  } else {
    SetErrorInfo(nullptr);
    if (!FolderExists(path)) {
      throw StatusError{ExplainFailure(E_FAIL, u"There is no folder %s.", path)};
    }
    // The path is made absolute, since locators and attached tables store it.
    FileSystemPath folder(path);
    folder.MakeAbsolute();
    folders.workspace = JoinPath(folder.Text(), u"");
  }
  return MakeObject<LocatorWorkspace>(std::move(folders), &LE::ParseLocatorXml);
}

// ---- What hosts ask ----------------------------------------------------------------------------

HRESULT LocatorWorkspace::GetFolderPath(BSTR* out) { return HandOut(folders_.workspace, out); }

HRESULT LocatorWorkspace::GetLocatorWorkspaceName(ILocatorWorkspaceName** out) {
  return GuardOut(out, [&] {
    auto name = MakeObject<LocatorWorkspaceName>();
    Check(name->SetPath(folders_.workspace.c_str()));
    *out = name.Detach();
  });
}

HRESULT LocatorWorkspace::GetIndexTableName(const char16_t* name, BSTR* out) {
  return GuardOut(out, [&] { return HandOut(FindFiles(String(ViewOf(name))) + u".lox", out); });
}

HRESULT LocatorWorkspace::PutMetadata(const char16_t* name, IPropertySet* metadata) {
  if (!name || !metadata) return E_INVALIDARG;
  return Run([&] {
    const ClaimedEntry claimed = ClaimEntry(LocInfoBase::kAnyType, name);
    return LocWks::PutMetadata(name, metadata);
  });
}

// The entry changes first: what is deleted then belongs to no locator any more.
void LocatorWorkspace::ReplaceLocator(const String& name, ILocator* locator,
                                      IPropertySet* properties) {
  const ClaimedEntry claimed = ClaimEntry(LocInfoBase::kLocator, name);
  LocInfoBase* const entry = claimed.entry.get();
  const String stored_name = entry->GetName();
  GUID kind;  // an old copy may lack what it needs to open
  Check(GetPropertyClsid(entry->GetProperties().Get(), u"CLSID", &kind));
  if (!CreateObject<ILocator>(kind).As<ICompositeLocator>()) FailForExisting();
  entry->SetFromLocator(locator);
  entry->SetName(stored_name);
  entry->SetProperties(properties);
  entry->Save();
  Guard([&] { DeleteDependents(name); });
  SetErrorInfo(nullptr);
}

// ---- Style files -------------------------------------------------------------------------------

std::vector<ComPtr<ILocator>> LocatorWorkspace::ListStylesOfFiles(
    int32_t kind, std::u16string_view category) const {
  if (kind == kLocators) return {};
  std::vector<ComPtr<ILocator>> styles = StyleFiles(folders_.system, read_styles_).List();
  std::erase_if(styles, [&](const ComPtr<ILocator>& style) {
    BString text;
    Check(style->GetCategory(text.Out()));
    return !category.empty() && CompareNoCase(text, category) != 0;
  });
  return styles;
}

HRESULT LocatorWorkspace::GetLocatorNames(int32_t kind, const char16_t* category,
                                          IEnumLocatorName** out) {
  return RunOut(out, [&] {
    ComPtr<IEnumLocatorName> entries;
    Check(LocWks::GetLocatorNames(kind, category, entries.Out()));
    const auto styles = ListStylesOfFiles(kind, ViewOf(category));
    if (styles.empty()) return entries.CopyTo(out);
    LocatorNameEnumerator::Items names = ItemsOf(entries.Get());
    for (const ComPtr<ILocator>& style : styles) {
      const Entry entry = NewEntry();
      entry->SetType(LocInfoBase::kStyle);
      entry->SetFromLocator(style.Get());
      entry->SetOwner({});
      names.push_back(MakeLocatorName(*entry));
    }
    *out = MakeObject<LocatorNameEnumerator>(std::move(names)).Detach();
    return S_OK;
  });
}

HRESULT LocatorWorkspace::GetLocators(int32_t kind, const char16_t* category, IEnumLocator** out) {
  return RunOut(out, [&] {
    ComPtr<IEnumLocator> entries;
    Check(LocWks::GetLocators(kind, category, entries.Out()));
    const auto styles = ListStylesOfFiles(kind, ViewOf(category));
    if (styles.empty()) return entries.CopyTo(out);
    LocatorEnumerator::Items locators = ItemsOf(entries.Get());
    for (const ComPtr<ILocator>& style : styles) {
      AttachWorkspaceName(this, style.Get());
      locators.push_back(style);
    }
    *out = MakeObject<LocatorEnumerator>(std::move(locators)).Detach();
    return S_OK;
  });
}

HRESULT LocatorWorkspace::GetLocatorStyle(const char16_t* name, ILocatorStyle** out) {
  return Guard([&] {
    const HRESULT hr = LocWks::GetLocatorStyle(name, out);
    if (hr != kLocatorNotFound) return hr;
    StyleFiles files(folders_.system, read_styles_);
    const ComPtr<ILocator> style = files.Find(ViewOf(name));
    if (!style) {
      // A file that could not be read may define it.
      const String& folder = folders_.system.empty() ? folders_.workspace : folders_.system;
      String reason = Sentence(u"There is no style %s in %s.", ViewOf(name), folder);
      for (const String& fault : files.Faults()) reason += u" " + fault;
      return FailWith(kLocatorNotFound, Sentence(reason));
    }
    SetErrorInfo(nullptr);
    AttachWorkspaceName(this, style.Get());
    return style->QueryInterface(ILocatorStyle::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT LocatorWorkspace::HasCompleterFormat(const char16_t* name, VARIANT_BOOL* out) {
  if (!name) return E_INVALIDARG;
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  return Run([&] {
    return HandOut(StyleFiles(folders_.system, read_styles_).HasCompleterFormat(name), out);
  });
}

// ---- Names -------------------------------------------------------------------------------------

String LocatorWorkspace::GetOwnerName() { return GetUserName(); }

String LocatorWorkspace::GetPlace() const { return folders_.OfNew(); }

void LocatorWorkspace::SplitQualifiedName(std::u16string_view text, String* owner,
                                          String* name) const {
  LocWks::SplitQualifiedName(text, owner, name);
  // Only folders hold older locators: in the default workspace the user "Old" owns this "mxs".
  if (!folders_.workspace.empty() && !owner->empty() && IsLegacyIndexFile(text)) {
    owner->clear();
    *name = text;
  }
}

// ---- Entries -----------------------------------------------------------------------------------

LocWks::Entries LocatorWorkspace::ListEntries(int32_t kind, std::u16string_view category,
                                              bool with_properties) {
  Entries entries;
  FinishChanges();
  for (const String& path : LocatorFileSet(folders_).ListAll(kind)) {
    auto entry = std::make_unique<FileLocInfo>(this, folders_, path);
    if (Failed(entry->ReadFile(with_properties))) continue;
    if (!category.empty() && CompareNoCase(entry->GetCategory(), category) != 0) continue;
    entries.push_back(std::move(entry));
  }
  return entries;
}

String LocatorWorkspace::FindWhole(int32_t kind, const String& qualified_name) {
  const LocatorFileSet files(folders_);
  const FileSystemPath path(files.FindNamed(kind, qualified_name));
  const String folder = path.GetPath(true), name = path.GetBaseName();
  const bool is_whole = !path.IsEmpty() && !FileExists(LocatorClaim::GetPath(folder, name)) &&
                        (IsLegacyIndexFile(path.Text()) || FileExists(folder + name + u".lox"));
  if (is_whole) return path.Text();
  FinishChanges();
  return files.FindNamed(kind, qualified_name);
}

// A search for a style ignores a locator of the same name.
LocWks::Entry LocatorWorkspace::FindEntry(int32_t type, const String& qualified_name) {
  const String path = FindWhole(type == LocInfoBase::kStyle ? kStyles : kBoth, qualified_name);
  std::vector<FolderEntry> files;
  if (!path.empty()) {
    auto entry = std::make_unique<FileLocInfo>(this, folders_, path);
    const HRESULT hr = entry->ReadFile(/*with_properties=*/true);
    if (Succeeded(hr)) return entry;
    if (hr != E_FAIL && FileExists(path)) {  // it is there, though it cannot be opened now
      if (!ErrorOfThread::IsSet()) FailWith(hr, u"%s: %s", path, Sentence(ReasonOf(hr)));
      throw StatusError{hr};
    }
    ExplainFailure(kLocatorNotFound, u"The file %s is no locator, or cannot be read.", path);
  } else if (!folders_.workspace.empty() && !ListFolder(folders_.workspace, u"*.loc", &files)) {
    const HRESULT hr = HResultFromSystemError(LastError());
    ExplainFailure(hr, u"The folder %s cannot be read: %s", folders_.workspace,
                   Sentence(ReasonOf(hr)));
  }
  return nullptr;
}

LocWks::Entry LocatorWorkspace::NewEntry() { return std::make_unique<FileLocInfo>(this, folders_); }

bool LocatorWorkspace::Exists(const String& qualified_name, const LocInfoBase* renamed) {
  String owner, name;
  SplitQualifiedName(qualified_name, &owner, &name);
  const String path =
      LocatorFileSet({folders_.OfNew(), u"", folders_.system}).FindNamed(kBoth, name);
  return !path.empty() && !(renamed && path == static_cast<const FileLocInfo*>(renamed)->GetPath());
}

String LocatorWorkspace::GetClaimPath(const String& folder, std::u16string_view qualified_name) {
  String name(StripOwnerPrefix(qualified_name));
  MakeLower(&name);
  return folder + name + String(kClaim);
}

// Ignores a folder that cannot be written: storing the locator reports that.
std::unique_ptr<PathClaim> LocatorWorkspace::ClaimName(const String& qualified_name) {
  if (folders_.OfNew().empty()) return nullptr;
  auto claim = std::make_unique<PathClaim>();
  const bool is_taken =
      !claim->Take(GetClaimPath(folders_.OfNew(), qualified_name)) && LastError() == kErrorSharing;
  if (is_taken) FailForExisting();
  return claim;
}

// ---- Files -------------------------------------------------------------------------------------

LocatorWorkspace::Files LocatorWorkspace::FindFiles(const String& qualified_name) const {
  const FileSystemPath entry(LocatorFileSet(folders_).FindNamed(kBoth, qualified_name));
  if (entry.IsEmpty()) return {folders_.OfNew(), String(StripOwnerPrefix(qualified_name))};
  // "Old.mxs" keeps its extension, since the files of "Old.loc" are not its own.
  return {entry.GetPath(true),
          IsLegacyIndexFile(entry.Text()) ? entry.GetName() : entry.GetBaseName()};
}

void LocatorWorkspace::FinishChanges() {
  for (const String& folder : {folders_.workspace, folders_.user, folders_.system}) {
    std::vector<FolderEntry> files;
    if (folder.empty() || !ListFolder(folder, u"*ing", &files)) continue;
    for (const auto& [file, size, is_folder, is_link] : files) {
      SecondNames::Finish(folder, file);
      KeptFiles::Finish(folder, file);
      // A leftover claim on a free name stays: the next ClaimName takes it over.
      if (!file.ends_with(kClaim)) continue;
      const String name = file.substr(0, file.size() - kClaim.size());
      if (!LocatorFileSet({folder, u"", u""}).FindNamed(kBoth, name).empty()) {
        PathClaim().TakeOver(folder + file);
      }
    }
  }
}

std::shared_ptr<void> LocatorWorkspace::ClaimChange(const LocInfoBase& entry,
                                                    const String& new_name) {
  const FileSystemPath path(static_cast<const FileLocInfo&>(entry).GetPath());
  const String folder = path.GetPath(true);
  std::set<String> names = {path.GetBaseName()};  // sorted, so no two renames deadlock
  // Two spellings may be one file, and a second claim on it would wait for the first.
  if (!new_name.empty() && CompareNoCase(new_name, path.GetBaseName()) != 0) names.insert(new_name);
  const auto claims = std::make_shared<std::list<LocatorClaim>>();
  for (const String& name : names) claims->emplace_back(folder, name);
  return claims;
}

void LocatorWorkspace::KeepFiles(const LocInfoBase& entry, UndoSteps* undo) {
  const FileSystemPath path(static_cast<const FileLocInfo&>(entry).GetPath());
  const auto kept = std::make_shared<KeptFiles>(path.GetPath(true), path.GetBaseName());
  undo->Add([=] { kept->Restore(); });
}

std::shared_ptr<void> LocatorWorkspace::GiveSecondNames(const LocInfoBase& entry,
                                                        const String& new_name) {
  const FileSystemPath path(static_cast<const FileLocInfo&>(entry).GetPath());
  return std::make_shared<SecondNames>(path.GetPath(true), path.GetBaseName(), new_name);
}

std::unique_ptr<IndexReplacement> LocatorWorkspace::ReplaceIndex(const LocInfoBase& entry) {
  return std::make_unique<IndexReplacement>(FindFiles(BuildQualifiedLocatorName(entry)) + u".lox");
}

namespace {

[[noreturn]] void FailToMove(const String& path) {
  throw StatusError{FailWith(E_FAIL, u"The file %s cannot be renamed.", path)};
}

}  // namespace

// The entry is renamed last: as long as it exists, its old name stays taken.
void LocatorWorkspace::RenameEntry(LocInfoBase* entry, const String& new_name) {
  const FileSystemPath old_path(static_cast<FileLocInfo*>(entry)->GetPath());
  FileSystemPath path = old_path;
  path.SetBaseName(new_name);
  const String folder = path.GetPath(true);
  const String old_definition = folder + old_path.GetBaseName() + kDefinition;
  const String definition = folder + new_name + kDefinition;
  const bool has_definition = MoveFile(old_definition, definition, true);
  if (!has_definition && LastError() != kErrorNotFound) FailToMove(old_definition);
  if (!MoveFile(old_path.Text(), path.Text(), false)) {
    if (has_definition) MoveFile(definition, old_definition, false);
    FailToMove(old_path.Text());
  }
}

void LocatorWorkspace::DeleteDependents(const String& qualified_name) {
  const Files files = FindFiles(qualified_name);
  for (const char16_t* extension : kFilesBesideEntry) {
    const String path = files + extension;
    if (DeleteFile(path) || LastError() == kErrorNotFound) continue;
    throw StatusError{FailWith(E_FAIL, u"The file %s cannot be deleted.", path)};
  }
}

// ---- The framework's workspaces ----------------------------------------------------------------

ComPtr<IWorkspace> LocatorWorkspace::GetWorkspace() {
  return OpenFolder(folders_.workspace.empty() ? folders_.system : folders_.workspace);
}

ComPtr<IWorkspace> LocatorWorkspace::GetMetadataWorkspace(String* name) {
  const Files files = FindFiles(*name);
  *name = files.name;
  return OpenFolder(files.folder);
}

}  // namespace Vrel
