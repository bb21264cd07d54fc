// Settings of a locator that are read often: typed values that a property set backs.
//
//   CachedPropertySet properties;
//   CachedProperty<int32_t> minimum_score(&properties, u"MinimumMatchScore", 90);
//   CachedProperty<String> units(&properties, u"SideOffsetUnits", u"Feet");
//   properties.Attach(set);
//   if (score < minimum_score.Get()) …                          // read from the set once
//   if (HRESULT hr = minimum_score.Set(85); Failed(hr)) return hr;      // into the set, too
//   if (properties.IsChanged()) …
//
// What is written into the set itself, past this class, counts only for values that were not read
// yet.
// Threads: many may call Get at a time, without a lock; a thread that changes anything must be the
// only one.
#ifndef MODULE_VALUES_CACHED_PROPERTIES_H_
#define MODULE_VALUES_CACHED_PROPERTIES_H_

#include <atomic>
#include <vector>

#include "module/values/properties.h"
#include "platform/data/property_set.h"

namespace Vrel {

class CachedPropertyBase;

class CachedPropertySet {
 public:
  CachedPropertySet() = default;
  CachedPropertySet(const CachedPropertySet&) = delete;
  CachedPropertySet& operator=(const CachedPropertySet&) = delete;

  // Takes a new set, or none; every property has its default again until it is read.
  void Attach(ComPtr<IPropertySet> set);
  IPropertySet* Get() const { return set_.Get(); }  // null at first

  // Does nothing when the property has that value already, else marks the set as changed and has
  // the cached property of that name read again. E_INVALIDARG without a set.
  HRESULT SetProperty(const char16_t* name, const Variant& value);

  // Null when there is none of exactly that name.
  const CachedPropertyBase* Find(std::u16string_view name) const;

  // Since the last ClearChanged.
  bool IsChanged() const { return !changes_.empty(); }
  const StringArray& changes() const { return changes_; }  // the names, each once
  void ClearChanged() { changes_.clear(); }

 private:
  friend CachedPropertyBase;
  ComPtr<IPropertySet> set_;
  StringArray changes_;
  std::vector<CachedPropertyBase*> properties_;  // each adds and removes itself
};

class CachedPropertyBase {
 public:
  CachedPropertyBase(const CachedPropertyBase&) = delete;
  CachedPropertyBase& operator=(const CachedPropertyBase&) = delete;
  const String& Name() const { return name_; }
  virtual Variant Value() const = 0;

 protected:
  CachedPropertyBase(CachedPropertySet* owner, std::u16string_view name);
  ~CachedPropertyBase();

  enum State : uint8_t { kStale, kFilling, kRead };
  CachedPropertySet* owner_;
  String name_;
  mutable std::atomic<State> state_ = kStale;

 private:
  friend CachedPropertySet;
  virtual void Reset() = 0;
};

// T is bool, int32_t, double or String.
template <class T>
class CachedProperty final : public CachedPropertyBase {
 public:
  // The owner outlives the property.
  CachedProperty(CachedPropertySet* owner, std::u16string_view name, T default_value)
      : CachedPropertyBase(owner, name), default_(std::move(default_value)), value_(default_) {}

  // The property, converted by the rules of properties.h. While the set has none, or a list, the
  // last value counts, and the next call looks again.
  T Get() const {
    if (state_.load(std::memory_order_acquire) == kRead) return value_;
    T value{};
    if (Failed(Read(&value))) return value_;
    // Several threads may read the same value at once: only the first one stores it.
    State stale = kStale;
    if (state_.compare_exchange_strong(stale, kFilling, std::memory_order_acquire)) {
      value_ = value;
      state_.store(kRead, std::memory_order_release);
    }
    return value;
  }

  Variant Value() const override { return Variant(Get()); }

  // Into the set as well, when there is one. A failure changes nothing.
  HRESULT Set(const T& value) {
    if (state_ == kRead && value_ == value) return S_OK;
    if (owner_->Get()) {
      HRESULT hr = owner_->SetProperty(name_.c_str(), Variant(value));
      if (Failed(hr)) return hr;
    }
    value_ = value;
    state_ = kRead;
    return S_OK;
  }

 private:
  void Reset() override { value_ = default_; }

  HRESULT Read(T* out) const {
    IPropertySet* set = owner_->Get();
    if constexpr (std::is_same_v<T, bool>) return GetPropertyAsBool(set, name_.c_str(), out);
    if constexpr (std::is_same_v<T, int32_t>) return GetPropertyAsLong(set, name_.c_str(), out);
    if constexpr (std::is_same_v<T, double>) return GetPropertyAsDouble(set, name_.c_str(), out);
    if constexpr (std::is_same_v<T, String>) return GetPropertyAsString(set, name_.c_str(), out);
  }

  const T default_;
  mutable T value_;
};

}  // namespace Vrel

#endif  // MODULE_VALUES_CACHED_PROPERTIES_H_
