// What a broker asks others than its participants for: ready answers and suggestions; and whom it
// asks for the address of a place.
#include <atomic>
#include <filesystem>
#include <thread>

#include "broker/broker_test.h"
#include "http_server.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "platform/data/server_connection.h"
#include "platform/data/store_fixture.h"
#include "workspaces/names/server_locator_workspace.h"

namespace Vrel {

namespace {

using testing::HasSubstr;
using testing::Not;

class BrokerServices : public CompositeTest {
 protected:
  BrokerServices() {
    for (const char16_t* name : {u"One", u"Places", u"Sights", u"Grid"}) {
      At(name).find = [this, name](IPropertySet*) {
        asked += ToUtf8(name) + " ";
        return Answers{Match(name)};
      };
    }
    definition = Definition({u"One", u"Places", u"Sights", u"Grid"});
    for (const char16_t* key :
         {u"CL.Places.Gazetteer", u"CL.Sights.Gazetteer", u"CL.Grid.GeoCoordinate"}) {
      Set(key, u"True");
    }
    Set(u"CL.Sights.UseInBatch", u"False");
    Set(u"BrokerDataFolder", folder / u"");
    Set(u"DefaultPath", folder / u"");
    broker->matcher->words = {{u"One", 3}};
    broker->matcher->phrases = {{u"One", 40}};
  }
  void Set(const char16_t* key, const String& value) {
    definition->SetProperty(key, Variant(value));
  }
  void Open() {
    ASSERT_EQ(S_OK, broker->SetProperties(definition.Get()));
    composite = broker;
  }

  ClassForTest<ServerLocatorWorkspace, kServerLocatorsClass> servers_;
  const ComPtr<RatedBroker> broker = MakeObject<RatedBroker>();
  ComPtr<IPropertySet> definition;
  std::string asked;
};

// ---- Ready answers -----------------------------------------------------------------------------

class HotFixes : public BrokerServices {
 protected:
  HotFixes() {
    Set(u"HotFix.FeatureService", file);
    Set(u"HotFix.User", u"");
    Set(u"HotFix.Password", u"");
    Set(u"HotFix.NameField", u"Name");
    Set(u"HotFix.RefreshIntervalHours", u"0");
  }
  void Write(std::initializer_list<std::initializer_list<Variant>> rows) {
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    CreateWorkspaceFile(file.c_str());
    CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
        ->OpenFromPath(file.c_str(), 0, workspace.Out());
    const auto tables = workspace.As<ITableStore>();
    ASSERT_EQ(S_OK, tables->CreateTable(u"Notes", MakeFields({{u"Id", kFieldIdentifier}}).Get(),
                                        nullptr, nullptr, nullptr, table.Out()));
    ASSERT_EQ(S_OK, tables->CreateTable(u"Fixes",
                                        MakeFields({{u"Id", kFieldIdentifier},
                                                    {u"Shape", kFieldGeometry},
                                                    {u"Name", kFieldText, 100},
                                                    {u"Status", kFieldText, 1},
                                                    {u"Match_addr", kFieldText, 100}})
                                            .Get(),
                                        nullptr, nullptr, nullptr, table.Out()));
    table->OpenInsertCursor(VARIANT_FALSE, cursor.Out());
    for (const auto& row : rows) ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(), row, 1));
    ASSERT_EQ(S_OK, cursor->Flush());
  }
  // "-: the answer", or what a participant answers.
  std::string Ask(const char16_t* text, const Variant& extent = {}) {
    std::vector<std::pair<const char16_t*, Variant>> request = {{u"Street", Variant(text)}};
    if (extent.Kind() != VT_EMPTY) request.push_back({u"searchExtent", extent});
    return Geocode(request);
  }
  static Variant Around(double x, double y) {
    const ComPtr<IEnvelope> extent = MakeEnvelope(x - 1, y - 1, x + 1, y + 1);
    return Variant(extent);
  }

  const String file = folder / u"fixes.gpkg";
};

