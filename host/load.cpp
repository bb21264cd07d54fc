// CSV files into tables.
#include <geos_c.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>

#include "column_names.h"
#include "commands.h"
#include "csv_table.h"
#include "library.h"
#include "other_files.h"
#include "platform/data/rows.h"
#include "platform/geometry/geometry.h"
#include "platform/system/late_function.h"
#include "platform/system/privacy.h"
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

constexpr double kFarthest = 1e9;  // from zero, in any unit

std::optional<double> ToDegrees(std::string text, double limit) {
  // Many countries write "13,4".
  if (text.find('.') == text.npos) std::replace(text.begin(), text.end(), ',', '.');
  std::string_view rest;
  const double value = ToNumber<double>(std::string_view(text), &rest);
  if (text.empty() || !rest.empty() || !(std::abs(value) <= limit)) return std::nullopt;
  return value;
}

// The column that has the first of these names, or ends with it as "GPS Latitude" does.
std::optional<size_t> FindColumn(const CsvTable::Row& columns, const StringArray& names) {
  KnownNames known;
  known.Add(u"degrees", names);
  std::optional<size_t> found;
  std::pair<size_t, size_t> least;
  for (size_t i = 0; i < columns.size(); ++i) {
    const NameReading name = known.Read(ToWide(columns[i]));
    const std::pair place(name.owner.size(), name.rank);
    if (name.kinds.empty() || (found && place >= least)) continue;
    found = i;
    least = place;
  }
  return found;
}

// Makes shapes of the columns that hold them. A cell that cannot be used costs the row its place, and
// these columns stay in the table.
class Shapes {
 public:
  Shapes(CsvTable* file, const std::string& csv) : file_(file), csv_(csv) {
    const CsvTable::Row& columns = file_->columns();
    for (size_t i = 0; i < columns.size() && !wkt_; ++i) {
      if (file_->HoldsShapes(i)) wkt_ = i;
    }
    if (wkt_) {
      const HRESULT hr = Guard([&] {
        geos_ = GEOS_init_r();
        reader_ = GEOSWKTReader_create_r(geos_);
        writer_ = GEOSWKBWriter_create_r(geos_);
      });
      Must(hr, "Shapes as well-known text cannot be read");
    } else {
      lon_ = FindColumn(columns, {u"lon", u"longitude", u"lng", u"long", u"x", u"x_coord", u"gpsx",
                                  u"longitud", u"intptlon"});
      lat_ = FindColumn(columns,
                        {u"lat", u"latitude", u"y", u"y_coord", u"gpsy", u"latitud", u"intptlat"});
    }
    for (size_t i = 0; i < columns.size() && !HasColumns(); ++i) {
      if (file_->HoldsPlaces(i)) lon_ = lat_ = i;
    }
    ChooseType();
  }
  ~Shapes() {
    if (writer_) GEOSWKBWriter_destroy_r(geos_, writer_);
    if (reader_) GEOSWKTReader_destroy_r(geos_, reader_);
    if (geos_) GEOS_finish_r(geos_);
  }

  bool HasColumns() const { return wkt_ || (lon_ && lat_); }
  bool Any() const { return type_ != 0; }
  int32_t Type() const { return type_; }  // a table has one for all its shapes
  ISpatialReference* Reference() const { return wgs84_.Get(); }

  // The shape of the file's last row; null when it has none that can be used.
  ComPtr<IGeometry> Read() {
    if (file_->IsShifted() || !HasColumns()) return nullptr;
    ComPtr<IGeometry> shape = wkt_ ? ReadWkt() : ReadPoint();
    if (shape && type_ != 0 && TypeOf(shape.Get()) != type_) {
      return Refuse([] { return Remark{"the shape is of another kind than most"}; });
    }
    return shape;
  }
  // Prints how many rows had a place that cannot be used, and why.
  void TellDoubt() const {
    if (unused_.count == 0) return;
    Print("In " + Counted(unused_.count, "row", "rows") +
          " the place cannot be used, the first one in line " + std::to_string(unused_.first_line) +
          ": " + reason_);
  }

