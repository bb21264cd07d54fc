/*
 * Checks how UTF-16 text becomes the value part of a URL query, with a table of single values and
 * then pairs joined into one query.
 */
#include "remote/web_service_client.h"

#include <gmock/gmock.h>

#include <chrono>
#include <csignal>

#include "comma_locale.h"
#include "http_server.h"

namespace Vrel {

namespace {

TEST(QueryValue, WordsAndEscapes) {
  const CommaLocale german;  // decides nothing here
  const struct {
    const char16_t *value, *separators, *encoded;
  } cases[] = {
      {u"O'Brien Rd", u"'", u"O+Brien+Rd"},
      {u"O'Brien Rd", u"", u"O%27Brien+Rd"},
      {u"a \t\nb ", u"", u"a+b+"},
      {u" a", u"", u"a"},
      {u"  ", u"", u""},
      {u"", u"", u""},
      {u"-_.~09AZaz", u"", u"-_.~09AZaz"},
      {u"x&token=y+1%", u"", u"x%26token%3Dy%2B1%25"},
      {u"\u00FC\u0001", u"", u"%C3%BC%01"},
      {u"\U00020BB7", u"", u"%F0%A0%AE%B7"},
      {u"\xD842|\xDFB7", u"", u"%3F%7C%3F"},  // halves of a pair
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.encoded, EncodeQueryValue(each.value, each.separators)) << ToUtf8(each.value);
  }
  // The value of a is blank and encodes to nothing, so its pair is left out whole; b then starts
  // the query without a leading &, and only c brings one.
  String query;
  AppendQueryPair(u"a", u" ", &query);
  AppendQueryPair(u"b", u"1 2", &query);
  AppendQueryPair(u"c", u"3", &query);
  EXPECT_EQ(u"b=1+2&c=3", query);
}

}  // namespace

}  // namespace Vrel
