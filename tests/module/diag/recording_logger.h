// A host's logger that keeps what it gets.
#ifndef TESTS_MODULE_DIAG_RECORDING_LOGGER_H_
#define TESTS_MODULE_DIAG_RECORDING_LOGGER_H_

#include <mutex>
#include <vector>

#include "interfaces/module/diag/locator_logger.h"
#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

// Threads may log at the same time: the list is changed only under the lock, and Take empties it
// in one step, so a message turns up in exactly one Take.
class RecordingLogger final : public ComObject<ILocatorLogger> {
 public:
  struct Message {
    int32_t level, code;
    String source, text;
    bool operator==(const Message&) const = default;
  };

  HRESULT LogMessage(int32_t level, int32_t code, const char16_t* source,
                     const char16_t* text) override {
    std::lock_guard guard(lock_);
    // Both texts are copied, so the caller's buffers need to live only for the length of the call.
    messages_.push_back({level, code, String(ViewOf(source)), String(ViewOf(text))});
    return S_OK;
  }
  HRESULT WillLog(int32_t level, VARIANT_BOOL* out) override {
    // A refusal writes nothing, so the caller must have set the value to false beforehand.
    if (level <= max_level) *out = VARIANT_TRUE;
    return S_OK;
  }
  HRESULT LogMessageWithElapsed(int32_t, int32_t, double, const char16_t*,
                                const char16_t*) override {
    return E_NOTIMPL;
  }

  std::vector<Message> Take() {
    std::lock_guard guard(lock_);
    return std::exchange(messages_, {});
  }
  std::string TakeText() {  // of all messages
    std::string text;
    for (const Message& message : Take()) text += ToUtf8(message.text);
    return text;
  }

  // Read without the lock, so change it only while no other thread is logging.
  int32_t max_level = 100;

 private:
  std::mutex lock_;
  std::vector<Message> messages_;
};

}  // namespace Vrel

#endif  // TESTS_MODULE_DIAG_RECORDING_LOGGER_H_
