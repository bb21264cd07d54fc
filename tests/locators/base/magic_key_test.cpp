/*
 * Checks the text form of a magic key in both directions. Encode turns the filled fields of a
 * record into a list of name and value pairs and then into key text; Decode reads such a key into
 * a record the caller supplies. Plain undoes just the outer encoding, so that tests can compare
 * the list itself. Decode leaves fields alone that the key does not provide, and the last test
 * depends on that.
 */
#include "locators/base/magic_key.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

using testing::ElementsAre;

String Plain(const MagicKeyRecord& record) { return DecodeKeyText64(MagicKey::Encode(record)); }

TEST(MagicKey, HoldsWhatTheRecordHas) {
  MagicKeyRecord record;
  EXPECT_EQ(Plain(record), u"SourceName=");
  record.source_name = u"Streets";
  record.sub_source_name = u"Index1";
  record.x = -117.19544;
  // Without a record id the sequence and the sub-source are left out and the coordinates, cut to
  // six significant digits, stand in for them. Once an id is set, the coordinates go.
  record.y = 34.0577;
  record.sequence = 3;
  EXPECT_EQ(Plain(record), u"SourceName=Streets#x=-117.195#y=34.0577");
  record.record_id = 42;
  record.category = u"Address";
  record.user_input = u"12 Main";
  const String text =
      u"SourceName=Streets#SubSourceName=Index1#RecID=42#Category=Address#SeqNum=3#UserInput=12 "
      u"Main";
  EXPECT_EQ(Plain(record), text);
  EXPECT_EQ(text.size(), 92u);
  // The 92 characters make 31 groups of three, the last one short, and 31 times 4 is 124.
  EXPECT_EQ(MagicKey::Encode(record).size(), 124u);

  record = {};
  // The order is x_min, y_min, x_max, y_max with two decimals. The double nearest to 1.005 lies
  // just below it, hence 1.00.
  record.location = MagicKeyLocation{true, 1.005, 2, 3.333, 4, {}};
  EXPECT_EQ(Plain(record), u"SourceName=#Ext=1.00,2.00,3.33,4.00");
  // Geohashes are written in sorted order, whatever their order in the record.
  record.location = MagicKeyLocation{false, 0, 0, 0, 0, {u"9q5c", u"9q5b"}};
  EXPECT_EQ(Plain(record), u"SourceName=#Gh=9q5b,9q5c");
}

TEST(MagicKey, ComesBackWhole) {
  MagicKeyRecord record;
  // These values hold what could break the list: a surrogate pair, separators, a false RecID,
  // percent signs and an id beyond the signed 32-bit range.
  record.source_name = u"Οδοί \xD83C\xDFE0";
  record.sub_source_name = u"x=1";
  record.record_id = 4'000'000'000;
  record.build = u"133801234567890000";
  record.participants = {u"In#ner", u"Streets, north"};
  record.sequence = 1;
  record.user_input = u"Apt #RecID=7 100% %23";
  record.location = MagicKeyLocation{true, -1.5, 2, 3.25, 4, {}};
  const String key = MagicKey::Encode(record);
  for (const char16_t unit : key) EXPECT_TRUE(IsAlnum(unit) || unit == u'-' || unit == u'_');
  MagicKeyRecord read;
  MagicKey::Decode(key, &read);
  EXPECT_EQ(read.source_name, record.source_name);
  EXPECT_EQ(read.sub_source_name, record.sub_source_name);
  EXPECT_EQ(read.record_id, record.record_id);
  EXPECT_EQ(read.build, record.build);
  EXPECT_EQ(read.participants, record.participants);
  EXPECT_EQ(read.user_input, record.user_input);
  EXPECT_EQ(read.sequence, 1u);
  EXPECT_EQ(read.x, MagicKeyRecord::kNoCoordinate);
  ASSERT_TRUE(read.location);
  EXPECT_THAT((std::array{read.location->x_min, read.location->y_min, read.location->x_max,
                          read.location->y_max}),
              ElementsAre(-1.5, 2, 3.25, 4));
}

TEST(MagicKey, TakesNothingFromWhatIsNone) {
  const auto read = [](const String& plain) {
    MagicKeyRecord record;
    record.source_name = u"kept";
    MagicKey::Decode(EncodeKeyText64(plain), &record);
    return record;
  };
  // Five geohashes are the most that is accepted; with six the whole location is dropped.
  EXPECT_EQ(read(u"Gh=a,b,c,d,e").location->geohashes.size(), 5u);
  for (const char16_t* bad : {u"Gh=a,b,c,d,e,f", u"Ext=1,2,3", u"Ext=1,2,3,a", u"Ext="}) {
    EXPECT_FALSE(read(bad).location) << ToUtf8(bad);
  }
  // "Sydney=" ends in "y=", so names must be compared whole.
  EXPECT_EQ(read(u"x=1#Sydney=2").x, MagicKeyRecord::kNoCoordinate);  // without y there is no x
  EXPECT_EQ(read(u"SourceName=a#SourceName=b").source_name, u"a");
  EXPECT_EQ(read(u"SourceName").source_name, u"kept");

  // Wrong length or characters outside the key alphabet leave the record untouched.
  for (const char16_t* bad : {u"abc", u"ab!d", u"äbcd"}) {
    MagicKeyRecord record;
    record.source_name = u"kept";
    MagicKey::Decode(bad, &record);
    EXPECT_EQ(record.source_name, u"kept");
  }
}

}  // namespace

}  // namespace Vrel