TEST_F(HotFixes, AnswerBeforeAllParticipants) {
  Write({{Variant(MakePoint(10, 48)), Variant(u"1 Main St, Springfield"), Variant::Null(),
          Variant(u"one state")},
         {Variant(MakePoint(20, 50)), Variant(u"1  MAIN ST - Springfield,"), Variant(u"M"),
          Variant(u"another state")}});
  Open();
  EXPECT_EQ(Ask(u" 1 main st; Springfield"), "-: one state");
  EXPECT_EQ(asked, "");
  EXPECT_EQ(Ask(u"1 Main St, Springfield", Around(20, 50)), "-: another state");
  EXPECT_EQ(Ask(u"1 Main St, Springfield", Around(-80, 10)), "Grid: Grid");
  EXPECT_EQ(Ask(u"1 Main St, Springfield Heights"), "Grid: Grid");

  // Each caller gets a shape of his own, in the answers' coordinates.
  for (int i = 0; i < 2; ++i) {
    ComPtr<IArray> found;
    ComPtr<IUnknown> first;
    Variant shape;
    double x = 0, y = 0;
    ASSERT_EQ(S_OK,
              broker->FindCandidates(
                  NewSet({{u"Street", Variant(u"1 Main St, Springfield")}}).Get(), found.Out()));
    ASSERT_EQ(CountOf(found.Get()), 1);
    found->Element(0, first.Out());
    first.As<IPropertySet>()->GetProperty(u"Shape", shape.Out());
    const auto point = ObjectOf<IPoint>(shape);
    ASSERT_TRUE(point);
    point->GetXY(&x, &y);
    EXPECT_EQ(x, 10);
    EXPECT_EQ(TextOf(first.As<IPropertySet>().Get(), u"Status"), u"M");  // the table has none
    point->SetXY(7, 7);
  }
}

TEST_F(HotFixes, AreReadAgainAndKeptWhileTheyCannotBe) {
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  Open();  // there is no file yet
  PopLocatorLogger();
  EXPECT_EQ(std::ranges::count_if(logger->Take(),
                                  [](const auto& message) {
                                    return message.text.find(u"ready answers") != String::npos;
                                  }),
            1);
  EXPECT_EQ(Ask(u"Elm"), "Grid: Grid");
  Write({{Variant(MakePoint(10, 48)), Variant(u"Elm"), Variant(u"M"), Variant(u"fixed")}});
  for (int i = 0; i < 3000 && Ask(u"Elm") != "-: fixed"; ++i) {  // ten times what the reading took
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  EXPECT_EQ(Ask(u"Elm"), "-: fixed");
  std::filesystem::remove(ToUtf8(file));
  EXPECT_EQ(Ask(u"Elm"), "-: fixed");
}

// Whoever finds that they are due reads them alone, however long that takes.
TEST_F(HotFixes, AnswerWhileTheyAreRead) {
  Write({{Variant(MakePoint(10, 48)), Variant(u"Elm"), Variant(u"M"), Variant(u"fixed")}});
  Open();
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(file).c_str(), &other));
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr));
  std::atomic<int> answers = 0, most_during_one = 0;
  std::atomic<bool> is_over = false;
  const auto ask = [&] {
    while (!is_over) {
      const int before = answers;
      EXPECT_EQ(Ask(u"Elm"), "-: fixed");
      if (const int meanwhile = answers++ - before; meanwhile > most_during_one) {
        most_during_one = meanwhile;
      }
    }
  };
  std::thread first(ask), second(ask);
  std::this_thread::sleep_for(std::chrono::seconds(2));
  is_over = true;
  sqlite3_close(other);
  first.join();
  second.join();
  EXPECT_GT(most_during_one, 2) << "one thread waits for the other";
}

