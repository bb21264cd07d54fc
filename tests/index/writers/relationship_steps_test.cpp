/*
 * Runs the build steps that connect keys, records and field values on small made sources, then
 * checks the results through an opened index or in the raw files. A Build writes the field
 * information, the shapes and the chosen dictionaries at once, since the relationship steps work
 * from them. Each test then calls the steps it needs and opens the index afterwards. Expected
 * results are computed from the records themselves, by word rather than by id, because the ids are
 * only known once the dictionaries exist.
 */
#include <gmock/gmock.h>

#include <map>

#include "index/build_output.h"
#include "index/search/component_files.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/relationship/gg_l2_dictionary.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/writers/build_steps.h"
#include "interfaces/index/structures/dictionary/gg_dictionary.h"
#include "made_records.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;
using Type = CGGReverseRelationship::FieldType;

// Construction does the common first part of a build. The builder must be initialised before the
// steps can run, and the fields in key_fields are the only ones that get a dictionary, so a test
// can leave one out to make a later step fail.
struct Build : BuildOutput {
  // With the dictionaries of some fields.
  Build(const StringArray& fields, std::vector<MadeRecord> records, const StringArray& key_fields,
        bool wide = false, const BuildTracker& tracker = {}) {
    source = MakeEngineObject<MadeRecords>(ToWide(folder.Native()), fields, std::move(records));
    IndexBuildOptions options;
    options.wide = wide;
    builder->Init(source, files, scratch, options, tracker);
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    for (const String& field : key_fields) BuildL1Dictionaries(*builder, field);
  }
  CHndl<CGGDataManager> Open() const {
    auto index = MakeEngineObject<CGGDataManager>();
    index->LoadIndexDirectory(files);
    return index;
  }

  CHndl<MadeRecords> source;
  CHndl<CGGIdxBuilder> builder = MakeEngineObject<CGGIdxBuilder>();
};

Ids GetIds(CGGRelationshipI& relationship, uint32_t key) {
  const CHndl<CGGSearchResultI> result = relationship.GetIds(key);
  Ids ids;
  for (uint32_t id; result->Next(&id);) ids.push_back(id);
  return ids;
}

StringArray GetWords(CGGDictionaryI& dictionary) {
  // A word's position in the result is its id, which lets the tests turn ids back into words.
  StringArray words(dictionary.GetWordCount());
  const char16_t* word;
  for (uint32_t id = 0; id < words.size(); ++id) {
    EXPECT_TRUE(dictionary.GetWord(id, &word));
    words[id] = word;
  }
  return words;
}

// ---- Records and their keys --------------------------------------------------------------------

// Some sorted as streets are, some not, some empty.
MadeRecord MakeAddress(uint32_t record) {
  // The product wraps at 32 bits and the shift leaves 24, so neighbouring records get values far
  // apart but the same ones in every run: record 1 gives 10368889. City then follows the record
  // number for two thirds of the values and is scattered over 40 names for the others.
  const uint32_t mixed = record * 2654435761u >> 8;
  return {{record % 7 ? Format(u"Straße %u", record / 90) : u"",
           Format("City %u", mixed % 3 ? record / 700 : mixed % 40), Format("%u", mixed % 300), u"",
           Format("%u", 1000000000u + mixed), u"20000000000000000000",
           record % 5 ? Format("%u", mixed) : u""},
          PointShape(mixed % 30, 50)};
}
const StringArray kAddressFields = {u"Street", u"City", u"Number", u"Shape",
                                    u"Phone",  u"Long", u"Floor"};

