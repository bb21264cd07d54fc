// A broker as hosts have it: stored in a folder beside two file-based locators, with recognition
// data that were made of what these locators hold.
#include <gmock/gmock.h>

#include "broker/broker_composite_locator.h"
#include "broker/service/address_recognizer.h"
#include "broker/service/other_process.h"
#include "broker/service/ranking_server.h"
#include "broker/service/request_rater.h"
#include "composite/answered.h"
#include "file_locators.h"
#include "interfaces/locators/address_estimate_info.h"
#include "locators/batch/host_rows.h"
#include "module/values/field_names.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "platform/com/failure.h"
#include "platform/data/store_fixture.h"
#include "platform/system/temp_folder_path.h"
#include "recognition_data.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

// ELM STREET is in the other locator too, under Springfield, so the town has to decide between
// them. House number 12 lies within 2 to 98.
constexpr Street kSouth[] = {
    {u"OAK AVE",
     u"",
     u"OAK",
     u"AVE",
     2,
     98,
     1,
     99,
     {-71.1, 42.3, -71.0, 42.3},
     u"Newton",
     u"02458"},
    {u"ELM STREET",
     u"",
     u"ELM",
     u"STREET",
     2,
     98,
     1,
     99,
     {-71.1, 42.4, -71.0, 42.4},
     u"Newton",
     u"02458"},
};

// Longer than what the ranking process tells of a name.
constexpr char16_t kSouthKey[] = u"SouthOfTheRiverside";

// Each test runs with UseMultithreading off and on. SetUp builds two locators, their recognition
// data and a broker over both. A test then changes the properties in set, stores them again and
// asks by the name "Town".
class RealBroker : public testing::TestWithParam<bool> {
 protected:
  void SetUp() override {
    town_.AddStreets(u"North");
    const String table = town_.folder / u"south.gpkg";
    CreateStreetTable(table, u"Streets", kSouth);
    town_.Store(u"South", StreetDefinition(table));
    ASSERT_EQ(S_OK, town_.workspace->RebuildLocator(u"South", nullptr));
    data_.AddLocator(u"North", {{u"N MAIN ST", u"Springfield", u"01101"},
                                {u"ELM STREET", u"Springfield", u"01101"}});
    // The words are filed under the broker's key for the participant, not under "South", the name
    // of the locator in the workspace.
    data_.AddLocator(kSouthKey,
                     {{u"OAK AVE", u"Newton", u"02458"}, {u"ELM STREET", u"Newton", u"02458"}});

    ComPtr<IFields> fields;
    ASSERT_EQ(S_OK, town_.OpenAs<IAddressInputs>(u"North")->GetAddressFields(fields.Out()));
    // The field names of one locator serve for the broker and for both participants. FieldAliases,
    // FieldsRequired and FieldSizes run parallel to Fields, so all four arrays need the same
    // length.
    const StringArray names = ListFieldNames(fields.Get());
    set = NewRequest({{u"CL.SR.Descr", kWgs84Text},
                      {u"separator_list", u" ,"},
                      {u"SingleLineField", u"Line"},
                      {u"SingleLineFieldAlias", u"Line"},
                      {u"SingleLineFieldSize", u"200"},
                      {u"SingleLineFieldNames", u"Line"},
                      {u"OutputUsageInfo", u"True"},
                      {u"UseMultithreading", GetParam() ? u"True" : u"False"}});
    set->SetProperty(u"CLSID", Variant(GuidToText(kBrokerCompositeLocatorClass)));
    set->SetProperty(u"BrokerDataFolder", Variant(data_.folder));
    // The order here gives the positions that Ask looks for: North is _L0 and the other is _L1.
    set->SetProperty(u"CL.Locator", StringArrayToSafeArray({u"North", kSouthKey}));
    for (const char16_t* key : {u"Fields", u"FieldAliases"}) {
      set->SetProperty(key, StringArrayToSafeArray(names));
    }
    set->SetProperty(u"FieldsRequired", StringArrayToSafeArray(StringArray(names.size())));
    set->SetProperty(u"FieldSizes", StringArrayToSafeArray(StringArray(names.size(), u"60")));
    // The first of each pair is the key in the broker's properties, the second the name of the
    // stored locator. For the southern one they differ, so "CL.SouthOfTheRiverside.Name" is
    // "South".
    for (const auto& [participant, name] :
         {std::pair(u"North", u"North"), std::pair(kSouthKey, u"South")}) {
      const String key = u"CL." + String(participant);
      set->SetProperty((key + u".Name").c_str(), Variant(name));
      // The participants' workspace is given as ".", not as a full path, so the stored file does
      // not tie them to the folder of this run.
      set->SetProperty((key + u".LocWks").c_str(), Variant(u"Type=Local;Path=\".\""));
      set->SetProperty((key + u".Input").c_str(), StringArrayToSafeArray(names));
    }
    Store();
  }
  // Changes to set reach a broker through this file, so a test has to call this after its last
  // change and before it opens "Town".
  void Store() {
    ASSERT_EQ(S_OK, WriteLocatorFile(town_.folder / u"Town.loc", u"Address", u"", set.Get()));
  }
  // "M SouthOfTheRiverside 12 OAK AVE, Newton, MA 02458 (1)": who took part, by position.
  std::string Ask(const char16_t* line) {
    // The broker is looked up in town_.workspace at each call, so a test that switches the
    // workspace asks the broker of the new folder.
    const auto broker = town_.OpenAs<IAddressGeocoding>(u"Town");
    // A text in place of an answer makes the comparison fail with a readable message, where a null
    // broker would end the whole run.
    if (!broker) return "no broker";
    const ComPtr<IPropertySet> answer = Geocode(broker.Get(), line);
    std::string asked;
    // The broker marks a participant that it asked with "1" in a field named by position and key.
    // This shows that the right locator was chosen, not just that the right answer won.
    if (TextOf(answer.Get(), u"_L0_North") == u"1") asked += "0";
    if (TextOf(answer.Get(), u"_L1_SouthOfTheRiverside") == u"1") asked += "1";
    return ToUtf8(TextOf(answer.Get(), u"Status") + u' ' + TextOf(answer.Get(), u"Loc_name") +
                  u' ' + TextOf(answer.Get(), u"Match_addr")) +
           " (" + asked + ")";
  }
  // The three good addresses must each be put to one participant. Elm Street is known to both, and
  // Newton leaves the southern one.
  void ExpectAnswers() {
    EXPECT_EQ(Ask(u"120 N Main St, Springfield"),
              "M North 120 N MAIN ST, Springfield, MA 01101 (0)");
    EXPECT_EQ(Ask(u"12 Oak Ave, Newton"), "M SouthOfTheRiverside 12 OAK AVE, Newton, MA 02458 (1)");
    EXPECT_EQ(Ask(u"12 Elm Street, Newton"),
              "M SouthOfTheRiverside 12 ELM STREET, Newton, MA 02458 (1)");
    // Just the status is compared, because for an unknown address this test leaves open which
    // participants are asked.
    EXPECT_EQ(Ask(u"12 Nowhere Rd").substr(0, 2), "U ");
  }

