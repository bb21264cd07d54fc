// Place names in requests: a locator may name a table that says which address a popular name stands
// for, such as "City Hall".
//
//   <placename_alias_table>
//     <workspace_properties>…</workspace_properties>
//     <table>Landmarks</table>
//     <alias_field>
//       <preferred_name>PLACENAME</preferred_name>
//       <field_name>NAME</field_name>
//     </alias_field>
//     <address_fields><field>ADDRESS</field><field>CITY</field></address_fields>
//   </placename_alias_table>
//
//   aliases.ReadAliasTable(locator_element, folder);
//   if (aliases.FindAliases(u"City Hall", fields, &request) == S_OK) …    // now another one
//
// Threads: many may call FindAliases, and the first one loads the table. Changes of the table or
// its description must not run beside any other call.
#ifndef STYLES_PLACE_NAME_ALIAS_SUPPORT_H_
#define STYLES_PLACE_NAME_ALIAS_SUPPORT_H_

#include <atomic>
#include <memory>

#include "platform/core/values.h"
#include "platform/data/names.h"
#include "styles/place_name_alias_index.h"

namespace Vrel {

struct IFields;
struct IPropertySet;
struct IXMLDOMNode;

namespace LE {

class PlaceNameAliasSupport {
 public:
  PlaceNameAliasSupport() = default;
  PlaceNameAliasSupport(const PlaceNameAliasSupport&) = delete;
  PlaceNameAliasSupport& operator=(const PlaceNameAliasSupport&) = delete;

  // ---- The table and its description -----------------------------------------------------------

  // Replaces the description by that in the locator element of a definition. What cannot be read
  // stays empty. Relative paths count from the base folder.
  void ReadAliasTable(IXMLDOMNode* locator, std::u16string_view base_folder);
  // Writes the description into the element, in place of the old one.
  HRESULT WriteAliasTableXml(IXMLDOMNode* locator, std::u16string_view base_folder,
                             bool relative_paths) const;

  ITableName* AliasTable() const { return table_.Get(); }  // null: requests stay as they are
  const String& AliasField() const { return alias_field_; }
  const StringArray& AddressFields() const { return address_fields_; }
  // The input fields in which a place name is expected: texts, or whatever a host has set.
  const Variant& DefaultFieldNames() const { return default_field_names_; }

  // Accepts an opened table, too, and keeps only its name. Loaded rows stay when the name is equal
  // to the old one.
  HRESULT ReplaceAliasTable(ITableName* table);
  void SetAliasField(std::u16string_view name);
  void SetAddressFields(StringArray names);
  void SetDefaultFieldNames(const Variant& names) { default_field_names_ = names; }

  // ---- Requests --------------------------------------------------------------------------------

  // When the place name is an alias, the request becomes a copy with its address, since hosts ask
  // again with theirs: property `fields[i]` gets address field i. Without a place name the value of
  // the first field is looked up, and those of the others, where they are not empty, have to agree
  // with the row. E_FAIL, with the same request, when no row or more than one agrees.
  HRESULT FindAliases(const char16_t* place_name, IFields* fields, ComPtr<IPropertySet>* request);
  // Reads the table unless that was done or has failed; one that was locked is tried again. E_FAIL
  // without a table.
  HRESULT EnsureAliasTableLoaded();
  // Forgets what was loaded, and a failure too.
  void Reset();

 private:
  enum State : uint8_t { kUnread, kLoaded, kFailed };

  ComPtr<ITableName> table_;
  String alias_field_;
  StringArray address_fields_;
  Variant default_field_names_;
  std::unique_ptr<const PlaceNameAliasIndex> index_;
  std::atomic<State> state_ = kUnread;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STYLES_PLACE_NAME_ALIAS_SUPPORT_H_
