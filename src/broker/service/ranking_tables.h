// The tables through which a process that rates locators and its clients communicate, and the names
// by which they find them. Both sides agree on every byte.
#ifndef BROKER_SERVICE_RANKING_TABLES_H_
#define BROKER_SERVICE_RANKING_TABLES_H_

#include <array>
#include <atomic>

#include "broker/service/slot_table.h"
#include "interfaces/broker/service/locator_matcher.h"
#include "interfaces/module/diag/logger.h"
#include "platform/core/text.h"
#include "platform/system/named_area.h"
#include "platform/system/waits.h"

namespace Vrel {

struct IPropertySet;

// ---- Names -------------------------------------------------------------------------------------

// Set once the process serves, and never reset.
inline constexpr char16_t kServiceStartedEvent[] = u"Global\\Brokering service has started";

struct RankingTableNames {
  //  property                          default
  String input_table;      //  InputTableName                    Global\InputTable
  String input_mutex;      //  InputTableAccessSeparatorName     Global\InputTableAccess
  String input_semaphore;  //  InputTableContentIndicatorName    Global\InputTableSemaphore
  String output_table;     //  OutputTableName                   Global\OutputTable
  String token_table;      //  OutputTableNameForTokens          Global\OutputTokenTable
  String output_mutex;     //  OutputTablesAccessSeparatorName   Global\OutputTableAccess

  // Writes the defaults of missing names into the properties.
  static HRESULT Read(IPropertySet* properties, RankingTableNames* out);
  bool IsSame(const RankingTableNames& other) const;  // without letter case
};

// ---- Records -----------------------------------------------------------------------------------

// One that is all zero, or has no width or height, stands for no extent.
struct SharedExtent {
  double x_max, y_max, x_min, y_min;
  bool IsThere() const { return x_max != x_min && y_max != y_min; }
};

struct SharedRequestRow {
  enum Kind : uint32_t {
    kPoint = 0,  // which locators may hold the point; counts whenever `distance` is above 0
    kRate = 1,   // by phrases where the data allow it, else by words
    kRateByWords = 2,
    kRank = 3,           // both, and the extent, made one rank
    kRateWithWords = 5,  // as kRate, and what each word contributed
  };
  static constexpr size_t kMaxText = 1024;

  uint32_t kind = 0;
  char16_t text[kMaxText] = {};  // without a final zero when it fills the place
  uint32_t reserved = 0;
  SharedExtent search_extent = {};
  SharedExtent unused = {};  // earlier clients say near which place they look
  double x = 0, y = 0, distance = 0;

  void SetText(std::u16string_view whole);  // keeps the first kMaxText units
  String GetText() const;
};
static_assert(sizeof(SharedRequestRow) == 2144);

HRESULT ToSharedExtent(IEnvelope* envelope, SharedExtent* out);  // null stands for none

struct SharedRatingsRow {
  static constexpr int32_t kMaxEntries = 320;
  struct Entry {
    char16_t name[16];  // the first units
    int32_t rating;
  };
  int32_t count = 0;
  Entry entries[kMaxEntries] = {};

  void Set(const LocatorRatingList& ratings);  // keeps the first kMaxEntries
  bool Get(LocatorRatingList* ratings) const;  // false when the count is impossible
};
static_assert(sizeof(SharedRatingsRow) == 11524);

struct SharedTokensRow {
  static constexpr uint64_t kMaxTokens = 128, kMaxItems = 320;
  struct Token {
    char16_t text[1024];
    uint64_t count;
    LocatorShare items[kMaxItems];
  };
  uint64_t count = 0;
  std::array<Token, kMaxTokens> tokens = {};

  void Set(const RatingDetailList& details);
  bool Get(RatingDetailList* details) const;
};
static_assert(sizeof(SharedTokensRow) == 754'696);

using RequestTable = SlotTable<SharedRequestRow, 512>;
using RatingsTable = SlotTable<SharedRatingsRow, 512>;
using TokensTable = SlotTable<SharedTokensRow, 8>;
static_assert(RequestTable::kSize == 1'114'440);
static_assert(RatingsTable::kSize == 5'917'000);
static_assert(TokensTable::kSize == 6'038'096);

// ---- What both sides open ----------------------------------------------------------------------

using RankingLog = Geocoding::CRefHandle<Geocoding::CLoggerI>;  // may be empty

bool Exists(const HmWaitable& object);

// The server makes the tables, unless clients still hold them; its clients only open them.
struct RankingInput {
  RankingInput(const RankingTableNames& names, const RankingLog& log, bool is_server);
  bool IsOpen() const;

  SharedMemory table;
  HmSemaphore requests;  // only wakes the server; its count means nothing
  HmMutex mutex;
};
struct RankingOutput {
  RankingOutput(const RankingTableNames& names, const RankingLog& log, bool is_server);
  bool IsOpen() const;

  SharedMemory table, token_table;
  HmMutex mutex;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_RANKING_TABLES_H_
