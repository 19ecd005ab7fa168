// A computer whose disks come from an emulation source. It has drive letters.
#pragma once

#include <map>

#include "engine/emulated/emulation_source.h"
#include "engine/model/computer.h"

class emulated_disk final : public plain_disk {
 public:
  /// Fails when the description has no sectors, or such as no disk has.
  emulated_disk(lu_computer& computer, std::uint32_t number, EmulatedDiskDescription description,
                std::shared_ptr<EmulationSource> source, Common::Error& error);

  std::uint32_t getSystemNumber() const override { return number_; }
  std::string getName() const override { return description_.name; }
  bool isUnavailable() override { return isGone; }
  bool isSameDisk(const Fdisk::SimpleDisk& other) const override;

  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return description_.sectors->sync(); }
  std::uint64_t nextWritten(std::uint64_t sector) override { return description_.sectors->nextWritten(sector); }
  [[nodiscard]] Common::Error assignToDiskGroup(std::uint32_t value, const Common::Guid& group) override;

  bool isGone = false;  // says the source

 private:
  const std::shared_ptr<EmulationSource> source_;  // has the sectors
  const std::uint32_t number_;
  const EmulatedDiskDescription description_;
};

/// A partition that no system shows: there is nobody to lock out, and nothing to mount.
class EmulatedVolHandler final : public vol_handler {
 public:
  explicit EmulatedVolHandler(std::uint32_t computer) : computer_(computer) {}

  /// Of the disk, from the volume's first sector on. Fails until the volume is made.
  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t firstSector, void* buffer,
                                       std::uint64_t count) override;
  /// Nobody else on the computer gets the letter.
  [[nodiscard]] Common::Error setDriveLetter(std::uint8_t letter, bool& restart) override;
  [[nodiscard]] Common::Error deleteVolume() override;
  [[nodiscard]] Common::Error createVolumeOnExtent(stddisk& disk, std::uint64_t firstSector, std::uint64_t count,
                                                   std::uint8_t letter) override;

  bool canSnapshot() const override;
  /// It knows what changed since an earlier one.
  std::unique_ptr<Fdisk::SnapshotVolume> createSnapshotVolume() override;

 private:
  const std::uint32_t computer_;
  std::uint32_t volumeDisk_ = 0;  // the number of the one that the volume was made on
};

class emulated_computer final : public plain_computer {
 public:
  explicit emulated_computer(std::shared_ptr<EmulationSource> source);
  ~emulated_computer() override;

  EmulationSource& source() const { return *source_; }
  bool isEmulated() const override { return true; }
  std::string getName() const override { return source_->getName(); }
  VolHandlerPtr createVolumeHandler() override { return VolHandlerPtr(new EmulatedVolHandler(number)); }

  [[nodiscard]] Common::Error rebuildDiskList(std::uint32_t flags) override;
  [[nodiscard]] Common::Error rescan(std::uint32_t& flags) override;
  /// Partitions that are new get the letters that Windows would give them.
  bool refreshVolumes() override;
  /// The one system on the disks, if there is no other, knows its partitions by letters of its own.
  void takeLettersOfSystem();

  [[nodiscard]] Common::Error getDriveCount(std::uint32_t& count) override;
  [[nodiscard]] Common::Error openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) override;
  [[nodiscard]] Common::Error getFreeLetters(std::uint32_t& mask) override;

  /// All ones for a disk that wasn't opened, or is gone.
  std::uint64_t getDiskKey(std::uint32_t disk) const;

 protected:
  [[nodiscard]] Common::Error startImpl(std::uint32_t flags) override;

 private:
  void countFreeLetters();

  const std::shared_ptr<EmulationSource> source_;
  const std::unique_ptr<RefreshHandler> refreshHandler_;
  std::map<std::uint32_t, EmulatedDiskDescription> disks_;  // by their numbers
};

/// Adds the computer to the model. Its getError() says what went wrong.
lu_computer* createEmulatedComputer(std::unique_ptr<EmulationSource> source, std::uint32_t startFlags);
/// Null for other computers.
EmulationSource* getEmulationSource(const lu_computer& computer);
bool isEmulatedComputer(const lu_computer& computer);
std::uint64_t getEmulatedDiskKey(const lu_computer& computer, std::uint32_t disk);
