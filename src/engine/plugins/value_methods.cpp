/*
 * Computes single values out of a method's arguments: texts, conditions, arithmetic and
 * comparisons. Properties are read into members by ReadParameters, and Run then works from these
 * and the arguments. Calculate and Compare share one path for numbers: ToNumeric turns nothing and
 * texts into numbers, MakeAlike brings two values to one kind, and a switch on that kind does the
 * work. They differ on texts that are no numbers, which Calculate takes as 0 while Compare falls
 * back to comparing texts.
 */
#include "engine/plugins/value_methods.h"

#include <algorithm>
#include <cstdlib>
#include <type_traits>

#include "module/values/properties.h"
#include "module/values/texts.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"

namespace Vrel {

// ---- Texts -------------------------------------------------------------------------------------

void NoOp::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  // Further arguments are ignored, and without any the result stays untouched.
  if (arguments.count() > 0) *out = arguments[0];
}

void Concatenate::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  if (arguments.count() == 0) return;
  constexpr size_t kLongest = 10'000;  // of an address: a definition may double it again and again
  String all;
  for (int32_t i = 0; i < arguments.count(); ++i) all += VariantToText(arguments[i]);
  // The limit holds for the joined text: 10,000 letters pass, 10,001 throw. As each result is
  // checked, a chain of doublings stops at the first one that is too long.
  if (all.size() > kLongest) {
    throw StatusError{
        FailWith(E_FAIL, u"A definition makes a text of more than %d letters.", kLongest)};
  }
  *out = all;
}

void Substring::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  const String text = VariantToText(arguments[0]);
  int64_t start = arguments.Integer(1);
  const int64_t count = arguments.Integer(2), length = static_cast<int64_t>(text.size());
  // In "abcdef" a start of -1 becomes 6, the end, and -3 becomes 4, which leaves "ef".
  if (start < 0) start += length + 1;
  // A negative count moves the start back and then serves as a length: start 6 with count -2 takes
  // the two letters from 4.
  if (count < 0) start += count;
  // A start beyond the length would make substr throw; a count that is too long is cut by substr
  // itself.
  start = std::clamp<int64_t>(start, 0, length);
  *out = std::u16string_view(text).substr(start, std::abs(count));
}

// From "abc" to "xy" maps a to x and b to y, and drops c. When a letter occurs twice in `from`,
// its last place counts.
Translate::Table Translate::MakeTable(std::u16string_view from, std::u16string_view to) {
  Table table;
  for (size_t i = 0; i < from.size(); ++i) table[from[i]] = i < to.size() ? to[i] : 0;
  return table;
}

void Translate::ReadParameters(IPropertySet* set) {
  String from, to;
  GetPropertyAsString(set, u"Translate::From", &from);
  GetPropertyAsString(set, u"Translate::To", &to);
  table_ = MakeTable(from, to);
}

void Translate::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  const String text = VariantToText(arguments[0]);
  Variant from;
  Table own;
  // A table from the arguments replaces the one from the properties entirely; the two are not
  // merged.
  const bool has_own = arguments.Find(1, &from);
  if (has_own) own = MakeTable(VariantToText(from), VariantToText(arguments.OrEmpty(2)));
  const Table& table = has_own ? own : table_;
  String translated;
  // Each letter of the input is looked up once and replacements are not looked up again, so "ab"
  // to "ba" swaps the two letters.
  for (char16_t letter : text) {
    const auto found = table.find(letter);
    if (found == table.end()) {
      translated += letter;
    } else if (found->second != 0) {
      translated += found->second;
    }
  }
  *out = translated;
}

void Belongs::ReadParameters(IPropertySet* set) {
  String list;
  GetPropertyAsString(set, u"StringSet", &list);
  std::vector<std::u16string_view> words;
  SplitTokens(list, u",", true, &words);
  // The words are views into the local list, so the set has to own copies of them.
  words_ = {words.begin(), words.end()};
}

void Belongs::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  *out = false;
  *out = words_.contains(VariantToText(arguments[0]));
}

// ---- Conditions --------------------------------------------------------------------------------

void ConditionPlugin::ReadParameters(IPropertySet* set) {
  GetPropertyAsBool(set, u"IgnoreSpaces", &ignore_spaces_, true);
}

