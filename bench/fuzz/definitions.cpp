// A locator's definition, beside the index that was made with the definition as it was.
#include "fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Fuzz::CaseFolder folder;
  const Fuzz::Input input(data, size, Fuzz::kTownSize - 2);  // the last two have no definition
  folder.UseFile(".loc", input.choice);
  folder.UseIndex(input.choice);
  folder.Write("Case.loc.xml", input.text);
  Fuzz::TryLocator(folder.Path(), u"Case");
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  return Fuzz::MutateDefinition(data, size, max_size, seed);
}
