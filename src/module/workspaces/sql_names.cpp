#include "module/workspaces/sql_names.h"

#include <algorithm>

#include "platform/core/values.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

// The workspace's quotes; 0 for one that it does not have.
struct Quotes {
  char16_t opening = 0;
  char16_t closing = 0;
};

HRESULT GetQuotes(ISqlSyntax* syntax, Quotes* out) {
  if (!syntax) return E_INVALIDARG;
  BString opening, closing;
  HRESULT hr = syntax->GetSpecialCharacter(ISqlSyntax::kOpeningQuote, opening.Out());
  if (Succeeded(hr)) hr = syntax->GetSpecialCharacter(ISqlSyntax::kClosingQuote, closing.Out());
  if (Succeeded(hr)) *out = {opening.c_str()[0], closing.c_str()[0]};
  return hr;
}

// Where the quoted name that begins at `from` has its closing quote; npos when none is there.
// Doubled quotes belong to the name.
size_t ClosingQuote(std::u16string_view text, size_t from, const Quotes& quotes) {
  if (!quotes.opening || !quotes.closing) return String::npos;
  if (from >= text.size() || text[from] != quotes.opening) return String::npos;
  size_t at = text.find(quotes.closing, from + 1);
  while (at < text.size() - 1 && text[at + 1] == quotes.closing) {
    at = text.find(quotes.closing, at + 2);
  }
  return at;
}

// Quoted names joined by dots and nothing else.
bool IsQuoted(std::u16string_view text, const Quotes& quotes) {
  for (size_t from = 0;;) {
    const size_t end = ClosingQuote(text, from, quotes);
    if (end == String::npos) return false;
    if (end == text.size() - 1) return true;
    if (text[end + 1] != u'.') return false;
    from = end + 2;
  }
}

}  // namespace

HRESULT UnquoteFieldName(ISqlSyntax* syntax, String* name) {
  Quotes quotes;
  if (HRESULT hr = GetQuotes(syntax, &quotes); Failed(hr)) return hr;
  if (name->empty() || ClosingQuote(*name, 0, quotes) != name->size() - 1) return S_OK;
  *name = name->substr(1, name->size() - 2);
  ReplaceAll(name, String(2, quotes.closing), String(1, quotes.closing));
  return S_OK;
}

HRESULT MakeValidFieldName(ISqlSyntax* syntax, String* name) {
  if (name->empty()) return S_OK;
  if (!syntax) return E_INVALIDARG;
  BString invalid;
  if (HRESULT hr = syntax->GetInvalidCharacters(invalid.Out()); Failed(hr)) return hr;
  const char16_t first = name->front();
  if (!IsDigit(first) && invalid.View().find(first) == std::u16string_view::npos &&
      std::all_of(name->begin(), name->end(),
                  [](char16_t unit) { return IsAlnum(unit) || unit == u'_' || unit == u'.'; })) {
    return S_OK;
  }

  Quotes quotes;
  if (HRESULT hr = GetQuotes(syntax, &quotes); Failed(hr)) return hr;
  if (!quotes.opening || !quotes.closing) return S_OK;
  const String inner(Trim(*name));
  *name = inner;
  if (inner.empty()) return S_OK;
  if (inner.front() != quotes.opening) name->insert(0, 1, quotes.opening);
  if (inner.back() != quotes.closing) *name += quotes.closing;
  if (IsQuoted(*name, quotes)) return S_OK;
  // Quotes inside are part of the name: no name can end its own quotes.
  *name = inner;
  ReplaceAll(name, String(1, quotes.closing), String(2, quotes.closing));
  *name = quotes.opening + *name + quotes.closing;
  return S_OK;
}

HRESULT MakeConditionFieldName(ISqlSyntax* syntax, String* name) {
  if (HRESULT hr = MakeValidFieldName(syntax, name); Failed(hr)) return hr;
  const auto is_plain = [](char16_t unit) { return IsAlnum(unit) || unit == u'_'; };
  if (name->empty() || !std::ranges::all_of(*name, is_plain)) return S_OK;
  Quotes quotes;
  if (HRESULT hr = GetQuotes(syntax, &quotes); Failed(hr)) return hr;
  if (quotes.opening && quotes.closing) *name = quotes.opening + *name + quotes.closing;
  return S_OK;
}

HRESULT GetUnquotedNameFor(ISqlSyntax* syntax, std::u16string_view qualified_name, String* database,
                           String* owner, String* table) {
  String name(qualified_name);
  if (HRESULT hr = UnquoteFieldName(syntax, &name); Failed(hr)) return hr;
  BString parts[3];
  HRESULT hr = syntax->SplitTableName(name.c_str(), parts[0].Out(), parts[1].Out(), parts[2].Out());
  if (Failed(hr)) return hr;
  *database = parts[0].Str();
  *owner = parts[1].Str();
  *table = parts[2].Str();
  return S_OK;
}

HRESULT GetValidFieldNameFor(ISqlSyntax* syntax, const String& database, const String& owner,
                             std::u16string_view name, String* out) {
  String plain(name);
  if (HRESULT hr = UnquoteFieldName(syntax, &plain); Failed(hr)) return hr;
  BString qualified;
  HRESULT hr =
      syntax->QualifyTableName(database.c_str(), owner.c_str(), plain.c_str(), qualified.Out());
  if (Failed(hr)) return hr;
  *out = qualified.Str();
  return MakeValidFieldName(syntax, out);
}

}  // namespace Vrel