  FileLocators town_;
  ComPtr<IPropertySet> set;  // the broker's properties
  // The template takes the same class ID that SetUp writes under CLSID.
  ClassForTest<BrokerCompositeLocator, kBrokerCompositeLocatorClass> brokers_;
  RecognitionData data_;
};
INSTANTIATE_TEST_SUITE_P(Roads, RealBroker, testing::Values(false, true),
                         [](const auto& road) { return road.param ? "OnThreads" : "InTurn"; });

// Recognition data grow in three steps, from the locators' own words through the global data to
// the address grammar. The answers must be the same after each, so richer data may not change whom
// the broker picks here.
TEST_P(RealBroker, FindsTheLocatorThatKnowsTheAddressWithWhateverDataThereAre) {
  ExpectAnswers();
  data_.AddGlobal();
  ExpectAnswers();
  data_.AddAddress("<grammar><section desc='Valid street types'><alt>ST</alt></section></grammar>",
                   {u"N MAIN ST", u"ELM STREET", u"OAK AVE"}, {u"ST", u"STREET", u"AVE"},
                   {u"01101", u"02458"});
  ExpectAnswers();

  ComPtr<IAddressEstimateInfo> estimate;
  int32_t kind = 0;
  const auto request = NewRequest({{u"Line", u"120 N Main St"}});
  const auto broker = town_.OpenAs<ILocatorMatcher>(u"Town");
  ASSERT_EQ(S_OK, broker->EstimateAddress(request.Get(), estimate.Out()));
  ASSERT_EQ(S_OK, estimate->GetKind(&kind));
  // The kind is a set of bits, so one bit is tested and others may be set beside it.
  EXPECT_TRUE(kind & kIsStreet);
}

