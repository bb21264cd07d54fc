// Writes the rules of a locator in a folder, the file "<name>.locb" beside its definition, with
// which it is shared with programs that do not read definitions.
//
//   XMLToBinaryLocatorConverter converter;
//   HRESULT hr = converter.Convert(locator_name);
//
// The file is there whole or not at all: the old one goes first, and a failure leaves none. For
// a locator without a definition nothing is written or deleted.
#ifndef STYLES_COMPILER_XML_TO_BINARY_LOCATOR_CONVERTER_H_
#define STYLES_COMPILER_XML_TO_BINARY_LOCATOR_CONVERTER_H_

#include "module/com/unknown.h"

namespace Vrel {

struct ILocatorName;

class XMLToBinaryLocatorConverter final : public UnknownErrorBase {
 public:
  static constexpr HRESULT kNotConverted = static_cast<HRESULT>(0x80040218);

  // S_OK, and nothing done, for a locator on a server. kNotConverted with an error that says why.
  HRESULT Convert(ILocatorName* locator);

 private:
  const char16_t* GetErrorSource() const override { return u"XMLToBinaryLocatorConverter"; }
};

}  // namespace Vrel

#endif  // STYLES_COMPILER_XML_TO_BINARY_LOCATOR_CONVERTER_H_
