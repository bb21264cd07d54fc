// A locator that takes part in a suggestions' build, and the files with the labels of its records.
//
//   SLocatorInfo locator;
//   InitLocatorInfo(workspace, u"Town", folder, u"", &locator);
//   locator.label_file;                                         // "<folder>/Town.addr"
//
// A build of several locators has a line of options for each:
//
//   LocatorPath="/data/my town/Town.loc" IntermediateFilesFolder=/tmp/town CountryCode=USA ; remark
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

struct IProgressIndicator;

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
  int32_t segment_size = 0;  // of its storage, in bytes

  // Of its index.
  uint32_t record_count = 0;
  static constexpr uint32_t kNoField = 0xFFFFFFFF;
  uint32_t shape_field = kNoField;  // places among the stored values
  uint32_t rank_field = kNoField;

  // One label for each record, and the files beside it: "<label_file>hn", "pc" and "id".
  String label_file;
  String label_address_file;  // texts to show in place of the labels, when it is there
  String types_file;

  // For the caches of its index: records are read one after the other, and not again.
  static constexpr int32_t kIndexMemoryKB = 65536;
};

// Fills in what the locator's index says and the paths that are still empty. Throws what fails.
void InitLocatorInfo(ComPtr<ILocatorWorkspace> workspace, const String& name, const String& folder,
                     const String& suffix, SLocatorInfo* locator);
// Reads the options of a line of the file. Where it lacks one, what the locator keeps stays as it is.
void InitLocatorInfoFromOptions(const StringArray& options, const String& file,
                                SLocatorInfo* locator);

// Calls `read` with the index by which the locator finds addresses. Throws what fails; the sentence
// for a damaged index names the locator.
void ReadLocatorIndex(const SLocatorInfo& locator,
                      const std::function<void(CGGDataManager&)>& read);

struct LabelOptions {
  String format = {};        // of the definition; empty: the one of the custom steps
  String custom_steps = {};  // a file with a format for each locator; may be empty
  bool append_country_code = false;
  bool trim_spaces = false;
};
// Has the locator write the labels of its records. One without any fails. Its index is kept in more
// memory from then on. The progress may be null.
void WriteLabels(const SLocatorInfo& locator, ILocator* opened, const LabelOptions& options,
                 const BuildLog& log, IProgressIndicator* progress);

// ---- Options -----------------------------------------------------------------------------------

// "key=value" each; a value in quotes may hold blanks, one after the other.
StringArray SplitOptionLine(std::u16string_view line);
// False, with an empty value, when no option has this key, in any letter case, and a value.
bool FindOption(const StringArray& options, std::u16string_view key, String* value);
void ReadFlag(const StringArray& options, std::u16string_view key, bool* flag);

}  // namespace Vrel

#endif  // BUILD_SUGGESTIONS_LOCATOR_INFO_H_
