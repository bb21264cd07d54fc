/*
 * Implements the list and holder objects that can stand in a property set. The object array, the
 * class identifier and the byte block build on ValueObject and supply it with copying, comparison
 * and a stream form; the text and code lists are plain component objects without these. Interface
 * methods report status codes and put allocating work inside Guard, while the copy, save and load
 * functions throw through Check. The table at the end ties each class identifier to the function
 * that creates its object.
 */
#include "platform/data/arrays.h"

#include <algorithm>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/geoprocessing/values.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

// What all lists have in common: a count, and elements by index.
template <class Item>
bool HasIndex(const std::vector<Item>& items, int32_t index) {
  // With 3 items the indexes 0 to 2 pass; an index equal to the size is refused.
  return index >= 0 && static_cast<size_t>(index) < items.size();
}
template <class Item>
HRESULT GiveCount(const std::vector<Item>& items, int32_t* out) {
  // HandOut refuses a null `out`, so the Count methods need no test of their own.
  return HandOut(static_cast<int32_t>(items.size()), out);
}

class CArray final : public ValueObject<CArray, IArray, IArrayReplace> {
 public:
  static constexpr GUID kClass = kArrayClass;

  HRESULT Count(int32_t* out) override { return GiveCount(items_, out); }
  // `*out` is cleared before the index is looked at, so a refused call leaves null and not an old
  // pointer.
  HRESULT Element(int32_t index, IUnknown** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return HasIndex(items_, index) ? items_[index].CopyTo(out) : E_INVALIDARG;
  }
  HRESULT Add(IUnknown* item) override {
    return Guard([&] { items_.emplace_back(item); });
  }
  HRESULT Remove(int32_t index) override {
    if (!HasIndex(items_, index)) return E_INVALIDARG;
    ComPtr<IUnknown> old = std::move(items_[index]);  // goes last: it may look at this array
    items_.erase(items_.begin() + index);
    return S_OK;
  }
  HRESULT RemoveAll() override {
    // The list is already empty when `old` lets go of the objects at the end, so one that calls
    // back while it is released finds a consistent array.
    std::vector<ComPtr<IUnknown>> old;
    old.swap(items_);
    return S_OK;
  }
  HRESULT Replace(int32_t index, IUnknown* item) override {
    // Replace cannot append: an index equal to the count is refused.
    if (!HasIndex(items_, index)) return E_INVALIDARG;
    items_[index] = ComPtr<IUnknown>(item);
    return S_OK;
  }

  void CopyFrom(const CArray& other) {
    // The clones are gathered aside and swapped in once all have succeeded; if one fails, Check
    // throws and this array keeps its old items. Each place is cloned by itself, so an object that
    // stands in the list twice is cloned twice.
    std::vector<ComPtr<IUnknown>> copies(other.items_.size());
    for (size_t i = 0; i < copies.size(); ++i) {
      Check(CloneObject(other.items_[i].Get(), copies[i].Out()));
    }
    items_.swap(copies);
  }
  bool Equals(const CArray& other) const {
    // The form with both ends also compares lengths, so lists of 2 and 3 items differ without
    // reading past the shorter one. Order counts.
    return std::equal(items_.begin(), items_.end(), other.items_.begin(), other.items_.end(),
                      [](auto& a, auto& b) { return SameContent(a.Get(), b.Get()); });
  }
  // Saved: 32-bit count, then the objects.
  void SaveContent(IStream* stream) const {
    SaveNumber(stream, static_cast<uint32_t>(items_.size()));
    for (const ComPtr<IUnknown>& item : items_) Check(SaveObject(stream, item.Get(), false));
  }
  // Appends to what is there, so it expects an empty array. A failure throws and leaves the items
  // read so far.
  void LoadContent(IStream* stream) {
    // A wrong count ends with the stream.
    for (auto count = LoadNumber<uint32_t>(stream); count > 0; --count) {
      items_.emplace_back();
      // Asks for IUnknown because the list takes objects of any kind.
      Check(LoadObject(stream, IUnknown::kIid, reinterpret_cast<void**>(items_.back().Out())));
    }
  }
  void Swap(CArray& other) { items_.swap(other.items_); }

 private:
  std::vector<ComPtr<IUnknown>> items_;
};

class CStringList final : public ComObject<IStringList> {
 public:
  HRESULT Count(int32_t* out) override { return GiveCount(texts_, out); }
  HRESULT Element(int32_t index, BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    // HandOut makes a copy, so the caller owns the BSTR and has to free it.
    return HasIndex(texts_, index) ? HandOut(texts_[index], out) : E_INVALIDARG;
  }
  HRESULT Add(const char16_t* text) override {
    return Guard([&] { texts_.emplace_back(ViewOf(text)); });
  }
  HRESULT RemoveAll() override {
    texts_.clear();
    return S_OK;
  }

 private:
  StringArray texts_;
};

class CCodeList final : public ComObject<ICodeList> {
 public:
  HRESULT Count(int32_t* out) override { return GiveCount(codes_, out); }
  // A bad index leaves 0 in `*out` along with the error.
  HRESULT Element(int32_t index, int32_t* out) override {
    if (!out) return E_POINTER;
    *out = 0;
    if (!HasIndex(codes_, index)) return E_INVALIDARG;
    *out = codes_[index];
    return S_OK;
  }
  HRESULT Add(int32_t code) override {
    return Guard([&] { codes_.push_back(code); });
  }

 private:
  std::vector<int32_t> codes_;
};

