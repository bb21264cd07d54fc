/*
 * Checks the small containers that are made by class identifier: lists of objects, texts and
 * codes, a holder of one identifier and a block of bytes. They share a pattern: elements are added
 * at the end and read by an index from 0, and a bad index gives E_INVALIDARG. A failed read of an
 * object or text also clears the caller's result.
 */
#include "platform/data/arrays.h"

#include <gtest/gtest.h>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// The reference taken here is released on return, so the pointer is good only while the element
// stays in the array.
IUnknown* ElementOf(IArray* array, int32_t index) {
  ComPtr<IUnknown> item;
  EXPECT_EQ(array->Element(index, item.Out()), S_OK);
  return item.Get();  // the array holds it
}

TEST(Array, KeepsObjectsInOrder) {
  ComPtr<IArray> array = CreateObject<IArray>(kArrayClass);
  ComPtr<IPropertySet> a = NewPropertySet(), b = NewPropertySet();
  // The same object may stand in the array twice, and null is an element like others.
  for (IUnknown* item : {a.Get(), b.Get(), a.Get()}) ASSERT_EQ(array->Add(item), S_OK);
  ASSERT_EQ(array->Add(nullptr), S_OK);
  EXPECT_EQ(CountOf(array.Get()), 4);
  // The rest moves up: a, b, a, null becomes b, a, null.
  EXPECT_EQ(array->Remove(0), S_OK);
  EXPECT_EQ(ElementOf(array.Get(), 0), b.Get());
  EXPECT_EQ(ElementOf(array.Get(), 1), a.Get());
  EXPECT_EQ(ElementOf(array.Get(), 2), nullptr);

  ComPtr<IArrayReplace> places = array.As<IArrayReplace>();
  EXPECT_EQ(places->Replace(0, a.Get()), S_OK);
  EXPECT_EQ(places->Replace(1, b.Get()), S_OK);
  EXPECT_EQ(ElementOf(array.Get(), 0), a.Get());
  EXPECT_EQ(ElementOf(array.Get(), 1), b.Get());

  // One below the first index and one behind the last, as three elements are left.
  for (int32_t index : {-1, 3}) {
    ComPtr<IUnknown> item(a.Get());
    // Starts as something other than null to show that the failed call clears it. It is a plain
    // pointer, so no reference is lost.
    IUnknown* out = a.Get();
    EXPECT_EQ(array->Element(index, &out), E_INVALIDARG);
    EXPECT_EQ(out, nullptr);
    EXPECT_EQ(array->Remove(index), E_INVALIDARG);
    EXPECT_EQ(places->Replace(index, a.Get()), E_INVALIDARG);
  }
  EXPECT_EQ(array->RemoveAll(), S_OK);
  EXPECT_EQ(CountOf(array.Get()), 0);
}

TEST(StringList, HoldsTextsInOrder) {
  ComPtr<IStringList> list = CreateObject<IStringList>(kStringListClass);
  EXPECT_EQ(list->Add(u"b"), S_OK);
  EXPECT_EQ(list->Add(u"a"), S_OK);
  BString text;
  EXPECT_EQ(list->Element(1, text.Out()), S_OK);
  EXPECT_EQ(text, u"a");
  // `text` still holds "a" from the call before and must come back null.
  EXPECT_EQ(list->Element(2, text.Out()), E_INVALIDARG);
  EXPECT_TRUE(text.IsNull());
  EXPECT_EQ(list->RemoveAll(), S_OK);
  EXPECT_EQ(CountOf(list.Get()), 0);
}

TEST(CodeList, HoldsCodesInOrder) {
  ComPtr<ICodeList> list = CreateObject<ICodeList>(kCodeListClass);
  EXPECT_EQ(list->Add(24044), S_OK);
  EXPECT_EQ(list->Add(-1), S_OK);
  int32_t code = 0;
  EXPECT_EQ(list->Element(1, &code), S_OK);
  EXPECT_EQ(code, -1);
  EXPECT_EQ(list->Element(-1, &code), E_INVALIDARG);
  EXPECT_EQ(CountOf(list.Get()), 2);
}

TEST(ClassIdentifier, AnswersBothItsNames) {
  ComPtr<IClassIdentifier> holder = NewClassIdentifier(kArrayClass);
  IClassIdentifier* second = nullptr;
  ASSERT_EQ(holder->QueryInterface(IClassIdentifier::kSecondIid, reinterpret_cast<void**>(&second)),
            S_OK);
  // Attach takes over the reference that QueryInterface added, and the temporary releases it.
  // `second` stays usable below because `holder` still keeps the object.
  EXPECT_EQ(ComPtr<IClassIdentifier>::Attach(second), holder);
  GUID id;
  EXPECT_EQ(second->Get(&id), S_OK);
  EXPECT_EQ(id, kArrayClass);
}

TEST(MemoryBlob, KeepsItsOwnCopy) {
  ComPtr<IMemoryBlob> blob = CreateObject<IMemoryBlob>(kMemoryBlobClass);
  const uint8_t* bytes = nullptr;
  // An empty blob succeeds and has to set the count to 0, so it starts as something else.
  uint32_t count = 9;
  EXPECT_EQ(blob->GetBytes(&bytes, &count), S_OK);
  EXPECT_EQ(count, 0u);
  char source[] = "0123456789";
  ASSERT_EQ(blob->PutBytes(source, 10), S_OK);
  // Must not reach the blob: the 3 is still in the "234" that is read at the end.
  source[3] = 'x';
  ASSERT_EQ(blob->GetBytes(&bytes, &count), S_OK);
  // The source lies in the blob's own memory, so the new bytes must be copied before the old ones
  // are released. Afterwards `bytes` may point nowhere and is fetched again.
  ASSERT_EQ(blob->PutBytes(bytes + 2, 3), S_OK);  // a part of itself
  ASSERT_EQ(blob->GetBytes(&bytes, &count), S_OK);
  EXPECT_EQ(std::string(bytes, bytes + count), "234");
  EXPECT_EQ(blob->PutBytes(nullptr, 1), E_INVALIDARG);
}

}  // namespace

}  // namespace Vrel
