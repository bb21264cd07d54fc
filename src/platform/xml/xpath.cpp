/*
 * Turns an XPath text into nested functions and runs them to select nodes, while a budget of steps
 * runs down. SelectByXPath has Reader build one Expression from the whole text, calls it and pops
 * the node set that it leaves. Expressions hand their values on through the libxml2 stack in
 * Evaluation, and each leaves one value there. Follow walks paths step by step through OnAxis and
 * Filter, while functions and operators go through Call, which counts their cost first. The
 * expressions refer to the Evaluation, so it must outlive them; the Reader may be gone before they
 * run.
 */
#include "platform/xml/xpath.h"

#include <libxml/xpathInternals.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <functional>
#include <memory>
#include <string>

#include "platform/com/com_object.h"
#include "platform/xml/xml_tree.h"

namespace Vrel {

namespace {

constexpr std::string_view kBlanks = " \t\r\n";

// The row of a table, or null.
template <class Table>
auto* Find(const Table& table, std::string_view name) {
  const auto row = std::ranges::find_if(table, [&](const auto& each) { return each.name == name; });
  // Points into the table itself, so two results for the same name are the same address. ReadPath
  // compares axes that way.
  return row == std::end(table) ? nullptr : &*row;
}

// ---- Steps -------------------------------------------------------------------------------------

// Where an axis leads from several nodes, of which none lies within another.
enum class Reach {
  // What is found from nodes apart is apart again, so the next step may rely on it too.
  kApart,     // to others like them, in document order
  // Still in order and without repeats, but one found node may hold another, so the next step can
  // no longer count on nodes apart.
  kBelow,     // in document order
  // Two siblings lead to the same parent, for example, so the results must be sorted and freed of
  // repeats.
  kAnywhere,  // also from two of them to the same one
  kBackwards  // the same, and the nearest node is the first
};

// `next` starts at the node that the context names: given null it returns the first node of the
// axis, given a node the one after it, and null at the end.
constexpr struct Axis {
  std::string_view name;
  xmlNode* (*next)(xmlXPathParserContext*, xmlNode* behind);
  Reach reach;
} kAxes[] = {
    {"child", xmlXPathNextChild, Reach::kApart},
    {"attribute", xmlXPathNextAttribute, Reach::kApart},
    {"self", xmlXPathNextSelf, Reach::kApart},
    {"descendant", xmlXPathNextDescendant, Reach::kBelow},
    {"descendant-or-self", xmlXPathNextDescendantOrSelf, Reach::kBelow},
    {"parent", xmlXPathNextParent, Reach::kAnywhere},
    {"following", xmlXPathNextFollowing, Reach::kAnywhere},
    {"following-sibling", xmlXPathNextFollowingSibling, Reach::kAnywhere},
    {"ancestor", xmlXPathNextAncestor, Reach::kBackwards},
    {"ancestor-or-self", xmlXPathNextAncestorOrSelf, Reach::kBackwards},
    {"preceding", xmlXPathNextPreceding, Reach::kBackwards},
    {"preceding-sibling", xmlXPathNextPrecedingSibling, Reach::kBackwards},
};

// What a step of a path asks of a node.
struct NodeTest {
  enum Kind { kName, kAnyName, kAnyNode, kText, kComment, kInstruction };

  Kind kind = kAnyNode;
  std::string name;  // empty for any instruction
  // Set for a test with the prefix "xml", such as `@xml:lang`.
  bool is_of_xml = false;

