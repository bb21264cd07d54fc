/*
 * Finds classes by their text, a program name or a GUID, and creates the objects named in a
 * property. CreateObjectFromClassText takes the same kind of text and gathers what it makes in an
 * array, which is empty for a null property and absent on failure.
 */
#include "module/values/class_texts.h"

#include <gtest/gtest.h>

#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

TEST(ClassTexts, LeadToClasses) {
  // The part before the dot may vary, as may the case, and a version such as .1 may follow. A GUID
  // in braces is taken as it is.
  const std::pair<const char16_t*, GUID> rows[] = {
      {u"vrelTassvirn.ShapefileWorkspaceFactory", kFolderWorkspaceFactoryClass},
      {u"othrData.shapefileworkspacefactory", kFolderWorkspaceFactoryClass},
      {u"othrPlen.RulWorkspaceFactory.1", kEnterpriseWorkspaceFactoryClass},
      {u"{F94F7534-9FDF-11D0-BEC7-00805F7C4268}", Uuid("F94F7534-9FDF-11D0-BEC7-00805F7C4268")},
  };
  GUID clsid;
  for (const auto& [text, expected] : rows) {
    EXPECT_EQ(ClsidFromProgIdOrString(text, &clsid), S_OK) << ToUtf8(text);
    EXPECT_EQ(clsid, expected) << ToUtf8(text);
  }
  for (const char16_t* text : {u"vrelTassvirn", u"vrelTassvirn.None", u".", u""}) {
    EXPECT_EQ(ClsidFromProgIdOrString(text, &clsid), CO_E_CLASSSTRING) << ToUtf8(text);
    // Cleared on failure, or the class of an earlier row would still be there.
    EXPECT_TRUE(clsid.IsZero());
  }
}

TEST(ClassTexts, InAProperty) {
  const String array = GuidToText(kArrayClass), set_class = GuidToText(kPropertySetClass);
  ComPtr<IPropertySet> set = NewPropertySet();
  // The text in the middle names no class and is skipped, so three texts give two objects and the
  // last is element 1.
  set->SetProperty(u"Two", StringArrayToSafeArray({array, u"no.Class", set_class}));
  set->SetProperty(u"One", Variant(array));
  set->SetProperty(u"Null", Variant::Null());
  set->SetProperty(u"Numbers", Variant::Array(SafeArrayCreateVector(VT_I4, 2)));
  ComPtr<IArray> list;
  ComPtr<IUnknown> item;
  GUID clsid;

  ASSERT_EQ(CreateObjectFromClassText(set.Get(), u"Two", true, list.Out()), S_OK);
  ASSERT_EQ(CountOf(list.Get()), 2);
  list->Element(1, item.Out());
  EXPECT_TRUE(item.As<IPropertySet>());
  ASSERT_EQ(CreateObjectFromClassText(set.Get(), u"One", false, list.Out()), S_OK);
  ASSERT_EQ(CountOf(list.Get()), 1);
  list->Element(0, item.Out());
  ASSERT_EQ(item.As<IClassIdentifier>()->Get(&clsid), S_OK);
  EXPECT_EQ(clsid, kArrayClass);

  EXPECT_EQ(CreateObjectFromClassText(set.Get(), u"Null", true, list.Out()), S_OK);
  EXPECT_EQ(CountOf(list.Get()), 0);
  for (const char16_t* name : {u"Numbers", u"None"}) {
    EXPECT_EQ(CreateObjectFromClassText(set.Get(), name, true, list.Out()), E_FAIL);
    EXPECT_FALSE(list);
  }
}

}  // namespace

}  // namespace Vrel
