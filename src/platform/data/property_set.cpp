#include "platform/data/property_set.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/geoprocessing/values.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

// A name with a hash that is the same for all its spellings.
struct Key {
  explicit Key(const char16_t* text) {
    if (!text) return;
    const char16_t* end = text;
    for (; *end; ++end) {
      // With the bit 0x20 set an ASCII letter is one, large or small. What else falls together
      // then, "@" and "`", is told apart by the comparison.
      uint32_t unit = *end < 0x80 ? *end : ToUpper(*end);
      hash = std::rotl(hash, 5) ^ (unit | 0x20);
    }
    name = {text, static_cast<size_t>(end - text)};
  }
  Key(std::u16string_view known_name, uint32_t known_hash) : name(known_name), hash(known_hash) {}

  std::u16string_view name = u"";  // never without an address
  uint32_t hash = 0;
};

// Puts copies in the place of the objects in a value, also of those in an array.
void CloneObjects(VARIANT* value) {
  const auto clone = [](IUnknown** object) {
    ComPtr<IUnknown> copy;
    Check(CloneObject(*object, copy.Out()));
    ComPtr<IUnknown>::Attach(std::exchange(*object, copy.Detach()));
  };
  if (value->vt == VT_UNKNOWN) return clone(&value->punkVal);
  const bool is_array = (value->vt & (VT_ARRAY | VT_BYREF)) == VT_ARRAY;
  const uint32_t count = is_array ? SafeArrayCount(value->parray) : 0;
  for (uint32_t i = 0; i < count; ++i) {
    void* const data = SafeArrayAccessData(value->parray);
    if (value->vt == (VT_ARRAY | VT_UNKNOWN)) clone(&static_cast<IUnknown**>(data)[i]);
    if (value->vt == (VT_ARRAY | VT_VARIANT)) CloneObjects(&static_cast<VARIANT*>(data)[i]);
  }
}

// Properties lie in one flat list in order of first setting. Their names and the texts among their
// values lie in one block of units, so that a set of ten values takes three allocations, and its
// copy as many.
class CPropertySet final : public ValueObject<CPropertySet, IPropertySet, IXMLSerialize> {
 public:
  static constexpr GUID kClass = kPropertySetClass;

  ~CPropertySet() override {
    for (const Property& property : properties_) Free(property);
  }