  // `named` is the type that a name or asterisk can stand for on this axis: attributes on the
  // attribute axis, elements on all others. The tests by node type ignore it.
  bool Holds(const xmlNode* node, xmlElementType named) const {
    switch (kind) {
      case kAnyNode:
        return true;
      case kText:
        return node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE;
      case kComment:
        return node->type == XML_COMMENT_NODE;
      case kInstruction:
        return node->type == XML_PI_NODE && (name.empty() || ViewOf(node->name) == name);
      default:
        break;
    }
    if (node->type != named) return false;
    // A plain name fits only nodes without a namespace, while a plain `*` takes them with or
    // without one. With the prefix "xml" both need a namespace of that prefix. Attributes can be
    // read here as well, since xmlAttr begins with the same fields as xmlNode, up to `ns`.
    if (is_of_xml ? !node->ns || ViewOf(node->ns->prefix) != "xml" : kind == kName && node->ns) {
      return false;
    }
    return kind == kAnyName || ViewOf(node->name) == name;
  }
};

// Leaves its value on the stack, for the node that the context names.
using Expression = std::function<void()>;

struct Step {
  // A step without an axis goes to the children. With the default test this is `child::node()`.
  const Axis* axis = Find(kAxes, "child");
  NodeTest test;
  // Applied in this order, each to the nodes that the one before has left.
  std::vector<Expression> predicates;
};

// What a function or operator looks at, besides the values themselves.
enum class Reads { kNothing, kAncestors, kFirstText, kTexts };

constexpr struct {
  std::string_view name;
  Reads reads;
} kFunctions[] = {
    // all others read the text of the first node
    {"boolean", Reads::kNothing}, {"count", Reads::kNothing},
    {"false", Reads::kNothing},   {"lang", Reads::kAncestors},
    {"last", Reads::kNothing},    {"local-name", Reads::kNothing},
    {"name", Reads::kNothing},    {"namespace-uri", Reads::kNothing},
    {"not", Reads::kNothing},     {"position", Reads::kNothing},
    {"sum", Reads::kTexts},       {"true", Reads::kNothing},
};

// ---- Evaluation --------------------------------------------------------------------------------

// Follows paths, and calls the functions and operators of libxml2 on its stack of values. They know
// no steps: what they may look at is counted before.
class Evaluation {
 public:
  // `steps` belongs to the caller and is lowered in place, so what is left can be read there even
  // after an exception.
  Evaluation(xmlNode* from, uint64_t* steps)
      : context_(Made(xmlXPathNewContext(from->doc))),
        stack_(Made(xmlXPathNewParserContext(nullptr, context_.get()))),
        from_(from),
        steps_(steps) {
    context_->node = from;
    // Takes the error reports of libxml2 and drops them; Call finds the failure in the stack's
    // error code instead.
    context_->error = [](auto...) {};
    constexpr int kValues = 16;  // more are added when there is at least one
    // Comes from xmlMalloc because libxml2 frees the table together with the parser context.
    stack_->valueTab = static_cast<xmlXPathObject**>(Made(xmlMalloc(kValues * sizeof(void*))));
    stack_->valueMax = kValues;
  }

  xmlXPathParserContext* Stack() const { return stack_.get(); }

  // Using up the last step is a failure too: with 10 left, 9 may be taken and 10 throw. The
  // comparison comes before the subtraction, so the unsigned number cannot wrap around.
  void Count(uint64_t steps) {
    if (*steps_ <= steps) {
      *steps_ = 0;
      throw StatusError{E_FAIL};
    }
    *steps_ -= steps;
  }

  // Takes over a new value and puts it on the stack; null means that memory ran out. A text costs
  // a step for each full 8 bytes besides the first step, so 20 bytes take 3. Until the release the
  // value has an owner, which frees it when Count throws.
  void Push(xmlXPathObject* made) {
    Value value(Made(made));
    Count(1 + ViewOf(value->stringval).size() / 8);
    if (valuePush(Stack(), value.release()) < 0) throw std::bad_alloc();
  }
  // The nodes must be free of repeats, as nothing is compared here: a node given twice would stand
  // in the set twice and be counted twice by `count`.
  void PushNodes(const std::vector<xmlNode*>& nodes) {
    Push(xmlXPathNewNodeSet(nullptr));
    for (xmlNode* node : nodes) {
      if (xmlXPathNodeSetAddUnique(Stack()->value->nodesetval, node) < 0) throw std::bad_alloc();
    }
  }
  std::vector<xmlNode*> PopNodes() {
    const Value value(valuePop(Stack()));
    // Refuses a text, number or boolean where nodes are needed, such as `count(a)/b` or a whole
    // expression that yields a number.
    if (value->type != XPATH_NODESET) throw StatusError{E_FAIL};
    const xmlNodeSet* set = value->nodesetval;
    if (!set) return {};
    return {set->nodeTab, set->nodeTab + set->nodeNr};
  }

