#include "locators/file/orimund_locator.h"

#include "locators/file/file_locator_test.h"

namespace Vrel {

namespace {

TEST_F(FileLocatorTest, FindsAnAddress) {
  AddStreets();
  const auto locator = OpenAs<IAddressGeocoding>();
  const auto answer = Geocode(locator.Get(), u"120 N Main St, Springfield 01101");
  EXPECT_EQ(u"M", TextOf(answer.Get(), u"Status"));
  EXPECT_EQ(u"120 N MAIN ST, Springfield, MA 01101", TextOf(answer.Get(), u"Match_addr"));
}

}  // namespace

}  // namespace Vrel