TEST_F(HotFixes, TellNoLogHowToLogIn) {
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  for (const char16_t* service :
       {u"https://ann:secret@maps.example/x/FeatureServer?token=secret",
        u"https://maps.example/x/FeatureServer?f=json&token=secret", u"fixes;PASSWORD=secret"}) {
    Set(u"HotFix.FeatureService", service);
    Open();
  }
  PopLocatorLogger();
  for (const auto& message : logger->Take()) {
    EXPECT_THAT(ToUtf8(message.text), Not(HasSubstr("secret")));
  }
}

// In a broker from others. What takes long is not read again by each request.
TEST_F(HotFixes, HaveAnEnd) {
  const std::string endless =
      " AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT ";
  const std::string row = "'Fixes' table_name, 'features' data_type, 'Elm' Name FROM n";
  for (const std::string& change :
       {"ALTER TABLE gpkg_contents RENAME TO t; CREATE VIEW gpkg_contents" + endless + row +
            " WHERE i = 0",
        "ALTER TABLE Fixes RENAME TO t; CREATE VIEW Fixes" + endless + row + " WHERE i = 0",
        "ALTER TABLE Fixes RENAME TO t; CREATE VIEW Fixes" + endless + row,
        // So long that sorting a part would fill the disk.
        "ALTER TABLE Fixes RENAME TO t; CREATE VIEW Fixes" + endless +
            "i Id, hex(zeroblob(250000)) Name FROM n"}) {
    std::filesystem::remove(ToUtf8(file));
    Write({});
    sqlite3* db = nullptr;
    ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(file).c_str(), &db));
    EXPECT_EQ(SQLITE_OK, sqlite3_exec(db, change.c_str(), nullptr, nullptr, nullptr))
        << sqlite3_errmsg(db);
    sqlite3_close(db);
    const auto logger = MakeObject<RecordingLogger>();
    PushLocatorLogger(logger.Get());
    Open();
    Ask(u"Elm");
    PopLocatorLogger();
    std::string told;
    for (const auto& message : logger->Take()) told += ToUtf8(message.text);
    const std::string failure = "ready answers cannot be read from " + ToUtf8(file);
    EXPECT_THAT(told, HasSubstr(failure)) << change;
    EXPECT_EQ(told.find(failure), told.rfind(failure)) << change;
  }
}

// Wherever the program was started.
TEST_F(HotFixes, LieInTheFolderOfTheBroker) {
  Write({{Variant(MakePoint(10, 48)), Variant(u"Elm"), Variant(u"M"), Variant(u"fixed")}});
  Set(u"UseRelativePaths", u"True");
  for (const char16_t* path : {u"maps://../fixes.gpkg", u"fixes.gpkg"}) {
    Set(u"HotFix.FeatureService", path);
    Open();
    EXPECT_EQ(Ask(u"Elm"), "-: fixed");
  }

  // One that is moved finds them again.
  const auto stored = [&](VARIANT_BOOL relative) {
    ComPtr<IPropertySet> set;
    EXPECT_EQ(S_OK, broker->SetUseRelativePaths(relative));
    EXPECT_EQ(S_OK, broker->GetProperties(set.Out()));
    return TextOf(set.Get(), u"HotFix.FeatureService");
  };
  EXPECT_EQ(stored(VARIANT_FALSE), file);
  EXPECT_EQ(stored(VARIANT_TRUE), u"fixes.gpkg");

  // A file of that name in the user's own folder is none of the broker's.
  const auto before = std::filesystem::current_path();
  const std::string own = ToUtf8(folder / u"own/deeper");
  std::filesystem::create_directories(own);
  std::filesystem::rename(ToUtf8(file), own + "/fixes.gpkg");
  std::filesystem::current_path(own);
  Open();
  EXPECT_NE(Ask(u"Elm"), "-: fixed");
  EXPECT_EQ(stored(VARIANT_FALSE), file);
  std::filesystem::current_path(before);
}

// ---- Suggestions -------------------------------------------------------------------------------

