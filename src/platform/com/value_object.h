// The base of classes that are copied, compared and saved by content: property sets, arrays,
// fields, names, geometries.
//
//   class CCodes final : public ValueObject<CCodes, ICodes> {
//    public:
//     static constexpr GUID kClass = kCodesClass;
//     void CopyFrom(const CCodes& other);          // a deep copy
//     bool Equals(const CCodes& other) const;
//     void SaveContent(IStream* stream) const;
//     void LoadContent(IStream* stream);           // only ever called on a new object
//     void Swap(CCodes& other);                    // optional: spares Load a copy
//   };
//
// The four functions may throw; Check and StatusError of com_object.h serve them. SaveContent and
// LoadContent may also return an HRESULT. The saved form is private to the layer; it begins with a
// version byte.
#ifndef PLATFORM_COM_VALUE_OBJECT_H_
#define PLATFORM_COM_VALUE_OBJECT_H_

#include <bit>

#include "platform/com/com_object.h"
#include "platform/core/text.h"

namespace Vrel {

static_assert(std::endian::native == std::endian::little,
              "numbers are saved as they lie in memory");

// The counterpart of HandOut: what a member does that is given a value, an object or a text.
template <class T>
HRESULT TakeIn(std::type_identity_t<T> value, T* place) {
  *place = std::move(value);
  return S_OK;
}
template <class T>
HRESULT TakeIn(T* object, ComPtr<T>* place) {
  return TakeIn(ComPtr<T>(object), place);
}
inline HRESULT TakeIn(const char16_t* text, String* place) {
  return Guard([&] { *place = ViewOf(text); });
}

// One number, or an identifier, to a stream and back; a stream that ends within it is E_FAIL.
template <class T>
void SaveNumber(IStream* stream, const T& value) {
  static_assert(std::is_arithmetic_v<T> || std::is_same_v<T, GUID>);
  Check(stream->Write(&value, sizeof(value), nullptr));
}
template <class T>
T LoadNumber(IStream* stream) {
  static_assert(std::is_arithmetic_v<T> || std::is_same_v<T, GUID>);
  T value{};
  uint32_t read = 0;
  Check(stream->Read(&value, sizeof(value), &read));
  if (read != sizeof(value)) throw StatusError{E_FAIL};
  return value;
}

// For GetSizeMax of objects that are saved each time. Found by saving, so it is exact.
inline HRESULT GetSavedSize(IPersistStream& object, uint64_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  const ComPtr<IStream> stream = NewMemoryStream();
  if (!stream) return E_OUTOFMEMORY;
  const HRESULT hr = object.Save(stream.Get(), VARIANT_FALSE);
  return Failed(hr) ? hr : stream->GetSize(out);
}

// Values nest (a set in an array in a set) and come from outside. Beyond this depth copying, comparing and
// saving fail instead of using up the stack; loading ends at the same depth. A saved object counts three times: as
// an object, by its own members, and as the value that holds it.
class ValueDepth {
 public:
  ValueDepth() {
    if (depth_ == kDeepest) throw StatusError{E_FAIL};
    ++depth_;
  }
  ~ValueDepth() { --depth_; }
  ValueDepth(const ValueDepth&) = delete;
  ValueDepth& operator=(const ValueDepth&) = delete;

 private:
  static constexpr int kDeepest = 96;
  static inline thread_local int depth_ = 0;
};

template <class Self, class Face, class... MoreFaces>
class ValueObject : public ComObject<Face, MoreFaces..., IClone, IPersistStream> {
 public:
  // The object when it is of this very class, else null. Borrowed, like the argument.
  static Self* From(IUnknown* object) { return dynamic_cast<Self*>(QueryFor<Face>(object).Get()); }

  HRESULT Clone(IUnknown** out) override {
    return GuardOut(out, [&] {
      ValueDepth depth;
      ComPtr<Self> copy = MakeObject<Self>();
      copy->CopyFrom(self());
      *out = copy.Detach()->Identity();
    });
  }
  HRESULT Assign(IUnknown* source) override {
    const Self* other = From(source);
    if (!other) return E_INVALIDARG;
    return Guard([&] {
      ValueDepth depth;
      if (other != &self()) self().CopyFrom(*other);
    });
  }
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override {
    return GuardOut(out, [&] {
      ValueDepth depth;
      const Self* object = From(other);
      if (object && (object == &self() || self().Equals(*object))) *out = VARIANT_TRUE;
    });
  }
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = ToVariantBool(other && IsSameObject(this->Identity(), other));
    return S_OK;
  }

  HRESULT GetClassID(GUID* out) override {
    if (!out) return E_POINTER;
    *out = Self::kClass;
    return S_OK;
  }
  HRESULT IsDirty() override { return S_OK; }
  HRESULT Save(IStream* stream, VARIANT_BOOL) override {
    if (!stream) return E_INVALIDARG;
    return Guard([&] {
      ValueDepth depth;
      SaveNumber(stream, kVersion);
      return self().SaveContent(stream);
    });
  }
  // A failure leaves the object as it was.
  HRESULT Load(IStream* stream) override {
    if (!stream) return E_INVALIDARG;
    return Guard([&] {
      ValueDepth depth;
      if (LoadNumber<uint8_t>(stream) != kVersion) throw StatusError{E_FAIL};
      ComPtr<Self> loaded = MakeObject<Self>();
      if constexpr (std::is_void_v<decltype(loaded->LoadContent(stream))>) {
        loaded->LoadContent(stream);
      } else {
        Check(loaded->LoadContent(stream));
      }
      if constexpr (requires { loaded->Swap(self()); }) {
        loaded->Swap(self());
      } else {
        self().CopyFrom(*loaded);
      }
    });
  }
  HRESULT GetSizeMax(uint64_t* out) override { return GetSavedSize(*this, out); }

 private:
  static constexpr uint8_t kVersion = 1;
  Self& self() { return static_cast<Self&>(*this); }
};

}  // namespace Vrel

#endif  // PLATFORM_COM_VALUE_OBJECT_H_
