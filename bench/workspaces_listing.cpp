// The list of a folder's locators beside the plain reading of its files, in one run:
//
//   cmake -S . -B out/release -G Ninja -DCMAKE_BUILD_TYPE=Release
//   cmake --build out/release --target bench_workspaces_listing
//   out/release/bench_workspaces_listing
//
// "ratio" is to stay below 10, and "ours_ns" of 10,000 files below 15 times that of 1,000.
#include "compare.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "workspaces/folder/locator_file.h"
#include "workspaces/folder/locator_workspace.h"

using namespace Vrel;

namespace {

void ListLocators(benchmark::State& state) {
  const auto count = static_cast<int32_t>(state.range(0));
  std::string native = "/tmp/vrelXXXXXX";
  const String folder = ToWide(mkdtemp(native.data()));
  const auto properties = NewPropertySet();
  for (int i = 0; i < 40; ++i) {
    properties->SetProperty(Format(u"RD.Table%d.Column", i).c_str(), Variant(u"House_number"));
  }
  StringArray paths;
  for (int32_t i = 0; i < count; ++i) {
    paths.push_back(JoinPath(folder, Format(u"Streets of district %d.loc", i)));
    WriteLocatorFile(paths.back(), u"Address", u"Streets with house numbers", properties.Get());
  }
  const auto workspace = LocatorWorkspace::Open(folder);
  Compare(
      state,
      [&] {
        ComPtr<IEnumLocatorName> names;
        int32_t found = 0;
        workspace->GetLocatorNames(ILocatorWorkspace::kBoth, nullptr, names.Out());
        if (names) names->Count(&found);
        if (found != count) state.SkipWithError("not all were found");
      },
      [&] {
        std::string text;
        for (const String& path : paths) {
          ReadWholeFile(path, &text, kLargestDocument);
          benchmark::DoNotOptimize(text.data());
        }
      },
      /*block=*/1);
  for (const String& path : paths) DeleteFile(path);
  RemoveFolder(folder);
}
BENCHMARK(ListLocators)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
