#include "platform/data/sql_query.h"

#include <algorithm>
#include <mutex>

#include "platform/data/condition.h"
#include "platform/data/fields.h"
#include "platform/data/sqlite.h"

namespace Vrel {

namespace {

// All other words of a condition are columns or, before a parenthesis, functions.
constexpr std::u16string_view kSqlWords[] = {u"AND",  u"OR",      u"NOT",   u"IN",
                                             u"LIKE", u"BETWEEN", u"IS",    u"NULL",
                                             u"TRUE", u"FALSE",   u"ESCAPE"};

// What may stand before a parenthesis beside them. None reads a table or makes many rows.
constexpr std::u16string_view kFunctions[] = {
    u"ABS",    u"COALESCE", u"IFNULL", u"INSTR",  u"LENGTH",    u"LOWER", u"LTRIM",
    u"NULLIF", u"ROUND",    u"RTRIM",  u"SUBSTR", u"SUBSTRING", u"TRIM",  u"UPPER"};

// No text that an expression takes or makes is longer: some functions look for one in the other.
constexpr int kLongestText = 1 << 15;

bool IsOneOf(std::span<const std::u16string_view> words, std::u16string_view word) {
  return std::ranges::any_of(words, [&](auto& known) { return CompareNoCase(known, word) == 0; });
}

enum class Comparison { kNumber, kText, kNone };
Comparison ComparisonOf(int32_t type) {
  switch (type) {
    case kFieldInt16:
    case kFieldInt32:
    case kFieldFloat:
    case kFieldDouble:
    case kFieldIdentifier:
      return Comparison::kNumber;
    case kFieldText:
    case kFieldDate:  // as in the file, "2024-02-29T12:00:00"
    case kFieldDescribed:
    case kFieldIdentifierText:
      return Comparison::kText;
    default:
      return Comparison::kNone;
  }
}

constexpr StatusError kRefused{E_FAIL};

// The condition with every column in quotes. As nothing else than the words above stays a word, it
// can hold no statement, table or parameter of its own, nor a query in parentheses.
std::string ReadCondition(std::u16string_view sql, StringArray* columns) {
  std::string result;
  auto add_column = [&](const String& name) {
    auto same = [&](const String& known) { return CompareNoCase(known, name) == 0; };
    if (std::none_of(columns->begin(), columns->end(), same)) columns->push_back(name);
    result += QuoteName(name);
  };
  auto is_word = [&](size_t at) {
    return at < sql.size() && (IsAlnum(sql[at]) || sql[at] == u'_');
  };
  int depth = 0;
  for (size_t at = 0, end; at < sql.size(); at = end) {
    const char16_t unit = sql[at];
    if (unit == u'"' || unit == u'\'') {
      end = EndOfQuoted(sql, at);
      if (end == sql.npos) throw kRefused;
      if (unit == u'"') {
        add_column(WithoutQuotes(sql.substr(at, end - at)));
        continue;
      }
    } else if (is_word(at)) {
      for (end = at + 1; is_word(end) || (IsDigit(unit) && end < sql.size() && sql[end] == u'.');) {
        ++end;
      }
      std::u16string_view word = sql.substr(at, end - at);
      if (!IsDigit(unit) && !IsOneOf(kSqlWords, word)) {
        if (!TrimLeft(sql.substr(end)).starts_with(u'(')) {
          add_column(String(word));
          continue;
        }
        if (!IsOneOf(kFunctions, word)) throw kRefused;
      }
    } else {
      end = at + 1;
      if (unit == u'(') ++depth;
      if (unit == u')' && --depth < 0) throw kRefused;
      bool is_allowed = IsSpace(unit) || String(u"()=<>!+-*/%|&~,.").find(unit) != String::npos;
      if (!is_allowed || sql.substr(at, 2) == u"--" || sql.substr(at, 2) == u"/*") throw kRefused;
    }
    result += ToUtf8(sql.substr(at, end - at));
  }
  if (depth != 0) throw kRefused;
  return result;
}

// Binds a value as its column compares; without a type by its own kind. One that is missing or does
// not convert is null. `text` must stay until the statement has run.
void BindValue(Statement* statement, int at, Variant value, const int32_t* type,
               std::string* text) {
  bool is_text = type ? ComparisonOf(*type) == Comparison::kText : value.Kind() == VT_BSTR;
  auto convert = [&](uint16_t kind) {
    VARIANT converted = value.Detach();
    bool done = VariantChangeType(&converted, &converted, kind) == S_OK;
    value = Variant::Attach(converted);
    return done;
  };
  if (value.Kind() == VT_EMPTY || value.Kind() == VT_NULL ||
      (type && *type == kFieldDate && !convert(VT_DATE)) || !convert(is_text ? VT_BSTR : VT_R8)) {
    statement->BindNull(at);
  } else if (is_text) {
    *text = ToUtf8(ToText(value));
    statement->Bind(at, std::string_view(*text));
  } else {
    statement->Bind(at, value.Get().dblVal);
  }
}

}  // namespace

struct SqlQuery::Compiled {
  struct Evaluator {  // for one thread at a time
    struct Closer {
      void operator()(sqlite3* db) const { sqlite3_close(db); }
    };
    std::unique_ptr<sqlite3, Closer> db;  // outlives the statement
    Statement statement;
  };

