// The step that writes the spatial indexes, by which a search finds the records nearest to a point.

#include "index/search/gg_data_manager.h"
#include "index/structures/spatial/spat_index_builder.h"
#include "index/writers/build_steps.h"
#include "interfaces/engine/definition/ref_data_description.h"

namespace Vrel {

namespace {

// The signed types are those that GetDescription writes through its pointers; BuildSpatialIndex
// converts them for the builder.
struct Description {
  int32_t field = 0;
  String name;
  int64_t columns = 0;  // in 360 degrees
  int64_t rows = 0;     // in 180
};

// A null list gives no descriptions. Otherwise the list is rewound first, so one that was already
// read in part still yields all its items. An item without ISpatialIndexDesc counts as an error
// and is not skipped.
std::vector<Description> ReadDescriptions(const ComPtr<IUnknownEnum>& list) {
  std::vector<Description> descriptions;
  if (!list) return descriptions;
  Check(list->Reset());
  for (;;) {
    ComPtr<IUnknown> item;
    if (!IsThere(list->Next(item.Out()))) return descriptions;
    const auto source = item.As<ISpatialIndexDesc>();
    const char16_t* name = nullptr;
    Description& description = descriptions.emplace_back();
    Check(source ? source->GetDescription(&description.field, &name, &description.columns,
                                          &description.rows)
                 : E_NOINTERFACE);
    // Taken over while `source` still holds the object that handed out the pointer.
    description.name = ViewOf(name);
  }
}

}  // namespace

// Clears is_half when there is nothing to write or when every field is done; an exception on the
// way leaves it as it was.
void BuildSpatialIndex(CGGIdxBuilder& build, const ComPtr<IUnknownEnum>& descriptions) {
  const std::vector<Description> fields = ReadDescriptions(descriptions);
  if (fields.empty()) return void(build.is_half = false);
  constexpr uint64_t kMemory = 64 << 20;  // bytes for caches: all is read in order, and once
  const auto index = MakeEngineObject<CGGDataManager>();
  index->LoadIndexDirectory(build.files);
  index->SetMemoryBudget(kMemory);
  CHndl<CGGShapeStorage> shapes;
  CHndl<CGGReverseRelationship> values;
  if (!index->GetShapeStorage(0, &shapes) || !index->GetReverseRelationship(0, &values)) {
    throw CNotSupportedException();
  }
  // Counts each record once, and twice more for every field: 2 fields and 1000 records give 5000.
  // EndStep has to get the same value as StartStep.
  const int64_t range = (2 * int64_t(fields.size()) + 1) * values->GetRecordCount();
  build.StartStep(range);
  build.tracker.Show(1185);
  SpatIndexBuilder builder(build.files, shapes, values, build.folder, build.tracker);
  // Comes once, before the first field; the same builder then serves them all.
  builder.ReadShapeInfo();
  for (const Description& field : fields) {
    builder.BuildFieldIndex(static_cast<uint32_t>(field.field), field.name,
                            static_cast<uint64_t>(field.columns),
                            static_cast<uint64_t>(field.rows));
    if (!build.tracker.Continue()) throw CException();
  }
  build.tracker.Show(1189);
  build.EndStep(range);
  build.is_half = false;
}

}  // namespace Vrel
