#include "engine/parser/parser.h"

#include <gmock/gmock.h>

#include "fixtures/street_locator.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(ParserTest, FindsAnAddress) {
  StreetLocator town;
  const ComPtr<IParserQuery> parser = town.OpenParser();
  ASSERT_TRUE(parser);
  ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St, Springfield 01101", VARIANT_FALSE,
                                    VARIANT_FALSE));
  EXPECT_THAT(Answers(parser), ElementsAre(u"100 120 N MAIN ST, Springfield, MA 01101"));
}

}  // namespace

}  // namespace Vrel
