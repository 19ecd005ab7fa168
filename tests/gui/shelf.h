// A browser over things on a shelf, and an icon list with columns for them: what they are and how many there are.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "gui/views/fxq_icon_list.h"

// Shows a vector of things, first as a browser, then as an icon list on top of it. Shelf makes
// items on demand from a place in the vector, and each item has its own copy of the thing, so
// changes of things show only in items made later. ShelfList creates its Shelf and wraps the items
// in ShelfListItem, which fills the columns for kind and count.
struct Thing {
  Common::WString name, kind;
  int count = 1;
  const char* icon = "partition";
};

class ShelfItem : public FXQBrowserItem {
 public:
  explicit ShelfItem(const Thing& thing, std::size_t place) : thing(thing), place(place) {}
  Relation compare(const FXQBrowserItem& other) const override {
    // The place decides, so two things with the same name stay different. Both items must be
    // ShelfItems, as the cast doesn't check.
    return static_cast<const ShelfItem&>(other).place == place ? same : unrelated;
  }
  const Thing thing;
  const std::size_t place;
};

class Shelf : public FXQBrowser {
 public:
  explicit Shelf(std::vector<Thing> shown) : things(std::move(shown)) { setRoot(Processor::makeCounted<Top>()); }

  FXQBrowserItemPtr item(std::size_t place) const { return Processor::makeCounted<ShelfItem>(things[place], place); }
  // For items from the vector alone: the root is a Top, which has no thing, and null isn't caught.
  static const Thing& thingOf(const FXQBrowserItem* item) { return static_cast<const ShelfItem*>(item)->thing; }

  std::unique_ptr<FXQBrowserIterator> createIterator(FXQBrowserItem*) override {
    return std::make_unique<Things>(*this);
  }
  Common::WString getItemName(const FXQBrowserItem* item) const override { return thingOf(item).name; }
  Common::WString getItemText(const FXQBrowserItem* item) const override { return thingOf(item).name; }
  FXIcon* getItemIcon(const FXQBrowserItem* item, unsigned size) const override {
    static constexpr std::array sizes = {"", "_32", "_48"};
    // The size is an index from 0 to 2 and isn't checked: with 2, "partition" becomes
    // "partition_48".
    return FXApp::instance()->loadIcon(std::string(thingOf(item).icon) + sizes[size]);
  }

  std::vector<Thing> things;

 private:
  struct Top : FXQBrowserItem {
    bool hasChildren() const override { return true; }
  };
  struct Things : FXQBrowserIterator {
    explicit Things(const Shelf& shelf) : shelf(shelf) {}
    void next() override {
      // The place moves first, so that the base class already meets the new item.
      ++place;
      FXQBrowserIterator::next();
    }
    bool ownValid() const override { return place < shelf.things.size(); }
    FXQBrowserItemPtr loadCurrent() const override { return shelf.item(place); }
    // A reference, so the shelf must outlive its iterators.
    const Shelf& shelf;
    std::size_t place = 0;
  };
};

class ShelfListItem : public FXQIconItem {
 public:
  using FXQIconItem::FXQIconItem;
  void itemChanged() override {
    const Thing& thing = Shelf::thingOf(getItem());
    // The columns 1 and 2 are kind and count in ShelfList::Column.
    setText(1, thing.kind);
    setText(2, Common::fromUtf8(std::to_string(thing.count)));
  }
};

class ShelfList : public FXQIconList {
 public:
  enum Column : std::uint32_t { kind = 1, count = 2 };

  ShelfList(FXComposite* parent, std::vector<Thing> things, std::uint32_t options, std::uint32_t listOptions = 0)
      : FXQIconList(parent, Processor::makeCounted<Shelf>(std::move(things)), options) {
    setListOptions(listOptions);
    for (const int style : {DETAILS, LIST, ICONS, THUMBNAILS, TILES, CATEGORY}) addViewStyle(style);
  }

  using FXQIconList::fillItemMenu;

  bool getColumnInfo(FXQColumnInfo& info) const override {
    using enum FXQColumnInfo::Flag;
    if (info.id == kind) {
      info.label = u"Kind";
      info.name = u"KIND";
      info.flags |= SORTABLE | GROUPABLE;
    } else if (info.id == count) {
      info.label = u"Count";
      info.name = u"COUNT";
      info.flags |= SORTABLE | NUMBERS | RIGHT;
    } else {
      // Other columns, such as the name, are described by the base class.
      return FXQIconList::getColumnInfo(info);
    }
    return true;
  }
  void appendDefaultColumns() override {
    // The casts give the list a single element type, without which the loop wouldn't compile.
    for (const std::uint32_t id : {std::uint32_t{nameColumn}, std::uint32_t{kind}, std::uint32_t{count}}) {
      appendColumn(id);
    }
  }

  /// The names as they stand, with the captions of the groups, "= like this".
  std::vector<std::string> shown() const {
    std::vector<std::string> names;
    for (const FXQTerminal* stop : getStops()) {
      const auto* group = dynamic_cast<const FXQIconGroup*>(stop);
      // A stop that isn't a group is taken for an item without a check.
      names.push_back(group ? "= " + Common::toUtf8(group->getCaption())
                            : Common::toUtf8(static_cast<const FXQIconItem*>(stop)->getText(nameColumn)));
    }
    return names;
  }

 protected:
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override {
    return std::make_unique<ShelfListItem>(std::move(item));
  }
};
