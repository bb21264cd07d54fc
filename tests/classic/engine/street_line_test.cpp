#include "classic/engine/street_line.h"

#include <gtest/gtest.h>

#include "classic/engine/soundex.h"

namespace Vrel {
namespace {

TEST(SoundexTest, CodesSounds) {
  const struct {
    const char16_t* text;
    size_t length;
    const char* code;
  } kCases[] = {
      {u"Robert", 4, "R163"},   {u"Tymczak", 4, "T522"},  {u"Pfister", 4, "P236"},
      {u"Ashcraft", 4, "A226"}, {u"Lee", 4, "L000"},      {u"", 4, "0000"},
      {u"  ", 4, "0000"},       {u"main", 4, "m500"},     {u"Main", 5, "M5000"},
      {u"12 Main", 5, "12Mai"}, {u"Route 9", 5, "R3900"}, {u"Main (Old) \"St\"", 4, "M543"},
  };
  for (const auto& [text, length, code] : kCases) {
    EXPECT_EQ(code, ToUtf8(SoundexCode(text, length))) << ToUtf8(text);
  }
}

// What a user writes and what a table holds must come to the same parts, whichever of them the
// table keeps in fields of their own.
TEST(StreetLineTest, ReadsNamesOfTablesAsThoseOfUsers) {
  const struct {
    const char16_t* line;
    const char16_t *pre_dir, *name, *type;  // of the table
  } kCases[] = {
      {u"N Main St", u"N", u"MAIN", u"Street"},
      {u"N Main St", u"", u"North Main", u"ST"},
      {u"N Main St", u"", u"N MAIN ST", u""},
      {u"West Point Rd", u"", u"West Point", u"RD"},
      {u"N West Point Rd", u"N", u"West Point", u"RD"},
      {u"Park Avenue", u"", u"Park", u"AVE"},
      {u"Park Avenue", u"", u"PARK AVE", u""},
      {u"Avenue B", u"", u"Avenue B", u""},
      {u"Avenue S", u"", u"AVENUE S", u""},
      {u"Highway 101", u"", u"HIGHWAY 101", u""},
      {u"St Johns Ave", u"", u"ST JOHNS", u"AVE"},
      {u"North St", u"", u"NORTH", u"ST"},
      {u"Müllerstraße", u"", u"MÜLLERSTRAßE", u""},
  };
  for (const auto& [line, pre_dir, name, type] : kCases) {
    AddressParts row(kAddressParts);
    row[kPreDir] = StandardizePart(kPreDir, pre_dir);
    row[kStreetName] = StandardizePart(kStreetName, name);
    row[kStreetType] = StandardizePart(kStreetType, type);
    SplitStreetName(&row);
    EXPECT_EQ(StandardizeLine(line), row) << ToUtf8(line) << ": " << ToUtf8(JoinParts(row));
  }
}

// No request is too long for a classic locator, and each of its words takes the same time: this one
// ends at once, or after minutes.
TEST(StreetLineTest, LeavesOutAnyNumberOfFlats) {
  String line = u"12 Elm St #4 ";
  for (int i = 0; i < 200000; ++i) line += u"Apt 4 ";
  EXPECT_EQ(u"12 ELM ST", JoinParts(StandardizeLine(line)));
}

}  // namespace
}  // namespace Vrel
