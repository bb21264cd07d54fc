// CSV files into tables.
#include <geos_c.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "commands.h"
#include "csv_table.h"
#include "extent.h"
#include "library.h"
#include "other_files.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"
#include "platform/system/late_function.h"
#include "progress.h"

namespace Host {

VREL_LATE(VREL_LIBRARY_GEOS, GEOSFree_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_destroy_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKBWriter_create_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKBWriter_destroy_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKBWriter_write_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKTReader_create_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKTReader_destroy_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSWKTReader_read_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOS_finish_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOS_init_r);

namespace {

constexpr char16_t kShape[] = u"Shape";

std::optional<double> ToDegrees(std::string text, double limit) {
  // Many countries write "13,4".
  if (text.find('.') == text.npos) std::replace(text.begin(), text.end(), ',', '.');
  std::string_view rest;
  const double value = ToNumber<double>(std::string_view(text), &rest);
  if (text.empty() || !rest.empty() || !(std::abs(value) <= limit)) return std::nullopt;
  return value;
}

// The first of the names that a column has.
std::optional<size_t> FindColumn(const CsvTable::Row& columns,
                                 std::initializer_list<const char16_t*> names) {
  for (const char16_t* name : names) {
    for (size_t i = 0; i < columns.size(); ++i) {
      if (CompareNoCase(ToWide(columns[i]), name) == 0) return i;
    }
  }
  return std::nullopt;
}

// Nothing for a shape that is empty.
std::optional<Extent::Box> BoxOf(IGeometry* shape) {
  ComPtr<IEnvelope> envelope;
  Extent::Box box;
  if (Failed(shape->GetEnvelope(envelope.Out())) ||
      Failed(envelope->GetBounds(&box.west, &box.south, &box.east, &box.north))) {
    return std::nullopt;
  }
  return box;
}

// Makes shapes of the columns that hold them.
class Shapes {
 public:
  Shapes(CsvTable* file, const std::string& csv, const TablePath& to)
      : file_(file), csv_(csv), to_(to) {
    wkt_ = FindColumn(file_->columns(), {u"wkt"});
    if (!wkt_) {
      lon_ = FindColumn(file_->columns(), {u"lon"});
      lat_ = FindColumn(file_->columns(), {u"lat"});
      if (!lon_ || !lat_) FindDegrees();
    }
    if (wkt_) Must(Guard([&] { StartGeos(); }), "Shapes as well-known text cannot be read");
    MakeSpatialReference(kWgs84Text, wgs84_.Out());
  }
  ~Shapes() {
    if (writer_) GEOSWKBWriter_destroy_r(geos_, writer_);
    if (reader_) GEOSWKTReader_destroy_r(geos_, reader_);
    if (geos_) GEOS_finish_r(geos_);
  }

  bool Any() const { return wkt_ || lon_; }
  // The reason why columns that look like coordinates are not used as such.
  const std::string& Doubt() const { return doubt_; }
  // Whether the shape takes the column's place in the table.
  bool Replaces(size_t column) const {
    return column == wkt_ || (!columns_stay_ && (column == lon_ || column == lat_));
  }
  ISpatialReference* Reference() const { return wgs84_.Get(); }
  // The command that makes the same table of the file as it stands.
  std::string GdalWay() const { return GdalCommand(csv_, to_, Any() ? Options("4326") : ""); }

  // The shape of the file's last row; null when it has none.
  ComPtr<IGeometry> Read() const {
    if (wkt_) return file_->row()[*wkt_].empty() ? nullptr : ReadWkt();
    const std::string &lon = file_->row()[*lon_], &lat = file_->row()[*lat_];
    if (lon.empty() && lat.empty()) return nullptr;
    if (lon.empty() || lat.empty()) {
      if (columns_stay_) return nullptr;
      file_->Fail("of lon and lat only one has a value");
    }
    const double x = ReadDegrees(*lon_, 180), y = ReadDegrees(*lat_, 90);
    if (x == 0 && y == 0) return nullptr;  // in the ocean: so many programs write an unknown place
    auto point = CreateObject<IPoint>(kPointClass);
    point->SetSpatialReference(wgs84_.Get());
    point->SetXY(x, y);
    return point;
  }

