/*
 * Replaces repetitions in a byte sequence by distances and lengths, and undoes it. Encode needs
 * two passes, because the number codes are made from counts: it first asks MatchFinder for a match
 * at the start of each token, keeps the tokens and scans their numbers, then writes both heads and
 * the tokens. MatchFinder searches four Chains, each linking places by the hash of a prefix of its
 * own length. Decode reads the heads in the same order and copies from the bytes already decoded.
 */
#include "storage/coders/lznl_coder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "storage/coders/group_code.h"
#include "storage/coders/num_len.h"

namespace Vrel {

namespace QBIndex {
namespace {

// ---- Matches -----------------------------------------------------------------------------------

struct Match {
  uint32_t distance = 0;
  uint32_t length = 0;  // 0: none
};

// Chains of the earlier places at which the next bytes were the same, nearest first.
class Chains {
 public:
  // The heads are a power of two, more than there are bytes and at least 256: 1000 bytes have a
  // bit width of 10, so there are 1024 heads and a shift of 54 keeps the top 10 bits of a hash.
  Chains(std::span<const uint8_t> bytes, uint32_t prefix)
      : bytes_(bytes), prefix_(prefix), shift_(64 - std::bit_width(bytes.size() | 255)) {
    heads_.resize(size_t{1} << (64 - shift_));
    before_.resize(bytes.size());
  }
  uint32_t Prefix() const { return prefix_; }
  bool HasPrefix(uint32_t place) const { return place + size_t{prefix_} <= bytes_.size(); }
  void Add(uint32_t place) {
    if (!HasPrefix(place)) return;
    uint32_t& head = heads_[Hash(place)];
    before_[place] = head;
    head = place + 1;
  }
  // Places plus 1; 0 ends the chain.
  uint32_t First(uint32_t place) const { return heads_[Hash(place)]; }
  uint32_t Next(uint32_t place_plus_1) const { return before_[place_plus_1 - 1]; }

 private:
  // Takes in exactly the bytes of the prefix, so equal prefixes share a chain. Different ones can
  // share it too, so a place on a chain is a mere candidate until its bytes are compared.
  size_t Hash(uint32_t place) const {
    constexpr uint64_t kMix = 0x9E3779B97F4A7C15;
    uint64_t hash = 0, part = 0;
    uint32_t i = 0;
    for (; i + 8 <= prefix_; i += 8) {
      std::memcpy(&part, &bytes_[place + i], 8);
      hash = (hash ^ part) * kMix;
      hash ^= hash >> 32;
    }
    for (part = 0; i < prefix_; ++i) part = part << 8 | bytes_[place + i];
    return ((hash ^ part) * kMix) >> shift_;
  }

  std::span<const uint8_t> bytes_;
  uint32_t prefix_;
  int shift_;
  std::vector<uint32_t> heads_;   // by hash
  std::vector<uint32_t> before_;  // by place
};

// Finds what a look at every earlier place would find. When a chain holds a match of its prefix,
// the longest match is in it; so the chains of long prefixes, which are short, come first.
class MatchFinder {
 public:
  explicit MatchFinder(std::span<const uint8_t> bytes)
      : bytes_(bytes),
        chains_{{bytes, 32}, {bytes, 12}, {bytes, 6}, {bytes, CLZNLCoder::kMinMatch}} {}

  Match Find(uint32_t place) const {
    uint32_t limit =
        static_cast<uint32_t>(std::min<size_t>(bytes_.size() - place, CLZNLCoder::kMaxMatch));
    for (const Chains& chains : chains_) {
      if (limit < chains.Prefix()) continue;
      Match best;
      for (uint32_t next = chains.First(place); next != 0 && best.length < limit;
           next = chains.Next(next)) {
        uint32_t start = next - 1;
        // A longer match has to agree at the byte just past the best one, so a place that differs
        // there needs no counting. The strict comparison below keeps the nearest of equal lengths,
        // which the chain offers first.
        if (bytes_[start + best.length] != bytes_[place + best.length]) continue;
        uint32_t length = CountEqual(start, place, limit);
        if (length > best.length) best = {place - start, length};
      }
      // If the longest match is 20 bytes and many more are left, the chain of 32 returns nothing,
      // the limit falls to 31 and the chain of 12 finds it.
      if (best.length >= chains.Prefix()) return best;
      limit = chains.Prefix() - 1;  // there is none as long as this prefix
    }
    return {};
  }
  void Add(uint32_t place) {
    for (Chains& chains : chains_) chains.Add(place);
  }

