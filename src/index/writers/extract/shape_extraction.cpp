/*
 * Picks the shapes of an index that touch a geometry, and the records that have one of them, for
 * an extract. SelectShapes hands each hit to the saver and notes its id; SelectRecords turns the
 * shape ids of the records into pairs of place and new record. The saver numbers the shapes only
 * in Store, so ExtractShapes replaces the places by those numbers afterwards, between two external
 * sorts. The keys it leaves in the build are therefore in the order of the new records.
 */
#include "index/writers/extract/shape_extraction.h"

#include "index/structures/shape/coordref_wrp.h"
#include "index/structures/shape/primitive_shape_wrp.h"
#include "index/writers/build_steps.h"
#include "index/writers/shape/gg_shape_saver.h"
#include "module/shapes/shape_conversion.h"
#include "platform/com/failure.h"
#include "platform/geometry/geometry.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// A geometry beside shapes of a storage, whose coordinates it has.
class Selection {
 public:
  // A geometry without IRelation ends the extraction here, before any shape is read. The reference
  // is copied from coordref_, which the initializers have set by then.
  Selection(IGeometry* geometry, const SCoordref& coordref)
      : relation_(ComPtr<IGeometry>(geometry).As<IRelation>()),
        coordref_(MakeObject<CoordrefWrp>(coordref)) {
    ComPtr<IEnvelope> envelope;
    CheckDone(!!relation_);
    Check(geometry->GetEnvelope(envelope.Out()));
    const HRESULT hr = envelope->GetBounds(&box_.x_min, &box_.y_min, &box_.x_max, &box_.y_max);
    if (Failed(hr)) throw StatusError{FailWith(hr, u"The area is empty.")};
    Check(CopySpatialReference(coordref_.Get(), reference_.Out()));
  }

  const XYExtent& GetBox() const { return box_; }
  // Takes the shape through a primitive shape to a geometry in the same spatial reference, then
  // asks for the opposite of disjoint: a shape that lies inside the selection, or around it,
  // counts as well.
  bool Touches(const SShapeData& shape) const {
    ComPtr<IPrimitiveShape> primitive;
    ComPtr<IGeometry> geometry;
    VARIANT_BOOL is_disjoint = VARIANT_TRUE;
    Check(PrimitiveShapeWrp::CreateInstance(shape, coordref_.Get(), primitive.Out()));
    Check(ShapeConversion::ToFrameworkGeometry(primitive.Get(), reference_.Get(), geometry.Out()));
    Check(relation_->IsDisjoint(geometry.Get(), &is_disjoint));
    return !is_disjoint;
  }

 private:
  const ComPtr<IRelation> relation_;
  const ComPtr<ICoordref> coordref_;
  ComPtr<ISpatialReference> reference_;
  XYExtent box_;
};

// Hands the shapes in the selection to the saver. Of the others only those are looked at that lie
// in one block with some near it.
Renumbering SelectShapes(const CGGIdxBuilder& build, CGGShapeStorage& shapes,
                         const Selection& selection, CGGShapeSaver& saver) {
  const std::vector<uint32_t> is_near = shapes.GetBlocksInExtent(selection.GetBox());
  Renumbering selected(shapes.GetShapeCount());
  CProgressStepper progress(build.tracker, 400, shapes.GetShapeCount());
  SShapeData shape;
  uint32_t id = 0;
  for (uint32_t block = 0; block < is_near.size(); ++block) {
    const uint32_t end = id + shapes.GetBlockShapeCount(block);
    // The id runs on across blocks, so a block that is left out must still move it. If block 0 has
    // 1000 shapes and is not near, block 1 begins with id 1000.
    if (!is_near[block]) id = end;
    for (; id < end; ++id) {
      CheckDone(shapes.GetShapeData(id, &shape));
      if (selection.Touches(shape)) {
        // Both calls belong together. The ids ascend, so the n-th shape given to the saver is also
        // the one that `selected` gives place n, counted from 0.
        selected.Keep(id);
        saver.AddShape(shape);
      }
      progress.Tick();
    }
  }
  // Before this the count is 0 and no block knows how many ids stay before it.
  selected.Finish();
  return selected;
}

