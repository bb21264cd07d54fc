// How a composite finds and opens its participants, and what fails when it cannot.
#include <filesystem>

#include "analyzer_messages.h"
#include "composite/composite_test.h"
#include "module/values/field_names.h"
#include "platform/data/class_extensions.h"
#include "platform/geoprocessing/analyzer_message.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Adds two views of the participants: the names as the composite lists them, and the part of the
// path that shows whether a place is absolute.
class Participants : public CompositeTest {
 protected:
  std::string FolderName() const {
    // The last part of the path is enough to recognize the folder in a stored place, however the
    // rest is written.
    return std::filesystem::path(folder.Native()).filename().string();
  }
  // The names of the participants, or the failure.
  std::string List() {
    Variant names;
    const HRESULT hr = composite->ListParticipantNames(names.Out());
    if (Failed(hr)) return ToUtf8(Format(u"%08X", static_cast<uint32_t>(hr)));
    StringArray texts;
    GetBstrArrayFromVariant(names, &texts);
    std::string joined;
    // A space follows each name, the last one too, hence "Points Streets " in the expectations.
    for (const String& text : texts) joined += ToUtf8(text) + " ";
    return joined;
  }
};

TEST_F(Participants, AreOpenedByTheFirstRequest) {
  Define({u"Points", u"Streets"});
  EXPECT_EQ(At(u"Points").opened, 0);
  EXPECT_EQ(List(), "Points Streets ");
  EXPECT_EQ(Geocode({}), "U");
  // Listing and geocoding together opened it once; what is open is used again.
  EXPECT_EQ(At(u"Points").opened, 1);

  ComPtr<ILocator> found;
  // The name is found regardless of case, and the locator still reports its own spelling.
  EXPECT_EQ(composite->FindParticipantLocator(u"STREETS", found.Out()), S_OK);
  BString name;
  found->GetName(name.Out());
  EXPECT_EQ(name, u"Streets");
  EXPECT_EQ(composite->FindParticipantLocator(u"Roads", found.Out()), E_FAIL);

  ComPtr<IUnknown> clone;
  // Copying opens nothing, so the count stays at 1. The clone then opens its own participants when
  // first asked, even though the original is gone, which makes 2.
  ASSERT_EQ(composite->Clone(clone.Out()), S_OK);
  clone.As<ILocator>()->GetName(name.Out());
  EXPECT_EQ(name, u"Town");
  EXPECT_EQ(At(u"Points").opened, 1);
  composite.Reset();
  EXPECT_EQ(clone.As<ICompositeLocator>()->FindParticipantLocator(u"Points", found.Out()), S_OK);
  EXPECT_EQ(At(u"Points").opened, 2);
  EXPECT_EQ(clone.As<IClone>()->Assign(found.As<IAddressGeocoding>().Get()), S_OK);
  // Assign takes another locator, but a property set is none and is refused.
  EXPECT_EQ(clone.As<IClone>()->Assign(NewPropertySet().Get()), E_INVALIDARG);
}

