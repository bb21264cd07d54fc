#include "index/writers/broker/broker_index.h"

#include <gmock/gmock.h>

#include <array>
#include <cstring>
#include <optional>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/dictionary/gg_s_dictionary.h"
#include "index/writers/gg_idx_builder.h"
#include "log_lines.h"
#include "made_records.h"
#include "module/diag/locator_log.h"
#include "module/diag/logger.h"
#include "module/diag/recording_logger.h"
#include "storage/container_fixture.h"

namespace Vrel {

namespace {

using testing::DoubleNear;
using testing::ElementsAre;
using testing::Pair;
using namespace std::string_literals;

constexpr uint32_t kStreet = 0, kCity = 1, kShape = 2, kNoField = 0xFFFFFFFF;

class Synonyms final : public EngineObject<CGGSynonymGroupsI> {
 public:
  explicit Synonyms(std::vector<std::set<String>> groups) : groups_(std::move(groups)) {}
  uint32_t GetGroupCount() override { return static_cast<uint32_t>(groups_.size()); }
  bool GetGroup(uint32_t index, std::set<String>* members) override {
    return *members = groups_.at(index), true;
  }

 private:
  std::vector<std::set<String>> groups_;
};

class Settings final : public EngineObject<CGGBrokerSettingsI> {
 public:
  String GetName() override { return u"streets"; }
  bool UsesFixedFrequency() override { return true; }
  uint32_t GetFixedFrequency() override { return 10; }
  std::vector<CHndl<CGGDictionaryI>> GetExclusionDictionaries() override { return excluded; }
  bool HasSyntheticField() override { return form.has_value(); }
  bool GetCompoundKeyTemplate(String* out) override { return *out = *form, true; }
  uint32_t GetSyntheticField() override { return synthetic_field; }
  bool GetSyntheticDictionary(CHndl<CGGDictionaryI>* out) override {
    return *out = synthetic_keys, bool{*out};
  }
  bool GetSyntheticRecords(CHndl<CGGReverseRelationship>* out) override {
    return *out = synthetic_records, bool{*out};
  }

  std::vector<CHndl<CGGDictionaryI>> excluded;
  std::optional<String> form;
  uint32_t synthetic_field = kStreet;
  CHndl<CGGDictionaryI> synthetic_keys;
  CHndl<CGGReverseRelationship> synthetic_records;
};

class BrokerIndex : public testing::Test {
 protected:
  void SetUp() override {
    Build({{u"Main", u"Ulm"},
           {u"Saint", u"Ulm"},
           {u"St", u"Bern"},
           {u"main", u"Ulm"},
           {u"St-Mary", u"Bern"},
           {u"Main", u""}});
  }
  void Build(const std::vector<StringArray>& values) {
    std::vector<MadeRecord> records;
    for (const StringArray& value : values) {
      const double i = static_cast<double>(records.size() % 21);
      records.push_back({value, PointShape(10 + i, 20 + i)});
    }
    const auto source = MakeEngineObject<MadeRecords>(
        ToWide(build_.folder.Native()), StringArray{u"Street", u"City", u"Shape"}, records);
    source->extent = {{10, 20, 30, 40}, 0, 0, 0, 0};
    builder_ = MakeEngineObject<CGGIdxBuilder>();
    builder_->Init(source, build_.files, build_.scratch);
    StoreDataFieldsInfo(*builder_);
    StoreShapes(*builder_);
    BuildL1Dictionaries(*builder_, u"Street");
    BuildL1Dictionaries(*builder_, u"City");
    BuildReverseRelationship(*builder_, {u"City", u"Street"});
    ASSERT_TRUE(index_->LoadIndexDirectory(build_.files));
  }

