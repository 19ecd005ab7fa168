// What is in a file: its data fork, and its record in the catalog, which follows every change at once.
#pragma once

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

// Properties that files and folders have alike.
void setPermissions(CatalogRecord& record, std::span<const std::byte> permissions);
/// The type stays: a mode without one would make a link a file.
void setMode(CatalogRecord& record, std::uint32_t mode);
void setOwner(CatalogRecord& record, std::uint32_t uid, std::uint32_t gid);
void setTimes(CatalogRecord& record, const FileTimes& times);

class FileContent {
 public:
  /// Not a hard link, but the file behind it.
  FileContent(HFSPlusDriver& driver, const CatalogEntry& file);

  // These throw FileReparsePoint for contents that the data fork doesn't hold.
  std::uint64_t GetSize() const;
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) const;
  /// All of it, or FileDiskFull.
  void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done);
  void SetSize(std::uint64_t size);
  /// Notes that it was used. Throws as a write does.
  void TouchFile();

  void SetPermissions(std::span<const std::byte> permissions);
  void SetMode(std::uint32_t mode);
  void SetOwner(std::uint32_t uid, std::uint32_t gid);
  void SetTimes(const FileTimes& times);

  SectorRun MapOffset(std::uint64_t offset) const;
  std::vector<FileRange> GetAllocationMap(std::uint64_t offset, std::uint64_t length) const;

  /// Throws where the file takes no change of its contents.
  CatalogEntry beginChange();
  const ExtentsDescriptorArray& extents() const { return fork_.extents; }
  /// Moves it to blocks that were allocated for it. FileDiskFull for too few, or too many pieces.
  void MoveToExtents(const ExtentsDescriptorArray& extents);

  /// Of a symbolic link.
  Common::WString readTarget() const;

 private:
  void checkIsHere() const;
  /// As it is now: it may have been renamed or linked since it was opened.
  CatalogEntry readEntry();
  void changeRecord(const std::function<void(CatalogRecord&)>& change);
  std::uint64_t blocksFor(std::uint64_t size);
  /// Gives the fork so many blocks, has them filled, and stores the size. Where that fails the file is as it was.
  void grow(CatalogEntry& entry, std::uint64_t size, const std::function<void()>& fill);
  void store(CatalogEntry& entry, std::uint64_t size, const ExtentsDescriptorArray& extents, std::size_t oldRecords);

  HFSPlusDriver& driver_;
  const std::uint32_t id_;
  CatalogFileKey key_;
  Fork fork_;
  std::uint64_t size_;
  const bool isElsewhere_;
  bool areBlocksChecked_ = false;
};

}  // namespace hfsplus
