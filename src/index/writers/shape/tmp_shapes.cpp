#include "index/writers/shape/tmp_shapes.h"

#include <algorithm>

void CTmpShapes::Add(SPolyShape xy, SPolyShape zm) {
  if (count_ == UINT32_MAX) throw CNotSupportedException();
  chunk_.xy.push_back(std::move(xy));
  if (has_zm_) chunk_.zm.push_back(std::move(zm));
  ++count_;
  if (chunk_.xy.size() == kInChunk) WriteChunk();
}

void CTmpShapes::WriteChunk() {
  const SShapeBlock chunk = WriteShapeBlock(chunk_.xy, chunk_.zm, *stream_);
  offsets_.push_back({chunk.xy_offset, chunk.zm_offset});
  max_parts_ = std::max(max_parts_, chunk.max_parts);
  max_points_ = std::max(max_points_, chunk.max_points);
  box_.Add(chunk.box);
  chunk_ = {};
}

void CTmpShapes::Finish() {
  if (!chunk_.xy.empty()) WriteChunk();
  stream_->SwitchToRead();
}

// ---- Reading -----------------------------------------------------------------------------------

CTmpShapeReader::Shape CTmpShapeReader::Read(uint32_t index) {
  static const SPolyShape kNone;
  if (index >= shapes_.count_) throw CNotSupportedException();
  const uint32_t chunk = index / CTmpShapes::kInChunk, place = index % CTmpShapes::kInChunk;
  if (chunk != chunk_) {
    chunk_ = SIZE_MAX;
    const uint32_t count = std::min(shapes_.count_ - index + place, CTmpShapes::kInChunk);
    Decode(shapes_.offsets_[chunk].first, count, decoded_.xy);
    if (shapes_.has_zm_) Decode(shapes_.offsets_[chunk].second, count, decoded_.zm);
    chunk_ = chunk;
  }
  return {decoded_.xy[place], shapes_.has_zm_ ? decoded_.zm[place] : kNone};
}

void CTmpShapeReader::Decode(uint64_t place, uint32_t count, std::vector<SPolyShape>& out) const {
  constexpr size_t kMostToKeep = 4096;  // points; more memory than that is given back
  shapes_.stream_->SeekByte(place);
  CShpPolyDecompDispatcher2 in(*shapes_.stream_);
  in.BeginDecode(shapes_.max_parts_, shapes_.max_points_);
  out.resize(count);
  for (SPolyShape& shape : out) {
    if (shape.points.capacity() > kMostToKeep) shape = {};
    in.DecodeShape(shape);
  }
}

bool CTmpShapeReader::Shape::operator==(const Shape& other) const {
  return xy.is_null == other.xy.is_null && xy.parts == other.xy.parts &&
         xy.points == other.xy.points && zm.points == other.zm.points;
}
