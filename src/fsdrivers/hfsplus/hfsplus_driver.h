// The driver of HFS+, and of HFSX, where case may count.
#pragma once

#include "fsdrivers/framework/driver_objects.h"
#include "fsdrivers/hfsplus/hfsplus_metadata.h"

namespace hfsplus {

class HFSPlusFileObject;

class HFSPlusDriver final : public FileSystemDriverPosix, public HFSPlusMetadata {
 public:
  static DriverPtr Probe(const VolumeSource& source, Common::Error& why) {
    return TryMount<HFSPlusDriver>(source, why);
  }
  explicit HFSPlusDriver(const VolumeSource& source);

  const char* GetFileSystemName() const override { return "HFS+"; }
  VolumeSizes GetSizes() override;
  /// In no path, so a slash is one.
  Common::WString GetLabel() override { return GetCatalogFile().GetRootFolderName().units(); }
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override;
  bool SupportsBackup() const override { return true; }

  // The folder with the files behind hard links. A volume without one gets it with its first link.
  /// FileNotFound for none.
  DirectoryPtr OpenPrivateDataFolder();
  void CreatePrivateDataFolder() { GetCatalogFile().CreatePrivateDataFolder(); }
  /// Creates it if need be.
  DirectoryPtr GetPrivateDataFolder();

  /// As it is in memory.
  std::span<const std::byte> GetVolumeHeaderData() { return bytesOf<VolumeHeader>(GetVolumeHeader()); }
  std::uint32_t blockSize() { return GetVolumeHeader().blockSize.value(); }
  std::uint64_t BlocksToSectors(std::uint64_t blocks) { return GetVolumeHeader().BlocksToDeviceBlocks(blocks); }
  /// With all its extents.
  Fork openFork(std::uint32_t id, ForkType type, const ForkData& data);
  /// The blocks of the headers, the journal and the files that they describe.
  std::vector<Area> ownAreas();

  /// One object for each file, whichever of its hard links leads to it.
  std::shared_ptr<HFSPlusFileObject> OpenFileObject(const CatalogEntry& file);
  bool isOpen(std::uint32_t id);

  /// Changes the trees and the header's counts, whole or not at all. It neither allocates nor frees blocks.
  void edit(const std::function<void()>& change);
  void writeTreesBack();
  /// Both of them: Macs mount by the first one, and check and mend by the second.
  void writeHeaderBack();

 private:
  void openJournal();
  void findAlternateHeader();
  void decideOnChanges(const VolumeSource& source);
  /// In the order in which they are written: the catalog leads to the others.
  std::vector<SpecialFileWithBTree*> trees();

  void CheckWritable() override { GetAllocationFile().Load(); }
  bool SetCheckMark(bool marked) override;
  void FlushMetadata() override;
  void FreeNow(std::uint64_t first, std::uint64_t count) override;

  std::map<std::uint32_t, std::weak_ptr<HFSPlusFileObject>> openFiles_;
};

}  // namespace hfsplus
