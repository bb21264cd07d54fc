/*
 * Runs the plug-in methods for texts, conditions, comparisons and arithmetic on tables of calls.
 * ExpectAnswers makes a new method for each row, configures it, runs it and compares both kind and
 * value of the answer through Show. Rows that must fail have a table of their own, with the status
 * and the value that is left behind.
 */
#include "engine/plugins/run_method.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

struct Call {
  const char16_t* method;
  std::vector<Variant> arguments;
  Variant expected;
  TestMethod::Properties parameters = {};
};

// Kind and value, so that 5 and 5.0 differ.
String Show(const VARIANT& value) {
  return Format(u"%d:%s", static_cast<int>(value.vt), VariantToText(value));
}

// The texts compared include the kind, so a right number of the wrong kind fails. The call is
// spelled out in the message, because all rows share these lines.
void ExpectAnswers(const std::vector<Call>& calls) {
  for (const Call& call : calls) {
    TestMethod method(call.method, call.parameters);
    String shown(call.method);
    for (const Variant& argument : call.arguments) shown += u" " + Show(argument);
    EXPECT_EQ(method.Run(call.arguments), S_OK) << ToUtf8(shown);
    EXPECT_EQ(ToUtf8(Show(method.value)), ToUtf8(Show(call.expected))) << ToUtf8(shown);
  }
}

// Its opposite does not fit into 32 bits, so it tests every place where a sign is turned around.
// It is also where INT32_MAX + 1 lands.
constexpr int32_t kSmallest = INT32_MIN;

TEST(ValueMethodsTest, Texts) {
  // Letters without a counterpart are dropped: a becomes x and b vanishes, so "cabba" gives "cxx".
  // Sets passed as arguments replace the configured ones.
  const TestMethod::Properties ab_to_x = {{u"Translate::From", u"ab"}, {u"Translate::To", u"x"}};
  // A negative length of Substring takes the letters before the start: from 4, -2 gives "cd". The
  // start -1 is the end of the text, so -3 gives "def". If the piece would begin before the text
  // it is moved, not cut: 2 - 5 is below 0, so five letters from the beginning are returned.
  ExpectAnswers({
      {u"NoOp", {5, u"b"}, 5},
      {u"NoOp", {}, Variant()},
      {u"Concatenate", {u"a", Variant::Null(), 5, u"b"}, u"a5b"},
      {u"Concatenate", {}, Variant()},
      {u"Substring", {u"abcdef", 0, 3}, u"abc"},
      {u"Substring", {u"abcdef", -1, -3}, u"def"},
      {u"Substring", {u"abcdef", 4, u"-2"}, u"cd"},
      {u"Substring", {u"abcdef", 2, -5}, u"abcde"},
      {u"Substring", {u"abc", 1, INT32_MAX}, u"bc"},
      {u"Substring", {u"abc", 5, 2}, u""},
      {u"Substring", {u"abc", kSmallest, kSmallest}, u"abc"},
      {u"Translate", {u"cabba"}, u"cxx", ab_to_x},
      {u"Translate", {u"cabba", u"c", u"k"}, u"kabba", ab_to_x},
      {u"Translate", {u"cabba", u"c"}, u"abba", ab_to_x},
      {u"Translate", {u"ab"}, u"ab"},
  });
}

TEST(ValueMethodsTest, Conditions) {
  // Text of nothing but spaces is false by default and true with this setting. Numbers are false
  // only at 0, and OpXor is true for an odd number of true arguments.
  const TestMethod::Properties spaces_count = {{u"IgnoreSpaces", false}};
  ExpectAnswers({
      {u"Select", {u"x", 1, 2}, 1},
      {u"Select", {u"  \t", 1, 2}, 2},
      {u"Select", {u"  \t", 1, 2}, 1, spaces_count},
      {u"Select", {0, 1}, Variant()},
      {u"OpNot", {Variant::Null()}, true},
      {u"OpNot", {0.5}, false},
      {u"OpAnd", {true, u"x", 3}, true},
      {u"OpAnd", {true, u" "}, false},
      {u"OpAnd", {}, false},
      {u"OpOr", {u"", 0, 1}, true},
      {u"OpXor", {true, true, true}, true},
      {u"OpXor", {true, true}, false},
  });
}

