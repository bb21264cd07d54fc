// All that the library offers, seen from outside: every class by its name, and real work of every
// kind of locator, after which nothing of the library stays in the process.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "classic_streets.h"
#include "http_server.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/completer.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/single_line_address_input.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "module/values/field_names.h"
#include "new_process.h"
#include "paths.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

// Programs store the names and the identifiers: neither may change.
constexpr struct {
  // The name stands without its prefix "vrelLocation.". The identifier is compared as text, so it
  // has to be spelled as GuidToText does it, in capitals and with braces.
  const char *name, *clsid;
} kClasses[] = {
    {"RulLocatorLib", "{2F589F36-784B-11D3-9F5E-00C04F6BDF06}"},
    {"LocalLocatorLib", "{A7437A7A-F3A3-11D3-9F76-00C04F8ED1C4}"},
    {"GenericLocatorStyle", "{E0F10B7C-EB7C-11D2-9F47-00C04F8ED1C4}"},
    {"RulAddressLocator", "{04FCADCF-ED3B-11D2-9F48-00C04F8ED1C4}"},
    {"AddressLocatorStyle", "{600A589B-DDC1-11D3-9F74-00C04F8ED1C4}"},
    {"LocalAddressLocator", "{B5D3AB87-EED1-11D3-9F76-00C04F8ED1C4}"},
    {"CompositeLocator", "{29B85A89-D2CE-4AEB-BC3F-661A3D2C296E}"},
    {"BrokerCompositeLocator", "{D5B5313F-308A-4E55-B422-5694A9981CD8}"},
    {"LocatorBrokerDataManager", "{F2E49429-4056-47D3-8428-642C2CF3B082}"},
    {"LocatorWorkspaceName", "{9685CAF0-BF13-4283-B388-A5730352C778}"},
    {"AddressLocatorWorkspaceExtension", "{413C86B6-1326-42AC-B6AB-9B31A8C2DA18}"},
    {"LocatorName", "{C24FFE64-88BE-11D3-9F66-00C04F6BDF06}"},
    {"LocatorManager", "{E0F10B7A-EB7C-11D2-9F47-00C04F8ED1C4}"},
    {"GeocodedFeature", "{0C79CAA4-CDEF-11D3-9F6E-00C04F8ED1C4}"},
    {"GeocodedFeatureClassExtension", "{0C79CAA5-CDEF-11D3-9F6E-00C04F8ED1C4}"},
    {"GeocodingIndexObject", "{6DD9138E-D42C-11D3-9F71-00C04F8ED1C4}"},
    {"GeocodingIndexClassExtension", "{6DD9138F-D42C-11D3-9F71-00C04F8ED1C4}"},
    {"SoundexTableClassExtension", "{D876FECE-C16C-44CB-86B2-F04BB8E93D59}"},
    {"DEAddressLocatorType", "{8A88D12F-6515-4B30-BF46-E1092EF83FF1}"},
    {"DEAddressLocator", "{69175164-88EB-446D-8291-AAF0ACA3E9D8}"},
    {"GPAddressLocatorStyleType", "{D72424D6-2D82-4F90-A2CF-37D911AE628B}"},
    {"GPAddressLocatorStyle", "{C0B10685-71F8-4CD2-B33A-8C9190B8E807}"},
    {"GPGeocodingDataTypeFactory", "{ACEEF5EE-F5F0-4824-9E7E-DD6FF465EDAB}"},
    {"VrelGen2AddressLocator", "{DA70B7E3-10B2-42E3-BFF7-6C81355862BC}"},
    {"NoOp", "{71942FE2-D90A-42B8-B7AC-2146E2E5E5F4}"},
    {"Concatenate", "{A2D58E46-2E66-4B4C-B95F-EF5AFC611BB3}"},
    {"MatchHouseToRange", "{A4FDF93B-8265-4D72-87EB-B5770438BDF2}"},
    {"MatchHouseToUSPSRange", "{9C4FCA74-D2C3-4E94-A05C-5BEAEC9E5140}"},
    {"MatchToFloatRange", "{E9444951-F3F3-4556-8F1D-594FE6C52EA9}"},
    {"MatchHouseToRange_QRN", "{8F29E09B-F86B-4421-9D20-120555EE32D7}"},
    {"Interpolate", "{E61044CF-AE08-4606-AA9A-D974F2783D69}"},
    {"GenerateHousesFromRange", "{7716B236-F3DF-4FBD-B080-4D94CF390D82}"},
    {"GenerateHousesFromRange_QRN", "{2D2C9C5C-6D83-4138-A747-31ACCE5A021F}"},
    {"CreatePoint", "{B15A4C77-96A6-4809-AE73-75C02DF155CE}"},
    {"DirectedOffset", "{BA4E8190-4CE2-43B4-8326-5D701C20542C}"},
    {"Intersection", "{785E2A2F-2890-41D2-A5F7-1E08DD32C638}"},
    {"MatchZipPlus4ToRange", "{9F25A520-801D-4977-99AE-C2A1277C1444}"},
    {"CreatePointMGRS", "{1A50603D-D418-48C9-A171-7069491E5C6B}"},
    {"CalculatePermutableScore", "{D739B4A4-4E68-4461-AFEE-F4E9FD701255}"},
    {"CalculateScore", "{77955E24-874D-4C4D-B91E-CF767887B34B}"},
    {"CalculatePolygonCentroid", "{BDA407B7-33C0-4630-8492-C2B0AA1A11EC}"},
    {"ReverseGeocodeIntersections", "{581E2B01-1B2F-4A65-9BAE-0381510A4272}"},
    {"ReverseMGRS", "{5AC986EB-514B-4E78-AF89-92C341665253}"},
    {"Select", "{B8418BDB-E8DE-45AB-B991-E6C0D46138B6}"},
    {"Substring", "{77675864-7853-4FDC-A899-82428E7D9572}"},
    {"OpAdd", "{D76DE951-52F6-46E7-BE51-95AD0571A420}"},
    {"OpSubtract", "{33206D8B-9FCB-4E84-B513-9C98FE8C7EF2}"},
    {"OpMultiply", "{C95B2EF1-07BA-4353-9561-8760BDB460E7}"},
    {"OpDivide", "{67822A00-DADC-419F-848C-5FC244DDDDF8}"},
    {"OpOr", "{8D44F735-0449-4996-A0EE-319251B14B50}"},
    {"OpAnd", "{F49C7B0E-370E-4406-8438-84E982FE7852}"},
    {"OpXor", "{B3A6BD64-2888-40CA-A671-B0475BBB1F75}"},
    {"OpNot", "{4CD8AF79-6E43-4BEA-B2D0-BD1E5B723FFD}"},
    {"Compare", "{6E43CDE8-D3EF-45C3-8892-E30C618BEA62}"},
    {"Belongs", "{32EC7275-A1D6-4BC6-B5AF-C47CB72D7EEA}"},
    {"Translate", "{99EE4B02-D2BD-411A-A8CD-135F29EA1A33}"},
    {"Candidate", "{497F0708-4EC6-45F1-B42E-0AD49505D47E}"},
    {"DistanceAlongStreet", "{BF43DB9E-5731-4D6E-BFD7-644E83EF6217}"},
    {"NAVTEQAddressLocator", "{85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}"},
    {"CompletingLocator", "{31EC0394-8B1D-4AD3-84E2-0D553E28B7A9}"},
    {"TarnwellAddressLocator", "{B14A53FF-BA8A-4115-88DD-109BE5AACC78}"},
    {"BrokerMatcher", "{F0D9FBB2-A15A-43B7-93F8-A9F42C019AF4}"},
    {"BrokerClient", "{E27F7738-ECDE-4174-8AD3-A2A38A2EAD34}"},
};

