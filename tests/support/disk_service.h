// A Virtual Disk Service that works on disk images, with the program's own database code behind it.
#pragma once

#include "fdisk/ldm/vds/service.h"
#include "support/disk_group.h"

class FakeDiskService : public Fdisk::Vds::ServiceLoader {
 public:
  explicit FakeDiskService(DynamicDisks& disks) : disks_(disks) { Fdisk::Vds::setServiceLoader(this); }
  ~FakeDiskService() override;

  Fdisk::Vds::Answer<std::shared_ptr<Fdisk::Vds::Service>> loadService() override;
  std::uint32_t getLogicalDrives() override { return 0x404; }
  std::optional<Fdisk::Vds::BroadcastAnswer> broadcastSystemMessage(const Fdisk::Vds::SystemMessage& message) override {
    const auto* bytes = reinterpret_cast<const char*>(message.data.data());
    messages.push_back(std::to_string(message.message) + ' ' + std::string(bytes, message.data.size()));
    return Fdisk::Vds::BroadcastAnswer{1, 0, 0};
  }

  bool isInstalled = true, hasProvider = true;
  Fdisk::Vds::Result resultOfChanges = Fdisk::Vds::ok;
  bool wantsRestart = false;
  std::vector<std::string> paths;  // that volumes got
  std::vector<std::string> moved;  // disks, and the packs they went to
  std::vector<std::string> messages;
  DynamicDisks& disks() { return disks_; }

 private:
  DynamicDisks& disks_;
};
