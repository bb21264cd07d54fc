/*
 * Reads the data source of a locator definition and runs the queries it describes. ReadXml
 * collects tables, fields and conditions, and SetSchema then binds each query's fields to the
 * mapping schema. CreateRow needs that schema: it opens the workspace, writes the conditions for
 * its kind of database and puts one executed query per definition into a single row.
 * CreateFieldQuery works without a schema and takes just a column name. The raw schema pointer is
 * borrowed, so the schema has to outlive the calls that use it.
 */
#include "engine/definition/data_source.h"

#include <algorithm>

#include "engine/definition/gdb_query.h"
#include "engine/definition/mapping_schema.h"
#include "engine/definition/names.h"
#include "module/values/objects.h"
#include "module/workspaces/sql_names.h"
#include "module/workspaces/workspaces.h"
#include "platform/com/failure.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace LE {

bool QueryField::IsMapped() const { return !column.empty() && !IsSameName(column, u"<None>"); }

// ---- Conditions --------------------------------------------------------------------------------

void SelectionClause::ReadXml(IXMLDOMNode* element, const char16_t* name) {
  ForEachChild(element, name, [&](IXMLDOMNode* clause) {
    Variant& variant = variants_.emplace_back();
    variant.dbms = Attribute(clause, u"dbms");
    // A clause that names no database becomes the variant that GetText falls back on.
    if (variant.dbms.empty()) variant.dbms = u"default";
    // All child nodes are walked, not just elements, because the SQL stands in text nodes between
    // the field references. The order of the pieces is the order of the final text: a field_ref to
    // Name followed by IS NOT NULL gives a field piece, then a text piece.
    for (auto child = FirstXmlChild(clause); child; child = NextXmlSibling(child.Get())) {
      String kind;
      Check(GetXmlNodeName(child.Get(), &kind));
      if (kind == u"#text") {
        variant.pieces.push_back({false, ElementText(child.Get())});
      } else if (!IsSameName(kind, u"field_ref")) {
        Refuse(clause, {u"holds more than text and field_ref: %s", kind});
      } else if (auto ref = FindAttribute(child.Get(), by_role_ ? u"field_role_ref" : u"ref")) {
        variant.pieces.push_back({true, *std::move(ref)});
      } else {
        // Without the reference attribute, the name itself goes into the SQL as plain text and is
        // never looked up among the fields.
        variant.pieces.push_back({false, RequiredAttribute(child.Get(), u"name")});
      }
    }
  });
}

// Takes the variant for this very kind, else the default one. The comparison is exact, so letter
// case counts in a dbms attribute, and of two variants for one kind the first wins. After a
// failure, out may hold the beginning of the text.
HRESULT SelectionClause::GetText(std::u16string_view dbms, const std::vector<QueryField>& fields,
                                 ISqlSyntax* syntax, String* out) const {
  out->clear();
  const auto find = [&](std::u16string_view kind) {
    return std::ranges::find(variants_, kind, &Variant::dbms);
  };
  auto variant = find(dbms);
  if (variant == variants_.end()) variant = find(u"default");
  // No fitting variant means no condition: the text stays empty and the call succeeds.
  if (variant == variants_.end()) return S_OK;
  for (const Piece& piece : variant->pieces) {
    if (!piece.is_field) {
      *out += piece.text;
      continue;
    }
    const QueryField* field =
        FindByName(fields, by_role_ ? &QueryField::role : &QueryField::ref, piece.text);
    String column = field ? field->column : String();
    // The column is put between spaces, so that it cannot run together with the SQL before or
    // after it.
    if (HRESULT hr = MakeConditionFieldName(syntax, &column); Failed(hr)) return hr;
    *out += u" " + column + u" ";
  }
  return S_OK;
}