  // Calls what takes the last `count` values, or else the node.
  template <class Function>
  void Call(const Function& function, int count, Reads reads) {
    // The cost is taken before the function runs, since nothing can stop libxml2 halfway through a
    // comparison.
    Count(1);
    if (reads == Reads::kAncestors) CountAncestors();
    if (reads == Reads::kFirstText || reads == Reads::kTexts) CountTexts(count, reads);
    function(Stack());
    if (Stack()->error == XPATH_MEMORY_ERROR) throw std::bad_alloc();
    if (Stack()->error != XPATH_EXPRESSION_OK) throw StatusError{E_FAIL};
  }

  // Keeps the nodes for which all predicates hold. They must come in the order of the axis, as
  // their positions are counted from it. Of five nodes, `[position() > 2][1]` leaves the third:
  // the first predicate keeps three nodes, which are then numbered from 1 again.
  void Filter(const std::vector<Expression>& predicates, std::vector<xmlNode*>* nodes) {
    // Predicates may hold paths with predicates of their own, so the place found here is put back
    // at the end for the expression around it.
    const Place before = Enter({});
    for (const Expression& predicate : predicates) {
      // The size is taken before any node is erased, so `last()` stays the same for all nodes of
      // one predicate.
      Place place{nullptr, 0, static_cast<int>(nodes->size())};
      std::erase_if(*nodes, [&](xmlNode* node) {
        place.node = node;
        ++place.position;
        Enter(place);
        predicate();
        const Value value(valuePop(Stack()));
        // A number holds when it equals the position in the context, any other value when it is
        // true as a boolean. The context must therefore still name this node's place.
        return !xmlXPathEvaluatePredicateResult(Stack(), value.get());
      });
    }
    Enter(before);
  }

  // From nodes in document order.
  std::vector<xmlNode*> Follow(const std::vector<Step>& steps, std::vector<xmlNode*> nodes) {
    // Tells whether the found nodes can simply be strung together. From nodes apart and in order,
    // child and descendant steps need no sorting. After a descendant step, x may hold y and z, and
    // y may hold w: the children of x and then of y come as y, z, w, though w stands before z.
    bool is_flat = false;  // surely none lies within another
    for (const Step& step : steps) {
      const bool is_one = nodes.size() < 2;
      // A single node, or none, is apart whatever axis led to it.
      is_flat |= is_one;
      std::vector<xmlNode*> found;
      for (xmlNode* start : nodes) {
        std::vector<xmlNode*> some = OnAxis(step, start);
        // Comes before the reversal, so that positions count from the nearest node:
        // `ancestor::*[1]` is the parent and not the topmost element.
        Filter(step.predicates, &some);
        if (step.axis->reach == Reach::kBackwards) std::ranges::reverse(some);
        found.insert(found.end(), some.begin(), some.end());
      }
      // `<=` takes in kApart and kBelow, so the order of the enumerators in Reach matters.
      if (!is_one && !(is_flat && step.axis->reach <= Reach::kBelow)) MakeSet(&found);
      is_flat &= step.axis->reach == Reach::kApart;
      nodes = std::move(found);
    }
    return nodes;
  }

