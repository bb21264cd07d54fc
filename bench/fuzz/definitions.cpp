// A locator's definition, beside the index that was made with the definition as it was.
#include <cstring>
#include <random>

#include "fuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Fuzz::CaseFolder folder;
  const Fuzz::Input input(data, size, Fuzz::kTownSize - 2);  // the last two have no definition
  folder.UseFile(".loc", input.choice);
  folder.UseIndex(input.choice);
  folder.Write(".loc.xml", input.text);
  Fuzz::TryLocator(folder.Path(), u"Case");
  return 0;
}

namespace {

// The end of the element that starts there, npos for what is none.
size_t EndOfElement(const std::string& text, size_t start) {
  const size_t end = text.find('>', start);
  const std::string name = text.substr(start, text.find_first_of(" />\n", start) - start);
  if (end == std::string::npos || name.size() < 2 || name[1] == '!' || name[1] == '?') {
    return std::string::npos;
  }
  if (text[end - 1] == '/') return end + 1;
  const std::string close = "</" + name.substr(1) + ">";
  size_t depth = 1;
  for (size_t at = end; (at = text.find('<', at + 1)) != std::string::npos;) {
    if (text.compare(at, close.size(), close) == 0) {
      if (--depth == 0) return at + close.size();
    } else if (text.compare(at, name.size(), name) == 0 &&
               std::strchr(" >\n", text[at + name.size()]) && text[text.find('>', at) - 1] != '/') {
      ++depth;
    }
  }
  return std::string::npos;
}

// One element goes, or comes again before or in place of another.
size_t MutateElements(uint8_t* data, size_t size, size_t max_size, uint32_t seed) {
  std::string text(reinterpret_cast<char*>(data), size);
  std::minstd_rand random(seed);
  std::string element;
  for (int i = 0; i < 2; ++i) {
    const size_t start = text.find('<', random() / 7 % (size + 1));
    const size_t end = start == std::string::npos ? start : EndOfElement(text, start);
    if (end == std::string::npos) return size;
    if (i == 1 || random() / 7 % 3 == 0) {
      text.replace(start, random() / 7 % 2 ? end - start : 0, element);
      break;
    }
    element = text.substr(start, end - start);
  }
  if (text.size() > max_size) return size;
  std::memcpy(data, text.data(), text.size());
  return text.size();
}

}  // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size,
                                          unsigned seed) {
  if (seed % 2 == 0) return MutateElements(data, size, max_size, seed);
  return Fuzz::MutateWords(data, size, max_size, seed, "\n<>\"= /", /*moves=*/false);
}
