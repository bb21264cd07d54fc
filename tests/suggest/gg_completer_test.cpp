#include "suggest/gg_completer.h"

#include <gmock/gmock.h>

#include "suggest/town_index.h"

namespace Vrel {

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr GeoPoint kTown = {44.05, -72.5};
GeoPoint Near(double north, double east = 0) {  // in km
  return {kTown.latitude + north / 111.2, kTown.longitude + east / 80};
}

class Completer : public testing::Test {
 protected:
  void Open() {
    town_.Write();
    ASSERT_TRUE(engine_.Init({.path = town_.Path(),
                              .config_folder = {},
                              .config_name = u"Town",
                              .category = town_.categories},
                             {}));
  }
  std::vector<SuggestionRecord> Search(SuggestionRequest request) {
    if (request.most_records == 0) request.most_records = 5;
    std::vector<SuggestionRecord> records;
    EXPECT_EQ(S_OK, engine_.Search(request, &records));
    return records;
  }
  StringArray Suggest(SuggestionRequest request) {
    StringArray texts;
    std::vector<SuggestionRecord> records = Search(std::move(request));
    std::stable_sort(records.begin(), records.end(), CompareSuggestionRecords);
    for (const SuggestionRecord& record : records) texts.push_back(record.text);
    return texts;
  }
  StringArray Suggest(const char16_t* text) { return Suggest({.text = text}); }

  TownIndex town_;
  CGGCompleter engine_;
};

TEST_F(Completer, SuggestsAddresses) {
  const auto street = [](const char16_t* text, const char16_t* code, GeoPoint place) {
    return TownLabel{.text = text, .places = {place}, .house_number = 0, .postal_code = code};
  };
  town_.labels = {street(u"Main St, Springfield, IL, 62701", u"62701", Near(1)),
                  street(u"Main St, Shelby, IL, 62565", u"62565", Near(30)),
                  street(u"N Oak Ave, Springfield, IL, 62701", u"62701", Near(2)),
                  street(u"Goose Pond Rd, Fairfax, VT, 05454", u"05454", Near(3))};
  Open();
  const String main = u"12 Main St, Springfield, IL";
  for (const char16_t* text : {u"12 mai", u"12 main stre", u"12 Main St.", u"12 main st spr",
                               u"12 main street, springfield", u"12 main st bigtown"}) {
    EXPECT_THAT(Suggest(text), Contains(main)) << ToUtf8(text);
  }
  EXPECT_THAT(Suggest(u"12 main st springfield il 627"),
              Contains(u"12 Main St, Springfield, IL, 62701"));
  EXPECT_THAT(Suggest(u"12 springfield main"), ElementsAre(main));
  EXPECT_THAT(Suggest(u"12 oak ave"), ElementsAre(u"12 N Oak Ave, Springfield, IL"));
  EXPECT_THAT(Suggest(u"goose pond roa"), ElementsAre(u"Goose Pond Rd, Fairfax, VT"));
  EXPECT_THAT(Suggest(u"12 elm"), IsEmpty());
  EXPECT_THAT(Suggest(u" , "), IsEmpty());
}

}  // namespace

}  // namespace Vrel
