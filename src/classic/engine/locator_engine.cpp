#include "classic/engine/locator_engine.h"

#include <algorithm>
#include <atomic>

#include "classic/engine/address_matcher.h"
#include "classic/engine/engine_guard.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "platform/core/path.h"
#include "platform/progress/progress.h"
#include "platform/system/files.h"
#include "storage/locator/locator_storage.h"
#include "styles/dataset_name.h"
#include "styles/place_name_alias_index.h"

namespace Vrel {

namespace {

// Counts the refreshes: an index in memory is made anew after one.
std::atomic<uint32_t> refreshes = 0;

}  // namespace

// ---- Open locators -----------------------------------------------------------------------------

class LE_Locator {
 public:
  explicit LE_Locator(const LE_Properties& properties) { SetProperties(properties); }

  void SetProperties(const LE_Properties& properties) {
    matcher_.reset();
    index_place_.reset();
    settings_ = EngineSettings(properties);
    inputs_ = DescribeInputs(settings_);
    outputs_ = DescribeOutputs(settings_);
    properties_ = properties;
  }
  const LE_Properties& properties() const { return properties_; }
  const EngineSettings& settings() const { return settings_; }
  const std::vector<EngineInput>& inputs() const { return inputs_; }
  const std::vector<EngineOutput>& outputs() const { return outputs_; }

  // Opens the table on first use.
  ReferenceTable& Table() {
    if (!table_) table_ = std::make_unique<ReferenceTable>(settings_);
    return *table_;
  }
  void SetCacheSize(int32_t kilobytes) {
    cache_size_ = std::max(kilobytes, kLeastCache);
    if (index_) index_->SetCacheSize(cache_size_);
    if (streets_) streets_->SetMostMemory(size_t{1024} * cache_size_);
  }

