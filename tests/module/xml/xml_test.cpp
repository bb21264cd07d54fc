/*
 * Checks how XML documents are loaded with their include elements replaced, and the helpers that
 * read, build and save XML. The include tests write small files into a temporary folder and turn
 * each load into one string, either the markup of the top element or the failure code, so that
 * successes and failures are compared alike. They cover nesting and relative paths, includes that
 * may fail, limits on depth, memory and steps, and which files may be reached at all. The tests
 * that follow work on documents made from literal text and need no fixture.
 */
#include "module/xml/xml.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "new_process.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/xml/documents.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// GoogleTest makes a new fixture for each test, so the folder is fresh and tests can reuse file
// names such as main.xml.
class XmlIncludesTest : public testing::Test {
 protected:
  // Replaces a file of the same name. The stream is a temporary, so the file is flushed and closed
  // before a load can follow.
  void Write(std::u16string_view name, const std::string& text) {
    std::ofstream(NativePath(folder_ / name)) << text;
  }
  // The markup of the top element, or the failure.
  std::string Load(std::u16string_view name) {
    Document document;
    const HRESULT hr = LoadXmlDocument((folder_ / name).c_str(), true, document.Out());
    // A failure becomes eight hexadecimal digits: E_FAIL reads 80004005.
    return Failed(hr) ? ToUtf8(Format("%08X", hr)) : MarkupOf(Top(document).Get());
  }

  TempFolder folder_;
};

TEST_F(XmlIncludesTest, AreReplacedByWhatTheySelect) {
  std::filesystem::create_directory(folder_.Native() + "/styles");
  // The first include gives two elements, although one.xml itself holds a single def: its own
  // include is resolved first, and /s/def is applied to the result. Without an xpath, as for
  // two.xml, the whole top element comes in. A backslash separates folders as well as a slash.
  Write(u"main.xml",
        "<a><x/><include uri='styles\\one.xml' xpath='/s/def'/><y/>"
        "<include uri='styles/two.xml'/></a>");
  // Relative to the file that says it.
  Write(u"styles/one.xml", "<s><def n='1'/><other/><include uri='two.xml' xpath='/t/*'/></s>");
  Write(u"styles/two.xml", "<t><def n='2'><z/></def></t>");
  EXPECT_EQ(Load(u"main.xml"),
            "<a><x/><def n=\"1\"/><def n=\"2\"><z/></def><y/><t><def n=\"2\"><z/></def></t></a>");

  // Here the include is itself the top element, twice in a row, so the top of the document has to
  // be replaceable too.
  Write(u"top.xml", "<include uri='top2.xml'/>");
  Write(u"top2.xml", "<include uri='styles/two.xml'/>");
  EXPECT_EQ(Load(u"top.xml"), "<t><def n=\"2\"><z/></def></t>");

  // Some package managers install a link to each file.
  std::filesystem::create_directory(folder_.Native() + "/linked");
  // A link's target is relative to the folder that the link is in, so each one leads out of
  // "linked" to its parent. The result has to be the same as without links.
  for (const char* each : {"top.xml", "top2.xml", "styles"}) {
    std::filesystem::create_symlink(std::string("../") + each,
                                    folder_.Native() + "/linked/" + each);
  }
  EXPECT_EQ(Load(u"linked/top.xml"), "<t><def n=\"2\"><z/></def></t>");
}

