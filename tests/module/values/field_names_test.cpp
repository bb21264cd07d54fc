/*
 * Checks that the names of a table's fields are listed in the order they were added, and that null
 * gives an empty list.
 */
#include "module/values/field_names.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

TEST(FieldNames, AreListedInOrder) {
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"Status", kFieldText, 1).Get());
  fields->AddField(NewField(u"Score", kFieldDouble).Get());
  EXPECT_THAT(ListFieldNames(fields.Get()), testing::ElementsAre(u"Status", u"Score"));
  EXPECT_THAT(ListFieldNames(nullptr), testing::IsEmpty());
}

}  // namespace

}  // namespace Vrel
