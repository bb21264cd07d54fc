// A locator's file of properties, beside a definition and an index that are as they should be.
#include "fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Fuzz::CaseFolder folder;
  const Fuzz::Input input(data, size, Fuzz::kTownSize);
  folder.UseFile(".loc.xml", input.choice);
  folder.UseIndex(input.choice);
  folder.Write("Case.loc", input.text);
  Fuzz::TryLocator(folder.Path(), u"Case");
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  return Fuzz::MutateWords(data, size, max_size, seed, seed % 2 ? "\n" : "\n= .");
}