TEST(RelationshipSteps, LeadFromKeysToRecordsAndBack) {
  constexpr uint32_t kCount = 3000;
  std::vector<MadeRecord> records;
  for (uint32_t i = 0; i < kCount; ++i) records.push_back(MakeAddress(i));
  for (const bool wide : {false, true}) {
    Build build(kAddressFields, records, {u"Street", u"City"}, wide);
    // The field is called City, so names are found without regard to case.
    BuildL1Relationship(*build.builder, u"city");
    BuildL2Relationship(*build.builder, {u"City", u"Street"});
    // The fields come out of order and Shape comes twice. The result still has each field once, at
    // its own index, as the loop over the types checks.
    BuildReverseRelationship(*build.builder, {u"Shape", u"Floor", u"Street", u"Number", u"Phone",
                                              u"Long", u"City", u"Shape"});

    const auto index = build.Open();
    CHndl<CGGDictionaryI> streets, cities;
    ASSERT_TRUE(index->GetDictionaryByField(0, &streets) &&
                index->GetDictionaryByField(1, &cities));
    const StringArray street_words = GetWords(*streets), city_words = GetWords(*cities);
    std::map<String, Ids> by_city;
    std::map<std::pair<String, String>, Ids> by_both;
    for (uint32_t i = 0; i < kCount; ++i) {
      by_city[records[i].values[1]].push_back(i);
      by_both[{records[i].values[1], records[i].values[0]}].push_back(i);
    }

    CHndl<CGGRelationshipI> of_city, of_both;
    ASSERT_TRUE(index->GetRelationshipByFields({1}, &of_city));
    ASSERT_EQ(of_city->GetKeyCount(), by_city.size());
    for (uint32_t key = 0; key < city_words.size(); ++key) {
      EXPECT_EQ(GetIds(*of_city, key), by_city[city_words[key]]);
    }

    CHndl<CGGL2Dictionary> both;
    ASSERT_TRUE(index->GetL2DictionaryByFields({1, 0}, &both));
    ASSERT_TRUE(index->GetRelationshipByFields({1, 0}, &of_both));
    ASSERT_EQ(of_both->GetKeyCount(), by_both.size());
    // The enumeration has to be reset before the first key is asked for. A compound key consists
    // of dictionary ids, here first the city and then the street, and its own id is the key of the
    // relationship.
    both->ResetEnumeration();
    uint32_t id = 0;
    for (const uint32_t* key; both->NextKey(&id, &key);) {
      EXPECT_EQ(GetIds(*of_both, id), (by_both[{city_words[key[0]], street_words[key[1]]}]));
    }
    // The id left by the last key shows that the numbering has reached the expected count.
    EXPECT_EQ(id + 1, by_both.size());

    CHndl<CGGReverseRelationship> values;
    CHndl<CGGRelationshipI> of_shape;
    std::map<uint32_t, Ids> by_shape;
    ASSERT_TRUE(index->GetReverseRelationship(0, &values));
    ASSERT_EQ(values->GetRecordCount(), kCount);
    // Shape ids are not known beforehand, so they are taken from the reverse relationship and the
    // forward one must agree with them. The points have 30 different places, hence 30 keys.
    for (uint32_t i = 0; i < kCount; ++i) {
      uint32_t shape;
      ASSERT_TRUE(values->GetUInt32(i, 3, &shape));
      by_shape[shape].push_back(i);
    }
    ASSERT_TRUE(index->GetRelationshipByFields({3}, &of_shape));
    ASSERT_EQ(of_shape->GetKeyCount(), 30);
    for (const auto& [shape, ids] : by_shape) EXPECT_EQ(GetIds(*of_shape, shape), ids);
    // Fields with a dictionary and the shape are stored as key ids, and so are the small house
    // numbers. Phones of ten digits take 64 bits. 20000000000000000000 is above the largest 64-bit
    // number, and Floor is sometimes empty, so both stay texts.
    const Type types[] = {Type::kKeyId,  Type::kKeyId, Type::kKeyId, Type::kKeyId,
                          Type::kUInt64, Type::kText,  Type::kText};
    for (uint32_t field = 0; field < std::size(types); ++field) {
      EXPECT_EQ(values->GetDataFieldIndex(field), field);
      EXPECT_EQ(values->GetFieldType(field), types[field]) << field;
    }
    for (uint32_t i = 0; i < kCount; ++i) {
      const StringArray& expected = records[i].values;
      uint32_t street, city;
      ASSERT_TRUE(values->GetUInt32(i, 0, &street) && values->GetUInt32(i, 1, &city));
      ASSERT_EQ(street_words[street], expected[0]);
      ASSERT_EQ(city_words[city], expected[1]);
      for (uint32_t field : {2, 4, 5, 6}) {
        String text;
        ASSERT_TRUE(values->GetValueText(i, field, &text));
        ASSERT_EQ(text, expected[field]);  // also an empty one between numbers
      }
    }
  }
}

