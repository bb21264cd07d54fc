/*
 * Saves values and objects to a stream in memory, reads them back and checks that damaged or too
 * deeply nested data ends in an error code. A small persistable class holds one Variant and hands
 * its own Load and Save on to LoadVariant and SaveVariant, so a value inside an object inside a
 * value runs through the same functions again. Loading makes the object from the class identifier
 * in the stream, which is why the fixture registers a class source for the whole suite. Reading
 * and writing share one position, so a test has to rewind between them.
 */
#include "platform/core/saved_objects.h"

#include <gtest/gtest.h>

#include "document_stream.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

// Keeps one value and saves it.
constexpr GUID kHolderClass = Uuid("0D2F7B1E-3B0C-4C4F-8E0A-5C2D7F6E9A11");

class Holder final : public ComObject<IPersistStream> {
 public:
  explicit Holder(Variant value = {}) : value(std::move(value)) {}
  HRESULT GetClassID(GUID* out) override {
    *out = kHolderClass;
    return S_OK;
  }
  // S_FALSE is the COM answer for "unchanged since the last save"; the tests save such an object
  // all the same.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override { return LoadVariant(stream, value.Out()); }
  HRESULT Save(IStream* stream, VARIANT_BOOL) override { return SaveVariant(stream, value); }
  HRESULT GetSizeMax(uint64_t*) override { return E_NOTIMPL; }

  Variant value;
};

// Makes a holder with an empty value, which loading then fills through Load. The outer object for
// aggregation is ignored.
class HolderFactory final : public ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown*, const GUID& iid, void** out) override {
    // The temporary reference ends with this statement, so the one that QueryInterface gives the
    // caller keeps the object alive. If the interface is unknown, the object goes at once.
    return MakeObject<Holder>()->QueryInterface(iid, out);
  }
  HRESULT LockServer(bool) override { return S_OK; }
};

HRESULT GetHolderClass(const GUID& clsid, const GUID& iid, void** out) {
  if (clsid != kHolderClass) return CLASS_E_CLASSNOTAVAILABLE;
  return MakeObject<HolderFactory>()->QueryInterface(iid, out);
}

class SavedObjects : public testing::Test {
 protected:
  static void SetUpTestSuite() { AddClassSource(GetHolderClass, nullptr); }
  static void TearDownTestSuite() { RemoveClassSource(GetHolderClass); }

  void Rewind() { ASSERT_EQ(stream_->Seek(0, IStream::kBegin, nullptr), S_OK); }
  void Write(const void* bytes, size_t size) {
    ASSERT_EQ(stream_->Write(bytes, static_cast<uint32_t>(size), nullptr), S_OK);
  }

  ComPtr<IStream> stream_ = NewMemoryStream();
};

// A value with every kind of content, an object that holds another one included.
Variant Everything() {
  SAFEARRAY* texts = SafeArrayCreateVector(VT_BSTR, 3);
  // The explicit length of 3 keeps the zero inside the text. Element 2 is never set, so the array
  // holds a null text beside the empty one.
  SafeArrayPutElement(texts, 0, Variant(std::u16string_view(u"a\0b", 3)));
  SafeArrayPutElement(texts, 1, Variant(u""));
  SAFEARRAY* numbers = SafeArrayCreateVector(VT_R8, 2);
  static_cast<double*>(SafeArrayAccessData(numbers))[1] = 0.1;
  // Says that it is an array but has a null array pointer, since the struct starts zeroed.
  VARIANT no_array = {};
  no_array.vt = VT_ARRAY | VT_I4;
  const Variant values[] = {Variant(),
                            Variant::Null(),
                            Variant(true),
                            Variant(int16_t{-2}),
                            Variant(1.5f),
                            Variant(u"Straße"),
                            Variant(BString()),
                            Variant(INT64_MIN),
                            Variant::Date(1),
                            Variant(uint32_t{5}),
                            Variant::Array(texts),
                            Variant::Array(numbers),
                            Variant(no_array),
                            Variant(static_cast<IUnknown*>(nullptr))};
  // The elements are Variants themselves, so arrays within an array are covered too. The order
  // matters: ValuesComeBack looks for the null text at index 6.
  SAFEARRAY* all = SafeArrayCreateVector(VT_VARIANT, std::size(values));
  for (uint32_t i = 0; i < std::size(values); ++i) SafeArrayPutElement(all, i, values[i]);
  return Variant::Array(all);
}

