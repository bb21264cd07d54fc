// Named values in the order in which their names were first set.
//
//   ComPtr<IPropertySet> set = NewPropertySet();
//   set->SetProperty(u"City", Variant(u"Ulm"));
//   Variant city;
//   if (set->GetProperty(u"CITY", city.Out()) == S_OK) …       // names compare without letter case
//
// One set is made per row, candidate and suggestion: making, filling and reading one costs a few
// allocations and no lock. Many threads may read a set, or one may write it.
// The object also answers IClone and IPersistStream; nested sets, arrays and geometries go with it.
#ifndef PLATFORM_DATA_PROPERTY_SET_H_
#define PLATFORM_DATA_PROPERTY_SET_H_

#include "platform/com/com.h"

namespace Vrel {

inline constexpr GUID kPropertySetClass = Uuid("588E5A11-D09B-11D1-AA7C-00C04FA33A15");

// Classes of the library implement this too and may answer otherwise where they say so.
struct IPropertySet : IUnknown {
  static constexpr GUID kIid = Uuid("F0BA6ABC-8E9F-11D0-B4AB-0000F8037368");

  virtual HRESULT Count(int32_t* out) = 0;
  // A copy and exactly S_OK. An absent name gives E_FAIL and leaves `out` as it was, so a default
  // can stand there. `out` holds a valid value before the call; success replaces it.
  virtual HRESULT GetProperty(const char16_t* name, VARIANT* out) = 0;
  virtual HRESULT GetProperties(VARIANT* out) = 0;  // E_NOTIMPL; only forwarded
  // An array of texts and one of variants, in one order; two empty arrays for an empty set.
  virtual HRESULT GetAllProperties(VARIANT* names, VARIANT* values) = 0;
  // Adds or replaces; a replaced one keeps its place and its first spelling. Keeps a copy of the
  // value, of an object one more reference.
  virtual HRESULT SetProperty(const char16_t* name, const VARIANT& value) = 0;
  // Replaces the whole content by arrays like those of GetAllProperties; two empty values empty
  // the set. A failure leaves the set as it was.
  virtual HRESULT SetProperties(const VARIANT& names, const VARIANT& values) = 0;
  // Same names and equal values in any order; objects by their IClone::IsEqual, else by identity.
  // The signature is that of IClone, so one function serves both.
  virtual HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) = 0;
  virtual HRESULT RemoveProperty(const char16_t* name) = 0;  // an absent name is S_OK
};

// An empty set; throws std::bad_alloc. Cheaper than making one by its class identifier.
ComPtr<IPropertySet> NewPropertySet();

// ---- Copies and comparisons by content ---------------------------------------------------------

// The properties of any class's set in a new one; null gives E_INVALIDARG.
HRESULT CopyPropertySet(IPropertySet* source, IPropertySet** out);
// The object's IClone::Clone; an object without IClone is shared, null stays null.
HRESULT CloneObject(IUnknown* source, IUnknown** out);
// One object, or two that are equal by IClone::IsEqual.
bool SameContent(IUnknown* a, IUnknown* b);

}  // namespace Vrel

#endif  // PLATFORM_DATA_PROPERTY_SET_H_