  // A query over one row, which is made of parameters.
  Evaluator MakeEvaluator() const {
    Evaluator made;
    sqlite3* db = nullptr;
    int result = OpenSqlite(":memory:", SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, &db);
    made.db.reset(db);
    Check(HResultFromSqlite(result));
    sqlite3_limit(db, SQLITE_LIMIT_LENGTH, kLongestText);
    std::string row;
    for (size_t i = 0; i < columns.size(); ++i) {
      if (i > 0) row += ',';
      // A cast gives the column its type in comparisons with constants.
      if (!types.empty()) row += "CAST(";
      row.append("?").append(std::to_string(i + 1));
      if (!types.empty()) {
        row += ComparisonOf(types[i]) == Comparison::kNumber ? " AS NUMERIC)" : " AS TEXT)";
      }
      row.append(" AS ").append(QuoteName(columns[i]));
    }
    if (row.empty()) row += '1';
    made.statement = Statement(db, "SELECT 1 FROM (SELECT " + row + ") WHERE (" + expression + ")");
    return made;
  }

  StringArray columns;
  std::vector<int32_t> types;  // empty until they are set
  std::string expression;
  bool is_valid = false;

  std::mutex lock;  // of the list
  std::vector<Evaluator> idle;
};

SqlQuery::SqlQuery(std::u16string_view condition) : compiled_(std::make_unique<Compiled>()) {
  compiled_->is_valid = Try([&] {
    compiled_->expression = ReadCondition(condition, &compiled_->columns);
    compiled_->idle.push_back(compiled_->MakeEvaluator());
  });
}

SqlQuery::~SqlQuery() = default;

bool SqlQuery::IsValid() const { return compiled_->is_valid; }
const StringArray& SqlQuery::GetColumnNames() const { return compiled_->columns; }

bool SqlQuery::SetColumnTypes(std::span<const int32_t> types) {
  if (!compiled_->is_valid || types.size() != compiled_->columns.size()) return false;
  for (int32_t type : types) {
    if (ComparisonOf(type) == Comparison::kNone) return false;
  }
  compiled_->types.assign(types.begin(), types.end());
  compiled_->idle.clear();
  return true;
}

bool SqlQuery::EvaluateExpression(std::span<const Variant> values) const {
  Compiled& query = *compiled_;
  if (!query.is_valid || values.size() != query.columns.size()) return false;
  Compiled::Evaluator evaluator;
  {
    std::lock_guard guard(query.lock);
    if (!query.idle.empty()) {
      evaluator = std::move(query.idle.back());
      query.idle.pop_back();
    }
  }
  bool is_true = false;
  const bool is_done = Try([&] {
    if (!evaluator.db) evaluator = query.MakeEvaluator();
    std::vector<std::string> texts(values.size());  // must stay until the statement has run
    for (size_t i = 0; i < values.size(); ++i) {
      BindValue(&evaluator.statement, static_cast<int>(i + 1), values[i],
                query.types.empty() ? nullptr : &query.types[i], &texts[i]);
    }
    is_true = evaluator.statement.Step();
    evaluator.statement.Reset();
    std::lock_guard guard(query.lock);
    query.idle.push_back(std::move(evaluator));
  });
  return is_done && is_true;
}

}  // namespace Vrel
