// Single values of property sets, read and written by fixed rules.
//
//   int32_t threads = 0;
//   GetPropertyAsLong(set, u"NumThreads", &threads, 1);         // 1 when it is not set
//   StringArray tables;
//   if (HRESULT hr = GetPropertyStrings(set, u"Tables", &tables); Failed(hr)) return hr;
//
// A missing set gives E_INVALIDARG, and `out` keeps its value. No conversion depends on the locale.
// Memory that runs out throws std::bad_alloc.
#ifndef MODULE_VALUES_PROPERTIES_H_
#define MODULE_VALUES_PROPERTIES_H_

#include <span>
#include <utility>

#include "platform/core/values.h"

namespace Vrel {

struct IPropertySet;

// ---- One value ---------------------------------------------------------------------------------

// The result is that of the set's own GetProperty: a failure means that the property is not there,
// and `out` becomes `absent`. An array is treated so too, with E_FAIL. A value that does not
// convert succeeds as the empty text, 0 or false.
HRESULT GetPropertyAsString(IPropertySet* set, const char16_t* name, String* out,
                            std::u16string_view absent = {});
HRESULT GetPropertyAsBool(IPropertySet* set, const char16_t* name, bool* out, bool absent = false);
HRESULT GetPropertyAsLong(IPropertySet* set, const char16_t* name, int32_t* out,
                          int32_t absent = 0);
HRESULT GetPropertyAsULong(IPropertySet* set, const char16_t* name, uint32_t* out,
                           uint32_t absent = 0);
HRESULT GetPropertyAsDouble(IPropertySet* set, const char16_t* name, double* out,
                            double absent = 0);
// The value itself, empty when it is absent.
HRESULT GetPropertyAsVariant(IPropertySet* set, const char16_t* name, Variant* out);
// A class identifier as text; a failure also when the text is none.
HRESULT GetPropertyClsid(IPropertySet* set, const char16_t* name, GUID* out);

// For flags written by hand: "true" or "false" in any letter case, in one pair of double quotes or
// none. All else gives a failure and `absent`.
HRESULT GetPropertyBoolDefault(IPropertySet* set, const char16_t* name, bool* out, bool absent);
// Stores "True" or "False" as text.
HRESULT SetPropertyBoolText(IPropertySet* set, const char16_t* name, bool value);

// A size of memory in bytes: a number, or one with the unit KB, MB or GB ("1.5 MB"). All else gives
// E_FAIL and 0, so that "2 TB" does not become two bytes.
HRESULT GetPropertyByteCount(IPropertySet* set, const char16_t* name, uint64_t* out);
// "RuntimeMemoryLimit", 512 MiB when it cannot be read.
uint64_t GetRuntimeMemoryLimit(IPropertySet* set);

// ---- One or several texts ----------------------------------------------------------------------

struct PropertyValue {
  Variant value;
  StringArray texts;  // as GetBstrArrayFromVariant gives them
  HRESULT status = S_OK;
};
PropertyValue GetPropertyVariant(IPropertySet* set, const char16_t* name);

// A text that has to be there: the failure says which one is missing.
String RequiredText(IPropertySet* set, const char16_t* name);

// The elements of an array of texts, else one text, the empty one for an empty or null value.
HRESULT GetPropertyStrings(IPropertySet* set, const char16_t* name, StringArray* out);
// The same for one text at most; several give E_FAIL. A text that begins with `quote` and ends
// with a double quote loses both; 0 leaves it as it is.
HRESULT GetPropertySingleText(IPropertySet* set, const char16_t* name, String* out,
                              char16_t quote = 0);

// Stores a text that may be long, as StringToVariantChunked makes it; VariantToString reads it.
HRESULT SetPropertyTextChunked(IPropertySet* set, const char16_t* name, std::u16string_view text);
// Splits the text at commas and stores the parts as an array of texts.
HRESULT ParseDelimitedToSafeArray(IPropertySet* set, const char16_t* name,
                                  std::u16string_view text);
// Stores each pair; names that differ at most in letter case become one array of texts, in the
// order given, under the last spelling.
using NameValuePair = std::pair<String, String>;
HRESULT PropertySetFromNameValuePairs(std::span<const NameValuePair> pairs, IPropertySet* set);
// The reverse, for stores that hold texts only: a pair for each text of each property, in the order
// of the set. Flags are "true" or "false"; empty values, objects and lists of anything but texts
// give no pair.
HRESULT PropertySetToNameValuePairs(IPropertySet* set, std::vector<NameValuePair>* out);

// ---- All values --------------------------------------------------------------------------------

// The properties of a set as they were at Load, so that the set may change meanwhile.
//
//   PropertySetIterator all;
//   if (HRESULT hr = all.Load(set); Failed(hr)) return hr;
//   for (size_t i = 0; i < all.Names().size(); ++i) { … all.Names()[i], all.Values()[i] … }
class PropertySetIterator {
 public:
  HRESULT Load(IPropertySet* set);
  std::span<const BSTR> Names() const { return names_; }
  std::span<const VARIANT> Values() const { return values_; }

 private:
  Variant name_array_, value_array_;
  std::span<const BSTR> names_;
  std::span<const VARIANT> values_;
};

// Sets every property "<prefix>::<name>" again as "<name>", but those that IsDeniedOverride names. `class_prefix` is null
// but for the entry itself, where "<prefix>::CLSID" and "<class_prefix>::CLSID" count as "CLSID". Without it S_FALSE when
// there are none.
HRESULT GetPrefixedProperties(IPropertySet* set, const char16_t* prefix,
                              const char16_t* class_prefix);
// Such names are for settings. What a locator is, and where it and all lies that it uses, its entry and the user have
// chosen: a style or definition from others changes nothing of it.
bool IsDeniedOverride(std::u16string_view name);

// What says where a locator lies is set anew when the locator is opened, and a stored one would tell others the names of
// the user's folders.
bool IsPlace(std::u16string_view name);
HRESULT RemovePlaces(IPropertySet* set);

// ---- Properties with a meaning -----------------------------------------------------------------

// The properties of a locator, as its ILocatorImpl gives them. E_NOINTERFACE for any other object
// and for null.
HRESULT GetLocatorPropertySet(IUnknown* locator, IPropertySet** out);
// A copy, to store them: other threads may go on changing the locator.
HRESULT CopyLocatorPropertySet(IUnknown* locator, IPropertySet** out);

// Whether the properties are those of a file-based locator, by "RD.LocatorIndex" or "CLSID". False
// for null.
bool HasLocatorIndex(IPropertySet* set);
// "ConfigKeyword"; null and the empty text remove it.
HRESULT SetConfigKeyword(IPropertySet* set, const char16_t* keyword);

}  // namespace Vrel

#endif  // MODULE_VALUES_PROPERTIES_H_