 private:
  static int32_t TypeOf(IGeometry* shape) {
    int32_t type = 0;
    shape->GetGeometryType(&type);
    return type;
  }
  // Takes the kind that most of the first shapes have. There are none when most of the numbers are no
  // degrees: columns of these names may mean metres, or something else.
  void ChooseType() {
    constexpr int64_t kEnough = 1000;
    std::map<int32_t, int64_t> counts;
    int64_t rows = 0, placed = 0;
    for (; HasColumns() && placed + elsewhere_ < kEnough && file_->NextRow(); ++rows) {
      const ComPtr<IGeometry> shape = Read();
      if (!shape) continue;
      ++counts[TypeOf(shape.Get())];
      ++placed;
    }
    const auto less = [](const auto& one, const auto& other) { return one.second < other.second; };
    if (placed > 0 && placed >= elsewhere_) type_ = std::ranges::max_element(counts, less)->first;
    if (HasColumns() && rows == 0) type_ = IGeometry::kPoint;
    unused_ = {};
    file_->Rewind();
  }
  template <class Reason>
  ComPtr<IGeometry> Refuse(Reason reason) {
    if (unused_.count == 0) reason_ = reason();
    unused_.Add(file_->Line());
    return nullptr;
  }
  Remark WithWayForMetres(const std::string& what) const {
    if (!wkt_ && lon_ == lat_) return {what};  // which GDAL does not split
    const auto option = [this](const char* name, size_t column) {
      return " -oo " + Quoted(name) + "=" + ForShell(file_->columns()[column]);
    };
    const Command columns =
        wkt_ ? option("GEOM_POSSIBLE_NAMES", *wkt_) + " -oo KEEP_GEOM_COLUMNS=NO"
             : option("X_POSSIBLE_NAMES", *lon_) + option("Y_POSSIBLE_NAMES", *lat_);
    return {what +
                "; of metres or feet GDAL makes a file in degrees, to load then, with the EPSG "
                "code of their system",
            CommandForCsv(std::filesystem::path(csv_).stem(), ForGdal(csv_, "CSV:"),
                          columns + " -s_srs EPSG:CODE")};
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
  // The well-known binary of a shape; empty for what is none.
  std::vector<uint8_t> ToWkb(const std::string& text) {
    if (IsBinaryShape(text)) {
      std::vector<uint8_t> bytes;
      for (size_t i = 0; i < text.size(); i += 2) {
        bytes.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
      }
      return bytes;
    }
    const auto destroy = [this](GEOSGeometry* shape) { GEOSGeom_destroy_r(geos_, shape); };
    const std::unique_ptr<GEOSGeometry, decltype(destroy)> shape(
        IsDeep(text)
            ? nullptr
            : GEOSWKTReader_read_r(geos_, reader_, std::string(WithoutSystem(text)).c_str()),
        destroy);
    size_t size = 0;
    const auto free = [this](uint8_t* bytes) { GEOSFree_r(geos_, bytes); };
    const std::unique_ptr<uint8_t, decltype(free)> wkb(
        shape ? GEOSWKBWriter_write_r(geos_, writer_, shape.get(), &size) : nullptr, free);
    return {wkb.get(), wkb.get() + size};
  }
  ComPtr<IGeometry> ReadWkt() {
    const std::string& text = file_->row()[*wkt_];
    const auto begin = [&] { return "the value " + Excerpt(text); };
    if (text.empty()) return nullptr;
    ComPtr<IGeometry> geometry;
    if (Failed(GeometryFromWkb(ToWkb(text), wgs84_.Get(), geometry.Out()))) {
      return Refuse([&] { return Remark{begin() + " is no shape as well-known text"}; });
    }
    VARIANT_BOOL is_empty = VARIANT_FALSE;
    geometry->IsEmpty(&is_empty);
    if (is_empty) return nullptr;
    ComPtr<IEnvelope> box;
    double west = 0, south = 0, east = 0, north = 0;
    if (Succeeded(geometry->GetEnvelope(box.Out())) &&
        Succeeded(box->GetBounds(&west, &south, &east, &north)) &&
        !(west >= -360 && east <= 360 && south >= -90 && north <= 90)) {
      ++elsewhere_;
      return Refuse([&] { return WithWayForMetres(begin() + " is not in degrees"); });
    }
    return geometry;
  }
  ComPtr<IGeometry> ReadPoint() {
    const CsvTable::Row& row = file_->row();
    const auto [lat, lon] =
        lon_ == lat_ ? SplitPlace(row[*lat_]) : std::pair(row[*lat_], row[*lon_]);
    if (lon.empty() || lat.empty()) return nullptr;
    const std::optional<double> x = ToDegrees(lon, 180), y = ToDegrees(lat, 90);
    if (!x || !y) {
      elsewhere_ += ToDegrees(x ? lat : lon, kFarthest).has_value();
      return Refuse([&] { return x ? WhyNoDegrees(*lat_, 90) : WhyNoDegrees(*lon_, 180); });
    }
    if (*x == 0 && *y == 0) return nullptr;  // so many programs write an unknown place
    return MakePoint(*x, *y, wgs84_.Get());
  }
  // What a value of the last row is not, and what to do.
  Remark WhyNoDegrees(size_t column, double limit) const {
    constexpr double kNearest = 1e4;  // in metres or feet; -9999 means "unknown"
    const std::string &text = file_->row()[column], &name = file_->columns()[column];
    if (text == name) return {"the names of the columns stand there again: delete that line"};
    const std::string what = "the value " + Excerpt(text) + " in the column " + Excerpt(name) +
                             " is no number of degrees up to " +
                             std::to_string(static_cast<int>(limit));
    const double value = ToDegrees(text, kFarthest).value_or(0);
    if (std::abs(value) >= kNearest) return WithWayForMetres(what);
    if (std::abs(value) > limit && std::abs(value) <= 180) {
      return {what + ": longitude and latitude may be interchanged"};
    }
    return {what + ": write them as in -69.2, and nothing for an unknown place"};
  }

  CsvTable* const file_;
  const std::string csv_;
  std::optional<size_t> wkt_, lon_, lat_;
  int32_t type_ = 0;
  int64_t elsewhere_ = 0;  // rows with numbers that are no degrees
  CsvFile::Rows unused_;
  Remark reason_;
  const ComPtr<ISpatialReference> wgs84_ = MakeSpatialReference(kWgs84Text);
  GEOSContextHandle_t geos_ = nullptr;
  GEOSWKTReader* reader_ = nullptr;
  GEOSWKBWriter* writer_ = nullptr;
};

// The shape, if there is any, the columns of the file, and the identifier by which other programs list the table and
// answers go into it.
ComPtr<IFieldsEdit> MakeFields(const CsvTable::Row& columns, const Shapes& shapes) {
  const ComPtr<IFieldsEdit> fields = NewFields();
  StringArray names;
  for (const std::string& column : columns) names.push_back(ToWide(column));
  const auto free_name = [&](String name) {
    while (IsIn(names, name)) name += u'_';
    return name;
  };
  if (shapes.Any()) {
    const String name = free_name(u"Shape");
    fields->AddField(NewShapeField(name.c_str(), shapes.Type(), shapes.Reference()).Get());
  }
  for (const String& name : names) fields->AddField(NewField(name.c_str(), kFieldText).Get());
  fields->AddField(NewField(free_name(u"OBJECTID").c_str(), kFieldIdentifier).Get());
  return fields;
}

}  // namespace