TEST_F(SavedObjects, ValuesComeBack) {
  ComPtr<Holder> outer = MakeObject<Holder>(Variant(MakeObject<Holder>(Everything())));
  ASSERT_EQ(SaveObject(stream_.Get(), outer->Identity(), true), S_OK);
  // Can only be read back at the end if loading took exactly the bytes of the object, none more
  // and none fewer.
  ASSERT_EQ(WriteString(stream_.Get(), u"behind"), S_OK);
  Rewind();

  ComPtr<IPersistStream> loaded;
  ASSERT_EQ(LoadObject(stream_.Get(), IPersistStream::kIid, reinterpret_cast<void**>(loaded.Out())),
            S_OK);
  const Variant& inner = static_cast<Holder*>(loaded.Get())->value;
  ASSERT_EQ(inner.Kind(), VT_UNKNOWN);
  // The value keeps an IUnknown, so the interface is asked for before the cast to the class. The
  // queried reference ends with this line; `inner` keeps the object alive.
  auto* holder = static_cast<Holder*>(QueryFor<IPersistStream>(inner.Get().punkVal).Get());
  EXPECT_EQ(holder->value, Everything());
  // Comparing Variants takes a null text and an empty one as equal, so the check above would miss
  // a mix-up of the two.
  auto* values = static_cast<VARIANT*>(SafeArrayAccessData(holder->value.Get().parray));
  EXPECT_EQ(values[6].bstrVal, nullptr);  // a null text is no empty text
  String behind;
  EXPECT_EQ(ReadString(stream_.Get(), &behind), S_OK);
  EXPECT_EQ(behind, u"behind");
}

