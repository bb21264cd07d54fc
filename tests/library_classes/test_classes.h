// The classes of the library that test_library loads: its entry points over a table of these.
#ifndef TESTS_LIBRARY_CLASSES_TEST_CLASSES_H_
#define TESTS_LIBRARY_CLASSES_TEST_CLASSES_H_

#include "platform/com/com.h"

namespace Vrel {

// An ordinary class. All objects of this table answer ITestObject.
inline constexpr GUID kPlainClass = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40001");
inline constexpr GUID kManagerClass = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40002");  // one a thread
inline constexpr GUID kLocatorClass = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40003");  // with a style
inline constexpr GUID kEngineClass = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40004");   // on ComObject
inline constexpr GUID kBrokenClass =
    Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40005");                                  // cannot be made
inline constexpr GUID kLargeClass = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D40006");  // no memory

inline constexpr GUID kCategory = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D4000A");

// As many classes as the library will have.
inline constexpr int kClassCount = 63;

struct ITestObject : IUnknown {
  static constexpr GUID kIid = Uuid("7C1E5F60-2A44-4F0E-8D7B-91B6C2D4000B");
  virtual int Number() = 0;
};

}  // namespace Vrel

#endif  // TESTS_LIBRARY_CLASSES_TEST_CLASSES_H_
