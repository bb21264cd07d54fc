/*
 * Builds an index of six records with streets, cities and points, has StoreBrokerIndex combine the
 * words of chosen fields into a folder, and checks what it wrote. The fixture runs the build steps
 * in order and loads the result only after the last of them. The first test then reads the output
 * in two ways, as an index opened from the folder and as raw bytes and text reports. The second
 * makes calls that must throw.
 */
#include "index/writers/broker_index.h"

#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/build_steps.h"
#include "made_records.h"
#include "storage/container_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::Pair;

// Positions in the list of field names that SetUp gives the source. They also turn up in the names
// of the output files, such as 2.bounds for the shape.
constexpr uint32_t kStreet = 0, kCity = 1, kShape = 2;

class BrokerIndex : public testing::Test {
 protected:
  void SetUp() override {
    std::vector<MadeRecord> records;
    // The values cover the cases that the reports tell apart: Main and main differ only in case,
    // St-Mary holds two words of which St is also a value of its own, and the last city is empty.
    for (const StringArray& value : std::vector<StringArray>{{u"Main", u"Ulm"},
                                                             {u"Saint", u"Ulm"},
                                                             {u"St", u"Bern"},
                                                             {u"main", u"Ulm"},
                                                             {u"St-Mary", u"Bern"},
                                                             {u"Main", u""}}) {
      // Moves each point by one unit, from (10, 20) for the first record to (15, 25) for the
      // sixth, so no two records share a shape.
      const auto i = static_cast<double>(records.size());
      records.push_back({value, PointShape(10 + i, 20 + i)});
    }
    const auto source = MakeEngineObject<MadeRecords>(
        ToWide(build_.folder.Native()), StringArray{u"Street", u"City", u"Shape"}, records);
    // Four different numbers, so a mix-up of two bounds would show in the comparison of the stored
    // bytes.
    source->extent = {{10, 20, 30, 40}, 0, 0, 0, 0};
    builder_ = MakeEngineObject<CGGIdxBuilder>();
    builder_->Init(source, build_.files, build_.scratch);
    StoreDataFieldsInfo(*builder_);
    StoreShapes(*builder_);
    BuildL1Dictionaries(*builder_, u"Street");
    BuildL1Dictionaries(*builder_, u"City");
    BuildReverseRelationship(*builder_, {u"City", u"Street"});
    index_->LoadIndexDirectory(build_.files);
  }

  // Asks for ids from 0 upwards until GetWord fails, so the result is in the order of the ids and
  // a test of it checks that order too. A failed EXPECT does not leave the function; the test for
  // null in the loop condition does the rest.
  static std::vector<std::pair<String, uint32_t>> Words(CGGDataManager& broker) {
    CHndl<CGGDictionaryI> dictionary;
    EXPECT_TRUE(broker.GetDictionaryByField(0, &dictionary));
    std::vector<std::pair<String, uint32_t>> words;
    const char16_t* word;
    for (uint32_t id = 0; dictionary && dictionary->GetWord(id, &word); ++id) {
      words.emplace_back(word, dictionary->GetWordFrequency(id));
    }
    return words;
  }
  CHndl<CGGDataManager> OpenOutput() const {
    auto index = MakeEngineObject<CGGDataManager>();
    index->LoadIndexDirectory(OpenFolder(folder_));
    return index;
  }
  // Reads the file as UTF-16 and cuts off the byte order mark, which must be there.
  String Report(std::u16string_view name) const {
    const std::string bytes = FileBytes(JoinPath(folder_, name));
    String text(bytes.size() / 2, 0);
    bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * 2);
    EXPECT_TRUE(text.starts_with(u'\uFEFF'));
    return text.substr(1);
  }

  BuildOutput build_;
  CHndl<CGGIdxBuilder> builder_;  // without it the index ends
  const CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
  // SetUp does not create it; storing does.
  const String folder_ = build_.folder / u"broker";
};

