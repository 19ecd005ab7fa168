// Sorting, grouping, and what the list keeps in the settings.
#include <algorithm>

#include "common/order.h"
#include "gui/views/fxq_icon_list.h"
#include "platform/toolkit/fx_settings.h"
#include "platform/toolkit/fx_window_settings.h"

using Common::order;

namespace {

/// The names of the columns, each with a comma behind it.
std::vector<FXWString> splitNames(const FXWString& list) {
  // Reading stops at the first empty part, which the comma behind the last name leaves:
  // "Name,Size," gives Name, Size and an empty part that pop_back drops. An empty list gives one
  // empty part and so no names.
  std::vector<FXWString> names;
  for (std::size_t i = 0;; ++i) {
    names.push_back(list.extractPart(i, u','));
    if (names.back().empty()) break;
  }
  names.pop_back();
  return names;
}

}  // namespace

// Sorting

void FXQIconList::setSortColumn(std::uint32_t column, SortDirection direction) {
  FXQBrowserView::setSortColumn(column, direction);
  settingsChanged();
}

// A column that wasn't sorted by keeps the direction it had before, or starts ascending if it has
// none (0). The current sort column turns round. The choice is set before sortItems, which has to
// find the new column in place.
void FXQIconList::sortByColumn(FXQColumnInfo& column) {
  if (column.id != getSortColumn()) {
    if (column.sortOrder == 0) column.sortOrder = ascending;
  } else {
    // The current sort column may still have 0 here. Then the direction of the list counts, so an
    // ascending list turns descending at the first call.
    const std::int32_t before = column.sortOrder ? column.sortOrder : static_cast<std::int32_t>(getSortDirection());
    column.sortOrder = before == ascending ? descending : ascending;
  }
  setSortColumn(column.id, column.sortOrder == descending ? descending : ascending);
  sortItems();
}

void FXQIconList::sortByColumnId(std::uint32_t id) {
  if (const int index = header_->findColumn(id); index >= 0) sortByColumn(header_->getColumnInfo(index));
}

// Grouping relies on this as well: a result of 0 puts two items in one group. A column that the
// header doesn't have makes all items equal. BY_DATA wins over NUMBERS if a column has both flags.
int FXQIconList::compareViewItems(const FXQBrowserViewItem& a, const FXQBrowserViewItem& b,
                                  std::uint32_t column) const {
  const int index = header_->findColumn(column);
  if (index < 0) return 0;
  const FXQBrowser& browser = *getBrowser();
  if (column == checkColumn) return order(getItemCheckState(a.getItem()), getItemCheckState(b.getItem()));
  const FXQColumnInfo& info = header_->getColumnInfo(index);
  if (info.has(FXQColumnInfo::BY_DATA)) {
    // The data counts as a signed 32-bit number, so 0xFFFFFFFF is -1 and comes before 0.
    return order(static_cast<std::int32_t>(a.getItem()->data), static_cast<std::int32_t>(b.getItem()->data));
  }
  const FXWString& textOfA = static_cast<const FXQIconItem&>(a).getPlainText(column);
  const FXWString& textOfB = static_cast<const FXQIconItem&>(b).getPlainText(column);
  // As numbers, "9" comes before "10"; plain text would turn them round.
  if (info.has(FXQColumnInfo::NUMBERS)) return order(FXDoubleVal(textOfA), FXDoubleVal(textOfB));
  return browser.compareItems(a.getItem(), textOfA, b.getItem(), textOfB);
}

// The items of one group are equal in the group column, so the first child can stand for the whole
// group. An empty group has none and compares as equal.
int FXQIconList::compareGroups(const FXQBrowserViewGroup& a, const FXQBrowserViewGroup& b) const {
  if (!usesSingleGroup() || a.children().empty() || b.children().empty()) return 0;
  return compareViewItems(static_cast<const FXQBrowserViewItem&>(*a.children().front()),
                          static_cast<const FXQBrowserViewItem&>(*b.children().front()), getGroupColumn());
}

// Grouping

FXQIconGroup* FXQIconList::findGroupLike(const FXQIconItem& item) const {
  // The group without a caption is passed over, because its items still wait for regroup. Empty
  // groups have no child to compare with.
  const auto all = iconGroups();
  const auto found = std::ranges::find_if(all, [&](const FXQIconGroup* group) {
    return group->getKey() != onlyGroup && !group->children().empty() &&
           compareViewItems(item, static_cast<const FXQIconItem&>(*group->children().front()), getGroupColumn()) == 0;
  });
  return found == all.end() ? nullptr : *found;
}