TEST_F(XmlIncludesTest, FailWhenTheyAreStrict) {
  // The expected markup when a file is missing but not strict: that include stays as it was
  // written, and its neighbour is still replaced.
  const std::string left = "<a><include uri=\"missing.xml\" strict=\"false\"/><b/></a>";
  Write(u"b.xml", "<b/>");
  Write(u"damaged.xml", "<b");
  Write(u"inner.xml", "<b><include uri='missing.xml'/></b>");
  // Reading /dev/zero would never end, so it has to fail by other means. An include without a uri
  // fails even when it is not strict, unlike one whose file is missing.
  const struct {
    const char* includes;
    std::string result;
  } kCases[] = {
      {"<include uri='missing.xml'/>", "80004005"},
      {"<include uri='damaged.xml'/>", "80004005"},
      {"<include uri='b.xml' xpath='/b['/>", "80004005"},
      {"<include uri='http://localhost/b.xml'/>", "80004005"},
      {"<include uri='/dev/zero'/>", "80004005"},
      {"<include strict='false'/>", "80004005"},
      {"<include uri='missing.xml' strict='false'/><include uri='b.xml'/>", left},
      // What is not strict is not strict further inside either.
      {"<include uri='inner.xml' strict='false'/>", "<a><b><include uri=\"missing.xml\"/></b></a>"},
      {"<include uri='inner.xml'/>", "80004005"},
  };
  for (const auto& one : kCases) {
    Write(u"main.xml", std::string("<a>") + one.includes + "</a>");
    EXPECT_EQ(Load(u"main.xml"), one.result) << one.includes;
  }
}

TEST_F(XmlIncludesTest, ComeToAnEnd) {
  // The uri spells the name differently from the load, yet the circle must still be found or cut
  // off.
  Write(u"self.xml", "<a><include uri='./self.xml'/></a>");
  EXPECT_EQ(Load(u"self.xml"), "80004005");
  // The way back to one.xml is not strict, so the circle ends with that include left in place and
  // the load succeeds.
  Write(u"one.xml", "<a><include uri='two.xml'/></a>");
  Write(u"two.xml", "<b><include uri='one.xml' strict='false'/></b>");
  EXPECT_EQ(Load(u"one.xml"), "<a><b><include uri=\"one.xml\" strict=\"false\"/></b></a>");

  // 32 files inside each other are fine, one more is not.
  for (int i = 0; i < 33; ++i) {
    // File n includes file n + 1, up to 33. From 1.xml that makes 32 included files, from 0.xml
    // 33.
    Write(Format(u"%d.xml", i), ToUtf8(Format("<a><include uri='%d.xml'/></a>", i + 1)));
  }
  Write(u"33.xml", "<end/>");
  EXPECT_THAT(Load(u"1.xml"), HasSubstr("<end/>"));
  EXPECT_EQ(Load(u"0.xml"), "80004005");

  // Under another name on each level, and twice on each.
  std::filesystem::create_directory_symlink(folder_.Native(), folder_.Native() + "/again");
  // The link leads to its own folder, so the path grows to again/again/many.xml and so on, and no
  // name comes twice. Because the first include is not strict, its failure does not stop the
  // second, and the work could double on each level.
  Write(u"many.xml",
        "<a><include uri='again/many.xml' xpath='/none' strict='false'/>"
        "<include uri='again/many.xml'/></a>");
  EXPECT_EQ(Load(u"many.xml"), "80004005");
}

