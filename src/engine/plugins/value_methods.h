// Small methods with which a definition makes values out of others. What does not convert counts as
// the empty text, 0 or false.
//
//   NoOp         (value …) -> the value
//   Concatenate  (value …) -> all as one text
//   Substring    (text, start, count) -> a part of it. A start below 0 counts from the end, -1 is
//                the end itself; a count below 0 takes what stands before the start
//   Select       (condition, value, other value) -> one of the two
//   Translate    (text [, from, to]) -> the text with each letter of `from` replaced by the one at
//                the same place of `to`, or dropped when `to` is shorter. Without the two:
//                "Translate::From", "Translate::To"
//   Belongs      (text) -> whether it is one of the words of "StringSet": "red,green"
//   Compare      (value, "=" "<" "<=" ">" or ">=", value) -> numbers by value, else texts. With
//                "AsText" always as texts; "CaseSensitive" (true)
//   OpNot (condition), OpAnd, OpOr, OpXor (condition …) -> true or false
//   OpAdd, OpSubtract, OpMultiply, OpDivide (number …) -> from left to right, in the widest kind of
//                number among them. Whole numbers wrap; divided by 0 they give null
//
// A condition is true for a number that is not 0 and for a text that is not empty; blanks count as
// empty unless "IgnoreSpaces" is false.
#ifndef ENGINE_PLUGINS_VALUE_METHODS_H_
#define ENGINE_PLUGINS_VALUE_METHODS_H_

#include <functional>
#include <set>
#include <unordered_map>

#include "engine/plugins/base_plugin.h"

namespace Vrel {

class NoOp : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class Concatenate : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class Substring : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class Translate : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  using Table = std::unordered_map<char16_t, char16_t>;  // 0: the letter is dropped
  static Table MakeTable(std::u16string_view from, std::u16string_view to);
  Table table_;
};

class Belongs : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  std::set<String> words_;
};

class Compare : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  // Below 0, 0 or above 0 as the left one is less, equal or greater.
  int CompareTexts(const VARIANT& left, const VARIANT& right) const;

  bool case_sensitive_ = true;
  bool as_text_ = false;
};

// Methods that take conditions.
class ConditionPlugin : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  bool IsTrue(const VARIANT& value) const;

 private:
  bool ignore_spaces_ = true;
};

class Select : public ConditionPlugin {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class OpNot : public ConditionPlugin {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

// Joined with the result so far, which begins as false for no argument.
template <class Join>
class BoolOpPlugin : public ConditionPlugin {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet*, Variant* out) override {
    *out = false;
    bool all = false;
    for (int32_t i = 0; i < arguments.count(); ++i) {
      const bool each = IsTrue(arguments[i]);
      all = i == 0 ? each : Join()(all, each);
    }
    *out = all;
  }
};
using OpAnd = BoolOpPlugin<std::logical_and<>>;
using OpOr = BoolOpPlugin<std::logical_or<>>;
using OpXor = BoolOpPlugin<std::not_equal_to<>>;

enum class Arithmetic { kAdd, kSubtract, kMultiply, kDivide };
Variant Calculate(const PluginArguments& arguments, Arithmetic operation);

template <Arithmetic kOperation>
class OperatorPlugin : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet*, Variant* out) override {
    *out = Calculate(arguments, kOperation);
  }
};
using OpAdd = OperatorPlugin<Arithmetic::kAdd>;
using OpSubtract = OperatorPlugin<Arithmetic::kSubtract>;
using OpMultiply = OperatorPlugin<Arithmetic::kMultiply>;
using OpDivide = OperatorPlugin<Arithmetic::kDivide>;

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_VALUE_METHODS_H_
