/*
 * Checks suggestions through their COM interfaces, from a property set with the request to an
 * array of property sets with the answers. The fixture writes two small town indexes to disk. Most
 * tests let a CompletingLocator open them from its settings, which must succeed before it can
 * suggest; others hand an index that is already open to a Completer. A test that changes labels
 * has to write the index again and make a new locator or completer to see them. Beyond the
 * answers, the tests cover threads, unreadable files, reads that fail halfway and the merging of
 * category trees.
 */
#include "suggest/completer.h"

#include <gmock/gmock.h>

#include <thread>

#include "index/search/gg_data_manager.h"
#include "interfaces/index/search/data_manager.h"
#include "memory_storage.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "new_set.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"
#include "suggest/completing_locator.h"
#include "suggest/town_index.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Properties = std::vector<std::pair<const char16_t*, Variant>>;

// Gives "absent" for a missing property, which keeps it apart from an empty one. Numbers come as
// text, so a rank of 5 is compared with "5".
String TextOf(const ComPtr<IPropertySet>& set, const char16_t* name) {
  String text;
  GetPropertyAsString(set.Get(), name, &text, u"absent");
  return text;
}

// Returns one property of each row in the order of the answer, so that tests can compare order and
// content at once. A failed call is recorded and does not stop the test.
StringArray Suggest(ICompleter* completer, const Properties& request,
                    const char16_t* name = u"Text") {
  ComPtr<IArray> rows;
  EXPECT_EQ(S_OK, completer->Suggest(NewSet(request).Get(), rows.Out()));
  StringArray texts;
  for (const auto& row : ElementsOf<IPropertySet>(rows.Get())) texts.push_back(TextOf(row, name));
  return texts;
}

// Here x is the longitude and comes first, while the places of the labels have the latitude first:
// Portland in Maine is {43.66, -70.25} there and about (-70.25, 43.67) here.
ComPtr<IPoint> PointInDegrees(double x, double y) {
  return MakePoint(x, y, CreateWgs84SpatialReference().Get());
}

ComPtr<IEnvelope> MakeBox(double west, double south, double east, double north) {
  return MakeEnvelope(west, south, east, north, CreateWgs84SpatialReference().Get());
}

// Places of two countries, each in an index of its own.
class Places : public testing::Test {
 protected:
  Places() {
    // Without addresses the labels are places only. A lower rank is the better one: for "port" the
    // ranks 5, 9 and 20 come in this order, although the last is from the other index.
    first_.has_addresses = second_.has_addresses = false;
    first_.labels = {{.text = u"Portland, Maine, USA", .places = {{43.66, -70.25}}, .rank = 9},
                     {.text = u"Portland, Oregon, USA", .places = {{45.52, -122.68}}, .rank = 5},
                     {.text = u"Salem, Oregon, USA", .places = {{44.94, -123.04}}, .rank = 8}};
    second_.labels = {{.text = u"Zürich, CHE", .places = {{47.37, 8.54}}, .rank = 5},
                      {.text = u"Port, CHE", .places = {{47.11, 7.25}}, .rank = 20}};
    first_.Write();
    second_.Write();
  }
  ComPtr<IPropertySet> LocatorSettings(const Properties& more = {}) const {
    // Names three parts, but C has no LocWks. It is passed over, and the locator still opens with
    // A and B.
    ComPtr<IPropertySet> settings =
        NewSet({{u"DefaultPath", first_.Path()},
                {u"SafeLocatorName", u"Town"},
                {u"CL.Locator", Variant::Array(MakeTexts({u"A", u"B", u"C"}))},
                {u"CL.A.LocWks", first_.Path()},
                {u"CL.B.LocWks", second_.Path()}});
    // Set after the defaults, so that a test can replace one of them by using its name again.
    for (const auto& [name, value] : more) settings->SetProperty(name, value);
    return settings;
  }
  // Detach gives up the array, so the temporary does not destroy it. The caller must hand the
  // pointer to an owner; the tests put it into Variant::Array.
  static SAFEARRAY* MakeTexts(const StringArray& texts) {
    return StringArrayToSafeArray(texts).Detach().parray;
  }

