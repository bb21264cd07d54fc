#include "platform/xml/xpath.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>
#include <string>
#include <variant>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/text.h"
#include "platform/xml/xml_tree.h"

namespace Vrel {

namespace {

struct NodeSet {
  std::vector<xmlNode*> nodes;
  bool is_ordered = true;  // as they stand in the document
  bool is_flat = false;    // surely none lies within another
};

// Each once, in no order.
void MakeSet(std::vector<xmlNode*>* nodes) {
  std::ranges::sort(*nodes);
  nodes->erase(std::unique(nodes->begin(), nodes->end()), nodes->end());
}

using Value = std::variant<NodeSet, std::string, double, bool>;

// Where an expression is evaluated: a node, and its place among those that a predicate is asked
// for.
struct Place {
  xmlNode* node;
  size_t position = 1, size = 1;
};
using Expression = std::function<Value(const Place&)>;

// ---- Trees -------------------------------------------------------------------------------------

enum class Axis {
  kChild,
  kAttribute,
  kSelf,
  kDescendant,
  kDescendantOrSelf,
  kParent,  // this and all below may lead from two nodes to the same one
  kFollowing,
  kFollowingSibling,
  kAncestor,  // this and all below: the nearest node first
  kAncestorOrSelf,
  kPreceding,
  kPrecedingSibling,
};

bool IsText(const xmlNode* node) {
  return node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE;
}

// The texts of an attribute are no nodes here.
xmlNode* FirstChild(const xmlNode* node) {
  return node->type == XML_ATTRIBUTE_NODE ? nullptr : node->children;
}

// The node behind it in document order, `top` and what is below; null at the end.
xmlNode* Next(xmlNode* node, const xmlNode* top) {
  if (xmlNode* child = FirstChild(node)) return child;
  while (node != top && !node->next) node = node->parent;
  return node == top ? nullptr : node->next;
}

xmlNode* LastBelow(xmlNode* node) {
  while (FirstChild(node)) node = node->last;
  return node;
}

template <class Visit>
void ForEachOn(Axis axis, xmlNode* from, const Visit& visit) {
  switch (axis) {
    case Axis::kChild:
      for (xmlNode* each = FirstChild(from); each; each = each->next) visit(each);
      return;
    case Axis::kAttribute:
      if (from->type != XML_ELEMENT_NODE) return;
      for (xmlAttr* each = from->properties; each; each = each->next) {
        visit(reinterpret_cast<xmlNode*>(each));
      }
      return;
    case Axis::kSelf:
      return visit(from);
    case Axis::kParent:
      if (from->parent) visit(from->parent);
      return;
    case Axis::kDescendantOrSelf:
      visit(from);
      [[fallthrough]];
    case Axis::kDescendant:
      for (xmlNode* each = from; (each = Next(each, from));) visit(each);
      return;
    case Axis::kAncestorOrSelf:
      visit(from);
      [[fallthrough]];
    case Axis::kAncestor:
      while ((from = from->parent)) visit(from);
      return;
    case Axis::kFollowingSibling:
      if (from->type == XML_ATTRIBUTE_NODE) return;
      while ((from = from->next)) visit(from);
      return;
    case Axis::kPrecedingSibling:
      if (from->type == XML_ATTRIBUTE_NODE) return;
      while ((from = from->prev)) visit(from);
      return;
    case Axis::kFollowing:
      if (from->type == XML_ATTRIBUTE_NODE) from = from->parent;
      for (; from->parent; from = from->parent) {
        for (xmlNode* top = from->next; top; top = top->next) {
          for (xmlNode* each = top; each; each = Next(each, top)) visit(each);
        }
      }
      return;
    case Axis::kPreceding:
      if (from->type == XML_ATTRIBUTE_NODE) from = from->parent;
      for (; from->parent; from = from->parent) {
        for (xmlNode* top = from->prev; top; top = top->prev) {
          for (xmlNode* each = LastBelow(top); each != top;) {
            visit(each);
            each = each->prev ? LastBelow(each->prev) : each->parent;
          }
          visit(top);
        }
      }
      return;
  }
}

// What a step of a path asks of a node.
struct NodeTest {
  enum Kind { kName, kAnyName, kAnyNode, kText, kComment, kInstruction };