// What it names by the way from its folder: its locators and its own data.
TEST_P(RealBroker, IsMovedWithoutThem) {
  String data = data_.folder;
  // Rewrites the text in place, from a full path to one that starts at the broker's folder.
  ASSERT_TRUE(MakeRelativePath(&data, town_.folder / u""));
  set->SetProperty(u"BrokerDataFolder", Variant(data));
  ASSERT_TRUE(WriteWholeFile(town_.folder / u"Kinds.xml",
                             R"(<categories><category name="Address"/></categories>)"));
  set->SetProperty(u"CategoryPath", Variant(u"Kinds.xml"));
  set->SetProperty(u"Category.Address", Variant(u"Address"));
  set->SetProperty(u"UseRelativePaths", Variant(u"True"));
  // Has to come after all the properties above, as the copy is made from the stored file.
  Store();
  ASSERT_TRUE(CreateFolder(town_.folder / u"new"));
  const auto place = LocatorWorkspace::Open(town_.folder / u"new");
  ComPtr<ILocatorName> name;
  VARIANT_BOOL move = VARIANT_TRUE;
  ASSERT_EQ(S_OK, town_.workspace->GetLocatorName(u"Town", name.Out()));
  ASSERT_EQ(S_OK, MakeObject<LocatorManager>()->CopyLocator(name.Get(), place.Get(), &move, nullptr,
                                                            nullptr));
  // The flag goes in by address and is read again: it must still be true after the copy.
  EXPECT_TRUE(move);
  // From here on Ask opens the copy in "new", which must find both locators and the data from its
  // own folder.
  town_.workspace = place;
  ExpectAnswers();
}

TEST_P(RealBroker, TablesGetTheAnswersOfSingleRequests) {
  // The last answer is the status "U" and two empty fields, each still preceded by its blank,
  // hence the two blanks at the end.
  const std::vector<std::pair<const char16_t*, std::string>> addresses = {
      {u"120 N Main St, Springfield", "M North 120 N MAIN ST, Springfield, MA 01101"},
      {u"12 Oak Ave, Newton", "M SouthOfTheRiverside 12 OAK AVE, Newton, MA 02458"},
      {u"12 Elm Street, Newton", "M SouthOfTheRiverside 12 ELM STREET, Newton, MA 02458"},
      {u"12 Nowhere Rd", "U  "}};
  // Stores the current properties and opens the broker anew, so each stage tests what was set and
  // added before it. An ASSERT that fails in here leaves just this function, and the later stages
  // still run.
  const auto expect_answers = [&](const char* with) {
    SCOPED_TRACE(with);
    Store();
    const auto broker = town_.OpenAs<IBatchGeocoding2>(u"Town");
    ASSERT_TRUE(broker);
    ComPtr<IFields> fields;
    ASSERT_EQ(S_OK, broker.As<IAddressGeocoding>()->GetMatchFields(fields.Out()));
    const StringArray names = ListFieldNames(fields.Get());
    std::vector<HostRows::Row> rows;
    std::vector<std::string> expected;
    // 50 rounds of four addresses make 200 rows, so the same addresses come back many times within
    // one batch.
    for (int i = 0; i < 50; ++i) {
      for (const auto& [line, answer] : addresses) {
        rows.push_back({Variant(line)});
        expected.push_back(answer);
      }
    }
    const auto answered = MakeObject<Answered>(
        fields, std::vector<const char16_t*>{u"Status", u"Loc_name", u"Match_addr"});
    ASSERT_EQ(S_OK, broker->MatchRowBatch2(
                        MakeObject<HostRows>(MakeFields({{u"Line", kFieldText, 200}}), rows).Get(),
                        u"Line", nullptr, answered.Get(), Join(names, u",").c_str(),
                        NewPropertySet().Get(), nullptr));
    // Rows may be answered in any order, yet each answer has to come as often as its address was
    // sent, 50 times.
    EXPECT_THAT(answered->rows, testing::UnorderedElementsAreArray(expected));
  };
  expect_answers("words");
  data_.AddGlobal();
  expect_answers("phrases");
  // Properties stay in set from stage to stage: the heuristic with its threshold of 80 holds for
  // two stages, until it is switched off before the parallel sending.
  set->SetProperty(u"UseBrokerHeuristic", Variant(u"True"));
  set->SetProperty(u"BrokerHeuristicThreshold", Variant(80));
  expect_answers("no leader");
  data_.AddAddress("<grammar><section desc='Valid street types'><alt>ST</alt></section></grammar>",
                   {u"N MAIN ST", u"ELM STREET", u"OAK AVE"}, {u"ST", u"STREET", u"AVE"},
                   {u"01101", u"02458"});
  // This also stays in force for the last stage.
  set->SetProperty(u"BrokerMatcherVersion", Variant(260));
  expect_answers("no leader, addresses");
  set->SetProperty(u"UseBrokerHeuristic", Variant(u"False"));
  set->SetProperty(u"BrokerUseParralelSendings", Variant(u"True"));
  expect_answers("parallel sending");
}

