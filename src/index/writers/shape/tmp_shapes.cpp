#include "index/writers/shape/tmp_shapes.h"

#include <algorithm>
#include <numeric>

namespace Vrel {

void CTmpShapes::Add(const SPolyShape& xy, const SPolyShape& zm) {
  if (count_ == UINT32_MAX) throw CNotSupportedException();
  if (!xy.is_null) {
    const uint64_t points = std::accumulate(xy.parts.begin(), xy.parts.end(), uint64_t{0});
    if (points == 0 || points != xy.points.size() || (has_zm_ && points != zm.points.size())) {
      throw CNotSupportedException();
    }
    stream_->WriteUInt32(static_cast<uint32_t>(xy.parts.size()));
    ++words_;
    Write(xy.parts);
    Write(xy.points);
    if (has_zm_) Write(zm.points);
    for (const SIntPoint& point : xy.points) box_.Add(point);
  }
  if (words_ > UINT32_MAX) throw CNotSupportedException();
  ends_.push_back(static_cast<uint32_t>(words_));
  ++count_;
  if (ends_.size() == kInChunk) EndChunk();
}

template <class T>
void CTmpShapes::Write(const std::vector<T>& words) {
  const uint64_t bytes = words.size() * sizeof(T);
  stream_->WriteBits(words.data(), bytes * 8);
  words_ += bytes / 4;
}

void CTmpShapes::EndChunk() {
  offsets_.push_back(stream_->AlignToWord());
  Write(ends_);
  ends_.clear();
  words_ = 0;
}

void CTmpShapes::Finish() {
  if (!ends_.empty()) EndChunk();
  stream_->SwitchToRead();
}

// ---- Reading -----------------------------------------------------------------------------------

CTmpShapeReader::Shape CTmpShapeReader::Read(uint32_t index) {
  if (index >= shapes_.count_) throw CNotSupportedException();
  if (index != index_) {
    index_ = UINT64_MAX;
    const uint32_t chunk = index / CTmpShapes::kInChunk, place = index % CTmpShapes::kInChunk;
    const uint32_t count = std::min(shapes_.count_ - index + place, CTmpShapes::kInChunk);
    const uint64_t offset = shapes_.offsets_[chunk];
    if (chunk != chunk_) {
      chunk_ = UINT64_MAX;
      ReadWords(offset, count, ends_);
      chunk_ = chunk;
    }
    const uint32_t begin = place > 0 ? ends_[place - 1] : 0;
    ReadWords(offset - (uint64_t{ends_.back()} - begin) * 4, ends_[place] - begin, words_);
    Decode();
    index_ = index;
  }
  return {xy_, zm_};
}

void CTmpShapeReader::ReadWords(uint64_t offset, uint64_t count,
                                std::vector<uint32_t>& words) const {
  words.resize(count);
  shapes_.stream_->SeekByte(offset);
  shapes_.stream_->ReadBits(words.data(), count * 32);
}

void CTmpShapeReader::Decode() {
  for (SPolyShape* shape : {&xy_, &zm_}) {
    shape->is_null = words_.empty();
    shape->parts.clear();
    shape->points.clear();
  }
  if (words_.empty()) return;
  const uint32_t *const parts = &words_[1], *const points = parts + words_[0];
  const size_t count = (words_.data() + words_.size() - points) / (shapes_.has_zm_ ? 4 : 2);
  const auto fill = [&](SPolyShape& shape, const uint32_t* from) {
    shape.parts.assign(parts, points);
    shape.points.resize(count);
    for (SIntPoint& point : shape.points) {
      point.x = static_cast<int32_t>(*from++);
      point.y = static_cast<int32_t>(*from++);
    }
  };
  fill(xy_, points);
  if (shapes_.has_zm_) fill(zm_, points + 2 * count);
}

bool CTmpShapeReader::Shape::operator==(const Shape& other) const {
  return xy.is_null == other.xy.is_null && xy.parts == other.xy.parts &&
         xy.points == other.xy.points && zm.points == other.zm.points;
}

}  // namespace Vrel