  Kind kind = kAnyNode;
  std::string name;  // empty for any instruction
  bool is_of_xml = false;

  bool Holds(const xmlNode* node, xmlElementType named) const {
    switch (kind) {
      case kAnyNode:
        return true;
      case kText:
        return IsText(node);
      case kComment:
        return node->type == XML_COMMENT_NODE;
      case kInstruction:
        return node->type == XML_PI_NODE && (name.empty() || ViewOf(node->name) == name);
      default:
        break;
    }
    if (node->type != named) return false;
    if (is_of_xml ? !node->ns || ViewOf(node->ns->prefix) != "xml" : kind == kName && node->ns) {
      return false;
    }
    return kind == kAnyName || ViewOf(node->name) == name;
  }
};

struct Step {
  Axis axis = Axis::kChild;
  NodeTest test;
  std::vector<Expression> predicates;
};

// ---- Values ------------------------------------------------------------------------------------

constexpr double kNotANumber = std::numeric_limits<double>::quiet_NaN();
constexpr std::string_view kBlanks = " \t\r\n";

double NumberOf(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  if (text.find_first_not_of("0123456789.-") != text.npos) return kNotANumber;
  double number = 0;
  const auto [end, error] =
      std::from_chars(text.data(), text.data() + text.size(), number, std::chars_format::fixed);
  return error == std::errc() && end == text.data() + text.size() ? number : kNotANumber;
}

std::string WrittenAs(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number < 0 ? "-Infinity" : "Infinity";
  char digits[400];
  const auto [end, error] = std::to_chars(digits, std::end(digits), number + 0.0,  // -0 is 0
                                          std::chars_format::fixed);
  return std::string(digits, end);
}

// Takes the first character of UTF-8 off.
std::string_view TakeCharacter(std::string_view* text) {
  size_t length = 1;
  while (length < text->size() && ((*text)[length] & 0xC0) == 0x80) ++length;
  const std::string_view character = text->substr(0, length);
  text->remove_prefix(length);
  return character;
}

enum class Operator {
  kNone,
  kOr,
  kAnd,
  kEqual,
  kUnequal,
  kAtMost,
  kAtLeast,
  kLess,
  kMore,
  kPlus,
  kMinus,
  kTimes,
  kDivided,
  kRemainder,
};

template <class T>
bool Compare(Operator by, const T& a, const T& b) {
  switch (by) {
    case Operator::kEqual:
      return a == b;
    case Operator::kUnequal:
      return a != b;
    case Operator::kAtMost:
      return a <= b;
    case Operator::kAtLeast:
      return a >= b;
    case Operator::kLess:
      return a < b;
    default:
      return a > b;
  }
}

double Calculate(Operator by, double a, double b) {
  switch (by) {
    case Operator::kPlus:
      return a + b;
    case Operator::kMinus:
      return a - b;
    case Operator::kTimes:
      return a * b;
    case Operator::kDivided:
      return a / b;
    default:
      return std::fmod(a, b);
  }
}

const NodeSet& NodesOf(const Value& value) {
  const auto* set = std::get_if<NodeSet>(&value);
  if (!set) throw StatusError{E_FAIL};
  return *set;
}

// ---- Evaluation --------------------------------------------------------------------------------

class Evaluation {
 public:
  Evaluation(xmlNode* from, uint64_t* steps) : from_(from), steps_(steps) {}

  // All that is looked at or made is counted here.
  void Count(uint64_t steps) {
    if (*steps_ <= steps) {
      *steps_ = 0;
      throw StatusError{E_FAIL};
    }
    *steps_ -= steps;
  }
  void CountText(size_t bytes) { Count(1 + bytes / 8); }

  Value Evaluate(const Expression& expression, const Place& place) {
    Value value = expression(place);
    const auto* text = std::get_if<std::string>(&value);
    CountText(text ? text->size() : 0);
    return value;
  }

  xmlNode* Document() const { return reinterpret_cast<xmlNode*>(from_->doc); }