// A few short files can ask for more memory than there is, and a file can lack an end.
TEST_F(XmlIncludesTest, TakeSoMuchMemoryOnly) {
  std::string opening, closing;
  for (int depth = 0; depth < 35; ++depth) {
    opening += "<a>";
    closing += "</a>";
  }
  for (int i = 1; i <= 4; ++i) {
    const std::string all =
        ToUtf8(Format("<include uri='%d.xml' xpath='//*' strict='false'/>", i + 1));
    Write(Format(u"%d.xml", i), opening + (i < 4 ? all + all : "") + closing);
  }
  EXPECT_THAT(Load(u"3.xml"), HasSubstr("<a/>"));
  // These includes are not strict, but exceeding the limit fails the whole document all the same.
  EXPECT_EQ(Load(u"1.xml"), "80004005");

  std::string texts;
  for (int i = 0; i < 7; ++i) texts += "<b>" + std::string(5'000'000, 'x') + "</b>";
  Write(u"35_mb.xml", "<a>" + texts + "</a>");
  // The xpath selects nothing, so nothing of the 35 MB is kept. That the second include fails
  // nevertheless shows that what was read counts, and not just what stays.
  const std::string include = "<include uri='35_mb.xml' xpath='/none' strict='false'/>";
  Write(u"once.xml", "<a>" + include + "</a>");
  Write(u"twice.xml", "<a>" + include + include + "</a>");
  EXPECT_EQ(Load(u"once.xml"), "<a/>");
  EXPECT_EQ(Load(u"twice.xml"), "80004005");

  // Overwrites 0.xml to 3.xml. Three files of 400,000 elements are less than 5 MB of text, far
  // below the 35 MB that loaded above, so here the number of elements has to be what counts.
  std::string elements;
  for (int i = 0; i < 400'000; ++i) elements += "<b/>";
  for (int i = 0; i < 4; ++i) {
    Write(Format(u"%d.xml", i),
          ToUtf8(Format("<a><include uri='%d.xml' xpath='/none' strict='false'/>", i + 1)) +
              (i == 0 ? "" : elements) + "</a>");
  }
  EXPECT_EQ(Load(u"0.xml"), "80004005");
  // The table of this process's memory, regular, of length 0, and 512 GB to read, lies elsewhere.
  const std::string endless = "<a><include uri=\"/proc/self/pagemap\" strict=\"false\"/></a>";
  // The load succeeds and leaves the include as it is. The text uses double quotes because the
  // markup is written with them, so input and result can be compared directly.
  Write(u"endless.xml", endless);
  EXPECT_EQ(Load(u"endless.xml"), endless);
}

// A short expression can compare all elements with each other, or join all texts for each.
TEST_F(XmlIncludesTest, TakeSoManyStepsOnly) {
  std::string elements, includes;
  // Every second element is a b, 2500 of each kind. No text of a b equals that of a c, which
  // matters for the comparison below.
  for (int i = 0; i < 5000; ++i) elements += i % 2 ? "<b>aab</b>" : "<c>aac</c>";
  Write(u"50_kb.xml", "<a>" + elements + "</a>");
  // A hundred cheap expressions in one document have to pass, so the limit must leave room for
  // ordinary use. Each selects a single b.
  for (int i = 0; i < 100; ++i) includes += "<include uri='50_kb.xml' xpath='//b[7]'/>";
  Write(u"plain.xml", "<a>" + includes + "</a>");
  EXPECT_THAT(Load(u"plain.xml"), HasSubstr("<a><b>aab</b><b>aab</b>"));
  // None of these can stop early. There is no d and no "y" to find, and //b = //c has to compare
  // all 2500 * 2500 = 6.25 million pairs, again for each element. The quotes are escaped because
  // the expression stands in an attribute.
  for (const std::string xpath : {"//*[//*[//*[//*[//d]]]]", "//*[//*[contains(/, &quot;y&quot;)]]",
                                  "//*[//b = //c]", "//*/preceding::*[//text() | //*]"}) {
    Write(u"nested.xml", "<a><include uri='50_kb.xml' strict='false' xpath='" + xpath + "'/></a>");
    // As with memory, strict='false' does not turn this failure into an include left in place.
    EXPECT_EQ(Load(u"nested.xml"), "80004005") << xpath;
    EXPECT_THAT(ToUtf8(TakeErrorText()),
                HasSubstr("cannot include \"50_kb.xml\": its xpath takes"));
  }
}

// A stranger's file may name any file of the user, whose texts would stand in answers.
TEST_F(XmlIncludesTest, LeadNowhereElse) {
  InNewProcess([] {
    TempFolder folder;
    const std::string native = folder.Native();
    // Has to come before the first load, since the process reads the variable once.
    setenv("VREL_HOME", (native + "/installation").c_str(), 1);
    for (const char* each : {"/installation/Locators/shared", "/sent/.m2", "/sent/own"}) {
      std::filesystem::create_directories(native + each);
    }
    for (const char* file :
         {"/secret.xml", "/sent/.m2/settings.xml", "/sent/own/a.xml",
          "/installation/Locators/notes.xml", "/installation/Locators/shared/b.xml"}) {
      // All files have the same content, so each include that is allowed gives the same <b/>.
      std::ofstream(native + file) << "<b/>";
    }
    // An installed file may include its neighbour, so shared/a.xml ends up as <b/> too.
    std::ofstream(native + "/installation/Locators/shared/a.xml") << "<include uri='b.xml'/>";
    // The file itself may be included, but its own include climbs out of the folder "sent" and
    // must fail.
    std::ofstream(native + "/sent/own/up.xml") << "<include uri='../../secret.xml'/>";
    // The links lead from allowed places to a forbidden file or folder, and from other names into
    // allowed ones. Only "sent/shared", which ends in the installed folder, may be followed.
    std::filesystem::create_symlink("../secret.xml", native + "/sent/link.xml");
    std::filesystem::create_directory_symlink("..", native + "/sent/home");
    std::filesystem::create_directory_symlink("../installation/Locators/shared",
                                              native + "/sent/shared");
    std::filesystem::create_directory_symlink("sent", native + "/elsewhere");
    std::filesystem::create_directory_symlink("shared", native + "/installation/Locators/link");
    // Most of the refused files exist and could be read, so a refusal comes from the rule and not
    // from the disk. Even .m2/settings.xml, which lies below the sent folder, is refused.
    for (
        const auto& [uri, is_included] : std::initializer_list<std::pair<std::string, bool>>{
            {"own/a.xml", true},
            {native + "/sent/own/a.xml", true},
            {"shared/a.xml", true},  // people link to the installed one
            {native + "/installation/Locators/shared/a.xml", true},
            {native + "/installation/Locators/notes.xml", false},  // the user's
            {"../secret.xml", false},
            {native + "/secret.xml", false},
            {"link.xml", false},
            {"home/secret.xml", false},
            // The text of the path decides before the disk is asked, for it may ask another machine.
            {native + "/elsewhere/own/a.xml", false},
            {native + "/installation/Locators/link/a.xml", false},
            {"own/up.xml", false},
            {".m2/settings.xml", false}}) {
      const std::string include = "<a><include uri='" + uri + "'";
      // Each uri is tried twice: strict, where a refusal fails the load, and not strict, where the
      // load succeeds and an include stays in the markup.
      std::ofstream(native + "/sent/Town.loc.xml") << include + "/></a>";
      std::ofstream(native + "/sent/guess.xml") << include + " strict='false'/></a>";
      Document strict, guess;
      EXPECT_EQ(is_included ? S_OK : E_FAIL,
                LoadXmlDocument((folder / u"sent/Town.loc.xml").c_str(), true, strict.Out()))
          << uri;
      // The message is that of a missing file even where the file exists, so it does not give away
      // what is on the disk.
      if (!is_included)
        EXPECT_THAT(ToUtf8(TakeErrorText()), HasSubstr("there is no such file")) << uri;
      EXPECT_EQ(S_OK, LoadXmlDocument((folder / u"sent/guess.xml").c_str(), true, guess.Out()));
      if (is_included) EXPECT_EQ(MarkupOf(Top(guess).Get()), "<a><b/></a>") << uri;
      if (!is_included) EXPECT_THAT(MarkupOf(Top(guess).Get()), HasSubstr("<include")) << uri;
    }
    // Colleagues may write the folder with the styles, and move a closed file there.
    if (geteuid() != 0) return;  // only root can give files away
    const std::string sent = native + "/sent/Town.loc.xml",
                      moved = native + "/installation/Locators/shared/b.xml";
    std::ofstream(sent) << "<a><include uri='shared/b.xml'/></a>";
    // The folder is opened to others so that user 1234 could get through it. The two results are
    // joined with |, which gives 0 only if both calls succeed.
    ASSERT_EQ(0, chmod(native.c_str(), 0755) | chown(sent.c_str(), 1234, 1234));
    // The document belongs to user 1234 and the included file to root. With 0600 its owner could
    // not read that file, so the include is refused although this process, running as root, could.
    // With 0644 anybody may read it.
    for (const mode_t rights : {0600, 0644}) {
      Document document;
      ASSERT_EQ(0, chmod(moved.c_str(), rights));
      EXPECT_EQ(rights == 0644 ? S_OK : E_FAIL,
                LoadXmlDocument(ToWide(sent).c_str(), true, document.Out()));
    }
  });
}

// Else whoever may write the folder would name files of the user there.
TEST_F(XmlIncludesTest, OfAColleagueMakeHimAnswerForTheWhole) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  Write(u"top.xml", "<a><include uri='part.xml'/><include uri='other.xml'/></a>");
  Write(u"part.xml", "<part/>");
  Write(u"other.xml", "<other/>");
  // Only the owner of part.xml changes. The markup is the same both times, but NamerOf is empty
  // only while all the files are root's. A single foreign part is enough to change it for the
  // whole document, although top.xml stays root's own.
  for (const uid_t owner : {0, 1234}) {
    ASSERT_EQ(0, chown((folder_.Native() + "/part.xml").c_str(), owner, owner));
    Document document;
    ASSERT_EQ(S_OK, LoadXmlDocument((folder_ / u"top.xml").c_str(), true, document.Out()));
    EXPECT_EQ(MarkupOf(Top(document).Get()), "<a><part/><other/></a>");
    EXPECT_EQ(owner == 0, NamerOf(document.Get()).empty());
  }
}

