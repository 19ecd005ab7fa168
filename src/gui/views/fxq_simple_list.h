// An icon list whose rows come from code, and not from a tree of things.
#pragma once

#include <set>

#include "gui/views/fxq_icon_list.h"

/// A row. Its data is the user's.
class FXQSimpleBrowserItem : public FXQBrowserItem {
 public:
  explicit FXQSimpleBrowserItem(std::uint32_t id) : id(id) {}

  Relation compare(const FXQBrowserItem& other) const override {
    return static_cast<const FXQSimpleBrowserItem&>(other).id == id ? same : unrelated;
  }

  const std::uint32_t id;  // from 1 on
};

/// A table. Its browser keeps what is current, selected, checked and disabled, and tells the target.
class FXQSimpleList : public FXQIconList {
  FXDECLARE(FXQSimpleList)

 public:
  FXQSimpleList() = default;
  FXQSimpleList(FXComposite* parent, std::uint32_t options, FXObject* target, unsigned message);

  /// Without an identifier, or with 0, it gets the next one, from 0 on.
  void appendColumn(const FXWString& label, std::uint32_t flags, std::uint32_t id = 0);
  /// To the group that has no caption. The first row becomes the current one.
  FXQIconItem* addItem(const FXWString& text) { return addItem(onlyGroup, text); }
  /// Null when there is no such group.
  FXQIconItem* addItem(std::uint32_t groupKey, const FXWString& text);
  /// For rows that are added with its key.
  FXQIconGroup* addGroup(std::uint32_t key, const FXWString& caption);

  void setSelected(const FXQIconItem* item, bool isOn, bool notify);
  void setChecked(const FXQIconItem* item, bool isOn, bool notify);
  void setEnabled(const FXQIconItem* item, bool isOn, bool notify);
  void setCurrent(const FXQIconItem* item, bool notify);
  FXQIconItem* getCurrentItem() const { return dynamic_cast<FXQIconItem*>(getCurrent()); }

  void changeGroupColumn(std::uint32_t id) override;
  void refresh(std::uint32_t updates) override;

 private:
  void ungroup();

  std::set<std::uint32_t> ownGroups_;  // not made for a column
  std::uint32_t nextColumnId_ = 0, nextItemId_ = 0;
};