  bool AsBoolean(const Value& value) {
    if (const auto* set = std::get_if<NodeSet>(&value)) return !set->nodes.empty();
    if (const auto* text = std::get_if<std::string>(&value)) return !text->empty();
    if (const auto* number = std::get_if<double>(&value))
      return *number != 0 && !std::isnan(*number);
    return std::get<bool>(value);
  }
  std::string AsText(const Value& value) {
    if (const auto* set = std::get_if<NodeSet>(&value)) {
      xmlNode* first = First(*set);
      return first ? TextOf(first) : std::string();
    }
    if (const auto* text = std::get_if<std::string>(&value)) return *text;
    if (const auto* number = std::get_if<double>(&value)) return WrittenAs(*number);
    return std::get<bool>(value) ? "true" : "false";
  }
  double AsNumber(const Value& value) {
    if (const auto* number = std::get_if<double>(&value)) return *number;
    if (const auto* boolean = std::get_if<bool>(&value)) return *boolean;
    return NumberOf(AsText(value));
  }

  // All text of a node and below it.
  std::string TextOf(xmlNode* node) {
    Count(1);
    std::string text;
    const auto add = [&](const xmlNode* part) {
      const std::string_view content = ViewOf(part->content);
      CountText(content.size());
      text += content;
    };
    if (node->type == XML_ATTRIBUTE_NODE) {
      for (const xmlNode* each = node->children; each; each = each->next) add(each);
    } else if (node->type == XML_ELEMENT_NODE || node->type == XML_DOCUMENT_NODE) {
      ForEachOn(Axis::kDescendant, node, [&](const xmlNode* each) {
        Count(1);
        if (IsText(each)) add(each);
      });
    } else {
      add(node);
    }
    return text;
  }

  xmlNode* First(const NodeSet& set) {
    return set.nodes.empty() ? nullptr : set.is_ordered ? set.nodes.front() : Ordered(set).front();
  }

  std::vector<xmlNode*> Ordered(NodeSet set) {
    if (set.is_ordered || set.nodes.size() < 2) return std::move(set.nodes);
    MakeSet(&set.nodes);
    std::vector<xmlNode*> ordered;
    const auto take = [&](xmlNode* node) {
      Count(1);
      if (std::ranges::binary_search(set.nodes, node)) ordered.push_back(node);
    };
    xmlNode* top = from_;  // an element that was taken out stands in no document
    while (top->parent) top = top->parent;
    for (;; top = Document()) {
      for (xmlNode* each = top; each && ordered.size() < set.nodes.size(); each = Next(each, top)) {
        take(each);
        ForEachOn(Axis::kAttribute, each, take);
      }
      if (top == Document()) return ordered;
    }
  }

  void Filter(const std::vector<Expression>& predicates, std::vector<xmlNode*>* nodes) {
    for (const Expression& predicate : predicates) {
      size_t position = 0;
      std::erase_if(*nodes, [&, size = nodes->size()](xmlNode* node) {
        const Value value = Evaluate(predicate, {node, ++position, size});
        const auto* number = std::get_if<double>(&value);
        return number ? *number != static_cast<double>(position) : !AsBoolean(value);
      });
    }
  }

  NodeSet Follow(const Step& step, const NodeSet& from) {
    const auto named = step.axis == Axis::kAttribute ? XML_ATTRIBUTE_NODE : XML_ELEMENT_NODE;
    std::vector<xmlNode*> nodes;
    const bool is_one = from.nodes.size() < 2, is_flat = is_one || from.is_flat;
    const bool is_ordered = is_one || (from.is_ordered && is_flat && step.axis < Axis::kParent);
    NodeSet found{{}, is_ordered, is_flat && step.axis <= Axis::kSelf};
    for (xmlNode* start : from.nodes) {
      nodes.clear();
      ForEachOn(step.axis, start, [&](xmlNode* node) {
        Count(1);
        if (step.test.Holds(node, named)) nodes.push_back(node);
      });
      Filter(step.predicates, &nodes);
      if (step.axis >= Axis::kAncestor) std::reverse(nodes.begin(), nodes.end());
      found.nodes.insert(found.nodes.end(), nodes.begin(), nodes.end());
    }
    if (!found.is_ordered && step.axis > Axis::kSelf) MakeSet(&found.nodes);  // some may meet
    return found;
  }

