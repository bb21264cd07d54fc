// The other components of an index as the engine sees them: records of a key, hashed texts, shapes,
// data fields.
#ifndef INTERFACES_INDEX_SEARCH_INDEX_RELATIONSHIP_H_
#define INTERFACES_INDEX_SEARCH_INDEX_RELATIONSHIP_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ICoordref;
struct IFindResult;
struct IGeometry;

struct IIndexRelationship : IUnknown {
  static constexpr GUID kIid = Uuid("FB7A9D87-2032-497F-9367-EFF2958B510B");
  virtual HRESULT Lookup(uint32_t key, IFindResult** out) = 0;  // no entry: S_FALSE and null
};

// Finding what is not there gives E_FAIL.
struct IHashDictionary : IUnknown {
  static constexpr GUID kIid = Uuid("35FFFAF0-497E-45B6-87C9-82BDDE7259B6");
  virtual HRESULT Contains(const char16_t* text, uint32_t length, bool* out) = 0;
  virtual HRESULT Find(const char16_t* text, uint32_t length, uint32_t* position) = 0;
};

struct IShapeStorage : IUnknown {
  static constexpr GUID kIid = Uuid("DD36A9EF-38C8-4500-84FB-E72599A454FD");
  virtual HRESULT GetShape(int32_t key, IGeometry** out) = 0;
  virtual HRESULT GetShapeCount(uint32_t* out) = 0;
  virtual HRESULT GetCoordref(ICoordref** out) = 0;
};

struct IDataFieldsInfo : IUnknown {
  static constexpr GUID kIid = Uuid("6DFA8266-64BC-4C51-B167-FC95C18D50B9");
  virtual HRESULT GetFieldCount(uint32_t* out) = 0;
  virtual HRESULT GetFieldName(uint32_t field, BSTR* out) = 0;
  virtual HRESULT GetFieldType(uint32_t field, BSTR* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_INDEX_RELATIONSHIP_H_
