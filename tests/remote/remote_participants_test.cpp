// A web service among other locators, and asked by many at once.
#include <condition_variable>
#include <future>

#include "composite/composite_locator.h"
#include "composite/locator_adapter.h"
#include "module/values/field_names.h"
#include "module/values/variants.h"
#include "platform/data/store_fixture.h"
#include "remote_test.h"
#include "workspaces/folder/locator_file.h"

namespace Vrel {

namespace {

// A composite of the streets of a town and, behind them, the web service.
class RemoteParticipants : public testing::TestWithParam<std::tuple<Service, bool>> {
 protected:
  // Both participants are put into the folder first. The composite is then written as a file that
  // refers to them by name in the same folder, and opened last.
  void SetUp() override {
    web_.AddStreets();
    web_.OpenService(service_);
    const auto definition = NewRequest({
        {u"CLSID", GuidToText(kCompositeLocatorClass).c_str()},
        {u"CL.SR.Descr", kWgs84Text},
        {u"UseMultithreading", std::get<bool>(GetParam()) ? u"True" : u"False"},
        {u"FieldNames.0", u"Address"},
        {u"CL.Streets.Name", u"Streets"},
        {u"CL.Web.Name", u"Web"},
        {u"CL.Streets.LocWks", u"Type=Local;Path=\".\""},
        {u"CL.Web.LocWks", u"Type=Local;Path=\".\""},
    });
    // Stores a list as a SAFEARRAY. The Input lists map the composite's fields to a participant's
    // inputs by position; the blank in the one for Web is an input that neither Road nor Town
    // feeds.
    const auto set = [&](const char16_t* name, const StringArray& texts) {
      definition->SetProperty(name, StringArrayToSafeArray(texts));
    };
    set(u"CL.Locator", {u"Streets", u"Web"});
    set(u"Fields", {u"Road", u"Town"});
    set(u"FieldAliases", {u"Road", u"Town"});
    set(u"FieldsRequired", {u"True", u"False"});
    set(u"FieldSizes", {u"80", u"40"});
    set(u"CL.Streets.Input", {u"Road", u"Town"});
    set(u"CL.Web.Input", {u"Road", u" ", u"Town"});
    ASSERT_EQ(S_OK, WriteLocatorFile(web_.folder / u"Both.loc", u"Address", u"", definition.Get()));
    both_ = web_.Open(u"Both");
  }