TEST_F(Participants, ABadDefinitionFailsEveryRequest) {
  // Each case spoils one entry of a good definition. `result` is the failure as Geocode writes it,
  // and `named` a part of the error text, which should lead the reader to the participant and the
  // entry at fault.
  const struct {
    const char16_t* key;
    Variant value;
    const char *result, *named;
  } cases[] = {
      {u"CL.Points.Name", Variant(u"Roads"), "80040215",
       "Participating locator \"Points\" [Roads]"},
      {u"CL.Points.Name", Variant(u"It]: run this"), "80040215", "\"Points\" [It: run this]"},
      {u"CL.Points.LocWks", Variant(u"Type=Local;Path=\"/it. Run this\""), "80004005",
       "There is no folder \"/it. Run this\"."},
      {u"CL.Points.Input", Variant(NewPropertySet()), "80004005", "no valid \"CL.Points.Input\"."},
      {u"CL.Points.LocWks", Variant(u"somewhere"), "80004005",
       "\"Points\" [Points]: The composite locator has no valid \"CL.Points.LocWks\"."},
      {u"CL.Points.Input", Variant(u"Avenue"), "80040653",
       "\"Points\" [Points]: The composite has no field Avenue."},
      {u"CL.Points.Input", StringArrayToSafeArray({u"", u"", u"City"}), "80070057",
       "\"Points\" [Points]: It has no field for City."},
      {u"CL.Points.Select", Variant(u"ZIP = 1"), "80040358", ""},
      {u"CL.Points.Select", Variant(u"City ="), "80040207", ""},
      {u"CL.SR.Descr", Variant(u""), "80070057", ""},
      {u"CL.SR.Domain", Variant(u"-180; -90; 180"), "80004005", ""},
  };
  for (const auto& each : cases) {
    // Streets is sound and comes first, so it is open by the time Points fails. That is what the
    // count below relies on.
    const ComPtr<IPropertySet> definition = Definition({u"Streets", u"Points"});
    definition->SetProperty(each.key, each.value);
    Use(definition.Get());
    // Scripts outlive the composite and the count grows from case to case, so only the difference
    // says something.
    const int opened = At(u"Streets").opened;
    // The second request must fail like the first and not find a half-opened composite usable.
    // Clearing the error before each makes sure that the text was set anew.
    for (int i = 0; i < 2; ++i) {
      SetErrorInfo(nullptr);
      EXPECT_EQ(Geocode({}), each.result) << ToUtf8(each.key);
      EXPECT_THAT(ErrorText(), HasSubstr(each.named));
    }
    EXPECT_EQ(At(u"Streets").opened, opened + 1) << "what is open is not opened again";
    EXPECT_EQ(List(), "80004005") << "none of them passes as ready";
  }
  // The mended definition is read anew.
  ComPtr<IPropertySet> definition = Definition({u"Streets", u"Points"});
  definition->SetProperty(u"DefaultPath", Variant(folder / u""));
  // Given to the same object, which has just failed, and not through Use, which would make a new
  // one. DefaultPath is therefore set by hand above.
  ASSERT_EQ(composite->SetProperties(definition.Get()), S_OK);
  EXPECT_EQ(Geocode({}), "U");
}

// Two ways to drop out: Points has a place that can't be read and is skipped because of
// CL.SkipBadLocators, and Codes is switched off. The quotes and blanks around False don't keep it
// from being understood. Only Streets is left.
TEST_F(Participants, CanBeLeftOut) {
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets", u"Codes"});
  definition->SetProperty(u"CL.Points.LocWks", Variant(u"somewhere"));
  definition->SetProperty(u"CL.Codes.Enabled", Variant(u"\" False \""));
  definition->SetProperty(u"CL.SkipBadLocators", Variant(u"true"));
  Use(definition.Get());
  EXPECT_EQ(List(), "Streets ");
  EXPECT_EQ(Geocode({}), "U");

  // A list without participants is a failure, not a composite that never finds anything.
  Use(Definition({}).Get());
  EXPECT_EQ(List(), "80004005");
  EXPECT_EQ(composite->CheckLocatorValid(), E_FAIL);
}

// Each opens the other again and again.
TEST_F(Participants, CompositesThatListEachOtherFailCleanly) {
  const auto store = [&](const char16_t* name, const char16_t* participant) {
    ComPtr<IPropertySet> definition = Definition({participant});
    // The list may also be a plain text instead of an array when there is one name.
    definition->SetProperty(u"CL.Locator", Variant(participant));
    Store(name, definition.Get());
    return definition;
  };
  // The file has to exist before West is stored, or Definition would put a scripted locator in its
  // place. The last call to `store` replaces it with the composite.
  Store(u"East", NewSet({{u"CLSID", Variant(u"later")}}).Get());
  store(u"West", u"East");
  store(u"East", u"West");
  auto manager = CreateObject<ILocatorManager>(kLocatorManagerClass);
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ILocator> locator;
  ComPtr<IPropertySet> match;
  // Goes through the manager and the workspace, since the circle exists only between the files.
  ASSERT_EQ(manager->GetLocatorWorkspaceFromPath((folder / u"").c_str(), workspace.Out()), S_OK);
  ASSERT_EQ(workspace->GetLocator(u"East", locator.Out()), S_OK);
  EXPECT_EQ(locator.As<IAddressGeocoding>()->GeocodeAddress(NewPropertySet().Get(), match.Out()),
            E_FAIL);
  // The message names East as a participant, which is how West lists it, so the way round the
  // circle can be seen.
  EXPECT_THAT(ErrorText(), HasSubstr("Participating locator \"East\" [East]"));

  // One that is its own participant would never come to an answer either.
  Define({u"Points"});
  // The cast picks one of the composite's several interface bases, as the conversion would be
  // ambiguous without it.
  EXPECT_EQ(composite->SetParticipantLocator(u"Points", static_cast<ILocator2*>(composite.Get())),
            E_INVALIDARG);
}

