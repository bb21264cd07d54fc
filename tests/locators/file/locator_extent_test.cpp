// What a host learns of a locator, keeps of it and takes out of it.
#include <gmock/gmock.h>

#include <thread>

#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "locators/file/file_locator_test.h"
#include "module/values/variants.h"
#include "platform/data/metadata.h"

namespace Vrel {

namespace {

// Its tests cut parts out of a locator, ask what it covers and save its settings. The table has
// streets near longitude -72.59 and one near -70, so an area can take in the one side without the
// other.
class LocatorExtent : public FileLocatorTest {
 protected:
  // LAKE AVE lies far in the east of the others.
  void AddStreetsFarApart(const std::function<void(String*)>& change = {}) {
    // `change` may edit the definition before the locator is built from it.
    std::vector<Street> streets(std::begin(kStreets), std::end(kStreets));
    streets.push_back({u"LAKE AVE", u"", u"LAKE", u"AVE", 2, 98, 0, 0, {-70.0, 42.1, -69.9, 42.1}});
    CreateStreetTable(folder / u"town.gpkg", u"Streets", streets);
    AddStreets(u"Streets", change);
  }
  // The numbers are in the units of `reference`, degrees unless another system is named.
  static ComPtr<IEnvelope> NewArea(double x_min, double y_min, double x_max, double y_max,
                                   const char16_t* reference = kWgs84Text) {
    const ComPtr<ISpatialReference> system = MakeSpatialReference(reference);
    return MakeEnvelope(x_min, y_min, x_max, y_max, system.Get());
  }
  // Opens the folder as a workspace of its own, where an extract keeps the name Streets. An empty
  // folder name leads back to the whole locator. If nothing can be opened, the answer is an empty
  // text.
  String StatusIn(const char16_t* extract_folder, const char16_t* line) {
    const ComPtr<LocatorWorkspace> target = LocatorWorkspace::Open(folder / extract_folder);
    ComPtr<ILocator> locator;
    EXPECT_EQ(S_OK, target->GetLocator(u"Streets", locator.Out()));
    return locator ? TextOf(Geocode(locator.As<IAddressGeocoding>().Get(), line).Get(), u"Status")
                   : String();
  }
};

TEST_F(LocatorExtent, APartBecomesALocatorOfItsOwn) {
  AddStreetsFarApart([](String* definition) {
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name=\"UseSuggestions\">false</prop>"
                       u"<prop name=\"StorageSegmentSizeKB\">1</prop>");
  });
  for (const char16_t* name : {u"part", u"none", u"metric"}) CreateFolder(folder / name);
  const auto locator = OpenAs<ILocatorExtraction2>();
  // Longitudes -73 to -72 hold the streets near -72.59, but not LAKE AVE at -70.
  const auto west = NewArea(-73, 42, -72, 43);
  ASSERT_EQ(S_OK, locator->ExtractByArea(west.Get(), nullptr, (folder / u"part").c_str()));
  EXPECT_EQ(u"M", StatusIn(u"part", u"120 N Main St"));
  EXPECT_EQ(u"U", StatusIn(u"part", u"8 Lake Ave"));
  // A place in other coordinates is the same place.
  ASSERT_EQ(S_OK, locator->ExtractByShape(
                      NewArea(-7850000, 5100000, -7750000, 5300000, u"EPSG:3857").Get(), nullptr,
                      (folder / u"metric").c_str()));
  // In degrees, x from -7850000 to -7750000 is about -70.52 to -69.62. That holds LAKE AVE from
  // -70 to -69.9 and leaves the others out, the reverse of the first extract.
  EXPECT_EQ(u"U", StatusIn(u"metric", u"120 N Main St"));
  EXPECT_EQ(u"M", StatusIn(u"metric", u"8 Lake Ave"));

  // Where one of that name lies already, its own folder too, nothing is touched.
  for (const char16_t* taken : {u"part", u""}) {
    EXPECT_EQ(kLocatorExists,
              locator->ExtractByArea(west.Get(), nullptr, (folder / taken).c_str()));
  }
  // The whole locator still knows the eastern street, so the refused extract has not replaced it
  // with the western part.
  EXPECT_EQ(u"M", StatusIn(u"", u"8 Lake Ave"));
  EXPECT_EQ(u"M", StatusIn(u"part", u"120 N Main St"));

