// The locator that a table was matched with, and how its rows line up with the addresses.
//
//   ComPtr<IAttachedLocator> attached;
//   HRESULT hr = manager->GetAttachedLocator(table, attached.Out());      // null: there is none
//
// The tables are opened when they are first asked for, in the file of the matched table: whoever has written that could
// name any other one.
#ifndef WORKSPACES_MANAGER_ATTACHED_LOCATOR_H_
#define WORKSPACES_MANAGER_ATTACHED_LOCATOR_H_

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "module/com/unknown.h"
#include "platform/core/text.h"
#include "platform/data/names.h"
#include "platform/data/tables.h"

namespace Vrel {

class LocatorManager;
struct IPropertySet;

class AttachedLocator final : public WithFaces<Unknown, IAttachedLocator> {
 public:
  // `record` describes the tables; null: the locator's own properties do, and lose these entries.
  // Throws a StatusError when the matched table or the properties cannot be read.
  AttachedLocator(ComPtr<ILocator> locator, ITable* matched, ComPtr<IPropertySet> record);

  // Null with S_OK for a table that cannot be opened.
  HRESULT GetInputTable(ITable** out) override { return input_.GetTable(*this, out); }
  HRESULT GetInputFieldNames(BSTR* out) override;  // "Address, Town"
  // The identifier field unless another one was given; empty when the table has none.
  HRESULT GetInputJoinFieldName(BSTR* out) override { return input_.GetKey(*this, out); }
  HRESULT GetOutputTable(ITable** out) override { return output_.GetTable(*this, out); }
  HRESULT GetOutputFieldNames(BSTR* out) override;
  HRESULT GetOutputJoinFieldName(BSTR* out) override { return output_.GetKey(*this, out); }
  HRESULT GetLocator(ILocator** out) override { return locator_.CopyTo(out); }

 protected:
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.AttachedLocator\""; }

 private:
  // One of the two tables.
  struct Side {
    String name, key, columns;
    ComPtr<ITable> table;

    // Reads the side from `record` and removes its entries from `properties`.
    void Read(const String& side, IPropertySet* record, IPropertySet* properties);
    HRESULT GetTable(const AttachedLocator& owner, ITable** out);
    HRESULT GetKey(const AttachedLocator& owner, BSTR* out);
  };

  ComPtr<ILocator> locator_;
  ComPtr<ITableStore> tables_;
  bool is_file_;  // the matched table: the others of its folder are files of their own
  String matched_name_;
  Side input_, output_;
};

// The locator that a table's metadata name (entries/rematch_section.h), or that a record of its
// enterprise database names. Null when there is none. Failures are thrown as a StatusError.
// `record` receives all that the metadata hold: some locators keep only what they know of it.
ComPtr<ILocator> OpenLocatorOfMetadata(ITable* table, LocatorManager* manager,
                                       ComPtr<IPropertySet>* record);
ComPtr<ILocator> OpenLocatorOfDatabase(ITable* table);
// Whether there is one, of a table or its name, without opening it.
bool HasLocatorInMetadata(IUnknown* table);
bool HasLocatorInDatabase(ITableName* table);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_ATTACHED_LOCATOR_H_
