// The computer's disks as the Storage Management provider of Windows shows them where nobody has made a pool.
#pragma once

#include "fdisk/storage_spaces/object_table.h"

/// One subsystem with one pool, of the disks that are in no other. No disk may join a pool, and every change is
/// answered as not supported.
class StorageProvider final : public Fdisk::StorageSpaces::Wmi::ObjectTable {
 public:
  /// Looks at the disks anew.
  Fdisk::ServiceAnswer<std::shared_ptr<Fdisk::StorageSpaces::Wmi::Services>> connectServer(
      const Common::WString& path, const Fdisk::StorageSpaces::Wmi::Login& login) override;
};
