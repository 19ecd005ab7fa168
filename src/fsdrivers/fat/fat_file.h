// An open file of a FAT volume.
#pragma once

#include "fsdrivers/fat/fat_directory.h"

/// A file that grows runs ahead of its entry until Flush(), so that the entry changes from one whole file to the next.
class FATDriver::FATFile final : public FileObject {
 public:
  FATFile(std::shared_ptr<FATDirectory> directory, std::uint32_t index);
  ~FATFile() override { directory_->NoteClosed(index_); }

  std::uint64_t GetSize() override { return size_; }
  SectorRun MapOffset(std::uint64_t offset) override;
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) override;
  void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) override;
  void SetSize(std::uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  void Control(ControlRequest& request) override;

  /// Brings the clusters of so many bytes, from the start, into one piece.
  void Defragment(std::uint64_t length);
  /// Into clusters of their own. The entry goes from the old ones to these at once.
  void Rewrite(std::span<const std::byte> contents);
  /// Its entry has moved within the directory.
  void moveTo(std::uint32_t index) { index_ = index; }

 private:
  std::uint64_t clusterBytes() const { return driver_.geometry().clusterBytes(); }
  std::uint32_t clustersFor(std::uint64_t bytes) const;
  std::uint64_t largestSize() const;
  /// Where the file's bytes from this offset on lie on the volume: as many of the wanted ones as follow each other.
  FileRange LocateCluster(std::uint64_t offset, std::uint64_t wanted);
  template <class Work>
  void writeUpTo(std::uint64_t end, Work write);
  void growWithZeros(std::uint64_t size);
  void storeEntry();

  const std::shared_ptr<FATDirectory> directory_;
  FATDriver& driver_;
  std::uint32_t index_;
  std::uint64_t size_;
  std::optional<Chain> chain_;  // never empty; Defragment makes it anew
  bool isModified_ = false;
};