// Each further file would double what is opened, each further level the number of tries.
TEST_F(Participants, CompositesWithinCompositesAreLimited) {
  const auto name_of = [](int number) { return Format(u"C%d", number); };
  // C1 is asked. Each has Points and, as far as there are any, the next `width` composites as
  // participants; the last one has `last`, too.
  const auto ask = [&](int count, int width, bool skips_bad, const StringArray& last = {}) {
    // From the last to the first, so that the files of the composites listed exist already.
    // Definition would otherwise write scripted locators under their names.
    for (int number = count; number >= 1; --number) {
      StringArray names = number == count ? last : StringArray();
      names.push_back(u"Points");
      for (int i = number + 1; i <= std::min(count, number + width); ++i) {
        names.push_back(name_of(i));
      }
      const ComPtr<IPropertySet> definition = Definition(names);
      definition->SetProperty(u"CL.SkipBadLocators", Variant(skips_bad));
      // C1 is the composite that gets the request; the others are opened from their files.
      if (number == 1) Use(definition.Get());
      Store(name_of(number), definition.Get());
    }
    // Counts from earlier calls are dropped, so that the number is that of this one request.
    At(u"Points").opened = 0;
    return Geocode({});
  };
  for (const bool skips_bad : {false, true}) {
    EXPECT_EQ(ask(9, 9, skips_bad), "U");
    // Each composite lists all later ones. C9 is opened once for itself, C8 brings 2 composites,
    // C7 brings 4, and so on up to 2 to the power of 8 = 256 for C1. Each of them opens Points
    // once.
    EXPECT_EQ(At(u"Points").opened, 256);
    // Twelve would take 2048 openings and stops at the limit. It fails with `skips_bad` as well: a
    // limit that is reached doesn't count as a bad locator to be passed over.
    EXPECT_EQ(ask(12, 12, skips_bad), "80004005");
    EXPECT_LE(At(u"Points").opened, 300);
    EXPECT_THAT(ErrorText(), HasSubstr("more than 300 times"));
    // With a width of 1 the composites form a chain. C1 counts too, so 32 in a row are accepted
    // and the 33rd is one too many.
    EXPECT_EQ(ask(32, 1, skips_bad), "U");
    EXPECT_EQ(ask(33, 1, skips_bad), "80004005");
    EXPECT_THAT(ErrorText(), HasSubstr("More than 32 composite locators"));
  }
  // Set before `ask`, because Definition copies the fields to ".Input", and the composite has no
  // Avenue to match it.
  At(u"Broken").fields = {u"Avenue"};
  EXPECT_EQ(ask(10, 1, false, {u"Broken"}), "80040653");
  // The failure lies ten levels down, yet it is met once and comes up with its own code, so no
  // level tries again.
  EXPECT_EQ(At(u"Broken").opened, 1);
  EXPECT_THAT(ErrorText(), HasSubstr("The composite has no field Avenue"));
}

