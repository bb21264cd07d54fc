// What the index of a locator definition consists of: which fields get a dictionary, which are
// looked up together, which are stored, which get a spatial index. The query of the reference data
// implements this interface, too; positions are those of the query's fields.
#ifndef INTERFACES_ENGINE_DEFINITION_REF_DATA_DESCRIPTION_H_
#define INTERFACES_ENGINE_DEFINITION_REF_DATA_DESCRIPTION_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILongEnum;
struct ILongEnumEnum;
struct IStringEnum;

// Each list is null when there is none.
struct IRefDataDescription : IUnknown {
  static constexpr GUID kIid = Uuid("A559D7FE-3CA1-4F56-8124-3990F897B4CF");
  // Three lists of the same length.
  virtual HRESULT GetDictionaryFieldPositions(ILongEnum** out) = 0;
  virtual HRESULT GetDictionaryTypes(IStringEnum** out) = 0;
  virtual HRESULT GetDictionarySeparatorLists(IStringEnum** out) = 0;
  // One list of fields for each relationship.
  virtual HRESULT GetRelationshipFieldPositions(ILongEnumEnum** out) = 0;
  virtual HRESULT GetReverseRelationshipFieldPositions(ILongEnum** out) = 0;
};

struct ISpatialIndexDesc : IUnknown {
  static constexpr GUID kIid = Uuid("7E702F67-0393-4D00-94D9-A481E36340BF");
  // The name is the object's. Cells in 360 degrees of x and in 180 degrees of y: columns and rows
  // of a grid that spans the globe.
  virtual HRESULT GetDescription(int32_t* field, const char16_t** name, int64_t* cells_per_x,
                                 int64_t* cells_per_y) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_REF_DATA_DESCRIPTION_H_
