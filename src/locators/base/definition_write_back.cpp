// What hosts have set and assigned, written back into the elements of a definition.
#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "locators/base/orimund_locator_base.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "module/values/variants.h"
#include "module/workspaces/sql_names.h"
#include "module/workspaces/workspace_properties.h"
#include "platform/data/workspace.h"

namespace Vrel {

using LE::ForEachChild;
using LE::Refuse;
using LE::RequireChildren;
using LE::RequiredAttribute;
using LE::RequiredChild;

namespace {

// The role of a table or field that an element names.
template <class Roles>
auto FindRole(const Roles& roles, IXMLDOMNode* element, const char16_t* attribute) {
  const String name = RequiredAttribute(element, attribute);
  const auto* found = LE::FindByName(
      roles, [](const auto& info) { return info->Role().name; }, name);
  if (!found) Refuse(element, {u"names an unknown role: %s", name});
  // The return type auto drops any reference, so callers get a copy, whose life their const
  // reference prolongs.
  return (*found)->Role();
}

// Leaves exactly one element of that name, whether the parent had none, one or several.
void ReplaceChildText(IXMLDOMNode* parent, const char16_t* name, const String& text) {
  Check(RemoveXmlChildElements(parent, name));
  Check(CreateXmlElement(parent, name, nullptr, text.c_str()));
}

// How paths are written into a definition.
struct PathStyle {
  explicit PathStyle(const LE::LocatorSettings& settings)
      : folder(RequiredText(settings.definition.Get(), u"DefaultPath")),
        relative(settings.use_relative_paths.Get()) {}
  String folder;
  bool relative;
};

// Writes the names of tables and columns into queries. All tables lie in the workspace of the first
// one, whose rules count for the names.
class QueryWriter {
 public:
  using Tables = std::vector<ComPtr<LE::TableRoleInfo>>;
  explicit QueryWriter(const Tables& tables) : tables_(tables) {}

  // False when nobody has assigned an optional table that the query needs.
  bool IsPossible(IXMLDOMNode* query) const {
    // Only an optional role without a table makes the query impossible. A required one without a
    // table passes here, so that Write refuses it with a message instead of the query vanishing
    // silently.
    bool is_possible = true;
    ForEachChild(RequiredChild(query, u"tables").Get(), u"table", [&](IXMLDOMNode* table) {
      const LE::TableRole& role = FindRole(tables_, table, u"role_ref");
      is_possible &= role.dataset || role.required;
    });
    return is_possible;
  }

  // Tables come before fields and clauses, because EnterWorkspace finds the workspace whose SQL
  // syntax ColumnOf needs; hence at least one table is required. The workspace is kept from query
  // to query, so the tables of later queries must lie in it too.
  void Write(IXMLDOMNode* query) {
    const ComPtr<IXMLDOMNode> tables = RequiredChild(query, u"tables");
    RequireChildren(tables.Get(), u"table");
    ForEachChild(tables.Get(), u"table", [&](IXMLDOMNode* table) {
      const LE::TableRole& role = FindRole(tables_, table, u"role_ref");
      if (!role.dataset) Refuse(table, {u"nobody has assigned a table to the role %s", role.name});
      EnterWorkspace(table, role.dataset.Get());
      Check(table->putText(role.table_name.c_str()));
    });
    ForEachChild(RequiredChild(query, u"fields").Get(), u"field", [&](IXMLDOMNode* field) {
      // A role without a column gives an empty text here, while the clauses below refuse one,
      // since they cannot be put together without a column.
      Check(field->putText(ColumnOf(field, RequiredAttribute(field, u"field_role_ref")).c_str()));
    });
    for (const char16_t* name : {u"join_clause", u"selection_clause"}) {
      ForEachChild(query, name, [&](IXMLDOMNode* clause) {
        ForEachChild(clause, u"field_ref", [&](IXMLDOMNode* field) {
          // A field_ref comes in three forms: one with a role gets its column written into "name",
          // one with "ref" is left alone, and one with neither must already have its "name".
          if (const auto role = LE::FindAttribute(field, u"field_role_ref")) {
            const String column = ColumnOf(field, *role);
            if (column.empty()) Refuse(field, {u"needs a column for the role %s", *role});
            Check(field->setAttribute(u"name", column.c_str()));
          } else if (!LE::FindAttribute(field, u"ref")) {
            RequiredAttribute(field, u"name");
          }
        });
      });
    }
  }

  IWorkspaceName* workspace_name() const { return workspace_name_.Get(); }

 private:
  void EnterWorkspace(IXMLDOMNode* element, ITableName* dataset) {
    ComPtr<IWorkspaceName> name;
    ComPtr<IWorkspace> workspace;
    Check(dataset->GetWorkspaceName(name.Out()));
    Check(OpenName(name.Get(), workspace.Out()));
    // The first table decides; each later one is only compared with it.
    if (!workspace_name_) {
      workspace_name_ = std::move(name);
      workspace_ = std::move(workspace);
    } else if (!IsSameWorkspace(workspace.Get())) {
      Refuse(element, u"lies in another workspace than the tables in front of it");
    }
  }

  // Two objects may stand for one workspace, so when the pointers differ IClone compares them. A
  // workspace without IClone counts as another one.
  bool IsSameWorkspace(IWorkspace* other) const {
    if (workspace_.Get() == other) return true;
    VARIANT_BOOL is_equal = VARIANT_FALSE;
    const auto judge = workspace_.As<IClone>();
    return judge && QueryFor<IClone>(other) && judge->IsEqual(other, &is_equal) == S_OK && is_equal;
  }

