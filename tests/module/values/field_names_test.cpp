#include "module/values/field_names.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

TEST(FieldNames, AreAppendedInOrder) {
  ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"Status", kFieldText, 1).Get());
  fields->AddField(NewField(u"Score", kFieldDouble).Get());
  StringArray names = {u"first"};
  CollectFieldNames(fields.Get(), &names);
  CollectFieldNames(nullptr, &names);
  EXPECT_THAT(names, testing::ElementsAre(u"first", u"Status", u"Score"));
}

}  // namespace

}  // namespace Vrel
