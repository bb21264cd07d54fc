// Loading and saving: what comes in, what is refused, what reaches the disk.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "full_disk.h"
#include "in_child.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/system/files.h"
#include "platform/xml/documents.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

void WriteBytes(const String& path, std::string_view bytes) {
  std::ofstream(NativePath(path), std::ios::binary) << bytes;
}
std::string ReadBytes(const String& path) {
  std::ifstream file(NativePath(path), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

TEST(XmlLoad, DropsTextsOfWhiteSpaceOnly) {
  const char16_t* text = u"<a>\n <b> </b> <c>x <d/> <e/> y</c></a>";
  Document document = FromText(text);
  // Only texts that are blank as a whole are dropped. In c the one between d and e goes, while "x
  // " and " y" keep the blanks at their ends.
  EXPECT_THAT(ChildrenOf(Top(document).Get()), ElementsAre("b", "c"));
  EXPECT_THAT(ChildrenOf(Find(document.Get(), u"a/b").Get()), IsEmpty());
  EXPECT_THAT(ChildrenOf(Find(document.Get(), u"a/c").Get()), ElementsAre("x ", "d", "e", " y"));

  document = FromText(text, /*keep_blanks=*/true);
  const Node a = Top(document);
  EXPECT_THAT(ChildrenOf(a.Get()), ElementsAre("\n ", "b", " ", "c"));
  EXPECT_THAT(Selected(a.Get(), u"b|text()[normalize-space() != '']"), ElementsAre("b"));
  Node layout;
  ASSERT_EQ(S_OK, a->firstChild(layout.Out()));
  // Turning the setting off also takes the blank texts out of a document that is already loaded.
  // The first of them is still held by layout, so its content must stay readable.
  ASSERT_EQ(S_OK, document->putPreserveWhiteSpace(VARIANT_FALSE));
  EXPECT_THAT(ChildrenOf(a.Get()), ElementsAre("b", "c"));
  EXPECT_THAT(ChildrenOf(Find(document.Get(), u"a/c").Get()), ElementsAre("x ", "d", "e", " y"));
  EXPECT_EQ("\n ", TextOf(layout.Get())) << "whoever has one may keep it";

  document =
      FromText(u"<a><b xml:space='preserve'> <c> </c><d xml:space='default'> </d></b><e> </e></a>");
  // The two blanks are the one before c and the one inside it, both under the preserve of b. The
  // default on d ends that for its own content, and e lies outside of b.
  EXPECT_EQ("  ", TextOf(document.Get()));
  EXPECT_THAT(ChildrenOf(Find(document.Get(), u"//d").Get()), IsEmpty());
}

TEST(XmlLoad, FindsTheEncoding) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  // The text arrives as UTF-16 units, so following its declaration would spoil it. It is written
  // back with utf-8 declared, whatever it said before.
  Document made = FromText(u"<?xml version='1.0' encoding='windows-1252'?><a b='é'>é</a>");
  ASSERT_TRUE(made) << "the declaration of a text does not count";
  BString markup;
  ASSERT_EQ(S_OK, made->getXml(markup.Out()));
  EXPECT_THAT(ToUtf8(markup), StartsWith("<?xml version=\"1.0\" encoding=\"utf-8\"?>"));
  std::string little, big;
  for (char16_t unit : markup.View()) {
    // Splits each unit into its two bytes, so that little and big hold the same markup in both
    // byte orders. An é, 0x00E9, becomes E9 00 in one and 00 E9 in the other.
    const char low = static_cast<char>(unit), high = static_cast<char>(unit >> 8);
    little.append({low, high});
    big.append({high, low});
  }

  const std::string utf8 = ToUtf8(markup);
  // Each entry must give the same é in a text and in an attribute. Where a mark contradicts the
  // declaration, the mark wins: the UTF-8 bytes C3 A9 read as windows-1252 would be two
  // characters. The lone byte E9 is no valid UTF-8, so that entry loads only if its declaration is
  // followed.
  const std::pair<const char*, std::string> files[] = {
      {"UTF-16 without a mark, declared as utf-8", little},
      {"the same, high bytes first", big},
      {"UTF-16 with a mark", "\xFF\xFE" + little},
      {"the same, high bytes first", "\xFE\xFF" + big},
      {"UTF-8", utf8},
      {"a mark against the declaration",
       "\xEF\xBB\xBF<?xml version='1.0' encoding='windows-1252'?><a b='é'>é</a>"},
      {"as declared", "<?xml version='1.0' encoding='windows-1252'?><a b='\xE9'>\xE9</a>"},
      {"nothing said", "<a b='é'>é</a>"},
  };
  for (const auto& [what, bytes] : files) {
    WriteBytes(path, bytes);
    const Document document = FromFile(path);
    ASSERT_TRUE(document) << what;
    EXPECT_EQ("é", TextOf(document.Get())) << what;
    EXPECT_EQ("é", AttributeOf(Top(document).Get(), u"b")) << what;
  }
}

TEST(XmlLoad, RefusesEntitiesAndDropsOtherTypes) {
  TempFolder folder;
  const String secret = folder / u"secret";
  // The file has to exist, or the entities that point to it could be refused merely because it is
  // missing.
  WriteBytes(secret, "secret");
  // Each entity repeats the one before it ten times. With 10 bytes in e0, unfolding e9 would take
  // 10 * 10^9 bytes, from a text that is itself quite short.
  String nested = u"<!DOCTYPE a [<!ENTITY e0 'ten bytes!'>";
  for (int i = 1; i <= 9; ++i) {
    nested += Format("<!ENTITY e%d '", i);
    for (int j = 0; j < 10; ++j) nested += Format("&e%d;", i - 1);
    nested += u"'>";
  }
  String deep;
  for (int i = 0; i < 300; ++i) deep += u"<a>";
  for (int i = 0; i < 300; ++i) deep += u"</a>";
  String wide = u"<a";
  // Counts from 0 to 1000 inclusive, which makes 1001 attributes on one element.
  for (int i = 0; i <= 1000; ++i) wide += Format(" a%d=''", i);
  // Declaring an outside entity is enough to be refused, as the second text shows, which does not
  // use it. An outside document type is refused here where the content uses an entity that the
  // text itself does not declare.
  const String refused[] = {
      u"<!DOCTYPE a [<!ENTITY e SYSTEM '" + secret + u"'>]><a>&e;</a>",
      u"<!DOCTYPE a [<!ENTITY e SYSTEM '" + secret + u"'>]><a/>",
      u"<!DOCTYPE a [<!ENTITY % e SYSTEM '" + secret + u"'>%e;]><a/>",
      u"<!DOCTYPE a SYSTEM 'http://127.0.0.1:1/a.dtd'><a>&e;</a>",
      u"<!DOCTYPE a SYSTEM 'http://127.0.0.1:1/a.dtd'><a b='&e;'/>",
      nested + u"]><a>&e9;</a>",
      deep,
      wide + u"/>",
  };
  for (const String& text : refused) {
    EXPECT_FALSE(FromText(text.c_str())) << ToUtf8(text).substr(0, 100);
  }

  // A document type alone is no reason to refuse a text, but nothing of it may reach the nodes. If
  // the default for xmlns were applied, a and b would be in the namespace x, and the path a/b
  // without a prefix would find nothing. The entity lt is built into XML and needs no declaration.
  const Document document = FromText(
      u"<!DOCTYPE a SYSTEM 'http://127.0.0.1:1/a.dtd' "
      u"[<!-- c --><!ELEMENT a (b)><!ATTLIST a c CDATA 'given' xmlns CDATA "
      u"'x'>]><a><b>&lt;</b></a>");
  ASSERT_TRUE(document);
  EXPECT_THAT(ChildrenOf(document.Get()), ElementsAre("a"));
  EXPECT_EQ("(none)", AttributeOf(Top(document).Get(), u"c"));
  EXPECT_THAT(Selected(document.Get(), u"a/b/text()"), ElementsAre("<"));
}

TEST(XmlLoad, TellsWhatIsNoXmlWithoutAFailure) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  EXPECT_FALSE(FromFile(path)) << "missing";
  EXPECT_FALSE(FromFile(folder / u"")) << "a folder";
  EXPECT_FALSE(FromFile(u"C:\\a.xml"));
  EXPECT_FALSE(FromFile(u"/proc/self/pagemap")) << "no memory holds it";
  // The load itself reports success with loaded false, so the reason has to be fetched separately.
  EXPECT_EQ("/proc/self/pagemap: the file is too large", ToUtf8(TakeErrorText()));
  std::string elements;
  // At four bytes each these make a file of about 8 MB. It is refused for the number of its
  // elements, as the message below confirms.
  for (int i = 0; i < 2'000'000; ++i) elements += "<b/>";
  WriteBytes(path, "<a>" + elements + "</a>");
  EXPECT_FALSE(FromFile(path)) << "8 MB that take 240";
  EXPECT_EQ(ToUtf8(path) + ": \"it has too many elements\"", ToUtf8(TakeErrorText()));
  EXPECT_FALSE(FromText(u""));
  EXPECT_FALSE(FromText(nullptr));

  // Cut anywhere and with any byte changed: refused, or a document that can be read and written.
  const std::string whole = "<?xml version='1.0'?><a b='&#233;'><!--c--><![CDATA[d]]>é<e:f/></a>";
  WriteBytes(path, whole);
  ASSERT_TRUE(FromFile(path));
  for (size_t i = 0; i < whole.size(); ++i) {
    // The longest of these still lacks the last '>', so none of them is a complete document. Some
    // cuts fall into the middle of the é, which takes two bytes.
    WriteBytes(path, whole.substr(0, i));
    EXPECT_FALSE(FromFile(path)) << i;
    for (const char byte : {'\0', '<', '&', '\xFF'}) {
      std::string changed = whole;
      changed[i] = byte;
      WriteBytes(path, changed);
      const Document document = FromFile(path);
      // Some changes leave good XML, such as '<' in place of the c in the comment. What loads must
      // then give markup that loads again.
      if (!document) continue;
      EXPECT_TRUE(FromText(ToWide(MarkupOf(document.Get())).c_str())) << changed;
    }
  }
}

