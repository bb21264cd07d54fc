/*
 * Feeds an old text dump of linked records to ReadLocatorFile and checks that it comes out as an
 * ordinary locator, with a filled header and property set. The records refer to each other by
 * number, beginning at Roots, and a style file from a temporary home supplies what the dump lacks,
 * such as the CLSID. The other cases are made from this one dump by replacing or cutting text, so
 * a change to it can alter what they test.
 */
#include "workspaces/folder/legacy_index_file.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "module/values/properties.h"
#include "new_process.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/system/files.h"
#include "temp_folder.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

// A number in a field may point to another record: Roots:2 leads to MSrc.2, whose MTab:3 leads to
// MTab.3. The text starts right after the bracket, so that V3.1 is the first line and no blank one
// stands before it.
const std::string kDump = R"(V3.1
(ODB.1
  FirstRootClassName:MSrc
  Roots:2
  Version:3.1
)
(MSrc.2
  MTab:3
  MKeyZone:ZIP
  IntDelimit: &
  DefSqueeze:6
  DefOffset:-1
  Unknown:x
)
(MTab.3
  MTab:3
  Name:Lanes
  StanRules:lanes.stn
  MatchRules:lanes.mat
  IntStanRules:lanesi.stn
  IntMatchRules:lanesi.mat
  MFieldList:4
  MFieldList:5
  MIndexList:6
  MQueryList:8
  MQueryList:9
  IntFieldList:4
  IntFieldList:5
  IntQueryList:8
  IntQueryList:9
  IntQueryList:8
  IntIndexList:6
  IntIndexList:7
)
(MField.4
  FieldName:Name
  VTabFieldName:L_NAME
)
(MField.5
  FieldName:House
  VTabFieldName:L_HOUSE
)
(MIndex.6
  IndexName:HN
  IndexType:6
  MatchFields:5
)
(MIndex.7
  IndexName:NX
  IndexType:2
)
(MQuery.8
  Query: NX \= [Name]
)
(MQuery.9
  Query:HN = [House]
)
)";

// Changes the first occurrence only. This matters for MTab:3, where the line in MSrc.2 changes and
// the equal line in MTab.3 stays. A text that is not found is reported by name before replace
// throws for the position npos.
std::string Replaced(std::string text, std::string_view from, std::string_view to) {
  const size_t place = text.find(from);
  EXPECT_NE(text.npos, place) << from;
  return text.replace(place, from.size(), to);
}

