#include "platform/http/http_client.h"

#include <gmock/gmock.h>

#include <chrono>
#include <clocale>
#include <csignal>

#include "http_server.h"
#include "in_child.h"
#include "platform/com/failure.h"
#include "platform/http/json_client.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::StartsWith;

TEST(HttpClient, TheAddressGoesOutAsItIs) {
  HttpServer server(
      [](const std::string&) { return HttpServer::Answer(500, std::string("n\0o", 3)); });
  HttpClient client;
  HttpAnswer answer;
  EXPECT_EQ(S_OK, client.SetHeader(u"Referer", u"town"));
  EXPECT_EQ(E_INVALIDARG, client.SetHeader(u"Referer", u"a\nX: b"));
  EXPECT_EQ(S_OK, client.Get(server.Address(u"/a%20b/../c?q=%C3%BC+x&k=1"), &answer));
  EXPECT_EQ(500, answer.status);
  EXPECT_EQ(std::string("n\0o", 3), answer.body);
  EXPECT_EQ(S_OK, client.Get(server.Address(u"/a \u00FC"), &answer));
  const auto requests = server.Requests();
  EXPECT_THAT(requests[0], StartsWith("GET /a%20b/../c?q=%C3%BC+x&k=1 HTTP/"));
  EXPECT_THAT(requests[0], testing::HasSubstr("Referer: town\r\n"));
  EXPECT_THAT(requests[1], StartsWith("GET /a%20%C3%BC HTTP/"));
  for (const char16_t* refused :
       {u"file:///etc/hostname", u"ftp://127.0.0.1/x", u"town", u"", u"http://127.0.0.1/\n"}) {
    EXPECT_EQ(E_INVALIDARG, client.Get(refused, &answer)) << ToUtf8(refused);
  }
}

TEST(HttpClient, OnlyWholeAnswersCount) {
  HttpServer server([](const std::string& path) -> std::string {
    if (path.starts_with("/never")) return "";
    if (path == "/cut")
      return "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n" + std::string(40, 'x');
    if (path == "/gzip") {  // "a\0b"
      return HttpServer::Answer(200,
                                std::string("\x1f\x8b\x08\0\0\0\0\0\0\x03\x4b\x64\x48\x02\0\x71"
                                            "\x78\xe8\x15\x03\0\0\0",
                                            23),
                                "Content-Encoding: gzip\r\n");
    }
    if (path == "/circle") return HttpServer::Answer(302, "", "Location: /circle\r\n");
    if (path == "/moved") return HttpServer::Answer(302, "", "Location: /here?a=1\r\n");
    return HttpServer::Answer(200, path);
  });
  HttpClient client;
  HttpAnswer answer;
  client.SetTimeout(3600);
  client.SetTimeout(0);  // a second
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(E_FAIL, client.Get(server.Address(u"/never?secret=1"), &answer));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::minutes(1));
  const String reason = ReasonOf(E_FAIL);
  EXPECT_EQ(reason, answer.error);
  EXPECT_EQ(u"http://127.0.0.1:" + ToWide(std::to_string(server.Port())) + u": ",
            reason.substr(0, reason.find(u' ') + 1));
  client.SetTimeout(20);
  EXPECT_EQ(E_FAIL, client.Get(server.Address(u"/cut"), &answer));
  EXPECT_EQ("", answer.body);
  EXPECT_EQ(E_FAIL, client.Get(server.Address(u"/circle"), &answer));
  EXPECT_EQ(S_OK, client.Get(server.Address(u"/moved"), &answer));
  EXPECT_EQ("/here?a=1", answer.body);
  EXPECT_EQ(S_OK, client.Get(server.Address(u"/gzip"), &answer));
  EXPECT_EQ(std::string("a\0b", 3), answer.body);
}

// What a host prints into a stream that it has closed must not go to the server.
TEST(HttpClient, TakesNoPlaceOfClosedStreams) {
  HttpServer server([](const std::string& path) { return HttpServer::Answer(200, path); });
  EXPECT_EQ(0, InChild(/*ordinary=*/false, [&] {
              for (const int stream : {0, 1, 2}) close(stream);
              HttpClient client;
              HttpAnswer answer;
              if (client.Get(server.Address(u"/"), &answer) != S_OK) return 1;
              for (const int stream : {0, 1, 2}) {
                sockaddr address;
                socklen_t size = sizeof(address);
                if (getpeername(stream, &address, &size) == 0 && address.sa_family == AF_INET)
                  return 2;
              }
              return 0;
            }));
}

// On one connection each would read what the other was told.
TEST(HttpClient, AForkedProcessHasAConnectionOfItsOwn) {
  HttpServer server([](const std::string& path) { return HttpServer::Answer(200, path); });
  HttpClient client;
  const auto ask = [&](const char16_t* path) {
    HttpAnswer answer;
    return client.Get(server.Address(path), &answer) == S_OK && ToWide(answer.body) == path;
  };
  EXPECT_TRUE(ask(u"/before"));
  EXPECT_EQ(1, InChild(false, [&] { return ask(u"/child") && ask(u"/child"); }));
  EXPECT_TRUE(ask(u"/after"));
  EXPECT_EQ(2u, server.ConnectionCount());
}

