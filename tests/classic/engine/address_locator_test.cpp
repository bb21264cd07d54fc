/*
 * Checks the locator by what it asks of its library. A fake library notes each call as text,
 * together with the mode that the locator's properties show at that moment, and the tests compare
 * these notes. The fixture puts the fake in place, configures the locator and then empties the
 * notes, so that a test sees just what it caused itself. Further tests cover missing values, empty
 * answers, the interfaces on offer and copying.
 */
#include "classic/engine/address_locator.h"

#include <gmock/gmock.h>

#include "class_for_test.h"
#include "locator_lib.h"
#include "module/values/field_names.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

// Notes what it is asked, and how it is to match: mode, candidates, kind of input.
class Library final : public TestLocatorLib {
 public:
  // The tests hold no library object, so what it notes and what it is to answer are static. They
  // outlive a test, and the fixture therefore resets all three.
  static inline std::string calls;
  static inline HRESULT result = S_OK;
  static inline int found = 1;

  // One required field whose alias is a different text, and one optional field whose alias differs
  // just in letter case: the tests for aliases and missing values rest on this contrast.
  HRESULT GetAddressInputs(ILocator* locator, IFields** out) override {
    calls += "inputs " + ModeOf(locator) + ";";
    const auto fields = NewFields();
    const auto add = [&](const char16_t* name, const char16_t* alias, bool required) {
      const auto field = NewField(name, kFieldText, 60);
      field->PutAlias(alias);
      field->PutRequired(required ? VARIANT_TRUE : VARIANT_FALSE);
      fields->AddField(field.Get());
    };
    add(u"Street", u"Street or crossing", true);
    add(u"Zone", u"ZONE", false);
    return fields.CopyTo<IFields>(out);
  }
  HRESULT GetOutputFields(ILocator* locator, IFields** out) override {
    calls += "outputs " + ModeOf(locator) + ";";
    const auto fields = NewFields();
    for (const char16_t* name : {u"Status", u"Score", u"Side", u"Ref_ID", u"Shape", u"X"}) {
      fields->AddField(NewField(name, kFieldText).Get());
    }
    return fields.CopyTo<IFields>(out);
  }
  // The values arrive as one array in the order of the input fields. An optional value that was
  // not given still has its place and adds an empty text, hence the two spaces in "find Elm
  // 0/False/0;".
  HRESULT FindCandidates(ILocator* locator, const VARIANT& values, IEnvelope* extent,
                         IArray** out) override {
    calls += "find";
    for (uint32_t i = 0; i < SafeArrayCount(values.parray); ++i) {
      Variant value;
      SafeArrayGetElement(values.parray, i, value.Out());
      calls += " " + ToUtf8(VariantToText(value));
    }
    calls += (extent ? " within " : " ") + ModeOf(locator) + ";";
    // The call is noted before it fails, so that failing calls can be checked for their mode too.
    if (Failed(result)) return result;
    const auto all = NewArray();
    for (int i = 0; i < found; ++i) {
      const auto one = NewPropertySet();
      one->SetProperty(u"Addr_type", Variant(u"i"));
      // The answer carries the minimum score that was in force during the call. Afterwards the
      // locator has its old score again, so a test could not see it otherwise.
      one->SetProperty(u"MinScore", Variant(Property(locator, u"MinimumCandidateScore")));
      all->Add(one.Get());
    }
    return all.CopyTo(out);
  }

  // Gives "-" for a property that is not there, which tells a mode that was taken away from one
  // that is empty or has its default.
  static String Property(IUnknown* locator, const char16_t* name) {
    ComPtr<IPropertySet> set;
    String text;
    QueryFor<ILocatorImpl>(locator)->GetProperties(set.Out());
    GetPropertyAsString(set.Get(), name, &text, u"-");
    return text;
  }

