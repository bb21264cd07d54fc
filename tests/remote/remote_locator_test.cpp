// What holds for every locator that asks a web service, whichever it is.
#include "remote/remote_locator.h"

#include <chrono>

#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/values/secrets.h"
#include "platform/com/failure.h"
#include "remote_test.h"

namespace Vrel {

namespace {

using Clock = std::chrono::steady_clock;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Collects every message while it lives.
class EveryLog {
 public:
  // The logger is pushed here and popped in the destructor, so objects of this class have to be
  // nested like scopes.
  EveryLog() { PushLocatorLogger(messages_.Get()); }
  ~EveryLog() { PopLocatorLogger(); }
  std::string TakeMessages() { return messages_->TakeText(); }

 private:
  // Made before the constructor's body pushes it and released only after the destructor's body has
  // popped it.
  const ComPtr<RecordingLogger> messages_ = MakeObject<RecordingLogger>();
};

// ---- Properties --------------------------------------------------------------------------------

TEST(RemoteLocator, AFailedLoadingChangesNothing) {
  // Two servers tell the old settings from the new: this one answers with one candidate, the other
  // with "x", which yields none. As long as a search finds one candidate, the locator still uses
  // its old address.
  RemoteLocators web([](const std::string&) {
    return HttpServer::Answer(200, Found({{"a", 1, 1}}));
  });
  HttpServer other([](const std::string&) { return HttpServer::Answer(200, "x"); });
  const auto locator = web.OpenNAVTEQ();
  const auto address = NewRequest({{u"City", u"a"}});
  const auto set = locator.As<ILocatorImpl>();

  const struct {
    const char16_t* name;
    Variant value;  // empty: without it
  } cases[] = {
      {u"CLSID", {}},
      {u"CLSID", Variant(GuidToText(kOrimundLocatorClass))},
      {u"CLSID", Variant(u"Streets")},
      {u"ServerCredential", {}},
      {u"ServerCredential", Variant(5)},
      {u"FindServiceName", {}},
      {u"UICLSID", {}},
  };
  for (const auto& each : cases) {
    const auto properties = PropertiesOf(locator.Get());
    // The new address is valid in itself. If loading took over values one by one, it would stay
    // behind after the failure and the next search would go to the other server.
    properties->SetProperty(u"ServerConnectionURL", Variant(other.Address(u"/")));
    if (each.value.Kind() == VT_EMPTY) {
      properties->RemoveProperty(each.name);
    } else {
      properties->SetProperty(each.name, each.value);
    }
    EXPECT_TRUE(Failed(set->SetProperties(properties.Get()))) << ToUtf8(each.name);
    // Compared as text, since comparing two pointers would not compare the names. For CLSID only
    // the failure itself is checked, not whether the message names the property.
    if (each.name != std::u16string_view(u"CLSID")) {
      EXPECT_THAT(ToUtf8(TakeErrorText()), HasSubstr(ToUtf8(each.name)));
    }
    EXPECT_EQ(1u, FindAll(locator.Get(), address.Get()).size());
  }
  // One that only another user can read.
  const auto foreign = PropertiesOf(locator.Get());
  EXPECT_EQ(S_OK, EncryptSecrets(foreign.Get()));
  EXPECT_EQ(E_FAIL, set->SetProperties(foreign.Get()));
  EXPECT_THAT(other.Requests(), IsEmpty());

  // A sound one counts at once; the connection keeps its time-out.
  const auto properties = PropertiesOf(locator.Get());
  properties->SetProperty(u"ServerConnectionURL", Variant(other.Address(u"/")));
  properties->SetProperty(u"RequestTimeout", Variant(77));
  EXPECT_EQ(S_OK, set->SetProperties(properties.Get()));
  // No candidate but one request at the other server: the new address is in use without the
  // locator being opened again.
  EXPECT_THAT(FindAll(locator.Get(), address.Get()), IsEmpty());
  EXPECT_EQ(1u, other.Requests().size());
  // The 77 given above is not taken over; the locator goes on reporting the 20 it was opened with.
  EXPECT_EQ(u"20", TextOf(PropertiesOf(locator.Get()).Get(), u"RequestTimeout"));
}

// Made directly and never given properties, so all three ways of asking have to fail with
// E_UNEXPECTED.
TEST(RemoteLocator, AsksNobodyBeforeItHasProperties) {
  const auto locator = MakeObject<NAVTEQAddressLocator>();
  const auto address = NewRequest({{u"City", u"a"}});
  ComPtr<IArray> found;
  ComPtr<IPropertySet> match;
  EXPECT_EQ(E_UNEXPECTED, locator->FindCandidates(address.Get(), found.Out()));
  EXPECT_EQ(E_UNEXPECTED, locator->GeocodeAddress(address.Get(), match.Out()));
  EXPECT_EQ(E_UNEXPECTED,
            locator->ReverseGeocode(NewPoint(1, 1).Get(), VARIANT_FALSE, match.Out()));
}

TEST(RemoteLocator, CopiesAndSavedLocatorsAnswerAsBefore) {
  RemoteLocators web([](const std::string&) {
    return HttpServer::Answer(200, Found({{"a", 1, 1}}));
  });
  const auto locator = web.OpenNAVTEQ();
  const auto address = NewRequest({{u"City", u"a"}});
  // Returns the path of the request just made. Comparing it later shows that a copy or a reloaded
  // locator sends the same request, not merely that it finds something.
  const auto ask = [&](ILocator* asked) {
    EXPECT_EQ(1u, FindAll(asked, address.Get()).size());
    return web.LastPath();
  };
  const std::string path = ask(locator.Get());

  ComPtr<IUnknown> copy;
  VARIANT_BOOL is_same = VARIANT_TRUE;
  BString name;
  const auto clone = locator.As<IClone>();
  // Set before cloning, because the copy is checked for this description further down.
  ASSERT_EQ(S_OK, locator->SetDescription(u"over the net"));
  ASSERT_EQ(S_OK, clone->Clone(copy.Out()));
  // Identity is that of the object, not of its content: a fresh copy with equal settings is not
  // identical, the locator itself is.
  EXPECT_EQ(S_OK, clone->IsIdentical(copy.Get(), &is_same));
  EXPECT_FALSE(is_same);
  EXPECT_EQ(S_OK, clone->IsIdentical(locator.Get(), &is_same));
  EXPECT_TRUE(is_same);
  const auto copied = copy.As<ILocator>();
  EXPECT_EQ(path, ask(copied.Get()));
  // One connection for the original and one for the copy, so the two do not share theirs.
  EXPECT_EQ(2u, web.server.ConnectionCount());
  copied->GetName(name.Out());
  EXPECT_EQ(name, u"Web");
  copied->GetDescription(name.Out());
  EXPECT_EQ(name, u"over the net");

  ASSERT_EQ(S_OK, web.workspace->SaveLocator(locator.Get()));
  std::string file;
  ASSERT_TRUE(ReadWholeFile(web.folder / u"Web.loc", &file));
  // The file names the credential but must not show it in plain text. The reopened locator still
  // has to ask with the same path as before.
  EXPECT_THAT(file, HasSubstr("ServerCredential"));
  EXPECT_THAT(file, Not(HasSubstr("s3cret")));
  // A newly opened workspace has to read the locator from the folder, so the last check covers
  // what was saved.
  web.workspace = LocatorWorkspace::Open(web.folder / u"");
  EXPECT_EQ(path, ask(web.Open(u"Web").Get()));
}

class EitherService : public testing::TestWithParam<Service> {};
INSTANTIATE_TEST_SUITE_P(Of, EitherService, testing::Values(Service::kNAVTEQ, Service::kTarnwell),
                         [](const auto& info) { return NameOf(info.param); });

// An address without its last "/" would run into what follows, which may be a credential.
TEST_P(EitherService, IsNeverAskedUnderAnotherName) {
  RemoteLocators web([](const std::string&) { return "x"; });
  const auto locator = web.OpenService(GetParam());
  const auto properties = PropertiesOf(locator.Get());
  for (const char16_t* url : {u"http://localhost", u"http://127.0.0.1:80", u"localhost/"}) {
    EveryLog log;
    properties->SetProperty(
        GetParam() == Service::kNAVTEQ ? u"ServerConnectionURL" : u"GeocodingServicesConnectionURL",
        Variant(url));
    // Loading accepts such an address; it is the search that refuses it with E_INVALIDARG and logs
    // the reason. The log must not reveal the credential while doing so.
    ASSERT_EQ(S_OK, locator.As<ILocatorImpl>()->SetProperties(properties.Get()));
    FindAll(locator.Get(), NewRequest({{u"City", u"a"}}).Get(), E_INVALIDARG);
    const std::string messages = log.TakeMessages();
    EXPECT_THAT(messages, HasSubstr("has to begin with \"https://\""));
    EXPECT_THAT(messages, Not(HasSubstr("s3cret")));
  }
}

// Whoever may write the file could have a place on the same server.
TEST_P(EitherService, GivesItsCredentialToNobodyBesideIt) {
  // The base is /corp/6.2/. A name that stays below it is asked; names that climb out with "..",
  // plain or percent-encoded, or that bring a query of their own are refused.
  RemoteLocators web([](const std::string&) { return "x"; });
  const bool is_navteq = GetParam() == Service::kNAVTEQ;
  const auto locator = web.OpenService(GetParam());
  const auto properties = PropertiesOf(locator.Get());
  properties->SetProperty(is_navteq ? u"ServerConnectionURL" : u"GeocodingServicesConnectionURL",
                          Variant(web.server.Address(u"/corp/6.2/")));
  for (const auto& [name, is_asked] :
       std::initializer_list<std::pair<const char16_t*, bool>>{{u"new/find.xml", true},
                                                               {u"../../../~ben/log.cgi", false},
                                                               {u"%2e%2E/../../x?", false},
                                                               {u"admin/delete?all=1&x=", false}}) {
    properties->SetProperty(is_navteq ? u"FindServiceName" : u"GeocodingServiceName",
                            Variant(name));
    ASSERT_EQ(S_OK, locator.As<ILocatorImpl>()->SetProperties(properties.Get()));
    const size_t asked = web.server.Requests().size();
    FindAll(locator.Get(), NewRequest({{u"City", u"a"}}).Get(), is_asked ? S_OK : E_INVALIDARG);
    // The bool adds 1 or 0. A refused name must cause no request at all, since a request would
    // already have carried the credential away.
    EXPECT_EQ(asked + is_asked, web.server.Requests().size()) << ToUtf8(name);
  }
}

// There is no style to make them from.
TEST_P(EitherService, IsStoredAsAHostMadeIt) {
  // The locator is built by hand: workspace name, category and properties are set before
  // AddLocator. The search then goes to the stored object that AddLocator returns, not to the one
  // that was made.
  RemoteLocators web([](const std::string&) {
    return HttpServer::Answer(200, FoundBy(GetParam(), {{"a", 1, 1}}));
  });
  const auto properties = PropertiesOf(web.OpenService(GetParam()).Get());
  ComPtr<ILocator> made, stored;
  ASSERT_EQ(S_OK, CreateInstance(GetParam() == Service::kNAVTEQ ? kNAVTEQAddressLocatorClass
                                                                : kTarnwellAddressLocatorClass,
                                 made.Out()));
  ComPtr<ILocatorWorkspaceName> workspace;
  ASSERT_EQ(S_OK, web.workspace->GetLocatorWorkspaceName(workspace.Out()));
  EXPECT_EQ(S_OK, made.As<ILocatorDatasetImpl>()->SetLocatorWorkspaceName(workspace.Get()));
  EXPECT_EQ(S_OK, made.As<ILocatorImpl>()->SetCategory(u"Address"));
  EXPECT_EQ(S_OK, made.As<ILocatorImpl>()->SetProperties(properties.Get()));
  ASSERT_EQ(S_OK, web.workspace->AddLocator(u"Made", made.Get(), nullptr, nullptr, stored.Out()));
  EXPECT_EQ(1u, FindAll(stored.Get(), NewRequest({{u"City", u"a"}}).Get()).size());
}

// ---- A service that works wrongly --------------------------------------------------------------

// Whatever it sends, the host finds nothing or gets a failure, and goes on with the next answer.
TEST_P(EitherService, DoesNoHarmWithBadAnswers) {
  const bool is_navteq = GetParam() == Service::kNAVTEQ;
  const std::string good = FoundBy(GetParam(), {{"good", 1, 1}});
  const std::string head = "HTTP/1.1 200 OK\r\n";
  std::string deep, bomb;
  // A hundred thousand open elements, none of them closed, to try how nesting is handled.
  for (int i = 0; i < 100000; ++i) deep += "<a>";
  FILE* packed = popen("head -c 200000000 /dev/zero | gzip -1", "r");
  // The byte is kept as an int, so 0xFF stays distinct from the negative end-of-file value. The
  // packed text is small but unpacks to 200 million zero bytes.
  for (int byte; (byte = fgetc(packed)) >= 0;) bomb += static_cast<char>(byte);
  pclose(packed);
  TempFolder folder;
  // If a redirect, an entity or an include pulled this file in, a candidate could be labelled
  // "private" and the check for "good" below would fail.
  ASSERT_TRUE(WriteWholeFile(folder / u"private.xml", "<Label>private</Label>"));
  const std::string secret_file = folder.Native() + "/private.xml";
  const auto with = [&](const std::string& old_text, const std::string& new_text) {
    std::string changed = good;
    // Changes the first occurrence only. If the old text is not found, replace throws, so a case
    // cannot silently run with an unchanged answer.
    return changed.replace(changed.find(old_text), old_text.size(), new_text);
  };

  const std::string label = is_navteq ? "<Label>" : "<formatted_address>";
  // Unless a row says otherwise, the search succeeds with no candidates, and an empty log text
  // matches any messages. Some rows hold a complete good answer that still must not count: one is
  // shorter than its announced length, another is followed by 4 MiB of spaces. The include and the
  // byte-order mark do no damage, so the good candidate is found.
  const struct {
    const char* what;
    HttpServer::Reply reply;
    HRESULT expected = S_OK;
    size_t count = 0;
    const char* log = "";
  } cases[] = {
      {"never answers", "", S_OK, 0, "http://127.0.0.1"},
      {"a byte now and then", {head + "Content-Length: 1000\r\n\r\n", "x", 100}, S_OK, 0, "http:"},
      {"less than announced", head + "Content-Length: 9999\r\n\r\n" + good, S_OK, 0, "http:"},
      {"endless", {head + "\r\n", std::string(1 << 20, 'x'), 0}, S_OK, 0, "http:"},
      {"small but endless", HttpServer::Answer(200, bomb, "Content-Encoding: gzip\r\n"), S_OK, 0,
       "http:"},
      {"far too long", HttpServer::Answer(200, good + std::string(4 << 20, ' ')), S_OK, 0, "http:"},
      {"a circle", HttpServer::Answer(302, "", "Location: /find.xml\r\n"), S_OK, 0, "http:"},
      {"to a file", HttpServer::Answer(302, "", "Location: file://" + secret_file + "\r\n"), S_OK,
       0, "web server"},
      {"an error page", HttpServer::Answer(500, "<html><body>Sorry<br></body></html>"), S_OK, 0,
       "status 500"},
      {"cut", HttpServer::Answer(200, good.substr(0, good.size() / 2)), S_OK, 0,
       "cannot be read. XML text, line"},
      {"deep", HttpServer::Answer(200, deep)},
      {"an entity from a file",
       HttpServer::Answer(
           200, with("?>", "?><!DOCTYPE a [<!ENTITY e SYSTEM \"" + secret_file + "\">]>"))},
      {"entities of entities",
       HttpServer::Answer(200,
                          "<!DOCTYPE a [<!ENTITY a \"aaaaaaaaaa\"><!ENTITY b "
                          "\"&a;&a;&a;&a;&a;&a;\">]><a>&b;</a>")},
      {"an include",
       HttpServer::Answer(200, with(label, "<include uri=\"" + secret_file + "\"/>" + label)), S_OK,
       1},
      {"no UTF-8", HttpServer::Answer(200, with("good", "g\xFC")), E_FAIL, 0, "UTF-8"},
      {"a byte-order mark", HttpServer::Answer(200, "\xEF\xBB\xBF" + good), S_OK, 1},
      {"not all that it must",
       HttpServer::Answer(
           200, with(is_navteq ? "<Relevance>1.0</Relevance>" : "<cityname>Ulm</cityname>", "")),
       E_FAIL},
      {"two lists",
       HttpServer::Answer(200, is_navteq ? with("</View>", "</View><View/>") : good + good),
       is_navteq ? E_FAIL : S_OK},
  };
  // Chosen anew before a search; null stands for the good answer.
  const HttpServer::Reply* reply = nullptr;
  RemoteLocators web([&](const std::string&) {
    return reply ? *reply : HttpServer::Reply(HttpServer::Answer(200, good));
  });
  // Enough for a good answer on a busy machine.
  constexpr int kSeconds = 3, kMostSeconds = 20;
  const auto locator = web.OpenService(GetParam(), kSeconds);
  const auto address = NewRequest({{u"City", u"a"}});
  EveryLog log;
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    reply = &each.reply;
    const auto start = Clock::now();
    // Drops any error text left from earlier, so that the check after the search sees only what
    // this search reported.
    TakeErrorText();
    const Candidates found = FindAll(locator.Get(), address.Get(), each.expected);
    if (Failed(each.expected)) EXPECT_THAT(ToUtf8(TakeErrorText()), HasSubstr("web service"));
    // Wider than the time-out of 3 seconds, but it still catches an answer that trickles or never
    // ends and would hold up the caller.
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(kMostSeconds));
    EXPECT_EQ(each.count, found.size());
    for (const auto& candidate : found) EXPECT_EQ(u"good", TextOf(candidate.Get(), u"Match_addr"));
    const std::string messages = log.TakeMessages();
    EXPECT_THAT(messages, HasSubstr(each.log));
    // The start of the address may be logged, but neither the credential nor the service's file
    // name.
    EXPECT_THAT(messages, Not(testing::AnyOf(HasSubstr("s3cret"), HasSubstr("find.xml"))));
    reply = nullptr;
    // The same locator is asked again after each case, so a broken connection or a half-read
    // answer must not spoil the next search.
    EXPECT_EQ(1u, FindAll(locator.Get(), address.Get()).size());
  }
}

