// A composite over participants that a test scripts. They lie in a real folder and are opened by
// the real workspace, so everything but their answers is as in use.
//
//   At(u"Points").find = [](IPropertySet*) { return Answers{Match(u"Hauptstr. 7", 9.99, 48.4)}; };
//   Define({u"Points", u"Streets"});
//   EXPECT_EQ(Geocode({{u"Street", u"Hauptstr. 7"}}), "Points: Hauptstr. 7");
#ifndef TESTS_COMPOSITE_COMPOSITE_TEST_H_
#define TESTS_COMPOSITE_COMPOSITE_TEST_H_

#include <gmock/gmock.h>

#include <map>
#include <mutex>
#include <thread>

#include "composite/composite_locator.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "locators/batch/batch_locate_info.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "new_set.h"
#include "platform/system/files.h"
#include "temp_folder.h"
#include "workspaces/folder/locator_file.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

using Answers = std::vector<ComPtr<IPropertySet>>;

// "City=Ulm;Street=Elm": by name, objects as "*".
inline std::string Show(IPropertySet* set) {
  // A null set gives "(none)", while a set without properties gives an empty text, so a test can
  // tell the two apart.
  if (!set) return "(none)";
  PropertySetIterator all;
  all.Load(set);
  // The map sorts the names, so the text doesn't depend on the order in which the properties were
  // set: Street set before City still shows as "City=Ulm;Street=Elm".
  std::map<std::string, std::string> texts;
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const VARIANT& value = all.Values()[i];
    texts[ToUtf8(ViewOfText(all.Names()[i]))] =
        value.vt == VT_UNKNOWN ? "*" : ToUtf8(VariantToText(value));
  }
  std::string joined;
  for (const auto& [name, text] : texts) joined += (joined.empty() ? "" : ";") + name + "=" + text;
  return joined;
}

// Gives "-" both for a null set and for a property that can't be read, so a comparison with a real
// text simply fails instead of the helper.
inline String TextOf(IPropertySet* set, const char16_t* name) {
  String text;
  if (!set || Failed(GetPropertyAsString(set, name, &text))) return u"-";
  return text;
}

inline ComPtr<IPoint> NewPoint(double x, double y, const char16_t* reference = kWgs84Text) {
  const ComPtr<ISpatialReference> known = MakeSpatialReference(reference);
  return MakePoint(x, y, known.Get());
}

// The least that counts as a match here. It has no Loc_name, so the "Points" in "Points: Hauptstr.
// 7" has to come from the composite.
inline ComPtr<IPropertySet> Match(const char16_t* address, double x = 10, double y = 48) {
  return NewSet({{u"Match_addr", Variant(address)},
                 {u"Status", Variant(u"M")},
                 {u"Shape", Variant(NewPoint(x, y))}});
}

// What a participant has and does.
struct Script {
  // Used twice: ScriptedLocator offers them as its address fields, and Definition copies them to
  // the participant's ".Input" entry. A change after Definition reaches only the first, so set
  // them before.
  StringArray fields = {u"Street", u"City"};
  // While this is null, the participant has no ISingleLineAddressInput at all, whatever `lacks`
  // says.
  const char16_t* single_line = nullptr;
  std::vector<GUID> lacks;  // interfaces
  // These very objects are handed out, after Shape, and not copies of them. A test can therefore
  // look here to see whether the composite altered a participant's field.
  std::vector<ComPtr<IField>> output = {NewField(u"Match_addr", kFieldText, 100)};
  bool has_z = false;
  double z_min = 0, z_max = 0;
  const char16_t* reference = kWgs84Text;
  StringArray categories;
  int32_t index_kilobytes = 0;
  String release = u"10.1";
  bool can_be_copied = false;

  // A failing code is returned by Ask in place of running `find`, and by CheckLocatorValid.
  HRESULT status = S_OK;
  // No answers still means success: GeocodeAddress then leaves its result unset, and
  // FindCandidates hands out an empty list.
  std::function<Answers(IPropertySet* request)> find = [](IPropertySet*) { return Answers(); };
  bool throws = false;                          // what goes wrong in `find`, as a host's class may
  std::function<void()> on_properties = [] {};  // whenever it gets some