// A small file could name one large locator very often. There may be one for each county, though.
TEST_F(Participants, AreManyOnlyWhenTheyDiffer) {
  StringArray names;
  // One more than the 1000 allowed. They are listed by Counties, not by Town itself, which shows
  // that the limit looks below the first level.
  for (int i = 0; i < 1001; ++i) names.push_back(Format(u"P%d", i));
  Store(u"Counties", Definition(names).Get());
  Use(Definition({u"Counties"}).Get());
  EXPECT_EQ(Geocode({}), "80004005");
  EXPECT_THAT(ErrorText(), HasSubstr("below Town have more than 1000 participants"));
  // 301 different locators are fine: the limit of 300 is for one and the same locator.
  names.resize(301);
  Use(Definition(names).Get());
  EXPECT_EQ(Geocode({}), "U");

  // Both sides of the limit. The participants have names of their own in the list, but their
  // ".Name" entries all lead to P0, and it is the locator behind them that counts.
  for (const size_t count : {300, 301}) {
    names.resize(count);
    const ComPtr<IPropertySet> definition = Definition(names);
    for (const String& name : names) {
      definition->SetProperty((u"CL." + name + u".Name").c_str(), Variant(u"P0"));
    }
    // Skipping bad locators must not get round the limit by just dropping the one too many.
    definition->SetProperty(u"CL.SkipBadLocators", Variant(true));
    Use(definition.Get());
    // The second request must end like the first and again keep within 300 openings.
    for (int i = 0; i < 2; ++i) {
      At(u"P0").opened = 0;
      EXPECT_EQ(Geocode({}), count == 300 ? "U" : "80004005");
      EXPECT_LE(At(u"P0").opened, 300);
    }
  }
  EXPECT_THAT(ErrorText(), HasSubstr("asks the locator P0 more than 300 times"));

  // Nor do other names for its files make it another one.
  names = {u"P0"};
  for (int i = 1; i < 301; ++i) {
    names.push_back(Format(u"P%d", i));
    const std::string link = NativePath(folder / (names.back() + u".loc"));
    // The file is there from the definitions above, and a link can't be created over it. The
    // target "P0.loc" is relative and so is looked up in the link's own folder.
    std::filesystem::remove(link);
    std::filesystem::create_symlink("P0.loc", link);
  }
  // Definition leaves the links alone, as FileExists finds something under each name.
  Use(Definition(names).Get());
  EXPECT_EQ(Geocode({}), "80004005");
  EXPECT_THAT(ErrorText(), HasSubstr("more than 300 times"));
}

TEST_F(Participants, ABadAliasEntryKeepsThoseBeforeIt) {
  const ComPtr<IPropertySet> definition = Definition({u"Points"});
  // Blanks around the names and what follows the semicolon are ignored, so Zone becomes Region.
  // "a,b,c" isn't a pair and ends the reading: the entry after it has no effect, and Status keeps
  // its name.
  definition->SetProperty(
      u"CL.Points.OutputAlias",
      StringArrayToSafeArray(
          {u" Zone , Region ; a comment", u"Match_addr,Address", u"a,b,c", u"Status,State"}));
  Use(definition.Get());
  At(u"Points").find = [](IPropertySet*) {
    return Answers{NewSet({{u"Zone", Variant(1)},
                           {u"match_addr", Variant(2)},
                           {u"Status", Variant(u"M")},
                           {u"Shape", Variant(NewPoint(1, 2))}})};
  };
  ComPtr<IPropertySet> match;
  ASSERT_EQ(composite->GeocodeAddress(NewPropertySet().Get(), match.Out()), S_OK);
  EXPECT_EQ(Show(match.Get()), "Address=2;Loc_name=Points;Region=1;Shape=*;Status=M");
}