// The package is made and moved, then the three locators and the data folder are deleted. Answers
// can then come from nothing but the package, and a path that still led to the old places would
// fail.
TEST_P(RealBroker, IsPackagedWithItsLocatorsAndTheirWords) {
  ComPtr<ILocatorName> name;
  ComPtr<IEnumBSTR> packaged;
  ASSERT_TRUE(CreateFolder(town_.folder / u"package"));
  ASSERT_EQ(S_OK, town_.workspace->GetLocatorName(u"Town", name.Out()));
  ASSERT_EQ(S_OK, MakeObject<LocatorManager>()->PackageLocatorStrings(
                      name.Get(), (town_.folder / u"package").c_str(), VARIANT_FALSE, nullptr,
                      nullptr, packaged.Out()));
  // Moving it before it is opened shows that the package holds no full path to the folder where it
  // was written.
  ASSERT_TRUE(MoveFile(town_.folder / u"package", town_.folder / u"moved", false));
  for (const char16_t* locator : {u"Town", u"North", u"South"}) {
    EXPECT_EQ(S_OK, town_.workspace->DeleteLocator(locator));
  }
  std::filesystem::remove_all(NativePath(data_.folder));
  town_.workspace = LocatorWorkspace::Open(town_.folder / u"moved/v101");
  ExpectAnswers();
}

// Nobody else gets into the folder, and the broker works in the name of its maker.
TEST_P(RealBroker, OfAColleagueIsCopiedIntoAClosedFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  ASSERT_TRUE(CreateFolder(town_.folder / u"closed"));
  // Others may read the town's folder and the data but cannot enter the closed one, which belongs
  // to root.
  for (const auto& [folder, rights] : {std::pair(town_.folder / u"", 0755),
                                       {data_.folder, 0755},
                                       {town_.folder / u"closed", 0700}}) {
    ASSERT_EQ(0, chmod(NativePath(folder).c_str(), rights));
  }
  // Gives away the files that lie directly in the folder. The folder itself keeps its owner.
  for (const auto& file : std::filesystem::directory_iterator(NativePath(town_.folder / u""))) {
    if (file.is_regular_file()) ASSERT_EQ(0, chown(file.path().c_str(), 65534, 65534));
  }
  const auto manager = MakeObject<LocatorManager>();
  const auto server = MakeObject<TestServer>();
  // Kept because town_.workspace is switched to the package before the test ends, while the name
  // still belongs to the first workspace.
  const ComPtr<LocatorWorkspace> source = town_.workspace;
  ComPtr<ILocatorName> name, copy;
  ComPtr<IEnumBSTR> packaged;
  ASSERT_EQ(S_OK, source->GetLocatorName(u"Town", name.Out()));
  EXPECT_EQ(S_OK, manager->PackageLocatorStrings(name.Get(), (town_.folder / u"closed").c_str(),
                                                 VARIANT_FALSE, nullptr, nullptr, packaged.Out()))
      << ToUtf8(TakeErrorText());
  town_.workspace = LocatorWorkspace::Open(town_.folder / u"closed/v101");
  ExpectAnswers();
  // The second copy is made from the original name again, not from the package, so the two ways of
  // copying are tested apart.
  EXPECT_EQ(S_OK,
            manager->CopyCompositeParticipants(name.Get(), server.Get(),
                                               (town_.folder / u"closed/copy").c_str(), copy.Out()))
      << ToUtf8(TakeErrorText());
  town_.workspace = LocatorWorkspace::Open(town_.folder / u"closed/copy");
  ExpectAnswers();
}

