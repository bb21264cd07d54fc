/*
 * Checks who owns what when VARIANTs, BSTRs and SAFEARRAYs are copied, replaced and cleared, and
 * how file times become dates. Detach() hands a raw VARIANT to the test, which then has to clear
 * it itself. Copies are tested by clearing or changing one side and looking at the other, and for
 * objects by the reference count that CThing reports. Sources that are the target itself, or lie
 * within it, get cases of their own.
 */
#include <gtest/gtest.h>

#include <string_view>

#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

class CThing final : public ComObject<IUnknown> {
 public:
  // Release returns what remains after the extra reference is gone again, which is the count
  // before the call.
  uint32_t Count() {
    AddRef();
    return Release();
  }
};

// Texts must come through copies, arrays and back with every unit, and null must stay null.
TEST(Variant, TextsSurviveCopiesAndArrays) {
  // Zeros inside and at the end, so a copy that stops at the first zero would lose units.
  const char16_t handle[] = {0x1234, 0, 0x7FFF, 0};
  BSTR texts[] = {SysAllocStringLen(handle, 4), nullptr, SysAllocString(u"")};
  SAFEARRAY* array = SafeArrayCreateVector(VT_BSTR, 3);
  for (uint32_t i = 0; i < 3; ++i) {
    // The text now belongs to value; the array makes its own copy, so value is still cleared
    // below.
    VARIANT value = Variant(BString::Attach(texts[i])).Detach();
    ASSERT_EQ(SafeArrayPutElement(array, i, value), S_OK);
    ASSERT_EQ(SafeArrayPutElement(array, i, value), S_OK);  // frees the first copy
    VariantClear(&value);
  }
  VARIANT original = Variant::Array(array).Detach();
  VARIANT copy;
  VariantInit(&copy);
  ASSERT_EQ(VariantCopy(&copy, &original), S_OK);
  EXPECT_TRUE(VariantEqual(original, copy));
  // The original goes first, so what is read below can only come from memory the copy owns.
  VariantClear(&original);

  VARIANT got;
  ASSERT_EQ(SafeArrayGetElement(copy.parray, 0, &got), S_OK);
  EXPECT_EQ(std::u16string_view(got.bstrVal, SysStringLen(got.bstrVal)),
            std::u16string_view(handle, 4));
  VariantClear(&got);
  ASSERT_EQ(SafeArrayGetElement(copy.parray, 1, &got), S_OK);
  EXPECT_EQ(got.vt, VT_BSTR);
  EXPECT_EQ(got.bstrVal, nullptr);
  // got is overwritten without clearing because the null text before it owned nothing.
  ASSERT_EQ(SafeArrayGetElement(copy.parray, 2, &got), S_OK);
  ASSERT_NE(got.bstrVal, nullptr);
  EXPECT_EQ(SysStringLen(got.bstrVal), 0u);
  VariantClear(&got);
  EXPECT_EQ(SafeArrayGetElement(copy.parray, 3, &got), E_INVALIDARG);
  // The array holds texts only, so a number is refused.
  EXPECT_EQ(SafeArrayPutElement(copy.parray, 0, Variant(1)), E_INVALIDARG);
  VariantClear(&copy);
}

