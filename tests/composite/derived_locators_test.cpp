// What batches ask of the composite.
#include "composite/composite_test.h"

namespace Vrel {

namespace {

// Opens up what CompositeLocator keeps for itself, so that the mapping of columns can be checked
// without running a table.
class Derived final : public CompositeLocator {
 public:
  std::string For(const char16_t* participant, const char16_t* address_fields) {
    // The participants have to be open before they can be looked up. The index isn't checked, so
    // the name must be one from the definition.
    EXPECT_EQ(EnsureInitialized(), S_OK);
    const int32_t at = FindLocatorIndexByName(Current().participants, participant);
    return ToUtf8(
        MapParticipantInputFields(*Current().participants[at], ReadInputColumns(address_fields)));
  }
};

TEST_F(CompositeTest, EachParticipantGetsTheColumnsOfItsOwnFields) {
  At(u"Streets").fields = {u"A", u"B", u"C", u"D"};
  At(u"Codes").fields = {u"Postal"};
  const StringArray fields = {u"Street", u"City", u"State", u"ZIP"};
  // Starts from the usual definition, then gives the composite four fields. Streets takes all of
  // them, Codes only ZIP.
  const auto define = [&] {
    ComPtr<IPropertySet> definition = Definition({u"Streets", u"Codes"});
    SetFields(definition.Get(), fields);
    definition->SetProperty(u"CL.Streets.Input", StringArrayToSafeArray(fields));
    definition->SetProperty(u"CL.Codes.Input", Variant(u"ZIP"));
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    return definition;
  };
  ComPtr<IPropertySet> definition = define();
  auto locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  // Columns go by position. "addr,,st,zip" leaves City blank, and Codes gets just the fourth,
  // "zip". Missing columns are filled up with blanks, as in "addr,town", but a single column goes
  // to both participants unchanged.
  const struct {
    const char16_t* given;
    const char *streets, *codes;
  } of_fields[] = {
      {u"addr,,st,zip", "addr,,st,zip", "zip"},
      {u"addr,town,,", "addr,town,,", ""},
      {u"addr,town", "addr,town,,", ""},
      {u"addr", "addr", "addr"},  // a whole address
      {u"Street,City,State,ZIP", "Street,City,State,ZIP", "ZIP"},
  };
  for (const auto& each : of_fields) {
    EXPECT_EQ(locator->For(u"Streets", each.given), each.streets);
    EXPECT_EQ(locator->For(u"Codes", each.given), each.codes) << ToUtf8(each.given);
  }

  At(u"Streets").single_line = u"Line";
  // A new object each time, because the participants of the old one are already open.
  locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  for (const char16_t* given : {u"addr", u"addr,,,"}) {
    EXPECT_EQ(locator->For(u"Streets", given), "addr");
    EXPECT_EQ(locator->For(u"Codes", given), "addr");
  }
  // With a whole-address field in the composite, a fifth column follows the four. In ",,,,any
  // name" only that one is given; in ",,,zip,any name" Codes prefers its own column.
  for (const char16_t* key : {u"", u"Alias", u"Names"}) {
    definition->SetProperty((u"SingleLineField" + String(key)).c_str(), Variant(u"Whole"));
  }
  definition->SetProperty(u"SingleLineFieldSize", Variant(200));
  locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  EXPECT_EQ(locator->For(u"Streets", u",,,,any name"), ",,,,any name");
  EXPECT_EQ(locator->For(u"Codes", u",,,,any name"), "any name");
  EXPECT_EQ(locator->For(u"Codes", u",,,zip,any name"), "zip");
  // A classic locator has no field of its own for it.
  At(u"Streets").single_line = nullptr;
  locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  EXPECT_EQ(locator->For(u"Streets", u",,,,any name"), "any name,,,");
}

}  // namespace

}  // namespace Vrel
