#include "broker/service/ranking_server.h"

#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogAboveNormal;

namespace {

constexpr uint32_t kLook = 100;  // milliseconds between two looks at the flag that ends the service

bool IsOpen(uint32_t status) { return status == 0 || status == kErrorAlreadyExists; }

// A client holds the event of its identity as long as it can take an answer.
bool IsGone(const GUID& client) {
  return HmKernel::Status(HmEvent(GuidToText(client).c_str())) != 0;
}

// Frees the rows of lost clients when there is no other room.
template <class Table, class Record>
bool ClaimRow(Table table, const GUID& client, const Record& record) {
  if (table.Claim(client, record)) return true;
  table.FreeLost(IsGone);
  return table.Claim(client, record);
}

}  // namespace

// ---- Opening -----------------------------------------------------------------------------------

RankingServer::InputObjects::InputObjects(const RankingTableNames& names, const Log& log,
                                          const CallTrace&)
    : log(log),
      input_table(NameOfNew(log, "memory mapped file", names.input_table, "input"),
                  RequestTable::kSize),
      requests(0, 512, NameOfNew(log, "semaphore", names.input_semaphore, "input")),
      input_mutex(NameOfNew(log, "mutex", names.input_mutex, "input")) {}
RankingServer::InputObjects::~InputObjects() {
  end.emplace("BrokerMatcher::CMatcherThread::_CloseInTable", log);
}

RankingServer::OutputObjects::OutputObjects(const RankingTableNames& names, const Log& log,
                                            const CallTrace&)
    : log(log),
      output_table(NameOfNew(log, "memory mapped file", names.output_table, "output"),
                   RatingsTable::kSize),
      token_table(NameOfNew(log, "memory mapped file", names.token_table, "token output"),
                  TokensTable::kSize),
      output_mutex(NameOfNew(log, "mutex", names.output_mutex, "output")) {}
RankingServer::OutputObjects::~OutputObjects() {
  end.emplace("BrokerMatcher::CMatcherThread::_CloseOutTable", log);
}

// Each trace lives until its objects are made.
RankingServer::Objects::Objects(const RankingTableNames& names, const Log& log)
    : InputObjects(names, log, CallTrace("BrokerMatcher::CMatcherThread::_InitInTable", log)),
      OutputObjects(names, log, CallTrace("BrokerMatcher::CMatcherThread::_InitOutTable", log)),
      started(/*manual_reset=*/true, /*initially_set=*/false, kServiceStartedEvent) {}

HRESULT RankingServer::Objects::Status() const {
  for (const HmMemoryMappedFile* table : {&input_table, &output_table, &token_table}) {
    if (!IsOpen(table->Status())) return E_INVALIDARG;
  }
  for (const HmWaitable* object :
       std::initializer_list<const HmWaitable*>{&requests, &input_mutex, &output_mutex, &started}) {
    if (!IsOpen(HmKernel::Status(*object))) return E_INVALIDARG;
  }
  return S_OK;
}

HRESULT RankingServer::Open(const RankingTableNames& names, Log log) {
  log_ = std::move(log);
  return Guard([&] {
    auto objects = std::make_unique<Objects>(names, log_);
    Check(objects->Status());
    objects_ = std::move(objects);
  });
}

// ---- Serving -----------------------------------------------------------------------------------

void RankingServer::Serve(const Work& work) {
  if (!objects_) return;
  if (Lock(objects_->input_mutex)) {
    LogLine(log_, kLogAboveNormal, u"Initializing input table ...");
    RequestTable(objects_->input_table.MapSharedView(RequestTable::kSize)).WriteLowestBits();
    objects_->input_mutex.Release();
  }
  if (Lock(objects_->output_mutex)) {
    LogLine(log_, kLogAboveNormal, u"Initializing output tables...");
    RatingsTable(objects_->output_table.MapSharedView(RatingsTable::kSize)).WriteLowestBits();
    TokensTable(objects_->token_table.MapSharedView(TokensTable::kSize)).WriteLowestBits();
    objects_->output_mutex.Release();
  }
  LogLine(log_, Geocoding::kLogLow, u"Creating event notifying about procesing started...");
  objects_->started.Set();

  std::vector<Request> requests;
  while (!is_stopped_ && TakeRequests(&requests)) {
    for (const Request& request : requests) AnswerRequest(request, work);
    // Stop may wake another server of these tables, so this one also looks at its flag.
    int32_t result = HmKernel::kTimeout;
    while (!is_stopped_ && result == HmKernel::kTimeout) {
      result = HmKernel::Wait(objects_->requests, kLook);
    }
    if (result != 0) return;
    while (HmKernel::Wait(objects_->requests, 0) == 0) {
    }
  }
}

void RankingServer::Stop() {
  const CallTrace trace("BrokerMatcher::CMatcherThread::Interrupt", log_);
  is_stopped_ = true;
  if (objects_) objects_->requests.Release(1);
}

bool RankingServer::Lock(HmMutex& mutex) {
  for (;;) {
    const int32_t result = HmKernel::Wait(mutex, kLook);
    if (result != HmKernel::kTimeout) return result == 0;
    if (is_stopped_) return false;
  }
}

bool RankingServer::TakeRequests(std::vector<Request>* out) {
  out->clear();
  out->reserve(512);  // nothing can fail while the mutex is held
  if (!Lock(objects_->input_mutex)) return false;
  RequestTable(objects_->input_table.MapSharedView(RequestTable::kSize))
      .TakeAll([&](const GUID& client, const SharedRequestRow& row) {
        out->push_back({client, row});
      });
  objects_->input_mutex.Release();
  return true;
}

void RankingServer::AnswerRequest(const Request& request, const Work& work) {
  HmEvent answered(GuidToText(request.client).c_str());
  if (HmKernel::Status(answered) != 0) return;  // nobody waits any more
  Guard([&] {
    Answer answer;
    Check(work(request.row, &answer));
    Write(request.client, answer);
  });
  // Set after a failure, too: the client then finds no answer, and need not wait for it.
  answered.Set();
}

bool RankingServer::Write(const GUID& client, const Answer& answer) {
  const auto ratings = std::make_unique<SharedRatingsRow>();
  ratings->Set(answer.ratings);
  std::unique_ptr<SharedTokensRow> tokens;
  if (answer.details) {
    tokens = std::make_unique<SharedTokensRow>();
    tokens->Set(*answer.details);
  }
  if (!Lock(objects_->output_mutex)) return false;
  RatingsTable table(objects_->output_table.MapSharedView(RatingsTable::kSize));
  bool is_written = ClaimRow(table, client, *ratings);
  if (is_written && tokens) {
    is_written = ClaimRow(TokensTable(objects_->token_table.MapSharedView(TokensTable::kSize)),
                          client, *tokens);
    if (!is_written) table.Take(client, nullptr);
  }
  objects_->output_mutex.Release();
  return is_written;
}

}  // namespace Vrel
