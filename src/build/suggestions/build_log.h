// The log of one build, "indexbuilder.log" in a folder, closed with this object.
#ifndef BUILD_SUGGESTIONS_BUILD_LOG_H_
#define BUILD_SUGGESTIONS_BUILD_LOG_H_

#include "build/suggestions/locator_info.h"
#include "module/diag/logger.h"
#include "platform/core/path.h"

namespace Vrel {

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

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_BUILD_LOG_H_
