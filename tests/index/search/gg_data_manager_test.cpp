#include "index/search/gg_data_manager.h"

#include <gmock/gmock.h>

#include "index/search/component_files.h"
#include "storage/container_fixture.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/memory_storage.h"
#include "temp_folder.h"

namespace {

// A relationship in the form of an uncompressed container: key 0 has the ids.
std::string MappedRelationship(uint32_t field, uint32_t id) {
  return NumberBytes(1, field, 1, uint64_t{28}, uint64_t{32}, id);
}

TEST(ComponentFiles, AreNamedByTheirFields) {
  EXPECT_EQ(ComponentName(3, kDictionaryExt), u"3.ggd");
  EXPECT_EQ(ComponentName(0xFFFFFFFF, kDictionaryExt), u"-1.ggd");
  EXPECT_EQ(ComponentName({3, 5}, kL2DictionaryExt), u"3_5.l2d");
  EXPECT_TRUE(IsSuggestionFile(u"ADDRESSES.ggd"));
  EXPECT_FALSE(IsSuggestionFile(u"Addresses.rel"));
}

TEST(DataManager, LeavesSuggestionsUnreadUntilAsked) {
  TempFolder folder;
  WriteBytes(folder / u"town.dat", MakeContainer({{u"3.UREL", MappedRelationship(3, 7)},
                                                  {u"WordToLabels.flrel", "damaged"},
                                                  {u"5.urel", MappedRelationship(5, 8)}}));
  auto files = MakeEngineObject<CUncompressedFileFactory>();
  ASSERT_TRUE(files->Init(folder / u"town.dat"));
  auto index = MakeEngineObject<CGGDataManager>();
  ASSERT_TRUE(index->LoadIndexDirectory(files));
  EXPECT_EQ(index->GetRelationshipCount(), 2);
  EXPECT_FALSE(index->LoadDeferredComponents());
}

}  // namespace
