/*
 * Checks how objects are counted, identified, built into one another and found by class id or
 * name. The constructors and destructors of the test classes keep the counter living, so a test
 * that ends at 0 has neither leaked an object nor destroyed one twice. GetThingClass hands out a
 * factory for CThing and is known to CreateInstance between AddClassSource and RemoveClassSource.
 * A test that adds a source must take it back, or later tests would still find the class.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <string_view>
#include <thread>
#include <vector>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

struct IThing : IUnknown {
  static constexpr GUID kIid = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C01");
  virtual int Number() = 0;
};
struct IOther : IUnknown {
  static constexpr GUID kIid = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C02");
  virtual int Other() = 0;
};
constexpr GUID kThingClass = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C03");

std::atomic<int> living{0};

class CThing final : public ComObject<IThing, IOther> {
 public:
  CThing() { ++living; }
  ~CThing() override { --living; }
  int Number() override { return 1; }
  int Other() override { return 2; }
};

class CThingFactory final : public ComObject<IClassFactory> {
 public:
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) override {
    return CreateComponent<CThing>(outer, iid, out);
  }
  HRESULT LockServer(bool) override { return S_OK; }
};

// The factory is new for each look-up; the reference that QueryInterface adds keeps it alive once
// the temporary pointer is gone.
HRESULT GetThingClass(const GUID& clsid, const GUID& iid, void** out) {
  if (clsid != kThingClass) return CLASS_E_CLASSNOTAVAILABLE;
  return MakeObject<CThingFactory>()->QueryInterface(iid, out);
}

TEST(ComObject, HasOneIdentityBehindAllFaces) {
  ComPtr<IThing> thing = MakeObject<CThing>(), second = MakeObject<CThing>();
  ComPtr<IOther> other = thing.As<IOther>();
  ASSERT_TRUE(other);
  // IThing and IOther each bring their own IUnknown base, so the raw pointers differ. Asking for
  // IUnknown must give the same pointer from both.
  EXPECT_EQ(thing.As<IUnknown>(), other.As<IUnknown>());
  EXPECT_TRUE(IsSameObject(thing.Get(), other.Get()));
  EXPECT_FALSE(IsSameObject(thing.Get(), second.Get()));
  EXPECT_FALSE(IsSameObject(thing.Get(), nullptr));
  EXPECT_FALSE(thing.As<IClone>());
}

class CPart final : public WithFaces<Aggregable, IOther> {
 public:
  explicit CPart(IUnknown* outer) : WithFaces(outer) { ++living; }
  ~CPart() override { --living; }
  int Other() override { return 3; }
};

// Answers IThing itself and everything else through its part.
class CWhole final : public ComObject<IThing> {
 public:
  CWhole() {
    ++living;
    // With an outer object the part has to be asked for IUnknown. That pointer owns the part,
    // while the part's other faces count their references at the whole.
    EXPECT_EQ(CreateComponent<CPart>(this, IUnknown::kIid, reinterpret_cast<void**>(part_.Out())),
              S_OK);
    // A face of the part that is kept here must not keep this object alive.
    EXPECT_EQ(part_->QueryInterface(IOther::kIid, reinterpret_cast<void**>(&other_)), S_OK);
    Release();
  }
  ~CWhole() override { --living; }
  int Number() override { return other_->Other(); }

 private:
  // The part's face adds its reference to this object. Without the Release, each such query would
  // leave one too many and the whole would never die.
  void* QueryMore(const GUID& iid) override {
    void* face = nullptr;
    if (part_->QueryInterface(iid, &face) == S_OK) Release();  // the caller adds its own
    return face;
  }
  ComPtr<IUnknown> part_;
  // Not counted; it is valid as long as part_ holds the part.
  IOther* other_ = nullptr;
};

TEST(ComObject, LendsItsIdentityToAPart) {
  ComPtr<IThing> whole = MakeObject<CWhole>();
  EXPECT_EQ(living, 2);
  EXPECT_EQ(whole->Number(), 3);
  ComPtr<IOther> other = whole.As<IOther>();
  ASSERT_TRUE(other);
  EXPECT_TRUE(IsSameObject(whole.Get(), other.Get()));
  EXPECT_EQ(other.As<IThing>(), whole);  // the whole answers for its part
  EXPECT_FALSE(other.As<IClone>());
  // The face of the part still counts at the whole, so both objects live until other is reset.
  whole.Reset();
  EXPECT_EQ(other->Other(), 3);
  other.Reset();
  EXPECT_EQ(living, 0);

  void* out = nullptr;
  whole = MakeObject<CThing>();
  // A part inside another object may be asked for nothing but IUnknown at first, so IOther is
  // refused here; without an outer object the same request succeeds.
  EXPECT_EQ(CreateComponent<CPart>(whole.Get(), IOther::kIid, &out), CLASS_E_NOAGGREGATION);
  ASSERT_EQ(CreateComponent<CPart>(nullptr, IOther::kIid, &out), S_OK);  // alone it works as well
  other = ComPtr<IOther>::Attach(static_cast<IOther*>(out));
  EXPECT_TRUE(IsSameObject(other.Get(), other.As<IUnknown>().Get()));
  other.Reset();
  EXPECT_EQ(living, 1);
}

TEST(ComObjectThreads, IsDestroyedOnce) {
  IThing* thing = MakeObject<CThing>().Detach();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread gets its reference before it starts, so the object cannot die under a thread
    // that has yet to run. The main thread gives up its own before joining, which leaves the last
    // Release to whichever thread comes last, after 8 * 125,000 further pairs of AddRef and
    // Release.
    thing->AddRef();
    threads.emplace_back([thing] {
      for (int round = 0; round < 125'000; ++round) ComPtr<IThing> holder(thing);
      thing->Release();
    });
  }
  thing->Release();
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(living, 0);
}

TEST(ClassObjects, AreFoundInSourcesAndInTheTable) {
  ComPtr<IThing> thing;
  EXPECT_EQ(CreateInstance(kThingClass, thing.Out()), CLASS_E_CLASSNOTAVAILABLE);
  AddClassSource(GetThingClass, nullptr);
  EXPECT_EQ(CreateInstance(kThingClass, thing.Out()), S_OK);
  ComPtr<IOther> other;
  EXPECT_EQ(CoCreateInstance(kThingClass, thing.Get(), IUnknown::kIid,
                             reinterpret_cast<void**>(other.Out())),
            CLASS_E_NOAGGREGATION);
  ComPtr<IClone> clone;
  // The class is found but lacks this face; the object made for the attempt must be gone again, as
  // the count of 0 below shows.
  EXPECT_EQ(CreateInstance(kThingClass, clone.Out()), E_NOINTERFACE);
  RemoveClassSource(GetThingClass);
  EXPECT_EQ(CreateInstance(kThingClass, thing.Out()), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_FALSE(thing);
  EXPECT_EQ(living, 0);

  ComPtr<IErrorList> list;
  EXPECT_EQ(CreateInstance(kErrorListClass, list.Out()), S_OK);
  // Starts as its own address, so that the null below must come from the failed call.
  void* none = &none;
  EXPECT_EQ(CoGetClassObject(GUID{}, IClassFactory::kIid, &none), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_EQ(none, nullptr);
}

TEST(ClassObjects, AreFoundByNameInTheirSource) {
  // This source knows the name without a version. That .1 and .12 are found as well shows that
  // trailing digits are cut off before it is asked.
  AddClassSource(GetThingClass, [](const char16_t* name, GUID* out) -> HRESULT {
    if (std::u16string_view(name) != u"vrelTest.Thing") return CO_E_CLASSSTRING;
    *out = kThingClass;
    return S_OK;
  });
  GUID clsid;
  for (const char16_t* name : {u"vrelTest.Thing", u"vrelTest.Thing.1", u"vrelTest.Thing.12"}) {
    EXPECT_EQ(CLSIDFromProgID(name, &clsid), S_OK);
    EXPECT_EQ(clsid, kThingClass);
  }
  BSTR name = nullptr;
  EXPECT_EQ(ProgIDFromCLSID(kThingClass, &name), CO_E_CLASSSTRING);  // known, but not registered
  RemoveClassSource(GetThingClass);
  for (const char16_t* unknown : {u"vrelTest.Thing", u"", u".", u"1"}) {
    clsid = kThingClass;
    EXPECT_EQ(CLSIDFromProgID(unknown, &clsid), CO_E_CLASSSTRING);
    EXPECT_TRUE(clsid.IsZero());
  }
}

// A source is taken back while others look classes up in it: afterwards nobody is in it any more.
TEST(ClassObjectsThreads, RemovingASourceWaitsForItsLookUps) {
  // The source may capture nothing, as it is passed as a plain function, so its flags are static
  // and have to be reset here.
  static std::atomic<bool> removed, entered_late;
  removed = entered_late = false;
  auto source = [](const GUID& clsid, const GUID& iid, void** out) -> HRESULT {
    HRESULT hr = GetThingClass(clsid, iid, out);
    std::this_thread::yield();
    if (removed) entered_late = true;
    return hr;
  };
  AddClassSource(source, nullptr);
  std::atomic<int> made{0};
  std::atomic<bool> stop{false};
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      ComPtr<IThing> thing;
      while (!stop) made += CreateInstance(kThingClass, thing.Out()) == S_OK;
    });
  }
  while (made < 100) std::this_thread::yield();
  RemoveClassSource(source);
  // Set after RemoveClassSource has returned: a look-up still inside the source would see it after
  // its yield and report itself. The wait for 100 objects ensures that look-ups are under way
  // before the removal.
  removed = true;
  std::this_thread::yield();
  stop = true;
  for (auto& thread : threads) thread.join();
  EXPECT_FALSE(entered_late);
}

}  // namespace

}  // namespace Vrel
