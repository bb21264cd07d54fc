// Single requests, on the caller's thread and with a thread for each participant: the answers are
// the same.
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>

#include "composite/composite_test.h"
#include "interfaces/index/search/data_manager.h"
#include "locators/base/magic_key.h"
#include "module/values/objects.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// The key names its participant in sub_source_name and leaves the list of participants unset, so a
// composite has to find the participant by that name.
Variant KeyOf(const char16_t* source, const char16_t* participant) {
  MagicKeyRecord record;
  record.source_name = source;
  record.sub_source_name = participant;
  record.record_id = 42;
  return Variant(MagicKey::Encode(record));
}

// Each test of this fixture runs twice, and the parameter goes into use_threads before the test's
// body defines its composite. Answer scripts what a participant finds, and Candidates turns a
// whole list into one line of text that is easy to compare.
class Requests : public CompositeTest, public testing::WithParamInterface<bool> {
 protected:
  Requests() { use_threads = GetParam(); }

  // "Points: Elm | Streets: Oak" and the failure behind it.
  std::string Candidates(const std::vector<std::pair<const char16_t*, Variant>>& request = {},
                         HRESULT (CompositeLocator::*find)(IPropertySet*, IArray**) =
                             &CompositeLocator::FindCandidates) {
    // The list is read even when the call has failed, because a failure may come with the
    // candidates found before it: "Points: Elm 80070005". With nothing found, the text starts with
    // the space before the code.
    ComPtr<IArray> list;
    const HRESULT hr = (composite.Get()->*find)(NewSet(request).Get(), list.Out());
    std::string joined;
    for (const auto& each : ElementsOf<IPropertySet>(list.Get())) {
      joined += (joined.empty() ? "" : " | ") + ToUtf8(TextOf(each.Get(), u"Loc_name")) + ": " +
                ToUtf8(TextOf(each.Get(), u"Match_addr"));
    }
    if (Failed(hr)) joined += ToUtf8(Format(u" %08X", static_cast<uint32_t>(hr)));
    return joined;
  }
  // Replaces what the participant found before. The list is copied into the function, but its
  // texts are not, so they have to outlive the requests, as literals do.
  void Answer(const char16_t* participant, const std::vector<const char16_t*>& addresses) {
    At(participant).find = [=](IPropertySet*) {
      Answers answers;
      for (const char16_t* address : addresses) answers.push_back(Match(address));
      return answers;
    };
  }
};
INSTANTIATE_TEST_SUITE_P(Roads, Requests, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnThreads" : "InTurn"; });

// ---- Who is asked, and for what ----------------------------------------------------------------

TEST_P(Requests, TheFirstAcceptedMatchWins) {
  Answer(u"Points", {});
  // Its match has a Shape, but one without coordinates, while the match of Text below has no Shape
  // at all. Neither may win over a match that has a place.
  At(u"Empty").find = [](IPropertySet*) {
    auto match = Match(u"nowhere");
    match->SetProperty(u"Shape", Variant(CreateObject<IPoint>(kPointClass)));
    return Answers{match};
  };
  At(u"Text").find = [](IPropertySet*) {
    return Answers{NewSet({{u"Match_addr", Variant(u"?")}})};
  };
  Answer(u"Streets", {u"Elm", u"Oak"});
  Answer(u"Codes", {u"89073"});
  Define({u"Points", u"Empty", u"Text", u"Streets", u"Codes"});
  // Points has nothing, Empty and Text have no place, so Streets is the first with a real match,
  // and its first answer counts.
  EXPECT_EQ(Geocode({{u"Street", Variant(u"Elm")}}), "Streets: Elm");
  EXPECT_TRUE(At(u"Codes").requests.empty()) << "nobody is asked after the match";
  // A request for a single match asks on the caller's thread in both modes here. The list of
  // candidates below is what moves the participants to other threads.
  EXPECT_EQ(At(u"Text").thread, std::this_thread::get_id());
  // The list keeps the answers without a place that the single match has passed over, and it goes
  // on to Codes, in the order of the definition.
  EXPECT_EQ(Candidates(), "Empty: nowhere | Text: ? | Streets: Elm | Streets: Oak | Codes: 89073");
  EXPECT_EQ(use_threads, At(u"Text").thread != std::this_thread::get_id());
  // An answer without a place counts only until somebody has a match.
  Define({u"Text", u"Points"});
  // A missing field makes Points one that has nothing to say, not one that has failed, so the
  // result is the same as with S_OK below.
  At(u"Points").status = kFieldMissing;
  EXPECT_EQ(Geocode({}), "Text: ?");
  At(u"Points").status = S_OK;
  EXPECT_EQ(Geocode({}), "Text: ?");
}

// A county's nearest number hides no house of the next county, nor does a failure of the one after that.
TEST_P(Requests, TheBestMatchWinsWhoeverHasIt) {
  // Scripts one match such as "12 North" with the given type and score, which are what the
  // composite compares.
  const auto answer = [&](const char16_t* name, const char16_t* type, double score) {
    At(name).find = [=](IPropertySet*) {
      const auto match = Match((u"12 " + String(name)).c_str());
      match->SetProperty(u"Addr_type", Variant(type));
      match->SetProperty(u"Score", Variant(score));
      return Answers{match};
    };
  };
  // Its category is what keeps Codes from being asked about "12 Elm St", although its answer would
  // score 82 against the 81 of North.
  At(u"Codes").categories = {u"Postal"};
  answer(u"North", u"NearestAddress", 81);
  answer(u"Codes", u"Postal", 82);
  answer(u"South", u"PointAddress", 100);
  Define({u"North", u"Codes", u"South", u"East"});
  // North's 81 for a nearest address does not end the search. South's 100 for a point address
  // does, so East is not reached.
  EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}}), "South: 12 South");
  EXPECT_TRUE(At(u"Codes").requests.empty()) << "it has no houses";
  EXPECT_TRUE(At(u"East").requests.empty()) << "nobody can know better";
  EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}, {u"location", Variant(u"here")}}),
            "South: 12 South")
      << "participants judge what is no place";
  // With South failing, the 81 of North is the best that remains, and the request gives it instead
  // of the failure.
  At(u"South").status = E_ACCESSDENIED;
  EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}}), "North: 12 North");
  At(u"South").status = S_OK;
  // This text has no house number, and now Codes is asked in spite of its category. Its locality
  // with 100 beats the street name with 95, and it comes before South, whose answer has 100 as
  // well.
  answer(u"North", u"StreetName", 95);
  answer(u"Codes", u"Locality", 100);
  EXPECT_EQ(Geocode({{u"Street", Variant(u"Blue Ridge")}}), "Codes: 12 Codes");
}

