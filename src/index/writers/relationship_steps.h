// The steps that tell which records have a key, in one field or in several together.
//
//   BuildL1Relationship(build, u"Zip");
//   BuildL2Dictionary(build, {u"Street", u"City"});
//   BuildL2Relationship(build, {u"Street", u"City"});
//
// 7.rel      from each key of field 7 to its records
// 3_5.l2d    the compound keys of the fields 3 and 5: the pairs of keys that occur in the records
// 3_5.rel    from each compound key to its records
//
// They read the dictionaries and helping caches that earlier steps wrote. A record without a key in
// one of the fields has no compound key.
#ifndef INDEX_WRITERS_RELATIONSHIP_STEPS_H_
#define INDEX_WRITERS_RELATIONSHIP_STEPS_H_

#include "index/writers/build_context.h"

namespace Vrel {

void BuildL1Relationship(BuildContext& build, const String& field_name);
void BuildL2Dictionary(BuildContext& build, const StringArray& field_names);
void BuildL2Relationship(BuildContext& build, const StringArray& field_names);

}  // namespace Vrel

#endif  // INDEX_WRITERS_RELATIONSHIP_STEPS_H_