 private:
  static std::string ModeOf(ILocator* locator) {
    return ToUtf8(Property(locator, u"Mode") + u"/" + Property(locator, u"CandidateMode") + u"/" +
                  Property(locator, u"InputAddressType"));
  }
};

class AddressLocatorTest : public testing::Test {
 protected:
  AddressLocatorTest() {
    Library::result = S_OK;
    Library::found = 1;
    // Comes before the notes are emptied, so that anything asked while the locator is set up does
    // not count.
    Configure(u"true");
    Library::calls.clear();
  }
  // A function of its own because ASSERT_EQ returns from where it stands, which a constructor does
  // not allow.
  void Configure(const char16_t* intersections) {
    const auto set = NewPropertySet();
    // The first pair is spelled out to give the list its type; the others in bare braces take it
    // over.
    for (const auto& [name, value] :
         {std::pair(u"CLSID", u"{B5D3AB87-EED1-11D3-9F76-00C04F8ED1C4}"),
          {u"Ref.File", u"a"},
          {u"SupportIntersections", intersections},
          {u"MinimumMatchScore", u"85"},
          {u"MinimumCandidateScore", u"10"},
          {u"WritePercentAlongField", u"False"}}) {
      set->SetProperty(name, Variant(value));
    }
    ASSERT_EQ(S_OK, locator_->SetProperties(set.Get()));
  }
  static ComPtr<IPropertySet> Address(const char16_t* field = u"Street") {
    auto address = NewPropertySet();
    address->SetProperty(field, Variant(u"Elm"));
    return address;
  }
  // Hands the notes over and leaves them empty, so each check covers the calls since the last one.
  static std::string Calls() { return std::exchange(Library::calls, {}); }

  // Declared before the locator: members are made in this order and destroyed in reverse, so the
  // fake is in place for the locator's whole life.
  ClassForTest<Library, kLocalLocatorLibClass> libraries_;
  ComPtr<AddressLocator> locator_ = MakeObject<AddressLocator>();
};

TEST_F(AddressLocatorTest, TellsTheLibraryHowToMatchAndLeavesNoTrace) {
  const auto address = Address();
  ComPtr<IPropertySet> match;
  ComPtr<IArray> found;
  VARIANT_BOOL flag = VARIANT_FALSE;
  AddressLocator* const l = locator_.Get();
  // The three parts of a mode vary independently: the first tells plain, intersection and
  // standardized requests apart, the second is True where several candidates are wanted, and the
  // third tells standardized addresses (1) from standardized intersections (2).
  const struct {
    const char* asked;
    std::function<HRESULT()> call;
  } cases[] = {
      {"find Elm  0/False/0;", [&] { return l->GeocodeAddress(address.Get(), match.Out()); }},
      {"find Elm  0/True/0;", [&] { return l->FindCandidates(address.Get(), found.Out()); }},
      {"find Elm  0/True/0;",
       [&] { return l->FindMatchingCandidates(address.Get(), found.Out()); }},
      {"find Elm  1/False/0;", [&] { return l->DetectIntersection(address.Get(), &flag); }},
      {"find Elm  2/False/1;", [&] { return l->GeocodeStandardized(address.Get(), match.Out()); }},
      {"find Elm  2/True/1;",
       [&] { return l->FindStandardizedCandidates(address.Get(), found.Out()); }},
      {"find Elm  2/False/2;",
       [&] { return l->GeocodeStandardizedIntersection(address.Get(), match.Out()); }},
      {"find Elm  2/True/2;",
       [&] { return l->FindStandardizedIntersections(address.Get(), found.Out()); }},
  };
  // The failing round comes second on purpose: the mode has to be taken back after a failure as
  // well, and the flag, true since the first round, has to become false again.
  for (const HRESULT result : {S_OK, E_ACCESSDENIED}) {
    Library::result = result;
    for (const auto& each : cases) {
      EXPECT_EQ(result, each.call());
      // Just the end is compared, because the first request may ask for the input fields before it
      // searches.
      EXPECT_THAT(Calls(), testing::EndsWith(each.asked));
      for (const char16_t* name : {u"Mode", u"CandidateMode", u"InputAddressType"}) {
        EXPECT_EQ(u"-", Library::Property(l->Identity(), name)) << each.asked;
      }
      EXPECT_EQ(u"10", Library::Property(l->Identity(), u"MinimumCandidateScore")) << each.asked;
    }
    EXPECT_EQ(result == S_OK, flag != 0) << "the type of the answer says so, in any letter case";
  }
  Library::result = S_OK;
  ComPtr<IUnknown> first;
  // Matching candidates have to reach the score for a match: the library sees 85 in place of the
  // 10 that is set for candidates, and the loop above has checked that 10 is back afterwards.
  l->FindMatchingCandidates(address.Get(), found.Out());
  found->Element(0, first.Out());
  Variant score;
  first.As<IPropertySet>()->GetProperty(u"MinScore", score.Out());
  EXPECT_EQ(u"85", ToText(score));
}