  // Each once, in document order.
  void MakeSet(std::vector<xmlNode*>* nodes) {
    if (nodes->size() < 2) return;
    // The numbering is made at the first need and kept for the whole evaluation, so the tree must
    // not change meanwhile. Later calls pay only for their own nodes.
    if (order_.empty()) {
      xmlNode* top = from_;  // an element that was taken out stands in no document
      while (top->parent) top = top->parent;
      NumberAll(top);
      // A path from "/" leads into the document even when from_ stands outside it. Both trees get
      // numbers, those of the loose one first.
      xmlNode* const document = reinterpret_cast<xmlNode*>(context_->doc);
      if (top != document) NumberAll(document);
      std::ranges::sort(numbers_);
    }
    Count(nodes->size());
    std::vector<size_t> numbers;
    for (xmlNode* node : *nodes) {
      // The pairs are sorted by address, and 0 is the lowest second part, so this finds the pair
      // of the node itself. That holds only for nodes that were numbered.
      numbers.push_back(std::ranges::lower_bound(numbers_, std::pair(node, size_t{0}))->second);
    }
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    nodes->clear();
    for (const size_t number : numbers) nodes->push_back(order_[number]);
  }

 private:
  struct Free {
    void operator()(xmlXPathContext* context) const { xmlXPathFreeContext(context); }
    void operator()(xmlXPathParserContext* stack) const { xmlXPathFreeParserContext(stack); }
    void operator()(xmlXPathObject* value) const { xmlXPathFreeObject(value); }
  };
  using Value = std::unique_ptr<xmlXPathObject, Free>;

  // A node, and its place among those that a predicate is asked for.
  struct Place {
    xmlNode* node;
    int position, size;
  };

  // Counts what a function or operator may read of its values. Each value costs its own size times
  // that of the one before: with sizes of 11 and 21 a comparison takes 11 + 21 * 11 = 242 steps.
  void CountTexts(int count, Reads reads) {
    // Called without arguments, a function such as `string-length()` reads the node of the
    // context.
    if (count == 0) Count(TextBelow(context_->node));
    uint64_t before = 1;  // each part of a text may be held against each part of the one before
    for (int i = Stack()->valueNr - count; i < Stack()->valueNr; ++i) {
      const xmlXPathObject& value = *Stack()->valueTab[i];
      uint64_t size = 0;
      const auto add = [&](uint64_t steps) {
        Count(steps * before);
        size += steps;
      };
      add(1 + ViewOf(value.stringval).size() / 8);
      if (xmlNodeSet* set = value.nodesetval) {
        // As a text or number, a node set counts by its first node in document order. Sets are
        // pushed in that order, so the others can be cut off and need neither counting nor
        // reading. The nodes themselves stay in their tree.
        if (reads == Reads::kFirstText) set->nodeNr = std::min(set->nodeNr, 1);
        for (int k = 0; k < set->nodeNr; ++k) add(TextBelow(set->nodeTab[k]));
      }
      before = size;
    }
  }

  // `lang` looks for an `xml:lang` from the node upwards, so each ancestor costs a step and so
  // does each of its attributes.
  void CountAncestors() {
    for (const xmlNode* node = context_->node; node; node = node->parent) {
      Count(1);
      if (node->type != XML_ELEMENT_NODE) continue;
      for (const xmlAttr* each = node->properties; each; each = each->next) Count(1);
    }
  }

  // What the context named before.
  Place Enter(const Place& place) {
    // Sets all three fields and returns their old values, with which a second call restores them.
    return {std::exchange(context_->node, place.node),
            std::exchange(context_->proximityPosition, place.position),
            std::exchange(context_->contextSize, place.size)};
  }

  std::vector<xmlNode*> OnAxis(const Step& step, xmlNode* start) {
    const auto named =
        step.axis->next == xmlXPathNextAttribute ? XML_ATTRIBUTE_NODE : XML_ELEMENT_NODE;
    // The axis functions take their start from the context. Position and size do not matter until
    // Filter sets them.
    const Place before = Enter({start, 0, 0});
    std::vector<xmlNode*> nodes;
    for (xmlNode* node = nullptr; (node = step.axis->next(Stack(), node));) {
      // A node costs its step even when the test then turns it down, as it had to be visited.
      Count(1);
      if (step.test.Holds(node, named)) nodes.push_back(node);
    }
    Enter(before);
    return nodes;
  }