TEST(RelationshipSteps, FoldNeighbours) {
  Build build({u"Street", u"City", u"Shape"},
              {{{u"A", u"X"}}, {{u"A", u"Y"}}, {{u"B", u"Y"}}, {{u"B", u"Y"}}, {{u"A", u"Y"}}},
              {u"Street", u"City"});
  BuildL1Relationship(*build.builder, u"City");
  BuildL2Relationship(*build.builder, {u"Street", u"City"});
  // X is city 0 with record 0 alone. Y is city 1 with records 1 to 4, written as the run
  // 0xFFFFFFFF, 1, 4.
  EXPECT_THAT(ReadValues<uint32_t>(build.files, u"1.rel", 12),
              ElementsAre(2, 3, 5, 1, 0, 3, 0xFFFFFFFF, 1, 4));
  // The keys are A X, A Y and B Y, with the numbers 0, 1 and 2. The node of A starts with number 0
  // and has cities 0 and 1, that of B starts with number 2 and has city 1.
  EXPECT_THAT(ReadValues<uint32_t>(build.files, u"0_1.l2d", 20),
              ElementsAre(2, 2, 4, 8, 0, 2, 0, 1, 2, 1, 1));
  // Two fields make the header 16 bytes long. A Y has records 1 and 4, which are no neighbours and
  // take a word each, while 2 and 3 of B Y share one word.
  EXPECT_THAT(ReadValues<uint32_t>(build.files, u"0_1.rel", 16),
              ElementsAre(3, 4, 6, 9, 1, 0, 2, 1, 4, 1, 2 | 0x80000000));
}

TEST(RelationshipSteps, TakeNoRecordsAtAll) {
  Build build({u"Street", u"City", u"Shape"}, {}, {u"Street", u"City"});
  BuildL1Relationship(*build.builder, u"City");
  BuildL2Relationship(*build.builder, {u"Street", u"City"});
  BuildReverseRelationship(*build.builder, {u"Street", u"Shape"});
  // With no keys only the count is left, without places or lists.
  EXPECT_THAT(ReadValues<uint32_t>(build.files, u"0_1.rel", 16), ElementsAre(0));
  EXPECT_EQ(build.Open()->GetRecordCount(), 0);
}

TEST(RelationshipSteps, StoreNumbersWithLeadingZerosAsTexts) {
  // As a number 007 would come back as 7, so one such value makes the whole field a text.
  Build build({u"Number", u"Shape"}, {{{u"12"}}, {{u"007"}}}, {});
  BuildReverseRelationship(*build.builder, {u"Number"});
  CHndl<CGGReverseRelationship> values;
  String text;
  ASSERT_TRUE(build.Open()->GetReverseRelationship(0, &values));
  ASSERT_TRUE(values->GetValueText(1, 0, &text));
  EXPECT_EQ(text, u"007");
}

TEST(RelationshipSteps, WantWhatEarlierStepsWrite) {
  using Step = std::function<void(CGGIdxBuilder&)>;
  // Town is no field, City has no dictionary here, and one field is too few for a compound key.
  const Step steps[] = {[](auto& builder) { BuildL1Relationship(builder, u"Town"); },
                        [](auto& builder) { BuildL1Relationship(builder, u"City"); },
                        [](auto& builder) {
                          BuildL2Relationship(builder, {u"Street", u"City"});
                        },
                        [](auto& builder) { BuildL2Relationship(builder, {u"Street"}); },
                        [](auto& builder) { BuildReverseRelationship(builder, {u"Town"}); }};
  for (const Step& step : steps) {
    Build build({u"Street", u"City", u"Number", u"Shape"}, {{{u"A", u"X", u"1"}}},
                {u"Street", u"Number"});
    // This step has all it needs and must pass, which shows that the build itself is in order
    // before the failing step runs.
    BuildL2Relationship(*build.builder, {u"Number", u"Street"});
    EXPECT_THROW(step(*build.builder), CException);
  }
}

