// Priorities by name, such as those of countries, from a small text file in UTF-8:
//
//   ; What is not listed counts half.
//   DefaultPriority = 0.5
//   USA 2.5
//
//   CPriorityTable priorities;
//   if (!priorities.Load(path)) …
//   priorities.GetPriority(u"USA");                             // 2.5
#ifndef SUGGEST_PRIORITY_TABLE_H_
#define SUGGEST_PRIORITY_TABLE_H_

#include <functional>
#include <map>

#include "platform/core/text.h"

namespace Vrel {

class CPriorityTable {
 public:
  // Adds the entries of a file. When a name occurs twice, its first entry counts. Each line has to
  // be a remark, or a name and a number other than 0; even an empty line is an error. Returns false
  // at an error, and when the file cannot be read. The entries before the error stay.
  bool Load(const String& path);
  // Letter case counts. A name that is not listed has the default priority of the file, or 1.
  double GetPriority(std::u16string_view name) const;

 private:
  std::map<String, double, std::less<>> priorities_;
  double default_ = 1.0;
};

}  // namespace Vrel

#endif  // SUGGEST_PRIORITY_TABLE_H_