TEST(LegacyIndexFile, BecomesALocator) {
  InNewProcess([] {
    TempFolder home;
    // The environment belongs to the whole process, which is why the test runs in a new one.
    setenv("VREL_HOME", home.Native().c_str(), 1);
    CreateFolder(home / u"Locators");
    // The descriptions differ so that header.description tells which style was taken.
    for (const auto& [name, description] : {std::pair{u"Locators/Generic.kds", "plain"},
                                            {u"Locators/Generic with Zone.kds", "zone"},
                                            {u"Locators/Lanes.kds", "lanes"}}) {
      WriteWholeFile(home / name,
                     "Category = Address\nCLSID = {1}\nDescription = " + std::string(description));
    }
    const String path = home / u"Town.mxs";
    LocatorFileHeader header;
    // Each call rewrites the same path and refills the same header, so the header has to be
    // checked before the next read.
    const auto read = [&](const std::string& dump, const ComPtr<IPropertySet>& set) {
      WriteWholeFile(path, dump);
      return ReadLocatorFile(path, &header, set.Get());
    };

    const ComPtr<IPropertySet> set = NewPropertySet();
    ASSERT_EQ(S_OK, read(kDump, set));
    EXPECT_EQ(u"Town.mxs", header.name);
    EXPECT_EQ(u"lanes", header.description);
    EXPECT_FALSE(header.is_style);
    // The Column list has fields 4 and 5 from MFieldList, the same two from IntFieldList, then ID
    // and Shape, while the MF lists name a field once. Query1 joins both queries with &; ILQuery
    // has the one on NX and IRQuery the one on HN, although IntQueryList names record 8 twice.
    const struct {
      const char16_t* name;
      StringArray values;
    } expected[] = {
        {u"CLSID", {u"{1}"}},
        {u"Version", {u"3.1"}},
        {u"MKeyField", {u"XX", u"ZIP"}},
        {u"SupportIntersections", {u"TRUE"}},
        {u"IntersectionConnectors", {u"&"}},
        {u"EndOffset", {u"3"}},
        {u"RD.Table1.Column", {u"Name", u"House", u"Name", u"House", u"ID", u"Shape"}},
        {u"RD.IdxFile1.Index", {u"HN,,Normal,\"\"", u"NX,,Soundex,\"\""}},
        {u"RD.Query1.MF",
         {u"Name,Table1.Name", u"House,Table1.House", u"ID,Table1.ID", u"Shape,Table1.Shape"}},
        {u"RD.Query1.Where", {u"NX = [Name] & HN = @RoundHN([House])"}},
        {u"RD.ILQuery.Where", {u"NX = [Name]"}},
        {u"RD.IRQuery.Where", {u"HN = @RoundHN([House])"}},
        {u"RD.IRQuery.MF", {u"House,Table1.House", u"ID,Table1.ID", u"Shape,Table1.Shape"}},
        {u"RD.Val.Table1", {u"Town"}},
        {u"RD.Val.Table1.House", {u"L_HOUSE"}},
        {u"RD.IndexFileName", {home / u"Town.ixs"}},
        {u"RD.WorkspaceString",
         {u"ProgID = vrelTassvirn.ShapefileWorkspaceFactory; Path = " +
          FileSystemPath(ToWide(home.Native())).Text()}},
    };
    for (const auto& each : expected) {
      StringArray values;
      GetPropertyStrings(set.Get(), each.name, &values);
      EXPECT_EQ(each.values, values) << ToUtf8(each.name);
    }
    // SideOffset is not stored at all, so asking for it fails instead of giving an empty value.
    Variant side;
    EXPECT_TRUE(Failed(set->GetProperty(u"SideOffset", side.Out())));

    // The table's name cannot lead out of the folder of styles.
    EXPECT_EQ(S_OK, read(Replaced(kDump, "Name:Lanes", "Name:../Locators/Lanes"), set));
    EXPECT_EQ(u"zone", header.description);
    // No style is called Other, and without MKeyZone the choice falls back from Generic with Zone
    // to Generic.
    EXPECT_EQ(S_OK,
              read(Replaced(Replaced(kDump, "Name:Lanes", "Name:Other"), "MKeyZone:ZIP", ""), set));
    EXPECT_EQ(u"plain", header.description);

    // MTab:4 and Roots:3 point to records that exist but are of another class, while renaming
    // MQuery.9 leaves two references to 9 without a target.
    for (const auto& [from, to] : {std::pair{"V3.1", "V2.1"},
                                   {"IndexType:2", "IndexType:5"},
                                   {"(MQuery.9", "(MQuery.10"},
                                   {"MTab:3", "MTab:4"},
                                   {"Roots:2", "Roots:3"},
                                   {"StanRules:lanes.stn", ""}}) {
      // A new set for each case, because a failed read must not leave a single property behind.
      const ComPtr<IPropertySet> untouched = NewPropertySet();
      int32_t count = 0;
      EXPECT_EQ(E_FAIL, read(Replaced(kDump, from, to), untouched)) << from;
      untouched->Count(&count);
      EXPECT_EQ(0, count);
    }
    // Cuts the dump after 0, 7, 14 and so on bytes. The result is not checked; what counts is that
    // reading each piece comes to an end.
    for (size_t size = 0; size < kDump.size(); size += 7) {
      read(kDump.substr(0, size), NewPropertySet());
    }
  });
}

}  // namespace

}  // namespace Vrel