TEST_F(BrokerServices, SuggestionsComeFromAServer) {
  HttpServer server([](const std::string& path) {
    if (path.find("/suggest") == path.npos) return HttpServer::Answer(404, "");
    return HttpServer::Answer(200, path.find("bad") != path.npos
                                       ? R"({"suggestions":[{"magicKey":"k"}]})"
                                       : R"({"suggestions":[{"text":"Ulm","magicKey":"k",
                                             "isCollection":true},{"text":"Ulma"}]})");
  });
  ComPtr<IArray> found;
  Open();
  // So a composite that asks the broker goes on without it.
  EXPECT_FALSE(QueryFor<ICompleter>(broker->Identity()));
  EXPECT_EQ(E_UNEXPECTED, broker->Suggest(NewSet({{u"text", Variant(u"Ul")}}).Get(), found.Out()));
  Set(u"Suggestions.LocWks", u"Type=Remote;Conn=(ConnProps=(SERVERTYPE=1;CONNECTIONTYPE=2;URL=" +
                                 server.Address(u"/x/SERVICES/y") + u"))");
  Set(u"Suggestions.LocName", u"World");
  Open();
  const auto completer = QueryFor<ICompleter>(broker->Identity());
  ASSERT_TRUE(completer);
  const auto ask = [&](const std::vector<std::pair<const char16_t*, Variant>>& request) {
    return completer->Suggest(NewSet(request).Get(), found.Out());
  };
  const ComPtr<IPoint> place = NewPoint(1113194.9079327357, 0, u"EPSG:3857");
  ASSERT_EQ(S_OK, ask({{u"Single Line Input", Variant(u"Ul")},
                       {u"sourceCountry", Variant(u"DE")},
                       {u"maxSuggestions", Variant(3)},
                       {u"location", Variant(place)}}));
  const std::string request = server.Requests().back();
  EXPECT_THAT(request, testing::StartsWith(
                           "GET /x/rest/services/World/GeocodeServer/suggest?text=Ul&CountryCode=DE"
                           "&maxSuggestions=3&location="));
  EXPECT_THAT(request, HasSubstr("&distance=0&f=json "));
  double x = 0, y = 0;
  place->GetXY(&x, &y);
  EXPECT_GT(x, 1e6) << "the caller's place is no longer his";
  const auto row = [&](int32_t i) {
    ComPtr<IUnknown> item;
    found->Element(i, item.Out());
    return Show(item.As<IPropertySet>().Get());
  };
  ASSERT_EQ(CountOf(found.Get()), 2);
  EXPECT_EQ(row(0), "isCollection=-1;magicKey=k;text=Ulm");
  EXPECT_EQ(row(1), "isCollection=0;magicKey=;text=Ulma");

  EXPECT_EQ(E_FAIL, ask({{u"text", Variant(u"bad")}}));
  EXPECT_THAT(ErrorText(), HasSubstr("has sent a suggestion without a text"));
  EXPECT_FALSE(found);
  EXPECT_EQ(E_FAIL, ask({{u"text", Variant(7)}}));
  EXPECT_EQ(E_FAIL, ask({{u"City", Variant(u"Ulm")}}));
}

