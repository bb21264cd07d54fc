// Tables, and those of which most addresses belong to one participant, say all of one country. With
// "UseBrokerHeuristic":
//
//   rank all rows → has one participant the first place in most? → match the table with it alone →
//   has it found enough of them? If not, match the table anew, each row with its own participants
//
// The first decision takes "BrokerHeuristicThreshold" percent of the rows, the second one
// "BrokerHeuristicMinmatchThreshold". All rows are in memory until the call returns.
#include <algorithm>
#include <atomic>

#include "broker/broker_composite_locator.h"
#include "module/diag/logger.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// What the host says of all rows, each of them says for itself.
void AddOptions(IPropertySet* options, TableRun* run) {
  Variant value;
  if (options && Succeeded(options->GetProperty(u"sourceCountry", value.Out()))) {
    run->of_all.emplace_back(u"CountryCode", value);
  }
  constexpr char16_t kDirectly[] = u"useServiceDirectly";
  if (options && Succeeded(options->GetProperty(kDirectly, value.Out()))) {
    if (value.Kind() != VT_BOOL) throw StatusError{E_INVALIDARG};
    run->of_all.emplace_back(kDirectly, value);
  }
}

}  // namespace

struct BrokerCompositeLocator::RankedTable {
  std::vector<TableRun::Row> rows;
  std::vector<uint64_t> first_places;  // of the participants, by their index
  bool is_of_named_countries = true;   // each row's code chose its participant
};

// The recognition data do not change either while threads use them.
void BrokerCompositeLocator::PrepareRows() {
  if (!ranks_elsewhere_ || settings_.matcher_version >= 260) GetMatcher();
  CompositeLocator::PrepareRows();
}

HRESULT BrokerCompositeLocator::MatchRows(size_t threads, BatchLocateInfo* rows, TableRun* run) {
  AddOptions(rows->options.Get(), run);
  // The options must apply to each row, also when one participant would get them all.
  if (!settings_.use_heuristic || threads == 0 || !run->of_all.empty()) return run->Match(threads);

  LogLine(broker_log_, Geocoding::kLogNormal, u"m_bUseBrokerHeuristic = true");
  RankedTable table;
  RankTable(rows, run, &table);
  if (rows->IsStopped()) return S_OK;
  const auto read_again = [&] {
    run->read = [&, next = std::make_shared<std::atomic<size_t>>(0)](size_t most, auto* out) {
      const size_t all = table.rows.size(), at = std::min(next->fetch_add(most), all);
      out->assign(table.rows.begin() + at, table.rows.begin() + std::min(at + most, all));
      return out->empty() || rows->IsStopped() ? S_FALSE : S_OK;
    };
  };
  const WL* const leader = FindLeader(table);
  LogLine(broker_log_, Geocoding::kLogDump, u" Batch N=%u start position:%u", batch_count_.load(),
          batch_rows_.load());
  ++batch_count_;
  batch_rows_ += table.rows.size();
  read_again();
  if (!leader) return run->Match(threads);

  // Nothing is written until the leader has seen all rows.
  std::mutex lock;
  std::vector<TableRun::Row> answered;
  std::atomic<size_t> found = 0;
  const auto write = std::exchange(run->write, [&](std::span<const TableRun::Row> some, bool) {
    const std::lock_guard guard(lock);
    answered.insert(answered.end(), some.begin(), some.end());
    return S_OK;
  });
  run->on_match = [&](IPropertySet* request, IPropertySet* match) {
    found += IsFound(request, match);
  };
  run->of_all.emplace_back(u"Loc_name", Variant(leader->name));
  Check(run->Match(threads));
  const double needed =
      static_cast<double>(table.rows.size()) * settings_.heuristic_minimum_match / 100;
  const bool is_given_up = needed > static_cast<double>(found);
  LogLine(broker_log_, Geocoding::kLogLow, u"Matched < MinmatchedLimit = %d Matched=%d MinMatch=%g",
          is_given_up ? 1 : 0, uint64_t{found}, needed);
  // After a cancel nobody judges the leader.
  if (!is_given_up || rows->IsStopped()) {
    Check(write(answered, /*may_wait=*/true));
    run->AskHost();
    return S_OK;
  }
  run->write = write;
  run->on_match = {};
  run->of_all.clear();
  read_again();
  return run->Match(threads);
}

void BrokerCompositeLocator::RankTable(BatchLocateInfo* rows, TableRun* run, RankedTable* out) {
  LogLine(broker_log_, Geocoding::kLogLow, u"Getting top score info.");
  out->first_places.resize(Current().participants.size());
  const bool tells = WritesTo(broker_log_, Geocoding::kLogLow);
  constexpr size_t kBlock = 100;
  std::vector<TableRun::Row> block;
  while (IsThere(run->read(kBlock, &block))) {
    for (TableRun::Row& row : block) {
      const ComPtr<IPropertySet> address = NewPropertySet();
      Check(rows->GetRequest(row.input.Get(), address.Get()));
      BrokerRequest request = PrepareRequest(address.Get());
      ChooseForRequest(&request, /*for_table=*/true);
      String line;
      if (tells) line = u"Broker scores #" + request.text + u"# : ";
      size_t ordinary = 0;
      int32_t highest = 0;
      for (const auto& [participant, tier] : request.participants) {
        if (tells) line += Format(u"%s=%d ", participant->name, tier);
        if (KindOf(*participant) != kOrdinary || tier == ChosenParticipant::kLast) continue;
        if (++ordinary == 1) highest = tier;
        out->first_places[participant->index] += tier == highest;
      }
      out->is_of_named_countries &= request.has_explicit_country;
      LogLine(broker_log_, Geocoding::kLogLow, u"%s", line);
      out->rows.push_back(std::move(row));
    }
    run->AskHost();
  }
  if (out->rows.empty() && !rows->IsStopped()) {
    throw StatusError{FailWith(E_FAIL, u"The table has no rows to match.")};
  }
}

// The participant with the first place in most rows; null when these are too few.
const WL* BrokerCompositeLocator::FindLeader(const RankedTable& table) const {
  const WL* leader = nullptr;
  uint64_t most = 0;
  String places;
  for (const auto& participant : Current().participants) {
    const uint64_t own = table.first_places[participant->index];
    if (own > 0) places += Format(u"%s=%u ", participant->name, own);
    if (own <= most) continue;
    leader = participant.get();
    most = own;
  }
  LogLine(broker_log_, Geocoding::kLogNormal, u"Top scores for the batch: %s", places);
  const uint64_t count = table.rows.size();
  const double needed = static_cast<double>(count) * settings_.heuristic_threshold / 100;
  if (!leader || table.is_of_named_countries || static_cast<double>(most) < needed) {
    LogLine(broker_log_, Geocoding::kLogNormal, u"No heuristic. Score %u of %u", most, count);
    return nullptr;
  }
  LogLine(broker_log_, Geocoding::kLogNormal, u"%u%% heuristic. Score %u of %u",
          settings_.heuristic_threshold, most, count);
  return leader;
}

// Whether it is a match, and for an address no town or code.
bool BrokerCompositeLocator::IsFound(IPropertySet* request, IPropertySet* match) {
  String status;
  GetPropertyAsString(match, u"Status", &status);
  if (status.starts_with(u'U')) return false;
  if (WorthOf(match).is_on_street) return true;
  BrokerRequest asked = PrepareRequest(request);
  Recognize(&asked);
  return !asked.wants_address;
}

}  // namespace Vrel
