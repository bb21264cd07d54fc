/*
 * Finds one row at a time by a condition on the key fields and hands it out with the cursor that
 * can update it. `Find` first tries the rows that the hash of the key points to, then searches the
 * table by the condition alone. It adds up the time of these searches, and once they are slow,
 * `ReadKeys` reads the keys of the whole table into a sorted list for later calls. The list only
 * narrows the search: the condition must hold for the row as well.
 */
#include "locators/batch/rows_by_key.h"

#include <algorithm>
#include <cmath>

#include "module/values/variants.h"
#include "module/workspaces/sql_names.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

String Quoted(String text) {
  // A quote inside the text would end the literal early, so it is doubled: O'Brien becomes
  // 'O''Brien'.
  ReplaceAll(&text, u"'", u"''");
  return u"'" + text + u"'";
}

[[noreturn]] void ThrowNoKey(const String& name) {
  throw StatusError{
      FailWith(E_FAIL, u"A row of the input has no value for the output's key %s.", name)};
}

// The condition that a field has this value. Throws for a missing key: it would find any row.
String IsEqual(const String& name, const VARIANT& value) {
  switch (value.vt) {
    case VT_EMPTY:
    case VT_NULL:
      ThrowNoKey(name);
    case VT_R4:
    case VT_R8: {
      const double number = value.vt == VT_R4 ? value.fltVal : value.dblVal;
      // NaN and the infinities cannot be written as a number in a condition, so they count as a
      // missing key.
      if (!std::isfinite(number)) ThrowNoKey(name);
      return name + u" = " + ValueToUSString(number);
    }
    case VT_I1:
    case VT_I2:
    case VT_I4:
    case VT_I8:
    case VT_UI1:
    case VT_UI2:
    case VT_UI4:
    case VT_UI8:
      return name + u" = " + ToText(value);
    case VT_DATE: {
      // Other programs write "2024-02-29T12:00:00Z", with any fraction, with a blank in place of
      // the T, or without what is 0. ":" comes behind all digits.
      constexpr size_t kDay = 10, kMinute = 16;
      String text = ToText(value), list, ranges;
      for (const char16_t between : {u'T', u' '}) {
        text[kDay] = between;
        list += (list.empty() ? u"" : u", ") + Quoted(text) + u", " + Quoted(text + u"Z");
        // Takes in fractions of any length: "12:00:00.5Z" sorts after "12:00:00." and before
        // "12:00:00.:", since the character behind the point is a digit.
        ranges +=
            u" OR " + name + u" BETWEEN " + Quoted(text + u".") + u" AND " + Quoted(text + u".:");
        // Only a full minute may be written without its seconds: 12:00:00 is also looked for as
        // 12:00, but 12:00:30 is not.
        if (!text.ends_with(u":00")) continue;
        list += u", " + Quoted(text.substr(0, kMinute)) + u", " +
                Quoted(text.substr(0, kMinute) + u"Z");
      }
      if (text.ends_with(u"00:00:00")) list += u", " + Quoted(text.substr(0, kDay));
      // `Find` joins conditions with AND, which binds more tightly than OR, so the parentheses
      // have to stay.
      return u"(" + name + u" IN (" + list + u")" + ranges + u")";
    }
    default:
      return name + u" = " + Quoted(ToText(value));
  }
}

size_t HashOf(const std::vector<Variant>& key) {
  String text;
  // The zero behind each value keeps the keys ("ab", "c") and ("a", "bc") apart. `Find` and
  // `ReadKeys` must both hash the values in the order of the fields.
  for (const Variant& value : key) text += VariantToText(value) + u'\0';
  return std::hash<String>()(text);
}

}  // namespace

RowsByKey::RowsByKey(ComPtr<ITable> table, StringArray fields)
    : table_(std::move(table)), fields_(std::move(fields)), sql_names_(fields_) {
  BString identifier;
  // A table that does not tell its identifier field leaves both names empty, and `Find` then never
  // calls `ReadKeys`.
  if (Succeeded(table_->GetIdentifierFieldName(identifier.Out()))) {
    identifier_ = sql_name_ = identifier.Str();
  }
  ComPtr<IWorkspace> workspace;
  if (const auto dataset = table_.As<IDataset>()) dataset->GetWorkspace(workspace.Out());
  const auto syntax = workspace.As<ISqlSyntax>();
  if (!syntax) return;
  // Only the names for conditions are changed. `fields_` and `identifier_` stay as they are,
  // because `ReadKeys` asks for columns by them.
  for (String& name : sql_names_) Check(MakeConditionFieldName(syntax.Get(), &name));
  if (!sql_name_.empty()) Check(MakeConditionFieldName(syntax.Get(), &sql_name_));
}

