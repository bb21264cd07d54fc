#include <new>
#include <stdexcept>
#include <vector>

#include "library/factories.h"
#include "library/object_map.h"
#include "library_classes/test_classes.h"

namespace Vrel {

namespace {

class Plain : public WithFaces<Unknown, ITestObject> {
 public:
  explicit Plain(IUnknown* outer) : WithFaces(outer) {}
  int Number() override { return 1; }

 protected:
  GUID ClassIdentifier() const override { return kPlainClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.Plain\""; }
};

class Manager final : public WithFaces<Unknown, ITestObject> {
 public:
  explicit Manager(IUnknown* outer) : WithFaces(outer) {}
  int Number() override { return ++calls_; }

 private:
  int calls_ = 0;
};

class Style final : public WithFaces<Unknown, ILocatorImpl, ITestObject> {
 public:
  explicit Style(IUnknown* outer) : WithFaces(outer) {}
  int Number() override { return 3; }
  HRESULT SetName(const char16_t*) override { return S_OK; }
  HRESULT SetCategory(const char16_t*) override { return S_OK; }
  HRESULT GetProperties(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT SetProperties(IPropertySet*) override { return S_OK; }
};

class Engine : public ComObject<ITestObject> {
 public:
  int Number() override { return 4; }
};

template <class Exception>
class Failing final : public Plain {
 public:
  explicit Failing(IUnknown* outer) : Plain(outer) { throw Exception(); }
};
struct Reason : std::runtime_error {
  Reason() : runtime_error("no reason") {}
};

constinit SingletonClassFactory<Manager> manager_factory;
constinit CustomLocatorClassFactory<Plain, Style> locator_factory;

constinit const ObjectMapEntry kNamed[] = {
    {kPlainClass, u"Plain", &class_factory<Plain>, {kCategory}},
    {.name = u"Classes of tests", .categories = {kCategory}, .is_category = true},
    {.clsid = kManagerClass, .name = u"Manager", .factory = &manager_factory, .is_live = true},
    {.clsid = kLocatorClass,
     .name = u"Locator",
     .factory = &locator_factory,
     .error_lookup = kPlainClass},
    {.clsid = kEngineClass,
     .name = u"Engine",
     .factory = &class_factory<Engine>,
     .error_lookup = kCategory,
     .threading = ObjectMapEntry::kBoth},
    {kBrokenClass, u"Broken", &class_factory<Failing<Reason>>},
    {kLargeClass, u"Large", &class_factory<Failing<std::bad_alloc>>},
};

}  // namespace

std::span<const ObjectMapEntry> ObjectMap() {
  static const std::vector<String> names = [] {
    std::vector<String> made;
    for (int i = 0; i < kClassCount; ++i) made.push_back(Format(u"Numbered%d", i));
    return made;
  }();
  static const std::vector<ObjectMapEntry> rows = [] {
    std::vector<ObjectMapEntry> made(std::begin(kNamed), std::end(kNamed));
    while (made.size() <= kClassCount) {  // one row is a category
      GUID clsid = kPlainClass;
      clsid.data4[0] = static_cast<uint8_t>(made.size());
      made.push_back({clsid, names[made.size() - 1].c_str(), &class_factory<Plain>});
    }
    return made;
  }();
  return rows;
}

}  // namespace Vrel
