/*
 * Builds an index inside one storage file, then opens it in a child process and compares its
 * records with the source. MakeRecord derives a record from its number alone, so the check can
 * make each expected record again instead of keeping it. TestBuild runs the steps, releases the
 * builder and commits the files before the child reads them.
 */
#include "storage_file.h"

#include <gtest/gtest.h>

#include "in_child.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/build_steps.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "made_records.h"
#include "storage/index-files/compound_file_factory.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

CHndl<CCompoundFileFactory> OpenFiles(const String& path, const char* mode) {
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(MakeObject<StorageFile>(path, mode).Get());
  return files;
}

enum Field : uint32_t { kStreet, kShape, kNumber, kNote };
constexpr uint32_t kCount = 1000;

// The product wraps at 32 bits and the shift leaves 24 of them. Record 0 gives 0, so it has no
// street and no shape. Record 1 gives 10368889: street 489, number 79 and a point at 89, 0.
MadeRecord MakeRecord(uint32_t record) {
  const uint32_t mixed = record * 2654435761u >> 8;
  MadeRecord made = {{mixed % 5 ? Format(u"Улица %u", mixed % 700) : u"", u"",
                      Format(u"%u", mixed % 90), Format(u"note %u", mixed)}};
  if (mixed % 7) made.shape = PointShape(mixed % 100, record / 100);
  return made;
}

// The number of records with the values and the shape of the source.
uint32_t CountRight(CGGDataManager& index) {
  CHndl<CGGReverseRelationship> rows;
  CHndl<CGGDictionaryI> streets, numbers;
  CHndl<CGGShapeStorage> shapes;
  if (!index.GetReverseRelationship(0, &rows) || !index.GetDictionaryByField(kStreet, &streets) ||
      !index.GetDictionaryByField(kNumber, &numbers) || !index.GetShapeStorage(0, &shapes)) {
    return 0;
  }
  uint32_t right = 0;
  for (uint32_t record = 0; record < rows->GetRecordCount(); ++record) {
    const MadeRecord made = MakeRecord(record);
    // Goes from the record to its key and from the key to the text, so both the relationship and
    // the dictionary must be right.
    const auto has_key = [&](Field field, CGGDictionaryI& keys) {
      uint32_t key;
      const char16_t* text;
      return rows->GetUInt32(record, field, &key) && keys.GetWord(key, &text) &&
             text == made.values[field];
    };
    String note;
    uint32_t shape_id;
    SShapeData shape;
    // The order matters: each value is used only after the call that fills it has succeeded, and
    // points are looked at only when neither shape is null.
    right += has_key(kStreet, *streets) && has_key(kNumber, *numbers) &&
             rows->GetValueText(record, kNote, &note) && note == made.values[kNote] &&
             rows->GetUInt32(record, kShape, &shape_id) && shapes->GetShapeData(shape_id, &shape) &&
             shape.is_null == made.shape.is_null &&
             (shape.is_null || std::abs(shape.points[0].x - made.shape.points[0].x) < 1e-5);
  }
  return right;
}

void TestBuild(bool wide, bool is_ended) {
  TempFolder folder;
  const String path = folder / u"Town.lox";
  const auto files = OpenFiles(path, "wb");
  auto builder = MakeEngineObject<CGGIdxBuilder>();
  const StringArray fields = {u"Street", u"Shape", u"Number", u"Note"};
  builder->Init(MakeEngineObject<MadeRecords>(ToWide(folder.Native()), fields, kCount, MakeRecord),
                files, folder / u"build", {.wide = wide});
  StoreDataFieldsInfo(*builder);
  StoreShapes(*builder);
  BuildL1Dictionaries(*builder, u"Street", {}, u" ");
  BuildL1Dictionaries(*builder, u"Number");
  BuildL1Relationship(*builder, u"Street");
  BuildL2Relationship(*builder, {u"Street", u"Number"});
  BuildReverseRelationship(*builder, fields);
  // Without this step the other parts are all written, but the index is not ended. Null
  // descriptions are enough to end it.
  if (is_ended) BuildSpatialIndex(*builder, {});
  builder.Reset();
  files->Commit();

  // The exit code tells an index that does not load (1) from one that loads with wrong records
  // (2), so the test of a left build accepts only the refusal.
  const int result = InChild(false, [&] {
    const auto index = MakeEngineObject<CGGDataManager>();
    if (!Try([&] { index->LoadIndexDirectory(OpenFiles(path, "rb")); })) return 1;
    return CountRight(*index) == kCount ? 0 : 2;
  });
  EXPECT_EQ(result, is_ended ? 0 : 1);
}

TEST(StorageFileOfAnIndex, IsReadByAnotherProcess) {
  TestBuild(false, true);
  TestBuild(true, true);
}

TEST(StorageFileOfAnIndex, CannotBeOpenedWhenTheBuildWasLeft) { TestBuild(true, false); }

}  // namespace

}  // namespace Vrel