 private:
  void StartGeos() {
    geos_ = GEOS_init_r();
    reader_ = GEOSWKTReader_create_r(geos_);
    writer_ = GEOSWKBWriter_create_r(geos_);
  }
  // Finds columns with other usual names. They may mean something else, such as metres: they count
  // only when every value is a number of degrees, and stay in the table, too.
  void FindDegrees() {
    const CsvTable::Row& columns = file_->columns();
    lon_ =
        FindColumn(columns, {u"lon", u"longitude", u"lng", u"long", u"x", u"point_x", u"x_coord"});
    lat_ = FindColumn(columns, {u"lat", u"latitude", u"y", u"point_y", u"y_coord"});
    columns_stay_ = lon_ && lat_ && !FindColumn(columns, {kShape}) && HoldDegrees();
    if (!columns_stay_) lon_ = lat_ = std::nullopt;
    file_->Rewind();
  }
  bool HoldDegrees() {
    bool has_places = false;
    while (file_->NextRow()) {
      for (const auto& [column, limit] : {std::pair(*lon_, 180.0), std::pair(*lat_, 90.0)}) {
        const std::string& text = file_->row()[column];
        if (text.empty() || ToDegrees(text, limit)) continue;
        doubt_ = "line " + std::to_string(file_->Line()) + ": " + WhyNoDegrees(column, limit);
        return false;
      }
      has_places |= !file_->row()[*lon_].empty() && !file_->row()[*lat_].empty();
    }
    return has_places;
  }
  // ogr2ogr's options for the places and their system.
  std::string Options(const char* epsg_code) const {
    const auto option = [this](const char* name, size_t column) {
      return std::string("-oo ") + name + "=" + ForShell(file_->columns()[column]) + " ";
    };
    return (wkt_ ? option("GEOM_POSSIBLE_NAMES", *wkt_)
                 : option("X_POSSIBLE_NAMES", *lon_) + option("Y_POSSIBLE_NAMES", *lat_)) +
           "-a_srs EPSG:" + epsg_code;
  }
  std::string WayForMetres() const {
    return "; for metres or feet GDAL makes the table, with the EPSG code of their system:" +
           GdalCommand(csv_, to_, Options("CODE"));
  }
  // GEOS follows collections within collections by recursion, however deep.
  static bool IsDeep(const std::string& text) {
    constexpr int kDeepest = 10;  // areas with holes in a collection have 4 levels
    int depth = 0, deepest = 0;
    for (const char letter : text) {
      if (letter == '(') deepest = std::max(deepest, ++depth);
      if (letter == ')') --depth;
    }
    return deepest > kDeepest;
  }
  ComPtr<IGeometry> ReadWkt() const {
    const std::string& text = file_->row()[*wkt_];
    const auto destroy = [this](GEOSGeometry* shape) { GEOSGeom_destroy_r(geos_, shape); };
    const std::unique_ptr<GEOSGeometry, decltype(destroy)> shape(
        IsDeep(text) ? nullptr : GEOSWKTReader_read_r(geos_, reader_, text.c_str()), destroy);
    size_t size = 0;
    const auto free = [this](uint8_t* bytes) { GEOSFree_r(geos_, bytes); };
    const std::unique_ptr<uint8_t, decltype(free)> wkb(
        shape ? GEOSWKBWriter_write_r(geos_, writer_, shape.get(), &size) : nullptr, free);
    ComPtr<IGeometry> geometry;
    if (!wkb || Failed(GeometryFromWkb({wkb.get(), size}, wgs84_.Get(), geometry.Out()))) {
      file_->Fail("\"" + text.substr(0, 40) + "\" is no shape as well-known text");
    }
    const std::optional<Extent::Box> box = BoxOf(geometry.Get());
    if (box && !(box->west >= -360 && box->east <= 360 && box->south >= -90 && box->north <= 90)) {
      file_->Fail("\"" + text.substr(0, 40) + "\" is not in degrees" + WayForMetres());
    }
    return geometry;
  }
  double ReadDegrees(size_t column, double limit) const {
    const std::optional<double> value = ToDegrees(file_->row()[column], limit);
    if (!value) file_->Fail(WhyNoDegrees(column, limit));
    return *value;
  }
  // What a value of the last row is not, and what to do.
  std::string WhyNoDegrees(size_t column, double limit) const {
    constexpr double kFarthest = 1e9, kNearest = 1e4;  // in metres or feet; -9999 means "unknown"
    const std::string &text = file_->row()[column], &name = file_->columns()[column];
    if (text == name) return "the names of the columns stand there again: delete that line";
    const std::string what = "\"" + text + "\" in the column " + name +
                             " is no number of degrees up to " +
                             std::to_string(static_cast<int>(limit));
    const double value = ToDegrees(text, kFarthest).value_or(0);
    if (std::abs(value) >= kNearest) return what + WayForMetres();
    if (std::abs(value) > limit && std::abs(value) <= 180) {
      return what + ": longitude and latitude may be interchanged";
    }
    return what + ": write them as in -69.2, and nothing for an unknown place";
  }

