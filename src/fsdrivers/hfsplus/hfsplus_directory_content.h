// What is in a folder: each item by its name, or one after the other.
#pragma once

#include "fsdrivers/hfsplus/btree/catalog_file.h"

namespace hfsplus {

/// Finds the next item by the name of the last one, so the folder may change meanwhile.
class HFSPlusDirectoryItemsIterator {
 public:
  /// In front of the folder's first item.
  HFSPlusDirectoryItemsIterator(CatalogFile& catalog, std::uint32_t folderId)
      : catalog_(catalog), current_{{folderId}, {}}, changesAtStart_(catalog.changeCount()) {}
  HFSPlusDirectoryItemsIterator(CatalogFile& catalog, CatalogEntry item)
      : catalog_(catalog), current_(std::move(item)), name_(current_.key.name) {}
  /// It answers with the name that was asked for, whatever case the item's own is in.
  HFSPlusDirectoryItemsIterator(CatalogFile& catalog, CatalogEntry item, HFSPlusString name)
      : catalog_(catalog), current_(std::move(item)), name_(std::move(name)) {}

  /// False at the end. Throws FileCorrupt there when a whole listing lacks something: it must not pass for a whole one.
  bool Next();
  /// Whether no further item follows.
  bool IsLast() const { return isAtEnd_ || !catalog_.findAfter(current_.key); }
  /// Whether both are on one item, or at the end. FileCorrupt for those of different folders.
  bool operator==(const HFSPlusDirectoryItemsIterator& other) const;
  const HFSPlusString& GetName() const { return name_; }
  const CatalogFileKey& GetCurrentKey() const { return current_.key; }
  const CatalogRecord& GetCurrentRecord() const { return current_.record; }
  const CatalogEntry& current() const { return current_; }

 private:
  friend class HFSPlusDirectoryContent;

  CatalogFile& catalog_;
  CatalogEntry current_;
  HFSPlusString name_;
  bool isAtEnd_ = false;
  /// Of a whole listing: the catalog's changes until its start, and the items since.
  std::optional<std::uint64_t> changesAtStart_;
  std::uint64_t itemsPassed_ = 0;
};

class HFSPlusDirectoryContent {
 public:
  HFSPlusDirectoryContent(CatalogFile& catalog, std::uint32_t folderId) : catalog_(catalog), folderId_(folderId) {}

  std::uint32_t GetFolderId() const { return folderId_; }
  /// How many items the folder says it has.
  std::uint32_t GetValence() const { return catalog_.GetFolderRecord(folderId_).record.valence.value(); }

  HFSPlusDirectoryItemsIterator Begin() const { return {catalog_, folderId_}; }
  /// On the item with so many in front of it; FileCorrupt where there are fewer. In an empty folder: the end.
  HFSPlusDirectoryItemsIterator At(std::uint32_t ordinal) const;
  HFSPlusDirectoryItemsIterator End() const;
  std::optional<CatalogEntry> Find(const Common::WString& name) const;

 private:
  CatalogFile& catalog_;
  const std::uint32_t folderId_;
};

}  // namespace hfsplus
