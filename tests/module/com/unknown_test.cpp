/*
 * Checks the base of the COM objects: which faces they answer, how they count references, how they
 * report errors and how one object can be part of another. House and Shop form two levels of
 * faces, and Mall holds a Shop as its part. The tests watch ModuleLockCount to see that objects
 * live as long as a face is held and are gone afterwards, so an object left over by one test would
 * upset the counts of another. EnumString is tested at the end.
 */
#include "module/com/unknown.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "module/com/enum_string.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

struct INamed : IUnknown {
  static constexpr GUID kIid = Uuid("5D0F3B52-7E0A-4C0B-9E57-2C1D3B7A0001");
  virtual String Name() = 0;
};
struct IPlace : IUnknown {
  static constexpr GUID kIid = Uuid("5D0F3B52-7E0A-4C0B-9E57-2C1D3B7A0002");
  virtual int Place() = 0;
};
// House lists only this interface and still has to answer for IPlace, which it extends.
struct IPlace2 : IPlace {
  static constexpr GUID kIid = Uuid("5D0F3B52-7E0A-4C0B-9E57-2C1D3B7A0003");
  using Extends = IPlace;
  virtual int Floor() = 0;
};
struct IShop : IUnknown {
  static constexpr GUID kIid = Uuid("5D0F3B52-7E0A-4C0B-9E57-2C1D3B7A0004");
  virtual bool IsOpen() = 0;
};

// Reports no errors and cannot be made by hosts.
class House : public WithFaces<Unknown, INamed, IPlace2> {
 public:
  // Without an outer object the house stands alone; with one it is a part and shares the identity
  // of the whole.
  explicit House(IUnknown* outer = nullptr) : WithFaces(outer) {}
  String Name() override { return u"house"; }
  int Place() override { return 7; }
  int Floor() override { return 1; }
};

constexpr GUID kShopClass = Uuid("5D0F3B52-7E0A-4C0B-9E57-2C1D3B7A0005");

// A shop for as long as it is open.
class Shop final : public WithFaces<House, IShop> {
 public:
  explicit Shop(IUnknown* outer = nullptr) : WithFaces(outer) {}
  String Name() override { return u"shop"; }
  bool IsOpen() override { return is_open; }
  // Tests switch this while the object lives, which changes the faces it answers from then on.
  bool is_open = true;

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override {
    // A closed shop passes the question to the level below, which does not know IShop and so
    // refuses it. Other faces are not affected.
    if (iid == IShop::kIid && !is_open) return House::InternalQueryInterface(iid, out);
    return WithFaces::InternalQueryInterface(iid, out);
  }
  // House overrides none of these three, so it has a zero class identifier and no
  // ISupportErrorInfo.
  GUID ClassIdentifier() const override { return kShopClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelTest.Shop\""; }
  const char16_t* GetHelpFile() const override { return u"\"help.txt\""; }
};

String Description() {
  ComPtr<IErrorInfo> info;
  // Tells a thread without an error from one whose error has an empty description.
  if (GetErrorInfo(info.Out()) != S_OK) return u"(none)";
  BString text;
  info->GetDescription(text.Out());
  return text.Str();
}

TEST(Unknown, AnswersTheFacesOfAllItsLevelsUnderOneIdentity) {
  ComPtr<Shop> shop = MakeObject<Shop>();
  ComPtr<IShop> face = shop.As<IShop>();
  ComPtr<INamed> named = face.As<INamed>();
  ComPtr<IPlace> place = named.As<IPlace>();
  ASSERT_TRUE(face && named && place && place.As<IPlace2>());
  EXPECT_EQ(named->Name(), u"shop");
  EXPECT_EQ(place->Place(), 7);
  // Whichever face is asked, IUnknown must be the same pointer, as COM compares objects by it.
  EXPECT_EQ(face.As<IUnknown>(), place.As<IUnknown>());

  // Starts as something other than null, so that the check below proves that a refused query
  // clears it.
  void* out = &out;
  EXPECT_EQ(shop->QueryInterface(IClone::kIid, &out), E_NOINTERFACE);
  EXPECT_EQ(out, nullptr);
  for (const GUID& iid : {IShop::kIid, IUnknown::kIid, IClone::kIid}) {
    EXPECT_EQ(shop->QueryInterface(iid, nullptr), E_POINTER);
  }
  shop->is_open = false;
  EXPECT_FALSE(named.As<IShop>());
  EXPECT_TRUE(named.As<IPlace>());
}

