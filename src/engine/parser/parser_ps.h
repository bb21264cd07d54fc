// A parse as a property set, from which the values of a result are computed.
//
//   ".a"             the candidates of the named search "a"; reading it runs the search
//   "..a"            the same with the records as the index has them
//   "_2"             the value of the second element of the alternative, else its text
//   "searchExtent"   the box that the request wants its answers from
//
// All other names are those of an inner set.
#ifndef ENGINE_PARSER_PARSER_PS_H_
#define ENGINE_PARSER_PARSER_PS_H_

#include "platform/com/com_object.h"
#include "platform/data/property_set.h"

namespace Vrel {

class Parser;

class ParserPS final : public ComObject<IPropertySet> {
 public:
  // What a result is computed for. Results may ask for those of their elements, so it changes while
  // one is computed.
  struct Scope {
    uint32_t step = ~uint32_t{0};  // of the nonterminal; none outside a computation
    ComPtr<IPropertySet> values;   // the inner set
  };

  explicit ParserPS(Parser* parser) : parser_(parser) {}
  // Called at the end of the parser: a method may hold the set for longer.
  void Detach() {
    parser_ = nullptr;
    scope_ = {};
  }

  Scope Enter(Scope scope) { return std::exchange(scope_, std::move(scope)); }

  HRESULT Count(int32_t* out) override;
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override;
  HRESULT GetProperties(VARIANT* out) override;
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override;
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override;  // "_…", ".…": E_FAIL
  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT RemoveProperty(const char16_t* name) override;

 private:
  HRESULT GetElement(const char16_t* number, VARIANT* out);

  Parser* parser_;
  Scope scope_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSER_PS_H_