// The Input property of a participant lists names of the composite's fields in the order of the
// participant's own fields. Street and City stand first and second for Streets, so they become
// Addr and Place.
TEST_P(Requests, EachParticipantGetsItsOwnFieldNames) {
  const StringArray fields = {u"Street", u"City", u"State", u"ZIP"};
  // The first round has no field of its own for one line of text, and Street serves for it. The
  // second round defines Line for that purpose.
  for (const bool has_own_field : {false, true}) {
    // Clears what the round before has scripted and recorded, so that the second round starts from
    // nothing.
    At(u"Streets") = {};
    At(u"Streets").fields = {u"Addr", u"Place", u"Street"};
    At(u"Streets").single_line = u"Street";
    At(u"Codes") = {};
    At(u"Codes").fields = {u"Postal"};
    // Finds a match by Postal alone, so it also proves under which name the code has arrived, be
    // it from ZIP or from the single line.
    At(u"Codes").find = [](IPropertySet* request) {
      return TextOf(request, u"Postal") == u"05401" ? Answers{Match(u"05401")} : Answers();
    };
    const ComPtr<IPropertySet> definition = Definition({u"Streets", u"Codes"});
    SetFields(definition.Get(), fields);
    // The space and the small letter in " city" must not keep it from meeting the field City.
    definition->SetProperty(u"CL.Streets.Input",
                            StringArrayToSafeArray({u"Street", u" city", u""}));
    // One name may stand as plain text instead of an array. It belongs to the first field, so ZIP
    // becomes Postal.
    definition->SetProperty(u"CL.Codes.Input", Variant(u"ZIP"));
    if (has_own_field) {
      for (const char16_t* key : {u"", u"Alias", u"Names"}) {
        definition->SetProperty((u"SingleLineField" + String(key)).c_str(), Variant(u"Line"));
      }
      definition->SetProperty(u"SingleLineFieldSize", Variant(200));
    }
    Use(definition.Get());
    // The street is unknown, the postal code is not.
    EXPECT_EQ(Geocode({{u"Street", Variant(u"Elm")},
                       {u"City", Variant(u"B")},
                       {u"State", Variant(u"VT")},
                       {u"ZIP", Variant(u"05401")}}),
              "Codes: 05401");
    // State and ZIP have no counterpart in Streets and go through under their own names. Dropping
    // them would lose what a participant may know by other means.
    EXPECT_EQ(At(u"Streets").requests.back(), "Addr=Elm;Place=B;State=VT;ZIP=05401");
    EXPECT_EQ(At(u"Codes").requests.back(), "City=B;Postal=05401;State=VT;Street=Elm");

    // One line of text goes into the field that takes it.
    EXPECT_EQ(Geocode({{has_own_field ? u"Line" : u"Street", Variant(u"05401")},
                       {u"City", Variant(u" ")}}),
              "Codes: 05401");
    // A City of one space counts as not filled in, so the request is still a single line. Its text
    // goes to Street, the single-line field of Streets, and not to Addr, where the mapping of
    // Street would put it.
    EXPECT_EQ(At(u"Streets").requests.back(), "Place= ;Street=05401");
    // In the first round Street is the single-line field itself, so the check below would find the
    // code there.
    if (!has_own_field) continue;
    EXPECT_EQ(Geocode({{u"Street", Variant(u"05401")}}), "U") << "that is only a street here";
  }
}

#ifndef __SANITIZE_THREAD__  // which lets no forked process start a thread
// Its parent's threads are not there.
TEST_P(Requests, AForkedProcessAnswersToo) {
  Answer(u"Points", {u"Elm"});
  Answer(u"Streets", {u"Oak"});
  Define({u"Points", u"Streets"});
  // This request comes before the fork on purpose: when threads are in use, they have been at work
  // by then, and the child inherits the memory that describes them but not the threads.
  const std::string expected = Candidates({});
  ASSERT_EQ(expected, "Points: Elm | Streets: Oak");
  const pid_t child = fork();
  if (child == 0) {
    // A child that waits for a thread it does not have would hang for good. The alarm ends it
    // after 60 seconds, and waitpid then reports a status other than 0.
    alarm(60);
    // A failed expectation in the child would not reach the parent's test, so the result travels
    // as the exit code. Using _exit leaves out the cleanup that belongs to the parent.
    _exit(Candidates({}) == expected ? 0 : 1);
  }
  // Starts as a failure. Should fork return -1, waitpid may return -1 as well and equal child, and
  // then this value is what still fails the test.
  int status = -1;
  ASSERT_EQ(child, waitpid(child, &status, 0));
  EXPECT_EQ(status, 0);
}
#endif

TEST_P(Requests, SelectionsLookAtTheFieldsOfARequest) {
  for (const char16_t* name : {u"North", u"South"}) {
    At(name).single_line = u"Line";
    Answer(name, {u"Elm"});
  }
  const ComPtr<IPropertySet> definition = Definition({u"North", u"South"});
  // Only North has a selection. South accepts what North refuses, so the name in each answer shows
  // how the selection has decided.
  definition->SetProperty(u"CL.North.Select", Variant(u"City = 'vt'"));
  Use(definition.Get());
  const Variant street(u"Elm");
  EXPECT_EQ(Geocode({{u"Street", street}, {u"City", Variant(u" Vt ")}}), "North: Elm");
  // NY does not meet 'vt', so North is passed over although it would have found Elm.
  EXPECT_EQ(Geocode({{u"Street", street}, {u"City", Variant(u"NY")}}), "South: Elm");
  EXPECT_EQ(Geocode({{u"Street", street}}), "North: Elm") << "one line has no city to look at";

  const auto key_of = [](const char16_t* source) { return KeyOf(u"Town", source); };
  // North comes first and would accept this request, as it does above. The key leads to South
  // nevertheless, and the case of the name does not matter.
  EXPECT_EQ(Candidates({{u"Street", street}, {u"magicKey", key_of(u"SOUTH")}}), "South: Elm");
  // The key goes before the selection: City is NY, which would have kept North out.
  EXPECT_EQ(Candidates({{u"City", Variant(u"NY")}, {u"magicKey", key_of(u"North")}}), "North: Elm");
}

TEST_P(Requests, CanNameTheirParticipantOrACategory) {
  Answer(u"Points", {u"Elm"});
  Answer(u"Streets", {u"Oak"});
  // The two share the category Address, written in different case, and Points has one more. The
  // requests by category below tell them apart by that.
  At(u"Points").categories = {u"Address", u"Point Address"};
  At(u"Streets").categories = {u"address"};
  Define({u"Points", u"Streets"});
  const auto with = [&](const char16_t* name, const Variant& value) {
    return Candidates({{name, value}});
  };
  // The quotes are taken off, streets is found without regard to case, and the rest after its dot,
  // Main.East, is handed on for the participant to judge.
  EXPECT_EQ(with(u"Loc_name", Variant(u"\"streets.Main.East\"")), "Streets: Oak");
  EXPECT_EQ(At(u"Streets").requests.back(), "Loc_name=Main.East");
  EXPECT_EQ(with(u"Loc_name", Variant(u"STREETS")), "Streets: Oak");
  EXPECT_EQ(At(u"Streets").requests.back(), "") << "a composite would look for itself in itself";
  // A name that belongs to nobody is a failure, not an empty list, and the text of the error lists
  // the names that would do.
  EXPECT_EQ(with(u"Loc_name", Variant(u"Roads")), " 80004005");
  EXPECT_EQ(ErrorText(), "\"Loc_name\" says Roads, but the participants are Points, Streets.");
  EXPECT_EQ(with(u"Loc_name", Variant::Null()), " 80004005");
  // The name itself has a dot, so cutting at the first one would look for "St". The text has to be
  // compared with the names of the participants.
  Answer(u"St. Ives", {u"Ash"});
  Define({u"Points", u"St. Ives"});
  EXPECT_EQ(with(u"Loc_name", Variant(u"St. Ives.Main")), "St. Ives: Ash");
  Define({u"Points", u"Streets"});

  // The list is split at its commas, and outer spaces and case are ignored. An unknown category
  // beside a known one does no harm.
  EXPECT_EQ(with(u"category", Variant(u" point address ,Other")), "Points: Elm");
  EXPECT_EQ(with(u"category", Variant(u"Point Address,ADDRESS")), "Points: Elm | Streets: Oak");
  // A category that nobody has gives an empty list without a failure, unlike an unknown Loc_name.
  EXPECT_EQ(with(u"category", Variant(u"Other")), "");
  // Nothing but spaces and a comma names no category, so nobody is left out.
  EXPECT_EQ(with(u"category", Variant(u" , ")), "Points: Elm | Streets: Oak");
}