TEST_F(AddressLocatorTest, AsksForFieldsOnceUntilASettingChangesThem) {
  ComPtr<IFields> fields;
  // Fetches all three lists and gives the notes. The variable then holds the candidate fields,
  // which came last.
  const auto ask = [&] {
    EXPECT_EQ(S_OK, locator_->GetAddressFields(fields.Out()));
    EXPECT_EQ(S_OK, locator_->GetMatchFields(fields.Out()));
    EXPECT_EQ(S_OK, locator_->GetCandidateFields(fields.Out()));
    return Calls();
  };
  EXPECT_EQ("inputs 0/False/0;outputs 0/False/0;outputs 0/True/1;", ask());
  fields.As<IFieldsEdit>()->AddField(NewField(u"mine", kFieldText).Get());
  EXPECT_EQ("", ask());
  EXPECT_EQ(-1, FindField(fields.Get(), u"mine")) << "callers get copies";
  // This setting changes what is put out and not what is asked for, so the input fields stay as
  // they are, while a new set of properties drops all lists.
  EXPECT_EQ(S_OK, locator_->SetWritePercentAlongField(VARIANT_TRUE));
  EXPECT_EQ("outputs 0/False/0;outputs 0/True/1;", ask());
  Configure(u"true");
  EXPECT_EQ("inputs 0/False/0;outputs 0/False/0;outputs 0/True/1;", ask());

  EXPECT_EQ(S_OK, locator_->GetStandardizedFields(fields.Out()));
  // Zone is left out: its alias is its own name in capitals.
  const StringArray names = ListFieldNames(fields.Get());
  EXPECT_THAT(names, testing::ElementsAre(u"Street")) << "users see those with an alias";
}

TEST_F(AddressLocatorTest, TakesRequiredValuesUnderTheirAliasToo) {
  ComPtr<IPropertySet> match;
  EXPECT_EQ(S_OK, locator_->GeocodeAddress(Address(u"Street or crossing").Get(), match.Out()));
  EXPECT_THAT(Calls(), testing::HasSubstr("find Elm"));
  // Zone alone is not enough, as Street is required. The message names the field by its alias, the
  // name that users see.
  EXPECT_EQ(static_cast<HRESULT>(0x80040204),
            locator_->GeocodeAddress(Address(u"Zone").Get(), match.Out()));
  ComPtr<IErrorInfo> info;
  BString text;
  // Takes the error object of this thread, which the failed call has left there.
  GetErrorInfo(info.Out());
  ASSERT_TRUE(info);
  info->GetDescription(text.Out());
  EXPECT_EQ(u"Missing value for a required locator field 'Street or crossing'.", text.Str());
  VARIANT_BOOL flag;
  // The same incomplete address is no error here: the question whether it is an intersection still
  // gets an answer.
  EXPECT_EQ(S_OK, locator_->DetectIntersection(Address(u"Zone").Get(), &flag));
}

