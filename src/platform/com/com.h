// The component model: counted objects behind abstract interfaces, texts, variants,
// one-dimensional arrays, making an object from its class identifier, error information per
// thread, byte streams.
//
//   ComPtr<IPropertySet> set;
//   if (HRESULT hr = CreateInstance(kPropertySetClass, set.Out()); Failed(hr)) return hr;
//   ComPtr<IClone> clone = set.As<IClone>();      // empty when the object lacks it
//
// Owning: what a call hands out belongs to the receiver: an interface carries one reference, a
// text is freed with SysFreeString, a variant with VariantClear. Arguments are borrowed for the
// call. A text argument is a zero-terminated const char16_t*, which a BSTR is too.
// Errors: status codes only, no exception leaves a member. A null out-pointer gives E_POINTER;
// every out value is cleared first, unless a member says otherwise.
// Threads: counts change atomically; any pointer may be used and released on any thread. An object
// is used by one thread at a time unless its own interface says more.
#ifndef PLATFORM_COM_COM_H_
#define PLATFORM_COM_COM_H_

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace Vrel {

// ---- Status codes and basic types --------------------------------------------------------------

using HRESULT = int32_t;       // negative = failure
using VARIANT_BOOL = int16_t;  // true -1, false 0; readers take every other value than 0 as true

inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;
constexpr VARIANT_BOOL ToVariantBool(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_PENDING = static_cast<HRESULT>(0x8000000A);
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = static_cast<HRESULT>(0x80004002);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT E_ABORT = static_cast<HRESULT>(0x80004004);
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = static_cast<HRESULT>(0x8000FFFF);
inline constexpr HRESULT E_ACCESSDENIED = static_cast<HRESULT>(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = static_cast<HRESULT>(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = static_cast<HRESULT>(0x80040111);
inline constexpr HRESULT SELFREG_E_CLASS = static_cast<HRESULT>(0x80040201);
inline constexpr HRESULT CO_E_CLASSSTRING = static_cast<HRESULT>(0x800401F3);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = static_cast<HRESULT>(0x80020005);
inline constexpr HRESULT DISP_E_OVERFLOW = static_cast<HRESULT>(0x8002000A);

constexpr bool Failed(HRESULT hr) { return hr < 0; }
constexpr bool Succeeded(HRESULT hr) { return hr >= 0; }

// 0 gives S_OK, n gives 0x80070000 + its low 16 bits. n is a LastError of system/errors.h, never
// an errno.
constexpr HRESULT HResultFromSystemError(uint32_t error) {
  return error == 0 ? S_OK : static_cast<HRESULT>(0x80070000u | (error & 0xFFFFu));
}

// An identifier: 16 bytes, the first three numbers little-endian. Stored so in shared memory.
struct GUID {
  uint32_t data1 = 0;
  uint16_t data2 = 0;
  uint16_t data3 = 0;
  uint8_t data4[8] = {};
  constexpr bool operator==(const GUID&) const = default;
  constexpr auto operator<=>(const GUID&) const = default;
  constexpr bool IsZero() const { return *this == GUID{}; }
};
static_assert(sizeof(GUID) == 16);

namespace com_detail {
constexpr uint32_t HexDigit(char c) {
  if (c >= '0' && c <= '9') return static_cast<uint32_t>(c - '0');
  if (c >= 'A' && c <= 'F') return static_cast<uint32_t>(c - 'A' + 10);
  if (c >= 'a' && c <= 'f') return static_cast<uint32_t>(c - 'a' + 10);
  throw "not a hexadecimal digit";  // a compile-time error: only Uuid() calls this
}
}  // namespace com_detail

// Uuid("F0BA6ABC-8E9F-11D0-B4AB-0000F8037368"), checked by the compiler.
consteval GUID Uuid(const char (&text)[37]) {
  auto number = [&](int from, int digits) {
    uint32_t value = 0;
    for (int i = 0; i < digits; ++i) value = value * 16 + com_detail::HexDigit(text[from + i]);
    return value;
  };
  if (text[8] != '-' || text[13] != '-' || text[18] != '-' || text[23] != '-') {
    throw "hyphens expected after 8, 12, 16 and 20 digits";
  }
  GUID id;
  id.data1 = number(0, 8);
  id.data2 = static_cast<uint16_t>(number(9, 4));
  id.data3 = static_cast<uint16_t>(number(14, 4));
  id.data4[0] = static_cast<uint8_t>(number(19, 2));
  id.data4[1] = static_cast<uint8_t>(number(21, 2));
  for (int i = 0; i < 6; ++i) id.data4[2 + i] = static_cast<uint8_t>(number(24 + 2 * i, 2));
  return id;
}

// ---- IUnknown, ComPtr --------------------------------------------------------------------------

// Counts references and finds the other interfaces of an object. Every interface type carries its
// identifier as kIid; one that extends another interface than IUnknown also says
// `using Extends = IThatOne;`, so that objects answer the base without listing it.
struct IUnknown {
  static constexpr GUID kIid = Uuid("00000000-0000-0000-C000-000000000046");

  // Success adds one reference; an interface that is not offered gives E_NOINTERFACE and null.
  // Asked for IUnknown, all interfaces of one object give the same pointer, two objects never do.
  virtual HRESULT QueryInterface(const GUID& iid, void** out) = 0;
  virtual uint32_t AddRef() = 0;
  // The call whose own decrement gives 0 destroys the object, on whatever thread it runs.
  virtual uint32_t Release() = 0;

 protected:
  ~IUnknown() = default;
};

// Holds one reference on a component object. Copying adds one, moving hands it over.
template <class T>
class ComPtr {
 public:
  constexpr ComPtr() = default;
  constexpr ComPtr(std::nullptr_t) {}
  // Adds a reference of its own; for a pointer that already carries one use Attach.
  explicit ComPtr(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
  ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) ComPtr(const ComPtr<U>& other)
      : ComPtr(static_cast<T*>(other.Get())) {}
  template <class U>
  requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) ComPtr(ComPtr<U>&& other)
  noexcept : object_(other.Detach()) {}
  ~ComPtr() {
    if (object_) object_->Release();
  }
  ComPtr& operator=(ComPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }

  // Takes over a reference that the pointer already carries.
  static ComPtr Attach(T* object) {
    ComPtr holder;
    holder.object_ = object;
    return holder;
  }
  // Hands the reference to the caller and leaves the holder empty.
  T* Detach() { return std::exchange(object_, nullptr); }
  // The place for an object that a call hands out; drops the old one first.
  T** Out() {
    Reset();
    return &object_;
  }
  void Reset() { *this = ComPtr(); }

  T* Get() const { return object_; }
  T* operator->() const { return object_; }
  T& operator*() const { return *object_; }
  explicit operator bool() const { return object_ != nullptr; }
  bool operator==(const ComPtr& other) const { return object_ == other.object_; }

  // Another interface of the object; empty when the object lacks it or this holder is empty.
  template <class U>
  ComPtr<U> As() const {
    ComPtr<U> face;
    if (object_) object_->QueryInterface(U::kIid, reinterpret_cast<void**>(face.Out()));
    return face;
  }
  // Hands out one more reference through an out-pointer, as one of the object's interfaces.
  template <class U = T>
  HRESULT CopyTo(U** out) const {
    if (!out) return E_POINTER;
    *out = object_;
    if (object_) object_->AddRef();
    return S_OK;
  }

 private:
  T* object_ = nullptr;
};

// Another interface of a borrowed object, null allowed.
template <class U, class T>
ComPtr<U> QueryFor(T* object) {
  ComPtr<U> face;
  if (object) object->QueryInterface(U::kIid, reinterpret_cast<void**>(face.Out()));
  return face;
}

// Whether both pointers lead to one object, by its IUnknown. Two nulls are equal.
bool IsSameObject(IUnknown* a, IUnknown* b);

// ---- Texts -------------------------------------------------------------------------------------

// Length-prefixed UTF-16 text: a zero behind, the length in front, so zero units inside are kept.
// Null is a valid text of length 0, but null and empty stay two different answers.
using BSTR = char16_t*;

// A copy, null for null. Null also when memory runs out, as in all functions that hand out a text
// or an array.
BSTR SysAllocString(const char16_t* text);
// `text` may be null: the units are then zero and belong to the caller to fill.
BSTR SysAllocStringLen(const char16_t* text, uint32_t count);
void SysFreeString(BSTR text);
inline uint32_t SysStringLen(BSTR text) {
  return text ? reinterpret_cast<const uint32_t*>(text)[-1] : 0;
}
// Unit by unit; letter case and accents count; null equals the empty text.
bool VarBstrCmp(BSTR a, BSTR b);

// ---- Variants ----------------------------------------------------------------------------------

enum : uint16_t {
  VT_EMPTY = 0,
  VT_NULL = 1,
  VT_I2 = 2,
  VT_I4 = 3,
  VT_R4 = 4,
  VT_R8 = 5,
  VT_DATE = 7,  // days since 1899-12-30 plus the fraction of the day
  VT_BSTR = 8,
  VT_ERROR = 10,
  VT_BOOL = 11,
  VT_VARIANT = 12,  // array elements only
  VT_UNKNOWN = 13,
  VT_I1 = 16,
  VT_UI1 = 17,
  VT_UI2 = 18,
  VT_UI4 = 19,
  VT_I8 = 20,
  VT_UI8 = 21,
  VT_ARRAY = 0x2000,  // flag: parray, whose elements have the other bits' kind
  VT_BYREF = 0x4000,  // flag: byref points to the value
};

struct SAFEARRAY;  // one dimension, lower bound 0, elements side by side

// A value with its kind. The first 16 bits of the value can be read whatever the kind is.
struct VARIANT {
  uint16_t vt;
  uint16_t reserved[3];
  union {
    int8_t cVal;
    uint8_t bVal;
    int16_t iVal;
    uint16_t uiVal;
    int32_t lVal;
    uint32_t ulVal;
    int64_t llVal;
    uint64_t ullVal;
    float fltVal;
    double dblVal;
    double date;
    VARIANT_BOOL boolVal;
    HRESULT scode;
    BSTR bstrVal;
    IUnknown* punkVal;
    SAFEARRAY* parray;
    void* byref;
  };
};
static_assert(sizeof(VARIANT) == 16);

inline void VariantInit(VARIANT* value) {
  value->vt = VT_EMPTY;
  value->ullVal = 0;
}
namespace com_detail {
// Whether a value holds something beside itself: a text, an object, an array or an address. All
// others are copied and dropped in place, without a call.
constexpr bool HoldsMore(uint16_t kind) {
  return kind == VT_BSTR || kind == VT_UNKNOWN || (kind & (VT_ARRAY | VT_BYREF));
}
void ClearHeld(VARIANT* value);
HRESULT CopyHeld(VARIANT* target, const VARIANT* source);
}  // namespace com_detail

// Frees the text or array, releases the object, leaves VT_EMPTY. What a by-reference value points
// to stays.
inline void VariantClear(VARIANT* value) {
  if (com_detail::HoldsMore(value->vt)) {
    com_detail::ClearHeld(value);
  } else {
    VariantInit(value);
  }
}
// Texts and arrays are copied, an object gets one more reference; the target's old value goes only
// when the copy worked. A by-reference text, array or variant is copied as what it points to;
// VT_BYREF + VT_UI1 (a pointer to one byte per character) keeps its pointer.
inline HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
  if (com_detail::HoldsMore(source->vt)) return com_detail::CopyHeld(target, source);
  uint16_t kind = source->vt;
  uint64_t bits = source->ullVal;
  VariantClear(target);
  target->vt = kind;
  target->ullVal = bits;
  return S_OK;
}
// Converts without regard to the locale; source and target may be the same. A value that does not
// convert fails and leaves the target as it was: DISP_E_TYPEMISMATCH, DISP_E_OVERFLOW.
//   empty -> 0, false, the empty text          null, object, array, by-reference -> fails
//   real -> whole: halves to even              boolean -> text: "True", "False"
//   text -> number: the whole text, blanks around it allowed, one decimal point, an exponent
//   date -> text: "2024-02-29T12:00:00"
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t kind);
// Same kind and same value; null and empty text are equal; arrays element by element; two objects
// are equal when they are one or, with `objects_by_content`, when IClone::IsEqual says so.
bool VariantEqual(const VARIANT& a, const VARIANT& b, bool objects_by_content = true);
// Units of 100 ns since 1601-01-01 to an automation date, whole seconds, no time zone. False, and
// `date` untouched, outside the years 1601 to 9999.
bool DateFromFileTime(int64_t file_time, double* date);

// ---- Arrays ------------------------------------------------------------------------------------

// Kinds 2 to 5, 7, 8, 11 to 13, 16 to 21; elements are zeroed; count 0 is an empty array, which is
// not "no array".
SAFEARRAY* SafeArrayCreateVector(uint16_t kind, uint32_t count);
uint16_t SafeArrayKind(const SAFEARRAY* array);
uint32_t SafeArrayCount(const SAFEARRAY* array);
// Address of element 0: elements may be read and changed in place until the array is destroyed.
void* SafeArrayAccessData(SAFEARRAY* array);
// A copy; an element of kind VT_VARIANT comes as its own kind. A bad index gives E_INVALIDARG.
HRESULT SafeArrayGetElement(SAFEARRAY* array, uint32_t index, VARIANT* out);
// Stores a copy and frees the old element; another kind than the array's gives E_INVALIDARG. An
// array of variants takes every kind.
HRESULT SafeArrayPutElement(SAFEARRAY* array, uint32_t index, const VARIANT& value);
SAFEARRAY* SafeArrayCopy(const SAFEARRAY* array);
void SafeArrayDestroy(SAFEARRAY* array);  // null allowed

// ---- Identifiers -------------------------------------------------------------------------------

// Exactly 38 characters with braces, either letter case; anything else gives CO_E_CLASSSTRING and
// the zero identifier.
HRESULT CLSIDFromString(const char16_t* text, GUID* out);
// 38 characters, braces, upper-case hexadecimal; null when memory runs out.
BSTR StringFromGUID2(const GUID& id);
// Random, never the same again, also after fork().
HRESULT CoCreateGuid(GUID* out);
// With or without the version at the end, letter case ignored. Looks in the registry, then asks
// the class sources. Unknown: CO_E_CLASSSTRING and the zero identifier.
HRESULT CLSIDFromProgID(const char16_t* text, GUID* out);
// The versioned name, from the registry only: CO_E_CLASSSTRING for a class without registration.
HRESULT ProgIDFromCLSID(const GUID& id, BSTR* out);

// ---- Class objects -----------------------------------------------------------------------------

// Makes objects of one class.
struct IClassFactory : IUnknown {
  static constexpr GUID kIid = Uuid("00000001-0000-0000-C000-000000000046");
  // With a controlling object only IUnknown may be asked for, else CLASS_E_NOAGGREGATION.
  virtual HRESULT CreateInstance(IUnknown* outer, const GUID& iid, void** out) = 0;
  virtual HRESULT LockServer(bool lock) = 0;
};

// Looks in this order: the sources below; the layer's own table of classes; the module that the
// registry names for the class, opened once and kept. Found nowhere, the zero identifier included:
// CLASS_E_CLASSNOTAVAILABLE and null, an ordinary answer.
HRESULT CoGetClassObject(const GUID& clsid, const GUID& iid, void** out);

using GetClassObjectFunction = HRESULT (*)(const GUID& clsid, const GUID& iid, void** out);
// From a programmatic identifier without its version to the class; S_OK only when it is known.
using ClassFromNameFunction = HRESULT (*)(const char16_t* name, GUID* out);
// Announces a library's or a test's classes for the life of the process. `from_name` may be null.
void AddClassSource(GetClassObjectFunction get_class_object, ClassFromNameFunction from_name);
// Takes a source back before its module is unloaded; waits for look-ups in it to end.
void RemoveClassSource(GetClassObjectFunction get_class_object);

// One object of a class, asked for one interface; `outer` as in IClassFactory.
HRESULT CoCreateInstance(const GUID& clsid, IUnknown* outer, const GUID& iid, void** out);
template <class T>
HRESULT CreateInstance(const GUID& clsid, T** out) {
  return CoCreateInstance(clsid, nullptr, T::kIid, reinterpret_cast<void**>(out));
}

// ---- Error information of the thread -----------------------------------------------------------

// What a host reads after a failed call, on the same thread.
struct IErrorInfo : IUnknown {
  static constexpr GUID kIid = Uuid("1CF2B120-547D-101B-8E65-08002B2BD119");
  virtual HRESULT GetGUID(GUID* out) = 0;             // the interface that failed
  virtual HRESULT GetSource(BSTR* out) = 0;           // often a programmatic identifier in quotes
  virtual HRESULT GetDescription(BSTR* out) = 0;      //
  virtual HRESULT GetHelpFile(BSTR* out) = 0;         // may be null
  virtual HRESULT GetHelpContext(uint32_t* out) = 0;  // always 0
};

// Texts may be null. Null when memory runs out.
ComPtr<IErrorInfo> MakeErrorInfo(const GUID& iid, const char16_t* source,
                                 const char16_t* description, const char16_t* help_file);
// Sets the calling thread's error information; null clears it. No lock, no allocation.
void SetErrorInfo(IErrorInfo* info);
// Hands out the thread's error information and clears it; S_FALSE and null when there is none. A
// caller that passes the failure on sets it again.
HRESULT GetErrorInfo(IErrorInfo** out);

// Error information with several records. The object also answers IErrorInfo: identifier and
// source of the first record, all descriptions, one a line.
inline constexpr GUID kErrorListClass = Uuid("6900326C-C1C8-11D2-AAE9-00C04FA37585");
struct IErrorList : IUnknown {
  static constexpr GUID kIid = Uuid("590AEF0F-C78A-11D2-AAEA-00C04FA37585");
  virtual HRESULT AddRecord(HRESULT code, const GUID& id, const char16_t* source,
                            const char16_t* description, uint32_t help_context) = 0;
};

// Declared here, implemented by the library's component base, asked by hosts.
struct ISupportErrorInfo : IUnknown {
  static constexpr GUID kIid = Uuid("DF0B3D60-548F-101B-8E65-08002B2BD119");
  virtual HRESULT InterfaceSupportsErrorInfo(const GUID& iid) = 0;  // S_OK or S_FALSE
};
struct IClassID : IUnknown {
  static constexpr GUID kIid = Uuid("9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC");
  // Some classes answer S_OK and write nothing: clear the value first.
  virtual HRESULT GetClassID(GUID* out) = 0;
  virtual HRESULT GetProgID(BSTR* out) = 0;
};

// ---- Copying, streams, saving ------------------------------------------------------------------

// Copying and comparing by content.
struct IClone : IUnknown {
  static constexpr GUID kIid = Uuid("9BFF8AEB-E415-11D0-943C-080009EEBECB");
  // A deep copy: it may be changed without a trace in the original. Only a geometry's spatial
  // reference stays shared.
  virtual HRESULT Clone(IUnknown** out) = 0;
  virtual HRESULT Assign(IUnknown* source) = 0;  // the object takes the source's content
  // An object of another class gives false, not a failure.
  virtual HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) = 0;
  virtual HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) = 0;  // the same object
};

