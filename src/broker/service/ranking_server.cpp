/*
 * Takes requests out of a shared table, has them rated, and signals each waiting client when its
 * request is done. After Open, one thread stays in Serve: it empties the input table under its
 * mutex, works without a mutex, writes under the output mutex, and sleeps on the semaphore until
 * more requests come. Stop, from another thread, sets is_stopped_ and raises the semaphore.
 * Nothing takes the flag back, so a later Serve takes no requests.
 */
#include "broker/service/ranking_server.h"

#include "module/diag/logger.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

using Geocoding::CallTrace;
using Geocoding::kLogAboveNormal;

namespace {

constexpr uint32_t kLook = 100;  // milliseconds between two looks at the flag that ends the service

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

RankingServer::Objects::Objects(const RankingTableNames& names, const RankingLog& log)
    : log(log), started(/*manual_reset=*/true, /*initially_set=*/false, kServiceStartedEvent) {
  {
    const CallTrace trace("BrokerMatcher::CMatcherThread::_InitInTable", log);
    input.emplace(names, log, /*is_server=*/true);
  }
  const CallTrace trace("BrokerMatcher::CMatcherThread::_InitOutTable", log);
  output.emplace(names, log, /*is_server=*/true);
}

// Resets the parts here rather than leaving them to the members' own destructors, so that each
// closing falls into its trace.
RankingServer::Objects::~Objects() {
  {
    const CallTrace trace("BrokerMatcher::CMatcherThread::_CloseInTable", log);
    input.reset();
  }
  const CallTrace trace("BrokerMatcher::CMatcherThread::_CloseOutTable", log);
  output.reset();
}

HRESULT RankingServer::Open(const RankingTableNames& names, RankingLog log) {
  log_ = std::move(log);
  return Guard([&] {
    auto objects = std::make_unique<Objects>(names, log_);
    if (!objects->input->IsOpen() || !objects->output->IsOpen() || !Exists(objects->started)) {
      return E_INVALIDARG;
    }
    objects_ = std::move(objects);
    return S_OK;
  });
}

// ---- Serving -----------------------------------------------------------------------------------

void RankingServer::Serve(const Work& work) {
  if (!objects_) return;
  if (Lock(objects_->input->mutex)) {
    LogLine(log_, kLogAboveNormal, u"Initializing input table ...");
    RequestTable(objects_->input->table.Memory()).WriteLowestBits();
    objects_->input->mutex.Release();
  }
  if (Lock(objects_->output->mutex)) {
    LogLine(log_, kLogAboveNormal, u"Initializing output tables...");
    RatingsTable(objects_->output->table.Memory()).WriteLowestBits();
    TokensTable(objects_->output->token_table.Memory()).WriteLowestBits();
    objects_->output->mutex.Release();
  }
  LogLine(log_, Geocoding::kLogLow, u"Creating event notifying about procesing started...");
  // Comes after the tables are prepared: clients wait for this event before they write a request.
  objects_->started.Set();

  std::vector<Request> requests;
  // Looks into the table before the first wait, so requests that were there before need no signal.
  while (!is_stopped_ && TakeRequests(&requests)) {
    for (const Request& request : requests) AnswerRequest(request, work);
    // Stop may wake another server of these tables, so this one also looks at its flag.
    int32_t result = HmKernel::kTimeout;
    while (!is_stopped_ && result == HmKernel::kTimeout) {
      result = HmKernel::Wait(objects_->input->requests, kLook);
    }
    if (result != 0) return;
    // One look at the table takes all rows, so signals left over would only cause empty rounds.
    // When three clients have signalled, the wait above used one, this loop uses two, and the next
    // round answers all three. None is lost, as a client writes its row before it signals.
    while (HmKernel::Wait(objects_->input->requests, 0) == 0) {
    }
  }
}

void RankingServer::Stop() {
  const CallTrace trace("BrokerMatcher::CMatcherThread::Interrupt", log_);
  is_stopped_ = true;
  // Wakes a sleeping Serve at once, and comes after the flag, so that the thread finds it set.
  if (objects_) objects_->input->requests.Release(1);
}

bool RankingServer::Lock(HmMutex& mutex) {
  for (;;) {
    const int32_t result = HmKernel::Wait(mutex, kLook);
    if (result != HmKernel::kTimeout) return result == 0;
    // Looked at only after a timeout, so answers to requests already taken can still be written
    // after Stop when the mutex is free.
    if (is_stopped_) return false;
  }
}

bool RankingServer::TakeRequests(std::vector<Request>* out) {
  out->clear();
  out->reserve(512);  // nothing can fail while the mutex is held
  if (!Lock(objects_->input->mutex)) return false;
  RequestTable(objects_->input->table.Memory())
      .TakeAll([&](const GUID& client, const SharedRequestRow& row) {
        out->push_back({client, row});
      });
  objects_->input->mutex.Release();
  return true;
}

void RankingServer::AnswerRequest(const Request& request, const Work& work) {
  HmEvent answered(GuidToText(request.client).c_str());
  if (HmKernel::Status(answered) != 0) return;  // nobody waits any more
  // A failure stays with this request; the loop in Serve goes on with the next.
  Guard([&] {
    Answer answer;
    Check(work(request.row, &answer));
    Write(request.client, answer);
  });
  // Set after a failure, too: the client then finds no answer, and need not wait for it.
  answered.Set();
}

bool RankingServer::Write(const GUID& client, const Answer& answer) {
  // Filled before the mutex is taken, so that others wait only for the copying.
  const auto ratings = std::make_unique<SharedRatingsRow>();
  ratings->Set(answer.ratings);
  std::unique_ptr<SharedTokensRow> tokens;
  if (answer.details) {
    tokens = std::make_unique<SharedTokensRow>();
    tokens->Set(*answer.details);
  }
  if (!Lock(objects_->output->mutex)) return false;
  RatingsTable table(objects_->output->table.Memory());
  bool is_written = ClaimRow(table, client, *ratings);
  if (is_written && tokens) {
    is_written = ClaimRow(TokensTable(objects_->output->token_table.Memory()), client, *tokens);
    // Ratings without their details do not stay: the client then finds no answer instead of half
    // of one.
    if (!is_written) table.Take(client, nullptr);
  }
  objects_->output->mutex.Release();
  return is_written;
}

}  // namespace Vrel
