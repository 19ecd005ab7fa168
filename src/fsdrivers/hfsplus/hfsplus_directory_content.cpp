#include "fsdrivers/hfsplus/hfsplus_directory_content.h"

namespace hfsplus {

bool HFSPlusDirectoryItemsIterator::Next() {
  if (std::optional<CatalogEntry> next = catalog_.findAfter(current_.key)) {
    current_ = std::move(*next);
    name_ = current_.key.name;
    ++itemsPassed_;
    return true;
  }
  const HFSPlusDirectoryContent folder(catalog_, current_.key.parentId);
  if (changesAtStart_ == catalog_.changeCount() && folder.GetValence() != itemsPassed_) throw FileCorrupt();
  return false;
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
