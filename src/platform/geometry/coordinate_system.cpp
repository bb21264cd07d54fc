#include "platform/geometry/coordinate_system.h"

#include <proj.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <mutex>
#include <numbers>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/core/text.h"
#include "platform/core/thread_variable.h"
#include "platform/geometry/geometry.h"
#include "platform/system/files.h"
#include "platform/system/late_function.h"
#include "platform/system/privacy.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_PROJ, proj_as_proj_string);
VREL_LATE(VREL_LIBRARY_PROJ, proj_as_wkt);
VREL_LATE(VREL_LIBRARY_PROJ, proj_context_create);
VREL_LATE(VREL_LIBRARY_PROJ, proj_context_destroy);
VREL_LATE(VREL_LIBRARY_PROJ, proj_context_guess_wkt_dialect);
VREL_LATE(VREL_LIBRARY_PROJ, proj_context_set_enable_network);
VREL_LATE(VREL_LIBRARY_PROJ, proj_context_set_fileapi);
VREL_LATE(VREL_LIBRARY_PROJ, proj_create);
VREL_LATE(VREL_LIBRARY_PROJ, proj_create_crs_to_crs_from_pj);
VREL_LATE(VREL_LIBRARY_PROJ, proj_crs_get_coordinate_system);
VREL_LATE(VREL_LIBRARY_PROJ, proj_crs_get_sub_crs);
VREL_LATE(VREL_LIBRARY_PROJ, proj_cs_get_axis_info);
VREL_LATE(VREL_LIBRARY_PROJ, proj_destroy);
VREL_LATE(VREL_LIBRARY_PROJ, proj_get_id_code);
VREL_LATE(VREL_LIBRARY_PROJ, proj_get_source_crs);
VREL_LATE(VREL_LIBRARY_PROJ, proj_get_type);
VREL_LATE(VREL_LIBRARY_PROJ, proj_identify);
VREL_LATE(VREL_LIBRARY_PROJ, proj_info);
VREL_LATE(VREL_LIBRARY_PROJ, proj_int_list_destroy);
VREL_LATE(VREL_LIBRARY_PROJ, proj_is_crs);
VREL_LATE(VREL_LIBRARY_PROJ, proj_is_equivalent_to_with_ctx);
VREL_LATE(VREL_LIBRARY_PROJ, proj_list_destroy);
VREL_LATE(VREL_LIBRARY_PROJ, proj_list_get);
VREL_LATE(VREL_LIBRARY_PROJ, proj_list_get_count);
VREL_LATE(VREL_LIBRARY_PROJ, proj_log_level);
VREL_LATE(VREL_LIBRARY_PROJ, proj_normalize_for_visualization);
VREL_LATE(VREL_LIBRARY_PROJ, proj_trans);

namespace {

struct PjDeleter {
  void operator()(PJ* object) const { proj_destroy(object); }
};
using PjPtr = std::unique_ptr<PJ, PjDeleter>;

struct ContextDeleter {
  void operator()(PJ_CONTEXT* context) const { proj_context_destroy(context); }
};

// What PROJ reads its files by: those of its own folders, which are the user's choice, also where he has closed them. A
// description may name any others, also on other machines: they are not even looked for. Nothing is written. A forked
// process shares open files and their positions, but each CFile counts its own.
struct ProjFiles {
  static CFile& FileOf(PROJ_FILE_HANDLE* handle) { return *reinterpret_cast<CFile*>(handle); }

