// How well a house number fits the range of a street side, and where on it the house stands.
//
//   HouseMatcher houses;
//   const HouseFit fit = houses.Match(u"150", u"100", u"198");           // 1, 0.51, "150"
#ifndef CLASSIC_ENGINE_HOUSE_MATCHER_H_
#define CLASSIC_ENGINE_HOUSE_MATCHER_H_

#include "interfaces/engine/plugins/plugin_method.h"
#include "platform/core/text.h"
#include "platform/data/property_set.h"

namespace Vrel {

struct HouseFit {
  double score = 0;     // 0 to 1
  double position = 0;  // from 0, at the first number, to 1
  String house;         // the number of the range that it stands for
};

class HouseMatcher {
 public:
  HouseMatcher();
  HouseFit Match(const String& house, const String& from, const String& to);

 private:
  ComPtr<IPluginMethod> method_;
  ComPtr<IPropertySet> results_;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_HOUSE_MATCHER_H_
