// Positions as people write them: grid references and angles.
#include <GeographicLib/DMS.hpp>
#include <GeographicLib/MGRS.hpp>
#include <GeographicLib/UTMUPS.hpp>

#include "platform/core/text.h"
#include "platform/core/values.h"
#include "platform/geometry/shape.h"

namespace Vrel {

namespace {

using GeographicLib::DMS;
using GeographicLib::GeographicErr;
using GeographicLib::MGRS;
using GeographicLib::UTMUPS;

HeldReference Wgs84() {
  return HeldReference(MakeObject<SpatialReference>(FindSystem(kWgs84Text)).Get());
}

// A position from one reference into another; one that is missing or unknown leaves it alone.
void ProjectPosition(Position* position, const HeldReference& from, ISpatialReference* to) {
  ComPtr<IPoint> point = MakePoint(*position, from);
  Check(point->Project(to));
  Check(point->GetXY(&position->x, &position->y));
}

const HeldReference& ReferenceOf(IPoint* point) {
  const Shape* shape = Shape::Behind(point);
  return shape->reference();
}

// GeographicLib reads beyond its arrays when a colon comes after the seconds.
bool EndsWithSeconds(std::string_view angle) {
  int parts = 0;  // 1: degrees, 2: minutes, 3: seconds are read
  for (char sign : angle) {
    if (sign == ':' && parts++ == 3) return false;
    if (sign == 'd') parts = 1;
    if (sign == '\'') parts = 2;
    if (sign == '"') parts = 3;
  }
  return true;
}

// The text of an angle in the few characters that GeographicLib needs; it would also take sums like
// "8-3". Empty when there is any other character.
std::string PlainAngle(std::u16string_view text) {
  std::string plain;
  bool is_divided = false;
  auto is_numeric = [](char16_t unit) { return IsDigit(unit) || unit == u'.'; };
  for (char16_t unit : Trim(text)) {
    if (unit == u',') unit = u'.';  // as in French
    if (IsSpace(unit)) {
      is_divided = true;
      continue;
    }
    char sign;
    if (is_divided && is_numeric(unit) && is_numeric(plain.back())) plain += ':';
    if (IsDigit(unit)) {
      sign = static_cast<char>(unit);
    } else if (std::u16string_view(u"dD°º˚").find(unit) != std::u16string_view::npos) {
      sign = 'd';
    } else if (std::u16string_view(u"'′’´").find(unit) != std::u16string_view::npos) {
      sign = '\'';
    } else if (std::u16string_view(u"\"″”").find(unit) != std::u16string_view::npos) {
      sign = '"';
    } else if (std::u16string_view(u".:NSEWnsew").find(unit) != std::u16string_view::npos ||
               (plain.empty() && (unit == u'+' || unit == u'-'))) {
      sign = static_cast<char>(unit);
    } else {
      return {};
    }
    if (sign == '\'' && plain.ends_with('\'')) {
      plain.back() = '"';  // written as two
    } else {
      plain += sign;
    }
    is_divided = false;
  }
  return EndsWithSeconds(plain) ? plain : std::string();
}

}  // namespace

HRESULT GridReferenceFromPoint(IPoint* point, BSTR* out) {
  return GuardOut(out, [&] {
    if (!point) return E_INVALIDARG;
    Position position;
    Check(point->GetXY(&position.x, &position.y));
    ProjectPosition(&position, ReferenceOf(point), Wgs84().Get());
    // Latitude 84 itself still belongs to the zones.
    int zone;
    bool is_north;
    double x, y;
    UTMUPS::Forward(position.y, position.x, zone, is_north, x, y,
                    position.y == 84 ? UTMUPS::UTM : UTMUPS::STANDARD);
    std::string text;
    MGRS::Forward(zone, is_north, x, y, position.y, 5, text);
    return HandOut(ToWide(text), out);
  });
}

HRESULT PointFromGridReference(const char16_t* text, IPoint* point) {
  if (!text || !point) return E_INVALIDARG;
  return Guard([&] {
    Position position;
    try {
      int zone, digits;
      bool is_north;
      double x, y;
      MGRS::Reverse(ToUtf8(text), zone, is_north, x, y, digits);
      // Neither "INVALID" nor a zone alone is a position.
      if (zone == UTMUPS::INVALID || digits < 0) return E_INVALIDARG;
      UTMUPS::Reverse(zone, is_north, x, y, position.y, position.x);
    } catch (const GeographicErr&) {
      return E_INVALIDARG;
    }
    ProjectPosition(&position, Wgs84(), ReferenceOf(point).Get());
    return point->SetXY(position.x, position.y);
  });
}

HRESULT ParseAngle(const char16_t* text, bool is_latitude, double* degrees) {
  if (!degrees) return E_POINTER;
  if (!text) return E_INVALIDARG;
  return Guard([&] {
    std::string plain = PlainAngle(text);
    if (plain.empty()) return E_INVALIDARG;
    try {
      DMS::flag letter;
      double angle = DMS::Decode(plain, letter);
      bool is_signed = plain[0] == '+' || plain[0] == '-';
      bool fits = letter == DMS::NONE ||
                  (!is_signed && letter == (is_latitude ? DMS::LATITUDE : DMS::LONGITUDE));
      if (!fits || !std::isfinite(angle)) return E_INVALIDARG;
      *degrees = angle;
      return S_OK;
    } catch (const GeographicErr&) {
      return E_INVALIDARG;
    }
  });
}

}  // namespace Vrel