  static bool IsOwn(const char* path, void* own_folders) {
    const std::string folder = ':' + std::filesystem::path(path).parent_path().string() + ':';
    return static_cast<std::string*>(own_folders)->find(folder) != std::string::npos;
  }
  static PROJ_FILE_HANDLE* Open(PJ_CONTEXT*, const char* path, PROJ_OPEN_ACCESS access, void* own) {
    auto file = std::make_unique<CFile>();
    const OnBehalfOf user;
    const bool is_open = access == PROJ_OPEN_ACCESS_READ_ONLY && IsOwn(path, own) &&
                         file->Open(ToWide(path), FileMode::kRead);
    return is_open ? reinterpret_cast<PROJ_FILE_HANDLE*>(file.release()) : nullptr;
  }
  // PROJ knows no exceptions of ours.
  static size_t Read(PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void* buffer, size_t size, void*) try {
    return FileOf(file).Read(buffer, static_cast<uint32_t>(std::min<size_t>(size, 1 << 30)));
  } catch (const CFileException&) {
    return 0;
  }
  static int Seek(PJ_CONTEXT*, PROJ_FILE_HANDLE* handle, long long offset, int whence, void*) try {
    CFile& file = FileOf(handle);
    const uint64_t from = whence == SEEK_SET   ? 0
                          : whence == SEEK_CUR ? file.GetPosition()
                                               : file.GetLength();
    file.Seek(from + offset);  // one before the start becomes too large
    return 1;
  } catch (const CFileException&) {
    return 0;
  }
  static unsigned long long Tell(PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void*) {
    return FileOf(file).GetPosition();
  }
  static void Close(PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void*) {
    const std::unique_ptr<CFile> closed(&FileOf(file));
  }
  static int Exists(PJ_CONTEXT*, const char* path, void* own) {
    return IsOwn(path, own) && FileExists(ToWide(path));
  }

  static constexpr PROJ_FILE_API kCalls = {
      1,
      Open,
      Read,
      [](PJ_CONTEXT*, PROJ_FILE_HANDLE*, const void*, size_t, void*) { return size_t{0}; },
      Seek,
      Tell,
      Close,
      Exists,
      [](PJ_CONTEXT*, const char*, void*) { return 0; },
      [](PJ_CONTEXT*, const char*, void*) { return 0; },
      [](PJ_CONTEXT*, const char*, const char*, void*) { return 0; },
  };
};

// Stores and the table of systems drop what nobody uses when they reach these sizes. A process
// works with a handful; the bounds are for hosts that invent a text per request.
constexpr size_t kMaxObjects = 256;
constexpr size_t kMaxConversions = 64;

}  // namespace

class ProjStore {
 public:
  ProjStore() : context_(proj_context_create()) {
    if (!context_) throw std::bad_alloc();
    proj_context_set_enable_network(context_.get(), 0);
    proj_context_set_fileapi(context_.get(), &ProjFiles::kCalls, &OwnFolders());
    proj_log_level(context_.get(), PJ_LOG_NONE);
  }

  static std::string& OwnFolders() {  // of PROJ: ":/first:/second:", also where "/first/" was set
    static auto* const folders = [] {
      auto* const all = new std::string(":");
      for (const String& each : DelimitedList(ToWide(proj_info().searchpath), u":", false, true)) {
        *all += std::filesystem::path(ToUtf8(each + u"/grid")).parent_path().string() + ':';
      }
      return all;
    }();
    return *folders;
  }
  PJ_CONTEXT* context() { return context_.get(); }

  void Keep(const SystemPtr& system, PjPtr object) {
    MakeRoom();
    objects_[system] = std::move(object);
  }

  bool AreEquivalent(const SystemPtr& a, const SystemPtr& b) {
    MakeRoom();
    PJ* first = ObjectOf(a);
    PJ* second = ObjectOf(b);
    return first && second &&
           proj_is_equivalent_to_with_ctx(context(), first, second,
                                          PJ_COMP_EQUIVALENT_EXCEPT_AXIS_ORDER_GEOGCRS);
  }

  std::string WellKnownText(const SystemPtr& system, int version) {
    MakeRoom();
    PJ* object = ObjectOf(system);
    // Without its axes a text means others where they do not point east and north.
    constexpr const char* kAxes = "OUTPUT_AXIS=YES";
    if (version == 1) return ToText(object, PJ_WKT1_GDAL, kAxes);
    const std::string text = ToText(object, PJ_WKT2_2015, kAxes);
    return text.empty() ? ToText(object, PJ_WKT2_2019, kAxes) : text;
  }

