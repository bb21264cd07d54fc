// Tables of which most addresses belong to one participant, say all of one country. With
// "UseBrokerHeuristic":
//
//   rank all rows → has one participant the first place in most? → match the table with it alone →
//   has it found enough of them? If not, match the table anew, each row with its own participants
//
// The first decision takes "BrokerHeuristicThreshold" percent of the rows, the second one
// "BrokerHeuristicMinmatchThreshold". All rows are in memory until the call returns.
#include <algorithm>
#include <optional>

#include "broker/broker_composite_locator.h"
#include "composite/batch/geocoding_batch.h"
#include "module/diag/logger.h"
#include "platform/com/failure.h"

namespace Vrel {

using Geocoding::CMemRowInfo;
using Geocoding::GeocodingBatch;
// What the ranking leaves for the two ways of feeding. It lives in MatchTableWithHeuristic,
// outside of both batches, since the second one needs the rows after the first has ended.
struct BrokerCompositeLocator::RankedTable {
  std::vector<std::unique_ptr<CMemRowInfo>> rows;
  std::vector<uint64_t> first_places;  // of the participants, by their index
  std::optional<size_t> leader;        // with the most of them
  bool is_of_named_countries = true;   // each row's code chose its participant
  bool has_leader = false;             // this time it gets all rows
  bool is_given_up = false;            // the leader has found too little
};

HRESULT BrokerCompositeLocator::MatchTableProcMT(const BatchRequest& request) {
  const Geocoding::CallTrace trace("BrokerCompositeLocator::MatchTableProcMT", broker_log_);
  // Only asks whether the option is there, not what it says: "useServiceDirectly" set to false
  // also leads past the heuristic.
  const auto asks_for = [&](const char16_t* name) {
    Variant value;
    return request.options && Succeeded(request.options->GetProperty(name, value.Out()));
  };
  // These options must apply to each row, also when one participant would get them all.
  if (!settings_.use_heuristic || asks_for(u"category") || asks_for(u"sourceCountry") ||
      asks_for(u"useServiceDirectly")) {
    return CompositeLocator::MatchTableProcMT(request);
  }
  LogLine(broker_log_, Geocoding::kLogNormal, u"m_bUseBrokerHeuristic = true");
  return MatchTableWithHeuristic(request);
}

HRESULT BrokerCompositeLocator::MatchTableWithHeuristic(const BatchRequest& request) {
  return Guard([&] {
    RankedTable table;
    const auto log_result = [&](const char* step, HRESULT hr, int32_t level) {
      if (broker_log_) broker_log_->LogResult(step, hr, level);
      return hr;
    };
    const auto log_rows = [&](HRESULT hr) {
      return log_result("Dump rows for processing", hr, Geocoding::kLogDump);
    };
    // The first run ranks the whole table before it feeds a row. A batch that was stopped
    // meanwhile gets none and ends with S_FALSE.
    HRESULT hr = RunBatch(request, [&](GeocodingBatch* batch) {
      return Guard([&] {
        Check(RankTable(*batch, &table));
        return batch->IsStopped() ? S_FALSE : log_rows(FeedFirstTime(batch, &table));
      });
    });
    Check(log_result("Geocoding", hr, table.has_leader ? Geocoding::kLogLow : Geocoding::kLogDump));
    const uint64_t count = table.rows.size();
    // Set only by the callback of HoldAnswers, so a second run follows only a leader that found
    // too little. A failed first run has already thrown in the Check above.
    if (table.is_given_up) {
      hr = RunBatch(request,
                    [&](GeocodingBatch* batch) { return log_rows(FeedRanked(batch, &table)); });
      Check(log_result("Geocoding", hr, Geocoding::kLogDump));
    }
    // Counted once for a table, also when it took two runs. FeedFirstTime logs both numbers as the
    // place where the next table begins.
    ++batch_count_;
    batch_rows_ += count;
    return S_OK;
  });
}

// Takes all rows out of the batch into the table, counts for how many of them each ordinary
// participant stands first, and picks the leader from these counts.
HRESULT BrokerCompositeLocator::RankTable(const GeocodingBatch& batch, RankedTable* out) {
  return Guard([&] {
    LogLine(broker_log_, Geocoding::kLogLow, u"Getting top score info.");
    const ParticipantList& participants = Current().participants;
    out->first_places.resize(participants.size());
    std::unique_ptr<CMemRowInfo> row;
    while (IsThere(NextRow(batch, &row))) {
      size_t ordinary = 0;
      int32_t highest = 0;
      for (const auto& [participant, tier] : row->participants) {
        if (KindOf(*participant) != kOrdinary || tier == ChosenParticipant::kLast) continue;
        // The first ordinary participant sets the mark, so the row's list has to begin with the
        // best. With tiers 3, 3 and 1 the first two both get a first place, and the third gets
        // none.
        if (++ordinary == 1) highest = tier;
        out->first_places[participant->index] += tier == highest;
      }
      // One row without a country code, or with no or several ordinary participants, makes this
      // false for the whole table.
      out->is_of_named_countries &= row->has_country_code && ordinary == 1;
      if (broker_log_ && broker_log_->GetLevel() <= Geocoding::kLogLow) {
        String line = u"Broker scores #" + row->best.text() + u"# : ";
        for (const auto& [participant, tier] : row->participants) {
          line += Format(u"%s=%d ", participant->name, tier);
        }
        LogLine(broker_log_, Geocoding::kLogLow, u"%s", line);
      }
      out->rows.push_back(std::move(row));
    }

    String places;
    bool takes_part = false;
    for (const auto& participant : participants) {
      const uint64_t own = out->first_places[participant->index];
      if (own > 0) places += Format(u"%s=%u ", participant->name, own);
      // One that takes no part may appear in the log line with its first places, but cannot lead.
      if (!batch.TakesPart(participant->index)) continue;
      takes_part = true;
      if (KindOf(*participant) != kOrdinary) continue;
      // Only a greater count displaces the leader, so of two with 40 rows the earlier one stays.
      // The first ordinary participant becomes leader even with a count of 0; the threshold is
      // tested later.
      if (!out->leader || own > out->first_places[*out->leader]) out->leader = participant->index;
    }
    LogLine(broker_log_, Geocoding::kLogNormal, u"Top scores for the batch: %s", places);
    // No rows are an error only if some participant would have matched them and nobody stopped the
    // batch.
    const bool is_empty = out->rows.empty() && takes_part && !batch.IsStopped();
    return is_empty ? FailWith(E_FAIL, u"The table has no rows to match.") : S_OK;
  });
}

HRESULT BrokerCompositeLocator::FeedFirstTime(GeocodingBatch* batch, RankedTable* table) {
  const uint64_t count = table->rows.size();
  const uint64_t own = table->leader ? table->first_places[*table->leader] : 0;
  // Of 200 rows 70 percent are 140: a participant with 140 first places leads, one with 139 does
  // not.
  const auto share_of_rows = [=](uint32_t percent) {
    return static_cast<double>(count) * percent / 100;
  };
  // When the country codes have already given every row its one participant, a leader would only
  // take rows from the others. An empty table also ends here, since its flag is still true.
  const bool is_leading = table->leader && !table->is_of_named_countries &&
                          static_cast<double>(own) >= share_of_rows(settings_.heuristic_threshold);
  if (is_leading) {
    LogLine(broker_log_, Geocoding::kLogNormal, u"%u%% heuristic. Score %u of %u",
            settings_.heuristic_threshold, own, count);
  } else {
    LogLine(broker_log_, Geocoding::kLogNormal, u"No heuristic. Score %u of %u", own, count);
  }
  LogLine(broker_log_, Geocoding::kLogDump, u" Batch N=%u start position:%u", batch_count_,
          batch_rows_);
  if (!is_leading) return FeedRanked(batch, table);
  table->has_leader = true;

  // The callback gets the number of matched rows and returns whether the held answers stand. Of
  // 200 rows at 30 percent, 60 matches are enough and 59 are not. It keeps a pointer to the table,
  // which outlives the batch.
  batch->HoldAnswers([=, this](size_t matched) {
    const double needed = share_of_rows(settings_.heuristic_minimum_match);
    table->is_given_up = needed > static_cast<double>(matched);
    LogLine(broker_log_, Geocoding::kLogLow,
            u"Matched < MinmatchedLimit = %d Matched=%d MinMatch=%g", table->is_given_up ? 1 : 0,
            matched, needed);
    return !table->is_given_up;
  });
  // Feeds copies, since FeedRanked needs the rows with their own participants if the leader is
  // given up.
  for (const auto& ranked : table->rows) {
    auto row = std::make_unique<CMemRowInfo>(*ranked);
    row->participants = {{Current().participants[*table->leader].get()}};
    if (!IsThere(batch->Add(std::move(row)))) break;
  }
  return S_OK;
}

// Moves the rows out, so it may run only once for a table: either at once, when nobody leads, or
// in the second run. The emptied pointers stay in the vector, which keeps its size for the count
// of rows.
HRESULT BrokerCompositeLocator::FeedRanked(GeocodingBatch* batch, RankedTable* table) {
  for (auto& row : table->rows) {
    if (!IsThere(batch->Add(std::move(row)))) break;
  }
  return S_OK;
}

}  // namespace Vrel