// One process registers the library and ends. A second one, which never loads the library by its
// path, then has to get from each name to an object. The folder belongs to the test and outlives
// both.
TEST(RollCall, EveryClassIsMadeByAProcessThatKnowsOnlyTheRegistry) {
  const SharedFolder folder;
  // The data folder is read once in a process, so the variable must be set in the new process
  // before anything there asks for the registry.
  const auto in_process = [&](const std::function<void()>& body) {
    InNewProcess([&] {
      setenv("XDG_DATA_HOME", ToUtf8(folder / u"").c_str(), 1);
      body();
    });
  };
  // The library is a temporary and goes at the end of the expression; only what it has written to
  // the folder reaches the next process.
  in_process([] { EXPECT_EQ(S_OK, LoadedLibrary(VREL_LIBRARY).Call("vrelDllRegisterServer")); });
  in_process([] {
    for (const auto& each : kClasses) {
      GUID clsid;
      ComPtr<IUnknown> object;
      EXPECT_EQ(S_OK,
                CLSIDFromProgID(ToWide("vrelLocation." + std::string(each.name)).c_str(), &clsid));
      // Catches a name that leads to the identifier of another class, which could be made just as
      // well and would pass the check below.
      EXPECT_EQ(each.clsid, ToUtf8(GuidToText(clsid))) << each.name;
      EXPECT_EQ(S_OK, CreateInstance(clsid, object.Out())) << each.name;
    }
  });
}

