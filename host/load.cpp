// CSV files into tables.
#include <geos_c.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "commands.h"
#include "csv_file.h"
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
std::optional<size_t> FindColumn(const CsvFile::Row& columns,
                                 std::initializer_list<const char16_t*> names) {
  for (const char16_t* name : names) {
    for (size_t i = 0; i < columns.size(); ++i) {
      if (CompareNoCase(ToWide(columns[i]), name) == 0) return i;
    }
  }
  return std::nullopt;
}

// Makes shapes of the columns that hold them.
class Shapes {
 public:
  Shapes(const CsvFile::Row& columns, const std::string& csv, const TablePath& to)
      : csv_(csv), to_(to) {
    wkt_ = FindColumn(columns, {u"wkt"});
    if (!wkt_) {
      lon_ = FindColumn(columns, {u"lon"});
      lat_ = FindColumn(columns, {u"lat"});
      if (!lon_ || !lat_) FindDegrees(columns);
    }
    // The advice depends on the table's file, so it is written before that file is made.
    if (wkt_) for_metres_ = WayForMetres(csv_, to_, "", "-oo GEOM_POSSIBLE_NAMES=wkt");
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

  // The shape of a row; null when it has none.
  ComPtr<IGeometry> Read(const CsvFile& file) {
    if (wkt_) return file.row()[*wkt_].empty() ? nullptr : ReadWkt(file);
    const std::string &lon = file.row()[*lon_], &lat = file.row()[*lat_];
    if (lon.empty() && lat.empty()) return nullptr;
    if (columns_stay_ && (lon.empty() || lat.empty())) return nullptr;
    const double x = ReadDegrees(file, lon, 180), y = ReadDegrees(file, lat, 90);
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
  void FindDegrees(const CsvFile::Row& columns) {
    lon_ = lat_ = std::nullopt;
    const auto lon =
        FindColumn(columns, {u"lon", u"longitude", u"lng", u"long", u"x", u"point_x", u"x_coord"});
    const auto lat = FindColumn(columns, {u"lat", u"latitude", u"y", u"point_y", u"y_coord"});
    if (!lon || !lat || FindColumn(columns, {kShape})) return;
    bool has_places = false;
    for (CsvFile file(csv_); file.NextRow();) {
      for (const auto& [column, limit] : {std::pair(*lon, 180.0), std::pair(*lat, 90.0)}) {
        const std::string& text = file.row()[column];
        if (text.empty() || ToDegrees(text, limit)) continue;
        doubt_ = "line " + std::to_string(file.Line()) + ": \"" + text + "\" in the column " +
                 columns[column] + " is no number of degrees up to " +
                 std::to_string(static_cast<int>(limit));
        if (ToDegrees(text, kFarthest)) {
          doubt_ += WayForMetres(csv_, to_, "-overwrite ",
                                 "-oo X_POSSIBLE_NAMES=" + ForShell(columns[*lon]) +
                                     " -oo Y_POSSIBLE_NAMES=" + ForShell(columns[*lat]));
        }
        return;
      }
      has_places |= !file.row()[*lon].empty() && !file.row()[*lat].empty();
    }
    if (!has_places) return;
    lon_ = lon;
    lat_ = lat;
    columns_stay_ = true;
  }
  ComPtr<IGeometry> ReadWkt(const CsvFile& file) {
    const std::string& text = file.row()[*wkt_];
    const auto destroy = [this](GEOSGeometry* shape) { GEOSGeom_destroy_r(geos_, shape); };
    const std::unique_ptr<GEOSGeometry, decltype(destroy)> shape(
        GEOSWKTReader_read_r(geos_, reader_, text.c_str()), destroy);
    size_t size = 0;
    const auto free = [this](uint8_t* bytes) { GEOSFree_r(geos_, bytes); };
    const std::unique_ptr<uint8_t, decltype(free)> wkb(
        shape ? GEOSWKBWriter_write_r(geos_, writer_, shape.get(), &size) : nullptr, free);
    ComPtr<IGeometry> geometry;
    if (!wkb || Failed(GeometryFromWkb({wkb.get(), size}, wgs84_.Get(), geometry.Out()))) {
      file.Fail("\"" + text.substr(0, 40) + "\" is no shape as well-known text");
    }
    ComPtr<IEnvelope> box;
    double west = 0, south = 0, east = 0, north = 0;
    if (Succeeded(geometry->GetEnvelope(box.Out())) &&
        Succeeded(box->GetBounds(&west, &south, &east, &north)) &&
        (west < -360 || east > 360 || south < -90 || north > 90)) {
      file.Fail("\"" + text.substr(0, 40) + "\" is not in degrees" + for_metres_);
    }
    return geometry;
  }
  static double ReadDegrees(const CsvFile& file, const std::string& text, double limit) {
    const std::optional<double> value = ToDegrees(text, limit);
    if (!value) {
      file.Fail("\"" + text + "\" is no number of degrees up to " +
                std::to_string(static_cast<int>(limit)));
    }
    return *value;
  }

  static constexpr double kFarthest = 1e9;  // in metres or feet
  const std::string csv_;
  const TablePath to_;
  std::optional<size_t> wkt_, lon_, lat_;
  bool columns_stay_ = false;
  std::string doubt_, for_metres_;
  ComPtr<ISpatialReference> wgs84_;
  GEOSContextHandle_t geos_ = nullptr;
  GEOSWKTReader* reader_ = nullptr;
  GEOSWKBWriter* writer_ = nullptr;
};

// The kind of the first shape: a table has one for all.
int32_t FindShapeType(const std::string& csv, Shapes* shapes) {
  int32_t type = IGeometry::kPoint;
  for (CsvFile file(csv); file.NextRow();) {
    if (const ComPtr<IGeometry> shape = shapes->Read(file)) {
      shape->GetGeometryType(&type);
      break;
    }
  }
  return type;
}

ComPtr<IFieldsEdit> MakeFields(const CsvFile& file, const std::string& csv, Shapes* shapes) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  if (shapes->Any()) {
    const auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
    definition->SetSpatialReference(shapes->Reference());
    definition->SetGeometryType(FindShapeType(csv, shapes));
    const ComPtr<IFieldEdit> shape = NewField(kShape, kFieldGeometry);
    shape->PutGeometryDefinition(definition.Get());
    fields->AddField(shape.Get());
  }
  for (size_t i = 0; i < file.columns().size(); ++i) {
    const String name = ToWide(file.columns()[i]);
    if (name.empty())
      file.Fail("column " + std::to_string(i + 1) + " has no name: give it one there");
    if (shapes->Replaces(i)) continue;
    if (FindField(fields.Get(), name.c_str()) >= 0) {
      file.Fail("two columns are named \"" + file.columns()[i] + "\"");
    }
    fields->AddField(NewField(name.c_str(), kFieldText).Get());
  }
  return fields;
}

// Where the fraction of "12.0" or "12,0" begins, 0 for all other texts.
size_t EmptyFraction(const std::string& text) {
  const size_t end = text.find_first_not_of("0123456789");
  const bool is_empty = end != text.npos && end + 2 == text.size() && text[end + 1] == '0' &&
                        (text[end] == '.' || text[end] == ',');
  return is_empty ? end : 0;
}

// Tells the columns that hold nothing but whole numbers written as "12.0". Many programs write house
// numbers and postal codes so when some rows have none.
std::vector<bool> FindEmptyFractions(const std::string& csv) {
  CsvFile file(csv);
  std::vector<bool> found(file.columns().size(), true);
  while (std::ranges::count(found, true) > 0 && file.NextRow()) {
    for (size_t i = 0; i < found.size(); ++i) {
      const std::string& text = file.row()[i];
      if (!text.empty() && EmptyFraction(text) == 0) found[i] = false;
    }
  }
  return found;
}

}  // namespace

