/*
 * Tests the plain property set, a list of named values that keeps its order and ignores letter
 * case in names. Small helpers read a set through its interface and check each call on the way, so
 * the tests can compare values or lines of name=value. The first tests cover lookup, kinds of
 * value, equality, cloning and a long random run against a simple list. The later ones save a
 * nested set to a stream, load it on another thread, and feed back cut, altered or very deeply
 * nested content.
 */
#include "platform/data/property_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <thread>

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

int32_t CountIn(IPropertySet* set) {
  int32_t count = -1;
  EXPECT_EQ(set->Count(&count), S_OK);
  return count;
}

Variant ValueIn(IPropertySet* set, const char16_t* name) {
  Variant value;
  EXPECT_EQ(set->GetProperty(name, value.Out()), S_OK) << ToUtf8(name);
  return value;
}

// "name=value" in the set's order.
std::vector<std::string> Listed(IPropertySet* set) {
  // The two arrays belong together by index: names as texts, values as variants, and as many of
  // one as of the other.
  Variant names, values;
  EXPECT_EQ(set->GetAllProperties(names.Out(), values.Out()), S_OK);
  EXPECT_EQ(names.Kind(), VT_ARRAY | VT_BSTR);
  EXPECT_EQ(values.Kind(), VT_ARRAY | VT_VARIANT);
  EXPECT_EQ(SafeArrayCount(names.Get().parray), SafeArrayCount(values.Get().parray));
  std::vector<std::string> list;
  for (uint32_t i = 0; i < SafeArrayCount(names.Get().parray); ++i) {
    Variant name, value;
    EXPECT_EQ(SafeArrayGetElement(names.Get().parray, i, name.Out()), S_OK);
    EXPECT_EQ(SafeArrayGetElement(values.Get().parray, i, value.Out()), S_OK);
    list.push_back(ToUtf8(ToText(name) + u"=" + ToText(value)));
  }
  return list;
}

bool AreEqual(IPropertySet* a, IUnknown* b) {
  // Neither VARIANT_TRUE nor VARIANT_FALSE. If IsEqual returned S_OK without writing, this would
  // read as equal and the tests that expect a difference would fail.
  VARIANT_BOOL equal = 7;
  EXPECT_EQ(a->IsEqual(b, &equal), S_OK);
  return equal != 0;
}

ComPtr<IPropertySet> CloneOf(IPropertySet* set) {
  ComPtr<IUnknown> clone;
  EXPECT_EQ(QueryFor<IClone>(set)->Clone(clone.Out()), S_OK);
  return clone.As<IPropertySet>();
}

double XOf(const Variant& value) {
  double x = 0, y = 0;
  EXPECT_EQ(QueryFor<IPoint>(value.Get().punkVal)->GetXY(&x, &y), S_OK);
  return x;
}

TEST(PropertySet, FindsNamesInAnyLetterCaseAndKeepsTheFirstSpelling) {
  ComPtr<IPropertySet> set = CreateObject<IPropertySet>(kPropertySetClass);
  EXPECT_EQ(set->SetProperty(u"City", Variant(1)), S_OK);
  // Replaces the value of City without adding a property; place and first spelling stay, so the
  // list shows City=2.
  EXPECT_EQ(set->SetProperty(u"CITY", Variant(2)), S_OK);
  EXPECT_EQ(set->SetProperty(u"stra\u00DFe \u00E9", Variant(3)), S_OK);
  EXPECT_EQ(ValueIn(set.Get(), u"city"), Variant(2));
  EXPECT_EQ(ValueIn(set.Get(), u"STRA\u00DFE \u00C9"), Variant(3));
  EXPECT_THAT(Listed(set.Get()), ElementsAre("City=2", "stra\u00DFe \u00E9=3"));

  Variant value(7);
  // A raw VARIANT with a known content shows that a failed read leaves the caller's value alone.
  VARIANT out = value.Detach();
  EXPECT_TRUE(Failed(set->GetProperty(u"Zip", &out)));
  EXPECT_EQ(out.vt, VT_I4);
  EXPECT_EQ(out.lVal, 7);

  // A null name is the empty one.
  EXPECT_EQ(set->SetProperty(u"", Variant(4)), S_OK);
  EXPECT_EQ(ValueIn(set.Get(), u""), Variant(4));
  EXPECT_EQ(set->RemoveProperty(nullptr), S_OK);
  EXPECT_EQ(CountIn(set.Get()), 2);
}