// ---- Answers -----------------------------------------------------------------------------------

TEST_P(Requests, AFailureComesWithWhatWasFoundBeforeIt) {
  Answer(u"Points", {u"Elm"});
  Answer(u"Codes", {u"89073"});
  Define({u"Points", u"Streets", u"Codes"});
  // These two statuses say that a participant cannot deal with the request. It is passed over, and
  // the list is still a success.
  for (const HRESULT status : {kNotOffered, kFieldMissing}) {
    At(u"Streets").status = status;
    EXPECT_EQ(Candidates(), "Points: Elm | Codes: 89073");
  }
  At(u"Streets").status = E_ACCESSDENIED;
  // The list ends at the failure: Elm was found before it and is kept, while 89073 of Codes is
  // missing.
  EXPECT_EQ(Candidates(), "Points: Elm 80070005");
  EXPECT_EQ(ErrorText(),
            "The participant Streets has failed: Not allowed, or locked by another program.");
  // Points comes before Streets and has a match, so the failure of Streets does not show.
  EXPECT_EQ(Geocode({}), "Points: Elm");
  At(u"Points").status = E_FAIL;
  ComPtr<IPropertySet> match;
  // Now the first participant fails, and its E_FAIL is returned, not the E_ACCESSDENIED of the
  // next one. Callers still get a set whose Status is U.
  EXPECT_EQ(composite->GeocodeAddress(NewPropertySet().Get(), match.Out()), E_FAIL);
  EXPECT_EQ(TextOf(match.Get(), u"Status"), u"U");
  EXPECT_EQ(composite->GeocodeAddress(nullptr, match.Out()), E_INVALIDARG);
  EXPECT_NE(TakeErrorText(), u"");
  // A null request is refused, and the set of the call before must not remain in the output.
  EXPECT_FALSE(match);
  EXPECT_EQ(composite->GeocodeAddress(NewPropertySet().Get(), nullptr), E_POINTER);
}

TEST_P(Requests, AnswersHaveAllowedTypesAndTheReferenceOfTheComposite) {
  // Makes a match that calls itself Main, which the composite extends to "Points.Main". An empty
  // type leaves Addr_type out altogether, which is not the same as a type that is not allowed.
  const auto of_type = [](const char16_t* address, const Variant& type, double y = 48) {
    auto match = Match(address, 10, y);
    if (type.Kind() != VT_EMPTY) match->SetProperty(u"Addr_type", type);
    match->SetProperty(u"Loc_name", Variant(u"Main"));
    return match;
  };
  At(u"Points").find = [&](IPropertySet*) {
    // The far one lies at 1e9 degrees north, where the conversion to EPSG:3857 has no result. It
    // stands second, so the answers after it show that the rest goes on.
    return Answers{of_type(u"code", Variant(u"Postal")), of_type(u"far", Variant(), 1e9),
                   of_type(u"point", Variant(u"pointaddress")), of_type(u"plain", Variant())};
  };
  const ComPtr<IPropertySet> definition = Definition({u"Points"});
  definition->SetProperty(u"CL.SR.Descr", Variant(u"EPSG:3857"));
  Use(definition.Get());
  EXPECT_EQ(Candidates(), "Points.Main: code | Points.Main: point | Points.Main: plain")
      << "a place that cannot be converted is left out alone";
  ASSERT_EQ(composite->SetAllowedAddressTypes(u"PointAddress,StreetAddress"), S_OK);
  // The types are compared without regard to case, so "pointaddress" is allowed. An answer without
  // a type stays, as there is nothing to judge it by.
  EXPECT_EQ(Candidates(), "Points.Main: point | Points.Main: plain");
  EXPECT_EQ(At(u"Points").types, "PointAddress,StreetAddress");
  // The single match takes the first answer, a postal code. That is not allowed now, and the later
  // answers do not step in for it.
  EXPECT_EQ(Geocode({}), "U") << "its best one is a postal code";
  composite->SetAllowedAddressTypes(u",");
  // A list of nothing but a comma allows no type, so the answer without one is what remains. The
  // null below lifts the restriction instead.
  EXPECT_EQ(Candidates(), "Points.Main: plain");
  composite->SetAllowedAddressTypes(nullptr);

  ComPtr<IPropertySet> match;
  Variant shape;
  double x, y;
  composite->GeocodeAddress(NewPropertySet().Get(), match.Out());
  ASSERT_EQ(match->GetProperty(u"Shape", shape.Out()), S_OK);
  ObjectOf<IPoint>(shape)->GetXY(&x, &y);
  // Ten degrees of longitude on a sphere with a radius of 6378137 meters: 6378137 * 10 * pi / 180
  // = 1113194.908.
  EXPECT_NEAR(x, 1113194.908, 0.001);

  // Also before there are participants.
  Use(definition.Get());
  composite->SetAllowedAddressTypes(u"Postal");
  EXPECT_EQ(Geocode({}), "Points.Main: code");
  // The types were set before the first request and must have been kept for the participant until
  // then.
  EXPECT_EQ(At(u"Points").types, "Postal");
}

// Whose own places mean nothing elsewhere.
TEST_P(Requests, APlantsOwnSystemHidesNoAnswerOfTheNextOne) {
  At(u"Plant").find = [](IPropertySet*) {
    auto match = Match(u"Hall 1");
    // A local system has no known position on the earth, so its points cannot be converted to the
    // reference of the composite. Such an answer counts as none, and the search goes on.
    const ComPtr<IPoint> place = NewPoint(10, 48, u"LOCAL_CS[\"Plant\",UNIT[\"Meter\",1]]");
    match->SetProperty(u"Shape", Variant(place));
    return Answers{match};
  };
  Answer(u"Points", {u"Elm"});
  Define({u"Plant", u"Points"});
  EXPECT_EQ(Geocode({}), "Points: Elm");
  EXPECT_EQ(Candidates(), "Points: Elm");
}

TEST_P(Requests, ParticipantsWithoutAnInterfaceAreAskedAnotherWay) {
  int32_t score = 0;
  // Without this interface the minimum score cannot go along with the request, so it is set on the
  // participant for as long as the request runs.
  At(u"Points").lacks = {IAddressCandidates2::kIid};
  At(u"Points").find = [&](IPropertySet*) {
    // Read while the participant is being asked, since afterwards the value is a different one.
    score = At(u"Points").minimum_score;
    return Answers{Match(u"Elm")};
  };
  Define({u"Points"});
  EXPECT_EQ(Candidates({}, &CompositeLocator::FindMatchingCandidates), "Points: Elm");
  EXPECT_EQ(score, 85);
  // The 85 must not stay behind on the participant, or later requests would lose candidates with
  // lower scores.
  EXPECT_EQ(At(u"Points").minimum_score, 10);
  EXPECT_EQ(Candidates({}, &CompositeLocator::FindStandardizedIntersections), "Points: Elm");
  ComPtr<IPropertySet> match;
  // The list form above has found Elm, while this form succeeds without a match: S_OK together
  // with a Status of U.
  EXPECT_EQ(composite->GeocodeStandardizedIntersection(NewPropertySet().Get(), match.Out()), S_OK);
  EXPECT_EQ(TextOf(match.Get(), u"Status"), u"U");
}

