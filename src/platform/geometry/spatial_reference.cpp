/*
 * Makes spatial references from texts, keeps the number range and resolution of their axes, and
 * copies, compares and saves them. An object without a system is the unknown reference, which
 * still has axes. The last part serves HeldReference: it stocks each thread's purses with
 * reference counts and returns what is left when the thread ends.
 */
#include "platform/geometry/spatial_reference.h"

#include <algorithm>
#include <cmath>

#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/core/saved_objects.h"
#include "platform/core/text.h"
#include "platform/core/thread_variable.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr double kSteps = 9007199254740992.0;  // 2^53: what a double counts exactly

// A span without width, or one too wide for a double, gets whole units.
double UnitsFor(double span) {
  // A span of 800 gives about 1.1e13 units. One as small as 1e-300 would overflow to infinity and
  // gets 1 as well, as does a negative one.
  double units = kSteps / span;
  return span > 0 && std::isfinite(span) && std::isfinite(units) ? units : 1;
}

// GetText gives this text for the unknown reference, so what it returns can be read back here in
// any case of letters.
bool IsUnknownText(std::u16string_view text) {
  return CompareNoCase(text, kUnknownReferenceText) == 0;
}

}  // namespace

HRESULT MakeSpatialReference(const char16_t* text, ISpatialReference** out) {
  return GuardOut(out, [&] {
    if (!text) return E_INVALIDARG;
    SystemPtr system;
    if (!IsUnknownText(text)) {
      system = FindSystem(text);
      if (!system) {
        return FailWith(E_INVALIDARG, u"There is no coordinate system %s.", text);
      }
    }
    *out = MakeObject<SpatialReference>(std::move(system)).Detach();
    return S_OK;
  });
}

ComPtr<ISpatialReference> MakeSpatialReference(const char16_t* text) {
  ComPtr<ISpatialReference> reference;
  Check(MakeSpatialReference(text, reference.Out()));
  return reference;
}

// E_INVALIDARG, which a null text gives too, becomes null; other failures are thrown.
ComPtr<ISpatialReference> FindSpatialReference(const char16_t* text) {
  ComPtr<ISpatialReference> reference;
  const HRESULT hr = MakeSpatialReference(text, reference.Out());
  if (hr != E_INVALIDARG) Check(hr);
  return reference;
}

HRESULT WellKnownText(ISpatialReference* reference, int version, BSTR* out) {
  return GuardOut(out, [&] {
    SpatialReference* known = SpatialReference::Behind(reference);
    if (!known) return E_INVALIDARG;
    std::string text = known->system() ? WellKnownText(known->system(), version) : std::string();
    // S_OK means well-known text. Otherwise the reference's own text goes out with S_FALSE, so
    // callers that need to know must look beyond success.
    if (!text.empty()) return HandOut(ToWide(text), out);
    const HRESULT hr = known->GetText(out);
    return Failed(hr) ? hr : S_FALSE;
  });
}

// A code that differs from that of the text wins if it can be found. With a text of code 4326,
// code 3857 gives a new reference, while 0, 4326 or an unreadable code gives `of_text` itself,
// with the domains set on it.
ComPtr<ISpatialReference> ChooseReference(ISpatialReference* of_text, int32_t code) {
  int32_t own_code = 0;
  if (of_text) Check(of_text->GetFactoryCode(&own_code));
  ComPtr<ISpatialReference> coded;
  if (code != 0 && code != own_code) coded = FindSpatialReference(Format(u"EPSG:%d", code).c_str());
  return coded ? coded : ComPtr<ISpatialReference>(of_text);
}

SpatialReference::SpatialReference(SystemPtr system) : system_(std::move(system)) {
  // The default range of 2e8 leaves about 4.5e7 steps to a unit; a range of 800 has 250,000 times
  // as many. z and m keep their defaults.
  if (system_ && system_->kind == kGeographic) x_ = y_ = MakeAxis(-400, 400);
}

HRESULT SpatialReference::GetText(BSTR* out) {
  return HandOut(system_ ? std::u16string_view(system_->text) : kUnknownReferenceText, out);
}

HRESULT SpatialReference::GetFactoryCode(int32_t* out) {
  return HandOut(system_ ? system_->factory_code : 0, out);
}

HRESULT SpatialReference::GetKind(int32_t* kind, double* unit_size) {
  if (!kind) return E_POINTER;
  *kind = system_ ? system_->kind : kUnknown;
  if (unit_size) *unit_size = system_ ? system_->unit_size : kDegree;
  return S_OK;
}

// ---- Domains and ranges ------------------------------------------------------------------------

SpatialReference::Axis SpatialReference::MakeAxis(double min, double max) {
  return {min, max, UnitsFor(max - min)};
}

// The upper end follows from the units: origin 0 with 1,000 units reaches about 9.007e12, which is
// 2^53 steps. Bad input leaves the axis as it was.
HRESULT SpatialReference::Axis::SetDomain(double origin, double new_units) {
  if (!std::isfinite(origin) || !std::isfinite(new_units) || new_units <= 0) return E_INVALIDARG;
  *this = {origin, origin + kSteps / new_units, new_units};
  return S_OK;
}

HRESULT SpatialReference::Axis::GetDomain(double* origin, double* out_units) const {
  if (!origin || !out_units) return E_POINTER;
  *origin = min;
  *out_units = units;
  return S_OK;
}

// Reversed or infinite ends are taken and get units of 1; not-a-numbers are refused.
HRESULT SpatialReference::Axis::SetRange(double new_min, double new_max) {
  if (std::isnan(new_min) || std::isnan(new_max)) return E_INVALIDARG;
  *this = MakeAxis(new_min, new_max);
  return S_OK;
}

