/*
 * Keeps locator records in two SQLite tables, one row per locator and one per property. Functions
 * that read go through Run, which locks the store, clears the last error and turns exceptions into
 * a code; functions that change something go through Write, which adds a write scope around the
 * same path. The tables are made by the first QO_locator_create, and until then reading finds
 * nothing.
 */
#include "platform/client/locators.h"

#include "platform/com/failure.h"
#include "platform/core/values.h"
#include "platform/data/store.h"

namespace Vrel {

namespace {

// Thrown by Refuse inside a body and caught in Run, where its code reaches the caller unchanged. A
// StatusError becomes kQoStoreFailed instead.
struct Failure {
  int32_t code;
};
[[noreturn]] void Refuse(int32_t code) { throw Failure{code}; }

// `task` says what failed.
template <class Body>
int32_t Run(QO_Connection* connection, const char16_t* task, Body body) {
  // Returns before last_error is touched, so that still shows the previous failure.
  if (!connection || !connection->store) return kQoNotConnected;
  const StoreLock lock(*connection->store);
  QO_ExtError* const error = &connection->last_error;
  *error = {};
  // Cleared so that TakeErrorText finds no text from earlier work on this thread.
  SetErrorInfo(nullptr);
  try {
    body(connection->store->db());
  } catch (const Failure& failure) {
    *error = {failure.code, task, QO_error_get_stringW(failure.code)};
  } catch (const StatusError&) {
    *error = {kQoStoreFailed, task, TakeErrorText()};
  }
  // 0 from the reset above unless a handler has filled it. Exceptions of other types, such as
  // std::bad_alloc, pass through.
  return error->error;
}

template <class Body>
int32_t Write(QO_Connection* connection, const char16_t* task, Body body) {
  return Run(connection, task, [&](sqlite3* db) {
    // Run has tested the connection and its store by now. When `body` throws, Commit is not
    // reached.
    WriteScope write(*connection->store, WriteScope::kSteps);
    body(db);
    write.Commit();
  });
}

String TextAt(Statement& row, int column) {
  return BString::Attach(TextFromStored(row.Text(column))).Str();
}

bool HasTables(sqlite3* db) {
  // One table stands for both, since MakeTables makes them within the same write.
  return Statement(db, "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'locators'")
      .Step();
}

void MakeTables(sqlite3* db) {
  if (HasTables(db)) return;
  // The unique index covers the columns that FindRecord compares, also without regard to case.
  // NOCASE folds ASCII letters alone: "Roads" and "ROADS" clash, "Ä" and "ä" do not.
  for (const char* sql : {
           "CREATE TABLE locators (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,"
           " name TEXT NOT NULL, owner TEXT NOT NULL, category TEXT NOT NULL,"
           " description TEXT NOT NULL, type INTEGER NOT NULL, table_name TEXT NOT NULL)",
           "CREATE UNIQUE INDEX locators_by_name ON locators"
           " (owner COLLATE NOCASE, name COLLATE NOCASE, table_name COLLATE NOCASE)",
           "CREATE TABLE locator_properties (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL,"
           " locator_id INTEGER NOT NULL, ordinal INTEGER NOT NULL, name TEXT NOT NULL,"
           " value TEXT NOT NULL)",
           "CREATE INDEX locator_properties_by_locator ON locator_properties (locator_id, ordinal)",
       }) {
    Statement(db, sql).Run();
  }
  // Identifiers in gpkg_contents are unique, but NULL may occur repeatedly. If another entry
  // already uses 'locators' as its identifier, the new row gets NULL and the insert still works.
  Statement list(db,
                 "INSERT INTO gpkg_contents (table_name, data_type, identifier)"
                 " VALUES (?1, 'attributes', CASE WHEN ?1 IN (SELECT identifier FROM gpkg_contents)"
                 " THEN NULL ELSE ?1 END)");
  for (const char* table : {"locators", "locator_properties"}) list.Run(table);
}

// The number of the record, 0 when there is none.
int64_t FindRecord(sqlite3* db, std::u16string_view owner, std::u16string_view name,
                   std::u16string_view table) {
  // Without the table the query itself would fail. 0 is free to mean "none", as the numbers SQLite
  // assigns here begin at 1.
  if (!HasTables(db)) return 0;
  Statement find(db,
                 "SELECT id FROM locators WHERE owner = ?1 COLLATE NOCASE AND"
                 " name = ?2 COLLATE NOCASE AND table_name = ?3 COLLATE NOCASE",
                 owner, name, table);
  return find.Step() ? find.Integer(0) : 0;
}

void DeleteProperties(sqlite3* db, int64_t id) {
  Statement(db, "DELETE FROM locator_properties WHERE locator_id = ?1", id).Run();
}

void WriteProperties(sqlite3* db, int64_t id, const QO_LocatorInfo& record) {
  Statement insert(db,
                   "INSERT INTO locator_properties (locator_id, ordinal, name, value)"
                   " VALUES (?1, ?2, ?3, ?4)");
  for (size_t i = 0; i < record.names.size(); ++i) {
    // `values` needs at least as many entries as `names`; at() throws otherwise, and the write
    // stays uncommitted. The ordinal keeps the order for Read.
    insert.Run(id, i, record.names[i], record.values.at(i));
  }
}

// `condition` holds for columns of "locators".
template <class... Values>
std::vector<QO_LocatorInfo> Read(sqlite3* db, const char* condition, const Values&... values) {
  std::vector<QO_LocatorInfo> records;
  if (!HasTables(db)) return records;
  // `condition` becomes part of the statement, so pass a literal and hand over values as ?1, ?2.
  Statement locators(db,
                     std::string("SELECT id, name, owner, category, description, type,"
                                 " table_name FROM locators WHERE ") +
                         condition + " ORDER BY id",
                     values...);
  Statement properties(db,
                       "SELECT name, value FROM locator_properties WHERE locator_id = ?1"
                       " ORDER BY ordinal, id");
  while (locators.Step()) {
    QO_LocatorInfo& record = records.emplace_back();
    record.name = TextAt(locators, 1);
    record.owner = TextAt(locators, 2);
    record.category = TextAt(locators, 3);
    record.description = TextAt(locators, 4);
    record.type = static_cast<int32_t>(locators.Integer(5));
    record.table = TextAt(locators, 6);
    properties.Bind(1, locators.Integer(0));
    while (properties.Step()) {
      record.names.push_back(TextAt(properties, 0));
      record.values.push_back(TextAt(properties, 1));
    }
    // One statement serves all records and must be reset before the next number can be bound.
    properties.Reset();
  }
  return records;
}

// Returns a reference to one of its arguments, which must outlive the use of it.
const String& OwnerOf(const QO_Connection& connection, const String& owner) {
  return owner.empty() ? connection.user : owner;
}

}  // namespace

// ---- Connection and names ----------------------------------------------------------------------

int32_t QO_connection_test(QO_Connection* connection) {
  return Run(connection, u"Looking at the connection",
             [](sqlite3* db) { Statement(db, "SELECT 1 FROM sqlite_master").Step(); });
}

String QO_table_make_qualified_nameW(std::u16string_view database, std::u16string_view owner,
                                     std::u16string_view table) {
  String name;
  // A database counts only together with an owner: "db", "me", "t" give "db.me.t", but "db", "",
  // "t" give "t".
  if (!owner.empty()) {
    if (!database.empty()) name.append(database).append(u".");
    name.append(owner).append(u".");
  }
  return name.append(table);
}

int32_t QO_table_parse_qualified_nameW(std::u16string_view name, String* database, String* owner,
                                       String* table) {
  StringArray parts = DelimitedList(name, u".", /*trim=*/false, /*drop_empty=*/false);
  // Keeps back() valid for an empty name, which then fails below for its empty table.
  if (parts.empty()) parts.emplace_back();
  database->clear();
  owner->clear();
  *table = parts.back();
  if (parts.size() > 1) *owner = parts[parts.size() - 2];
  if (parts.size() > 2) *database = parts[0];
  // The parts are filled in even then: "a.b.c.d" gives database a, owner c and table d along with
  // kQoBadName.
  return parts.size() > 3 || table->empty() ? kQoBadName : 0;
}

// ---- Records -----------------------------------------------------------------------------------

int32_t QO_locator_get_info_listW(QO_Connection* connection, int32_t type,
                                  std::u16string_view category, std::vector<QO_LocatorInfo>* out) {
  out->clear();
  // Type 2 as the argument means types 0 and 1 together; records stored with type 2 are left to
  // QO_table_get_locator_list. An empty category matches any.
  return Run(connection, u"Listing locators", [&](sqlite3* db) {
    *out = Read(db, "type < 2 AND (?1 = 2 OR type = ?1) AND (?2 = '' OR category = ?2)", type,
                category);
  });
}

int32_t QO_table_get_locator_list(QO_Connection* connection, std::u16string_view table,
                                  std::vector<QO_LocatorInfo>* out) {
  out->clear();
  return Run(connection, u"Looking for the locators of a table", [&](sqlite3* db) {
    // Missing parts are those of the connection, which has no database to qualify names by.
    const auto complete = [&](std::u16string_view name) {
      String database, owner, bare_name;
      if (QO_table_parse_qualified_nameW(name, &database, &owner, &bare_name)) Refuse(kQoBadName);
      return QO_table_make_qualified_nameW(database, OwnerOf(*connection, owner), bare_name);
    };
    const String wanted = complete(table);
    *out = Read(db, "type = 2");
    std::erase_if(*out, [&](const QO_LocatorInfo& record) {
      // The empty table is tested first, because `complete` would refuse it and fail the whole
      // call. For the user "me", "roads" becomes "me.roads" and matches a stored "ME.Roads".
      return record.table.empty() || CompareNoCase(complete(record.table), wanted) != 0;
    });
  });
}

int32_t QO_locator_create(QO_Connection* connection, const QO_LocatorInfo& record) {
  return Write(connection, u"Storing a locator", [&](sqlite3* db) {
    if (record.name.empty()) Refuse(kQoBadName);
    const String& owner = OwnerOf(*connection, record.owner);
    MakeTables(db);
    // Asking first gives kQoExists, where the unique index would merely make the insert fail.
    if (FindRecord(db, owner, record.name, record.table)) Refuse(kQoExists);
    Statement(db,
              "INSERT INTO locators (name, owner, category, description, table_name, type)"
              " VALUES (?1, ?2, ?3, ?4, ?5, ?6)",
              record.name, owner, record.category, record.description, record.table, record.type)
        .Run();
    // The number is that of the insert just above, and is read before WriteProperties inserts rows
    // of its own.
    WriteProperties(db, sqlite3_last_insert_rowid(db), record);
  });
}

int32_t QO_locator_alter(QO_Connection* connection, const QO_LocatorInfo& record) {
  return Write(connection, u"Changing a locator", [&](sqlite3* db) {
    // Owner, name and table find the record and so cannot be changed here. The properties are
    // replaced as a whole.
    const int64_t id =
        FindRecord(db, OwnerOf(*connection, record.owner), record.name, record.table);
    if (!id) Refuse(kQoNotFound);
    Statement(db, "UPDATE locators SET category = ?1, description = ?2, type = ?3 WHERE id = ?4",
              record.category, record.description, record.type, id)
        .Run();
    DeleteProperties(db, id);
    WriteProperties(db, id, record);
  });
}

int32_t QO_locator_deleteW(QO_Connection* connection, std::u16string_view qualified_name) {
  return Write(connection, u"Deleting a locator", [&](sqlite3* db) {
    String database, owner, name;
    if (QO_table_parse_qualified_nameW(qualified_name, &database, &owner, &name)) {
      Refuse(kQoBadName);
    }
    // Finds records with an empty table name alone; the database part of the name is not used.
    const int64_t id = FindRecord(db, OwnerOf(*connection, owner), name, {});
    if (!id) Refuse(kQoNotFound);
    // The tables declare no foreign key, so the properties have to be deleted explicitly.
    DeleteProperties(db, id);
    Statement(db, "DELETE FROM locators WHERE id = ?1", id).Run();
  });
}

}  // namespace Vrel
