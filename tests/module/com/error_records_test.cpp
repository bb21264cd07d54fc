/*
 * Checks how error numbers of the database client become status codes, texts and the error
 * information of the thread. The number is mapped to a code, the text gains the details that the
 * connection keeps, and a later record is added to the one already set.
 */
#include "module/com/error_records.h"

#include <gtest/gtest.h>

#include <limits>

#include "platform/core/values.h"

namespace Vrel {

namespace {

TEST(ErrorRecords, StatusCodesOfTheDatabaseClient) {
  struct {
    int32_t error;
    uint32_t code;
  } cases[] = {
      {0, 0},
      {-1, 0x80041501},
      {-6, 0x80041506},
      {-7, 0x80041508},
      {-21, 0x80041516},
      {-22, 0x80041518},
      {-35, 0x80041526},
      {-36, 0x80041528},
      {-37, 0x80040351},
      {-38, 0x8004152A},
      {-42, 0x8004152F},
      {-222, 0x800415E3},
      {-224, 0x8004160C},
      {-225, 0x800415E6},
      {-253, 0x8004160D},
      {-258, 0x80050102},
      {-303, 0x80041613},
      {-566, 0x80041617},
      {-600, 0x80050258},
      {-1000, 0x80041602},
      {-1009, 0x80041612},
      {-1010, 0x800503F2},
      {-2004, 0x800507D4},
      {1, 0x8004FFFF},
      {std::numeric_limits<int32_t>::min(), 0x80050000},
  };
  // Low numbers follow no single offset: -1 ends in 1501, but -7 in 1508 and -22 in 1518. Some
  // others are added to 0x80050000, so -258, which is 0x102, gives 0x80050102. The smallest number
  // cannot be negated in 32 bits and still has to give a failure.
  for (const auto& [error, code] : cases) {
    EXPECT_EQ(static_cast<uint32_t>(HResultFromQoError(error)), code) << error;
  }
}

TEST(ErrorRecords, TextsNameTheCodeAndWhatTheConnectionAdds) {
  const String text = QO_error_get_stringW(kQoExists);
  ASSERT_FALSE(text.empty());
  EXPECT_EQ(GetQoErrorText(nullptr, kQoExists), text);
  // A first detail that differs from the text only in letter case is left out, so that the text
  // does not stand there twice.
  String same = text;
  MakeUpper(&same);
  QO_Connection connection;
  struct {
    String first, second, added;
  } cases[] = {
      {u"", u"", u""},
      {u"Roads", u"", u" [Roads]"},
      {same, u"", u""},
      {same, u"UNIQUE", u" [UNIQUE]"},
      {u"Roads", u"UNIQUE", u" [Roads::UNIQUE]"},
  };
  for (const auto& [first, second, added] : cases) {
    connection.last_error = {kQoExists, first, second};
    EXPECT_EQ(GetQoErrorText(&connection, kQoExists), text + added);
  }
}

TEST(ErrorRecords, StayTogetherOnTheThread) {
  // This older error must be gone afterwards. The second record adds a line to the description but
  // leaves the source of the first.
  SetErrorInfo(MakeErrorInfo(IClone::kIid, u"other", u"older", nullptr).Get());
  EXPECT_EQ(SetQoErrorInfo(nullptr, kQoNotFound, IStream::kIid), HResultFromQoError(kQoNotFound));
  EXPECT_EQ(AddErrorRecord(E_FAIL, IClone::kIid, u"CompositeLocator", u"second"), S_OK);
  ComPtr<IErrorInfo> info;
  ASSERT_EQ(GetErrorInfo(info.Out()), S_OK);
  BString source, description;
  info->GetSource(source.Out());
  info->GetDescription(description.Out());
  EXPECT_EQ(source, u"vrelPlenvor.RulWorkspace.1");
  EXPECT_EQ(description.Str(), QO_error_get_stringW(kQoNotFound) + String(u"\nsecond"));
}

}  // namespace

}  // namespace Vrel