  // The steps for the text that a node stands for.
  static uint64_t TextBelow(xmlNode* top) {
    uint64_t steps = 0;
    for (xmlNode* node = top; node; node = NextNode(node, top)) {
      // Elements have no content of their own, and attributes and documents are other structs
      // without such a field at that place. Their text lies in the nodes below, which the walk
      // reaches: an element around a text of 20 bytes takes 1 + 3 = 4 steps.
      const bool has_text = node->type != XML_ELEMENT_NODE && node->type != XML_ATTRIBUTE_NODE &&
                            node->type != XML_DOCUMENT_NODE;
      steps += 1 + (has_text ? ViewOf(node->content).size() / 8 : 0);
    }
    return steps;
  }

  // Gives numbers in document order, each element's attributes directly behind it and before its
  // children. NextNode does not lead to attributes, so they are added here.
  void NumberAll(xmlNode* top) {
    const auto add = [&](xmlNode* node) {
      Count(1);
      numbers_.emplace_back(node, order_.size());
      order_.push_back(node);
    };
    for (xmlNode* node = top; node; node = NextNode(node, top)) {
      add(node);
      if (node->type != XML_ELEMENT_NODE) continue;
      for (xmlAttr* each = node->properties; each; each = each->next) {
        add(reinterpret_cast<xmlNode*>(each));
      }
    }
  }

  // Declared before stack_ so that it is destroyed after it, because the stack refers to it.
  std::unique_ptr<xmlXPathContext, Free> context_;
  std::unique_ptr<xmlXPathParserContext, Free> stack_;
  xmlNode* const from_;
  uint64_t* const steps_;
  // All nodes in document order, and the place of each by its address: only for those who need it.
  std::vector<xmlNode*> order_;
  // An address and its index in order_, sorted by address for the search in MakeSet.
  std::vector<std::pair<xmlNode*, size_t>> numbers_;
};

// ---- Reading an expression ---------------------------------------------------------------------

template <int Compare(xmlXPathParserContext*)>
void Equality(xmlXPathParserContext* stack) {
  // The comparisons of libxml2 take two values off the stack but return their result, while its
  // arithmetic leaves one there. This evens them out for the table.
  valuePush(stack, xmlXPathNewBoolean(Compare(stack)));
}
template <bool is_less, bool is_strict>
void Inequality(xmlXPathParserContext* stack) {
  valuePush(stack, xmlXPathNewBoolean(xmlXPathCompareValues(stack, is_less, is_strict)));
}

// TakeOperator takes the first row that fits, so "<=" must stand before "<"; else the "=" would be
// left over where an operand is expected.
constexpr struct Operator {
  std::string_view name;
  int level;                              // what binds more has a higher one
  void (*apply)(xmlXPathParserContext*);  // null where the second operand may not count
} kOperators[] = {
    {"or", 0, nullptr},
    {"and", 1, nullptr},
    {"=", 2, Equality<xmlXPathEqualValues>},
    {"!=", 2, Equality<xmlXPathNotEqualValues>},
    {"<=", 3, Inequality<true, false>},
    {">=", 3, Inequality<false, false>},
    {"<", 3, Inequality<true, true>},
    {">", 3, Inequality<false, true>},
    {"+", 4, xmlXPathAddValues},
    {"-", 4, xmlXPathSubValues},
    {"*", 5, xmlXPathMultValues},
    {"div", 5, xmlXPathDivValues},
    {"mod", 5, xmlXPathModValues},
};
// Operators below kArithmetic compare and may read the texts of all nodes; from there on they need
// one number from each operand. kLevels is one more than the highest level in the table.
constexpr int kArithmetic = 4, kLevels = 6;

constexpr struct {
  std::string_view name;
  NodeTest::Kind kind;
} kNodeTypes[] = {
    {"node", NodeTest::kAnyNode},
    {"text", NodeTest::kText},
    {"comment", NodeTest::kComment},
    {"processing-instruction", NodeTest::kInstruction},
};

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
// Bytes above 0x7F belong to longer UTF-8 characters and are let through here; ReadName checks the
// finished name as a whole.
bool BeginsName(char c) { return (c & 0x80) || std::isalpha(static_cast<uint8_t>(c)) || c == '_'; }
// Hyphens belong to names, so `a-b` is one name and `a - b` a subtraction. Colons do not, so axes
// and prefixes are read as parts of their own.
bool IsInName(char c) { return BeginsName(c) || IsDigit(c) || c == '-' || c == '.'; }

// Makes functions of a text, which evaluate it. An operator stands only behind an operand and a
// name only where one begins, so no word needs to be reserved.
class Reader {
 public:
  // The functions made here bind the Evaluation itself and not the Reader, which is a temporary in
  // SelectByXPath.
  Reader(std::string_view text, Evaluation* by) : rest_(text), by_(*by) {}

