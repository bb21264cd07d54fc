#include "platform/engine/errors.h"

#include <map>
#include <mutex>

#include "platform/core/text.h"

namespace Vrel {

namespace {

constexpr size_t kMaxText = 1023;  // bytes
// Texts that are formats.
constexpr int32_t kUnknownCode = 3;     // with the code's number
constexpr int32_t kTextWithDetail = 4;  // with a text and what it is about

struct Texts {
  std::mutex lock;
  std::map<int32_t, std::string> by_code;

  std::string Find(int32_t code) {
    std::lock_guard guard(lock);
    auto found = by_code.find(code);
    return found == by_code.end() ? std::string() : found->second;
  }
};

// Usable before other static objects are made and after they are gone.
Texts& AllTexts() {
  static Texts& texts = *new Texts;
  return texts;
}

thread_local std::string last_error;

}  // namespace

void LE_set_res_str(int32_t code, std::string_view text) {
  Texts& texts = AllTexts();
  std::lock_guard guard(texts.lock);
  texts.by_code[code] = text;
}

std::string LE_last_error() { return last_error; }

int32_t LE_set_last_error(int32_t code, std::string_view detail) {
  last_error.clear();
  if (code == 0) return 0;
  Texts& texts = AllTexts();
  String text = ToWide(texts.Find(code));
  if (text.empty()) text = Format(texts.Find(kUnknownCode), code);
  if (!detail.empty()) text = Format(texts.Find(kTextWithDetail), text, detail);
  last_error = ToUtf8(text, kMaxText);
  return code;
}

}  // namespace Vrel