 private:
  uint32_t CountEqual(uint32_t start, uint32_t place, uint32_t limit) const {
    const uint8_t *a = &bytes_[start], *b = &bytes_[place];
    uint32_t count = 0;
    for (; count + 8 <= limit; count += 8) {
      uint64_t x, y;
      std::memcpy(&x, a + count, 8);
      std::memcpy(&y, b + count, 8);
      // On a little-endian machine the lowest differing bit lies in the first differing byte: bit
      // 17 means that 2 more bytes are equal.
      if (x != y) return count + static_cast<uint32_t>(std::countr_zero(x ^ y)) / 8;
    }
    while (count < limit && a[count] == b[count]) ++count;
    return count;
  }

  std::span<const uint8_t> bytes_;
  Chains chains_[4];
};

}  // namespace

// ---- Writing -----------------------------------------------------------------------------------

void CLZNLCoder::Encode(std::span<const uint8_t> bytes, CCompStream& stream) const {
  if (bytes.size() >= UINT32_MAX) throw CNotSupportedException();
  const uint32_t size = static_cast<uint32_t>(bytes.size());
  WriteGroupCode(5, size, stream);

  CNumLenCompDispatcher distances(stream, 1), lengths(stream, 1);
  distances.BeginScan();
  lengths.BeginScan();
  struct Token {
    Match match;
    uint8_t literal;
  };
  std::vector<Token> tokens;
  MatchFinder finder(bytes);
  for (uint32_t place = 0; place < size;) {
    const Match match = finder.Find(place);
    tokens.push_back({match, bytes[place]});
    if (match.length > 0) {
      distances.Scan(match.distance);
      lengths.Scan(match.length);
    }
    // Places inside a match are added as well, so that later matches can start there. This comes
    // after Find, or a place would match itself.
    for (uint32_t end = place + std::max(match.length, 1u); place < end; ++place) finder.Add(place);
  }
  // The distance 0 that ends the tokens has to be counted too, or Compress would have no code for
  // it. With the base 1 it is the difference -1, symbol 3, which no real distance has.
  distances.Scan(0);
  distances.EndScan();
  lengths.EndScan();

  distances.BeginCompress();
  lengths.BeginCompress();
  for (const Token& token : tokens) {
    if (token.match.length > 0) {
      stream.WriteBit(1);
      distances.Compress(token.match.distance);
      lengths.Compress(token.match.length);
    } else {
      stream.Write(uint64_t{token.literal} << 1, 9);
    }
  }
  stream.WriteBit(1);
  distances.Compress(0);
  distances.EndCompress();
  lengths.EndCompress();
}

// ---- Reading -----------------------------------------------------------------------------------

void CLZNLDecoder::Decode(String& buffer, CCompStream& stream) const {
  const uint32_t size = ReadGroupCode(5, stream);
  if (size % 2 != 0) throw CArchiveException();
  CNumLenDecompDispatcher distances(stream), lengths(stream);
  distances.BeginDecode();
  lengths.BeginDecode();

  buffer.clear();
  uint8_t* bytes = nullptr;
  constexpr uint64_t kRoom = 1 << 16;
  uint32_t done = 0, room = 0;
  // The size is only believed as far as bytes come.
  auto make_room = [&](uint32_t more) {
    if (more > size - done) throw CArchiveException();
    // Room starts at 65536, or at a smaller size, and doubles up to the size: 200000 bytes take
    // steps of 65536, 131072 and 200000. Each is even, so halving it for the units loses nothing.
    while (room - done < more) {
      room = static_cast<uint32_t>(std::min<uint64_t>(size, std::max(uint64_t{room} * 2, kRoom)));
    }
    buffer.resize(room / 2);
    bytes = reinterpret_cast<uint8_t*>(buffer.data());
  };
  CBitWindow window(stream);
  for (;;) {
    if (!window.Read(1)) {
      if (done == room) make_room(1);
      bytes[done++] = static_cast<uint8_t>(window.Read(8));
      continue;
    }
    const uint32_t distance = distances.Decode(window);
    if (distance == 0) break;
    const uint32_t length = lengths.Decode(window);
    if (distance > done || length > CLZNLCoder::kMaxMatch) throw CArchiveException();
    if (length > room - done) make_room(length);
    const uint8_t* from = bytes + done - distance;
    uint8_t* to = bytes + done;
    if (distance >= length) {
      std::memcpy(to, from, length);
    } else {
      // The source runs into bytes that this copy writes, so they must go one by one in rising
      // order: after "ab", distance 2 and length 5 give "ababa". memcpy needs ranges that do not
      // overlap.
      for (uint32_t i = 0; i < length; ++i) to[i] = from[i];
    }
    done += length;
  }
  window.Finish();
  if (done != size) throw CArchiveException();
}

}  // namespace QBIndex

}  // namespace Vrel