TEST_P(Requests, IntersectionsAreTheFirstAnswerersBusiness) {
  // Points can neither detect an intersection nor say in its answer whether it was one, so both
  // questions fall to Streets.
  At(u"Points").lacks = {IIntersectionGeocoding::kIid, IAdvancedGeocoding2::kIid};
  At(u"Streets").find = [](IPropertySet*) {
    auto match = Match(u"Elm & Oak");
    match->SetProperty(u"Addr_type", Variant(u"StreetInt"));
    return Answers{match};
  };
  Define({u"Points", u"Streets"});
  VARIANT_BOOL flag = VARIANT_FALSE;
  EXPECT_EQ(composite->DetectIntersection(NewPropertySet().Get(), &flag), S_OK);
  EXPECT_TRUE(flag);
  ComPtr<IPropertySet> match;
  // The flag and the match are shared by the three calls below, so each call has to overwrite what
  // the one before has left.
  const auto ask = [&] {
    return composite->MatchAddressWithIntersectionFlag(NewPropertySet().Get(), &flag, match.Out());
  };
  EXPECT_EQ(ask(), S_OK);
  // The flag follows from the answer: the type StreetInt sets it, and the plain Elm further down
  // clears it again.
  EXPECT_TRUE(flag);
  EXPECT_EQ(TextOf(match.Get(), u"Loc_name"), u"Streets");
  Answer(u"Streets", {u"Elm"});
  EXPECT_EQ(ask(), S_OK);
  EXPECT_FALSE(flag);
  At(u"Streets").status = E_ACCESSDENIED;
  EXPECT_EQ(ask(), E_ACCESSDENIED);
  // A failure leaves no match in the output, although the call before had put one there.
  EXPECT_FALSE(match);
}

// ---- Threads -----------------------------------------------------------------------------------

TEST_F(CompositeTest, ThreadsAnswerInTheOrderOfTheParticipants) {
  use_threads = true;
  // With manual reset one Set lets all three participants pass. An event that resets itself would
  // release a single one.
  HmEvent last_has_answered(/*manual_reset=*/true);
  const ComPtr<IPoint> location = NewPoint(10, 48);
  const StringArray names = {u"Slow", u"Middle", u"Fast"};
  for (const String& name : names) {
    // The name is captured by value, while the event is shared. The participants run at the same
    // time, so what they share must bear that.
    At(name.c_str()).find = [&, name](IPropertySet* request) {
      if (name == u"Fast") last_has_answered.Set();
      // Slow and Middle are held until Fast, the last one, has been asked. If they were asked in
      // turn, Slow would wait its 10 seconds in vain and the expectation would fail.
      EXPECT_EQ(HmKernel::Wait(last_has_answered, 10000), 0);
      Variant own;
      request->GetProperty(u"location", own.Out());
      // Overwrites the point that came with the request. The check of x at the end shows that this
      // was a copy and the caller's point is still at 10.
      ObjectOf<IPoint>(own)->SetXY(0, 0);  // participants project such points in place
      return Answers{Match(name.c_str())};
    };
  }
  Define(names);
  ComPtr<IArray> list;
  ASSERT_EQ(composite->FindCandidates(NewSet({{u"location", Variant(location)}}).Get(), list.Out()),
            S_OK);
  std::vector<std::string> answers;
  for (const auto& item : ElementsOf<IPropertySet>(list.Get())) {
    answers.push_back(ToUtf8(TextOf(item.Get(), u"Match_addr")));
  }
  // The order is that of the definition, no matter who finishes first.
  EXPECT_THAT(answers, ElementsAre("Slow", "Middle", "Fast"));
  double x = 0, y;
  location->GetXY(&x, &y);
  EXPECT_EQ(x, 10);
}

// Also the first ones, which read the participants.
TEST_P(Requests, ThreadsShareTheComposite) {
  constexpr int kThreads = 4, kRequests = 20;
  for (const char16_t* name : {u"Points", u"Streets"}) {
    At(name).single_line = u"Line";
    Answer(name, {name});
  }
  for (int run = 0; run < 10; ++run) {
    // A new composite for each run, because the race for its first request happens once in its
    // life.
    Define({u"Points", u"Streets"});
    // Holds the hosts together at the start: each counts down from 4 and spins until the count is
    // 0, so that the first requests fall as close together as possible.
    std::atomic<int> waiting = kThreads;
    const auto host = [&] {
      --waiting;
      while (waiting > 0) std::this_thread::yield();
      for (int i = 0; i < kRequests; ++i) {
        ComPtr<IFields> fields;
        EXPECT_EQ(Geocode({}), "Points: Points");
        EXPECT_EQ(Candidates(), "Points: Points | Streets: Streets");
        // Changes a setting while other hosts are in the middle of their requests, which must
        // neither fail nor give other answers.
        EXPECT_EQ(composite->SetReverseDistance(i), S_OK);
        EXPECT_EQ(composite->GetMatchFields(fields.Out()), S_OK);
        EXPECT_TRUE(QueryFor<ISingleLineAddressInput>(composite->Identity()));
      }
    };
    // The vector's end joins the threads, and it comes before the end of the counter and the
    // function they refer to, and before the next run replaces the composite.
    std::vector<std::jthread> hosts;
    for (int i = 0; i < kThreads; ++i) hosts.emplace_back(host);
  }
}

TEST_F(CompositeTest, OldParticipantsKeepEverybodyOnOneThread) {
  use_threads = true;
  // One participant with this release is enough: Points, which has no such limit, is asked on the
  // caller's thread as well.
  At(u"Streets").release = u"9.3";
  Define({u"Points", u"Streets"});
  EXPECT_EQ(Geocode({}), "U");
  EXPECT_EQ(At(u"Points").thread, std::this_thread::get_id());
  VARIANT_BOOL uses = VARIANT_TRUE;
  composite->GetUseMultithreading(&uses);
  // The composite reports what it does, not the use_threads that was wished for.
  EXPECT_FALSE(uses);
  // Asking for threads again does not overrule the old participant, as the thread of the next
  // request shows.
  composite->SetUseMultithreading(VARIANT_TRUE);
  EXPECT_EQ(Geocode({}), "U");
  EXPECT_EQ(At(u"Points").thread, std::this_thread::get_id());
}

// ---- Composites in composites ------------------------------------------------------------------

