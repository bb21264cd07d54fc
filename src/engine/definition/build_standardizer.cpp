#include "engine/definition/build_standardizer.h"

#include "platform/data/fields.h"

namespace Vrel {

namespace LE {

// An output of the parser; empty when the record gives none.
class BuildStandardizer::StanValue final : public Value {
 public:
  explicit StanValue(const ComPtr<IPropertySet>& result) : result_(result) {}
  HRESULT Refresh() override {
    value_ = Variant();
    if (result_) result_->GetProperty(name().c_str(), value_.Out());
    return S_OK;
  }

 private:
  const ComPtr<IPropertySet>& result_;
};

BuildStandardizer::BuildStandardizer(std::unique_ptr<ConversionRow> source,
                                     ComPtr<IStanParser> parser, IConfiguration* definition)
    : ConversionRow(std::move(source)), parser_(std::move(parser)) {
  Check(parser_->Bind(source_.get(), definition));
  ComPtr<IFields> fields;
  Check(parser_->GetOutputFields(fields.Out()));
  for (Value* value : source_->values()) {
    if (Vrel::FindField(fields.Get(), value->name().c_str()) < 0) {
      AddShared(value);
    } else {
      standard_.push_back(AddOwned(std::make_unique<StanValue>(result_)));
      standard_.back()->SetName(value->name());
      standard_.back()->SetType(value->type());
    }
  }
}

HRESULT BuildStandardizer::Next() {
  const HRESULT hr = ConversionRow::Next();
  if (hr != S_OK) return hr;
  if (HRESULT parsed = parser_->StandardizeRow(result_.Out()); Failed(parsed)) return parsed;
  for (Value* value : standard_) value->Refresh();
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
