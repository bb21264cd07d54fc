/*
 * Writes the rows of the object map into the registry under HKEY_CLASSES_ROOT and takes them out
 * again. A class gets a key for its identifier and two for its names, one of them with a version,
 * and is entered with the system's category manager. The writing steps report failures through
 * Check; the functions for one class catch them with Guard and turn them into status codes, on
 * which the loops at the end stop.
 */
#include "library/registration.h"

#include "module/workspaces/maker_keys.h"
#include "platform/com/com_object.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

constexpr GUID kTypeLibrary = Uuid("6B45C696-3C30-4268-A58B-D9F32D80023C");
constexpr GUID kProgrammable = Uuid("40FC6ED5-2438-11CF-A3DB-080036F12502");  // every class
constexpr uint32_t kEnglish = 1033;  // the language of the categories' descriptions

// Indexed by ObjectMapEntry::Threading, so the order must be that of the enum: kApartment, kFree,
// kBoth.
constexpr const char16_t* kThreading[] = {u"Apartment", u"Free", u"Both"};

String ClassKey(const GUID& clsid) { return u"CLSID\\" + GuidToText(clsid); }

// A null `name` writes the key's default value.
void WriteText(const String& path, const char16_t* name, const String& text) {
  HKEY key;
  uint32_t error = RegCreateMappedKey(HKEY_CLASSES_ROOT, path, &key);
  if (error == 0) error = RegWriteText(key, name, text);
  Check(HResultFromSystemError(error));
}

// Calls one member of the category manager with the given arguments.
template <class... Arguments, class... Given>
void ChangeCategory(HRESULT (ICatRegister::*change)(Arguments...), const Given&... given) {
  ComPtr<ICatRegister> manager;
  Check(CreateInstance(kCategoryManagerClass, manager.Out()));
  Check((manager.Get()->*change)(given...));
}

template <class Change>
void ForEachCategory(const ObjectMapEntry& entry, Change&& change) {
  for (const GUID& category : entry.categories) {
    // A zero slot does not end the list; later ones are still looked at.
    if (!category.IsZero()) change(category);
  }
}

// ---- One class ---------------------------------------------------------------------------------

// An older registration may have another prefix, so its name is looked up by the class identifier.
bool DeleteClassKeys(const ObjectMapEntry& entry) {
  BString registered;
  // No name found for the identifier means nothing to delete, which counts as success.
  if (Failed(ProgIDFromCLSID(entry.clsid, registered.Out()))) return true;
  const size_t stop = registered.View().find(u'.');
  if (stop == std::u16string_view::npos) return true;
  // With "Old.LocatorName.1" registered, the prefix is "Old." and the keys to delete are
  // "Old.LocatorName" and "Old.LocatorName.1", beside the class key.
  const String name = String(registered.View().substr(0, stop + 1)) + entry.name;
  bool deleted = true;
  for (const String& key : {ClassKey(entry.clsid), name, name + u".1"}) {
    // `&=` does not short-circuit, so a key that fails does not keep the others from being
    // deleted.
    deleted &= RegDeleteKeyTree(HKEY_CLASSES_ROOT, key);
  }
  return deleted;
}

void WriteClassKeys(const ObjectMapEntry& entry) {
  static const char here = 0;  // its address leads to the library's file
  const String id = GuidToText(entry.clsid), key = ClassKey(entry.clsid);
  const String name = ProgIdOf(entry), versioned = name + u".1";

  WriteText(key, nullptr, name);
  WriteText(key + u"\\InprocServer32", nullptr, LibraryPath(&here));
  WriteText(key + u"\\InprocServer32", u"ThreadingModel", kThreading[entry.threading]);
  WriteText(name, nullptr, name);
  WriteText(name + u"\\CLSID", nullptr, id);
  WriteText(name + u"\\CurVer", nullptr, versioned);
  WriteText(versioned, nullptr, name);
  WriteText(versioned + u"\\CLSID", nullptr, id);
  WriteText(key + u"\\VersionIndependentProgID", nullptr, name);
  // ProgIDFromCLSID reads this value back, which is how DeleteClassKeys finds the prefix.
  WriteText(key + u"\\ProgID", nullptr, versioned);
  WriteText(key + u"\\TypeLib", nullptr, GuidToText(kTypeLibrary));
}

// Which class explains the status codes of this one.
void WriteErrorLookup(const ObjectMapEntry& entry) {
  BString lookup;
  // A failure is let pass: the text then stays null and the fixed one below is written.
  ProgIDFromCLSID(entry.error_lookup, lookup.Out());
  WriteText(ClassKey(entry.clsid) + u"\\ExtendedErrors\\" + GuidToText(entry.error_lookup), nullptr,
            lookup.IsNull() ? u"Error Lookup Service" : lookup.Str());
}

HRESULT RegisterClass(const ObjectMapEntry& entry) {
  HRESULT hr = Guard([&] {
    DeleteClassKeys(entry);  // what stays is written over
    WriteClassKeys(entry);
    ChangeCategory(&ICatRegister::RegisterClassImplCategories, entry.clsid, kProgrammable);
  });
  // The code tells which part failed: SELFREG_E_CLASS for the class's own keys, E_FAIL for the
  // categories of its row.
  if (Failed(hr)) return SELFREG_E_CLASS;
  hr = Guard([&] {
    ForEachCategory(entry, [&](const GUID& category) {
      ChangeCategory(&ICatRegister::RegisterClassImplCategories, entry.clsid, category);
    });
  });
  if (Failed(hr)) return E_FAIL;
  return entry.error_lookup.IsZero() ? S_OK : Guard([&] { WriteErrorLookup(entry); });
}

HRESULT UnregisterClass(const ObjectMapEntry& entry) {
  HRESULT hr = Guard([&] {
    // Comes before the keys go, since the category entries of a class lie below its class key.
    ForEachCategory(entry, [&](const GUID& category) {
      ChangeCategory(&ICatRegister::UnRegisterClassImplCategories, entry.clsid, category);
    });
  });
  if (Failed(hr)) return E_FAIL;
  // Stays false when DeleteClassKeys raises an error, so that too ends in SELFREG_E_CLASS.
  bool deleted = false;
  hr = Guard([&] { deleted = DeleteClassKeys(entry); });
  return deleted ? hr : SELFREG_E_CLASS;
}

}  // namespace

HRESULT RegisterClasses(std::span<const ObjectMapEntry> rows) {
  HRESULT hr = S_OK;
  for (const ObjectMapEntry& entry : rows) {
    hr = !entry.is_category ? RegisterClass(entry) : Guard([&] {
      ChangeCategory(&ICatRegister::RegisterCategories, entry.categories[0], kEnglish, entry.name);
    });
    // Rows before the failing one stay registered; nothing is rolled back.
    if (Failed(hr)) break;
  }
  return hr;
}

HRESULT UnregisterClasses(std::span<const ObjectMapEntry> rows) {
  HRESULT hr = S_OK;
  for (const ObjectMapEntry& entry : rows) {
    hr = !entry.is_category ? UnregisterClass(entry) : Guard([&] {
      ChangeCategory(&ICatRegister::UnRegisterCategories, entry.categories[0]);
    });
    // The rows after this one are then left as they are.
    if (Failed(hr)) break;
  }
  return hr;
}

}  // namespace Vrel
