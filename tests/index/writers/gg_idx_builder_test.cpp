/*
 * Runs the steps that write an index from made records and checks the bytes, the key numbers and
 * whether the result opens. Each test has its own storage and builder; Init comes first, then the
 * field descriptions, the shapes and whatever else the test needs. Exceptions become a bool where
 * a test asks only whether a step succeeds. The last tests break a build off, by a missing shape,
 * a full disk or a cancellation at each question to the tracker, and look at the outcome.
 */
#include "index/writers/gg_idx_builder.h"

#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/build_steps.h"
#include "made_records.h"
#include "storage/container_fixture.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

struct Build : BuildOutput {
  CHndl<MadeRecords> MakeSource(StringArray fields, std::vector<MadeRecord> records) const {
    return MakeEngineObject<MadeRecords>(ToWide(folder.Native()), std::move(fields),
                                         std::move(records));
  }
  // The second record is given no shape, so a build from this source has to cope with one that is
  // absent.
  CHndl<MadeRecords> MakeTrees() const {
    return MakeSource({u"Tree", u"Shape"}, {{{u"Elm"}, PointShape(1, 2)}, {{u"Oak"}}});
  }
  bool Init(const CHndl<IndexRecords>& source, const BuildTracker& tracker = {}) {
    return Try([&] { builder->Init(source, files, scratch, {}, tracker); });
  }
  // Loads with a new manager each time, so the answer depends on the stored files and not on an
  // earlier load.
  bool Opens() const {
    return Try([&] { MakeEngineObject<CGGDataManager>()->LoadIndexDirectory(files); });
  }

  CHndl<CGGIdxBuilder> builder = MakeEngineObject<CGGIdxBuilder>();
};

// A source that loses the shape of its first record.
class ShapelessRecords final : public MadeRecords {
 public:
  using MadeRecords::MadeRecords;
  // Takes the call but passes nothing to the saver, so the builder has to notice by itself that no
  // shape arrived.
  void AddShape(const SShpSourceShape&, CGGShapeSaver&) override {}
};

TEST(IdxBuilder, DescribesTheFields) {
  Build build;
  const auto source = build.MakeSource({u"abc", u"Shape"}, {{{u""}}});
  source->fields[0].type = u"text";
  source->fields[1].type = u"geometry";
  ASSERT_TRUE(build.Init(source));
  StoreDataFieldsInfo(*build.builder);
  StoreShapes(*build.builder);
  // Nothing is aligned: the second length begins in the middle of a word.
  const std::string bytes = build.storage->files["datafieldsinfo.fld"];
  // The first three numbers take 12 bytes and abc takes 6, so the length of text starts at byte
  // 18. It is split into two halves of 16 bits, 4 and 0, to be written without padding; with the 8
  // bytes of text that makes 30.
  EXPECT_EQ(bytes.substr(0, 30), NumberBytes(0x00010000, 2, 3, u'a', u'b', u'c', uint16_t{4},
                                             uint16_t{0}, u't', u'e', u'x', u't'));

  BuildOutput extract;
  CGGIdxBuilder context;
  // The copying step gets a context with just files and a tracker, without Init and without a
  // source of records.
  context.files = extract.files;
  context.tracker = MakeObject<Tracker>().Get();
  const auto index = MakeEngineObject<CGGDataManager>();
  // Nothing is loaded into the index yet, so there are no descriptions to copy. After the load,
  // the same call must give identical bytes.
  EXPECT_THROW(CopyDataFieldsInfo(context, *index), CException);
  index->LoadIndexDirectory(build.files);
  CopyDataFieldsInfo(context, *index);
  EXPECT_EQ(extract.storage->files["datafieldsinfo.fld"], bytes);
}

TEST(IdxBuilder, NumbersTheValuesOfAField) {
  Build build;
  const auto source = build.MakeSource({u"Letters", u"Shape", u"Tree"}, {{{u"AB", u"", u"Elm"}},
                                                                         {{u" AB\t", u"", u"Elm"}},
                                                                         {{u"A", u"", u"Oak"}},
                                                                         {{u"AB", u"", u" "}}});
  ASSERT_TRUE(build.Init(source));
  StoreDataFieldsInfo(*build.builder);
  StoreShapes(*build.builder);
  // The field is called Letters in the source; the lookup ignores case.
  BuildL1Dictionaries(*build.builder, u"letters");
  BuildL1Dictionaries(*build.builder, u"Tree");

  EXPECT_EQ(build.storage->files["2.ggd"].substr(0, 8), NumberBytes(0x00010000, 2));
  EXPECT_THAT(
      ReadValues<uint32_t>(build.files, u"0.ggd", 8),
      ElementsAre(19, 0, 0, 0, 1, 1, 0, 1, 1, 1, 0, 4, 0, 1, 2, 0, u'B', 1, 7, 0, 1, 1, u'A', 12));
  // An empty value is a key, too.
  for (const auto& [field, keys] :
       std::map<uint32_t, std::vector<uint32_t>>{{2, {1, 1, 2, 0}}, {0, {1, 1, 0, 1}}}) {
    // One key number per record, in the order of the records. Blanks and tabs around a value are
    // dropped and the distinct values are numbered in sorted order: A is 0 and AB is 1, so the
    // letters give 1, 1, 0, 1. The blank tree becomes the empty value with number 0, before Elm
    // with 1 and Oak with 2.
    CTmpFileArray<uint32_t>& found = build.builder->GetKeys(field).keys;
    // Ends the test on a wrong count, before the loop could read past the end.
    ASSERT_EQ(found.GetCount(), keys.size());
    for (size_t record = 0; record < keys.size(); ++record) {
      EXPECT_EQ(found.At(record), keys[record]);
    }
  }
}