TEST(RemoteLocator, FindsNothingWithoutAServer) {
  auto web = std::make_unique<RemoteLocators>([](const std::string&) { return "x"; });
  const auto locator = web->OpenNAVTEQ();
  // Built while the server still exists, because the port is needed after the reset. The colon at
  // the end means that the message goes on right after the port, without a path.
  const auto server = "http://127.0.0.1:" + std::to_string(web->server.Port()) + ":";
  // Takes the server away while the locator lives on through its own reference.
  web.reset();
  EveryLog log;
  EXPECT_THAT(FindAll(locator.Get(), NewRequest({{u"City", u"a"}}).Get()), IsEmpty());
  EXPECT_THAT(log.TakeMessages(), HasSubstr(server));
}

// Single bytes changed: a clean failure or candidates.
TEST_P(EitherService, IsReadCleanlyWhenDamaged) {
  const std::string good = FoundBy(GetParam(), {{"a", 1, 1}, {"b", 2, 2}});
  std::string body;
  RemoteLocators web([&](const std::string&) { return HttpServer::Answer(200, body); });
  const auto locator = web.OpenService(GetParam());
  const auto candidates = locator.As<IAddressCandidates>();
  const auto address = NewRequest({{u"City", u"a"}});
  for (size_t i = 0; i < good.size(); ++i) {
    body = good;
    // The nine replacements take turns by position: byte 0 becomes 0xFF, byte 6 a zero byte, byte
    // 9 0xFF again. The body is restored first, so at most one byte differs from the good answer.
    body[i] = "\xFF<>&\"/\0 9"[i % 9];
    ComPtr<IArray> found;
    const HRESULT hr = candidates->FindCandidates(address.Get(), found.Out());
    // Success has to come with an array and failure without one; a caller could trip over either
    // mixture.
    EXPECT_EQ(Succeeded(hr), !!found) << body;
  }
}

}  // namespace

}  // namespace Vrel
