// Lists and small holders that can stand in a property set: objects, texts, codes, a class
// identifier, a block of bytes.
//
//   ComPtr<IArray> found = NewArray();
//   found->Add(candidate.Get());
//   for (int32_t i = 0, n = CountOf(found.Get()); i < n; ++i) { … found->Element(i, item.Out()); }
//
// Counts and indexes are 32-bit and begin at 0; a bad index gives E_INVALIDARG. No locks: many
// threads may read, or one may write.
#ifndef PLATFORM_DATA_ARRAYS_H_
#define PLATFORM_DATA_ARRAYS_H_

#include "platform/com/com.h"

namespace Vrel {

// Ordered list of objects of any kind, null included; one object may stand in it twice. Also
// IArrayReplace, IClone (copies the elements) and IPersistStream.
inline constexpr GUID kArrayClass = Uuid("8F2B6061-AB00-11D2-87F4-0000F8751720");
struct IArray : IUnknown {
  static constexpr GUID kIid = Uuid("AAFB54D9-AAF8-11D2-87F3-0000F8751720");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Element(int32_t index, IUnknown** out) = 0;
  virtual HRESULT Add(IUnknown* item) = 0;  // at the end
  virtual HRESULT Remove(int32_t index) = 0;
  virtual HRESULT RemoveAll() = 0;
};
struct IArrayReplace : IUnknown {
  static constexpr GUID kIid = Uuid("C4B2BFC5-EB46-4909-801C-C32A6EDE120D");
  virtual HRESULT Replace(int32_t index, IUnknown* item) = 0;
};
ComPtr<IArray> NewArray();  // throws std::bad_alloc

// The number of elements; 0 for null and when the list fails to say.
template <class List>
int32_t CountOf(List* list) {
  int32_t count = 0;
  return list && list->Count(&count) == S_OK ? count : 0;
}

// Texts in order.
inline constexpr GUID kStringListClass = Uuid("A7F92065-36CE-47B6-A463-4763DA947CC2");
struct IStringList : IUnknown {
  static constexpr GUID kIid = Uuid("206216C9-7253-4A4D-92DD-60329FD9D792");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Element(int32_t index, BSTR* out) = 0;
  virtual HRESULT Add(const char16_t* text) = 0;
  virtual HRESULT RemoveAll() = 0;
};

// Codes of analyzer messages in order.
inline constexpr GUID kCodeListClass = Uuid("98BFB808-E91F-11D2-9F81-00C04F8ECE27");
struct ICodeList : IUnknown {
  static constexpr GUID kIid = Uuid("54F9FFB6-E91F-11D2-9F81-00C04F8ECE27");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Element(int32_t index, int32_t* out) = 0;
  virtual HRESULT Add(int32_t code) = 0;
};

// Texts one by one. Implemented by the library and by hosts.
struct IEnumBSTR : IUnknown {
  static constexpr GUID kIid = Uuid("18A45BA8-1266-11D1-86AD-0000F8751720");
  virtual HRESULT Next(BSTR* out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Holds one class identifier, so that it can stand in an array. The object answers both
// identifiers with the same pointer.
inline constexpr GUID kClassIdentifierClass = Uuid("78FF7FA1-FB2F-11D1-94A2-080009EEBECB");
struct IClassIdentifier : IUnknown {
  static constexpr GUID kIid = Uuid("3B916CDD-E139-11D2-9F38-00C04F6BC61A");
  static constexpr GUID kSecondIid = Uuid("1714D59B-FB22-11D1-94A2-080009EEBECB");
  virtual HRESULT Put(const GUID& clsid) = 0;
  virtual HRESULT Get(GUID* out) = 0;
};
ComPtr<IClassIdentifier> NewClassIdentifier(const GUID& clsid);  // throws std::bad_alloc

// A block of bytes; the value of binary fields. Also IClone and IPersistStream.
inline constexpr GUID kMemoryBlobClass = Uuid("BC929960-E736-11D0-9A93-080009EC734B");
struct IMemoryBlob : IUnknown {
  static constexpr GUID kIid = Uuid("BC92995F-E736-11D0-9A93-080009EC734B");
  virtual HRESULT PutBytes(const void* bytes, uint32_t count) = 0;  // copies
  // The blob's own memory, valid until the blob changes or goes; null when it is empty.
  virtual HRESULT GetBytes(const uint8_t** bytes, uint32_t* count) = 0;
};
ComPtr<IMemoryBlob> NewMemoryBlob(const void* bytes, uint32_t count);  // throws std::bad_alloc

}  // namespace Vrel

#endif  // PLATFORM_DATA_ARRAYS_H_