// ---- Another process that ranks ----------------------------------------------------------------

ComPtr<IPropertySet> TableNames(const std::string& of_test) {
  // Each value is the property's own name followed by the text of the test. The six names thus
  // differ from one another, and two processes that are given the same text arrive at the same
  // names.
  const ComPtr<IPropertySet> names = NewPropertySet();
  for (const char16_t* name :
       {u"InputTableName", u"InputTableAccessSeparatorName", u"InputTableContentIndicatorName",
        u"OutputTableName", u"OutputTableNameForTokens", u"OutputTablesAccessSeparatorName"}) {
    names->SetProperty(name, Variant(Format(u"%s %s", name, of_test)));
  }
  return names;
}

// The prefix keeps this out of normal runs. It is the body of the second process, which the test
// below starts by this name.
TEST(DISABLED_RankingProcess, Serve) {
  if (!getenv("VREL_NAMES")) GTEST_SKIP() << "only for the test below";
  // Serving has no end of its own here, so the process is tied to the life of the one that started
  // it.
  EndWithParent();
  const ComPtr<IPropertySet> properties = TableNames(getenv("VREL_NAMES"));
  const Variant folder(ToWide(getenv("VREL_DATA")));
  properties->SetProperty(u"BrokerDataFolder", folder);
  properties->SetProperty(u"DefaultPath", folder);
  properties->SetProperty(u"RankedLocatorsLimit", Variant(5));
  RankingTableNames names;
  RequestRater rater;
  RankingServer server;
  ASSERT_EQ(S_OK, RankingTableNames::Read(properties.Get(), &names));
  ASSERT_EQ(S_OK, rater.Load(properties.Get(), {}));
  ASSERT_EQ(S_OK, server.Open(names));
  // Said after the data are loaded and the tables are open: the parent waits for this word before
  // it asks anything.
  Say("ready");
  // The function holds rater by reference, so rater has to live as long as Serve runs.
  server.Serve([&](const SharedRequestRow& request, RankingServer::Answer* answer) {
    return rater.Rate(request, answer);
  });
}

TEST_P(RealBroker, GetsTheSameAnswersWhenAnotherProcessRanks) {
  // A named mutex makes the runs wait for one another, also across processes. The wait has no time
  // limit.
  HmMutex in_turn(u"vrelLocation tests of the broker service");
  HmKernel::Wait(in_turn, HmKernel::kInfinite);
  // The process number keeps the table names apart from those of another run on the same machine.
  const std::string names = "real broker " + std::to_string(getpid());
  PropertySetIterator all;
  ASSERT_EQ(S_OK, all.Load(TableNames(names).Get()));
  // The broker gets the same table names as the ranking process, which builds them from the same
  // text in VREL_NAMES.
  for (size_t i = 0; i < all.Names().size(); ++i) {
    set->SetProperty(all.Names()[i], Variant(all.Values()[i]));
  }
  set->SetProperty(u"UseSeparateBroker", Variant(u"True"));
  Store();
  // The process may be started later: who lists a folder opens its locators.
  const auto begin = std::chrono::steady_clock::now();
  // The broker is opened while the ranking process does not exist yet. This has to succeed, and in
  // less than four minutes.
  const auto broker = town_.OpenAs<ILocatorMatcher>(u"Town");
  ASSERT_TRUE(broker);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::minutes(4));
  OtherProcess process("DISABLED_RankingProcess.Serve",
                       {{"VREL_NAMES", names}, {"VREL_DATA", ToUtf8(data_.folder)}});
  ASSERT_EQ("ready", process.Hear());
  ExpectAnswers();

  ComPtr<IMatchesCollection> ratings;
  int32_t count = 0;
  BString name;
  ASSERT_EQ(S_OK, broker->RateLocators3(NewRequest({{u"Line", u"Oak Ave"}}).Get(), ratings.Out()));
  ASSERT_EQ(S_OK, ratings->GetMatchCount(&count));
  ASSERT_EQ(count, 2);
  ASSERT_EQ(S_OK, ratings->GetMatchName(1, name.Out()));
  // The whole key must come back although it is longer than what the ranking process passes on, so
  // the broker has to supply it from its own list. It stands at 1, its position in CL.Locator,
  // although OAK AVE is a street of this locator alone.
  EXPECT_EQ(name, kSouthKey);
}

}  // namespace

}  // namespace Vrel
