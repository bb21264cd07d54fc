// The cells in which the records of each search label lie.

#include <algorithm>
#include <cmath>
#include <set>

#include "build/suggestions/suggestion_steps.h"
#include "index/structures/proximity/geohash.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/writers/suggestion_files.h"
#include "module/shapes/wgs84.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

constexpr size_t kCellLength = 5;
constexpr int32_t kWgs84Code = 4326;

// The place of a point in degrees.
class ToDegrees {
 public:
  // A null reference counts as degrees: the code keeps its initial value and the constructor
  // returns early.
  explicit ToDegrees(ISpatialReference* reference) : reference_(reference) {
    int32_t code = kWgs84Code;
    if (reference) Check(reference->GetFactoryCode(&code));
    if (code == kWgs84Code) return;
    wgs84_ = CreateWgs84SpatialReference();
    point_ = CreateObject<IPoint>(kPointClass);
    if (!point_) throw StatusError{E_FAIL};
  }

  // Takes x as longitude and y as latitude but returns latitude first. The one point_ serves all
  // calls, and Project leaves it in WGS84, so its reference is set again each time. Calls on one
  // object must therefore not overlap.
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

// A cell as a number, in the order of their names; 0 for a shape without points.
bool FindCell(GeoPoint place, uint32_t* cell) {
  String name;
  // A longitude that is refused gets a second try one turn away: 190 becomes -170, and -190
  // becomes 170. A bad latitude fails both times.
  if (!GeohashEncode(place, kCellLength, &name)) {
    place.longitude += place.longitude > 180 ? -360 : 360;
    if (!GeohashEncode(place, kCellLength, &name)) return false;
  }
  *cell = GeohashToNumber(name) + 1;
  return true;
}

// Takes back the 1 that FindCell adds to keep 0 free.
String NameOfCell(uint32_t cell) {
  return cell == 0 ? String() : GeohashFromNumber(cell - 1, kCellLength);
}

// The cells between two points of a line: houses lie there, too. Pieces of some 20 m at the corners
// of cells are passed over.
void AddCellsBetween(const GeoPoint& a, uint32_t cell_a, const GeoPoint& b, uint32_t cell_b,
                     std::set<uint32_t>* cells) {
  constexpr double kShortPiece = 0.0002;  // degrees
  const double width = std::abs(a.longitude - b.longitude);
  const double length = std::max(width, std::abs(a.latitude - b.latitude));
  // Cells are rectangles in degrees, so a straight piece with both ends in one cell needs no look
  // between them. A width above 180 means a line across the date line: from 179.9 to -179.9 the
  // middle would be 0, and halving would collect cells around the whole globe.
  if (cell_a == cell_b || length < kShortPiece || width > 180) return;
  const GeoPoint middle = {(a.latitude + b.latitude) / 2, (a.longitude + b.longitude) / 2};
  uint32_t cell;
  if (!FindCell(middle, &cell)) return;
  cells->insert(cell);
  // Each half is treated alike until it lies in one cell or is too short, so the depth stays
  // small: 0.001 degrees shrink to 0.0005, 0.00025 and 0.000125, where it stops.
  AddCellsBetween(a, cell_a, middle, cell, cells);
  AddCellsBetween(middle, cell, b, cell_b, cells);
}

// False for a shape that leaves the world.
bool FindCells(const SShapeData& shape, const ToDegrees& to_degrees, std::set<uint32_t>* cells) {
  cells->clear();
  // The points of the parts follow one another, so this iterator runs on from part to part and is
  // not reset.
  auto point = shape.points.begin();
  for (const uint32_t count : shape.parts) {
    GeoPoint last;
    uint32_t cell = 0, last_cell = 0;
    for (uint32_t k = 0; k < count && point != shape.points.end(); ++k, ++point) {
      const GeoPoint place = to_degrees(point->x, point->y);
      if (!FindCell(place, &cell)) return false;
      cells->insert(cell);
      // The first point of a part has no predecessor; joining it to the part before would add
      // cells where no line runs.
      if (k > 0) AddCellsBetween(last, last_cell, place, cell, cells);
      last = place;
      last_cell = cell;
    }
  }
  // Keeps records with an empty shape in the joins that follow; they end up at the cell with the
  // empty name.
  if (cells->empty()) cells->insert(0);
  return true;
}

// Sorts the pairs and closes the gaps in place. The write position never passes the read position,
// so no unread pair is overwritten.
void SortUnique(CTmpFileArray<UIntPair>& pairs) {
  ExternalSort(pairs, CompareUIntPairLess());
  uint64_t count = 0;
  UIntPair last = {};
  for (uint64_t i = 0; i < pairs.GetCount(); ++i) {
    const UIntPair pair = pairs.At(i);
    // The test of i keeps a first pair {0, 0}, which equals the initial value of last.
    if (i > 0 && pair == last) continue;
    pairs.Set(count++, last = pair);
  }
  pairs.Truncate(count);
}

// Appends {b, c} for each {a, b} and {a, c}. Both lists ascend.
void Join(CTmpFileArray<UIntPair>& with_b, CTmpFileArray<UIntPair>& with_c,
          CTmpFileArray<UIntPair>* out) {
  // Since a never falls, begin only moves forward. It stays at the start of a run so that a
  // repeated a meets the whole run again: {3, 7}, {3, 9} with {3, 4}, {3, 5} give {7, 4}, {7, 5},
  // {9, 4}, {9, 5}. The result can hold duplicates and is not sorted by b, so callers sort it
  // before the next join.
  for (uint64_t i = 0, begin = 0; i < with_b.GetCount(); ++i) {
    const auto [a, b] = with_b.At(i);
    while (begin < with_c.GetCount() && with_c.At(begin).first < a) ++begin;
    for (uint64_t k = begin; k < with_c.GetCount() && with_c.At(k).first == a; ++k) {
      out->Append({b, with_c.At(k).second});
    }
  }
}

}  // namespace