// Without a group like it, the key of the next one.
std::uint32_t FXQIconList::getGroupKey(const FXQBrowserItem& item) const {
  // Comparing needs the row of the item. An item without one, or a list that isn't grouped by a
  // column, gets its key from the base class.
  const FXQBrowserViewItem* shown = usesSingleGroup() ? findItemPosition(&item) : nullptr;
  if (!shown) return FXQBrowserView::getGroupKey(item);
  const FXQIconGroup* group = findGroupLike(static_cast<const FXQIconItem&>(*shown));
  return group ? group->getKey() : static_cast<std::uint32_t>(groups().size());
}

std::unique_ptr<FXQBrowserViewGroup> FXQIconList::createGroup(std::uint32_t key, const FXQBrowserItem& first) {
  return createSubgroup(key, nullptr, first);
}

std::unique_ptr<FXQIconGroup> FXQIconList::createSubgroup(std::uint32_t key, FXQIconGroup* parentGroup,
                                                          const FXQBrowserItem& first) {
  // In a list grouped by a column, the parent is no heading; regroup sets caption and icon from
  // the first item instead.
  const bool hasHeading = groupsByParent() || (key != onlyGroup && !usesSingleGroup());
  auto group = std::make_unique<FXQIconGroup>(key, hasHeading ? first.getParent() : nullptr, parentGroup);
  giveExpander(*group);
  return group;
}

void FXQIconList::giveExpander(FXQIconGroup& newGroup) const {
  using enum FXQIconGroup::Collapse;
  if (!(getOptions() & ICONLIST_GROUP_EXPANDERS)) return;
  newGroup.setCollapsed(listOptions_ & startsCollapsed ? collapsed : expanded, false);
}

FXQIconGroup* FXQIconList::addSubgroup(std::uint32_t key, FXQIconGroup& parentGroup, const FXQBrowserItem& first) {
  // The root holds groups and subgroups in one sequence, so the new group goes behind the last
  // descendant of its parent. If the parent has A and B, and B has B1, the walk ends at B1.
  const FXQIconGroup* last = &parentGroup;
  while (!last->getSubGroups().empty()) last = last->getSubGroups().back();
  FXQIconGroup* group = root().insertChildAfter(last, createSubgroup(key, &parentGroup, first));
  if (created()) group->create();
  return group;
}

// The flag tells a column hidden here from one the user has hidden. A column that is already
// hidden doesn't get it, and so changeGroupColumn won't show it later.
void FXQIconList::hideForGroups(std::uint32_t id) {
  if (id == noColumn) return;  // the column of the check boxes has the same number
  const int index = header_->findColumn(id);
  if (index < 0 || !header_->isColumnVisible(index)) return;
  header_->getColumnInfo(index).flags |= FXQColumnInfo::HIDDEN_BY_GROUPS;
  header_->hideColumn(index, true);
}

void FXQIconList::changeGroupColumn(std::uint32_t id) {
  if (id == getGroupColumn()) return;
  // What the headings say needn't stand in every row. A column that the user has hidden stays so.
  if (const int before = header_->findColumn(getGroupColumn()); before >= 0) {
    FXQColumnInfo& column = header_->getColumnInfo(before);
    if (column.has(FXQColumnInfo::HIDDEN_BY_GROUPS)) {
      column.flags &= ~std::uint32_t{FXQColumnInfo::HIDDEN_BY_GROUPS};
      header_->showColumn(before, true);
    }
  }
  hideForGroups(id);
  // Until this call getGroupColumn still gives the old column, which the steps above need to bring
  // it back.
  setGroupColumn(id);
  settingsChanged();
  refresh(FXQBrowser::everything);
}

// Items that have just come are in the group without a caption, unless they go by their parents.
void FXQIconList::itemsInserted() {
  if (usesSingleGroup() && !groupsByParent()) regroup();
}

void FXQIconList::clearItems() {
  // Dropped before the items go, so that it can't point to a row that is gone.
  hotItem_ = nullptr;
  FXQBrowserView::clearItems();
}

