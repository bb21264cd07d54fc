// Little-endian numbers and texts, one after the other without gaps, as the storages keep them.
#ifndef STORAGE_LOCATOR_IMAGE_H_
#define STORAGE_LOCATOR_IMAGE_H_

#include <cstring>
#include <string>
#include <string_view>

#include "platform/com/com_object.h"

namespace Vrel {

namespace LE {

template <class T>
void AppendNumber(std::string* image, T value) {
  image->append(reinterpret_cast<const char*>(&value), sizeof(value));
}
inline void AppendName(std::string* image, std::string_view name) {
  image->append(name).push_back('\0');
}

// Throws StatusError E_FAIL where the image ends too early.
class ImageReader {
 public:
  explicit ImageReader(std::string_view image) : left_(image) {}
  size_t Left() const { return left_.size(); }

  template <class T>
  T ReadNumber() {
    if (left_.size() < sizeof(T)) throw StatusError{E_FAIL};
    T value;
    std::memcpy(&value, left_.data(), sizeof(T));
    left_.remove_prefix(sizeof(T));
    return value;
  }
  // A text of at most `longest` bytes and its zero.
  std::string_view ReadName(size_t longest) {
    const std::string_view name = left_.substr(0, left_.substr(0, longest + 1).find('\0'));
    if (name.size() > longest || name.size() == left_.size()) throw StatusError{E_FAIL};
    left_.remove_prefix(name.size() + 1);
    return name;
  }

 private:
  std::string_view left_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_IMAGE_H_
