// Walking, selecting and editing.
#include <gmock/gmock.h>
#include <libxml/xmlmemory.h>

#include <climits>
#include <cstring>
#include <thread>

#include "platform/system/files.h"
#include "platform/xml/documents.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

TEST(XmlNode, TellsKindsNamesAndTexts) {
  const Document document =
      FromText(u"<?p q?><n:a xmlns:n='u'>x<!--no--><![CDATA[ <y> ]]>z<b>!</b></n:a>");
  const Node a = Top(document);
  // The text of an element joins all texts and CDATA sections below it, in order: "x", " <y> ",
  // "z" and the "!" inside b. The comment adds nothing.
  EXPECT_EQ("x <y> z!", TextOf(a.Get()));
  EXPECT_EQ("n:a", NameOf(a.Get()));
  Node node, above;
  std::vector<std::pair<std::string, int32_t>> found;
  for (HRESULT hr = a->firstChild(node.Out()); hr == S_OK;) {
    int32_t type = 0;
    node->nodeType(&type);
    found.emplace_back(NameOf(node.Get()), type);
    // A second holder keeps the node alive while its sibling is written into node.
    const Node current = node;
    hr = current->nextSibling(node.Out());
  }
  EXPECT_THAT(
      found, ElementsAre(std::pair("#text", 3), std::pair("#comment", 8),
                         std::pair("#cdata-section", 4), std::pair("#text", 3), std::pair("b", 1)));

  // The sibling before the top element is the processing instruction, so the document has more
  // children than that element.
  EXPECT_EQ(S_OK, a->previousSibling(node.Out()));
  EXPECT_EQ("p", NameOf(node.Get()));
  EXPECT_EQ(S_OK, a->parentNode(node.Out()));
  EXPECT_EQ("#document", NameOf(node.Get()));
  EXPECT_TRUE(node.As<IXMLDOMDocument2>()) << "only a document answers it";
  EXPECT_FALSE(a.As<IXMLDOMDocument>());
  Document owner;
  EXPECT_EQ(S_FALSE, node->ownerDocument(owner.Out()));
  EXPECT_EQ(S_FALSE, node->parentNode(above.Out()));
  EXPECT_EQ(S_OK, a->ownerDocument(owner.Out()));
  EXPECT_THAT(Selected(owner.Get(), u"//b"), ElementsAre("b"));
}

// How often libxml2 gets memory. It loses some when there is no more, which is no leak of ours.
thread_local int left = INT_MAX;
// With left at INT_MAX this is plain realloc. Otherwise each request takes one from left, and once
// none remain it gives null, with left going on below zero. The list keeps a pointer to each block
// granted under a limit, so blocks that libxml2 loses stay reachable; its entries are not used
// again.
void* Reallocate(void* old, size_t size) {
  static auto* const given = new std::vector<void*>;
  if (left == INT_MAX) return realloc(old, size);
  return left-- > 0 ? given->emplace_back(realloc(old, size)) : nullptr;
}
void* Allocate(size_t size) { return Reallocate(nullptr, size); }
// A copied string counts as one request like any other, and it has to pass on a null instead of
// writing to it.
char* Copy(const char* text) {
  void* const copy = Allocate(strlen(text) + 1);
  return copy ? strcpy(static_cast<char*>(copy), text) : nullptr;
}

