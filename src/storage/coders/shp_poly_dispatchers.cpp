/*
 * Codes blocks of shapes made of parts and points: a header, the heads of up to three integer
 * sequences, then for each shape its null bit, its counts and the ways from point to point.
 * Writing takes two passes over the same shapes, Scan and Compress, which share Pass. Reading has
 * to follow the same order bit for bit. previous_ holds the last point and runs on from shape to
 * shape, so a block can only be decoded in order from its start.
 */
#include "storage/coders/shp_poly_dispatchers.h"

#include <algorithm>
#include <numeric>

#include "storage/coders/group_code.h"

namespace Vrel {

namespace {

constexpr uint32_t kKind = 1;  // the only one that is in use

// Differences wrap, so that every pair of points has one.
uint32_t Way(int32_t from, int32_t to) {
  // From 2147483647 to -2147483648 the way is 1, and Go leads back; subtracting the signed values
  // would overflow.
  return static_cast<uint32_t>(to) - static_cast<uint32_t>(from);
}
int32_t Go(int32_t from, uint32_t way) {
  return static_cast<int32_t>(static_cast<uint32_t>(from) + way);
}

}  // namespace

void SShpBlockHeader::Write(CCompStream& stream) const {
  stream.WriteBit(any_null);
  if (any_null) stream.WriteBit(all_null);
  if (all_null) return;
  stream.Write(kKind, 2);
  stream.WriteBit(all_single_part);
  stream.Write(0, 64);
  WriteGroupCode(5, total_points, stream);
  WriteGroupCode(5, max_points, stream);
  if (all_single_part) return;
  WriteGroupCode(5, total_parts, stream);
  WriteGroupCode(5, max_parts, stream);
}

void SShpBlockHeader::Read(CCompStream& stream) {
  *this = {};
  any_null = stream.ReadBit();
  all_null = any_null && stream.ReadBit();
  if (all_null) return;
  if (stream.Read(2) != kKind) throw CArchiveException();
  all_single_part = stream.ReadBit();
  if (stream.Read(64) != 0) throw CArchiveException();
  total_points = ReadGroupCode(5, stream);
  max_points = ReadGroupCode(5, stream);
  if (all_single_part) return;
  total_parts = ReadGroupCode(5, stream);
  max_parts = ReadGroupCode(5, stream);
}

// ---- Writing -----------------------------------------------------------------------------------

CShpPolyCompDispatcher2::CShpPolyCompDispatcher2(CCompStream& stream)
    : stream_(stream), ways_(stream), part_counts_(stream), point_counts_(stream) {}

void CShpPolyCompDispatcher2::BeginScan() {
  // Scan can only clear all_null and all_single_part and raise the maxima and totals, so it
  // depends on the values set here.
  header_ = {};
  previous_ = {};
  ways_.BeginScan();
  part_counts_.BeginScan();
  point_counts_.BeginScan();
}

void CShpPolyCompDispatcher2::Scan(const SPolyShape& shape) {
  if (shape.is_null) {
    header_.any_null = true;
    return;
  }
  const uint32_t parts = static_cast<uint32_t>(shape.parts.size());
  const uint32_t points = static_cast<uint32_t>(shape.points.size());
  // Summed in 64 bits, so that counts that wrap at 2^32 cannot pass for the number of points.
  // Nothing has been counted for the shape when this throws.
  if (points == 0 || std::accumulate(shape.parts.begin(), shape.parts.end(), uint64_t{0}) != points)
    throw CNotSupportedException();
  header_.all_null = false;
  header_.all_single_part &= parts == 1;
  header_.max_parts = std::max(header_.max_parts, parts);
  header_.max_points = std::max(header_.max_points, points);
  header_.total_parts += parts;
  header_.total_points += points;
  Pass<true>(shape);
}

void CShpPolyCompDispatcher2::EndScan() {
  header_.any_null |= header_.all_null;  // a block without shapes reads back as one without others
  ways_.EndScan();
  part_counts_.EndScan();
  point_counts_.EndScan();
}

void CShpPolyCompDispatcher2::BeginCompress() {
  header_.Write(stream_);
  previous_ = {};
  if (header_.all_null) return;
  ways_.BeginCompress();
  if (!header_.all_single_part) part_counts_.BeginCompress();
  point_counts_.BeginCompress();
}

void CShpPolyCompDispatcher2::Compress(const SPolyShape& shape) {
  // A block of nothing but nulls has no sequences, yet still one bit for each shape, which
  // DecodeShape reads.
  if (header_.any_null) stream_.WriteBit(shape.is_null);
  if (!shape.is_null) Pass<false>(shape);
}

void CShpPolyCompDispatcher2::EndCompress() {
  if (header_.all_null) return;
  ways_.EndCompress();
  // When all shapes have one part, their counts were scanned but not written, and EndCompress
  // would throw over the difference.
  if (!header_.all_single_part) part_counts_.EndCompress();
  point_counts_.EndCompress();
}

// Both passes must see the same values, so they are one.
template <bool kScan>
void CShpPolyCompDispatcher2::Pass(const SPolyShape& shape) {
  auto put = [](CNumLenCompDispatcher2& values, uint32_t value) {
    if constexpr (kScan) {
      values.Scan(value);
    } else {
      values.Compress(value);
    }
  };
  // During the scan a shape of several parts may still follow, so every part count is scanned. By
  // the second pass header_ is final, and counts that are all 1 can be left out.
  if (kScan || !header_.all_single_part) {
    put(part_counts_, static_cast<uint32_t>(shape.parts.size()));
  }
  for (uint32_t points : shape.parts) put(point_counts_, points);

  // Scan refuses shapes without points, so there is a first one, and only it can be marked as a
  // repetition. After (5, 5), the shape (5, 5), (7, 4) gets the bit 1 and just the ways 2 and -1.
  const bool repeated = shape.points[0] == previous_;
  if (!kScan) stream_.WriteBit(repeated);
  for (size_t i = repeated; i < shape.points.size(); ++i) {
    put(ways_, Way(previous_.x, shape.points[i].x));
    put(ways_, Way(previous_.y, shape.points[i].y));
    previous_ = shape.points[i];
  }
}

// ---- Reading -----------------------------------------------------------------------------------

CShpPolyDecompDispatcher2::CShpPolyDecompDispatcher2(CCompStream& stream)
    : stream_(stream), ways_(stream), part_counts_(stream), point_counts_(stream) {}

void CShpPolyDecompDispatcher2::BeginDecode(uint32_t most_parts, uint32_t most_points) {
  header_.Read(stream_);
  previous_ = {};
  if (header_.all_null) return;
  // DecodeShape holds each shape to the header's maxima before it makes room for the points, so
  // this check makes the caller's limits hold for all of them.
  if (header_.max_parts > most_parts || header_.max_points > most_points) throw CArchiveException();
  ways_.BeginDecode();
  if (!header_.all_single_part) part_counts_.BeginDecode();
  point_counts_.BeginDecode();
}

void CShpPolyDecompDispatcher2::DecodeShape(SPolyShape& shape) {
  shape.parts.clear();
  shape.points.clear();
  CBitWindow window(stream_);
  shape.is_null = header_.any_null && window.Read(1);
  if (shape.is_null) return window.Finish();

  const uint32_t parts = header_.all_single_part ? 1 : part_counts_.Decode(window);
  if (parts > header_.max_parts) throw CArchiveException();
  uint64_t points = 0;
  for (uint32_t i = 0; i < parts; ++i) {
    shape.parts.push_back(point_counts_.Decode(window));
    points += shape.parts.back();
  }
  if (points == 0 || points > header_.max_points) throw CArchiveException();

  int32_t x = previous_.x, y = previous_.y;  // apart: as a pair they would go through memory
  bool repeated = window.Read(1);
  shape.points.resize(points);
  for (SIntPoint& point : shape.points) {
    if (!repeated) {
      const auto [x_way, y_way] = ways_.DecodeTwo(window);
      x = Go(x, x_way);
      y = Go(y, y_way);
    }
    repeated = false;
    point = {x, y};
  }
  window.Finish();
  previous_ = {x, y};
}

// Decodes shapes that are single points, one for each element. It reads neither null bits nor part
// counts, so the block must have any_null unset and all_single_part set, or the bits would be
// taken for something else. It goes on from previous_ and updates it as DecodeShape does, so calls
// of the two can follow each other.
void CShpPolyDecompDispatcher2::DecodePoints(std::span<SIntPoint> points) {
  CBitWindow window(stream_);
  int32_t x = previous_.x, y = previous_.y;
  for (SIntPoint& point : points) {
    if (point_counts_.Decode(window) != 1) throw CArchiveException();
    if (!window.Read(1)) {
      const auto [x_way, y_way] = ways_.DecodeTwo(window);
      x = Go(x, x_way);
      y = Go(y, y_way);
    }
    point = {x, y};
  }
  window.Finish();
  previous_ = {x, y};
}

}  // namespace Vrel
