// The iterators that views hand out.
#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace kel {

/// A fresh one stands on the first element. It is walked once.
template <class T>
class basic_iterator {
 public:
  virtual ~basic_iterator() = default;

  virtual bool isValid() = 0;
  virtual void next() = 0;
  /// Empty when the iterator isn't valid.
  virtual std::shared_ptr<T> current() = 0;
};

template <class T>
using IteratorPtr = std::shared_ptr<basic_iterator<T>>;

/// Walks views that are there already.
template <class T>
class ListIterator final : public basic_iterator<T> {
 public:
  explicit ListIterator(std::vector<std::shared_ptr<T>> elements) : elements_(std::move(elements)) {}

  bool isValid() override { return position_ < elements_.size(); }
  void next() override { ++position_; }
  std::shared_ptr<T> current() override { return isValid() ? elements_[position_] : nullptr; }

 private:
  std::vector<std::shared_ptr<T>> elements_;
  std::size_t position_ = 0;
};

template <class T>
IteratorPtr<T> iterate(std::vector<std::shared_ptr<T>> elements) {
  return std::make_shared<ListIterator<T>>(std::move(elements));
}

/// For loops: what the iterator still has, without empty elements. No iterator has none.
template <class T>
std::vector<std::shared_ptr<T>> all(const IteratorPtr<T>& iterator) {
  std::vector<std::shared_ptr<T>> elements;
  for (; iterator && iterator->isValid(); iterator->next()) {
    if (auto element = iterator->current()) elements.push_back(std::move(element));
  }
  return elements;
}

template <class T, class Predicate>
std::shared_ptr<T> findFirst(const IteratorPtr<T>& iterator, Predicate matches) {
  for (; iterator && iterator->isValid(); iterator->next()) {
    if (auto element = iterator->current(); element && matches(element)) return element;
  }
  return nullptr;
}

}  // namespace kel