// It leaves out what it has no memory for.
TEST(XmlNode, IsWholeOrFailsWithoutMemory) {
  const Document source = FromText(u"<a x='1' xmlns:n='u'><n:b y='2'>text</n:b><!--c--><d/></a>");
  const Node original = Top(source);
  const std::string whole = MarkupOf(original.Get());
  // These functions end in malloc's own blocks, so memory that libxml2 got before the switch can
  // be freed after it, and the other way round.
  xmlMemSetup(free, Allocate, Reallocate, Copy);
  int failures = 0;
  // Tries again with one more request allowed each time. If the steps need n of them, a limit of n
  // leaves unused at 0 and n + 1 leaves 1, which ends the loop. So each request has been the first
  // to fail once.
  for (int memory = 0, unused = 0; unused <= 0; ++memory) {
    const Document target = FromText(u"<t/>");
    Node copy, top = Top(target);
    BString markup;
    // Set after target is made, so that the limit applies to the four steps below and not to the
    // preparation.
    left = memory;
    HRESULT hr = original->cloneNode(copy.Out());
    if (hr == S_OK) hr = top->insertBefore(copy.Get(), nullptr);
    // The value is the one that x has already, so the markup of the copy must still equal whole.
    if (hr == S_OK) hr = copy->setAttribute(u"x", u"1");
    if (hr == S_OK) hr = copy->getXml(markup.Out());
    // The limit goes before the checks, which need memory themselves.
    unused = std::exchange(left, INT_MAX);
    failures += hr == E_OUTOFMEMORY;
    EXPECT_TRUE(hr == E_OUTOFMEMORY || ToUtf8(markup) == whole) << memory << ToUtf8(markup);
  }
  // Guards against a test that passes because the limit has no effect.
  EXPECT_GT(failures, 10);
  xmlMemSetup(free, malloc, realloc, strdup);
}

TEST(XmlNode, KeepsAttributesInOrderAndOnce) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  Document document = FromText(u"<a><b xml:lang=''/><b xml:lang='fr'/></a>");
  Node a = Top(document), empty = Find(a.Get(), u"b"), french = Find(a.Get(), u"b[2]");
  BString text;
  // An attribute that is missing answers S_FALSE, one that is empty S_OK with an empty text.
  EXPECT_EQ(S_FALSE, a->getAttribute(u"xml:lang", text.Out()));
  EXPECT_EQ(S_OK, empty->getAttribute(u"xml:lang", text.Out()));
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_EQ("fr", AttributeOf(french.Get(), u"xml:lang"));
  // The prefix is part of the name that is asked for.
  EXPECT_EQ("(none)", AttributeOf(french.Get(), u"lang"));

  EXPECT_EQ(S_OK, french->setAttribute(u"xml:lang", u"de"));
  EXPECT_EQ(S_OK, french->setAttribute(u"xml:lang", u"en"));
  // The second call replaces the value of the first, and no second attribute appears.
  EXPECT_EQ("<b xml:lang=\"en\"/>", MarkupOf(french.Get()));
  EXPECT_EQ(S_OK, a->setAttribute(u"xml:lang", u"it"));
  EXPECT_THAT(Selected(a.Get(), u"//*[@xml:lang='it']"), ElementsAre("a"));

  // A prefix may be used before it is declared. Once loaded, its declaration is still one.
  EXPECT_EQ(S_OK, a->setAttribute(u"xsi:a", u"1"));
  EXPECT_EQ(S_OK, a->setAttribute(u"xmlns:xsi", u"urn:x"));
  for (const char16_t* address : {u"urn:x", u"urn:y"}) {
    EXPECT_EQ(S_OK, document->save(path.c_str()));
    document = FromFile(path);
    ASSERT_TRUE(document);
    a = Top(document);
    EXPECT_EQ("1", AttributeOf(a.Get(), u"xsi:a"));
    EXPECT_EQ(ToUtf8(address), AttributeOf(a.Get(), u"xmlns:xsi"));
    // The first pass reads urn:x and changes it to urn:y, which the second pass must find after
    // another save and load. This shows that a declaration can be changed after loading like an
    // attribute.
    EXPECT_EQ(S_OK, a->setAttribute(u"xmlns:xsi", u"urn:y"));
  }

  Node comment;
  ASSERT_EQ(S_OK, document->createComment(nullptr, comment.Out()));
  // A node of a kind that has no attributes gives E_FAIL, whereas a name that is not valid gives
  // E_INVALIDARG. Reading from such a node just finds nothing.
  EXPECT_EQ(E_FAIL, comment->setAttribute(u"a", u""));
  EXPECT_EQ(S_FALSE, comment->getAttribute(u"a", text.Out()));
  EXPECT_EQ(E_INVALIDARG, a->setAttribute(u"a b", u""));
  EXPECT_EQ(E_INVALIDARG, a->setAttribute(u"", u""));
}