// ---- Real work ---------------------------------------------------------------------------------

std::vector<std::string> ListThreads() {
  // An entry is the number of a thread and its name, such as "4711 worker". With the number in it,
  // a thread that has been replaced by another of the same name still counts as a difference.
  std::vector<std::string> names;
  for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string name;
    // A thread may end between the listing and this read. The file then cannot be opened and the
    // name stays empty.
    std::getline(std::ifstream(task.path() / "comm"), name);
    names.push_back(task.path().filename().string() + " " + name);
  }
  return names;
}

// Work done with the library in a new process: Prepare writes the tables of streets, Work makes
// the locators when they are missing and asks each of them, and MatchTable sends a whole table
// through one. The folder stays for the whole test, so a second load of the library opens the
// files that the first has written.
class WorkingLibrary : public testing::Test {
 protected:
  // Runs in the new process before the library is loaded there, so that the library finds its
  // styles and its data folder from the start.
  void Prepare() {
    setenv("VREL_HOME", VREL_STYLES, 1);
    setenv("XDG_DATA_HOME", ToUtf8(folder_ / u"").c_str(), 1);
    CreateStreetTable(folder_ / u"town.gpkg");
    CreateClassicStreets(folder_ / u"classic.gpkg");
  }
  void Work();
  void MakeLocators(ILocatorManager* manager, ILocatorWorkspace* town);
  void MatchTable(ILocator* locator);

  const SharedFolder folder_;
  // Gives every request the same single result, so the answer expected of the Service locator is
  // fixed.
  HttpServer service_{[](const std::string&) {
    return HttpServer::Answer(200,
                              "<ns2:Search xmlns:ns2='s'><Response><View><Result><Relevance>1"
                              "</Relevance><Address><Label>150 N MAIN ST</Label></Address></Result>"
                              "</View></Response></ns2:Search>");
  }};
  // Numbers the output tables. Work matches a table with five locators, so the first load of the
  // library writes Found1 to Found5 and the second Found6 to Found10. The earlier tables are still
  // in the file, so a name must not come again.
  int round_ = 0;
};

