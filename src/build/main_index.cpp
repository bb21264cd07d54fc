#include <algorithm>
#include <functional>
#include <utility>

#include "build/gg_database_wrp.h"
#include "build/index_builder.h"
#include "index/writers/build_steps.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/engine/definition/ref_data_description.h"
#include "interfaces/engine/parser/standardizer.h"
#include "module/core/basic_enumerator.h"
#include "module/values/properties.h"
#include "platform/com/failure.h"
#include "platform/data/property_set.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/locator/locator_storage.h"

namespace Vrel {

namespace {

// The forms of a key that the grammar of its field knows, and the key without a remark behind it:
// "Neustadt (Hessen)" is found as Neustadt, too.
void AddForms(IStandardizer* standardizer, const String& key, StringArray* forms) {
  ComPtr<IStringEnum> list;
  if (Failed(standardizer->Standardize(key.c_str(), list.Out())) || !list) return;
  for (String& form : ItemsOf(list.Get())) forms->push_back(std::move(form));
  const size_t remark = key.find(u" (");
  if (remark != key.npos) forms->push_back(key.substr(0, remark));
}

IndexBuildOptions ReadOptions(IPropertySet* properties) {
  IndexBuildOptions options;
  if (!properties) return options;
  for (auto [name, size] :
       {std::pair{u"L2DictCompStorageBlockSize", &IndexBuildOptions::l2_dictionary_block_size},
        std::pair{u"RelCompStorageBlockSize", &IndexBuildOptions::relationship_block_size},
        std::pair{u"RevRelCompStorageBlockSize",
                  &IndexBuildOptions::reverse_relationship_block_size},
        std::pair{u"ShapeBlockSize", &IndexBuildOptions::shape_block_size}}) {
    GetPropertyAsLong(properties, name, &(options.*size), options.*size);
  }
  GetPropertyAsBool(properties, u"SupportsIndex64", &options.wide);
  return options;
}

// 1. The records of the reference data are read once, into the folder.
// 2. The names of their fields and their shapes are stored.
// 3. Fields by which addresses are found get a dictionary of their values, and of the words in
//    them when the definition asks for it.
// 4. For one field, or several together, the records of each value are stored.
// 5. The values of each record are stored, from which answers are made.
// 6. The spatial index finds records near a place.
// 7. Everything is closed, then the storage is saved.
//
// Each step throws when it fails or the user has cancelled.
class MainIndexBuild {
 public:
  MainIndexBuild(IConfiguration* definition, IProgressIndicator* progress)
      : definition_(definition), tracker_(progress) {}

  void Run(LE::IFileStorageOpener* opener, const String& folder) {
    Check(definition_->GetRefDataDescription(query_.Out()));
    StartStep(1153);
    auto source = MakeEngineObject<CGGDatabaseWrp>();
    source->Init(query_, folder, tracker_);
    CheckCancel();
    ComPtr<LE::IFileStorage> storage;
    if (!opener) throw StatusError{E_POINTER};
    Check(opener->OpenStorage(storage.Out()));
    WriteIndex(source, storage.Get(), folder);
    CheckCancel();
    // The writers are gone and have closed their files.
    Check(storage->Commit());
    tracker_.Show(1160);
  }

 private:
  void WriteIndex(const CHndl<IndexRecords>& source, LE::IFileStorage* storage,
                  const String& folder);
  void BuildDictionaries(IRefDataDescription* description, CGGIdxBuilder& build);
  void BuildRelationships(IRefDataDescription* description, CGGIdxBuilder& build);
  void CheckAreStored(IUnknownEnum* spatial_indexes, const std::vector<int32_t>& stored) const;

  void CheckCancel() const {
    if (!tracker_.Continue()) throw StatusError{E_ABORT};
  }
  template <class... Values>
  void StartStep(uint32_t message, const Values&... values) const {
    tracker_.Show(message, values...);
    CheckCancel();
  }
  String NameOf(int32_t field) const {
    BString name;
    Check(query_->GetFieldName(field, name.Out()));
    return name.Str();
  }
  StringArray NamesOf(const std::vector<int32_t>& fields) const {
    StringArray names;
    for (const int32_t field : fields) names.push_back(NameOf(field));
    return names;
  }