// The words returned here are what GetText compares with the dbms attributes, so both must be
// spelled alike.
String GetDbmsKind(IWorkspace* workspace) {
  if (const ComPtr<IDatabaseKind> database = QueryFor<IDatabaseKind>(workspace)) {
    static constexpr const char16_t* kKinds[] = {u"Oracle", u"Informix", u"MSSql", u"DB2",
                                                 u"Postgres"};
    int32_t kind = 0;
    // The range check protects the index: 1 gives Oracle at place 0, 5 gives Postgres at place 4.
    // Any other number, or a failed call, gives the default, and the factories below are not
    // asked.
    if (database->GetKind(&kind) == S_OK && kind >= 1 && kind <= 5) return kKinds[kind - 1];
    return u"default";
  }
  static constexpr std::pair<GUID, const char16_t*> kFactories[] = {
      {kFileWorkspaceFactoryClass, u"FileGDB"},
      {kPersonalWorkspaceFactoryClass, u"MSAccess"},
      {kFolderWorkspaceFactoryClass, u"Shapefile"},
      {Uuid("34DAE34F-DBE2-409C-8F85-DDBB46138011"), u"SDC"},
      {Uuid("6DE812D2-9AB6-11D2-B0D7-0000F8780820"), u"Coverage"},
      {kOdunarWorkspaceFactoryClass, u"Coverage"},
      {kCadWorkspaceFactoryClass, u"CAD"},
  };
  const GUID factory = GetFactoryClass(workspace);
  for (const auto& [id, kind] : kFactories) {
    if (id == factory) return kind;
  }
  return u"default";
}

// ---- Reading -----------------------------------------------------------------------------------

namespace {

QueryDef ReadQueryDef(IXMLDOMNode* element, bool by_role) {
  // Both clauses must know from the start whether they go by role, since reading and writing out
  // their pieces depend on it.
  QueryDef query{{}, {}, SelectionClause(by_role), SelectionClause(by_role)};
  if (const ComPtr<IXMLDOMNode> tables = FindUniqueChild(element, u"tables")) {
    query.tables = ChildTexts(tables.Get(), u"table");
  }
  ForEachChild(FindUniqueChild(element, u"fields").Get(), u"field", [&](IXMLDOMNode* field) {
    // The ref is required even in a style, while the role may stay empty.
    query.fields.push_back({RequiredAttribute(field, u"ref"), Attribute(field, u"field_role_ref"),
                            ElementText(field)});
  });
  query.join_clause.ReadXml(element, u"join_clause");
  query.selection_clause.ReadXml(element, u"selection_clause");
  return query;
}

}  // namespace

// Builds the new list in schema order and drops what the schema does not name. With a schema of
// Shape and Name, a query of Name, Extra and Shape ends up with Shape, Name. Dropped fields are
// gone, so binding to another schema later cannot bring them back.
void QueryDef::BindFields(const MappingSchema& schema) {
  std::vector<QueryField> bound;
  for (const SchemaField& field : schema.fields) {
    if (const QueryField* found = FindByName(fields, &QueryField::ref, field.name)) {
      bound.push_back(*found);
    } else if (field.required && !field.virtualized) {
      Refuse(nullptr, {u"a query of the reference data lacks the field %s", field.name});
    }
  }
  // Replaced only after all checks, so a refusal leaves the fields of this query as they were.
  fields = std::move(bound);
}

void DataSource::SetSchema(const MappingSchema* schema) {
  schema_ = schema;
  // A refusal stops here with the schema already set and the earlier queries already bound.
  for (QueryDef& query : queries_) query.BindFields(*schema);
}

StringArray DataSource::ListUnmapped() const {
  StringArray unmapped;
  // One query that maps the field is enough. If Name is mapped in the first query and "<None>" in
  // the second, it is not listed; if City is "<None>" in both, it is listed once.
  auto is_mapped = [&](const String& ref) {
    return std::any_of(queries_.begin(), queries_.end(), [&](const QueryDef& query) {
      const QueryField* field = FindByName(query.fields, &QueryField::ref, ref);
      return field && field->IsMapped();
    });
  };
  for (const QueryDef& query : queries_) {
    for (const QueryField& field : query.fields) {
      if (!is_mapped(field.ref) && FindName(unmapped, field.ref) < 0) unmapped.push_back(field.ref);
    }
  }
  return unmapped;
}

