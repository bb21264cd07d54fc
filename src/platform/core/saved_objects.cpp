// A value in a stream:
//
//   kind:16                         of its variant, VT_ARRAY included
//   number, boolean, date           its bytes, little-endian
//   text                            count:32, the units; count 0xFFFFFFFF is the null text
//   object                          class identifier:128, what its own Save writes; zero is null
//   array                           count:32, the elements without their kind; 0xFFFFFFFF is none
//   element of an array of variants like a value, with its kind
#include "platform/core/saved_objects.h"

#include <algorithm>

#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/com/storage.h"
#include "platform/com/value_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"

namespace Vrel {

using com_detail::SizeOfKind;

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;  // in place of a count: a null text, no array

// A short write counts as a failure even when the stream reports success. Failures leave as
// StatusError; the public functions below run this code inside Guard.
void WriteBytes(IStream* stream, const void* bytes, size_t size) {
  uint32_t written = 0;
  // Tested before the cast, which would drop the upper bits: 4 GiB and 1 byte would be written as
  // 1 byte.
  if (size > UINT32_MAX) throw StatusError{E_INVALIDARG};
  Check(stream->Write(bytes, static_cast<uint32_t>(size), &written));
  if (written != size) throw StatusError{E_FAIL};
}

void ReadBytes(IStream* stream, void* bytes, size_t size) {
  uint32_t got = 0;
  if (size > UINT32_MAX) throw StatusError{E_FAIL};
  Check(stream->Read(bytes, static_cast<uint32_t>(size), &got));
  // At its end a stream may report success with fewer bytes than asked for, so the count decides.
  if (got != size) throw StatusError{E_FAIL};
}

// A count is outside input: it must fit what is left in the stream before memory is taken for it.
uint32_t ReadCount(IStream* stream, uint32_t bytes_each) {
  uint32_t count = 0;
  ReadBytes(stream, &count, sizeof(count));
  // Returned without a check against the stream: callers must test for kNone before they use the
  // count as a length.
  if (count == kNone) return count;
  uint64_t position = 0, size = 0;
  Check(stream->Seek(0, IStream::kCurrent, &position));
  Check(stream->GetSize(&size));
  // The first test keeps the subtraction from wrapping, and the 64-bit product keeps large counts
  // from passing: 0x80000001 units of 2 bytes would come to 2 in 32 bits. With 10 bytes left, 5
  // units pass and 6 fail.
  if (position > size || uint64_t{count} * bytes_each > size - position) throw StatusError{E_FAIL};
  return count;
}

// True for kinds whose bytes in memory are also their form in the stream. The other three hold
// pointers or nested values and go one by one through WriteScalar and ReadScalar.
bool IsSavedAsBytes(uint16_t kind) {
  return kind != VT_BSTR && kind != VT_UNKNOWN && kind != VT_VARIANT;
}

// ---- Saving ------------------------------------------------------------------------------------

void WriteText(IStream* stream, std::u16string_view text) {
  // Keeps the count at 0x7FFFFFFF or less, so that it never equals kNone and the size in bytes
  // fits 32 bits.
  if (text.size() > UINT32_MAX / sizeof(char16_t)) throw StatusError{E_INVALIDARG};
  auto count = static_cast<uint32_t>(text.size());
  WriteBytes(stream, &count, sizeof(count));
  WriteBytes(stream, text.data(), text.size() * sizeof(char16_t));
}

// One scalar without its kind, from the union of a variant or from an array.
void WriteScalar(IStream* stream, uint16_t kind, const void* place) {
  VARIANT value = com_detail::BorrowValue(kind, place);
  if (kind == VT_VARIANT) {
    Check(SaveVariant(stream, value));
  } else if (kind == VT_UNKNOWN) {
    Check(SaveObject(stream, value.punkVal, false));
  } else if (kind != VT_BSTR) {
    WriteBytes(stream, place, SizeOfKind(kind));
  } else if (value.bstrVal) {
    // The length comes from SysStringLen, not from the first zero unit, so zeros inside a text are
    // kept.
    WriteText(stream, {value.bstrVal, SysStringLen(value.bstrVal)});
  } else {
    WriteBytes(stream, &kNone, sizeof(kNone));
  }
}

void WriteArray(IStream* stream, uint16_t kind, SAFEARRAY* array) {
  const uint32_t count = array ? SafeArrayCount(array) : kNone;
  WriteBytes(stream, &count, sizeof(count));
  if (!array) return;
  const size_t size = SizeOfKind(kind);
  const auto* place = static_cast<const char*>(SafeArrayAccessData(array));
  if (IsSavedAsBytes(kind)) return WriteBytes(stream, place, size * count);
  // The texts "ab", null and "" take 4 bytes for the array's count, then 8, 4 and 4.
  for (uint32_t i = 0; i < count; ++i, place += size) WriteScalar(stream, kind, place);
}

// ---- Loading -----------------------------------------------------------------------------------

Variant ReadScalar(IStream* stream, uint16_t kind) {
  Variant value;
  if (kind == VT_VARIANT) {
    Check(LoadVariant(stream, value.Out()));
    return value;
  }
  if (kind == VT_UNKNOWN) {
    ComPtr<IUnknown> object;
    Check(LoadObject(stream, IUnknown::kIid, reinterpret_cast<void**>(object.Out())));
    return Variant(object);
  }
  if (kind == VT_BSTR) {
    BString text;
    uint32_t count = ReadCount(stream, sizeof(char16_t));
    // With kNone the text stays null, so a null text does not come back as an empty one.
    if (count != kNone) {
      text = BString::Attach(SysAllocStringLen(nullptr, count));
      if (text.IsNull()) throw std::bad_alloc();
      ReadBytes(stream, text.Get(), size_t{count} * sizeof(char16_t));
    }
    return Variant(std::move(text));
  }
  VARIANT* const number = value.Out();
  number->vt = kind;
  // The members of the union start at the same address, so a 2-byte number needs only its 2 bytes
  // read there.
  ReadBytes(stream, &number->ullVal, SizeOfKind(kind));
  return value;
}

Variant ReadArray(IStream* stream, uint16_t kind) {
  const size_t size = SizeOfKind(kind);
  // The fewest bytes that an element takes in the stream.
  const size_t least = kind == VT_VARIANT ? 2 : kind == VT_BSTR ? 4 : size;
  // An empty variant is its kind alone and a null text its count alone. Ten empty variants fill
  // just 20 bytes; their size in memory would make ReadCount refuse them.
  const uint32_t count = ReadCount(stream, static_cast<uint32_t>(least));
  if (count == kNone) {
    VARIANT none;
    VariantInit(&none);
    none.vt = VT_ARRAY | kind;
    return Variant::Attach(none);
  }
  SAFEARRAY* array = SafeArrayCreateVector(kind, count);
  // Wrapped before the elements are read, so that the array has an owner when a read below throws.
  Variant value = Variant::Array(array);
  if (IsSavedAsBytes(kind)) {
    ReadBytes(stream, SafeArrayAccessData(array), size * count);
    return value;
  }
  for (uint32_t i = 0; i < count; ++i) {
    // One bad element throws and refuses the whole array; none is returned half filled.
    Check(SafeArrayPutElement(array, i, ReadScalar(stream, kind)));
  }
  return value;
}

}  // namespace