// No dictionary is built, as there is no other field, and the second record lacks even a shape.
TEST(IdxBuilder, MayHaveNothingButShapes) {
  Build build;
  ASSERT_TRUE(build.Init(build.MakeSource({u"Shape"}, {{{}, PointShape(1, 2)}, {}})));
  StoreDataFieldsInfo(*build.builder);
  StoreShapes(*build.builder);
  BuildReverseRelationship(*build.builder, {u"Shape"});
  ASSERT_TRUE(build.Opens());
}

// Each step has to accept a source with two fields and no records, and still leave files that can
// be loaded.
TEST(IdxBuilder, BuildsWithoutRecords) {
  Build build;
  ASSERT_TRUE(build.Init(build.MakeSource({u"Tree", u"Shape"}, {})));
  StoreDataFieldsInfo(*build.builder);
  StoreShapes(*build.builder);
  BuildL1Dictionaries(*build.builder, u"Tree", {}, u" ");
  EXPECT_TRUE(build.Opens());
}

TEST(IdxBuilder, WantsAShapeForEachRecord) {
  const std::vector<MadeRecord> records = {{{u"Elm"}}};
  Build build;
  // No Init has run on this builder, so there is no source to describe.
  EXPECT_THROW(StoreDataFieldsInfo(*build.builder), CException);
  // A null source.
  EXPECT_FALSE(build.Init({}));
  // The records are fine, but the source has no Shape field.
  EXPECT_FALSE(build.Init(build.MakeSource({u"Tree"}, records)));

  // Or the next record's would take its place.
  Build shapeless;
  // Init succeeds because the Shape field exists; the loss shows only when the shapes are stored.
  ASSERT_TRUE(shapeless.Init(MakeEngineObject<ShapelessRecords>(
      ToWide(shapeless.folder.Native()), StringArray{u"Tree", u"Shape"}, records)));
  EXPECT_THROW(StoreShapes(*shapeless.builder), CException);
}

TEST(IdxBuilder, LeavesNoHalfIndexThatOpens) {
  for (const bool is_disk_full : {false, true}) {
    Build build;
    ASSERT_TRUE(build.Init(build.MakeTrees()));
    StoreDataFieldsInfo(*build.builder);
    StoreShapes(*build.builder);
    EXPECT_TRUE(build.Opens());
    // Set after the shapes are stored and the index has opened, so the failure strikes the
    // dictionaries and not an earlier step.
    if (is_disk_full) build.storage->failure = HResultFromSystemError(kErrorDiskFull);
    const bool is_built = Try([&] { BuildL1Dictionaries(*build.builder, u"Tree"); });
    EXPECT_EQ(is_built, !is_disk_full);
    // Lifted before the last check, so that a refusal to open comes from what is stored and not
    // from storage that still fails.
    build.storage->failure = S_OK;
    // Once the builder is gone the index must no longer open, even in the pass where the
    // dictionaries were written without an error.
    build.builder.Reset();
    EXPECT_FALSE(build.Opens());
  }
}

TEST(IdxBuilder, StopsWhereverItIsCancelled) {
  // Each run has its own Build, so a cancelled one leaves nothing behind for the next. Init gets
  // the tracker too and may already be the step that stops.
  const auto run = [](const ComPtr<Tracker>& tracker) {
    Build build;
    return build.Init(build.MakeTrees(), tracker.Get()) && Try([&] {
             StoreDataFieldsInfo(*build.builder);
             StoreShapes(*build.builder);
             BuildL1Dictionaries(*build.builder, u"Tree", {}, u" ");
           });
  };
  const auto counter = MakeObject<Tracker>();
  ASSERT_TRUE(run(counter));
  // Without questions the loop below would check nothing and the test would pass.
  ASSERT_GT(counter->questions, 2);
  // An undisturbed run has counted the questions. The repeats are cancelled at the first, the
  // second and so on; the last is included, as its answer must be heeded too.
  for (int at = 1; at <= counter->questions; ++at) {
    const auto tracker = MakeObject<Tracker>();
    tracker->cancel_at = at;
    EXPECT_FALSE(run(tracker)) << at;
  }
}

}  // namespace

}  // namespace Vrel
