#include "module/core/locale.h"

#include <gtest/gtest.h>
#include <unicode/uloc.h>

#include <string>

#include "new_process.h"

namespace Vrel {

namespace {

String Upper(String text) {
  WcsToUpperLocale(&text);
  return text;
}
String Lower(String text) {
  WcsToLowerLocale(&text);
  return text;
}

TEST(Locale, LetterCaseOfWholeTexts) {
  EXPECT_EQ(Upper(u"Straße 7"), u"STRASSE 7");
  EXPECT_EQ(Upper(String(1000, u'ß')), String(2000, u'S'));
  EXPECT_EQ(Lower(u"ΟΔΟΣ"), u"οδος");  // the last letter has a form of its own
  EXPECT_EQ(Upper(u""), u"");

  const std::string before = uloc_getDefault();
  UErrorCode error = U_ZERO_ERROR;
  uloc_setDefault("tr_TR", &error);
  EXPECT_EQ(Upper(u"izmir"), u"İZMİR");
  EXPECT_EQ(Lower(u"IRMAK"), u"ırmak");
  uloc_setDefault(before.c_str(), &error);
}

TEST(Locale, OrderOfTexts) {
  // Also without a language, where the plain order would be that of the codes.
  InNewProcess([] {
    UErrorCode error = U_ZERO_ERROR;
    uloc_setDefault("en_US_POSIX", &error);
    EXPECT_EQ(CompareStringsLocale(u"City", u"CITY"), 0);
    EXPECT_EQ(CompareStringsLocale(u"a", u"B"), -1);
    EXPECT_EQ(CompareStringsLocale(u"b", u"A"), 1);
    EXPECT_NE(CompareStringsLocale(u"Rue", u"Rué"), 0);
    EXPECT_EQ(CompareStringsLocale(u"", u""), 0);
    EXPECT_EQ(CompareStringsLocale(u"ab", u"a"), 1);
  });
}

}  // namespace

}  // namespace Vrel
