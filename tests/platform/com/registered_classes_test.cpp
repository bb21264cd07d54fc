/*
 * Checks classes that are found through the registry and made by a module loaded from disk. The
 * registry is put into a temporary folder before any test runs, and all tests share it, so each
 * works with a class id of its own or removes what it wrote. Write enters keys as an installer
 * would, and CreateInstance then has to find the module, load it and ask it for the class. The
 * last test keeps the categories of a class in the same registry.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "paths.h"
#include "platform/core/values.h"
#include "platform/system/registry.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

constexpr GUID kRegisteredClass = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C04");
constexpr GUID kBrokenClass = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C05");
constexpr GUID kStrangeClass = Uuid("8F5A1C9E-2E0B-4E53-9C6B-0F6D2B1A7C06");
constexpr GUID kCategory = Uuid("40FC6ED5-2438-11CF-A3DB-080036F12502");

// The registry lies in the user's data folder, which a process reads once: before the first test.
const TempFolder& DataFolder() {
  static const TempFolder folder;
  return folder;
}
// Initialised before main starts the tests; the folder is a static inside a function, so it exists
// by the time it is needed here.
const int in_scratch = setenv("XDG_DATA_HOME", DataFolder().Native().c_str(), 1);

String ClassKey(const GUID& clsid) { return u"CLSID\\" + GuidToText(clsid); }

void Write(const String& path, const String& text) {
  HKEY key;
  ASSERT_EQ(RegCreateKeyEx(HKEY_CLASSES_ROOT, path.c_str(), &key), 0u);
  // The null name stands for the default value of the key.
  ASSERT_EQ(RegWriteText(key, nullptr, text), 0u);
}

bool Exists(const String& path) {
  HKEY key;
  return RegOpenKeyEx(HKEY_CLASSES_ROOT, path.c_str(), &key) == 0;
}

TEST(RegisteredClasses, AreMadeByTheirModule) {
  ComPtr<IClassID> object;
  EXPECT_EQ(CreateInstance(kRegisteredClass, object.Out()), CLASS_E_CLASSNOTAVAILABLE);
  // A registered module that cannot be loaded gives the same answer as a class that is not
  // registered.
  Write(ClassKey(kBrokenClass) + u"\\InprocServer32", u"/missing/module.so");
  EXPECT_EQ(CreateInstance(kBrokenClass, object.Out()), CLASS_E_CLASSNOTAVAILABLE);

  Write(ClassKey(kRegisteredClass) + u"\\InprocServer32", ToWide(VREL_TEST_MODULE));
  Write(ClassKey(kRegisteredClass) + u"\\ProgID", u"vrelTest.Registered.1");
  Write(u"vrelTest.Registered\\CLSID", GuidToText(kRegisteredClass));
  ASSERT_EQ(CreateInstance(kRegisteredClass, object.Out()), S_OK);
  BString name;
  EXPECT_EQ(object->GetProgID(name.Out()), S_OK);
  EXPECT_EQ(name, u"vrelTest.Registered.1");
  GUID clsid;
  // The key was written without the version and in other case, and is found all the same.
  EXPECT_EQ(CLSIDFromProgID(u"VRELTEST.registered.1", &clsid), S_OK);
  EXPECT_EQ(clsid, kRegisteredClass);
}

// The registered folder was below /tmp, and is gone: somebody else has made one of its name.
TEST(RegisteredClasses, AreMadeByNoLibraryOfAStranger) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give a file away";
  const TempFolder folder;
  const std::string module = folder.Native() + "/module.so";
  std::filesystem::copy(VREL_TEST_MODULE, module);
  Write(ClassKey(kStrangeClass) + u"\\InprocServer32", ToWide(module));
  ComPtr<IClassID> object;
  // First the module and then its folder belongs to another user. Either is enough to refuse,
  // because the owner of the folder could exchange the file.
  for (const std::string& theirs : {module, folder.Native()}) {
    ASSERT_EQ(chown(theirs.c_str(), 65534, 65534), 0);
    EXPECT_EQ(CreateInstance(kStrangeClass, object.Out()), E_ACCESSDENIED) << theirs;
    // RTLD_NOLOAD gives a handle just for a library that is already loaded. Null shows that the
    // module was refused before any of its code could run.
    EXPECT_EQ(dlopen(module.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    ASSERT_EQ(chown(theirs.c_str(), 0, 0), 0);
  }
  // Both belong to root again, so the module is loaded; it does not know this class, hence the
  // different answer.
  EXPECT_EQ(CreateInstance(kStrangeClass, object.Out()), CLASS_E_CLASSNOTAVAILABLE);
  EXPECT_NE(dlopen(module.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
}

TEST(RegisteredClasses, AreInCategories) {
  ComPtr<ICatRegister> categories;
  ASSERT_EQ(CreateInstance(kCategoryManagerClass, categories.Out()), S_OK);
  const String member =
      ClassKey(kBrokenClass) + u"\\Implemented Categories\\" + GuidToText(kCategory);
  const String category = u"Component Categories\\" + GuidToText(kCategory);
  for (int round = 0; round < 2; ++round) {
    // The description is stored under the language number in hexadecimal, 1033 being 409, and is
    // cut to 127 characters.
    EXPECT_EQ(categories->RegisterCategories(kCategory, 1033, String(200, u'x').c_str()), S_OK);
    EXPECT_EQ(categories->RegisterClassImplCategories(kBrokenClass, kCategory), S_OK);
  }
  EXPECT_TRUE(Exists(member));
  String description;
  EXPECT_TRUE(RegReadText(HKEY_CLASSES_ROOT, category.c_str(), u"409", &description));
  EXPECT_EQ(description, String(127, u'x'));
  for (int round = 0; round < 2; ++round) {  // an absent one succeeds
    EXPECT_EQ(categories->UnRegisterClassImplCategories(kBrokenClass, kCategory), S_OK);
    EXPECT_EQ(categories->UnRegisterCategories(kCategory), S_OK);
  }
  EXPECT_FALSE(Exists(member));
  EXPECT_FALSE(Exists(category));
}

}  // namespace

}  // namespace Vrel