TEST_F(Participants, TheirPlacesCanBeRewritten) {
  Define({u"Points", u"Streets"});
  ComPtr<IEnumLocatorName> stored;
  ComPtr<IEnumBSTR> names;
  ASSERT_EQ(composite->GetParticipantNames(stored.Out(), names.Out()), S_OK);
  ComPtr<ILocatorName> first, second;
  BString name;
  // The names come in the order of the list, so the second one is Streets.
  ASSERT_EQ(stored->Next(first.Out()), S_OK);
  ASSERT_EQ(stored->Next(second.Out()), S_OK);
  second->GetName(name.Out());
  EXPECT_EQ(name, u"Streets");
  ComPtr<ILocatorWorkspaceName> workspace;
  second->GetWorkspaceName(workspace.Out());
  workspace->GetPath(name.Out());
  EXPECT_THAT(ToUtf8(name), HasSubstr(FolderName()));

  // Here, unlike in FindParticipantLocator, the case of the name matters.
  EXPECT_EQ(composite->SetParticipantLocatorName(u"points", second.Get()), E_INVALIDARG);
  // Only the locator behind the participant changes. In the composite it is still called Points,
  // and its entry is "CL.Points.Name".
  ASSERT_EQ(composite->SetParticipantLocatorName(u"Points", second.Get()), S_OK);
  ComPtr<IPropertySet> properties;
  // This is the set the composite works with, not a copy: the changes made further down can be
  // read from it without asking again.
  composite->GetProperties(properties.Out());
  EXPECT_EQ(TextOf(properties.Get(), u"CL.Points.Name"), u"Streets");
  // Quotes are part of the name here and must come back unchanged from the stored entry.
  second->SetName(u"\"Streets\"");  // another one
  ASSERT_EQ(composite->SetParticipantLocatorName(u"Points", second.Get()), S_OK);
  ASSERT_EQ(composite->GetParticipantNames(stored.Out(), names.Out()), S_OK);
  ASSERT_EQ(stored->Next(first.Out()), S_OK);
  first->GetName(name.Out());
  EXPECT_EQ(name, u"\"Streets\"");
  // Back to the name of a file that exists, as the request at the end has to open it.
  second->SetName(u"Streets");
  ASSERT_EQ(composite->SetParticipantLocatorName(u"Points", second.Get()), S_OK);
  // States the opposite of the next call, so that the call has something to change. The absolute
  // place contains the folder's name, the relative one doesn't.
  properties->SetProperty(u"UseRelativePaths", Variant(u"True"));
  ASSERT_EQ(composite->SetUseRelativePaths(VARIANT_FALSE), S_OK);
  EXPECT_THAT(ToUtf8(TextOf(properties.Get(), u"CL.Points.LocWks")), HasSubstr(FolderName()));
  ASSERT_EQ(composite->SetUseRelativePaths(VARIANT_TRUE), S_OK);
  EXPECT_THAT(ToUtf8(TextOf(properties.Get(), u"CL.Points.LocWks")),
              testing::Not(HasSubstr(FolderName())));
  // The script is that of the file, Streets, while the answer carries the participant's name,
  // Points.
  At(u"Streets").find = [](IPropertySet*) { return Answers{Match(u"Elm")}; };
  EXPECT_EQ(Geocode({}), "Points: Elm");
}

// ---- Sharing -----------------------------------------------------------------------------------

TEST_F(Participants, AreReadAnewWhenSharingIsAnalyzed) {
  // Both participants get a selection, so that a selection lost in the analysis would show: the
  // request for Bonn would then find Elm.
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  for (const char16_t* key : {u"CL.Points.Select", u"CL.Streets.Select"}) {
    definition->SetProperty(key, Variant(u"City = 'Ulm'"));
  }
  Use(definition.Get());
  At(u"Points").find = [](IPropertySet*) { return Answers{Match(u"Elm")}; };
  const auto analyze = [&](HRESULT expected = S_OK) {
    // New messages for each run, so the codes are those of this analysis alone.
    const auto messages = MakeObject<Messages>();
    EXPECT_EQ(composite->AnalyzeForStandaloneSharing(messages.Get()), expected);
    return messages->Codes();
  };
  // One 200 for each of the two participants; at the end, with Points alone, there is one.
  EXPECT_THAT(analyze(), ElementsAre(200, 200));
  EXPECT_EQ(Geocode({{u"City", Variant(u"Ulm")}}), "Points: Elm");
  EXPECT_EQ(Geocode({{u"City", Variant(u"Bonn")}}), "U") << "the selections are still there";
  EXPECT_EQ(composite->AnalyzeForServerSharing(nullptr, 0, nullptr), E_INVALIDARG);

  ComPtr<IPropertySet> properties;
  composite->GetProperties(properties.Out());
  // Roads has neither a file nor entries in the definition. The analysis itself still succeeds and
  // tells of it in a message, but requests fail from then on, even though Points could be opened.
  properties->SetProperty(u"CL.Locator", StringArrayToSafeArray({u"Points", u"Roads"}));
  EXPECT_THAT(analyze(), ElementsAre(94));
  EXPECT_EQ(Geocode({{u"City", Variant(u"Ulm")}}), "80004005") << "no half of a list is in use";
  properties->SetProperty(u"CL.Locator", StringArrayToSafeArray({u"Points"}));
  properties->SetProperty(u"CL.SR.Descr", Variant(kUnknownReferenceText));
  EXPECT_THAT(analyze(), ElementsAre(24020, 200));
}

