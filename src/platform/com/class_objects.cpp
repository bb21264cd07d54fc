// From an identifier or a name to the factory of a class: class sources, the layer's table, the
// registry.
#include <dlfcn.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "platform/system/registry.h"

namespace Vrel {

namespace {

// ---- The layer's own classes -------------------------------------------------------------------

// Never freed: static objects elsewhere may make a class at the very end.
std::vector<PlatformClass>& ClassTable() {
  static auto& table = *new std::vector<PlatformClass>;
  return table;
}

// The factory of one class of the table. Lives as long as the process, so it is not counted.
class TableFactory final : public IClassFactory {
 public:
  explicit TableFactory(const PlatformClass& entry) : entry_(&entry) {}
  const GUID& clsid() const { return entry_->clsid; }

  HRESULT QueryInterface(const GUID& iid, void** out) override {
    if (!out) return E_POINTER;
    bool offered = iid == IUnknown::kIid || iid == IClassFactory::kIid;
    *out = offered ? this : nullptr;
    return offered ? S_OK : E_NOINTERFACE;
  }
  uint32_t AddRef() override { return 1; }
  uint32_t Release() override { return 1; }
  HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) override {
    return entry_->create(outer, iid, out);
  }
  HRESULT LockServer(bool) override { return S_OK; }

 private:
  const PlatformClass* entry_;
};

TableFactory* FindTableFactory(const GUID& clsid) {
  using Factories = std::vector<TableFactory>;
  // Sorted by identifier. Never freed: static objects elsewhere may keep a factory to the very end.
  static Factories& factories = *[] {
    auto classes = PlatformClasses();
    auto* made = new Factories(classes.begin(), classes.end());
    std::ranges::sort(*made, {}, &TableFactory::clsid);
    return made;
  }();
  auto found = std::ranges::lower_bound(factories, clsid, {}, &TableFactory::clsid);
  return found != factories.end() && found->clsid() == clsid ? &*found : nullptr;
}

// ---- Class sources -----------------------------------------------------------------------------

// An announced source. Look-ups walk the list without a lock, since a source may look up further
// classes and a module that is being opened may announce itself. Entries stay when their source is
// taken back: there are few.
struct Source {
  std::atomic<GetClassObjectFunction> get_class_object;
  std::atomic<ClassFromNameFunction> from_name;
  std::atomic<uint32_t> calls{0};  // look-ups that are in this source now
  Source* next = nullptr;
};
constinit std::atomic<Source*> first_source{nullptr};

// Calls `ask` with each source, the latest first, until it returns true. `function` chooses which
// of the source's functions is handed to it.
template <class Function, class Ask>
bool AskSources(std::atomic<Function> Source::*function, Ask&& ask) {
  for (Source* source = first_source.load(std::memory_order_acquire); source;
       source = source->next) {
    if (!source->get_class_object.load()) continue;
    // The call is counted before the function is read, and RemoveClassSource clears the function
    // before it reads the count: so one of the two sees the other.
    source->calls.fetch_add(1);
    Function call = (source->*function).load();
    bool found = call && ask(call);
    if (source->calls.fetch_sub(1) == 1 && !source->get_class_object.load()) {
      source->calls.notify_all();
    }
    if (found) return true;
  }
  return false;
}

// ---- Registered modules ------------------------------------------------------------------------

// Its code runs here. A container has one number for all whom it does not know, root perhaps among them.
bool IsFromFriends(const std::string& path) {
  constexpr uid_t kUnknown = 65534;
  struct stat file;
  return stat(path.c_str(), &file) == 0 && file.st_uid != kUnknown && IsFriend(file.st_uid);
}

// Asks the module that the registry names for the class. The module stays loaded, since nobody
// knows when its last object is destroyed. No lock is held here: while it loads, the module may
// call AddClassSource.
HRESULT AskModule(const GUID& clsid, const GUID& iid, void** out) {
  String path;
  String key = u"CLSID\\" + GuidToText(clsid) + u"\\InprocServer32";
  if (!RegReadText(HKEY_CLASSES_ROOT, key.c_str(), nullptr, &path)) {
    return CLASS_E_CLASSNOTAVAILABLE;
  }
  std::error_code missing;
  const std::filesystem::path file = std::filesystem::canonical(NativePath(path), missing);
  if (missing) return CLASS_E_CLASSNOTAVAILABLE;
  // Where it was, as below /tmp, somebody else may have put another one by now.
  if (!IsFromFriends(file) || !IsFromFriends(file.parent_path())) {
    return FailWith(E_ACCESSDENIED, u"The library %s belongs to somebody else.", path);
  }
  void* module = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* entry = module ? dlsym(module, "DllGetClassObject") : nullptr;
  if (!entry) return CLASS_E_CLASSNOTAVAILABLE;
  return reinterpret_cast<GetClassObjectFunction>(entry)(clsid, iid, out);
}

}  // namespace