// Bytes in order; numbers little-endian.
struct IStream : IUnknown {
  static constexpr GUID kIid = Uuid("0000000C-0000-0000-C000-000000000046");
  enum Origin : uint32_t { kBegin = 0, kCurrent = 1 };
  // Gives all that is there, up to count; fewer bytes at the end are still S_OK. `read` may be
  // null.
  virtual HRESULT Read(void* buffer, uint32_t count, uint32_t* read) = 0;
  // At the current position, growing or overwriting. `written` may be null.
  virtual HRESULT Write(const void* bytes, uint32_t count, uint32_t* written) = 0;
  // `position` may be null. Offset 0 from the current position asks for the position.
  virtual HRESULT Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
  virtual HRESULT GetSize(uint64_t* out) = 0;
};

// Empty, grows; null when memory runs out.
ComPtr<IStream> NewMemoryStream();

// A file for writing; the object also answers IStream. Buffered: a Seek that moves writes the
// buffer out first and returns its failure, so a full disk is noticed before the last release,
// which closes the file and cannot report.
inline constexpr GUID kFileStreamClass = Uuid("381D1AA1-C06F-11D2-9F82-00C04F8ED211");
struct IFileStream : IUnknown {
  static constexpr GUID kIid = Uuid("381D1AA2-C06F-11D2-9F82-00C04F8ED211");
  enum Mode : uint32_t { kCreate = 2 };  // makes the file or empties it
  virtual HRESULT Open(const char16_t* path, uint32_t mode) = 0;
};