  IConfiguration* const definition_;
  const BuildTracker tracker_;
  ComPtr<IQuery> query_;
};

void MainIndexBuild::WriteIndex(const CHndl<IndexRecords>& source, LE::IFileStorage* storage,
                                const String& folder) {
  ComPtr<LE::IFileStorageOpener> opener;
  Check(LE::CFileStorageOpener::CreateForStorage(storage, opener.Out()));
  auto files = MakeEngineObject<CCompoundFileFactory>();
  files->Init(opener.Get());
  ComPtr<IPropertySet> properties;
  Check(definition_->GetPropertySet(properties.Out()));

  const auto build = MakeEngineObject<CGGIdxBuilder>();
  build->Init(source, files, folder, ReadOptions(properties.Get()), tracker_);
  const auto description = query_.As<IRefDataDescription>();
  if (!description) throw StatusError{E_NOINTERFACE};
  StartStep(1154);
  StoreDataFieldsInfo(*build);
  StartStep(1155);
  StoreShapes(*build);
  BuildDictionaries(description.Get(), *build);
  BuildRelationships(description.Get(), *build);

  StartStep(1159);
  const auto stored_fields =
      ItemsOf(description.Get(), &IRefDataDescription::GetReverseRelationshipFieldPositions);
  StringArray stored = NamesOf(stored_fields);
  stored.push_back(u"Shape");
  BuildReverseRelationship(*build, stored);

  ComPtr<IUnknownEnum> spatial_indexes;
  Check(definition_->GetSpatialIndexDescs(spatial_indexes.Out()));
  CheckAreStored(spatial_indexes.Get(), stored_fields);
  BuildSpatialIndex(*build, spatial_indexes);
}

// A spatial index is made from the values that are stored of each record.
void MainIndexBuild::CheckAreStored(IUnknownEnum* spatial_indexes,
                                    const std::vector<int32_t>& stored) const {
  if (!spatial_indexes) return;
  for (const ComPtr<IUnknown>& item : ItemsOf(spatial_indexes)) {
    int32_t field = 0;
    const char16_t* name = nullptr;
    int64_t columns = 0, rows = 0;
    Check(item.As<ISpatialIndexDesc>()->GetDescription(&field, &name, &columns, &rows));
    if (std::ranges::find(stored, field) != stored.end()) continue;
    throw StatusError{FailWith(
        E_FAIL, u"The field %s has a spatial index, but no reverse_relationship stores it.", name)};
  }
}

void MainIndexBuild::BuildDictionaries(IRefDataDescription* description, CGGIdxBuilder& build) {
  const auto fields = ItemsOf(description, &IRefDataDescription::GetDictionaryFieldPositions);
  auto types = ItemsOf(description, &IRefDataDescription::GetDictionaryTypes);
  auto separators = ItemsOf(description, &IRefDataDescription::GetDictionarySeparatorLists);
  types.resize(fields.size());
  separators.resize(fields.size());
  for (size_t i = 0; i < fields.size(); ++i) {
    ComPtr<IStandardizer> standardizer;
    Check(definition_->CreateNormalizer(fields[i], standardizer.Out()));
    KeyForms forms;  // none when the field has no grammar
    if (standardizer) forms = std::bind_front(AddForms, standardizer.Get());
    const String name = NameOf(fields[i]);
    StartStep(1156, name);
    if (types[i] == u"ids") continue;
    BuildL1Dictionaries(build, name, forms, types[i] == u"word" ? separators[i] : String());
  }
}

void MainIndexBuild::BuildRelationships(IRefDataDescription* description, CGGIdxBuilder& build) {
  for (const ComPtr<ILongEnum>& relationship :
       ItemsOf(description, &IRefDataDescription::GetRelationshipFieldPositions)) {
    const StringArray names = NamesOf(ItemsOf(relationship.Get()));
    if (names.empty()) throw StatusError{E_FAIL};
    String list;
    for (const String& name : names) list += (list.empty() ? u"'" : u", '") + name + u"'";
    if (names.size() == 1) {
      StartStep(1158, list);
      BuildL1Relationship(build, names[0]);
    } else {
      tracker_.Show(1157, list);
      StartStep(1158, list);
      BuildL2Relationship(build, names);
    }
  }
}

}  // namespace

HRESULT IndexBuilder::BuildIndex(IConfiguration* definition, LE::IFileStorageOpener* storage,
                                 const char16_t* empty_folder, IProgressIndicator* progress) {
  if (!definition) return E_NOINTERFACE;
  return Guard([&] {
    const HRESULT hr = Guard(
        [&] { MainIndexBuild(definition, progress).Run(storage, String(ViewOf(empty_folder))); });
    // A step that the user stopped fails over it.
    if (Failed(hr)) throw StatusError{BuildTracker(progress).Continue() ? hr : E_ABORT};
  });
}

}  // namespace Vrel
