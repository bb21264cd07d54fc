// Splits addresses into standardized parts: of a text, or of the current record of reference data.
//
//   ComPtr<IPropertySet> parts;
//   parser->Standardize(u"150 n main street", parts.Out());        // "House" 150, "Type" ST …
#ifndef INTERFACES_ENGINE_PARSER_STAN_PARSER_H_
#define INTERFACES_ENGINE_PARSER_STAN_PARSER_H_

#include "platform/com/com.h"

namespace Vrel {

struct IConfiguration;
struct IFields;
struct IPropertySet;
namespace LE {
class ConversionRow;
}

struct IStanParser : IUnknown {
  static constexpr GUID kIid = Uuid("7022C38A-6472-40BB-8FD0-19218CEBAA30");
  virtual HRESULT StandardizeRow(IPropertySet** out) = 0;  // the current record of the bound row
  virtual HRESULT Standardize(const char16_t* text, IPropertySet** out) = 0;
  virtual HRESULT GetOutputFields(IFields** out) = 0;
  // The row must outlive the parser's use; no reference is kept.
  virtual HRESULT Bind(LE::ConversionRow* row, IConfiguration* definition) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_PARSER_STAN_PARSER_H_