HRESULT SpatialReference::Axis::GetRange(double* out_min, double* out_max) const {
  if (!out_min || !out_max) return E_POINTER;
  *out_min = min;
  *out_max = max;
  return S_OK;
}

HRESULT SpatialReference::SetXYDomain(double x_origin, double y_origin, double units) {
  // Work on copies, so that a bad y does not leave x changed.
  Axis x = x_, y = y_;
  if (Failed(x.SetDomain(x_origin, units)) || Failed(y.SetDomain(y_origin, units))) {
    return E_INVALIDARG;
  }
  x_ = x;
  y_ = y;
  return S_OK;
}

// The units of x stand for both axes, as both setters keep them equal.
HRESULT SpatialReference::GetXYDomain(double* x_origin, double* y_origin, double* units) {
  if (!x_origin || !y_origin || !units) return E_POINTER;
  *x_origin = x_.min;
  *y_origin = y_.min;
  *units = x_.units;
  return S_OK;
}

HRESULT SpatialReference::SetXYRange(double x_min, double x_max, double y_min, double y_max) {
  Axis x = x_, y = y_;
  if (Failed(x.SetRange(x_min, x_max)) || Failed(y.SetRange(y_min, y_max))) return E_INVALIDARG;
  // The wider span decides for both: with x from 0 to 100 and y from 0 to 1,000, both get 2^53 /
  // 1,000. The units of the narrower one would need more than 2^53 steps on the other axis.
  x.units = y.units = UnitsFor(std::max(x_max - x_min, y_max - y_min));
  x_ = x;
  y_ = y;
  return S_OK;
}

HRESULT SpatialReference::GetXYRange(double* x_min, double* x_max, double* y_min, double* y_max) {
  if (!x_min || !x_max || !y_min || !y_max) return E_POINTER;
  x_.GetRange(x_min, x_max);
  return y_.GetRange(y_min, y_max);
}

// ---- Copying and saving ------------------------------------------------------------------------

void SpatialReference::CopyFrom(const SpatialReference& other) {
  system_ = other.system_;
  x_ = other.x_;
  y_ = other.y_;
  z_ = other.z_;
  m_ = other.m_;
}

// Axes must match exactly, so the same system with another domain is not equal.
bool SpatialReference::Equals(const SpatialReference& other) const {
  return x_ == other.x_ && y_ == other.y_ && z_ == other.z_ && m_ == other.m_ &&
         AreEquivalent(system_, other.system_);
}

// The text, empty for the unknown reference, then min, max and units of x, y, z and m.
void SpatialReference::SaveContent(IStream* stream) const {
  Check(WriteString(stream, system_ ? std::u16string_view(system_->text) : u""));
  // LoadContent reads in this same order; change both together.
  for (const Axis* axis : {&x_, &y_, &z_, &m_}) {
    for (double number : {axis->min, axis->max, axis->units}) SaveNumber(stream, number);
  }
}

void SpatialReference::LoadContent(IStream* stream) {
  String text;
  Check(ReadString(stream, &text));
  for (Axis* axis : {&x_, &y_, &z_, &m_}) {
    for (double* number : {&axis->min, &axis->max, &axis->units}) {
      *number = LoadNumber<double>(stream);
    }
  }
  // All numbers are read before this return, so the stream stands behind the object even for the
  // unknown reference. The system is left alone, which is right for a new object, where it is
  // null.
  if (text.empty()) return;
  system_ = FindSystem(text);
  if (!system_) throw StatusError{E_FAIL};
}

// ---- Counts dealt out by the thread ------------------------------------------------------------

THREAD_VARIABLE HeldReference::Purse HeldReference::purses_[2] = {};
// Index of the purse to refill next.
static THREAD_VARIABLE int oldest_purse = 0;
static THREAD_VARIABLE bool is_thread_ending = false;

struct HeldReference::PurseReturn {
  ~PurseReturn() {
    // Set before the purses are emptied: a purse filled after that would never be returned. From
    // then on Fetch adds single counts, and Give finds no purse and releases directly.
    is_thread_ending = true;
    for (Purse& purse : purses_) Replace(&purse, {});
  }
  static void Replace(Purse* purse, Purse next) {
    // The purse gets its new content first, because dropping the old counts may destroy the old
    // reference, and the purse must not point to it then.
    Purse old = std::exchange(*purse, next);
    if (old.reference) old.reference->DropReferences(old.count);
  }
};

// Take comes here when no purse has the reference or its purse is down to the last count. Of 1,024
// new counts one goes to the caller and 1,023 to the purse, so a purse with 1 then holds 1,024.
void HeldReference::Fetch(Purse* purse, SpatialReference* reference) {
  if (is_thread_ending) {
    reference->AddRef();
    return;
  }
  // Constructed when a thread first gets here, which makes its destructor run at the thread's end.
  // The check above must stay in front, as the object cannot be used once destroyed.
  static thread_local PurseReturn at_thread_end;
  reference->AddReferences(kFetched);
  if (purse) {
    purse->count += kFetched - 1;
  } else {
    at_thread_end.Replace(&purses_[oldest_purse], {reference, kFetched - 1});
    // The two take turns by when they were filled, not by last use: after A and B, C replaces A,
    // and the next newcomer replaces B.
    oldest_purse = 1 - oldest_purse;
  }
}

static const ClassRows class_rows = {{kSpatialReferenceClass, CreateComponent<SpatialReference>}};

}  // namespace Vrel