TEST_F(XmlIncludesTest, OfATextStayAsTheyAre) {
  Write(u"secret.xml", "<secret/>");
  // The / binds more tightly than the +, so the full path is built before the texts are joined.
  const String text = u"<a><include uri=\"" + folder_ / u"secret.xml" + u"\"/></a>";
  Document document;
  ASSERT_EQ(LoadXmlDocumentFromText(text.c_str(), document.Out()), S_OK);
  EXPECT_EQ(MarkupOf(Top(document).Get()), ToUtf8(text));
  // Even asked for directly, the include is not resolved in a document that came from a text.
  EXPECT_EQ(ResolveXmlIncludes(Top(document).Get()), E_FAIL);  // no style
  // The document held the one loaded above, so a failed load has to reset it and not leave the old
  // one.
  EXPECT_EQ(LoadXmlDocumentFromText(u"<a>", document.Out()), E_FAIL);
  EXPECT_FALSE(document);
}

TEST(XmlTest, ResolvesReferences) {
  // The reference replaces what follows the last separator of the base, and both kinds of slash
  // count. One letter before a colon is a drive, so D:\a.xml stands by itself, but ab:c.xml is an
  // ordinary relative name. A base without any separator leaves the reference unchanged.
  const struct {
    const char16_t *base, *reference, *result;
  } kCases[] = {
      {u"C:\\data\\loc.xml", u"styles\\a.xml", u"C:\\data\\styles\\a.xml"},
      {u"/data/x\\loc.xml", u"a.xml", u"/data/x\\a.xml"},
      {u"/data/loc.xml", u"D:\\a.xml", u"D:\\a.xml"},
      {u"/data/loc.xml", u"\\a.xml", u"\\a.xml"},
      {u"/data/loc.xml", u"/a.xml", u"/a.xml"},
      {u"/data/loc.xml", u"http://host/a.xml", u"http://host/a.xml"},
      {u"http://host/data/loc.xml", u"a.xml", u"http://host/data/a.xml"},
      {u"/data/loc.xml", u"ab:c.xml", u"/data/ab:c.xml"},
      {u"", u"a.xml", u"a.xml"},
      {u"loc.xml", u"a.xml", u"a.xml"},
  };
  for (const auto& one : kCases) {
    EXPECT_EQ(ToUtf8(ResolveRelativeUri(one.base, one.reference)), ToUtf8(one.result));
  }
}

