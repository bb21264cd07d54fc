// An index over made records, in a locator's storage in memory.
//
//   TownIndex town({u"Street", u"City", u"Shape"}, records);
//   town.Build({u"Street", u"City"}, {{u"Street", u"City"}});
//   CHndl<CGGDataManager> index = town.Open();
#ifndef TESTS_INDEX_TOWN_INDEX_H_
#define TESTS_INDEX_TOWN_INDEX_H_

#include <utility>
#include <vector>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/build_steps.h"
#include "made_records.h"

namespace Vrel {

struct TownIndex : BuildOutput {
  TownIndex(StringArray field_names, std::vector<MadeRecord> made)
      : fields(std::move(field_names)), records(std::move(made)) {}

  // With dictionaries and relationships of the key fields, relationships of the given fields
  // together, and all values.
  void Build(const StringArray& key_fields, const std::vector<StringArray>& together) {
    builder->Init(MakeEngineObject<MadeRecords>(ToWide(folder.Native()), fields, records), files,
                  scratch);
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    for (const String& field : key_fields) BuildL1Dictionaries(*builder, field);
    for (const String& field : key_fields) BuildL1Relationship(*builder, field);
    for (const StringArray& names : together) {
      BuildL2Relationship(*builder, names);
    }
    BuildReverseRelationship(*builder, fields);
  }

  CHndl<CGGDataManager> Open(const IndexOptions& options = {}) const {
    auto index = MakeEngineObject<CGGDataManager>();
    index->LoadIndexDirectory(files, options);
    return index;
  }

  const StringArray fields;
  const std::vector<MadeRecord> records;
  CHndl<CGGIdxBuilder> builder = MakeEngineObject<CGGIdxBuilder>();
};

}  // namespace Vrel

#endif  // TESTS_INDEX_TOWN_INDEX_H_
