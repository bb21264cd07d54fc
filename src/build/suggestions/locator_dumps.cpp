// What the locator itself says of its records: their labels and the cells in which they lie.

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_map>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "index/structures/proximity/geohash.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_extraction_impl.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "module/shapes/wgs84.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "storage/sort/external_sort.h"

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

// False for a shape that leaves the world.
bool FindCells(const SShapeData& shape, const ToDegrees& to_degrees, std::set<String>* cells) {
  cells->clear();
  auto point = shape.points.begin();
  for (const uint32_t count : shape.parts) {
    GeoPoint last;
    String cell, last_cell;
    for (uint32_t k = 0; k < count && point != shape.points.end(); ++k, ++point) {
      const GeoPoint place = to_degrees(point->x, point->y);
      if (!FindCell(place, &cell)) return false;
      cells->insert(cell);
      if (k > 0) AddCellsBetween(last, last_cell, place, cell, cells);
      last = place;
      last_cell = cell;
    }
  }
  return true;
}

// The names of cells, numbered as they come.
class CellNames {
 public:
  uint32_t Add(std::u16string_view text) {
    // Neighbouring records mostly lie in one cell.
    if (texts_.empty() || text != texts_[last_]) {
      last_ = numbers_.emplace(text, static_cast<uint32_t>(texts_.size())).first->second;
      if (last_ == texts_.size()) texts_.emplace_back(text);
    }
    return last_;
  }
  const String& Get(uint32_t number) const { return texts_[number]; }
  const StringArray& GetTexts() const { return texts_; }

 private:
  StringArray texts_;
  std::unordered_map<String, uint32_t> numbers_;
  uint32_t last_ = 0;
};

void SortUnique(CTmpFileArray<UIntPair>& pairs) {
  ExternalSort(pairs, CompareUIntPairLess());
  uint64_t count = 0;
  UIntPair last = {};
  for (uint64_t i = 0; i < pairs.GetCount(); ++i) {
    const UIntPair pair = pairs.At(i);
    if (i > 0 && pair == last) continue;
    pairs.Set(count++, last = pair);
  }
  pairs.Truncate(count);
}