struct IPersist : IUnknown {
  static constexpr GUID kIid = Uuid("0000010C-0000-0000-C000-000000000046");
  virtual HRESULT GetClassID(GUID* out) = 0;  // the class that can load the bytes again
};
// Saving an object into a stream and making an equal one from it.
struct IPersistStream : IPersist {
  static constexpr GUID kIid = Uuid("00000109-0000-0000-C000-000000000046");
  using Extends = IPersist;
  virtual HRESULT IsDirty() = 0;  // S_OK changed, S_FALSE not
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream, VARIANT_BOOL clear_dirty) = 0;
  virtual HRESULT GetSizeMax(uint64_t* out) = 0;
};

// Component categories, kept in the registry. Used only by self-registration.
inline constexpr GUID kCategoryManagerClass = Uuid("0002E005-0000-0000-C000-000000000046");
struct ICatRegister : IUnknown {
  static constexpr GUID kIid = Uuid("0002E012-0000-0000-C000-000000000046");
  virtual HRESULT RegisterCategories(const GUID& category, uint32_t language,
                                     const char16_t* description) = 0;
  virtual HRESULT UnRegisterCategories(const GUID& category) = 0;  // an absent one succeeds
  virtual HRESULT RegisterClassImplCategories(const GUID& clsid, const GUID& category) = 0;
  virtual HRESULT UnRegisterClassImplCategories(const GUID& clsid, const GUID& category) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_COM_COM_H_
