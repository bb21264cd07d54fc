// Where a host takes the answers of a batch when it has no table for them.
#ifndef TESTS_COMPOSITE_ANSWERED_H_
#define TESTS_COMPOSITE_ANSWERED_H_

#include <functional>
#include <string>
#include <vector>

#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// "10.000000 48.000000", nothing for no place.
inline std::string ShowPlace(const VARIANT& shape) {
  const auto point = ObjectOf<IPoint>(shape);
  double x = 0, y = 0;
  if (!point || Failed(point->GetXY(&x, &y))) return "";
  return ToUtf8(Format(u"%.6f %.6f", x, y));
}

// Where a host takes the answers: shows each row as a text, and can refuse it.
class Answered final : public ComObject<IRowSink, ICursor> {
 public:
  // Without names all values are shown, and behind them the last one as a place.
  explicit Answered(ComPtr<IFields> fields, std::vector<const char16_t*> names = {})
      : fields_(std::move(fields)), names_(std::move(names)) {}
  std::vector<std::string> rows;
  // Index of the first row to refuse; SIZE_MAX refuses none. A refused row is not stored, so the
  // count stays and each later row is refused as well.
  size_t refuse_at = SIZE_MAX;
  HRESULT flush = S_OK;
  // Runs after the row has been added and before InsertRow returns. It can look at rows.size(),
  // cancel, or hold the batch up by taking its time.
  std::function<void()> on_row = [] {};

  HRESULT NewRowBuffer(IRowBuffer** out) override {
    int32_t count = 0;
    fields_->GetCount(&count);
    return MakeObject<Buffer>(fields_, count).CopyTo(out);
  }
  // The sink is its own cursor, so that all inserted rows end up in `rows`.
  HRESULT OpenInsertCursor(ICursor** out) override { return ComPtr<ICursor>(this).CopyTo(out); }
  HRESULT GetTable(ITable**) override { return E_NOTIMPL; }
  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return fields_->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT NextRow(IRow**) override { return E_NOTIMPL; }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer* row, VARIANT*) override {
    if (rows.size() == refuse_at) return E_ACCESSDENIED;
    std::string text;
    // The cast is not checked: a row has to come from NewRowBuffer.
    std::vector<Variant>& values = static_cast<Buffer*>(row)->values;
    for (const char16_t* name : names_) {
      // The space depends on the text so far, so empty values at the front leave none: "" and "M"
      // give "M".
      text += (text.empty() ? "" : " ") +
              ToUtf8(VariantToText(values.at(Vrel::FindField(fields_.Get(), name))));
    }
    if (names_.empty()) {
      // A bar follows each value but the last, which keeps empty ones visible: a row without a
      // match reads "0|U|||". At least one field is needed, as the last value is taken for the
      // place.
      for (size_t i = 0; i + 1 < values.size(); ++i) text += ToUtf8(VariantToText(values[i])) + "|";
      text += ShowPlace(values.back());
    }
    rows.push_back(text);
    on_row();
    return S_OK;
  }
  HRESULT Flush() override { return flush; }

 private:
  struct Buffer final : ComObject<IRowBuffer> {
    Buffer(ComPtr<IFields> fields, size_t count) : fields(std::move(fields)), values(count) {}
    HRESULT GetValue(int32_t index, VARIANT* out) override { return values[index].CopyTo(out); }
    HRESULT SetValue(int32_t index, const VARIANT& value) override {
      values[index] = Variant(value);
      return S_OK;
    }
    HRESULT GetFields(IFields** out) override { return fields.CopyTo(out); }
    const ComPtr<IFields> fields;
    std::vector<Variant> values;
  };
  const ComPtr<IFields> fields_;
  // Bare pointers, so the names must live as long as this object; literals do.
  const std::vector<const char16_t*> names_;
};

}  // namespace Vrel

#endif  // TESTS_COMPOSITE_ANSWERED_H_
