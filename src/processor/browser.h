// A tree of counted objects, walked a level at a time, and what lists ask of its items.
#pragma once

#include <cstdint>
#include <memory>

#include "processor/interface.h"
#include "processor/string.h"

namespace Processor {

class Browser : public DefineInterface<0x23580210, Interface> {
 public:
  class Iterator {
   public:
    virtual ~Iterator() = default;
    virtual void reset() = 0;
    virtual void next() = 0;
    virtual bool isValid() const = 0;
    virtual CountedPtr<Interface> current() const = 0;
  };

  /// The children of the parent; those of the root for null.
  virtual std::unique_ptr<Iterator> createIterator(Interface* parent) = 0;
};

class Compare : public DefineInterface<0x24F68610, Interface> {
 public:
  virtual bool isEqual(Interface* other) = 0;
};

class CompareTree : public DefineInterface<0x24F0DA10, Compare> {
 public:
  enum Relation : std::uint32_t { unrelated = 0, same = 1, inside = 2 };
  /// How the other item stands to this one.
  virtual std::uint32_t compareTree(Interface* other) = 0;
  bool isEqual(Interface* other) override { return compareTree(other) == same; }
};

class BrowserItem : public DefineInterface<0x1E7B2E10, CompareTree> {
 public:
  virtual CountedPtr<BrowserItem> clone() = 0;
};

class TextInterface : public DefineInterface<0x2DA3DA10, Interface> {
 public:
  /// The text of a list's column; false when the item shows nothing there.
  virtual bool getText(std::uint32_t column, String& out, std::uint32_t options) = 0;
};

class ColorInterface : public DefineInterface<0x20E68610, Interface> {
 public:
  virtual std::uint32_t getColor() = 0;
};

class IconInterface : public DefineInterface<0x18D0AE10, Interface> {
 public:
  virtual std::uint32_t getIcon(std::uint32_t variant) = 0;
  /// An icon laid over the first; 0: none.
  virtual std::uint32_t getStateIcon() = 0;
};

}  // namespace Processor