TEST(XmlLoad, ReplacesTheContentAndItsPlace) {
  TempFolder folder;
  WriteBytes(folder / u"a.xml", "<a/>");
  Document document = NewXmlDocument();
  VARIANT_BOOL loaded = VARIANT_FALSE;
  BString url;
  EXPECT_EQ(S_FALSE, document->url(url.Out()));
  // No folder b exists, so the path must be shortened before the file is opened, and url has to
  // name the shortened one.
  ASSERT_EQ(S_OK, document->load((folder / u"b/../a.xml").c_str(), &loaded));
  EXPECT_EQ(S_OK, document->url(url.Out()));
  EXPECT_EQ(folder / u"a.xml", url.Str());

  const Node old = Top(document);
  ASSERT_EQ(S_OK, document->loadXML(u"<b/>", &loaded));
  // Content from a text has no place, so the one of the earlier file must not linger.
  EXPECT_EQ(S_FALSE, document->url(url.Out()));
  EXPECT_THAT(ChildrenOf(document.Get()), ElementsAre("b"));
  EXPECT_EQ("a", NameOf(old.Get()));
  // A text that cannot be parsed empties the document as well; the b from before does not come
  // back. The return code stays a success, and loaded has to be looked at.
  EXPECT_FALSE(Failed(document->loadXML(u"<", &loaded)));
  EXPECT_FALSE(loaded);
  EXPECT_THAT(ChildrenOf(document.Get()), IsEmpty());
}