void DataSource::ReadXml(IXMLDOMNode* element) {
  is_live_ = IsSameName(Attribute(element, u"type"), u"live");
  const ComPtr<IXMLDOMNode> schema = RequiredChild(element, u"mapping_schema");
  schema_name_ = RequiredAttribute(schema.Get(), u"ref");
  // The test of by_role_ comes first, so that a style is never asked for a workspace. Any result
  // but S_OK is refused, S_FALSE included.
  if (!by_role_ && OpenWorkspaceFromXml(element, &workspace_) != S_OK) {
    Refuse(element, u"has no readable workspace_properties");
  }
  // Queries are appended and earlier ones are not cleared, so an object should read one element
  // only.
  ForEachChild(FindUniqueChild(element, u"queries").Get(), u"query",
               [&](IXMLDOMNode* query) { queries_.push_back(ReadQueryDef(query, by_role_)); });
}

HRESULT DataSource::CreateWorkspaceName(const String& base_folder, IWorkspaceName** out) const {
  // Names the file that was current when this data source was constructed, for as long as this
  // call lasts.
  const OnBehalfOf by(file_);
  // The qualification is needed: the member of the same name hides the free function.
  return Vrel::CreateWorkspaceName(workspace_, base_folder, out);
}

HRESULT DataSource::OpenWorkspace(const String& base_folder, IWorkspace** out) const {
  ComPtr<IWorkspaceName> name;
  if (HRESULT hr = CreateWorkspaceName(base_folder, name.Out()); Failed(hr)) return hr;
  return OpenName(name.Get(), out);
}

// ---- Queries -----------------------------------------------------------------------------------

namespace {

// Names as a query takes them. A query of one table takes a name with any characters; in a join the
// workspace must be able to tell where the name ends.
StringArray MakeNames(const StringArray& names, bool is_joined, ISqlSyntax* syntax) {
  StringArray valid;
  for (String name : names) {
    // Empty names fall away, which would shift the places that CreateRow has counted. Its columns
    // come from mapped fields alone, which are never empty, so there the positions hold.
    if (name.empty()) continue;
    Check(is_joined ? MakeValidFieldName(syntax, &name) : UnquoteFieldName(syntax, &name));
    valid.push_back(std::move(name));
  }
  return valid;
}

}  // namespace

