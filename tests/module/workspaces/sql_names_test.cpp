/*
 * Tests how SQL names are quoted, unquoted, split and joined, against a small syntax object whose
 * quote characters each test picks. In the table test one variable goes through MakeValidFieldName
 * and then UnquoteFieldName, so the second result builds on the first. The other test splits a
 * name and feeds the parts to the join.
 */
#include "module/workspaces/sql_names.h"

#include <gtest/gtest.h>

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/workspace.h"

namespace Vrel {

namespace {

class Syntax final : public ComObject<ISqlSyntax> {
 public:
  // Keeps only a view, so the text must outlive the object, as literals do. Its first character
  // opens and its second closes; an empty text means no quotes.
  explicit Syntax(const char16_t* quotes) : quotes_(quotes) {}
  HRESULT QualifyTableName(const char16_t* database, const char16_t* owner, const char16_t* table,
                           BSTR* out) override {
    String name;
    for (const char16_t* part : {database, owner, table}) {
      // Empty parts leave no stray dot: an empty database, ann and My T give ann.My T.
      if (*part) (name += name.empty() ? u"" : u".") += part;
    }
    return HandOut(name, out);
  }
  HRESULT SplitTableName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table) override {
    const String text = name;
    const size_t dot = text.find(u'.');
    HandOut(u"", database);
    HandOut(dot == String::npos ? u"" : text.substr(0, dot), owner);
    // Without a dot, npos + 1 wraps to 0 and the whole text is the table. With several, the first
    // one splits: a.b.c gives a and b.c.
    return HandOut(text.substr(dot + 1), table);
  }
  HRESULT SplitColumnName(const char16_t*, BSTR*, BSTR*, BSTR*, BSTR*) override {
    return E_NOTIMPL;
  }
  HRESULT QualifyColumnName(const char16_t*, const char16_t*, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetSpecialCharacter(int32_t which, BSTR* out) override {
    const size_t at = which == kOpeningQuote ? 0 : 1;
    return HandOut(at < quotes_.size() ? quotes_.substr(at, 1) : u"", out);
  }
  HRESULT GetInvalidCharacters(BSTR* out) override { return HandOut(u"$0123456789", out); }

 private:
  std::u16string_view quotes_;
};

TEST(SqlNames, QuotesWhatNeedsIt) {
  struct Row {
    const char16_t *name, *valid, *plain;  // plain: unquoted again
  };
  // The place of a character matters: the 1 in 1st forces quotes, the one in Streets_1 does not. A
  // missing closing quote is added, and inner quotes are doubled.
  const Row rows[] = {
      {u"ann.Streets_1", u"ann.Streets_1", u"ann.Streets_1"},
      {u"Straße", u"Straße", u"Straße"},
      {u"1st", u"\"1st\"", u"1st"},
      {u"$a", u"\"$a\"", u"$a"},
      {u" My Table ", u"\"My Table\"", u"My Table"},
      {u"\"My Table\"", u"\"My Table\"", u"My Table"},
      {u"\"My Table", u"\"My Table\"", u"My Table"},
      {u"\"ann\".\"My T\"", u"\"ann\".\"My T\"", u"\"ann\".\"My T\""},
      {u"a\" OR \"1", u"\"a\"\" OR \"\"1\"", u"a\" OR \"1"},
      {u"\"a\" OR \"1\"", u"\"\"\"a\"\" OR \"\"1\"\"\"", u"\"a\" OR \"1\""},
      {u"\"", u"\"\"\"\"", u"\""},
      {u"  ", u"", u""},
      {u"", u"", u""},
  };
  auto syntax = MakeObject<Syntax>(u"\"\"");
  for (const Row& row : rows) {
    String name = row.name;
    EXPECT_EQ(MakeValidFieldName(syntax.Get(), &name), S_OK);
    EXPECT_EQ(name, row.valid) << ToUtf8(row.name);
    EXPECT_EQ(UnquoteFieldName(syntax.Get(), &name), S_OK);
    EXPECT_EQ(name, row.plain) << ToUtf8(row.name);
  }
  // The closing character ] is doubled inside the name, as the double quote is above.
  String name = u"a]b c";
  EXPECT_EQ(MakeValidFieldName(MakeObject<Syntax>(u"[]").Get(), &name), S_OK);
  EXPECT_EQ(name, u"[a]]b c]");
  name = u"\"half";
  EXPECT_EQ(UnquoteFieldName(syntax.Get(), &name), S_OK);
  EXPECT_EQ(name, u"\"half");
  // With no quote characters to use, the name comes back unchanged.
  EXPECT_EQ(MakeValidFieldName(MakeObject<Syntax>(u"").Get(), &name), S_OK);
  EXPECT_EQ(name, u"\"half");
}

TEST(SqlNames, SplitsAndJoins) {
  auto syntax = MakeObject<Syntax>(u"\"\"");
  String database = u"old", owner, table, name;
  EXPECT_EQ(GetUnquotedNameFor(syntax.Get(), u"\"ann.My T\"", &database, &owner, &table), S_OK);
  EXPECT_EQ(database, u"");
  EXPECT_EQ(owner, u"ann");
  EXPECT_EQ(table, u"My T");
  EXPECT_EQ(GetValidFieldNameFor(syntax.Get(), database, owner, u"\"My T\"", &name), S_OK);
  EXPECT_EQ(name, u"\"ann.My T\"");
}

}  // namespace

}  // namespace Vrel
