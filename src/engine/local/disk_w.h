// A physical disk over the disk library.
#pragma once

#include <optional>
#include <string>

#include "engine/local/local_disk.h"
#include "platform/linux/voltrax.h"

class disk_w final : public local_disk {
 public:
  /// Leaves an error when the drive can't be used; the disk is of no use then.
  disk_w(VxDriveHandle drive, std::uint32_t number, Common::Error& error);

  /// Null after close().
  VxDrive* getNativeHandle() const { return drive_.get(); }
  std::uint32_t getSystemNumber() const override { return drive_ ? number_ : 0; }
  bool getDeviceName(Common::WString& name) const override;
  std::string getPath() const override { return path_; }
  std::uint64_t getIdentity() const override { return identity_; }

  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return drive_ ? vxSyncDrive(*drive_) : Common::Error(); }
  std::uint64_t nextWritten(std::uint64_t sector) override;
  bool isSameDisk(const Fdisk::SimpleDisk& other) const override;

  bool isUnavailable() override;
  bool isHeldAsWhole() override { return drive_ && vxIsDriveHeld(*drive_); }
  [[nodiscard]] Common::Error close() override;
  [[nodiscard]] Common::Error lock(Common::WString& owner) override;
  [[nodiscard]] Common::Error unlock() override;

  [[nodiscard]] Common::Error initializeDrive(std::uint32_t style) override;
  /// Off line, the system shows none of its partitions.
  [[nodiscard]] Common::Error setOnline(bool isOnline);
  /// Whether it is off line now.
  bool getDriveFlagBit10() const;
  /// The system has the disk no longer, until it is started anew.
  [[nodiscard]] Common::Error makeInvisible();
  [[nodiscard]] Common::Error getSpaceName(Common::WString& name) override;
  [[nodiscard]] Common::Error setDriveLetter(std::uint64_t first, std::uint64_t count, std::uint8_t letter,
                                             bool& restart);

 private:
  void setBiosNumber(std::uint8_t number);
  void findStorageSpace(const std::string& text);

  VxDriveHandle drive_;
  std::uint32_t number_;
  std::string path_;
  std::uint64_t identity_ = 0;
  std::optional<Common::Guid> storageSpace_;  // that the disk is made from
};