  TownIndex first_, second_;
};

TEST_F(Places, AreFoundInAllIndexes) {
  const auto locator = MakeObject<CompletingLocator>();
  ComPtr<IArray> none;
  // A locator without settings has no index to ask and must say so.
  EXPECT_EQ(E_FAIL, locator->Suggest(NewPropertySet().Get(), none.Out()));
  ASSERT_EQ(S_OK, locator->SetProperties(LocatorSettings().Get()));
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"port"}}),
              ElementsAre(u"Portland, Oregon, USA", u"Portland, Maine, USA", u"Port, CHE"));
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"zurich"}}), ElementsAre(u"Zürich, CHE"));
  // The short form "me" stands for Maine, which leaves out the Portland in Oregon although its
  // rank is better.
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"portland me"}}),
              ElementsAre(u"Portland, Maine, USA"));
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"port"}, {u"maxSuggestions", 1}}, u"Rank"),
              ElementsAre(u"5"));
  // Near ones come first.
  EXPECT_THAT(
      Suggest(locator.Get(), {{u"text", u"port"}, {u"location", PointInDegrees(7.25, 47.1)}}),
      testing::Contains(u"Port, CHE"));
  // The place is about a hundredth of a degree from the Portland in Maine, which outweighs the
  // better rank of the one in Oregon.
  EXPECT_EQ(Suggest(locator.Get(),
                    {{u"text", u"portland"}, {u"location", PointInDegrees(-70.25, 43.67)}})[0],
            u"Portland, Maine, USA");
  // The box spans the longitudes -80 to -60. Of the three matches only the one at -70.25 lies in
  // it; the others are at -122.68 and 7.25.
  EXPECT_THAT(
      Suggest(locator.Get(), {{u"text", u"port"}, {u"searchExtent", MakeBox(-80, 40, -60, 50)}}),
      ElementsAre(u"Portland, Maine, USA"));

  String key = Suggest(locator.Get(), {{u"text", u"zur"}}, u"magicKey")[0];
  MagicKeyRecord record;
  MagicKey::Decode(key, &record);
  // Zürich is from the second index, yet the key has the SafeLocatorName of the whole locator. The
  // input is kept as typed, and the first row has the sequence 1.
  EXPECT_EQ(record.source_name, u"Town");
  EXPECT_EQ(record.user_input, u"zur");
  EXPECT_EQ(record.sequence, 1);
}

TEST_F(Places, KeepTheirAnswersOnManyThreads) {
  // Each answers one request at a time, and both read one index.
  const ComPtr<CompletingLocator> locators[] = {MakeObject<CompletingLocator>(),
                                                MakeObject<CompletingLocator>()};
  for (const auto& locator : locators) {
    ASSERT_EQ(S_OK, locator->SetProperties(LocatorSettings().Get()));
  }
  const char16_t* inputs[] = {u"port", u"salem", u"zu", u"portland me"};
  StringArray expected[4];
  // Asked before any thread starts, and only read afterwards, so the threads may share these
  // arrays without a lock.
  for (int i = 0; i < 4; ++i) expected[i] = Suggest(locators[0].Get(), {{u"text", inputs[i]}});
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // The number i is copied because the loop goes on changing it. Four threads share each
    // locator, and i + k lets neighbouring threads start with different inputs, so an answer that
    // got mixed up would show as another text.
    threads.emplace_back([&, i] {
      for (int k = 0; k < 25; ++k) {
        EXPECT_EQ(Suggest(locators[i % 2].Get(), {{u"text", inputs[(i + k) % 4]}}),
                  expected[(i + k) % 4]);
      }
    });
  }
  // The threads use locators, inputs and expected by reference, so they must end before these go
  // out of scope.
  for (std::thread& thread : threads) thread.join();
}