  const Conversion* ConversionOf(const SystemPtr& from, const SystemPtr& to) {
    auto found = conversions_.find({from, to});
    if (found != conversions_.end()) return &found->second.conversion;
    if (conversions_.size() >= kMaxConversions) conversions_.clear();
    Entry entry;
    entry.conversion.equivalent_ = AreEquivalent(from, to);
    if (!entry.conversion.equivalent_) {
      entry.operation = MakeOperation(ObjectOf(from), ObjectOf(to));
      entry.conversion.operation_ = entry.operation.get();
      if (to->kind == ISpatialReference::kGeographic) {
        entry.conversion.half_turn_ = std::numbers::pi / to->unit_size;
      }
    }
    return &(conversions_[{from, to}] = std::move(entry)).conversion;
  }

 private:
  struct Entry {
    PjPtr operation;
    Conversion conversion;
  };

  std::string ToText(const PJ* object, PJ_WKT_TYPE type, const char* axes) {
    const char* const options[] = {"MULTILINE=NO", axes, nullptr};
    const char* text = object ? proj_as_wkt(context(), object, type, options) : nullptr;
    return text ? text : "";
  }

  // For the two systems of one conversion.
  void MakeRoom() {
    if (objects_.size() + 2 > kMaxObjects) objects_.clear();
  }

  PJ* ObjectOf(const SystemPtr& system) {
    auto [place, is_new] = objects_.try_emplace(system);
    if (is_new) place->second.reset(proj_create(context(), system->proj_text.c_str()));
    return place->second.get();
  }

  PjPtr MakeOperation(PJ* from, PJ* to) {
    if (!from || !to) return nullptr;
    PjPtr raw(proj_create_crs_to_crs_from_pj(context(), from, to, nullptr, nullptr));
    return PjPtr(raw ? proj_normalize_for_visualization(context(), raw.get()) : nullptr);
  }

  // Keys hold on to their systems, so that no address comes back for another one.
  std::unique_ptr<PJ_CONTEXT, ContextDeleter> context_;
  std::unordered_map<SystemPtr, PjPtr> objects_;
  std::map<std::pair<SystemPtr, SystemPtr>, Entry> conversions_;
};

namespace {

// Lives as long as the process: geometries may still be used while static objects are destroyed.
template <class T>
T& Immortal() {
  static T* const object = std::make_unique<T>().release();
  return *object;
}

struct IdleStores {
  std::mutex lock;
  std::vector<std::unique_ptr<ProjStore>> stores;
};

// They stay usable while the thread's other variables are destroyed; a store taken then is not
// given back.
THREAD_VARIABLE ProjStore* thread_store = nullptr;
// What the thread asked for last. The store holds on to both systems, so equal addresses are equal
// systems.
struct LastConversion {
  const CoordinateSystem* from;
  const CoordinateSystem* to;
  const Conversion* conversion;
};
THREAD_VARIABLE LastConversion last = {};

struct StoreReturn {
  ~StoreReturn() {
    last = {};
    std::unique_ptr<ProjStore> store(std::exchange(thread_store, nullptr));
    auto& idle = Immortal<IdleStores>();
    std::lock_guard guard(idle.lock);
    try {
      idle.stores.push_back(std::move(store));
    } catch (const std::bad_alloc&) {
      // Then it is destroyed here.
    }
  }
};

ProjStore& ThreadStore() {
  if (!thread_store) {
    auto& idle = Immortal<IdleStores>();
    std::unique_ptr<ProjStore> store;
    {
      std::lock_guard guard(idle.lock);
      if (!idle.stores.empty()) {
        store = std::move(idle.stores.back());
        idle.stores.pop_back();
      }
    }
    if (!store) store = std::make_unique<ProjStore>();
    thread_store = store.release();
    static thread_local StoreReturn at_thread_end;
    (void)at_thread_end;
  }
  return *thread_store;
}

// "+proj=utm +zone=32" alone is an operation to PROJ, not a coordinate system; so is a pipeline,
// but that stays one.
std::string ProjText(std::u16string_view text) {
  std::string result = ToUtf8(text);
  auto has = [&](std::string_view part) { return result.find(part) != std::string::npos; };
  if (has("proj=") && !has("proj=pipeline") && !has("type=crs")) result += " +type=crs";
  return result;
}

// For a text that PROJ has written: whether a file has a "/", as in PARAMETERFILE["grid","data/../grid"] or
// "nadgrids=@data/../grid". PROJ's own have none, but names and remarks do.
bool NamesFile(std::string_view text) {
  bool is_quoted = false, is_file = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (is_file && text[i] == '/') return true;
    is_quoted ^= text[i] == '"';
    if (!is_quoted && (text[i] == ' ' || text[i] == '[' || text[i] == ']')) is_file = false;
    for (const char* before : {"PARAMETERFILE[", "grids=", "file=", "model=", "init="}) {
      is_file |= text.substr(0, i + 1).ends_with(before);
    }
  }
  return false;
}

