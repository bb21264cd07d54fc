// The reference data that a style or locator asks for: tables and their fields, each by the part
// that it plays.
//
//   <table_roles>
//     <table_role name="Primary">
//       <display_name>Streets</display_name>
//       <field_roles>
//         <field_role name="Shape" is_geometry="true" required="true"/>
//         <field_role name="StreetName">
//           <preferred_name>NAME</preferred_name>
//           <preferred_name>STREET</preferred_name>
//         </field_role>
//       </field_roles>
//     </table_role>
//   </table_roles>
//
// A host assigns a dataset to each table role; fields are then found by their preferred names, and
// the host may choose others.
//
//   std::vector<ComPtr<LE::TableRoleInfo>> roles;
//   if (HRESULT hr = LE::ReadTableRoles(element, &roles); Failed(hr)) return hr;
//   roles[0]->SetDataset(streets_name);
//   const LE::TableRole role = roles[0]->Role();
//   for (const auto& field : role.fields) … field->Role().field_name …
//
// Hosts may change a role while its locator reads it on another thread.
#ifndef STYLES_TABLE_ROLE_INFO_H_
#define STYLES_TABLE_ROLE_INFO_H_

#include <mutex>
#include <vector>

#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"
#include "platform/data/names.h"

namespace Vrel {

struct ITable;
struct IXMLDOMNode;

namespace LE {

struct FieldRole {
  String name;          // of the role
  String field_name;    // of the field that plays it; empty when none does
  String display_name;  // may be empty
  bool is_geometry = false;
  bool required = false;
  StringArray preferred_names;
};

class FieldRoleInfo final : public ComObject<IReferenceDataFieldEdit> {
 public:
  explicit FieldRoleInfo(FieldRole role) : role_(std::move(role)) {}
  FieldRole Role() const {
    const std::lock_guard guard(lock_);
    return role_;
  }
  // Takes the first preferred name that the table has, as the table spells it; without one the
  // field stays. A geometry role takes the shape field, and fails when the table has no shapes.
  HRESULT AssignField(ITable* table);

  HRESULT DisplayName(BSTR* out) override;
  HRESULT Name(BSTR* out) override;
  HRESULT IsID(VARIANT_BOOL* out) override;  // never
  HRESULT IsGeometry(VARIANT_BOOL* out) override;
  HRESULT FieldName(BSTR* out) override;  // the empty text for none
  HRESULT Required(VARIANT_BOOL* out) override;
  HRESULT PreferredNames(VARIANT* out) override;
  HRESULT SetFieldName(const char16_t* name) override;

 private:
  void PutFieldName(std::u16string_view name);

  mutable std::mutex lock_;
  FieldRole role_;  // only the name of the field changes
};

struct TableRole {
  String name;
  String table_name;    // in its workspace: "Streets", in a folder's container "Town:Streets"
  String display_name;  // the name when the definition has none
  bool required = true;
  bool has_shapes = false;     // of the dataset; before there is one, whether a role asks for them
  ComPtr<ITableName> dataset;  // null while none is assigned
  std::vector<ComPtr<FieldRoleInfo>> fields;
};

class TableRoleInfo final : public ComObject<IReferenceDataTable3, IReferenceDataTableEdit> {
 public:
  explicit TableRoleInfo(TableRole role) : role_(std::move(role)) {}
  TableRole Role() const {
    const std::lock_guard guard(lock_);
    return role_;
  }
  IReferenceDataTable* Face() { return static_cast<IReferenceDataTable3*>(this); }

  HRESULT DisplayName(BSTR* out) override;
  HRESULT Fields(IEnumReferenceDataField** out) override;   // a list of the caller's own
  HRESULT Indexes(IEnumReferenceDataIndex** out) override;  // none
  HRESULT Dataset(IUnknown** out) override;
  HRESULT Filters(IArray** out) override;
  HRESULT FilterClassIDs(IArray** out) override;
  HRESULT Required(VARIANT_BOOL* out) override;
  // Chooses a field for each role, too. Null changes nothing, and so does a dataset that cannot be
  // opened or is no table.
  HRESULT SetDataset(IUnknown* dataset) override;

 private:
  HRESULT GetFilter(bool class_only, IArray** out);

  mutable std::mutex lock_;
  TableRole role_;  // only its dataset changes, with its name and kind
};

// Reads the one child <table_roles> and appends its roles. E_FAIL without it, and for a role
// without a name or without <field_roles>; the roles in front of a damaged one are kept.
HRESULT ReadTableRoles(IXMLDOMNode* parent, std::vector<ComPtr<TableRoleInfo>>* out);

}  // namespace LE

}  // namespace Vrel

#endif  // STYLES_TABLE_ROLE_INFO_H_
