/*
 * Wraps a row of reference data so that its readers see standardized texts. The constructor
 * replaces the source values that the parser also puts out with own ones, and each Next moves the
 * source on, has the parser standardize that row and fills the own values.
 */
#include "engine/definition/build_standardizer.h"

#include "platform/data/fields.h"

namespace Vrel {

namespace LE {

BuildStandardizer::BuildStandardizer(std::unique_ptr<ConversionRow> source,
                                     ComPtr<IStanParser> parser, IConfiguration* definition)
    : ConversionRow(std::move(source)), parser_(std::move(parser)) {
  // The parser is bound to the source's values before it is asked for its output fields.
  Check(parser_->Bind(source_.get(), definition));
  ComPtr<IFields> fields;
  Check(parser_->GetOutputFields(fields.Out()));
  for (Value* value : source_->values()) {
    if (Vrel::FindField(fields.Get(), value->name().c_str()) < 0) {
      // Other values stay shared with the source and change with it, in their old places.
      AddShared(value);
    } else {
      auto own = std::make_unique<SimpleValue>();
      own->SetName(value->name());
      own->SetType(value->type());
      standard_.push_back(own.get());
      AddOwned(std::move(own));
    }
  }
}

HRESULT BuildStandardizer::Next() {
  const HRESULT hr = ConversionRow::Next();
  // Also hands on a success code other than S_OK, so nothing is parsed without a row.
  if (hr != S_OK) return hr;
  ComPtr<IPropertySet> result;
  if (HRESULT parsed = parser_->StandardizeRow(result.Out()); Failed(parsed)) return parsed;
  for (SimpleValue* value : standard_) {
    Variant text;  // empty when the record gives none
    if (result) result->GetProperty(value->name().c_str(), text.Out());
    value->Set(std::move(text));
  }
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