// PROJ follows what stands in another description by recursion, however deep. True ones have a dozen
// levels and some thousand letters.
bool IsTooLarge(std::string_view text) {
  constexpr size_t kLongest = 1 << 20;
  constexpr int kDeepest = 100;
  int depth = 0, deepest = 0;
  for (const char letter : text) {
    if (letter == '{' || letter == '[' || letter == '(') deepest = std::max(deepest, ++depth);
    if (letter == '}' || letter == ']' || letter == ')') --depth;
  }
  return text.size() > kLongest || deepest > kDeepest;
}

void ReadKind(PJ_CONTEXT* context, const PJ* crs, CoordinateSystem* system) {
  system->kind = ISpatialReference::kUnknown;
  system->unit_size = kDegree;
  PjPtr part;
  PJ_TYPE type = proj_get_type(crs);
  while (type == PJ_TYPE_COMPOUND_CRS || type == PJ_TYPE_BOUND_CRS) {
    part.reset(type == PJ_TYPE_COMPOUND_CRS ? proj_crs_get_sub_crs(context, crs, 0)
                                            : proj_get_source_crs(context, crs));
    crs = part.get();
    if (!crs) return;
    type = proj_get_type(crs);
  }
  int32_t kind = type == PJ_TYPE_PROJECTED_CRS ? ISpatialReference::kProjected
                 : type == PJ_TYPE_GEOGRAPHIC_2D_CRS || type == PJ_TYPE_GEOGRAPHIC_3D_CRS
                     ? ISpatialReference::kGeographic
                     : ISpatialReference::kUnknown;
  if (kind == ISpatialReference::kUnknown) return;
  PjPtr axes(proj_crs_get_coordinate_system(context, crs));
  double unit = 0;
  if (axes &&
      proj_cs_get_axis_info(context, axes.get(), 0, nullptr, nullptr, nullptr, &unit, nullptr,
                            nullptr, nullptr) &&
      unit > 0) {
    system->kind = kind;
    system->unit_size = unit;
  }
}

// The text's own code may be missing or wrong, so PROJ looks the definition up.
int32_t FindFactoryCode(PJ_CONTEXT* context, const PJ* crs) {
  int* confidence = nullptr;
  PJ_OBJ_LIST* list = proj_identify(context, crs, "EPSG", nullptr, &confidence);
  int32_t code = 0;
  if (list && proj_list_get_count(list) > 0 && confidence[0] == 100) {
    PjPtr best(proj_list_get(context, list, 0));
    const char* id = best ? proj_get_id_code(best.get(), 0) : nullptr;
    if (id) code = ToNumber<int32_t>(std::string_view(id));
  }
  proj_int_list_destroy(confidence);
  proj_list_destroy(list);
  return code;
}

struct SystemTable {
  std::mutex lock;
  // Keys are the texts inside the systems.
  std::unordered_map<std::u16string_view, SystemPtr> systems;
  size_t limit = kMaxObjects;

  SystemPtr Find(std::u16string_view text) {
    std::lock_guard guard(lock);
    auto found = systems.find(text);
    return found == systems.end() ? nullptr : found->second;
  }
  // Answers the one that another thread added meanwhile.
  SystemPtr Add(SystemPtr system) {
    std::lock_guard guard(lock);
    if (systems.size() >= limit) {
      std::erase_if(systems, [](const auto& entry) { return entry.second.use_count() == 1; });
      limit = std::max(kMaxObjects, 2 * systems.size());
    }
    return systems.try_emplace(system->text, system).first->second;
  }
};

