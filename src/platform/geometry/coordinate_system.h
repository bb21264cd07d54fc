// Coordinate systems and the conversions between them, made by PROJ.
//
//   SystemPtr from = FindSystem(u"EPSG:4326"), to = FindSystem(u"EPSG:3857");
//   const Conversion* conversion = FindConversion(from, to);
//   if (!conversion->Convert(&x, &y)) …            // x is east or longitude on both sides
//
// Making a conversion takes some 10 ms and using it less than 1 us, while PROJ's objects may serve
// one thread at a time only. So each thread has a store of its own with one context, one object per
// system and one conversion per pair. When the thread ends, the next new one takes its store over.
#ifndef PLATFORM_GEOMETRY_COORDINATE_SYSTEM_H_
#define PLATFORM_GEOMETRY_COORDINATE_SYSTEM_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct PJconsts;

namespace Vrel {

inline constexpr double kDegree = 0.017453292519943295;  // in radians

// WGS 1984 as GeoPackages describe it.
inline constexpr char kGeoPackageWgs84Text[] =
    "GEOGCS[\"WGS 84\",DATUM[\"WGS_1984\",SPHEROID[\"WGS 84\",6378137,298.257223563,"
    "AUTHORITY[\"EPSG\",\"7030\"]],AUTHORITY[\"EPSG\",\"6326\"]],PRIMEM[\"Greenwich\",0,"
    "AUTHORITY[\"EPSG\",\"8901\"]],UNIT[\"degree\",0.0174532925199433,"
    "AUTHORITY[\"EPSG\",\"9122\"]],AUTHORITY[\"EPSG\",\"4326\"]]";

// What a text says. References of one text share one of these, in all threads.
struct CoordinateSystem {
  std::u16string text;    // as it was given
  std::string proj_text;  // as PROJ gets it
  int32_t kind;           // ISpatialReference::Kind
  double unit_size;       // radians or meters
  int32_t factory_code;   // EPSG, 0: none
  bool is_wgs84;          // one of the usual texts for WGS 1984
};
using SystemPtr = std::shared_ptr<const CoordinateSystem>;

// Null when the text describes no coordinate system.
SystemPtr FindSystem(std::u16string_view text);

// Whether they are equivalent at first sight, without PROJ.
inline bool AreSame(const SystemPtr& a, const SystemPtr& b) {
  return a == b || (a && b && a->is_wgs84 && b->is_wgs84);
}

// The axis order of geographic systems does not count.
bool AreEquivalent(const SystemPtr& a, const SystemPtr& b);

// Version 1 or 2, as other tools read it; empty when PROJ cannot say it so.
std::string WellKnownText(const SystemPtr& system, int version);

class Conversion {
 public:
  // Equivalent systems: coordinates are to be left alone, to the bit.
  bool ChangesNothing() const { return equivalent_; }
  // False, and both unchanged, when the position cannot be converted.
  bool Convert(double* x, double* y) const;
  // 180 degrees in units of a geographic target; 0 for other targets.
  double half_turn() const { return half_turn_; }

 private:
  friend class ProjStore;
  PJconsts* operation_ = nullptr;  // null: none exists between the systems
  double half_turn_ = 0;
  bool equivalent_ = false;
};

// Never null. For the calling thread only, and only until it asks for the next one.
const Conversion* FindConversion(const SystemPtr& from, const SystemPtr& to);

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_COORDINATE_SYSTEM_H_
