/*
 * Runs the QO_ client calls against a workspace file in a temporary folder and reads the results
 * back through listings. The fixture makes the file and opens it as ann; Open reconnects to the
 * same file, as ann or as another user, and replaces both workspace and connection. List leaves
 * its records in found, where a test looks right after listing. The last test needs no file: it
 * takes qualified names apart and joins them again.
 */
#include "platform/client/locators.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/store.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::HasSubstr;

class QoLocators : public testing::Test {
 protected:
  QoLocators() {
    CreateWorkspaceFile((folder / u"town.gdb").c_str());
    Open(u"ann");
  }
  // ASSERT needs a function that returns nothing, so the constructor leaves this work to Open. The
  // handle is fetched anew because the old one came from the workspace that is dropped here.
  void Open(const char16_t* user) {
    const auto properties = NewPropertySet();
    properties->SetProperty(u"DATABASE", Variant(folder / u"town.gdb"));
    properties->SetProperty(u"USER", Variant(user));
    workspace.Reset();
    ASSERT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass)
                        ->OpenFromProperties(properties.Get(), 0, workspace.Out()));
    ASSERT_EQ(S_OK, workspace.As<IClientConnection>()->GetClientHandle(&connection));
  }
  // "owner.name" of all that a listing gives.
  std::string List(int32_t type, std::u16string_view category = {}) {
    EXPECT_EQ(0, QO_locator_get_info_listW(connection, type, category, &found));
    std::string joined;
    for (const QO_LocatorInfo& each : found) {
      joined += ToUtf8(each.owner + u"." + each.name) + " ";
    }
    return joined;
  }
  int32_t Create(const char16_t* name, int32_t type = 1, const char16_t* table = u"") {
    return QO_locator_create(connection, {name, u"", u"Address", u"", type, {}, {}, table});
  }

  TempFolder folder;
  ComPtr<IWorkspace> workspace;
  QO_Connection* connection = nullptr;
  std::vector<QO_LocatorInfo> found;
};

TEST_F(QoLocators, RecordsKeepTheirTextsAndTheOrderOfTheirProperties) {
  EXPECT_EQ("", List(2));
  ComPtr<ITable> table;
  EXPECT_TRUE(Failed(workspace.As<ITableStore>()->OpenTable(u"locators", table.Out())))
      << "a listing makes no table";
  // Quotes, separators, a character of two UTF-16 units, a property name that occurs twice and an
  // empty value have to come back as they went in, in the same order.
  const QO_LocatorInfo record = {
      u"O'Brien \"%;\U0001F600", u"", u"O'Brien", u"a;b", 1, {u"A", u"B", u"A"},
      {u"1", u"x' OR 1", u""},   u""};
  ASSERT_EQ(0, QO_locator_create(connection, record));
  ASSERT_EQ(0, Create(u"Other"));
  // Reopening shows that the record is in the file. The category is compared with its case, so
  // o'brien finds nothing.
  Open(u"ann");
  EXPECT_EQ("", List(1, u"o'brien"));
  List(1, u"O'Brien");
  ASSERT_EQ(1u, found.size());
  EXPECT_EQ(record.name, found[0].name);
  EXPECT_EQ(u"ann", found[0].owner);
  EXPECT_EQ(record.names, found[0].names);
  EXPECT_EQ(record.values, found[0].values);
  EXPECT_EQ(S_OK, workspace.As<ITableStore>()->OpenTable(u"locators", table.Out()));
}

