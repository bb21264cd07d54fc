/*
 * Converts single field values between variants and the cells of an SQLite row. Reading goes
 * through ValueFromCell, which chooses first by what the file holds and then by the column's type,
 * since a cell may hold another kind than its column declares. Writing goes through CellFromValue
 * and then BindCell. Numbers travel inside the cell; texts and blobs are appended to one shared
 * byte string, and the cell keeps just offset and size. Offsets stay right when that string grows
 * and moves, so BindCell needs the same string, with its earlier bytes unchanged.
 */
#include "platform/data/cells.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <limits>
#include <optional>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/arrays.h"
#include "platform/data/stored_shape.h"

namespace Vrel {

// ---- Reading -----------------------------------------------------------------------------------

namespace {

template <class T>
bool Fits(int64_t number) {
  return number >= std::numeric_limits<T>::min() && number <= std::numeric_limits<T>::max();
}

HRESULT TextValue(std::string_view bytes, VARIANT* out) {
  out->bstrVal = TextFromStored(bytes);
  // The kind is set after the text is made, so a throw in between leaves no variant that claims a
  // BSTR it does not have.
  out->vt = VT_BSTR;
  return S_OK;
}

// Of the field's kind, or of one that has room for the number.
Variant IntegerValue(int32_t type, int64_t number) {
  if (type == kFieldText) return ToWide(std::to_string(number));
  if (type == kFieldFloat) return static_cast<float>(number);
  if (type == kFieldDouble) {
    // A double cannot hold every large whole number: 9007199254740993 would come back as
    // 9007199254740992. Such numbers go out as 64-bit integers instead.
    const bool is_exact = number <= kMostExactInteger && number >= -kMostExactInteger;
    if (is_exact) return static_cast<double>(number);
    return number;
  }
  // The kind widens as needed: 40000 in a 16-bit column comes out as 32 bits, 3000000000 as 64
  // bits.
  if (type == kFieldInt16 && Fits<int16_t>(number)) return static_cast<int16_t>(number);
  if (Fits<int32_t>(number)) return static_cast<int32_t>(number);
  return number;
}

// Only float and text columns change the kind. A 2.5 found in an integer column comes out as the
// double it is, not rounded.
HRESULT RealValue(int32_t type, double number, VARIANT* out) {
  out->vt = VT_R8;
  out->dblVal = number;
  if (type == kFieldFloat) {
    out->vt = VT_R4;
    out->fltVal = static_cast<float>(number);
  } else if (type == kFieldText) {
    return VariantChangeType(out, out, VT_BSTR);
  }
  return S_OK;
}

// How many minutes a zone is before the time of Greenwich: "Z", "-05:00", "+0130", "+01".
std::optional<int> ReadZone(std::string_view text) {
  if (text.empty() || text == "Z") return 0;
  // Zeroed so that missing minutes count as 0: "+01" gives 60.
  int digits[4] = {}, count = 0;
  for (char c : text.substr(1)) {
    // A colon is accepted after the hours only; anywhere else it fails as a non-digit.
    if (c == ':' && count == 2) continue;
    if (c < '0' || c > '9' || count == 4) return {};
    digits[count++] = c - '0';
  }
  if ((text[0] != '+' && text[0] != '-') || (count != 2 && count != 4)) return {};
  // "-05:30" gives 5 * 60 + 30 = 330, returned as -330.
  const int minutes = (digits[0] * 10 + digits[1]) * 60 + digits[2] * 10 + digits[3];
  return text[0] == '+' ? minutes : -minutes;
}

// "2024-02-29", "2024-02-29T12:00:00.000Z", also with a blank for the T, without fraction or Z and
// with another zone, whose time becomes that of Greenwich.
bool DateValue(std::string_view text, VARIANT* out) {
  constexpr size_t kSeconds = 19;  // how much of it the conversion knows
  // Declared out here because `text` may point into it until the conversion at the end.
  std::string moved;
  if (text.size() > kSeconds) {
    // Skips the fraction, if there is one: in "2024-02-29T12:00:00.000Z" the search starts at 20
    // and stops at 23, the "Z". When nothing follows the digits, the minimum below leaves an empty
    // zone.
    size_t end = text.find_first_not_of("0123456789", kSeconds + (text[kSeconds] == '.'));
    const std::optional<int> zone = ReadZone(text.substr(std::min(end, text.size())));
    if (!zone) return false;
    text = text.substr(0, kSeconds);
    std::tm time{};
    if (*zone != 0) {
      moved = text;
      // `%*c` passes over the T or the blank. All six numbers must be there.
      if (std::sscanf(moved.c_str(), "%4d-%2d-%2d%*c%2d:%2d:%2d", &time.tm_year, &time.tm_mon,
                      &time.tm_mday, &time.tm_hour, &time.tm_min, &time.tm_sec) != 6) {
        return false;
      }
      // std::tm counts years from 1900 and months from 0.
      time.tm_year -= 1900;
      time.tm_mon -= 1;
      // "2024-03-01T00:30:00+01:00" gets minute 30 - 60 = -30, which timegm turns into 23:30 on
      // February 29.
      time.tm_min -= *zone;
      timegm(&time);  // carries the minutes into hours and days
      // One unit more for the zero that strftime writes; its result does not count that zero, so
      // the second resize drops it.
      moved.resize(kSeconds + 1);
      moved.resize(std::strftime(moved.data(), moved.size(), "%Y-%m-%dT%H:%M:%S", &time));
      text = moved;
    }
  }
  Variant date{ToWide(text)};
  return Succeeded(VariantChangeType(out, &date.Get(), VT_DATE));
}

}  // namespace

HRESULT ValueFromCell(const Column& column, const Cell& cell, const char* bytes, VARIANT* out) {
  // Old content of `out` is not freed. An early error return leaves VT_EMPTY.
  VariantInit(out);
  switch (cell.kind) {
    case Cell::kNull:
      out->vt = VT_NULL;
      return S_OK;
    case Cell::kInteger:
      *out = IntegerValue(column.type, cell.integer).Detach();
      return S_OK;
    case Cell::kReal:
      if (!std::isfinite(cell.real)) {  // SQLite itself stores what is no number so
        out->vt = VT_NULL;
        return S_OK;
      }
      return RealValue(column.type, cell.real, out);
    case Cell::kText: {
      std::string_view text(bytes + cell.offset, cell.size);
      // A text that is no date is still handed out, as text.
      if (column.type == kFieldDate && DateValue(text, out)) return S_OK;
      return TextValue(text, out);
    }
    case Cell::kBlob: {
      std::string_view blob(bytes + cell.offset, cell.size);
      ComPtr<IGeometry> shape;
      if (column.type == kFieldGeometry) {
        HRESULT hr = ShapeFromStored(blob, column.reference.Get(), shape.Out());
        if (Failed(hr)) return hr;
        // Detach passes the reference on to the variant; the kind follows below, once there is an
        // object.
        out->punkVal = shape.Detach();
      } else if (column.type == kFieldBinary) {
        out->punkVal = NewMemoryBlob(blob.data(), cell.size).Detach();
      } else {
        return TextValue(blob, out);  // some programs write texts so
      }
      out->vt = VT_UNKNOWN;
      return S_OK;
    }
    default:
      return S_OK;  // absent: VT_EMPTY
  }
}

// ---- Writing -----------------------------------------------------------------------------------

namespace {

void PutBytes(Cell::Kind kind, size_t offset, const std::string& bytes, Cell* cell) {
  // The cell takes everything from `offset` to the end, so this must run before the next cell
  // appends. With 10 bytes there before and 5 added, offset is 10 and size 5.
  if (bytes.size() - offset > UINT32_MAX) throw StatusError{E_INVALIDARG};
  cell->kind = kind;
  cell->offset = offset;
  cell->size = static_cast<uint32_t>(bytes.size() - offset);
}

// What a value that was never given becomes in a column that refuses null, where it is no text or
// number.
ComPtr<IUnknown> EmptyObject(const Column& column) {
  if (column.type == kFieldGeometry) return CreateObject<IUnknown>(kPointClass);
  return NewMemoryBlob(nullptr, 0);
}

// A whole number, exactly: a real one has no room for all its digits. False for any other value.
bool LongFromValue(const VARIANT& value, int64_t* out) {
  Variant whole;
  if (value.vt == VT_R4 || value.vt == VT_R8) {
    const double number = value.vt == VT_R4 ? value.fltVal : value.dblVal;
    // 3.0 passes and 2.5 does not.
    if (number != std::nearbyint(number)) return false;  // "not a number" too
  } else if (value.vt == VT_BSTR) {
    std::u16string_view text = Trim({value.bstrVal, SysStringLen(value.bstrVal)});
    // Only digits after an optional minus: "1.5" or "1e3" must not be rounded or expanded into a
    // whole number. An empty text passes this test and is left to the conversion.
    if (text.starts_with(u'-')) text.remove_prefix(1);
    if (!std::ranges::all_of(text, IsDigit)) return false;
  } else if (value.vt == VT_DATE) {
    return false;
  }
  // Also fails for numbers beyond 64 bits.
  if (Failed(VariantChangeType(whole.Out(), &value, VT_I8))) return false;
  *out = whole.Get().llVal;
  return true;
}

}  // namespace

// Returns true only when a shape was written that has bounds, which are then in `bounds`; each
// other kind of value returns false, null included. Throws StatusError for a value that the column
// cannot take.
bool CellFromValue(const Column& column, const VARIANT& value, Cell* cell, std::string* bytes,
                   Bounds* bounds) {
  size_t offset = bytes->size();
  cell->kind = Cell::kNull;
  // Null gives a null cell even in a column that refuses null. A value never given does so only
  // where null is allowed; elsewhere it goes on and becomes 0, an empty text or an empty object.
  if (value.vt == VT_NULL || (value.vt == VT_EMPTY && column.nullable)) return false;

  uint16_t kind = VariantTypeOfField(column.type);
  if (kind == VT_UNKNOWN) {
    ComPtr<IUnknown> object =
        value.vt == VT_EMPTY ? EmptyObject(column)
                             : ComPtr<IUnknown>(value.vt == VT_UNKNOWN ? value.punkVal : nullptr);
    // A null object counts as null. A number or a text in an object column does not, and goes on
    // to the type check.
    if (!object && value.vt == VT_UNKNOWN) return false;
    if (column.type == kFieldGeometry) {
      ComPtr<IGeometry> shape = object.As<IGeometry>();
      if (!shape) throw StatusError{DISP_E_TYPEMISMATCH};
      bool has_bounds = AppendStoredShape(column, shape.Get(), bytes, bounds);
      PutBytes(Cell::kBlob, offset, *bytes, cell);
      return has_bounds;
    }
    ComPtr<IMemoryBlob> blob = object.As<IMemoryBlob>();
    const uint8_t* content = nullptr;
    uint32_t size = 0;
    if (!blob) throw StatusError{DISP_E_TYPEMISMATCH};
    Check(blob->GetBytes(&content, &size));
    // An empty blob hands out a null pointer, which must not reach append.
    if (size) bytes->append(reinterpret_cast<const char*>(content), size);
    PutBytes(Cell::kBlob, offset, *bytes, cell);
    return false;
  }

  // These columns show a double or a text outside but keep whole numbers as 64-bit integers, so a
  // whole value skips the conversion below and keeps all its digits. Another number in a double
  // column goes on and is stored as a real one.
  if (column.is_long && (kind == VT_R8 || kind == VT_BSTR)) {
    if (LongFromValue(value, &cell->integer)) {
      cell->kind = Cell::kInteger;
      return false;
    }
    if (kind == VT_BSTR) {  // only read as a text: the file has room for numbers
      const bool is_empty = value.vt == VT_BSTR && SysStringLen(value.bstrVal) == 0;
      // The cell is still null from the start of the function.
      if (is_empty && column.nullable) return false;
      throw StatusError{DISP_E_TYPEMISMATCH};
    }
  }

  Variant converted;
  // Points at the caller's value, or at the converted copy, which has to live until the switch is
  // done.
  const VARIANT* written = &value;
  if (value.vt != kind) {
    Check(VariantChangeType(converted.Out(), &value, kind));
    written = &converted.Get();
  }
  switch (kind) {
    case VT_I2:
      cell->kind = Cell::kInteger;
      // A true that arrives as -1 is stored as 1.
      cell->integer = column.is_flag ? written->iVal != 0 : written->iVal;
      break;
    case VT_I4:
      cell->kind = Cell::kInteger;
      cell->integer = written->lVal;
      break;
    case VT_R4:
      cell->kind = Cell::kReal;
      cell->real = written->fltVal;
      break;
    case VT_R8:
      cell->kind = Cell::kReal;
      cell->real = written->dblVal;
      break;
    case VT_DATE: {
      constexpr size_t kDay = 10;
      Variant text;
      Check(VariantChangeType(text.Out(), written, VT_BSTR));
      // Relies on the conversion giving "2024-02-29T12:00:00": a day column keeps the first 10
      // units, others get the fraction and the "Z" that DateValue reads back.
      AppendStoredText({text.Get().bstrVal, SysStringLen(text.Get().bstrVal)}, bytes);
      if (column.is_day) {
        bytes->resize(offset + kDay);
      } else {
        *bytes += ".000Z";
      }
      PutBytes(Cell::kText, offset, *bytes, cell);
      break;
    }
    case VT_BSTR:
      AppendStoredText({written->bstrVal, SysStringLen(written->bstrVal)}, bytes);
      PutBytes(Cell::kText, offset, *bytes, cell);
      break;
    default:
      throw StatusError{E_FAIL};
  }
  return false;
}

// Take `bytes` after the last CellFromValue call, since appending may move the string. Absent
// cells are bound as null, like null ones.
void BindCell(Statement& statement, int at, const Cell& cell, const char* bytes) {
  switch (cell.kind) {
    case Cell::kInteger:
      return statement.Bind(at, cell.integer);
    case Cell::kReal:
      return statement.Bind(at, cell.real);
    case Cell::kText:
      return statement.Bind(at, std::string_view(bytes + cell.offset, cell.size));
    case Cell::kBlob:
      return statement.BindBlob(at, {bytes + cell.offset, cell.size});
    default:
      return statement.BindNull(at);
  }
}

}  // namespace Vrel