TEST(PropertySet, KeepsItsOrderWhenPropertiesGo) {
  ComPtr<IPropertySet> set = NewPropertySet();
  for (const char16_t* name : {u"A", u"B", u"C", u"D"}) set->SetProperty(name, Variant(name));
  EXPECT_EQ(set->RemoveProperty(u"b"), S_OK);
  EXPECT_EQ(set->RemoveProperty(u"X"), S_OK);
  EXPECT_THAT(Listed(set.Get()), ElementsAre("A=A", "C=C", "D=D"));

  Variant names, values;
  ASSERT_EQ(set->GetAllProperties(names.Out(), values.Out()), S_OK);
  // Two empty values clear the set, while the arrays fetched before keep their content and can
  // fill it again. A call with unsuitable values must fail without changing anything.
  EXPECT_EQ(set->SetProperties(Variant(), Variant()), S_OK);
  EXPECT_THAT(Listed(set.Get()), IsEmpty());
  EXPECT_EQ(set->SetProperties(names, values), S_OK);
  EXPECT_EQ(set->SetProperties(names, Variant(1)), E_INVALIDARG);
  EXPECT_THAT(Listed(set.Get()), ElementsAre("A=A", "C=C", "D=D"));
}

// Every kind of value comes back as it was, and the set holds copies.
TEST(PropertySet, GivesBackEveryKindOfValue) {
  // Has zeros in the middle, so it comes back whole only if the length is kept and not searched
  // for.
  const char16_t handle[] = {0x1234, 0, 0, 0x7F};
  ComPtr<IPoint> point = MakePoint(1, 2);
  SAFEARRAY* array = SafeArrayCreateVector(VT_UNKNOWN, 2);
  ASSERT_EQ(SafeArrayPutElement(array, 1, Variant(point)), S_OK);
  const Variant values[] = {Variant(),      Variant::Null(),
                            Variant(true),  Variant(int64_t{1} << 40),
                            Variant(-1.5),  Variant::Date(45351.5),
                            Variant(u""),   Variant(std::u16string_view(handle, 4)),
                            Variant(point), Variant::Array(array)};
  ComPtr<IPropertySet> set = NewPropertySet();
  // The same name is used each time, so each value also has to replace one of another kind.
  for (const Variant& value : values) {
    ASSERT_EQ(set->SetProperty(u"v", value), S_OK);
    EXPECT_EQ(ValueIn(set.Get(), u"v"), value) << value.Kind();
  }
  // A null text stays null, and what a reference points to is copied.
  set->SetProperty(u"null", Variant(BString()));
  EXPECT_EQ(ValueIn(set.Get(), u"null").Get().bstrVal, nullptr);
  BString text(u"referred");
  BSTR place = text.Get();
  VARIANT reference;
  VariantInit(&reference);
  reference.vt = VT_BYREF | VT_BSTR;
  reference.byref = &place;
  ASSERT_EQ(set->SetProperty(u"ref", reference), S_OK);
  // The reference points at the place of the text, not at a copy. The set must have taken the text
  // during SetProperty, as what was referred to is gone after this line.
  text = BString(u"changed");
  EXPECT_EQ(ValueIn(set.Get(), u"ref"), Variant(u"referred"));
}

TEST(PropertySet, ComparesAndClonesByContent) {
  ComPtr<IPropertySet> a = NewPropertySet(), b = NewPropertySet();
  ComPtr<IPoint> point = MakePoint(1, 2);
  a->SetProperty(u"Shape", Variant(point));
  a->SetProperty(u"City", Variant(u"Ulm"));
  b->SetProperty(u"CITY", Variant(u"Ulm"));
  b->SetProperty(u"Shape", Variant(MakePoint(1, 2)));
  EXPECT_TRUE(AreEqual(a.Get(), b.Get()));

  ComPtr<IPropertySet> clone = CloneOf(a.Get());
  // Reading a value gives the very point the clone holds, so the move changes the clone; that is
  // why the two sets differ afterwards. The original still has x = 1, so cloning copied the point
  // as well.
  QueryFor<IPoint>(ValueIn(clone.Get(), u"Shape").Get().punkVal)->SetXY(9, 9);
  EXPECT_EQ(XOf(ValueIn(a.Get(), u"Shape")), 1);
  EXPECT_FALSE(AreEqual(a.Get(), clone.Get()));

  // Letter case is ignored in names only, not in values.
  b->SetProperty(u"City", Variant(u"ULM"));
  EXPECT_FALSE(AreEqual(a.Get(), b.Get()));
  EXPECT_FALSE(AreEqual(a.Get(), point.Get()));
  EXPECT_FALSE(AreEqual(a.Get(), nullptr));
}

