/*
 * Turns strings and lists into rows of fixed size and back, and opens the shared objects under
 * names from the properties. The serving process and its clients both use this code: one side's
 * Set fills a row, the other side's Get reads it. Set cuts what does not fit without a sign; Get
 * checks the counts, since another process wrote them. Only the serving side gives the tables a
 * size.
 */
#include "broker/service/ranking_tables.h"

#include <algorithm>

#include "module/diag/logger.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// ---- Names -------------------------------------------------------------------------------------

namespace {

// One name: its property, its default and the member that holds it. Read and IsSame both go
// through kNames, so a new member needs a row there.
struct NameRow {
  const char16_t* property;
  const char16_t* standard;
  String RankingTableNames::*name;
};
constexpr NameRow kNames[] = {
    {u"InputTableName", u"Global\\InputTable", &RankingTableNames::input_table},
    {u"InputTableAccessSeparatorName", u"Global\\InputTableAccess",
     &RankingTableNames::input_mutex},
    {u"InputTableContentIndicatorName", u"Global\\InputTableSemaphore",
     &RankingTableNames::input_semaphore},
    {u"OutputTableName", u"Global\\OutputTable", &RankingTableNames::output_table},
    {u"OutputTableNameForTokens", u"Global\\OutputTokenTable", &RankingTableNames::token_table},
    {u"OutputTablesAccessSeparatorName", u"Global\\OutputTableAccess",
     &RankingTableNames::output_mutex},
};

}  // namespace

HRESULT RankingTableNames::Read(IPropertySet* properties, RankingTableNames* out) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    for (const NameRow& row : kNames) {
      String& name = out->*row.name;
      if (Succeeded(GetPropertyAsString(properties, row.property, &name, row.standard))) continue;
      // Puts the default into the caller's properties. When that fails, reading ends with the
      // earlier names already in `out`.
      Check(properties->SetProperty(row.property, Variant(row.standard)));
    }
  });
}

// One different name is enough for false, and the client then connects anew. Letter case makes no
// difference.
bool RankingTableNames::IsSame(const RankingTableNames& other) const {
  return std::ranges::all_of(kNames, [&](const NameRow& row) {
    return CompareNoCase(this->*row.name, other.*row.name) == 0;
  });
}

// ---- Texts of a fixed place --------------------------------------------------------------------

namespace {

// Cuts the text to the place and fills the rest with zeros, so nothing of an earlier text stays.
// In a place of 16 units, "Guelph" takes 6 and leaves 10 zeros; a text of 20 units keeps its first
// 16 and has no zero at the end.
template <size_t kUnits>
void PutText(std::u16string_view text, char16_t (&place)[kUnits]) {
  std::fill(std::ranges::copy(text.substr(0, kUnits), place).out, std::end(place), u'\0');
}

template <size_t kUnits>
String GetText(const char16_t (&place)[kUnits]) {
  return String(place, std::ranges::find(place, u'\0'));
}

}  // namespace

void SharedRequestRow::SetText(std::u16string_view whole) { PutText(whole, text); }
String SharedRequestRow::GetText() const { return Vrel::GetText(text); }

// Without an envelope the extent is all zeros, and that is no failure.
HRESULT ToSharedExtent(IEnvelope* envelope, SharedExtent* out) {
  *out = {};
  return envelope ? envelope->GetBounds(&out->x_min, &out->y_min, &out->x_max, &out->y_max) : S_OK;
}

// ---- Answers -----------------------------------------------------------------------------------

void SharedRatingsRow::Set(const LocatorRatingList& ratings) {
  // Limited before the cast, so a long list cannot overflow it. Ratings past kMaxEntries are
  // dropped.
  count = static_cast<int32_t>(std::min<size_t>(ratings.size(), kMaxEntries));
  for (int32_t i = 0; i < count; ++i) {
    PutText(ratings[i].name, entries[i].name);
    entries[i].rating = ratings[i].rating;
  }
}

bool SharedRatingsRow::Get(LocatorRatingList* ratings) const {
  ratings->clear();
  if (count < 0 || count > kMaxEntries) return false;
  for (int32_t i = 0; i < count; ++i) {
    ratings->push_back({GetText(entries[i].name), entries[i].rating});
  }
  return true;
}

void SharedTokensRow::Set(const RatingDetailList& details) {
  count = std::min<uint64_t>(details.size(), kMaxTokens);
  for (uint64_t i = 0; i < count; ++i) {
    Token& token = tokens[i];
    PutText(details[i].text, token.text);
    token.count = std::min<uint64_t>(details[i].shares.size(), kMaxItems);
    std::copy_n(details[i].shares.begin(), token.count, token.items);
  }
}

bool SharedTokensRow::Get(RatingDetailList* details) const {
  details->clear();
  if (count > kMaxTokens) return false;
  for (uint64_t i = 0; i < count; ++i) {
    const Token& token = tokens[i];
    // Each token has a count of its own to check. A bad one gives false, but tokens read before it
    // stay in `details`.
    if (token.count > kMaxItems) return false;
    details->push_back({GetText(token.text), {token.items, token.items + token.count}});
  }
  return true;
}

// ---- What both sides open ----------------------------------------------------------------------

namespace {

// Logs that an object is about to be made for a table, and returns the object's name.
const char16_t* NameOfNew(const RankingLog& log, const char* kind, const String& name,
                          const char* table) {
  LogLine(log, Geocoding::kLogAboveNormal, u"Creating %s \"%s\" for %s table...", kind, name,
          table);
  return name.c_str();
}

SharedMemory OpenTable(const RankingLog& log, const String& name, const char* table, size_t size,
                       bool is_server) {
  const char16_t* const known = NameOfNew(log, "memory mapped file", name, table);
  // Without a size a missing table is not made, which lets the client tell that it has to wait for
  // a service.
  return is_server ? SharedMemory(known, size) : SharedMemory(known);
}

// An object that the other side made first is as good as a new one.
bool IsGood(uint32_t status) { return status == 0 || status == kErrorAlreadyExists; }
bool Exists(const SharedMemory& table) { return IsGood(table.Status()); }

}  // namespace

bool Exists(const HmWaitable& object) { return IsGood(HmKernel::Status(object)); }

// The semaphore starts at 0 and counts to 512. A client that finds it full goes on to wait for its
// answer all the same.
RankingInput::RankingInput(const RankingTableNames& names, const RankingLog& log, bool is_server)
    : table(OpenTable(log, names.input_table, "input", RequestTable::kSize, is_server)),
      requests(0, 512, NameOfNew(log, "semaphore", names.input_semaphore, "input")),
      mutex(NameOfNew(log, "mutex", names.input_mutex, "input")) {}
bool RankingInput::IsOpen() const { return Exists(table) && Exists(requests) && Exists(mutex); }

// One mutex guards both tables, so the ratings and the tokens of an answer are written under one
// hold.
RankingOutput::RankingOutput(const RankingTableNames& names, const RankingLog& log, bool is_server)
    : table(OpenTable(log, names.output_table, "output", RatingsTable::kSize, is_server)),
      token_table(OpenTable(log, names.token_table, "token output", TokensTable::kSize, is_server)),
      mutex(NameOfNew(log, "mutex", names.output_mutex, "output")) {}
bool RankingOutput::IsOpen() const { return Exists(table) && Exists(token_table) && Exists(mutex); }

}  // namespace Vrel
