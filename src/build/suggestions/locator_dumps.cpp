// What the locator itself says of its records: their labels and the cells in which they lie.

#include <algorithm>
#include <cmath>
#include <set>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "index/structures/proximity/geohash.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_extraction_impl.h"
#include "module/shapes/wgs84.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

constexpr size_t kCellLength = 5;
constexpr int32_t kWgs84Code = 4326;
constexpr uint64_t kItemsBetweenSigns = 4096;

// The place of a point in degrees.
class ToDegrees {
 public:
  explicit ToDegrees(ISpatialReference* reference) : reference_(reference) {
    int32_t code = kWgs84Code;
    if (reference) Check(reference->GetFactoryCode(&code));
    if (code == kWgs84Code) return;
    wgs84_ = CreateWgs84SpatialReference();
    point_ = CreateObject<IPoint>(kPointClass);
    if (!point_) throw StatusError{E_FAIL};
  }

  GeoPoint operator()(double x, double y) const {
    if (wgs84_) {
      Check(point_->SetSpatialReference(reference_));
      Check(point_->SetXY(x, y));
      Check(point_->Project(wgs84_.Get()));
      Check(point_->GetXY(&x, &y));
    }
    return {y, x};
  }

 private:
  ISpatialReference* const reference_;
  ComPtr<ISpatialReference> wgs84_;  // null: the points are in degrees
  ComPtr<IPoint> point_;
};

bool FindCell(GeoPoint place, String* cell) {
  if (GeohashEncode(place, kCellLength, cell)) return true;
  if (place.longitude > 180) {
    place.longitude -= 360;
  } else if (place.longitude < -180) {
    place.longitude += 360;
  }
  return GeohashEncode(place, kCellLength, cell);
}

// The cells between two points of a line: houses lie there, too. Pieces of some 20 m at the corners
// of cells are passed over.
void AddCellsBetween(const GeoPoint& a, const String& cell_a, const GeoPoint& b,
                     const String& cell_b, std::set<String>* cells) {
  constexpr double kShortPiece = 0.0002;  // degrees
  const double width = std::abs(a.longitude - b.longitude);
  const double length = std::max(width, std::abs(a.latitude - b.latitude));
  if (cell_a == cell_b || length < kShortPiece || width > 180) return;
  const GeoPoint middle = {(a.latitude + b.latitude) / 2, (a.longitude + b.longitude) / 2};
  String cell;
  if (!FindCell(middle, &cell)) return;
  cells->insert(cell);
  AddCellsBetween(a, cell_a, middle, cell, cells);
  AddCellsBetween(middle, cell, b, cell_b, cells);
}

String JoinCells(const std::set<String>& cells) {
  String line;
  for (const String& cell : cells) {
    if (!line.empty()) line += u' ';
    line += cell;
  }
  return line;
}

}  // namespace

void LocatorSteps::Show(const char16_t* text) const {
  if (progress_) progress_->SetMessage(text);
}

void LocatorSteps::CheckCancel(uint64_t item) const {
  if (!progress_ || item % kItemsBetweenSigns != 0) return;
  VARIANT_BOOL go_on = VARIANT_TRUE;
  progress_->Continue(&go_on);
  if (go_on == VARIANT_FALSE) throw StatusError{E_ABORT};
}
void LocatorSteps::ShowPosition(uint64_t item) const {
  if (progress_ && item % kItemsBetweenSigns == 0) progress_->SetPosition(item);
  CheckCancel(item);
}

void LocatorSteps::DumpLabels(const LabelOptions& options) {
  const CallTrace trace("IndexBuilder::_DumpLabels", log_);
  Log(u"Locator %s begin dumping labels", locator_.name);
  ComPtr<ILocator> locator;
  Check(locator_.workspace->GetLocator(locator_.name.c_str(), locator.Out()));
  const auto source = locator.As<ILocatorExtractionImpl>();
  if (!source) {
    const String text = u"Locator " + locator_.name + u" does not support address extraction";
    LogLine(log_, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(E_FAIL, text)};
  }
  const auto text_or_null = [](const String& text) {
    return text.empty() ? nullptr : text.c_str();
  };
  const auto flag = [](bool on) { return on ? VARIANT_TRUE : VARIANT_FALSE; };
  const String custom_format =
      locator_.label_file.substr(0, locator_.label_file.rfind(u'.'))
          .substr(locator_.label_file.find_last_of(u"/\\") + 1);  // the name and its suffix
  uint32_t empty = 0;
  SetErrorInfo(nullptr);
  const HRESULT hr = source->WriteSuggestionData(
      flag(locator_.store_house_numbers), flag(locator_.store_postal_codes),
      locator_.label_file.c_str(),
      options.append_country_code ? text_or_null(locator_.country_code) : nullptr,
      text_or_null(options.custom_steps),
      options.custom_steps.empty() ? nullptr : custom_format.c_str(), text_or_null(options.format),
      flag(options.trim_spaces), flag(options.format.empty()), &empty);
  if (Failed(hr)) {
    const String reason = TakeErrorText();
    const String text = u"!!! Failed to extract addresses. File path " + locator_.label_file +
                        (reason.empty() ? u"" : u". " + reason);
    LogLine(log_, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(hr, text)};
  }
  Log(u"Addr file %s has %u zero lines of %u total", locator_.label_file, empty,
      locator_.record_count);
  if (empty > 0) Show(u"Warning on dumping labels - zero lines");
  if (empty == locator_.record_count) {
    constexpr char16_t kText[] =
        u"Error - there is no valid labels in this locator at all. Aborting";
    Show(kText);
    throw StatusError{FailWith(E_FAIL, kText)};
  }
}