// Streets and Classic are built from tables by way of their styles. The other four are plain text
// files, of which three name Streets or Classic as participants in the same folder. Both must
// therefore exist before one of those is opened.
void WorkingLibrary::MakeLocators(ILocatorManager* manager, ILocatorWorkspace* town) {
  const ComPtr<ILocator> streets =
      OpenStyle(manager, u"United States and Canada - Streets", folder_ / u"town.gpkg");
  const ComPtr<ILocator> classic =
      OpenStyle(manager, u"classic_streets", folder_ / u"classic.gpkg");
  for (const auto& style : {streets, classic}) {
    ComPtr<IEnumReferenceDataTable> tables;
    ComPtr<IReferenceDataTable> table;
    ComPtr<IArray> filters;  // which tables a user may choose
    EXPECT_EQ(S_OK, style.As<IReferenceDataTables>()->GetTables(tables.Out()));
    EXPECT_EQ(S_OK, tables->Reset());
    EXPECT_EQ(S_OK, tables->Next(table.Out()));
    EXPECT_EQ(S_OK, table->Filters(filters.Out()));
    EXPECT_EQ(1, CountOf(filters.Get()));
  }
  ComPtr<ILocator> made;
  // Streets is added together with suggestions and Classic without them.
  EXPECT_EQ(S_OK, town->AddLocatorWithSuggestions(u"Streets", streets.Get(), nullptr, nullptr,
                                                  made.Out()));
  EXPECT_EQ(S_OK, town->AddLocator(u"Classic", classic.Get(), nullptr, nullptr, made.Out()));

  // Both brokers below name this folder as their BrokerDataFolder. The outer folder comes first,
  // because the other one lies in it.
  CreateFolder(folder_ / u"Words");
  CreateFolder(folder_ / u"Words/Freq");
  // Locators without data of their own are files that people write.
  const auto write = [&](const char16_t* file, const char* clsid, const char* participants) {
    // The part that the three files have in common: a field Address and a single line called Line.
    // That is why Work can ask the composite by Address and the brokers by Line. The class and the
    // participants come from the caller.
    WriteWholeFile(folder_ / file,
                   "Category = Address\nFields = Address\nFieldAliases = Address\n"
                   "FieldsRequired = False\nFieldSizes = 200\nSingleLineField = Line\n"
                   "SingleLineFieldAlias = Line\nSingleLineFieldSize = 200\n"
                   "SingleLineFieldNames = Line\nUseMultithreading = True\n"
                   "CL.SR.Descr = " +
                       ToUtf8(kWgs84Text) + "\nCLSID = " + clsid + "\n" + participants);
  };
  write(u"Composite.loc", "{29B85A89-D2CE-4AEB-BC3F-661A3D2C296E}",
        "CL.Locator = Streets\nCL.Locator = Classic\n"
        "CL.Streets.Name = Streets\nCL.Streets.LocWks = Type=Local;Path=\".\"\n"
        "CL.Streets.Input = Address\n"
        "CL.Classic.Name = Classic\nCL.Classic.LocWks = Type=Local;Path=\".\"\n"
        "CL.Classic.Input = Address\nCL.Classic.Input =\n");
  write(u"Broker.loc", "{D5B5313F-308A-4E55-B422-5694A9981CD8}",
        "BrokerDataFolder = Words\nseparator_list = \" ,\"\nCL.Locator = Streets\n"
        "CL.Streets.Name = Streets\nCL.Streets.LocWks = Type=Local;Path=\".\"\n"
        "CL.Streets.Input = Address\n");
  // All brokers of the process share the participant.
  write(u"Sharing broker.loc", "{D5B5313F-308A-4E55-B422-5694A9981CD8}",
        "BrokerDataFolder = Words\nseparator_list = \" ,\"\nCL.Locator = Classic\n"
        "CL.Classic.Name = Classic\nCL.Classic.LocWks = Type=Local;Path=\".\"\n"
        "CL.Classic.Input = Address\nCL.Classic.Input =\nCL.Classic.Adapter = "
        "shared\n");
  // The port is known only while the test runs, so this file cannot lie among the test data. The
  // server lives as long as the fixture, so the address still holds when the library is loaded a
  // second time.
  WriteWholeFile(folder_ / u"Service.loc",
                 "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
                 "ServerConnectionURL = http://127.0.0.1:" +
                     std::to_string(service_.Port()) +
                     "/\nServerCredential = key\nFindServiceName = find.xml\n"
                     "RequestTimeout = 10\n");
}

// The addresses of a table, through the batch's own threads.
void WorkingLibrary::MatchTable(ILocator* locator) {
  // Every field that a match can give becomes a column of the output and, under the same name, an
  // entry of the answer list. So the two always fit, whatever the kind of locator.
  const auto store = OpenStreetFile(folder_ / u"town.gpkg");
  const auto geocoding = QueryFor<IAddressGeocoding>(locator);
  const auto fields = NewFields();
  ComPtr<IFields> match;
  ComPtr<ITable> streets, output;
  String answer;
  // First holds the fields of a match and further down, once these have been copied, the fields of
  // an address.
  ASSERT_EQ(S_OK, geocoding->GetMatchFields(match.Out()));
  for (const ComPtr<IField>& field : ListFields(match.Get())) fields->AddField(field.Get());
  for (const String& name : ListFieldNames(match.Get())) {
    answer += (answer.empty() ? u"" : u",") + name;
  }
  ASSERT_EQ(S_OK, store->OpenTable(u"Streets", streets.Out()));
  // One column for each field of an address, then one for a whole address.
  ASSERT_EQ(S_OK, QueryFor<IAddressInputs>(locator)->GetAddressFields(match.Out()));
  // Columns go by position. A locator with two address fields that also takes a whole address gets
  // ",,full_name": two empty places, then the column for the single line. A locator without a
  // single line gets "full_name" alone, which falls to its first field.
  const size_t count = ListFields(match.Get()).size();
  const String whole = String(QueryFor<ISingleLineAddressInput>(locator) ? count : 0, u',');
  ASSERT_EQ(S_OK, store->CreateTable(Format(u"Found%d", ++round_).c_str(), fields.Get(), nullptr,
                                     nullptr, nullptr, output.Out()));
  // Only the success of the call is checked here, not the rows. What counts is that the threads of
  // the batch have run and must be gone when the library is unloaded.
  EXPECT_EQ(S_OK,
            geocoding->MatchTable(streets.Get(), (whole + u"full_name").c_str(), nullptr,
                                  output.Get(), answer.c_str(), NewPropertySet().Get(), nullptr));
}

