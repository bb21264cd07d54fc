// Does an index answer 8 users at once as a scan of its records does? Made addresses, with the
// usual memory and with next to none.
//
//   bench_index_users [addresses] [questions]     100000 and, of each user, 200 unless given
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "data.h"
#include "made_addresses.h"
#include "storage/locator/folder_storage.h"

using namespace Vrel;

namespace {

// Builds an index of made addresses in the given folder, opens it again through a second file
// factory and has eight users question it in two rounds: with the budget the index starts with,
// then with one byte. Ask returns its mistakes as texts; at most ten a round are printed, but all
// are counted. The result becomes the exit code of main, which makes the temporary folder before
// the call and removes it afterwards.
int Run(const String& folder, uint32_t count, uint32_t questions) {
  constexpr uint32_t kUsers = 8;
  const MadeAddresses addresses(count);
  const auto files = MakeEngineObject<CCompoundFileFactory>();
  const String path = JoinPath(folder, u"index.lox");
  if (!files->Init(MakeObject<LE::FolderStorageOpener>(path, "wb").Get()) ||
      !addresses.Build(files, folder)) {
    return std::fprintf(stderr, "the build failed\n"), 1;
  }
  const auto opened = MakeEngineObject<CCompoundFileFactory>();
  const auto index = MakeEngineObject<CGGDataManager>();
  if (!opened->Init(MakeObject<LE::FolderStorageOpener>(path, "rb").Get()) ||
      !index->LoadIndexDirectory(opened)) {
    return std::fprintf(stderr, "the index does not open\n"), 1;
  }
  size_t wrong = 0;
  for (uint64_t budget : {index->GetMemoryBudget(), uint64_t{1}}) {
    index->SetMemoryBudget(budget);
    const auto start = Clock::now();
    const std::vector<std::string> mistakes = addresses.Ask(*index, kUsers, questions);
    uint64_t limit, used, wanted;
    index->GetMemoryUsage(&limit, &used, &wanted);
    std::printf("%u addresses, %u questions, a budget of %llu bytes: %zu wrong, %.1f s, %.1f MB\n",
                count, kUsers * questions, static_cast<unsigned long long>(budget), mistakes.size(),
                Seconds(start), static_cast<double>(used) / 1e6);
    for (size_t i = 0; i < std::min<size_t>(mistakes.size(), 10); ++i) {
      std::printf("  %s\n", mistakes[i].c_str());
    }
    wrong += mistakes.size();
  }
  // Narrowed to 0 or 1, as an exit code keeps only its low eight bits: 256 mistakes would
  // otherwise pass for none.
  return wrong > 0;
}

}  // namespace

int main(int argc, char** argv) {
  const auto number = [&](int i, uint32_t usual) {
    return argc > i ? static_cast<uint32_t>(std::strtoul(argv[i], nullptr, 10)) : usual;
  };
  // mkdtemp writes over the six X in place, so the path has to be in a string that can be changed.
  std::string folder = std::filesystem::temp_directory_path() / "vrel_usersXXXXXX";
  if (!mkdtemp(folder.data())) return 1;
  const int result = Run(ToWide(folder), number(1, 100'000), number(2, 200));
  std::filesystem::remove_all(folder);
  return result;
}
