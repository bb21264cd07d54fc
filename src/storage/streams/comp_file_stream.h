// The bit stream over a file. Every component of an index is written through one; all but those in
// a mapped container are read through one.
//
//   auto out = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
//   out->Open(u"3.ggd", CCompFileStream::kComponentWords, factory);
//   out->WriteUInt32(0);                            // filled in below
//   uint64_t start = out->AlignToWord();
//   …
//   out->Seek(0);
//   out->WriteUInt32(static_cast<uint32_t>(start));
//   out->Close();                                   // reports what failed
//
// Positions are bytes from the start of the file. One thread at a time: readers that share a stream
// hold its lock around each seek and the reads that follow it, or copy words with CopyWords.
#ifndef STORAGE_STREAMS_COMP_FILE_STREAM_H_
#define STORAGE_STREAMS_COMP_FILE_STREAM_H_

#include <memory>

#include "interfaces/module/core/counting.h"
#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/streams/stream_adapter.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "storage/streams/comp_stream.h"

namespace Vrel {

class CZWordFileStream;

class CCompFileStream final : public CCompStream, public EngineObject<IStreamAdapter> {
 public:
  static constexpr uint32_t kComponentWords = 4096;  // the usual buffer, 16 KiB

  explicit CCompFileStream(Mode mode);
  // Closes an open stream. Nobody learns of a failure then, so a writer calls Close.
  ~CCompFileStream();

  // A component of the factory or, without one, a file at that path; a writer makes it anew.
  // `words` is the size of the buffer. A failure throws and leaves the stream closed.
  void Open(const String& name, uint32_t words, CSimpleFileFactoryI* factory = nullptr);
  void Close();

  // A writer's position must be a multiple of 4; what is written then replaces what is there.
  void Seek(uint64_t position) override;
  // Writing: ends the current word, padded with zeros, and returns the position of the next.
  uint64_t AlignToWord();
  // Reading: the first byte of which no bit has been read. Writing: where the next whole byte goes.
  uint64_t Tell() override;
  uint64_t GetSize() override;  // of a file that is read, in bytes
  void ReadBytes(uint32_t bytes, void* buffer) override { ReadBits(buffer, uint64_t{bytes} * 8); }
  const uint8_t* GetMappedBase() override { return nullptr; }
  // Reading, from any thread: copies up to `count` words from a position, which is a multiple of 4.
  // Returns how many, at least one.
  uint32_t CopyWords(uint64_t position, uint32_t* words, uint32_t count);
  HmCriticalSection& GetLock() { return lock_; }

 private:
  CZWordFileStream& File() const;

  std::unique_ptr<CZWordFileStream> file_;  // null when closed
  HmCriticalSection lock_;
};

}  // namespace Vrel

#endif  // STORAGE_STREAMS_COMP_FILE_STREAM_H_