  Expression ReadAll() {
    Expression whole = ReadExpression();
    // Refuses what is left behind a complete expression, such as the second name in `a b`.
    if (Peek() != 0) Refuse();
    return whole;
  }

 private:
  [[noreturn]] static void Refuse() { throw StatusError{E_FAIL}; }

  // The next character behind blanks, 0 at the end.
  char Peek() {
    // With nothing but blanks left the search gives npos, which the minimum turns into the whole
    // rest.
    rest_.remove_prefix(std::min(rest_.find_first_not_of(kBlanks), rest_.size()));
    return rest_.empty() ? 0 : rest_.front();
  }
  // Blanks in front are dropped even when the mark is not there. Of two marks that begin alike the
  // longer must be tried first: "//" before "/", ".." before ".".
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
  // There are no escapes: the text ends at the next quote of the kind it began with and may hold
  // the other kind.
  std::string ReadLiteral() {
    const char quote = Peek();
    const size_t end = rest_.find(quote, 1);
    if (end == rest_.npos) Refuse();
    const std::string text(rest_.substr(1, end - 1));
    rest_.remove_prefix(end + 1);
    return text;
  }

  // Null when there is none.
  const Operator* TakeOperator(int level) {
    Peek();
    for (const Operator& each : kOperators) {
      if (each.level != level || !rest_.starts_with(each.name)) continue;
      const size_t end = each.name.size();
      // A word counts only when no name goes on behind it, so the start of `order` is not taken
      // for `or`.
      if (BeginsName(each.name[0]) && end < rest_.size() && IsInName(rest_[end])) continue;
      rest_.remove_prefix(end);
      return &each;
    }
    return nullptr;
  }

  // Whatever can stand within itself comes through here.
  Expression ReadExpression() {
    // Parentheses, predicates and arguments each go one level deeper. The limit bounds the
    // recursion of the reader and also that of the functions, which nest in the same way when they
    // run.
    constexpr int kDeepest = 100;
    if (++depth_ > kDeepest) Refuse();
    Expression whole = ReadOperands(0);
    --depth_;
    return whole;
  }

