#include "broker/service/broker_matcher.h"

#include "broker/service/request_rater.h"
#include "composite/working_locator.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/diag/logger.h"
#include "module/diag/thread.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "module/workspaces/locator_connection.h"
#include "platform/data/property_set.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::CLoggerI;
using Geocoding::CRefHandle;
using Geocoding::CThread;

// ---- The service -------------------------------------------------------------------------------

struct BrokerMatcher::Service {
  ~Service() {
    if (!thread) return;
    server.Stop();
    thread->Join();
  }

  // On the thread of the service.
  HRESULT Answer(const SharedRequestRow& request, RankingServer::Answer* answer) const {
    const HRESULT hr = rater.Rate(request, answer);
    if (!log) return hr;
    if (Failed(hr)) log->LogResult("A request can't be answered ", hr, Geocoding::kLogHigh);
    if (answer->ratings.size() > SharedRatingsRow::kMaxEntries) {
      log->Log("An answer has too many locators; the last ones are left out.",
               Geocoding::kLogAboveNormal);
    }
    return hr;
  }

  CRefHandle<CLoggerI> log;  // one of its own
  RankingServer server;
  RequestRater rater;
  CRefHandle<CThread> thread;
};

// ---- BrokerMatcher -----------------------------------------------------------------------------

BrokerMatcher::BrokerMatcher(IUnknown* outer) : ServiceDefinitionMinimalLocator(outer) {}
BrokerMatcher::~BrokerMatcher() { Stop(); }

void BrokerMatcher::Log(const char* text) const {
  if (log_) log_->Log(text, Geocoding::kLogAboveNormal);
}

HRESULT BrokerMatcher::SetProperties(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    RankingTableNames names;
    Check(ServiceDefinitionMinimalLocator::SetProperties(properties));
    Check(RankingTableNames::Read(properties, &names));
    bool is_logged = false;
    GetPropertyBoolDefault(properties, u"BrokerIsLogged", &is_logged, false);
    log_.Reset();
    if (is_logged) Geocoding::GetLogger(properties, u"BrokerLogPath", u"BrokerLogLevel", &log_);
    const CallTrace trace("BrokerMatcher::put_Properties", log_);
    if (!started_) {
      started_ = std::make_unique<HmEvent>(/*manual_reset=*/true, /*initially_set=*/false,
                                           kServiceStartedEvent);
    }
    Stop();
    properties_ = ComPtr(properties);
    Start(names);
  });
}

void BrokerMatcher::Start(const RankingTableNames& names) {
  const CallTrace trace("BrokerMatcher::_StartSharedMemoryServer", log_);
  Log("Creating matching thread handler...");
  auto service = std::make_unique<Service>();
  const std::vector<MatcherParticipant> participants = ExtractLocatorInfo();
  if (log_) {
    String path;
    GetPropertyAsPath(properties_.Get(), u"BrokerLogPath", &path);
    Geocoding::GetLogger(path + u"_thread", Geocoding::kLogLow, &service->log);
  }
  const CallTrace thread_trace("BrokerMatcher::CMatcherThread::put_Properties", service->log);
  Check(service->server.Open(names, service->log));
  if (service->log) service->log->Log("Creating broker matcher...", Geocoding::kLogLow);
  Check(service->rater.Load(properties_.Get(), participants));
  Log("Creating matching thread...");
  Service* const running = service.get();
  Check(CThread::Start(
      [running] {
        const CallTrace thread_trace("BrokerMatcher::CMatcherThread::ThreadHandlerProc",
                                     running->log);
        running->server.Serve(
            [running](const SharedRequestRow& request, RankingServer::Answer* answer) {
              return running->Answer(request, answer);
            });
      },
      &service->thread));
  service_ = std::move(service);
}

void BrokerMatcher::Stop() {
  const CallTrace trace("BrokerMatcher::_StopSharedMemoryServer", log_);
  service_.reset();
}

// ---- Locators ----------------------------------------------------------------------------------

CRefHandle<CLocatorCache> BrokerMatcher::GetLocatorCache() {
  const CallTrace trace("BrokerMatcher::_GetLocatorCache", log_);
  return CLocatorCache::Open(properties_.Get(), workspace_name_.Get());
}

HRESULT BrokerMatcher::OpenParticipant(const String& name, const CRefHandle<CLocatorCache>& cache,
                                       MatcherParticipant* out) {
  const CallTrace trace("BrokerMatcher::_CreateWorkingLocator", log_);
  LogLine(log_, Geocoding::kLogAboveNormal, u"Creating temporary WL for %s", name);
  return Guard([&] {
    const String key = u"CL." + name + u'.';
    String workspace_text, base_folder;
    const String given = RequiredText(properties_.Get(), (key + u"Name").c_str());
    const String locator_name(TakeOff(given, u'"', u'"'));
    Variant text;
    if (Succeeded(properties_->GetProperty((key + u"LocWks").c_str(), text.Out()))) {
      Check(VariantToString(text, &workspace_text));
    }
    GetPropertyAsString(properties_.Get(), u"DefaultPath", &base_folder);

    ComPtr<ILocatorWorkspace> workspace;
    ComPtr<ILocator> locator;
    Check(OpenWorkspaceFromConnectionText(workspace_text, base_folder, workspace.Out()));
    bool was_known = false;
    if (cache) {
      Check(cache->CacheLocator(name, locator_name, workspace.Get(), &was_known, locator.Out()));
    }
    if (!locator) Check(workspace->GetLocator(locator_name.c_str(), locator.Out()));
    if (!locator) return E_FAIL;
    WL participant(name, locator_name);
    participant.SetLocator(locator.Get());
    *out = {name, participant.spatial_reference};
    return S_OK;
  });
}

std::vector<MatcherParticipant> BrokerMatcher::ExtractLocatorInfo() {
  const CallTrace trace("BrokerMatcher::_ExtractLocatorInfo", log_);
  const CRefHandle<CLocatorCache> cache = GetLocatorCache();
  StringArray names;
  bool skips_bad_ones = false;
  Check(ReadParticipantNames(properties_.Get(), &names));
  GetPropertyBoolDefault(properties_.Get(), u"CL.SkipBadLocators", &skips_bad_ones, false);
  std::vector<MatcherParticipant> participants;
  for (const String& name : names) {
    MatcherParticipant participant;
    const HRESULT hr = OpenParticipant(name, cache, &participant);
    if (Succeeded(hr)) {
      participants.push_back(participant);
      continue;
    }
    if (log_) {
      log_->Log(Format(u"\"%s\" locator fault code %d", name, hr).c_str(), Geocoding::kLogHigh);
      log_->LogResult("Participant locator hasn't been created ", hr, Geocoding::kLogHigh);
    }
    if (!skips_bad_ones) throw StatusError{hr};
  }
  return participants;
}

}  // namespace Vrel