// A set of another class, as candidates and requests of the library are.
class COtherSet final : public ComObject<IPropertySet> {
 public:
  explicit COtherSet(ComPtr<IPropertySet> set) : set_(std::move(set)) {}
  HRESULT Count(int32_t* out) override { return set_->Count(out); }
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    return set_->GetProperty(name, out);
  }
  HRESULT GetProperties(VARIANT* out) override { return set_->GetProperties(out); }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    return set_->GetAllProperties(names, values);
  }
  // Changing and comparing are refused, so whoever is handed such a set has to get by with the
  // reading calls above.
  HRESULT SetProperty(const char16_t*, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT SetProperties(const VARIANT&, const VARIANT&) override { return E_NOTIMPL; }
  HRESULT IsEqual(IUnknown*, VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT RemoveProperty(const char16_t*) override { return E_NOTIMPL; }

 private:
  ComPtr<IPropertySet> set_;
};

TEST(PropertySet, TakesSetsOfOtherClasses) {
  ComPtr<IPropertySet> set = NewPropertySet(), copy;
  set->SetProperty(u"Shape", Variant(MakePoint(1, 2)));
  ComPtr<IPropertySet> other = MakeObject<COtherSet>(set);
  EXPECT_TRUE(AreEqual(set.Get(), other.Get()));
  ASSERT_EQ(CopyPropertySet(other.Get(), copy.Out()), S_OK);
  QueryFor<IPoint>(ValueIn(copy.Get(), u"Shape").Get().punkVal)->SetXY(9, 9);
  EXPECT_EQ(XOf(ValueIn(set.Get(), u"Shape")), 1);
  EXPECT_EQ(CopyPropertySet(nullptr, copy.Out()), E_INVALIDARG);
}

// Small and large sets, replaced and removed values: the same answers as from a plain list.
TEST(PropertySet, AgreesWithAPlainListAfterManyChanges) {
  std::mt19937 random(7);
  ComPtr<IPropertySet> set = NewPropertySet();
  std::vector<std::pair<String, Variant>> list;
  for (int step = 0; step < 6000; ++step) {
    // The set grows to some 60 names and shrinks again.
    String name = Format("n%d", static_cast<int>(random() % 90));
    auto found = std::find_if(list.begin(), list.end(), [&](auto& p) { return p.first == name; });
    // One step in three removes, the others set, so each of the 90 names is present about two
    // thirds of the time, which gives the 60. After step 5500 the remaining 499 steps only remove.
    if (random() % 3 == 0 || step > 5500) {
      if (found != list.end()) list.erase(found);
      ASSERT_EQ(set->RemoveProperty(name.c_str()), S_OK);
    } else {
      Variant value = random() % 4 ? Variant(String(random() % 40, u'x')) : Variant(step);
      if (found == list.end()) {
        list.emplace_back(name, value);
      } else {
        found->second = value;
      }
      // The list has already taken the name in small letters. The set may meet the upper-case form
      // first and keep that spelling, so the lines below are compared without letter case.
      if (random() % 2) MakeUpper(&name);
      ASSERT_EQ(set->SetProperty(name.c_str(), value), S_OK);
    }
    if (step % 50 != 0) continue;
    ASSERT_EQ(CountIn(set.Get()), static_cast<int32_t>(list.size()));
    for (auto& [key, value] : list) ASSERT_EQ(ValueIn(set.Get(), key.c_str()), value);
    std::vector<std::string> listed = Listed(set.Get());
    for (size_t i = 0; i < list.size(); ++i) {
      String line = list[i].first + u"=" + ToText(list[i].second);
      ASSERT_EQ(CompareNoCase(ToWide(listed[i]), line), 0) << step;
    }
    ASSERT_TRUE(AreEqual(CloneOf(set.Get()).Get(), set.Get()));
  }
}

// ---- Saving ------------------------------------------------------------------------------------

// A request with a set in an array in the set, a shape and a blob.
ComPtr<IPropertySet> NestedSet() {
  ComPtr<IPropertySet> set = NewPropertySet(), inner = NewPropertySet();
  ComPtr<IArray> array = NewArray();
  inner->SetProperty(u"Shape", Variant(MakePoint(1, 2)));
  array->Add(inner.Get());
  array->Add(nullptr);
  set->SetProperty(u"Items", Variant(array));
  set->SetProperty(u"Text", Variant(u"a\u20ACb"));
  set->SetProperty(u"Null", Variant(BString()));
  // The first byte is zero, so the length has to be given; it could not be found from the literal.
  set->SetProperty(u"Blob", Variant(NewMemoryBlob("\0\1\2", 3)));
  set->SetProperty(u"Class", Variant(NewClassIdentifier(kPointClass)));
  return set;
}

// Gives the inner set itself, not a copy: a change made through it shows in the outer set, which
// the next test relies on.
ComPtr<IPropertySet> FirstItem(IPropertySet* set) {
  ComPtr<IUnknown> item;
  QueryFor<IArray>(ValueIn(set, u"Items").Get().punkVal)->Element(0, item.Out());
  return item.As<IPropertySet>();
}

TEST(PropertySetThreads, GoesToAnotherThreadByValue) {
  ComPtr<IPropertySet> set = NestedSet(), clone = CloneOf(set.Get());
  ComPtr<IStream> stream = NewMemoryStream();
  ComPtr<IPersistStream> saved = set.As<IPersistStream>();
  ASSERT_EQ(saved->Save(stream.Get(), VARIANT_FALSE), S_OK);
  uint64_t size = 0, size_max = 0;
  stream->GetSize(&size);
  EXPECT_EQ(saved->GetSizeMax(&size_max), S_OK);
  EXPECT_GE(size_max, size);
  // Works on the locals by reference, which is sound because the thread is joined before they go.
  std::thread([&] {
    stream->Seek(0, IStream::kBegin, nullptr);
    ComPtr<IPropertySet> loaded = NewPropertySet();
    ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.Get()), S_OK);
    EXPECT_TRUE(AreEqual(loaded.Get(), set.Get()));
    FirstItem(loaded.Get())->SetProperty(u"Shape", Variant(0));
    EXPECT_FALSE(AreEqual(loaded.Get(), set.Get()));
  }).join();
  EXPECT_TRUE(AreEqual(clone.Get(), set.Get()));
  FirstItem(clone.Get())->RemoveProperty(u"Shape");
  EXPECT_EQ(XOf(ValueIn(FirstItem(set.Get()).Get(), u"Shape")), 1);
}