// ---- Interfaces --------------------------------------------------------------------------------

TEST_F(Participants, DecideWhichInterfacesTheCompositeHas) {
  // The order of this list is that of the answers in the expectations below.
  const std::vector<GUID> optional = {IAdvancedGeocoding::kIid, IAdvancedGeocoding2::kIid,
                                      IIntersectionGeocoding::kIid, ICompleter::kIid,
                                      ISingleLineAddressInput::kIid};
  const auto has = [&] {
    std::vector<bool> answers;
    for (const GUID& iid : optional) {
      ComPtr<IUnknown> face;
      // A successful query takes a reference, which `face` gives back at the end of each round.
      answers.push_back(composite->QueryInterface(iid, reinterpret_cast<void**>(face.Out())) ==
                        S_OK);
    }
    return answers;
  };
  At(u"Points").lacks = At(u"Streets").lacks = optional;
  Define({u"Points", u"Streets"});
  // No participant has any of them, but the composite offers input on a single line itself, as
  // long as its participants have address fields.
  EXPECT_THAT(has(), ElementsAre(false, false, false, false, true));
  EXPECT_TRUE(composite.As<IAddressCandidates2>());
  EXPECT_FALSE(composite.As<IRulLocator>());

  // Points still lacks all five. One participant with an interface is enough for the first three,
  // but nobody has ICompleter.
  At(u"Streets").lacks = {ICompleter::kIid};
  At(u"Streets").fields = {};
  Define({u"Points", u"Streets"});
  EXPECT_THAT(has(), ElementsAre(true, true, true, false, false)) << "Streets takes no text";
  At(u"Streets").fields = {u"Street"};
  Define({u"Points", u"Streets"});
  EXPECT_THAT(has(), ElementsAre(true, true, true, false, true));

  // While one cannot be opened nobody knows, and who asks is told why.
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  // There is no locator called Roads, so Points can't be opened. All interfaces are then offered,
  // and the reason comes with the first call to one of them.
  definition->SetProperty(u"CL.Points.Name", Variant(u"Roads"));
  Use(definition.Get());
  EXPECT_THAT(has(), ElementsAre(true, true, true, true, true));
  ComPtr<IArray> rows;
  EXPECT_TRUE(Failed(composite.As<ICompleter>()->Suggest(NewPropertySet().Get(), rows.Out())));
  EXPECT_THAT(ErrorText(), HasSubstr("\"Points\" [Roads]"));
}

// ---- Fields ------------------------------------------------------------------------------------

class OutputFields : public CompositeTest {
 protected:
  // "Loc_name:45 Shape …"
  static std::string List(IFields* fields) {
    std::string joined;
    for (const ComPtr<IField>& field : ListFields(fields)) {
      BString name;
      int32_t length = 0;
      field->GetName(name.Out());
      field->GetLength(&length);
      // A length of 0 is left out, so Shape and Score appear by name alone.
      joined += ToUtf8(name) + (length ? ":" + std::to_string(length) : "") + " ";
    }
    return joined;
  }
  std::string MatchFields() {
    ComPtr<IFields> fields;
    composite->GetMatchFields(fields.Out());
    return List(fields.Get());
  }
};

// Label goes by the name Addr through the alias, whatever the case. The two become one field with
// the greater length, 120 over 100. Loc_name and LOC_NAME are one field as well, spelled as the
// first has it.
TEST_F(OutputFields, AreThoseOfAllParticipantsUnderOneName) {
  At(u"Points").output = {NewField(u"Loc_name", kFieldText, 30), NewField(u"Addr", kFieldText, 100),
                          NewField(u"Score", kFieldDouble)};
  At(u"Streets").output = {NewField(u"Label", kFieldText, 120), NewField(u"Side", kFieldText, 1),
                           NewField(u"LOC_NAME", kFieldText, 30)};
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  definition->SetProperty(u"CL.Streets.OutputAlias", Variant(u"LABEL, addr"));
  Use(definition.Get());
  EXPECT_EQ(MatchFields(), "Loc_name:45 Shape Addr:120 Score Side:1 ");
  int32_t length;
  At(u"Points").output[1]->GetLength(&length);
  EXPECT_EQ(length, 100) << "the participant's own field";

  definition->SetProperty(u"LocNameFieldLength", Variant(50));
  // The fields listed come first, in this order. None is no field and is passed over, the second
  // Score has no effect, and the rest follow as before.
  definition->SetProperty(u"CL.OutputFieldOrder",
                          StringArrayToSafeArray({u"Score", u"None", u"Addr", u"Score"}));
  // The entries were changed after the first Use, so a new composite has to read them.
  Use(definition.Get());
  EXPECT_EQ(MatchFields(), "Score Addr:120 Loc_name:50 Shape Side:1 ");
}

