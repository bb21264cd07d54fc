/*
 * Small components are loaded from compressed and from mapped streams, and their values, memory
 * figures and cache misses are checked. Numbers reads a header and a column the way a real
 * component would, while Columns lets a test open columns itself. CountingManager is attached
 * under the id 5 and counts the misses reported to it. The tests attach it after any warm-up reads
 * and detach it again while it is still alive. The last test turns to ComponentReader, which must
 * refuse reads beyond the end.
 */
#include "index/structures/component.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>

#include "index/structures/component_fixture.h"
#include "storage/index-files/memory_manager.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

class Numbers final : public Component<CGGMemoryConsumerI> {
 public:
  void Load(const CHndl<IStreamAdapter>& stream) {
    // A fixed share that is easy to recognise in the memory figures below.
    fixed_memory_ = 500;
    ComponentReader in(stream);
    heads = in.ReadList<uint32_t>(in.Read<uint32_t>());
    // The column begins where the heads end, so Tell has to be called after ReadList.
    values = OpenValues<uint32_t>(stream, in.Tell(), 10);
  }
  std::vector<uint32_t> heads;
  CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values;
};

struct CountingManager final : EngineObject<CGGMemoryManagerI> {
  // Adds 1 only for the id that the tests attach with; misses of other consumers are left out.
  void NoteMiss(uint32_t consumer) override { misses += consumer == 5; }
  void NoteHit(uint32_t, uint32_t) override {}
  int misses = 0;
};

std::vector<uint32_t> Sequence(size_t count) {
  std::vector<uint32_t> values(count);
  // Starts at 70, so 2000 values end at 2069: too large for one byte, but fitting in two.
  std::iota(values.begin(), values.end(), 70);
  return values;
}

TEST(Component, ReadsBothFormsAndAnswersForItsCaches) {
  const std::vector<uint32_t> values = Sequence(2000);
  std::string bytes = NumberBytes(2, 8, 9);
  // The mapped form holds the values as plain four-byte words, whereas the compressed one packs
  // them in blocks of 100.
  bytes.append(reinterpret_cast<const char*>(values.data()), values.size() * 4);
  const auto compressed = CompressedComponent([&](CCompFileStream& out) {
    for (uint32_t word : {2, 8, 9}) out.WriteUInt32(word);
    StoreValues<uint32_t>(values, out, 100);
  });
  for (const auto& stream : {compressed, MappedComponent(bytes)}) {
    auto numbers = MakeEngineObject<Numbers>();
    numbers->Load(stream);
    EXPECT_THAT(numbers->heads, ElementsAre(8, 9));
    ASSERT_EQ(numbers->values->GetCount(), values.size());

    auto manager = MakeEngineObject<CountingManager>();
    numbers->AttachMemoryManager(5, manager.Get());
    for (uint32_t i = 0; i < values.size(); ++i) ASSERT_EQ(numbers->values->GetAt(i), values[i]);
    // The manager was passed as a plain pointer, so it is detached before its handle goes out of
    // scope.
    numbers->AttachMemoryManager(0, nullptr);
    EXPECT_EQ(numbers->IsTrimmable(), !stream->IsMapped());
    if (stream->IsMapped()) {
      // Mapped values have no cache to trim. The limit of 7 has no effect, and all three figures
      // stay at the fixed 500.
      numbers->SetMemoryLimit(7);
      EXPECT_EQ(numbers->GetMemoryWanted(), 500);
      EXPECT_EQ(numbers->GetMemoryUsed(), 500);
      EXPECT_EQ(numbers->GetMemoryLimit(), 500);
    } else {
      // Reading 2000 values in order enters each of the 20 blocks of 100 once, which makes 20
      // misses.
      EXPECT_EQ(manager->misses, 20);
      constexpr uint64_t kBlock = 100 * 2;  // the values fit in two bytes
      EXPECT_GT(numbers->GetMemoryUsed(), 500 + 10 * kBlock);
      EXPECT_GT(numbers->GetMemoryWanted(), numbers->GetMemoryUsed() + 9 * kBlock);
      numbers->SetMemoryLimit(numbers->GetMemoryWanted());
      EXPECT_EQ(numbers->GetMemoryLimit(), numbers->GetMemoryWanted());
    }
  }
}

// Makes OpenValues callable from the tests, which open several columns at positions of their own.
class Columns final : public Component<CGGMemoryConsumerI> {
 public:
  using Component::OpenValues;
};

