/*
 * Carries out what a host asks of a locator workspace, from listing and opening to saving,
 * storing, deleting and renaming, on entries that the concrete workspace finds and writes. Saving,
 * deleting and renaming get their entry through ClaimEntry, so it is read again once the claim is
 * held; storing claims the name and then the new entry. Saving and renaming gather undo steps,
 * which take effect unless Keep is reached.
 */
#include "workspaces/entries/loc_wks.h"

#include <algorithm>

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_events.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/module.h"
#include "module/values/properties.h"
#include "module/workspaces/metadata.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/privacy.h"
#include "platform/xml/xml.h"
#include "workspaces/entries/locator_enumerators.h"
#include "workspaces/entries/undo_steps.h"
#include "workspaces/names/locator_name.h"

namespace Vrel {

namespace {

constexpr uint32_t kBadCharacterMessage = 1005, kExistsMessage = 1008, kMissingMessage = 1030,
                   kTooLongMessage = 1031;

}  // namespace

// Does not return: callers rely on that and have no code for going on.
void LocWks::Fail(HRESULT code, uint32_t message) const {
  throw StatusError{SetError(code, message, ILocatorWorkspace::kIid)};
}

void LocWks::FailForExisting() const { Fail(kLocatorExists, kExistsMessage); }

// ---- Names -------------------------------------------------------------------------------------

void LocWks::SplitQualifiedName(std::u16string_view text, String* owner, String* name) const {
  // Cuts at the first full stop: "gis.Roads" gives "gis" and "Roads". In "a.b.c" the name would be
  // "b.c", and the full stop left in it is refused. "gis." passes with an empty name, which
  // ValidateLocatorName refuses.
  const size_t dot = text.find(u'.');
  const bool has_owner = dot != text.npos;
  *owner = has_owner ? text.substr(0, dot) : std::u16string_view();
  *name = has_owner ? text.substr(dot + 1) : text;
  if (text.empty() || name->find(u'.') != name->npos) Fail(kBadLocatorName, kBadCharacterMessage);
}

void LocWks::ValidateLocatorName(const String& qualified_name) {
  String owner, name;
  SplitQualifiedName(qualified_name, &owner, &name);
  int32_t longest = 0;
  Check(GetMaxNameLength(&longest));
  // The limit is for the name without its owner and is inclusive: at 31, 31 units pass and 32
  // fail.
  if (name.size() > static_cast<size_t>(longest)) {
    const String text = Format(ModuleMessage(kTooLongMessage), longest);
    throw StatusError{SetError(kBadLocatorName, text.c_str(), ILocatorWorkspace::kIid)};
  }
  const auto is_allowed = [](char16_t unit) {
    return IsAlnum(unit) || unit == u' ' || unit == u'_' || unit == u'-' || unit == u'!';
  };
  // A name of blanks alone could be seen in no list.
  if (Trim(name).empty() || !std::all_of(name.begin(), name.end(), is_allowed)) {
    Fail(kBadLocatorName, kBadCharacterMessage);
  }
}

String LocWks::CheckOwner(const String& qualified_name) {
  String owner, name;
  SplitQualifiedName(qualified_name, &owner, &name);
  // A name without an owner passes. In a workspace whose GetOwnerName is empty, each name with an
  // owner is refused; letter case makes no difference.
  if (!owner.empty() && CompareNoCase(owner, GetOwnerName()) != 0) {
    const String text =
        u"Before a full stop stands the owner, and \"" + owner + u"\" is not " + GetOwnerName();
    throw StatusError{SetError(E_FAIL, (text + u".").c_str(), ILocatorWorkspace::kIid)};
  }
  return name;
}

bool LocWks::Exists(const String& qualified_name, const LocInfoBase* renamed) {
  // The new name may find the very entry that is being renamed, as when just the case of a letter
  // changes; that is no clash.
  const Entry found = FindEntry(LocInfoBase::kAnyType, qualified_name);
  return found &&
         !(renamed && BuildQualifiedLocatorName(*found) == BuildQualifiedLocatorName(*renamed));
}

// ---- Listing and opening -----------------------------------------------------------------------

LocWks::Entry LocWks::GetEntry(int32_t type, const String& qualified_name) {
  Entry entry = FindEntry(type, qualified_name);
  // When the search has left an error text of its own, the code alone is thrown, so that the
  // general message does not replace it.
  if (!entry && ErrorOfThread::IsSet()) throw StatusError{kLocatorNotFound};
  if (!entry) Fail(kLocatorNotFound, kMissingMessage);
  return entry;
}

LocWks::ClaimedEntry LocWks::ClaimEntry(int32_t type, const String& qualified_name,
                                        const String& new_name) {
  Entry found = GetEntry(type, qualified_name);
  for (;;) {
    // The entry can change or vanish between the first look and the claim, so it is read again
    // under the claim; GetEntry throws if it is gone. If type or stored spelling differs, the
    // claim just made does not fit the entry, and it ends with this turn of the loop before the
    // next is made.
    auto claim = ClaimChange(*found, new_name);
    Entry entry = GetEntry(type, qualified_name);
    if (entry->GetType() == found->GetType() && entry->GetName() == found->GetName()) {
      return {std::move(claim), std::move(entry)};
    }
    found = std::move(entry);  // another spelling of the name, which needs its own claim
  }
}

ComPtr<ILocatorName> LocWks::MakeLocatorName(const LocInfoBase& entry) {
  auto name = MakeObject<LocatorName>();
  ComPtr<ILocatorWorkspaceName> workspace;
  Check(GetLocatorWorkspaceName(workspace.Out()));
  Check(name->SetName(BuildQualifiedLocatorName(entry).c_str()));
  Check(name->SetDescription(entry.GetDescription().c_str()));
  Check(name->SetCategory(entry.GetCategory().c_str()));
  Check(name->SetStyleFlag(ToVariantBool(entry.IsStyle())));
  Check(name->SetWorkspaceName(workspace.Get()));
  return name;
}

HRESULT LocWks::GetLocatorNames(int32_t kind, const char16_t* category, IEnumLocatorName** out) {
  return RunOut(out, [&] {
    Entries entries = ListEntries(kind, ViewOf(category), /*with_properties=*/false);
    std::vector<std::pair<String, LocInfoBase*>> sorted;
    for (const Entry& entry : entries) {
      // Plain pointers into entries, which must stay alive until the names are made.
      sorted.emplace_back(BuildQualifiedLocatorName(*entry), entry.get());
    }
    // Names that differ in case alone compare as equal and keep the order in which they were
    // listed.
    std::stable_sort(sorted.begin(), sorted.end(), [](const auto& a, const auto& b) {
      return CompareNoCase(a.first, b.first) < 0;
    });
    LocatorNameEnumerator::Items names;
    for (const auto& [name, entry] : sorted) names.push_back(MakeLocatorName(*entry));
    *out = MakeObject<LocatorNameEnumerator>(std::move(names)).Detach();
  });
}

HRESULT LocWks::GetLocators(int32_t kind, const char16_t* category, IEnumLocator** out) {
  return RunOut(out, [&] {
    LocatorEnumerator::Items locators;
    for (const Entry& entry : ListEntries(kind, ViewOf(category), /*with_properties=*/true)) {
      ComPtr<ILocator> locator;
      Try([&] { locator = entry->Open().As<ILocator>(); });  // broken ones are left out
      if (locator) locators.push_back(std::move(locator));
    }
    *out = MakeObject<LocatorEnumerator>(std::move(locators)).Detach();
  });
}

HRESULT LocWks::GetLocatorName(const char16_t* name, ILocatorName** out) {
  return RunOut(out, [&] {
    if (!name) throw StatusError{E_INVALIDARG};
    *out = MakeLocatorName(*GetEntry(LocInfoBase::kAnyType, name)).Detach();
  });
}

template <class I>
HRESULT LocWks::OpenEntry(int32_t type, const char16_t* name, I** out) {
  return RunOut(out, [&] {
    if (!name) return FailWith(E_INVALIDARG, u"There is no name of a locator.");
    return GetEntry(type, name)->Open()->QueryInterface(I::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT LocWks::GetLocator(const char16_t* name, ILocator** out) {
  return OpenEntry(LocInfoBase::kLocator, name, out);
}

HRESULT LocWks::GetLocatorStyle(const char16_t* name, ILocatorStyle** out) {
  return OpenEntry(LocInfoBase::kStyle, name, out);
}

HRESULT LocWks::HasCompleterFormat(const char16_t*, VARIANT_BOOL* out) {
  if (!out) return Refused(E_POINTER);
  *out = VARIANT_FALSE;
  return E_NOTIMPL;
}

// ---- Changing ----------------------------------------------------------------------------------

void LocWks::CopyBuildProperties(IPropertySet* from, IPropertySet* to) {
  for (const char16_t* name :
       {u"RebuildStartTime", u"RebuildStartTimeAscii", u"FoldedLetters", u"UseSuggestions"}) {
    Variant value;
    // The stored values win over those the locator carries: one opened before a rebuild would
    // otherwise put the old RebuildStartTime back. A value the entry lacks is removed from the new
    // set too.
    Check(from->GetProperty(name, value.Out()) == S_OK ? to->SetProperty(name, value)
                                                       : to->RemoveProperty(name));
  }
}

HRESULT LocWks::SaveLocator(ILocator* locator) {
  if (!locator) return Refused(E_INVALIDARG);
  return Run([&] {
    CheckCanModify();
    FinishChanges();
    const AsPrivateAs included;  // in the definition
    const bool is_style = bool(QueryFor<ILocatorStyle>(locator));
    BString name, description;
    ComPtr<IPropertySet> properties;
    Check(locator->GetName(name.Out()));
    Check(locator->GetDescription(description.Out()));
    Check(CopyLocatorPropertySet(locator, properties.Out()));
    const auto [claim, entry] =
        ClaimEntry(is_style ? LocInfoBase::kStyle : LocInfoBase::kLocator, name.Str());
    if (!IsFromHere(locator)) {
      throw StatusError{FailWith(E_INVALIDARG,
                                 u"These settings are those of another folder, or that a table "
                                 u"remembers. To change %s in %s, open it there.",
                                 name.View(), GetPlace())};
    }
    if (!is_style) {
      GUID clsid;  // a host's locator may tell none, and what is stored without it never opens
      Check(GetPropertyClsid(properties.Get(), u"CLSID", &clsid));
      CopyBuildProperties(entry->GetProperties().Get(), properties.Get());
    }
    entry->SetProperties(properties.Get());
    entry->SetDescription(description);
    entry->CheckCanStore();
    UndoSteps undo;
    if (!is_style) KeepFiles(*entry, &undo);
    entry->Save();
    // For a style no undo step was added and no metadata are written, so Keep is not needed.
    if (is_style) return;
    ComPtr<IXMLDOMNode> definition;
    // definition is filled after the reading and before the update. If the metadata cannot be read
    // it stays null and the error is dropped; if it is set and the update fails, the error is
    // thrown and undo.Keep is not reached.
    const HRESULT hr = Guard([&] {
      const ComPtr<IPropertySet> metadata = ReadMetadata(name.Str());
      LocatorMetadata::GetDocumentElement(metadata.Get(), definition.Out());
      UpdateMetadata(name.Str(), metadata, locator, false);
    });
    // A failure counts only when the metadata hold a definition, and so the settings that the host
    // has changed.
    if (definition) Check(hr);
    undo.Keep();
  });
}

HRESULT LocWks::StoreLocator(ILocator* locator, const char16_t* name, IPropertySet* properties) {
  if (!locator || !name || !properties) return Refused(E_INVALIDARG);
  return Run([&] {
    const String bare_name = CheckOwner(name);
    if (!FileSystemPath::IsPlainName(bare_name)) {
      throw StatusError{FailWith(E_INVALIDARG, u"No locator can have the name %s.", bare_name)};
    }
    const auto name_claim = ClaimName(name);  // somebody may be making one that is not stored yet
    const Entry entry = NewEntry();
    entry->SetType(LocInfoBase::kLocator);
    entry->SetFromLocator(locator);
    entry->SetOwner(GetOwnerName());
    // Must follow SetFromLocator, which has put in the locator's own name; the entry is stored
    // under the name asked for.
    entry->SetName(bare_name);
    entry->SetProperties(properties);
    entry->CheckCanStore();
    const auto claim = ClaimChange(*entry, {});
    entry->Create();
  });
}

HRESULT LocWks::DeleteLocator(const char16_t* name) {
  if (!name) return Refused(E_INVALIDARG);
  return Run([&] {
    FinishChanges();
    const auto [claim, entry] = ClaimEntry(LocInfoBase::kAnyType, name);
    if (!entry->IsStyle()) {
      ComPtr<ILocatorEvents> events;
      // A locator that cannot be opened can still be deleted; it is just not told.
      Try([&] { events = entry->Open().As<ILocatorEvents>(); });
      // E_ACCESSDENIED is the one answer that stops the deletion; other failures of OnDelete are
      // passed over.
      if (events && events->OnDelete(0) == E_ACCESSDENIED) throw StatusError{E_ACCESSDENIED};
    }
    DeleteDependents(BuildQualifiedLocatorName(*entry));
    entry->Delete();
    SetErrorInfo(nullptr);  // of a locator that could not be opened
  });
}

HRESULT LocWks::RenameLocator(const char16_t* old_name, const char16_t* new_name) {
  if (!old_name || !new_name) return Refused(E_INVALIDARG);
  return Run([&] {
    const String new_bare_name = CheckOwner(new_name);
    // Bare names are compared exactly: "roads" to "Roads" is a change, "gis.Roads" to "Roads" is
    // none. Equal names end here, without a look whether the locator exists.
    if (CheckOwner(old_name) == new_bare_name) return;
    ValidateLocatorName(new_name);
    FinishChanges();
    const auto name_claim = ClaimName(new_name);
    const auto [claim, entry] = ClaimEntry(LocInfoBase::kAnyType, old_name, new_bare_name);
    if (Exists(new_name, entry.get())) FailForExisting();
    entry->CheckCanStore();

    // The locator renames its index while the workspace still knows it by the old name. To take
    // that back, it has to be opened by the new one.
    const auto rename_index = [&, &entry = entry](const String& to) {
      // Opened anew for each call, since the locator takes the name that entry has at that moment.
      ComPtr<ILocatorEvents> events = entry->Open().As<ILocatorEvents>();
      if (!events) return;
      String owner, stored_name;
      SplitQualifiedName(entry->GetSafeName(to), &owner, &stored_name);
      Check(events->OnRename(stored_name.c_str(), 0));
    };
    // The stored spelling, which old_name may not match, read before the entry is renamed.
    const String old_bare_name = entry->GetName();
    const auto second_names = GiveSecondNames(*entry, new_bare_name);
    UndoSteps undo;
    if (!entry->IsStyle()) {
      rename_index(new_bare_name);
      // Added after the index has its new name, so a failed OnRename leaves no step behind. For
      // "A" to "B" the step opens the locator as "B" and has it rename its index to "A". It holds
      // references to locals declared before undo, which therefore outlive it.
      undo.Add([&, &entry = entry] {
        entry->SetName(new_bare_name);
        rename_index(old_bare_name);
      });
    }
    // The stored entry changes last; if this throws, the step above gives the index its old name.
    RenameEntry(entry.get(), new_bare_name);
    undo.Keep();
  });
}

}  // namespace Vrel