  int32_t Locate(StringArray values, const double* extent) {
    matches_.clear();
    next_ = 0;
    if (settings_.mode != EngineSettings::kStandardize) FollowIndex();
    ReplaceAlias(&values);
    const std::vector<AddressReading> readings = ReadRequest(settings_, inputs_, values);
    if (readings.empty()) return LE_NO_MATCH;
    if (settings_.mode != EngineSettings::kStandardize) {
      return Matcher().Find(readings, extent, &matches_);
    }
    EngineMatch& match = matches_.emplace_back();
    match.parts = readings[0].parts;
    match.second = readings[0].second;
    return 0;
  }
  const EngineMatch* NextMatch() { return next_ < matches_.size() ? &matches_[next_++] : nullptr; }
  // Called before each search. When the index was rebuilt, the reference data may be in a new file,
  // too: everything is opened again.
  void FollowIndex() {
    if (!index_place_) index_place_ = FindIndexPlace(EngineProperties(properties_)).path;
    String path = *index_place_;
    if (!path.empty() && !StreetIndex::IsIndexFile(path)) path.clear();
    String state;
    if (path.empty()) {
      state = ToWide(std::to_string(refreshes));
    } else {
      GetFileIdentity(path, &state);
    }
    if (path == index_path_ && state == index_state_) return;
    matcher_.reset();
    streets_.reset();
    index_.reset();
    table_.reset();
    aliases_.reset();
    index_path_ = std::move(path);
    index_state_ = std::move(state);
  }
  AddressMatcher& Matcher() {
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

 private:
  static constexpr int32_t kLeastCache = 64;

  // A place name becomes the address that it stands for.
  void ReplaceAlias(StringArray* values) {
    if (settings_.alias_table.empty() || settings_.mode == EngineSettings::kMatchStandardized) {
      return;
    }
    if (!aliases_) LoadAliases();
    StringArray keys;
    for (const String& value : *values) keys.emplace_back(Trim(value));
    keys.resize(std::min(keys.size(), settings_.alias_address_columns.size()));
    std::vector<std::u16string_view> address;
    if (keys.empty() || keys[0].empty() || !aliases_->Find(keys, &address)) return;
    if (address.size() == 1 || values->size() > 1) {
      for (size_t i = 0; i < address.size() && i < values->size(); ++i) (*values)[i] = address[i];
      return;
    }
    values->assign(address.begin(), address.end());
  }
  void LoadAliases() {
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
    if (Failed(hr)) throw EngineError{LE_NO_REFERENCE_DATA, ToUtf8(settings_.alias_table)};
    aliases_ = std::move(aliases);
  }

  LE_Properties properties_;
  EngineSettings settings_{LE_Properties()};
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

void LE_free_locator(LE_Locator* locator) { delete locator; }

int32_t LE_return_locator_no_caching(const LE_Properties& properties, LE_LocatorPtr* out) {
  return GuardEngine([&] { out->reset(new LE_Locator(properties)); });
}

int32_t LE_locator_reusable(LE_Locator* locator, const LE_Properties& properties) {
  return GuardEngine(
      [&] { return HaveSameData(locator->properties(), properties) ? 0 : LE_NOT_POSSIBLE; });
}

int32_t LE_locator_set_property(LE_Locator* locator, const LE_Properties& properties) {
  return GuardEngine([&] {
    if (!AreEqual(locator->properties(), properties)) locator->SetProperties(properties);
  });
}

int32_t LE_locator_validate(LE_Locator* locator) {
  return GuardEngine([&] { locator->Table(); });
}

int32_t LE_locator_set_max_index_cache_memory_kb(LE_Locator* locator, int32_t kilobytes) {
  return GuardEngine([&] { locator->SetCacheSize(kilobytes); });
}

int32_t LE_locator_get_index_size_kb(LE_Locator* locator, int32_t* out) {
  return GuardEngine([&] {
    *out = 0;
    const String path = FindIndexPlace(EngineProperties(locator->properties())).path;
    CFile file;
    if (path.empty() || !file.Open(path, FileMode::kRead)) return;
    *out = static_cast<int32_t>((file.GetLength() + 1023) / 1024);
  });
}

// ---- Descriptions ------------------------------------------------------------------------------

int32_t LE_locator_describe_input(LE_Locator* locator, std::vector<LE_InputField>* out) {
  return GuardEngine([&] {
    out->clear();
    for (const EngineInput& input : locator->inputs()) out->push_back(input.field);
  });
}

int32_t LE_locator_describe_output(LE_Locator* locator, std::vector<LE_OutputField>* out) {
  return GuardEngine([&] {
    out->clear();
    for (const EngineOutput& output : locator->outputs()) out->push_back(output.field);
  });
}

int32_t LE_locator_describe_shape_parameters(LE_Locator* locator,
                                             ComPtr<ISpatialReference>* reference) {
  return GuardEngine([&] {
    reference->Reset();
    const EngineSettings& settings = locator->settings();
    if (settings.table.empty() || settings.has_reference_file) return;
    *reference = locator->Table().reference();
  });
}

// ---- Locating ----------------------------------------------------------------------------------

int32_t LE_locate_with_search_extent(LE_Locator* locator, const StringArray& values,
                                     const double* extent) {
  return GuardEngine([&] { return locator->Locate(values, extent); });
}

int32_t LE_locate_get_next_result(LE_Locator* locator, std::vector<Variant>* values) {
  return GuardEngine([&]() -> int32_t {
    values->clear();
    const EngineMatch* match = locator->NextMatch();
    if (!match) return LE_NO_MATCH;
    for (const EngineOutput& output : locator->outputs()) {
      values->push_back(ValueOf(locator->settings(), *match, output));
    }
    return 0;
  });
}

int32_t LE_reverse_locate(LE_Locator* locator, IPoint* point, bool intersection,
                          ComPtr<IPoint>* out, std::vector<std::string>* texts) {
  return GuardEngine([&]() -> int32_t {
    out->Reset();
    texts->clear();
    double x, y;
    if (Failed(point->GetXY(&x, &y))) return LE_END;
    locator->FollowIndex();
    const std::optional<EngineMatch> match = locator->Matcher().FindNearest(x, y, intersection);
    if (!match) return LE_END;
    *out = match->point;
    *texts = InputsOf(locator->settings(), *match, locator->inputs());
    return 0;
  });
}

// ---- Index files -------------------------------------------------------------------------------

namespace {

// "RD.IndexFileName" may name any file: that of another locator, or one where others read what is private.
void CheckIndexPlace(const IndexPlace& place, const String& folder = {}) {
  FileSystemPath entry(place.path);
  entry.SetExtension(u".loc");
  if (IsFreeOrOurs(place.path, {u".lox", u".aig", u".idx"}, StreetIndex::BeginsAsIndex) &&
      (place.is_own || (LiesBelow(entry.GetPath(true), folder) && !FileExists(entry.Text())))) {
    return;
  }
  throw EngineError{LE_NOT_POSSIBLE, ToUtf8(place.path)};
}

void BuildIndex(const LE_Properties& properties, IUnknown* cancel) {
  const IndexPlace place = FindIndexPlace(EngineProperties(properties));
  ++refreshes;
  if (place.path.empty()) return;
  CheckIndexPlace(place, EngineProperties(properties).Text("DefaultPath"));
  StreetIndex::Write(place.path, ReferenceTable(EngineSettings(properties)),
                     QueryFor<ITrackCancel>(cancel).Get());
}

// The locator's own index file; empty when there is none that is ours.
String FindOwnFile(const LE_Properties& properties) {
  const IndexPlace place = FindIndexPlace(EngineProperties(properties));
  return place.is_own && StreetIndex::IsIndexFile(place.path) ? place.path : String();
}

// The place of the reference data with an absolute path, to compare locators in different folders.
String DescribeData(const LE_Properties& properties) {
  const EngineSettings settings(properties);
  Variant workspace(settings.workspace);
  ReopenWorkspaceFromVariant(false, settings.folder, &workspace);
  String text;
  VariantToString(workspace, &text);
  return text + u'\n' + settings.table;
}

}  // namespace

int32_t LE_define_locator(const LE_Properties& properties, IUnknown* cancel) {
  return GuardEngine([&] { BuildIndex(properties, cancel); });
}

int32_t LE_refresh_locator(const LE_Properties& properties, std::string_view, IUnknown* cancel) {
  return GuardEngine([&] { BuildIndex(properties, cancel); });
}

int32_t LE_rename_locator(const LE_Properties& properties, std::string_view new_name, IUnknown*) {
  return GuardEngine([&] {
    const String name = ToWide(new_name), file = FindOwnFile(properties);
    if (name.empty()) return;
    if (!FileSystemPath::IsPlainName(name)) throw EngineError{LE_NOT_POSSIBLE, ToUtf8(name)};
    if (file.empty()) return;
    const String path = JoinPath(FileSystemPath(file).GetPath(false), name);
    const String target = path + u".lox";
    CheckIndexPlace({target, /*is_own=*/true});
    // An index without an entry file was left by a killed process and is replaced.
    if (!MoveFile(file, target, /*replace=*/!FileExists(path + u".loc"))) {
      throw EngineError{LE_INDEX_NOT_WRITTEN, ToUtf8(target)};
    }
  });
}

int32_t LE_delete_locator(const LE_Properties& properties, IUnknown*) {
  return GuardEngine([&] {
    const String file = FindOwnFile(properties);
    if (!file.empty() && !DeleteFile(file)) throw EngineError{LE_INDEX_NOT_WRITTEN, ToUtf8(file)};
  });
}

int32_t LE_copy_locator_by_props(const LE_Properties& source, const LE_Properties& target,
                                 IUnknown*) {
  return GuardEngine([&] {
    const String from = IndexHold::Resolve(FindOwnFile(source));
    const IndexPlace to = FindIndexPlace(EngineProperties(target));
    // An index of other data would answer with wrong rows. Without one, the locator makes its own in memory.
    if (from.empty() || !to.is_own || DescribeData(source) != DescribeData(target)) return;
    CheckIndexPlace(to);
    if (!CopyFile(from, to.path)) throw EngineError{LE_INDEX_NOT_WRITTEN, ToUtf8(to.path)};
  });
}

int32_t LE_locator_grant_or_revoke_permissions(const LE_Properties&, bool, std::string_view) {
  return LE_set_last_error(LE_NOT_POSSIBLE);
}

}  // namespace Vrel