TEST_F(Places, AreNotSuggestedByHalfALocator) {
  const auto locator = MakeObject<CompletingLocator>();
  // One empty file in the second index is enough to refuse the whole locator, though the first
  // index is intact. The file stays empty for the rest of the test.
  WriteBytes(second_.folder() / u"Labels.lfo", "");
  EXPECT_EQ(kIndexUnreadable, locator->SetProperties(LocatorSettings().Get()));
  const std::string path = ToUtf8(second_.Path());
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(path.substr(path.rfind('/'))));
  // A small file could name one index very often.
  const Variant names = Variant::Array(MakeTexts(StringArray(301, u"A")));
  // The list holds only A, so the damaged second index plays no part, and the count of 301 alone
  // is refused.
  EXPECT_EQ(E_INVALIDARG, locator->SetProperties(LocatorSettings({{u"CL.Locator", names}}).Get()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("more than 300 times"));
  // A stands before B in the list, so its missing folder is reported and not the damaged index of
  // B.
  EXPECT_EQ(E_FAIL, locator->SetProperties(LocatorSettings({{u"CL.A.LocWks", u"else"}}).Get()));
  EXPECT_THAT(ToUtf8(TakeErrorText()),
              testing::HasSubstr("/else cannot be read. There is no such folder."));
  EXPECT_EQ(E_INVALIDARG, locator->SetProperties(LocatorSettings({{u"DefaultPath", 1}}).Get()));
  // A single text is taken as a list of one name. X has no LocWks, and here, unlike with C above,
  // no other part is left to open.
  EXPECT_EQ(E_UNEXPECTED, locator->SetProperties(LocatorSettings({{u"CL.Locator", u"X"}}).Get()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("CL.X.LocWks"));
  ComPtr<IArray> rows;
  // None of the failed calls may leave a locator that answers from the part it could open.
  EXPECT_EQ(E_FAIL, locator->Suggest(NewSet({{u"text", u"a"}}).Get(), rows.Out()));
}

TEST_F(Places, AreReadAnewAfterTheirIndexHasChanged) {
  // Stays alive to the end, so whatever an open locator may keep of the old files is still there
  // when the new one reads them.
  const auto old = MakeObject<CompletingLocator>();
  ASSERT_EQ(S_OK, old->SetProperties(LocatorSettings().Get()));
  second_.labels = {{.text = u"Bern, CHE", .places = {{46.95, 7.45}}, .rank = 5}};
  second_.Write();
  const auto locator = MakeObject<CompletingLocator>();
  ASSERT_EQ(S_OK, locator->SetProperties(LocatorSettings().Get()));
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"bern"}}), ElementsAre(u"Bern, CHE"));
  EXPECT_THAT(Suggest(locator.Get(), {{u"text", u"zur"}}), IsEmpty());
}