TEST(XmlNode, KeepsNeighbouringTextsApart) {
  const Document document = FromText(u"<a/>");
  const Node a = Top(document);
  Node first, second;
  ASSERT_EQ(S_OK, document->createTextNode(u"\n\t", first.Out()));
  ASSERT_EQ(S_OK, document->createTextNode(u"x", second.Out()));
  ASSERT_EQ(S_OK, a->insertBefore(first.Get(), nullptr));
  // The xmlAddChild of libxml2 would join this text to the one before it and free it, leaving
  // second without its node. Both must stay separate nodes with their own content.
  ASSERT_EQ(S_OK, a->insertBefore(second.Get(), nullptr));
  EXPECT_THAT(Selected(a.Get(), u"text()"), ElementsAre("\n\t", "x"));
  EXPECT_EQ("\n\t", TextOf(first.Get()));
  EXPECT_EQ("x", TextOf(second.Get()));

  // Replaces all children by one text, and takes the '&' as a character and not as markup. The old
  // text leaves the tree, but second still holds it.
  ASSERT_EQ(S_OK, a->putText(u"y & z"));
  EXPECT_THAT(ChildrenOf(a.Get()), ElementsAre("y & z"));
  EXPECT_EQ("x", TextOf(second.Get()));
  // An empty text leaves no child at all, not an empty text node.
  ASSERT_EQ(S_OK, a->putText(u""));
  EXPECT_THAT(ChildrenOf(a.Get()), IsEmpty());
}

TEST(XmlNode, MovesWithinItsDocument) {
  const Document document = FromText(u"<r><m>1</m><m>2</m><m>3</m></r>");
  const Node r = Top(document), first = Find(r.Get(), u"m[1]"), last = Find(r.Get(), u"m[3]");
  ASSERT_EQ(S_OK, r->insertBefore(last.Get(), first.Get()));
  ComPtr<IXMLDOMNodeList> found;
  // The paths name the nodes out of order, but the result follows the document. After the move
  // that is 3, 1, 2, so an order remembered from before the move would show.
  ASSERT_EQ(S_OK, document->selectNodes(u"r/m[3]|r/m[1]|r/m[2]", found.Out()));
  std::vector<std::string> texts;
  for (const Node& each : NodesOf(found.Get())) texts.push_back(TextOf(each.Get()));
  EXPECT_THAT(texts, ElementsAre("3", "1", "2"));

  // Putting a node before itself succeeds and changes nothing.
  EXPECT_EQ(S_OK, r->insertBefore(first.Get(), first.Get()));
  EXPECT_EQ(E_INVALIDARG, first->insertBefore(r.Get(), nullptr)) << "into itself";
  EXPECT_EQ(E_INVALIDARG, r->insertBefore(r.Get(), nullptr)) << "into itself";
  EXPECT_EQ(E_INVALIDARG, first->insertBefore(last.Get(), first.Get())) << "no child";
  EXPECT_EQ(E_INVALIDARG, first->removeChild(last.Get())) << "no child";
  EXPECT_EQ(E_INVALIDARG, r->insertBefore(document.Get(), nullptr));
  EXPECT_EQ(E_INVALIDARG, r->insertBefore(nullptr, nullptr));
  // The refused calls above must have left the tree as the first move made it.
  EXPECT_EQ("<r><m>3</m><m>1</m><m>2</m></r>", MarkupOf(r.Get()));
}