TEST(XmlSave, KeepsEveryCharacterThatXmlCanHold) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  // Written as they are, several of these would change on reading: a parser turns tabs and line
  // ends in attributes into blanks and "\r\n" into "\n". The sequence "]]>" is not allowed in
  // plain text, and the last character but two takes two UTF-16 units.
  const char16_t* hard = u"\tR&D <1> \"x\" 'y' ]]>\r\n\x7F \xFFFD 𝄞\t\n";
  Document document = FromText(u"<a><b/></a>");
  Node a = Top(document), b = Find(a.Get(), u"b"), text, comment;
  ASSERT_EQ(S_OK, a->setAttribute(u"x", hard));
  ASSERT_EQ(S_OK, b->putText(hard));
  // XML allows neither "--" inside a comment nor '-' at its end. A blank after each such hyphen
  // mends both, which gives "a- -b- " below.
  ASSERT_EQ(S_OK, document->createComment(u"a--b-", comment.Out()));
  ASSERT_EQ(S_OK, a->insertBefore(comment.Get(), b.Get()));
  // The 1, the high surrogate without its partner and 0xFFFF are no XML characters, and each comes
  // back as U+FFFD. The final 0 just ends the string.
  const char16_t forbidden[] = {u'x', 1, 0xD834, u'y', 0xFFFF, 0};
  ASSERT_EQ(S_OK, document->createTextNode(forbidden, text.Out()));
  ASSERT_EQ(S_OK, a->insertBefore(text.Get(), nullptr));
  ASSERT_EQ(S_OK, document->save(path.c_str()));

  document = FromFile(path);
  ASSERT_TRUE(document);
  a = Top(document);
  EXPECT_EQ(ToUtf8(hard), AttributeOf(a.Get(), u"x"));
  EXPECT_EQ(ToUtf8(hard), TextOf(Find(a.Get(), u"b").Get()));
  EXPECT_THAT(ChildrenOf(a.Get()), ElementsAre("a- -b- ", "b", "x\uFFFD\uFFFDy\uFFFD"));
}

