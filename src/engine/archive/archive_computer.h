// The computer that a backup archive describes. Nothing can be written to it.
#pragma once

#include "engine/archive/archive_index.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"

class archive_disk;

/// An archived disk as an ordinary one, with the tables and partitions that it had: the archive's own list has only
/// those that were saved.
class arc_pln_disk final : public plain_disk {
 public:
  arc_pln_disk(const archive_disk& archived, std::unique_ptr<Fdisk::SimpleDisk> sectors);
  ~arc_pln_disk() override;
  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint64_t nextWritten(std::uint64_t sector) override { return sectors_->nextWritten(sector); }

 private:
  const std::unique_ptr<Fdisk::SimpleDisk> sectors_;
};

class archive_disk final : public stddisk {
 public:
  /// Without a description it only holds the partitions that were saved alone.
  archive_disk(lu_computer& computer, std::shared_ptr<ArchiveIndex> archive, std::uint32_t item, std::uint32_t pit,
               const BackupDiskDescription* description);

  std::uint32_t getSystemNumber() const override { return number_; }
  void setNumber(std::uint32_t number) { number_ = number; }
  bool getDeviceName(Common::WString& name) const override;
  const Common::Guid* getDiskGuid() const override { return diskGuid_.isZero() ? nullptr : &diskGuid_; }
  bool isWritable() const override { return false; }
  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;

  /// Made at the first call. Null when the archive has no sectors of the disk.
  stddisk* getPlainDisk();

  const std::shared_ptr<ArchiveIndex> archive;
  const std::uint32_t item, pit;
  std::uint32_t value = 0;  // a caller's

 private:
  std::uint32_t number_ = 0;
  Common::WString deviceName_;
  Common::Guid diskGuid_;
  bool isOpened_ = false;
  std::unique_ptr<arc_pln_disk> plainDisk_;
};

class archive_partition_holder final : public BasePartitionHolder {
 public:
  archive_partition_holder(archive_disk& disk, std::uint32_t item, const BackupPartitionDescription& description,
                           const PartitionParameters& parameters);

  const Common::Guid* getGuid() const override { return description_.guid ? &*description_.guid : nullptr; }
  const Common::Guid* getGptTypeGuid() const override {
    return description_.gptType ? &*description_.gptType : nullptr;
  }
  std::uint8_t getTypeByte() const override { return description_.mbrType; }
  std::uint32_t getEntryValue() const override { return description_.entryValue; }
  std::uint64_t getGptAttributes() const override { return description_.gptAttributes; }
  Common::WString getName() const override { return description_.name; }
  bool isPrimary() const override { return description_.isPrimary; }
  bool isActive() const override { return description_.isActive; }
  void describe(BackupPartitionDescription& description) const override { description.volume = description_.volume; }
  std::unique_ptr<Fdisk::SimpleDisk> makePartitionImage() override { return archive->openPartition(item); }

  const PartitionParameters& parameters() const { return parameters_; }
  /// Not only those in use.
  bool hasAllSectors() const { return description_.hasAllSectors; }

  const std::shared_ptr<ArchiveIndex> archive;
  const std::uint32_t item;
  std::vector<FirmwareBootEntryRecord> firmwareBootEntries;

 private:
  const BackupPartitionDescription description_;
  PartitionParameters parameters_;  // of what was saved
};

inline constexpr std::uint32_t noArchivePit = 0xFFFFFFFF;

class archive_computer final : public lu_computer {
 public:
  explicit archive_computer(std::shared_ptr<ArchiveIndex> archive) : archive_(std::move(archive)) {}

  ArchiveIndex& archive() const { return *archive_; }
  bool isStatic() const override { return true; }
  bool allowsWriting() const override { return false; }
  /// Description errors cost no more than the disk or partition that they are about.
  void load(const ArchiveIndex::CancelFlag& cancelFlag);

  // Those that the backup kept of the partition, for it to be given them again.
  [[nodiscard]] Common::Error getFirmwareBootEntries(holder& partition,
                                                     std::vector<FirmwareBootEntryRecord>& entries) override;
  [[nodiscard]] Common::Error restoreFirmwareBootEntries(holder& partition,
                                                         const std::vector<FirmwareBootEntryRecord>& entries) override;

  std::uint32_t lastPit = noArchivePit;

 private:
  const std::shared_ptr<ArchiveIndex> archive_;
};

/// Adds the computer to the model.
lu_computer* createArchiveComputer(std::unique_ptr<ArchiveIndex> archive, const ArchiveIndex::CancelFlag& cancelFlag);

bool isArchiveComputer(const lu_computer* computer);
/// Null for other computers.
ArchiveIndex* getArchiveIndexOfComputer(const lu_computer* computer);
/// The last one that was read. All ones for other computers.
std::uint32_t getArchivePitIndexOfComputer(const lu_computer* computer);

bool isArchiveDisk(const stddisk* disk);
/// The item that the disk is in its archive; 0 for other disks.
std::uint32_t getArchiveDiskIndex(const stddisk& disk);
std::uint32_t getArchPitIndex(const stddisk& disk);
std::uint32_t getArchiveValue(const stddisk& disk);
stddisk* getArchivePlainDisk(stddisk& disk);

/// Null for a partition that isn't in an archive.
ArchiveIndex* getArchivePartitionArchive(const holder& partition);
std::uint32_t getArchivePartitionIndex(const holder& partition);
/// Has the archive bring the partition's contents to the target.
[[nodiscard]] Common::Error readArchivePartitionData(const holder& partition, PartitionParameters& target,
                                                     const resizer::DestinationOptions& options,
                                                     Fdisk::ChangeBlockTracker* tracker = nullptr);

/// The disk itself, or its plain view if it is in an archive; null for null.
stddisk* getSourceView(stddisk* disk);
/// How many sectors before the first partition an archive has of its disk; 0 for other disks.
std::uint64_t getArchiveStartLength(const stddisk& disk);

/// Accepts the disks of one pit; with noArchivePit all.
class ArchPitIndexDiskFilter : public FdiskDiskFilter {
 public:
  explicit ArchPitIndexDiskFilter(std::uint32_t pit) : pit_(pit) {}
  bool accept(const stddisk& disk) const override { return pit_ == noArchivePit || pit_ == getArchPitIndex(disk); }

 private:
  const std::uint32_t pit_;
};

/// For a search by signatures: that of an archived disk may be known only once its table is read.
class ArchPitIndexDiskFilterForNtSign final : public ArchPitIndexDiskFilter {
 public:
  using ArchPitIndexDiskFilter::ArchPitIndexDiskFilter;
  bool accept(const stddisk& disk) const override;
};
