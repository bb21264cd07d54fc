// The records of which an index is built, and what is known of them before they are read. Whoever
// has the records derives from this class and fills in the members.
#ifndef INDEX_WRITERS_INDEX_RECORDS_H_
#define INDEX_WRITERS_INDEX_RECORDS_H_

#include <optional>
#include <vector>

#include "index/writers/field_values.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"

namespace Vrel {

class CGGShapeSaver;

class IndexRecords : public EngineObject<> {
 public:
  struct Field {
    String name;
    String type;
    std::optional<FieldValues> values;  // of all records, once they are read; none of the shapes
  };

  // Reads every record, once, and counts them. Their shapes go to the saver, null ones too: the n-th
  // one is that of record n. A cancel ends it as the last record does: only the tracker tells them
  // apart. Throws when they cannot be read.
  virtual void Read(CGGShapeSaver& shapes) = 0;
  // Letter case does not count; kNoId when there is none.
  uint32_t FindField(std::u16string_view name) const;

  std::vector<Field> fields;
  uint32_t count = 0;
  ShapeExtent extent;  // of all shapes
  SCoordref coordref;

 protected:
  // Makes room for the values of all fields but "Shape".
  void StartValues(const String& folder);
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_INDEX_RECORDS_H_
