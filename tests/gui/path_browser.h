// A browser over paths: "/sda/1" lies in "/sda", and everything lies in "". Those with one letter may have
// children.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "gui/views/fxq_browser.h"
#include "platform/toolkit/fx_menu.h"

// Turns a flat set of paths into a tree. PathBrowser makes new items at every listing, so two
// items are the same when their paths are, wherever they lie in memory. The root has the empty
// path; createIterator picks from paths what lies directly below the parent and counts the request
// in listings.
class PathItem : public FXQBrowserItem {
 public:
  explicit PathItem(std::string path) : path(std::move(path)) {}

  // Says how the other item stands to this one. The added slash matters: seen from "/sda",
  // "/sda/1" is inside, but "/sda1" is unrelated.
  Relation compare(const FXQBrowserItem& other) const override {
    const std::string& path2 = dynamic_cast<const PathItem&>(other).path;
    return path2 == path ? same : path2.starts_with(path + "/") ? inside : unrelated;
  }
  // True for "" and "/a", false for "/sda", whatever paths holds.
  bool hasChildren() const override { return path.size() <= 2; }
  FXQBrowserItemPtr getParent() const override {
    const auto slash = path.rfind('/');
    // "/sda" has its slash at 0, which gives the root; the root has none and so no parent.
    return slash == path.npos ? nullptr : Processor::makeCounted<PathItem>(path.substr(0, slash));
  }

  const std::string path;
};

inline FXQBrowserItemPtr item(const std::string& path) { return Processor::makeCounted<PathItem>(path); }
inline std::string pathOf(const FXQBrowserItem* item) {
  return item ? dynamic_cast<const PathItem*>(item)->path : "none";
}

class PathBrowser : public FXQBrowser {
 public:
  explicit PathBrowser(std::set<std::string> paths) : paths(std::move(paths)) { setRoot(item("")); }

  std::unique_ptr<FXQBrowserIterator> createIterator(FXQBrowserItem* parent) override {
    ++listings;
    auto children = std::make_unique<Children>();
    const std::string above = pathOf(parent) + "/";
    for (const std::string& path : paths) {
      // Below the root, above is "/": "/a" is taken, but "/a/1" has another slash behind it and is
      // left to the next level.
      if (path.starts_with(above) && path.find('/', above.size()) == path.npos) children->items.push_back(item(path));
    }
    return children;
  }
  Common::WString getItemText(const FXQBrowserItem* item) const override { return Common::fromUtf8(pathOf(item)); }

  bool fillItemMenu(FXMenuPane* menu, FXQBrowserItem* item) override {
    if (FXQBrowser::fillItemMenu(menu, item)) return true;
    new FXMenuCommand(menu, getItemText(item));
    return true;
  }

  std::set<std::string> paths;
  int listings = 0;

 private:
  struct Children : FXQBrowserIterator {
    void next() override {
      ++place;
      FXQBrowserIterator::next();
    }
    bool ownValid() const override { return place < items.size(); }
    FXQBrowserItemPtr loadCurrent() const override { return items[place]; }

    std::vector<FXQBrowserItemPtr> items;
    std::size_t place = 0;
  };
};