TEST(Variant, CopiesOntoItselfAndNestedArrays) {
  auto thing = MakeObject<CThing>();
  SAFEARRAY* inner = SafeArrayCreateVector(VT_I4, 2);
  static_cast<int32_t*>(SafeArrayAccessData(inner))[1] = 7;
  SAFEARRAY* outer = SafeArrayCreateVector(VT_VARIANT, 3);
  auto* elements = static_cast<VARIANT*>(SafeArrayAccessData(outer));
  elements[0].vt = VT_UNKNOWN;
  elements[0].punkVal = thing.Get();
  // The element is written directly, past any call that would count it, so the reference that the
  // array will release is added by hand.
  thing->AddRef();
  elements[1] = Variant::Array(inner).Detach();

  VARIANT value = Variant::Array(outer).Detach();
  // Clearing the target first would destroy the source; the count stays at 2, one for thing and
  // one for the array.
  ASSERT_EQ(VariantCopy(&value, &value), S_OK);
  EXPECT_EQ(thing->Count(), 2u);
  VARIANT copy;
  VariantInit(&copy);
  ASSERT_EQ(VariantCopy(&copy, &value), S_OK);
  EXPECT_EQ(thing->Count(), 3u);
  EXPECT_TRUE(VariantEqual(copy, value));
  VARIANT element;
  ASSERT_EQ(SafeArrayGetElement(copy.parray, 1, &element), S_OK);
  EXPECT_EQ(element.vt, VT_ARRAY | VT_I4);
  // The element is a copy of the inner array, so changing its 7 to 8 must not reach the array it
  // came from.
  static_cast<int32_t*>(SafeArrayAccessData(element.parray))[1] = 8;
  EXPECT_FALSE(VariantEqual(element, static_cast<VARIANT*>(SafeArrayAccessData(copy.parray))[1]));
  VariantClear(&element);
  // An element replaces the array that holds it.
  ASSERT_EQ(VariantCopy(&value, static_cast<VARIANT*>(SafeArrayAccessData(value.parray)) + 1),
            S_OK);
  EXPECT_EQ(value.vt, VT_ARRAY | VT_I4);
  VariantClear(&value);
  VariantClear(&copy);
  EXPECT_EQ(thing->Count(), 1u);
}

TEST(Variant, CopiesWhatAReferencePointsTo) {
  VARIANT text = Variant(u"Elm").Detach();
  VARIANT reference, copy;
  VariantInit(&copy);
  VariantInit(&reference);
  reference.vt = VT_BYREF | VT_BSTR;
  reference.byref = &text.bstrVal;
  ASSERT_EQ(VariantCopy(&copy, &reference), S_OK);
  EXPECT_TRUE(VariantEqual(copy, text));
  // Equal text at another address: the copy does not share the BSTR that text will free.
  EXPECT_NE(copy.bstrVal, text.bstrVal);

  reference.vt = VT_BYREF | VT_VARIANT;
  reference.byref = &copy;  // what it points to is also what is replaced
  ASSERT_EQ(VariantCopy(&copy, &reference), S_OK);
  EXPECT_TRUE(VariantEqual(copy, text));
  // A reference that leads to another reference is refused, and the target keeps its old text.
  reference.byref = &reference;
  EXPECT_EQ(VariantCopy(&copy, &reference), E_INVALIDARG);
  EXPECT_TRUE(VariantEqual(copy, text));
  VariantClear(&copy);

  uint8_t mask[] = {1, 0};
  reference.vt = VT_BYREF | VT_UI1;
  reference.byref = mask;
  // This kind of reference is not followed: the copy holds the same pointer and owns nothing, so
  // it needs no clearing.
  ASSERT_EQ(VariantCopy(&copy, &reference), S_OK);
  EXPECT_EQ(copy.vt, VT_BYREF | VT_UI1);
  EXPECT_EQ(copy.byref, mask);
  VariantClear(&text);
}

TEST(Variant, DatesFromFileTimes) {
  double date = 1;
  EXPECT_FALSE(DateFromFileTime(-1, &date));
  EXPECT_FALSE(DateFromFileTime(INT64_MAX, &date));
  // Both failed calls left the value from before.
  EXPECT_EQ(date, 1);
  const struct {
    int64_t file_time;
    double date;
  } cases[] = {
      {0, -109205},
      {432'000'000'000, -109205.5},  // before the origin the fraction counts backwards
      {133'536'816'000'000'000, 45351.5},
      {2'650'467'743'999'999'999, 2958465 + 86399 / 86400.0},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(DateFromFileTime(c.file_time, &date));
    EXPECT_EQ(date, c.date) << c.file_time;
  }
  // One step later is the first moment of the year 10000, which a date cannot hold.
  EXPECT_FALSE(DateFromFileTime(2'650'467'744'000'000'000, &date));
}

}  // namespace

}  // namespace Vrel