  // No street lies in this area. That is S_FALSE, a success code, so a caller who only tests for
  // failure would expect files that are not there.
  EXPECT_EQ(S_FALSE, locator->ExtractByArea(NewArea(10, 10, 11, 11).Get(), nullptr,
                                            (folder / u"none").c_str()));
  // The files that make up an extract: all of them are there after a success, and none where no
  // street was found.
  for (const char16_t* file : {u"Streets.loc", u"Streets.loc.xml", u"Streets.lox"}) {
    EXPECT_TRUE(FileExists(JoinPath(folder / u"part", file))) << ToUtf8(file);
    EXPECT_FALSE(FileExists(JoinPath(folder / u"none", file))) << ToUtf8(file);
  }
  std::string whole, part;
  ASSERT_TRUE(ReadWholeFile(folder / u"Streets.lox", &whole));
  ASSERT_TRUE(ReadWholeFile(folder / u"part/Streets.lox", &part));
  EXPECT_LE(part.size(), whole.size());
  // A missing target folder and a missing shape are refused as arguments.
  EXPECT_EQ(E_INVALIDARG, locator->ExtractByArea(west.Get(), nullptr, u""));
  EXPECT_EQ(E_INVALIDARG, locator->ExtractByShape(nullptr, nullptr, (folder / u"none").c_str()));
}

// Whoever is second takes nothing away from the first.
TEST_F(LocatorExtent, OnePartCountsOfTwoThatAreMadeAtOnce) {
  AddStreetsFarApart();
  CreateFolder(folder / u"part");
  // Two separate objects of the same locator, so no lock inside one object can keep the extracts
  // apart.
  const ComPtr<ILocatorExtraction2> locators[] = {OpenAs<ILocatorExtraction2>(),
                                                  OpenAs<ILocatorExtraction2>()};
  HRESULT results[2];
  {
    // The threads are joined when this goes out of scope, so both results are written before they
    // are compared.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 2; ++i) {
      threads.emplace_back([&, i] {
        // Each thread writes its own element, so the array needs no lock.
        results[i] = locators[i]->ExtractByArea(NewArea(-73, 42, -72, 43).Get(), nullptr,
                                                (folder / u"part").c_str());
      });
    }
  }
  // Either thread may be first, so only the pair of results is fixed and not who got which.
  EXPECT_THAT(results, testing::UnorderedElementsAre(S_OK, kLocatorExists));
  EXPECT_EQ(u"M", StatusIn(u"part", u"120 N Main St"));
}

// A sent definition can include any document of the user, and extracts are handed on.
TEST_F(LocatorExtent, APartTakesNoIncludedDocumentAlong) {
  ASSERT_TRUE(WriteWholeFile(folder / u"accounts.xml", "<accounts/>"));
  AddStreetsFarApart([&](String* definition) {
    // Placed before the closing tag, the include is part of the definition from which the locator
    // is built.
    definition->insert(definition->find(u"</properties>"), u"<include uri=\"accounts.xml\"/>");
  });
  CreateFolder(folder / u"part");
  // The extraction fails as a whole. It does not make a locator that lacks the included part.
  EXPECT_TRUE(Failed(OpenAs<ILocatorExtraction2>()->ExtractByArea(
      NewArea(-73, 42, -72, 43).Get(), nullptr, (folder / u"part").c_str())));
  EXPECT_FALSE(FileExists(folder / u"part/Streets.loc.xml"));
}