TEST_P(Requests, ACompositeCanBeAParticipant) {
  Answer(u"Points", {u"Elm"});
  Answer(u"Streets", {u"Oak"});
  At(u"Points").categories = {u"Address", u"Point Address"};
  At(u"Streets").categories = {u"address"};
  const ComPtr<IPropertySet> inner = Definition({u"Points", u"Streets"});
  // Stored under a name, the inner definition can be opened as a participant of the outer
  // composite like a plain locator.
  Store(u"Inner", inner.Get());
  At(u"Inner").fields = {u"Street", u"City"};
  Define({u"Inner"});
  EXPECT_EQ(Candidates(), "Inner.Points: Elm | Inner.Streets: Oak");
  // The outer composite takes "Inner" off and hands on "Streets", which the inner one looks for
  // among its own participants.
  EXPECT_EQ(Candidates({{u"Loc_name", Variant(u"Inner.Streets")}}), "Inner.Streets: Oak");
  EXPECT_EQ(Candidates({{u"Loc_name", Variant(u"Inner")}}),
            "Inner.Points: Elm | Inner.Streets: Oak");
  // The key says nothing of Inner. The outer composite still has to find that Streets belongs to
  // it.
  EXPECT_EQ(Candidates({{u"magicKey", KeyOf(u"Town", u"Streets")}}), "Inner.Streets: Oak");
  EXPECT_EQ(Candidates({{u"category", Variant(u"point address")}}), "Inner.Points: Elm");
  ComPtr<IArray> categories;
  ASSERT_EQ(S_OK, composite->GetCategoryHierarchy(categories.Out()));
  // Address, Point Address and address are three entries, but two categories once case is ignored.
  EXPECT_EQ(2, CountOf(categories.Get()));
  At(u"Points").status = E_FAIL;
  // The failure of an innermost participant comes out of both composites with its own code, and
  // Streets, which is next inside, does not hide it.
  EXPECT_EQ(Geocode({}), "80004005");
  At(u"Points").status = S_OK;
  EXPECT_EQ(Geocode({}), "Inner.Points: Elm");
}

// With more time it might have had the match.
TEST_P(Requests, AnAnswerTellsThatAnEarlierParticipantRanOutOfTime) {
  Define({u"Roads", u"Points"});
  // Gives the mark of a search that was broken off instead of a match. It has to reach the caller
  // whether or not somebody else answers.
  At(u"Roads").find = [](IPropertySet*) { return Answers{TimedOut()}; };
  EXPECT_TRUE(HasTimedOut(u"12 Elm St"));
  Answer(u"Points", {u"12 Elm St"});
  EXPECT_TRUE(HasTimedOut(u"12 Elm St"));
  EXPECT_EQ(Geocode({{u"Street", Variant(u"12 Elm St")}}), "Points: 12 Elm St");
  Answer(u"Roads", {});
  // Roads has had its time now and found nothing, so the mark of the earlier requests must not
  // linger.
  EXPECT_FALSE(HasTimedOut(u"12 Elm St"));
}

// ---- Suggestions -------------------------------------------------------------------------------

// A suggestion that was picked. Roads finds another street by the text, and Points only has the street,
// but would lead to its nearest house.
TEST_P(Requests, APickFindsItsHouseBeforeTheNearestOne) {
  // Reads how strictly the composite wants a picked suggestion to be answered. The value stays 0
  // if the request does not say.
  const auto wants = [](IPropertySet* request) {
    int32_t wanted = 0;
    GetPropertyAsLong(request, kPickedAnswer, &wanted);
    return static_cast<PickedAnswer>(wanted);
  };
  // Has something merely when anything will do, and it is the wrong street. As Roads comes first,
  // "7 Elmwood" would show up at once if the composite asked that loosely.
  At(u"Roads").find = [=](IPropertySet* request) {
    return wants(request) == PickedAnswer::kAny ? Answers{Match(u"7 Elmwood")} : Answers();
  };
  // Refuses when the picked answer itself is wanted, and otherwise offers its nearest house.
  At(u"Points").find = [=](IPropertySet* request) {
    return wants(request) == PickedAnswer::kItself ? Answers() : Answers{Match(u"5 Elm")};
  };
  MagicKeyRecord street;
  street.source_name = u"Town";
  const std::pair<const char16_t*, Variant> key = {u"magicKey", MagicKey::Encode(street)};
  // The nested round puts the same participants behind Inner, so the wish has to pass through two
  // composites unchanged.
  for (const bool is_nested : {false, true}) {
    Define({u"Roads", u"Points", u"Streets"});
    if (is_nested) {
      Store(u"Inner", Definition({u"Roads", u"Points", u"Streets"}).Get());
      Define({u"Inner"});
    }
    const std::string prefix = is_nested ? "Inner." : "";
    Answer(u"Streets", {u"7 Elm"});
    // In the strict search Roads and Points have nothing, so 7 Elm of the last participant wins
    // over the nearer 5 Elm of an earlier one.
    EXPECT_EQ(Geocode({key}), prefix + "Streets: 7 Elm");
    EXPECT_EQ(Candidates({key}), prefix + "Streets: 7 Elm");
    Answer(u"Streets", {});
    // Nobody has the picked house now. A second, less strict search brings Points in, but still
    // not Roads, whose answer is for another street.
    EXPECT_EQ(Geocode({key}), prefix + "Points: 5 Elm");
    EXPECT_EQ(Candidates({key}), prefix + "Points: 5 Elm");
  }
}

TEST_P(Requests, AKeyBelongsToItsParticipant) {
  // Two locators of one name, as they lie in two folders, and a composite with the same again.
  const auto define = [&](const StringArray& names) {
    const ComPtr<IPropertySet> definition = Definition(names);
    for (const char16_t* name : {u"East", u"West"}) {
      // Both participants are called differently here but lead to the one locator Places. Its name
      // in a key can therefore not tell which of the two was meant.
      definition->SetProperty((u"CL." + String(name) + u".Name").c_str(), Variant(u"Places"));
    }
    return definition;
  };
  At(u"Places").find = [](IPropertySet* request) {
    Variant key;
    // The answer tells whether the key has come through or the participant was left with the text
    // of the request.
    const bool has_key = request->GetProperty(u"magicKey", key.Out()) == S_OK;
    return Answers{has_key ? Match(u"its place") : Match(u"by text")};
  };
  Store(u"Places", NewSet({{u"CLSID", Variant(GuidToText(kScriptedLocatorClass))}}).Get());
  Store(u"Inner", define({u"East", u"West"}).Get());
  // There are now four ways to Places: Inner.East, Inner.West, East and West, asked in this order.
  Use(define({u"Inner", u"East", u"West"}).Get());

  // Makes a key for a record of the locator called name, with the path of participants that leads
  // to it.
  const auto pick = [&](const StringArray& participants, const char16_t* name = u"Places") {
    MagicKeyRecord record;
    record.sub_source_name = name;
    record.record_id = 42;
    record.participants = participants;
    return Geocode({{u"magicKey", Variant(MagicKey::Encode(record))}});
  };
  // The path starts at the outer composite, so this is its own West and not the one in Inner,
  // though Inner is asked first.
  EXPECT_EQ(pick({u"West"}), "West: its place");
  EXPECT_EQ(pick({u"Inner", u"West"}), "Inner.West: its place");
  EXPECT_EQ(pick({}), "Inner.East: its place") << "an older key has no participant";
  // A path that leads nowhere is treated like a missing one: the first participant that has Places
  // gets the key.
  EXPECT_EQ(pick({u"gone"}), "Inner.East: its place");
  // No locator is called Roads, so the key is dropped and the request goes on without it.
  EXPECT_EQ(pick({}, u"Roads"), "Inner.East: by text") << "nobody takes it";
}