// Moves the items of the group without a caption into groups by the group column, joining groups
// that exist and making the others. With A, B, A and a group for B under key 1, the sorted items
// are A, A, B: the first A makes group 2, the second joins it, and B goes to group 1.
void FXQIconList::regroup() {
  FXQBrowserViewGroup* unsorted = findGroup(onlyGroup);
  if (!unsorted) return;
  // In the order of the column, items of one group come one after the other.
  const auto itemOf = [](const std::unique_ptr<FXQTerminal>& terminal) -> FXQIconItem& {
    return static_cast<FXQIconItem&>(*terminal);
  };
  const auto compare = [&](const auto& a, const auto& b) {
    return compareViewItems(itemOf(a), itemOf(b), getGroupColumn());
  };
  auto items = unsorted->takeChildren();
  // Stable, so items with equal values keep their order within the group.
  std::ranges::stable_sort(items, [&](const auto& a, const auto& b) { return compare(a, b) < 0; });
  FXQBrowserViewGroup* group = nullptr;
  std::uint32_t key = 0;
  // The remainder turns the key onlyGroup into 0 and leaves smaller keys as they are, so new keys
  // follow the highest real one.
  for (const auto& each : groups()) key = std::max(key, static_cast<FXQBrowserViewGroup&>(*each).getKey() % onlyGroup);
  for (auto& item : items) {
    // Searched only when the value changes; otherwise the item goes to the same group as the one
    // before.
    if (!group || compare(item, group->children().front()) != 0) group = findGroupLike(itemOf(item));
    if (!group) {
      FXQIconItem& first = itemOf(item);
      auto* made = static_cast<FXQIconGroup*>(root().addChild(createGroup(++key, *first.getItem())));
      made->setCaption(first.getPlainText(getGroupColumn()));
      made->setIcon(first.getFirstIcon(getGroupColumn()));
      group = made;
    }
    group->addChild(std::move(item));
  }
  root().removeChild(unsorted);
  if (created()) root().create();
}

// Settings

void FXQIconList::settingsChanged() {
  // readSettings comes through here by way of setSortColumn, before it has read the group column.
  // While the flag is unset, nothing is written over the stored values.
  if (areSettingsRead_) writeSettings();
}

bool FXQIconList::readSettings() {
  const FXWindowSettings settings(this);
  if (!FXQBrowserView::readSettings() || !settings.registry || settings.section.empty()) return false;
  const auto read = [&](std::string_view key) { return settings.registry->readStringEntry(settings.section, key); };
  const auto findByName = [&](const FXWString& name) { return name.empty() ? -1 : header_->findColumnByName(name); };
  setViewStyleByName(settings.registry->readStringEntry(settings.section, "ViewStyle", getViewStyleName(viewStyle_)));

  int place = 0;
  for (const FXWString& name : splitNames(read("ColOrd"))) {
    // Places before "place" are settled, so an unknown name (-1) or a repeated one is skipped.
    // With A, B, C and the stored order C, A, B, the first swap gives C, B, A and the second C, A,
    // B.
    if (const int found = findByName(name); found >= place) header_->swapItems(place++, found);
  }
  // Without a stored list the columns stay as they are, instead of all being hidden.
  if (const auto visible = splitNames(read("ColVis")); !visible.empty()) {
    for (int i = 0; i < header_->getNumItems(); ++i) {
      std::ranges::count(visible, header_->getColumnInfo(i).name) ? header_->showColumn(i) : header_->hideColumn(i);
    }
  }
  if (const int sorted = findByName(read("SortColumnN")); sorted >= 0) {
    FXQColumnInfo& column = header_->getColumnInfo(sorted);
    column.sortOrder = settings.registry->readIntEntry(settings.section, "SortOrder", getSortDirection());
    setSortColumn(column.id, column.sortOrder == descending ? descending : ascending);
  }
  if (listOptions_ & offersGrouping) {
    if (const int grouped = findByName(read("GroupColumnN")); grouped >= 0) {
      setGroupColumn(header_->getColumnInfo(grouped).id);
      // ColVis counts a column hidden for the groups as visible, so it has to be hidden again
      // after ColVis is applied.
      hideForGroups(getGroupColumn());
    }
  }
  recalc();
  return true;
}

void FXQIconList::writeSettings() {
  const FXWindowSettings settings(this);
  if (!areSettingsRead_ || !settings.registry || settings.section.empty()) return;
  const auto write = [&](std::string_view key, const FXWString& text) {
    settings.registry->writeStringEntry(settings.section, key, text);
  };
  write("ViewStyle", getViewStyleName(viewStyle_));
  // Without columns the stored order and visibility stay untouched.
  if (header_->getNumItems() == 0) return;
  if (const int sorted = header_->findColumn(getSortColumn()); sorted >= 0) {
    write("SortColumnN", header_->getColumnInfo(sorted).name);
    settings.registry->writeIntEntry(settings.section, "SortOrder", getSortDirection());
  }
  const int grouped = usesSingleGroup() ? header_->findColumn(getGroupColumn()) : -1;
  // An empty name replaces an older entry, and readSettings takes it for no group column.
  write("GroupColumnN", grouped < 0 ? FXWString() : header_->getColumnInfo(grouped).name);
  FXWString all, visible;
  for (int i = 0; i < header_->getNumItems(); ++i) {
    const FXQColumnInfo& column = header_->getColumnInfo(i);
    all += column.name + u",";
    // Hidden for the groups alone, it comes back with them.
    if (header_->isColumnVisible(i) || column.has(FXQColumnInfo::HIDDEN_BY_GROUPS)) visible += column.name + u",";
  }
  write("ColOrd", all);
  write("ColVis", visible);
}