// Hosts do so before they read why a call has failed.
TEST(Unknown, KeepsTheReasonOfAFailureWhenAskedForAFaceThatItLacks) {
  const ComPtr<Shop> shop = MakeObject<Shop>();
  FailWith(E_FAIL, u"closed today");
  EXPECT_FALSE(shop.As<IClone>());
  EXPECT_EQ(Description(), u"closed today");
}

TEST(Unknown, TellsItsClassAndWhetherItReportsErrorsByFacesOfTheirOwn) {
  // The counts at the end mean something only if no object is left from before.
  ASSERT_EQ(ModuleLockCount(), 0);
  ComPtr<House> house = MakeObject<House>();
  EXPECT_FALSE(house.As<ISupportErrorInfo>());
  // Filled beforehand, so that a zero afterwards must have been written by the call.
  GUID clsid = kShopClass;
  BString name;
  EXPECT_EQ(house.As<IClassID>()->GetClassID(&clsid), S_OK);
  EXPECT_TRUE(clsid.IsZero());
  EXPECT_EQ(house.As<IClassID>()->GetProgID(name.Out()), E_FAIL);

  ComPtr<Shop> shop = MakeObject<Shop>();
  ComPtr<IClassID> id = shop.As<IClassID>();
  EXPECT_EQ(id->GetClassID(&clsid), S_OK);
  EXPECT_EQ(clsid, kShopClass);
  EXPECT_EQ(id->GetProgID(nullptr), E_POINTER);
  ComPtr<ISupportErrorInfo> support = id.As<ISupportErrorInfo>(),
                            other = id.As<ISupportErrorInfo>();
  ASSERT_TRUE(support && other);
  // Each query makes a new face object, yet both belong to the identity of the shop.
  EXPECT_NE(support, other);
  EXPECT_TRUE(IsSameObject(support.Get(), shop->Identity()));
  // The answer is S_OK even for an interface that the shop does not have.
  EXPECT_EQ(support->InterfaceSupportsErrorInfo(IClone::kIid), S_OK);

  house.Reset();
  id.Reset();
  other.Reset();
  shop.Reset();
  EXPECT_EQ(ModuleLockCount(), 1) << "the last such face holds the object";
  support.Reset();
  EXPECT_EQ(ModuleLockCount(), 0);
}

// Hands everything but its name to the shop inside it, whose faces it keeps.
class Mall final : public WithFaces<Unknown, INamed> {
 public:
  Mall() {
    // The part gets the whole as its outer object and is asked for IUnknown, as COM demands when
    // one object is built into another. This pointer is the part's own, while its other faces pass
    // their queries and counts to the whole.
    EXPECT_EQ(CreateComponent<Shop>(Outer(), IUnknown::kIid, reinterpret_cast<void**>(shop_.Out())),
              S_OK);
    EXPECT_EQ(shop_->QueryInterface(IPlace::kIid, reinterpret_cast<void**>(&place_)), S_OK);
    Release();  // a face of the part must not keep the whole alive
  }
  ~Mall() override {
    // Gives back the reference that the constructor dropped, because releasing place_ counts down
    // on the whole. This has to happen here, while shop_ still keeps the part alive.
    AddRef();
    place_->Release();
  }
  String Name() override { return u"mall"; }

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override {
    // IUnknown must come from the whole, or its faces would show two identities. The rest goes to
    // the part's own IUnknown; asking one of its other faces would lead back here without end.
    if (iid == INamed::kIid || iid == IUnknown::kIid) {
      return WithFaces::InternalQueryInterface(iid, out);
    }
    return shop_->QueryInterface(iid, out);
  }

 private:
  ComPtr<IUnknown> shop_;
  // A plain pointer, since it holds no counted reference once the constructor is done.
  IPlace* place_ = nullptr;
};

