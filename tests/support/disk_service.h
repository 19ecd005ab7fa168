// A Virtual Disk Service that works on disk images, with the program's own database code behind it.
#pragma once

#include "fdisk/ldm/vds/service.h"
#include "support/disk_group.h"

class FakeDiskService : public Fdisk::Vds::ServiceLoader {
 public:
  explicit FakeDiskService(DynamicDisks& disks) : disks_(disks) { Fdisk::Vds::setServiceLoader(this); }
  ~FakeDiskService() override;

  Fdisk::Vds::Answer<std::shared_ptr<Fdisk::Vds::Service>> loadService() override;

  bool isInstalled = true, hasProvider = true;
  Fdisk::Vds::Result resultOfChanges = Fdisk::Vds::ok;
  bool wantsRestart = false;
  std::vector<std::string> paths;  // that volumes got
  std::vector<std::string> moved;  // disks, and the packs they went to
  DynamicDisks& disks() { return disks_; }

 private:
  DynamicDisks& disks_;
};