// On Fiji, whose islands lie on both sides of the 180th meridian.
TEST_F(Places, AreNearAcrossThe180thMeridian) {
  first_.labels = {{.text = u"Salia, Cakaudrove, FJ", .places = {{-16.8, 179.99}}, .rank = 20},
                   {.text = u"Levuka, Eastern, FJ", .places = {{-18.067, 179.317}}, .rank = 20},
                   {.text = u"Tubou, Eastern, FJ", .places = {{-18.237, -178.812}}, .rank = 20},
                   {.text = u"Suva, Central, FJ", .places = {{-18.14, 178.44}}, .rank = 10}};
  // These twenty have the rank 19 and would stand before the Salia of rank 20 if nearness did not
  // count across the meridian.
  for (int i = 0; i < 20; ++i) {
    first_.labels.push_back(
        {.text = Format(u"Salia, Region %u, XX", i), .places = {{i * 2.0, 10.0 + i}}, .rank = 19});
  }
  first_.Write();
  const auto locator = MakeObject<CompletingLocator>();
  ASSERT_EQ(S_OK,
            locator->SetProperties(
                NewSet({{u"DefaultPath", first_.Path()}, {u"SafeLocatorName", u"Town"}}).Get()));
  // All three are the same meridian: 540.01 - 360 = 180.01, and 180.01 - 360 = -179.99. From
  // 179.99 that is 0.02 degrees, at this latitude about 2.1 km, which gives the 2128 metres below.
  for (const double x : {-179.99, 180.01, 540.01}) {  // maps turn around the world
    const Properties near = {{u"text", u"salia"}, {u"location", PointInDegrees(x, -16.8)}};
    EXPECT_EQ(Suggest(locator.Get(), near)[0], u"Salia, Cakaudrove, FJ") << x;
    EXPECT_EQ(Suggest(locator.Get(), near, u"Proximity")[0], u"2128") << x;
  }
  const auto within = [&](const char16_t* text, const ComPtr<IEnvelope>& box) {
    return Suggest(locator.Get(), {{u"text", text}, {u"searchExtent", box}});
  };
  // An east edge of 182 means -178, so Tubou at -178.812, or 181.188, lies inside. Suva at 178.44
  // is too far west, and Salia at -16.8 too far north. The second box is wider than the earth and
  // must not turn into a narrow one.
  const ComPtr<IEnvelope> islands = MakeBox(179, -19, 182, -17),
                          world = MakeBox(-200, -90, 200, 90);
  for (const auto& [text, is_inside] :
       {std::pair{u"levuka", true}, {u"tubou", true}, {u"suva", false}, {u"salia", false}}) {
    // The bool counts as 1 or 0, so this asks for exactly one row inside and none outside.
    EXPECT_EQ(within(text, islands).size(), is_inside) << ToUtf8(text);
    EXPECT_FALSE(within(text, world).empty()) << ToUtf8(text);
  }
}

// The way of a file-based locator.
TEST_F(Places, AreFoundInAnOpenIndex) {
  auto files = MakeEngineObject<CCompoundFileFactory>();
  // The order matters: the factory needs its storage before the index can load its directory, and
  // the completer gets both already open.
  files->Init(MakeObject<LE::FolderStorageOpener>(first_.Path()).Get());
  auto index = MakeEngineObject<CGGDataManager>();
  index->LoadIndexDirectory(files);
  const auto definition = MakeDefinition(first_.Definition());
  const auto completer = MakeObject<Completer>();
  ComPtr<IArray> rows;
  EXPECT_EQ(E_UNEXPECTED, completer->Suggest(NewPropertySet().Get(), rows.Out()));
  // Only the missing definition is refused. The last argument is null in the next call as well,
  // which succeeds, also after this failure.
  EXPECT_EQ(E_POINTER, completer->Init(index, files, nullptr, nullptr));
  ASSERT_EQ(S_OK, completer->Init(index, files, definition.Get(), nullptr));

  const Variant portland(u"portland"), nothing = Variant::Null();
  // Rows carry a rank only when extendedResults is set.
  EXPECT_THAT(Suggest(completer.Get(), {{u"text", portland}}, u"Rank"),
              ElementsAre(u"absent", u"absent"));
  EXPECT_THAT(Suggest(completer.Get(), {{u"text", portland}, {u"extendedResults", true}}, u"Rank"),
              ElementsAre(u"5", u"9"));
  // Null counts as not given, and so does a maxSuggestions of -1, while 0 asks for no rows.
  // Integers of other types are taken, but a text in place of a number fails, as does a number in
  // place of a text.
  const struct {
    Properties request;
    HRESULT result;
    // The length limit shows in the last but two and the next case: "portland" has 8 characters,
    // so 120 blanks make 128, which is answered, and 121 make 129, which gives no rows but no
    // error either.
    int32_t rows;
  } cases[] = {
      {{{u"Single Line Input", portland}}, S_OK, 2},
      {{{u"text", portland}, {u"maxSuggestions", -1}}, S_OK, 2},
      {{{u"text", portland}, {u"maxSuggestions", 0}}, S_OK, 0},
      {{{u"text", portland}, {u"maxSuggestions", 1u}}, S_OK, 1},
      {{{u"text", portland}, {u"maxSuggestions", uint64_t{1}}}, S_OK, 1},
      {{{u"text", portland}, {u"maxSuggestions", u"3"}}, E_FAIL, 0},
      {{{u"text", 7}}, E_FAIL, 0},
      {{{u"text", portland}, {u"location", u"here"}}, E_FAIL, 0},
      {{{u"text", portland}, {u"location", nothing}, {u"searchExtent", nothing}}, S_OK, 2},
      {{{u"text", portland}, {u"category", nothing}}, S_OK, 2},
      {{{u"text", portland}, {u"category", u"Food"}}, S_OK, 0},
      {{{u"text", u"portland\tme\n"}}, S_OK, 1},
      {{{u"text", Variant(u"portland" + String(120, u' '))}}, S_OK, 2},
      {{{u"text", Variant(u"portland" + String(121, u' '))}}, S_OK, 0},
      {{}, S_OK, 0},
  };
  for (const auto& each : cases) {
    ComPtr<IArray> found;
    EXPECT_EQ(each.result, completer->Suggest(NewSet(each.request).Get(), found.Out()));
    EXPECT_EQ(each.rows, CountOf(found.Get()));
  }
}

