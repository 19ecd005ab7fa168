/*
 * Notes each level other than 0, free space aside, when constructed, and when destroyed sets the
 * levels of the holders that exist then.
 */
#include "engine/backup/kept_levels.h"

#include "engine/model/holders.h"
#include "engine/model/model.h"

KeptLevels::Name KeptLevels::nameOf(const holder& item) {
  return item.getId() ? Name(0, item.getId()) : Name(getHolderDiskNumber(&item), item.first);
}

KeptLevels::KeptLevels() {
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    if (item->level && !item->isFreeSpace()) levels_[nameOf(*item)] = item->level;
  }
}

KeptLevels::~KeptLevels() {
  for (holder* item = nextHolder(nullptr); item; item = nextHolder(item)) {
    const auto kept = item->isFreeSpace() ? levels_.end() : levels_.find(nameOf(*item));
    // This overwrites levels set in the meantime as well.
    item->setLevel(kept == levels_.end() ? 0 : kept->second);
  }
}
