// A stream over what somebody writes, without a name left on the disk.
//
//   const CHndl<CCompFileStream> in = WrittenStream([&](CCompFileStream& out) {
//     StoreValues<uint32_t>(values, out, 512);
//   });
#ifndef TESTS_STORAGE_WRITTEN_STREAM_H_
#define TESTS_STORAGE_WRITTEN_STREAM_H_

#include "storage/streams/comp_file_stream.h"
#include "temp_folder.h"

namespace Vrel {

template <class Write>
CHndl<CCompFileStream> WrittenStream(Write&& write) {
  constexpr uint32_t kWords = 64;
  TempFolder folder;  // the open file outlives its name
  const String path = folder / u"stream";
  CCompFileStream out(CZStream::kWriting);
  out.Open(path, kWords);
  write(out);
  out.Close();
  auto in = MakeEngineObject<CCompFileStream>(CZStream::kReading);
  in->Open(path, kWords);
  return in;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_WRITTEN_STREAM_H_
