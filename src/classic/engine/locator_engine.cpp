/*
 * Answers address requests against one reference table and keeps the index files of locators.
 * Locate reads the values into possible readings and has the matcher fill matches_; NextResult
 * then turns one match per call into output values. Table, index, sound-alikes cache and matcher
 * are made when first needed and build on one another, so FollowIndex runs before each search that
 * uses them and drops them once the index has changed. The functions for index files work on
 * properties alone; open engines notice a change by the file's identity or the counter of builds.
 */
#include "classic/engine/locator_engine.h"

#include <algorithm>
#include <atomic>

#include "classic/engine/address_matcher.h"
#include "interfaces/locators/locator.h"
#include "module/com/error_records.h"
#include "module/com/module.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/data/property_set.h"
#include "platform/progress/progress.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "storage/locator/locator_storage.h"
#include "styles/dataset_name.h"
#include "styles/place_name_alias_index.h"

namespace Vrel {

namespace {

// Counts the builds: an index in memory is made anew after one.
std::atomic<uint32_t> builds = 0;

}  // namespace

// ---- Failures ----------------------------------------------------------------------------------

HRESULT TellEngineError(int32_t code, const String& detail) {
  constexpr int32_t kTextOfNoCode = 550;  // the text for -501 has the number 1051, and so on
  // When the text cannot be loaded or recorded, that failure is returned instead of the code.
  const HRESULT added = Guard([&] {
    String text = ModuleMessage(static_cast<uint32_t>(kTextOfNoCode - code));
    if (!detail.empty()) text = Format(ModuleMessage(1047), text, detail);
    return AddErrorRecord(code, ILocator::kIid, u"LocationEngine", text.c_str());
  });
  return Failed(added) ? added : code;
}

// Call it only inside a catch block: the bare throw needs an exception in flight and would
// otherwise end the process. Exceptions of unknown type count as LE_NO_REFERENCE_DATA without a
// detail.
void ThrowEngineError() {
  int32_t code = LE_NO_REFERENCE_DATA;
  String detail;
  try {
    throw;
  } catch (const EngineError& error) {
    code = error.code;
    detail = error.detail;
  } catch (const std::bad_alloc&) {
    code = LE_NO_MEMORY;
  } catch (const CException& error) {
    detail = error.Message();
  } catch (...) {
  }
  // Only for missing reference data does a pending error text replace the detail. A code such as
  // LE_NO_FIELD keeps the name that was thrown with it.
  const String reason = code == LE_NO_REFERENCE_DATA ? TakeErrorText() : String();
  if (!reason.empty()) detail = reason;
  throw StatusError{TellEngineError(code, detail)};
}

// ---- Open locators -----------------------------------------------------------------------------

LocatorEngine::LocatorEngine(IPropertySet* properties)
    : data_(DataProperties(properties)),
      settings_(properties),
      inputs_(DescribeInputs(settings_)),
      outputs_(DescribeOutputs(settings_)) {
  Check(CopyPropertySet(properties, properties_.Out()));
}
// Defined here because the unique_ptr members need complete types, which the header only declares.
LocatorEngine::~LocatorEngine() = default;

// Other settings for the same data cost only the matcher; table, index and sound-alikes cache stay
// open. When the data differ, nothing has been touched yet, and the caller needs a new engine.
bool LocatorEngine::SetProperties(IPropertySet* properties) {
  if (SameContent(properties, properties_.Get())) return true;
  if (!SameContent(DataProperties(properties).Get(), data_.Get())) return false;
  matcher_.reset();
  // The new properties may name another index file, so FollowIndex has to look the place up again.
  index_place_.reset();
  properties_.Reset();  // until all is taken over: what fails on the way is done again
  settings_ = EngineSettings(properties);
  inputs_ = DescribeInputs(settings_);
  outputs_ = DescribeOutputs(settings_);
  Check(CopyPropertySet(properties, properties_.Out()));
  return true;
}

void LocatorEngine::Validate() {
  // Goes first because it may drop an open table. Table() then opens it anew, and its constructor
  // throws when a required field is missing.
  FollowIndex();
  Table();
  // Only requests need the names of places, and tell what is wrong.
  if (!aliases_ && !settings_.alias_table.empty()) Try([&] { LoadAliases(); });
}

ReferenceTable& LocatorEngine::Table() {
  if (!table_) table_ = std::make_unique<ReferenceTable>(settings_);
  return *table_;
}

// The size is also kept for an index or cache that Matcher makes later; 0 there means that none
// was ever set. A request for 10 KB becomes 64 KB, or 65,536 bytes for the streets.
void LocatorEngine::SetCacheSize(int32_t kilobytes) {
  constexpr int32_t kLeast = 64;
  cache_size_ = std::max(kilobytes, kLeast);
  if (index_) index_->SetCacheSize(cache_size_);
  if (streets_) streets_->SetMostMemory(size_t{1024} * cache_size_);
}

int32_t LocatorEngine::GetIndexSizeKB() const {
  const String path = FindIndexPlace(EngineProperties(properties_.Get())).path;
  CFile file;
  if (path.empty() || !file.Open(path, FileMode::kRead)) return 0;
  // 1 and 1,024 bytes both give 1 KB, 1,025 bytes give 2.
  return static_cast<int32_t>((file.GetLength() + 1023) / 1024);
}

ComPtr<ISpatialReference> LocatorEngine::GetReference() {
  // In both cases the constructor of ReferenceTable would throw; asking first makes the answer
  // null.
  if (settings_.table.empty() || settings_.has_reference_file) return {};
  return Table().reference();
}

// Called before each search. When the index was rebuilt, the reference data may be in a new file,
// too: everything is opened again.
void LocatorEngine::FollowIndex() {
  if (!index_place_) index_place_ = FindIndexPlace(EngineProperties(properties_.Get())).path;
  String path = *index_place_, state;
  // A file that is replaced is another one. To ask what is in it takes longer than most requests.
  const bool is_there = !path.empty() && GetFileIdentity(path, &state);
  if (is_there && path == index_path_ && state == index_state_) return;
  if (!is_there || !StreetIndex::IsIndexFile(path)) {
    // An index in memory has an empty path and the count of builds as its state. If it was made at
    // count 3 and any locator of this process is built, the state becomes "4" and the next search
    // starts afresh.
    path.clear();
    state = ToWide(std::to_string(builds));
  }
  if (path == index_path_ && state == index_state_) return;
  // Users go before what they use: the matcher holds on to the streets, the index and the table,
  // and the streets to the last two.
  matcher_.reset();
  streets_.reset();
  index_.reset();
  table_.reset();
  aliases_.reset();
  index_path_ = std::move(path);
  index_state_ = std::move(state);
}

// Call FollowIndex first, since index_path_ decides whether the index is read from its file or
// made from the table. Each step needs the objects of those before it; after SetProperties only
// the last one is missing.
AddressMatcher& LocatorEngine::Matcher() {
  if (!index_) {
    index_ = index_path_.empty() ? std::make_unique<StreetIndex>(Table(), nullptr)
                                 : std::make_unique<StreetIndex>(index_path_, Table());
    if (cache_size_ > 0) index_->SetCacheSize(cache_size_);
  }
  if (!streets_) {
    streets_ = std::make_unique<SoundAlikesCache>(Table(), index_.get());
    if (cache_size_ > 0) streets_->SetMostMemory(size_t{1024} * cache_size_);
  }
  if (!matcher_) {
    matcher_ = std::make_unique<AddressMatcher>(settings_, Table(), index_.get(), streets_.get());
  }
  return *matcher_;
}

// A place name becomes the address that it stands for.
void LocatorEngine::ReplaceAlias(StringArray* values) {
  if (settings_.alias_table.empty() || settings_.mode == EngineSettings::kMatchStandardized) {
    return;
  }
  if (!aliases_) LoadAliases();
  StringArray keys;
  for (const String& value : *values) keys.emplace_back(Trim(value));
  // The first value is the place name. Further ones take part in the lookup, but no more in all
  // than the alias table has address columns.
  keys.resize(std::min(keys.size(), settings_.alias_address_columns.size()));
  std::vector<std::u16string_view> address;
  if (keys.empty() || keys[0].empty() || !aliases_->Find(keys, &address)) return;
  // With several inputs only the values that the alias has are overwritten: an address of two
  // columns leaves a third input as it was. A single input is replaced by the whole list, so one
  // value may become two or more.
  if (address.size() == 1 || values->size() > 1) {
    for (size_t i = 0; i < address.size() && i < values->size(); ++i) (*values)[i] = address[i];
    return;
  }
  values->assign(address.begin(), address.end());
}

void LocatorEngine::LoadAliases() {
  ComPtr<IWorkspaceName> workspace;
  ComPtr<ITableName> table;
  auto aliases = std::make_unique<LE::PlaceNameAliasIndex>();
  HRESULT hr =
      OpenWorkspaceFromDescription(settings_.alias_workspace, settings_.folder, workspace.Out());
  if (Succeeded(hr)) {
    hr = CreateDatasetName(workspace.Get(), settings_.alias_table, false, table.Out());
  }
  if (Succeeded(hr)) {
    hr = aliases->Load(table.Get(), settings_.alias_column, settings_.alias_address_columns);
  }
  // Whichever step failed, the error names the alias table. aliases_ is still empty then, so the
  // next request tries again.
  if (Failed(hr)) throw EngineError{LE_NO_REFERENCE_DATA, Excerpt(settings_.alias_table)};
  aliases_ = std::move(aliases);
}

// ---- Locating ----------------------------------------------------------------------------------

int32_t LocatorEngine::Locate(StringArray values, const double* extent) {
  // Cleared before anything can fail, so that NextResult never hands out results of an earlier
  // search.
  matches_.clear();
  next_ = 0;
  if (settings_.mode != EngineSettings::kStandardize) FollowIndex();
  ReplaceAlias(&values);
  const std::vector<AddressReading> readings = ReadRequest(settings_, inputs_, values);
  if (readings.empty()) return LE_NO_MATCH;
  if (settings_.mode != EngineSettings::kStandardize) {
    return Matcher().Find(readings, extent, &matches_);
  }
  // Taking an address apart gives exactly one result, from the first reading, with its parts but
  // no place.
  EngineMatch& match = matches_.emplace_back();
  match.parts = readings[0].parts;
  match.second = readings[0].second;
  return 0;
}

bool LocatorEngine::NextResult(std::vector<Variant>* values) {
  values->clear();
  if (next_ == matches_.size()) return false;
  const EngineMatch& match = matches_[next_++];
  for (const EngineOutput& output : outputs_) {
    values->push_back(ValueOf(settings_, match, output));
  }
  return true;
}

// The coordinates are used as they stand, so the point must be in the system of the reference
// data. matches_ and next_ are left alone.
bool LocatorEngine::FindNearest(IPoint* point, bool intersection, ComPtr<IPoint>* out,
                                StringArray* texts) {
  double x, y;
  if (Failed(point->GetXY(&x, &y))) return false;
  FollowIndex();
  const std::optional<EngineMatch> match = Matcher().FindNearest(x, y, intersection);
  if (!match) return false;
  *out = match->point;
  *texts = InputsOf(settings_, *match, inputs_);
  return true;
}

// ---- Index files -------------------------------------------------------------------------------

namespace {

// "RD.IndexFileName" may name any file: that of another locator, or one where others read what is private.
void CheckIndexPlace(const IndexPlace& place, const String& folder = {}) {
  // For "a/b.lox" this is "a/b.loc", the entry file of a locator. If it exists, a place that is
  // not the locator's own belongs to another one and is refused. The folder matters only for such
  // places, which must lie below it.
  FileSystemPath entry(place.path);
  entry.SetExtension(u".loc");
  if (IsFreeOrOurs(place.path, {u".lox", u".aig", u".idx"}, StreetIndex::BeginsAsIndex) &&
      (place.is_own || (LiesBelow(entry.GetPath(true), folder) && !FileExists(entry.Text())))) {
    return;
  }
  throw EngineError{LE_NOT_POSSIBLE, Excerpt(place.path)};
}

// The locator's own index file; empty when there is none that is ours.
String FindOwnFile(IPropertySet* properties) {
  const IndexPlace place = FindIndexPlace(EngineProperties(properties));
  return place.is_own && StreetIndex::IsIndexFile(place.path) ? place.path : String();
}

// The place of the reference data with an absolute path, to compare locators in different folders.
String DescribeData(IPropertySet* properties) {
  const EngineSettings settings(properties);
  Variant workspace(settings.workspace);
  ReopenWorkspaceFromVariant(false, settings.folder, &workspace);
  String text;
  VariantToString(workspace, &text);
  // The line break keeps the two apart: "a" with "bc" must not equal "ab" with "c".
  return text + u'\n' + settings.table;
}

}  // namespace

void BuildIndexFile(IPropertySet* properties, ITrackCancel* tracker) {
  const IndexPlace place = FindIndexPlace(EngineProperties(properties));
  // Counted even without a file, since engines with an index in memory learn of the build only
  // from this.
  ++builds;
  if (place.path.empty()) return;
  CheckIndexPlace(place, EngineProperties(properties).Text(u"DefaultPath"));
  StreetIndex::Write(place.path, ReferenceTable(EngineSettings(properties)), tracker);
}

void RenameIndexFile(IPropertySet* properties, const String& new_name) {
  const String file = FindOwnFile(properties);
  if (new_name.empty()) return;
  // Checked before the test for a file, so a name with a path in it fails even when there is no
  // index to rename.
  if (!FileSystemPath::IsPlainName(new_name)) throw EngineError{LE_NOT_POSSIBLE, Excerpt(new_name)};
  if (file.empty()) return;
  const String path = JoinPath(FileSystemPath(file).GetPath(false), new_name);
  const String target = path + u".lox";
  // Marked as its own because the locator is about to take this name; only the check of the target
  // file itself remains.
  CheckIndexPlace({target, /*is_own=*/true});
  // An index without an entry file was left by a killed process and is replaced.
  if (!MoveFile(file, target, /*replace=*/!FileExists(path + u".loc"))) {
    throw EngineError{LE_INDEX_NOT_WRITTEN, target};
  }
}

void DeleteIndexFile(IPropertySet* properties) {
  const String file = FindOwnFile(properties);
  if (!file.empty() && !DeleteFile(file)) throw EngineError{LE_INDEX_NOT_WRITTEN, file};
}

void CopyIndexFile(IPropertySet* source, IPropertySet* target) {
  // The source is looked up first, and DescribeData, which reopens workspaces, runs only if both
  // locators have a place of their own.
  const String from = IndexHold::Resolve(FindOwnFile(source));
  const IndexPlace to = FindIndexPlace(EngineProperties(target));
  // An index of other data would answer with wrong rows. Without one, the locator makes its own in memory.
  if (from.empty() || !to.is_own || DescribeData(source) != DescribeData(target)) return;
  CheckIndexPlace(to);
  if (!CopyFile(from, to.path)) throw EngineError{LE_INDEX_NOT_WRITTEN, to.path};
}

}  // namespace Vrel