// A stranger's server could have this machine ask another one, which only the user reaches, to delete something.
TEST(HttpClient, LeadsToNoOtherServer) {
  HttpServer other([](const std::string&) { return HttpServer::Answer(200, "there"); });
  HttpServer server([&](const std::string& path) {
    if (path == "/here") return HttpServer::Answer(200, "here");
    const uint16_t port = path == "/away" ? other.Port() : server.Port();
    return HttpServer::Answer(302, "",
                              "Location: http://localhost:" + std::to_string(port) + "/here\r\n");
  });
  HttpClient client;
  HttpAnswer answer;
  ASSERT_EQ(S_OK, client.SetHeader(u"Referer", u"town"));
  const String here = u"http://LocalHost:" + ToWide(std::to_string(server.Port()));
  EXPECT_EQ(E_FAIL, client.Get(here + u"/away", &answer));
  EXPECT_EQ(S_OK, client.Get(here + u"/near", &answer));
  EXPECT_EQ("here", answer.body);
  EXPECT_THAT(server.Requests(), testing::Each(testing::HasSubstr("Referer: town\r\n")));
  EXPECT_THAT(other.Requests(), testing::IsEmpty());
}

// Letters of other scripts look like those of a name that the user knows.
TEST(HttpClient, TellsTheNameOfAServerAsItIsSent) {
  static std::string told;
  const std::string before = setlocale(LC_ALL, nullptr);
  ASSERT_TRUE(setlocale(LC_ALL, "C.UTF-8"));
  SetServerNotice([](const std::string& server) { told = server; });
  HttpClient client;
  HttpAnswer answer;
  client.SetTimeout(1);
  EXPECT_EQ(E_FAIL, client.Get(u"http://l\u0430rkhaven.invalid/", &answer));
  EXPECT_EQ("http://xn--lrkhaven-16g.invalid:80", told);
  SetServerNotice(nullptr);
  setlocale(LC_ALL, before.c_str());
}

// A server with a certificate that nobody has signed, and one without any.
TEST(HttpClient, CertificatesAreChecked) {
  TempFolder folder;
  const std::string base = folder.Native() + "/server";
  ASSERT_EQ(0, std::system(("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=127.0.0.1"
                            " -addext subjectAltName=IP:127.0.0.1 -keyout " +
                            base + ".key -out " + base + ".crt 2>/dev/null")
                               .c_str()));
  // It takes a free port and tells which. What it is sent stands in its log, too.
  FILE* const server =
      popen(("echo $$ >" + base + ".pid; exec openssl s_server -accept 127.0.0.1:0 -key " + base +
             ".key -cert " + base + ".crt >" + base + ".log 2>&1")
                .c_str(),
            "w");
  std::string log;
  constexpr std::string_view kPort = "ACCEPT 127.0.0.1:";
  while (!log.ends_with('\n') || log.find(kPort) == log.npos) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    ReadWholeFile(ToWide(base + ".log"), &log);
  }
  const int port = std::stoi(log.substr(log.find(kPort) + kPort.size()));
  HttpClient client;
  client.SetTimeout(60);
  HttpAnswer answer;
  EXPECT_EQ(E_FAIL, client.Get(Format(u"https://127.0.0.1:%d/secret", port), &answer));
  EXPECT_THAT(ToUtf8(ReasonOf(E_FAIL)), testing::HasSubstr("certificate"));
  std::string process;
  ASSERT_TRUE(ReadWholeFile(ToWide(base + ".pid"), &process));
  kill(std::stoi(process), SIGTERM);
  pclose(server);
  ASSERT_TRUE(ReadWholeFile(ToWide(base + ".log"), &log));
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("secret")));

  HttpServer plain([](const std::string&) { return HttpServer::Answer(200, "x"); });
  EXPECT_EQ(E_FAIL, client.Get(plain.Address(u"/secret", "https"), &answer));
}

TEST(HttpClientThreads, EveryAnswerBelongsToItsRequest) {
  HttpServer server([](const std::string& path) { return HttpServer::Answer(200, path); });
  HttpClient shared;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] {
      HttpClient own;
      HttpClient& client = i < 2 ? shared : own;
      for (int k = 0; k < 30; ++k) {
        HttpAnswer answer;
        const String path = Format(u"/%d/%d", i, k);
        EXPECT_EQ(S_OK, client.Get(server.Address(path), &answer)) << ToUtf8(ReasonOf(E_FAIL));
        EXPECT_EQ(ToUtf8(path), answer.body);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(SplitUrl, Parts) {
  const struct {
    const char16_t *address, *scheme, *host;
    int32_t port;
    const char16_t* path;
  } cases[] = {
      {u"https://Town.example/a/b%20c?q#f", u"https", u"Town.example", 443, u"/a/b%20c"},
      {u"http://ann:secret@localhost:8080", u"http", u"localhost", 8080, u"/"},
      {u"http://[::1]/x", u"http", u"::1", 80, u"/x"},
      {u"no address", u"", u"", 0, u""},
      {u"", u"", u"", 0, u""},
  };
  for (const auto& each : cases) {
    const UrlParts parts = SplitUrl(each.address);
    EXPECT_EQ(each.scheme, parts.scheme) << ToUtf8(each.address);
    EXPECT_EQ(each.host, parts.host);
    EXPECT_EQ(each.port, parts.port);
    EXPECT_EQ(each.path, parts.path);
  }
}

}  // namespace

}  // namespace Vrel