HRESULT WriteString(IStream* stream, std::u16string_view text) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] { WriteText(stream, text); });
}

HRESULT ReadString(IStream* stream, String* out) {
  if (!out) return E_POINTER;
  // Cleared first, and filled only after a complete read, so a failure leaves an empty text.
  out->clear();
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    uint32_t count = ReadCount(stream, sizeof(char16_t));
    // A String cannot be null, so the count of a null text is refused here, while ReadScalar
    // accepts it.
    if (count == kNone) throw StatusError{E_FAIL};
    String text(count, 0);
    ReadBytes(stream, text.data(), text.size() * sizeof(char16_t));
    *out = std::move(text);
  });
}

// Without a living OwnClassesAlone on this thread every class passes. The count lets such guards
// nest: the check ends with the last of them.
void OwnClassesAlone::CheckClass(const GUID& clsid) {
  const auto is_it = [&](const PlatformClass& known) { return known.clsid == clsid; };
  if (count_ > 0 && std::ranges::none_of(PlatformClasses(), is_it)) {
    throw StatusError{FailWith(CLASS_E_CLASSNOTAVAILABLE,
                               u"A document holds an object of the class %s, which it may not.",
                               Sentence(GuidToText(clsid)))};
  }
}

HRESULT SaveObject(IStream* stream, IUnknown* object, bool clear_dirty) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    const ValueDepth depth;
    GUID clsid;
    if (!object) return WriteBytes(stream, &clsid, sizeof(clsid));
    ComPtr<IPersistStream> saved = QueryFor<IPersistStream>(object);
    if (!saved) throw StatusError{E_NOINTERFACE};
    // The class is asked for and checked before the first byte is written, so a refused object
    // leaves nothing in the stream.
    Check(saved->GetClassID(&clsid));
    if (clsid.IsZero()) throw StatusError{E_FAIL};  // would read as null
    OwnClassesAlone::CheckClass(clsid);
    WriteBytes(stream, &clsid, sizeof(clsid));
    Check(saved->Save(stream, ToVariantBool(clear_dirty)));
  });
}