TEST_F(SavedObjects, NullObjectAndUnknownClass) {
  ASSERT_EQ(SaveObject(stream_.Get(), nullptr, false), S_OK);
  const GUID unknown = Uuid("11111111-2222-3333-4444-555555555555");
  Write(&unknown, sizeof(unknown));
  Rewind();
  ComPtr<IUnknown> object;
  void** out = reinterpret_cast<void**>(object.Out());
  EXPECT_EQ(LoadObject(stream_.Get(), IUnknown::kIid, out), S_OK);
  EXPECT_FALSE(object);
  // The identifier is read before the class can be looked up, so this failure leaves the stream at
  // its end for the next call.
  EXPECT_EQ(LoadObject(stream_.Get(), IUnknown::kIid, out), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_TRUE(Failed(LoadObject(stream_.Get(), IUnknown::kIid, out)));  // at the end
  // An object that cannot be saved leaves nothing half written.
  ASSERT_EQ(SaveObject(stream_.Get(), MakeObject<HolderFactory>()->Identity(), false),
            E_NOINTERFACE);
  // A null object takes one identifier of 16 bytes and the unknown class another 16, which makes
  // 32. The factory has no IPersistStream, and its refused save added nothing.
  uint64_t size = 0;
  stream_->GetSize(&size);
  EXPECT_EQ(size, 2 * sizeof(GUID));
}

// The count promises 2147483647 while 6 bytes follow. The read must fail, and it must empty the
// text instead of leaving the old one.
TEST_F(SavedObjects, RefusesACountThatTheStreamCannotHold) {
  const uint32_t count = 0x7FFFFFFF;
  Write(&count, sizeof(count));
  Write("abcdef", 6);
  Rewind();
  String text = u"old";
  EXPECT_EQ(ReadString(stream_.Get(), &text), E_FAIL);
  EXPECT_EQ(text, u"");
}

// Every cut and every changed byte of a valid stream gives a clean failure or some value.
TEST_F(SavedObjects, DamagedStreamsFailCleanly) {
  ASSERT_EQ(SaveVariant(stream_.Get(), Variant(MakeObject<Holder>(Everything()))), S_OK);
  Rewind();
  std::string bytes(10000, 0);
  uint32_t size = 0;
  stream_->Read(bytes.data(), 10000, &size);
  bytes.resize(size);
  auto load = [](std::string_view damaged) {
    ComPtr<IStream> stream = NewMemoryStream();
    stream->Write(damaged.data(), static_cast<uint32_t>(damaged.size()), nullptr);
    stream->Seek(0, IStream::kBegin, nullptr);
    // The temporary Variant lives until the call has returned and then frees whatever was loaded;
    // only the code gets out.
    return LoadVariant(stream.Get(), Variant().Out());
  };
  // Stops one short of the full size, as the whole stream is the one length that loads.
  for (size_t length = 0; length < size; ++length) {
    EXPECT_TRUE(Failed(load(std::string_view(bytes).substr(0, length)))) << length;
  }
  for (size_t at = 0; at < size; ++at) {
    // Flips the lowest bit, one bit in the middle, then all bits of the byte. The result is not
    // checked, since a changed number is still a valid value; the call just has to return.
    for (int change : {1, 0x20, 0xFF}) {
      std::string damaged = bytes;
      damaged[at] = static_cast<char>(damaged[at] ^ change);
      load(damaged);
    }
  }
}

TEST_F(SavedObjects, EndlessNestingIsRefused) {
  // Each round adds 2 bytes of kind and 16 of class, so the loader finds a holder in a holder
  // 100000 times. Load and LoadVariant call each other for each level, which would use up the
  // stack without a limit on depth.
  for (int i = 0; i < 100000; ++i) {
    const uint16_t kind = VT_UNKNOWN;
    Write(&kind, sizeof(kind));
    Write(&kHolderClass, sizeof(kHolderClass));
  }
  Rewind();
  Variant value;
  EXPECT_EQ(LoadVariant(stream_.Get(), value.Out()), E_FAIL);
  EXPECT_EQ(value, Variant());
}

// Wraps the value once more in each round and demands the same code from saving and loading. If
// saving allowed one level more than loading, a saved document could not be opened again.
TEST_F(SavedObjects, WhatIsSavedCanBeLoadedHoweverDeepItIs) {
  Variant value(7);
  HRESULT saved = S_OK;
  for (int depth = 0; depth < 100; ++depth) {
    Rewind();
    saved = SaveVariant(stream_.Get(), value);
    Rewind();
    Variant loaded;
    ASSERT_EQ(LoadVariant(stream_.Get(), loaded.Out()), saved) << depth;
    SAFEARRAY* array = SafeArrayCreateVector(VT_VARIANT, 1);
    // Even rounds put a holder into the array, odd rounds the bare value, so arrays and objects
    // both add to the depth.
    SafeArrayPutElement(array, 0, depth % 2 ? value : Variant(MakeObject<Holder>(value)));
    value = Variant::Array(array);
  }
  // By the last round the limit has been reached; otherwise the loop would never have compared the
  // failing side.
  EXPECT_EQ(saved, E_FAIL);
}

TEST_F(SavedObjects, VersionForTheReader) {
  // The index is the version of the document, the element the version to save. Version 8 gives 2
  // and 9 gives 3; 12 lies behind the table and takes its last element, -5 takes the first. A
  // plain memory stream, which names no version, gets the last one too.
  const int16_t table[] = {-1, 2, 2, 2, 2, 2, 2, 2, 2, 3};
  EXPECT_EQ(HmStreamGetSaveVersion(stream_.Get(), table), 3);
  for (auto [document, saved] : {std::pair{0, -1}, {8, 2}, {9, 3}, {12, 3}, {-5, -1}}) {
    ComPtr<DocumentStream> stream = MakeObject<DocumentStream>(document);
    EXPECT_EQ(HmStreamGetSaveVersion(stream.Get(), table), saved) << document;
  }
}

TEST_F(SavedObjects, CreateObject) {
  EXPECT_TRUE(CreateObject<IPersistStream>(kHolderClass));
  EXPECT_FALSE(CreateObject<IStream>(kHolderClass));
  // Starts as something other than null, so that the check below proves that the failed call
  // cleared it.
  void* out = this;
  EXPECT_EQ(HmCreateInstance(GUID{}, nullptr, kAnyContext, IUnknown::kIid, &out),
            CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(out, nullptr);
}

}  // namespace

}  // namespace Vrel