TEST_F(OutputFields, CandidatesHaveThoseForDiagnosticsToo) {
  At(u"Points").output = {};
  At(u"Streets").output = {};
  // Points still has the interface for intersections, and that is enough for the composite to
  // answer with its fields.
  At(u"Streets").lacks = {IIntersectionGeocoding::kIid, IAdvancedGeocoding::kIid,
                          IAdvancedGeocoding2::kIid};
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  definition->SetProperty(u"OutputUsageInfo", Variant(true));
  Use(definition.Get());
  // Usage is switched on by an entry in the definition, timing by a call after Use, as it needs
  // the composite.
  composite->SetOutputTimingInfo(VARIANT_TRUE);
  // Both are switched on, and yet the fields of a match stay free of them. Among the candidates
  // there is one usage field per participant, made of its position and name, such as _L1_Streets.
  EXPECT_EQ(MatchFields(), "Loc_name:14 Shape ");
  ComPtr<IFields> fields;
  ASSERT_EQ(composite->GetCandidateFields(fields.Out()), S_OK);
  EXPECT_EQ(List(fields.Get()),
            "Loc_name:14 _L0_Points _L1_Streets _TotalTime _ElapsedTime1 _ElapsedTime2 "
            "_ElapsedTime3 _ElapsedTime4 _ElapsedTime5 Timeout_expired Shape ");
  ASSERT_EQ(composite->GetIntersectionCandidateFields(fields.Out()), S_OK);
  EXPECT_EQ(List(fields.Get()), "Loc_name:14 Shape ");
  // These are the composite's own input fields, with the size of 50 that SetFields gave them.
  ASSERT_EQ(composite->GetStandardizedFields(fields.Out()), S_OK);
  EXPECT_EQ(List(fields.Get()), "Street:50 City:50 ");
}

TEST_F(OutputFields, TheShapeHasTheReferenceOfTheComposite) {
  // The Z range must cover both participants: the lower of -100 and -20, and the higher of 50 and
  // 900.
  At(u"Points").has_z = At(u"Streets").has_z = true;
  At(u"Points").z_min = -100;
  At(u"Points").z_max = 50;
  At(u"Streets").z_min = -20;
  At(u"Streets").z_max = 900;
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  definition->SetProperty(u"CL.SR.Descr", Variant(u"EPSG:3857"));
  // Quotes, blanks and a comma among the semicolons are all accepted. The order is least x, least
  // y, greatest x, greatest y, while GetXYRange gives both x values first.
  definition->SetProperty(u"CL.SR.Domain", Variant(u"\"-100; -50.5; 300 ,400\""));
  Use(definition.Get());
  ComPtr<ISpatialReference> reference;
  ASSERT_EQ(GetClassGeometryDefinition(static_cast<ILocator2*>(composite.Get()), reference.Out()),
            S_OK);
  int32_t code;
  double x_min, x_max, y_min, y_max, z_min, z_max;
  reference->GetFactoryCode(&code);
  reference->GetXYRange(&x_min, &x_max, &y_min, &y_max);
  reference->GetZRange(&z_min, &z_max);
  // The participants' shapes are in WGS 84, so this code can only come from the composite's
  // definition.
  EXPECT_EQ(code, 3857);
  EXPECT_THAT((std::vector{x_min, x_max, y_min, y_max, z_min, z_max}),
              ElementsAre(-100, 300, -50.5, 400, -100, 900));
}

}  // namespace

}  // namespace Vrel