// One read after the other fails, first at the opening and then at requests and picks. Each time the
// completer must say so, or answer as ever; and so it does when reads work again.
TEST_F(Places, AreNeverMissingAfterAFailedRead) {
  for (int i = 0; i < 20000; ++i) {  // so many that most is read only when it is needed
    const GeoPoint place = {40, -82 + i % 1000 * 0.05};
    first_.labels.push_back({.text = Format(u"Avon %d, Ohio, USA", i), .places = {place}});
  }
  // One request asks for the country USA, so the labels need it to be found.
  for (TownLabel& label : first_.labels) label.country = u"USA";
  first_.Write();
  first_.WriteCollection(u"Categories", {{u"City", 3}});
  // Holds a copy of the files in memory, where the number of reads that succeed can be set. A
  // value of -1 sets no limit.
  const auto storage = MakeObject<MemoryStorageOpener>();
  for (const auto& file : std::filesystem::directory_iterator(first_.folder().Native())) {
    storage->files[file.path().filename()] = FileBytes(ToWide(file.path().string()));
  }
  const auto definition = MakeDefinition(first_.Definition());
  const auto open = [&](int good_reads) {
    auto files = MakeEngineObject<CCompoundFileFactory>();
    auto index = MakeEngineObject<CGGDataManager>();
    files->Init(storage.Get());
    index->LoadIndexDirectory(files);
    auto completer = MakeObject<Completer>();
    // Set only now, so that loading the directory is not counted and the failures fall into Init.
    storage->good_reads = good_reads;
    if (Failed(completer->Init(index, files, definition.Get(), nullptr))) completer.Reset();
    index->SetMemoryBudget(0);
    return completer;
  };

  const Properties requests[] = {
      {{u"text", u"portland"}},
      {{u"text", u"portland or"}, {u"location", PointInDegrees(-122, 45)}, {u"distance", 90000.0}},
      {{u"text", u"salem"}, {u"CountryCode", u"USA"}},
      {{u"text", u"cit"}}};
  // Joins the answers to all requests and the records found into one text, so that a single
  // missing row shows. The one error it takes for an honest failure is kIndexUnreadable; another
  // one is recorded as a test failure.
  const auto ask = [&](Completer& completer) -> std::string {
    std::string answers;
    for (const Properties& request : requests) {
      ComPtr<IArray> rows;
      const HRESULT hr = completer.Suggest(NewSet(request).Get(), rows.Out());
      if (hr == kIndexUnreadable) return "failed";
      EXPECT_EQ(hr, S_OK);
      for (const auto& row : ElementsOf<IPropertySet>(rows.Get()))
        answers += ToUtf8(TextOf(row, u"Text")) + "; ";
    }
    std::vector<uint32_t> records;
    const HRESULT hr = completer.FindRecords(u"Salem, Oregon, USA", &records);
    if (hr == kIndexUnreadable) return "failed";
    for (const uint32_t record : records) answers += std::to_string(record);
    return answers;
  };
  // The record 1002 is that of the third label, as records count from 1000.
  const std::string expected =
      "Portland, Oregon, USA; Portland, Maine, USA; Portland, Oregon, USA; Salem, Oregon, USA; "
      "City; 1002";
  ASSERT_EQ(ask(*open(-1)), expected);

  int refused = 0, failed = 0, left = -1;  // of the good reads
  for (int good_reads = 0; left < 0; good_reads += 9) {
    const ComPtr<Completer> completer = open(good_reads);
    // What is left over tells whether the limit was reached. The loop goes on while it is negative
    // and ends with the first run that had reads to spare. The limit is lifted before the
    // questions, so a completer that did open must answer in full.
    left = std::exchange(storage->good_reads, -1);
    refused += !completer;
    if (completer) {
      EXPECT_EQ(ask(*completer), expected) << good_reads;
    }
  }
  // The first loop ended with a value of 0 or more, which would keep the second from running at
  // all.
  left = -1;
  for (int good_reads = 0; left < 0; ++good_reads) {
    const ComPtr<Completer> completer = open(-1);
    // Here the index opens without trouble, and the reads begin to fail only while it answers.
    storage->good_reads = good_reads;
    const std::string answers = ask(*completer);
    left = std::exchange(storage->good_reads, -1);
    failed += answers == "failed";
    if (answers != "failed") {
      EXPECT_EQ(answers, expected) << good_reads;
    }
    // The same completer is asked again with working reads. A part that failed to load must not be
    // remembered as empty.
    EXPECT_EQ(ask(*completer), expected) << good_reads;
  }
  // Guards the test itself: without enough refusals the limits would not have hit the reads in
  // question.
  EXPECT_GT(refused, 5);
  EXPECT_GT(failed, 5);
}

