/*
 * Writes and reads bit streams on files and compares them with BitModel, a bit-by-bit imitation in
 * memory. WriteAtRandom drives stream and model together and returns the model, which then
 * foretells the bytes of the file and the values that ReadAtRandom gets. The other cases cover the
 * end of the data, full disks and calls the stream refuses.
 */
#include "storage/streams/comp_file_stream.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/container_fixture.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// What the words of a file must hold: a word that is written again is replaced as a whole.
class BitModel {
 public:
  // Bits go in from the lowest up: 5 in 3 bits at place 31 sets the top bit of word 0 and makes
  // word 1 equal to 2. A word is cleared when its bit 0 is written, so replacing one has to start
  // at a word boundary.
  void Write(uint64_t value, uint32_t bits) {
    for (; bits > 0; --bits, value >>= 1, ++place) {
      if (place / 32 >= words.size()) words.resize(place / 32 + 1);
      if (place % 32 == 0) words[place / 32] = 0;
      words[place / 32] |= static_cast<uint32_t>(value & 1) << place % 32;
    }
  }
  uint64_t Read(uint64_t from, uint32_t bits) const {
    uint64_t value = 0;
    for (uint32_t i = 0; i < bits; ++i, ++from) {
      value |= uint64_t{words[from / 32] >> from % 32 & 1} << i;
    }
    return value;
  }
  std::string Bytes() const {
    return {reinterpret_cast<const char*>(words.data()), words.size() * 4};
  }

  std::vector<uint32_t> words;
  uint64_t place = 0;  // in bits
};

uint64_t RandomValue(std::mt19937& random, uint32_t bits) {
  const uint64_t value = uint64_t{random()} << 32 | random();
  // Shifting by 64 is undefined, hence the case of no bits.
  return bits == 0 ? 0 : value >> (64 - bits);
}

// Writes values, aligns and goes back to replace words.
BitModel WriteAtRandom(CCompFileStream& out, std::mt19937& random) {
  BitModel model;
  for (int i = 0; i < 3000; ++i) {
    const uint32_t bits = random() % 65;
    const uint64_t value = RandomValue(random, bits);
    out.Write(value, bits);
    model.Write(value, bits);
    switch (random() % 16) {
      case 1:
        // Rounds up to a whole word: 33 becomes 64, while 32 stays.
        model.place = (model.place + 31) / 32 * 32;
        EXPECT_EQ(model.place / 8, out.AlignToWord());
        break;
      case 2:
        // Counted in words first: one time in four any word up to the end, otherwise the end. Seek
        // wants bytes and the model bits, so word 3 becomes 12 and then 96.
        model.place =
            (random() % 4 == 0 ? random() % (model.words.size() + 1) : model.words.size());
        out.Seek(model.place * 4);
        model.place *= 32;
        break;
    }
  }
  return model;
}

void ReadAtRandom(CCompFileStream& in, const BitModel& model, std::mt19937& random) {
  const uint64_t end = model.words.size() * 32;
  ASSERT_EQ(end / 8, in.GetSize());
  for (int i = 0; i < 3000; ++i) {
    uint64_t place = random() % (end / 8);
    in.Seek(place);
    ASSERT_EQ(place, in.Tell());
    place *= 8;
    for (int run = random() % 4; run >= 0; --run) {
      // Capped at what is left, so no read here runs past the end; at the end itself it reads 0
      // bits.
      const uint32_t bits = static_cast<uint32_t>(std::min<uint64_t>(end - place, random() % 65));
      ASSERT_EQ(model.Read(place, bits), in.Read(bits));
      place += bits;
      // Tell counts a byte that is begun as passed: 9 bits give 2.
      ASSERT_EQ((place + 7) / 8, in.Tell());
    }
  }
}

TEST(CompFileStream, WritesInAnyOrderAndReadsAnyPlace) {
  TempFolder folder;
  std::mt19937 random(1);
  // Sizes of the buffer. 3000 writes of 32 bits on average need about 3000 words, so the small
  // buffers are emptied many times and the last one holds them all.
  for (const uint32_t words : {1, 2, 7, 4096}) {
    SCOPED_TRACE(words);
    CCompFileStream out(CZStream::kWriting);
    out.Open(folder / u"3.ggd", words);
    const BitModel model = WriteAtRandom(out, random);
    out.Close();
    EXPECT_FALSE(out.IsOpen());
    ASSERT_EQ(model.Bytes(), FileBytes(folder / u"3.ggd"));
    CCompFileStream in(CZStream::kReading);
    in.Open(folder / u"3.ggd", words);
    ReadAtRandom(in, model, random);
  }
}

TEST(CompFileStream, SaysThatTheDataEnd) {
  TempFolder folder;
  const String path = folder / u"cut";
  // Five bytes still give two words, the second padded with zeros. After that each further read
  // must throw, not just the first.
  for (const auto& [bytes, words] : {std::pair(0, 0), std::pair(4, 1), std::pair(5, 2)}) {
    WriteBytes(path, std::string(bytes, '\xFF'));
    CCompFileStream in(CZStream::kReading);
    in.Open(path, 16);
    for (int i = 0; i < words; ++i) in.ReadUInt32();
    for (int again = 0; again < 2; ++again) {
      EXPECT_THROW(in.ReadBit(), CArchiveException) << bytes;
    }
  }
  CCompFileStream in(CZStream::kReading);
  in.Open(path, 16);
  EXPECT_EQ(0xFFu, (in.ReadUInt32(), in.ReadUInt32()));  // nothing stale behind the last byte
}

TEST(CompFileStream, ReportsWhatTheFileCannotDo) {
  TempFolder folder;
  // Gives the error code of a file exception, or 0 if nothing is thrown; other exceptions pass
  // through.
  const auto cause = [](auto&& body) {
    try {
      body();
    } catch (const CFileException& failure) {
      return failure.error;
    }
    return uint32_t{0};
  };
  CCompFileStream in(CZStream::kReading), out(CZStream::kWriting);
  EXPECT_EQ(kErrorNotFound, cause([&] { in.Open(folder / u"none", 16); }));
  EXPECT_FALSE(in.IsOpen());
  // /dev/full can be opened but refuses each write as if the disk were full. With two words of
  // buffer the first value waits, the second fills it and fails, and Close fails again on the data
  // still held.
  out.Open(u"/dev/full", 2);
  out.WriteUInt32(1);
  EXPECT_EQ(kErrorDiskFull, cause([&] { out.WriteUInt32(2); }));
  EXPECT_EQ(kErrorDiskFull, cause([&] { out.Close(); }));
  out.Open(u"/dev/full", 2);
  // A single bit stays in the buffer, so only Close can report the failure.
  out.WriteBit(1);
  EXPECT_EQ(kErrorDiskFull, cause([&] { out.Close(); }));

  CCompFileStream writer(CZStream::kWriting);
  EXPECT_THROW(writer.Seek(0), CNotSupportedException);
  EXPECT_THROW(writer.Open(folder / u"x", 0), std::bad_alloc);
  writer.Open(folder / u"x", 16);
  // Byte 2 lies inside a word, and a writer goes only to word boundaries.
  EXPECT_THROW(writer.Seek(2), CArchiveException);
}

}  // namespace

}  // namespace Vrel