TEST(PropertySet, RefusesDamagedStreams) {
  ComPtr<IStream> stream = NewMemoryStream();
  ASSERT_EQ(NestedSet().As<IPersistStream>()->Save(stream.Get(), VARIANT_FALSE), S_OK);
  uint64_t size = 0;
  stream->GetSize(&size);
  std::string bytes(size, '\0');
  stream->Seek(0, IStream::kBegin, nullptr);
  ASSERT_EQ(stream->Read(bytes.data(), static_cast<uint32_t>(size), nullptr), S_OK);

  auto load = [](const std::string& content) {
    ComPtr<IStream> input = NewMemoryStream();
    input->Write(content.data(), static_cast<uint32_t>(content.size()), nullptr);
    input->Seek(0, IStream::kBegin, nullptr);
    ComPtr<IPropertySet> set = NewPropertySet();
    set->SetProperty(u"Old", Variant(1));
    HRESULT hr = set.As<IPersistStream>()->Load(input.Get());
    // Loading is all or nothing: a refused stream must leave the old content, not an empty or
    // half-filled set.
    if (Failed(hr)) {
      EXPECT_THAT(Listed(set.Get()), ElementsAre("Old=1"));
    }
    return hr;
  };
  EXPECT_EQ(load(bytes), S_OK);
  for (size_t cut = 0; cut < bytes.size(); ++cut) {
    EXPECT_TRUE(Failed(load(bytes.substr(0, cut)))) << cut;
  }
  for (size_t at = 0; at < bytes.size(); ++at) {  // right or refused, never a crash
    // Flips the lowest bit, the highest bit or all bits, so 0x02 becomes 0x03, 0x82 or 0xFD. The
    // result is not checked here, as a changed letter in a text can still be a valid stream.
    for (int change : {1, 0x80, 0xFF}) {
      std::string damaged = bytes;
      damaged[at] = static_cast<char>(damaged[at] ^ change);
      load(damaged);
    }
  }
}

// A set that holds itself, or one that a stream nests without end, must not use up the stack.
TEST(PropertySet, RefusesEndlessNesting) {
  ComPtr<IPropertySet> set = NewPropertySet();
  // The set now refers to itself, so Clone and Save would go down without end unless they limit
  // the depth.
  set->SetProperty(u"self", Variant(set));
  ComPtr<IUnknown> clone;
  EXPECT_TRUE(Failed(set.As<IClone>()->Clone(clone.Out())));
  EXPECT_TRUE(Failed(set.As<IPersistStream>()->Save(NewMemoryStream().Get(), VARIANT_FALSE)));
  // Breaks the circle, in which the set would keep itself alive, and leaves an empty set as the
  // innermost level for the loop.
  set->RemoveProperty(u"self");

  // Whatever can be saved can be loaded.
  for (int levels = 1; levels < 100; ++levels) {
    ComPtr<IPropertySet> outer = NewPropertySet(), loaded = NewPropertySet();
    outer->SetProperty(u"inner", Variant(set));
    set = outer;
    ComPtr<IStream> stream = NewMemoryStream();
    // Each pass wraps the set once more, until Save refuses. That may happen at level 21 at the
    // earliest, so 20 levels must work. Each level that was saved must also load, so Load may not
    // have a lower limit than Save.
    if (Failed(set.As<IPersistStream>()->Save(stream.Get(), VARIANT_FALSE))) {
      EXPECT_GT(levels, 20);
      return;
    }
    stream->Seek(0, IStream::kBegin, nullptr);
    ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.Get()), S_OK) << levels;
  }
  ADD_FAILURE() << "100 levels were saved";
}

}  // namespace

}  // namespace Vrel
