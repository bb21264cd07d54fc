// The definition of a style, of which a locator is made over a table of the town and then asked.
#include "fuzz.h"
#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/names/enum_locator.h"

namespace {

using namespace Vrel;

void Make(const std::string& folder, size_t choice) {
  const ComPtr<ILocatorWorkspace> workspace = Host::OpenLocatorFolder(folder);
  ComPtr<IEnumLocator> styles;
  ComPtr<ILocator> style, made;
  if (Failed(Host::OpenDefaultLocators()->GetLocators(ILocatorWorkspace::kStyles, nullptr,
                                                      styles.Out())) ||
      styles->Next(style.Out()) != S_OK) {
    return;
  }
  ComPtr<IEnumReferenceDataTable> tables;
  const auto owner = style.As<IReferenceDataTables>();
  if (!owner || Failed(owner->GetTables(tables.Out())) || !tables) return;
  const ComPtr<ITable> data =
      Host::OpenTable(std::string(VREL_FUZZ_TOWN "/../town.gpkg/") + Fuzz::kTown[choice]);
  for (ComPtr<IReferenceDataTable> table; tables->Next(table.Out()) == S_OK;) {
    table.As<IReferenceDataTableEdit>()->SetDataset(data.Get());
  }
  if (Failed(workspace->AddLocator(u"Made", style.Get(), nullptr, nullptr, made.Out()))) return;
  made.Reset();
  Fuzz::TryLocator(folder, u"Made");
  workspace->DeleteLocator(u"Made");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Fuzz::CaseFolder folder;
  const Fuzz::Input input(data, size, Fuzz::kTownSize - 2);
  folder.Write("Locators/Case.lot.xml", input.text);
  Make(folder.Path(), input.choice);
  return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  return Fuzz::MutateDefinition(data, size, max_size, seed);
}