void Load(const std::string& csv, const std::string& path) {
  const TablePath to(path);
  if (const std::string way = WayForOtherFile(csv, to); !way.empty()) {
    throw Trouble("The file " + csv + " " + way);
  }
  CsvFile file(csv);
  Shapes shapes(file.columns(), csv, to);
  const ComPtr<IFieldsEdit> fields = MakeFields(file, csv, &shapes);
  NewTable table(path);
  table.Create(fields.Get());

  std::vector<int32_t> places;  // of the columns in the table
  for (size_t i = 0; i < file.columns().size(); ++i) {
    places.push_back(
        shapes.Replaces(i) ? -1 : FindField(table.Get(), ToWide(file.columns()[i]).c_str()));
  }
  const int32_t shape_place = FindField(table.Get(), kShape);
  const std::vector<bool> has_empty_fractions = FindEmptyFractions(csv);
  const std::string sentence = "The table " + path + " cannot be written";
  ComPtr<ICursor> cursor;
  Must(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()), sentence);
  ComPtr<IRowBuffer> row;
  Must(table->NewRowBuffer(row.Out()), sentence);
  const Work work;  // Ctrl-C leaves no table behind
  int64_t count = 0, placed = 0;
  for (; file.NextRow(); ++count) {
    if (count % 1000 == 0 && work.IsCancelled()) throw Trouble("Cancelled: no table was made");
    for (size_t i = 0; i < places.size(); ++i) {
      if (places[i] < 0) continue;
      std::string text = file.row()[i];
      if (has_empty_fractions[i]) text.resize(EmptyFraction(text));
      Must(row->SetValue(places[i], text.empty() ? Variant::Null() : Variant(ToWide(text))),
           sentence);
    }
    if (shapes.Any()) {
      const ComPtr<IGeometry> shape = shapes.Read(file);
      placed += shape != nullptr;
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
  if (!shapes.Doubt().empty()) {
    std::printf("There are no places because of %s\n", shapes.Doubt().c_str());
  }
}

}  // namespace Host