// Fills `shapes` with {place of the shape among those selected, record of the extract}.
Renumbering SelectRecords(const CGGIdxBuilder& build, CGGReverseRelationship& values,
                          uint32_t shape_field, const Renumbering& selected,
                          CTmpFileArray<UIntPair>& shapes) {
  const uint32_t column = values.FindField(shape_field);
  Renumbering records(values.GetRecordCount());
  CProgressStepper progress(build.tracker, 100, records.GetSize());
  uint32_t next = 0;
  for (uint32_t record = 0; record < records.GetSize(); ++record) {
    uint32_t shape;
    CheckDone(values.GetUInt32(record, column, &shape));
    // A record without a shape has kNoId, which stays kNoId here, so it drops out like one whose
    // shape was not selected. With shapes 2, 5 and 9 selected, records with the shapes 5, none, 2
    // and 7 give the pairs {1, 0} and {0, 1}.
    if (const uint32_t place = selected[shape]; place != kNoId) {
      records.Keep(record);
      // Records are visited in ascending order, so `next` is the same number that `records` gives
      // this record after Finish.
      shapes.Append({place, next++});
    }
    progress.Tick();
  }
  records.Finish();
  return records;
}

}  // namespace

// The shares of the progress are 400, 300, 100, 50, 50 and 100: together 1000, the default range
// of a step.
bool ExtractShapes(CGGIdxBuilder& build, CGGShapeStorage& from, CGGReverseRelationship& values,
                   IGeometry* selection, Renumbering* records) {
  const uint32_t field = from.GetShapeFieldNumber();
  const auto saver = MakeEngineObject<CGGShapeSaver>();
  saver->Init(from.GetAxes(), from.GetCoordref(), CreateShapeFiles(build, field));
  const Renumbering selected =
      SelectShapes(build, from, Selection(selection, from.GetCoordref()), *saver);
  // Leaves before anything is stored; `records` is not touched.
  if (selected.GetCount() == 0) return false;
  CTmpFileArray<uint32_t> numbers;  // of the selected shapes in the extract
  numbers.Create(build.ScratchPath(u"numbers.la"));
  // Fills `numbers` by place: entry n is the number of the n-th shape that was added.
  saver->Store(build.tracker, 300, &numbers);
  saver->Close();

  CTmpFileArray<UIntPair> shapes;  // {shape, record}
  shapes.Create(build.ScratchPath(u"shpidmap.la"));
  *records = SelectRecords(build, values, field, selected, shapes);
  // Brings equal and neighbouring places together, so that the lookups below go along `numbers`
  // instead of jumping about in a scratch file.
  ExternalSort(shapes, CompareUIntPairLess(), build.tracker, 50);
  for (uint64_t i = 0; i < shapes.GetCount(); ++i) {
    const UIntPair item = shapes.At(i);
    // With the numbers 2, 0, 1 for the places 0, 1, 2, the pairs {0, 1} and {1, 0} become {2, 1}
    // and {0, 0}.
    shapes.Set(i, {numbers.At(item.first), item.second});
  }
  const auto by_record = [](const UIntPair& a, const UIntPair& b) { return a.second < b.second; };
  // Each new record has exactly one pair and they count from 0 without gaps, so after this sort
  // pair i is that of record i and its first half can simply be appended as the key.
  ExternalSort(shapes, by_record, build.tracker, 50);
  RecordKeys& keys = build.AddKeys(field);
  keys.key_count = saver->GetShapeCount();
  for (uint64_t i = 0; i < shapes.GetCount(); ++i) keys.keys.Append(shapes.At(i).first);
  StoreRecordsOfKeys(build, field, 100);
  return true;
}

}  // namespace Vrel