  HRESULT Count(int32_t* out) override {
    return HandOut(static_cast<int32_t>(properties_.size()), out);
  }

  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    if (!out) return E_POINTER;
    if (name && !(initials_ & InitialOf(*name))) return E_FAIL;
    size_t at = Find(Key(name));
    if (at == kNowhere) return E_FAIL;
    VARIANT value = ValueAt(at);
    return VariantCopy(out, &value);
  }

  HRESULT GetProperties(VARIANT*) override { return E_NOTIMPL; }

  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    if (!names || !values) return E_POINTER;
    VariantInit(names);
    VariantInit(values);
    return Guard([&] {
      auto count = static_cast<uint32_t>(properties_.size());
      Variant all_names = Variant::Array(SafeArrayCreateVector(VT_BSTR, count));
      Variant all_values = Variant::Array(SafeArrayCreateVector(VT_VARIANT, count));
      auto* name = static_cast<BSTR*>(SafeArrayAccessData(all_names.Get().parray));
      auto* copy = static_cast<VARIANT*>(SafeArrayAccessData(all_values.Get().parray));
      for (size_t i = 0; i < count; ++i) {
        name[i] = BString(NameAt(i)).Detach();
        VARIANT value = ValueAt(i);
        Check(VariantCopy(&copy[i], &value));
      }
      *names = all_names.Detach();
      *values = all_values.Detach();
    });
  }

  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override {
    return Guard([&] { Set(Key(name), value); });
  }

  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override {
    if (IsNothing(names) && IsNothing(values) && HoldsPlainValues()) return Clear(), S_OK;
    return Guard([&] {
      ComPtr<CPropertySet> filled = MakeObject<CPropertySet>();
      filled->Fill(names, values);
      Swap(*filled);
    });
  }

  HRESULT RemoveProperty(const char16_t* name) override {
    size_t at = Find(Key(name));
    if (at == kNowhere) return S_OK;
    Property old = properties_[at];
    properties_.erase(properties_.begin() + static_cast<ptrdiff_t>(at));
    if (!index_.empty()) FillIndex();
    DropText(old.name);
    DropValue(old);
    return S_OK;
  }

  // Other classes' sets can be compared with and copied too.
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override {
    if (!out) return E_POINTER;
    *out = VARIANT_FALSE;
    ComPtr<IPropertySet> set = QueryFor<IPropertySet>(other);
    if (!set || From(other)) return ValueObject::IsEqual(other, out);
    return Guard([&] {
      ComPtr<CPropertySet> copy = MakeObject<CPropertySet>();
      Variant names, values;
      if (Failed(set->GetAllProperties(names.Out(), values.Out()))) return S_OK;
      copy->Fill(names, values);
      return ValueObject::IsEqual(copy->Identity(), out);
    });
  }
  HRESULT Serialize(XmlSerializer* document) override { return document->WriteProperties(this); }
  HRESULT Deserialize(XmlSerializer* document) override {
    return Guard([&] {
      ComPtr<CPropertySet> read = MakeObject<CPropertySet>();
      Check(document->ReadProperties(read.Get()));
      Swap(*read);
    });
  }
  HRESULT Assign(IUnknown* source) override {
    ComPtr<IPropertySet> set = QueryFor<IPropertySet>(source);
    if (!set || From(source)) return ValueObject::Assign(source);
    return Guard([&] {
      ComPtr<CPropertySet> copy = MakeObject<CPropertySet>();
      Variant names, values;
      Check(set->GetAllProperties(names.Out(), values.Out()));
      copy->Fill(names, values);
      return ValueObject::Assign(copy->Identity());
    });
  }

  void CopyFrom(const CPropertySet& other) {
    ComPtr<CPropertySet> copy = MakeObject<CPropertySet>();
    copy->texts_ = other.texts_;
    copy->used_ = other.used_;
    copy->dropped_ = other.dropped_;
    copy->index_ = other.index_;
    copy->initials_ = other.initials_;
    copy->properties_.reserve(other.properties_.size());
    for (Property property : other.properties_) {
      if (OwnsMemory(property.kind)) {
        Variant value;
        VARIANT* const place = value.Out();
        const VARIANT borrowed = Borrow(property);
        Check(VariantCopy(place, &borrowed));
        CloneObjects(place);
        property.bits = value.Detach().ullVal;
      }
      copy->properties_.push_back(property);
    }
    Swap(*copy);
  }
  bool Equals(const CPropertySet& other) const {
    if (properties_.size() != other.properties_.size()) return false;
    for (size_t i = 0; i < properties_.size(); ++i) {
      size_t same = other.Find(Key(NameAt(i), properties_[i].hash));
      if (same == kNowhere || !VariantEqual(ValueAt(i), other.ValueAt(same))) return false;
    }
    return true;
  }
  // Saved: 32-bit count, then for each property its name and its value.
  void SaveContent(IStream* stream) const {
    SaveNumber(stream, static_cast<uint32_t>(properties_.size()));
    for (size_t i = 0; i < properties_.size(); ++i) {
      Check(WriteString(stream, NameAt(i)));
      Check(SaveVariant(stream, ValueAt(i)));
    }
  }
  void LoadContent(IStream* stream) {
    // A wrong count ends with the stream.
    for (auto count = LoadNumber<uint32_t>(stream); count > 0; --count) {
      String name;
      Variant value;
      Check(ReadString(stream, &name));
      Check(LoadVariant(stream, value.Out()));
      Set(Key(name.c_str()), value);
    }
  }
  void Swap(CPropertySet& other) {
    properties_.swap(other.properties_);
    texts_.swap(other.texts_);
    std::swap(used_, other.used_);
    std::swap(dropped_, other.dropped_);
    index_.swap(other.index_);
    std::swap(initials_, other.initials_);
  }

 private:
  // Plain data, so that the list grows by moving bytes. A value is kept as its kind and the eight
  // bytes behind it, not as a VARIANT: one that was just filled member by member and is then copied
  // as a whole costs the processor more time than finding its name.
  struct Property {
    uint64_t bits;  // of a text its place, see below
    uint32_t hash;
    uint32_t name;  // its place
    uint16_t kind;
  };
  static constexpr size_t kNowhere = ~size_t{0};

  // ---- Texts -----------------------------------------------------------------------------------
  //
  // In texts_ a text lies like a BSTR, so that it can be lent out as one: its length in two units,
  // its units, a zero, and one more unit where that makes the next length begin at an even place.
  // The place of a text is that of its first unit; 0 is the null text.

  static std::u16string_view TextIn(const std::vector<char16_t>& texts, uint32_t place) {
    uint32_t length = 0;
    std::memcpy(&length, &texts[place - 2], sizeof(length));
    return {texts.data() + place, length};
  }
  std::u16string_view NameAt(size_t at) const { return TextIn(texts_, properties_[at].name); }

  uint32_t AddText(std::u16string_view text) {
    size_t place = used_ + 2;
    size_t end = place + (text.size() + 2) / 2 * 2;
    if (end > UINT32_MAX) throw std::bad_alloc();
    if (end > texts_.size()) texts_.resize(std::max({kFirstUnits, end, 2 * texts_.size()}));
    auto length = static_cast<uint32_t>(text.size());
    std::memcpy(&texts_[used_], &length, sizeof(length));
    if (length > 0) std::memcpy(&texts_[place], text.data(), length * sizeof(char16_t));
    texts_[place + length] = 0;
    used_ = end;
    return static_cast<uint32_t>(place);
  }
  void DropText(uint32_t place) {
    if (place != 0) dropped_ += 2 + (TextIn(texts_, place).size() + 2) / 2 * 2;
  }
  // Gives the room of dropped texts back once it is more than that of the others.
  void PackTexts() {
    if (dropped_ < kFirstUnits || dropped_ < used_ / 2) return;
    std::vector<char16_t> texts(std::max(kFirstUnits, used_ - dropped_));
    texts.swap(texts_);
    used_ = dropped_ = 0;
    for (Property& property : properties_) {  // all fit, so nothing fails
      property.name = AddText(TextIn(texts, property.name));
      if (property.kind == VT_BSTR && property.bits != 0) {
        property.bits = AddText(TextIn(texts, static_cast<uint32_t>(property.bits)));
      }
    }
  }

  // ---- Values ----------------------------------------------------------------------------------

  static bool OwnsMemory(uint16_t kind) { return kind == VT_UNKNOWN || (kind & VT_ARRAY); }
  static VARIANT Borrow(const Property& property) {
    VARIANT value;
    VariantInit(&value);
    value.vt = property.kind;
    value.ullVal = property.bits;
    return value;
  }
  static void Free(const Property& property) {
    if (!OwnsMemory(property.kind)) return;
    VARIANT value = Borrow(property);
    VariantClear(&value);
  }
  // The value as callers know it, lent out.
  VARIANT ValueAt(size_t at) const {
    VARIANT value = Borrow(properties_[at]);
    if (value.vt == VT_BSTR && value.ullVal != 0) {
      value.bstrVal = const_cast<char16_t*>(texts_.data() + value.ullVal);
    }
    return value;
  }

  // Lets a property hold a copy of the value, whatever it held before.
  void Keep(const VARIANT& value, Property* property) {
    uint64_t bits = value.ullVal;
    if (value.vt == VT_BSTR) {
      bits = value.bstrVal ? AddText({value.bstrVal, SysStringLen(value.bstrVal)}) : 0;
    } else if (OwnsMemory(value.vt) || (value.vt & VT_BYREF)) {
      Variant copy(value);  // of what a reference points to
      if (copy.Kind() != value.vt) return Keep(copy, property);
      bits = copy.Detach().ullVal;
    }
    property->kind = value.vt;
    property->bits = bits;
  }
  // After the property is gone or holds another value.
  void DropValue(const Property& old) {
    if (old.kind == VT_BSTR) DropText(static_cast<uint32_t>(old.bits));
    Guard([&] { PackTexts(); });  // without memory they stay as they are
    Free(old);                    // last: an object that goes may look at this set
  }

  void Set(const Key& key, const VARIANT& value) {
    size_t at = Find(key);
    if (at != kNowhere) {
      Property old = properties_[at];
      Keep(value, &properties_[at]);
      DropValue(old);
      return;
    }
    size_t count = properties_.size();
    if (count == properties_.capacity()) properties_.reserve(count ? 2 * count : kFirstProperties);
    if (count >= kScannedProperties && 2 * (count + 1) > index_.size()) {
      index_ = std::vector<uint32_t>(4 * std::bit_ceil(count + 1));
      FillIndex();
    }
    initials_ |= InitialOf(*key.name.data());
    Property property{0, key.hash, AddText(key.name), VT_EMPTY};
    Keep(value, &property);
    properties_.push_back(property);
    if (!index_.empty()) Enter(count);
  }

  static bool IsNothing(const VARIANT& value) {
    return value.vt == VT_EMPTY || value.vt == VT_NULL;
  }
  bool HoldsPlainValues() const {
    return std::ranges::none_of(properties_, [](const Property& p) { return OwnsMemory(p.kind); });
  }
  // Keeps the memory for the next properties. Only where no value owns any.
  void Clear() {
    properties_.clear();
    index_.clear();
    used_ = dropped_ = 0;
  }

  // Adds the properties of two arrays like those of GetAllProperties, or none for two empty values.
  void Fill(const VARIANT& names, const VARIANT& values) {
    if (IsNothing(names) && IsNothing(values)) return;
    bool are_names = names.vt == (VT_ARRAY | VT_BSTR) || names.vt == (VT_ARRAY | VT_VARIANT);
    bool are_values = (values.vt & (VT_ARRAY | VT_BYREF)) == VT_ARRAY;
    if (!are_names || !are_values || !names.parray || !values.parray ||
        SafeArrayCount(names.parray) != SafeArrayCount(values.parray)) {
      throw StatusError{E_INVALIDARG};
    }
    for (uint32_t i = 0, count = SafeArrayCount(names.parray); i < count; ++i) {
      Variant name, value;
      Check(SafeArrayGetElement(names.parray, i, name.Out()));
      Check(SafeArrayGetElement(values.parray, i, value.Out()));
      if (name.Kind() != VT_BSTR) throw StatusError{E_INVALIDARG};
      Set(Key(name.Get().bstrVal), value);
    }
  }

  // ---- Finding ---------------------------------------------------------------------------------
  //
  // A small set is scanned. A large one has an open hash table of places in properties_, counted
  // from 1; 0 is free.

  // Most names that a request is asked for are not there, and mostly the first letter tells it. A
  // letter beyond ASCII may be another spelling of any one.
  static uint32_t InitialOf(char16_t unit) { return unit < 0x80 ? 1u << unit % 32 : ~0u; }
  size_t Find(const Key& key) const {
    if (index_.empty()) {
      const Property* first = properties_.data();
      const Property* end = first + properties_.size();
      for (const Property* property = first; property != end; ++property) {
        if (HasName(*property, key)) return static_cast<size_t>(property - first);
      }
      return kNowhere;
    }
    for (size_t slot = FirstSlot(key.hash); index_[slot] != 0; slot = NextSlot(slot)) {
      if (HasName(properties_[index_[slot] - 1], key)) return index_[slot] - 1;
    }
    return kNowhere;
  }
  bool HasName(const Property& property, const Key& key) const {
    if (property.hash != key.hash) return false;
    std::u16string_view name = TextIn(texts_, property.name);
    if (name.size() != key.name.size()) return false;
    return std::memcmp(name.data(), key.name.data(), name.size() * sizeof(char16_t)) == 0 ||
           CompareNoCase(name, key.name) == 0;
  }

  size_t FirstSlot(uint32_t hash) const { return (hash * 0x9E3779B1u >> 7) & (index_.size() - 1); }
  size_t NextSlot(size_t slot) const { return (slot + 1) & (index_.size() - 1); }
  void Enter(size_t at) {
    size_t slot = FirstSlot(properties_[at].hash);
    while (index_[slot] != 0) slot = NextSlot(slot);
    index_[slot] = static_cast<uint32_t>(at + 1);
  }
  void FillIndex() {
    std::fill(index_.begin(), index_.end(), 0);
    for (size_t i = 0; i < properties_.size(); ++i) Enter(i);
  }

  static constexpr size_t kScannedProperties = 16;
  // Room for the fifteen values of a usual answer.
  static constexpr size_t kFirstProperties = 16;
  static constexpr size_t kFirstUnits = 376;

  std::vector<Property> properties_;
  std::vector<char16_t> texts_;
  size_t used_ = 0;     // units of texts_
  size_t dropped_ = 0;  // units among them whose text is no longer wanted
  std::vector<uint32_t> index_;
  uint32_t initials_ = 0;  // of all names, also of some that are gone
};

}  // namespace

ComPtr<IPropertySet> NewPropertySet() { return MakeObject<CPropertySet>(); }

static const ClassRows class_rows = {{kPropertySetClass, CreateComponent<CPropertySet>}};

HRESULT CopyPropertySet(IPropertySet* source, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<CPropertySet> copy = MakeObject<CPropertySet>();
    HRESULT hr = copy->Assign(source);
    if (Succeeded(hr)) *out = copy.Detach();
    return hr;
  });
}

HRESULT CloneObject(IUnknown* source, IUnknown** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  if (!source) return S_OK;
  if (ComPtr<IClone> clone = QueryFor<IClone>(source)) return clone->Clone(out);
  return ComPtr<IUnknown>(source).CopyTo(out);
}

bool SameContent(IUnknown* a, IUnknown* b) {
  VARIANT borrowed_a, borrowed_b;
  VariantInit(&borrowed_a);
  VariantInit(&borrowed_b);
  borrowed_a.vt = borrowed_b.vt = VT_UNKNOWN;
  borrowed_a.punkVal = a;
  borrowed_b.punkVal = b;
  return VariantEqual(borrowed_a, borrowed_b);
}

}  // namespace Vrel
