// Disks and partitions that belong to a volume manager. They are recognised and measured, never read further.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// A physical volume of LVM2.
class LvmPvProcessor : public FSProcessor {
 public:
  LvmPvProcessor() { directoryCount_ = 0; }

  std::uint32_t GetType() const override { return FSType::lvm; }
  void ReadSuperblock() override;
};

/// A disk of Oracle ASM. Its size isn't stated: it takes all the room.
class OracleASMProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::oracleAsm; }
  void ReadSuperblock() override;
};

/// A drive of FreeBSD's Vinum, in its three forms. It takes all the room as well.
class VinumVmProcessor : public FSProcessor {
 public:
  VinumVmProcessor() { directoryCount_ = 0; }

  std::uint32_t GetType() const override { return FSType::vinum; }
  void ReadSuperblock() override;

 private:
  template <class Header>
  bool read(std::span<const std::byte> bytes, std::string_view magic);
};

}  // namespace resizer
