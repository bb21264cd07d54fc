/*
 * Turns a stored entry into a working locator or style. Open copies the properties, applies those
 * meant for one platform, has MakeLocator choose and create the object, and then hands over name,
 * category, description and last the properties. Properties are copied on the way in and out, so
 * neither callers nor an opened locator can change what the entry holds.
 */
#include "workspaces/entries/loc_info_base.h"

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/file/orimund_locator.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/store.h"
#include "platform/data/workspace.h"
#include "platform/system/privacy.h"

namespace Vrel {

namespace {

constexpr HRESULT kNoLocatorMade = static_cast<HRESULT>(0x80040205);

// Null for a class of locators without styles of its own.
ComPtr<ICreateLocStyle> FindStyleMaker(const GUID& clsid) {
  ComPtr<ICreateLocStyle> maker;
  // The result is not looked at: a failure leaves maker null, which is the answer.
  CoGetClassObject(clsid, ICreateLocStyle::kIid, reinterpret_cast<void**>(maker.Out()));
  return maker;
}

}  // namespace

NamedBy LocInfoBase::GetNamer() const {
  // A workspace with no database behind it leaves database null, and NamerOf is asked with that.
  const auto holder = QueryFor<IDatabaseLocatorWorkspace>(workspace_);
  ComPtr<IWorkspace> database;
  if (holder) Check(holder->GetDatabaseWorkspace(database.Out()));
  return NamerOf(database.As<IDataset>().Get());
}

String BuildQualifiedLocatorName(const LocInfoBase& entry) {
  return entry.GetOwner().empty() ? entry.GetName() : entry.GetOwner() + u"." + entry.GetName();
}

void AttachWorkspaceName(ILocatorWorkspace* workspace, IUnknown* locator) {
  const auto dataset = QueryFor<ILocatorDatasetImpl>(locator);
  if (!dataset) return;
  ComPtr<ILocatorWorkspaceName> name;
  Check(workspace->GetLocatorWorkspaceName(name.Out()));
  Check(dataset->SetLocatorWorkspaceName(name.Get()));
}

LocInfoBase::LocInfoBase(ILocatorWorkspace* workspace)
    : workspace_(workspace), properties_(NewPropertySet()) {}

void LocInfoBase::SetType(int32_t type) {
  if (type == kAnyType) throw StatusError{E_INVALIDARG};
  type_ = type;
}

void LocInfoBase::SetFromLocator(IUnknown* locator) {
  ComPtr<ILocator> source = QueryFor<ILocator>(locator);
  if (!source) throw StatusError{E_INVALIDARG};
  BString name, category, description;
  // All three are read before the first is set, so a failing getter leaves the entry as it was.
  // The name comes over as the locator tells it; StoreLocator puts the bare one in its place
  // afterwards.
  Check(source->GetName(name.Out()));
  Check(source->GetCategory(category.Out()));
  Check(source->GetDescription(description.Out()));
  SetName(name);
  SetCategory(category);
  SetDescription(description);
}

ComPtr<IPropertySet> LocInfoBase::GetProperties() const {
  ComPtr<IPropertySet> copy;
  Check(CopyPropertySet(properties_.Get(), copy.Out()));
  return copy;
}

void LocInfoBase::SetProperties(IPropertySet* properties) {
  ComPtr<IPropertySet> copy;
  // The old set stays in place when the copy fails.
  Check(CopyPropertySet(properties, copy.Out()));
  properties_ = std::move(copy);
}

ComPtr<ILocatorImpl> LocInfoBase::Open() {
  // The steps below remove and add properties, which must not reach the stored set; hence the
  // copy.
  const ComPtr<IPropertySet> properties = GetProperties();
  ApplyPlatformProperties(properties.Get());
  // Others may have written the style: the user names all tables.
  if (IsStyle()) Check(properties->RemoveProperty(u"PlacenameAlias.Table"));
  const OnBehalfOf by(GetNamer());
  ComPtr<ILocatorImpl> locator = MakeLocator(properties.Get());
  // A class can report success and still give no object.
  if (!locator) throw StatusError{kNoLocatorMade};
  // Has to come before SetProperties, the call that carries them to the locator.
  AddWorkspaceProperties(properties.Get());
  AttachWorkspaceName(workspace_, locator.Get());
  Check(locator->SetName(BuildQualifiedLocatorName(*this).c_str()));
  Check(locator->SetCategory(category_.c_str()));
  ComPtr<ILocator> identity = locator.As<ILocator>();
  if (!identity) throw StatusError{E_NOINTERFACE};
  Check(identity->SetDescription(description_.c_str()));
  by.Check(locator->SetProperties(properties.Get()));
  return locator;
}

void LocInfoBase::AddWorkspaceProperties(IPropertySet* properties) const {
  Check(SetPropertyTextChunked(properties, u"LocatorWorkspaceString", GetWorkspaceDescription()));
  Check(properties->SetProperty(u"SafeLocatorName", Variant(GetSafeName(name_))));
  Check(properties->SetProperty(u"DefaultPath", Variant(GetDefaultPath())));
}

void LocInfoBase::ApplyPlatformProperties(IPropertySet* properties) const {
  Check(GetPrefixedProperties(properties, u"Tolvane", GetPlatformWord()));
}

// A style is made by its class if that can make styles, else read from its definition, else of the
// generic style class. An entry of unknown type is opened as a locator.
ComPtr<ILocatorImpl> LocInfoBase::MakeLocator(IPropertySet* properties) const {
  GUID clsid;
  if (const HRESULT hr = GetPropertyClsid(properties, u"CLSID", &clsid); Failed(hr)) {
    throw StatusError{
        FailWith(hr, u"The locator %s does not say its class: CLSID is missing.", name_)};
  }
  ComPtr<ILocatorImpl> made;
  if (IsStyle()) {
    const ComPtr<ICreateLocStyle> maker = FindStyleMaker(clsid);
    // Others may have written the style: in databases, too, it makes locators of its own kind.
    for (const char16_t* choice : {u"Tolvane::CLSID", u"RUL::CLSID"}) {
      GUID other;
      // A choice stays when the style's own class and the class it names can both make styles. If
      // the first cannot, both choices go, whatever they name.
      if (!maker || Failed(GetPropertyClsid(properties, choice, &other)) ||
          !FindStyleMaker(other)) {
        Check(properties->RemoveProperty(choice));
      }
    }
    if (maker) {
      Check(maker->CreateLocatorStyle(made.Out()));
      return made;
    }
    // For a class that makes no styles itself. CLSID is set to kOrimundLocatorClass in the copy,
    // so the style gets that class with its properties and the stored entry keeps its own.
    if ((made = ReadStyle())) {
      Check(properties->SetProperty(u"CLSID", Variant(GuidToText(kOrimundLocatorClass))));
      return made;
    }
    clsid = kGenericLocatorStyleClass;
  }
  // Drops error text left by the lookups above, so that it cannot be taken for the reason why this
  // creation fails.
  SetErrorInfo(nullptr);
  const HRESULT hr = HmCreateInstance(clsid, nullptr, kAnyContext, ILocatorImpl::kIid,
                                      reinterpret_cast<void**>(made.Out()));
  if (Failed(hr)) {
    throw StatusError{ExplainFailure(hr, u"There is no class %s for the locator %s.",
                                     Sentence(GuidToText(clsid)), name_)};
  }
  return made;
}

}  // namespace Vrel