// What a prefix means goes along, and is declared once.
TEST(XmlNode, TakesItsNamespacesAlong) {
  // In b the prefix n means u, in d it means v and in f nothing. The moved element therefore
  // carries its declaration to f and d, but needs none inside b, where u still applies.
  const char16_t* text = u"<a><b xmlns:n='u'><n:c n:x='1'><n:e/></n:c></b><d xmlns:n='v'/><f/></a>";
  const struct {
    const char16_t* target;
    const char16_t* declared_before;  // set on the moved element as an attribute
    const char* moved;
  } cases[] = {
      {u"//f", nullptr, "<n:c xmlns:n=\"u\" n:x=\"1\"><n:e/></n:c>"},
      {u"//d", nullptr, "<n:c xmlns:n=\"u\" n:x=\"1\"><n:e/></n:c>"},
      {u"//b", nullptr, "<n:c n:x=\"1\"><n:e/></n:c>"},
      {u"//f", u"w", "<n:c n:x=\"1\" xmlns:n=\"w\"><n:e/></n:c>"},
  };
  for (const auto& each : cases) {
    const Document document = FromText(text);
    const Node moved = Find(document.Get(), u"a/b/*");
    // Set as an attribute before the move, this declaration takes the place of the one for u.
    // Writing both would give the element the same attribute twice.
    if (each.declared_before) moved->setAttribute(u"xmlns:n", each.declared_before);
    ASSERT_EQ(S_OK, Find(document.Get(), each.target)->insertBefore(moved.Get(), nullptr));
    const std::string markup = MarkupOf(document.Get());
    EXPECT_THAT(markup, testing::HasSubstr(each.moved));
    // Markup that declares a prefix twice on one element would be refused here.
    EXPECT_TRUE(FromText(ToWide(markup).c_str())) << markup;
  }
}

TEST(XmlNode, OutlivesItsDocument) {
  Document document = FromText(u"<include/>");
  Node include = Top(document), added, inner;
  {
    const Document other = FromText(u"<o><a x='1'><b>text</b></a></o>");
    // The two holders are all that is left of the other document after this block, and their nodes
    // must stay usable.
    added = Find(other.Get(), u"o/a");
    inner = Find(other.Get(), u"//b");
  }
  // The top element gives way to one of another document; for a moment there are two.
  ASSERT_EQ(S_OK, document->insertBefore(added.Get(), include.Get()));
  ASSERT_EQ(S_OK, document->removeChild(include.Get()));
  EXPECT_THAT(ChildrenOf(document.Get()), ElementsAre("a"));
  EXPECT_EQ(S_OK, added->setAttribute(u"x", u"2"));
  EXPECT_EQ("2", AttributeOf(Top(document).Get(), u"x")) << "the object follows";
  // inner still stands for the b of the first document. Its new text must not show in document,
  // nor in the markup of added at the end.
  EXPECT_EQ(S_OK, inner->putText(u"old"));
  EXPECT_EQ("text", TextOf(document.Get())) << "objects below it do not";

  document.Reset();
  // A node that was taken out can still be written once its document is released, and it has no
  // parent.
  EXPECT_EQ("<include/>", MarkupOf(include.Get()));
  EXPECT_EQ("<a x=\"2\"><b>text</b></a>", MarkupOf(added.Get()));
  Node outside;
  EXPECT_EQ(S_FALSE, include->parentNode(outside.Out()));
}

