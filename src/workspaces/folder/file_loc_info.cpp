#include "workspaces/folder/file_loc_info.h"

#include "locators/style/ref_data_style.h"
#include "module/com/module.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "workspaces/folder/legacy_index_file.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

constexpr uint32_t kNoPermissionMessage = 1001;

}  // namespace

FileLocInfo::FileLocInfo(LocWks* workspace, const LocatorFolders& folders, const String& path)
    : LocInfoBase(workspace),
      workspace_(workspace),
      folders_(folders),
      path_(path),
      folder_(path.empty() ? folders.OfNew() : FileSystemPath(path).GetPath(true)) {
  UpdateOwner();
}

void FileLocInfo::UpdateOwner() {
  // A user without a folder gets the machine's, whose locators have no owner.
  const bool is_own = !folders_.user.empty() && folders_.user != folders_.system &&
                      FileSystemPath::EqualNoCase(folder_, folders_.user);
  SetOwner(is_own ? GetUserName() : String());
}

String FileLocInfo::GetPath() const {
  return path_.empty() ? folder_ + GetName() + (IsStyle() ? u".lot" : u".loc") : path_;
}

HRESULT FileLocInfo::ReadFile(bool with_properties) {
  LocatorFileHeader header;
  IPropertySet* properties = with_properties ? Properties().Get() : nullptr;
  if (HRESULT hr = ReadLocatorFile(path_, &header, properties); Failed(hr)) return hr;
  namer_ = header.namer;
  SetName(header.name);
  SetCategory(header.category);
  SetDescription(header.description);
  SetType(header.is_style ? kStyle : kLocator);
  if (!properties) return S_OK;
  // An older name of the property.
  Variant value;
  if (Succeeded(properties->GetProperty(u"100kmIDDefaultValue", value.Out()))) {
    Check(properties->SetProperty(u"HundredKmIDDefaultValue", value));
    Check(properties->RemoveProperty(u"100kmIDDefaultValue"));
  }
  return S_OK;
}

void FileLocInfo::CheckCanStore() {
  if (IsLegacyIndexFile(GetPath())) {
    throw StatusError{
        FailWith(E_FAIL, u"The locator %s is of an older kind that can only be read.", GetPath())};
  }
  Check(CheckLocatorFile(GetCategory(), Properties().Get()));
  if (path_.empty()) return;  // what is made before a new entry says what is wrong with its folder
  SetErrorInfo(nullptr);
  CheckWritten(CanWriteWholeFile(path_) ? S_OK : kLocatorFileNotWritable);
}

void FileLocInfo::Write() {
  SetErrorInfo(nullptr);
  CheckWritten(WriteLocatorFile(GetPath(), GetCategory(), GetDescription(), Properties().Get()));
}

void FileLocInfo::CheckWritten(HRESULT hr) const {
  if (hr == E_FAIL) ExplainFailure(hr, u"The file %s cannot be written.", GetPath());
  if (hr != kLocatorFileNotWritable) return Check(hr);
  String text = TakeErrorText();  // the disk may have no room
  if (text.empty()) text = Format(ModuleMessage(kNoPermissionMessage), GetPath());
  throw StatusError{workspace_->SetError(hr, text.c_str(), ILocatorWorkspace::kIid)};
}

void FileLocInfo::Create() {
  // Letter case does not count.
  const int32_t kind = IsStyle() ? ILocatorWorkspace::kStyles : ILocatorWorkspace::kLocators;
  if (!LocatorFileSet({folder_, u"", u""}).FindNamed(kind, GetName()).empty()) {
    workspace_->FailForExisting();
  }
  Write();
  UpdateOwner();
}

void FileLocInfo::Save() {
  CheckCanStore();
  Write();
}

void FileLocInfo::Delete() {
  StringArray files = {GetPath()};
  if (IsLegacyIndexFile(files[0])) files.push_back(LegacyCompanionFile(files[0]));
  for (const String& file : files) {
    if (DeleteFile(file)) continue;
    throw StatusError{FailWith(E_FAIL, u"The file %s cannot be deleted.", file)};
  }
}

// Null for a style whose document holds no definition, only a description for people.
ComPtr<ILocatorImpl> FileLocInfo::ReadStyle() const {
  const FileSystemPath entry(GetPath());
  const String definition = entry.GetPath(true) + entry.GetBaseName() + u".loc.xml";
  ComPtr<IUnknownEnum> styles;
  ComPtr<IUnknown> style;
  if (!FileExists(definition) || Failed(LE::ParseLocatorXml(definition.c_str(), styles.Out())) ||
      styles->Next(style.Out()) != S_OK) {
    SetErrorInfo(nullptr);
    return nullptr;
  }
  return style.As<ILocatorImpl>();
}

// Empty when the description cannot hold the folder's name; the locator opens without it.
String FileLocInfo::GetWorkspaceDescription() const {
  String text;
  FormatWorkspaceDescription(u"vrelTassvirn.ShapefileWorkspaceFactory", folder_, &text);
  return text;
}

// Empty for a style of the default workspace, since its locators are made in other folders.
String FileLocInfo::GetDefaultPath() const {
  return folders_.workspace.empty() && IsStyle() ? String() : folder_;
}

}  // namespace Vrel