HRESULT RowsByKey::Open(const String& condition, ICursor** cursor, IRow** row) const {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  if (!filter) return E_OUTOFMEMORY;
  Check(filter->PutWhere(condition.c_str()));
  ComPtr<ICursor> found;
  Check(table_->OpenUpdateCursor(filter.Get(), VARIANT_FALSE, found.Out()));
  const HRESULT hr = found->NextRow(row);
  // S_FALSE means that no row fits. The cursor is handed out only together with a row.
  if (hr != S_OK) return hr;
  return *row ? found.CopyTo(cursor) : S_FALSE;
}

HRESULT RowsByKey::Find(const std::vector<Variant>& key, ICursor** cursor, IRow** row) {
  using Clock = std::chrono::steady_clock;
  *cursor = nullptr;
  *row = nullptr;
  return Guard([&] {
    String condition;
    for (size_t i = 0; i < key.size(); ++i) {
      condition += (condition.empty() ? u"" : u" AND ") + IsEqual(sql_names_[i], key[i]);
    }
    if (condition.empty()) {  // an empty condition would find any row
      return FailWith(E_FAIL, u"No key field tells which row of the output an answer is for.");
    }
    if (has_keys_) {
      const size_t hash = HashOf(key);
      // INT64_MIN sorts before every other identifier, so this is the first entry with the hash.
      // Rows that share it follow by rising identifier.
      for (auto at = std::ranges::lower_bound(keys_, std::pair(hash, INT64_MIN));
           at != keys_.end() && at->first == hash; ++at) {
        const HRESULT hr = Open(
            condition + u" AND " + sql_name_ + u" = " + Format(u"%d", at->second), cursor, row);
        // S_FALSE means that another key has the same hash, or that the row has changed since the
        // keys were read. The next entry is tried.
        if (hr != S_FALSE) return hr;
      }
    }
    // The search also finds keys that are equal but written differently.
    const Clock::time_point start = Clock::now();
    const HRESULT hr = Open(condition, cursor, row);
    if (hr == S_FALSE) {
      String values;
      for (size_t i = 0; i < key.size(); ++i) {
        values += (i > 0 ? u" and " : u"") + sql_names_[i] + u" = " + Excerpt(ToText(key[i]));
      }
      return FailWith(E_FAIL, u"No row of the output has %s.", Sentence(values));
    }
    Check(hr);
    constexpr std::chrono::milliseconds kLong(500);
    constexpr std::chrono::microseconds kWithIndex(300);
    spent_ += Clock::now() - start;
    ++searches_;
    // Reading all keys pays only after more than 500 ms in all and 300 µs per search on average.
    // 10,000 searches in 2 s take 200 µs each, so the table is left as it is.
    if (!has_keys_ && !identifier_.empty() && spent_ > kLong && spent_ > searches_ * kWithIndex) {
      ReadKeys();
    }
    return S_OK;
  });
}

void RowsByKey::ReadKeys() {
  const auto filter = CreateObject<IQueryFilter>(kQueryFilterClass);
  if (!filter) throw std::bad_alloc();
  Check(filter->AddSubField(identifier_.c_str()));
  for (const String& field : fields_) Check(filter->AddSubField(field.c_str()));
  ComPtr<ICursor> cursor;
  Check(table_->OpenCursor(filter.Get(), VARIANT_TRUE, cursor.Out()));
  std::vector<int32_t> columns;
  for (const String& field : fields_) columns.push_back(FindField(cursor.Get(), field.c_str()));
  const int32_t identifier = FindField(cursor.Get(), identifier_.c_str());
  std::vector<Variant> key(columns.size());
  HRESULT hr;
  for (ComPtr<IRow> row; (hr = cursor->NextRow(row.Out())) == S_OK && row;) {
    for (size_t i = 0; i < key.size(); ++i) Check(row->GetValue(columns[i], key[i].Out()));
    Variant number;
    Check(row->GetValue(identifier, number.Out()));
    keys_.emplace_back(HashOf(key), ToKind(number, VT_I8).llVal);
  }
  Check(hr);
  // `Find` looks for a hash by halves, which needs this order, so `has_keys_` is set only
  // afterwards.
  std::ranges::sort(keys_);
  has_keys_ = true;
}

}  // namespace Vrel