class Suggestions : public Requests {
 protected:
  // Scripts suggestions with their scores. The score is given out when extendedResults is asked
  // for, as the composite must do to compare the suggestions of several participants.
  void Offer(const char16_t* participant, const std::vector<std::pair<const char16_t*, int>>& all) {
    At(participant).find = [=](IPropertySet* request) {
      bool is_extended = false;
      GetPropertyAsBool(request, u"extendedResults", &is_extended);
      Answers answers;
      for (const auto& [text, score] : all) {
        answers.push_back(
            NewSet({{u"Text", Variant(text)}, {u"magicKey", KeyOf(participant, participant)}}));
        if (is_extended) answers.back()->SetProperty(u"IntegralScore", Variant(score));
      }
      return answers;
    };
  }
  // Joins the texts, so that "ba" stands for b before a. With first given, it also describes the
  // first suggestion, its key decoded into a readable form.
  std::string Suggest(IPropertySet* request, std::string* first = nullptr) {
    ComPtr<IArray> list;
    const HRESULT hr = composite->Suggest(request, list.Out());
    std::string joined;
    for (int32_t i = 0, n = CountOf(list.Get()); i < n; ++i) {
      ComPtr<IUnknown> item;
      list->Element(i, item.Out());
      const auto each = item.As<IPropertySet>();
      joined += ToUtf8(TextOf(each.Get(), u"Text"));
      if (i > 0 || !first) continue;
      MagicKeyRecord record;
      MagicKey::Decode(TextOf(each.Get(), u"magicKey"), &record);
      // Writes the key as source, path of participants and name of the locator:
      // "Town/Points|Points". It replaces the encoded key in the suggestion itself, which nobody
      // needs afterwards.
      String names = record.source_name;
      for (const String& participant : record.participants) names += u'/' + participant;
      each->SetProperty(u"magicKey", Variant(names + u'|' + record.sub_source_name));
      *first = Show(each.Get());
    }
    if (Failed(hr)) joined += ToUtf8(Format(u" %08X", static_cast<uint32_t>(hr)));
    return joined;
  }
};
INSTANTIATE_TEST_SUITE_P(Roads, Suggestions, testing::Bool(),
                         [](const auto& info) { return info.param ? "OnThreads" : "InTurn"; });

TEST_P(Suggestions, AreTheBestOfAllParticipants) {
  Offer(u"Points", {{u"a", 10}, {u"b", 60}});
  Offer(u"Streets", {{u"c", 50}, {u"d", 40}, {u"e", 30}});
  Offer(u"Codes", {{u"f", 20}});
  // This status and the missing interface of None both mean that there are no suggestions to be
  // had, which is no failure of the whole.
  At(u"Off").status = E_NOTIMPL;  // suggestions are switched off there
  At(u"None").lacks = {ICompleter::kIid};
  Define({u"Off", u"Points", u"Streets", u"None", u"Codes"});
  const ComPtr<IPropertySet> request = NewSet({{u"Text", Variant(u"x")}});
  std::string first;
  // The scores are b 60, c 50, d 40, e 30, f 20 and a 10. Without a limit in the request five are
  // given, so a drops out.
  EXPECT_EQ(Suggest(request.Get(), &first), "bcdef");
  // The composite has added the name of the participant to the key. The score it needed for the
  // order is not shown, as the caller has not asked for it.
  EXPECT_EQ(first, "Text=b;magicKey=Town/Points|Points");
  // What the composite asks of its participants in addition must go into a copy and not into the
  // caller's request.
  EXPECT_EQ(Show(request.Get()), "Text=x");
  // A limit of 0 gives nothing, and a negative one lifts the limit, so a follows as the sixth.
  for (const auto& [limit, expected] : {std::pair(0, ""), std::pair(-1, "bcdefa")}) {
    EXPECT_EQ(Suggest(NewSet({{u"maxSuggestions", Variant(limit)}}).Get()), expected);
  }
  EXPECT_EQ(Suggest(NewSet({{u"maxSuggestions", Variant(u"many")}}).Get()), " 8000FFFF");
  Suggest(NewSet({{u"extendedResults", Variant(true)}}).Get(), &first);
  EXPECT_EQ(first, "IntegralScore=60;Text=b;magicKey=Town/Points|Points");

  // Now b comes from two participants, with 60 and with 70. If it took two of the five places, f
  // would be missing.
  Offer(u"Codes", {{u"b", 70}, {u"f", 20}});
  EXPECT_EQ(Suggest(request.Get()), "bcdef") << "each text once";
  At(u"Streets").status = E_ACCESSDENIED;
  // The failure of Streets ends the list as it does for candidates: b and a of Points remain, and
  // f of Codes is not there.
  EXPECT_EQ(Suggest(request.Get()), "ba 80070005");

  Store(u"Inner", Definition({u"Points"}).Get());
  Define({u"Inner"});
  EXPECT_EQ(Suggest(request.Get(), &first), "ba");
  // Each composite on the way puts its participant in front, so the path reads from the outside
  // in.
  EXPECT_EQ(first, "Text=b;magicKey=Town/Inner/Points|Points");
}

// ---- Reverse requests --------------------------------------------------------------------------

class ReverseRequests : public CompositeTest {};

TEST_F(ReverseRequests, AskThoseThatKnowHousesFirstAndEachWithItsOwnDistance) {
  At(u"Codes").categories = {u"Postal"};
  At(u"Codes").find = [](IPropertySet*) { return Answers{Match(u"89073")}; };
  At(u"Streets").find = [](IPropertySet*) { return Answers{Match(u"Hauptstr. 7")}; };
  // Codes stands first, but its category is Postal, so Streets is asked before it and its house
  // number is the answer.
  Define({u"Codes", u"Streets"});
  const ComPtr<IPoint> point = NewPoint(10, 48);
  ComPtr<IPropertySet> address;
  ASSERT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_FALSE, address.Out()), S_OK);
  EXPECT_EQ(TextOf(address.Get(), u"Match_addr"), u"Hauptstr. 7");
  EXPECT_EQ(At(u"Streets").distances_set, 0) << "a distance of 20 meters finds no postal code";

  ComPtr<ILocator> streets;
  // The participant itself is needed here, to change its setting behind the back of the composite
  // as a host could.
  composite->FindParticipantLocator(u"Streets", streets.Out());
  const auto settings = streets.As<IReverseGeocodingProperties>();
  settings->SetReverseDistance(300);
  double during = 0, after = 0;
  At(u"Streets").find = [&](IPropertySet*) {
    // Read during the request, when the distance of the request, 50, has to be in force.
    // Afterwards the participant must have its own 300 again.
    settings->GetReverseDistance(&during);
    return Answers();
  };
  composite->ReverseGeocodeWithOptions(
      point.Get(), NewSet({{u"searchDistance", Variant(50.0)}}).Get(), address.Out());
  settings->GetReverseDistance(&after);
  EXPECT_EQ(std::pair(during, after), std::pair(50.0, 300.0));
}

