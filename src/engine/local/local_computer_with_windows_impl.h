// The computer that the program runs on, over the disk library.
#pragma once

#include "engine/model/computer.h"

class LocalComputerWithWindowsImpl final : public local_computer {
 public:
  ~LocalComputerWithWindowsImpl() override;

  VolHandlerPtr createVolumeHandler() override;
  void refreshVolumes() override;

  [[nodiscard]] Common::Error getDriveCount(std::uint32_t& count) override;
  [[nodiscard]] Common::Error openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) override;
  [[nodiscard]] Common::Error getVolumeCount(std::uint32_t& count) override;
  [[nodiscard]] Common::Error openVolume(std::uint32_t volume, VolHandlerPtr& handler) override;
  [[nodiscard]] Common::Error getVolumeNumberOfPath(const char16_t* path, std::uint32_t& volume) override;
  [[nodiscard]] Common::Error findVolumeOfLocation(const std::uint32_t (&location)[2], std::uint64_t position,
                                                   VolHandlerPtr& handler) override;

 protected:
  [[nodiscard]] Common::Error startImpl(std::uint32_t flags) override;
};
