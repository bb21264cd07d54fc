/*
 * Checks that a clone is free of its source and comes as the interface asked for, and that a name
 * is opened to the object it stands for.
 */
#include "module/values/objects.h"

#include <gtest/gtest.h>

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

TEST(Objects, Copies) {
  const ComPtr<IPoint> point = MakePoint(1, 2);
  ComPtr<IPoint> copy;
  ASSERT_EQ(CloneAs(point.Get(), copy.Out()), S_OK);
  point->SetXY(3, 4);
  double x = 0, y = 0;
  copy->GetXY(&x, &y);
  EXPECT_EQ(x, 1);
  ComPtr<IPropertySet> set;
  // The point can be cloned, but the copy is no property set.
  EXPECT_EQ(CloneAs(point.Get(), set.Out()), E_NOINTERFACE);
  EXPECT_EQ(CloneAs(nullptr, set.Out()), E_FAIL);
}

class Name final : public ComObject<IName> {
 public:
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }
  // Object and status are set apart, so a test can have success without an object.
  HRESULT Open(IUnknown** out) override {
    thing.CopyTo(out);
    return result;
  }
  ComPtr<IUnknown> thing = NewPropertySet();
  HRESULT result = S_OK;
};

TEST(Objects, WhatANameStandsFor) {
  auto name = MakeObject<Name>();
  ComPtr<IPropertySet> set;
  EXPECT_EQ(OpenName(name.Get(), set.Out()), S_OK);
  EXPECT_TRUE(set);
  ComPtr<IPoint> point;
  EXPECT_EQ(OpenName(name.Get(), point.Out()), E_NOINTERFACE);
  EXPECT_EQ(OpenName(set.Get(), point.Out()), E_NOINTERFACE);
  name->thing.Reset();
  EXPECT_EQ(OpenName(name.Get(), set.Out()), E_POINTER);
  // The object is still missing, but the failure of Open comes before that.
  name->result = E_ACCESSDENIED;
  EXPECT_EQ(OpenName(name.Get(), set.Out()), E_ACCESSDENIED);
  EXPECT_FALSE(set);
}

}  // namespace

}  // namespace Vrel
