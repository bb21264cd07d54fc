// The log of one build, "indexbuilder.log" in a folder, closed with this object.
#ifndef BUILD_SUGGESTIONS_BUILD_LOG_H_
#define BUILD_SUGGESTIONS_BUILD_LOG_H_

#include "build/suggestions/locator_info.h"
#include "module/diag/logger.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/errors.h"

namespace Vrel {

// Steps that go through all records log every so many of them.
inline constexpr uint32_t kRecordsBetweenLines = 1'000'000;

// Runs steps that read the index of a locator and write files. What stops them tells its reason.
template <class Body>
HRESULT RunSteps(Body&& body) {
  return Guard([&] {
    try {
      body();
    } catch (const CException& error) {
      throw StatusError{FailWith(E_FAIL, Sentence(error.Message()))};
    }
  });
}

class FolderLog {
 public:
  explicit FolderLog(const String& folder, int32_t level = Geocoding::kLogNormal)
      : path_(JoinPath(folder, u"indexbuilder.log")) {
    Geocoding::GetLogger(path_, level, &log_);
  }
  ~FolderLog() { Geocoding::ForgetLogger(path_); }
  FolderLog(const FolderLog&) = delete;
  FolderLog& operator=(const FolderLog&) = delete;

  const BuildLog& Get() const { return log_; }

 private:
  const String path_;
  BuildLog log_;
};

// "1,234,567".
String FormatWithThousandsSeparators(uint64_t number);

// Two lines that begin with the prefix: what the process takes and what is left, in kilobytes; the
// address space in bytes.
void LogMemoryStatus(const BuildLog& log, std::string_view prefix);

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_BUILD_LOG_H_