TEST_F(Places, HaveTheirCategoriesAsATree) {
  first_.others =
      u"<categories><category name='Food'><category name='Cafe'/><category name='Restaurant'>"
      u"<category name='Pizza'/></category></category></categories>";
  second_.others =
      u"<categories><category name='Cafe'><category name='Food'/></category>"
      u"</categories>";
  first_.Write();
  second_.Write();
  const auto locator = MakeObject<CompletingLocator>();
  // B has a ConfigPath of its own, because its categories are defined in the folder of the second
  // index.
  ASSERT_EQ(S_OK, locator->SetProperties(LocatorSettings({{u"CL.A.Category", u"Food"},
                                                          {u"CL.B.Category", u"Cafe"},
                                                          {u"CL.B.ConfigPath", second_.Path()}})
                                             .Get()));
  ComPtr<IArray> tree;
  ASSERT_EQ(S_OK, locator->GetCategoryHierarchy(tree.Out()));
  // The lambda calls itself and so needs a variable with a named type. Each name is followed by a
  // space, also the last one before a bracket, which explains "PIZZA ) ".
  const std::function<String(const ComPtr<IArray>&)> show = [&](const ComPtr<IArray>& nodes) {
    String text;
    for (const auto& node : ElementsOf<IPropertySet>(nodes.Get())) {
      Variant below;
      text += TextOf(node, u"name");
      if (node->GetProperty(u"categories", below.Out()) == S_OK) {
        text += u"(" + show(QueryFor<IArray>(below.Get().punkVal)) + u")";
      }
      text += u" ";
    }
    return text;
  };
  // Each stands below the other in one of the indexes.
  EXPECT_EQ(show(tree), u"FOOD(CAFE RESTAURANT(PIZZA ) ) CAFE(FOOD(RESTAURANT(PIZZA ) ) ) ");
}

}  // namespace

}  // namespace Vrel