class CClassIdentifier final
    : public ValueObject<CClassIdentifier, IClassIdentifier, IXMLSerialize> {
 public:
  static constexpr GUID kClass = kClassIdentifierClass;

  CClassIdentifier() = default;
  explicit CClassIdentifier(const GUID& clsid) : clsid_(clsid) {}

  HRESULT Put(const GUID& clsid) override { return TakeIn(clsid, &clsid_); }
  HRESULT Get(GUID* out) override { return HandOut(clsid_, out); }

  HRESULT Serialize(XmlSerializer* document) override {
    // In XML the identifier is written as text; SaveContent below writes the GUID itself.
    return Guard([&] { return document->WriteText(u"CLSID", GuidToText(clsid_)); });
  }
  HRESULT Deserialize(XmlSerializer* document) override {
    return Guard([&] {
      String text;
      GUID clsid;
      Check(document->ReadText(u"CLSID", &text));
      // Parsed into a local first, so a text that is no identifier leaves the old value in place.
      if (!GuidFromText(text, &clsid)) return E_FAIL;
      clsid_ = clsid;
      return S_OK;
    });
  }

  void CopyFrom(const CClassIdentifier& other) { clsid_ = other.clsid_; }
  bool Equals(const CClassIdentifier& other) const { return clsid_ == other.clsid_; }
  void SaveContent(IStream* stream) const { SaveNumber(stream, clsid_); }
  // Must read the same type that SaveContent writes, or whatever follows in the stream is misread.
  void LoadContent(IStream* stream) { clsid_ = LoadNumber<GUID>(stream); }

 private:
  void* QueryMore(const GUID& iid) override {
    // The cast picks the interface part of the object. A bare `this` would become the address of
    // the whole object, which need not be the same with several bases.
    return iid == IClassIdentifier::kSecondIid ? static_cast<IClassIdentifier*>(this) : nullptr;
  }

  GUID clsid_;
};

class CMemoryBlob final : public ValueObject<CMemoryBlob, IMemoryBlob> {
 public:
  static constexpr GUID kClass = kMemoryBlobClass;

  HRESULT PutBytes(const void* bytes, uint32_t count) override {
    // Null is fine with a count of 0 and empties the blob.
    if (!bytes && count > 0) return E_INVALIDARG;
    return Guard([&] {
      auto* begin = static_cast<const uint8_t*>(bytes);
      std::vector<uint8_t> copy(begin, begin + count);  // `bytes` may be this blob's own
      // The swap comes after the copy, so running out of memory keeps the old bytes.
      bytes_.swap(copy);
    });
  }
  HRESULT GetBytes(const uint8_t** bytes, uint32_t* count) override {
    if (!bytes || !count) return E_POINTER;
    *bytes = bytes_.empty() ? nullptr : bytes_.data();
    *count = static_cast<uint32_t>(bytes_.size());
    return S_OK;
  }

  void CopyFrom(const CMemoryBlob& other) { bytes_ = other.bytes_; }
  bool Equals(const CMemoryBlob& other) const { return bytes_ == other.bytes_; }
  // Saved: 32-bit count, then the bytes.
  void SaveContent(IStream* stream) const {
    auto count = static_cast<uint32_t>(bytes_.size());
    SaveNumber(stream, count);
    Check(stream->Write(bytes_.data(), count, nullptr));
  }
  // Continues after the bytes already held, so it expects an empty blob.
  void LoadContent(IStream* stream) {
    auto count = LoadNumber<uint32_t>(stream);
    while (bytes_.size() < count) {  // in pieces: a wrong count must not take memory for nothing
      size_t have = bytes_.size();
      // At most 1 MiB at a time: a count of 2,500,000 is read as 1,048,576, again 1,048,576, then
      // 402,848.
      auto piece = static_cast<uint32_t>(std::min<size_t>(count - have, 1 << 20));
      bytes_.resize(have + piece);
      uint32_t read = 0;
      Check(stream->Read(bytes_.data() + have, piece, &read));
      // A stream may report success and yet deliver fewer bytes at its end, so the number read is
      // compared as well.
      if (read != piece) throw StatusError{E_FAIL};
    }
  }
  void Swap(CMemoryBlob& other) { bytes_.swap(other.bytes_); }

 private:
  std::vector<uint8_t> bytes_;
};

}  // namespace

ComPtr<IArray> NewArray() { return MakeObject<CArray>(); }
ComPtr<IClassIdentifier> NewClassIdentifier(const GUID& clsid) {
  return MakeObject<CClassIdentifier>(clsid);
}
ComPtr<IMemoryBlob> NewMemoryBlob(const void* bytes, uint32_t count) {
  ComPtr<CMemoryBlob> blob = MakeObject<CMemoryBlob>();
  // Any refusal by PutBytes comes out as std::bad_alloc. Null with a count of 0 passes and gives
  // an empty blob.
  if (Failed(blob->PutBytes(bytes, count))) throw std::bad_alloc();
  return blob;
}

// A class added above needs a row here to be created by identifier. For the ValueObject classes it
// is the same identifier as their kClass.
static const ClassRows class_rows = {{kArrayClass, CreateComponent<CArray>},
                                     {kStringListClass, CreateComponent<CStringList>},
                                     {kCodeListClass, CreateComponent<CCodeList>},
                                     {kClassIdentifierClass, CreateComponent<CClassIdentifier>},
                                     {kMemoryBlobClass, CreateComponent<CMemoryBlob>}};

}  // namespace Vrel
