#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>

#include "../tests/index/made_records.h"
#include "data.h"
#include "index/writers/gg_idx_builder.h"
#include "platform/system/files.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/folder_storage.h"

int main(int argc, char** argv) {
  const uint32_t count = argc > 1 ? atoi(argv[1]) : 1000000;
  const String folder = ToWide(argc > 2 ? argv[2] : "/tmp/writers/bench");
  CreateFolder(folder);
  auto opener = MakeObject<LE::FolderStorageOpener>(JoinPath(folder, u"out"), "wb");
  auto files = MakeEngineObject<CCompoundFileFactory>();
  if (!files->Init(opener.Get(), false)) return 1;
  auto source = MakeEngineObject<MadeRecords>(
      folder, StringArray{u"Number", u"Street", u"City", u"Shape"}, count, [](uint32_t record) {
        const uint32_t mixed = record * 2654435761u;
        return MadeRecord{{Format(u"%u", mixed % 5000), Format(u"Street %u Road", mixed % 3000000),
                           Format(u"City %u", record / 50000)},
                          PointShape(mixed % 360000 / 1000.0 - 180, mixed % 170000 / 1000.0 - 85)};
      });
  auto report = [&](const char* what, Clock::time_point from) {
    rusage use;
    getrusage(RUSAGE_SELF, &use);
    printf("%-12s %7.1f s  peak %ld MiB\n", what, Seconds(from), use.ru_maxrss / 1024);
    fflush(stdout);
  };
  auto builder = MakeEngineObject<CGGIdxBuilder>();
  auto t = Clock::now();
  if (!builder->Init(source, files, JoinPath(folder, u"scratch"))) return 2;
  report("init", t), t = Clock::now();
  if (!builder->StoreDataFieldsInfo()) return 3;
  if (!builder->StoreShapes()) return 4;
  report("shapes", t), t = Clock::now();
  for (const char16_t* field : {u"Number", u"Street", u"City"}) {
    if (!builder->BuildL1Dictionaries(field)) return 5;
    report("keys", t), t = Clock::now();
  }
}