TEST_F(LocatorExtent, TellsWhatItCoversAndTakes) {
  AddStreetsFarApart();
  const ComPtr<ILocator> locator = Open();
  // These questions come before anything that could open the locator, because the size of 0 and
  // the missing extent hold only until then.
  const auto memory = locator.As<ILocatorMemMgr>();
  int32_t kilobytes = -1;
  EXPECT_EQ(S_OK, memory->GetIndexSizeKB(&kilobytes));
  EXPECT_EQ(0, kilobytes);
  EXPECT_FALSE(locator.As<ILocatorExtentInfo>());  // only once it is open
  BString text;
  const auto style = locator.As<ILocatorStyleInfo2>();
  EXPECT_EQ(S_OK, style->GetStyleDescription(text.Out()));
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_EQ(S_OK, style->GetStyleName(text.Out()));
  EXPECT_EQ(u"Sample - Ranges", text.Str());
  EXPECT_EQ(S_OK, style->GetStyleType(text.Out()));
  EXPECT_EQ(u"Streets", text.Str());

  // The same query that gave nothing above succeeds now, with only the questions about the style
  // in between.
  const auto extent = locator.As<ILocatorExtentInfo>();
  ASSERT_TRUE(extent);
  ComPtr<IEnvelope> area;
  double bounds[4] = {};
  ASSERT_EQ(S_OK, extent->GetIndexExtent(area.Out()));
  area->GetBounds(&bounds[0], &bounds[1], &bounds[2], &bounds[3]);
  // The western bound comes from the ordinary streets and the eastern one from LAKE AVE, so the
  // extent spans all streets of the index.
  EXPECT_NEAR(-72.59, bounds[0], 1e-6);
  EXPECT_NEAR(42.1, bounds[1], 1e-6);
  EXPECT_NEAR(-69.9, bounds[2], 1e-6);
  EXPECT_NEAR(42.102, bounds[3], 1e-6);

  // A limit on the memory must not cost answers: the index now has a size, and the far street is
  // still found.
  EXPECT_EQ(S_OK, memory->SetMaxIndexCacheMemoryKB(2048));
  EXPECT_EQ(S_OK, memory->GetIndexSizeKB(&kilobytes));
  EXPECT_GT(kilobytes, 0);
  EXPECT_EQ(u"M",
            TextOf(Geocode(locator.As<IAddressGeocoding>().Get(), u"8 Lake Ave").Get(), u"Status"));
}

TEST_F(LocatorExtent, SavedSettingsAreThereWhenItIsOpenedAgain) {
  AddStreets();
  const ComPtr<ILocator> locator = Open();
  const auto settings = locator.As<IGeocodingProperties2>();
  ASSERT_EQ(S_OK, settings->SetMinimumMatchScore(77));
  ASSERT_EQ(S_OK, settings->SetSideOffset(12.5));
  ASSERT_EQ(S_OK, locator.As<ILocatorPerformancePropertiesImpl>()->SetNumThreads(3));
  ASSERT_EQ(S_OK, locator.As<IGeocodingProperties2>()->SetDefaultInputFieldNames(
                      u"City", Variant(u"Municipality")));
  // Until here the values were set only on the open object. Saving puts them where the next
  // opening finds them.
  ASSERT_EQ(S_OK, workspace->SaveLocator(locator.Get()));

  // A second object, so the values below come from the stored locator and not from the one they
  // were set on.
  const ComPtr<ILocator> again = Open();
  int32_t number = 0;
  double offset = 0;
  Variant names;
  EXPECT_EQ(S_OK, again.As<IGeocodingProperties2>()->GetMinimumMatchScore(&number));
  EXPECT_EQ(77, number);
  EXPECT_EQ(S_OK, again.As<IGeocodingProperties2>()->GetSideOffset(&offset));
  EXPECT_EQ(12.5, offset);
  EXPECT_EQ(S_OK, again.As<ILocatorPerformancePropertiesImpl>()->GetNumThreads(&number));
  EXPECT_EQ(3, number);
  EXPECT_EQ(S_OK,
            again.As<IGeocodingProperties2>()->GetDefaultInputFieldNames(u"City", names.Out()));
  StringArray texts;
  // The name was set as a single text, and comes back as a list with one entry.
  EXPECT_EQ(S_OK, GetBstrArrayFromVariant(names, &texts));
  EXPECT_EQ(StringArray{u"Municipality"}, texts);

  ComPtr<IPropertySet> metadata;
  ASSERT_EQ(S_OK, workspace->GetMetadata(u"Streets", metadata.Out()));
  EXPECT_EQ(u"Streets", TextOf(metadata.Get(), u"locator/metadata/DatasetName"));
  EXPECT_EQ(u"Address Locator", TextOf(metadata.Get(), u"locator/metadata/DatasetType"));
  // A rebuild has to work from the definition as it was saved, with the changed settings in it.
  EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(u"M", TextOf(Geocode(OpenAs<IAddressGeocoding>().Get(), u"8 Elm St").Get(), u"Status"));
}

}  // namespace

}  // namespace Vrel
