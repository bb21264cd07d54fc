/*
 * Checks the store that gives the field values of a record, as numbers or as text. The same
 * records are written in two forms: Compressed stores each field as a column of its own, while
 * Mapped packs a record into a row of bits that column descriptions explain. Both are read back
 * through Load, which gives null for a refused component, and Row, which turns a record into one
 * line of text. Further cases vary the columns, damage the bytes and let threads share one object
 * under a memory limit.
 */
#include "index/structures/relationship/gg_reverse_relationship.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>
#include <tuple>

#include "index/structures/component_fixture.h"

namespace Vrel {

namespace {

using Reverse = CGGReverseRelationship;

// Empty when it is refused.
CHndl<CGGReverseRelationship> Load(const CHndl<IStreamAdapter>& stream) {
  auto values = MakeEngineObject<CGGReverseRelationship>();
  return Try([&] { values->Load(stream); }) ? values : nullptr;
}

// The text of each field, joined by "|"; "?" where there is none, or it cannot be read.
String Row(CGGReverseRelationship& values, uint32_t record) {
  // The text is reused from field to field, so a value that was reported as read but not written,
  // or only appended, shows up in the row.
  String row, text = u"old";
  for (uint32_t field = 0; field < values.GetFieldCount(); ++field) {
    if (field > 0) row += u'|';
    const bool is_read = Try([&] { return values.GetValueText(record, field, &text); });
    row += is_read ? text : u"?";
  }
  return row;
}

// ---- Two forms of the same records -------------------------------------------------------------

struct Record {
  uint32_t key;
  uint64_t number;
  String text;
};

std::vector<Record> MakeRecords(uint32_t count) {
  // The first record has the greatest key and number with an empty text, the second the number 0
  // and a letter outside ASCII.
  std::vector<Record> records = {{0xFFFFFFFF, ~uint64_t{0}, u""}, {7, 0, u"Straße"}};
  while (records.size() < count) {
    const uint32_t i = static_cast<uint32_t>(records.size());
    // The shift puts the number beyond 32 bits, so a reader that cuts it off is noticed: record 2
    // has 17179869184.
    records.push_back({i * 7, uint64_t{i} << 33, Format("no. %u", i)});
  }
  return records;
}

// Fields in the order text, key, number hold the data fields 2, 5, 6.
CHndl<IStreamAdapter> Compressed(const std::vector<Record>& records) {
  return CompressedComponent([&](CCompFileStream& out) {
    const uint32_t count = static_cast<uint32_t>(records.size());
    // Three fields, their data fields, the number of records, then three again and the type of
    // each field: 2 is text, 0 a key, 1 a number of 64 bits.
    for (uint32_t word : {0x00010000u, 3u, 2u, 5u, 6u, count, 3u, 2u, 0u, 1u}) {
      out.WriteUInt32(word);
    }
    const uint64_t starts = out.AlignToWord();
    // Holds the place of the three starts, which are known only once the writers below exist.
    for (int i = 0; i < 3; ++i) out.WriteUInt32(0);
    QBIndex::CCompStorageWriter<String> texts(out, 100);
    QBIndex::CCompStorageWriter<uint32_t> keys(out, 100);
    QBIndex::CCompStorageWriter<uint64_t> numbers(out, 100, false);
    const uint64_t end = out.AlignToWord();
    out.Seek(starts);
    for (uint64_t start : {texts.GetStart(), keys.GetStart(), numbers.GetStart()}) {
      out.WriteUInt32(static_cast<uint32_t>(start));
    }
    // Goes back behind what is already written; the stream stands just after the three starts,
    // where more output would overwrite it.
    out.Seek(end);
    for (const Record& record : records) {
      texts.Add(record.text);
      keys.Add(record.key);
      numbers.Add(record.number);
    }
    texts.Finish();
    keys.Finish();
    numbers.Finish();
  });
}

// A mapped component: descriptions of the columns, then one string of "0" and "1" for each row, its
// lowest bit first.
std::string Rows(const std::vector<std::array<uint32_t, 6>>& columns,
                 const std::vector<std::string>& rows) {
  std::string bytes =
      NumberBytes(1, static_cast<uint32_t>(rows.size()), static_cast<uint32_t>(columns.size()));
  for (const auto& column : columns) {
    for (uint32_t word : column) bytes += NumberBytes(word);
  }
  std::string data;
  // Taken before the offsets are appended, so their 8 bytes for each row have to be added here.
  const uint64_t begin = bytes.size() + rows.size() * 8;
  for (const std::string& row : rows) {
    bytes += NumberBytes(begin + data.size());
    for (size_t i = 0; i < row.size(); ++i) {
      // A new row always opens a new byte, so its offset can be given in bytes. A row of "101"
      // becomes the byte 5.
      if (i % 8 == 0) data += '\0';
      data.back() = static_cast<char>(data.back() | (row[i] - '0') << i % 8);
    }
  }
  return bytes + data;
}

// The lowest bit comes first, as Rows expects: Bits(6, 4) is "0110".
std::string Bits(uint64_t number, uint32_t count) {
  std::string bits;
  for (uint32_t i = 0; i < count; ++i) bits += static_cast<char>('0' + (number >> i & 1));
  return bits;
}

// A text is its length in UTF-16 units, then the units, 16 bits each; an empty one still takes 16
// bits.
std::string TextBits(const String& text) {
  std::string bits = Bits(text.size(), 16);
  for (char16_t unit : text) bits += Bits(unit, 16);
  return bits;
}

CHndl<IStreamAdapter> Mapped(const std::vector<Record>& records) {
  std::vector<std::string> rows;
  for (const Record& record : records) {
    // Three unused bits put every value off the byte borders: the key begins at bit 3, the number
    // at 3 + 32 = 35, the text at 35 + 64 = 99.
    rows.push_back("101" + Bits(record.key, 32) + Bits(record.number, 64) + TextBits(record.text));
  }
  // The words of a column are its type, first bit, width, field, data field and a rank. The
  // columns are listed in neither the order of the fields nor that of the row, so a reader has to
  // go by these words.
  return MappedComponent(
      Rows({{1, 35, 64, 2, 6, 1}, {2, 99, 16, 0, 2, 2}, {0, 3, 32, 1, 5, 0}}, rows));
}

TEST(ReverseRelationship, GivesEachValueInBothForms) {
  const std::vector<Record> records = MakeRecords(1050);
  for (const auto& stream : {Compressed(records), Mapped(records)}) {
    const auto values = Load(stream);
    ASSERT_TRUE(values);
    ASSERT_EQ(values->GetRecordCount(), records.size());
    ASSERT_EQ(values->GetFieldCount(), 3);
    const std::pair<uint32_t, uint32_t> fields[] = {
        {2, Reverse::kText}, {5, Reverse::kKeyId}, {6, Reverse::kUInt64}, {kNoId, kNoId}};
    for (uint32_t i = 0; i < 4; ++i) {
      EXPECT_EQ(values->GetDataFieldIndex(i), fields[i].first);
      EXPECT_EQ(values->GetFieldType(i), fields[i].second);
    }
    EXPECT_EQ(Row(*values, 0), u"|4294967295|18446744073709551615");
    for (uint32_t i = 0; i < records.size(); ++i) {
      uint32_t key;
      uint64_t number;
      String text;
      ASSERT_TRUE(values->GetUInt32(i, 1, &key) && values->GetUInt64(i, 2, &number) &&
                  values->GetValueText(i, 0, &text));
      ASSERT_EQ(std::tie(key, number, text),
                std::tie(records[i].key, records[i].number, records[i].text));
    }

    uint32_t key = 3;
    uint64_t number = 4;
    String text;
    // Field 0 is a text, the others do not exist: the getters for numbers return false for both.
    for (uint32_t field : {0u, 3u, kNoId}) {
      EXPECT_FALSE(values->GetUInt32(1, field, &key));
      EXPECT_FALSE(values->GetUInt64(1, field, &number));
    }
    // A record past the end throws, unlike a field that does not exist or has another type.
    EXPECT_THROW(values->GetUInt32(1050, 1, &key), CException);
    EXPECT_THROW(values->GetUInt64(1050, 2, &number), CException);
    EXPECT_FALSE(values->GetUInt32(1, 2, &key));
    EXPECT_FALSE(values->GetUInt64(1, 1, &number));
    // Refused calls have left both numbers alone.
    EXPECT_EQ(std::pair(key, number), std::pair(3u, uint64_t{4}));
    EXPECT_FALSE(values->GetValueText(1, 3, &text));
    EXPECT_THROW(values->GetValueText(1050, 0, &text), CException);
  }
}

TEST(ReverseRelationship, FindsColumnsAnywhereInMappedRows) {
  // Columns: 13 unused bits, a number of 7 bits, a text, two that follow it, a double.
  const uint64_t half = std::bit_cast<uint64_t>(1.5), much = std::bit_cast<uint64_t>(-1e300);
  // Only the first text has a fixed place, at 13 + 7 + 64 = bit 84. The others have kNoId and
  // start where the text before ends: in the first row "ab" takes 16 + 32 bits, so the empty text
  // is at 132 and "xyz" at 148.
  const std::vector<std::array<uint32_t, 6>> columns = {
      {0, 13, 7, 0, 9, 1},  {2, 84, 16, 1, 8, 2},    {2, kNoId, 16, 2, 7, 3},
      {3, 20, 64, 4, 5, 0}, {2, kNoId, 16, 3, 6, 4}, {0, kNoId, 5, 5, 4, 5}};
  const auto row = [](uint32_t number, uint64_t real, const String& a, const String& b,
                      const String& c) {
    return Bits(0x1FFF, 13) + Bits(number, 7) + Bits(real, 64) + TextBits(a) + TextBits(b) +
           TextBits(c) + Bits(31, 5);
  };
  const auto values = Load(MappedComponent(Rows(columns, {row(93, half, u"ab", u"", u"xyz"),  //
                                                          row(0, much, u"", u"é", u"")})));
  ASSERT_TRUE(values);
  // A number has its place: the last column gives none.
  EXPECT_EQ(Row(*values, 0), u"93|ab||xyz|1.50000000000000000|?");
  EXPECT_EQ(Row(*values, 1), Format("0||%s||%.17f|?", u"é", -1e300));
}

TEST(ReverseRelationship, RefusesMappedColumnsThatNoRowCanHave) {
  using Columns = std::vector<std::array<uint32_t, 6>>;
  const Columns sound = {{0, 0, 32, 0, 0, 0}, {2, 32, 16, 1, 1, 1}};
  const auto load = [](const Columns& columns) {
    return Load(MappedComponent(Rows(columns, {Bits(5, 32) + TextBits(u"a")})));
  };
  // The unchanged columns have to load, or the refusals below would prove nothing.
  ASSERT_TRUE(load(sound));
  // Column, word and new value. In turn: an unknown type, a key wider than 32 bits or without any,
  // a text whose width is not 16, a field used twice or out of range, and a rank used twice or out
  // of range.
  const std::tuple<uint32_t, uint32_t, uint32_t> changes[] = {
      {0, 0, 4}, {0, 2, 33}, {0, 2, 0}, {1, 2, 8}, {0, 3, 1}, {0, 3, 2}, {0, 5, 1}, {1, 5, 2}};
  for (const auto& [column, word, value] : changes) {
    Columns columns = sound;
    columns[column][word] = value;
    EXPECT_FALSE(load(columns)) << column << ' ' << word << ' ' << value;
  }
}

TEST(ReverseRelationship, RefusesDamageOrAnswersCleanly) {
  const std::vector<Record> records = MakeRecords(120);
  const auto use = [](const CHndl<IStreamAdapter>& stream) {
    const auto values = Load(stream);
    if (!values) return;
    const uint32_t count = values->GetRecordCount();
    // Damage may have changed the count, so fixed records and ones taken from the count are both
    // tried. With a count of 0, count - 1 wraps to the greatest number, which Row must survive
    // too.
    for (uint32_t record : {0u, 1u, 50u, 119u, count / 2, count - 1}) Row(*values, record);
  };
  ForDamagedBytes(ComponentBytes(Compressed(records)), 400,
                  [&](const std::string& bytes) { use(CompressedComponent(bytes)); });
  ForDamagedBytes(ComponentBytes(Mapped(records)), 400,
                  [&](const std::string& bytes) { use(MappedComponent(bytes)); });

  std::string other_count = ComponentBytes(Compressed(records));
  // Byte 24 begins the seventh word, the second number of fields, which no longer agrees with the
  // first.
  other_count[24] = 2;
  EXPECT_FALSE(Load(CompressedComponent(other_count)));
}

TEST(ReverseRelationship, ThreadsShareItAndMemoryIsLimited) {
  const std::vector<Record> records = MakeRecords(4000);
  const auto values = Load(Compressed(records));
  ASSERT_TRUE(values);
  EXPECT_TRUE(values->IsTrimmable());
  // Set before the threads start, so that they read while memory is being given back.
  values->SetMemoryLimit(0);
  std::vector<std::thread> threads;
  for (uint32_t thread = 0; thread < 4; ++thread) {
    threads.emplace_back([&, thread] {
      String text;
      for (uint32_t i = 0; i < 4000; ++i) {
        // 997 has no factor in common with 4000, so each thread reads every record once, in jumps
        // and from a different start.
        const uint32_t record = (i * 997 + thread * 1000) % 4000;
        ASSERT_TRUE(values->GetValueText(record, 0, &text));
        ASSERT_EQ(text, records[record].text);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // After all that reading, less than half of the wanted memory may be in use, which shows that
  // the limit took effect.
  EXPECT_LT(values->GetMemoryUsed(), values->GetMemoryWanted() / 2);
}

}  // namespace

}  // namespace Vrel