  // Reads operands joined by the operators of one level, each operand made of higher levels. In `1
  // + 2 * 3`, level 4 reads 1 and then `2 * 3` as its second operand. Operators of one level work
  // from the left, so `8 - 2 - 1` is 5.
  Expression ReadOperands(int level) {
    if (level == kLevels) return ReadNegation();
    Expression first = ReadOperands(level + 1);
    std::vector<std::pair<const Operator*, Expression>> others;
    while (const Operator* each = TakeOperator(level)) {
      others.emplace_back(each, ReadOperands(level + 1));
    }
    if (others.empty()) return first;
    return [&by = by_, first = std::move(first), others = std::move(others)] {
      first();
      for (const auto& [each, other] : others) {
        if (each->apply) {
          other();
          by.Call(each->apply, 2, each->level < kArithmetic ? Reads::kTexts : Reads::kFirstText);
        } else {
          const bool is_true = xmlXPathPopBoolean(by.Stack());
          // True decides an `or` and false an `and`, and the other operands are not evaluated.
          // Leaving the whole chain is right because each of these two levels has only one
          // operator.
          if (is_true == (each->name == "or")) return by.Push(xmlXPathNewBoolean(is_true));
          other();
          by.Push(xmlXPathNewBoolean(xmlXPathPopBoolean(by.Stack())));
        }
      }
    };
  }

  // Signs are counted in a loop, so a long row of them needs no recursion. Each one is applied, as
  // even `--a` must turn nodes into a number. The operand is a whole union: `-a | b` negates `a |
  // b`.
  Expression ReadNegation() {
    int signs = 0;
    while (Take("-")) ++signs;
    Expression operand = ReadUnion();
    if (signs == 0) return operand;
    return [&by = by_, operand = std::move(operand), signs] {
      operand();
      for (int i = 0; i < signs; ++i) by.Call(xmlXPathValueFlipSign, 1, Reads::kFirstText);
    };
  }

  Expression ReadUnion() {
    std::vector<Expression> paths;
    do {
      paths.push_back(ReadPath());
    } while (Take("|"));
    // A lone path may also be a text or number. With several, PopNodes refuses all that are no
    // nodes.
    if (paths.size() == 1) return std::move(paths[0]);
    return [&by = by_, paths = std::move(paths)] {
      std::vector<xmlNode*> all;
      for (const Expression& path : paths) {
        path();
        const std::vector<xmlNode*> nodes = by.PopNodes();
        all.insert(all.end(), nodes.begin(), nodes.end());
      }
      by.MakeSet(&all);
      by.PushNodes(all);
    };
  }

