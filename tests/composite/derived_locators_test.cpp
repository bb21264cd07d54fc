// What batches and derived locators ask of the composite.
#include "composite/composite_test.h"

namespace Vrel {

namespace {

class Derived final : public CompositeLocator {
 public:
  using CompositeLocator::AddTimingInfo;
  using CompositeLocator::distance_reference_;
  using CompositeLocator::SetCandidateDistance;

  std::string For(const char16_t* participant, const char16_t* address_fields) {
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
  locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  for (const char16_t* given : {u"addr", u"addr,,,"}) {
    EXPECT_EQ(locator->For(u"Streets", given), "addr");
    EXPECT_EQ(locator->For(u"Codes", given), "addr");
  }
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

TEST_F(CompositeTest, TimesAndDistancesAreWrittenForDerivedLocators) {
  const ComPtr<IPropertySet> definition = Definition({u"Points"});
  definition->SetProperty(u"DefaultPath", Variant(folder / u""));
  const auto locator = MakeObject<Derived>();
  ASSERT_EQ(locator->SetProperties(definition.Get()), S_OK);
  ASSERT_EQ(locator->CheckLocatorValid(), S_OK);

  const ComPtr<IPropertySet> answer = NewPropertySet();
  const ComPtr<IArray> answers = NewArray();
  answers->Add(answer.Get());
  const int64_t times[] = {40, 10, 30};
  EXPECT_EQ(locator->AddTimingInfo(times, answers.Get()), S_OK);
  EXPECT_EQ(Show(answer.Get()), "");
  locator->SetOutputTimingInfo(VARIANT_TRUE);
  EXPECT_EQ(locator->AddTimingInfo(times, answers.Get()), S_OK);
  EXPECT_EQ(Show(answer.Get()), "_ElapsedTime1=10;_ElapsedTime2=30;_TotalTime=40");

  const ComPtr<IPoint> location = NewPoint(1113194.908, 0, u"EPSG:3857");
  ASSERT_EQ(locator->SetCandidateDistance(
                NewSet({{u"location", Variant(location)}, {u"distance", Variant(1000)}}).Get()),
            S_OK);
  double x = 0, y = 0;
  locator->distance_reference_.location.As<IPoint>()->GetXY(&x, &y);
  EXPECT_NEAR(x, 10, 1e-6);
  EXPECT_NEAR(locator->distance_reference_.distance, 0.0089932, 1e-7);
  EXPECT_NEAR(locator->distance_reference_.hundred_meters, 0.00089932, 1e-8);
  ASSERT_EQ(locator->SetCandidateDistance(NewPropertySet().Get()), S_OK);
  EXPECT_FALSE(locator->distance_reference_.location);
}

}  // namespace

}  // namespace Vrel
