// The engine behind classic locators. It matches directly against one reference table, of lines
// with house numbers, points or polygons, and needs only a small index of its own.
//
//   LE_LocatorPtr locator;
//   int32_t code = LE_return_locator_no_caching(properties, &locator);
//   if (code == 0) code = LE_locate_with_search_extent(locator.get(), {u"150 Main St"}, nullptr);
//   while (code == 0 && LE_locate_get_next_result(locator.get(), &values) == 0) …
//   if (code < 0) Report(code, LE_last_error());                   // platform/engine/errors.h
//
// Results: 0, or a negative code; no exception leaves a function. Texts are UTF-8. The properties
// are those of the locator or style, as PropertySetToLEProperties makes them.
// Threads: a locator or evaluator is used by one thread at a time, different ones side by side.
//
// `cancel`, which may be null, is asked for ITrackCancel, whose Continue is called after each row;
// any other object is ignored.
#ifndef CLASSIC_ENGINE_LOCATOR_ENGINE_H_
#define CLASSIC_ENGINE_LOCATOR_ENGINE_H_

#include <memory>

#include "platform/com/com.h"
#include "platform/core/values.h"
#include "platform/engine/errors.h"
#include "platform/engine/properties.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// The codes that callers distinguish. All others only have a text.
enum LE_Code : int32_t {
  LE_END = -4,  // no address near the point
  LE_NO_MEMORY = -501,
  LE_NO_REFERENCE_DATA = -502,  // they cannot be opened or read
  LE_NO_FIELD = -503,           // the reference table has no such field for a role
  LE_INDEX_NOT_WRITTEN = -504,
  LE_NOT_POSSIBLE = -505,  // for this locator
  LE_NO_MATCH = -531,      // nothing was found
  LE_LOW_SCORE = -532,     // something was found, but nothing good enough
  LE_CANCELLED = -551,
  LE_INDEX_OF_OTHER_KIND = -558,  // or damaged; a refresh mends it
};

// ---- Index files -------------------------------------------------------------------------------
//
// Where the index of a locator lies:
//
//   "RD.IndexFile"      the file "RD.IndexFileName", relative to "DefaultPath". It belongs to the
//                       reference data and may serve several locators: rename, delete and copy
//                       leave it alone
//   "RD.LocatorIndex"   the file "SafeLocatorName" with ".lox", in the folder "DefaultPath"
//   neither             nowhere: an open locator makes the same index in memory
//
// A file that is not ours is never changed.

// Builds the index file, if there is to be one. A failed or cancelled build leaves the old one.
int32_t LE_define_locator(const LE_Properties& properties, IUnknown* cancel);
// Builds it anew, from the reference data as they are now. `index` is not needed.
int32_t LE_refresh_locator(const LE_Properties& properties, std::string_view index,
                           IUnknown* cancel);
// Without a file, or with an empty name: 0 and nothing happens.
int32_t LE_rename_locator(const LE_Properties& properties, std::string_view new_name,
                          IUnknown* cancel);
int32_t LE_delete_locator(const LE_Properties& properties, IUnknown* cancel);
// Copies the file; builds a new one when there is none, or when the reference data differ.
int32_t LE_copy_locator_by_props(const LE_Properties& source, const LE_Properties& target,
                                 IUnknown* cancel);
// Files have no users of their own: LE_NOT_POSSIBLE.
int32_t LE_locator_grant_or_revoke_permissions(const LE_Properties& properties, bool grant,
                                               std::string_view user);

// ---- Open locators -----------------------------------------------------------------------------

class LE_Locator;
void LE_free_locator(LE_Locator* locator);  // null: nothing to do
struct LE_LocatorDeleter {
  void operator()(LE_Locator* locator) const { LE_free_locator(locator); }
};
using LE_LocatorPtr = std::unique_ptr<LE_Locator, LE_LocatorDeleter>;