TEST_F(QoLocators, KindsOwnersAndTables) {
  for (const char16_t* style : {u"S1", u"S2"}) EXPECT_EQ(0, Create(style, 0));
  for (const char16_t* name : {u"Roads", u"Ways"}) EXPECT_EQ(0, Create(name));
  // This one belongs to a table, so it may share its name with the first Roads, and not even
  // List(2) shows it. QO_table_get_locator_list finds it, with the owner left out and the case
  // ignored.
  EXPECT_EQ(0, Create(u"Roads", 2, u"ann.Customers"));
  EXPECT_EQ("ann.S1 ann.S2 ", List(0));
  EXPECT_EQ("ann.Roads ann.Ways ", List(1));
  EXPECT_EQ("ann.S1 ann.S2 ann.Roads ann.Ways ", List(2));
  EXPECT_EQ(0, QO_table_get_locator_list(connection, u"customers", &found));
  EXPECT_EQ(1u, found.size());
  EXPECT_EQ(kQoExists, Create(u"ROADS"));
  EXPECT_EQ(u"A locator with this name already exists.",
            QO_connection_get_ext_errorW(*connection).second);

  // A name is unique per owner, not per file: bob may add his own Roads next to ann's, and may
  // delete hers.
  Open(u"bob");
  EXPECT_EQ(0, Create(u"Roads"));
  EXPECT_EQ(0, QO_locator_deleteW(connection, u"ann.Roads"));
  EXPECT_EQ("ann.Ways bob.Roads ", List(1));
  EXPECT_EQ(kQoNotFound, QO_locator_deleteW(connection, u"ann.Roads")) << "the attached one stays";
  EXPECT_EQ(kQoNotFound, QO_locator_alter(connection, {u"Paths", {}, {}, {}, 1, {}, {}, {}}));
  EXPECT_EQ(kQoBadName, Create(u""));
}

TEST_F(QoLocators, AFailedWriteChangesNothing) {
  const QO_LocatorInfo old = {u"Roads", u"",          u"Address",   u"old",
                              1,        {u"A", u"B"}, {u"1", u"2"}, u""};
  ASSERT_EQ(0, QO_locator_create(connection, old));
  // The changed values are X, Y, X, so the second X breaks the index. The trigger empties locators
  // as soon as a property is inserted; the old description and values must still be there
  // afterwards, outside of an edit session and inside of one.
  sqlite3_exec(connection->store->db(),
               "CREATE UNIQUE INDEX once ON locator_properties (locator_id, value);"
               "CREATE TRIGGER theirs AFTER INSERT ON locator_properties"  // a sent file has others
               " BEGIN DELETE FROM locators; END",
               nullptr, nullptr, nullptr);
  QO_LocatorInfo changed = old;
  changed.description = u"new";
  changed.names = changed.values = {u"X", u"Y", u"X"};
  const auto session = workspace.As<IEditSession>();
  for (bool in_session : {false, true}) {
    if (in_session) ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
    EXPECT_EQ(kQoStoreFailed, QO_locator_alter(connection, changed));
    EXPECT_THAT(ToUtf8(QO_connection_get_ext_errorW(*connection).second), HasSubstr("UNIQUE"));
    if (in_session) EXPECT_EQ(S_OK, session->StopEditing(VARIANT_TRUE));
    List(1);
    EXPECT_EQ(u"old", found[0].description);
    EXPECT_EQ(old.values, found[0].values);
  }
  // With a single value the index holds, and the locator must outlast the trigger as well.
  changed.names = changed.values = {u"X"};
  EXPECT_EQ(0, QO_locator_alter(connection, changed));
  List(1);
  EXPECT_EQ(changed.names, found[0].names);

  QO_Connection closed;
  EXPECT_EQ(kQoNotConnected, QO_connection_test(&closed));
  EXPECT_EQ(0, QO_connection_test(connection));
}

TEST(QoNames, AreQualifiedFromTheLeft) {
  // Rows with a result other than 0 have null parts, which the continue below keeps from being
  // compared.
  const struct {
    const char16_t *name, *database, *owner, *table;
    int32_t result;
  } cases[] = {
      {u"db.ann.Roads", u"db", u"ann", u"Roads", 0},
      {u"ann.Roads", u"", u"ann", u"Roads", 0},
      {u"Roads", u"", u"", u"Roads", 0},
      {u"a.b.c.d", nullptr, nullptr, nullptr, kQoBadName},
      {u"", nullptr, nullptr, nullptr, kQoBadName},
  };
  for (const auto& each : cases) {
    String database, owner, table;
    EXPECT_EQ(each.result, QO_table_parse_qualified_nameW(each.name, &database, &owner, &table));
    if (each.result) continue;
    EXPECT_EQ(each.database, database);
    EXPECT_EQ(each.owner, owner);
    EXPECT_EQ(each.table, table);
    EXPECT_EQ(each.name, QO_table_make_qualified_nameW(database, owner, table));
  }
  // Without an owner the database is dropped too, since db.Roads would be parsed as owner and
  // table.
  EXPECT_EQ(u"Roads", QO_table_make_qualified_nameW(u"db", u"", u"Roads"));
}

}  // namespace

}  // namespace Vrel
