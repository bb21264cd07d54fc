// Suggestions for an input that is still being typed, and the categories one may ask for.
//
//   ComPtr<IArray> rows;              // of IPropertySet: "Text", "SearchLabel", "magicKey"
//   HRESULT hr = completer->Suggest(request, rows.Out());
//
// The suggestion engine and completing, file-based and composite locators answer it.
#ifndef INTERFACES_LOCATORS_COMPLETER_H_
#define INTERFACES_LOCATORS_COMPLETER_H_

#include <vector>

#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"

namespace Vrel {

class CGGDataManager;
struct CSimpleFileFactoryI;
struct IArray;
struct IConfiguration;
struct IPropertySet;
struct ISpatialReference;

// The suggestion engine. An opened index makes one through it; the library announces the class.
inline constexpr GUID kCompleterClass = Uuid("90199EEC-4DCB-4E29-A382-0FB3B480AAF2");

struct ICompleter : IUnknown {
  static constexpr GUID kIid = Uuid("87A502B4-7850-4E77-B536-725CBE3B2713");
  // A new array with each call. Suggestions are off: E_NOTIMPL.
  virtual HRESULT Suggest(IPropertySet* request, IArray** out) = 0;
};

struct ICompleterInit : IUnknown {
  static constexpr GUID kIid = Uuid("B8E13D3F-08F7-4873-A48D-D88B09E87015");
  // Once, on a new object: suggestions from one opened index. The reference may be null.
  virtual HRESULT Init(const CHndl<CGGDataManager>& index, const CHndl<CSimpleFileFactoryI>& files,
                       IConfiguration* definition, ISpatialReference* reference) = 0;
};

// Over an opened index of addresses.
struct ISuggestionRecords : IUnknown {
  static constexpr GUID kIid = Uuid("F67092F7-A4BF-4774-BCF2-56DB5BF6FFE5");
  // The houses of the street that a suggestion with this text shows, whether the street has its
  // number or not. None when nothing is suggested so.
  virtual HRESULT FindRecords(const char16_t* text, std::vector<uint32_t>* records) = 0;
};

struct ICategoryHierarchyReader : IUnknown {
  static constexpr GUID kIid = Uuid("2C1CCAEC-74A0-493F-95F5-BD902BFD7A99");
  virtual HRESULT GetCategoryHierarchy(IArray** out) = 0;  // of IPropertySet, nested
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_COMPLETER_H_
