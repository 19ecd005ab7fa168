/*
 * Steps through a folder's items and finds single ones by name. Each step searches the catalog
 * again from the key of the last item, so the walk keeps no position in the tree. A walk from the
 * front also counts its items, and compares them at the end with the number that the folder's
 * record gives.
 */
#include "fsdrivers/hfsplus/hfsplus_directory_content.h"

namespace hfsplus {

bool HFSPlusDirectoryItemsIterator::Next() {
  if (isAtEnd_) return false;
  if (std::optional<CatalogEntry> next = catalog_.findAfter(current_.key)) {
    current_ = std::move(*next);
    name_ = current_.key.name;
    ++itemsPassed_;
    return true;
  }
  const HFSPlusDirectoryContent folder(catalog_, current_.key.parentId);
  // Only a walk from the front has changesAtStart_. For one that began on an item it is empty and
  // equals no count, so the check is skipped, as it is once the catalog has changed.
  if (changesAtStart_ == catalog_.changeCount() && folder.GetValence() != itemsPassed_) throw FileCorrupt();
  isAtEnd_ = true;
  return false;
}

bool HFSPlusDirectoryItemsIterator::operator==(const HFSPlusDirectoryItemsIterator& other) const {
  if (current_.key.parentId != other.current_.key.parentId) throw FileCorrupt();
  return isAtEnd_ == other.isAtEnd_ && (isAtEnd_ || current_.id() == other.current_.id());
}

HFSPlusDirectoryItemsIterator HFSPlusDirectoryContent::At(std::uint32_t ordinal) const {
  const std::uint32_t valence = GetValence();
  if (valence == 0) return End();
  if (ordinal >= valence) throw FileCorrupt();
  HFSPlusDirectoryItemsIterator item = Begin();
  // Begin() stands in front of the first item, so ordinal 0 takes one step and ordinal 2 takes
  // three.
  for (std::uint32_t passed = 0; passed <= ordinal; ++passed) item.Next();
  return item;
}

HFSPlusDirectoryItemsIterator HFSPlusDirectoryContent::End() const {
  HFSPlusDirectoryItemsIterator end = Begin();
  end.isAtEnd_ = true;
  return end;
}

std::optional<CatalogEntry> HFSPlusDirectoryContent::Find(const Common::WString& name) const {
  const HFSPlusString decomposed(name);
  std::optional<CatalogEntry> entry = catalog_.FindRecord({folderId_, decomposed});
  // Not every system that wrote here has decomposed its names.
  if (const auto other = HFSPlusString::notDecomposed(name); !entry && other != decomposed)
    entry = catalog_.FindRecord({folderId_, other});
  return entry;
}

}  // namespace hfsplus
