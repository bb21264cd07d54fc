/*
 * Sends a request through tables in shared memory to another process and waits for the answer.
 * SetTables only remembers names; Ask connects when the open tables do not have them, puts a row
 * into the input table, raises the semaphore, waits for the event that its identity names, and
 * takes the answer from the output table. lock_ guards the names, the objects and the identity,
 * and is held through an exchange, so one identity never has two requests at once. The wait for a
 * serving process in Connect runs without it.
 */
#include "broker/service/ranking_client.h"

#include <chrono>
#include <thread>

#include "module/diag/logger.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/values.h"
#include "platform/system/process.h"

namespace Vrel {

namespace {

constexpr std::chrono::milliseconds kLook{50};  // between two looks for tables that are to come

}  // namespace

// ---- Connecting --------------------------------------------------------------------------------

HRESULT RankingClient::SetTables(IPropertySet* properties, RankingLog log) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    // Read into a copy first: a failure leaves the former names and log in use.
    RankingTableNames names;
    Check(RankingTableNames::Read(properties, &names));
    const HmAutoLock guard(lock_);
    wanted_ = names;
    log_ = std::move(log);
    // The new names get the full wait for a service again, even when the last wait failed.
    has_waited_ = false;
  });
}

// Waits for the started event, then for the tables, within one span of `patience`: when the event
// comes after 200 of 300 seconds, 100 are left for the tables. `failure` counts only when the
// result is a failure.
HRESULT RankingClient::Connect(uint32_t patience, Outcome* failure) {
  *failure = kCannotConnect;
  return Guard([&] {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(patience);
    // Creates the event if needed: a serving process that starts later then sets this one.
    HmEvent started(/*manual_reset=*/true, /*initially_set=*/false, kServiceStartedEvent);
    const RankingLog log = GetLog();
    LogLine(log, Geocoding::kLogNormal, u"Waiting for separate broker is ready to process.");
    if (const int32_t result = HmKernel::Wait(started, patience); result != 0) {
      LogLine(log, Geocoding::kLogNormal, u"Separate broker isn't ready to process. Wait failed");
      if (result == HmKernel::kTimeout) *failure = kNoService;
      return E_FAIL;
    }

    // All serving processes of a user share the event. One with other tables may have set it, while
    // the one with these tables is still starting.
    while (!Open()) {
      // Looked at after Open, so a patience of 0 still gets one try.
      if (Clock::now() >= end) {
        *failure = kOtherService;
        return E_INVALIDARG;
      }
      std::this_thread::sleep_for(kLook);
    }
    return S_OK;
  });
}

RankingLog RankingClient::GetLog() {
  const HmAutoLock guard(lock_);
  return log_;
}

// False asks Connect to look again, and comes only from a missing table. Other trouble throws,
// which ends the wait.
bool RankingClient::Open() {
  const HmAutoLock guard(lock_);
  // Another thread may have connected while this one waited without the lock.
  if (HasTables()) return true;
  const RankingTableNames& names = *wanted_;
  objects_.reset();
  for (const String* table : {&names.input_table, &names.output_table, &names.token_table}) {
    if (SharedMemory(*table).Status() == kErrorNotFound) return false;
  }
  std::unique_ptr<Objects> objects(
      new Objects{{names, log_, /*is_server=*/false}, {names, log_, /*is_server=*/false}});
  if (!objects->input.IsOpen() || !objects->output.IsOpen()) throw StatusError{E_INVALIDARG};
  // A client opens a table without giving a size, so a smaller area of the same name would be read
  // past its end.
  if (objects->input.table.Size() < RequestTable::kSize ||
      objects->output.table.Size() < RatingsTable::kSize ||
      objects->output.token_table.Size() < TokensTable::kSize) {
    throw StatusError{E_FAIL};
  }
  // Comes before objects_ is set: when it fails, the next request connects anew.
  if (!RenewIdentity()) throw StatusError{E_FAIL};
  objects_ = std::move(objects);
  names_ = names;
  return true;
}