TEST(XmlNode, CopiesShareNothing) {
  const Document document = FromText(u"<a xmlns:n='u'><n:b n:c='1'><d/></n:b></a>");
  const Node b = Find(document.Get(), u"a/*");
  Node copy, parent, whole;
  ASSERT_EQ(S_OK, b->cloneNode(copy.Out()));
  // A copy starts outside of any tree, though it was made from a node with a parent.
  EXPECT_EQ(S_FALSE, copy->parentNode(parent.Out()));
  ASSERT_EQ(S_OK, copy->setAttribute(u"n:c", u"2"));
  ASSERT_EQ(S_OK, document->cloneNode(whole.Out()));
  ASSERT_EQ(S_OK, Find(whole.Get(), u"a")->putText(u"gone"));
  EXPECT_TRUE(whole.As<IXMLDOMDocument2>());
  EXPECT_EQ("1", AttributeOf(b.Get(), u"n:c"));
  // The document had no text before, so "gone" here would mean that the copy shares nodes with it.
  EXPECT_EQ("", TextOf(document.Get()));
  // What a prefix means goes along.
  EXPECT_EQ("<n:b xmlns:n=\"u\" n:c=\"2\"><d/></n:b>", MarkupOf(copy.Get()));
  const Document other = FromText(u"<x xmlns:n='other'/>");
  ASSERT_EQ(S_OK, Top(other)->insertBefore(b.Get(), nullptr));
  // In x the same prefix means something else, so b must bring its own declaration for u or change
  // its meaning.
  EXPECT_EQ("<x xmlns:n=\"other\"><n:b xmlns:n=\"u\" n:c=\"1\"><d/></n:b></x>",
            MarkupOf(Top(other).Get()));
}

TEST(XmlNode, RefusesNamesThatAreNone) {
  const Document document = FromText(u"<a/>");
  Node node;
  // In turn: empty, with a blank, starting with a digit, with markup in it, and with a character
  // that XML does not allow.
  for (const char16_t* name : {u"", u"a b", u"1", u"<a>", u"a\xFFFF"}) {
    EXPECT_EQ(E_INVALIDARG, document->createElement(name, node.Out())) << ToUtf8(name);
  }
  ASSERT_EQ(S_OK, document->createElement(u"größe", node.Out()));
  EXPECT_EQ("größe", NameOf(node.Get()));
}

TEST(XmlSelection, KnowsTheExpressionsOfItsCallers) {
  const Document document = FromText(
      u"<locators><locator name='A'><grammar><section desc='x'><def name='d' length='3'/><def/>"
      u"</section><section/></grammar><caption>t</caption><elt/>u<field_ref/></locator>"
      u"<n:locator xmlns:n='u'/></locators>");
  const struct {
    const char16_t* xpath;
    std::vector<std::string> found;
  } cases[] = {
      {u"locators/locator/grammar/section/def", {"def", "def"}},
      {u"/locators/locator", {"locator"}},
      {u"//include", {}},
      {u"/*", {"locators"}},
      {u"//def[@name='d']", {"def"}},
      {u"//locator[caption='t']", {"locator"}},
      {u"//section[@desc=\"x\"]", {"section"}},
      {u"//section[@desc != \"y\" and @desc != \"z\"]", {"section"}},
      {u"//locator/caption/text()", {"t"}},
      {u"//locator/*[last()]|//elt|//locator/text()[normalize-space() != '']|//field_ref",
       {"elt", "u", "field_ref"}},
      {u"//def/@length", {"3"}},
  };
  // Results come in document order and without repeats. In the case with four joined paths,
  // field_ref matches the first and the last of them but is listed once, and the text u stands
  // between the two elements.
  for (const auto& each : cases) {
    EXPECT_EQ(each.found, Selected(document.Get(), each.xpath)) << ToUtf8(each.xpath);
  }
  const Node second = Find(document.Get(), u"//section[2]");
  // The axis runs backwards from the section, yet the list is in document order. Ancestors such as
  // grammar are not part of what precedes.
  EXPECT_THAT(Selected(second.Get(), u"./preceding::*"), ElementsAre("section", "def", "def"));
  // A path that starts with a slash begins at the document, whichever node is asked.
  EXPECT_THAT(Selected(second.Get(), u"/locators"), ElementsAre("locators"));

  ComPtr<IXMLDOMNodeList> list;
  // By default libxml2 prints its errors to stderr, so it is captured around the bad paths.
  testing::internal::CaptureStderr();
  // Besides broken syntax there are sound expressions that give no nodes, like the number from
  // count(a) or the string 'a', and prefixes and functions that nobody has declared.
  for (const char16_t* bad :
       {u"a[", u"", u"count(a)", u"'a'", u"none:a", u"none(a)", u"*[x:none(a)]", u"a\xFFFF"}) {
    EXPECT_TRUE(Failed(document->selectNodes(bad, list.Out()))) << ToUtf8(bad);
    EXPECT_FALSE(list);
  }
  EXPECT_EQ("", testing::internal::GetCapturedStderr()) << "the host's output is its own";
  Node none;
  // A sound path without a match is no failure, and S_FALSE tells it from the errors above.
  EXPECT_EQ(S_FALSE, document->selectSingleNode(u"none", none.Out()));
}