// Whoever lists a folder opens its locators, and their servers may be silent or a stranger's.
TEST_F(BrokerServices, AServerIsAskedForNothingBeforeSuggestions) {
  std::atomic<int> status = 500;
  String token_service;
  HttpServer server([&](const std::string& path) {
    if (path.starts_with("/rest/info")) {
      return HttpServer::Answer(
          status, R"({"authInfo":{"tokenServicesUrl":")" + ToUtf8(token_service) + R"("}})");
    }
    if (path == "/token") return HttpServer::Answer(200, R"({"token":"t"})");
    return path.find("token=t") != path.npos
               ? HttpServer::Answer(200, R"({"suggestions":[{"text":"Ulm"}]})")
               : HttpServer::Answer(401, "");
  });
  token_service = server.Address(u"/token");
  const auto count = [&](const char* path) {
    return std::ranges::count_if(server.Requests(), [path](const std::string& request) {
      return request.find(path) != request.npos;
    });
  };
  Set(u"Suggestions.LocWks",
      u"Type=Remote;Conn=(ConnProps=(SERVERTYPE=1;CONNECTIONTYPE=2;USER=anna;PASSWORD=x;URL=" +
          server.Address(u"/services/") + u"))");
  Set(u"Suggestions.LocName", u"World");
  Open();
  EXPECT_THAT(server.Requests(), testing::IsEmpty());

  const auto suggest = [&] {
    ComPtr<IArray> found;
    return broker->Suggest(NewSet({{u"text", Variant(u"Ul")}}).Get(), found.Out());
  };
  EXPECT_TRUE(Failed(suggest()));
  EXPECT_THAT(ErrorText(), HasSubstr(ToUtf8(server.Address(u"")) + " does not answer"));
  EXPECT_EQ(count("/rest/info"), 1);
  status = 200;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back([&] { EXPECT_EQ(S_OK, suggest()); });
  threads.clear();
  EXPECT_EQ(count("/rest/info"), 2);
  EXPECT_EQ(count("/token"), 1);
}

// ---- Places ------------------------------------------------------------------------------------

TEST_F(BrokerServices, ThoseAreAskedForAnAddressWhoseAreaIsNear) {
  const String path = folder / u"Categories.xml";
  ASSERT_TRUE(WriteWholeFile(path, R"(<categories><category name="Address"/>
    <category name="Town"/><category name="Sight"/><category name="Grids"/></categories>)"));
  Set(u"CategoryPath", path);
  Set(u"Category.Address", u"Address");
  Set(u"Category.PopulatedPlace", u"Town");
  Set(u"Category.POI", u"Sight");
  Set(u"Category.CoordinateSystems", u"Grids");
  Set(u"ReverseDistance", u"1");
  Set(u"ReverseDistanceUnits", u"Kilometers");
  Open();
  const auto ask = [&](const Variant& category) {
    asked.clear();
    ComPtr<IPropertySet> address;
    const ComPtr<IPropertySet> options = NewPropertySet();
    if (category.Kind() != VT_EMPTY) options->SetProperty(u"category", category);
    const HRESULT hr =
        broker->ReverseGeocodeWithOptions(NewPoint(10, 48).Get(), options.Get(), address.Out());
    return hr == S_OK ? asked : "nobody";
  };
  broker->matcher->near = {u"ONE", u"Sights"};
  EXPECT_EQ(ask({}), "One ");
  EXPECT_EQ(broker->matcher->places_rated, 1) << "once for all participants";
  EXPECT_EQ(ask(Variant(u"")), "One ");
  EXPECT_NEAR(broker->matcher->near_distance, 0.0089932, 1e-7);
  EXPECT_EQ(ask(Variant(u"Sight")), "Sights ");
  EXPECT_EQ(ask(Variant(u"Town")), "One ");
  EXPECT_EQ(ask(Variant(u"Grids")), "Grid ");  // wherever the place is
  EXPECT_EQ(ask(Variant(u"Castle")), "nobody");
  ComPtr<IPropertySet> address;
  broker->ReverseGeocodeWithOptions(
      NewPoint(10, 48).Get(), NewSet({{u"searchDistance", Variant(2000.0)}}).Get(), address.Out());
  EXPECT_NEAR(broker->matcher->near_distance, 0.0179864, 1e-7) << "that of the request";
  broker->matcher->near = {u"Places"};
  EXPECT_EQ(ask({}), "Places ");
  EXPECT_EQ(ask(Variant(u"Address")), "nobody");
  EXPECT_EQ(ask(Variant(u"Address,Town")), "Places ");

  broker->matcher->near_status = E_ABORT;  // nobody knows who is near
  EXPECT_EQ(E_ABORT, broker->ReverseGeocode(NewPoint(10, 49).Get(), VARIANT_FALSE, address.Out()));
}

}  // namespace

}  // namespace Vrel
