// What browsers list: handles of things, and the way through the children of one.
#pragma once

#include <cstdint>

#include "platform/toolkit/fx_object.h"
#include "processor/ref_object.h"

class FXQBrowserItem;
using FXQBrowserItemPtr = Processor::CountedPtr<FXQBrowserItem>;

/// Never changes, so that browsers, views and messages share it. Several handles may stand for the same thing.
/// A message carries it as FXQBrowserItem*; FXQBrowserItemPtr::share() keeps it.
class FXQBrowserItem : public FXObject, public Processor::RefObject {
  FXDECLARE(FXQBrowserItem)

 public:
  enum Relation : std::uint32_t { unrelated = 0, same = 1, inside = 2 };

  /// How the other one stands to this: inside when it lies anywhere below.
  virtual Relation compare(const FXQBrowserItem& other) const { return &other == this ? same : unrelated; }
  /// False for null.
  bool equals(const FXQBrowserItem* other) const { return other && compare(*other) == same; }

  virtual std::uint32_t getKind() const { return 0; }
  /// False when there can't be any.
  virtual bool hasChildren() const { return false; }
  /// Null above everything.
  virtual FXQBrowserItemPtr getParent() const { return nullptr; }
  /// The browser is about to be asked about it again, and what is kept of it may be old.
  virtual void refresh() {}

  // For whoever lists the item: what it was made from, and what goes with it.
  std::uint64_t origin = 0, data = 0;
};

/// Whether both are null or stand for the same thing.
inline bool fxSameItem(const FXQBrowserItem* a, const FXQBrowserItem* b) { return a ? a->equals(b) : !b; }

struct FXQIterator {
  /// A place in a row of things.
  class iterator {
   public:
    virtual ~iterator() = default;
    virtual void next() = 0;
    /// False behind the last one.
    virtual bool valid() const = 0;
  };
};

/// Walks the children of an item. A derived iterator knows the place: its begin() and next() move it, and then call
/// these.
class FXQBrowserIterator : public FXQIterator::iterator {
 public:
  /// Moves to the first child. Whether there is one.
  virtual bool begin() {
    current_ = nullptr;
    return valid();
  }
  void next() override { current_ = nullptr; }
  bool valid() const override { return ownValid(); }
  /// The child at this place; only while valid().
  const FXQBrowserItemPtr& current() {
    if (!current_) current_ = loadCurrent();
    return current_;
  }

 protected:
  /// Whether there is a child at the place.
  virtual bool ownValid() const = 0;
  /// Makes it. Each is asked for once.
  virtual FXQBrowserItemPtr loadCurrent() const = 0;

 private:
  FXQBrowserItemPtr current_;
};