bool RankingClient::RenewIdentity() {
  answered_.reset();
  if (Failed(CoCreateGuid(&identity_))) return false;
  auto event = std::make_unique<HmEvent>(/*manual_reset=*/false, /*initially_set=*/false,
                                         GuidToText(identity_).c_str());
  // An event that already existed is refused, too, since somebody else could then take the signal.
  if (HmKernel::Status(*event) != 0) return false;
  answered_ = std::move(event);
  fork_ = ForkCount();
  return true;
}

// ---- Asking ------------------------------------------------------------------------------------

RankingClient::Outcome RankingClient::Ask(const SharedRequestRow& request,
                                          LocatorRatingList* ratings, RatingDetailList* details) {
  ratings->clear();
  if (details) details->clear();
  bool is_connected;
  {
    const HmAutoLock guard(lock_);
    if (!wanted_) return kNoService;
    is_connected = HasTables();
  }
  // Not under lock_, since this can take minutes and SetTables should not wait for it.
  if (Outcome failure; !is_connected && Failed(Connect(Patience(), &failure))) {
    has_waited_ = true;
    return failure;
  }
  const HmAutoLock guard(lock_);
  // Another thread may have set other names and dropped the objects since Connect.
  if (!objects_) return kCannotConnect;
  HmEvent started(kServiceStartedEvent);
  // Checked for each request, as the service may have ended since the last one. A success gives
  // later requests the full patience again.
  has_waited_ = HmKernel::Wait(started, Patience()) != 0;
  if (has_waited_) return kNoService;
  if ((!answered_ || fork_ != ForkCount()) && !RenewIdentity()) return kNoIdentity;

  if (HmKernel::Wait(objects_->input.mutex, waits_.for_table) != 0) return kInputIsLocked;
  const bool has_row = RequestTable(objects_->input.table.Memory()).Claim(identity_, request);
  objects_->input.mutex.Release();
  if (!has_row) return kTableIsFull;

  // After giving up from here on, the answer may still come. So the next request uses a new
  // identity.
  struct GiveUp {
    RankingClient* client;
    ~GiveUp() {
      if (client) client->answered_.reset();
    }
  } give_up{this};
  // A full semaphore is no failure: the serving process wakes anyway.
  if (!objects_->input.requests.Release(1) && LastError() != kErrorInvalidParameter)
    return kCannotWake;
  if (HmKernel::Wait(*answered_, waits_.for_answer) != 0) return kNoAnswerInTime;
  if (HmKernel::Wait(objects_->output.mutex, waits_.for_table) != 0) return kOutputIsLocked;
  struct Release {
    HmMutex& mutex;
    ~Release() { mutex.Release(); }
  } const release{objects_->output.mutex};
  const auto answer = std::make_unique<SharedRatingsRow>();
  if (!RatingsTable(objects_->output.table.Memory()).Take(identity_, answer.get()) ||
      !answer->Get(ratings)) {
    return kNoAnswer;
  }
  if (request.kind == SharedRequestRow::kRateWithWords) {
    const auto tokens = std::make_unique<SharedTokensRow>();
    // Taken even when nobody wants the details, so that the row does not stay in the table.
    if (TokensTable(objects_->output.token_table.Memory()).Take(identity_, tokens.get()) &&
        details) {
      tokens->Get(details);
    }
  }
  // Only a full answer keeps the identity and its event for the next request.
  give_up.client = nullptr;
  return kAnswered;
}

HRESULT RankingClient::StatusOf(Outcome outcome) {
  if (outcome == kAnswered) return S_OK;
  String reason = u"The process that ranks the locators of this broker has not answered.";
  if (outcome == kNoService) {
    reason =
        u"No process ranks the locators of this broker. \"UseSeparateBroker\" needs one with a "
        u"BrokerMatcher.";
  } else if (outcome == kOtherService) {
    reason =
        u"A process ranks locators, but not those of this broker: its \"InputTableName\" and the "
        u"like are others.";
  } else if (outcome == kCannotConnect) {
    const String stranger = NamedArea::OwnerTrouble();
    reason = u"The shared tables of the process that ranks locators cannot be opened. " +
             (stranger.empty() ? u"Do other programs use the names \"InputTableName\" and the like?"
                               : stranger);
  }
  return FailWith(outcome == kNoAnswer ? E_INVALIDARG : E_FAIL, Sentence(reason));
}

}  // namespace Vrel