ClassRows::ClassRows(std::initializer_list<PlatformClass> rows) {
  ClassTable().insert(ClassTable().end(), rows);
}

std::span<const PlatformClass> PlatformClasses() { return ClassTable(); }

void AddClassSource(GetClassObjectFunction get_class_object, ClassFromNameFunction from_name) {
  auto* source = new Source{get_class_object, from_name};
  source->next = first_source.load();
  while (!first_source.compare_exchange_weak(source->next, source)) {
  }
}

void RemoveClassSource(GetClassObjectFunction get_class_object) {
  for (Source* source = first_source.load(); source; source = source->next) {
    if (source->get_class_object.load() != get_class_object) continue;
    source->from_name.store(nullptr);
    source->get_class_object.store(nullptr);
    while (uint32_t calls = source->calls.load()) source->calls.wait(calls);
  }
}

HRESULT CoGetClassObject(const GUID& clsid, const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (clsid.IsZero()) return CLASS_E_CLASSNOTAVAILABLE;
  HRESULT hr = CLASS_E_CLASSNOTAVAILABLE;
  auto ask = [&](GetClassObjectFunction get_class_object) {
    hr = get_class_object(clsid, iid, out);
    return hr != CLASS_E_CLASSNOTAVAILABLE;
  };
  if (AskSources(&Source::get_class_object, ask)) return hr;
  if (TableFactory* factory = FindTableFactory(clsid)) return factory->QueryInterface(iid, out);
  return Guard([&] { return AskModule(clsid, iid, out); });
}

HRESULT CoCreateInstance(const GUID& clsid, IUnknown* outer, const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IClassFactory> factory;
  HRESULT hr =
      CoGetClassObject(clsid, IClassFactory::kIid, reinterpret_cast<void**>(factory.Out()));
  if (hr == CLASS_E_CLASSNOTAVAILABLE) {
    return Guard([&] {
      return ExplainFailure(hr, u"No library that is loaded has the class %s.",
                            Sentence(GuidToText(clsid)));
    });
  }
  return Failed(hr) ? hr : factory->CreateInstance(outer, iid, out);
}

// ---- Names -------------------------------------------------------------------------------------

namespace {

// "vrelLocation.LocatorName.1" without its ".1".
std::u16string_view WithoutVersion(std::u16string_view name) {
  size_t dot = name.rfind(u'.');
  if (dot == std::u16string_view::npos || dot + 1 == name.size()) return name;
  return std::ranges::all_of(name.substr(dot + 1), IsDigit) ? name.substr(0, dot) : name;
}

const PlatformClass* FindByName(std::u16string_view name) {
  for (const PlatformClass& entry : PlatformClasses()) {
    if (!entry.prog_id) continue;
    if (CompareNoCase(name, entry.prog_id) == 0 ||
        CompareNoCase(name, WithoutVersion(entry.prog_id)) == 0) {
      return &entry;
    }
  }
  return nullptr;
}

bool FindRegisteredName(std::u16string_view name, GUID* out) {
  String id;
  String key = String(name) + u"\\CLSID";
  return RegReadText(HKEY_CLASSES_ROOT, key.c_str(), nullptr, &id) && GuidFromText(id, out);
}

}  // namespace

HRESULT CLSIDFromProgID(const char16_t* text, GUID* out) {
  if (!out) return E_POINTER;
  *out = GUID{};
  if (!text || !*text) return CO_E_CLASSSTRING;
  return Guard([&] {
    if (const PlatformClass* entry = FindByName(text)) {
      *out = entry->clsid;
      return S_OK;
    }
    String name(WithoutVersion(text));
    if (FindRegisteredName(text, out) || FindRegisteredName(name, out)) return S_OK;
    auto ask = [&](ClassFromNameFunction from_name) {
      return from_name(name.c_str(), out) == S_OK;
    };
    if (AskSources(&Source::from_name, ask)) return S_OK;
    *out = GUID{};
    return CO_E_CLASSSTRING;
  });
}

HRESULT ProgIDFromCLSID(const GUID& id, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  for (const PlatformClass& entry : PlatformClasses()) {
    if (entry.prog_id && entry.clsid == id) {
      *out = SysAllocString(entry.prog_id);
      return *out ? S_OK : E_OUTOFMEMORY;
    }
  }
  return Guard([&] {
    String name;
    String key = u"CLSID\\" + GuidToText(id) + u"\\ProgID";
    if (!RegReadText(HKEY_CLASSES_ROOT, key.c_str(), nullptr, &name)) return CO_E_CLASSSTRING;
    return HandOut(name, out);
  });
}

}  // namespace Vrel
