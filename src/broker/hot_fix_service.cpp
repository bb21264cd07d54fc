#include "broker/hot_fix_service.h"

#include <algorithm>
#include <map>
#include <vector>

#include "index/access/data_manager.h"
#include "index/search/search_strategies.h"
#include "module/diag/locator_log.h"
#include "module/values/char_set.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/paths.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/feature_service.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"
#include "platform/data/reading_limit.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/geometry/geometry.h"
#include "platform/system/files.h"

namespace Vrel {

namespace {

// "12 Main St., Ulm" and "12  MAIN ST. ULM" are one name.
String KeyOf(std::u16string_view text) {
  static const CCharSet separators = [] {
    CCharSet set;
    set.InitFromChars(u" \t\n\r+=!@#$%^&*()-_~`;:[]{}|\\/?><,");
    return set;
  }();
  String key;
  for (const char16_t unit : text) {
    if (!separators.Contains(unit) && !IsSpace(unit)) {
      key += unit;
    } else if (!key.empty() && key.back() != u' ') {
      key += u' ';
    }
  }
  if (key.ends_with(u' ')) key.pop_back();
  MakeUpper(&key);
  return key;
}

// ---- Limits of a reading -----------------------------------------------------------------------

// A broker from others can name a view that has no end, or more rows than fit into memory.
constexpr uint64_t kMostBytes = 256 << 20;

// The steps read a million rows.
constexpr ReadingLimit::Bounds kReading{
    .steps = 25'000'000, .sorted_bytes = kMostBytes, .longest = 1 << 20};

uint64_t SizeOf(const Variant& value) {
  constexpr uint64_t kProperty = 100;  // with its name
  uint32_t parts = 0, vertices = 0;
  if (const auto points = ObjectOf<IPointCollection>(value)) points->GetCounts(&parts, &vertices);
  const uint64_t units = value.Kind() == VT_BSTR ? SysStringLen(value.Get().bstrVal) : 0;
  return kProperty + 2 * units + 16 * uint64_t{vertices};
}

}  // namespace

// ---- One reading of the service ----------------------------------------------------------------

class HotFixList {
 public:
  HotFixList(const String& service, const String& name_field) {  // throws StatusError
    const ReadingLimit limit(kReading);
    const auto factory = CreateObject<IFeatureServiceFactory>(kFeatureServiceFactoryClass);
    if (!factory) throw std::bad_alloc();
    ComPtr<IWorkspace> workspace;
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IFields> fields;
    Check(factory->OpenFromText((u"DATABASE=" + service).c_str(), workspace.Out()));
    Check(workspace.As<ITableStore>()->OpenTable(u"0", table.Out()));
    Check(table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
    Check(cursor->GetFields(fields.Out()));
    const int32_t name_column = FindField(fields.Get(), name_field.c_str());
    if (name_column < 0) throw StatusError{E_FAIL};
    StringArray names;
    for (const ComPtr<IField>& field : ListFields(fields.Get())) {
      BString name;
      Check(field->GetName(name.Out()));
      names.push_back(name.Str());
    }

    uint64_t size = 0;
    std::map<String, std::vector<size_t>> places;
    for (ComPtr<IRow> row; IsThere(cursor->NextRow(row.Out()));) {
      const ComPtr<IPropertySet> entry = NewPropertySet();
      for (int32_t i = 0; i < static_cast<int32_t>(names.size()); ++i) {
        Variant value;
        Check(row->GetValue(i, value.Out()));
        Check(entry->SetProperty(names[i].c_str(), value));
        size += SizeOf(value);
        if (i != name_column) continue;
        if (String key = KeyOf(VariantToText(value)); !key.empty()) {
          places[key].push_back(entries_.size());
        }
      }
      if (size > kMostBytes) throw StatusError{FailWith(E_FAIL, u"There are too many.")};
      entries_.push_back(entry);
    }

    std::vector<const char16_t*> keys;
    for (auto& [key, entries] : places) keys.push_back(key.c_str());
    std::vector<uint32_t> positions(keys.size());
    Check(CreateMemoryDictionary(keys.data(), static_cast<uint32_t>(keys.size()), positions.data(),
                                 dictionary_.Out()));
    for (const uint32_t position : positions) {
      if (position < keys.size()) entries_of_key_.push_back(places[keys[position]]);
    }
    Check(CreateSoundexLikeStrategy(nullptr, nullptr, strategy_.Out()));
  }

  // Null without one.
  ComPtr<IPropertySet> Find(const String& text, IEnvelope* extent) const {
    const String key = KeyOf(text);
    const auto length = static_cast<uint32_t>(key.size());
    std::vector<DictionaryMatch> matches;
    if (length == 0 || entries_of_key_.empty()) return {};
    Check(dictionary_->Match(key.c_str(), length, nullptr, /*own_words_only=*/true, strategy_.Get(),
                             /*prefix_mode=*/false, &matches));
    if (matches.empty() || matches[0].length < length) return {};  // nothing sounds like it

    std::vector<CGGSDHit>& hits = matches[0].keys;
    std::ranges::stable_partition(hits, &CGGSDHit::exact);
    for (const CGGSDHit& hit : hits) {
      for (const size_t at : entries_of_key_.at(hit.id)) {
        if (!extent || LiesIn(extent, entries_[at].Get())) return entries_[at];
      }
    }
    return {};
  }

 private:
  // One without a shape may lie anywhere.
  static bool LiesIn(IEnvelope* extent, IPropertySet* entry) {
    Variant value;
    entry->GetProperty(u"Shape", value.Out());
    const auto shape = ObjectOf<IGeometry>(value);
    if (!shape) return true;
    ComPtr<IEnvelope> common;
    VARIANT_BOOL is_empty = VARIANT_TRUE;
    Check(CloneAs(extent, common.Out()));
    return Succeeded(common->Intersect(shape.Get())) && Succeeded(common->IsEmpty(&is_empty)) &&
           !is_empty;
  }

  std::vector<ComPtr<IPropertySet>> entries_;        // in the service's order
  std::vector<std::vector<size_t>> entries_of_key_;  // by the dictionary's keys
  ComPtr<IDictionary> dictionary_;
  ComPtr<ISearchStrategy> strategy_;  // for one thread at a time
};

// ---- The service -------------------------------------------------------------------------------

HotFixService::HotFixService() = default;
HotFixService::~HotFixService() = default;

HRESULT HotFixService::ReadSettings(IPropertySet* properties) {
  if (!properties) return E_INVALIDARG;
  return Guard([&] {
    Check(GetPropertyAsPath(properties, u"HotFix.FeatureService", &service_));
    RequiredText(properties, u"HotFix.User");
    RequiredText(properties, u"HotFix.Password");
    name_field_ = RequiredText(properties, u"HotFix.NameField");
    double hours = 1;
    GetPropertyAsDouble(properties, u"HotFix.RefreshIntervalHours", &hours, 1);
    interval_ = Seconds(hours * 3600);
    Load();
  });
}

namespace {

// What a log may tell: somebody may have written an address on the web or a connection text, with a login.
String WithoutLogin(const String& service) {
  return FileExists(service) ? service : service.substr(0, service.find_first_of(u":;"));
}

}  // namespace

void HotFixService::Load() {
  std::unique_ptr<const HotFixList> list;
  const auto start = Clock::now();
  SetErrorInfo(nullptr);
  const HRESULT hr = Guard([&] { list = std::make_unique<HotFixList>(service_, name_field_); });
  const auto end = Clock::now();
  const HmAutoLock guard(lock_);
  // Somebody else may have named a table that takes a minute, and no interval.
  next_ = end + std::max<Seconds>(interval_, 10 * (end - start));
  if (list) list_.swap(list);
  String reason = TakeErrorText();
  if (Failed(hr) && LocatorLogIsOn()) {
    const String shown = WithoutLogin(service_);
    if (shown != service_) reason.clear();  // it may name the whole
    LocatorLog(u"The ready answers cannot be read from %s (0x%08X)%s%s %s\n", shown, hr,
               reason.empty() ? u"." : u": ", reason,
               list_ ? u"Those from before stay." : u"There are none.");
  }
}

HRESULT HotFixService::Match(const String& text, IPropertySet* request, IPropertySet** out) {
  return GuardOut(out, [&] {
    if (!request) return E_INVALIDARG;
    Variant value;
    ComPtr<IEnvelope> extent;
    request->GetProperty(u"searchExtent", value.Out());
    if (const auto shape = ObjectOf<IGeometry>(value)) Check(shape->GetEnvelope(extent.Out()));
    std::unique_lock guard(lock_);
    if (Clock::now() > next_) {
      next_ = next_.max();  // the others go on with the old ones
      guard.unlock();
      Load();
      guard.lock();
    }
    const ComPtr<IPropertySet> found = list_ ? list_->Find(text, extent.Get()) : nullptr;
    return found ? CopyPropertySet(found.Get(), out) : S_FALSE;
  });
}

}  // namespace Vrel