// Appends {b, c} for each {a, b} and {a, c}. Both lists ascend.
void Join(CTmpFileArray<UIntPair>& with_b, CTmpFileArray<UIntPair>& with_c,
          CTmpFileArray<UIntPair>* out) {
  for (uint64_t i = 0, begin = 0; i < with_b.GetCount(); ++i) {
    const auto [a, b] = with_b.At(i);
    while (begin < with_c.GetCount() && with_c.At(begin).first < a) ++begin;
    for (uint64_t k = begin; k < with_c.GetCount() && with_c.At(k).first == a; ++k) {
      out->Append({b, with_c.At(k).second});
    }
  }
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

void LocatorSteps::DumpLabels(ILocator* locator, const LabelOptions& options) {
  const CallTrace trace("IndexBuilder::_DumpLabels", log_);
  Log(u"Locator %s begin dumping labels", locator_.name);
  const auto source = QueryFor<ILocatorExtractionImpl>(locator);
  if (!source) {
    const String text = u"Locator " + locator_.name + u" does not support address extraction";
    LogLine(log_, Geocoding::kLogHigh, u"%s", text);
    throw StatusError{FailWith(E_FAIL, text)};
  }
  if (const auto memory = QueryFor<ILocatorMemMgr>(locator)) {
    Check(memory->SetMaxIndexCacheMemoryKB(SLocatorInfo::kIndexMemoryKB));
  }
  const auto text_or_null = [](const String& text) {
    return text.empty() ? nullptr : text.c_str();
  };
  const String custom_format =
      locator_.label_file.substr(0, locator_.label_file.rfind(u'.'))
          .substr(locator_.label_file.find_last_of(u"/\\") + 1);  // the name and its suffix
  uint32_t empty = 0;
  SetErrorInfo(nullptr);
  const HRESULT hr = source->WriteSuggestionData(
      ToVariantBool(locator_.store_house_numbers), ToVariantBool(locator_.store_postal_codes),
      locator_.label_file.c_str(),
      options.append_country_code ? text_or_null(locator_.country_code) : nullptr,
      text_or_null(options.custom_steps),
      options.custom_steps.empty() ? nullptr : custom_format.c_str(), text_or_null(options.format),
      ToVariantBool(options.trim_spaces), ToVariantBool(options.format.empty()), &empty);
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
  CHndl<CGGShapeStorage> shapes;
  CHndl<CGGReverseRelationship> values;
  if (!index->GetShapeStorage(0, &shapes) || !index->GetReverseRelationship(0, &values)) {
    throw StatusError{FailWith(E_FAIL, u"The locator's index holds no shapes.")};
  }

  Show(u"Dumping geohashes: processing shapes...");
  const uint32_t shape_count = shapes->GetShapeCount();
  if (progress_) progress_->SetRange(0, shape_count, 1);
  const ToDegrees to_degrees(locator_.reference.Get());
  CellNames names;
  CTmpFileArray<UIntPair> shape_cells, shape_records, record_cells;
  shape_cells.Create(locator_.GetIntermediatePath(u"shape_cells"));
  std::set<String> cells;
  SShapeData shape;
  for (uint32_t i = 0; i < shape_count; ++i) {
    shapes->GetShapeData(i, &shape);
    if (!FindCells(shape, to_degrees, &cells)) {
      if (log_) log_->Log("Error on encode geohash. Check projection", Geocoding::kLogCritical);
      Show(u"Error on geohash encode. Check projection");
      throw StatusError{FailWith(E_FAIL, u"A shape lies outside the world. Check projection")};
    }
    for (const String& name : cells) shape_cells.Append({i, names.Add(name)});
    ShowPosition(i);
  }

  Show(u"Dumping geohashes: processing records...");
  if (progress_) progress_->SetRange(0, locator_.record_count, 1);
  shape_records.Create(locator_.GetIntermediatePath(u"shape_records"));
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    uint32_t id = 0;
    if (!values->GetUInt32(record, locator_.shape_field, &id)) {
      throw StatusError{FailWith(E_FAIL, Format(u"Record %u has no shape.", record))};
    }
    shape_records.Append({id, record});
    ShowPosition(record);
  }
  record_cells.Create(locator_.GetIntermediatePath(u"record_cells"));
  SortUnique(shape_records);
  Join(shape_records, shape_cells, &record_cells);
  SortUnique(record_cells);

  CIntermediateWriter file(locator_.geohash_file, 0);
  file.WriteUInt16(0xFEFF);
  uint64_t next = 0;
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    const char16_t* separator = u"";
    for (; next < record_cells.GetCount() && record_cells.At(next).first == record; ++next) {
      file.WriteText(separator);
      file.WriteText(names.Get(record_cells.At(next).second));
      separator = u" ";
    }
    file.WriteText(u"\n");
  }
  file.Close();
  Log(u"End processing %s with %s store to file %s", locator_.country_code, locator_.name,
      locator_.geohash_file);
}

// From the cells of the records over their streets to the search labels.
void LocatorSteps::StoreUniqueGeohashes() {
  const CallTrace trace("IndexBuilder::_StoreUniqueGeohashes", log_);
  CIntermediateReader file(locator_.geohash_file);
  file.ReadUInt16();
  CellNames names;
  CTmpFileArray<UIntPair> record_cells, street_cells, label_cells;
  record_cells.Create(locator_.GetIntermediatePath(u"record_cells"));
  String line;
  for (uint32_t record = 0; record < locator_.record_count; ++record) {
    CheckCancel(record);
    file.ReadLine(&line);
    for (std::u16string_view rest = line;;) {
      const size_t end = std::min(rest.find(u' '), rest.size());
      record_cells.Append({record, names.Add(rest.substr(0, end))});
      if (end == rest.size()) break;
      rest.remove_prefix(end + 1);
    }
  }
  if (char more; file.ReadSome(&more, 1) != 0) file.Refuse();

  SortUnique(record_streets_);
  street_cells.Create(locator_.GetIntermediatePath(u"street_cells"));
  Join(record_streets_, record_cells, &street_cells);
  SortUnique(street_cells);
  label_cells.Create(locator_.GetIntermediatePath(u"label_cells"));
  Join(street_cells, street_labels_, &label_cells);
  WriteLinkedItemsFile(locator_.GetIntermediatePath(u"gh"), names.GetTexts(), &label_cells);
}

}  // namespace Vrel