TEST(ValueMethodsTest, Comparisons) {
  // Two texts that both read as numbers are compared as numbers, so "10" is not less than "9".
  // With AsText the first letters decide, and it is.
  const TestMethod::Properties texts = {{u"AsText", true}}, any_case = {{u"CaseSensitive", false}};
  ExpectAnswers({
      {u"Compare", {u"10", u"<", u"9"}, false},
      {u"Compare", {u"10", u"<", u"9"}, true, texts},
      {u"Compare", {u"010", u"=", 10.0}, true},
      {u"Compare", {u"9000000000", u">", 5}, true},
      {u"Compare", {u"2b", u"<=", u"10"}, false},  // one is no number: both are texts
      {u"Compare", {u"abc", u"=", u"ABC"}, false},
      {u"Compare", {u"abc", u">=", u"ABC"}, true, any_case},
      {u"Compare", {Variant(), u"=", 0}, true},
      {u"Compare", {true, u"=", true}, false},  // no numbers
      {u"Belongs", {u"green"}, true, {{u"StringSet", u"red,,green,12"}}},
      {u"Belongs", {12}, true, {{u"StringSet", u"red,green,12"}}},
      {u"Belongs", {u"Green"}, false, {{u"StringSet", u"red,green"}}},
      {u"Belongs", {u""}, false, {{u"StringSet", u"red,,green"}}},
  });
  TestMethod belongs(u"Belongs", {{u"StringSet", u"red"}});
  // Configuring again must replace the list, not add to it.
  belongs.Configure({{u"StringSet", u"green"}});
  belongs.Run({u"red"});
  EXPECT_EQ(belongs.value, Variant(false)) << "a word of the earlier list";
}

TEST(ValueMethodsTest, Arithmetic) {
  // The kinds decide the result: whole numbers stay whole, so -7 / 2 is -3, cut towards zero, and
  // INT32_MAX + 1 wraps around instead of growing to 64 bits. Only a text too large for 32 bits
  // brings in 64. Arguments that are no numbers or cannot be read count as 0, and dividing by 0
  // gives Null even if more divisors follow.
  ExpectAnswers({
      {u"OpAdd", {2, u"3.5"}, 5.5},
      {u"OpAdd", {u"", Variant::Null()}, 0},
      {u"OpAdd", {2, u"two"}, 2},
      {u"OpAdd", {u"9000000000", 1}, int64_t{9000000001}},
      {u"OpAdd", {INT32_MAX, 1}, kSmallest},
      {u"OpAdd", {Unreadable(E_FAIL), 1}, 1},
      {u"OpSubtract", {10, 3, 2}, 5},
      {u"OpMultiply", {int16_t{300}, int16_t{300}}, 90000},
      {u"OpDivide", {-7, 2}, -3},
      {u"OpDivide", {7.0, 2}, 3.5},
      {u"OpDivide", {7, 0, 2}, Variant::Null()},
      {u"OpDivide", {kSmallest, -1}, kSmallest},
      {u"OpDivide", {}, 0},
  });
}

TEST(ValueMethodsTest, FailuresLeaveFalse) {
  const Variant missing = Unreadable(E_ACCESSDENIED);
  // The status of an argument that cannot be read becomes that of the call, unlike in arithmetic.
  // Conditions and comparisons then leave false, the other methods an empty value.
  const std::pair<Call, HRESULT> calls[] = {
      {{u"OpNot", {true, true}, false}, E_FAIL},
      {{u"OpAnd", {true, missing}, false}, E_ACCESSDENIED},
      {{u"Compare", {1, u"==", 1}, false}, E_FAIL},
      {{u"Compare", {1, u"", 1}, false}, E_FAIL},
      {{u"Compare", {1, u"=", missing}, false}, E_ACCESSDENIED},
      {{u"Belongs", {missing}, false}, E_ACCESSDENIED},
      {{u"Concatenate", {u"a", missing}, Variant()}, E_ACCESSDENIED},
      {{u"Concatenate", {String(6000, u'a'), String(6000, u'a')}, Variant()}, E_FAIL},
      {{u"Substring", {u"abc", 1, missing}, Variant()}, E_ACCESSDENIED},
      {{u"Select", {missing, 1, 2}, Variant()}, E_ACCESSDENIED},
  };
  for (const auto& [call, status] : calls) {
    TestMethod method(call.method);
    // An old value shows that a failing call overwrites it and does not just leave it alone.
    method.value = u"old";
    EXPECT_EQ(method.Run(call.arguments), status) << ToUtf8(call.method);
    EXPECT_EQ(method.value, call.expected) << ToUtf8(call.method);
  }
}

}  // namespace

}  // namespace Vrel