TEST(Component, KeepsALongColumnBesideShortOnes) {
  std::vector<uint64_t> starts;
  const auto stream = CompressedComponent([&](CCompFileStream& out) {
    // In blocks of 100 these are 1, 40, 1 and 1, so nearly all the memory is wanted by one column.
    // Each start is noted after aligning, as that is where the column can be opened.
    for (size_t count : {100, 4000, 100, 100}) {
      starts.push_back(out.AlignToWord());
      StoreValues<uint32_t>(Sequence(count), out, 100);
    }
  });
  auto columns = MakeEngineObject<Columns>();
  std::vector<CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>> values;
  for (uint64_t start : starts) values.push_back(columns->OpenValues<uint32_t>(stream, start));
  const auto read = [&] {
    for (const auto& column : values) {
      // A step of one block length touches each block once, with no second read to hide a miss.
      for (uint64_t i = 0; i < column->GetCount(); i += 100) column->GetAt(i);
    }
  };
  // Runs before a manager is attached, so that loading the blocks for the first time is not
  // counted.
  read();
  auto manager = MakeEngineObject<CountingManager>();
  columns->AttachMemoryManager(5, manager.Get());
  columns->SetMemoryLimit(columns->GetMemoryWanted() + 1000);
  read();
  EXPECT_EQ(manager->misses, 0);
  // Half of what is wanted cannot hold all blocks, so going through them again has to miss.
  columns->SetMemoryLimit(columns->GetMemoryWanted() / 2);
  read();
  EXPECT_GT(manager->misses, 10);
  columns->AttachMemoryManager(0, nullptr);
}

// Also more than its first share, which is half of the budget.
TEST(Component, GivesColumnsWhatOthersDoNotUse) {
  std::vector<uint64_t> starts;
  const auto stream = CompressedComponent([&](CCompFileStream& out) {
    for (int i = 0; i < 4; ++i) {
      starts.push_back(out.AlignToWord());
      StoreValues<uint32_t>(Sequence(20000), out, 100);
    }
  });
  // Four equal columns share the budget, but only one or three of them are read. The idle ones
  // must give up their part.
  for (const uint32_t used : {1, 3}) {
    auto columns = MakeEngineObject<Columns>();
    std::vector<CHndl<QBIndex::CReadOnlyArrayI<uint32_t>>> values;
    for (uint64_t start : starts) values.push_back(columns->OpenValues<uint32_t>(stream, start));
    MemoryManager memory;
    memory.RegisterConsumer(columns);
    memory.SetBudget(columns->GetMemoryWanted());
    std::mt19937 random(1);
    const auto read = [&](int count) {
      for (; count > 0; --count) values[random() % used]->GetAt(random() % 20000);
    };
    // A long warm-up lets the shares settle. Only the 10000 reads after it are counted, and fewer
    // than 5 in 100 of them may miss.
    read(200000);
    auto manager = MakeEngineObject<CountingManager>();
    columns->AttachMemoryManager(5, manager.Get());
    read(10000);
    EXPECT_LT(manager->misses, 500) << used;
    columns->AttachMemoryManager(0, nullptr);
  }
}

TEST(Component, TellsItsName) {
  auto numbers = MakeEngineObject<Numbers>();
  EXPECT_EQ(String(numbers->GetName()), u"");
  numbers->SetName(u"3.rel");
  EXPECT_EQ(String(numbers->GetName()), u"3.rel");
}

TEST(ComponentReader, ReadsValuesAndRefusesWhatTheFileCannotHold) {
  const String text = u"Straße";
  // The numbers take 2 + 8 + 4 + 8 = 22 bytes and the text 12. Two zero bytes bring this to 36,
  // whole words as the compressed form needs, and leave too little after the text for the
  // four-byte read that must throw.
  std::string bytes = NumberBytes(uint16_t{7}, 2.5, -3, uint64_t{1} << 40);
  bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * 2).append(2, '\0');
  for (const auto& stream : {CompressedComponent(bytes), MappedComponent(bytes)}) {
    ComponentReader in(stream);
    EXPECT_EQ(in.Read<uint16_t>(), 7);
    EXPECT_EQ(in.Read<double>(), 2.5);
    EXPECT_EQ(in.Read<int32_t>(), -3);
    EXPECT_EQ(in.Read<uint64_t>(), uint64_t{1} << 40);
    EXPECT_EQ(in.ReadText(text.size()), text);
    EXPECT_THROW(in.Read<uint32_t>(), CException);

    in.Seek(bytes.size() - 4);
    // Four bytes are left, room for two units. Three are just too many, and the largest counts
    // would wrap round when doubled: 2^63 units come to 0 bytes in 64 bits. A refused read must
    // not move the position, since two units are read afterwards.
    for (uint64_t count : {uint64_t{3}, uint64_t{1} << 40, ~uint64_t{0}, uint64_t{1} << 63}) {
      EXPECT_THROW(in.ReadList<uint16_t>(count), CException);
      EXPECT_THROW(in.ReadText(count), CException);
    }
    EXPECT_EQ(in.ReadList<uint16_t>(2).size(), 2);
    EXPECT_THROW(in.Seek(bytes.size() + 1), CException);
    EXPECT_THROW(MakeEngineObject<Numbers>()->Load(stream), CException);
  }
}

}  // namespace

}  // namespace Vrel
