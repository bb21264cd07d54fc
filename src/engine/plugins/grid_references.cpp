#include "engine/plugins/grid_references.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "engine/plugins/candidate.h"
#include "module/shapes/wgs84.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/units.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/geoprocessing/host_objects.h"

namespace Vrel {

namespace {

constexpr size_t kDigits = 5;  // of easting and of northing: down to the meter

constinit std::mutex last_reference_lock;
String last_reference;  // empty before the first one

}  // namespace

void CreatePointMGRS::ReadParameters(IPropertySet* set) {
  const auto require = [](HRESULT hr, const char16_t* name) {
    if (Succeeded(hr)) return;
    throw StatusError{FailWith(hr, u"The method CreatePointMGRS needs the setting %s.", name)};
  };
  wgs84_ = CreateWgs84SpatialReference();
  option_ = 0;
  configured_ = {};
  require(GetPropertyAsLong(set, u"GZDand100kmIDOption", &option_), u"GZDand100kmIDOption");
  String designation;
  require(GetPropertyAsString(set, u"GZDDefaultValue", &designation), u"GZDDefaultValue");
  if (designation.size() >= 3) {
    configured_.zone = designation.substr(0, 2);
    configured_.band = designation[2];
  }
  GetPropertyAsString(set, u"HundredKmIDDefaultValue", &configured_.square, u"AA");
  bool write_coordinates = false;  // required, though its value is not used
  require(GetPropertyAsBool(set, u"WriteXYCoordFields", &write_coordinates), u"WriteXYCoordFields");
}

// ---- The square --------------------------------------------------------------------------------

CreatePointMGRS::GridSquare CreatePointMGRS::SquareOf(std::u16string_view reference) {
  const size_t zone = !reference.empty() && IsDigit(reference[0]) ? 2 : 0;
  if (reference.size() < zone + 3) return {};
  return {String(reference.substr(0, zone)), String(reference.substr(zone, 1)),
          String(reference.substr(zone + 1, 2))};
}

CreatePointMGRS::GridSquare CreatePointMGRS::FindDefaultSquare() const {
  if (option_ == 0) {
    const auto position = CreateObject<IDefaultPosition>(kDefaultPositionClass);
    ComPtr<IPoint> place, point;
    double x = 0, y = 0;
    BString reference;
    if (!position || Failed(position->GetPoint(place.Out())) || !place ||
        Failed(place->GetXY(&x, &y))) {
      return {};
    }
    Check(CreateInstance(kPointClass, point.Out()));
    Check(point->SetXY(x, y));
    GridReferenceFromPoint(point.Get(), reference.Out());
    return SquareOf(reference);
  }
  if (option_ == 1) return configured_;
  if (option_ == 2) {
    const std::lock_guard lock(last_reference_lock);
    // Without a last one the request must name the square itself.
    return last_reference.empty() ? GridSquare{.square = u""} : SquareOf(last_reference);
  }
  return {};
}

// ---- The place ---------------------------------------------------------------------------------

ComPtr<IPoint> CreatePointMGRS::Locate(const String& reference) const {
  ComPtr<IPoint> point;
  Check(CreateInstance(kPointClass, point.Out()));
  Check(point->SetSpatialReference(wgs84_.Get()));
  const HRESULT hr = PointFromGridReference(reference.c_str(), point.Get());
  if (hr == E_INVALIDARG) return {};
  Check(hr);
  return point;
}

void CreatePointMGRS::MeasureStep(const String& reference, IPoint* place, const size_t* precision,
                                  double* width, double* height) const {
  double x = 0, y = 0;
  Check(place->GetXY(&x, &y));
  *width = *height = 0;
  // The next place up or down may lie beyond the last digit, or beyond the border of the zone.
  for (int steps : {0, 1, 2, 3}) {
    String next = reference;
    char16_t& easting = next[next.size() - 2 * kDigits + precision[0] - 1];
    char16_t& northing = next[next.size() - kDigits + precision[1] - 1];
    easting += steps & 2 ? -1 : 1;
    northing += steps & 1 ? -1 : 1;
    if (!IsDigit(easting) || !IsDigit(northing)) continue;
    const ComPtr<IPoint> other = Locate(next);
    if (!other) continue;
    double other_x = 0, other_y = 0;
    Check(other->GetXY(&other_x, &other_y));
    *width = std::abs(NormalizeLongitude(other_x - x));
    *height = std::abs(other_y - y);
    return;
  }
}

void CreatePointMGRS::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(0, 4, E_INVALIDARG);
  const int32_t count = arguments.count();
  const String text = arguments.Text(count - 1);
  GridSquare square = FindDefaultSquare();
  if (count >= 2) square.square = arguments.Text(count - 2);
  if (count >= 3) square.band = arguments.Text(count - 3);
  if (count == 4) {
    const String zone = arguments.Text(0);
    square.zone = zone == u"_UPS_" ? std::u16string_view() : Trim(zone);
    if (square.zone.size() == 1) square.zone.insert(0, 1, u'0');
  }

  String digits(Trim(text));
  if (digits.size() < 2) throw StatusError{S_FALSE};  // no reference, and no failure
  const auto space = std::find_if(digits.begin(), digits.end(), IsSpace);
  const bool is_divided = space != digits.end();
  String halves[2] = {{digits.begin(), space}, {space, digits.end()}};
  if (!is_divided) {
    if (digits.size() % 2) digits += u'0';
    halves[0] = digits.substr(0, digits.size() / 2);
    halves[1] = digits.substr(digits.size() / 2);
  }
  String reference = square.zone + square.band + square.square;
  size_t precision[2];
  for (int i : {0, 1}) {
    std::erase_if(halves[i], IsSpace);
    precision[i] = std::min(halves[i].size(), kDigits);
    halves[i].resize(kDigits, u'0');
    reference += halves[i];
  }
  std::erase_if(reference, IsSpace);
  MakeUpper(&reference);

  const ComPtr<IPoint> place = Locate(reference);
  if (!place) throw StatusError{E_INVALIDARG};
  double x = 0, y = 0, width = 0, height = 0;
  Check(place->GetXY(&x, &y));
  MeasureStep(reference, place.Get(), precision, &width, &height);
  {
    const std::lock_guard lock(last_reference_lock);
    last_reference = reference;
  }
  const auto candidate = MakeObject<Candidate>();
  candidate->geometry = place;
  candidate->match_address = reference;
  candidate->score = 1;
  const std::pair<const char16_t*, double> extent[] = {
      {u"Xmin", x - width}, {u"Ymin", y - height}, {u"Xmax", x + width}, {u"Ymax", y + height}};
  for (auto [name, bound] : extent) Check(candidate->SetProperty(name, Variant(bound)));
  *out = candidate.As<ICandidate>();
}

void ReverseMGRS::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(2, 2);
  const ComPtr<IPoint> point = ObjectOf<IPoint>(arguments[0]);
  if (!point) throw StatusError{E_FAIL};
  BString reference;
  const auto candidate = MakeObject<Candidate>();
  Check(CloneAs(point.Get(), candidate->geometry.Out()));
  Check(GridReferenceFromPoint(point.Get(), reference.Out()));
  Check(candidate->SetProperty(u"MGRS", Variant(reference)));
  *out = candidate.As<ICandidate>();
}

}  // namespace Vrel
