// Which house of a street lies nearest to a place?
//
//   (place, search distance, street [, unused]) -> a candidate, or nothing
//
// The houses of the street's range are laid out along its line, evenly and with the offsets of
// street_settings.h. The fields "FromField", "ToField", "SideField" and "ParityField" of the
// definition say where the street has its range. The new candidate has the properties "House",
// "Pct_along" (0 to 1), "Distance", "X" and "Y", and the street as its related object.
//
// GenerateHousesFromRange_QRN also lays out ranges whose ends differ in two or more groups, as 1-1
// to 3-20, and nothing for a single number.
#ifndef ENGINE_PLUGINS_GENERATE_HOUSES_FROM_RANGE_H_
#define ENGINE_PLUGINS_GENERATE_HOUSES_FROM_RANGE_H_

#include <cmath>

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/house_number.h"
#include "engine/plugins/street_settings.h"

namespace Vrel {

struct IFields;

class GenerateHousesFromRange : public BasePlugin<INearbyPluginMethod> {
 public:
  double GetReach() override { return std::abs(settings_.offsets.side); }

 protected:
  // The houses of a range by number: 12-100 to 12-198 are the numbers 100 to 198 with the prefix
  // "12-". Both 0: no houses.
  struct Houses {
    int32_t first = 0;
    int32_t last = 0;
    String prefix;
    String suffix;
    bool are_letters = false;
    std::optional<HouseRange> range;  // the numbers are places in it

    String At(int32_t number) const;
  };

  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

  virtual Houses ReadRange(const HouseNumber& from, const HouseNumber& to) const;
  // The groups in which the ends differ. False when both are one number.
  static bool ReadGroups(const HouseNumber& from, const HouseNumber& to, Houses* out);

 private:
  struct Field {
    String name;
    int32_t index = -1;
  };
  void FindFields(IFields* fields);
  // Whether a house on this line, or at this point, may be so near. Beyond the 180th meridian `x`
  // becomes what it is for the shape.
  bool MayBeNear(IPrimitiveShape* shape, double* x, double y, double distance) const;

  LocatorReference reference_;
  StreetOffsets settings_;
  String parity_both_ = u"B";
  Field from_, to_, side_, parity_;
};

class GenerateHousesFromRange_QRN : public GenerateHousesFromRange {
 protected:
  Houses ReadRange(const HouseNumber& from, const HouseNumber& to) const override;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_GENERATE_HOUSES_FROM_RANGE_H_