TEST_F(BrokerIndex, HoldsTheWordsOfAllFields) {
  StoreBrokerIndex(*index_, {kStreet, kCity}, folder_);

  const auto broker = OpenOutput();
  // Words are counted over both fields without regard to case. MAIN has 3 from Main twice and main
  // once, ST has 2 from St and St-Mary, and the empty word stands for the one empty city.
  EXPECT_THAT(Words(*broker),
              ElementsAre(Pair(u"", 1), Pair(u"BERN", 2), Pair(u"MAIN", 3), Pair(u"MARY", 1),
                          Pair(u"SAINT", 1), Pair(u"ST", 2), Pair(u"ULM", 3)));
  CHndl<CGGDictionaryI> words;
  ASSERT_TRUE(broker->GetDictionaryByField(0, &words));
  // A letter counts once for each occurrence of its word: MAIN 3, MARY 1 and ULM 3 make 7. The
  // words are held in capitals, so there is no small m.
  EXPECT_EQ(words->GetCharFrequency(u'M'), 3 + 1 + 3);
  EXPECT_EQ(words->GetCharFrequency(u'm'), 0);
  EXPECT_EQ(broker->GetRecordCount(), 6);

  // Both ends of x come first.
  ShapeExtent extent, stored;
  ASSERT_TRUE(index_->GetExtent(&extent) && broker->GetExtent(&stored));
  EXPECT_EQ(stored.x_max, extent.x_max);
  EXPECT_EQ(stored.y_min, extent.y_min);
  EXPECT_EQ(FileBytes(JoinPath(folder_, u"2.bounds")),
            NumberBytes(0x00010000, kShape, extent.x_min, extent.x_max, extent.y_min, extent.y_max,
                        extent.z_min, extent.z_max, extent.m_min, extent.m_max));
  EXPECT_EQ(FileBytes(JoinPath(folder_, u"_.cntrs")), NumberBytes(0x00010000, 1, -1, 6));

  // Keys, unlike words, keep their case: Main and main are two entries, and the small letter sorts
  // last.
  EXPECT_EQ(Report(u"0.kfrq.txt"),
            u"Total 5 keys in 6 records\r\n"
            u"id=0        freq[Main]= 2\r\n"
            u"id=1        freq[Saint]= 1\r\n"
            u"id=2        freq[St]= 1\r\n"
            u"id=3        freq[St-Mary]= 1\r\n"
            u"id=4        freq[main]= 1\r\n");
  // This report covers the streets alone, so BERN and ULM are absent. St-Mary adds to both MARY
  // and ST.
  EXPECT_EQ(Report(u"0.frqb.txt"),
            u"Total 4 words\r\n"
            u"id=0        freq[MAIN] = 3  :  + Main(2) + main(1)\r\n"
            u"id=1        freq[MARY] = 1  :  + St-Mary(1)\r\n"
            u"id=2        freq[SAINT] = 1  :  + Saint(1)\r\n"
            u"id=3        freq[ST] = 2  :  + St(1) + St-Mary(1)\r\n");
  // The letters are those of both fields: 25 from the streets (12 + 4 + 5 + 4) and 17 from the
  // cities (9 + 8). The five A come from MAIN three times, MARY and SAINT.
  EXPECT_TRUE(Report(u"0.lfrq.txt").starts_with(u"Total 42 letters\r\nfreq['A'] == 5\r\n"));
}

TEST_F(BrokerIndex, FailsWhereSomethingIsMissing) {
  // The parent folder a does not exist.
  EXPECT_THROW(StoreBrokerIndex(*index_, {kStreet}, build_.folder / u"a/b"), CException);
  testing::internal::CaptureStdout();
  // The index has fields 0 to 2 only. The valid field before the 7 does not save the call.
  EXPECT_THROW(StoreBrokerIndex(*index_, {kStreet, 7}, folder_), CException);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");  // it belongs to the host
  EXPECT_THROW(StoreBrokerIndex(*MakeEngineObject<CGGDataManager>(), {}, folder_), CException);

  // What an earlier build left there is no success.
  ASSERT_TRUE(CreateFolder(JoinPath(folder_, u"_.cntrs")));
  // A folder now has the name of the counter file, so that file cannot be written. The calls that
  // failed above have left folder_ itself behind, or CreateFolder could not have succeeded.
  EXPECT_THROW(StoreBrokerIndex(*index_, {kStreet}, folder_), CException);
}

}  // namespace

}  // namespace Vrel