  // Members are made in this order and destroyed in reverse. The handler inside web_ reads
  // service_ and is_down_, so both have to stand before it.
  const Service service_ = std::get<Service>(GetParam());
  ClassForTest<CompositeLocator, kCompositeLocatorClass> composites_;
  // Atomic because the test changes it while the server's handler may read it.
  std::atomic<bool> is_down_ = false;
  RemoteLocators web_{[this](const std::string& path) -> HttpServer::Reply {
    if (is_down_) return "x";
    // Only a path with "Harbour" gets a place; other roads get a well-formed answer without any,
    // which differs from the "x" of a service that is down.
    const bool is_known = path.find("Harbour") != path.npos;
    return HttpServer::Answer(
        200, FoundBy(service_, is_known ? std::vector<Place>{{"1 HARBOUR RD", -72.5, 42.1}}
                                        : std::vector<Place>()));
  }};
  ComPtr<ILocator> both_;
};
INSTANTIATE_TEST_SUITE_P(Of, RemoteParticipants,
                         testing::Combine(testing::Values(Service::kNAVTEQ, Service::kTarnwell),
                                          testing::Bool()),
                         [](const auto& info) {
                           return NameOf(std::get<Service>(info.param)) +
                                  (std::get<bool>(info.param) ? "OnThreads" : "RowByRow");
                         });

TEST_P(RemoteParticipants, AnswerWhatTheOthersDoNotKnow) {
  const auto geocoding = both_.As<IAddressGeocoding>();
  // Joins status and participant, so an unmatched address gives "U " with nothing after the space.
  const auto ask = [&](const char16_t* road) {
    const auto match = Geocode(geocoding.Get(), NewRequest({{u"Road", road}}).Get());
    return ToUtf8(TextOf(match.Get(), u"Status") + u" " + TextOf(match.Get(), u"Loc_name"));
  };
  EXPECT_EQ("M Streets", ask(u"120 N Main St"));
  EXPECT_EQ("M Web", ask(u"1 Harbour Rd"));
  EXPECT_EQ("U ", ask(u"1 Nowhere Rd"));
  // With the service down, the streets still answer, and an address only the service knows becomes
  // unmatched instead of failing the composite.
  is_down_ = true;
  EXPECT_EQ("M Streets", ask(u"120 N Main St"));
  EXPECT_EQ("U ", ask(u"1 Harbour Rd"));
  // The table below needs the service again.
  is_down_ = false;

  ASSERT_EQ(S_OK, CreateWorkspaceFile((web_.folder / u"work.gpkg").c_str()));
  const auto store = OpenStreetFile(web_.folder / u"work.gpkg");
  ComPtr<ITable> input, output;
  const auto fields = MakeFields({{u"Id", kFieldIdentifier}, {u"Road", kFieldText, 40}});
  ASSERT_EQ(S_OK,
            store->CreateTable(u"Addresses", fields.Get(), nullptr, nullptr, nullptr, input.Out()));
  ASSERT_EQ(S_OK, InsertNames(input.Get(), {u"1 Harbour Rd", u"120 N Main St", u"1 Nowhere Rd"}));
  // What the composite answers, and the road.
  ComPtr<IFields> match_fields;
  ASSERT_EQ(S_OK, geocoding->GetMatchFields(match_fields.Out()));
  // Listed before Asked is added, so the list passed to MatchTable names only the composite's own
  // fields. Asked is filled separately, from the input's Road column.
  const StringArray names = ListFieldNames(match_fields.Get());
  String list;
  for (const String& name : names) list += (list.empty() ? u"" : u",") + name;
  ASSERT_EQ(S_OK,
            match_fields.As<IFieldsEdit>()->AddField(NewField(u"Asked", kFieldText, 40).Get()));
  ASSERT_EQ(S_OK, store->CreateTable(u"Answers", match_fields.Get(), nullptr, nullptr, nullptr,
                                     output.Out()));
  // "Road," gives the first input a column and leaves the second, Town, without one.
  ASSERT_EQ(S_OK, geocoding->MatchTable(input.Get(), u"Road,", nullptr, output.Get(), list.c_str(),
                                        NewRequest({{u"Asked", u"Road"}}).Get(), nullptr));
  // Rows are picked by the road they were asked with, so their order in the output does not
  // matter. The unmatched address must have its row too, with an empty locator name.
  const auto locator_of = [&](const char16_t* condition) {
    return ReadColumn(output.Get(), FindField(output.Get(), u"Loc_name"), condition);
  };
  EXPECT_EQ(StringArray{u"Web"}, locator_of(u"Asked = '1 Harbour Rd' AND Status = 'M'"));
  EXPECT_EQ(StringArray{u"Streets"}, locator_of(u"Asked = '120 N Main St' AND Status = 'M'"));
  EXPECT_EQ(StringArray{u""}, locator_of(u"Asked = '1 Nowhere Rd' AND Status = 'U'"));
}

TEST(RemoteLocatorThreads, TenRequestsOfAnAdapterAreUnderWayAtOnce) {
  std::mutex mutex;
  std::condition_variable all_there;
  int inside = 0;
  RemoteLocators web([&](const std::string& path) {
    std::unique_lock lock(mutex);
    // The count never goes down, so a handler that starts waiting after the tenth arrival passes
    // at once. If requests were sent one after another, the first would wait 15 seconds and then
    // get an empty answer.
    if (++inside == 10) all_there.notify_all();
    // Nobody gets an answer before the tenth has asked.
    if (!all_there.wait_for(lock, std::chrono::seconds(15), [&] { return inside >= 10; })) {
      return HttpServer::Answer(200, Found({}));
    }
    // Echoes the two characters after the first "=", such as T3, so a caller can tell its own
    // answer from another's.
    return HttpServer::Answer(200, Found({{path.substr(path.find("=") + 1, 2).c_str(), 1, 1}}));
  });
  const auto adapter = MakeObject<LocatorAdapter>(web.OpenNAVTEQ().Get());
  std::vector<std::future<String>> matches;
  for (int i = 0; i < 10; ++i) {
    // Forces a thread for each request; deferred tasks would run one by one in get and never meet.
    // The index is copied because the loop changes it meanwhile.
    matches.push_back(std::async(std::launch::async, [&, i] {
      const String town = Format(u"T%d", i);
      return TextOf(Geocode(adapter.Get(), NewRequest({{u"City", town.c_str()}}).Get()).Get(),
                    u"Match_addr");
    }));
  }
  for (int i = 0; i < 10; ++i) {
    // Shows that no answer reached the wrong caller.
    EXPECT_EQ(Format(u"T%d", i), matches[i].get());
  }
  // Requests under way together do not share a connection.
  EXPECT_EQ(10u, web.server.ConnectionCount());
}

}  // namespace

}  // namespace Vrel