TEST_F(AddressLocatorTest, AnswersWhatWasNotFound) {
  Library::found = 0;
  ComPtr<IPropertySet> match;
  // No candidate still gives a full record: U for unmatched, -1 as the reference, an empty point
  // that is an object and not null, and null for the remaining X. A standardized request succeeds
  // too, but gives no record.
  EXPECT_EQ(S_OK, locator_->GeocodeAddress(Address().Get(), match.Out()));
  ASSERT_TRUE(match);
  Variant value;
  match->GetProperty(u"Status", value.Out());
  EXPECT_EQ(value, Variant(u"U"));
  match->GetProperty(u"Ref_ID", value.Out());
  EXPECT_EQ(value, Variant(-1));
  match->GetProperty(u"Shape", value.Out());
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  ASSERT_TRUE(ObjectOf<IPoint>(value));
  ObjectOf<IPoint>(value)->IsEmpty(&is_empty);
  EXPECT_TRUE(is_empty);
  EXPECT_EQ(S_OK, match->GetProperty(u"X", value.Out()));
  EXPECT_EQ(VT_NULL, value.Kind());
  EXPECT_EQ(S_OK, locator_->GeocodeStandardized(Address().Get(), match.Out()));
  EXPECT_FALSE(match);
}

TEST_F(AddressLocatorTest, ShowsIntersectionsOnlyWhenItKnowsThem) {
  EXPECT_TRUE(QueryFor<IIntersectionGeocoding>(locator_->Identity()));
  EXPECT_FALSE(QueryFor<ISQLPrivilege>(locator_->Identity()));
  // The same object is asked again: which interfaces it shows follows its current settings. A
  // method called directly must then refuse as well.
  Configure(u"false");
  EXPECT_FALSE(QueryFor<IIntersectionGeocoding>(locator_->Identity()));
  EXPECT_FALSE(QueryFor<IAdvancedIntersectionGeocoding>(locator_->Identity()));
  EXPECT_TRUE(QueryFor<IAdvancedGeocoding2>(locator_->Identity()));
  BString connectors;
  EXPECT_EQ(E_UNEXPECTED, locator_->GetIntersectionConnectors(connectors.Out()));
}

TEST_F(AddressLocatorTest, CopiesOtherClassicLocators) {
  locator_->SetName(u"Town");
  ComPtr<IUnknown> clone;
  ASSERT_EQ(S_OK, locator_->Clone(clone.Out()));
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, locator_->IsEqual(clone.Get(), &is_equal));
  EXPECT_TRUE(is_equal);
  ComPtr<IPropertySet> match;
  // Equality alone would not show that the copy works, so it is also made to search.
  EXPECT_EQ(S_OK, clone.As<IAddressGeocoding>()->GeocodeAddress(Address().Get(), match.Out()));

  const auto other = clone.As<ILocatorImpl>();
  other->SetName(u"Village");
  EXPECT_EQ(S_OK, locator_->Assign(clone.Get()));
  BString name;
  locator_->GetName(name.Out());
  EXPECT_EQ(name, u"Village");

  ComPtr<IPropertySet> properties;
  other->GetProperties(properties.Out());
  // The set is the clone's own and not a copy, so this change turns the clone itself into a
  // locator of another class.
  properties->SetProperty(u"CLSID", Variant(u"{DA70B7E3-10B2-42E3-BFF7-6C81355862BC}"));
  // This name would show up in the target if a refused assignment had already copied a part.
  // Village must remain.
  other->SetName(u"Stranger");
  EXPECT_EQ(E_INVALIDARG, locator_->Assign(clone.Get()));
  EXPECT_EQ(E_INVALIDARG, locator_->Assign(NewPropertySet().Get()));
  locator_->GetName(name.Out());
  EXPECT_EQ(name, u"Village");
}

}  // namespace

}  // namespace Vrel
