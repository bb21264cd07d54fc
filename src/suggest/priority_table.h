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
  // Adds the entries of a file; of two with one name the first counts. False when the file cannot
  // be read, or when a line, also an empty one, is neither a remark nor a name and a number other
  // than 0; what stands in front of it is kept.
  bool Load(const String& path);
  // Letter case counts. 1 for what is not listed, unless a file says otherwise.
  double GetPriority(std::u16string_view name) const;

  const String& path() const { return path_; }  // of the last file that was loaded

 private:
  String path_;
  std::map<String, double, std::less<>> priorities_;
  double default_ = 1.0;
};

}  // namespace Vrel

#endif  // SUGGEST_PRIORITY_TABLE_H_
