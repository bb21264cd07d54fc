// Which locator a table was matched with, so that its rows can be matched again.
//
//   folder.As<ILocatorAttach2>()->AttachLocatorSimple(locator, table, u"street,zip", u"Status");
//   manager->GetAttachedLocator(table, attached.Out());       // later, in any program
//
// The columns stand in the order of the locator's address fields. GetAttachedLocator gives null for
// a table without a locator. The settings go into the table's metadata, with the place of the
// locator's folder as seen from the table: both may be moved together. SaveLocator refuses a locator
// that a table remembers: its settings, which somebody else may have sent, are not those of the
// stored locator that has its name.
//
// Field names are comma lists. A null input or output table means the matched table itself. Another one is found again
// when it lies in the same file: else a table that somebody has sent could lead a host to any of the user's. Null then.
#ifndef INTERFACES_WORKSPACES_MANAGER_LOCATOR_ATTACH_H_
#define INTERFACES_WORKSPACES_MANAGER_LOCATOR_ATTACH_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocator;
struct ITable;

// Locator workspaces implement these two interfaces.
struct ILocatorAttach : IUnknown {
  static constexpr GUID kIid = Uuid("D12B2DCA-775A-11D3-9F5E-00C04F6BDF06");
  virtual HRESULT AttachLocator(ILocator* locator, ITable* table, ITable* input,
                                const char16_t* input_fields, const char16_t* input_key,
                                ITable* output, const char16_t* output_fields,
                                const char16_t* output_key) = 0;
};
struct ILocatorAttach2 : IUnknown {
  static constexpr GUID kIid = Uuid("301BD67A-8042-4DCC-8375-D2697239E9A5");
  virtual HRESULT AttachLocatorSimple(ILocator* locator, ITable* table,
                                      const char16_t* input_fields,
                                      const char16_t* output_fields) = 0;
};

struct IAttachedLocator : IUnknown {
  static constexpr GUID kIid = Uuid("F8E03BE8-C882-11D3-9F6C-00C04F8ED1C4");
  virtual HRESULT GetInputTable(ITable** out) = 0;
  virtual HRESULT GetInputFieldNames(BSTR* out) = 0;
  virtual HRESULT GetInputJoinFieldName(BSTR* out) = 0;
  virtual HRESULT GetOutputTable(ITable** out) = 0;
  virtual HRESULT GetOutputFieldNames(BSTR* out) = 0;
  virtual HRESULT GetOutputJoinFieldName(BSTR* out) = 0;
  virtual HRESULT GetLocator(ILocator** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_MANAGER_LOCATOR_ATTACH_H_
