// The broker's settings, its participants and what it shows its hosts. How it chooses participants
// stands in participant_choice.cpp, how it answers in request_road.h.
#include "broker/broker_composite_locator.h"

#include <algorithm>

#include "broker/address_estimate.h"
#include "broker/match_collection.h"
#include "composite/locator_adapter.h"
#include "composite/participant_settings.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/diag/locator_logger.h"
#include "module/diag/logger.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/broker_paths.h"
#include "module/workspaces/locator_connection.h"
#include "module/xml/xml.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/core/path.h"
#include "platform/data/arrays.h"
#include "platform/system/files.h"

namespace Vrel {

// A logger is there from the beginning, since WillLog asks it without testing for null.
BrokerCompositeLocator::BrokerCompositeLocator(IUnknown* outer)
    : WithFaces(outer),
      locator_logger_(MakeObject<LocatorLogger>(std::make_shared<ServerLogger>())) {}

HRESULT BrokerCompositeLocator::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  // Other interfaces are answered without the lock, so a query for them does not wait for a
  // request that holds it.
  if (!DependsOnParticipants(iid)) return WithFaces::InternalQueryInterface(iid, out);
  const Turn turn(lock_);
  if (iid == ICompleter::kIid) {  // depends on the suggestion service alone
    *out = nullptr;
    // Whether this interface is offered can change with each SetProperties, which drops the
    // suggestion service and sets it anew only if its settings are there.
    if (!suggestions_) return E_NOINTERFACE;
    // The caller owns the pointer it gets, so it is counted here.
    static_cast<ICompleter*>(this)->AddRef();
    *out = static_cast<ICompleter*>(this);
    return S_OK;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

// Hands out a new broker without settings or participants: nothing of this one is copied, and the
// host has to give it properties before it can answer.
HRESULT BrokerCompositeLocator::Clone(IUnknown** out) {
  return GuardOut(out, [&] {
    return MakeObject<BrokerCompositeLocator>()->QueryInterface(IClone::kIid,
                                                                reinterpret_cast<void**>(out));
  });
}

// ---- Logs --------------------------------------------------------------------------------------

bool BrokerCompositeLocator::WillLog(int32_t level) const {
  VARIANT_BOOL answer = VARIANT_TRUE;  // some receivers leave it as it is
  return Succeeded(locator_logger_->WillLog(level, &answer)) && answer;
}

HRESULT BrokerCompositeLocator::SetLocatorLogger(ILocatorLogger* logger) {
  // Null is refused because the logger is used elsewhere without a test.
  if (!logger) return E_INVALIDARG;
  return InTurn([&] {
    Check(PrepareChange());
    locator_logger_ = ComPtr(logger);
  });
}

void BrokerCompositeLocator::LogMatchResult(IPropertySet* candidate, const String& locator_name) {
  // The text is built inside the function handed to Tell, and the properties of the candidate are
  // read only there.
  Tell(u"BrokerCompositeLocator::_LogMatchResult", [&] {
    double score = 0;
    String address;
    GetPropertyAsDouble(candidate, u"Score", &score);
    GetPropertyAsString(candidate, u"Match_addr", &address);
    return Format(u"'%s' matches '%s' Score=%f'", locator_name, address, score);
  });
}

// ---- Settings ----------------------------------------------------------------------------------

namespace {

// FailWith takes the sentence along with the code, and the exception carries the code out to the
// Guard around the reading of settings.
[[noreturn]] void RefuseSetting(HRESULT code, const Sentence& sentence) {
  throw StatusError{FailWith(code, sentence)};
}

// A share of a table's rows in percent.
uint32_t ReadPercent(IPropertySet* properties, const char16_t* name, int32_t absent) {
  int32_t percent;
  GetPropertyAsLong(properties, name, &percent, absent);
  // Tested while still signed: after the cast below, -1 would be a huge share. Both 0 and 100 are
  // allowed.
  if (percent < 0 || percent > 100) {
    RefuseSetting(E_INVALIDARG, Sentence(u"\"%s\" is %d, but has to be 0 to 100.", name, percent));
  }
  return percent;
}

// A path that stands alone in its property, without its quotes.
bool ReadOnePath(IPropertySet* properties, const char16_t* name, String* out) {
  StringArray values;
  // No value and several values count alike as no path, and the callers then go on without it.
  if (Failed(GetPropertyStrings(properties, name, &values)) || values.size() != 1) return false;
  *out = TakeOff(values[0], u'"', u'"');
  return true;
}

}  // namespace

// The base class reads its part first, and the broker's settings are read only if that succeeded.
// The lock is held throughout, so no request sees half of the new settings. A failure in between
// does not bring back the settings that were already replaced.
HRESULT BrokerCompositeLocator::SetProperties(IPropertySet* properties) {
  const Turn turn(lock_);
  const HRESULT hr = CompositeLocator::SetProperties(properties);
  if (Failed(hr)) return hr;
  return Guard([&] {
    ReadParticipantsAgain();
    IPropertySet* const set = properties_.Get();
    GetPropertyAsString(set, u"separator_list", &settings_.separators, u" ");
    String data_folder;
    if (const HRESULT read = GetPropertyAsString(set, u"BrokerDataFolder", &data_folder);
        Failed(read)) {
      RefuseSetting(read, u"A broker needs its recognition data: \"BrokerDataFolder\" is missing.");
    }
    if (!default_path_.empty()) NormalizePath(&data_folder, default_path_);
    MatcherSource source;
    // Kept in a local source until it is complete, so that it can be compared with the one from
    // which the present matcher was loaded.
    source.folder = ResolveAgainstWorkspace(data_folder);

    GetPropertyAsBool(set, u"UseBrokerHeuristic", &settings_.use_heuristic);
    settings_.heuristic_threshold = ReadPercent(set, u"BrokerHeuristicThreshold", 70);
    settings_.heuristic_minimum_match = ReadPercent(set, u"BrokerHeuristicMinmatchThreshold", 30);

    bool is_logged = false;
    GetPropertyAsBool(set, u"BrokerIsLogged", &is_logged);
    if (is_logged &&
        !Geocoding::GetLogger(set, u"BrokerLogPath", u"BrokerLogLevel", &broker_log_)) {
      return E_OUTOFMEMORY;
    }
    const auto log_step = [&](const char16_t* step) {
      LogLine(broker_log_, Geocoding::kLogLow, step);
    };

    int32_t version;
    GetPropertyAsLong(set, u"BrokerMatcherVersion", &version, 202);
    // Tested in either case, but this number is used only when another process ranks. Otherwise
    // GetMatcher derives the version from the data that it loaded.
    if (version != 202 && version != 210 && version != 260) {
      if (broker_log_) {
        broker_log_->Log(u"Error: Incorrect broker matcher version. Possible values: 202, 210, 260",
                         Geocoding::kLogCritical);
      }
      RefuseSetting(E_INVALIDARG, u"\"BrokerMatcherVersion\" has to be 202, 210 or 260.");
    }
    log_step(u"Set country priorities path");
    if (String path; ReadOnePath(set, u"CountryPrioritiesPath", &path)) {
      source.country_priorities_path = ResolveAgainstWorkspace(path);
    }
    GetPropertyAsLong(set, u"RankedLocatorsLimit", &source.ranked_limit, 5);
    // An unchanged source keeps its loaded matcher. A changed one has to drop it here, since
    // GetMatcher loads only when there is none.
    if (source != matcher_source_) matcher_.Reset();
    matcher_source_ = std::move(source);
    log_step(u"Initialize separate matcher access");
    // Has to come before the matcher is set up: with another process ranking, the dictionaries are
    // not loaded here.
    ChooseWhoRanks();
    log_step(u"Initialize matcher");
    if (ranks_elsewhere_) {
      settings_.matcher_version = version;
    } else {
      // Loads the data now and not at the first request, so that a wrong folder already makes
      // SetProperties fail.
      GetMatcher();
    }

    cache_ = CLocatorCache::Open(set, workspace_name_.Get(), name_);
    StringArray types;
    GetPropertyStrings(set, u"CL.AddrTypePriority", &types);
    LogLine(broker_log_, Geocoding::kLogLow, u"AddressPriorities.size = %u",
            uint64_t{types.size()});
    if (const HRESULT read = ReadAddressTypePriorities(types, &settings_.address_types);
        Failed(read)) {
      RefuseSetting(read,
                    u"An entry of \"CL.AddrTypePriority\" is a type, or a type and a number.");
    }
    ReadLocalization();

    log_step(u"Initialize Hotfix");
    if (auto fixes = std::make_unique<HotFixService>(); Succeeded(fixes->ReadSettings(set))) {
      hot_fixes_ = std::move(fixes);
    }
    log_step(u"Initialize suggest locator");
    // Dropped before the new one is read, so that settings without suggestions leave none behind.
    // A running Suggest holds its own reference to the old service and can finish with it.
    suggestions_.reset();
    auto suggestions = std::make_shared<SuggestionService>();
    if (IsThere(suggestions->ReadSettings(set, default_path_))) suggestions_ = suggestions;

    int32_t geo_name_threshold;  // only checked: no step of a request needs it
    GetPropertyAsLong(set, u"GeoNameMatchThreshold", &geo_name_threshold, 100);
    if (geo_name_threshold < 0) {
      RefuseSetting(E_INVALIDARG, u"\"GeoNameMatchThreshold\" may not be below 0.");
    }
    log_step(u"Initialize categories map");
    ReadCategories();
    ReadInputFieldNames();
    GetPropertyAsBool(set, u"EnableBrokeringTests", &settings_.allows_tests);
    LogLine(broker_log_, Geocoding::kLogNormal, u"BrokerCompositeLocator::put_Properties  <<--");
    return S_OK;
  });
}

// Makes a path of the settings whole. An absolute one needs no workspace and is only normalized; a
// relative one fails with E_FAIL when the broker has no workspace.
String BrokerCompositeLocator::ResolveAgainstWorkspace(const String& path) {
  String resolved = path;
  BString folder;
  if (!FileSystemPath(path).IsAbsolute()) {
    if (!workspace_name_) throw StatusError{E_FAIL};
    Check(workspace_name_->GetPath(folder.Out()));
  }
  if (!NormalizePath(&resolved, folder)) throw StatusError{E_FAIL};
  return resolved;
}

namespace {

// Runs the body, which reads a document of the broker; a failure names it.
template <class Body>
void ReadDocument(const char16_t* property, const String& path, const Body& body) {
  // Clears what an earlier call may have left, or its text would be given below as the reason for
  // this failure.
  SetErrorInfo(nullptr);
  const HRESULT hr = Guard(body);
  if (Succeeded(hr)) return;
  // Taken before FailWith puts the new sentence in its place. The sentence ends with a full stop
  // when there is no reason, and otherwise with a colon and the reason.
  const String reason = TakeErrorText();
  throw StatusError{FailWith(hr, u"The document %s (%s) cannot be used%s", path, property,
                             Sentence(reason.empty() ? u"." : u": " + reason))};
}

}  // namespace

void BrokerCompositeLocator::ReadCategories() {
  String path;
  // Without exactly one path there is no document to read, and the broker goes on without an
  // error.
  if (!ReadOnePath(properties_.Get(), u"CategoryPath", &path)) return;
  path = ResolveAgainstWorkspace(path);
  ReadDocument(u"CategoryPath", path, [&] { ReadCategoryDocument(path); });
}

// Gives every category of the document a class. The names read from the properties come first, and
// those in the document inherit from what stands above them. The settings get the result only at
// the end, so a failure leaves their old classes.
void BrokerCompositeLocator::ReadCategoryDocument(const String& path) {
  CategoryClasses classes;
  ReadCategoryNames(properties_.Get(), &classes);
  ComPtr<IXMLDOMDocument> document;
  // The file is the host's own, but nothing in it may lead to other files.
  Check(LoadXmlDocument(path.c_str(), /*resolve_includes=*/false, document.Out()));
  Check(ReplaceCategories(document.Get()));

  // What stands below a category belongs to its class.
  const std::function<void(IArray*, const int32_t*)> add = [&](IArray* nodes,
                                                               const int32_t* of_parent) {
    for (const auto& node : ElementsOf<IPropertySet>(nodes)) {
      if (!node) throw StatusError{E_NOINTERFACE};
      Variant children;
      String name = RequiredText(node.Get(), u"name");
      MakeUpper(&name);
      // The class of the parent replaces one that the name may have had. If "FOOD" has the class
      // 3, then "Pizza" below it is entered as "PIZZA" with 3, and so is what stands below that.
      if (of_parent) classes[name] = *of_parent;
      const auto at = classes.find(name);
      // Only a category at the top can fail here: it has no parent, so its name must be among
      // those of the properties.
      if (at == classes.end()) throw StatusError{E_FAIL};
      // A copy, since the call below adds further names to the same map while it still reads the
      // class.
      const int32_t category_class = at->second;
      if (Succeeded(node->GetProperty(u"categories", children.Out()))) {
        add(ObjectOf<IArray>(children).Get(), &category_class);
      }
    }
  };
  ComPtr<IArray> top;
  Check(GetCategoryHierarchy(top.Out()));
  add(top.Get(), nullptr);
  settings_.categories.swap(classes);
}

// Changes the paths that only a broker has, then leaves the others to the base class.
HRESULT BrokerCompositeLocator::ConvertStoredPaths(bool relative, const String& folder) {
  return Guard([&] {
    ChangeBrokerPaths(properties_.Get(), [&](String* path) {
      // Made whole before it is made relative, so that both forms start from the same normalized
      // path.
      NormalizePath(path, folder);
      if (relative) MakeRelativePath(path, folder);
    });
    return CompositeLocator::ConvertStoredPaths(relative, folder);
  });
}

// Collects the names of fields and countries from all documents in local variables and exchanges
// them at the end. An exception on the way therefore leaves the former names in use.
void BrokerCompositeLocator::ReadLocalization() {
  StringArray paths;
  StringArray countries;
  FieldNameDictionaries names;
  GetPropertyStrings(properties_.Get(), u"CL.Localization", &paths);
  const auto child = [](IXMLDOMNode* node, const char16_t* name) {
    ComPtr<IXMLDOMNode> found;
    // A missing element may be no failure for the search, which then leaves the pointer null:
    // hence the second test.
    Check(FindChildElement(node, name, found.Out(), /*unique=*/false));
    if (!found) throw StatusError{E_FAIL};
    return found;
  };
  for (String& path : paths) {
    ComPtr<IXMLDOMDocument> document;
    NormalizePath(&path, default_path_);
    // A document that cannot be loaded is logged and passed over. One that loads but lacks a
    // required element stops the reading of all settings, through ReadDocument.
    if (Failed(LoadXmlDocument(path.c_str(), /*resolve_includes=*/true, document.Out()))) {
      SetErrorInfo(nullptr);
      Tell(
          u"Broker.ReadLocalization",
          [&] { return Format(u"Names of fields and countries cannot be read from '%s'.", path); },
          kLogFailure);
      continue;
    }
    ReadDocument(u"CL.Localization", path, [&] {
      const auto locators = child(document.Get(), u"locators");
      const auto locator = child(locators.Get(), u"locator");
      const auto inputs = child(locator.Get(), u"inputs");
      Check(ReadNamedInputsElement(child(inputs.Get(), u"default_input").Get(), &names));
      Check(ReadInputFieldDefinitions(inputs.Get(), &names));
      ComPtr<IXMLDOMNode> list;
      Check(FindChildElement(locator.Get(), u"countries", list.Out(), /*unique=*/false));
      // The list of countries may be missing, unlike the elements above.
      if (list) Check(ReadCountryList(list.Get(), &countries));
    });
  }
  countries_.swap(countries);
  std::swap(field_names_, names);
}

// Puts the field for a whole address in the first place, followed by the separate fields in their
// order.
void BrokerCompositeLocator::ReadInputFieldNames() {
  ComPtr<IField> single_line;
  ComPtr<IFields> fields;
  Check(GetSingleLineAddressField(single_line.Out()));
  Check(GetAddressFields(fields.Out()));
  input_names_ = {NamesOf(single_line.Get())};
  for (const ComPtr<IField>& field : ListFields(fields.Get())) {
    // The first one may also be the one that takes a whole address.
    InputName input = NamesOf(field.Get());
    if (input.name != input_names_[0].name) input_names_.push_back(std::move(input));
  }
}

// The host gets a list of its own, so changes to it do not reach the countries of the broker.
HRESULT BrokerCompositeLocator::GetSupportedCountries(IStringList** out) {
  return GuardOut(out, [&] {
    const Turn turn(lock_);
    const auto list = CreateObject<IStringList>(kStringListClass);
    if (!list) return E_OUTOFMEMORY;
    for (const String& country : countries_) Check(list->Add(country.c_str()));
    return list.CopyTo(out);
  });
}

namespace {

// A field that nobody has named gives an empty enumeration and not an error.
template <class Names, class Interface>
HRESULT FindNames(const std::map<String, ComPtr<Names>>& known, const char16_t* field,
                  Interface** out) {
  return GuardOut(out, [&] {
    const auto own = MakeObject<Names>();  // with a position that nobody else moves
    const auto at = known.find(String(ViewOf(field)));
    if (at != known.end()) own->CopyNames(*at->second);
    return own.CopyTo(out);
  });
}

}  // namespace

HRESULT BrokerCompositeLocator::GetLocalizedFieldNames(const char16_t* field,
                                                       IEnumLocalizedFieldNames** out) {
  const Turn turn(lock_);
  return FindNames(field_names_.localized, field, out);
}

HRESULT BrokerCompositeLocator::GetRecognizedFieldNames(const char16_t* field,
                                                        IEnumRecognizedFieldNames** out) {
  const Turn turn(lock_);
  return FindNames(field_names_.recognized, field, out);
}

// ---- What is known of remote participants ------------------------------------------------------

// A failure is only logged: without a cache the participants open more slowly.
void BrokerCompositeLocator::SaveLocatorCache() {
  if (!cache_) return;
  constexpr char16_t kSource[] = u"Broker.ReloadWLs";
  constexpr int32_t kSavedCode = 70031, kUsedCode = 70032;
  bool was_written = false;
  const HRESULT hr = cache_->Save(&was_written);
  // Silent when the cache had nothing new to write. Any result but S_OK is told even if nothing
  // was written, and then as a failure.
  if (was_written || hr != S_OK) {
    Tell(
        kSource,
        [&] {
          return was_written
                     ? Format(u"Remote locator information successfully cached at %s.",
                              cache_->Path())
                     : Format(u"Caching of remote locator information failed for %s. Error: \"%s\"",
                              cache_->Path(), cache_->TakeMessage());
        },
        kLogEvent, kSavedCode);
  }
  // Resets the flag while reading it, so that one round of opening participants is told once.
  if (std::exchange(has_known_participants_, false)) {
    Tell(
        kSource,
        [&] { return Format(u"Remote locator information obtained from %s.", cache_->Path()); },
        kLogEvent, kUsedCode);
  }
}

// ---- Recognition data --------------------------------------------------------------------------

HRESULT BrokerCompositeLocator::CreateMatcher(const MatcherSource& source, uint32_t* data_level,
                                              CLocatorMatcherI** out) {
  const String& priorities = source.country_priorities_path;
  // No path of priorities is handed on as null and not as an empty text.
  return CLocatorMatcher::Create(source.folder.c_str(),
                                 priorities.empty() ? nullptr : priorities.c_str(),
                                 source.ranked_limit, data_level, out);
}

// Loads the matcher at the first need and returns the same one until SetProperties drops it.
// Failures are told to the log and thrown, so a caller never gets null from a failed loading.
ComPtr<CLocatorMatcherI> BrokerCompositeLocator::GetMatcher() {
  constexpr char16_t kSource[] = u"Broker.InitializeMatcher";
  const bool is_new = !matcher_;
  if (is_new) {
    const Geocoding::CallTrace trace("BrokerCompositeLocator::_InitializeMatcher", broker_log_);
    const String& folder = matcher_source_.folder;
    LogLine(broker_log_, Geocoding::kLogNormal, u"dataFolderPath = %s", folder);
    if (!FolderExists(folder)) {
      const String text = Sentence(
          u"Incorrect paths in broker configuration. Dictionary folder %s does not exist.", folder);
      Tell(kSource, text.c_str(), kLogFailure);
      Check(FailWith(E_FAIL, Sentence(text)));
    }
    if (const HRESULT hr = CreateMatcher(matcher_source_, &data_level_, matcher_.Out());
        Failed(hr)) {
      Tell(
          kSource, [&] { return Format(u"Unable to load dictionaries from %s", folder); },
          kLogFailure);
      Check(hr);
    }
    // Participants that were read before there was a matcher have not reached it, since
    // TellMatcher does nothing without one. This makes up for it.
    TellMatcher(Current().participants);
  }
  // The level of the data that was found decides, not the setting: words give 202, phrases 210 and
  // anything else 260.
  const int32_t version = data_level_ == CLocatorMatcher::kWords     ? 202
                          : data_level_ == CLocatorMatcher::kPhrases ? 210
                                                                     : 260;
  // Told after each loading, and otherwise only when the version differs. While another process
  // ranks, the version from the settings stays, even if a matcher is loaded here for
  // EstimateAddress.
  if (!ranks_elsewhere_ && (version != settings_.matcher_version || is_new)) {
    settings_.matcher_version = version;
    constexpr char16_t kText[] = u"Broker matcher version: %d";
    Tell(
        kSource, [&] { return Format(kText, version); }, kLogEvent);
    LogLine(broker_log_, Geocoding::kLogNormal, kText, version);
  }
  return matcher_;
}

void BrokerCompositeLocator::TellMatcher(const ParticipantList& participants) const {
  if (!matcher_) return;
  LogLine(broker_log_, Geocoding::kLogNormal, u"Getting locators info");
  const Geocoding::CallTrace trace("BrokerCompositeLocator::_GetLocatorsInfo", broker_log_);
  std::vector<MatcherParticipant> infos;
  // The matcher gets the participants in the order of the list, each with its name and spatial
  // reference.
  for (const auto& participant : participants) {
    infos.push_back({participant->name, participant->spatial_reference});
  }
  LogLine(broker_log_, Geocoding::kLogNormal, u"cLocatorCount = %u", uint64_t{infos.size()});
  matcher_->SetParticipants(infos);
  LogLine(broker_log_, Geocoding::kLogLow, u"LocatorsInfo.size = %u", uint64_t{infos.size()});
}

// ---- Participants ------------------------------------------------------------------------------

namespace {

ParticipantFlags ReadParticipantFlags(IPropertySet* properties, const String& name) {
  const auto flag = [&](const char16_t* key, bool absent) {
    // The key is made of the participant's name, as "CL.Town2.UseInFind". Where it is missing the
    // default holds: taking part in finds and batches is on, all else is off.
    bool value = absent;
    GetPropertyBoolDefault(properties, (u"CL." + name + u'.' + key).c_str(), &value, absent);
    return value;
  };
  return {
      .gazetteer = flag(u"Gazetteer", false),
      .geo_coordinate = flag(u"GeoCoordinate", false),
      .use_in_find = flag(u"UseInFind", true),
      .use_in_batch = flag(u"UseInBatch", true),
      .geo_name = flag(u"GeoName", false),
      .use_directly = flag(u"UseDirectly", false),
  };
}

}  // namespace

// Opens a participant by way of the cache if there is one, and otherwise through the base class.
// If the settings name an adapter, the locator is then replaced by the adapter that wraps it.
HRESULT BrokerCompositeLocator::OpenParticipant(const String& workspace_text, WL* participant) {
  return Guard([&] {
    const String& name = participant->name;
    const String& locator_name = participant->locator_name;
    participant->flags = ReadParticipantFlags(properties_.Get(), name);
    String adapter;
    GetPropertyAsString(properties_.Get(), (u"CL." + name + u".Adapter").c_str(), &adapter);

    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<ILocator> locator;
    if (cache_) {
      bool was_known = false;
      HRESULT hr = OpenWorkspaceFromConnectionText(workspace_text, default_path_, workspace.Out());
      if (Succeeded(hr)) {
        hr = cache_->CacheLocator(name, locator_name, workspace.Get(), &was_known, locator.Out());
      }
      // Collected over all participants, until SaveLocatorCache tells of it and resets it.
      has_known_participants_ |= was_known;
      if (Failed(hr)) return ReportError(hr, name, locator_name);
    }
    // The cache may succeed without giving a locator; then the participant is opened in the
    // ordinary way.
    if (locator) {
      participant->SetLocator(locator.Get());
    } else {
      Check(CompositeLocator::OpenParticipant(workspace_text, participant));
    }
    if (adapter.empty()) return S_OK;
    std::shared_ptr<const SharedLocator> shared;
    // A broker from elsewhere may use the same text, and its settings would change the answers of this one.
    String key = default_path_ + u'\n' + adapter + u'\n' + workspace_text + u'\n' + locator_name;
    // A setting that this broker lacks it does not set anew: that of another one would stay.
    for (const auto& [setting, value] : ReadSharedSettings()) key += u'\n' + String(setting->name);
    // Guarded on its own, so that an exception becomes a result that can be reported with the
    // names of the participant and its locator.
    const HRESULT hr = Guard([&] { shared = GetSharedAdapter(key, participant->locator.Get()); });
    if (Failed(hr)) return ReportError(hr, name, locator_name);
    participant->SetLocator(shared->adapter.Get());
    // Keeps its share for as long as the participant uses the adapter.
    participant->shared = shared;
    return S_OK;
  });
}

// Runs when a new list of participants is there: it restarts the counts of batches, hands out the
// logger, saves the cache and tells the matcher.
HRESULT BrokerCompositeLocator::OnParticipantsRead(const ParticipantList& participants) {
  return Guard([&] {
    batch_count_ = batch_rows_ = 0;
    for (const auto& participant : participants) {
      // Participants without this interface cannot take a logger and are passed over.
      if (const auto component = participant->locator.As<IGeocodeServerComponent>()) {
        Check(component->SetLocatorLogger(locator_logger_.Get()));
      }
    }
    SaveLocatorCache();
    TellMatcher(participants);
  });
}

// Several flags may be set, and the first in this order wins: one with both geo_coordinate and
// geo_name is a kGeoCoordinate. Choosing a leader for a table rests on kOrdinary, which is what
// remains without these three flags.
BrokerCompositeLocator::ParticipantKind BrokerCompositeLocator::KindOf(const WL& participant) {
  const ParticipantFlags& flags = participant.flags;
  return flags.gazetteer        ? kGazetteer
         : flags.geo_coordinate ? kGeoCoordinate
         : flags.geo_name       ? kGeoName
                                : kOrdinary;
}

// ---- How the participants rate -----------------------------------------------------------------

HRESULT BrokerCompositeLocator::Rate(IPropertySet* request, uint32_t kind,
                                     IMatchesCollection** out) {
  if (!request) return E_INVALIDARG;
  return GuardOut(out, [&] {
    const Turn turn(lock_);
    RatingDetailList details;
    // The ratings and their details come from the same call and are moved together into the
    // collection, which then belongs to the caller.
    LocatorRatingList ratings =
        AskForRatings({.kind = kind, .text = PrepareRequest(request).text}, {}, &details);
    const auto matches = MakeObject<CMatchesCollection>();
    matches->Assign(std::move(ratings), std::move(details));
    return matches.CopyTo(out);
  });
}

HRESULT BrokerCompositeLocator::RateLocators(IPropertySet* request, IMatchesCollection** out) {
  return Rate(request, SharedRequestRow::kRate, out);
}
HRESULT BrokerCompositeLocator::RateLocatorsByWords(IPropertySet* request,
                                                    IMatchesCollection** out) {
  return Rate(request, SharedRequestRow::kRateByWords, out);
}
// Asks with the same kind as RateLocators and so gives the same ratings.
HRESULT BrokerCompositeLocator::RateLocators2(IPropertySet* request, IMatchesCollection** out) {
  return Rate(request, SharedRequestRow::kRate, out);
}
HRESULT BrokerCompositeLocator::RateLocators3(IPropertySet* request, IMatchesCollection** out) {
  return Rate(request, SharedRequestRow::kRateWithWords, out);
}

HRESULT BrokerCompositeLocator::GetLocatorNames(IStringList* names) {
  if (!names) return E_INVALIDARG;
  return InTurn([&] {
    // Asked before the caller's list is emptied, so that a failed ranking leaves the list as it
    // was. The request has no text, and the names come in the order of the ratings.
    const LocatorRatingList all = AskForRatings({.kind = SharedRequestRow::kRateByWords});
    Check(names->RemoveAll());
    for (const LocatorRating& each : all) Check(names->Add(each.name.c_str()));
  });
}

// Asks either the matcher in this process or the process that ranks for others, and returns the
// same kind of list from both. Failures are thrown. The matcher argument counts only for the first
// way, and may be null: then GetMatcher supplies it.
LocatorRatingList BrokerCompositeLocator::AskForRatings(const RatingRequest& request,
                                                        ComPtr<CLocatorMatcherI> matcher,
                                                        RatingDetailList* details) {
  LocatorRatingList ratings;
  if (!ranks_elsewhere_) {
    if (!matcher) matcher = GetMatcher();
    Check(RequestRater(std::move(matcher), settings_.separators, matcher_source_.ranked_limit)
              .Rate(request, &ratings, details));
    return ratings;
  }
  SharedRequestRow row{.kind = request.kind,
                       .x = request.point[0],
                       .y = request.point[1],
                       .distance = request.distance};
  row.SetText(request.text);
  Check(ToSharedExtent(request.search_extent.Get(), &row.search_extent));
  Check(EnsureInitialized(/*hand_settings=*/false));  // the answer has cut names
  Check(RankingClient::StatusOf(ranking_service_->Ask(row, &ratings, details)));
  // The row that comes back has room for short names only; callers need the whole ones to find the
  // participants.
  CompleteNames(&ratings);
  return ratings;
}

// ---- The process that ranks for many brokers ---------------------------------------------------

// Does not wait for the process, which would delay listing a folder: the first request does.
void BrokerCompositeLocator::ChooseWhoRanks() {
  const Geocoding::CallTrace trace("BrokerCompositeLocator::_ProcessSeparateBrokerSettings",
                                   broker_log_);
  // Reset first, so that each way out before the last line leaves the ranking to this process.
  ranks_elsewhere_ = false;
  bool is_wanted = false;
  if (Failed(GetPropertyAsBool(properties_.Get(), u"UseSeparateBroker", &is_wanted)) ||
      !is_wanted) {
    return;
  }
  // The client is kept when settings change, and only gets the new tables.
  if (!ranking_service_) ranking_service_ = std::make_unique<RankingClient>();
  const HRESULT hr = ranking_service_->SetTables(properties_.Get(), broker_log_);
  if (Failed(hr)) {
    constexpr int32_t kRefusedCode = 70036;
    Tell(
        u"BrokerCompositeLocator::_ProcessSeparateBrokerSettings",
        [] { return u"Separate broker is disabled on some configuration error."; }, kLogEvent,
        kRefusedCode);
    // Goes on to SetProperties, which fails with this code: the broker does not quietly rank by
    // itself instead.
    throw StatusError{hr};
  }
  ranks_elsewhere_ = true;
}

// The names come cut to kCutLength units. A cut one stands for all participants that begin so.
void BrokerCompositeLocator::CompleteNames(LocatorRatingList* ratings) const {
  constexpr size_t kCutLength = std::size(SharedRatingsRow::Entry{}.name);
  LocatorRatingList whole;
  std::map<String, size_t> places;
  const auto add = [&](const String& name, int32_t rating) {
    // A name that comes again keeps its first place and gets the higher rating: A=50, B=40, A=70
    // becomes A=70, B=40.
    const auto [at, is_new] = places.try_emplace(name, whole.size());
    if (is_new) whole.push_back({name, rating});
    whole[at->second].rating = std::max(whole[at->second].rating, rating);
  };
  for (const LocatorRating& each : *ratings) {
    bool is_known = false;
    // Only a name that fills the whole room can have been cut. A shorter one is complete and is
    // taken as it is.
    if (each.name.size() == kCutLength) {
      for (const auto& participant : Current().participants) {
        if (!participant->name.starts_with(each.name)) continue;
        add(participant->name, each.rating);
        is_known = true;
      }
    }
    // Also keeps a name of full length with which no participant begins.
    if (!is_known) add(each.name, each.rating);
  }
  ratings->swap(whole);
}

HRESULT BrokerCompositeLocator::EstimateAddress(IPropertySet* request, IAddressEstimateInfo** out) {
  if (!request) return E_INVALIDARG;
  return GuardOut(out, [&] {
    const Turn turn(lock_);
    uint32_t kind = 0;
    String description;
    // Recognizing always uses the matcher of this process, so the first call may load the
    // dictionaries even when another process ranks.
    Check(GetMatcher()->Recognize(PrepareRequest(request).text.c_str(), &kind, &description));
    return MakeObject<CAddressEstimate>(static_cast<int32_t>(kind), description).CopyTo(out);
  });
}

// Takes what it needs under the lock and asks the service after releasing it.
HRESULT BrokerCompositeLocator::Suggest(IPropertySet* request, IArray** out) {
  if (!request) return E_INVALIDARG;
  return GuardOut(out, [&] {
    std::shared_ptr<SuggestionService> service;
    ComPtr<ISpatialReference> reference;
    {
      const Turn turn(lock_);
      if (!suggestions_) return E_UNEXPECTED;
      // The copied pointer keeps the service alive if SetProperties replaces it during the call.
      service = suggestions_;
      Variant value;
      // Only a request with a place needs the spatial reference, and with it the initialized
      // participants. For others the reference stays null and nothing has to be opened.
      if (ReadGiven(request, u"location", &value) || ReadGiven(request, u"searchExtent", &value)) {
        Check(EnsureInitialized(/*hand_settings=*/false));
        reference = Current().reference;
      }
    }
    return service->Suggest(request, reference.Get(), out);  // unlocked: the server may be slow
  });
}

}  // namespace Vrel