// Near a border the participants of both countries know a code or a town within some kilometers. Each is asked
// once, for the place of the request: where others have something may be nobody's business.
TEST_F(ReverseRequests, TakeTheNearestAddressOrElseAPlaceInItsState) {
  // The two with this category stand first in the definition, yet they are asked after Here and
  // There, which may know houses.
  At(u"Codes").categories = At(u"Towns").categories = {u"Postal"};
  const StringArray all = {u"Codes", u"Towns", u"Here", u"There"};
  for (const String& name : all) At(name.c_str()).fields = {u"City", u"State"};
  const ComPtr<IPropertySet> definition = Definition(all);
  SetFields(definition.Get(), {u"City", u"State"});
  Use(definition.Get());
  struct Found {
    // At 48 degrees north 0.01 degrees are about 740 meters, and 0.05 degrees about 3.7
    // kilometers.
    double east;  // in degrees
    const char16_t* state = u"";
  };
  // Without a house, Codes wins as the first of the two unless Towns is nearer and in another
  // state. MI and Michigan are one state, so Codes wins at 0.05 against 0.01. TX and Tamaulipas,
  // or MN and Manitoba, merely look alike, and the nearer Towns wins. Among houses, Here at 0.001
  // is near enough to end the search, while at 0.05 There is asked too and wins with 0.01.
  for (const auto& [found, expected, asked] :
       std::initializer_list<std::tuple<std::map<String, Found>, const char16_t*, const char*>>{
           {{{u"Codes", {0.05, u"MI"}}, {u"Towns", {0.01, u"Ontario"}}},
            u"Towns",
            "Here There Codes Towns "},
           {{{u"Codes", {0.05, u"MI"}}, {u"Towns", {0.01, u"Michigan"}}},
            u"Codes",
            "Here There Codes Towns "},
           {{{u"Codes", {0.05, u"TX"}}, {u"Towns", {0.01, u"Tamaulipas"}}},
            u"Towns",
            "Here There Codes Towns "},
           {{{u"Codes", {0.05, u"MN"}}, {u"Towns", {0.01, u"Manitoba"}}},
            u"Towns",
            "Here There Codes Towns "},
           {{{u"Codes", {0.05, u"Basel-Landschaft"}}, {u"Towns", {0.01, u"Basel-Stadt"}}},
            u"Towns",
            "Here There Codes Towns "},
           {{{u"Codes", {0.05, u"MI"}}, {u"Towns", {0.01}}}, u"Codes", "Here There Codes Towns "},
           {{{u"Codes", {0.01, u"MI"}}, {u"Towns", {0.05, u"Ontario"}}},
            u"Codes",
            "Here There Codes Towns "},
           {{{u"Codes", {0}}, {u"Towns", {0}}, {u"Here", {0.001}}, {u"There", {0}}},
            u"Here",
            "Here "},
           {{{u"Codes", {0}}, {u"Here", {0.05}}, {u"There", {0.01}}}, u"There", "Here There "}}) {
    std::string order;
    for (const String& name : all) {
      // Scripted anew in each round, because the function refers to the order and the findings of
      // that round. It notes its name before it looks for an answer, so those that find nothing
      // are listed too.
      At(name.c_str()).find = [&, name](IPropertySet*) {
        order += ToUtf8(name) + ' ';
        const auto at = found.find(name);
        if (at == found.end()) return Answers();
        const ComPtr<IPropertySet> answer = Match(name.c_str(), 10 + at->second.east);
        answer->SetProperty(u"State", Variant(at->second.state));
        return Answers{answer};
      };
    }
    ComPtr<IPropertySet> address;
    EXPECT_EQ(S_OK,
              composite->ReverseGeocode(NewPoint(10, 48).Get(), VARIANT_FALSE, address.Out()));
    EXPECT_EQ(TextOf(address.Get(), u"Match_addr"), expected);
    // Shows that nobody was asked twice, and that postal participants are left alone once a house
    // is found.
    EXPECT_EQ(order, asked);
  }
}

TEST_F(ReverseRequests, AskForCrossingsOnlyThoseThatKnowAddresses) {
  At(u"Codes").categories = {u"Postal"};
  // The type of the result is spelled out because a body that merely throws would give a function
  // without one.
  At(u"Codes").find = [](IPropertySet*) -> Answers {
    throw StatusError{FailWith(E_FAIL, u"This locator has no crossings.")};
  };
  Define({u"Streets", u"Codes"});
  ComPtr<IPropertySet> address;
  EXPECT_EQ(E_FAIL, composite->ReverseGeocode(NewPoint(10, 48).Get(), VARIANT_TRUE, address.Out()));
  // The code would be E_FAIL in either case. The text is what tells that nothing was found nearby
  // from the complaint of Codes.
  EXPECT_EQ(TakeErrorText(), u"Reverse geocoding cannot find address at the specified location.");
}

TEST_F(ReverseRequests, AnswerInTheAddressFieldsOfTheComposite) {
  // Points comes first and fails with E_FAIL, which here does not keep Streets from being asked.
  At(u"Points").status = E_FAIL;
  At(u"Streets").fields = {u"Addr", u"Place"};
  At(u"Streets").single_line = u"Line";
  At(u"Points").single_line = u"Line";
  At(u"Streets").reference = u"EPSG:3857";
  At(u"Streets").find = [](IPropertySet*) {
    return Answers{NewSet({{u"Addr", Variant(u"Hauptstr. 7")},
                           {u"Source", Variant(u"own")},
                           {u"Country", Variant(u"DE")},
                           {u"Shape", Variant(NewPoint(10, 48))}})};
  };
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Streets"});
  // Used backwards for answers: what Streets calls Addr comes out as Street, and Place would come
  // out as City.
  definition->SetProperty(u"CL.Streets.Input", StringArrayToSafeArray({u"Street", u"City"}));
  // An entry may be a name alone or a name with a fixed value, in quotes if the value has a comma.
  definition->SetProperty(
      u"AdditionalReverseOutputs",
      StringArrayToSafeArray({u"Country", u"Source,\"Composite, reverse\"", u"a,b,c", u"Last"}));
  Use(definition.Get());
  const ComPtr<IPoint> point = NewPoint(10, 48);
  ComPtr<IPropertySet> address;
  ASSERT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_TRUE, address.Out()), S_OK);
  // City is there although Streets has no Place, Country is passed on, and Source has the fixed
  // value instead of the participant's "own". Neither "a,b,c" nor Last appears.
  EXPECT_EQ(Show(address.Get()),
            "City=;Country=DE;Loc_name=Streets;Shape=*;"
            "Source=Composite, reverse;Street=Hauptstr. 7");
  // The point was converted to EPSG:3857, the reference of Streets, before it was asked: 10
  // degrees are 1113194.9 meters.
  EXPECT_THAT(At(u"Streets").requests.back(), testing::StartsWith("intersection=True;x=1113194.9"));

  const auto options = [&](const Variant& type) {
    composite->ReverseGeocodeWithOptions(point.Get(), NewSet({{u"addrType", type}}).Get(),
                                         address.Out());
    // Seventeen characters are the length of "intersection=True", so False is cut to "Fals".
    return At(u"Streets").requests.back().substr(0, 17);
  };
  EXPECT_EQ(options(Variant(u"INTERSECTION")), "intersection=True");
  EXPECT_EQ(options(Variant(u"Address")), "intersection=Fals");

  // Unlike E_FAIL, this status of Points reaches the caller, although Streets would have an
  // answer.
  At(u"Points").status = static_cast<HRESULT>(0x80040203);
  EXPECT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_TRUE, address.Out()),
            static_cast<HRESULT>(0x80040203));
  At(u"Points").status = At(u"Streets").status = E_UNEXPECTED;
  // When all participants fail with E_UNEXPECTED, the caller sees the plain E_FAIL of a search
  // that found nothing, and no address.
  EXPECT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_TRUE, address.Out()), E_FAIL);
  EXPECT_FALSE(address);
  // An index that cannot be read keeps its own code, and the error names the participant, even
  // though Streets still fails with another status.
  At(u"Points").status = kIndexUnreadable;
  EXPECT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_TRUE, address.Out()), kIndexUnreadable);
  EXPECT_NE(TakeErrorText().find(u"Points"), String::npos) << "not that nothing is near";

  definition->SetProperty(u"CL.SR.Descr", Variant(u""));
  Use(definition.Get());
  EXPECT_EQ(composite->ReverseGeocode(point.Get(), VARIANT_TRUE, address.Out()), E_INVALIDARG);
}

