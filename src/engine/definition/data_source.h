// Where the reference data of a locator is: a workspace, and the queries that read its tables.
//
//   <data_source type="indexed">
//     <mapping_schema ref="two_sides"/>
//     <workspace_properties> … </workspace_properties>
//     <queries><query>
//       <tables><table>Streets</table><table>Names</table></tables>
//       <fields><field ref="Name">Names.Text</field><field ref="Shape">…</field></fields>
//       <join_clause>Streets.ID = Names.Street</join_clause>
//       <selection_clause><field_ref ref="Name"/> IS NOT NULL</selection_clause>
//       <selection_clause dbms="Oracle"> … </selection_clause>
//     </query></queries>
//   </data_source>
//
// In a style no table is known yet: fields then stand for roles (`field_role_ref`).
// Reading throws a StatusError.
#ifndef ENGINE_DEFINITION_DATA_SOURCE_H_
#define ENGINE_DEFINITION_DATA_SOURCE_H_

#include <memory>
#include <vector>

#include "module/workspaces/workspace_properties.h"
#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/privacy.h"

namespace Vrel {

struct IQuery;
struct ISqlSyntax;
struct IWorkspace;
struct IWorkspaceName;
struct IXMLDOMNode;

namespace LE {

class ConversionRow;
class MappingSchema;

// A field of a query: the name in the mapping schema and that in the database.
struct QueryField {
  String ref;
  String role;
  String column;
  bool IsMapped() const;  // not empty and not "<None>"
};

// A condition in SQL, perhaps written differently for some kinds of databases.
class SelectionClause {
 public:
  explicit SelectionClause(bool by_role = false) : by_role_(by_role) {}
  // The children `name` of the element, one variant each. Without one for a kind of database "default" counts.
  void ReadXml(IXMLDOMNode* element, const char16_t* name);
  bool is_given() const { return !variants_.empty(); }

  // The text for a kind of database, with the columns of these fields.
  HRESULT GetText(std::u16string_view dbms, const std::vector<QueryField>& fields,
                  ISqlSyntax* syntax, String* out) const;

 private:
  struct Piece {
    bool is_field;
    String text;  // SQL, or the name of a field
  };
  struct Variant {
    String dbms;
    std::vector<Piece> pieces;
  };
  std::vector<Variant> variants_;
  bool by_role_;
};

struct QueryDef {
  StringArray tables;
  std::vector<QueryField> fields;
  SelectionClause join_clause;
  SelectionClause selection_clause;

  // Keeps the fields that the schema has, in its order. E_FAIL when a required one is missing.
  void BindFields(const MappingSchema& schema);
};

class DataSource {
 public:
  // `by_role`: the definition is a style, and says nothing of the workspace.
  explicit DataSource(bool by_role) : by_role_(by_role) {}
  void ReadXml(IXMLDOMNode* element);
  // Binds the fields of all queries.
  void SetSchema(const MappingSchema* schema);

  const String& schema_name() const { return schema_name_; }
  const MappingSchema* schema() const { return schema_; }  // null until it is set
  bool is_live() const { return is_live_; }
  const std::vector<QueryDef>& queries() const { return queries_; }
  StringArray ListUnmapped() const;  // fields that the queries name and no table holds

  // All records of all queries, those of the first one first, with the fields of the schema that some
  // query has. The workspace's path is relative to the base folder. Throws a StatusError.
  std::unique_ptr<ConversionRow> CreateRow(const String& base_folder) const;
  // One column and the identifiers of its table.
  HRESULT CreateFieldQuery(const String& column, const String& base_folder, IQuery** out,
                           BSTR* table, BSTR* identifier) const;
  HRESULT CreateWorkspaceName(const String& base_folder, IWorkspaceName** out) const;

 private:
  HRESULT OpenWorkspace(const String& base_folder, IWorkspace** out) const;

  String schema_name_;
  const MappingSchema* schema_ = nullptr;
  bool is_live_ = false;
  bool by_role_;
  WorkspaceProperties workspace_;
  const NamedBy file_ = OnBehalfOf::Current();  // that names it
  std::vector<QueryDef> queries_;
};

// "Oracle", "FileGDB" …, "default" for all others.
String GetDbmsKind(IWorkspace* workspace);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_DATA_SOURCE_H_