  Value Apply(Operator by, const Value& a, const Value& b) {
    if (by >= Operator::kPlus) return Calculate(by, AsNumber(a), AsNumber(b));
    // A set stands for any of its nodes, but beside a boolean for whether it has one.
    if (std::holds_alternative<bool>(a) || std::holds_alternative<bool>(b)) {
      return CompareOne(by, AsBoolean(a), AsBoolean(b));
    }
    const std::vector<Value> left = EachOf(a), right = EachOf(b);
    for (const Value& one : left) {
      for (const Value& other : right) {
        if (CompareOne(by, one, other)) return true;
      }
    }
    return false;
  }

 private:
  std::vector<Value> EachOf(const Value& value) {
    const auto* set = std::get_if<NodeSet>(&value);
    if (!set) return {value};
    std::vector<Value> texts;
    for (xmlNode* node : set->nodes) texts.emplace_back(TextOf(node));
    return texts;
  }

  bool CompareOne(Operator by, const Value& a, const Value& b) {
    const auto *text = std::get_if<std::string>(&a), *other = std::get_if<std::string>(&b);
    CountText(std::max(text ? text->size() : 0, other ? other->size() : 0) / 8);
    const bool is_equality = by == Operator::kEqual || by == Operator::kUnequal;
    if (is_equality && text && other) return Compare(by, *text, *other);
    if (is_equality && std::holds_alternative<bool>(a)) {
      return Compare(by, std::get<bool>(a), std::get<bool>(b));
    }
    return Compare(by, AsNumber(a), AsNumber(b));
  }

