#include "index/writers/shape/tmp_shapes.h"

#include <algorithm>
#include <numeric>

void CTmpShapes::Add(const SPolyShape& xy, const SPolyShape& zm) {
  if (count_ == UINT32_MAX) throw CNotSupportedException();
  if (!xy.is_null) {
    const uint64_t points = std::accumulate(xy.parts.begin(), xy.parts.end(), uint64_t{0});
    if (points == 0 || points != xy.points.size() || (has_zm_ && points != zm.points.size())) {
      throw CNotSupportedException();
    }
    words_.push_back(static_cast<uint32_t>(xy.parts.size()));
    words_.insert(words_.end(), xy.parts.begin(), xy.parts.end());
    AddPoints(xy.points);
    if (has_zm_) AddPoints(zm.points);
    for (const SIntPoint& point : xy.points) box_.Add(point);
  }
  if (words_.size() > UINT32_MAX) throw CNotSupportedException();
  ends_.push_back(static_cast<uint32_t>(words_.size()));
  ++count_;
  if (ends_.size() == kInChunk) WriteChunk();
}

void CTmpShapes::AddPoints(const std::vector<SIntPoint>& points) {
  for (const SIntPoint& point : points) {
    words_.push_back(static_cast<uint32_t>(point.x));
    words_.push_back(static_cast<uint32_t>(point.y));
  }
}

void CTmpShapes::WriteChunk() {
  offsets_.push_back(stream_->AlignToWord());
  for (std::vector<uint32_t>* words : {&ends_, &words_}) {
    stream_->WriteBits(words->data(), uint64_t{words->size()} * 32);
    words->clear();
  }
}

void CTmpShapes::Finish() {
  if (!ends_.empty()) WriteChunk();
  words_ = {};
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
    const uint32_t begin = place > 0 ? ends_[place - 1] : 0, end = ends_[place];
    if (begin > end) throw CArchiveException();
    ReadWords(offset + (uint64_t{count} + begin) * 4, end - begin, words_);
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