  CHndl<CGGDictionaryI> Keys(uint32_t field) const {
    CHndl<CGGDictionaryI> keys;
    EXPECT_TRUE(index_->GetDictionaryByField(field, &keys));
    return keys;
  }
  // The words of a field in the broker index.
  static std::vector<std::pair<String, uint32_t>> Words(CGGDataManager& index, uint32_t field) {
    CHndl<CGGDictionaryI> dictionary;
    EXPECT_TRUE(index.GetDictionaryByField(field, &dictionary));
    std::vector<std::pair<String, uint32_t>> words;
    const char16_t* word;
    for (uint32_t id = 0; dictionary && dictionary->GetWord(id, &word); ++id) {
      words.emplace_back(word, dictionary->GetWordFrequency(id));
    }
    return words;
  }
  CHndl<CGGDataManager> OpenOutput() const {
    BuildOutput none;
    auto index = MakeEngineObject<CGGDataManager>();
    EXPECT_TRUE(index->LoadIndexDirectory(none.files, output_.folder));
    return index;
  }
  String Report(std::u16string_view name) const {
    const std::string bytes = FileBytes(JoinPath(output_.folder, name));
    String text(bytes.size() / 2, 0);
    bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * 2);
    EXPECT_TRUE(text.starts_with(u'\uFEFF'));
    return text.substr(1);
  }