  // As a query takes it: with its table, quoted when it has to be. Empty when no field plays the
  // role.
  String ColumnOf(IXMLDOMNode* element, const String& role) const {
    // Searches the tables of all roles, not just those of the query. The first table that has the
    // field role decides, so a role name used in two tables always means the first.
    for (const auto& table : tables_) {
      const LE::TableRole table_role = table->Role();
      const auto* field = LE::FindByName(
          table_role.fields, [](const auto& info) { return info->Role().name; }, role);
      if (!field) continue;
      const ComPtr<ISqlSyntax> syntax = workspace_.As<ISqlSyntax>();
      if (!syntax) throw StatusError{E_NOINTERFACE};
      const String field_name = (*field)->Role().field_name;
      if (field_name.empty()) return {};
      String table_name = table_role.table_name;
      BString qualified;
      // The stored table name may be quoted already. Its quotes come off before it is joined with
      // the column, and MakeValidFieldName then judges the joined name: Streets and NAME give
      // Streets.NAME where the syntax joins with a dot.
      Check(UnquoteFieldName(syntax.Get(), &table_name));
      Check(syntax->QualifyColumnName(table_name.c_str(), field_name.c_str(), qualified.Out()));
      String column = qualified.Str();
      Check(MakeValidFieldName(syntax.Get(), &column));
      return column;
    }
    Refuse(element, {u"names an unknown field role: %s", role});
  }

  // Only a reference: the list must outlive the writer.
  const Tables& tables_;
  ComPtr<IWorkspaceName> workspace_name_;
  ComPtr<IWorkspace> workspace_;
};

}  // namespace

HRESULT OrimundLocatorBase::WriteLocatorSettings(IXMLDOMNode* locator) {
  return Guard([&] {
    ComPtr<IXMLDOMNode> element = LE::FindUniqueChild(locator, u"properties");
    if (!element) Check(CreateXmlElement(locator, u"properties", element.Out()));
    ComPtr<IPropertySet> stored;
    // A copy, because the next two steps change it while the open locator goes on using its own
    // properties. Both must come before WritePropertyList, or places and readable secrets would
    // get into the XML.
    Check(CopyPropertySet(definition_->settings().definition.Get(), stored.Out()));
    Check(RemovePlaces(stored.Get()));
    Check(EncryptSecrets(stored.Get()));
    LE::WritePropertyList(stored.Get(), element.Get());
    // Read from the live settings, not from the copy, from which RemovePlaces has already taken
    // things.
    const PathStyle paths(definition_->settings());
    Check(WriteAliasTableXml(locator, paths.folder, paths.relative));
    const ComPtr<IXMLDOMNode> inputs = RequiredChild(locator, u"inputs");
    for (const char16_t* name : {u"input", u"default_input"}) {
      ForEachChild(inputs.Get(), name,
                   [&](IXMLDOMNode* input) { Check(WriteRecognizedNames(input)); });
    }
  });
}

// An input that hosts do not see keeps its names.
HRESULT OrimundLocatorBase::WriteRecognizedNames(IXMLDOMNode* input) {
  Variant value;
  const String name = RequiredAttribute(input, u"name");
  // Any answer but S_OK, S_FALSE too, leaves the element untouched.
  if (recognized_names_->GetProperty(name.c_str(), value.Out()) != S_OK) return S_OK;
  StringArray names;
  // An empty or null value gives no names, so the input loses all that it had.
  if (value.Kind() > VT_NULL) GetBstrArrayFromVariant(value, &names);
  // The texts between them lay out the lines.
  for (const char16_t* child : {u"recognized_name", u"#text"}) {
    Check(RemoveXmlChildElements(input, child));
  }
  for (const String& recognized : names) {
    // Each name gets a line of its own, four tabs deep; the text after the last one puts the
    // closing tag three tabs deep. Two names thus make three texts and two elements.
    Check(AppendXmlText(input, u"\n\t\t\t\t"));
    Check(CreateXmlElement(input, u"recognized_name", nullptr, recognized.c_str()));
  }
  return AppendXmlText(input, u"\n\t\t\t");
}

HRESULT OrimundLocatorBase::WriteTableRole(IXMLDOMNode* table_role) {
  return Guard([&] {
    const LE::TableRole& role = FindRole(table_roles_, table_role, u"name");
    ReplaceChildText(table_role, u"table_name", role.table_name);
    ForEachChild(
        RequiredChild(table_role, u"field_roles").Get(), u"field_role", [&](IXMLDOMNode* field) {
          // The plain column name, where queries take it qualified by its table. A role that
          // nobody assigned gets an empty element.
          ReplaceChildText(field, u"field_name", FindRole(role.fields, field, u"name").field_name);
        });
  });
}

HRESULT OrimundLocatorBase::WriteQueries(IXMLDOMNode* data_source) {
  return Guard([&] {
    // One writer for all queries, so that they share one workspace.
    QueryWriter writer(table_roles_);
    const ComPtr<IXMLDOMNode> queries = RequiredChild(data_source, u"queries");
    RequireChildren(queries.Get(), u"query");
    Check(ForEachChildElement(queries.Get(), u"query", [&](IXMLDOMNode* query) {
      // A query on an optional table that nobody assigned is taken out of the definition, not
      // written half filled.
      if (!writer.IsPossible(query)) return queries->removeChild(query);
      writer.Write(query);
      return S_OK;
    }));
    const PathStyle paths(definition_->settings());
    // Has to follow the loop, since the writer learns the workspace from the first table that it
    // writes.
    return WriteWorkspaceXml(writer.workspace_name(), data_source, queries.Get(), paths.folder,
                             paths.relative);
  });
}

}  // namespace Vrel
