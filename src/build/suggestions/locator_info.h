// A locator that takes part in a suggestions' build.
//
//   SLocatorInfo locator;
//   InitLocatorInfo(workspace, u"Town", &locator);
//
// A build of several locators has a line of options for each:
//
//   LocatorPath="/data/my town/Town.loc" CountryCode=USA ; remark
#ifndef BUILD_SUGGESTIONS_LOCATOR_INFO_H_
#define BUILD_SUGGESTIONS_LOCATOR_INFO_H_

#include <functional>
#include <vector>

#include "index/search/gg_data_manager.h"
#include "interfaces/module/diag/logger.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

using BuildLog = Geocoding::CRefHandle<Geocoding::CLoggerI>;  // empty: no log

struct SLocatorInfo {
  ComPtr<ILocatorWorkspace> workspace;
  ComPtr<ISpatialReference> reference;  // of its shapes; null: they are in degrees
  String name;
  String path;          // of the locator, in a build of several
  String country_code;  // the first text of its suggestions' source

  // What its suggestions keep.
  bool is_gazetteer = false;
  bool store_geometry = false;
  bool store_house_numbers = false;
  bool store_postal_codes = false;

  // Of its index.
  uint32_t record_count = 0;
  static constexpr uint32_t kNoField = 0xFFFFFFFF;
  uint32_t shape_field = kNoField;  // places among the stored values
  uint32_t rank_field = kNoField;

  String custom_format;  // its element in the custom steps
  // Texts to show in place of the labels, one for each record; empty: none. Their number and their
  // size in bytes, as 64-bit numbers, then each text in UTF-16 with a line feed.
  String shown_texts_file;

  // For the caches of its index: records are read one after the other, and not again.
  static constexpr int32_t kIndexMemoryKB = 65536;
};

// Fills in what the locator's index says. Throws what fails.
void InitLocatorInfo(ComPtr<ILocatorWorkspace> workspace, const String& name,
                     SLocatorInfo* locator);
// Reads the options of a line of the file. Where it lacks one, what the locator keeps stays as it is.
void InitLocatorInfoFromOptions(const StringArray& options, SLocatorInfo* locator);

// Calls `read` with the index by which the locator finds addresses. Throws what fails; the sentence
// for a damaged index names the locator.
void ReadLocatorIndex(const SLocatorInfo& locator,
                      const std::function<void(CGGDataManager&)>& read);

// ---- Options -----------------------------------------------------------------------------------

// "key=value" each; a value in quotes may hold blanks, one after the other.
StringArray SplitOptionLine(std::u16string_view line);
// False, with an empty value, when no option has this key, in any letter case, and a value.
bool FindOption(const StringArray& options, std::u16string_view key, String* value);
void ReadFlag(const StringArray& options, std::u16string_view key, bool* flag);

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_LOCATOR_INFO_H_
