// What browsers list: handles of things, and the way through the children of one.
#pragma once

#include <cstdint>

#include "processor/ref_object.h"

class FXQBrowserItem;
using FXQBrowserItemPtr = Processor::CountedPtr<FXQBrowserItem>;

/// Never changes, so that browsers, views and messages share it. Several handles may stand for the same thing.
/// A message carries it as FXQBrowserItem*; FXQBrowserItemPtr::share() keeps it.
class FXQBrowserItem : public Processor::RefObject {
 public:
  enum Relation : std::uint32_t { unrelated = 0, same = 1, inside = 2 };

  /// How the other one stands to this: inside when it lies anywhere below.
  virtual Relation compare(const FXQBrowserItem& other) const { return &other == this ? same : unrelated; }
  /// False for null.
  bool equals(const FXQBrowserItem* other) const { return other && compare(*other) == same; }

  virtual std::uint32_t getKind() const { return 0; }
  /// False when there can't be any; the browser doesn't ask then.
  virtual bool hasChildren() const { return false; }
  /// Null above everything.
  virtual FXQBrowserItemPtr getParent() const { return nullptr; }
};

/// Whether both are null or stand for the same thing.
inline bool fxSameItem(const FXQBrowserItem* a, const FXQBrowserItem* b) { return a ? a->equals(b) : !b; }

/// Walks the children of an item.
class FXQBrowserIterator {
 public:
  virtual ~FXQBrowserIterator() = default;

  /// Moves to the first child. Whether there is one.
  virtual bool begin() = 0;
  virtual void next() = 0;
  virtual bool valid() const = 0;
  /// The child at this place; only while valid().
  virtual FXQBrowserItemPtr current() const = 0;
};