// ---- Settings ----------------------------------------------------------------------------------

TEST_F(CompositeTest, SharesItsMemoryByTheSizeOfTheIndexes) {
  At(u"Points").index_kilobytes = 100000;
  At(u"Streets").index_kilobytes = 300000;
  // Takes no part in the sharing, since it has no interface by which it could be told its share.
  At(u"Codes").lacks = {ILocatorMemMgr::kIid};
  const ComPtr<IPropertySet> definition = Definition({u"Points", u"Codes", u"Streets"});
  definition->SetProperty(u"RuntimeMemoryLimit", Variant(u"200000 KB"));
  Use(definition.Get());
  EXPECT_EQ(Geocode({}), "U");
  const auto shares = [&] {
    return std::pair(At(u"Points").memory_kilobytes, At(u"Streets").memory_kilobytes);
  };
  // The indexes are 1 to 3 in size, so 200000 KB are split into 50000 and 150000.
  EXPECT_EQ(shares(), std::pair(50000, 150000));
  composite->SetMaxIndexCacheMemoryKB(20000);
  // A quarter of 20000 would be 5000, but Points gets 10240, the least that is handed out.
  // Together the two may therefore exceed the limit. The setter works at once, without another
  // request.
  EXPECT_EQ(shares(), std::pair(10240, 15000));
  // This is 2147483648 KB, one more than a signed number of 32 bits can hold. The quarter for
  // Points is 536870912.
  definition->SetProperty(u"RuntimeMemoryLimit", Variant(u"2048 GB"));
  Use(definition.Get());
  Geocode({});
  EXPECT_GT(shares().first, 500000000) << "a large limit is no small one";
}

TEST_F(CompositeTest, HandsItsSettingsOnWithEachRequest) {
  const ComPtr<IPropertySet> definition = Definition({u"Points"});
  // Changes the settings that are flags and leaves the others alone, so that one loop can prepare
  // the composite and the participant with opposite values.
  const auto set_flags = [](IPropertySet* properties, const char16_t* value) {
    for (const LocatorSetting* setting : kLocatorSettings) {
      if (setting->values.kind != LocatorSetting::kFlag) continue;
      properties->SetProperty(setting->name, Variant(value));
    }
  };
  set_flags(definition.Get(), u"True");
  Use(definition.Get());
  ComPtr<ILocator> participant;
  composite->FindParticipantLocator(u"Points", participant.Out());
  ComPtr<IPropertySet> own;
  participant.As<ILocatorImpl>()->GetProperties(own.Out());
  // These are the participant's live properties, not a copy, so the values the request leaves in
  // them can be read below.
  set_flags(own.Get(), u"False");  // as a host can
  composite->SetReverseDistance(20000);
  // The refused value must leave the 20000 from the line before in force.
  EXPECT_EQ(composite->SetReverseDistance(-1), E_INVALIDARG);
  Geocode({});
  for (const LocatorSetting* setting : kLocatorSettings) {
    if (setting->values.kind != LocatorSetting::kFlag) continue;
    // A flag that belongs to the composite is True again after the request. The others keep the
    // False that was set on the participant.
    EXPECT_EQ(TextOf(own.Get(), setting->name) == u"True",
              setting->owner == LocatorSetting::kComposite)
        << ToUtf8(setting->name);
  }
  // The 20000 of the composite arrives as 15000, the most that is handed on.
  EXPECT_EQ(TextOf(own.Get(), u"ReverseDistance"), u"15000");
  EXPECT_EQ(TextOf(own.Get(), u"ReverseDistanceUnits"), u"Meters");
}

TEST_P(Requests, SettingsAreHandedOnWhenSomebodyHasChangedThem) {
  Define({u"Points"});
  // Keeps the first composite alive when Define replaces it. Both then work with the same
  // participant and can change its settings in turn.
  const ComPtr<CompositeLocator> other = composite;
  ComPtr<ILocator> participant;
  other->FindParticipantLocator(u"Points", participant.Out());
  Define({u"Points"});
  ASSERT_EQ(composite->SetParticipantLocator(u"Points", participant.Get()), S_OK);
  const auto settings = participant.As<IReverseGeocodingProperties>();
  double distance = 0;  // with which the participant was asked
  At(u"Points").find = [&](IPropertySet*) {
    settings->GetReverseDistance(&distance);
    return Answers();
  };
  // The first request has to bring the expected distance. The third must not set it again: handing
  // settings on at each request would give the right distance too, but at a cost this count
  // reveals.
  const auto expect = [&](double expected, const char* after) {
    Geocode({});
    EXPECT_EQ(distance, expected) << after;
    Geocode({});  // finds what the handing itself has changed
    At(u"Points").distances_set = 0;
    Geocode({});
    EXPECT_EQ(At(u"Points").distances_set, 0) << after << ": nothing has changed since";
  };
  composite->SetReverseDistance(50);
  expect(50, "a change of the composite");
  settings->SetReverseDistance(60);
  expect(50, "a change of the participant");
  {
    ComPtr<IPropertySet> own;
    participant.As<ILocatorImpl>()->GetProperties(own.Out());
    // Goes past the setter, so the composite cannot rely on being told and has to notice the
    // change in the properties.
    own->SetProperty(u"ReverseDistance", Variant(70));
  }
  expect(50, "a change of the participant's properties");
  {
    ComPtr<IPropertySet> own;
    composite->GetProperties(own.Out());
    // The same detour on the side of the composite: the new 80 must be handed on although no
    // setter of the composite was called.
    own->SetProperty(u"ReverseDistance", Variant(80));
  }
  expect(80, "a change of the composite's properties");
  ComPtr<IPropertySet> match;
  other->GeocodeAddress(NewPropertySet().Get(), match.Out());
  EXPECT_EQ(distance, 80) << "one without a distance leaves it as it is";
  other->SetReverseDistance(20);
  other->GeocodeAddress(NewPropertySet().Get(), match.Out());
  EXPECT_EQ(distance, 20);
  // The other composite has left 20 on the participant, so this one must see that its own 80 is no
  // longer there.
  expect(80, "a request of another composite");
  // While the participant works on a table its settings must not change under it, so the 90 waits
  // and the requests still see 80.
  At(u"Points").is_matching_a_table = true;
  composite->SetReverseDistance(90);
  Geocode({});
  Geocode({});
  EXPECT_EQ(distance, 80);
  At(u"Points").is_matching_a_table = false;
  // The change that was held back must not be forgotten: the first request after the table hands
  // it on.
  expect(90, "a table");
}

}  // namespace

}  // namespace Vrel
