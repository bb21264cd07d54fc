/*
 * Registers a library of test classes in a registry that lies in a temporary folder, reads the
 * resulting keys back as text and checks that unregistering takes them away again. Most checks
 * compare dumps of whole keys, so a key written twice, changed or left over shows as a difference
 * in the text. All tests of the process share that one registry, so they unregister what they have
 * registered. The last test starts the console host as a process of its own, which meets the same
 * registry through the environment variable that is set before the first test.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "library/console_host.h"
#include "library/loaded_library.h"
#include "library_classes/test_classes.h"
#include "paths.h"
#include "platform/core/values.h"
#include "platform/system/registry.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// The registry lies in the user's data folder, which a process reads once: before the first test.
const TempFolder& DataFolder() {
  // Made at the first call, so the initializer below can rely on it, and kept until the process
  // exits, after the last test.
  static const TempFolder folder;
  return folder;
}
// The variable exists for its side effect: it is initialized before main runs. The last argument
// replaces a value that the user's environment already has.
const int in_scratch = setenv("XDG_DATA_HOME", DataFolder().Native().c_str(), 1);

// Every key below this one with its default value, a line each.
String Dump(HKEY key, const String& indent = u"\n") {
  // Depth first: a key gives its own line and then its subtree, two spaces deeper. The indent
  // carries the line break, so the text of a key without subkeys is empty and any other begins
  // with a break.
  String all, name, value;
  for (uint32_t i = 0; RegEnumKeyEx(key, i, &name) == 0; ++i) {
    HKEY child;
    EXPECT_EQ(RegOpenKeyEx(key, name.c_str(), &child), 0u);
    // The result of the read below is not looked at, so without this a key that has no default
    // value could show the text of the key before it.
    value.clear();
    RegReadText(child, u"", nullptr, &value);
    all += indent + name + u" = " + value + Dump(child, indent + u"  ");
  }
  return all;
}

// A key that cannot be opened differs from one without subkeys, which gives an empty text.
String Dump(const String& path) {
  HKEY key;
  return RegOpenKeyEx(HKEY_CLASSES_ROOT, path.c_str(), &key) == 0 ? Dump(key) : u"(missing)";
}

// Of this process, in seconds.
template <class Work>
double ProcessorTime(const Work& work) {
  const std::clock_t start = std::clock();
  work();
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// What it takes here and now to write and to delete a key with a value.
double SecondsForAKey() {
  // The clock is coarse beside a single key, so the result is the mean over 200 of them.
  constexpr int kKeys = 200;
  return ProcessorTime([] {
           HKEY key;
           for (int i = 0; i < kKeys; ++i) {
             const String path = Format(u"Measured\\%d", i);
             EXPECT_EQ(RegCreateKeyEx(HKEY_CURRENT_USER, path.c_str(), &key), 0u);
             EXPECT_EQ(RegWriteText(key, nullptr, path), 0u);
           }
           for (int i = 0; i < kKeys; ++i) {
             EXPECT_EQ(RegDeleteKey(HKEY_CURRENT_USER, Format(u"Measured\\%d", i).c_str()), 0u);
           }
         }) /
         kKeys;
}

TEST(Registration, LeavesOneCleanSetOfKeysAndThenNone) {
  const LoadedLibrary library(VREL_TEST_CLASSES);
  // A class takes 6 to 13 times as long as a key, whatever the machine has to do besides.
  const double most = 50 * kClassCount * SecondsForAKey();
  // Wants success from an entry point within the limit. The limit follows the speed measured just
  // before: if a key took 0.1 ms and there were 10 classes, a call could take 50 * 10 * 0.1 = 50
  // ms.
  auto quickly = [&](const char* entry) {
    EXPECT_LT(ProcessorTime([&] { EXPECT_EQ(library.Call(entry), S_OK); }), most);
  };
  const String before = Dump(HKEY_CLASSES_ROOT);
  quickly("vrelDllRegisterServer");
  const String once = Dump(HKEY_CLASSES_ROOT);
  // At least 500 characters a class. Without this bound a registration that writes nothing would
  // pass the comparison of the two dumps below.
  EXPECT_GT(once.size(), before.size() + kClassCount * 500);
  quickly("vrelDllRegisterServer");
  // Compared inside EXPECT_TRUE, which keeps two whole dumps out of the message of a failure.
  EXPECT_TRUE(Dump(HKEY_CLASSES_ROOT) == once);

  const String id = GuidToText(kPlainClass), category = GuidToText(kCategory);
  // A dump shows default values only. Named values such as ThreadingModel are not in it and are
  // read one by one further down.
  EXPECT_EQ(ToUtf8(Dump(u"CLSID\\" + id)),
            ToUtf8(Format(u"\nImplemented Categories = "
                          u"\n  {40FC6ED5-2438-11CF-A3DB-080036F12502} = "
                          u"\n  %s = "
                          u"\nInprocServer32 = %s"
                          u"\nProgID = vrelLocation.Plain.1"
                          u"\nTypeLib = {6B45C696-3C30-4268-A58B-D9F32D80023C}"
                          u"\nVersionIndependentProgID = vrelLocation.Plain",
                          category, VREL_TEST_CLASSES)));
  EXPECT_EQ(ToUtf8(Dump(u"vrelLocation.Plain")),
            ToUtf8(u"\nCLSID = " + id + u"\nCurVer = vrelLocation.Plain.1"));
  EXPECT_EQ(ToUtf8(Dump(u"vrelLocation.Plain.1")), ToUtf8(u"\nCLSID = " + id));
  String text;
  // A null name reads the default value. The calls share one buffer, but each returns a converted
  // copy of it.
  auto read = [&](const String& path, const char16_t* name) {
    return RegReadText(HKEY_CLASSES_ROOT, path.c_str(), name, &text) ? ToUtf8(text) : "(missing)";
  };
  const String engine = u"CLSID\\" + GuidToText(kEngineClass);
  EXPECT_EQ(read(u"CLSID\\" + id + u"\\InprocServer32", u"ThreadingModel"), "Apartment");
  EXPECT_EQ(read(engine + u"\\InprocServer32", u"ThreadingModel"), "Both");
  EXPECT_EQ(read(u"Component Categories\\" + category, u"409"), "Classes of tests");
  EXPECT_EQ(read(u"CLSID\\" + GuidToText(kLocatorClass) + u"\\ExtendedErrors\\" + id, nullptr),
            "vrelLocation.Plain.1");
  EXPECT_EQ(read(engine + u"\\ExtendedErrors\\" + category, nullptr), "Error Lookup Service");

  quickly("vrelDllUnregisterServer");
  EXPECT_EQ(ToUtf8(Dump(u"vrelLocation.Plain")), "(missing)");
  // Nine characters are the opening brace and the first eight digits, so a key left by a class
  // whose identifier begins alike would be found too.
  EXPECT_EQ(Dump(u"CLSID").find(GuidToText(kPlainClass).substr(0, 9)), String::npos);
  quickly("vrelDllUnregisterServer");  // what is not registered is no failure

  // The pair that all libraries have does nothing here.
  const String after = Dump(HKEY_CLASSES_ROOT);
  EXPECT_EQ(library.Call("DllRegisterServer"), S_OK);
  EXPECT_EQ(library.Call("DllUnregisterServer"), S_OK);
  EXPECT_TRUE(Dump(HKEY_CLASSES_ROOT) == after);
}

// A class whose name is gone keeps its other keys: somebody else may have written them.
TEST(Registration, LeavesClassesWithoutANameAlone) {
  const LoadedLibrary library(VREL_TEST_CLASSES);
  ASSERT_EQ(library.Call("vrelDllRegisterServer"), S_OK);
  const String key = u"CLSID\\" + GuidToText(kPlainClass);
  EXPECT_EQ(RegDeleteKey(HKEY_CLASSES_ROOT, (key + u"\\ProgID").c_str()), 0u);
  EXPECT_EQ(library.Call("vrelDllUnregisterServer"), S_OK);
  EXPECT_NE(Dump(key), u"(missing)");
  // Registering again restores the ProgID, and with it unregistering removes the whole key.
  // Without this round the key would stay in the registry that the other tests share.
  ASSERT_EQ(library.Call("vrelDllRegisterServer"), S_OK);
  EXPECT_EQ(library.Call("vrelDllUnregisterServer"), S_OK);
  EXPECT_EQ(Dump(key), u"(missing)");
}

// ---- The console host --------------------------------------------------------------------------

TEST(Host, MakesClassesByNameWithItsLibraryOrTheRegistry) {
  const TempFolder folder;  // a host takes the library beside it
  std::filesystem::copy_file(VREL_HOST, folder.Native() + "/host");
  // The test classes get the name of the real library, so the copied host loads them in its place.
  // Two calls of stem take off two extensions: "liba.so.10" becomes "liba.so" and then "liba".
  for (const auto& [name, file] :
       {std::pair(VREL_LIBRARY, VREL_TEST_CLASSES), std::pair(VREL_PLATFORM, VREL_PLATFORM)}) {
    const auto loaded = std::filesystem::path(name).stem().stem();  // as in "liba.so.10"
    std::filesystem::create_symlink(file, std::filesystem::path(folder.Native()) / loaded);
  }
  // This host has no test classes beside it, so what it knows of them comes from the registry. The
  // copy started by run_beside can make them without any registration.
  const auto run = [](const std::string& arguments) {
    return RunHostIn(".", "classes " + arguments);
  };
  const auto run_beside = [&](const std::string& arguments) {
    return RunCommand(folder.Native() + "/host classes " + arguments);
  };
  const std::string plain =
      "vrelLocation.Plain\n  class: " + ToUtf8(GuidToText(kPlainClass)) + "\n";
  HostOutput made = run_beside("vrelLocation.Plain");
  EXPECT_EQ(made.text, plain + "  registered: no\n  errors: explained\n");
  EXPECT_EQ(made.status, 0);

  // Kept until the end of the test: after --unregister the same text must come back.
  HostOutput unknown = run("vrelLocation.Plain");
  EXPECT_EQ(unknown.text, "There is no class vrelLocation.Plain (error 0x800401F3).\n");
  EXPECT_NE(unknown.status, 0);
  EXPECT_EQ(run_beside("--register").status, 0);
  // A class that cannot be made does not hide the others: the good one is still described, and the
  // status tells of the failure.
  made = run("vrelLocation.Plain vrelLocation.Broken");
  EXPECT_EQ(made.text, plain +
                           "  registered: vrelLocation.Plain.1\n  errors: explained\n"
                           "No object of the class vrelLocation.Broken can be made "
                           "(no reason).\n");
  EXPECT_NE(made.status, 0);
  EXPECT_EQ(run_beside("--unregister").status, 0);
  EXPECT_EQ(run("vrelLocation.Plain").text, unknown.text);
}

}  // namespace

}  // namespace Vrel