  BuildOutput build_;
  CHndl<CGGIdxBuilder> builder_;  // without it the index ends
  const CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
  BrokerOutput output_ = {build_.folder / u"broker", u" -"};
};

TEST_F(BrokerIndex, HoldsTheWordsOfAllFields) {
  const auto saints = MakeEngineObject<Synonyms>(
      std::vector<std::set<String>>{{u"SAINT", u"St", u"Ste"}, {u"Nowhere"}});
  StoreBrokerIndex(*index_, output_, {kStreet, kCity}, {{kStreet, saints}},
                   {u"DE", u"de-de", u"CH", u"DE"});

  const auto broker = OpenOutput();
  EXPECT_THAT(Words(*broker, 0),
              ElementsAre(Pair(u"", 1), Pair(u"BERN", 2), Pair(u"MAIN", 3), Pair(u"MARY", 1),
                          Pair(u"NOWHERE", 1), Pair(u"SAINT", 2), Pair(u"ST", 3), Pair(u"STE", 2),
                          Pair(u"ULM", 3)));
  CHndl<CGGDictionaryI> words;
  ASSERT_TRUE(broker->GetDictionaryByField(0, &words));
  EXPECT_EQ(words->GetCharFrequency(u'M'), 3 + 1 + 3);
  EXPECT_EQ(words->GetCharFrequency(u'm'), 0);
  EXPECT_THAT(Words(*broker, kNoField), ElementsAre(Pair(u"CH", 6), Pair(u"DE", 12)));
  EXPECT_EQ(broker->GetRecordCount(), 6);

  // Both ends of x come first.
  ShapeExtent extent, stored;
  ASSERT_TRUE(index_->GetExtent(&extent) && broker->GetExtent(&stored));
  EXPECT_EQ(stored.x_max, extent.x_max);
  EXPECT_EQ(stored.y_min, extent.y_min);
  EXPECT_EQ(FileBytes(JoinPath(output_.folder, u"2.bounds")),
            NumberBytes(0x00010000, kShape, extent.x_min, extent.x_max, extent.y_min, extent.y_max,
                        extent.z_min, extent.z_max, extent.m_min, extent.m_max));
  EXPECT_EQ(FileBytes(JoinPath(output_.folder, u"_.cntrs")), NumberBytes(0x00010000, 1, -1, 6));

  EXPECT_EQ(Report(u"0.kfrq.txt"),
            u"Total 5 keys in 6 records\r\n"
            u"id=0        freq[Main]= 2\r\n"
            u"id=1        freq[Saint]= 1\r\n"
            u"id=2        freq[St]= 1\r\n"
            u"id=3        freq[St-Mary]= 1\r\n"
            u"id=4        freq[main]= 1\r\n");
  EXPECT_EQ(Report(u"0.frqb.txt"),
            u"Total 6 words\r\n"
            u"id=0        freq[MAIN] = 3  :  + Main(2) + main(1)\r\n"
            u"id=1        freq[MARY] = 1  :  + St-Mary(1)\r\n"
            u"id=2        freq[NOWHERE] = 1  : \r\n"
            u"id=3        freq[SAINT] = 2  :  + Saint(1) + St(1)\r\n"
            u"id=4        freq[ST] = 3  :  + Saint(1) + St(1) + St-Mary(1)\r\n"
            u"id=5        freq[STE] = 2  :  + Saint(1) + St(1)\r\n");
  EXPECT_EQ(Report(u"-1.lfrq.txt"),
            u"Total 36 letters\r\nfreq['C'] == 6\r\nfreq['D'] == 12\r\n"
            u"freq['E'] == 12\r\nfreq['H'] == 6\r\n");
}

TEST_F(BrokerIndex, CountsAsTheSettingsWantIt) {
  const auto settings = MakeEngineObject<Settings>();
  settings->excluded.push_back(BuildMemoryTreeDictionary(StringArray{u"Main", u"St"}));
  PrepareBrokerOutput(*index_, output_);
  WordsTally tally(output_.folder);
  BuildBrokerDictionaries(*index_, output_, {kStreet}, {}, settings, tally);
  StoreBrokerSummary(*index_, output_, tally, {});
  EXPECT_THAT(Words(*OpenOutput(), 0), ElementsAre(Pair(u"MAIN", 10), Pair(u"MARY", 10),
                                                   Pair(u"SAINT", 10), Pair(u"ST", 10)));
  EXPECT_TRUE(FileExists(JoinPath(output_.folder, u"0_streets.kfrq.txt")));
  EXPECT_TRUE(FileExists(JoinPath(output_.folder, u"0_streets.frqb.txt")));
  EXPECT_FALSE(FileExists(JoinPath(output_.folder, u"-1.ggd")));
}

TEST_F(BrokerIndex, JoinsTheKeysOfARecord) {
  PrepareBrokerOutput(*index_, output_);
  const auto settings = MakeEngineObject<Settings>();
  const auto words = [&](const String& form) {
    settings->form = form;
    WordsTally tally(output_.folder);
    BuildBrokerDictionaries(*index_, output_, {kStreet, kCity}, {}, settings, tally);
    StoreBrokerDictionary(output_, tally);
    return Words(*OpenOutput(), 0);
  };
  {
    WordsTally tally(output_.folder);
    settings->form = u"";
    EXPECT_THROW(BuildBrokerDictionaries(*index_, output_, {kStreet}, {}, settings, tally),
                 CException);
  }
  settings->synthetic_keys = Keys(kStreet);
  ASSERT_TRUE(index_->GetReverseRelationship(0, &settings->synthetic_records));
  // Each has the frequency of its street.
  EXPECT_THAT(words(u""),
              ElementsAre(Pair(u"Main", 2), Pair(u"MainUlm", 2), Pair(u"SaintUlm", 1),
                          Pair(u"St-MaryBern", 1), Pair(u"StBern", 1), Pair(u"mainUlm", 1)));
  EXPECT_EQ(Report(u"0_1_streets.kfrq.txt").substr(0, 24), u"Total 6 composite keys\r\n");
  // Among several records the last one decides.
  EXPECT_THAT(words(u"%2"), ElementsAre(Pair(u"", 2), Pair(u"Bern", 1), Pair(u"Ulm", 1)));
  EXPECT_EQ(words(u"%10%%2, %1 %3%")[0].first, u"Main0%, Main %3%");

  settings->synthetic_keys = Keys(kCity);  // does not know the streets
  EXPECT_THAT(words(u"%2"), ElementsAre(Pair(u"", 10), Pair(u"Bern", 10), Pair(u"Ulm", 10)));
  settings->synthetic_field = kShape;
  WordsTally tally(output_.folder);
  EXPECT_THROW(BuildBrokerDictionaries(*index_, output_, {kStreet}, {}, settings, tally),
               CException);
}

TEST_F(BrokerIndex, FailsWhereSomethingIsMissing) {
  EXPECT_THROW(StoreBrokerIndex(*index_, {build_.folder / u"a/b", u" "}, {kStreet}, {}, {}),
               CException);
  testing::internal::CaptureStdout();
  EXPECT_THROW(StoreBrokerIndex(*index_, output_, {kStreet, 7}, {}, {}), CException);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");  // it belongs to the host
  EXPECT_FALSE(FileExists(JoinPath(output_.folder, u"0.kfrq.txt")));

  const auto empty = MakeEngineObject<CGGDataManager>();
  PrepareBrokerOutput(*empty, output_);
  EXPECT_THROW(StoreRecordStatistics(*empty, output_), CException);
  StoreCountryAbbreviationDictionary(*empty, output_, {});
  EXPECT_THROW(StoreCountryAbbreviationDictionary(*empty, output_, {u"DE"}), CException);

  // What an earlier build left there is no success.
  ASSERT_TRUE(CreateFolder(JoinPath(output_.folder, u"_.cntrs")));
  EXPECT_THROW(StoreRecordStatistics(*index_, output_), CException);
  ASSERT_TRUE(CreateFolder(JoinPath(output_.folder, u"-1.ggd")));
  EXPECT_THROW(StoreCountryAbbreviationDictionary(*index_, output_, {u"DE"}), CException);
}

class BrokerIndexOfManyRecords : public BrokerIndex {
 protected:
  void SetUp() override { CreateOutputDirectory(output_); }
};

TEST_F(BrokerIndexOfManyRecords, CountsAnAbbreviationForEach) {
  Build(std::vector<StringArray>(100, {u"Main", u"Ulm"}));
  StoreCountryAbbreviationDictionary(*index_, output_, {u"MAIN ST", u"MAIN RD", u"OAK ST"});
  EXPECT_THAT(Words(*OpenOutput(), kNoField), ElementsAre(Pair(u"MAIN", 200), Pair(u"OAK", 100),
                                                          Pair(u"RD", 100), Pair(u"ST", 200)));
}

TEST_F(BrokerIndexOfManyRecords, StoresTheirNumberAndBounds) {
  Build(std::vector<StringArray>(1234, {u"Main", u"Ulm"}));
  StoreRecordStatistics(*index_, output_);
  EXPECT_EQ(FileBytes(JoinPath(output_.folder, u"_.cntrs")),
            "\0\0\1\0\1\0\0\0\xFF\xFF\xFF\xFF\xD2\4\0\0"s);

  StoreShapeBoundary(*index_, output_);
  const std::string bytes = FileBytes(JoinPath(output_.folder, u"2.bounds"));
  ASSERT_EQ(bytes.size(), 72);
  std::array<double, 4> bounds;
  std::memcpy(bounds.data(), bytes.data() + 8, sizeof(bounds));
  EXPECT_THAT(bounds, ElementsAre(DoubleNear(10, 1e-6), DoubleNear(30, 1e-6), DoubleNear(20, 1e-6),
                                  DoubleNear(40, 1e-6)));
}

TEST_F(BrokerIndex, StopsAtTheLargestFrequency) {
  CreateOutputDirectory(output_);
  WordsTally tally(output_.folder);
  for (uint32_t frequency : {0xFFFFFFFFu, 5u}) tally.Add(u"ST", frequency);
  tally.Add(u"AVE", 7);
  tally.Add(u"AVE", 7);
  StoreBrokerDictionary(output_, tally);
  const auto broker = OpenOutput();
  EXPECT_THAT(Words(*broker, 0), ElementsAre(Pair(u"AVE", 14), Pair(u"ST", 0xFFFFFFFF)));
}

TEST_F(BrokerIndex, TellsItsLog) {
  const String path = build_.folder / u"broker.log";
  ASSERT_TRUE(Geocoding::GetLogger(path, Geocoding::kLogNormal, &output_.log));
  output_.log_prefix = u"Ulm";
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  StoreBrokerIndex(*index_, output_, {kCity}, {}, {});
  PopLocatorLogger();
  EXPECT_EQ("", MissingLine(LogLines(path), {"Ulm : Build broker dictionary for field  #0",
                                             "Ulm: Composing filename ... ",
                                             "Ulm : Store broker dictionary ... "}));
  StringArray lines;
  for (const auto& message : logger->Take()) lines.push_back(message.text);
  const std::string file = ToUtf8(JoinPath(output_.folder, u"1.kfrq.txt"));
  const std::string words = ToUtf8(JoinPath(output_.folder, u"uniquekeys.tmp"));
  EXPECT_EQ(
      "",
      MissingLine(lines, {"  save key values in text ...", "\"" + file + "\"\n  Creating file ... ",
                          "  done\n  Storing statistics on every key...", "done\n",
                          "  init storage for unique words '" + words + "' ...\n",
                          "  fill unique words and their frequency ...",
                          "  store unique words into the ggd dictionary ...",
                          "  store frequency of unique words into the frequency dictionary ...",
                          "  store letter frequency ..."}));
}

}  // namespace

}  // namespace Vrel
