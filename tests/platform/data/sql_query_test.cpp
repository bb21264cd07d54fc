/*
 * Tests SqlQuery in the order of calls that it needs: construct it from a condition, ask whether
 * it is valid, set one type for each named column, then evaluate it with one value for each
 * column. One query is also shared by several threads once its types are set. The last test holds
 * the border between a plain condition and all other SQL.
 */
#include "platform/data/sql_query.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "platform/data/fields.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Types and values go by position, in the order in which the columns first appear in the
// condition. A refused condition is reported here by itself, so it cannot pass as an expected
// false.
bool Holds(const char16_t* condition, std::vector<int32_t> types, std::vector<Variant> values) {
  SqlQuery query(condition);
  EXPECT_TRUE(query.IsValid()) << ToUtf8(condition);
  EXPECT_TRUE(query.SetColumnTypes(types)) << ToUtf8(condition);
  return query.EvaluateExpression(values);
}

TEST(SqlQueryThreads, DecidesFromTypedValues) {
  SqlQuery query(u"\"COUNTRY\" = 'USA' AND ZIP > 500");
  ASSERT_TRUE(query.IsValid());
  EXPECT_THAT(query.GetColumnNames(), ElementsAre(u"COUNTRY", u"ZIP"));
  // One type for two columns is too few, and neither a geometry nor a binary column can be
  // compared. A refusal does not spoil the query: the good types are taken afterwards.
  EXPECT_FALSE(query.SetColumnTypes(std::vector<int32_t>{kFieldText}));
  EXPECT_FALSE(query.SetColumnTypes(std::vector<int32_t>{kFieldText, kFieldGeometry}));
  EXPECT_FALSE(query.SetColumnTypes(std::vector<int32_t>{kFieldBinary, kFieldInt32}));
  ASSERT_TRUE(query.SetColumnTypes(std::vector<int32_t>{kFieldText, kFieldInt32}));

  // ZIP is a number column, so the texts are compared as numbers: 90 is below 500, though as a
  // text it would sort behind it. A missing country makes the condition false.
  auto decide = [&] {
    return query.EvaluateExpression(std::vector<Variant>{u"USA", u"1000"}) &&
           !query.EvaluateExpression(std::vector<Variant>{u"USA", u"90"}) &&
           !query.EvaluateExpression(std::vector<Variant>{Variant(), u"1000"});
  };
  EXPECT_TRUE(decide());
  std::atomic<int> right{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      // decide adds 1 or 0, so the sum is 400 only if no evaluation disturbed another.
      for (int round = 0; round < 50; ++round) right += decide();
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(right, 8 * 50);
}

TEST(SqlQuery, KnowsTheUsualConditions) {
  const int32_t text = kFieldText, number = kFieldInt32;
  // A value that is missing, or is no number in a number column, makes both a comparison and its
  // opposite false, as the two rows with MANY show. The date 45351.5 is noon of 2024-02-29 and so
  // lies after the first of February.
  const struct {
    const char16_t* condition;
    std::vector<int32_t> types;
    std::vector<Variant> values;
    bool expected;
  } cases[] = {
      {u"A IN ('X', 'Y')", {text}, {u"Y"}, true},
      {u"NOT (A LIKE 'NEW%')", {text}, {u"NEW YORK"}, false},
      {u"A LIKE 'NEW%' OR A IS NULL", {text}, {Variant::Null()}, true},
      {u"A <> 'X'", {text}, {Variant::Null()}, false},
      {u"N BETWEEN 1 AND 2.5", {number}, {2.4}, true},
      {u"N = '1000'", {number}, {u"1000"}, true},
      {u"P = 01234", {text}, {u"1234"}, true},
      {u"N > 5", {number}, {u"MANY"}, false},  // no number: missing
      {u"N <= 5", {number}, {u"MANY"}, false},
      {u"A = 'O''HARA; (--'", {text}, {u"O'HARA; (--"}, true},
      {u"ORDER = 'B' AND \"MY \"\"T\"\"\" = 1", {text, number}, {u"B", 1}, true},
      {u"D > '2024-02-01'", {kFieldDate}, {Variant::Date(45351.5)}, true},
      {u"\u00DCBER = 'J'", {text}, {u"J"}, true},
      {u"1 = 1", {}, {}, true},
  };
  for (auto& row : cases) {
    EXPECT_EQ(Holds(row.condition, row.types, row.values), row.expected) << ToUtf8(row.condition);
  }
}

TEST(SqlQuery, NamesEachColumnOnceInOrderOfAppearance) {
  SqlQuery query(u"B LIKE A AND (\"b\" = 1 OR UPPER(C) = 'D' AND TRUE)");
  EXPECT_TRUE(query.IsValid());
  // The quoted "b" is B again, and neither the function UPPER nor the constant TRUE is a column.
  EXPECT_THAT(query.GetColumnNames(), ElementsAre(u"B", u"A", u"C"));
}

TEST(SqlQuery, RefusesAllElse) {
  for (const char16_t* condition :
       {u"", u"A =", u"A = 'X", u"A = 1) OR (1", u"A = 1; DROP TABLE T", u"A = ?1", u"A = 1 -- B",
        u"(SELECT 1)", u"A IN (SELECT NAME FROM SQLITE_MASTER)", u"NOSUCH(A) = 1", u"A.B = 1",
        u"A = 1 UNION SELECT 1", u"(SELECT(COUNT(*))FROM(JSON_EACH('[1,2]')))>0", u"(SELECT(1))=1",
        u"A IN(SELECT(1))", u"RANDOMBLOB(9) = A", u"LOAD_EXTENSION(A) = 1"}) {
    SqlQuery query(condition);
    EXPECT_FALSE(query.IsValid()) << ToUtf8(condition);
    // Even empty lists are refused here, though the valid condition 1 = 1 takes them.
    EXPECT_FALSE(query.SetColumnTypes({}));
    EXPECT_FALSE(query.EvaluateExpression({}));
  }
}

}  // namespace

}  // namespace Vrel