  // The start may be a primary such as `(a | b)[1]`, the root, or nothing, which means the node of
  // the context. A primary without a "/" behind it is the whole result and need not be nodes.
  Expression ReadPath() {
    std::vector<Step> steps;
    Expression start = ReadPrimary();
    if (start) {
      if (Peek() != '/') return start;
    } else if (Peek() == '/') {
      start = [&by = by_] { xmlXPathRoot(by.Stack()); };
      // A leading "//" is left for the loop below, which reads it as it does between steps.
      if (!rest_.starts_with("//")) {
        Take("/");
        // "/" alone stands for the document.
        if (!BeginsStep(Peek())) return start;
        steps.push_back(ReadStep());
      }
    } else {
      steps.push_back(ReadStep());
    }
    while (Peek() == '/') {
      const bool skips_levels = Take("//");
      if (!skips_levels) Take("/");
      Step next = ReadStep();
      // With a predicate the short form would change the result: `//a[1]` is the first `a` of each
      // parent, while `descendant::a[1]` is only the first of all.
      if (skips_levels && next.axis == Step().axis && next.predicates.empty()) {
        next.axis = Find(kAxes, "descendant");  // the same in one step, in order
      } else if (skips_levels) {
        steps.push_back({Find(kAxes, "descendant-or-self"), {}, {}});
      }
      steps.push_back(std::move(next));
    }
    return [&by = by_, start = std::move(start), steps = std::move(steps)] {
      if (start) start();
      by.PushNodes(
          by.Follow(steps, start ? by.PopNodes() : std::vector{by.Stack()->context->node}));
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
    // The short forms `..` and `.` stand for any node and take no predicates.
    if (Take("..")) {
      step.axis = Find(kAxes, "parent");
      return step;
    }
    if (Take(".")) {
      step.axis = Find(kAxes, "self");
      return step;
    }
    const bool is_short = Take("@");
    if (is_short) step.axis = Find(kAxes, "attribute");
    if (Take("*")) {
      step.test.kind = NodeTest::kAnyName;
    } else {
      std::string_view name = ReadName();
      if (!is_short && Take("::")) {
        step.axis = Find(kAxes, name);
        // An axis that is not in kAxes is refused here.
        if (!step.axis) Refuse();
        // The asterisk is left where it stands; ReadTest sees the empty name and takes it.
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
      // Only node types can have parentheses in a step, so a function call behind a "/" is
      // refused.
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
      primary = [&by = by_, text = ReadLiteral()] {
        by.Count(1 + text.size() / 8);
        by.Push(xmlXPathNewString(XmlChars(text)));
      };
    } else if (IsDigit(next) || (next == '.' && rest_.size() > 1 && IsDigit(rest_[1]))) {
      const std::string digits(TakeWhile([](char c) { return IsDigit(c) || c == '.'; }));
      const double number = xmlXPathStringEvalNumber(XmlChars(digits));
      // All digits and points are taken together, so `1.2.3` arrives here as one text that is no
      // number.
      if (std::isnan(number)) Refuse();
      primary = [&by = by_, number] { by.Push(xmlXPathNewFloat(number)); };
    } else if (BeginsName(next)) {
      const std::string_view before = rest_;
      const std::string_view name = ReadName();
      if (Peek() != '(' || Find(kNodeTypes, name)) {
        // A name without parentheses, or a node type such as `text()`, belongs to a step. It is
        // given back for ReadStep to read from its beginning.
        rest_ = before;
        return nullptr;
      }
      primary = ReadCall(name);
    } else {
      return nullptr;
    }

    // These predicates count positions in the whole set: `(//a)[1]` is the first `a` of the
    // document, unlike `//a[1]`.
    std::vector<Expression> predicates = ReadPredicates();
    if (predicates.empty()) return primary;
    return [&by = by_, primary = std::move(primary), predicates = std::move(predicates)] {
      primary();
      std::vector<xmlNode*> nodes = by.PopNodes();
      by.Filter(predicates, &nodes);
      by.PushNodes(nodes);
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
    const xmlXPathFunction function =
        xmlXPathFunctionLookup(by_.Stack()->context, XmlChars(std::string(name)));
    if (!function || name == "id") Refuse();
    const auto* known = Find(kFunctions, name);
    // A function that is missing in kFunctions counts the text of the first node of each argument,
    // which are also cut to that node. One that needs more nodes must have a row there.
    const Reads reads = known ? known->reads : Reads::kFirstText;
    return [&by = by_, function, arguments = std::move(arguments), reads] {
      // Arguments go onto the stack from the left, so the last one lies on top. Whether their
      // number is right is for the function to say, and its error makes Call throw.
      for (const Expression& each : arguments) each();
      const int count = static_cast<int>(arguments.size());
      by.Call([&](auto* stack) { function(stack, count); }, count, reads);
    };
  }

  // What is still unread of the caller's text. Names are views into it, while the functions keep
  // copies.
  std::string_view rest_;
  Evaluation& by_;
  int depth_ = 0;
};

}  // namespace

std::vector<xmlNode*> SelectByXPath(xmlNode* from, std::string_view xpath, uint64_t* steps) {
  // Must be declared before the Evaluation, which keeps a pointer to it.
  uint64_t endless = UINT64_MAX;
  constexpr size_t kLongest = 1 << 16;
  if (xpath.size() > kLongest) throw StatusError{E_FAIL};
  Evaluation by(from, steps ? steps : &endless);
  by.Count(xpath.size());
  // The whole text is read before anything runs, so an expression that cannot be read fails
  // without visiting a node.
  const Expression whole = Reader(xpath, &by).ReadAll();
  whole();
  return by.PopNodes();
}

}  // namespace Vrel