TEST(XmlSelection, FindsWhatPrecedesInLittleTime) {
  String text = u"<grammar>";
  // Every tenth def has no name, which makes 2000 without one among the 20,000.
  for (int i = 0; i < 20'000; ++i) text += i % 10 ? u"<def name='a'/>" : u"<def/>";
  const Document document = FromText((text + u"</grammar>").c_str());
  // An edit must not slow the selections down that follow it.
  Node added;
  ASSERT_EQ(S_OK, document->createElement(u"def", added.Out()));
  ASSERT_EQ(S_OK, Top(document)->insertBefore(added.Get(), Find(document.Get(), u"//def").Get()));
  ComPtr<IXMLDOMNodeList> unnamed;
  ASSERT_EQ(S_OK, document->selectNodes(u"//def[not(@name)]", unnamed.Out()));
  int64_t found = 0;
  // Item 0 is the def added in front, so item i is the original at position 10 * (i - 1). Steps of
  // ten pick the positions 0, 100, 200 and so on, 200 of them.
  for (int32_t i = 1; i < 2001; i += 10) {
    Node node;
    ASSERT_EQ(S_OK, unnamed->item(i, node.Out()));
    ComPtr<IXMLDOMNodeList> before;
    ASSERT_EQ(S_OK, node->selectNodes(u"./preceding::*", before.Out()));
    int32_t length = 0;
    before->length(&length);
    found += length;
  }
  // The def at position 100 * k has those before it and the added one in front, so 1 + 100 * k in
  // all. Over k from 0 to 199 that is 200 + 1,990,000 = 1,990,200.
  EXPECT_EQ(200 * 1 + 100 * (200 * 199 / 2), found);
}

TEST(XmlSelectionThreads, ReadOneDocument) {
  const Document document = FromText(u"<a><b i='1'><c/></b><b i='2'/>t</a>");
  const Node last = Find(document.Get(), u"//b[2]");
  // The edit is finished before any thread starts; from then on the threads read the document and
  // change nothing in it. It also puts the b with i='2' first.
  ASSERT_EQ(S_OK, Top(document)->insertBefore(last.Get(), Find(document.Get(), u"//b").Get()));
  std::vector<std::thread> threads;
  std::atomic<int> wrong = 0;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int j = 0; j < 300; ++j) {
        ComPtr<IXMLDOMNodeList> found;
        Node first, copy;
        BString number, markup;
        // The first node in document order is now the one with i='2', though the path names b[2]
        // first. The chain stops at the first mismatch, so a pass adds at most one to wrong.
        if (document->selectNodes(u"a/b[2]|a/b[1]|//c", found.Out()) != S_OK ||
            found->item(0, first.Out()) != S_OK || first->cloneNode(copy.Out()) != S_OK ||
            copy->getAttribute(u"i", number.Out()) != S_OK || number != u"2" ||
            last->getXml(markup.Out()) != S_OK || markup != u"<b i=\"2\"/>") {
          ++wrong;
        }
      }
    });
  }
  // All threads must have ended before wrong is compared and the document is released.
  for (std::thread& each : threads) each.join();
  EXPECT_EQ(0, wrong);
}

}  // namespace

}  // namespace Vrel