std::unique_ptr<ConversionRow> DataSource::CreateRow(const String& base_folder) const {
  // The fields of the whole row: those of the schema, in its order, that at least one query has,
  // mapped or not.
  StringArray refs;
  for (const SchemaField& field : schema_->fields) {
    if (std::any_of(queries_.begin(), queries_.end(), [&](const QueryDef& query) {
          return FindByName(query.fields, &QueryField::ref, field.name) != nullptr;
        })) {
      refs.push_back(field.name);
    }
  }
  ComPtr<IWorkspace> workspace;
  // Clears an error left by earlier work, so that the text taken below does not tell of something
  // else.
  SetErrorInfo(nullptr);
  if (const HRESULT hr = OpenWorkspace(base_folder, workspace.Out()); Failed(hr)) {
    ComPtr<IWorkspaceName> name;
    BString path;
    // The name is made again just to show the path in the message; if that fails too, the path
    // stays empty.
    if (Succeeded(CreateWorkspaceName(base_folder, name.Out()))) name->GetPath(path.Out());
    const String why = TakeErrorText();
    Refuse(nullptr,
           {u"the reference data %s cannot be opened%s", path.View(),
            Sentence(why.empty() ? why : u": " + String(TrimRight(why, u".")))},
           hr);
  }
  const ComPtr<ISqlSyntax> syntax = workspace.As<ISqlSyntax>();
  if (!syntax) throw StatusError{E_NOINTERFACE};
  const String dbms = GetDbmsKind(workspace.Get());

  auto row = std::make_unique<MultiQuery>();
  for (const QueryDef& definition : queries_) {
    auto get_text = [&](const SelectionClause& clause) {
      String text;
      Check(clause.GetText(dbms, definition.fields, syntax.Get(), &text));
      return text;
    };
    const String join = get_text(definition.join_clause);
    const bool is_joined = definition.tables.size() != 1;
    // Equal values are the two contradictions: several tables with an empty join (true and true),
    // and one table with a join (false and false). An empty list of tables counts as joined too.
    if (is_joined == join.empty()) {
      Refuse(nullptr, Sentence(is_joined ? u"a query of several tables has no join_clause"
                                         : u"a query of one table has a join_clause"));
    }
    StringArray columns;
    // For each entry of refs, its position among this query's columns, or -1. With refs Shape,
    // Name, City and City unmapped, two columns are asked for and the places are 0, 1, -1. The
    // list is thus as long as refs for every query, whatever its tables hold.
    std::vector<int32_t> places;
    for (const String& ref : refs) {
      const QueryField* field = FindByName(definition.fields, &QueryField::ref, ref);
      const bool is_there = field && field->IsMapped();
      places.push_back(is_there ? static_cast<int32_t>(columns.size()) : -1);
      if (is_there) columns.push_back(field->column);
    }
    // The conditions are the join, the query's own selection and that of the schema. The last is
    // written anew for each query, because its field references turn into this query's columns.
    auto query = MakeObject<GDBQuery>(GDBQuery::Definition{
        workspace, MakeNames(definition.tables, is_joined, syntax.Get()),
        MakeNames(columns, is_joined, syntax.Get()),
        AndConditions(AndConditions(join, get_text(definition.selection_clause)),
                      get_text(schema_->selection_clause))});
    Check(query->Execute(nullptr, nullptr));
    row->Add(std::move(query), std::move(places));
  }
  row->AddValues(refs);
  return row;
}

HRESULT DataSource::CreateFieldQuery(const String& column, const String& base_folder, IQuery** out,
                                     BSTR* table, BSTR* identifier) const {
  if (!out || !table || !identifier) return E_POINTER;
  *out = nullptr;
  *table = *identifier = nullptr;
  // The body reports failures by throwing; outside it this method answers with an HRESULT.
  return Guard([&] {
    ComPtr<IWorkspace> workspace;
    Check(OpenWorkspace(base_folder, workspace.Out()));
    const ComPtr<ISqlSyntax> syntax = workspace.As<ISqlSyntax>();
    const ComPtr<ITableStore> store = workspace.As<ITableStore>();
    if (!syntax || !store) return E_NOINTERFACE;
    String name = column;
    // Quotes go before the name is split. From Names.Text the table part is Names and the column
    // part Text.
    Check(UnquoteFieldName(syntax.Get(), &name));
    BString database, owner, table_part, column_part;
    Check(syntax->SplitColumnName(name.c_str(), database.Out(), owner.Out(), table_part.Out(),
                                  column_part.Out()));
    String table_name;
    // The table name is put together again from its parts and then serves for opening the table,
    // for the query and for the caller.
    Check(GetValidFieldNameFor(syntax.Get(), database.Str(), owner.Str(), table_part, &table_name));
    ComPtr<ITable> source;
    Check(store->OpenTable(table_name.c_str(), source.Out()));
    BString key;
    Check(source->GetIdentifierFieldName(key.Out()));
    // The wanted column comes first and the identifier second. There is no condition, so all
    // records are read.
    auto query = MakeObject<GDBQuery>(
        GDBQuery::Definition{workspace, {table_name}, {column_part.Str(), key.Str()}, {}});
    Check(query->Execute(nullptr, nullptr));
    // The strings are handed out only after the query has run, so a failure before this leaves
    // them null.
    Check(HandOut(table_name, table));
    Check(HandOut(key, identifier));
    return query.CopyTo<IQuery>(out);
  });
}

}  // namespace LE

}  // namespace Vrel
