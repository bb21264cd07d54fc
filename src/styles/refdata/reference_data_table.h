// One table of a classic locator's reference data, with its fields and indexes. Hosts get them from
// ReferenceDataTables, which also shows the properties that stand behind them.
#ifndef STYLES_REFDATA_REFERENCE_DATA_TABLE_H_
#define STYLES_REFDATA_REFERENCE_DATA_TABLE_H_

#include <memory>
#include <vector>

#include "interfaces/classic/engine/locator_lib.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/com/unknown.h"
#include "module/values/properties.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/system/privacy.h"

namespace Vrel {

struct ITable;

// What the tables of one locator share.
struct ReferenceDataTablesContext {
  ComPtr<IPropertySet> properties;
  ComPtr<ILocatorLib> library;
  bool editable = false;
  const NamedBy file = OnBehalfOf::Current();  // that names them
  ComPtr<IWorkspaceName> workspace;            // of the datasets, once it is known
  StringArray assigned;                        // tables that got a dataset here

  // The workspace of the datasets, by "RD.WorkspaceString" unless it is known.
  HRESULT OpenWorkspace(IWorkspaceName** out);
};
using ReferenceDataContextPtr = std::shared_ptr<ReferenceDataTablesContext>;

// E_FAIL and null for a property that is absent or no text.
HRESULT GetTextProperty(IPropertySet* set, const String& name, BSTR* out);
// Reads "name", "name,…" or "name,"display name",…", where the name is shown when there is no other. `end` gets the place of
// the last quote, else of the first comma. E_FAIL for an open quote.
HRESULT ReadEntry(const String& entry, String* name, String* display_name, size_t* end = nullptr);
// Properties that are to be set together.
using PropertyChanges = std::vector<std::pair<String, Variant>>;

class ReferenceDataField final : public WithFaces<Unknown, IReferenceDataFieldEdit> {
 public:
  ReferenceDataField(ReferenceDataContextPtr context, const String& table)
      : context_(std::move(context)), key_(u"RD.Val." + table + u".") {}
  HRESULT Init(const String& entry);

  // The field of a dataset that plays the role: null when the table has none of the preferred
  // names.
  HRESULT FindIn(ITable* table, BString* field_name);
  // Takes the preferred name as the field if there is only one, then takes over those of the other.
  HRESULT CopyFrom(IReferenceDataFieldEdit* other);
  bool IsRequired() const { return required_; }
  bool IsShape() const { return CompareNoCase(role_, u"SHAPE") == 0; }
  const String& Role() const { return role_; }
  const String& Key() const { return key_; }  // of the field's name

  HRESULT DisplayName(BSTR* out) override;
  HRESULT Name(BSTR* out) override;
  HRESULT IsID(VARIANT_BOOL* out) override;
  HRESULT IsGeometry(VARIANT_BOOL* out) override;
  HRESULT FieldName(BSTR* out) override;
  HRESULT Required(VARIANT_BOOL* out) override;
  HRESULT PreferredNames(VARIANT* out) override;
  HRESULT SetFieldName(const char16_t* name) override;

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  GUID ClassIdentifier() const override { return Uuid("4A78A2A3-1DDE-44B0-A7E1-FA52D21168D3"); }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.ReferenceDataField\""; }

 private:
  const ReferenceDataContextPtr context_;
  String key_, role_, display_name_;
  Variant preferred_names_;  // the key's first value: one text or several
  bool required_ = true;
};

// The main index is a file, an attribute index a table in the workspace of the datasets.
class ReferenceDataIndex final : public WithFaces<Unknown, IReferenceDataIndexEdit> {
 public:
  enum Kind : bool { kMain, kAttribute };
  ReferenceDataIndex(ReferenceDataContextPtr context, Kind kind)
      : context_(std::move(context)), kind_(kind) {}
  HRESULT Init(const String& entry);

  // The name of the index on a dataset. `suffix` tells datasets apart in attribute indexes.
  HRESULT NameFor(ITableName* dataset, const String& suffix, String* out);
  const String& Key() const { return key_; }  // of the index's name

  HRESULT DisplayName(BSTR* out) override;
  HRESULT IndexFileName(BSTR* out) override;
  HRESULT Exists(VARIANT_BOOL* out) override;
  HRESULT Build(const char16_t* keyword, ITrackCancel* tracker) override;
  HRESULT SetIndexFileName(const char16_t* name) override;

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  GUID ClassIdentifier() const override { return Uuid("2C45DA9A-1B05-4349-ACCC-BE154EE2CA65"); }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.ReferenceDataIndex\""; }

 private:
  HRESULT AttributeIndexName(IWorkspaceName* workspace, const String& suffix, String* out);
  HRESULT MainIndexName(ITableName* dataset, IWorkspaceName* workspace, String* out);

  const ReferenceDataContextPtr context_;
  const Kind kind_;
  String key_, display_name_;
  String prefix_;       // of an attribute index
  String extension_;    // of the main index's file
  String stored_name_;  // of a read-only attribute index, as it was at first
};

class ReferenceDataTable final
    : public WithFaces<Unknown, IReferenceDataTableEdit, IReferenceDataTable2> {
 public:
  explicit ReferenceDataTable(ReferenceDataContextPtr context) : context_(std::move(context)) {}
  HRESULT Init(const String& entry);

  IReferenceDataTable* Face() { return static_cast<IReferenceDataTableEdit*>(this); }
  bool IsEditable() const { return context_->editable; }
  const std::vector<ComPtr<ReferenceDataField>>& FieldObjects() const { return fields_; }

  HRESULT DisplayName(BSTR* out) override;
  HRESULT Fields(IEnumReferenceDataField** out) override;
  HRESULT Indexes(IEnumReferenceDataIndex** out) override;
  HRESULT Dataset(IUnknown** out) override;
  HRESULT Filters(IArray** out) override;
  HRESULT FilterClassIDs(IArray** out) override;
  // After a failure everything is as before.
  HRESULT SetDataset(IUnknown* dataset) override;

 protected:
  GUID ClassIdentifier() const override { return Uuid("D4755A0C-F736-41AE-93D9-147594E7B298"); }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.ReferenceDataTable\""; }

 private:
  HRESULT ReadFields();
  HRESULT ReadIndexes();
  HRESULT AddIndex(ReferenceDataIndex::Kind kind, const String& entry);
  void FindGeometryRole();

  // The steps of SetDataset: each says what is to be written, or why the dataset is refused.
  HRESULT DescribeWorkspace(IWorkspaceName* workspace, PropertyChanges* changes);
  HRESULT ChooseFields(ITable* table, PropertyChanges* changes);
  HRESULT NameIndexes(ITableName* dataset, ITable* table, PropertyChanges* changes);
  bool AnotherTableHasDataset() const;

  const ReferenceDataContextPtr context_;
  String name_, display_name_;
  std::vector<ComPtr<ReferenceDataField>> fields_;
  std::vector<ComPtr<ReferenceDataIndex>> indexes_;
  ComPtr<IEnumReferenceDataField> field_list_;
  ComPtr<IEnumReferenceDataIndex> index_list_;
  bool has_shapes_ = false;  // of the dataset; before there is one, whether a role asks for them
  String shape_field_name_;  // the same: at first the role's name
};

}  // namespace Vrel

#endif  // STYLES_REFDATA_REFERENCE_DATA_TABLE_H_