// Every pointer to an object of the library is local to this function or to what it calls, so all
// are released on return, also when an ASSERT leaves early.
void WorkingLibrary::Work() {
  ComPtr<ILocatorManager> manager;
  ComPtr<ILocatorWorkspace> town;
  ASSERT_EQ(S_OK, CreateInstance(kLocatorManagerClass, manager.Out()));
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath((folder_ / u"").c_str(), town.Out()));
  // True in the first round only. The second finds the files and so tests opening them in a
  // freshly loaded library.
  if (!FileExists(folder_ / u"Streets.loc")) MakeLocators(manager.Get(), town.Get());
  // Name, field to fill and address expected. The answers show who has found the address: the
  // composite and the first broker give the long form of Streets, and the sharing broker gives the
  // short form of Classic. The first entry spells out std::tuple, from which the type of the
  // braces after it follows.
  for (const auto& [name, field, answer] :
       {std::tuple(u"Streets", u"Address", "150 N MAIN St, Springfield, MA 01101"),
        {u"Composite", u"Address", "150 N MAIN St, Springfield, MA 01101"},
        {u"Broker", u"Line", "150 N MAIN St, Springfield, MA 01101"},
        {u"Sharing broker", u"Line", "150 MAIN ST"},
        {u"Classic", u"Street", "150 MAIN ST"},
        {u"Service", u"Single Line Input", "150 N MAIN ST"}}) {
    SCOPED_TRACE(ToUtf8(name));
    ComPtr<ILocator> locator;
    ComPtr<IArray> found;
    ComPtr<IUnknown> first;
    const auto address = NewPropertySet();
    address->SetProperty(field, Variant(u"150 N Main St"));
    ASSERT_EQ(S_OK, town->GetLocator(name, locator.Out()));
    ASSERT_EQ(S_OK, locator.As<IAddressCandidates>()->FindCandidates(address.Get(), found.Out()));
    // Fails when there are no candidates, which ends the work before a null pointer is used.
    ASSERT_EQ(S_OK, found->Element(0, first.Out()));
    EXPECT_EQ(answer, TextOf(first.As<IPropertySet>().Get(), u"Match_addr"));
    // Locators that do not offer completion are passed over. For the others the beginning "150 n
    // m" must lead to exactly one suggestion.
    if (const auto completer = locator.As<ICompleter>()) {
      const auto typed = NewPropertySet();
      typed->SetProperty(u"text", Variant(u"150 n m"));
      EXPECT_EQ(S_OK, completer->Suggest(typed.Get(), found.Out()));
      EXPECT_EQ(1, CountOf(found.Get()));
    }
    // The name is a bare pointer, so one side has to be a string_view: otherwise addresses would
    // be compared instead of characters.
    if (name != std::u16string_view(u"Service")) MatchTable(locator.Get());
  }
}

// Each thread has a locator manager of its own, which goes with the thread.
TEST_F(WorkingLibrary, LeavesNothingBehindWhenItIsUnloaded) {
  InNewProcess([&] {
    Prepare();
    // The second round would meet whatever the first has left in the process. It also opens the
    // locators that the first round made.
    for (int time = 1; time <= 2; ++time) {
      // Taken before the library is loaded, so that any thread it starts and does not end shows
      // up.
      const std::vector<std::string> before = ListThreads();
      {
        const LoadedLibrary library(VREL_LIBRARY);
        // Joined before the question below, because the locator manager of the thread lives until
        // the thread ends. S_OK then means that no object keeps the library in use.
        std::thread([&] { Work(); }).join();
        EXPECT_EQ(S_OK, library.CanUnloadNow());
      }
      // The system lists a thread a moment longer than it runs.
      for (int i = 0; i < 100 && ListThreads() != before; ++i) usleep(50'000);
      // The wait above ends after 100 pauses of 50 ms, that is 5 seconds. If the lists still
      // differ then, the failure prints both.
      EXPECT_EQ(before, ListThreads());
      // With RTLD_NOLOAD nothing is loaded: the call gives a handle only if the library is still
      // in the process. Null therefore shows that it is really gone, not merely released.
      EXPECT_EQ(nullptr, dlopen(VREL_LIBRARY, RTLD_NOW | RTLD_NOLOAD)) << "time " << time;
    }
  });
}

}  // namespace

}  // namespace Vrel
