// What a workspace stores of one locator or locator style: its name, what it is, and the properties
// from which the locator is made.
//
//   std::unique_ptr<LocInfoBase> entry = …;                        // found in a workspace
//   ComPtr<ILocatorImpl> locator = entry->Open();
//
// A workspace makes an entry for one operation and drops it; locators that were opened live on
// their own. Members throw a StatusError (platform/com/com_object.h) when they fail.
#ifndef WORKSPACES_ENTRIES_LOC_INFO_BASE_H_
#define WORKSPACES_ENTRIES_LOC_INFO_BASE_H_

#include "interfaces/locators/locator_impl.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/core/text.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"

namespace Vrel {

class LocInfoBase {
 public:
  enum Type : int32_t {
    kAnyType = -1,  // not known yet; in a search: either
    kStyle = 0,
    kLocator = 1,
  };

  // The workspace outlives its entries.
  explicit LocInfoBase(ILocatorWorkspace* workspace);
  virtual ~LocInfoBase() = default;
  LocInfoBase(const LocInfoBase&) = delete;
  LocInfoBase& operator=(const LocInfoBase&) = delete;

  // ---- What it is ------------------------------------------------------------------------------

  const String& GetName() const { return name_; }  // without the owner
  const String& GetOwner() const { return owner_; }
  const String& GetDescription() const { return description_; }
  const String& GetCategory() const { return category_; }
  int32_t GetType() const { return type_; }
  bool IsStyle() const { return type_ == kStyle; }

  virtual void SetName(std::u16string_view name) { name_ = name; }  // the bare one
  void SetOwner(std::u16string_view owner) { owner_ = owner; }
  void SetDescription(std::u16string_view text) { description_ = text; }
  void SetCategory(std::u16string_view category) { category_ = category; }
  void SetType(int32_t type);  // kAnyType gives E_INVALIDARG
  // Name, category and description of an object.
  void SetFromLocator(IUnknown* locator);

  // The stored properties; both members copy them.
  ComPtr<IPropertySet> GetProperties() const;
  void SetProperties(IPropertySet* properties);

  // ---- The stored form -------------------------------------------------------------------------

  // Called before anything is built or moved. Throws for properties that could not be read back,
  // and for an entry that is read-only.
  virtual void CheckCanStore() {}
  virtual void Create() = 0;  // 0x8004020E when there is one of this name
  virtual void Save() = 0;
  virtual void Delete() = 0;

  virtual NamedBy GetNamer() const;  // who answers for what the properties name

  // ---- Opening ---------------------------------------------------------------------------------

  // Makes the object that the property "CLSID" names and hands it all that is stored. The
  // properties come last: the class may open its data with them. 0x80040205 when a class makes
  // nothing.
  virtual ComPtr<ILocatorImpl> Open();
  // Where the locator is, for its properties: "LocatorWorkspaceString", "SafeLocatorName" and
  // "DefaultPath".
  void AddWorkspaceProperties(IPropertySet* properties) const;
  // A property for one kind of workspace, such as "Tolvane::CLSID", replaces the general one.
  void ApplyPlatformProperties(IPropertySet* properties) const;
  // A name as the store writes it.
  virtual String GetSafeName(const String& name) const { return name; }

 protected:
  // The workspace as locators store it (module/workspaces/workspace_description.h).
  virtual String GetWorkspaceDescription() const = 0;
  // The folder to which the locator's paths are relative; may be empty.
  virtual String GetDefaultPath() const = 0;
  virtual const char16_t* GetPlatformWord() const { return u"Tolvane"; }
  // A style whose definition is stored with it; null for all others.
  virtual ComPtr<ILocatorImpl> ReadStyle() const { return nullptr; }

  const ComPtr<IPropertySet>& Properties() const { return properties_; }

 private:
  ComPtr<ILocatorImpl> MakeLocator(IPropertySet* properties) const;

  ILocatorWorkspace* const workspace_;
  String name_, owner_, description_, category_;
  int32_t type_ = kAnyType;
  ComPtr<IPropertySet> properties_;
};

// "owner.name", or the name alone when it has no owner.
String BuildQualifiedLocatorName(const LocInfoBase& entry);
// Tells an open locator where it lies, unless its class keeps no place.
void AttachWorkspaceName(ILocatorWorkspace* workspace, IUnknown* locator);

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_LOC_INFO_BASE_H_