TEST(RelationshipSteps, StopWhenTheBuildIsCancelled) {
  using Step = std::function<void(CGGIdxBuilder&)>;
  const StringArray fields = {u"Street", u"City"};
  const Step steps[] = {[&](auto& builder) { BuildL1Relationship(builder, u"City"); },
                        [&](auto& builder) { BuildL2Relationship(builder, fields); },
                        [&](auto& builder) {
                          BuildReverseRelationship(builder, {u"Street", u"Number"});
                        }};
  for (const Step& cancelled : steps) {
    const auto tracker = MakeObject<Tracker>();
    Build build(kAddressFields, std::vector<MadeRecord>(10001, MakeAddress(1)), fields, false,
                tracker.Get());
    // The steps before the cancelled one run to their end first, as they would in a real build.
    for (const Step& step : steps) {
      if (&step == &cancelled) break;
      step(*build.builder);
    }
    // Counting from the questions already asked lets the build so far pass and cancels at the next
    // one. A step that never asked would not throw and would fail the test.
    tracker->cancel_at = tracker->questions + 1;
    EXPECT_THROW(cancelled(*build.builder), CException);
  }
}

// ---- Other spellings of the keys ---------------------------------------------------------------

void AddForms(const String& key, StringArray* forms) {
  static const std::map<String, StringArray> kForms = {{u"Elm Street", {u"ELM ST", u"ELM"}},
                                                       {u"Elm St.", {u"ELM ST", u"ELM ST"}},
                                                       {u"Oak Street", {u"OAK ST"}}};
  // A key that is not in the table leaves the forms as they were, which means that it has none.
  const auto found = kForms.find(key);
  if (found != kForms.end()) *forms = found->second;
}

TEST(KeySpellings, LeadToTheKeys) {
  Build build({u"Street", u"Shape"},
              {{{u"Elm Street"}}, {{u"Elm St."}}, {{u"Oak Street"}}, {{u"Elm Elm"}}}, {});
  BuildL1Dictionaries(*build.builder, u"Street", AddForms, u" ");
  CHndl<CGGDictionaryI> streets, forms, words;
  CHndl<CGGRelationshipI> of_forms, of_words;
  ASSERT_TRUE(build.Open()->GetDictionaryByField(0, &streets));
  EXPECT_THAT(GetWords(*streets),
              ElementsAre(u"Elm Elm", u"Elm St.", u"Elm Street", u"Oak Street"));

  // This relationship leads from a form to ids of keys, not to records. ELM ST belongs to Elm St.
  // and Elm Street, so it gives keys 1 and 2. Elm St. names that form twice but is listed once.
  ASSERT_TRUE(streets->GetStdDictionary(&forms, &of_forms));
  EXPECT_THAT(GetWords(*forms), ElementsAre(u"ELM", u"ELM ST", u"OAK ST"));
  EXPECT_THAT(GetIds(*of_forms, 0), ElementsAre(2));
  EXPECT_THAT(GetIds(*of_forms, 1), ElementsAre(1, 2));
  EXPECT_THAT(GetIds(*of_forms, 2), ElementsAre(3));

  // The words come from the keys as well as from their forms, split at the space, and case keeps
  // Elm and ELM apart. Elm occurs twice in Elm Elm, yet key 0 is listed once. ST occurs only in
  // forms and still leads to keys 1, 2 and 3.
  ASSERT_TRUE(streets->GetWordsDictionary(&words, &of_words));
  EXPECT_THAT(GetWords(*words),
              ElementsAre(u"ELM", u"Elm", u"OAK", u"Oak", u"ST", u"St.", u"Street"));
  EXPECT_THAT(GetIds(*of_words, 1), ElementsAre(0, 1, 2));
  EXPECT_THAT(GetIds(*of_words, 4), ElementsAre(1, 2, 3));
  EXPECT_EQ(of_words->GetKeyCount(), 7);
}

TEST(KeySpellings, AreNotWrittenWhereThereAreNone) {
  Build build({u"Street", u"Shape"}, {{{u"Ash Road"}}}, {});
  BuildL1Dictionaries(*build.builder, u"Street", AddForms);
  // The key has no entry in the table, so its dictionary is written but neither file for the
  // forms.
  EXPECT_TRUE(build.storage->files.contains("0.ggd"));
  EXPECT_FALSE(build.storage->files.contains("0.std") || build.storage->files.contains("0.str"));
}

}  // namespace

}  // namespace Vrel