TEST(XmlTest, FindsChildren) {
  const Document document =
      FromText(u"<a><!--b--><b n='1'/>text<c/><!--c--><B/><b n='2'/><!--end--></a>");
  const Node a = Top(document);
  Node found;
  // The name has to be unique unless the caller says otherwise. With two matches the call fails
  // but still hands out the first.
  EXPECT_EQ(FindChildElement(a.Get(), u"b", found.Out()), E_FAIL);
  EXPECT_EQ(AttributeOf(found.Get(), u"n"), "1");
  EXPECT_EQ(FindChildElement(a.Get(), u"b", found.Out(), /*unique=*/false), S_OK);
  EXPECT_EQ(AttributeOf(found.Get(), u"n"), "1");
  // Names are compared with their case: B is found once beside the two b, and C is not found
  // although there is a c.
  EXPECT_EQ(FindChildElement(a.Get(), u"B", found.Out()), S_OK);
  EXPECT_EQ(FindChildElement(a.Get(), u"C", found.Out()), S_FALSE);
  EXPECT_FALSE(found);

  std::vector<std::string> walked;
  EXPECT_EQ(GetFirstChildElement(a.Get(), found.Out()), S_OK);
  // The pointer is advanced in place and becomes null after the last node, which ends the loop.
  // Comments are passed over, but text is not: it turns up as "#text", so callers must be ready
  // for nodes that are no elements.
  for (String name; found; GetNextSiblingElement(&found)) {
    GetXmlNodeName(found.Get(), &name);
    walked.push_back(ToUtf8(name));
  }
  EXPECT_THAT(walked, ElementsAre("b", "#text", "c", "B", "b"));
  EXPECT_EQ(GetFirstChildElement(Find(a.Get(), u"c").Get(), found.Out()), S_FALSE);
}

