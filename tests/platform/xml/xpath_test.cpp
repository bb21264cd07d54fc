// Selections by expressions of others.
#include "platform/xml/xpath.h"

#include <gmock/gmock.h>
#include <libxml/xpath.h>

#include <random>

#include "platform/com/com_object.h"
#include "platform/xml/xml_tree.h"

namespace Vrel {

namespace {

using Nodes = std::vector<xmlNode*>;
using Names = std::vector<std::string>;

// Takes libxml2's messages and discards them, since many of the expressions are refused on
// purpose.
void Drop(void*, const char*, ...) {}

// By libxml2; `is_read` is false for an expression that it refuses or that finds no nodes.
Nodes Expected(xmlNode* from, const std::string& xpath, bool* is_read) {
  // No prefixes are registered with the context. `n:alt` is therefore refused although the
  // document binds n, while `xml:` works because that prefix is built into XPath.
  xmlXPathContext* context = xmlXPathNewContext(from->doc);
  context->node = from;
  context->error = [](auto...) {};
  // This handler belongs to libxml2 as a whole and not to the context, so it is replaced just for
  // the evaluation; passing null afterwards brings back the default.
  xmlSetGenericErrorFunc(nullptr, Drop);
  xmlXPathObject* result = xmlXPathEval(XmlChars(xpath), context);
  xmlSetGenericErrorFunc(nullptr, nullptr);
  *is_read = result && result->type == XPATH_NODESET;
  Nodes nodes;
  // An empty result may come with a null nodesetval; it still counts as read. The pointers stay
  // good after the result is freed because they belong to the document. That would not hold for
  // the namespace axis, whose nodes libxml2 copies into the result.
  for (int i = 0; *is_read && result->nodesetval && i < result->nodesetval->nodeNr; ++i) {
    nodes.push_back(result->nodesetval->nodeTab[i]);
  }
  xmlXPathFreeObject(result);
  xmlXPathFreeContext(context);
  return nodes;
}

// Small, but with a case for each kind of test: a language that is inherited, an `alt` in a
// namespace that plain `alt` must not match, a `def` nested in another, CDATA next to text, and a
// name with letters outside ASCII. `größe` has 5 characters but 7 bytes in UTF-8, so string-length
// and substring show whether characters are counted.
constexpr const char* kDocument =
    "<s xmlns:n='u'><!--c--><?p q?><section desc='words' xml:lang='fr-CA'>"
    "<def name='type_Qy' length='12'><alt>Quay</alt><alt>Qy</alt><ref name='in_x'/> tail </def>"
    "<def name='in_x'><alt>12</alt><n:alt n:k='1'>x</n:alt><alt/></def><def><alt> Q  y </alt></def>"
    "</section><section><def "
    "name='größe'>ab<![CDATA[<c>]]><sub><def><alt>Qy</alt></def></sub></def>"
    "</section><alt>7</alt></s>";

// Each expression, from each node.
TEST(XPath, FindsWhatLibxml2Finds) {
  const std::shared_ptr<XmlTree> tree = XmlTree::Parse(kDocument, /*keep_blanks=*/false);
  ASSERT_TRUE(tree);
  const Nodes all = SelectByXPath(tree->Top(), "/ | //node() | //@*");
  // 1 document, 30 nodes below it and 8 attributes. The text `ab` and the CDATA behind it are two
  // nodes, and xmlns:n is not an attribute to XPath. A change to the document changes this number.
  ASSERT_EQ(39u, all.size());
  // Valid expressions come first, then those without a node set or without a meaning. `//def[1]`
  // is the first def of each parent, here three nodes, while `(//def)[1]` is one. In `or or and`
  // the position decides what is a name and what an operator. substring('12345', 1.5, 2.6) rounds
  // to start 2 and length 3, hence '234'; translate(., 'Qu', 'k') turns Quay into kay, as u has no
  // counterpart and is dropped.
  for (const std::string xpath : {
           "/",
           "/*",
           "//def",
           "s/section/def",
           ".//alt",
           "..",
           ".",
           "*",
           "@*",
           "@name",
           "//def/@name",
           "//@xml:lang",
           "//xml:*",
           "//*[name() = 'n:alt']",
           "//*[local-name()='alt']",
           "//*[namespace-uri() = 'u']",
           "//text()",
           "//comment()",
           "//processing-instruction()",
           "//processing-instruction('p')",
           "//processing-instruction('x')",
           "//node()",
           "//def[1]",
           "(//def)[1]",
           "(//def)[last()]",
           "//def[last()]",
           "//def[position() > 1]",
           "//def[alt][2]",
           "//def[2][alt]",
           "//def[@name]",
           "//def[not(@name)]",
           "//def[@name='in_x' or @name = \"type_Qy\"]/alt[1]",
           "//def[@name != 'in_x']",
           "//def[@name and alt]",
           "//def[alt = 'Qy']",
           "//def[alt != 'Qy']",
           "//def[alt = //alt[2]]",
           "//*[. = 'Qy']",
           "//def[alt = 12]",
           "//def[alt > 7]",
           "//def[@length >= 12]",
           "//def[@length < alt]",
           "//*[alt = true()]",
           "//def[count(alt) = 2]",
           "//def[count(alt) mod 2 = 1]",
           "//def[count(*) * 2 - 1 > 3]",
           "//def[count(*) div 2 = 1]",
           "//def[-count(alt) + 3 = 1]",
           "//def[--1]",
           "//*[* and not(* = 'Qy')]",
           "//def[starts-with(@name, 'in_')]",
           "//def[contains(., 'Qy')]",
           "//def[contains(@name, '')]",
           "//*[substring-before(@name, '_') = 'in']",
           "//*[substring-after(@name, '_')='Qy']",
           "//*[substring(@name, 2) = 'n_x']",
           "//*[substring(@name, 2, 1) = 'n']",
           "//*[substring('12345', 1.5, 2.6) = '234']",
           "//*[substring('12345', 0 div 0) = '']",
           "//*[substring(@name, 3, 1) = 'ö']",
           "//*[string-length(@name) = 5]",
           "//*[string-length() = 2]",
           "//alt[normalize-space() = 'Q y']",
           "//text()[normalize-space() != '']",
           "//alt[translate(., 'QY', 'qy') = 'qy']",
           "//alt[translate(., 'Qu', 'k') = 'kay']",
           "//*[concat(@name, '-', @length) = 'type_Qy-12']",
           "//*[lang('fr')]",
           "//*[lang('FR-ca')]",
           "//*[lang('f')]",
           "//alt[number() = 12]",
           "//alt[number(.) != number(.)]",
           "//s[sum(def/@length) = 0]",
           "//def[floor(@length div 5) = 2 and ceiling(@length div 5) = 3 and round(@length div 5) "
           "= 2]",
           "//*[string(1.5) = '1.5']",
           "//*[string(0 div 0) = 'NaN']",
           "//*[string(-1 div 0) = '-Infinity']",
           "//*[string(true()) = 'true']",
           "//*[boolean(@name)]",
           "ancestor::*",
           "ancestor-or-self::*[1]",
           "ancestor::*[2]",
           "parent::def",
           "descendant::alt[2]",
           "descendant-or-self::node()",
           "following::*",
           "following::alt[1]",
           "following-sibling::*",
           "following-sibling::*[1]",
           "preceding::*",
           "preceding::alt[1]",
           "preceding-sibling::*[1]",
           "preceding-sibling::node()",
           "self::def",
           "attribute::length",
           "child::*",
           "child::node()",
           "//alt/ancestor::def",
           "//alt/..",
           "//def//alt",
           "//alt/preceding::def[1]",
           "//alt/following::alt",
           "//alt/parent::*/@name",
           "elt|text()[normalize-space() != '']|alt",
           "//alt | //def | /s",
           "//@name | //def",
           "(//alt | //def)[3]",
           "(/s/section)[2]/def",
           "//*[or or and]",
           "//*[div div 2]",
           "//*[* * 2 > 3]",
           " // def [ @ name = 'in_x' ] / alt ",
           "child :: s",
           "count(//def)",
           "'a'",
           "1",
           "true()",
           "//def[",
           "//def]",
           "",
           " ",
           "//",
           "/s/",
           "a b",
           "@",
           "def[]",
           "none(a)",
           "count()",
           "count(1)",
           "count(a, b)",
           "n:alt",
           "//n:*",
           "x:none(a)",
           "$a",
           "none::a",
           ".[1]",
           "'a",
           "1.2.3",
           "(a",
           "not(a",
           "a | 'b'",
           "'a'/b",
           "//*['a'/b]",
           "a,b",
           "a::b::c",
           "!",
           "a!",
       }) {
    for (xmlNode* from : all) {
      bool is_read = false;
      const Nodes expected = Expected(from, xpath, &is_read);
      try {
        // Compares vectors, so the order of the nodes has to agree too.
        EXPECT_EQ(expected, SelectByXPath(from, xpath))
            << xpath << " from " << xmlGetNodePath(from);
        // For a refused expression `expected` is empty, and an empty answer would pass the
        // comparison above. This catches a selection that should have thrown.
        EXPECT_TRUE(is_read) << xpath;
      } catch (const StatusError&) {
        EXPECT_FALSE(is_read) << xpath;
      }
      // Leaves only the loop over the nodes. As the failure stays recorded, each later expression
      // is tried from the first node alone, which keeps the output short.
      if (testing::Test::HasFailure()) break;
    }
  }
}

TEST(XPath, StartsAtAnElementThatWasTakenOut) {
  const std::shared_ptr<XmlTree> tree = XmlTree::Parse("<s><a><c/><b/></a><a><b/></a></s>", false);
  ASSERT_TRUE(tree);
  xmlNode* const out = SelectByXPath(tree->Top(), "/s/a").at(0);
  // `out` and its children are used from here on, so the test needs Detach to unlink the element
  // without freeing it.
  tree->Detach(out);
  // The result is in document order, c before b, whatever the order in the expression.
  EXPECT_EQ((Nodes{out->children, out->last}), SelectByXPath(out, "b | c"));
  // From an element outside the tree, `/` still leads to the document, where one `a` is left, and
  // the relative `b` stays below `out`. In the union the nodes of the detached part come first.
  EXPECT_EQ((Nodes{out->last, SelectByXPath(tree->Top(), "/s/a/b").at(0)}),
            SelectByXPath(out, "/s/a[. | b]/b | b"));
}

// Hosts ask each of many elements for what is below it.
TEST(XPath, LooksOnlyWhereThePathLeads) {
  std::string text = "<s>";
  for (int i = 0; i < 1000; ++i) text += "<def><sub><alt/><alt/></sub><sub><alt k=''/></sub></def>";
  const std::shared_ptr<XmlTree> tree = XmlTree::Parse(text + "</s>", /*keep_blanks=*/false);
  ASSERT_TRUE(tree);
  // The last of 1000, so a search that starts at the top would pass all the others.
  xmlNode* const last = SelectByXPath(tree->Top(), "/s/def[last()]").at(0);
  for (const auto& [xpath, count] :
       {std::pair("sub/alt", 3), {"sub[alt/@k]/alt", 1}, {"sub//alt", 3}, {"sub/alt/@k/..", 1}}) {
    // A fresh limit for each expression, as the call gets a pointer to it. The document has 6001
    // elements, so 100 steps are enough only for a walk that stays below the one def.
    uint64_t steps = 100;
    EXPECT_EQ(count, SelectByXPath(last, xpath, &steps).size()) << xpath;
  }
}

TEST(XPath, CountsAllThatIsLookedAt) {
  // Fifty nested `s` with 100 attributes each, and 1000 defs in the innermost. Looking up through
  // the ancestors and reading the text of the whole document are both costly here.
  std::string text;
  for (int i = 0; i < 50; ++i) {
    text += "<s";
    for (int k = 0; k < 100; ++k) text += " a" + std::to_string(k) + "=''";
    text += '>';
  }
  for (int i = 0; i < 1000; ++i) text += "<def><alt>Quay</alt></def>";
  for (int i = 0; i < 50; ++i) text += "</s>";
  const std::shared_ptr<XmlTree> tree = XmlTree::Parse(text, /*keep_blanks=*/false);
  ASSERT_TRUE(tree);
  std::string zeros = "//def[0";
  for (int i = 0; i < 1000; ++i) zeros += " or 0";
  // Each one has to exceed 900,000 steps. 1001 zeros for 1000 defs are 1,001,000 evaluations; lang
  // finds no xml:lang and passes 50 ancestors with 100 attributes each, 5,000 per def; contains
  // reads the 4,000 characters of the document again for each def.
  for (const std::string& xpath :
       {zeros + ']', std::string("//def[lang('en')]"), std::string("//def[contains(/, 'Quay')]")}) {
    uint64_t steps = 900'000;
    EXPECT_THROW(SelectByXPath(tree->Top(), xpath, &steps), StatusError) << xpath.substr(0, 30);
  }
  // Nobody reads the texts of these ancestors.
  for (const char* xpath : {"//alt[count(ancestor::s) = 50]", "//def[name(..) = 's']"}) {
    // The same limit is now enough: 1000 elements with 50 ancestors are 50,000 visits. Building
    // the text of each ancestor, 4,000 characters apiece, would go far beyond it.
    uint64_t steps = 900'000;
    EXPECT_EQ(1000u, SelectByXPath(tree->Top(), xpath, &steps).size()) << xpath;
  }
}

}  // namespace

}  // namespace Vrel
