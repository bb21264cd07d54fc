// The locator records of an enterprise workspace, in two tables of its file that other tools list:
// "locators", and "locator_properties" with the properties of each in their order.
//
//   QO_Connection* connection;                       // the workspace's, by IClientConnection
//   std::vector<QO_LocatorInfo> found;
//   if (int32_t error = QO_locator_get_info_listW(connection, 2, u"Address", &found)) …
//
// 0 is success; codes and texts of failures are in errors.h, the last one stays with the
// connection. Letter case of names does not count. Several threads may use one connection. What a
// failed write has changed is undone, also within an open edit session.
#ifndef PLATFORM_CLIENT_LOCATORS_H_
#define PLATFORM_CLIENT_LOCATORS_H_

#include <vector>

#include "platform/client/errors.h"

namespace Vrel {

struct QO_LocatorInfo {
  enum Type : int32_t { kStyle = 0, kLocator = 1, kAttached = 2 };  // the last one to `table`
  String name, owner, category, description;
  int32_t type = kStyle;
  // Two lists of one length; a name may occur several times.
  StringArray names, values;
  String table;
};

// ---- Connection and names ----------------------------------------------------------------------

// 0 when the connection can be used.
int32_t QO_connection_test(QO_Connection* connection);

// "database.owner.table", without what is empty; a database without an owner is left out.
String QO_table_make_qualified_nameW(std::u16string_view database, std::u16string_view owner,
                                     std::u16string_view table);
// The parts that are absent are empty. kQoBadName for more than three and for no table.
int32_t QO_table_parse_qualified_nameW(std::u16string_view name, String* database, String* owner,
                                       String* table);

// ---- Records -----------------------------------------------------------------------------------

// Styles (0), locators (1) or both (2), in the order in which they were made; an empty category
// means all, another one counts letter case.
int32_t QO_locator_get_info_listW(QO_Connection* connection, int32_t type,
                                  std::u16string_view category, std::vector<QO_LocatorInfo>* out);
// Those that are attached to a table.
int32_t QO_table_get_locator_list(QO_Connection* connection, std::u16string_view table,
                                  std::vector<QO_LocatorInfo>* out);
// An empty owner is the connection's user, here and below.
int32_t QO_locator_create(QO_Connection* connection, const QO_LocatorInfo& record);
// Replaces the record of that owner, name and table with all its properties.
int32_t QO_locator_alter(QO_Connection* connection, const QO_LocatorInfo& record);
// Attached ones stay.
int32_t QO_locator_deleteW(QO_Connection* connection, std::u16string_view qualified_name);

}  // namespace Vrel

#endif  // PLATFORM_CLIENT_LOCATORS_H_