  CsvTable* const file_;
  const std::string csv_;
  const TablePath to_;
  std::optional<size_t> wkt_, lon_, lat_;
  bool columns_stay_ = false;
  std::string doubt_;
  ComPtr<ISpatialReference> wgs84_;
  GEOSContextHandle_t geos_ = nullptr;
  GEOSWKTReader* reader_ = nullptr;
  GEOSWKBWriter* writer_ = nullptr;
};

// The kind of the first shape: a table has one for all.
int32_t FindShapeType(CsvTable* file, const Shapes& shapes) {
  int32_t type = IGeometry::kPoint;
  ComPtr<IGeometry> shape;
  while (!shape && file->NextRow()) shape = shapes.Read();
  if (shape) shape->GetGeometryType(&type);
  file->Rewind();
  return type;
}

ComPtr<IFieldsEdit> MakeFields(CsvTable* file, const Shapes& shapes) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  if (shapes.Any()) {
    const auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
    definition->SetSpatialReference(shapes.Reference());
    definition->SetGeometryType(FindShapeType(file, shapes));
    const ComPtr<IFieldEdit> shape = NewField(kShape, kFieldGeometry);
    shape->PutGeometryDefinition(definition.Get());
    fields->AddField(shape.Get());
  }
  for (size_t i = 0; i < file->columns().size(); ++i) {
    const String name = ToWide(file->columns()[i]);
    if (shapes.Replaces(i)) continue;
    if (FindField(fields.Get(), name.c_str()) >= 0) {
      file->Fail("two columns are named \"" + file->columns()[i] + "\"");
    }
    fields->AddField(NewField(name.c_str(), kFieldText).Get());
  }
  return fields;
}

}  // namespace

void Load(const std::string& csv, const std::string& path) {
  const TablePath to(path);
  // One that exists is refused before a long file is read, and before anybody is told how to replace it.
  { const NewTable unused(path); }
  CheckIsFile(csv);
  if (const std::string way = WayForOtherFile(csv, to); !way.empty()) {
    throw Trouble("The file " + csv + " " + way);
  }
  CsvTable file(csv);
  const Shapes shapes(&file, csv, to);
  const Work work;  // Ctrl-C leaves no table behind
  NewTable table(path);
  table.Create(MakeFields(&file, shapes).Get());

  std::vector<int32_t> places;  // of the columns in the table
  for (size_t i = 0; i < file.columns().size(); ++i) {
    places.push_back(
        shapes.Replaces(i) ? -1 : FindField(table.Get(), ToWide(file.columns()[i]).c_str()));
  }
  const int32_t shape_place = FindField(table.Get(), kShape);
  const std::string sentence = "The table " + path + " cannot be written";
  ComPtr<ICursor> cursor;
  Must(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()), sentence);
  ComPtr<IRowBuffer> row;
  Must(table->NewRowBuffer(row.Out()), sentence);
  int64_t count = 0, placed = 0;
  Extent extent;
  for (; file.NextRow(); ++count) {
    if (count % 1000 == 0 && work.IsCancelled()) throw Trouble("Cancelled: no table was made");
    for (size_t i = 0; i < places.size(); ++i) {
      if (places[i] < 0) continue;
      const std::string& text = file.row()[i];
      Must(row->SetValue(places[i], text.empty() ? Variant::Null() : Variant(ToWide(text))),
           sentence);
    }
    if (shapes.Any()) {
      const ComPtr<IGeometry> shape = shapes.Read();
      placed += shape != nullptr;
      const std::optional<Extent::Box> box = shape ? BoxOf(shape.Get()) : std::nullopt;
      if (box) extent.Add(*box, file.Line());
      if (Failed(row->SetValue(shape_place, shape ? Variant(shape) : Variant::Null()))) {
        file.Fail("the shape is of another kind than the first one");
      }
    }
    if (const HRESULT hr = cursor->InsertRow(row.Get(), nullptr); Failed(hr)) {
      ComPtr<IErrorInfo> reason;  // of a full disk
      if (GetErrorInfo(reason.Out()) == S_OK) {
        SetErrorInfo(reason.Get());
        Must(hr, sentence);
      }
      file.Fail("the row cannot be stored: its shape may be of another kind than the first one");
    }
  }
  Must(cursor->Flush(), sentence);
  table.Keep();
  std::string missing;
  if (placed == 0) {
    missing = ", without places,";
  } else if (placed < count) {
    missing = ", " + std::to_string(count - placed) + " of them without a place,";
  }
  std::printf("%lld rows%s in %s\n", static_cast<long long>(count), missing.c_str(), path.c_str());
  if (const std::string where = extent.Tell(); !where.empty()) std::printf("%s\n", where.c_str());
  for (const std::string& remark : file.Remarks()) std::printf("%s\n", remark.c_str());
  if (file.HasEmptyWords()) {
    std::printf("GDAL makes a table with the words as they stand:%s\n", shapes.GdalWay().c_str());
  }
  if (!shapes.Doubt().empty()) {
    std::printf("There are no places because of %s\n", shapes.Doubt().c_str());
  }
}

}  // namespace Host
