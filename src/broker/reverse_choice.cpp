// Whom the broker asks for the address of a place: the participants of the categories that the
// request names, and of those only the ones whose own area is near.
#include <algorithm>

#include "broker/broker_composite_locator.h"
#include "locators/base/category_support.h"
#include "module/values/properties.h"
#include "module/values/units.h"

namespace Vrel {

struct BrokerCompositeLocator::NearPlace {
  std::array<double, 2> point = {};
  double distance = -1;  // none yet
  LocatorRatingList locators;
};

ChosenParticipants BrokerCompositeLocator::SelectParticipants(IPropertySet* options,
                                                              LocationTest* is_near) {
  *is_near = [this, options, last = NearPlace()](const WL& participant, IPoint* place) mutable {
    return IsNear(participant, place, options, &last);
  };
  if (settings_.categories.empty()) return ParticipantsForRequest(options);
  const StringArray categories = ReadWantedCategories(options);
  std::set<int32_t> classes;
  if (!ReadCategoryClasses(categories, &classes)) return {};
  // Also the address of a house names its town.
  const bool wants_town = classes.contains(kPopulatedPlaces);
  const auto knows_towns = [](const WL& participant) {
    return KindOf(participant) == kOrdinary ||
           (participant.flags.gazetteer && participant.flags.use_in_batch);
  };
  // Coordinates are known everywhere.
  if (classes.contains(kCoordinateSystems)) *is_near = {};
  ChosenParticipants chosen;
  for (const auto& participant : Current().participants) {
    if (categories.empty() || Serves(*participant, classes) ||
        (wants_town && knows_towns(*participant))) {
      chosen.push_back({participant.get()});
    }
  }
  return chosen;
}

bool BrokerCompositeLocator::IsNear(const WL& participant, IPoint* point, IPropertySet* options,
                                    NearPlace* last) {
  std::array<double, 2> place;
  double distance;
  int32_t units = static_cast<int32_t>(DistanceUnit::kMeters);
  MapUnit map_unit;
  Check(point->GetXY(&place[0], &place[1]));
  // Without a distance of the request the participant has the broker's, if there is one, or its own.
  const auto settings = participant.locator.As<IReverseGeocodingProperties>();
  const bool is_given =
      options && Succeeded(GetPropertyAsDouble(options, u"searchDistance", &distance));
  if (!is_given && (!settings || Failed(settings->GetReverseDistance(&distance)) ||
                    Failed(settings->GetReverseDistanceUnits(&units)))) {
    Check(GetReverseDistance(&distance));
    Check(GetReverseDistanceUnits(&units));
  }
  Check(GetSpatialReferenceInfo(participant.spatial_reference.Get(), &map_unit));
  distance = DistanceToMapUnits(distance, static_cast<DistanceUnit>(units), map_unit);

  if (last->point != place || last->distance != distance) {
    *last = {
        place, distance,
        AskForRatings({.kind = SharedRequestRow::kPoint, .point = place, .distance = distance})};
  }
  return std::ranges::any_of(last->locators, [&](const LocatorRating& each) {
    return CompareNoCase(each.name, participant.name) == 0;
  });
}

}  // namespace Vrel
