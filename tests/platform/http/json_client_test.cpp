#include "platform/http/json_client.h"

#include <gtest/gtest.h>

#include "comma_locale.h"
#include "http_server.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

TEST(Json, ValuesByNameAndKind) {
  const auto json = Json::Parse(
      R"({"a":"","b":null,"c":7,"d":[1,{"x":"\ud83d\ude00"}],"e":{},"f":true,"a2":"1","a2":"2"})");
  ASSERT_TRUE(json);
  EXPECT_EQ(u"", json->Text(u"a"));
  EXPECT_EQ(u"2", json->Text(u"a2"));
  for (const char16_t* name : {u"b", u"c", u"z", u"A"}) {
    EXPECT_FALSE(json->Text(name) || json->Object(name) || json->Array(name) || json->Flag(name));
  }
  const auto array = json->Array(u"d");
  ASSERT_TRUE(array && json->Object(u"e"));
  EXPECT_EQ(2, array->Count());
  EXPECT_FALSE(array->At(0) || array->At(2) || array->At(-1));
  EXPECT_EQ(u"\U0001F600", array->At(1)->Text(u"x"));
  EXPECT_EQ(true, json->Flag(u"f"));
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
  const CommaLocale locale;
  HttpParameters parameters;
  parameters.Add(u"text", u"A&B \u00FC");
  parameters.Add(u"distance", 0.5);
  parameters.Add(u"f", u"json");
  JsonClient client;
  Json answer;
  EXPECT_EQ(S_OK, client.Send(server.Address(u"/find"), parameters, &answer));
  EXPECT_EQ(u"yes", answer.Text(u"ok"));
  EXPECT_EQ("GET /find?text=A%26B%20%C3%BC&distance=0.5&f=json ",
            server.Requests()[0].substr(0, server.Requests()[0].find("HTTP/")));
  EXPECT_EQ(E_FAIL, client.Send(server.Address(u"/bad"), parameters, &answer));
  EXPECT_FALSE(answer.Text(u"ok"));
}

}  // namespace

}  // namespace Vrel