  xmlNode* const from_;
  uint64_t* const steps_;
};

// ---- Functions ---------------------------------------------------------------------------------

using Arguments = std::vector<Value>;

struct Function {
  std::string_view name;
  size_t least, most;   // arguments
  bool asks_the_place;  // without an argument
  Value (*call)(Evaluation&, const Place&, const Arguments&);
};

std::string Named(const xmlNode* node, bool with_prefix) {
  if (!node || IsText(node) || node->type == XML_COMMENT_NODE || node->type == XML_DOCUMENT_NODE) {
    return {};
  }
  const bool has_prefix = with_prefix && node->type != XML_PI_NODE && node->ns && node->ns->prefix;
  const std::string prefix = has_prefix ? std::string(ViewOf(node->ns->prefix)) + ":" : "";
  return prefix + std::string(ViewOf(node->name));
}

// Between the second argument's first place and the ends of the first one.
std::string Beside(Evaluation& by, const Arguments& given, bool is_behind) {
  const std::string text = by.AsText(given[0]), mark = by.AsText(given[1]);
  const void* at = memmem(text.data(), text.size(), mark.data(), mark.size());
  if (!at) return {};
  const size_t place = static_cast<const char*>(at) - text.data();
  return is_behind ? text.substr(place + mark.size()) : text.substr(0, place);
}

double Rounded(double number) { return std::floor(number + 0.5); }

std::string Substring(std::string_view text, double first, double end) {
  std::string part;
  for (double position = 1; !text.empty(); ++position) {
    const std::string_view character = TakeCharacter(&text);
    if (position >= first && position < end) part += character;
  }
  return part;
}

std::string Translate(Evaluation& by, std::string_view text, std::string_view from,
                      std::string_view to) {
  std::string translated;
  while (!text.empty()) {
    const std::string_view character = TakeCharacter(&text);
    by.CountText(from.size());
    std::string_view olds = from, news = to, old, now;
    while (!olds.empty() && old != character) {
      old = TakeCharacter(&olds);
      now = news.empty() ? news : TakeCharacter(&news);
    }
    translated += old == character ? now : character;
  }
  return translated;
}

bool IsInLanguage(const xmlNode* node, std::string_view wanted) {
  for (; node; node = node->parent) {
    if (node->type != XML_ELEMENT_NODE) continue;
    for (const xmlAttr* each = node->properties; each; each = each->next) {
      if (!each->ns || ViewOf(each->ns->prefix) != "xml" || ViewOf(each->name) != "lang") continue;
      const std::string_view language = each->children ? ViewOf(each->children->content) : "";
      return strncasecmp(language.data(), wanted.data(), wanted.size()) == 0 &&
             (language.size() == wanted.size() || language[wanted.size()] == '-');
    }
  }
  return false;
}

constexpr size_t kAnyNumber = SIZE_MAX;

const Function kFunctions[] = {
    {"last", 0, 0, false, [](auto&, auto& place, auto&) -> Value { return double(place.size); }},
    {"position", 0, 0, false,
     [](auto&, auto& place, auto&) -> Value { return double(place.position); }},
    {"count", 1, 1, false,
     [](auto&, auto&, auto& given) -> Value { return double(NodesOf(given[0]).nodes.size()); }},
    {"local-name", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value {
       return Named(by.First(NodesOf(given[0])), /*with_prefix=*/false);
     }},
    {"name", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value {
       return Named(by.First(NodesOf(given[0])), /*with_prefix=*/true);
     }},
    {"namespace-uri", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value {
       const xmlNode* node = by.First(NodesOf(given[0]));
       const bool has_one =
           node && (node->type == XML_ELEMENT_NODE || node->type == XML_ATTRIBUTE_NODE) && node->ns;
       return std::string(has_one ? ViewOf(node->ns->href) : "");
     }},
    {"string", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value { return by.AsText(given[0]); }},
    {"concat", 2, kAnyNumber, false,
     [](auto& by, auto&, auto& given) -> Value {
       std::string joined;
       for (const Value& each : given) joined += by.AsText(each);
       return joined;
     }},
    {"starts-with", 2, 2, false,
     [](auto& by, auto&, auto& given) -> Value {
       return by.AsText(given[0]).starts_with(by.AsText(given[1]));
     }},
    {"contains", 2, 2, false,
     [](auto& by, auto&, auto& given) -> Value {
       const std::string text = by.AsText(given[0]), part = by.AsText(given[1]);
       return memmem(text.data(), text.size(), part.data(), part.size()) != nullptr;
     }},
    {"substring-before", 2, 2, false,
     [](auto& by, auto&, auto& given) -> Value { return Beside(by, given, /*is_behind=*/false); }},
    {"substring-after", 2, 2, false,
     [](auto& by, auto&, auto& given) -> Value { return Beside(by, given, /*is_behind=*/true); }},
    {"substring", 2, 3, false,
     [](auto& by, auto&, auto& given) -> Value {
       const double first = Rounded(by.AsNumber(given[1]));
       const double end = given.size() < 3 ? std::numeric_limits<double>::infinity()
                                           : first + Rounded(by.AsNumber(given[2]));
       return Substring(by.AsText(given[0]), first, end);
     }},
    {"string-length", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value {
       const std::string text = by.AsText(given[0]);
       return double(std::ranges::count_if(text, [](char c) { return (c & 0xC0) != 0x80; }));
     }},
    {"normalize-space", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value {
       std::string normal;
       for (const char c : by.AsText(given[0])) {
         const bool is_blank = kBlanks.find(c) != kBlanks.npos;
         if (!is_blank) normal += c;
         if (is_blank && !normal.empty() && normal.back() != ' ') normal += ' ';
       }
       if (normal.ends_with(' ')) normal.pop_back();
       return normal;
     }},
    {"translate", 3, 3, false,
     [](auto& by, auto&, auto& given) -> Value {
       return Translate(by, by.AsText(given[0]), by.AsText(given[1]), by.AsText(given[2]));
     }},
    {"boolean", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value { return by.AsBoolean(given[0]); }},
    {"not", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value { return !by.AsBoolean(given[0]); }},
    {"true", 0, 0, false, [](auto&, auto&, auto&) -> Value { return true; }},
    {"false", 0, 0, false, [](auto&, auto&, auto&) -> Value { return false; }},
    {"lang", 1, 1, false,
     [](auto& by, auto& place, auto& given) -> Value {
       return IsInLanguage(place.node, by.AsText(given[0]));
     }},
    {"number", 0, 1, true,
     [](auto& by, auto&, auto& given) -> Value { return by.AsNumber(given[0]); }},
    {"sum", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value {
       double sum = 0;
       for (xmlNode* each : NodesOf(given[0]).nodes) sum += NumberOf(by.TextOf(each));
       return sum;
     }},
    {"floor", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value { return std::floor(by.AsNumber(given[0])); }},
    {"ceiling", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value { return std::ceil(by.AsNumber(given[0])); }},
    {"round", 1, 1, false,
     [](auto& by, auto&, auto& given) -> Value { return Rounded(by.AsNumber(given[0])); }},
};

// ---- Reading an expression ---------------------------------------------------------------------

constexpr struct {
  std::string_view text;
  Operator meaning;
  int level;  // what binds more has a higher one
} kOperators[] = {
    {"or", Operator::kOr, 0},         {"and", Operator::kAnd, 1},   {"=", Operator::kEqual, 2},
    {"!=", Operator::kUnequal, 2},    {"<=", Operator::kAtMost, 3}, {">=", Operator::kAtLeast, 3},
    {"<", Operator::kLess, 3},        {">", Operator::kMore, 3},    {"+", Operator::kPlus, 4},
    {"-", Operator::kMinus, 4},       {"*", Operator::kTimes, 5},   {"div", Operator::kDivided, 5},
    {"mod", Operator::kRemainder, 5},
};
constexpr int kLevels = 6;

constexpr struct {
  std::string_view name;
  Axis axis;
} kAxes[] = {
    {"child", Axis::kChild},
    {"attribute", Axis::kAttribute},
    {"self", Axis::kSelf},
    {"parent", Axis::kParent},
    {"descendant", Axis::kDescendant},
    {"descendant-or-self", Axis::kDescendantOrSelf},
    {"following", Axis::kFollowing},
    {"following-sibling", Axis::kFollowingSibling},
    {"ancestor", Axis::kAncestor},
    {"ancestor-or-self", Axis::kAncestorOrSelf},
    {"preceding", Axis::kPreceding},
    {"preceding-sibling", Axis::kPrecedingSibling},
};

constexpr struct {
  std::string_view name;
  NodeTest::Kind kind;
} kNodeTypes[] = {
    {"node", NodeTest::kAnyNode},
    {"text", NodeTest::kText},
    {"comment", NodeTest::kComment},
    {"processing-instruction", NodeTest::kInstruction},
};

// The row of a table, or null.
template <class Table>
auto* Find(const Table& table, std::string_view name) {
  const auto row = std::ranges::find_if(table, [&](const auto& each) { return each.name == name; });
  return row == std::end(table) ? nullptr : &*row;
}

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool BeginsName(char c) { return (c & 0x80) || std::isalpha(static_cast<uint8_t>(c)) || c == '_'; }
bool IsInName(char c) { return BeginsName(c) || IsDigit(c) || c == '-' || c == '.'; }

// Makes functions of a text, which evaluate it. An operator stands only behind an operand and a
// name only where one begins, so no word needs to be reserved.
class Reader {
 public:
  Reader(std::string_view text, Evaluation* by) : rest_(text), by_(*by) {}