TEST(XmlTest, ConvertsAttributes) {
  const Document document = FromText(u"<a real='1.5' whole='12' on='true' odd='12-14'/>");
  const Node a = Top(document);
  Variant value;
  EXPECT_EQ(GetXmlAttribute(a.Get(), u"real", value.Out(), VT_R8), S_OK);
  EXPECT_EQ(value, Variant(1.5));
  // VT_NULL asks for no conversion and gives the text as it stands.
  EXPECT_EQ(GetXmlAttribute(a.Get(), u"real", value.Out(), VT_NULL), S_OK);
  EXPECT_EQ(value, Variant(u"1.5"));
  // A missing attribute is S_FALSE, and the value is replaced by an empty one of the type asked
  // for.
  EXPECT_EQ(GetXmlAttribute(a.Get(), u"missing", value.Out(), VT_BSTR), S_FALSE);
  EXPECT_EQ(value, Variant(u""));
  EXPECT_TRUE(Failed(GetXmlAttribute(a.Get(), u"odd", value.Out(), VT_I4)));
  EXPECT_EQ(GetXmlAttribute(nullptr, u"real", value.Out(), VT_R8), E_NOINTERFACE);

  String text = u"old";
  EXPECT_EQ(GetXmlAttributeText(a.Get(), u"odd", &text), S_OK);
  EXPECT_EQ(text, u"12-14");
  // The text is emptied for a missing attribute, and only "required" makes that a failure.
  EXPECT_EQ(GetXmlAttributeText(a.Get(), u"missing", &text), S_FALSE);
  EXPECT_EQ(text, u"");
  EXPECT_EQ(GetXmlAttributeText(a.Get(), u"missing", &text, /*required=*/true), E_FAIL);

  // Starts at 7 to show that a missing attribute sets the number to 0.
  int32_t number = 7;
  EXPECT_EQ(GetXmlAttributeInt(a.Get(), u"whole", &number), S_OK);
  EXPECT_EQ(number, 12);
  EXPECT_EQ(GetXmlAttributeInt(a.Get(), u"missing", &number), S_FALSE);
  EXPECT_EQ(number, 0);
  // Unlike the number, a flag keeps its value when the attribute is missing, and the result is
  // S_OK. Callers can therefore set the default beforehand. A text that cannot be converted leaves
  // it alone too.
  bool flag = true;
  EXPECT_EQ(GetXmlAttributeBool(a.Get(), u"missing", &flag), S_OK);
  EXPECT_TRUE(flag);
  flag = false;
  EXPECT_EQ(GetXmlAttributeBool(a.Get(), u"on", &flag), S_OK);
  EXPECT_TRUE(flag);
  EXPECT_TRUE(Failed(GetXmlAttributeBool(a.Get(), u"odd", &flag)));
  EXPECT_TRUE(flag);
}

