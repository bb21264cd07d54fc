// What a host is told of its mistakes, by the reason of a failure or, where an answer looks as if nobody
// knew the address, by the log. They come one after the other, and no reason of an earlier one may be
// left over for the next.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "module/diag/recording_logger.h"
#include "new_process.h"
#include "paths.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/names.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace {

// Runs a table of wrong calls against one loaded library and compares the exact code and a part of
// the sentence each call leaves behind. MakeMistakes first builds a town, a locator, an open table
// and some bad files, which the rows share through lambdas that capture by reference. The loop
// then goes through the rows in order, planting a stale reason and emptying the log before each
// call. A failed call is judged by its error text, a successful one by the log. Some rows change
// the shared state, so their order matters.
struct Mistake {
  const char* what;
  // Compared for equality, so another failure does not pass. S_OK marks the rows whose sentence is
  // expected in the log.
  HRESULT code;
  const char* sentence;  // a part of it
  // Refers to locals of MakeMistakes and must not outlive that call.
  std::function<HRESULT()> make;
};

// Returns void because the ASSERT macros leave the function with a plain return. They guard the
// setup, without which the rows would mean nothing.
void MakeMistakes(const SharedFolder& folder) {
  PrepareTown(folder);
  // Declared before the pointers, so that they are released before the library is closed.
  const LoadedLibrary library(VREL_LIBRARY);
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> town, other_town;
  // The rows write to other, which keeps locator, the one that works, out of reach of calls that
  // are meant to fail.
  ComPtr<ILocator> locator, other;
  ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath((folder / u"town").c_str(), town.Out()));
  const ComPtr<ILocator> style = OpenTownStyle(manager.Get(), folder);
  ASSERT_EQ(S_OK, town->AddLocator(u"Town", style.Get(), nullptr, nullptr, locator.Out()));
  // Three interfaces of the same locator; the rows pick the one whose call they get wrong.
  const auto addresses = locator.As<IAddressGeocoding>();
  const auto candidates = locator.As<IAddressCandidates>();
  const auto places = locator.As<IReverseGeocoding>();

  const auto files = CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass);
  const String file = folder / u"town/streets.gpkg";
  ComPtr<IWorkspace> database, other_database;
  ComPtr<ITable> streets, none;
  ASSERT_EQ(S_OK, files->OpenFromPath(file.c_str(), 0, database.Out()));
  ASSERT_EQ(S_OK, database.As<ITableStore>()->OpenTable(u"Streets", streets.Out()));
  // The columns of the existing table serve again when a row tries to create a second Streets, so
  // that the name is the one thing to object to.
  ComPtr<IFields> fields;
  streets->get_Fields(fields.Out());

  // A good address plus one property of the caller's choice. With "location" and the text "here",
  // for example, the line can still be matched and just the place is wrong.
  const auto request = [](const char16_t* name, const Variant& value) {
    ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"Line", Variant(u"120 N Main St"));
    set->SetProperty(name, value);
    return set;
  };
  const auto point = CreateObject<IPoint>(kPointClass);
  const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
  point->SetSpatialReference(wgs84.Get());
  ComPtr<IPropertySet> answer;
  ComPtr<IArray> rows;
  const auto find = [&](const char16_t* name, const Variant& value) {
    return addresses->GeocodeAddress(request(name, value).Get(), answer.Out());
  };

  // The folder has to exist while its workspace is opened, as a missing one is refused right
  // there. It is removed afterwards, still empty, since remove does not take a folder with files
  // in it.
  ComPtr<ILocatorWorkspace> gone, styles;
  ComPtr<ILocatorStyle> no_style;
  CreateFolder(folder / u"gone");
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath((folder / u"gone").c_str(), gone.Out()));
  std::filesystem::remove(ToUtf8(folder / u"gone"));
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspace(nullptr, styles.Out()));
  // Three files that can be found by name but must not open. The first has no content; the other
  // two are well formed and are refused for the class they name.
  WriteWholeFile(folder / u"town/Empty.loc", "");
  WriteWholeFile(folder / u"town/Matcher.loc",
                 "Category = Address\nCLSID = {F0D9FBB2-A15A-43B7-93F8-A9F42C019AF4}\n");
  WriteWholeFile(folder / u"town/Client.loc",
                 "Category = Address\nCLSID = {E27F7738-ECDE-4174-8AD3-A2A38A2EAD34}\n");
  const auto log = MakeObject<RecordingLogger>();
  const auto logging = manager.As<ILocatorManagerImpl>();
  // Attached before the first row, because the rows that end in S_OK have no other place to tell
  // their mistake.
  ASSERT_EQ(S_OK, logging->AttachLocatorLogger(log.Get()));

  const Mistake mistakes[] = {
      {"a name that is not there", kLocatorNotFound, "A locator with this name does not exist",
       [&] { return town->GetLocator(u"Twon", other.Out()); }},
      {"a file that is there", E_FAIL, "streets.gpkg exists already",
       [&] { return CreateWorkspaceFile(file.c_str()); }},
      {"no name", E_INVALIDARG, "There is no name of a locator",
       [&] { return town->GetLocator(nullptr, other.Out()); }},
      {"a missing folder", E_FAIL, "There is no folder",
       [&] {
         return manager->GetLocatorWorkspaceFromPath((folder / u"twon").c_str(), other_town.Out());
       }},
      {"a missing file", E_FAIL, "There is no file",
       [&] { return files->OpenFromPath((folder / u"no.gpkg").c_str(), 0, other_database.Out()); }},
      {"a missing table", kTableNotFound, "There is no table Street in /",
       [&] { return database.As<ITableStore>()->OpenTable(u"Street", none.Out()); }},
      {"a table that is there", E_FAIL, "There is a table Streets already",
       [&] {
         return database.As<ITableStore>()->CreateTable(u"Streets", fields.Get(), nullptr, nullptr,
                                                        nullptr, none.Out());
       }},
      {"a name that is taken", kLocatorExists, "A locator with this name already exists",
       [&] { return town->AddLocator(u"Town", style.Get(), nullptr, nullptr, other.Out()); }},
      {"a name that is none", kBadLocatorName, "Allowed characters for locator name",
       [&] { return town->RenameLocator(u"Town", u"a/b"); }},
      {"a locator that is not there", kLocatorNotFound, "A locator with this name does not exist",
       [&] { return town->DeleteLocator(u"Twon"); }},
      {"no address", E_POINTER, "A request needs an address",
       [&] { return addresses->GeocodeAddress(nullptr, answer.Out()); }},
      {"a text for a place", E_FAIL, "has as \"location\" is no such geometry",
       [&] {
         // Here the wrong place makes the call fail. GeocodeAddress takes the same request further
         // below, answers S_OK and mentions it in the log.
         return candidates->FindCandidates(request(u"location", Variant(u"here")).Get(),
                                           rows.Out());
       }},
      {"a place without an address", HRESULT(0x80040217),
       "cannot find address at the specified location",
       [&] {
         // Far from the town, whose streets lie near -72.6, 42.1. From here on the point has
         // coordinates, so the row about an empty point makes a new one.
         point->SetXY(3, 3);
         return places->ReverseGeocode(point.Get(), VARIANT_FALSE, answer.Out());
       }},
      {"no place", E_INVALIDARG, "A request needs an address",
       [&] { return places->ReverseGeocode(nullptr, VARIANT_FALSE, answer.Out()); }},
      {"a table without the columns", HRESULT(0x80040653), "The input has no field address.",
       [&] {
         // No column of the list exists, so the call fails. Compare "Name,Twon" below, where one
         // of two is found and the call goes on.
         return addresses->MatchTable(streets.Get(), u"address", nullptr, streets.Get(), u"Status",
                                      NewPropertySet().Get(), nullptr);
       }},
      {"a condition without its column", E_FAIL, "no such column: town",
       [&] {
         const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
         filter->PutWhere(u"town = 'Ulm'");
         int32_t count = 0;
         // The count is not looked at; the call needs somewhere to put it.
         return streets->CountRows(filter.Get(), &count);
       }},
      {"no row", E_INVALIDARG, "There is no row to insert",
       [&] {
         ComPtr<ICursor> cursor;
         streets->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
         // The result is that of InsertRow, so code and reason belong to the missing row and not
         // to the cursor.
         return cursor->InsertRow(nullptr, nullptr);
       }},
      {"a name that is taken already", kLocatorExists, "A locator with this name already exists",
       [&] { return town->CopyLocator(u"Town", u"town"); }},
      {"a class that nobody has", CLASS_E_CLASSNOTAVAILABLE,
       "No library that is loaded has the class",
       [&] {
         // A made-up class, 1 followed by zeros. IUnknown is asked for, so the interface cannot be
         // the reason.
         ComPtr<IUnknown> object;
         return CreateInstance(GUID{1}, object.Out());
       }},
      {"a file that is no locator", kLocatorNotFound, "town/Empty.loc is no locator",
       [&] { return town->GetLocator(u"Empty", other.Out()); }},
      {"a service in a file", E_ACCESSDENIED, "No file starts a broker's service",
       [&] { return town->GetLocator(u"Matcher", other.Out()); }},
      {"its client in a file", E_ACCESSDENIED, "No file starts a broker's service",
       [&] { return town->GetLocator(u"Client", other.Out()); }},
      {"a folder that is gone", kLocatorNotFound, "gone/ cannot be read",
       [&] { return gone->GetLocator(u"Town", other.Out()); }},
      {"a new locator in it", E_FAIL, "There is no folder",
       [&] { return gone->AddLocator(u"Town", style.Get(), nullptr, nullptr, other.Out()); }},
      {"a new locator where nobody can write",
       getuid() == 0 ? HResultFromSystemError(kErrorPathNotFound) : E_ACCESSDENIED, "/proc/: ",
       [&] {
         // This replaces the workspace of the removed folder. Rows that need that one have to
         // stand before this row.
         manager->GetLocatorWorkspaceFromPath(u"/proc", gone.Out());
         return gone->AddLocator(u"Town", style.Get(), nullptr, nullptr, other.Out());
       }},
      {"a style that is not there", kLocatorNotFound, "There is no style Sample in ",
       [&] { return styles->GetLocatorStyle(u"Sample", no_style.Out()); }},
      {"a style that cannot be read", kLocatorNotFound,
       "The styles of \"very. bad.lot.xml\" cannot be read: ",
       [&] {
         // The element is never closed, so the file is no valid XML. It stays in the folder, which
         // is why the row that expects a plain "There is no style" comes first. The odd name shows
         // that the sentence quotes it whole.
         WriteWholeFile(folder / u"Locators/very. bad.lot.xml", "<locators>");
         return styles->GetLocatorStyle(u"Sample", no_style.Out());
       }},
      {"data that are no table", E_FAIL, "Reference data have to be a table",
       [&] {
         ComPtr<IEnumReferenceDataTable> tables;
         ComPtr<IReferenceDataTable> table;
         style.As<IReferenceDataTables>()->GetTables(tables.Out());
         tables->Next(table.Out());
         // A point is a valid object but no table, so the refusal is about its kind and not about
         // a null pointer.
         return table.As<IReferenceDataTableEdit>()->SetDataset(point.Get());
       }},
      {"no point", E_FAIL, "The point is empty",
       [&] {
         return places->ReverseGeocode(CreateObject<IPoint>(kPointClass).Get(), VARIANT_FALSE,
                                       answer.Out());
       }},
      {"a text for the place of an address", S_OK, "has as \"location\" is no such geometry",
       [&] { return find(u"location", Variant(u"here")); }},
      {"an empty place", S_OK, "The request has an empty place or box",
       [&] { return find(u"location", Variant(CreateObject<IPoint>(kPointClass))); }},
      {"an address under another name", S_OK, "A request has no address: the fields of",
       [&] {
         // Built by hand, because request would add a proper Line and the misspelt "Adress" would
         // go unnoticed.
         const ComPtr<IPropertySet> set = NewPropertySet();
         set->SetProperty(u"Adress", Variant(u"120 N Main St"));
         return addresses->GeocodeAddress(set.Get(), answer.Out());
       }},
      {"a misspelt column beside another", S_OK, "it has no field Twon.",
       [&] {
         // The output gets the Status column that the call names, which leaves Twon as the one
         // thing wrong. Name is found, so the result is S_OK and the missing column is told in the
         // log.
         const auto output = CreateObject<ITable>(kScratchTableClass);
         const ComPtr<IFieldsEdit> columns = NewFields();
         columns->AddField(NewField(u"Status", kFieldText).Get());
         output.As<ITableCreation>()->Create(columns.Get());
         return addresses->MatchTable(streets.Get(), u"Name,Twon", nullptr, output.Get(), u"Status",
                                      NewPropertySet().Get(), nullptr);
       }},
      {"coordinates that are none", E_INVALIDARG, "There is no coordinate system \"EPSG:1\"",
       [&] {
         ComPtr<ISpatialReference> reference;
         return MakeSpatialReference(u"EPSG:1", reference.Out());
       }},
  };
  // The checks are EXPECT, so one wrong answer does not hide those after it; what tells which row
  // it was.
  for (const Mistake& each : mistakes) {
    // Stands in for the leftover of an earlier failure. A call that fails without setting a reason
    // hands back this sentence, and the search for its own then fails.
    FailWith(E_FAIL, u"The reason of an earlier mistake.");
    // Drops what earlier rows logged, including failed ones, whose log text is not read.
    log->TakeText();
    const HRESULT hr = each.make();
    // The error text is taken just after a failure. After S_OK it would still be the planted one,
    // so the log is asked instead.
    const std::string told = Failed(hr) ? ToUtf8(TakeErrorText()) : log->TakeText();
    EXPECT_EQ(each.code, hr) << each.what;
    EXPECT_THAT(told, testing::HasSubstr(each.sentence)) << each.what;
  }
  // Detached while both manager and log are still there; log, declared later, is the first of the
  // two to go.
  logging->DetachLocatorLogger();
}

// One process for the whole table, since a reason can be left over for the next call only within
// the same process.
TEST(Mistakes, AreToldByTheirOwnReasons) {
  const SharedFolder folder;
  InNewProcess([&] { MakeMistakes(folder); });
}

}  // namespace

}  // namespace Vrel
