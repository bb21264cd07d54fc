// The definition of a style, of which a locator is made over a table of the town and then asked.
#include "fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Fuzz::CaseFolder folder;
  const Fuzz::Input input(data, size, Fuzz::kTownSize - 2);
  folder.Write("Locators/Case.lot.xml", input.text);
  Fuzz::TryStyle(folder.Path(),
                 std::string(VREL_FUZZ_TOWN "/../town.gpkg/") + Fuzz::kTown[input.choice]);
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  return Fuzz::MutateDefinition(data, size, max_size, seed);
}