  Expression ReadAll() {
    Expression whole = ReadExpression();
    if (Peek() != 0) Refuse();
    return whole;
  }

 private:
  [[noreturn]] static void Refuse() { throw StatusError{E_FAIL}; }

  // The next character behind blanks, 0 at the end.
  char Peek() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size()));
    return rest_.empty() ? 0 : rest_.front();
  }
  bool Take(std::string_view mark) {
    Peek();
    if (!rest_.starts_with(mark)) return false;
    rest_.remove_prefix(mark.size());
    return true;
  }
  void Expect(std::string_view mark) {
    if (!Take(mark)) Refuse();
  }
  std::string_view TakeWhile(bool (*belongs)(char)) {
    const auto end = std::ranges::find_if_not(rest_, belongs);
    const std::string_view taken(rest_.begin(), end);
    rest_.remove_prefix(taken.size());
    return taken;
  }
  std::string_view ReadName() {
    if (!BeginsName(Peek())) Refuse();
    const std::string_view name = TakeWhile(IsInName);
    if (!IsXmlName(std::string(name))) Refuse();
    return name;
  }
  std::string ReadLiteral() {
    const char quote = Peek();
    const size_t end = rest_.find(quote, 1);
    if (end == rest_.npos) Refuse();
    const std::string text(rest_.substr(1, end - 1));
    rest_.remove_prefix(end + 1);
    return text;
  }

  Operator TakeOperator(int level) {
    Peek();
    for (const auto& each : kOperators) {
      if (each.level != level || !rest_.starts_with(each.text)) continue;
      const size_t end = each.text.size();
      if (BeginsName(each.text[0]) && end < rest_.size() && IsInName(rest_[end])) continue;
      rest_.remove_prefix(end);
      return each.meaning;
    }
    return Operator::kNone;
  }

  // Whatever can stand within itself comes through here.
  Expression ReadExpression() {
    constexpr int kDeepest = 100;
    if (++depth_ > kDeepest) Refuse();
    Expression whole = ReadOperands(0);
    --depth_;
    return whole;
  }

  Expression ReadOperands(int level) {
    if (level == kLevels) return ReadNegation();
    Expression first = ReadOperands(level + 1);
    std::vector<std::pair<Operator, Expression>> others;
    for (Operator each; (each = TakeOperator(level)) != Operator::kNone;) {
      others.emplace_back(each, ReadOperands(level + 1));
    }
    if (others.empty()) return first;
    return [&by = by_, first = std::move(first), others = std::move(others)](const Place& place) {
      Value value = by.Evaluate(first, place);
      for (const auto& [each, other] : others) {
        if (each == Operator::kOr || each == Operator::kAnd) {
          value = by.AsBoolean(value);
          if (std::get<bool>(value) == (each == Operator::kOr)) return value;
          value = by.AsBoolean(by.Evaluate(other, place));
        } else {
          value = by.Apply(each, value, by.Evaluate(other, place));
        }
      }
      return value;
    };
  }

  Expression ReadNegation() {
    int signs = 0;
    while (Take("-")) ++signs;
    Expression operand = ReadUnion();
    if (signs == 0) return operand;
    return [&by = by_, operand = std::move(operand), signs](const Place& place) -> Value {
      const double number = by.AsNumber(by.Evaluate(operand, place));
      return signs % 2 == 0 ? number : -number;
    };
  }

  Expression ReadUnion() {
    std::vector<Expression> paths;
    do {
      paths.push_back(ReadPath());
    } while (Take("|"));
    if (paths.size() == 1) return std::move(paths[0]);
    return [&by = by_, paths = std::move(paths)](const Place& place) -> Value {
      NodeSet all{{}, /*is_ordered=*/false};
      for (const Expression& path : paths) {
        const Value found = by.Evaluate(path, place);
        const std::vector<xmlNode*>& nodes = NodesOf(found).nodes;
        all.nodes.insert(all.nodes.end(), nodes.begin(), nodes.end());
      }
      MakeSet(&all.nodes);
      return all;
    };
  }

  Expression ReadPath() {
    std::vector<Step> steps;
    Expression start = ReadPrimary();
    if (start) {
      if (Peek() != '/') return start;
    } else if (Peek() == '/') {
      start = [&by = by_](const Place&) -> Value { return NodeSet{{by.Document()}}; };
      if (!rest_.starts_with("//")) {
        Take("/");
        if (!BeginsStep(Peek())) return start;
        steps.push_back(ReadStep());
      }
    } else {
      start = [](const Place& place) -> Value { return NodeSet{{place.node}}; };
      steps.push_back(ReadStep());
    }
    while (Peek() == '/') {
      const bool skips_levels = Take("//");
      if (!skips_levels) Take("/");
      Step next = ReadStep();
      if (skips_levels && next.axis == Axis::kChild && next.predicates.empty()) {
        next.axis = Axis::kDescendant;  // the same in one step, in order
      } else if (skips_levels) {
        steps.push_back({Axis::kDescendantOrSelf, {}, {}});
      }
      steps.push_back(std::move(next));
    }
    return [&by = by_, start = std::move(start),
            steps = std::move(steps)](const Place& place) -> Value {
      NodeSet found = NodesOf(by.Evaluate(start, place));
      for (const Step& step : steps) found = by.Follow(step, found);
      return found;
    };
  }

  static bool BeginsStep(char c) { return BeginsName(c) || c == '*' || c == '@' || c == '.'; }

  std::vector<Expression> ReadPredicates() {
    std::vector<Expression> predicates;
    while (Take("[")) {
      predicates.push_back(ReadExpression());
      Expect("]");
    }
    return predicates;
  }

  Step ReadStep() {
    Step step;
    if (Take("..")) {
      step.axis = Axis::kParent;
      return step;
    }
    if (Take(".")) {
      step.axis = Axis::kSelf;
      return step;
    }
    if (Take("@")) step.axis = Axis::kAttribute;
    if (Take("*")) {
      step.test.kind = NodeTest::kAnyName;
    } else {
      std::string_view name = ReadName();
      if (step.axis == Axis::kChild && Take("::")) {
        const auto* axis = Find(kAxes, name);
        if (!axis) Refuse();
        step.axis = axis->axis;
        name = Peek() == '*' ? std::string_view() : ReadName();
      }
      step.test = ReadTest(name);
    }
    step.predicates = ReadPredicates();
    return step;
  }

  // `name` is what stands before it, empty for an asterisk.
  NodeTest ReadTest(std::string_view name) {
    NodeTest test;
    if (Take("(")) {
      const auto* type = Find(kNodeTypes, name);
      if (!type) Refuse();
      test.kind = type->kind;
      if (test.kind == NodeTest::kInstruction && Peek() != ')') test.name = ReadLiteral();
      Expect(")");
      return test;
    }
    if (!name.empty() && Take(":")) {
      if (name != "xml") Refuse();
      test.is_of_xml = true;
      name = Peek() == '*' ? std::string_view() : ReadName();
    }
    if (name.empty()) Expect("*");
    test.kind = name.empty() ? NodeTest::kAnyName : NodeTest::kName;
    test.name = name;
    return test;
  }

  // What is no path: in parentheses, a text, a number or a function, with its predicates. Else
  // empty.
  Expression ReadPrimary() {
    const char next = Peek();
    Expression primary;
    if (Take("(")) {
      primary = ReadExpression();
      Expect(")");
    } else if (next == '"' || next == '\'') {
      primary = [text = ReadLiteral()](const Place&) -> Value { return text; };
    } else if (IsDigit(next) || (next == '.' && rest_.size() > 1 && IsDigit(rest_[1]))) {
      const double number = NumberOf(TakeWhile([](char c) { return IsDigit(c) || c == '.'; }));
      if (std::isnan(number)) Refuse();
      primary = [number](const Place&) -> Value { return number; };
    } else if (BeginsName(next)) {
      const std::string_view before = rest_;
      const std::string_view name = ReadName();
      if (Peek() != '(' || Find(kNodeTypes, name)) {
        rest_ = before;
        return nullptr;
      }
      primary = ReadCall(name);
    } else {
      return nullptr;
    }

    std::vector<Expression> predicates = ReadPredicates();
    if (predicates.empty()) return primary;
    return [&by = by_, primary = std::move(primary),
            predicates = std::move(predicates)](const Place& place) -> Value {
      NodeSet set{by.Ordered(NodesOf(by.Evaluate(primary, place)))};
      by.Filter(predicates, &set.nodes);
      return set;
    };
  }

  Expression ReadCall(std::string_view name) {
    std::vector<Expression> arguments;
    Expect("(");
    if (Peek() != ')') {
      do {
        arguments.push_back(ReadExpression());
      } while (Take(","));
    }
    Expect(")");
    const Function* function = Find(kFunctions, name);
    if (!function || arguments.size() < function->least || arguments.size() > function->most) {
      Refuse();
    }
    return [&by = by_, function, arguments = std::move(arguments)](const Place& place) {
      Arguments given;
      for (const Expression& each : arguments) given.push_back(by.Evaluate(each, place));
      if (given.empty() && function->asks_the_place) given.push_back(NodeSet{{place.node}});
      return function->call(by, place, given);
    };
  }

  std::string_view rest_;
  Evaluation& by_;
  int depth_ = 0;
};

}  // namespace

std::vector<xmlNode*> SelectByXPath(xmlNode* from, std::string_view xpath, uint64_t* steps) {
  uint64_t endless = UINT64_MAX;
  constexpr size_t kLongest = 1 << 16;
  if (xpath.size() > kLongest) throw StatusError{E_FAIL};
  Evaluation by(from, steps ? steps : &endless);
  by.Count(xpath.size());
  const Expression whole = Reader(xpath, &by).ReadAll();
  return by.Ordered(NodesOf(by.Evaluate(whole, {from})));
}

}  // namespace Vrel