TEST(Unknown, CanBeAPartOfAControllingObject) {
  ComPtr<INamed> mall = MakeObject<Mall>();
  // The mall and the shop inside it count as one each.
  EXPECT_EQ(ModuleLockCount(), 2);
  ComPtr<IShop> shop = mall.As<IShop>();
  ASSERT_TRUE(shop);
  EXPECT_TRUE(IsSameObject(shop.Get(), mall.Get()));
  EXPECT_EQ(shop.As<INamed>()->Name(), u"mall");
  // Also the faces that are made on demand belong to the whole and hold it.
  ComPtr<IClassID> id = mall.As<IClassID>();
  EXPECT_TRUE(IsSameObject(id.Get(), mall.Get()));
  shop.Reset();
  mall.Reset();
  GUID clsid;
  EXPECT_EQ(id->GetClassID(&clsid), S_OK);
  // The mall does not answer IClassID itself, so the class is that of its part, although the name
  // below is the mall's.
  EXPECT_EQ(clsid, kShopClass);
  EXPECT_EQ(id.As<INamed>()->Name(), u"mall");
  id.Reset();
  EXPECT_EQ(ModuleLockCount(), 0) << "both are destroyed, and once only";
}

TEST(Unknown, ACopyIsAnObjectOfItsOwn) {
  ComPtr<Shop> shop = MakeObject<Shop>();
  shop->is_open = false;
  ComPtr<Shop> copy = MakeObject<Shop>(*shop);
  EXPECT_FALSE(copy->is_open);
  EXPECT_FALSE(IsSameObject(shop->Identity(), copy->Identity()));
  // The copy takes over the state but not the references: it must outlive the original and be the
  // one object left.
  shop.Reset();
  EXPECT_EQ(copy.As<INamed>()->Name(), u"shop");
  EXPECT_EQ(ModuleLockCount(), 1);
}

TEST(UnknownThreads, LeavesItsErrorsToTheCallingThread) {
  ComPtr<Shop> shop = MakeObject<Shop>();
  std::thread([&] {
    EXPECT_EQ(shop->SetError(E_ABORT, 1131, IShop::kIid), E_ABORT);
    EXPECT_EQ(Description(), u"Index data is corrupted");
  }).join();
  // The error was set on the other thread and must not show here.
  EXPECT_EQ(Description(), u"(none)");

  EXPECT_EQ(shop->SetError(E_FAIL, u"", IShop::kIid), E_FAIL);
  // Replaces the error before it. The status code is passed through, and the missing text becomes
  // an empty description, not a null one.
  EXPECT_EQ(shop->SetError(E_ABORT, 999'999, IShop::kIid), E_ABORT);  // has no text
  ComPtr<IErrorInfo> info;
  ASSERT_EQ(GetErrorInfo(info.Out()), S_OK);
  GUID iid;
  BString source, help, description;
  info->GetGUID(&iid);
  info->GetSource(source.Out());
  info->GetHelpFile(help.Out());
  info->GetDescription(description.Out());
  EXPECT_EQ(iid, IShop::kIid);
  EXPECT_EQ(source, u"\"vrelTest.Shop\"");
  EXPECT_EQ(help, u"\"help.txt\"");
  EXPECT_TRUE(description.IsEmpty() && !description.IsNull());
}

TEST(UnknownThreads, IsDestroyedOnce) {
  // Detach leaves the test with one reference of its own to release by hand.
  INamed* shop = MakeObject<Shop>().Detach();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Counted before the thread starts, so that the object cannot vanish before the thread uses
    // it.
    shop->AddRef();
    threads.emplace_back([shop] {
      for (int round = 0; round < 10'000; ++round) ComPtr<INamed> holder(shop);
      shop->Release();
    });
  }
  // Released before the threads are joined, so the last reference may fall on any of the nine
  // threads.
  shop->Release();
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(ModuleLockCount(), 0);
}

TEST(EnumString, GivesItsTextsInOrderAndAgain) {
  // The empty text in the middle must differ from the end: it comes with S_OK and is not null,
  // while the end gives S_FALSE and null.
  ComPtr<IEnumBSTR> texts = MakeObject<EnumString>(StringArray{u"a", u"", u"c"});
  for (int round = 0; round < 2; ++round) {
    BString text;
    for (const char16_t* expected : {u"a", u"", u"c"}) {
      ASSERT_EQ(texts->Next(text.Out()), S_OK);
      EXPECT_EQ(text, expected);
      EXPECT_FALSE(text.IsNull());
    }
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(texts->Next(text.Out()), S_FALSE);
      EXPECT_TRUE(text.IsNull());
    }
    EXPECT_EQ(texts->Reset(), S_OK);
  }
  EXPECT_EQ(texts->Next(nullptr), E_POINTER);
}

}  // namespace

}  // namespace Vrel
