// The driver of FAT12, FAT16 and FAT32.
#pragma once

#include "fsdrivers/framework/driver.h"
#include "resizer/fat/geometry.h"

class FATDriver final : public FileSystemDriverWindows {
 public:
  class FATHandler;
  class Chain;
  class Slots;
  class FATDirectory;
  class FATFile;
  class FATIterator;

  /// Clusters that follow each other on the disk.
  struct ClusterRun {
    std::uint32_t first = 0, end = 0;
    std::uint32_t next = 0;  // where a chain, or the search for free clusters, goes on

    std::uint32_t count() const { return end - first; }
  };

  static DriverPtr Probe(const VolumeSource& source, Common::Error& why) { return TryMount<FATDriver>(source, why); }
  explicit FATDriver(const VolumeSource& source);
  ~FATDriver() override;

  /// FAT12 is "FAT16" too.
  const char* GetFileSystemName() const override { return geometry_.isFat32() ? "FAT32" : "FAT16"; }
  VolumeSizes GetSizes() override;
  Common::WString GetLabel() override;
  /// The id is the first cluster.
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override;
  /// Their keys are the short names.
  int CompareIdentifiers(const the_identifier& first, const the_identifier& second) const override;
  void FoldName(Common::WString& name) const override { Common::toUpper(name); }
  void Control(ControlRequest& request) override;

  /// Puts one or two files, by their short names, into the first slots of the root.
  void MakeFirstFiles(const Common::WString& first, const Common::WString& second);

  const resizer::Fat::Geometry& geometry() const { return geometry_; }
  FATHandler& table() { return *table_; }
  std::shared_ptr<FATDirectory> directory(std::uint32_t id);
  /// Whether the volume is an image that was made without this cluster.
  bool isLeftOut(std::uint32_t cluster) const;

  /// Free clusters as a chain of their own: up to so many, and none when the volume is full.
  ClusterRun AllocateRun(std::uint32_t wanted);
  /// Exactly so many, or FileDiskFull.
  ClusterRun AllocateContiguous(std::uint32_t count);
  std::uint32_t AllocateCluster() { return AllocateContiguous(1).first; }
  /// Of a chain, or of a part of one, that nothing leads to any more.
  void FreeChain(const std::vector<ClusterRun>& runs);
  std::uint32_t GetFreeClusterCount();

 private:
  bool HasCheckMark();
  void CheckWritable() override;
  bool SetCheckMark(bool marked) override;
  void FlushMetadata() override;
  void FreeNow(std::uint64_t first, std::uint64_t count) override;
  void WriteBack(std::uint64_t first, std::span<const std::byte> sectors) override;

  resizer::Fat::BootSector bootSector() { return GetBlocks(0, 1).load<resizer::Fat::BootSector>(0); }
  std::optional<resizer::Fat::InformationSector> readInformation();
  std::optional<ClusterRun> findFree(std::uint32_t least, std::uint32_t most);
  void take(const ClusterRun& run);

  resizer::Fat::Geometry geometry_;
  std::uint32_t informationSector_ = 0;  // 0: none
  const std::uint8_t* const filter_;
  const std::uint64_t filterBits_;
  std::unique_ptr<FATHandler> table_;
  std::optional<bool> isTableWhole_;           // as the volume was found, but for the marks that are missing:
  std::vector<ClusterRun> unmarked_;           // clusters in use, marked with the first change
  std::optional<std::uint32_t> freeClusters_;  // without those that wait to be freed
  std::uint32_t nextFree_ = resizer::Fat::Geometry::firstCluster;
};
