/*
 * Tests a geoprocessing value that holds a locator style with its reference tables. NewStyle fills
 * a model by setters, OldBytes writes the same content by hand as a stream of version 1 to 4, and
 * Differences names whatever departs from the model, so an empty text means equal. The style read
 * from the last stream is then saved, cloned and sent through XML, and the results are checked
 * against the model. Older streams lack some parts, so Differences takes the version and expects
 * the defaults in their place.
 */
#include "classic/integration/gp_address_locator_style.h"

#include "classic/integration/value_streams.h"
#include "module/values/variants.h"
#include "platform/data/store_fixture.h"
#include "platform/geoprocessing/catalog_filters.h"

namespace Vrel {

namespace {

const ComPtr<IFields> kStreetFields =
    MakeFields({{u"ID", kFieldIdentifier}, {u"Street name", kFieldText}});

// Each call makes a new element, so comparisons with it have to go by content and not by identity.
ComPtr<IDataElement> NewTable(const char16_t* name) {
  const auto table = CreateObject<IDataElement>(kTableElementClass);
  table->PutName(name);
  return table;
}

ComPtr<GPAddressLocatorStyle> NewStyle() {
  auto style = MakeObject<GPAddressLocatorStyle>();
  const ComPtr<IArray> filters = NewArray();
  filters->Add(NewClassIdentifier(kFeatureClassFilterClass).Get());
  // This identifier leads to no filter. Two go in, and Differences expects
  // CreateReferenceDataFilters to come back with one.
  filters->Add(NewClassIdentifier(GUID{1, 2, 3, {}}).Get());
  // No library is there, so this finds no style, and all that follows is the test's.
  style->SetAsText(u"Two tables", nullptr);
  style->SetStandardizeFields(MakeFields({{u"House", kFieldText}}).Get());
  style->SetAddressFields(MakeFields({{u"Street", kFieldText}}).Get());
  style->SetMatchFields(MakeFields({{u"Status", kFieldText}}).Get());
  style->SetDefaultInputFieldName(u"Street", Variant(u"Address"));
  // The count comes before the calls that take an index, because an index outside it is not known.
  // SetAsText has to come earlier still, since it sets the count back to 0.
  style->SetReferenceDataTableCount(2);
  style->SetReferenceDataTableName(0, u"Streets");
  style->SetReferenceDataFilters(0, filters.Get());
  style->SetReferenceDataFields(0, kStreetFields.Get());
  // The first index is the table, the second the field in kStreetFields. Field 0 is left without a
  // name, and Differences expects an empty value for it.
  style->SetDefaultFieldName(0, 1, StringArrayToSafeArray({u"NAME", u"STREET"}));
  // Tables are found by name without regard to case: it is set as "Streets", mapped as "STREETS"
  // and read back as "streets".
  style->SetMappedTable(u"STREETS", NewTable(u"Roads").Get());
  style->SetReferenceDataTableName(1, u"Names");
  // Only the second table is made optional. The first is never set and has to be required by
  // default.
  style->SetRequired(1, VARIANT_FALSE);
  style->SetSupportsPNAT(VARIANT_TRUE);
  style->SetDefaultAliasFieldNames(Variant(u"Alias"));
  style->SetAliasTable(NewTable(u"Places").Get());
  return style;
}

// What differs from the style above; `version` is that of a stream.
std::string Differences(GPAddressLocatorStyle& style, int version = 4) {
  std::string found;
  const auto expect = [&](const char* what, bool same) {
    if (!same) found += std::string(what) + " ";
  };
  const auto same_fields = [](HRESULT hr, const ComPtr<IFields>& fields, const char16_t* name) {
    return hr == S_OK && FindField(fields.Get(), name) == 0;
  };
  BString name;
  ComPtr<IFields> fields;
  ComPtr<IArray> filters;
  ComPtr<IUnknown> table;
  Variant names;
  VARIANT_BOOL flag;
  int32_t count = 0;
  style.GetAsText(name.Out());
  expect("text", name == u"Two tables");
  HRESULT hr = style.GetStandardizeFields(fields.Out());
  expect("standardize", same_fields(hr, fields, u"House"));
  hr = style.GetAddressFields(fields.Out());
  expect("address", same_fields(hr, fields, u"Street"));
  hr = style.GetMatchFields(fields.Out());
  expect("match", same_fields(hr, fields, u"Status"));
  style.GetDefaultInputFieldName(u"Street", names.Out());
  // Default input names came with version 2. A stream of version 1 leaves an empty value.
  expect("inputs", names == (version < 2 ? Variant() : Variant(u"Address")));

  style.GetReferenceDataTableCount(&count);
  expect("count", count == 2);
  style.GetReferenceDataTableName(0, name.Out());
  expect("role", name == u"Streets");
  style.GetReferenceDataTableName(1, name.Out());
  expect("role 2", name == u"Names");
  hr = style.CreateReferenceDataFilters(0, filters.Out());
  // Version 1 counts its filters but does not hold them, so none can be made and the call fails,
  // as it does for the second table, which has none in any version.
  expect("filters", version < 2 ? hr == E_FAIL : CountOf(filters.Get()) == 1);
  expect("filters 2", style.GetReferenceDataFilters(1, filters.Out()) == E_FAIL);
  style.GetReferenceDataFields(0, fields.Out());
  expect("fields", SameContent(fields.Get(), kStreetFields.Get()));
  style.GetDefaultFieldName(0, 0, names.Out());
  expect("name", names == Variant());
  style.GetDefaultFieldName(0, 1, names.Out());
  expect("names", names == StringArrayToSafeArray({u"NAME", u"STREET"}));
  style.GetMappedTable(u"streets", table.Out());
  expect("table", SameContent(table.Get(), NewTable(u"Roads").Get()));
  expect("table 2", style.GetMappedTable(u"Names", table.Out()) == E_FAIL);
  style.GetRequired(0, &flag);
  expect("required", flag != 0);
  style.GetRequired(1, &flag);
  // The flag is stored from version 4 on. Before that a table that was written as optional comes
  // back as required.
  expect("optional", (flag != 0) == (version < 4));

  style.GetSupportsPNAT(&flag);
  expect("aliases", (flag != 0) == (version >= 3));
  // Streams before version 3 end without the alias parts, so there is nothing more to compare.
  if (version < 3) return found;
  style.GetDefaultAliasFieldNames(names.Out());
  expect("alias", names == Variant(u"Alias"));
  style.GetAliasTable(table.Out());
  expect("places", SameContent(table.Get(), NewTable(u"Places").Get()));
  return found;
}

// Values are written whole once a style was read, which takes the library. So the first stream is
// made here, as each version wrote it.
struct OldBytes {
  // The order of the writes is the format itself: moving one shifts all that follows. The stream
  // and the list of counts are ready before this body runs, although they are declared below it.
  explicit OldBytes(int version) {
    IStream* to = stream.Get();
    const auto count = [&](int32_t number) {
      // The length before the write is the offset of the count in the finished bytes. The first
      // three are those of the tables, and of the filters and default names of the first table.
      counts.push_back(BytesOf(to).size());
      SaveNumber(to, number);
    };
    SaveNumber(to, static_cast<int16_t>(version));
    SaveNumber<int16_t>(to, 1);
    WriteString(to, u"Two tables");
    WriteString(to, u"");
    SaveNumber<VARIANT_BOOL>(to, VARIANT_TRUE);
    for (const char16_t* field : {u"House", u"Street", u"Status"}) {
      SaveObject(to, MakeFields({{field, kFieldText}}).Get(), false);
    }
    count(2);
    for (const bool is_first : {true, false}) {
      WriteString(to, is_first ? u"Streets" : u"Names");
      if (version >= 4) SaveNumber<VARIANT_BOOL>(to, is_first ? VARIANT_TRUE : VARIANT_FALSE);
      count(is_first ? 2 : 0);
      // In version 1 the count of 2 above stays, but no filter follows it.
      if (is_first && version >= 2) {
        SaveObject(to, NewClassIdentifier(kFeatureClassFilterClass).Get(), false);
        SaveObject(to, NewClassIdentifier(GUID{1, 2, 3, {}}).Get(), false);
      }
      count(is_first ? 2 : 0);
      SaveObject(to, is_first ? kStreetFields.Get() : nullptr, false);
      if (is_first) {
        // One value for each of the two fields: nothing for ID, and two candidates for the street
        // name.
        SaveVariant(to, Variant());
        SaveVariant(to, StringArrayToSafeArray({u"NAME", u"STREET"}));
      }
      SaveObject(to, is_first ? NewTable(u"Roads").Get() : nullptr, false);
    }
    if (version == 1) SaveNumber<uint8_t>(to, 0);
    if (version >= 2) {
      const auto names = NewPropertySet();
      names->SetProperty(u"Street", Variant(u"Address"));
      SaveObject(to, names.Get(), false);
    }
    if (version >= 3) {
      SaveNumber<VARIANT_BOOL>(to, VARIANT_TRUE);
      SaveVariant(to, Variant(u"Alias"));
      SaveObject(to, NewTable(u"Places").Get(), false);
    }
  }
  const ComPtr<IStream> stream = NewMemoryStream();
  std::vector<size_t> counts;
};

TEST(GPAddressLocatorStyle, StreamsOfAllVersions) {
  // The same object takes all four streams, so each load has to replace what the one before left.
  // After the loop it holds version 4, on which the checks below rely.
  const auto style = MakeObject<GPAddressLocatorStyle>();
  for (int version = 1; version <= 4; ++version) {
    const OldBytes old(version);
    const std::string bytes = BytesOf(old.stream.Get());
    ASSERT_EQ(S_OK, LoadInto(*style, bytes)) << version;
    EXPECT_EQ("", Differences(*style, version)) << version;
    // The filters of version 1 are counted and not there.
    if (version == 1) continue;
    // The offsets point at the three counts, where a wrong number would make the reader expect
    // more or fewer parts than there are.
    ExpectCleanFailures(*style, bytes, {old.counts[0], old.counts[1], old.counts[2]});
  }
  // Without a version the style writes version 4, and byte for byte what was written by hand.
  EXPECT_TRUE(BytesOf(OldBytes(4).stream.Get()) == Saved(*style));
  // A stream opens with its version as a 16-bit number, low byte first, so the first byte tells
  // which one was written.
  EXPECT_EQ(3, Saved(*style, 3)[0]);
  ComPtr<IUnknown> copy;
  ASSERT_EQ(S_OK, style->Clone(copy.Out()));
  EXPECT_EQ("", Differences(*GPAddressLocatorStyle::From(copy.Get())));
  EXPECT_TRUE(AreEqual(style.Get(), copy.Get()));

  const auto read = MakeObject<GPAddressLocatorStyle>();
  ASSERT_EQ(S_OK, ThroughXml(*style, u"9", read.Get()));
  EXPECT_EQ("", Differences(*read));
  const auto rename = [](const char16_t* from, const char16_t* to) {
    return [=](String* text) { ReplaceAll(text, from, to); };
  };
  // A mapped table is also read under the element name AddressTable.
  EXPECT_EQ(S_OK,
            ThroughXml(*style, u"9", read.Get(), nullptr, rename(u"MappedTable", u"AddressTable")));
  EXPECT_EQ("", Differences(*read));
  // The path has no such second name: without it the reading fails.
  EXPECT_EQ(E_FAIL, ThroughXml(*style, u"9", read.Get(), nullptr, rename(u"Path", u"Way")));
}

TEST(GPAddressLocatorStyle, TextsAndRoles) {
  const auto style = NewStyle();
  EXPECT_EQ("", Differences(*style));
  // The name is what follows the last slash or backslash. In "/data/town.rul/Streets" the file is
  // dropped along with its folder, and a text without a separator is its own name.
  const struct {
    const char16_t *text, *name;
  } cases[] = {{u"C:\\Styles\\US Streets", u"US Streets"},
               {u"/data/town.rul/Streets", u"Streets"},
               {u"Streets", u"Streets"},
               {u"", u""}};
  for (const auto& each : cases) {
    BString text, name;
    ComPtr<IGPMessages> messages;
    int32_t count = -1;
    ASSERT_EQ(S_OK, style->SetAsText(each.text, messages.Out()));
    EXPECT_TRUE(messages);
    style->GetAsText(text.Out());
    style->GetStyleName(name.Out());
    EXPECT_EQ(text, each.text);
    EXPECT_EQ(name, each.name);
    // The style enters the first pass with the two tables of NewStyle, and a text that finds no
    // style must still clear them. Starting from -1 shows that the count was written.
    style->GetReferenceDataTableCount(&count);
    EXPECT_EQ(0, count) << "of the style before";
  }
  // An empty value, and one that never read its style.
  const auto read = MakeObject<GPAddressLocatorStyle>();
  EXPECT_EQ(S_OK, ThroughXml(*style, u"9", read.Get()));
  // This sets the name without any attempt to read the style, unlike SetAsText.
  style->SetStyleName(u"Unread");
  EXPECT_EQ(S_OK, ThroughXml(*style, u"9", read.Get()));
  EXPECT_TRUE(AreEqual(style.Get(), read->Identity()));

  EXPECT_EQ(E_INVALIDARG, style->SetReferenceDataTableCount(-1));
  EXPECT_EQ(S_OK, style->SetReferenceDataTableCount(1));
  EXPECT_EQ(E_INVALIDARG, style->SetReferenceDataTableCount(INT32_MAX));
  BString name;
  Variant names;
  // With a count of 1 only index 0 is valid, and these are its two neighbours.
  for (const int32_t index : {-1, 1}) {
    EXPECT_EQ(E_UNEXPECTED, style->GetReferenceDataTableName(index, name.Out()));
    EXPECT_EQ(E_UNEXPECTED, style->GetDefaultFieldName(0, index, names.Out()));
  }
  EXPECT_EQ(E_UNEXPECTED, style->SetMappedTable(u"Streets", nullptr));
}

}  // namespace

}  // namespace Vrel