// Appends pairs of record and cell for one locator. Records are shifted by first_record, so that
// those of several locators can share one list.
void SuggestionSteps::AddCells(CGGDataManager& index, const SLocatorInfo& locator,
                               uint32_t first_record, CTmpFileArray<UIntPair>* record_cells) {
  CHndl<CGGShapeStorage> shapes;
  CHndl<CGGReverseRelationship> values;
  if (!index.GetShapeStorage(0, &shapes) || !index.GetReverseRelationship(0, &values)) {
    throw StatusError{FailWith(E_FAIL, u"The locator's index holds no shapes.")};
  }
  const uint32_t shape_count = shapes->GetShapeCount();
  const ToDegrees to_degrees(locator.reference.Get());
  CTmpFileArray<UIntPair> shape_cells, shape_records;
  shape_cells.Create(ScratchPath(u"shape_cells"));
  std::set<uint32_t> cells;
  SShapeData shape;
  for (uint32_t i = 0; i < shape_count; ++i) {
    CheckCancel(i);
    shapes->GetShapeData(i, &shape);
    if (!FindCells(shape, to_degrees, &cells)) {
      throw StatusError{FailWith(E_FAIL, u"A shape lies outside the world. Check projection")};
    }
    // Shapes come by rising number and the set yields its cells in order, so shape_cells ascends
    // without a sort.
    for (const uint32_t cell : cells) shape_cells.Append({i, cell});
  }

  shape_records.Create(ScratchPath(u"shape_records"));
  for (uint32_t record = 0; record < locator.record_count; ++record) {
    CheckCancel(record);
    uint32_t id = 0;
    if (!values->GetUInt32(record, locator.shape_field, &id) || id >= shape_count) {
      throw StatusError{FailWith(E_FAIL, u"Record %u has no shape.", record)};
    }
    shape_records.Append({id, first_record + record});
  }
  // These pairs were appended in the order of records, not of shapes, and Join needs them by
  // shape.
  SortUnique(shape_records);
  Join(shape_records, shape_cells, record_cells);
}

// From the cells of the records over their streets to the search labels.
void SuggestionSteps::StoreCells() {
  CTmpFileArray<UIntPair> record_cells, street_cells, links;
  record_cells.Create(ScratchPath(u"record_cells"));
  for (size_t i = 0; i < locators_.size(); ++i) {
    ReadLocatorIndex(locators_[i], [&](CGGDataManager& index) {
      AddCells(index, locators_[i], first_records_[i], &record_cells);
    });
  }
  SortUnique(record_cells);
  // Both lists must ascend by record before they are joined to pairs of street and cell.
  SortUnique(record_streets_);
  street_cells.Create(ScratchPath(u"street_cells"));
  Join(record_streets_, record_cells, &street_cells);
  record_streets_.Close();
  record_cells.Close();
  SortUnique(street_cells);
  links.Create(ScratchPath(u"links"));
  // Matches over the street and leaves pairs of cell and label. street_labels_ is not sorted here,
  // so it must already ascend by street.
  Join(street_cells, street_labels_, &links);
  street_labels_.Close();
  SortUnique(links);

  CFileStringStorage cells;
  cells.Create(ScratchPath(u"cells"));
  // Replaces cell numbers by their places in the dictionary: {0, 4}, {812, 1}, {812, 6} become {0,
  // 4}, {1, 1}, {1, 6}. This needs the links sorted by cell, and keeps them so. The test of i
  // matters when the first cell is 0, the initial value of last.
  for (uint64_t i = 0, last = 0; i < links.GetCount(); ++i) {
    const auto [cell, label] = links.At(i);
    if (i == 0 || cell != last) cells.Append(NameOfCell(last = cell));
    links.Set(i, {static_cast<uint32_t>(cells.GetCount() - 1), label});
  }
  StoreFieldDictionary(cells, u"quadrants", folder_);
  BuildFlatRelationship(links, folder_, u"SpatialToAddresses");
  // Turns the pairs around for the opposite direction. They were distinct and stay so, hence a
  // plain sort is enough afterwards.
  for (uint64_t i = 0; i < links.GetCount(); ++i) {
    const UIntPair link = links.At(i);
    links.Set(i, {link.second, link.first});
  }
  ExternalSort(links, CompareUIntPairLess());
  BuildFlatRelationship(links, folder_, u"AddressesToSpatial");
}

}  // namespace Vrel
