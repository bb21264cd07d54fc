// What a host hands to a batch: a locator with its inputs, and rows that one object shows in turn.
#ifndef TESTS_LOCATORS_BATCH_HOST_ROWS_H_
#define TESTS_LOCATORS_BATCH_HOST_ROWS_H_

#include <atomic>
#include <utility>
#include <vector>

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/single_line_address_input.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

// A locator with the inputs Street (alias Road) at position 0 and City at 1. Its fields and
// properties can be read, and the other calls that a batch could make on it answer E_NOTIMPL.
class BatchLocator final : public ComObject<IAddressInputs, ISingleLineAddressInput, ILocatorImpl> {
 public:
  // GetProperties hands out this same set, so a test changes settings here directly without
  // SetProperties.
  const ComPtr<IPropertySet> properties = NewPropertySet();

  HRESULT GetAddressFields(IFields** out) override {
    const ComPtr<IFieldsEdit> fields = NewFields();
    const ComPtr<IFieldEdit> street = NewField(u"Street", kFieldText, 100);
    street->PutAlias(u"Road");
    fields->AddField(street.Get());
    fields->AddField(NewField(u"City", kFieldText, 60).Get());
    return fields.CopyTo(out);
  }
  HRESULT GetDefaultInputFieldNames(const char16_t*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT GetSingleLineAddressField(IField** out) override {
    return NewField(u"SingleLine", kFieldText, 200).CopyTo(out);
  }
  HRESULT GetSingleLineFieldNames(VARIANT*) override { return E_NOTIMPL; }
  HRESULT SetName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT SetCategory(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetProperties(IPropertySet** out) override { return properties.CopyTo(out); }
  HRESULT SetProperties(IPropertySet*) override { return E_NOTIMPL; }
};

// Rows of texts. An empty list in between answers E_PENDING once.
class HostRows final : public ComObject<ICursor> {
 public:
  using Row = std::vector<Variant>;
  // fields_ is declared before shown_ and so is set first. The parameter is already moved from
  // when shown_ is made, which is why that takes the member.
  HostRows(ComPtr<IFields> fields, std::vector<Row> rows)
      : fields_(std::move(fields)), rows_(std::move(rows)), shown_(MakeObject<Shown>(fields_)) {}

  // The answer once the rows are used up. A failure also leaves the error text "locked", and
  // E_PENDING makes a table that never ends.
  HRESULT end = S_FALSE;
  // Counts the calls after the one that first told the end, so a reader that stops in time leaves
  // 0.
  int questions_after_end = 0;
  // While true, a row handed out earlier changes with the next call, and a reader must copy what
  // it wants to keep.
  bool recycling = true;
  std::atomic<size_t> next = 0;

  HRESULT FindField(const char16_t* name, int32_t* out) override {
    return fields_->FindField(name, out);
  }
  HRESULT GetFields(IFields** out) override { return fields_.CopyTo(out); }
  HRESULT NextRow(IRow** out) override {
    *out = nullptr;
    if (next >= rows_.size()) {
      // With two rows, the first question at the end finds next at 2 and raises it to 3. The
      // second finds 3, which is more than 2, and is counted.
      if (next++ > rows_.size()) ++questions_after_end;
      return Failed(end) ? FailWith(end, u"locked") : end;
    }
    const Row& row = rows_[next++];
    // The empty row is already passed here, so the next call goes on behind it.
    if (row.empty()) return E_PENDING;
    // The former object stays as it is with whoever still holds it.
    if (!recycling) shown_ = MakeObject<Shown>(fields_);
    shown_->values = row;
    return shown_.CopyTo(out);
  }
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return E_NOTIMPL; }

 private:
  struct Shown final : ComObject<IRow> {
    explicit Shown(ComPtr<IFields> fields) : fields(std::move(fields)) {}
    HRESULT GetValue(int32_t index, VARIANT* out) override { return values[index].CopyTo(out); }
    HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
    HRESULT GetFields(IFields** out) override { return fields.CopyTo(out); }
    const ComPtr<IFields> fields;
    Row values;
  };

  const ComPtr<IFields> fields_;
  const std::vector<Row> rows_;
  ComPtr<Shown> shown_;
};

}  // namespace Vrel

#endif  // TESTS_LOCATORS_BATCH_HOST_ROWS_H_
