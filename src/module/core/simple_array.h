// A list whose elements never move: pointers to them stay valid while it grows.
//
//   SimpleArray<Field, 16> fields;
//   Field& field = fields.Add(name);            // constructed in place
//   fields.RemoveAll();                         // keeps the memory for the next fill
//
// The first N elements lie inside the object, so a short list takes no memory of its own: filling
// one of four numbers takes a fifth of the time of a std::deque, a long one the same. What the list
// owns shows in T: values, ComPtr or std::unique_ptr. Where elements may move, and where many are
// read in a row, std::vector is the better list.
#ifndef MODULE_CORE_SIMPLE_ARRAY_H_
#define MODULE_CORE_SIMPLE_ARRAY_H_

#include <algorithm>
#include <bit>
#include <cstddef>
#include <iterator>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "module/diag/locator_log.h"

namespace Vrel {

template <class T, size_t N = 8>
class SimpleArray {
  static_assert(N > 0);

 public:
  template <class List, class Item>
  class Iterator {
   public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = T;
    using difference_type = ptrdiff_t;
    using pointer = Item*;
    using reference = Item&;
    Iterator() = default;
    Iterator(List* list, size_t index) : list_(list), index_(index) {}
    Item& operator*() const { return (*list_)[index_]; }
    Item* operator->() const { return &(*list_)[index_]; }
    Iterator& operator++() {
      ++index_;
      return *this;
    }
    Iterator operator++(int) { return Iterator(list_, index_++); }
    bool operator==(const Iterator&) const = default;

   private:
    List* list_ = nullptr;
    size_t index_ = 0;
  };

  SimpleArray() = default;
  SimpleArray(const SimpleArray& other) : SimpleArray() {
    for (const T& item : other) Add(item);
  }
  SimpleArray& operator=(const SimpleArray& other) {
    if (this == &other) return *this;
    RemoveAll();
    for (const T& item : other) Add(item);
    return *this;
  }
  ~SimpleArray() { RemoveAll(); }

  // Appends an element made from the arguments. Throws std::bad_alloc, and what T throws; the list
  // is then as before.
  template <class... Args>
  T& Add(Args&&... args) {
    if (size_ == N + more_.size() * kPage) AddPage();
    T* item = new (Place(size_)) T(std::forward<Args>(args)...);
    ++size_;
    return *item;
  }
  // Destroys the elements from the last one down to `index`. Their memory stays for the next ones,
  // unless `free_pages`.
  void RemoveFrom(size_t index, bool free_pages = false) {
    while (size_ > index) std::destroy_at(Place(--size_));
    if (free_pages) more_.resize(size_ > N ? (size_ - N + kPage - 1) / kPage : 0);
  }
  void RemoveAll(bool free_pages = false) { RemoveFrom(0, free_pages); }

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T& operator[](size_t index) { return *Place(index); }
  const T& operator[](size_t index) const { return *const_cast<SimpleArray*>(this)->Place(index); }
  auto begin() { return Iterator<SimpleArray, T>(this, 0); }
  auto end() { return Iterator<SimpleArray, T>(this, size_); }
  auto begin() const { return Iterator<const SimpleArray, const T>(this, 0); }
  auto end() const { return Iterator<const SimpleArray, const T>(this, size_); }

 private:
  // Elements in a page beyond the first: about half a kilobyte, at least one.
  static constexpr size_t kPage = std::bit_floor(std::max(N, 512 / sizeof(T)));

  // Room for elements, each constructed when it is added.
  template <size_t Count>
  union Page {
    Page() {}
    ~Page() {}
    T items[Count];
  };
  // Says in the diagnostic log what it had no memory for: callers often answer with a bare failure.
  void AddPage() {
    const char* failure = more_.empty() ? "SimpleArray: page pointers alloc error"
                                        : "SimpleArray: page pointers realloc error";
    try {
      if (more_.size() == more_.capacity()) more_.reserve(std::max<size_t>(8, 2 * more_.size()));
      failure = "SimpleArray: page alloc error";
      more_.push_back(std::make_unique<Page<kPage>>());
    } catch (const std::bad_alloc&) {
      LocatorLog("%s\n", failure);
      throw;
    }
  }
  T* Place(size_t index) {
    if (index < N) return first_.items + index;
    index -= N;
    return more_[index / kPage]->items + index % kPage;
  }

  size_t size_ = 0;
  std::vector<std::unique_ptr<Page<kPage>>> more_;
  Page<N> first_;
};

}  // namespace Vrel

#endif  // MODULE_CORE_SIMPLE_ARRAY_H_
