/*
 * Checks the JSON reader on literal texts and the HTTP client against servers that run inside the
 * test. Each server answers through a lambda that sees the path of a request, and it keeps what it
 * received, so a test can check both what came back and what was sent. In the login test the
 * lambda shares the good token and the count of tokens given with the test body, so the order of
 * its sends matters. Comparing the number of requests before and after shows whether a refusal
 * came before the server was asked.
 */
#include "platform/http/json_client.h"

#include <gtest/gtest.h>

#include "comma_locale.h"
#include "http_server.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

TEST(Json, ValuesByNameAndKind) {
  // The escaped surrogate pair has to come out as the one character U+1F600, and of the two
  // members a2 the last one counts.
  const auto json = Json::Parse(
      R"({"a":"","b":null,"c":7,"d":[1,{"x":"\ud83d\ude00"}],"e":{},"f":true,"a2":"1","a2":"2"})");
  ASSERT_TRUE(json);
  EXPECT_EQ(u"", json->Text(u"a"));
  EXPECT_EQ(u"2", json->Text(u"a2"));
  // A null, a number, a missing name and one that differs in case alone: none of the getters may
  // return something for them.
  for (const char16_t* name : {u"b", u"c", u"z", u"A"}) {
    EXPECT_FALSE(json->Text(name) || json->Object(name) || json->Array(name) || json->Flag(name));
  }
  const auto array = json->Array(u"d");
  ASSERT_TRUE(array && json->Object(u"e"));
  EXPECT_EQ(2, array->Count());
  // Element 0 is a number and not an object; 2 and -1 lie outside the two elements.
  EXPECT_FALSE(array->At(0) || array->At(2) || array->At(-1));
  EXPECT_EQ(u"\U0001F600", array->At(1)->Text(u"x"));
  EXPECT_EQ(true, json->Flag(u"f"));
  // So many open brackets would use up the stack of a parser that recurses without a limit. The
  // others are an array at the top, a byte that is not UTF-8, text after the object, and nothing
  // at all.
  for (const std::string& damaged :
       {std::string(100000, '['), std::string("[1]"), std::string("{\"a\":\"\xff\"}"),
        std::string("{} x"), std::string()}) {
    EXPECT_FALSE(Json::Parse(damaged)) << damaged.substr(0, 20);
  }
}

TEST(JsonClient, SendsParametersAndTakesObjects) {
  HttpServer server([](const std::string& path) {
    return HttpServer::Answer(path.find("bad") == path.npos ? 200 : 404, "{\"ok\":\"yes\"}");
  });
  // A number in a URL must not follow the locale: 0.5 has to go out with a point while this one is
  // alive.
  const CommaLocale locale;
  HttpParameters parameters;
  parameters.Add(u"text", u"A&B \u00FC");
  parameters.Add(u"distance", 0.5);
  parameters.Add(u"f", u"json");
  JsonClient client;
  Json answer;
  EXPECT_EQ(S_OK, client.Send(server.Address(u"/find"), parameters, &answer));
  EXPECT_EQ(u"yes", answer.Text(u"ok"));
  // A bare & would begin another parameter, so it becomes %26; the last letter of the text becomes
  // its two UTF-8 bytes.
  EXPECT_EQ("GET /find?text=A%26B%20%C3%BC&distance=0.5&f=json ",
            server.Requests()[0].substr(0, server.Requests()[0].find("HTTP/")));
  EXPECT_EQ(E_FAIL, client.Send(server.Address(u"/bad"), parameters, &answer));
  // The answer of the call before is gone, so that nobody takes it for the result of the failed
  // one.
  EXPECT_FALSE(answer.Text(u"ok"));
}

TEST(JsonClient, TakesNoAnswerThatFillsTheMemory) {
  HttpServer server([](const std::string& path) {
    const std::string begin = "{\"a\":\"", end = "\"}";
    // 4 << 20 is 4,194,304 bytes, the largest answer that is taken; "large" adds one byte. The
    // filler is shorter by the 6 and 2 bytes around it, so the whole body has exactly this size.
    const size_t size = (4 << 20) + (path.find("large") != path.npos);
    return HttpServer::Answer(200,
                              begin + std::string(size - begin.size() - end.size(), 'a') + end);
  });
  JsonClient client;
  Json answer;
  EXPECT_EQ(S_OK, client.Send(server.Address(u"/full"), {}, &answer));
  EXPECT_EQ(E_FAIL, client.Send(server.Address(u"/large"), {}, &answer));
}

