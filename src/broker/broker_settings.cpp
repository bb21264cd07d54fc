#include "broker/broker_settings.h"

#include "locators/base/category_support.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"

namespace Vrel {

HRESULT ReadAddressTypePriorities(const StringArray& entries, AddressTypeRanks* out) {
  return Guard([&] {
    AddressTypeRanks ranks;
    int32_t priority = static_cast<int32_t>(entries.size());
    for (const String& entry : entries) {
      const StringArray parts = DelimitedList(entry, u",", /*trim=*/true, /*drop_empty=*/false);
      if (parts.empty() || parts.size() > 2) return E_FAIL;
      AddressTypeRank rank = {priority--};
      if (parts.size() == 2 && !parts[1].empty()) {
        std::u16string_view rest;
        rank.number = ToNumber<int32_t>(std::u16string_view(parts[1]), &rest);
        if (!rest.empty()) return E_FAIL;
      }
      ranks[parts[0]] = rank;
    }
    out->swap(ranks);
    return S_OK;
  });
}

void ReadCategoryNames(IPropertySet* properties, CategoryClasses* out) {
  static constexpr struct {
    const char16_t* key;
    CategoryClass category_class;
  } kKeys[] = {
      {u"Category.Address", kAddresses},
      {u"Category.Postal", kPostalAreas},
      {u"Category.PopulatedPlace", kPopulatedPlaces},
      {u"Category.POI", kPointsOfInterest},
      {u"Category.CoordinateSystems", kCoordinateSystems},
  };
  out->clear();
  for (const auto& [key, category_class] : kKeys) {
    StringArray values;
    if (Failed(GetPropertyStrings(properties, key, &values))) continue;
    for (const String& value : values) {
      for (const String& name : NormalizeCategoryList(value)) (*out)[name] = category_class;
    }
  }
}

}  // namespace Vrel
