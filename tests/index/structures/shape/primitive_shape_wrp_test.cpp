/*
 * Hands plain records to two wrappers and reads them back through COM interfaces, checking result
 * codes as well as values. A shape answers from its own data, but IsPolygon comes from the
 * coordref that it was created with. Some results go into variables that already hold another
 * value, so that a call which does not write is noticed.
 */
#include "index/structures/shape/primitive_shape_wrp.h"

#include <gmock/gmock.h>

#include <limits>

#include "index/structures/shape/coordref_wrp.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

using testing::Each;
using testing::ElementsAre;

ComPtr<IPrimitiveShape> Make(const SShapeData& data, ICoordref* coordref = nullptr) {
  ComPtr<IPrimitiveShape> shape;
  EXPECT_EQ(PrimitiveShapeWrp::CreateInstance(data, coordref, shape.Out()), S_OK);
  return shape;
}

TEST(PrimitiveShapeWrp, TellsPartsAndPoints) {
  SShapeData data;
  data.parts = {4, 5, 6};
  for (int i = 0; i < 15; ++i) data.points.push_back({i + 0.0, i + 100.0, i + 200.0, i + 300.0});
  // This is not the extent of the points above, so it has to be handed out as stored, not
  // computed.
  data.extent = {{1, 2, 3, 4}, 5, 6, 7, 8};
  data.has_z = true;
  const auto shape = Make(data);

  uint32_t count = 0;
  EXPECT_EQ(shape->GetPartCount(&count), S_OK);
  EXPECT_EQ(count, 3);
  // Parts count from 1, and 0 asks for the whole shape: 4 + 5 + 6 = 15 points.
  for (const auto& [part, points] : {std::pair{0, 15u}, {1, 4u}, {3, 6u}}) {
    EXPECT_EQ(shape->GetPointCount(part, &count), S_OK);
    EXPECT_EQ(count, points);
  }
  EXPECT_EQ(shape->GetPointCount(4, &count), E_INVALIDARG);
  EXPECT_EQ(shape->GetPointCount(-1, &count), E_INVALIDARG);

  uint32_t starts[3];
  double xy[30], z[15], m[15];
  EXPECT_EQ(shape->GetPoints(starts, xy, z, m), S_OK);
  EXPECT_THAT(starts, ElementsAre(0, 4, 9));
  // Point 14 is the last one, with x and y side by side at 28 and 29. Its m is given although
  // has_m is false.
  EXPECT_THAT((std::array{xy[28], xy[29], z[14], m[14]}), ElementsAre(14, 114, 214, 314));
  EXPECT_EQ(shape->GetPoints(nullptr, nullptr, nullptr, nullptr), S_OK);

  ShapeExtent extent;
  EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
  EXPECT_EQ(extent, data.extent);
  bool flag = false;
  EXPECT_EQ(shape->HasZ(&flag), S_OK);
  EXPECT_TRUE(flag);
  // The flag is still true from HasZ, so HasM has to write false.
  EXPECT_EQ(shape->HasM(&flag), S_OK);
  EXPECT_FALSE(flag);
  EXPECT_EQ(shape->SetEmpty(), E_NOTIMPL);
  EXPECT_EQ(shape->IsEmpty(nullptr), E_POINTER);
  EXPECT_EQ(shape->GetExtent(0, nullptr), E_POINTER);
}

// Its extent adds nothing to that of others.
TEST(PrimitiveShapeWrp, MayBeNull) {
  SShapeData data;
  data.is_null = true;
  const auto shape = Make(data);
  bool empty = false;
  EXPECT_EQ(shape->IsEmpty(&empty), S_OK);
  EXPECT_TRUE(empty);
  uint32_t count = 7, start = 7;
  EXPECT_EQ(shape->GetPointCount(0, &count), S_OK);
  EXPECT_EQ(count, 0);
  // Without parts there is no start to write, so the 7 stays.
  EXPECT_EQ(shape->GetPoints(&start, nullptr, nullptr, nullptr), S_OK);
  EXPECT_EQ(start, 7);
  ShapeExtent extent;
  EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
  // The limits are swapped, so joining them with others changes nothing: the lesser of this and 5
  // is 5.
  EXPECT_EQ(extent.x_min, std::numeric_limits<double>::max());
  EXPECT_EQ(extent.m_max, -std::numeric_limits<double>::max());
}

TEST(CoordrefWrp, AnswersFromItsRecord) {
  SCoordref record{.text = u"W", .x_origin = 1, .y_origin = 2, .xy_units = 3, .is_polygon = true};
  const auto flat = MakeObject<CoordrefWrp>(record);
  // The wrapper keeps its own copy of the record: flat was made before these changes and has
  // neither z nor m below.
  record.has_z = record.has_m = true;
  record.z_units = 5;
  const auto full = MakeObject<CoordrefWrp>(record);

  double x = 0, y = 0, units = 0;
  EXPECT_EQ(flat->GetXY(&x, &y, &units), S_OK);
  EXPECT_THAT((std::array{x, y, units}), ElementsAre(1, 2, 3));
  EXPECT_EQ(flat->GetXY(&x, nullptr, &units), E_POINTER);
  EXPECT_EQ(flat->GetZ(&x, &units), E_UNEXPECTED);
  EXPECT_EQ(flat->GetM(&x, &units), E_UNEXPECTED);
  EXPECT_EQ(full->GetZ(&x, &units), S_OK);
  EXPECT_EQ(units, 5);
  EXPECT_EQ(full->GetM(&x, &units), S_OK);
  EXPECT_THAT((std::array{x, units}), ElementsAre(0, 1)) << "not stored";
  BString text;
  EXPECT_EQ(full->GetText(text.Out()), S_OK);
  EXPECT_EQ(text, u"W");

  // Shapes of one storage share it.
  ComPtr<ICoordref> coordref;
  const auto shape = Make({}, flat.Get());
  EXPECT_EQ(shape->GetCoordref(coordref.Out()), S_OK);
  EXPECT_EQ(coordref, ComPtr<ICoordref>(flat));
  bool polygon = false;
  EXPECT_EQ(shape->IsPolygon(&polygon), S_OK);
  EXPECT_TRUE(polygon);
}

}  // namespace

}  // namespace Vrel
