/*
 * Joins the FileLocators helpers to a test fixture, where they are protected members.
 */
#ifndef TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_
#define TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_

#include <gmock/gmock.h>

#include "file_locators.h"

namespace Vrel {

class FileLocatorTest : public testing::Test, protected FileLocators {};

}  // namespace Vrel

#endif  // TESTS_LOCATORS_FILE_FILE_LOCATOR_TEST_H_
