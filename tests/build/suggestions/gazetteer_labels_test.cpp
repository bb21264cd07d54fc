/*
 * Builds a small index from made places, reads its labels back and compares them. The constructor
 * of the fixture writes the index into a folder and loads it from there; Read then collects what
 * the label reader reports. The tests cover which fields a label is made of, and what is added
 * when several places share a name.
 */
#include "build/suggestions/gazetteer_labels.h"

#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/writers/build_steps.h"
#include "made_records.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Places with their own shapes: name, description, type, city, state, country, address, identifier.
struct Gazetteer : BuildOutput {
  explicit Gazetteer(const std::vector<StringArray>& places, bool with_address = true) {
    StringArray fields = {u"PlaceName", u"Description", u"Type", u"City", u"State",
                          u"Country",   u"FullAddress", u"ID",   u"Shape"};
    // Renaming the field takes the address away from the index while the positions of the other
    // fields stay the same.
    if (!with_address) fields[6] = u"Other";
    std::vector<MadeRecord> records;
    for (const StringArray& place : places) {
      // The size is taken before the record is added, so place 0 lies at (0, 40), place 1 at (1,
      // 40), and no two places share a point.
      records.push_back({place, PointShape(static_cast<double>(records.size()), 40)});
      // Cases may give only the leading values, such as name, description and type; the rest, up
      // to the shape column, become empty.
      records.back().values.resize(fields.size());
    }
    const auto builder = MakeEngineObject<CGGIdxBuilder>();
    builder->Init(MakeEngineObject<MadeRecords>(ToWide(folder.Native()), fields, records), files,
                  scratch);
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    BuildL1Dictionaries(*builder, u"Type");
    BuildL1Dictionaries(*builder, u"City");
    BuildReverseRelationship(*builder, fields);
    // Loading comes last, as it reads the directory that the builder was given to write to.
    index->LoadIndexDirectory(files);
  }

  HRESULT Read() {
    // Guard gives the outcome as an HRESULT, which lets a test expect E_FAIL.
    return Guard([&] {
      ReadGazetteerLabels(*index, words, true, {},
                          [&](const SRecordLabel& label, const String& text, const String& type) {
                            // Each call appends to all four lists, so position i is the same label
                            // in each. They are never cleared, so read a fixture once.
                            found_by.push_back(label.text);
                            features.push_back(label.feature);
                            shown.push_back(text);
                            types.push_back(type);
                          });
    });
  }

  CHndl<CGGDataManager> index = MakeEngineObject<CGGDataManager>();
  CIndexGenerator words;
  StringArray found_by, shown, types;
  std::vector<uint64_t> features;
};

TEST(GazetteerLabels, NameAPlaceByWhatItsTypeNeeds) {
  Gazetteer places({{u"France", u"", u"Country", u"", u"", u"France", u"", u"A1"},
                    {u" ", u"Vermont", u"State or Province", u"", u"Vermont", u"USA", u"", u"B"},
                    {u"Ulm", u"", u"City", u"Ulm", u"BW", u"Germany", u"", u"a1"},
                    {u"Seine", u"", u"city", u"Paris", u"Paris", u"France", u"", u""},
                    {u"", u"", u"Lake", u"Greene", u"Iowa", u"USA", u"", u"A1"}});
  ASSERT_EQ(S_OK, places.Read());
  // A blank name gives way to the description, as for Vermont; with neither, the lake goes by its
  // city, Greene.
  EXPECT_THAT(places.found_by, ElementsAre(u"France", u"Vermont, USA", u"Ulm, BW, Germany",
                                           u"Seine, Paris, France", u"Greene, Iowa, USA"));
  // Types come back in capitals, so "City" and "city" are one type.
  EXPECT_THAT(places.types,
              ElementsAre(u"COUNTRY", u"STATE OR PROVINCE", u"CITY", u"CITY", u"LAKE"));
  // Identifiers are compared without regard to case: A1 and a1 give the same feature. An empty
  // identifier gives 0.
  const auto& features = places.features;
  EXPECT_THAT(features,
              ElementsAre(features[0], testing::Ne(features[0]), features[0], 0, features[0]));
}

TEST(GazetteerLabels, TellPlacesOfOneNameApart) {
  // The type is added first, and the city only where it is still needed: both lakes are
  // "Springfield (Lake)" until Greene and Hardin part them.
  const struct {
    std::vector<StringArray> places;
    StringArray labels;
  } cases[] = {
      {{{u"", u"Springfield", u"City"},
        {u"", u"Springfield", u"Lake", u"Greene"},
        {u"", u"Springfield", u"Lake", u"Hardin"}},
       {u"Springfield (City)", u"Springfield (Lake), Greene", u"Springfield (Lake), Hardin"}},
      // The type does not help where the city does not either, unless there is no city at all.
      {{{u"", u"X", u"Lake", u"A"}, {u"", u"X", u"Lake", u"A"}, {u"", u"X", u"Pond"}},
       {u"X", u"X", u"X (Pond)"}},
      {{{u"", u"X", u"Lake"}, {u"", u"X", u"Lake"}, {u"", u"X", u"Pond"}},
       {u"X (Lake)", u"X (Lake)", u"X (Pond)"}},
      // An address names the city already, and stays behind the type.
      {{{u"", u"Main St", u"Street", u"Boston", u"", u"", u"Boston"},
        {u"", u"Main St", u"Stop", u"Boston", u"", u"", u"Boston"}},
       {u"Main St (Street), Boston", u"Main St (Stop), Boston"}},
  };
  for (const auto& each : cases) {
    Gazetteer places(each.places);
    ASSERT_EQ(S_OK, places.Read());
    EXPECT_THAT(places.shown, ElementsAreArray(each.labels));
  }
  // The address field must exist even though these places leave it empty; without it the read
  // fails.
  EXPECT_EQ(E_FAIL, Gazetteer(cases[0].places, false).Read());
}

}  // namespace

}  // namespace Vrel