TEST(XmlTest, MakesDocuments) {
  Document document;
  Node root, first, last;
  ASSERT_EQ(CreateXmlDocumentWithDeclaration(u"locators", document.Out(), root.Out()), S_OK);
  EXPECT_EQ(CreateXmlElement(root.Get(), u"last", last.Out(), u"R&D <1>"), S_OK);
  // The last argument is a node here, not a text: the new element goes before it, so "first"
  // precedes "last" although it was made later.
  EXPECT_EQ(CreateXmlElement(root.Get(), u"first", first.Out(), last.Get()), S_OK);
  EXPECT_EQ(CreateXmlElement(root.Get(), u"end", nullptr, u""), S_OK);
  // Without a text the new element has to be asked for. The refused call adds nothing, as the
  // markup below has one <end/> only.
  EXPECT_EQ(CreateXmlElement(root.Get(), u"end", nullptr), E_POINTER);
  EXPECT_EQ(MarkupOf(document.Get()),
            "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
            "<locators><first/><last>R&amp;D &lt;1&gt;</last><end/></locators>\n");
}

TEST(XmlTest, LaysOutAndSavesDocuments) {
  TempFolder folder;
  const String path = folder / u"a.xml";
  const Document document = FromText(u"<a><old/>x<b/><old/></a>");
  const Node a = Top(document);
  // Removes both elements in one call, so the second call finds none and says S_FALSE.
  EXPECT_EQ(RemoveXmlChildElements(a.Get(), u"old"), S_OK);
  EXPECT_EQ(RemoveXmlChildElements(a.Get(), u"old"), S_FALSE);
  EXPECT_EQ(AppendXmlText(a.Get(), u"\n\t"), S_OK);
  EXPECT_EQ(AppendXmlComment(a.Get(), u"R&D"), S_OK);
  EXPECT_EQ(AppendXmlText(nullptr, u"x"), E_POINTER);
  EXPECT_EQ(MarkupOf(a.Get()), "<a>x<b/>\n\t<!--R&D--></a>");
  // Any node of the document will do: b is given, and the whole document is saved. When it is read
  // again, the line break and tab added above are gone.
  ASSERT_EQ(SaveXmlDocument(Find(a.Get(), u"b").Get(), path.c_str()), S_OK);
  EXPECT_EQ(MarkupOf(Top(FromFile(path)).Get()), "<a>x<b/><!--R&D--></a>");
  EXPECT_TRUE(Failed(SaveXmlDocument(a.Get(), (folder / u"none/a.xml").c_str())));
}

TEST(XmlTest, ReadsTexts) {
  const Document document =
      FromText(u"<a> 12<!--x-->34 <b>one</b><![CDATA[cd]]>5<c/><B>two</B><b>x<y>no</y>z</b></a>");
  const Node a = Top(document);
  String text = u"kept";
  // Joins the element's own pieces of text, " 12", "34 " and "5". Comments, the CDATA section and
  // the texts of child elements are left out.
  EXPECT_EQ(GetXmlElementText(a.Get(), &text), S_OK);
  EXPECT_EQ(text, u" 1234 5");
  EXPECT_EQ(GetXmlElementText(document.Get(), &text), S_OK);
  EXPECT_EQ(text, u"");

  text = u"kept";
  // A missing child leaves the text untouched, unlike a missing attribute, which empties it.
  EXPECT_EQ(GetXmlChildText(a.Get(), u"none", &text), S_FALSE);
  EXPECT_EQ(text, u"kept");
  EXPECT_EQ(GetXmlChildText(a.Get(), u"B", &text), S_OK);
  EXPECT_EQ(text, u"two");
  EXPECT_EQ(GetXmlChildText(a.Get(), u"c", &text), S_OK);
  EXPECT_EQ(text, u"");
  // Two children are called b, so this fails but still gives the text of the first.
  EXPECT_EQ(GetXmlChildText(a.Get(), u"b", &text), E_FAIL);
  EXPECT_EQ(text, u"one");
  // The texts are appended to what the array holds, and no match is a success that adds nothing.
  // The last b gives "xz", without the text of the y inside it.
  StringArray texts = {u"zero"};
  EXPECT_EQ(GetXmlChildTexts(a.Get(), u"b", &texts), S_OK);
  EXPECT_EQ(GetXmlChildTexts(a.Get(), u"none", &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u"zero", u"one", u"xz"));
}

}  // namespace

}  // namespace Vrel
