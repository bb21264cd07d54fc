/*
 * Checks the list that serves several enumerator interfaces from one template, with texts, numbers
 * and objects as items. Items are added first and then taken by Next until it answers S_FALSE;
 * Reset starts again from the first.
 */
#include "module/core/basic_enumerator.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(BasicEnumerator, Texts) {
  auto list = MakeObject<LE::BasicEnumerator<IStringEnum>>();
  list->Add(u"City");
  list->Add(u"");
  BString text;
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(list->Next(text.Out()), S_OK);
    EXPECT_EQ(text, u"City");
    EXPECT_EQ(list->Next(text.Out()), S_OK);
    EXPECT_FALSE(text.IsNull());
    EXPECT_TRUE(text.IsEmpty());
    // Asking again behind the end must neither fail nor start over, and it leaves the text null.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(list->Next(text.Out()), S_FALSE);
    EXPECT_TRUE(text.IsNull());
    EXPECT_EQ(list->Reset(), S_OK);
  }
  EXPECT_EQ(list->Next(nullptr), E_POINTER);
  EXPECT_TRUE(list.As<IStringEnum>());
  EXPECT_FALSE(list.As<ILongEnum>());
}

TEST(BasicEnumerator, ObjectsAndNumbers) {
  auto numbers = MakeObject<LE::BasicEnumerator<ILongEnum>>();
  numbers->Add(-7);
  auto lists = MakeObject<LE::BasicEnumerator<ILongEnumEnum>>();
  lists->Add(numbers);

  ComPtr<ILongEnum> found;
  EXPECT_EQ(lists->Next(found.Out()), S_OK);
  EXPECT_EQ(found, ComPtr<ILongEnum>(numbers));
  // This drops the pointer to the outer list and does not rewind it. The inner list must live on
  // through the reference in found.
  lists.Reset();  // what it handed out is the caller's
  int32_t number = 0;
  EXPECT_EQ(found->Next(&number), S_OK);
  EXPECT_EQ(number, -7);
  EXPECT_EQ(found->Next(&number), S_FALSE);
}

// An interface with a Count besides Next and Reset, to show that the template can serve that too.
struct ICountedList : IUnknown {
  static constexpr GUID kIid = Uuid("0B1D5B39-6C0E-4F4B-9C8E-3B8E5B0C7A11");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Next(ILongEnum** out) = 0;
  virtual HRESULT Reset() = 0;
};

TEST(BasicEnumerator, CountsForInterfacesThatAsk) {
  auto list = MakeObject<LE::BasicEnumerator<ICountedList>>();
  list->Add(MakeObject<LE::BasicEnumerator<ILongEnum>>());
  // A null object is an item as well and is counted.
  list->Add({});
  ComPtr<ILongEnum> found;
  // Moves the cursor on, so that a count of the remaining items would give 1 instead of 2.
  EXPECT_EQ(list->Next(found.Out()), S_OK);
  int32_t count = 0;
  EXPECT_EQ(list.As<ICountedList>()->Count(&count), S_OK);
  EXPECT_EQ(count, 2);  // wherever the cursor stands
  EXPECT_EQ(list->Count(nullptr), E_POINTER);
}

}  // namespace

}  // namespace Vrel
