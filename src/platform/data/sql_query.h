// A selection expression: decides from a request's values whether a participant takes the request.
//
//   SqlQuery query(u"\"COUNTRY\" = 'USA' AND ZIP > 500");
//   if (!query.IsValid()) …
//   query.SetColumnTypes(types);                    // FieldType codes, as GetColumnNames has them
//   bool takes = query.EvaluateExpression(values);  // the same order; any thread
//
// The expression is an SQL condition: comparisons, AND, OR, NOT, IN, LIKE, BETWEEN, IS NULL,
// parentheses. It can read its columns and nothing else. Double quotes always mean a column.
#ifndef PLATFORM_DATA_SQL_QUERY_H_
#define PLATFORM_DATA_SQL_QUERY_H_

#include <memory>
#include <span>

#include "platform/core/text.h"
#include "platform/core/values.h"

namespace Vrel {

class SqlQuery {
 public:
  explicit SqlQuery(std::u16string_view condition);  // upper-cased by the caller
  ~SqlQuery();
  SqlQuery(const SqlQuery&) = delete;
  SqlQuery& operator=(const SqlQuery&) = delete;

  bool IsValid() const;
  const StringArray& GetColumnNames() const;  // each once, in order of appearance
  // FieldType codes in column order; without them the columns compare by the kind of each value.
  // False, and nothing changes, for geometry, binary, unknown types or a wrong count. Call it
  // before other threads evaluate.
  bool SetColumnTypes(std::span<const int32_t> types);
  // Values in column order, texts trimmed and upper-cased by the caller. A missing value is empty
  // or null and makes its comparison false. Several threads at once.
  bool EvaluateExpression(std::span<const Variant> values) const;

 private:
  struct Compiled;
  std::unique_ptr<Compiled> compiled_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_SQL_QUERY_H_
