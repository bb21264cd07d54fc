// Component categories, which hosts put classes into. They are kept in the registry.
#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/system/errors.h"
#include "platform/system/registry.h"

namespace Vrel {

namespace {

constexpr size_t kMaxDescription = 127;

// The key of a category. Each value is a description, named by its language in hexadecimal digits.
String CategoryKey(const GUID& category) {
  return u"Component Categories\\" + GuidToText(category);
}
// The key that puts a class into a category. It lies below the class's key and is removed with it.
String MemberKey(const GUID& clsid, const GUID& category) {
  return u"CLSID\\" + GuidToText(clsid) + u"\\Implemented Categories\\" + GuidToText(category);
}

uint32_t Make(const String& path, HKEY* key) {
  return RegCreateKeyEx(HKEY_CLASSES_ROOT, path.c_str(), key);
}

HRESULT Remove(const String& path) {
  uint32_t error = RegDeleteKey(HKEY_CLASSES_ROOT, path.c_str());
  return error == kErrorNotFound ? S_OK : HResultFromSystemError(error);
}

class CCategoryManager final : public ComObject<ICatRegister> {
 public:
  HRESULT RegisterCategories(const GUID& category, uint32_t language,
                             const char16_t* description) override {
    return Guard([&] {
      HKEY key;
      uint32_t error = Make(CategoryKey(category), &key);
      if (error == 0) {
        error = RegWriteText(key, Format(u"%x", language).c_str(),
                             ViewOf(description).substr(0, kMaxDescription));
      }
      return HResultFromSystemError(error);
    });
  }
  HRESULT UnRegisterCategories(const GUID& category) override {
    return Guard([&] { return Remove(CategoryKey(category)); });
  }
  HRESULT RegisterClassImplCategories(const GUID& clsid, const GUID& category) override {
    return Guard([&] {
      HKEY key;
      return HResultFromSystemError(Make(MemberKey(clsid, category), &key));
    });
  }
  HRESULT UnRegisterClassImplCategories(const GUID& clsid, const GUID& category) override {
    return Guard([&] { return Remove(MemberKey(clsid, category)); });
  }
};

}  // namespace

static const ClassRows class_rows = {{kCategoryManagerClass, CreateComponent<CCategoryManager>}};

}  // namespace Vrel
