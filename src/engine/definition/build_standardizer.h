// Reference data in its standard form, for an index that stores it so: "N MAIN ST" is cut into
// direction, name and type, and each becomes "N", "MAIN", "St".
#ifndef ENGINE_DEFINITION_BUILD_STANDARDIZER_H_
#define ENGINE_DEFINITION_BUILD_STANDARDIZER_H_

#include "engine/definition/value.h"
#include "interfaces/engine/parser/stan_parser.h"

namespace Vrel {

namespace LE {

// The values of its source, of which the parser's outputs replace those of the same names. Throws a
// StatusError.
class BuildStandardizer final : public ConversionRow {
 public:
  BuildStandardizer(std::unique_ptr<ConversionRow> source, ComPtr<IStanParser> parser,
                    IConfiguration* definition);
  HRESULT Next() override;

 private:
  const ComPtr<IStanParser> parser_;
  std::vector<SimpleValue*> standard_;  // its outputs
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_BUILD_STANDARDIZER_H_
