// Texts, values and objects in streams. The forms are our own, little-endian.
#ifndef PLATFORM_CORE_SAVED_OBJECTS_H_
#define PLATFORM_CORE_SAVED_OBJECTS_H_

#include <span>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

// 32-bit count, then the units.
HRESULT WriteString(IStream* stream, std::u16string_view text);
// Refuses a count that the rest of the stream cannot hold, before it takes memory.
HRESULT ReadString(IStream* stream, String* out);

// Class identifier (all zero for null), then the object's own Save.
HRESULT SaveObject(IStream* stream, IUnknown* object, bool clear_dirty);
// Makes the class, loads it, asks for the interface; a saved null gives S_OK and null.
HRESULT LoadObject(IStream* stream, const GUID& iid, void** out);

// While it lives, this thread saves and loads only objects of the layer's own classes, also within others. For
// documents out of files: else their makers would choose which class of the host's reads their bytes.
class OwnClassesAlone {
 public:
  OwnClassesAlone() { ++count_; }
  ~OwnClassesAlone() { --count_; }
  OwnClassesAlone(const OwnClassesAlone&) = delete;
  OwnClassesAlone& operator=(const OwnClassesAlone&) = delete;
  static void CheckClass(const GUID& clsid);  // throws

 private:
  static inline thread_local int count_ = 0;
};

// Scalars, texts, arrays of them, objects.
HRESULT SaveVariant(IStream* stream, const VARIANT& value);
HRESULT LoadVariant(IStream* stream, VARIANT* out);

// Offered by a stream that writes for an older reader.
struct IStreamVersion : IUnknown {
  static constexpr GUID kIid = Uuid("6E0D2F5C-6F0B-4D55-9D0B-1F6C1C7A5E01");
  virtual HRESULT GetVersion(int32_t* out) = 0;
  virtual HRESULT PutVersion(int32_t version) = 0;
};
int32_t GetDocumentVersion(IStream* stream);  // 9, the newest, unless IStreamVersion says another
// Entry number "document version" of the table; the first entry serves lower, the last one higher
// versions. -1 means "write nothing".
int16_t HmStreamGetSaveVersion(IStream* stream, std::span<const int16_t> table);

}  // namespace Vrel

#endif  // PLATFORM_CORE_SAVED_OBJECTS_H_