// Opens no data yet: the first search does, so that a style without data describes its fields.
int32_t LE_return_locator_no_caching(const LE_Properties& properties, LE_LocatorPtr* out);
// 0 when LE_locator_set_property is enough for the locator to serve these properties, so that its
// data stay open; else LE_NOT_POSSIBLE.
int32_t LE_locator_reusable(LE_Locator* locator, const LE_Properties& properties);
// Takes over all properties.
int32_t LE_locator_set_property(LE_Locator* locator, const LE_Properties& properties);
// Opens the data and checks that the table has a field for every role.
int32_t LE_locator_validate(LE_Locator* locator);
int32_t LE_locator_set_max_index_cache_memory_kb(LE_Locator* locator, int32_t kilobytes);
// Of the file, rounded up; 0 without one.
int32_t LE_locator_get_index_size_kb(LE_Locator* locator, int32_t* out);

// ---- Descriptions ------------------------------------------------------------------------------
//
// They and the answers depend on these properties:
//
//   "Mode"              0 match addresses; 1 only take them apart, without reference data; 2 match
//                       what was taken apart
//   "CandidateMode"     true: all that is good enough; false (default): the best
//   "InputAddressType"  0 either, 1 addresses, 2 intersections

int32_t LE_locator_describe_input(LE_Locator* locator, std::vector<LE_InputField>* out);
int32_t LE_locator_describe_output(LE_Locator* locator, std::vector<LE_OutputField>* out);
// The coordinate system of the reference data, and so of all places; none when the locator has no data.
int32_t LE_locator_describe_shape_parameters(LE_Locator* locator,
                                             ComPtr<ISpatialReference>* reference);

// ---- Locating ----------------------------------------------------------------------------------

// One value for each described input, or a single one: the whole address as a line. `extent` is
// null or x min, y min, x max, y max in the system of the reference data; borders count as inside.
// Of equally good results those come first that are near the property "SearchNear": x and y in the same
// system, with a blank between.
// LE_NO_MATCH and LE_LOW_SCORE: there are no results, which is no failure.
int32_t LE_locate_with_search_extent(LE_Locator* locator, const StringArray& values,
                                     const double* extent);
// The next result of the last search, best first: 0 while there is one, then LE_NO_MATCH. One value
// for each described output, empty for none.
int32_t LE_locate_get_next_result(LE_Locator* locator, std::vector<Variant>* values);
// The address nearest to the point, or the nearest intersection: where it is, and a text for each
// described input. LE_END: there is none within "ReverseDistance".
int32_t LE_reverse_locate(LE_Locator* locator, IPoint* point, bool intersection,
                          ComPtr<IPoint>* out, std::vector<std::string>* texts);

// ---- Expressions of index tables ---------------------------------------------------------------

class LE_Evaluator;
void LE_evaluator_free(LE_Evaluator* evaluator);  // null: nothing to do
struct LE_EvaluatorDeleter {
  void operator()(LE_Evaluator* evaluator) const { LE_evaluator_free(evaluator); }
};
using LE_EvaluatorPtr = std::unique_ptr<LE_Evaluator, LE_EvaluatorDeleter>;

// Each "RD.Func" gives a function its name: name, library, function and a text to show, parted by
// commas. LE_NOT_POSSIBLE for a function that is not one of these:
//
//   Soundex(text, length)   the sound-alike code of the text, 4 (default) or 5 characters
//   RoundHN(number)         a house number rounded down to hundreds; empty for no number
//   Upper(text)
int32_t LE_evaluator_create(const LE_Properties& properties, LE_EvaluatorPtr* out);
// `@Name(a, b)`, where an argument may stand in double quotes, with quotes inside it doubled. A
// text without the "@" is its own value.
int32_t LE_evaluator_evaluate_expr(LE_Evaluator* evaluator, std::string_view expression,
                                   std::string* out);

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_LOCATOR_ENGINE_H_