// Most locators and requests use no other system. The first one that PROJ reads takes it 55 million
// instructions, a quarter of what a program needs to open a locator and ask it once.
bool IsWgs84(std::string_view text) {
  static const std::string own = ToUtf8(kWgs84Text);
  return text == own || text == kGeoPackageWgs84Text || text == "EPSG:4326";
}

}  // namespace

SystemPtr FindSystem(std::u16string_view text) {
  auto& table = Immortal<SystemTable>();
  if (SystemPtr known = table.Find(text)) return known;
  // A zero inside would hide the rest from PROJ.
  if (text.empty() || text.find(u'\0') != text.npos) return nullptr;
  auto system = std::make_shared<CoordinateSystem>();
  system->text = text;
  system->proj_text = ProjText(text);
  if (IsWgs84(system->proj_text)) {
    system->kind = ISpatialReference::kGeographic;
    system->unit_size = kDegree;
    system->factory_code = 4326;
    system->is_wgs84 = true;
    return table.Add(std::move(system));
  }
  ProjStore& store = ThreadStore();
  if (IsTooLarge(system->proj_text)) return nullptr;
  // PROJ finds the grids of its own folders by their names alone, on other machines, too.
  for (const String& folder : DelimitedList(ToWide(store.OwnFolders()), u":", false, true)) {
    ReplaceAll(&system->text, folder + u"/", u"");
  }
  if (SystemPtr known = table.Find(system->text)) return known;
  system->proj_text = ProjText(system->text);
  // PROJ looks for all else among the names that it knows, which takes a second. None has a quote,
  // but a damaged description does.
  const char* const description = system->proj_text.c_str();
  if (text.front() != u'{' && text.find(u'"') != text.npos &&
      proj_context_guess_wkt_dialect(store.context(), description) == PJ_GUESSED_NOT_WKT) {
    return nullptr;
  }
  PjPtr crs(proj_create(store.context(), description));
  if (!crs || !proj_is_crs(crs.get())) return nullptr;
  ReadKind(store.context(), crs.get(), system.get());
  system->factory_code = FindFactoryCode(store.context(), crs.get());
  // EXTENSION["PROJ4", …] stays in the well-known text as it was written.
  const char* const parameters =
      proj_as_proj_string(store.context(), crs.get(), PJ_PROJ_4, nullptr);
  const bool names_file = parameters && NamesFile(parameters);
  store.Keep(system, std::move(crs));
  if (!names_file && !NamesFile(store.WellKnownText(system, 2)))
    return table.Add(std::move(system));
  // PROJ would not open the grid, but other programs might that get the text. Nothing is converted from or to what takes
  // its place, so no place is told that lies beside the true one.
  const size_t number = std::hash<std::u16string_view>()(text);
  return FindSystem(u"LOCAL_CS[\"Grid that is not installed\",LOCAL_DATUM[\"" +
                    ToWide(std::to_string(number)) + u"\",0],UNIT[\"metre\",1]]");
}

bool AreEquivalent(const SystemPtr& a, const SystemPtr& b) {
  return AreSame(a, b) || (a && b && ThreadStore().AreEquivalent(a, b));
}

std::string WellKnownText(const SystemPtr& system, int version) {
  return ThreadStore().WellKnownText(system, version);
}

bool Conversion::Convert(double* x, double* y) const {
  if (!operation_) return false;
  PJ_COORD result = proj_trans(operation_, PJ_FWD, PJ_COORD{{*x, *y, 0, HUGE_VAL}});
  if (!std::isfinite(result.xy.x) || !std::isfinite(result.xy.y)) return false;
  *x = result.xy.x;
  *y = result.xy.y;
  return true;
}

const Conversion* FindConversion(const SystemPtr& from, const SystemPtr& to) {
  if (from.get() != last.from || to.get() != last.to) {
    last = {};  // what follows may drop it
    last = {from.get(), to.get(), ThreadStore().ConversionOf(from, to)};
  }
  return last.conversion;
}

}  // namespace Vrel
