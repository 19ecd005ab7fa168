/*
 * Fills an icon list from code, row by row. A row pairs a list item with a browser item that
 * carries a running number; the setters go from the list item to its browser item and change the
 * state there. Groups that callers add are remembered by key, so that ungroup() can tell them from
 * the others.
 */
#include "gui/views/fxq_simple_list.h"

#include <algorithm>

FXIMPLEMENT(FXQSimpleList, FXQIconList, {})

FXQSimpleList::FXQSimpleList(FXComposite* parent, std::uint32_t options, FXObject* target, unsigned message)
    : FXQIconList(parent, Processor::makeCounted<FXQBrowser>(), options) {
  addViewStyle(DETAILS);
  getBrowser()->setTarget(target, message);
}

void FXQSimpleList::appendColumn(const FXWString& label, std::uint32_t flags, std::uint32_t id) {
  FXQColumnInfo info;
  // An id of 0 means none, and an explicit id doesn't advance the counter: columns added with
  // none, 5 and none get 0, 5 and 1.
  info.id = id ? id : nextColumnId_++;
  info.label = label;
  info.flags = flags;
  appendColumnInfo(info);
}

FXQIconGroup* FXQSimpleList::addGroup(std::uint32_t key, const FXWString& caption) {
  const FXQSimpleBrowserItem none(0);
  auto* group = static_cast<FXQIconGroup*>(root().addChild(createGroup(key, none)));
  group->setCaption(caption);
  // The group without a caption isn't remembered, so ungroup() takes it apart like a column's
  // group and makes it anew.
  if (key != onlyGroup) ownGroups_.insert(key);
  return group;
}

FXQIconItem* FXQSimpleList::addItem(std::uint32_t groupKey, const FXWString& text) {
  FXQBrowserViewGroup* group = findGroup(groupKey);
  if (!group && groupKey == onlyGroup) group = addGroup(onlyGroup, {});
  if (!group) return nullptr;
  // Asked before the row goes in, since the list isn't empty afterwards.
  const bool isFirst = isEmpty();
  const FXQBrowserItemPtr row = Processor::makeCounted<FXQSimpleBrowserItem>(++nextItemId_);
  auto* shown = static_cast<FXQIconItem*>(addItemToGroup(*group, row));
  shown->setText(nameColumn, text);
  if (created()) shown->create();
  if (!isFirst) return shown;
  setCursor(shown);
  getBrowser()->setCurrentIfDifferent(row.get(), true);
  // The change of the current row was notified; the selection that goes with it is silent.
  if (getBrowser()->getMode() & FXQBrowser::selectsItem) {
    getBrowser()->setInSet(FXQBrowser::selection, row.get(), true, false);
  }
  return shown;
}

void FXQSimpleList::setSelected(const FXQIconItem* item, bool isOn, bool notify) {
  getBrowser()->setInSet(FXQBrowser::selection, item->getItem(), isOn, notify);
}

void FXQSimpleList::setChecked(const FXQIconItem* item, bool isOn, bool notify) {
  getBrowser()->setInSet(FXQBrowser::checks, item->getItem(), isOn, notify);
}

void FXQSimpleList::setEnabled(const FXQIconItem* item, bool isOn, bool notify) {
  getBrowser()->setItemEnabled(item->getItem(), isOn, notify);
}

void FXQSimpleList::setCurrent(const FXQIconItem* item, bool notify) {
  getBrowser()->setCurrentIfDifferent(item->getItem(), notify);
}

void FXQSimpleList::changeGroupColumn(std::uint32_t id) {
  if (id == getGroupColumn()) return;
  if (usesSingleGroup()) ungroup();
  FXQIconList::changeGroupColumn(id);
  // ungroup() leaves the rows in the order of their ids, so a sort order that is in force has to
  // be applied again.
  const int sorted = getHeader()->findColumn(getSortColumn());
  if (sorted >= 0 && getHeader()->getColumnInfo(sorted).sortOrder) sortItems();
}

// Into one group again, in the order in which they were added.
void FXQSimpleList::ungroup() {
  std::vector<std::unique_ptr<FXQTerminal>> rows;
  for (FXQIconGroup* group : iconGroups()) {
    if (ownGroups_.contains(group->getKey())) continue;
    // The removed group is destroyed at the end of this pass, and the cursor must not go on
    // pointing to it.
    if (getCurrent() == group) setCursor(nullptr);
    std::ranges::move(group->takeChildren(), std::back_inserter(rows));
    root().removeChild(group);
  }
  // Ids grow with each added row. Rows 2 and 3 from one group and 1 from another come out as 1, 2,
  // 3.
  std::ranges::sort(rows, {},
                    [](const auto& row) { return static_cast<const FXQSimpleBrowserItem*>(getItemOf(row.get()))->id; });
  FXQIconGroup* group = addGroup(onlyGroup, {});
  for (auto& row : rows) group->addChild(std::move(row));
  if (!getCurrent()) setCursorItem(getBrowser()->getCurrentItem());
}

// Nobody could list the rows again.
void FXQSimpleList::refresh(std::uint32_t updates) {
  constexpr std::uint32_t listed = FXQBrowser::itemsListed | FXQBrowser::itemsChanged;
  if (updates & listed) {
    showCheckColumn();
    itemsInserted();
    updateGroupChecks();
    update();
  }
  // What was handled above is masked out together with currentRefreshed, so the base class doesn't
  // act on these bits.
  FXQIconList::refresh(updates & ~(listed | FXQBrowser::currentRefreshed));
}
