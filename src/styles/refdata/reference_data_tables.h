// The reference data of classic locators and styles, as hosts see and choose them: tables, the
// fields that play a role in each, and the indexes on them. All of it stands in the locator's
// properties, and what a host changes is written there at once:
//
//   RD.Table = Table1,"Primary table"            a table and its display name
//   RD.Table1.Column = ID,Table1.ID              its roles, one text each
//                      Shape,Table1.Shape
//                      Zone,"ZIP code",x,false   not required
//   RD.Val.Table1 = Streets                      the dataset that a host has chosen
//   RD.Val.Table1.Shape = SHAPE                  the field; before that, its preferred names
//   RD.WorkspaceString = ProgID = …; Path = …    where the datasets are
//   RD.IndexFile = IdxFile1                      a main index, whose file is
//   RD.IndexFileName = Streets.shp.aig
//   RD.IdxTable = IdxTable1,…                    or attribute indexes, each a table
//   RD.IdxTable1.IdxColumn = Table1.Name         of the tables that its columns name
//   RD.Val.IdxTable1 = GEOCODING_INDEX_x12
//
//   ReferenceDataTables tables;
//   if (HRESULT hr = tables.Init(properties, library, /*editable=*/true); Failed(hr)) return hr;
//   return tables.List().CopyTo(out);
#ifndef STYLES_REFDATA_REFERENCE_DATA_TABLES_H_
#define STYLES_REFDATA_REFERENCE_DATA_TABLES_H_

#include <vector>

#include "interfaces/styles/enum_reference_data_table.h"
#include "platform/com/com.h"

namespace Vrel {

struct ILocatorLib;
struct IPropertySet;
struct ITrackCancel;
struct IWorkspace;
class ReferenceDataTable;

class ReferenceDataTables {
 public:
  ReferenceDataTables();
  ~ReferenceDataTables();

  // Reads the tables. E_FAIL for a damaged entry; whatever was read before goes. `library` builds
  // the indexes. The datasets of a database locator lie in its `workspace`.
  HRESULT Init(IPropertySet* properties, ILocatorLib* library, bool editable,
               IWorkspace* workspace = nullptr);
  // For hosts; null before Init.
  const ComPtr<IEnumReferenceDataTable>& List() const { return list_; }

  // Whether every table has a dataset, and every required role of it a field.
  HRESULT IsComplete(VARIANT_BOOL* out);
  // Takes over the choice of fields from the tables of another locator, which stand in the same
  // order. E_UNEXPECTED when these tables are not editable.
  HRESULT CopyFrom(IEnumReferenceDataTable* other);

 private:
  std::vector<ComPtr<ReferenceDataTable>> tables_;
  ComPtr<IEnumReferenceDataTable> list_;
};

// Has the library define a locator with "ConfigKeyword" set to the keyword during the call, unless
// that is empty.
HRESULT DefineWithConfigKeyword(ILocatorLib* library, IPropertySet* properties,
                                VARIANT_BOOL refresh, const char16_t* name, const char16_t* keyword,
                                ITrackCancel* tracker);

}  // namespace Vrel

#endif  // STYLES_REFDATA_REFERENCE_DATA_TABLES_H_
