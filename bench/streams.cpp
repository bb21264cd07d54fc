// Index files and scratch files beside the C library's own files.
#include <cstdio>
#include <memory>
#include <vector>

#include "compare.h"
#include "platform/core/installation.h"
#include "platform/core/path.h"
#include "storage/index-files/file_enumerator.h"
#include "storage/streams/cached_file.h"
#include "storage/streams/comp_file_stream.h"
#include "storage/streams/component_stream.h"
#include "storage/streams/stream_array.h"

using namespace Vrel;

namespace {

// Times writing and loading a component of 32-bit values, and keeping texts in a scratch file,
// each against plain C library calls that do the same work. Every benchmark gives Compare two
// functions that open, use and close their own file, so opening and closing count on both sides.
// The C side holds its files in File, which closes them at the end of the scope.
struct CloseFile {
  void operator()(FILE* file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// A component of 32-bit values: written one by one, and read into memory as a whole.
constexpr uint32_t kValues = 1 << 20;

void WriteValues(benchmark::State& state) {
  const String path = JoinPath(VrelOSDir::GetTempPathW(), u"vrel_bench_values");
  const std::string native = NativePath(path);
  Compare(
      state,
      [&] {
        CCompFileStream out(CZStream::kWriting);
        out.Open(path, CCompFileStream::kComponentWords);
        for (uint32_t i = 0; i < kValues; ++i) out.WriteUInt32(i);
        out.Close();
      },
      [&] {
        // Closed when the function ends, so the last buffered values are flushed within the
        // measured time, as out.Close() does above.
        const File file(fopen(native.c_str(), "wb"));
        for (uint32_t i = 0; i < kValues; ++i) fwrite_unlocked(&i, 4, 1, file.get());
      },
      10);
  DeleteFile(path);
}
BENCHMARK(WriteValues);

void LoadValues(benchmark::State& state) {
  const String path = JoinPath(VrelOSDir::GetTempPathW(), u"vrel_bench_values");
  const std::string native = NativePath(path);
  {
    // The inner scope closes the file before anything reads it; otherwise the end of the values
    // could still be in the buffer.
    const File file(fopen(native.c_str(), "wb"));
    fwrite(std::vector<uint32_t>(kValues, 7).data(), 4, kValues, file.get());
  }
  Compare(
      state,
      [&] {
        CHndl<IStreamAdapter> stream;
        CreateIndexComponentStream(path, CCompFileStream::kComponentWords, false, nullptr, &stream);
        StreamArray<uint32_t> values;
        values.Attach(stream, kValues, 0);
        benchmark::DoNotOptimize(values[kValues - 1]);
      },
      [&] {
        const File file(fopen(native.c_str(), "rb"));
        // The vector sets its 4 MiB to zero before fread overwrites them, which counts for this
        // side.
        std::vector<uint32_t> values(kValues);
        if (fread(values.data(), 4, kValues, file.get()) != kValues) state.SkipWithError("short");
        benchmark::DoNotOptimize(values[kValues - 1]);
      },
      10);
  DeleteFile(path);
}
BENCHMARK(LoadValues);

// Texts written to a scratch file and read back one by one.
void KeepTexts(benchmark::State& state) {
  constexpr uint32_t kCount = 1 << 18;
  const String word = u"Larkspur Lane";
  Compare(
      state,
      [&] {
        const CHndl<QBIndex::CCachedFile> file = QBIndex::OpenCachedFile();
        for (uint32_t i = 0; i < kCount; ++i) QBIndex::CStrSerializer::Write(word, *file);
        file->Seek(0, CFileBase::kBegin);
        QBIndex::CFileEnumerator texts(file);
        texts.Reset();
        for (String text; texts.Next(&text);) benchmark::DoNotOptimize(text);
      },
      [&] {
        File file(tmpfile());
        for (uint32_t i = 0; i < kCount; ++i) {
          // The size is in UTF-16 units, not bytes: a text of 13 units takes 4 + 26 bytes, and all
          // of them 7.5 MiB.
          const uint32_t size = static_cast<uint32_t>(word.size());
          fwrite_unlocked(&size, 4, 1, file.get());
          fwrite_unlocked(word.data(), 2, size, file.get());
        }
        // C demands a repositioning between writing and reading the same stream, and reading has
        // to start at the first text.
        rewind(file.get());
        String text;
        for (uint32_t size; fread_unlocked(&size, 4, 1, file.get()) == 1;) {
          text.resize(size);
          if (fread_unlocked(text.data(), 2, size, file.get()) != size)
            state.SkipWithError("short");
          benchmark::DoNotOptimize(text);
        }
      },
      10);
}
BENCHMARK(KeepTexts);

}  // namespace

BENCHMARK_MAIN();
