/*
 * Follows the way from a table's fields to the spatial reference of its shapes: the first geometry
 * field, its geometry definition and the reference in that. The test adds these links one at a
 * time and expects a failure until the last is there. What comes out at the end is an equal copy,
 * not the object that was put in.
 */
#include "module/shapes/geometry_fields.h"

#include <gtest/gtest.h>

#include "interfaces/locators/address_geocoding.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// Hands out the fields it was given as match fields and implements nothing else, so a lookup
// through it can rest on these alone.
class Geocoding final : public ComObject<IAddressGeocoding> {
 public:
  explicit Geocoding(IFields* fields) : fields_(fields) {}
  HRESULT GetMatchFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT GeocodeAddress(IPropertySet*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT MatchTable(ITable*, const char16_t*, const char16_t*, IUnknown*, const char16_t*,
                     IPropertySet*, ITrackCancel*) override {
    return E_NOTIMPL;
  }
  HRESULT CheckLocatorValid() override { return E_NOTIMPL; }

 private:
  ComPtr<IFields> fields_;
};

TEST(GeometryFields, GiveACopyOfTheirReference) {
  ComPtr<IFieldsEdit> fields = NewFields();
  ComPtr<IField> found;
  ComPtr<ISpatialReference> copy;
  fields->AddField(NewField(u"Name", kFieldText).Get());
  EXPECT_EQ(FindGeometryField(fields.Get(), found.Out()), E_FAIL);
  EXPECT_FALSE(found);

  ComPtr<IFieldEdit> shape = NewField(u"Shape", kFieldGeometry);
  fields->AddField(shape.Get());
  // With two geometry fields the first added is found.
  fields->AddField(NewField(u"Extent", kFieldGeometry).Get());
  ASSERT_EQ(FindGeometryField(fields.Get(), found.Out()), S_OK);
  EXPECT_TRUE(IsSameObject(found.Get(), shape.Get()));
  EXPECT_TRUE(Failed(GetGeometryFieldDefinition(fields.Get(), copy.Out())));

  auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  shape->PutGeometryDefinition(definition.Get());
  EXPECT_TRUE(Failed(GetGeometryFieldDefinition(fields.Get(), copy.Out())));
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(kWgs84Text);
  definition->SetSpatialReference(reference.Get());
  // Put again after the change, so the field has the reference even if it keeps a copy of the
  // definition.
  shape->PutGeometryDefinition(definition.Get());
  auto locator = MakeObject<Geocoding>(fields.Get());
  ASSERT_EQ(GetClassGeometryDefinition(locator.Get(), copy.Out()), S_OK);
  VARIANT_BOOL equal = VARIANT_FALSE;
  copy.As<IClone>()->IsEqual(reference.Get(), &equal);
  EXPECT_TRUE(equal);
  EXPECT_FALSE(IsSameObject(copy.Get(), reference.Get()));
  EXPECT_EQ(GetClassGeometryDefinition(fields.Get(), copy.Out()), E_NOINTERFACE);
}

}  // namespace

}  // namespace Vrel