  // What came of it.
  int opened = 0;
  // One entry per call of Ask, in the form of Show, including calls that then fail.
  std::vector<std::string> requests;
  std::thread::id thread;
  // Stays -1 until SetMaxIndexCacheMemoryKB is called, so a limit of 0 can be told from none.
  int32_t memory_kilobytes = -1;
  // Both what the participant starts with and what came of it, as the setter overwrites it.
  int32_t minimum_score = 10;
  int distances_set = 0;
  int tables = 0;
  // Makes PrepareChange answer E_ACCESSDENIED. MatchTable doesn't set it; a test does.
  bool is_matching_a_table = false;
  // Empty until SetAllowedAddressTypes is called; a null argument is kept as "(all)".
  std::string types;
};

// The workspace makes these objects, so a test has no pointer to them. What they do and what came
// of it is therefore kept in a static map under the locator's name. Objects of the same name share
// one Script: if a file is opened twice, its counts add up.
class ScriptedLocator final
    : public WithFaces<BareboneLocator, IAddressCandidates, IAdvancedGeocoding2,
                       IIntersectionGeocoding, ISingleLineAddressInput, ICompleter,
                       IReverseGeocoding, ILocatorMemMgr, ICategoryHierarchyReader,
                       IGeocodingPropertiesImpl> {
 public:
  // Adding an entry to a std::map doesn't move the others, so a reference from At stays good while
  // further participants are scripted. It ends when the next fixture clears the map.
  static inline std::map<String, Script> scripts;
  explicit ScriptedLocator(IUnknown* outer) : WithFaces(outer) {}

  HRESULT SetProperties(IPropertySet* properties) override {
    // This is what "opened" means in the tests: the number of times properties were given to a
    // locator of this name. It is counted before the base class sees them, so an opening that
    // fails there counts as well.
    ++Mine().opened;
    Mine().on_properties();
    properties_ = ComPtr(properties);
    return BareboneLocator::SetProperties(properties);
  }
  HRESULT GetVersion(BSTR* out) override { return HandOut(Mine().release, out); }
  HRESULT GetMinimumCandidateScore(int32_t* out) override {
    return HandOut(Mine().minimum_score, out);
  }
  HRESULT SetMinimumCandidateScore(int32_t score) override {
    Mine().minimum_score = score;
    return S_OK;
  }
  HRESULT GetMinimumMatchScore(int32_t* out) override { return HandOut(85, out); }
  HRESULT SetReverseDistance(double distance) override {
    ++Mine().distances_set;
    return BareboneLocator::SetReverseDistance(distance);
  }

  HRESULT GetAddressFields(IFields** out) override {
    const ComPtr<IFieldsEdit> fields = NewFields();
    for (const String& name : Mine().fields) {
      fields->AddField(NewField(name.c_str(), kFieldText, 50).Get());
    }
    return fields.CopyTo(out);
  }
  // Whoever comes through QueryInterface gets here only if `single_line` was set, because
  // InternalQueryInterface refuses the interface otherwise.
  HRESULT GetSingleLineAddressField(IField** out) override {
    return NewField(Mine().single_line, kFieldText, 200).CopyTo(out);
  }
  HRESULT GetSingleLineFieldNames(VARIANT*) override { return E_NOTIMPL; }

  // Shape comes first and the scripted fields follow in their order. The Z range is set on the
  // reference even when `has_z` is false; only the geometry definition says whether there are Z
  // values.
  HRESULT GetMatchFields(IFields** out) override {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(Mine().reference);
    reference->SetZRange(Mine().z_min, Mine().z_max);
    const auto definition = MakeGeometryDefinition(IGeometry::kPoint, reference.Get());
    definition->SetHasZ(Mine().has_z ? VARIANT_TRUE : VARIANT_FALSE);
    const ComPtr<IFieldEdit> shape = NewField(u"Shape", kFieldGeometry);
    shape->PutGeometryDefinition(definition.Get());
    const ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(shape.Get());
    for (const auto& field : Mine().output) fields->AddField(field.Get());
    return fields.CopyTo(out);
  }
  HRESULT GetCandidateFields(IFields** out) override { return GetMatchFields(out); }
  HRESULT GetStandardizedFields(IFields** out) override { return GetAddressFields(out); }
  HRESULT GetIntersectionCandidateFields(IFields** out) override { return GetMatchFields(out); }

  // The first answer is the match, so a script puts its best one first. With no answer the method
  // may return S_OK and leave `out` as it was, and callers such as MatchTable have to check for
  // null.
  HRESULT GeocodeAddress(IPropertySet* request, IPropertySet** out) override {
    Answers answers;
    const HRESULT hr = Ask(request, &answers);
    if (!answers.empty()) answers[0].CopyTo(out);
    return hr;
  }
  HRESULT FindCandidates(IPropertySet* request, IArray** out) override {
    Answers answers;
    const HRESULT hr = Ask(request, &answers);
    ComPtr<IArray> list = NewArray();
    for (const auto& answer : answers) list->Add(answer.Get());
    // Handed out on success only, with the list's own reference passing to the caller. Success
    // without answers gives an empty list, not null.
    if (Succeeded(hr)) *out = list.Detach();
    return hr;
  }
  HRESULT GeocodeStandardized(IPropertySet* request, IPropertySet** out) override {
    return GeocodeAddress(request, out);
  }
  HRESULT FindStandardizedCandidates(IPropertySet* request, IArray** out) override {
    return FindCandidates(request, out);
  }
  // Any answer from `find` counts as an intersection; what is in it doesn't matter.
  HRESULT DetectIntersection(IPropertySet* request, VARIANT_BOOL* out) override {
    Answers answers;
    const HRESULT hr = Ask(request, &answers);
    *out = answers.empty() ? VARIANT_FALSE : VARIANT_TRUE;
    return hr;
  }
  // The flag is raised before anybody is asked, so it is set even if the request fails or finds
  // nothing.
  HRESULT MatchAddressWithIntersectionFlag(IPropertySet* request, VARIANT_BOOL* flag,
                                           IPropertySet** out) override {
    *flag = VARIANT_TRUE;
    return GeocodeAddress(request, out);
  }
  HRESULT Suggest(IPropertySet* request, IArray** out) override {
    return FindCandidates(request, out);
  }
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override {
    double x, y;
    point->GetXY(&x, &y);
    // Turns the point into an ordinary request, so that `find` and `requests` serve this direction
    // too. Only x and the intersection flag go in; a script can't see y.
    return GeocodeAddress(
        NewSet({{u"x", Variant(x)}, {u"intersection", Variant(intersection != 0)}}).Get(), out);
  }

  HRESULT SetMaxIndexCacheMemoryKB(int32_t kilobytes) override {
    Mine().memory_kilobytes = kilobytes;
    return S_OK;
  }
  HRESULT GetIndexSizeKB(int32_t* out) override { return HandOut(Mine().index_kilobytes, out); }
  HRESULT GetCategoryHierarchy(IArray** out) override {
    ComPtr<IArray> list = NewArray();
    for (const String& name : Mine().categories) {
      list->Add(NewSet({{u"name", Variant(name)}}).Get());
    }
    return list.CopyTo(out);
  }
  HRESULT GetAllowedAddressTypes(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetAllowedAddressTypes(const char16_t* types) override {
    Mine().types = types ? ToUtf8(types) : "(all)";
    return S_OK;
  }

  // The copy needs no more than the name, since that leads it to the same Script. It gets no
  // properties, so `opened` doesn't change. QueryInterface takes a reference for the caller before
  // `copy` gives up its own.
  HRESULT Clone(IUnknown** out) override {
    if (!Mine().can_be_copied) return E_NOTIMPL;
    const auto copy = MakeObject<ScriptedLocator>(nullptr);
    copy->SetName(name_.c_str());
    return copy->QueryInterface(IClone::kIid, reinterpret_cast<void**>(out));
  }
  HRESULT ConvertStoredPaths(bool, const String&) override { return S_OK; }
  HRESULT PrepareChange() override { return Mine().is_matching_a_table ? E_ACCESSDENIED : S_OK; }
  HRESULT MatchTable(ITable* input, const char16_t* columns, const char16_t*, IUnknown* output,
                     const char16_t* output_fields, IPropertySet* copies,
                     ITrackCancel* tracker) override {
    ++Mine().tables;
    const BatchRequest request = {.input = input,
                                  .address_fields = columns,
                                  .output = output,
                                  .output_fields = output_fields,
                                  .fields_to_copy = copies,
                                  .tracker = tracker};
    // Each row goes through GeocodeAddress and so leaves an entry in `requests`, just as a single
    // request does.
    return request.MatchInTurn(Outer(), [&](IPropertySet* address) {
      ComPtr<IPropertySet> match;
      Check(GeocodeAddress(address, match.Out()));
      // GeocodeAddress leaves `match` null when the script has no answer, and the row then gets a
      // set with the status "U".
      return match ? match : NewSet({{u"Status", Variant(u"U")}});
    });
  }
  HRESULT CheckLocatorValid() override { return Mine().status; }
  HRESULT MatchRecordBatch(ITable*, const char16_t*, const char16_t*, ITable*, const char16_t*,
                           const char16_t*, const char16_t*, ITrackCancel*) override {
    return E_NOTIMPL;
  }
  HRESULT MatchRowBatch(ICursor*, const char16_t*, IRowSink*, const char16_t*, IPropertySet*,
                        ITrackCancel*) override {
    return E_NOTIMPL;
  }

 protected:
  // Refuses what the script lacks before the base class is asked, with a null result as COM
  // demands. The script is read at each call, so a change to `lacks` also affects a locator that
  // is already open.
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override {
    const std::vector<GUID>& lacks = Mine().lacks;
    if (std::ranges::find(lacks, iid) == lacks.end() &&
        (iid != ISingleLineAddressInput::kIid || Mine().single_line)) {
      return WithFaces::InternalQueryInterface(iid, out);
    }
    *out = nullptr;
    return E_NOINTERFACE;
  }

 private:
  // Uses `at`, not the index operator: a name that was never scripted throws std::out_of_range
  // instead of quietly getting a default Script. Definition calls At for its participants, which
  // makes their entries.
  Script& Mine() { return scripts.at(name_.empty() ? u"" : name_); }
  // All requests end up here. The order matters: the request is noted first, then the scripted
  // failure is returned, and only then does `find` run. A test can thus see that a failing
  // participant was asked.
  HRESULT Ask(IPropertySet* request, Answers* answers) {
    Script& script = Mine();
    {
      // One lock for all scripts, held only while the request is noted. `find` runs outside it, so
      // a slow participant doesn't hold up the others, and a script that changes shared data on
      // several threads needs a lock of its own.
      static std::mutex lock;  // a table may run beside other requests
      const std::lock_guard guard(lock);
      script.requests.push_back(Show(request));
      script.thread = std::this_thread::get_id();
    }
    if (Failed(script.status)) return script.status;
    const auto find = [&] { *answers = script.find(request); };
    // With `throws`, an exception from `find` leaves this method and reaches the caller. Otherwise
    // Guard runs `find` and supplies the result code.
    return script.throws ? (find(), S_OK) : Guard(find);
  }
};
// Definition writes this id to the participants' files, and `participants_` ties it to
// ScriptedLocator.
inline constexpr GUID kScriptedLocatorClass = Uuid("5B0E5F0A-6D0B-4F5D-9E0E-6C1D0B7B4A12");

// The usual course: script the participants with At, build a Definition, change single keys if
// need be, and pass it to Use, which makes the composite. Define does the last steps in one.
// `find` may be set later, as it is looked up with each request.
class CompositeTest : public testing::Test {
 protected:
  CompositeTest() {
    // The map is static and would otherwise carry scripts and counts over from the test before.
    ScriptedLocator::scripts.clear();
    ScriptedLocator::scripts[u""];  // before the workspace has named it
    // Error information belongs to the thread, so what an earlier test left would turn up in
    // ErrorText.
    SetErrorInfo(nullptr);
  }

  // Makes an entry with the defaults if there is none yet.
  Script& At(const char16_t* participant) { return ScriptedLocator::scripts[participant]; }

  // The definition of a composite over these participants, each with the same fields.
  ComPtr<IPropertySet> Definition(const StringArray& participants) {
    ComPtr<IPropertySet> set = NewSet({{u"CL.SR.Descr", Variant(kWgs84Text)},
                                       {u"CL.Locator", StringArrayToSafeArray(participants)},
                                       {u"CLSID", Variant(GuidToText(kCompositeLocatorClass))},
                                       {u"FieldNames.0", Variant(u"Address")},
                                       {u"UseMultithreading", Variant(use_threads)}});
    SetFields(set.Get(), {u"Street", u"City"});
    for (const String& name : participants) {
      const String key = u"CL." + name;
      set->SetProperty((key + u".Name").c_str(), Variant(name));
      // A relative place, which goes with the DefaultPath that Use sets to the test's folder.
      set->SetProperty((key + u".LocWks").c_str(), Variant(u"Type=Local;Path=\".\""));
      set->SetProperty((key + u".Input").c_str(), StringArrayToSafeArray(At(name.c_str()).fields));
      // A file that is there stays as it is. This lets a test store a composite under a name first
      // and then list it as a participant.
      if (FileExists(folder / (name + u".loc"))) continue;
      Store(name, NewSet({{u"CLSID", Variant(GuidToText(kScriptedLocatorClass))}}).Get());
    }
    return set;
  }
  // Four arrays side by side, one entry per field, so they must be of equal length. The names
  // serve as their own aliases, while `aliases`, a list of blank texts, goes to FieldsRequired.
  static void SetFields(IPropertySet* set, const StringArray& names) {
    const StringArray aliases(names.size()), sizes(names.size(), u"50");
    set->SetProperty(u"Fields", StringArrayToSafeArray(names));
    set->SetProperty(u"FieldAliases", StringArrayToSafeArray(names));
    set->SetProperty(u"FieldsRequired", StringArrayToSafeArray(aliases));
    set->SetProperty(u"FieldSizes", StringArrayToSafeArray(sizes));
  }
  // ASSERT_EQ only works in functions without a result, and it leaves just this one: the test goes
  // on after a failure here.
  void Store(const String& name, IPropertySet* properties) {
    ASSERT_EQ(S_OK, WriteLocatorFile(folder / (name + u".loc"), u"Address", u"", properties));
  }
  // Writes DefaultPath into the caller's set and replaces `composite` with a new object, so
  // nothing opened before is in use any more. Participants aren't opened yet; that waits for a
  // request.
  void Use(IPropertySet* definition) {
    definition->SetProperty(u"DefaultPath", Variant(folder / u""));
    composite = MakeObject<CompositeLocator>();
    composite->SetName(u"Town");
    ASSERT_EQ(S_OK, composite->SetProperties(definition));
  }
  void Define(const StringArray& participants) { Use(Definition(participants).Get()); }

  // "Points: Hauptstr. 7", "U" for no match, or the failure.
  std::string Geocode(const std::vector<std::pair<const char16_t*, Variant>>& request) {
    ComPtr<IPropertySet> match;
    const HRESULT hr = composite->GeocodeAddress(NewSet(request).Get(), match.Out());
    // E_FAIL, for example, reads "80004005".
    if (Failed(hr)) return ToUtf8(Format(u"%08X", static_cast<uint32_t>(hr)));
    if (TextOf(match.Get(), u"Status") == u"U") return "U";
    // A success without a result set gives "-: -", as TextOf answers "-" for null, and so can't
    // pass for "U".
    return ToUtf8(TextOf(match.Get(), u"Loc_name") + u": " + TextOf(match.Get(), u"Match_addr"));
  }
  // Whether the answer says that somebody ran out of time.
  bool HasTimedOut(const char16_t* street) {
    ComPtr<IPropertySet> match;
    bool has_timed_out = false;
    composite->GeocodeAddress(NewSet({{u"Street", Variant(street)}}).Get(), match.Out());
    GetPropertyAsBool(match.Get(), u"Timeout_expired", &has_timed_out);
    return has_timed_out;
  }
  // For use as an answer in `find`: no match, but marked as out of time.
  static ComPtr<IPropertySet> TimedOut() {
    return NewSet({{u"Status", Variant(u"U")}, {u"Timeout_expired", Variant(true)}});
  }
  static std::string ErrorText() {
    ComPtr<IErrorInfo> info;
    BString text;
    // GetErrorInfo also takes the error away from the thread, so a second call gives an empty text
    // unless something has failed in between.
    if (GetErrorInfo(info.Out()) == S_OK) info->GetDescription(text.Out());
    return ToUtf8(text);
  }

  // Members are destroyed in reverse order: the composite goes first, then the folder, and these
  // classes last, when nothing uses them any longer.
  ClassForTest<LocatorName, kLocatorNameClass> names_;
  ClassForTest<LocatorWorkspaceName, kLocatorWorkspaceNameClass> workspace_names_;
  ClassForTest<LocatorManager, kLocatorManagerClass> managers_;
  ClassForTest<CompositeLocator, kCompositeLocatorClass> composites_;
  ClassForTest<ScriptedLocator, kScriptedLocatorClass> participants_;
  TempFolder folder;
  // Read by Definition, so it has to be set before that or Define is called.
  bool use_threads = false;
  ComPtr<CompositeLocator> composite;
};

}  // namespace Vrel

#endif  // TESTS_COMPOSITE_COMPOSITE_TEST_H_