TEST(JsonClient, LogsInWhereItMay) {
  std::string good_token = "second";
  int given = 0;
  HttpServer server([&](const std::string& path) {
    if (path == "/token") {
      return HttpServer::Answer(200,
                                ++given == 1 ? R"({"token":"first"})" : R"({"token":"second"})");
    }
    // The first token is refused because only "second" is good, so the first send has to fetch
    // another token and ask again.
    const bool is_known = path.find("token=" + good_token) != path.npos;
    return is_known ? HttpServer::Answer(200, R"({"ok":"yes"})")
                    : HttpServer::Answer(given % 2 ? 401 : 200, R"({"error":{"code":498}})");
  });
  HttpServer other([](const std::string&) { return HttpServer::Answer(200, R"({"token":"x"})"); });
  const ComPtr<IPropertySet> connection = NewPropertySet();
  const auto set = [&](const char16_t* name, const String& value) {
    connection->SetProperty(name, Variant(value));
  };
  set(u"USER", u"M\u00FCller");
  set(u"PASSWORD", u"a&b");
  set(u"TokenServiceUrl", server.Address(u"/token"));
  JsonClient client;
  client.SetConnection(connection.Get(), server.Address(u"/maps"));
  HttpParameters parameters;
  parameters.Add(u"f", u"json");
  Json answer;
  const auto send = [&](const char16_t* path = u"/maps/find") {
    return client.Send(server.Address(path), parameters, &answer);
  };

  EXPECT_EQ(S_OK, send());
  EXPECT_EQ(u"yes", answer.Text(u"ok"));
  EXPECT_EQ(S_OK, send());
  EXPECT_EQ(given, 2) << "the first one was refused, the second one serves again";
  const std::vector<std::string> requests = server.Requests();
  EXPECT_TRUE(requests[0].starts_with("POST /token HTTP"));
  // Name and password travel in the body of a POST and not in its path, and they are encoded
  // there, so the & of the password does not end it.
  EXPECT_TRUE(requests[0].ends_with("\r\n\r\nusername=M%C3%BCller&password=a%26b&f=json"));
  EXPECT_TRUE(requests[1].starts_with("GET /maps/find?f=json&token=first HTTP"));
  good_token = "none";
  EXPECT_EQ(E_ACCESSDENIED, send());

  // Others may have a place on the same server.
  const size_t asked = server.Requests().size();
  // Most of these leave /maps once dots, encoded dots, backslashes or path parameters are
  // resolved. Two have /maps/ again in the query or fragment alone, and the last two have /find
  // just there, where it must not count as part of the path.
  for (const char16_t* path :
       {u"/~ben/find", u"/maps2/find", u"/maps/../~ben/find", u"/maps/x/%2e%2E/.%2e/~ben/find",
        u"/maps/..%2f~ben/find", u"/maps/..\\~ben/find", u"/maps//x/../../~ben/find",
        u"/maps/x;y/../..;z/~ben/find", u"/maps/../~ben/find?/maps/", u"/maps/../~ben/find#/maps/",
        u"/maps/delete?all=1&x=/find", u"/maps/delete#/find"}) {
    EXPECT_EQ(E_ACCESSDENIED, send(path)) << ToUtf8(path);
  }
  EXPECT_EQ(asked, server.Requests().size());
  // What was not there from the beginning must lie on the server that is asked.
  String elsewhere = other.Address(u"/token");
  // The port stays that of the other server and 9 is the length of the replaced address, so the
  // URL differs from the asked server in host and port.
  elsewhere.replace(elsewhere.find(u"127.0.0.1"), 9, u"127.0.0.2");
  for (const String& service : {elsewhere, String(u"http://192.0.2.1/token")}) {
    set(u"TokenServiceUrl", service);
    EXPECT_EQ(E_ACCESSDENIED, send());
  }
  EXPECT_EQ(asked, server.Requests().size());
  EXPECT_EQ(0u, other.ConnectionCount());
  // Named from the beginning, but not secure.
  for (const char16_t* service : {u"http://192.0.2.1/token", u"http://127.example.invalid/token",
                                  u"http://127.0.0.1.invalid/"}) {
    set(u"TokenServiceUrl", service);
    // Setting the connection again makes the service one that was named from the beginning. Two of
    // the hosts start like a loopback address but are names that could lead anywhere.
    client.SetConnection(connection.Get(), server.Address(u"/maps"));
    EXPECT_EQ(E_ACCESSDENIED, send()) << ToUtf8(service);
  }
}

}  // namespace

}  // namespace Vrel