// Texts are judged by whether anything is in them, not by their meaning: "0" and "false" are true.
// Trimming one side is enough to empty a text of blanks.
bool ConditionPlugin::IsTrue(const VARIANT& value) const {
  if (value.vt != VT_BSTR) return ToKind(value, VT_BOOL).boolVal != VARIANT_FALSE;
  const std::u16string_view text = ViewOfText(value.bstrVal);
  return !(ignore_spaces_ ? TrimLeft(text) : text).empty();
}

void Select::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  *out = arguments.OrEmpty(IsTrue(arguments[0]) ? 1 : 2);
}

void OpNot::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  *out = false;
  // The result is already false when the number of arguments is checked.
  arguments.Expect(1, 1);
  *out = !IsTrue(arguments[0]);
}

// ---- Numbers -----------------------------------------------------------------------------------

namespace {

// Ranks the kinds of numbers: of two, the higher one is used for both.
int RankOf(uint16_t kind) {
  // The order decides the outcome of mixed kinds: an I4 and an R8 meet as R8. Kinds that are not
  // listed rank below all others, so they take on the kind of a listed partner.
  constexpr uint16_t kKinds[] = {VT_EMPTY, VT_NULL, VT_BOOL, VT_I1,  VT_UI1, VT_I2, VT_UI2,
                                 VT_I4,    VT_UI4,  VT_I8,   VT_UI8, VT_R4,  VT_R8, VT_BSTR};
  const auto found = std::find(std::begin(kKinds), std::end(kKinds), kind);
  return found == std::end(kKinds) ? -1 : static_cast<int>(found - std::begin(kKinds));
}

// A text as the narrowest number that holds it. False when it is none.
bool TextToNumber(const VARIANT& text, Variant* out) {
  // The text is read both as a whole number and as a double: "12" becomes I4, "3000000000" I8, and
  // "2.5" R8, because its two readings differ. A text that is no number fails in the final
  // conversion.
  const int64_t whole = ToKind(text, VT_I8).llVal;
  uint16_t kind = whole == static_cast<int32_t>(whole) ? VT_I4 : VT_I8;
  if (ToKind(text, VT_R8).dblVal != static_cast<double>(whole)) kind = VT_R8;
  return Succeeded(VariantChangeType(out->Out(), &text, kind));
}

// Nothing is 0, texts become numbers. False for a text that is none.
bool ToNumeric(Variant* value) {
  switch (value->Kind()) {
    case VT_EMPTY:
    case VT_NULL:
      *value = 0;
      return true;
    // Widening here spares the switches in Calculate and Compare a case for R4.
    case VT_R4:
      *value = static_cast<double>(value->Get().fltVal);
      return true;
    case VT_BSTR: {
      Variant number;
      const bool is_number = TextToNumber(*value, &number);
      // The value changes only on success, so a caller still has the text after false.
      if (is_number) *value = std::move(number);
      return is_number;
    }
    default:
      return true;
  }
}

void ConvertTo(uint16_t kind, Variant* value) {
  // An unlisted kind is no target, so two values of unlisted kinds stay as they are.
  if (value->Kind() == kind || RankOf(kind) < 0) return;
  VARIANT converted = ToKind(*value, kind);
  converted.vt = kind;  // what does not convert is 0
  *value = Variant::Attach(converted);
}

// Gives both the kind that ranks higher, the right one's for equal ranks.
void MakeAlike(Variant* left, Variant* right) {
  if (RankOf(left->Kind()) <= RankOf(right->Kind())) {
    ConvertTo(right->Kind(), left);
  } else {
    ConvertTo(left->Kind(), right);
  }
}

template <class T>
Variant Combine(T left, T right, Arithmetic operation) {
  // Only whole numbers need care with overflow and with division by 0; floating point division
  // goes straight through.
  if constexpr (std::is_floating_point_v<T>) {
    switch (operation) {
      case Arithmetic::kAdd:
        return left + right;
      case Arithmetic::kSubtract:
        return left - right;
      case Arithmetic::kMultiply:
        return left * right;
      case Arithmetic::kDivide:
        return left / right;
    }
  } else {
    using Wrapping = std::make_unsigned_t<T>;
    // Signed overflow is undefined in C++, so the work is done unsigned: as I4, 2147483647 + 1
    // gives -2147483648.
    const Wrapping a = left, b = right;
    switch (operation) {
      case Arithmetic::kAdd:
        return static_cast<T>(a + b);
      case Arithmetic::kSubtract:
        return static_cast<T>(a - b);
      case Arithmetic::kMultiply:
        return static_cast<T>(a * b);
      case Arithmetic::kDivide:
        if (right == 0) return Variant::Null();
        // The smallest number divided by -1 wraps to itself.
        if (std::is_signed_v<T> && right == static_cast<T>(-1)) return static_cast<T>(0 - a);
        return static_cast<T>(left / right);
    }
  }
  return {};
}

}  // namespace