void Load(const std::string& csv, const std::string& path) {
  const AsPrivateAs original;
  AsPrivateAs::Add(csv);  // whatever its name is
  const TablePath to(path);
  TellFollowed(csv);
  RefuseOtherFile(csv);  // before a database is open: it may be the same
  // One that exists is refused before a long file is read.
  NewTable table(path);
  CsvTable file(csv);
  Shapes shapes(&file, csv);
  const Work work;  // Ctrl-C leaves no table behind
  table.Create(MakeFields(file.columns(), shapes).Get());

  const std::string sentence = "The table " + path + " cannot be written";
  ComPtr<ICursor> cursor;
  Must(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()), sentence);
  ComPtr<IRowBuffer> row;
  Must(table->NewRowBuffer(row.Out()), sentence);
  int64_t count = 0, placed = 0;
  for (; file.NextRow(); ++count) {
    if (count % 1000 == 0 && work.IsCancelled()) break;
    const ComPtr<IGeometry> shape = shapes.Read();
    int32_t place = 0;
    if (shapes.Any()) {
      placed += shape != nullptr;
      Must(row->SetValue(place++, shape ? Variant(shape) : Variant::Null()), sentence);
    }
    for (const std::string& text : file.row()) {
      Must(row->SetValue(place++, text.empty() ? Variant::Null() : Variant(ToWide(text))),
           sentence);
    }
    Must(cursor->InsertRow(row.Get(), nullptr), sentence);
  }
  Must(cursor->Flush(), sentence);
  table.Keep(work.Tracker());
  std::string missing;
  if (placed == 0) {
    missing = ", without places,";
  } else if (placed < count) {
    missing = ", " + std::to_string(count - placed) + " of them without a place,";
  }
  Print(Counted(count, "row", "rows") + missing + " in " + to.Text() +
        (shapes.HasColumns()
             ? ""
             : ": it has no columns such as lon and lat, which only reference data need"));
  shapes.TellDoubt();
  for (const Remark& remark : file.Remarks()) Print(remark);
}

}  // namespace Host
