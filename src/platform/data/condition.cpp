/*
 * Turns a condition text into one SQL expression and resolves dotted names in it to columns of the
 * statement's tables. ConditionAsSql walks the text once from left to right, copies what it may
 * keep, drops comments and hands dotted names to FindColumn. FindColumn splits a name at its dots
 * and compares the front part with each table's name through LocalTableName, which takes off
 * quotes and owner. The functions share no state, and a refusal is a thrown StatusError.
 */
#include "platform/data/condition.h"

namespace Vrel {

namespace {

constexpr StatusError kRefused{E_FAIL};

bool IsNameQuote(char16_t unit) { return unit == u'"' || unit == u'`' || unit == u'['; }
// Setting bit 32 folds A-Z onto a-z. Units from 128 up count as letters, as in SQLite.
bool IsNameStart(char16_t unit) {
  return ((unit | 32) >= u'a' && (unit | 32) <= u'z') || unit == u'_' || unit >= 128;
}
bool IsNameUnit(char16_t unit) { return IsNameStart(unit) || IsDigit(unit) || unit == u'$'; }

const Column* ColumnOf(const NamedTable& table, std::u16string_view name) {
  int32_t at = table.info->Find(name);
  return at < 0 ? nullptr : &table.info->columns[at];
}

}  // namespace

size_t EndOfQuoted(std::u16string_view text, size_t from) {
  char16_t quote = text[from] == u'[' ? u']' : text[from];
  for (size_t at = from + 1; at < text.size(); ++at) {
    if (text[at] != quote) continue;
    // A doubled quote stands for one in the text and is stepped over, so 'it''s' ends behind its
    // last quote. A "]" cannot be doubled: the first one closes.
    if (quote == u']' || at + 1 == text.size() || text[at + 1] != quote) return at + 1;
    ++at;
  }
  return text.npos;
}

String WithoutQuotes(std::u16string_view text) {
  String plain;
  for (size_t at = 0; at < text.size();) {
    // Only quotes around a whole part are none of its own: "Length [m]" is a name as it stands.
    bool begins = at == 0 || text[at - 1] == u'.';
    size_t end = begins && IsNameQuote(text[at]) ? EndOfQuoted(text, at) : text.npos;
    if (end == text.npos || (end < text.size() && text[end] != u'.')) {
      plain += text[at++];
      continue;
    }
    char16_t quote = text[at] == u'[' ? u']' : text[at];
    for (++at; at + 1 < end; ++at) {
      plain += text[at];
      if (text[at] == quote) ++at;
    }
    at = end;
  }
  return plain;
}

String LocalTableName(std::u16string_view name, std::u16string_view user) {
  String plain = WithoutQuotes(Trim(name));
  if (user.empty()) return plain;
  String owner = String(user) + u'.';
  if (FindNoCase(plain, owner) == 0) return plain.substr(owner.size());
  // The owner may follow a database name: for user ann, "db.ann.Streets" has ".ann." at 2, and the
  // text from 2 + 1 + 4 = 7 on is "Streets".
  size_t at = FindNoCase(plain, u'.' + owner);
  return at == String::npos ? plain : plain.substr(at + 1 + owner.size());
}

std::string FindColumn(std::u16string_view name, std::span<const NamedTable> tables,
                       const Column** column) {
  const auto find = [&](std::u16string_view column_name, const auto& is_meant) {
    for (const NamedTable& table : tables) {
      const Column* found = is_meant(table) ? ColumnOf(table, column_name) : nullptr;
      if (!found) continue;
      if (column) *column = found;
      return table.prefix + found->quoted;
    }
    return std::string();
  };
  std::string sql;
  // Quotes and blanks may belong to the name: some files have a column "[street]".
  for (const String& whole : {String(name), WithoutQuotes(Trim(name))}) {
    // The whole text is tried as a column first, so a column with a dot in its own name wins over
    // a table and its column. The first table with a match decides.
    if (sql.empty()) sql = find(whole, [](const NamedTable&) { return true; });
    // Both names may have dots of their own.
    for (size_t dot = whole.rfind(u'.'); sql.empty() && dot != whole.npos;
         dot = dot == 0 ? whole.npos : whole.rfind(u'.', dot - 1)) {
      // Splits from the last dot backwards: "a.b.c" is tried as column c of a.b, then as b.c of a.
      sql = find(whole.substr(dot + 1), [&](const NamedTable& table) {
        return CompareNoCase(LocalTableName(whole.substr(0, dot), table.user), table.info->name) ==
               0;
      });
    }
  }
  return sql;
}

std::string ConditionAsSql(std::u16string_view condition, std::span<const NamedTable> tables) {
  if (Trim(condition).empty()) return "(1)";
  auto end_of_quoted = [&](size_t at) {
    size_t end = EndOfQuoted(condition, at);
    if (end == condition.npos) throw kRefused;
    return end;
  };
  String sql = u"(";
  int depth = 0;
  for (size_t at = 0; at < condition.size();) {
    char16_t unit = condition[at];
    std::u16string_view rest = condition.substr(at);
    size_t end = at + 1;
    if (unit == u'\'') {
      end = end_of_quoted(at);
    } else if (IsNameStart(unit) || IsNameQuote(unit)) {
      // A name with all that dots join to it. With a dot in it, it may mean a column in a way that
      // SQL does not know: "T.F".
      for (end = at;;) {
        if (end < condition.size() && IsNameQuote(condition[end])) {
          end = end_of_quoted(end);
        } else {
          while (end < condition.size() && IsNameUnit(condition[end])) ++end;
        }
        if (end + 1 >= condition.size() || condition[end] != u'.') break;
        if (!IsNameStart(condition[end + 1]) && !IsNameQuote(condition[end + 1])) break;
        ++end;
      }
      std::u16string_view name = condition.substr(at, end - at);
      // A name without a dot is not looked up, for it may be a keyword or a function.
      std::string column = name.find(u'.') == name.npos ? "" : FindColumn(name, tables);
      if (column.empty() && IsNameQuote(unit) && EndOfQuoted(condition, at) == end) {
        column = QuoteColumn(ToUtf8(WithoutQuotes(name)));
      }
      if (!column.empty()) {
        sql += ToWide(column);
        at = end;
        continue;
      }
    } else if (IsDigit(unit)) {
      while (end < condition.size() && (IsNameUnit(condition[end]) || condition[end] == u'.')) {
        ++end;
      }
    } else if (rest.starts_with(u"--") || rest.starts_with(u"/*")) {
      bool is_line = unit == u'-';
      size_t close = condition.find(is_line ? u"\n" : u"*/", at + 2);
      if (close == String::npos && !is_line) throw kRefused;
      // A comment becomes one blank, which keeps its neighbours apart. Copied as it stands, an
      // open "--" would swallow the closing parenthesis that is added at the end.
      at = close == String::npos ? condition.size() : close + (is_line ? 1 : 2);
      sql += u' ';
      continue;
    } else if (unit == u'(') {
      ++depth;
    } else if (unit == u')') {
      // The depth is checked at each step, not only at the end: "1) OR (1" has as many opening as
      // closing parentheses, but would leave the outer pair.
      if (--depth < 0) throw kRefused;
    } else if (std::u16string_view(u";?:@$#\0", 7).find(unit) != rest.npos) {
      throw kRefused;  // a second statement, a parameter, the end of the text
    }
    sql += condition.substr(at, end - at);
    at = end;
  }
  if (depth != 0) throw kRefused;
  return ToUtf8(sql) + ")";
}

}  // namespace Vrel