// Folds from left to right, and the kind widens only when a wider value comes: 7, 2 and "2.5"
// divided give 3 in whole numbers first, then 3 / 2.5 = 1.2.
Variant Calculate(const PluginArguments& arguments, Arithmetic operation) {
  // This 0 also sets the least kind: a first value of I2 is lifted to I4, so the switch below
  // needs no narrower cases.
  Variant result = 0;
  bool is_undefined = false;  // after a division by 0
  for (int32_t i = 0; i < arguments.count(); ++i) {
    Variant value;
    // Once a division by 0 has given null, later arguments are skipped; ToNumeric would otherwise
    // turn a null into 0.
    if (!arguments.Find(i, &value) || is_undefined) continue;
    if (!ToNumeric(&value)) value = 0;
    MakeAlike(&value, &result);
    // The first value is taken as it is; combining it with the initial 0 would spoil products and
    // quotients.
    if (i == 0) {
      result = std::move(value);
      continue;
    }
    const VARIANT &left = result, &right = value;
    switch (result.Kind()) {
      case VT_I4:
        result = Combine(left.lVal, right.lVal, operation);
        break;
      case VT_UI4:
        result = Combine(left.ulVal, right.ulVal, operation);
        break;
      case VT_I8:
        result = Combine(left.llVal, right.llVal, operation);
        break;
      case VT_UI8:
        result = Combine(left.ullVal, right.ullVal, operation);
        break;
      case VT_R8:
        result = Combine(left.dblVal, right.dblVal, operation);
        break;
    }
    is_undefined = result.Kind() == VT_NULL;
  }
  return result;
}

void Compare::ReadParameters(IPropertySet* set) {
  GetPropertyAsBool(set, u"CaseSensitive", &case_sensitive_, true);
  GetPropertyAsBool(set, u"AsText", &as_text_, false);
}

int Compare::CompareTexts(const VARIANT& left, const VARIANT& right) const {
  const String a = VariantToText(left), b = VariantToText(right);
  return case_sensitive_ ? a.compare(b) : CompareNoCase(a, b);
}

// The sign is split into whether equality suffices and which direction is wanted. For 3 "<=" 5 the
// difference is -1, which matches the '<'. With "=" the wanted letter matches neither direction,
// so only equal values give true.
void Compare::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  *out = false;
  Variant left = arguments[0];
  const String sign = arguments.Text(1);
  Variant right = arguments[2];
  const bool may_be_equal = sign.ends_with(u'=');
  const char16_t wanted = sign.empty() ? 0 : sign[0];
  if (sign != u"=" && sign != u"<" && sign != u"<=" && sign != u">" && sign != u">=") {
    throw StatusError{E_FAIL};
  }

  // Comparing avoids the overflow that a subtraction could run into.
  const auto order = [](auto a, auto b) { return a == b ? 0 : a < b ? -1 : 1; };
  int difference = 0;
  // ToNumeric works on copies, since the originals are still needed when one side is no number.
  // Then both are compared as texts: "10" is above "9" as a number, but "10" stands before "9a" as
  // a text.
  Variant a = left, b = right;
  if (as_text_ || !ToNumeric(&a) || !ToNumeric(&b)) {
    difference = CompareTexts(left, right);
  } else {
    MakeAlike(&a, &b);
    switch (a.Kind()) {
      case VT_I4:
        difference = order(a.Get().lVal, b.Get().lVal);
        break;
      case VT_I8:
        difference = order(a.Get().llVal, b.Get().llVal);
        break;
      case VT_R8:
        difference = order(a.Get().dblVal, b.Get().dblVal);
        break;
      default:
        return;  // values without an order
    }
  }
  *out = difference == 0 ? may_be_equal : wanted == (difference < 0 ? u'<' : u'>');
}

}  // namespace Vrel
