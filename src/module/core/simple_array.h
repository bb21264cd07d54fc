// A list whose elements never move: pointers to them stay valid while it grows.
//
//   SimpleArray<Field, 16> fields;
//   Field& field = fields.Add(name);            // constructed in place
//   fields.RemoveAll();                         // keeps the memory for the next fill
//
// The first N elements lie inside the object, so short lists take no memory of their own. What the
// list owns shows in T: values, ComPtr or std::unique_ptr. Where elements may move, and where they
// are many and short, std::vector is the better list.
#ifndef MODULE_CORE_SIMPLE_ARRAY_H_
#define MODULE_CORE_SIMPLE_ARRAY_H_

#include <cstddef>
#include <iterator>
#include <memory>
#include <utility>
#include <vector>

template <class T, size_t N = 8>
class SimpleArray {
  static_assert(N > 0 && (N & (N - 1)) == 0, "page and place are a shift and a mask");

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
  SimpleArray(const SimpleArray& other) {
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
    if (size_ == (more_.size() + 1) * N) more_.push_back(std::make_unique<Page>());
    T* item = new (Place(size_)) T(std::forward<Args>(args)...);
    ++size_;
    return *item;
  }
  // Destroys the elements from the last one down to `index`. Their memory stays for the next ones,
  // unless `free_pages`.
  void RemoveFrom(size_t index, bool free_pages = false) {
    while (size_ > index) std::destroy_at(Place(--size_));
    if (free_pages) more_.resize(size_ > N ? (size_ - 1) / N : 0);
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
  // Room for N elements, each constructed when it is added.
  union Page {
    Page() {}
    ~Page() {}
    T items[N];
  };
  T* Place(size_t index) { return (index < N ? first_ : *more_[index / N - 1]).items + index % N; }

  size_t size_ = 0;
  std::vector<std::unique_ptr<Page>> more_;
  Page first_;
};

#endif  // MODULE_CORE_SIMPLE_ARRAY_H_