HRESULT LoadObject(IStream* stream, const GUID& iid, void** out) {
  return GuardOut(out, [&] {
    if (!stream) return E_INVALIDARG;
    const ValueDepth depth;
    GUID clsid;
    ReadBytes(stream, &clsid, sizeof(clsid));
    if (clsid.IsZero()) return S_OK;
    // Must come before HmCreateInstance, so that no code of a refused class runs.
    OwnClassesAlone::CheckClass(clsid);
    ComPtr<IPersistStream> object;
    Check(HmCreateInstance(clsid, nullptr, kAnyContext, IPersistStream::kIid,
                           reinterpret_cast<void**>(object.Out())));
    // The stream holds no length for the object: what follows is read from where its Load stops.
    Check(object->Load(stream));
    return object->QueryInterface(iid, out);
  });
}

HRESULT SaveVariant(IStream* stream, const VARIANT& value) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    const ValueDepth depth;
    const uint16_t kind = value.vt & ~VT_ARRAY;
    // Compares the whole type, not `kind`: an array flag on VT_EMPTY must not pass as an empty
    // value.
    const bool is_empty = value.vt == VT_EMPTY || value.vt == VT_NULL;
    // By reference, or no kind at all.
    if (!is_empty && (SizeOfKind(kind) == 0 || value.vt == VT_VARIANT)) {
      // A variant directly inside a variant is refused too, but an array of variants passes, since
      // its type also carries VT_ARRAY.
      throw StatusError{E_INVALIDARG};
    }
    WriteBytes(stream, &value.vt, sizeof(value.vt));
    if (value.vt & VT_ARRAY) {
      WriteArray(stream, kind, value.parray);
    } else if (!is_empty) {
      // The address of the union serves for each scalar kind, so WriteScalar treats it like the
      // place of an array element.
      WriteScalar(stream, kind, &value.ullVal);
    }
  });
}

HRESULT LoadVariant(IStream* stream, VARIANT* out) {
  if (!out) return E_POINTER;
  // Overwrites without releasing, so the caller must hand over a variant that owns nothing.
  VariantInit(out);
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    const ValueDepth depth;
    uint16_t type = 0;
    ReadBytes(stream, &type, sizeof(type));
    const uint16_t kind = type & ~VT_ARRAY;
    if (type == VT_EMPTY || type == VT_NULL) {
      out->vt = type;
    } else if (SizeOfKind(kind) == 0 || type == VT_VARIANT) {
      throw StatusError{E_FAIL};
    } else {
      *out = (type & VT_ARRAY ? ReadArray(stream, kind) : ReadScalar(stream, kind)).Detach();
    }
  });
}

int32_t GetDocumentVersion(IStream* stream) {
  constexpr int32_t kNewest = 9;
  ComPtr<IStreamVersion> versioned = QueryFor<IStreamVersion>(stream);
  int32_t version = kNewest;
  // A version that comes with a failed call is ignored in favour of the newest.
  return versioned && Succeeded(versioned->GetVersion(&version)) ? version : kNewest;
}

int16_t HmStreamGetSaveVersion(IStream* stream, std::span<const int16_t> table) {
  // Also keeps `last` from being -1, below the lower bound of the clamp.
  if (table.empty()) return -1;
  int64_t last = static_cast<int64_t>(table.size()) - 1;
  // With three entries, version 1 takes entry 1, version 9 entry 2 and a negative version entry 0.
  return table[static_cast<size_t>(std::clamp<int64_t>(GetDocumentVersion(stream), 0, last))];
}

}  // namespace Vrel