TEST(XmlSave, WritesExactlyTheNodes) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  const char16_t* text = u"<!--x--><a c=\"ü\">\n\t<b/><![CDATA[<]]> </a>";
  ASSERT_EQ(S_OK, FromText(text, /*keep_blanks=*/true)->save(path.c_str()));
  // Added are the declaration and a line end after each node at the top. Nothing is added inside
  // a, where white space would be content when blanks are kept.
  EXPECT_EQ(
      "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
      "<!--x-->\n<a c=\"ü\">\n\t<b/><![CDATA[<]]> </a>\n",
      ReadBytes(path));
}

TEST(XmlSave, LeavesTheOldFileWhenItFails) {
  TempFolder folder;
  const String path = folder / u"a.xml", closed = folder / u"closed.xml";
  for (const String& each : {path, closed}) WriteBytes(each, "<old/>");
  EXPECT_TRUE(Failed(NewXmlDocument()->save(path.c_str()))) << "nothing that could be loaded";
  Document document = FromText(u"<new/>");
  Node inner = Top(document), next;
  // Built call by call, because a text with 300 levels would be refused on loading. Each new
  // element goes into the one before it.
  for (int level = 0; level < 300; ++level, inner = next) {
    ASSERT_EQ(S_OK, document->createElement(u"e", next.Out()));
    ASSERT_EQ(S_OK, inner->insertBefore(next.Get(), nullptr));
  }
  EXPECT_EQ(E_FAIL, document->save(path.c_str())) << "nested deeper than can be loaded";

  document = FromText(u"<new/>");
  ASSERT_EQ(S_OK, Top(document)->putText(String(100'000, u'x').c_str()));
  // Gives 0 when the save fails as expected, so that the result can also pass through InChild.
  // S_OK as the expected code stands for any failure.
  const auto save_fails = [&](const String& target, HRESULT expected) {
    const HRESULT hr = document->save(target.c_str());
    return Failed(hr) && (expected == S_OK || hr == expected) ? 0 : 1;
  };
  {
    const FullDisk full(4096);
    EXPECT_EQ(0, save_fails(path, S_OK)) << "a full disk";
  }
  chmod(folder.Native().c_str(), 0555);
  EXPECT_EQ(0, InChild(true, [&] { return save_fails(path, E_ACCESSDENIED); }))
      << "a folder without rights";
  // Gives the folder its rights back, so that the next refusal can only come from the file.
  chmod(folder.Native().c_str(), 0777);
  // With a writable folder, Linux would let a new file be renamed over a read-only one. The
  // refusal below therefore shows that the rights of the old file count too.
  chmod(NativePath(closed).c_str(), 0444);
  EXPECT_EQ(0, InChild(true, [&] { return save_fails(closed, E_ACCESSDENIED); }))
      << "a file that is read-only";
  EXPECT_EQ("<old/>", ReadBytes(path));
  EXPECT_EQ("<old/>", ReadBytes(closed));
  using Entries = std::filesystem::directory_iterator;
  // The two are path and closed. A save that gave up halfway must not leave a third file beside
  // them.
  EXPECT_EQ(2, std::distance(Entries(folder.Native()), Entries())) << "something was left behind";
}

TEST(XmlSchema, TellsTheLineOfTheFirstFault) {
  TempFolder folder;
  const String path = folder / u"a.xsd";
  // Each call overwrites the same file and starts a new cache, so no schema from an earlier call
  // can affect the result. The cache is returned along with the code for use in check.
  const auto add = [&](const char* content) {
    const std::string head = "<xs:schema xmlns:xs='http://www.w3.org/2001/XMLSchema'>";
    WriteBytes(path, head + content + "</xs:schema>");
    ComPtr<IXMLDOMSchemaCache> schemas;
    HmCreateXML(kXmlSchemaCacheClass, IXMLDOMSchemaCache::kIid,
                reinterpret_cast<void**>(schemas.Out()));
    return std::pair(schemas->add(u"", path.c_str()), schemas);
  };
  const auto check = [](const char16_t* text, IXMLDOMSchemaCache* schemas) {
    ComPtr<IXMLDOMDocument2> document = FromText(text).As<IXMLDOMDocument2>();
    EXPECT_EQ(S_OK, document->putSchemas(schemas));
    XmlFault fault;
    // A document that breaks the schema still gives S_OK; the fault is told by a code other than
    // 0.
    EXPECT_EQ(S_OK, document->validate(&fault));
    return fault;
  };
  const auto [added, schemas] =
      add("<xs:element name='locators'><xs:complexType><xs:sequence>"
          "<xs:element name='locator'/></xs:sequence></xs:complexType></xs:element>");
  ASSERT_EQ(S_OK, added);
  EXPECT_EQ(0, check(u"<locators><locator/></locators>", schemas.Get()).code);
  const XmlFault fault = check(u"<locators>\n<locator/>\n<locator/></locators>", schemas.Get());
  EXPECT_NE(0, fault.code);
  EXPECT_EQ(3, fault.line);
  EXPECT_NE(String::npos, fault.reason.find(u"locator")) << ToUtf8(fault.reason);

  // Unlike the load of a document, a schema that cannot be used is told by the return code itself.
  EXPECT_TRUE(Failed(schemas->add(u"", (folder / u"none.xsd").c_str())));
  EXPECT_TRUE(Failed(add("<xs:element nam='a'/>").first));
  EXPECT_TRUE(Failed(add("<xs:include schemaLocation='http://127.0.0.1:1/b.xsd'/>").first));
}

}  // namespace

}  // namespace Vrel
