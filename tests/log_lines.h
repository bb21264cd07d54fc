// The lines of a log, and whether those that are expected stand there in their order.
//
//   EXPECT_EQ("", MissingLine(LogLines(folder / u"build.log"), {"Store dictionary", "Done."}));
#ifndef TESTS_LOG_LINES_H_
#define TESTS_LOG_LINES_H_

#include <fstream>
#include <iterator>

#include "platform/core/text.h"

namespace Vrel {

// What a CLoggerI has written, which may still be open, without the times and threads.
inline StringArray LogLines(const String& path) {
  std::ifstream file(ToUtf8(path), std::ios::binary);
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  String text(bytes.size() / 2, 0);
  bytes.copy(reinterpret_cast<char*>(text.data()), text.size() * 2);
  StringArray lines;
  for (size_t begin = 0, end; (end = text.find(u"\r\n", begin)) != text.npos; begin = end + 2) {
    constexpr std::u16string_view kBeforeText = u"     ";
    const String line = text.substr(begin, end - begin);
    lines.push_back(line.substr(line.find(kBeforeText) + kBeforeText.size()));
  }
  return lines;
}

// The first of the texts with which no line begins behind that of the text before it, or none.
inline std::string MissingLine(const StringArray& lines,
                               std::initializer_list<std::string_view> texts) {
  auto line = lines.begin();
  for (const std::string_view text : texts) {
    while (line != lines.end() && !ToUtf8(*line).starts_with(text)) ++line;
    if (line++ == lines.end()) return std::string(text);
  }
  return "";
}

}  // namespace Vrel

#endif  // TESTS_LOG_LINES_H_
