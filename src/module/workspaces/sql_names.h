// Names of tables and fields by the rules of their workspace.
//
//   String index = table + u"_IDX";
//   HRESULT hr = GetValidFieldNameFor(syntax, database, owner, index, &index);
#ifndef MODULE_WORKSPACES_SQL_NAMES_H_
#define MODULE_WORKSPACES_SQL_NAMES_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct ISqlSyntax;

// Takes the workspace's quotes away when both are there.
HRESULT UnquoteFieldName(ISqlSyntax* syntax, String* name);
// Quotes a name that begins with a digit or holds anything but letters, digits, "_" and ".".
HRESULT MakeValidFieldName(ISqlSyntax* syntax, String* name);
// For a condition in SQL: the same, and quotes a plain name, too, since it may be a word of that
// language, such as "Order". One with its table in front stands as it is.
HRESULT MakeConditionFieldName(ISqlSyntax* syntax, String* name);

// Unquotes the name and splits it; absent parts are empty.
HRESULT GetUnquotedNameFor(ISqlSyntax* syntax, std::u16string_view qualified_name, String* database,
                           String* owner, String* table);
// Unquotes the name, joins the parts and makes the result valid.
HRESULT GetValidFieldNameFor(ISqlSyntax* syntax, const String& database, const String& owner,
                             std::u16string_view name, String* out);

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_SQL_NAMES_H_
