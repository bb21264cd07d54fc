// The engine behind classic locators. It matches directly against one reference table, of lines
// with house numbers, points or polygons, and needs only a small index of its own.
//
//   LocatorEngine engine(properties);
//   std::vector<Variant> values;
//   if (engine.Locate({u"150 Main St"}, nullptr) != 0) …                          // nothing found
//   while (engine.NextResult(&values)) …
//
// The properties are those of the locator or style. Failures are thrown, mostly as an EngineError:
// AskEngine tells the host.
// Threads: an engine is used by one thread at a time, different ones side by side.
#ifndef CLASSIC_ENGINE_LOCATOR_ENGINE_H_
#define CLASSIC_ENGINE_LOCATOR_ENGINE_H_

#include <memory>

#include "classic/engine/engine_fields.h"
#include "platform/com/com_object.h"

namespace Vrel {

struct ITrackCancel;
class AddressMatcher;
class ReferenceTable;
class SoundAlikesCache;
class StreetIndex;
namespace LE {
class PlaceNameAliasIndex;
}  // namespace LE

// ---- Failures ----------------------------------------------------------------------------------

// Leaves the text for a code as error information with the source "LocationEngine", and returns the code.
HRESULT TellEngineError(int32_t code, const String& detail = {});
// Throws the same as a StatusError, for the exception that is being handled.
[[noreturn]] void ThrowEngineError();
template <class Call>
decltype(auto) AskEngine(Call&& call) {
  try {
    return call();
  } catch (...) {
    ThrowEngineError();
  }
}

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
// A file that is not ours is never changed. Without a file nothing happens.

// Builds the index from the reference data as they are now. A failed or cancelled build leaves the old one.
// The tracker may be null.
void BuildIndexFile(IPropertySet* properties, ITrackCancel* tracker);
void RenameIndexFile(IPropertySet* properties, const String& new_name);
void DeleteIndexFile(IPropertySet* properties);
void CopyIndexFile(IPropertySet* source, IPropertySet* target);

// ---- Open locators -----------------------------------------------------------------------------

class LocatorEngine {
 public:
  // Opens no data yet: the first search does, so that a style without data describes its fields.
  explicit LocatorEngine(IPropertySet* properties);
  ~LocatorEngine();
  // Takes over other properties while its data stay open. False when they name other data.
  bool SetProperties(IPropertySet* properties);
  const ComPtr<IPropertySet>& properties() const { return properties_; }  // a copy, never changed

  // Opens the data and checks that the table has a field for every role.
  void Validate();
  void SetCacheSize(int32_t kilobytes);
  int32_t GetIndexSizeKB() const;  // of the file, rounded up; 0 without one

  // What it takes and answers depends on these properties:
  //
  //   "Mode"              0 match addresses; 1 only take them apart, without reference data; 2 match
  //                       what was taken apart
  //   "CandidateMode"     true: all that is good enough; false (default): the best
  //   "InputAddressType"  0 either, 1 addresses, 2 intersections
  const std::vector<EngineInput>& inputs() const { return inputs_; }
  const std::vector<EngineOutput>& outputs() const { return outputs_; }
  // The coordinate system of the reference data, and so of all places; null when it has no data.
  ComPtr<ISpatialReference> GetReference();

  // One value for each input, or a single one: the whole address as a line. `extent` is null or x min, y
  // min, x max, y max in the system of the reference data; borders count as inside. Of equally good
  // results those come first that are near the property "SearchNear": x and y in the same system, with a
  // blank between. 0, or LE_NO_MATCH or LE_LOW_SCORE when there are no results.
  int32_t Locate(StringArray values, const double* extent);
  // The next result of the last search, best first: a value for each output, empty for none. False after the last.
  bool NextResult(std::vector<Variant>* values);
  // The address nearest to the point, or the nearest intersection: where it is, and a text for each
  // input. False when there is none within "ReverseDistance".
  bool FindNearest(IPoint* point, bool intersection, ComPtr<IPoint>* out, StringArray* texts);

 private:
  ReferenceTable& Table();  // opens it on first use
  void FollowIndex();
  AddressMatcher& Matcher();
  void ReplaceAlias(StringArray* values);
  void LoadAliases();

  ComPtr<IPropertySet> properties_;
  const ComPtr<IPropertySet> data_;  // those of its data
  EngineSettings settings_;
  std::vector<EngineInput> inputs_;
  std::vector<EngineOutput> outputs_;

  std::unique_ptr<ReferenceTable> table_;
  std::unique_ptr<StreetIndex> index_;
  std::optional<String> index_place_;  // where the properties want it; none until it is needed
  String index_path_;                  // empty: it is in memory
  String index_state_;                 // of the file, or of the data in memory
  int32_t cache_size_ = 0;
  std::unique_ptr<SoundAlikesCache> streets_;  // of the table and the index
  std::unique_ptr<AddressMatcher> matcher_;    // for the settings, the table and the index
  std::unique_ptr<LE::PlaceNameAliasIndex> aliases_;

  std::vector<EngineMatch> matches_;  // of the last search
  size_t next_ = 0;
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_LOCATOR_ENGINE_H_
