// The computer that the program runs on, over the disk library.
#pragma once

#include "engine/model/computer.h"

// Gives the model its view of the running system: drives and volumes are counted, then opened by
// number. startImpl() has to succeed before they are asked for, since it starts the library that
// answers. The notify methods fill in a change record and hand it to send(), which picks the way
// by the stage that the start has reached.
struct VxNotifyRecord;

class WindowsComputer : public local_computer {};

class LocalComputerWithWindowsImpl final : public WindowsComputer {
 public:
  ~LocalComputerWithWindowsImpl() override;

  bool isRestartStillDue() const override;
  VolHandlerPtr createVolumeHandler() override;
  std::unique_ptr<disk_easy_vol> createEasyVolumeDisk(const Common::WString& name, std::uint32_t systemNumber) override;
  bool refreshVolumes() override;

  [[nodiscard]] Common::Error getDriveCount(std::uint32_t& count) override;
  [[nodiscard]] Common::Error openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) override;
  [[nodiscard]] Common::Error getFreeLetters(std::uint32_t& mask) override;
  [[nodiscard]] Common::Error getVolumeCount(std::uint32_t& count) override;
  // An empty handler without an error means that the number has no volume to show.
  [[nodiscard]] Common::Error openVolume(std::uint32_t volume, VolHandlerPtr& handler) override;
  [[nodiscard]] Common::Error getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume) override;
  // Gives an empty handler when no volume is found there; position isn't used.
  [[nodiscard]] Common::Error findVolumeOfLocation(const std::uint32_t (&location)[2], std::uint64_t position,
                                                   VolHandlerPtr& handler) override;

  [[nodiscard]] Common::Error notifyDiskSetChanged() override;
  [[nodiscard]] Common::Error notifyDisksChanged() override;
  [[nodiscard]] Common::Error notifyDiskRangeChanged(std::uint32_t disk, std::uint64_t first,
                                                     std::uint64_t count) override;
  [[nodiscard]] Common::Error notifyDiskChanged(std::uint32_t disk) override;
  [[nodiscard]] Common::Error notifyVolumeChanged(std::uint32_t volume) override;

 protected:
  [[nodiscard]] Common::Error startImpl(std::uint32_t flags) override;

 private:
  Common::Error send(const VxNotifyRecord& change) const;
};