void LocatorSteps::DumpGeohashes() {
  const CallTrace trace("IndexBuilder::_DumpGeohashes", log_);
  Log(u"Processing %s with %s store to file %s", locator_.country_code, locator_.name,
      locator_.geohash_file);
  const CHndl<CGGDataManager> index = OpenLocatorIndex(locator_);
  CHndl<CGGShapeStorageI> shapes;
  CHndl<CGGReverseRelationshipI> values;
  if (!index->GetShapeStorage(0, &shapes) || !index->GetReverseRelationship(0, &values)) {
    throw StatusError{FailWith(E_FAIL, u"The locator's index holds no shapes.")};
  }

  Show(u"Dumping geohashes: processing shapes...");
  const uint32_t shape_count = shapes->GetShapeCount();
  if (progress_) progress_->SetRange(0, shape_count, 1);
  const ToDegrees to_degrees(locator_.reference.Get());
  String lines, cell, last_cell;
  std::vector<uint64_t> starts = {0};  // of each shape's line, and the end
  starts.reserve(uint64_t{shape_count} + 1);
  std::set<String> cells;
  SShapeData shape;
  for (uint32_t i = 0; i < shape_count; ++i) {
    if (!shapes->GetShapeData(i, &shape)) {
      throw StatusError{FailWith(E_FAIL, Format(u"Shape %u of the locator cannot be read.", i))};
    }
    cells.clear();
    auto point = shape.points.begin();
    for (const uint32_t count : shape.parts) {
      GeoPoint last;
      for (uint32_t k = 0; k < count && point != shape.points.end(); ++k, ++point) {
        const GeoPoint place = to_degrees(point->x, point->y);
        if (!FindCell(place, &cell)) {
          if (log_) {
            log_->Log("Error on encode geohash. Check projection", Geocoding::kLogCritical);
          }
          Show(u"Error on geohash encode. Check projection");
          throw StatusError{FailWith(E_FAIL, u"A shape lies outside the world. Check projection")};
        }
        cells.insert(cell);
        if (k > 0) AddCellsBetween(last, last_cell, place, cell, &cells);
        last = place;
        last_cell = cell;
      }
    }
    lines += JoinCells(cells);
    starts.push_back(lines.size());
    ShowPosition(i);
  }

  Show(u"Dumping geohashes: processing records...");
  if (progress_) progress_->SetRange(0, locator_.record_count, 1);
  CIntermediateWriter file(locator_.geohash_file, 0);
  file.WriteUInt16(0xFEFF);
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    uint32_t id = 0;
    if (!values->GetUInt32(record, locator_.shape_field, &id)) {
      throw StatusError{FailWith(E_FAIL, Format(u"Record %u has no shape.", record))};
    }
    if (id < shape_count) {
      file.WriteText(std::u16string_view(lines).substr(starts[id], starts[id + 1] - starts[id]));
    }
    file.WriteText(u"\n");
    ShowPosition(record);
  }
  file.Close();
  Log(u"End processing %s with %s store to file %s", locator_.country_code, locator_.name,
      locator_.geohash_file);
}

void LocatorSteps::CombineStreetGeohashes() {
  if (!locator_.store_postal_codes) return;
  Log(u"Start combine geohashes for streets %s", locator_.name);
  const CLines lines = ReadGeohashLines();
  streets_.assign(locator_.record_count, kNoStreet);
  for (size_t begin = 0, end; begin < labels_.size(); begin = end) {
    for (end = begin + 1; end < labels_.size() && labels_[end].is_repeated;) ++end;
    if (end == begin + 1) continue;
    std::set<String> cells;
    for (size_t i = begin; i < end; ++i) {
      for (String& cell : SplitWords(lines[labels_[i].record], u" ")) cells.insert(std::move(cell));
      streets_[labels_[i].record] = static_cast<uint32_t>(street_cells_.size());
    }
    street_cells_.push_back(JoinCells(cells));
  }
  LogMemoryStatus(log_, "End combine geohashes for streets");
}

CLines LocatorSteps::ReadGeohashLines() const {
  CLines lines = ReadLinesFile(locator_.geohash_file, true);
  if (lines.GetCount() != locator_.record_count) throw StatusError{E_FAIL};
  return lines;
}

void LocatorSteps::StoreUniqueGeohashes() {
  const CallTrace trace("IndexBuilder::_StoreUniqueGeohashes", log_);
  const CLines lines = ReadGeohashLines();
  std::set<String, std::less<>> names;  // of all cells
  std::vector<TextLink> links;
  std::set<const char16_t*> cells;  // of one search label
  const auto add_cells = [&](std::u16string_view line) {
    do {
      const size_t end = std::min(line.find(u' '), line.size());
      const std::u16string_view cell = line.substr(0, end);
      auto name = names.find(cell);
      if (name == names.end()) name = names.emplace(cell).first;
      cells.insert(name->c_str());
      line.remove_prefix(std::min(end + 1, line.size()));
    } while (!line.empty());
  };
  // Thousands of records may share a street with thousands of cells: a search label takes them once.
  std::vector<uint32_t> label_of_street(street_cells_.size(), 0xFFFFFFFF);
  for (size_t i = 0; i < labels_.size(); ++i) {
    const uint32_t record = labels_[i].record, label = labels_[i].search_label;
    const uint32_t street = streets_.empty() ? kNoStreet : streets_[record];
    if (street == kNoStreet) {
      add_cells(lines[record]);
    } else if (label_of_street[street] != label) {
      add_cells(street_cells_[street]);
      label_of_street[street] = label;
    }
    if (i + 1 < labels_.size() && labels_[i + 1].search_label == label) continue;
    for (const char16_t* name : cells) links.emplace_back(name, label);
    cells.clear();
  }
  WriteLinkedItemsFile(locator_.GetIntermediatePath(u"gh"), &links);
}

}  // namespace Vrel
